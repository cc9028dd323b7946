/*
 * Each test puts towers on a field through the fixture, drives them with heals, hits, coins or
 * whole fights, and then compares attack, armor, weight or health with worked-out numbers. A
 * tower's mechanic takes its amounts from the comma-separated values next to its id, so the
 * expected results follow from that string and the base stats. A plain gun has 10 attack and
 * weighs 2, which is where the bare 10 and 2 in the sums come from. Some effects need an open
 * fight, so the place of Fight() and EndFight() among the calls matters.
 */
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "economy/virtual_coin_manager.h"
#include "mechanics/towers/tower_mechanic_runtime_binding.h"
#include "mechanics/towers/tower_tag_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "testing/play_mechanisms.h"

namespace game {
namespace {

using enum EUnitProperty;

class TowerMechanics : public MechanismFixture {
protected:
    TowerBase& Wall(const std::string& id, const std::string& values) {
        return Tower({.id = id, .values = values, .isWall = true});
    }
    // The old grant of owner 77 goes first, so that EffectiveCoin() shows the balance without it.
    // The new grant is then just the difference to the wanted total, and a second call doesn't
    // pile up on the first.
    static void SetCoins(std::int32_t coins) {
        VirtualCoinManager::Unregister(77);
        VirtualCoinManager::Register(77, coins - VirtualCoinManager::EffectiveCoin());
    }
    static float WeightOf(const FieldItem& unit) { return WeightManager::GetWeight(&unit.Object()); }
    // Walls turn some attacks away.
    static void Hurt(TowerBase& wall, EnemyBase& enemy) {
        // Hp and armor are summed because a hit may take either. A hit that is turned away leaves
        // the sum as it was, and the loop strikes again until one lands.
        for (const std::int32_t before = wall.Hp() + wall.Armor(); wall.Hp() + wall.Armor() == before;)
            Strike(wall, enemy);
    }
};

TEST_F(TowerMechanics, ArmorBecomesAttackAndTaggedNeighboursRaiseTheRate) {
    TowerBase& cannon = Tower({"T_CrystalCannon", "0,2", "0.5"});
    // Four armor at a rate of 2 add 8 to the base of 10. Each matching neighbour raises the rate
    // by 0.5, so two of them give 10 + 4 * 3 = 22 and one gives 10 + 4 * 2.5 = 20. AllPowerful
    // counts as a match for Defend.
    cannon.AddArmor(4);
    EXPECT_FLOAT_EQ(Stat(cannon), 18);
    TowerBase& tagged = Plain(kBeside, {EItemTag::Defend});
    Plain(kAbove, {EItemTag::AllPowerful});
    EXPECT_FLOAT_EQ(Stat(cannon), 22);
    EXPECT_EQ(Services().TowerTags()->GetEffectState(&cannon, 0), 2);
    Remove(tagged);
    EXPECT_FLOAT_EQ(Stat(cannon), 20);
}

TEST_F(TowerMechanics, TwoTagsMayDriveTwoStats) {
    TowerBase& injector = Tower({"T_FrostVenomInjector", "1,1,1,1,1", "2,1"});
    // Read before the neighbours arrive, so that only their part is tested: two matches at 2 each.
    const float penetration = Stat(injector, BulletPenetrationNum);
    Plain(kBeside, {EItemTag::Poison});
    Plain(kAbove, {EItemTag::AllPowerful});
    EXPECT_FLOAT_EQ(Stat(injector, BulletPenetrationNum), penetration + 4);
    EXPECT_FLOAT_EQ(Stat(injector, BulletNum), 2);
}

TEST_F(TowerMechanics, WeightAndMoneyScaleTheTower) {
    TowerBase& breaker = Tower({"T_StoneBreaker", "2,3"});
    TowerBase& fury = Tower({"T_GoldenFury", "10,20"}, kBeside);
    TowerBase& rain = Tower({"T_CoinRain", "10,1,2"}, {1, 5});
    SetCoins(35);
    EXPECT_FLOAT_EQ(Stat(breaker), 10 + 3);
    EXPECT_FLOAT_EQ(Stat(fury), 10 + 3 + 6);
    EXPECT_FLOAT_EQ(Stat(rain, BulletNum), 3);
    // Breaker gains 3 attack for each full 2 of its neighbour's weight. Fury goes from 2 to 7, so
    // one step becomes three, and 3 becomes 9; the half step left over counts for nothing.
    WeightManager::AddBonusWeight(&fury.Object(), 5);
    Step(2);
    EXPECT_FLOAT_EQ(Stat(breaker), 10 + 9);
    Remove(fury);
    EXPECT_FLOAT_EQ(Stat(breaker), 10);
}

TEST_F(TowerMechanics, RageLastsItsRoundsAndComesOnlyInAFight) {
    TowerBase& pistol = Tower({"T_BloodPistol", "1,10,5,2"});
    // Healing outside a fight must not give rage, and must not count towards the next step either.
    pistol.RecoverHp(50);
    EXPECT_FLOAT_EQ(Stat(pistol), 10);
    Fight();
    // Every 10 healed give 5 percent. 37 makes three steps with 7 left over, and the 3 that follow
    // complete the fourth: 20 percent of 10 is 2. The rage outlives the first round's end and goes
    // with the second.
    pistol.RecoverHp(37);
    pistol.RecoverHp(3);
    EXPECT_FLOAT_EQ(Stat(pistol), 12);
    EndFight();
    EXPECT_FLOAT_EQ(Stat(pistol), 12);
    Fight();
    EndFight();
    EXPECT_FLOAT_EQ(Stat(pistol), 10);
}

TEST_F(TowerMechanics, WhatATowerHasGrantedEndsWithIt) {
    TowerBase& vine = Tower({"T_CrimsonVineGun", "1,1,10,3"});
    TowerBase& wheel = Tower({"T_HeavyBloodWheel", "1,5,2,3"}, {3, 1});
    TowerBase& neighbour = Tower({.id = "T_TestGun", .tags = {EItemTag::Nature}}, kBeside);
    Fight();
    // Five healed at 10 percent each give the neighbour half its attack again. The wheel adds 2
    // weight per full 5 healed, hence 4. No round ends here, so only the removal can take these
    // back.
    vine.RecoverHp(5);
    wheel.RecoverHp(10);
    EXPECT_FLOAT_EQ(Stat(neighbour), 15);
    EXPECT_FLOAT_EQ(WeightOf(neighbour), 2 + 4);
    Remove(vine);
    Remove(wheel);
    EXPECT_FLOAT_EQ(Stat(neighbour), 10);
    EXPECT_FLOAT_EQ(WeightOf(neighbour), 2);
}

TEST_F(TowerMechanics, OverhealReachesTheNeighboursInWholeUnits) {
    TowerBase& saw = Tower({"T_BloodySaw", "1,1,10,4"});
    TowerBase& neighbour = Plain();
    neighbour.SetHp(50);
    // Seven is short of a whole 10, so nothing is passed on. With the next 8 the total is 15,
    // which pays once for 4 health.
    saw.RecoverHp(7);
    EXPECT_EQ(neighbour.Hp(), 50);
    saw.RecoverHp(8);
    EXPECT_EQ(neighbour.Hp(), 54);
}

TEST_F(TowerMechanics, AnAegisKeepsAShareOfItsNeighboursArmor) {
    TowerBase& aegis = Tower({"T_AegisGuard", "50,15"});
    TowerBase& neighbour = Tower({"T_TestGun"}, kBeside);
    EXPECT_FLOAT_EQ(DamageNegationRules::GetDamageNegateChance(&neighbour.Object()), 15);
    EXPECT_FLOAT_EQ(DamageNegationRules::GetDamageNegateChance(&aegis.Object()), 0);
    Fight();
    // Half of the 20 armor stays after the fight because of the 50 in the values. The 15 is the
    // negate chance, which goes to neighbours and not to the aegis itself.
    neighbour.AddArmor(20);
    EndFight();
    EXPECT_EQ(neighbour.Armor(), 10);
    Remove(aegis);
    EXPECT_FLOAT_EQ(DamageNegationRules::GetDamageNegateChance(&neighbour.Object()), 0);
}

TEST_F(TowerMechanics, AKillGivesArmorToTheTowerAndItsNeighbours) {
    TowerBase& sucker = Tower({"T_SoulSucker", "100,3"});
    TowerBase& neighbour = Plain();
    Fight();
    DummyNear(sucker, {-2.5f, 0}).FillHpTo(5);
    ASSERT_TRUE(RunUntil([&] { return neighbour.Armor() > 0; }));
    // Running on after the first gain shows that a single kill pays 3 armor once and not
    // repeatedly.
    Run(1.5);
    EXPECT_EQ(sucker.Armor(), 3);
    EXPECT_EQ(neighbour.Armor(), 3);
}

TEST_F(TowerMechanics, EachWallAnswersAHitInItsOwnWay) {
    const struct {
        const char *id, *values;
        std::function<bool(EnemyBase&)> isAnswered;
    } walls[] = {
        {"T_ThornsWall", "3,0,0", [](EnemyBase& enemy) { return HealthLost(enemy) >= 15; }},
        {"T_BloodWall", "9,1,1,1,2,3",
         [](EnemyBase& enemy) { return CombatRuntimeUtility::HasWound(&enemy); }},
        {"T_PoisonWall", "2,3,1,5,1",
         [](EnemyBase& enemy) { return CombatRuntimeUtility::GetPoisonStack(&enemy) == 3; }},
        {"T_IceWall", "2,2,1,4", [](EnemyBase& enemy) { return enemy.HasFrozenStatus(); }},
        {"T_LavaWall", "3,1,0.5,7,1,1,4,2", [](EnemyBase& enemy) { return HealthLost(enemy) >= 7; }},
    };
    Fight();
    for (const auto& [id, values, isAnswered] : walls) {
        SCOPED_TRACE(id);
        TowerBase& wall = Wall(id, values);
        EnemyBase& enemy = DummyNear(wall, {-1.7f, 0});
        // Exactly one hit lands here, which the exact poison count of 3 relies on.
        Hurt(wall, enemy);
        Run(0.15);
        EXPECT_TRUE(isAnswered(enemy));
        SavePicture(std::string("mechanism_") + id);
        // Enemy and wall both go, and some time passes, so that no leftover effect reaches the
        // next row's enemy.
        enemy.Recycle();
        Remove(wall);
        Run(1.5);
    }
}

TEST_F(TowerMechanics, AGoldenWallTurnsCoinsIntoArmorAndArmorIntoCoins) {
    TowerBase& wall = Wall("T_GoldenBarrier", "0,1,10,2,3,1");
    // 45 coins hold four full tens at 2 armor each, so 8 armor. That armor holds two full threes
    // at 1 coin each, so 2 coins.
    SetCoins(45);
    Fight();
    EXPECT_EQ(wall.Armor(), 8);
    EXPECT_EQ(VirtualCoinManager::GetVirtualCoinByOwner(wall.Object().InstanceId()), 2);
    // The id is taken while the wall still stands, since the coins are looked up by it after the
    // removal.
    const std::int32_t id = wall.Object().InstanceId();
    Remove(wall);
    EXPECT_EQ(VirtualCoinManager::GetVirtualCoinByOwner(id), 0);
}

TEST_F(TowerMechanics, AForceWaveHitsAllRoundAndGrowsHeavierUntilTheFightEnds) {
    TowerBase& generator = Tower({"T_ImpactGenerator", "1.5,5,0.5,1"});
    Fight();
    // The dummies stand on two different sides, so damage to both shows that the wave isn't aimed
    // at one target.
    EnemyBase &left = DummyNear(generator, {-2.5f, 0}), &above = DummyNear(generator, {0, 2.5f});
    ASSERT_TRUE(RunUntil([&] { return WeightOf(generator) >= 5; }));
    Step(6);
    SavePicture("mechanism_wave");
    EXPECT_GE(HealthLost(left), 10);
    EXPECT_GE(HealthLost(above), 10);
    EXPECT_FLOAT_EQ(Stat(generator, AttackRange), 4.5f);
    EXPECT_FLOAT_EQ(generator.Tooltip()->ReadTowerSpecialTooltip(&generator, "TemporaryWeight"),
                    WeightOf(generator) - 2);
    left.Recycle();
    above.Recycle();
    EndFight();
    EXPECT_FLOAT_EQ(WeightOf(generator), 2);
    EXPECT_FLOAT_EQ(Stat(generator, AttackRange), 4);
}

TEST_F(TowerMechanics, SomeTowersFireBulletsOfTheirOwn) {
    const struct {
        const char *id, *values;
        std::int64_t leastDamage;
    } towers[] = {{"T_Steann", "30,30", kDummyHealth * 3 / 10},
                  {"T_VenomSprayer", "1,1,1,1,1", 10},
                  {"T_BloodLaserRifle", "1,1,1,1,5,1,3", 10}};
    Fight();
    for (const auto& [id, values, leastDamage] : towers) {
        SCOPED_TRACE(id);
        TowerBase& tower = Tower({id, values});
        EnemyBase& enemy = DummyNear(tower, {3, -1});
        EXPECT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }, 3));
        EXPECT_GE(HealthLost(enemy), leastDamage);
        Run(0.4);
        SavePicture(std::string("mechanism_") + id);
        enemy.Recycle();
        Remove(tower);
        Run(1);
    }
}

TEST(TowerMechanicRolls, AHugeOverhealIsRolledAtOnce) {
    // The spread of such a roll is about 19,400, so a tolerance of 200,000 is some ten times that
    // and chance won't fail the test.
    EXPECT_NEAR(TowerMechanicRuntimeBinding::RollCrimsonStormBonusStack(2'000'000'000, 25), 500'000'000,
                200'000);
    // A chance above 100 percent still gives at most one stack per unit, so 7 and not 10.
    EXPECT_EQ(TowerMechanicRuntimeBinding::RollCrimsonStormBonusStack(7, 150), 7);
}

}  // namespace
}  // namespace game
