/*
 * Multiplies, builds and inverts 4 × 4 transforms stored column by column. Points and directions
 * are treated as columns to the right of the matrix, with the translation in m[12] to m[14].
 * FromTransform and AffineInverse belong together: the second undoes what the first builds, except
 * along axes scaled to zero.
 */
#include "engine/base/matrix.h"

namespace engine {

// The product applies `o` first and this matrix second.
Matrix4 Matrix4::operator*(const Matrix4& o) const {
    Matrix4 result;
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row) {
            float sum = 0;
            for (int k = 0; k < 4; ++k) sum += m[k * 4 + row] * o.m[column * 4 + k];
            result.m[column * 4 + row] = sum;
        }
    return result;
}

// There is no division by a fourth coordinate, so this fits only matrices whose last row is 0, 0,
// 0, 1.
Vector3 Matrix4::MultiplyPoint(Vector3 p) const {
    return MultiplyVector(p) + Vector3{m[12], m[13], m[14]};
}

Vector3 Matrix4::MultiplyVector(Vector3 v) const {
    return {m[0] * v.x + m[4] * v.y + m[8] * v.z, m[1] * v.x + m[5] * v.y + m[9] * v.z,
            m[2] * v.x + m[6] * v.y + m[10] * v.z};
}

// Scales first, then rotates, then moves: each of the first three columns is a rotated axis times
// its scale. `q` must have length 1, or the result is distorted.
Matrix4 Matrix4::FromTransform(Vector3 position, const Quaternion& q, Vector3 scale) {
    const float xx = q.x * q.x, yy = q.y * q.y, zz = q.z * q.z;
    const float xy = q.x * q.y, xz = q.x * q.z, yz = q.y * q.z;
    const float wx = q.w * q.x, wy = q.w * q.y, wz = q.w * q.z;
    Matrix4 result;
    result.m = {(1 - 2 * (yy + zz)) * scale.x,
                2 * (xy + wz) * scale.x,
                2 * (xz - wy) * scale.x,
                0,
                2 * (xy - wz) * scale.y,
                (1 - 2 * (xx + zz)) * scale.y,
                2 * (yz + wx) * scale.y,
                0,
                2 * (xz + wy) * scale.z,
                2 * (yz - wx) * scale.z,
                (1 - 2 * (xx + yy)) * scale.z,
                0,
                position.x,
                position.y,
                position.z,
                1};
    return result;
}

Matrix4 Matrix4::AffineInverse() const {
    const Vector3 a{m[0], m[1], m[2]}, b{m[4], m[5], m[6]}, c{m[8], m[9], m[10]};
    // Rows of the inverse are cross products over the determinant. A column of length zero takes part as
    // the missing third axis, and its own row stays 0.
    const bool hasA = a.SquaredLength() > 0, hasB = b.SquaredLength() > 0, hasC = c.SquaredLength() > 0;
    // With scale (2, 0, 4), v becomes Cross(c, a) = (0, 8, 0) and the determinant 64. Row 0 then
    // gets 32 / 64 = 0.5 and row 2 gets 16 / 64 = 0.25, while row 1 stays 0. With two or more axes
    // missing, fixed unit axes stand in.
    const Vector3 u = hasA ? a : hasB && hasC ? Cross(b, c) : Vector3{1, 0, 0};
    const Vector3 v = hasB ? b : hasA && hasC ? Cross(c, a) : Vector3{0, 1, 0};
    const Vector3 w = hasC ? c : hasA && hasB ? Cross(a, b) : Vector3{0, 0, 1};
    const float determinant = Dot(u, Cross(v, w));
    Matrix4 result;
    const auto row = [&](int index, bool present, Vector3 cross) {
        // Columns that lie in one plane give a determinant of 0, and then all three rows are 0.
        const Vector3 r = present && determinant != 0 ? cross / determinant : Vector3{};
        result.m[index] = r.x;
        result.m[4 + index] = r.y;
        result.m[8 + index] = r.z;
        // Takes back the translation, as seen through the inverted axes.
        result.m[12 + index] = -Dot(r, Vector3{m[12], m[13], m[14]});
    };
    row(0, hasA, Cross(v, w));
    row(1, hasB, Cross(w, u));
    row(2, hasC, Cross(u, v));
    return result;
}

// Maps the box to -1 to 1 on each axis, with near at -1 and far at 1: for near 1 and far 3, z = 1
// gives 1 - 2 = -1. Opposite sides must differ, or this divides by zero.
Matrix4 Matrix4::Orthographic(float left, float right, float bottom, float top, float near, float far) {
    Matrix4 result;
    result.m = {2 / (right - left),
                0,
                0,
                0,
                0,
                2 / (top - bottom),
                0,
                0,
                0,
                0,
                2 / (far - near),
                0,
                -(right + left) / (right - left),
                -(top + bottom) / (top - bottom),
                -(far + near) / (far - near),
                1};
    return result;
}

}  // namespace engine
