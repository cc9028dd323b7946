/*
 * Computes repeatable gradient noise and spring-like following. PerlinNoise hashes the four
 * corners of a cell to slopes and blends their rises, while the SmoothDamp functions share the
 * Damp template for numbers and vectors. Nothing is stored between calls: the noise reads a
 * constant table, and the spring's only memory is the caller's velocity.
 */
#include "engine/base/smoothing.h"

#include "engine/base/numbers.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace engine {
namespace {

// A fixed shuffle of 0 … 255, so that the noise never changes between versions.
constexpr std::array<std::uint8_t, 256> kShuffled = [] {
    std::array<std::uint8_t, 256> table{};
    for (int i = 0; i < 256; ++i) table[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(i);
    std::uint32_t state = 20011;
    for (std::uint32_t left = 256; left > 1; --left) {
        state = state * 1664525u + 1013904223u;
        // Takes the higher bits, since the lowest ones of such a generator repeat after a few
        // steps. Another constant or order here would change all noise.
        std::swap(table[left - 1], table[(state >> 16) % left]);
    }
    return table;
}();

std::uint8_t CornerHash(std::int64_t x, std::int64_t y) {
    // Only the low 8 bits of x and y count, so the pattern repeats every 256 cells. Negative cells
    // work too: -1 & 255 is 255.
    return kShuffled[static_cast<std::size_t>((kShuffled[static_cast<std::size_t>(x & 255)] + y) & 255)];
}

// Slope of the corner towards the point: eight directions, all equally steep.
float CornerRise(std::uint8_t hash, float dx, float dy) {
    constexpr float kDiagonal = 0.70710678f;
    constexpr Vector2 kDirections[] = {{1, 0},
                                       {-1, 0},
                                       {0, 1},
                                       {0, -1},
                                       {kDiagonal, kDiagonal},
                                       {-kDiagonal, kDiagonal},
                                       {kDiagonal, -kDiagonal},
                                       {-kDiagonal, -kDiagonal}};
    return Dot(kDirections[hash & 7], {dx, dy});
}

float Fade(float t) {
    // Slope and curvature are 0 at both 0 and 1, so neighbouring cells join without a visible
    // crease.
    return t * t * t * (t * (t * 6 - 15) + 10);
}

// What is left of a distance after a time, for a spring that is critically damped; close to exp(-x).
float Remaining(float x) {
    return 1 / (1 + x + 0.48f * x * x + 0.235f * x * x * x);
}

// For a float argument these plain overloads win over the templates, which lets Damp have one
// body.
float LengthOf(float value) {
    return std::fabs(value);
}
template <class Vector>
float LengthOf(const Vector& value) {
    return value.Length();
}

float DotOf(float a, float b) {
    return a * b;
}
template <class Vector>
float DotOf(const Vector& a, const Vector& b) {
    return Dot(a, b);
}

template <class T>
T Damp(T current, T target, T& velocity, float smoothTime, float delta, float maxSpeed) {
    // Written this way round so that a NaN delta also leaves position and velocity alone.
    if (!(delta > 0)) return current;
    smoothTime = std::max(smoothTime, 0.0001f);
    const float omega = 2 / smoothTime;
    const float remaining = Remaining(omega * delta);
    T away = current - target;
    // Limits speed by shortening the distance the spring sees. With an infinite maxSpeed nothing
    // is cut, and for limits from 0 up the division only happens with a length above 0.
    const float most = maxSpeed * smoothTime, length = LengthOf(away);
    if (length > most) away = away * (most / length);
    const T goal = current - away;
    // The exact solution of the spring, but for the approximated exp. From 0 to 10 at rest with
    // smoothTime 0.5 and delta 0.1: omega is 4, remaining 0.67, away -10, push -4, so velocity
    // becomes about 10.7 and result 10 - 14 * 0.67, about 0.62.
    const T push = (velocity + away * omega) * delta;
    velocity = (velocity - push * omega) * remaining;
    const T result = goal + (away + push) * remaining;
    // Past the target: stop there.
    if (DotOf(target - current, result - target) > 0) {
        // A speed kept here would carry the next call off the target: current equals target then,
        // the product above is 0, and the check wouldn't stop it.
        velocity = T{};
        return target;
    }
    return result;
}

}  // namespace

float PerlinNoise(float x, float y) {
    if (!std::isfinite(x) || !std::isfinite(y)) return 0.5f;
    const float left = std::floor(x), bottom = std::floor(y);
    const std::int64_t cellX = ToInt64(left), cellY = ToInt64(bottom);
    const float dx = x - left, dy = y - bottom;
    const float fadeX = Fade(dx), fadeY = Fade(dy);
    // Far away the cells no longer have a next number.
    const std::int64_t nextX = (cellX & 255) + 1, nextY = (cellY & 255) + 1;
    // Each corner gets the point's offset from itself, hence dx - 1 on the right. On whole
    // coordinates the rises and fades that count are 0, so the result there is 0.5.
    const float low = LerpUnclamped(CornerRise(CornerHash(cellX, cellY), dx, dy),
                                    CornerRise(CornerHash(nextX, cellY), dx - 1, dy), fadeX);
    const float high = LerpUnclamped(CornerRise(CornerHash(cellX, nextY), dx, dy - 1),
                                     CornerRise(CornerHash(nextX, nextY), dx - 1, dy - 1), fadeX);
    // The rises reach ±√½ in the middle of a cell.
    return Clamp01(0.5f + LerpUnclamped(low, high, fadeY) * 0.70710678f);
}

float SmoothDamp(float current, float target, float& velocity, float smoothTime, float delta,
                 float maxSpeed) {
    return Damp(current, target, velocity, smoothTime, delta, maxSpeed);
}
float SmoothDampAngle(float current, float target, float& velocity, float smoothTime, float delta,
                      float maxSpeed) {
    // Moves the target to the nearest equal angle: from 350 to 10 it aims at 370. The result isn't
    // wrapped back and may leave 0 … 360.
    return Damp(current, current + DeltaAngle(current, target), velocity, smoothTime, delta, maxSpeed);
}
Vector2 SmoothDamp(Vector2 current, Vector2 target, Vector2& velocity, float smoothTime, float delta,
                   float maxSpeed) {
    return Damp(current, target, velocity, smoothTime, delta, maxSpeed);
}
Vector3 SmoothDamp(Vector3 current, Vector3 target, Vector3& velocity, float smoothTime, float delta,
                   float maxSpeed) {
    return Damp(current, target, velocity, smoothTime, delta, maxSpeed);
}

}  // namespace engine
