#pragma once

#include "engine/base/vector.h"

namespace engine {

// A rotation. Identity is (0, 0, 0, 1).
struct Quaternion {
    float x = 0, y = 0, z = 0, w = 1;

    constexpr bool operator==(const Quaternion&) const = default;
    // First `o`, then this.
    Quaternion operator*(const Quaternion& o) const;
    Vector3 operator*(Vector3 v) const;
    Quaternion Inverse() const { return {-x, -y, -z, w}; }
    Quaternion Normalized() const;
    // Degrees about x, y and z, each 0 ≤ angle < 360; turned about z first, then x, then y.
    Vector3 EulerAngles() const;

    static Quaternion Identity() { return {}; }
    static Quaternion FromEuler(Vector3 degrees);
    static Quaternion FromZ(float degrees);
    static Quaternion AngleAxis(float degrees, Vector3 axis);
};

// Degrees between two rotations, 0 to 180.
float Angle(const Quaternion& a, const Quaternion& b);
Quaternion SlerpUnclamped(const Quaternion& a, const Quaternion& b, float t);

}  // namespace engine
