// No charm has an effect on a gun beside old bones, whatever way it takes there.
#include "combat/session/combat_host_services.h"
#include "combat/statuses/status_runtime_service.h"
#include "engine/base/test_mode.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Each play sets up the same small board with another charm and another obstacle beside the gun,
// so that differences in the gun's numbers come from the charm.
class OldBones : public PlayFixture {
protected:
    static constexpr Vector2Int kGun{2, 2};

    struct Board {
        TowerBase& gun;
        GeneBase& charm;
        TowerBase& above;
        EnemyBase& enemy;
    };
    // The charm stands between the gun, which it faces when it is a crown, and a stronger one.
    Board Begin(const char* obstacle, const std::string& charm, Vector2 enemyFromCharm) {
        StartOnOpenBoard(*this);
        // The obstacle stands at (1, 2), right beside the gun at (2, 2).
        PutObstacle(*this, obstacle, kGun - Vector2Int{1, 0});
        PutTower(*this, "T_StdSentry", {0, 0});
        TowerBase& gun = PutTower(*this, "T_ChargeGun", kGun);
        GeneBase& gene = PutGene(*this, charm, kGun + Vector2Int{0, 1});
        // The height is read from the placed charm, so that the upper tower touches it whatever
        // its shape: a charm two cells high puts the tower at (2, 5).
        const int height = gene.gridUnit->CellsGroup()->Height();
        TowerBase& above = PutTower(*this, "T_IceAge", kGun + Vector2Int{0, 1 + height});
        LinkManager::UpdateBoardLinks();
        StartQuietFight(*this);
        CeaseFire(*this);
        EnemyBase& enemy = PutDummy(
            *this, NearestPlaceToStand(*this, gene.Transform().Position().XY() + enemyFromCharm, {1, 0}));
        return {gun, gene, above, enemy};
    }

    // What the gun has after some seconds in which all units gain armor and mana, and are hurt.
    UnitNumbers Play(const char* obstacle, const std::string& charm) {
        const Board board = Begin(obstacle, charm, {3, -1.5f});
        // A unit may be gone before the fight ends, so these are Refs and each round checks them
        // again.
        const std::vector<Ref<FieldItem>> units{&board.gun, &board.charm, &board.above};
        int shots = 0;
        const Subscription attacks = board.gun.OnTowerAttack.Subscribe([&shots] { ++shots; });
        for (int half = 0; half < 16; ++half) {
            Run(0.5);
            for (const Ref<FieldItem>& unit : units) {
                if (!unit) continue;
                board.gun.Services()->ManaResources()->AddMana(&unit->Object(), 7);
                if (half == 6) unit->SetArmor(0);
                // This falls after three and a half seconds. The armor of the six rounds before, 5
                // each, is cleared first so that the blow does not meet it.
                if (half == 6) Hurt(*unit, unit->MaxHp() / 2);
                unit->AddArmor(5);
            }
        }
        UnitNumbers numbers = ReadNumbers(board.gun);
        // A charm may change the entry for the links without having an effect, so it is not
        // compared.
        numbers.erase("links");
        numbers["shots"] = Format("{0}", shots);
        return numbers;
    }
    // Both sides are filed under the same name, so that only their numbers can differ.
    static std::string Differences(const UnitNumbers& before, const UnitNumbers& after) {
        return DescribeDifferences({{"gun", before}}, {{"gun", after}});
    }
};

TEST_F(OldBones, KeepOutEveryCharm) {
    // These don't go by the links alone.
    const std::vector<std::string> kOfTheirOwnWay{"P_AccelHourglass", "P_BlightCrown",    "P_CrownofGuns",
                                                  "P_DominionCrown",  "P_EnergyShield",   "P_ElectronicScale",
                                                  "P_GlitchyThorn",   "P_ReinforcedBeam", "P_Resonator"};
    std::vector<std::string> charms = MembersOf(Family::Charms);
    std::erase_if(charms, [](const std::string& id) {
        return id == "P_HandGrenade" || (id.ends_with("Coating") && id != "P_SmoothCoating");
    });
    const UnitNumbers alone = Play("O_Remains", "P_UniversalClay");
    // In short tests this stays empty, and the trial does not read it.
    const UnitNumbers atAStone = LongTests() ? Play("O_Stone", "P_UniversalClay") : UnitNumbers();
    const auto trial = [&](const std::string& id) {
        // An empty text means that the charm passed. The second check keeps the trial honest: a
        // charm that changes nothing beside a stone would prove nothing beside the bones.
        std::string fault = Differences(alone, Play("O_Remains", id));
        if (LongTests() && std::ranges::count(kOfTheirOwnWay, id) > 0 &&
            Differences(atAStone, Play("O_Stone", id)).empty())
            fault += "it has no effect beside a stone either";
        return fault;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(charms, 0, kOfTheirOwnWay), trial), "");
}

TEST_F(OldBones, KeepOutTheLasersOfHubs) {
    // Only a guard far from them shoots while the guns sleep.
    const auto damage = [&](const char* obstacle, const char* charm) {
        const Board board = Begin(obstacle, charm, {0.3f, 0});
        // Both sleep for 60 seconds, far longer than the four that are played, so their shots
        // cannot hide what a hub does.
        for (TowerBase* gun : {&board.gun, &board.above})
            gun->StatusRuntime()->ApplyDisabledItem(&gun->Object(), 60);
        // The first second is not counted. The loss of health is taken over the three after it.
        Run(1);
        const std::int64_t health = board.enemy.Health();
        Run(3);
        return health - board.enemy.Health();
    };
    const std::int64_t others = damage("O_Remains", "P_UniversalClay");
    for (const char* hub : {"P_IRLaser", "P_BlastLaserHub"}) {
        // The stone shows that the hub really hits this enemy, by more than 50 above the guard's
        // share. Beside the bones the damage must equal that share exactly.
        EXPECT_GT(damage("O_Stone", hub), others + 50) << hub;
        EXPECT_EQ(damage("O_Remains", hub), others) << hub;
    }
}

}  // namespace
}  // namespace game
