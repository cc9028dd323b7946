/*
 * Box arithmetic, and poses read out of transforms. CreateTransformData turns a quaternion and a
 * matrix into position, signed scale and angle; CarryOntoBody does so for a collider whose body
 * has moved away from its transform. Both measure the scale through SignedScale at the angle just
 * found, so a pose's scale belongs to its rotation.
 */
#include "field/physics2d/world/collider_data.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// Single precision, as everywhere in this world: a double would give other last bits.
constexpr float kToRadians = 0.017453292f;
constexpr float kToDegrees = 57.29578f;

Vector2 Abs(Vector2 v) {
    return {std::fabs(v.x), std::fabs(v.y)};
}

// The lengths of the matrix's axes along directions turned by `degrees`.
Vector2 SignedScale(const engine::Matrix4& matrix, float degrees) {
    // Projects the matrix's first two columns on the turned axes (c, s) and (−s, c), so a mirrored
    // axis comes out negative. At 90° with scale (2, 3), m[1] is 2 and m[4] is −3, which gives (2,
    // 3).
    const float angle = degrees * kToRadians, c = engine::exact::Cos(angle), s = engine::exact::Sin(angle);
    const auto& m = matrix.m;
    return {c * m[0] + s * m[1], c * m[5] - s * m[4]};
}

}  // namespace

LightAABB::LightAABB(Vector2 boxCenter, Vector2 boxSize) : center(boxCenter), size(Abs(boxSize)) {}

LightAABB LightAABB::FromMinMax(Vector2 a, Vector2 b) {
    const Vector2 min{std::min(a.x, b.x), std::min(a.y, b.y)}, max{std::max(a.x, b.x), std::max(a.y, b.y)};
    return {(min + max) * 0.5f, max - min};
}

bool LightAABB::Intersects(const LightAABB& other) const {
    const Vector2 a = Min(), b = Max(), c = other.Min(), d = other.Max();
    return a.x <= d.x && b.x >= c.x && a.y <= d.y && b.y >= c.y;
}

bool LightAABB::Contains(Vector2 point) const {
    const Vector2 a = Min(), b = Max();
    return a.x <= point.x && point.x <= b.x && a.y <= point.y && point.y <= b.y;
}

bool LightAABB::Contains(const LightAABB& other) const {
    const Vector2 a = Min(), b = Max(), c = other.Min(), d = other.Max();
    return c.x >= a.x && c.y >= a.y && d.x <= b.x && d.y <= b.y;
}

LightAABB LightAABB::Expand(float amount) const {
    // Added on both sides: with amount 1 a size of 2 becomes 4. A negative amount changes nothing.
    const float step = 2 * std::max(amount, 0.0f);
    return {center, {size.x + step, size.y + step}};
}

LightAABB LightAABB::Expand(Vector2 amount) const {
    return {center, size + Abs(amount) * 2};
}

LightColliderTransformData CreateTransformData(const engine::Quaternion& r,
                                               const engine::Matrix4& localToWorld) {
    float degrees =
        engine::exact::Atan2(2 * (r.w * r.z + r.x * r.y), 1 - 2 * (r.y * r.y + r.z * r.z)) * kToDegrees;
    if (degrees < 0) degrees += 360;
    return {{localToWorld.m[12], localToWorld.m[13]}, SignedScale(localToWorld, degrees), degrees};
}

float NormalizeDegrees(float degrees) {
    // −90 gives −90 + 360 = 270. A tiny negative angle rounds to 360 itself, so the upper end can
    // occur.
    return engine::Clamp(degrees - 360 * std::floor(degrees / 360), 0.0f, 360.0f);
}

LightColliderTransformData CarryOntoBody(const LightColliderTransformData& body,
                                         const engine::Matrix4& bodyWorldToLocal,
                                         const engine::Matrix4& colliderLocalToWorld, float bodyDegrees,
                                         float colliderDegrees) {
    // Right to left: from the collider to the world, into the body's own space, and out again
    // through the body's present pose.
    const auto onBody =
        engine::Matrix4::FromTransform(body.WorldPosition, engine::Quaternion::FromZ(body.WorldRotation),
                                       {body.WorldScale.x, body.WorldScale.y, 1}) *
        bodyWorldToLocal * colliderLocalToWorld;
    // The shorter way round: 10° on a body at 350° is a turn of 20°, so 110° once the body stands
    // at 90°.
    float turned = NormalizeDegrees(colliderDegrees - bodyDegrees);
    if (turned > 180) turned -= 360;
    const float degrees = NormalizeDegrees(body.WorldRotation + turned);
    return {{onBody.m[12], onBody.m[13]}, SignedScale(onBody, degrees), degrees};
}

bool LightColliderSnapshot::CanCollideWith(const LightColliderSnapshot& other) const {
    return (static_cast<std::uint32_t>(CollisionMask) & LayerBit(other.Layer)) != 0 &&
           (static_cast<std::uint32_t>(other.CollisionMask) & LayerBit(Layer)) != 0;
}

}  // namespace game
