#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "catalog/damage/damage_int_math.h"

// The counts and amounts of tower mechanisms stop at the ends of their range; endless runs do get there.
namespace game::mechanic_math {

inline std::int32_t SaturatingAddPositive(std::int32_t left, std::int32_t right) {
    return DamageIntMath::ClampToDamageInt(std::int64_t{std::max(0, left)} + std::max(0, right));
}

inline std::int32_t SaturatingMultiplyPositive(std::int32_t value, std::int64_t multiplier) {
    if (value < 1 || multiplier < 1) return 0;
    return DamageIntMath::TruncateToDamageInt(value * static_cast<double>(multiplier));
}

// `perStep` for each whole `step` in the amount; nothing when either is below 1.
inline std::int32_t PerStep(std::int32_t amount, std::int32_t step, std::int32_t perStep) {
    return step < 1 ? 0 : SaturatingMultiplyPositive(perStep, amount / step);
}

inline float CapToFloat(double value) {
    constexpr double kLargest = static_cast<double>(std::numeric_limits<float>::max());
    return static_cast<float>(std::clamp(value, -kLargest, kLargest));
}

inline float CappedSum(float left, float right) {
    return CapToFloat(static_cast<double>(left) + static_cast<double>(right));
}

inline float CappedProduct(double count, float each) {
    return CapToFloat(count * static_cast<double>(each));
}

}  // namespace game::mechanic_math
