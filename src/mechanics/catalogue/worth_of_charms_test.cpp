// Nobody buys a charm twice that a cheaper one beats in everything. Each dear one is played where it should
// shine, with the cheap one in its place beside it.
#include "catalog/records/gene_data.h"
#include "engine/content/assets.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

class WorthOfCharms : public PlayFixture {
protected:
    // In half a minute, by a fast gun that is often critical. Nobody it shoots at dies.
    std::int64_t DamageWith(const char* charm) {
        Build(charm);
        const EnemyBase& target = PutDummy(*this, gun_->Transform().Position().XY() + Vector2{-3, 0});
        const std::int32_t before = target.Health();
        Run(30);
        return before - target.Health();
    }
    std::int32_t ArmorWith(const char* charm) {
        Build(charm);
        return gun_->Armor();
    }

private:
    void Build(const char* charm) {
        StartOnOpenBoard(*this);
        gun_ = &PutTower(*this, "T_PoisonMiniGun", {2, 3});
        PutUnit(*this, "P_CrystalNecklace", {2, 2});
        PutUnit(*this, "P_TransparentCrystal", {3, 2});
        PutUnit(*this, charm, {2, 4});
        StartQuietFight(*this);
        CeaseFire(*this);
    }

    Ref<TowerBase> gun_;
};

TEST_F(WorthOfCharms, ADearOneBeatsTheCheapOneOfItsKind) {
    const std::int64_t cheap = DamageWith("P_SparkleFiber");
    for (const char* dear : {"P_CrystalKnot", "P_NeonTail"}) EXPECT_GT(DamageWith(dear), cheap) << dear;
    EXPECT_GT(ArmorWith("P_LanolinVial"), ArmorWith("P_GlassBottle"));
}

// Who combines two charms gets no less of what the new one gives than they gave side by side.
TEST_F(WorthOfCharms, ACombinedOneRaisesANumberAsFarAsItsParts) {
    const auto trial = [&](const std::string& id) -> std::string {
        const std::vector<std::string> parts = Load<GeneDataSO>("SO/Genes/" + id)->CombFormula;
        StartOnOpenBoard(*this);
        const TowerBase& bare = PutTower(*this, "T_Pistol", {1, 6});
        const TowerBase& before = PutTower(*this, "T_Pistol", {1, 1});
        PutUnit(*this, parts.at(0), {1, 2});
        PutUnit(*this, parts.at(1), {1, 0});
        const TowerBase& after = PutTower(*this, "T_Pistol", {8, 1});
        PutUnit(*this, id, {8, 2});
        Step();
        std::string faults;
        for (const EUnitProperty number :
             {EUnitProperty::Atk, EUnitProperty::AttackRange, EUnitProperty::AttackSpeed,
              EUnitProperty::BulletNum, EUnitProperty::BulletSpeed, EUnitProperty::BulletPenetrationNum,
              EUnitProperty::CriHitRate, EUnitProperty::CriHitDamage}) {
            const float had = before.ReadPropertyValue(number), has = after.ReadPropertyValue(number);
            if (has > bare.ReadPropertyValue(number) && has < had - 0.001f)
                faults += Format("{0} {1}, with its parts {2}. ", EnumName(number), has, had);
        }
        return faults;
    };
    std::vector<std::string> charms = MembersOf(Family::Charms);
    std::erase_if(charms, [](const std::string& id) {
        return Load<GeneDataSO>("SO/Genes/" + id)->CombFormula.size() != 2;
    });
    EXPECT_EQ(FaultsAmong(SomeOf(charms, 8, {"P_TurboCharger"}), trial), "");
}

// In the 90 kills of a late wave, a gun that always freezes would otherwise end with ten times its attack.
TEST_F(WorthOfCharms, TheRedIcePickGrowsPastThePlainOneButNotFarBeyondItsPrice) {
    StartOnOpenBoard(*this);
    TowerBase& gun = PutTower(*this, "T_FrostLauncher", {2, 3});
    PutUnit(*this, "P_BloodIcePick", {2, 5});
    gun.SetMaxHp(10'000);
    gun.SetHp(10'000);
    StartQuietFight(*this);
    CeaseFire(*this);
    const float before = gun.ReadPropertyValue(EUnitProperty::Atk);
    for (int i = 0; i < 40; ++i) {
        const float height = -1.5f + 0.3f * static_cast<float>(i % 10);
        PutEnemy(*this, "Common", gun.Transform().Position().XY() + Vector2{-4.5f, height});
        Run(0.5);
    }
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().empty(); }, 20));
    const float growth = gun.ReadPropertyValue(EUnitProperty::Atk) / before;
    EXPECT_GT(growth, 1.7f);
    EXPECT_LT(growth, 3);
}

}  // namespace
}  // namespace game
