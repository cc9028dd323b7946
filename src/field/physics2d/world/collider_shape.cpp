/*
 * Places a box or circle in the world and writes it into a snapshot. Update works out the world
 * values from offset, position, scale and angle, keeps them in the shape and returns the bounds
 * around them. Write copies those kept values, so it must follow the Update whose bounds it is
 * given.
 */
#include "field/physics2d/world/collider_shape.h"

#include "engine/base/exact_math.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

constexpr float kToRadians = 0.017453292f;

void WriteBounds(LightColliderSnapshot& snapshot, const LightAABB& bounds) {
    snapshot.BoundsMin = bounds.Min();
    snapshot.BoundsMax = bounds.Max();
}

}  // namespace

Vector2 TransformOffsetToWorld(Vector2 offset, Vector2 scale, float degrees) {
    // Most colliders have none; this runs for each of them in each step.
    if (offset == Vector2{}) return {};
    const float angle = degrees * kToRadians, c = engine::exact::Cos(angle), s = engine::exact::Sin(angle);
    // Scaling comes before turning: offset (1, 0) with scale (2, 1) at 90 degrees ends at (0, 2),
    // while the other order would give (0, 1).
    const Vector2 scaled = scale * offset;
    return {c * scaled.x - s * scaled.y, s * scaled.x + c * scaled.y};
}

LightAABB BoxShape::Update(Vector2 offset, Vector2 position, Vector2 scale, float degrees) {
    worldSize = {std::fabs(scale.x * size.x), std::fabs(scale.y * size.y)};
    const float angle = degrees * kToRadians, c = engine::exact::Cos(angle), s = engine::exact::Sin(angle);
    worldAxisX = scale.x < 0 ? Vector2{-c, -s} : Vector2{c, s};
    worldAxisY = scale.y < 0 ? Vector2{s, -c} : Vector2{-s, c};
    worldCenter = position + TransformOffsetToWorld(offset, scale, degrees);
    const Vector2 half = worldSize / 2;
    // Each half side adds its share along both world axes. A 2 by 2 box at 45 degrees reaches
    // about 0.707 + 0.707 = 1.414 each way.
    const Vector2 extents{std::fabs(worldAxisX.x) * half.x + std::fabs(worldAxisY.x) * half.y,
                          std::fabs(worldAxisX.y) * half.x + std::fabs(worldAxisY.y) * half.y};
    return LightAABB::FromMinMax(worldCenter - extents, worldCenter + extents);
}

void BoxShape::Write(LightColliderSnapshot& snapshot, const LightAABB& bounds) const {
    snapshot.ShapeType = static_cast<std::int32_t>(LightColliderShapeType::Box);
    snapshot.Center = worldCenter;
    snapshot.Size = worldSize;
    snapshot.BoxAxisX = worldAxisX;
    snapshot.BoxAxisY = worldAxisY;
    snapshot.Radius = 0;
    WriteBounds(snapshot, bounds);
}

LightAABB CircleShape::Update(Vector2 offset, Vector2 position, Vector2 scale, float degrees) {
    worldCenter = position + TransformOffsetToWorld(offset, scale, degrees);
    // Radius 0.5 with scale (2, -3) becomes 1.5; without the absolute values the mirrored axis
    // would lose to the smaller one.
    worldRadius = radius * std::max(std::fabs(scale.x), std::fabs(scale.y));
    return {worldCenter, {2 * worldRadius, 2 * worldRadius}};
}

void CircleShape::Write(LightColliderSnapshot& snapshot, const LightAABB& bounds) const {
    snapshot.ShapeType = static_cast<std::int32_t>(LightColliderShapeType::Circle);
    snapshot.Center = worldCenter;
    snapshot.Size = {2 * worldRadius, 2 * worldRadius};
    // Cleared so that no axes stay behind from whatever the snapshot held before.
    snapshot.BoxAxisX = snapshot.BoxAxisY = {};
    snapshot.Radius = worldRadius;
    WriteBounds(snapshot, bounds);
}

}  // namespace game
