// What guns promise their neighbors happens beside the guns that a player sets there.

#include "catalog/records/tower_data.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_effect.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/link_manager.h"
#include "seeds/seed_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

class GunsBesideGuns : public PlayFixture {
protected:
    static constexpr std::int32_t kTough = 2'000'000'000;

    void Fight(const TowerBase& gun, float distance, double seconds) {
        LinkManager::UpdateBoardLinks();
        StartQuietFight(*this);
        CeaseFire(*this);
        PutDummy(*this, gun.Transform().Position().XY() - Vector2{distance, 0}, kTough);
        Run(seconds);
    }

    // Of a gun that charges for three seconds.
    int ShotsBeside(const std::string& neighbour, const std::string& nextToThat = {}) {
        StartOnOpenBoard(*this);
        TowerBase& gun = PutTower(*this, "T_ChargeGun", {2, 3});
        if (!neighbour.empty()) PutTower(*this, neighbour, {2, 4});
        if (!nextToThat.empty()) PutUnit(*this, nextToThat, {3, 6});
        int shots = 0;
        const Subscription counting = gun.OnTowerAttack.Subscribe([&shots] { ++shots; });
        Fight(gun, 2, 90);
        return shots;
    }
};

// All charging guns begin together and load equally long, so whatever one gives comes when the others are
// full.
TEST_F(GunsBesideGuns, ThatChargeThemMakeThemShootAsMuchMoreOftenAsTheySay) {
    const int alone = ShotsBeside("");
    EXPECT_NEAR(alone, 30, 1);
    EXPECT_NEAR(ShotsBeside("T_SynergyGun"), alone * 1.2, 2);
    EXPECT_GE(ShotsBeside("T_EchoGun"), alone * 1.26);
    const int besideChoir = ShotsBeside("T_PulseCluster");
    EXPECT_GE(besideChoir, alone * 1.33);
    EXPECT_GT(ShotsBeside("T_PulseCluster", "P_EnergyShield"), besideChoir);
}

struct CountsHits final : IBulletRuntimeEffect {
    void OnHit(BulletRuntime&, const BulletHitContext&, BulletWorld&) override { ++hits; }
    int hits = 0;
};

// The one before it is still on its way then, and kills whom it hits.
TEST_F(GunsBesideGuns, ThatAreChargedAgainAtOnceShootNoBodies) {
    for (const char* id : {"T_PulseCluster", "T_EchoGun"}) {
        StartOnOpenBoard(*this);
        TowerBase& gun = PutTower(*this, id, {7, 2});
        for (TowerBase* unit : {&gun, &DragonUnit().Get<TowerBase>()}) {
            unit->SetMaxHp(kTough);
            unit->SetHp(kTough);
        }
        StartQuietFight(*this);
        std::vector<std::shared_ptr<CountsHits>> shots;
        const Subscription building = gun.attackSolver->OnRuntimeSpawnCaptureBuilt.Subscribe(
            [&](BulletRuntimeSpawnCapture& shot, SceneObject*) {
                shot.RuntimeEffects.push_back(shots.emplace_back(std::make_shared<CountsHits>()));
            });
        for (int second = 0; second < 120; ++second) {
            if (EnemiesOnField().size() < 12)
                PutEnemy(*this, "Common", {9.5f, -3 + 0.7f * static_cast<float>(second % 9)}).FillHpTo(150);
            Run(1);
        }
        const auto missed = std::ranges::count(shots, 0, [](const auto& shot) { return shot->hits; });
        EXPECT_GT(shots.size(), 38u) << id;
        EXPECT_LE(missed * 20, std::ssize(shots)) << id;
    }
}

TEST_F(GunsBesideGuns, InAPackShootNoMoreThanAPairMayAtBest) {
    const auto shotsOfAPackOf = [&](int count) {
        StartOnOpenBoard(*this);
        TowerBase& gun = PutTower(*this, "T_PulseCluster", {0, 2});
        for (const Vector2Int cell : {Vector2Int{3, 2}, {0, 4}, {3, 4}})
            if (--count > 0) PutTower(*this, "T_PulseCluster", cell);
        int shots = 0;
        const Subscription counting = gun.OnTowerAttack.Subscribe([&shots] { ++shots; });
        Fight(gun, 2, 60);
        return shots;
    };
    EXPECT_LT(shotsOfAPackOf(4), shotsOfAPackOf(1) * 3);
}

// The hourglass completes the loads of both, and each of their shots charges it again.
TEST_F(GunsBesideGuns, DontFeedOnAnHourglassBetweenThem) {
    const auto shotsAround = [&](const std::vector<std::pair<std::string, Vector2Int>>& between) {
        StartOnOpenBoard(*this);
        TowerBase& gun = PutTower(*this, "T_PulseCluster", {0, 1});
        PutTower(*this, "T_PulseCluster", {0, 4});
        for (const auto& [id, cell] : between) PutUnit(*this, id, cell);
        int shots = 0;
        const Subscription counting = gun.OnTowerAttack.Subscribe([&shots] { ++shots; });
        Fight(gun, 2, 60);
        return shots;
    };
    const int bare = shotsAround({});
    EXPECT_LT(shotsAround({{"P_AccelHourglass", {1, 3}}}), bare * 3);
    EXPECT_LT(shotsAround({{"P_AccelHourglass", {1, 3}}, {"P_Resonator", {0, 3}}, {"P_Resonator", {2, 3}}}),
              bare * 4);
    EXPECT_LT(shotsAround(
                  {{"P_AccelHourglass", {0, 3}}, {"P_AccelHourglass", {1, 3}}, {"P_AccelHourglass", {2, 3}}}),
              bare * 4);
}

// Guns that help their neighbors help each other, and must not feed on it.
TEST_F(GunsBesideGuns, OfOneKindDoNotFeedEachOther) {
    // What each shoots in a while, as attack.
    const auto shotsOfEach = [&](const std::string& id, int count) {
        StartOnOpenBoard(*this);
        const IntMatrix shape = GridCellsGroup::MatrixOf(Load<TowerDataSO>("SO/Towers/" + id)->Shape);
        // Upright, four of the largest have room beside the dragon.
        const bool isTurned = shape.Rows() > 2 && shape.Columns() > 1;
        const int width = isTurned ? shape.Columns() : shape.Rows();
        const int height = isTurned ? shape.Rows() : shape.Columns();
        double attack = 0;
        SubscriptionBag counting;
        const TowerBase* first = nullptr;
        for (int i = 0; i < count; ++i) {
            TowerBase& gun = PutTower(*this, id, {i % 2 * width, i / 2 * height}, isTurned ? 1 : 0);
            if (!first) first = &gun;
            counting += gun.OnTowerAttack.Subscribe([&attack, &gun] {
                attack += gun.ReadPropertyValue(EUnitProperty::Atk) *
                          gun.ReadPropertyValue(EUnitProperty::BulletNum);
            });
        }
        Fight(*first, static_cast<float>(width) / 2 + 0.7f, 15);
        return attack / count;
    };
    const auto trial = [&](const std::string& id) -> std::string {
        constexpr double kMost = 4;
        const double alone = shotsOfEach(id, 1), inAPack = shotsOfEach(id, 4);
        if (inAPack <= kMost * alone) return "";
        return Format("one shoots {0:F0}, and each of four {1:F0}", alone, inAPack);
    };
    // Guards follow the princess, who isn't there.
    std::vector<std::string> guns = MembersOf(Family::Guns);
    std::erase_if(guns, [guards = MembersOf(Family::Guards)](const std::string& id) {
        return std::ranges::count(guards, id) > 0;
    });
    EXPECT_EQ(FaultsAmong(SomeOf(guns, 2, {"T_PulseCluster"}), trial), "");
}

// A shot that flies to the end of the forest's range has room for what several neighbours add.
TEST_F(GunsBesideGuns, OfTheForestLetMoreSeedsFallFromItsShots) {
    const auto seedsBeside = [&](int natural) {
        StartOnOpenBoard(*this);
        const TowerBase& forest = PutTower(*this, "T_VerdantArray", {3, 3});
        for (const Vector2Int cell : {Vector2Int{4, 5}, {4, 2}})
            PutUnit(*this, natural-- > 0 ? "P_YggdrasilSeed" : "P_UniversalClay", cell);
        Fight(forest, 4, 4.5);
        return SeedManager::TryGetExisting()->SeedCount();
    };
    const std::int32_t alone = seedsBeside(0), besideOne = seedsBeside(1);
    EXPECT_GT(besideOne, alone);
    EXPECT_GT(seedsBeside(2), besideOne);
}

}  // namespace
}  // namespace game
