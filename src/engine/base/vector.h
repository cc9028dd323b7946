/*
 * Small value types for points, directions and grid cells, with arithmetic that returns new values
 * and compound operators built on it. Equality is exact, component by component; Approximately is
 * there for results of float arithmetic. Flat vectors turn into spatial ones by themselves, while
 * the way back has to be asked for with XY().
 */
#pragma once

#include <cmath>
#include <cstdint>
#include <functional>

namespace engine {

struct Vector2 {
    float x = 0, y = 0;

    constexpr bool operator==(const Vector2&) const = default;
    constexpr Vector2 operator+(Vector2 o) const { return {x + o.x, y + o.y}; }
    constexpr Vector2 operator-(Vector2 o) const { return {x - o.x, y - o.y}; }
    // Component by component, as for scaling each axis on its own; for the scalar product there is
    // Dot.
    constexpr Vector2 operator*(Vector2 o) const { return {x * o.x, y * o.y}; }
    constexpr Vector2 operator*(float f) const { return {x * f, y * f}; }
    constexpr Vector2 operator/(float f) const { return {x / f, y / f}; }
    constexpr Vector2 operator-() const { return {-x, -y}; }
    constexpr Vector2& operator+=(Vector2 o) { return *this = *this + o; }
    constexpr Vector2& operator-=(Vector2 o) { return *this = *this - o; }
    constexpr Vector2& operator*=(float f) { return *this = *this * f; }
    constexpr Vector2& operator/=(float f) { return *this = *this / f; }
    constexpr float SquaredLength() const { return x * x + y * y; }
    float Length() const { return std::sqrt(SquaredLength()); }
    // (0, 0) for vectors shorter than 0.00001.
    Vector2 Normalized() const {
        // Also keeps a vector of length 0 from being divided by 0. A caller that needs a direction
        // has to expect (0, 0).
        const float length = Length();
        return length > 1e-5f ? *this / length : Vector2{};
    }
    static constexpr Vector2 Zero() { return {}; }
    static constexpr Vector2 One() { return {1, 1}; }
};
constexpr Vector2 operator*(float f, Vector2 v) {
    return v * f;
}
constexpr float Dot(Vector2 a, Vector2 b) {
    return a.x * b.x + a.y * b.y;
}
// Positive when b lies counter-clockwise from a with y pointing up: (1, 0) and (0, 1) give 1. It
// is 0 for parallel vectors.
constexpr float Cross(Vector2 a, Vector2 b) {
    return a.x * b.y - a.y * b.x;
}
inline float Distance(Vector2 a, Vector2 b) {
    return (a - b).Length();
}
// A t outside 0 to 1 goes past the ends: from 0 to 10, a t of 1.5 gives 15.
constexpr Vector2 LerpUnclamped(Vector2 a, Vector2 b, float t) {
    return a + (b - a) * t;
}
// Closer than about 0.00001.
constexpr bool Approximately(Vector2 a, Vector2 b) {
    // The limit is 0.00001 squared, which spares the square root.
    return (a - b).SquaredLength() < 9.9999994e-11f;
}
// At most `maxStep` nearer; the target itself when it is within reach.
Vector2 MoveTowards(Vector2 from, Vector2 to, float maxStep);

// The constructors make this no aggregate, and the one from Vector2 isn't explicit, so a Vector2
// can be passed wherever a Vector3 is taken by value.
struct Vector3 {
    float x = 0, y = 0, z = 0;

    constexpr Vector3() = default;
    constexpr Vector3(float x_, float y_, float z_ = 0) : x(x_), y(y_), z(z_) {}
    // A flat vector has z 0.
    constexpr Vector3(Vector2 v, float z_ = 0) : x(v.x), y(v.y), z(z_) {}

    constexpr bool operator==(const Vector3&) const = default;
    constexpr Vector2 XY() const { return {x, y}; }
    constexpr Vector3 operator+(Vector3 o) const { return {x + o.x, y + o.y, z + o.z}; }
    constexpr Vector3 operator-(Vector3 o) const { return {x - o.x, y - o.y, z - o.z}; }
    constexpr Vector3 operator*(Vector3 o) const { return {x * o.x, y * o.y, z * o.z}; }
    constexpr Vector3 operator*(float f) const { return {x * f, y * f, z * f}; }
    constexpr Vector3 operator/(float f) const { return {x / f, y / f, z / f}; }
    constexpr Vector3 operator-() const { return {-x, -y, -z}; }
    constexpr Vector3& operator+=(Vector3 o) { return *this = *this + o; }
    constexpr Vector3& operator-=(Vector3 o) { return *this = *this - o; }
    constexpr Vector3& operator*=(float f) { return *this = *this * f; }
    constexpr float SquaredLength() const { return x * x + y * y + z * z; }
    float Length() const { return std::sqrt(SquaredLength()); }
    Vector3 Normalized() const {
        const float length = Length();
        // As for Vector2, anything too short to have a reliable direction becomes zero.
        return length > 1e-5f ? *this / length : Vector3{};
    }
    static constexpr Vector3 Zero() { return {}; }
    static constexpr Vector3 One() { return {1, 1, 1}; }
};
constexpr Vector3 operator*(float f, Vector3 v) {
    return v * f;
}
constexpr float Dot(Vector3 a, Vector3 b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
// Stands at right angles to both, and its sign depends on their order: (1, 0, 0) and (0, 1, 0)
// give (0, 0, 1). For flat vectors, z equals the flat Cross.
constexpr Vector3 Cross(Vector3 a, Vector3 b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline float Distance(Vector3 a, Vector3 b) {
    return (a - b).Length();
}
constexpr Vector3 LerpUnclamped(Vector3 a, Vector3 b, float t) {
    return a + (b - a) * t;
}
constexpr bool Approximately(Vector3 a, Vector3 b) {
    return (a - b).SquaredLength() < 9.9999994e-11f;
}
Vector3 MoveTowards(Vector3 from, Vector3 to, float maxStep);

struct Vector4 {
    float x = 0, y = 0, z = 0, w = 0;
    constexpr bool operator==(const Vector4&) const = default;
};

// Plain int32 arithmetic: sums and products must stay in range, since signed overflow is
// undefined.
struct Vector2Int {
    std::int32_t x = 0, y = 0;

    constexpr bool operator==(const Vector2Int&) const = default;
    constexpr Vector2Int operator+(Vector2Int o) const { return {x + o.x, y + o.y}; }
    constexpr Vector2Int operator-(Vector2Int o) const { return {x - o.x, y - o.y}; }
    constexpr Vector2Int operator*(std::int32_t f) const { return {x * f, y * f}; }
    constexpr Vector2Int operator-() const { return {-x, -y}; }
    constexpr Vector2Int& operator+=(Vector2Int o) { return *this = *this + o; }
    // Exact up to 16777216 either way; beyond that a float can't hold every whole number.
    constexpr Vector2 ToFloat() const { return {static_cast<float>(x), static_cast<float>(y)}; }
};

}  // namespace engine

// Lets Vector2Int be a key in unordered containers, in keeping with its exact equality.
template <>
struct std::hash<engine::Vector2Int> {
    std::size_t operator()(engine::Vector2Int v) const noexcept {
        // x fills the upper 32 bits and y the lower. The casts to unsigned 32 bits come first
        // because a negative y would otherwise spread its sign over x: (1, -1) packs to
        // 0x00000001FFFFFFFF.
        return std::hash<std::uint64_t>{}(
            (static_cast<std::uint64_t>(static_cast<std::uint32_t>(v.x)) << 32) |
            static_cast<std::uint32_t>(v.y));
    }
};
