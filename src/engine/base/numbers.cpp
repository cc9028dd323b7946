/*
 * Gives arithmetic a defined result where plain C++ would overflow or depend on rounding noise.
 * Conversions from floating point and the saturating functions stop at the integer limits, while
 * the checked ones throw an Overflow error. The rest compares floats with a tolerance and handles
 * steps and angles.
 */
#include "engine/base/numbers.h"

#include "engine/base/error.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace engine {
namespace {

constexpr float kSmallestPositive = 1.401298e-45f;

template <class Int>
Int Saturate(double value) {
    // NaN passes neither comparison below and would reach the cast, which is undefined for values
    // that don't fit.
    if (std::isnan(value)) return 0;
    // The upper limit as a double is one above the largest integer.
    if (value >= -static_cast<double>(std::numeric_limits<Int>::min()))
        return std::numeric_limits<Int>::max();
    if (value <= static_cast<double>(std::numeric_limits<Int>::min())) return std::numeric_limits<Int>::min();
    // Cuts toward zero: -2.7 gives -2.
    return static_cast<Int>(value);
}

[[noreturn]] void ThrowOverflow() {
    throw Error(ErrorKind::Overflow, "Arithmetic operation resulted in an overflow.");
}

}  // namespace

// The rounding mode is never changed, so nearbyint rounds half to even.
double RoundHalfToEven(double value) {
    return std::nearbyint(value);
}
float RoundHalfToEven(float value) {
    return std::nearbyint(value);
}
double RoundHalfAwayFromZero(double value) {
    return std::round(value);
}
float RoundHalfAwayFromZero(float value) {
    return std::round(value);
}

std::int32_t ToInt32(double value) {
    return Saturate<std::int32_t>(value);
}
std::int64_t ToInt64(double value) {
    return Saturate<std::int64_t>(value);
}
std::int32_t FloorToInt(float value) {
    return ToInt32(std::floor(value));
}
std::int32_t CeilToInt(float value) {
    return ToInt32(std::ceil(value));
}

std::int32_t AddSaturating(std::int32_t a, std::int32_t b) {
    // Widened before adding, so the sum can't overflow; a product of two 32-bit numbers fits into
    // 64 bits too.
    return ClampToInt32(std::int64_t{a} + b);
}
std::int32_t MultiplySaturating(std::int32_t a, std::int32_t b) {
    return ClampToInt32(std::int64_t{a} * b);
}
std::int32_t ClampToInt32(std::int64_t value) {
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, std::numeric_limits<std::int32_t>::min(),
                                                              std::numeric_limits<std::int32_t>::max()));
}

std::int64_t AddChecked(std::int64_t a, std::int64_t b) {
    std::int64_t result;
    if (__builtin_add_overflow(a, b, &result)) ThrowOverflow();
    return result;
}
std::int64_t SubtractChecked(std::int64_t a, std::int64_t b) {
    std::int64_t result;
    if (__builtin_sub_overflow(a, b, &result)) ThrowOverflow();
    return result;
}
std::int64_t MultiplyChecked(std::int64_t a, std::int64_t b) {
    std::int64_t result;
    if (__builtin_mul_overflow(a, b, &result)) ThrowOverflow();
    return result;
}
std::int32_t ToInt32Checked(std::int64_t value) {
    // Clamping changes just the values that don't fit.
    if (value != ClampToInt32(value)) ThrowOverflow();
    return static_cast<std::int32_t>(value);
}

// The tolerance is a millionth of the larger value: 1000 and 1000.0005 count as equal, since it is
// 0.001 there. The tiny lower bound is needed for two zeros, where 0 < 0 would be false.
bool Approximately(float a, float b) {
    return std::fabs(b - a) <
           std::max(0.000001f * std::max(std::fabs(a), std::fabs(b)), kSmallestPositive * 8);
}
bool ApproximatelyZero(float value) {
    return std::fabs(value) < kSmallestPositive * 8;
}

float MoveTowards(float from, float to, float maxStep) {
    // Returns `to` itself within reach, so repeated steps arrive exactly and never overshoot.
    if (std::fabs(to - from) <= maxStep) return to;
    return from + std::copysign(maxStep, to - from);
}
// For a positive length. Repeat(-30, 360) is -30 + 360 = 330, as floor gives -1; the clamp catches
// rounding just outside the range.
float Repeat(float value, float length) {
    return std::clamp(value - std::floor(value / length) * length, 0.0f, length);
}
// The shorter way round, above -180 and up to 180: from 350 to 10 gives 20, from 10 to 350 gives
// 340 - 360 = -20.
float DeltaAngle(float fromDegrees, float toDegrees) {
    const float delta = Repeat(toDegrees - fromDegrees, 360);
    return delta > 180 ? delta - 360 : delta;
}

}  // namespace engine
