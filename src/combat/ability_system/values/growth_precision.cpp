/*
 * Converts modifier values to whole millionths and back, and counts progress into growth. Floats
 * are rounded as doubles, while whole numbers and fractions stay in integer or exact arithmetic,
 * so large inputs fail instead of losing digits.
 */
#include "combat/ability_system/values/growth_precision.h"

#include "combat/ability_system/values/exact_ratio.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

namespace game {

std::int64_t GameplayGrowthPrecision::Quantize(double value) {
    // A double holds 2^63 but not 2^63 - 1, so the upper bound is excluded; -2^63 itself fits.
    constexpr double kTwoTo63 = 9223372036854775808.0;
    const double units = engine::RoundHalfAwayFromZero(value * static_cast<double>(Scale));
    // Written so that NaN fails too.
    if (!(units >= -kTwoTo63 && units < kTwoTo63))
        engine::ThrowOutOfRange("value", "成长输入超出百万分位long范围。");
    return static_cast<std::int64_t>(units);
}

std::int64_t GameplayGrowthPrecision::ReadUnits(const GameplayModifierValue& value) {
    if (value.IsInteger()) return engine::MultiplyChecked(value.GetInteger(), Scale);
    if (!value.IsRatio()) return Quantize(value.ToApproximateDouble());
    // Values from FromUnits come back without any arithmetic.
    if (value.Denominator() == Scale) return value.Numerator();
    // Rounds once, after the exact product: 2/3 gives 666,667.
    return (GameplayExactRatio::From(value) * GameplayExactRatio(Scale))
        .Round(GameplayIntegerRounding::NearestAwayFromZero);
}

GameplayModifierValue GameplayGrowthPrecision::FromUnits(std::int64_t units) {
    return GameplayModifierValue::FromRatio(units, Scale);
}

float GameplayGrowthPrecision::ToFloat(std::int64_t units) {
    return static_cast<float>(static_cast<double>(units) / static_cast<double>(Scale));
}

void GameplayGrowthPrecision::AdvanceThreshold(std::int32_t& progress, std::int64_t& units,
                                               std::int32_t delta, std::int32_t threshold,
                                               std::int64_t growthUnits) {
    if (threshold <= 0 || progress < 0 || delta < 0 || units < 0 || growthUnits < 0)
        engine::ThrowOutOfRange("progress", "阈值成长需要非负输入及正阈值。");
    const std::int64_t total = std::int64_t{progress} + delta;
    // Both checked steps finish before units is written, and progress follows last, so an overflow
    // leaves both unchanged.
    units = engine::AddChecked(units, engine::MultiplyChecked(growthUnits, total / threshold));
    progress = static_cast<std::int32_t>(total % threshold);
}

}  // namespace game
