#pragma once

#include "engine/base/quaternion.h"

#include <array>

namespace engine {

// A 4 × 4 matrix in columns: m[column * 4 + row], as the graphics interface wants it.
struct Matrix4 {
    std::array<float, 16> m{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    bool operator==(const Matrix4&) const = default;
    Matrix4 operator*(const Matrix4& o) const;
    // Of a position; a direction ignores the translation.
    Vector3 MultiplyPoint(Vector3 p) const;
    Vector3 MultiplyVector(Vector3 v) const;
    // On an axis scaled to zero the inverse gives 0, never NaN.
    Matrix4 AffineInverse() const;

    static Matrix4 FromTransform(Vector3 position, const Quaternion& rotation, Vector3 scale);
    static Matrix4 Orthographic(float left, float right, float bottom, float top, float near, float far);
};

}  // namespace engine
