/*
 * Pins down the rounding, clamping and bookkeeping of enemy health with worked numbers. The
 * arithmetic and initialization tests check single results; the binding test walks one object from
 * unbound through writes and death to cleared, so each step there depends on the values left by
 * the one before.
 */
#include "combat/unit_state/enemies/enemy_health.h"

#include "combat/unit_state/test_units.h"

#include <gmock/gmock.h>

#include <limits>

namespace game {
namespace {

constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();

TEST(EnemyHealthArithmetic, RoundsUpInSinglePrecision) {
    EXPECT_EQ(EnemyHealthArithmetic::CeilClamped(std::numeric_limits<double>::quiet_NaN()), 0);
    EXPECT_EQ(EnemyHealthArithmetic::CeilClamped(-3), 0);
    EXPECT_EQ(EnemyHealthArithmetic::CeilClamped(0.1), 1);
    EXPECT_EQ(EnemyHealthArithmetic::CeilClamped(1e30), kMost);
    EXPECT_EQ(EnemyHealthArithmetic::Scale(100, 1.1f), 110) << "a double would give 111";
    // Float has 24 bits of precision, so 16,777,217 becomes 16,777,216 even when multiplied by 1.
    EXPECT_EQ(EnemyHealthArithmetic::Scale((1 << 24) + 1, 1), 1 << 24);
    EXPECT_EQ(EnemyHealthArithmetic::Scale(100, 0), 1);
}

TEST(EnemyHealthInitialization, MultipliesContentWaveCurseAndDifficulty) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    EnemyHealthInitialization health;
    health.Reset(100, 1.25f, 0.7f);
    // 100 × 1.25 × 0.7 is 87.5, rounded up.
    EXPECT_EQ(health.CalculateBeforeCallbacks(), 88);
    health.SetMultiplier("Difficulty.EnemyAllPower", 9);
    health.SetMultiplier("Difficulty.EnemyAllPower", 1.2f);
    EXPECT_EQ(health.AddMultiplier("R", 1.1f), 1);
    // The 9 was replaced, not multiplied in: 88 × 1.2 × 1.1 is about 116.2, rounded up to 117.
    EXPECT_EQ(health.CalculateAfterCallbacks(88), 117);
    EXPECT_EQ(health.AddMultiplier("R", 1), 2);
    std::vector<std::string> keys;
    for (const AttributeDependencyInput& input : health.CaptureInputs(*unit, true))
        keys.push_back(input.attributeKey.Text());
    // The order matters as well: base inputs, their rounded result, the callbacks as registered,
    // then the final health.
    EXPECT_THAT(keys, testing::ElementsAre(
                          "Content.Health.Float", "Enemy.Wave.HealthFactor", "Skill.CursedDoll.HealthFactor",
                          "FloatProduct.Ceil.ClampLong.Minimum1", "Callback.0.Difficulty.EnemyAllPower.0",
                          "Callback.1.R.1", "Callback.2.R.2", "LongTimesFloat.Ceil.ClampLong.Minimum1"));
    ExpectError(ErrorKind::Argument, "生成生命输入必须声明规则。", [&] { health.AddMultiplier(" ", 1); });
    // Zero content health still yields 1, and Reset drops the earlier multipliers.
    health.Reset(0, 1, 1);
    EXPECT_EQ(health.CalculateBeforeCallbacks(), 1);
    EXPECT_TRUE(health.Multipliers().empty());
}

TEST(EnemyHealthBinding, WritesUntilDeathAndRemembersTheLastValues) {
    TestUnits test;
    EnemyHealthBinding health;
    EXPECT_EQ(health.Health(), 1);
    EXPECT_EQ(health.Damage(5), 0);
    health.Bind(test.AddUnit()->AbilitySystem(), *test.schema);
    const auto values = [&] { return std::pair(health.Health(), health.MaximumHealth()); };
    using Values = std::pair<std::int64_t, std::int64_t>;
    EXPECT_EQ(values(), Values(1, 1));
    health.Set(200, 100);
    EXPECT_EQ(health.Damage(20), 20);
    // Health stands at 80 of 100 here, so the lower maximum pulls it down to 50.
    health.SetMaximum(50, false);
    EXPECT_EQ(values(), Values(50, 50));
    health.SetMaximum(0, true);
    EXPECT_EQ(values(), Values(1, 1));
    health.Set(90, 100);
    EXPECT_EQ(health.Recover(50, false), 10);
    // SetCurrent may exceed the maximum; the first Recover leaves the overflow alone, the second
    // clips it.
    health.SetCurrent(120);
    EXPECT_EQ(health.Recover(50, false), 0);
    EXPECT_EQ(values(), Values(120, 100));
    health.Recover(50, true);
    EXPECT_EQ(values(), Values(100, 100));
    EXPECT_EQ(health.Damage(500), 100);

    // The damage above left 0 of 100, and those values must survive the later writes until Clear.
    health.CaptureDeath();
    health.Set(7, 7);
    EXPECT_EQ(health.Recover(50, false), 0);
    EXPECT_EQ(values(), Values(0, 100));
    health.Clear();
    EXPECT_EQ(values(), Values(1, 1));
}

}  // namespace
}  // namespace game
