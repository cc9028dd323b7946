#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/invincibility_service.h"
#include "combat/statuses/status_test_fixture.h"
#include "combat/statuses/water_puddle_service.h"
#include "economy/virtual_coin_manager.h"
#include "engine/content/assets.h"
#include "engine/render/material.h"
#include "field/physics2d/light_body.h"
#include "testing/play_units.h"

namespace game {
namespace {

class Statuses : public StatusFixture {};

TEST_F(Statuses, PoisonDealsItsStacksFiveTimesASecondAndCreditsItsTower) {
    TowerBase& source = Plain();
    Fight();
    EnemyBase& enemy = DummyNear(source, {-3, 0});
    ASSERT_TRUE(Services().PoisonRuntime()->TryApplyPoison(&enemy, &source, &source.Object(), 3));
    Run(1.1);
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(&enemy), 3);
    EXPECT_EQ(HealthLost(enemy), 15);
    EXPECT_EQ(enemy.LastDamageSourceID(), "T_TestWall");
    Run(2);
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(&enemy), 0);
    EXPECT_EQ(HealthLost(enemy), 27);
}

TEST_F(Statuses, AFrozenEnemyStandsStillAndWalksOnAfterwards) {
    Fight();
    EnemyBase& enemy = PutEnemy(*this, "Common", {6, 0});
    Run(0.5);
    const float mass = enemy.Rb()->Mass();
    ASSERT_TRUE(Freeze(enemy, 2));
    Run(0.6);
    const float x = enemy.Transform().Position().x;
    Run(1);
    EXPECT_NEAR(enemy.Transform().Position().x, x, 0.05f);
    EXPECT_FLOAT_EQ(enemy.Rb()->Mass(), 2 * mass);
    Run(1.5);
    EXPECT_FALSE(enemy.HasFrozenStatus());
    EXPECT_FLOAT_EQ(enemy.Rb()->Mass(), mass);
    EXPECT_LT(enemy.Transform().Position().x, x - 0.2f);
}

TEST_F(Statuses, AnEnemyComesBackFromThePoolWithoutThem) {
    Fight();
    EnemyBase& first = PutEnemy(*this, "Common", {6, 0});
    first.FillHpTo(1000);
    const float mass = first.Rb()->Mass();
    bool applied = false;
    Freeze(first, -1);
    Services().PoisonRuntime()->TryApplyPoison(&first, nullptr, nullptr, 1);
    Services().Wounds()->TryApplyWound(&first, nullptr, nullptr, 4, applied);
    Step(2);
    HitEnemy(first, 100000);
    Run(2);
    EnemyBase& second = PutEnemy(*this, "Common", {6, 0});
    EXPECT_FALSE(second.HasFrozenStatus());
    EXPECT_FALSE(CombatRuntimeUtility::HasWound(&second));
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(&second), 0);
    EXPECT_FLOAT_EQ(second.Rb()->Mass(), mass);
}

TEST_F(Statuses, WoundsAddToEveryShot) {
    TowerBase& gun = Tower({"T_TestGun"});
    Fight();
    EnemyBase& enemy = DummyNear(gun, {-3, 0});
    bool applied = false;
    Services().Wounds()->TryApplyWound(&enemy, nullptr, nullptr, 1, applied);
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }));
    EXPECT_EQ(HealthLost(enemy), 15);
}

TEST_F(Statuses, AFreezeSpreadsThroughPuddlesThatTouch) {
    Fight();
    BulletInfo info{.standPoint = UnitStandPoint::Gun, .PenetrationNum = -1};
    for (const float y : {-1.f, 0.5f, 3.5f})
        ASSERT_TRUE(Services().WaterPuddles()->SpawnWaterPuddle({4, y, 0}, 1, 10, &info,
                                                                &DragonUnit().Object(), nullptr));
    const auto& dragon = DragonUnit();
    EnemyBase &struck = DummyNear(dragon, {4, -1}), &joined = DummyNear(dragon, {4, 1}),
              &above = DummyNear(dragon, {4.5f, 0.5f}), &apart = DummyNear(dragon, {4, 3.5f});
    GiveTrait(above, "GE_ET_Fly");
    Freeze(struck, 3);
    Run(0.3);
    EXPECT_TRUE(joined.HasFrozenStatus());
    EXPECT_FALSE(above.HasFrozenStatus());
    EXPECT_FALSE(apart.HasFrozenStatus());
    SavePicture("statuses_puddles");
}

TEST_F(Statuses, AnInvincibleTowerTakesNoDamageUntilItsTimeIsUp) {
    TowerBase& wall = Plain();
    Fight();
    EnemyBase& enemy = DummyNear(wall, {-3, 0});
    Services().StatusRuntime()->ApplyInvincible(&wall.Object(), 1,
                                                Load<Material>("Materials/Invincible").Get());
    Run(0.3);
    Strike(wall, enemy, 30);
    EXPECT_EQ(wall.Hp(), 100);
    SavePicture("statuses_invincible");
    Run(2.5);
    EXPECT_EQ(Services().Invincibility()->Count(), 0);
    for (int i = 0; i < 20 && wall.Hp() == 100; ++i) Strike(wall, enemy, 30);
    EXPECT_EQ(wall.Hp(), 70);
}

TEST_F(Statuses, WeaponsLeaveTheirPoolsAndStatuses) {
    Tower({"T_LavaLauncher", "1,0.5,4,3"}, {1, 1});
    Tower({"T_ToxicAcidGun", "1,1,1,1,1,1,1,1,1"}, {1, 5});
    Fight();
    EnemyBase& burnt = DummyNear(*UnitOnCell({1, 1}), {-2.5f, 0});
    EnemyBase& etched = DummyNear(*UnitOnCell({1, 5}), {-2.5f, 0});
    Run(2);
    EXPECT_GT(burnt.RuntimeFireDamageTakenBonusPercent(), 0);
    EXPECT_GT(CombatRuntimeUtility::GetPoisonStack(&etched), 0);
    SavePicture("statuses_pools");
}

TEST_F(Statuses, AGoldenThornFollowsTheCoinsAndTakesItsSpikesWithIt) {
    TowerBase& gun = Tower({"T_TestGun"});
    SpikeHostCommands::Apply(&gun.Object(), 1);
    const auto setCoins = [](std::int32_t coins) {
        VirtualCoinManager::Unregister(77);
        VirtualCoinManager::Register(77, coins - VirtualCoinManager::EffectiveCoin());
    };
    GeneBase& thorn = Gene({"P_GoldenThorn", "10,1,5"});
    for (const auto& [coins, spikes] : {std::pair{35, 3}, {80, 5}, {29, 2}}) {
        setCoins(coins);
        EXPECT_EQ(SpikesOf(gun), 1 + spikes) << coins;
    }
    Remove(thorn);
    EXPECT_EQ(SpikesOf(gun), 1);
}

TEST_F(Statuses, PhoenixAshRevivesATowerOnlyOnce) {
    const Ref<TowerBase> gun = &Tower({"T_TestGun"});
    Gene({"P_PhoenixAsh", "25"}, kBeside);
    Gene({"P_PhoenixAsh", "25"}, kAbove);
    Fight();
    EnemyBase& enemy = DummyNear(*gun, {-3, 0});
    Strike(*gun, enemy, 500);
    ASSERT_FALSE(gun->IsDead());
    EXPECT_EQ(gun->Hp(), 25);
    Strike(*gun, enemy, 500);
    EXPECT_TRUE(!gun || gun->IsDead());
}

TEST_F(Statuses, AGlitchyThornSpikesItsNeighboursForEachFifthItLoses) {
    TowerBase& wall = Plain(kHere);
    GeneBase& thorn = Gene({"P_GlitchyThorn", "1,45,2"});
    TowerBase& trap = PutTower(*this, "T_RustySpikes", kBeside + Vector2Int{0, 1});
    Run(2);
    EXPECT_EQ(thorn.Hp(), 100);
    Fight();
    ASSERT_TRUE(RunUntil([&] { return thorn.Hp() < 100; }));
    EXPECT_EQ(SpikesOf(wall), 4);
    EXPECT_EQ(SpikesOf(trap), 0);
}

TEST_F(Statuses, TheTooltipCountsWhatATowersShotsCarry) {
    TowerBase& gun = Tower({"T_PoisonGun", "3"});
    const GameplayTooltipSnapshot numbers = Services().Tooltip()->ReadGameplayTooltip(&gun.Object());
    EXPECT_EQ(numbers, (GameplayTooltipSnapshot{
                           .Poison = 3, .TargetCount = 1, .Impulse = numbers.Impulse, .Damage = 10}));
}

TEST(CombatTexts, AValueHasOneDecimalOnlyWhenItNeedsIt) {
    for (const auto& [value, text] :
         {std::pair{3.f, "3"}, {2.5f, "2.5"}, {1.96f, "2"}, {0.04f, "0"}, {2.25f, "2.2"}})
        EXPECT_EQ(GameplayRuntimeUtility::FormatFloatingValue(value), text);
}

}  // namespace
}  // namespace game
