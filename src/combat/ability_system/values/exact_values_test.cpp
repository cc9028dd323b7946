/*
 * Checks modifier values, exact ratios and growth units together, with inputs at the edges:
 * halves, negative zero, the largest whole numbers a float can hold and the ends of int64. A value
 * keeps a number as entered, a ratio does exact arithmetic on it, and growth counts it in
 * millionths. The tests share no state, so they can run in any order.
 */
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/values/exact_ratio.h"
#include "combat/ability_system/values/growth_precision.h"
#include "combat/ability_system/values/modifier_value.h"

#include <gtest/gtest.h>

#include <limits>

namespace game {
namespace {

using engine::BigInteger;
using engine::ErrorKind;
using Value = GameplayModifierValue;
using Growth = GameplayGrowthPrecision;
constexpr std::int64_t kMax = std::numeric_limits<std::int64_t>::max();

TEST(ModifierValue, KeepsFractionsAsGiven) {
    // Equality looks at the parts as entered, so equal amounts can be different values. Only the
    // ratio, which reduces, compares the amounts.
    EXPECT_NE(Value(2, 4), Value(1, 2));
    EXPECT_NE(Value(2, 4).GetHashCode(), Value(1, 2).GetHashCode());
    EXPECT_EQ(GameplayExactRatio::From(Value(2, 4)).CompareTo(GameplayExactRatio::From(Value(1, 2))), 0);
    EXPECT_EQ(Value(-0.0f), Value(0.0f));
    // Equal values need equal hashes, although the bits of the two zeros differ.
    EXPECT_EQ(Value(-0.0f).GetHashCode(), Value(0.0f).GetHashCode());
    // The kind counts too: a float zero is not the whole number zero.
    EXPECT_NE(Value(0.0f), Value(0));
    EXPECT_EQ(GameplayExactRatio::From(Value(-3, 4)).ToString(), "-3/4");
    EXPECT_FALSE(Value().IsValid());
}

TEST(ModifierValue, RefusesWhatIsNoNumber) {
    for (const float number :
         {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()})
        EXPECT_EQ(ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { Value value(number); }).Parameter(),
                  "number");
    for (const std::int64_t denominator : {0, -1})
        EXPECT_EQ(ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { Value(5, denominator); }).Parameter(),
                  "denominator");
}

TEST(ModifierValue, BecomesAFloatOnlyWithoutLoss) {
    // 2^24 still fits a float exactly. 2^24 + 1 below becomes 16,777,216 and fails the comparison
    // after the cast back, while kMax becomes 2^63 and is stopped by the range test.
    EXPECT_EQ(Value(16'777'216).GetFloat(), 16777216.0f);
    // A power of two is exact in a float, and -2^63 is still inside int64, unlike 2^63.
    EXPECT_EQ(Value(std::numeric_limits<std::int64_t>::min()).GetFloat(), -9223372036854775808.0f);
    for (const std::int64_t inexact : {std::int64_t{16'777'217}, kMax})
        ExpectError(ErrorKind::InvalidOperation, "整数来源不能无损转换为float，必须使用整数聚合路径。",
                    [&] { Value(inexact).GetFloat(); });
    ExpectError(ErrorKind::InvalidOperation, "精确分数不能隐式转换成float。", [] { Value(1, 2).GetFloat(); });
    ExpectError(ErrorKind::InvalidOperation, "来源输入未初始化。", [] { Value().GetFloat(); });
    ExpectError(ErrorKind::InvalidOperation, "该来源输入不是整数。", [] { Value(1.0f).GetInteger(); });
    ExpectError(ErrorKind::InvalidOperation, "来源不是分数。", [] { GameplayExactRatio::From(Value(1.0f)); });
    EXPECT_EQ(Value(1, 2).ToApproximateFloat(), 0.5f);
}

TEST(ExactRatio, RoundsEachWay) {
    struct Case {
        std::int64_t numerator, denominator;
        std::int64_t towardZero, ceiling, floor, nearest;
    };
    // Halves of both signs tell the modes apart: -5/2 gives -2 toward zero and for the ceiling,
    // but -3 for the floor and the nearest. With thirds the nearest is the floor for 7/3 and the
    // ceiling for -7/3. Whole results must stay as they are.
    for (const Case& c : {Case{5, 2, 2, 3, 2, 3}, Case{-5, 2, -2, -2, -3, -3}, Case{7, 3, 2, 3, 2, 2},
                          Case{-7, 3, -2, -2, -3, -2}, Case{6, 3, 2, 2, 2, 2}, Case{0, 7, 0, 0, 0, 0}}) {
        const GameplayExactRatio ratio{BigInteger(c.numerator), BigInteger(c.denominator)};
        EXPECT_EQ(ratio.Round(GameplayIntegerRounding::TowardZero), c.towardZero) << ratio.ToString();
        EXPECT_EQ(ratio.Round(GameplayIntegerRounding::Ceiling), c.ceiling) << ratio.ToString();
        EXPECT_EQ(ratio.Round(GameplayIntegerRounding::Floor), c.floor) << ratio.ToString();
        EXPECT_EQ(ratio.Round(GameplayIntegerRounding::NearestAwayFromZero), c.nearest) << ratio.ToString();
    }
}

TEST(ExactRatio, StaysInLowestTermsBeyond64Bits) {
    const auto ratio = [](std::int64_t a, std::int64_t b) {
        return GameplayExactRatio{BigInteger(a), BigInteger(b)};
    };
    EXPECT_EQ(ratio(6, 4).ToString(), "3/2");
    EXPECT_EQ(ratio(0, 7).ToString(), "0");
    // 3/18 + 6/18 is 9/18, which must come out reduced.
    EXPECT_EQ((ratio(1, 6) + ratio(1, 3)).ToString(), "1/2");
    GameplayExactRatio product(1);
    // kMax to the fifth needs about 315 bits. Rounding it to int64 must fail, yet five factors of
    // 1/kMax must bring back exactly 1, so no digit may be lost on the way.
    for (int i = 0; i < 5; ++i) product = product * ratio(kMax, 1);
    ExpectError(ErrorKind::Overflow, "", [&] { product.Round(GameplayIntegerRounding::Floor); });
    for (int i = 0; i < 5; ++i) product = product * ratio(1, kMax);
    EXPECT_EQ(product.ToString(), "1");
}

TEST(GrowthPrecision, ReadsMillionths) {
    // 2.5 units become 3 and -2.5 become -3. Further down, 1e13 would be 1e19 units, more than
    // int64 holds.
    EXPECT_EQ(Growth::Quantize(2.5e-6), 3);
    EXPECT_EQ(Growth::Quantize(-2.5e-6), -3);
    EXPECT_EQ(Growth::Quantize(5e-7), 1);
    for (const double bad : {std::numeric_limits<double>::quiet_NaN(), 1e13})
        ExpectError(ErrorKind::ArgumentOutOfRange, "成长输入超出百万分位long范围。",
                    [&] { Growth::Quantize(bad); });

    // The float 2.5e-6f lies slightly below the double of the same text, so it gives 2 units where
    // the double above gives 3. -1/2,000,000 is exactly half a unit and goes away from zero to -1.
    const std::pair<Value, std::int64_t> cases[] = {
        {Value(1, 3), 333'333},
        {Value(2, 3), 666'667},
        {Value(-1, 2'000'000), -1},
        {Value(0.1f), 100'000},
        {Value(2.5e-6f), 2},
        {Value(1, 4), 250'000},
        {Value(7), 7'000'000},
        {Growth::FromUnits(kMax), kMax},
        {Value(9'223'372'036'854), 9223372036854000000},
    };
    for (const auto& [value, units] : cases) EXPECT_EQ(Growth::ReadUnits(value), units);
    // One more than the last case of the table: times a million it passes kMax, while
    // 9,223,372,036,854 still fits.
    ExpectError(ErrorKind::Overflow, "", [] { Growth::ReadUnits(Value(9'223'372'036'855)); });
    ExpectError(ErrorKind::Overflow, "", [] { Growth::ReadUnits(Value(kMax, 2)); });
    EXPECT_EQ(Growth::ToFloat(250'000), 0.25f);
}

TEST(GrowthPrecision, ThresholdsTurnProgressIntoGrowth) {
    std::int32_t progress = 3;
    std::int64_t units = 0;
    // 3 + 5 = 8 fills the threshold of 4 twice with nothing left over, hence 2 * 250,000 units.
    Growth::AdvanceThreshold(progress, units, 5, 4, 250'000);
    EXPECT_EQ(progress, 0);
    EXPECT_EQ(units, 500'000);

    progress = 2147483647;
    units = 0;
    // The sum is 4,294,967,294, too large for int32, and fills the threshold of 2 exactly
    // 2,147,483,647 times.
    Growth::AdvanceThreshold(progress, units, 2147483647, 2, 1);
    EXPECT_EQ(progress, 0);
    EXPECT_EQ(units, 2147483647);

    progress = 3;
    units = kMax - 1;
    // 3 + 1 fills two thresholds, and kMax - 1 + 2 overflows. The checks at the end prove that
    // neither variable was touched.
    ExpectError(ErrorKind::Overflow, "", [&] { Growth::AdvanceThreshold(progress, units, 1, 2, 1); });
    ExpectError(ErrorKind::ArgumentOutOfRange, "阈值成长需要非负输入及正阈值。",
                [&] { Growth::AdvanceThreshold(progress, units, 1, 0, 1); });
    EXPECT_EQ(progress, 3);
    EXPECT_EQ(units, kMax - 1);
}

}  // namespace
}  // namespace game
