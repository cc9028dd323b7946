#pragma once

#include <concepts>
#include <cstdint>

namespace engine {

// Any type of whole numbers; neither bool nor char.
template <class T>
concept WholeNumber = std::integral<T> && !std::same_as<T, bool> && !std::same_as<T, char>;

// Every rounding has a name: nobody casts a float to an integer bare.
double RoundHalfToEven(double value);
float RoundHalfToEven(float value);
double RoundHalfAwayFromZero(double value);
float RoundHalfAwayFromZero(float value);

// Truncates; what doesn't fit ends at the nearest limit, NaN gives 0.
std::int32_t ToInt32(double value);
std::int64_t ToInt64(double value);
inline std::int32_t RoundToInt(float value) {
    return ToInt32(static_cast<double>(RoundHalfToEven(value)));
}
std::int32_t FloorToInt(float value);
std::int32_t CeilToInt(float value);

// int32 arithmetic that stops at its limits.
std::int32_t AddSaturating(std::int32_t a, std::int32_t b);
std::int32_t MultiplySaturating(std::int32_t a, std::int32_t b);
std::int32_t ClampToInt32(std::int64_t value);
// In 64 bits: the lowest int32 has no positive twin.
constexpr std::int64_t AbsoluteValue(std::int32_t value) {
    return value < 0 ? -std::int64_t{value} : value;
}

// int64 arithmetic that throws an overflow error ("Arithmetic operation resulted in an overflow.").
std::int64_t AddChecked(std::int64_t a, std::int64_t b);
std::int64_t SubtractChecked(std::int64_t a, std::int64_t b);
std::int64_t MultiplyChecked(std::int64_t a, std::int64_t b);
std::int32_t ToInt32Checked(std::int64_t value);

// |a − b| < max(0.000001 × max(|a|, |b|), 8 × the smallest positive float).
bool Approximately(float a, float b);
bool ApproximatelyZero(float value);

template <class T>
constexpr T Clamp(T value, T least, T most) {
    return value < least ? least : value > most ? most : value;
}
constexpr float Clamp01(float value) {
    return value < 0 ? 0 : value > 1 ? 1 : value;
}
constexpr float Lerp(float a, float b, float t) {
    return a + (b - a) * Clamp01(t);
}
constexpr float LerpUnclamped(float a, float b, float t) {
    return a + (b - a) * t;
}
// From 0 to 1, slow at both ends.
constexpr float SmoothStep(float t) {
    t = Clamp01(t);
    return t * t * (3 - 2 * t);
}
// 0 when a equals b.
constexpr float InverseLerp(float a, float b, float value) {
    return a == b ? 0 : Clamp01((value - a) / (b - a));
}
float MoveTowards(float from, float to, float maxStep);
// Wraps into 0 ≤ result < length.
float Repeat(float value, float length);
// The shortest way from one angle to the other, −180 < result ≤ 180.
float DeltaAngle(float fromDegrees, float toDegrees);
constexpr float kPi = 3.14159265358979f;
constexpr float kDegreesToRadians = kPi / 180;
constexpr float kRadiansToDegrees = 180 / kPi;

}  // namespace engine
