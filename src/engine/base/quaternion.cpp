/*
 * Composes, applies, converts and blends rotations. Turning vectors, reading angles and comparing
 * rotations rely on unit length, which Normalized restores. A quaternion and its negative are the
 * same rotation, so Angle and SlerpUnclamped both deal with the sign of the dot product.
 */
#include "engine/base/quaternion.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"

#include <algorithm>

namespace engine {

Quaternion Quaternion::operator*(const Quaternion& o) const {
    return {w * o.x + x * o.w + y * o.z - z * o.y, w * o.y + y * o.w + z * o.x - x * o.z,
            w * o.z + z * o.w + x * o.y - y * o.x, w * o.w - x * o.x - y * o.y - z * o.z};
}

Vector3 Quaternion::operator*(Vector3 v) const {
    const Vector3 axis{x, y, z};
    // For unit length this equals the full product q × v × inverse of q, with two cross products
    // instead.
    const Vector3 t = Cross(axis, v) * 2;
    return v + t * w + Cross(axis, t);
}

Quaternion Quaternion::Normalized() const {
    const float length = std::sqrt(x * x + y * y + z * z + w * w);
    // Too short to have a usable direction: gives identity rather than dividing by almost 0.
    if (length < 1e-6f) return {};
    return {x / length, y / length, z / length, w / length};
}

Vector3 Quaternion::EulerAngles() const {
    // Rounding can carry the sine slightly past 1, where the arcsine is undefined.
    const float sinX = std::clamp(2 * (w * x - y * z), -1.0f, 1.0f);
    Vector3 radians;
    if (std::fabs(sinX) > 0.99999f) {
        // Looking straight up or down: z and y turn about the same line, so all of it is given to y.
        radians = {std::copysign(kPi / 2, sinX), 2 * exact::Atan2(y, w), 0};
    } else {
        radians = {exact::Asin(sinX), exact::Atan2(2 * (w * y + x * z), 1 - 2 * (x * x + y * y)),
                   exact::Atan2(2 * (w * z + x * y), 1 - 2 * (x * x + z * z))};
    }
    const auto degrees = [](float angle) {
        const float turned = Repeat(angle * kRadiansToDegrees, 360);
        // A tiny negative angle plus 360 can round to 360 itself, which must come out as 0.
        return turned >= 360 ? 0 : turned;
    };
    return {degrees(radians.x), degrees(radians.y), degrees(radians.z)};
}

Quaternion Quaternion::AngleAxis(float degrees, Vector3 axis) {
    const Vector3 unit = axis.Normalized();
    const float half = degrees * kDegreesToRadians / 2;
    const float sine = exact::Sin(half);
    return {unit.x * sine, unit.y * sine, unit.z * sine, exact::Cos(half)};
}

Quaternion Quaternion::FromZ(float degrees) {
    // A quaternion holds half the angle: 90 degrees gives z = w = sin 45° ≈ 0.707.
    const float half = degrees * kDegreesToRadians / 2;
    return {0, 0, exact::Sin(half), exact::Cos(half)};
}

Quaternion Quaternion::FromEuler(Vector3 degrees) {
    if (degrees.x == 0 && degrees.y == 0) return FromZ(degrees.z);
    // The rightmost factor acts first: z, then x, then y, the order that EulerAngles takes apart.
    return AngleAxis(degrees.y, {0, 1, 0}) * AngleAxis(degrees.x, {1, 0, 0}) * FromZ(degrees.z);
}

float Angle(const Quaternion& a, const Quaternion& b) {
    const float dot = std::min(std::fabs(a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w), 1.0f);
    // Near 1 the arccosine magnifies rounding errors, so rotations less than about 0.16 degrees
    // apart count as equal.
    return dot > 1 - 1e-6f ? 0 : exact::Acos(dot) * 2 * kRadiansToDegrees;
}

Quaternion SlerpUnclamped(const Quaternion& a, const Quaternion& b, float t) {
    float dot = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
    // A negative dot product means that b lies the long way round; weighting it with −1 takes the
    // short way.
    const float sign = dot < 0 ? -1.0f : 1.0f;
    dot *= sign;
    float fromA = 1 - t, fromB = t;
    // For nearly equal rotations the sine comes close to 0 and can't be divided by. The plain
    // weights 1 − t and t serve instead, and the final Normalized mends the length.
    if (dot < 0.9995f) {
        const float angle = exact::Acos(dot), sine = exact::Sin(angle);
        fromA = exact::Sin((1 - t) * angle) / sine;
        fromB = exact::Sin(t * angle) / sine;
    }
    fromB *= sign;
    return Quaternion{a.x * fromA + b.x * fromB, a.y * fromA + b.y * fromB, a.z * fromA + b.z * fromB,
                      a.w * fromA + b.w * fromB}
        .Normalized();
}

}  // namespace engine
