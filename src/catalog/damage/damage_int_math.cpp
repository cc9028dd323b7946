/*
 * Each function works in a wider type, double or 64-bit, and narrows to 32 bits only at the end,
 * so overflow becomes the limit.
 */
#include "catalog/damage/damage_int_math.h"

#include "engine/base/numbers.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

constexpr std::int32_t kMost = std::numeric_limits<std::int32_t>::max();

}  // namespace

std::int32_t DamageIntMath::TruncateToDamageInt(double value) {
    // ToInt32 truncates, stops at the limits and takes NaN for 0.
    return std::max(ToInt32(value), 0);
}

std::int32_t DamageIntMath::ClampToDamageInt(std::int64_t value) {
    return static_cast<std::int32_t>(Clamp<std::int64_t>(value, 0, kMost));
}

std::int32_t DamageIntMath::RoundToDamageInt(double value) {
    return TruncateToDamageInt(RoundHalfAwayFromZero(value));
}

std::int32_t DamageIntMath::Multiply(std::int32_t damage, float multiplier) {
    // NaN passes this test, as comparisons with it are false, and becomes 0 in the conversion.
    if (damage < 1 || multiplier <= 0) return 0;
    return RoundToDamageInt(damage * static_cast<double>(multiplier));
}

std::int32_t DamageIntMath::CeilMultiply(std::int32_t damage, float multiplier) {
    if (damage < 1 || multiplier <= 0) return 0;
    double product = damage * static_cast<double>(multiplier);
    const double nearest = RoundHalfToEven(product);
    // 10 × 0.3f is about 3.00000012; it lies within 0.000003 of 3 and stays 3 instead of rising to
    // 4. Below 1 the tolerance stays at 0.000001.
    const double tolerance = std::max(1.0, std::abs(product)) * 0.000001;
    if (std::abs(product - nearest) <= tolerance) product = nearest;
    return ClampToDamageInt(ToInt64(std::ceil(product)));
}

std::int32_t DamageIntMath::Add(std::int32_t left, std::int32_t right) {
    return ClampToDamageInt(std::int64_t{left} + right);
}

}  // namespace game
