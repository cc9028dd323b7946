#pragma once

#include "engine/base/matrix.h"
#include "engine/base/vector.h"

#include <cstdint>

namespace game {

using engine::Dot;
using engine::Vector2;

enum class LightColliderShapeType : std::int32_t { Circle = 0, Box = 1 };

// An axis-aligned box by centre and size. Made through its functions, its size is never negative.
struct LightAABB {
    Vector2 center;
    Vector2 size;

    constexpr LightAABB() = default;
    LightAABB(Vector2 boxCenter, Vector2 boxSize);
    static LightAABB FromCenterSize(Vector2 center, Vector2 size) { return {center, size}; }
    // Two corners, in any order.
    static LightAABB FromMinMax(Vector2 a, Vector2 b);

    constexpr bool operator==(const LightAABB&) const = default;
    constexpr Vector2 Center() const { return center; }
    constexpr Vector2 Size() const { return size; }
    constexpr Vector2 Extents() const { return size / 2; }
    constexpr Vector2 Min() const { return center - size / 2; }
    constexpr Vector2 Max() const { return center + size / 2; }
    // Boxes that only touch do intersect.
    bool Intersects(const LightAABB& other) const;
    bool Contains(Vector2 point) const;
    bool Contains(const LightAABB& other) const;
    LightAABB Expand(float amount) const;
    LightAABB Expand(Vector2 amount) const;
};

// A pose in the plane. The scale is signed and measured along the rotated axes; the rotation is in degrees.
struct LightColliderTransformData {
    Vector2 WorldPosition;
    Vector2 WorldScale;
    float WorldRotation = 0;

    constexpr bool operator==(const LightColliderTransformData&) const = default;
};

// Reads the pose out of a transform's world position, rotation and matrix.
LightColliderTransformData CreateTransformData(const engine::Quaternion& rotation,
                                               const engine::Matrix4& localToWorld);
// Into 0 … 360.
float NormalizeDegrees(float degrees);

// What a body's child keeps of its own pose while the body has moved away from its transform: the two
// transforms' matrices and angles say how the child sits on the body.
LightColliderTransformData CarryOntoBody(const LightColliderTransformData& body,
                                         const engine::Matrix4& bodyWorldToLocal,
                                         const engine::Matrix4& colliderLocalToWorld, float bodyDegrees,
                                         float colliderDegrees);

// One collider as the grid, the jobs and the queries see it: plain numbers, copied, never shared. A query
// shape and a bullet on its way are snapshots without a collider.
struct LightColliderSnapshot {
    std::int32_t InstanceId = 0;
    // 0 = no body.
    std::int32_t BodyRuntimeIndexPlusOne = 0;
    Vector2 BodyPosition;
    std::int32_t Layer = 0;
    std::int32_t CollisionMask = 0;
    std::int32_t IsStatic = 0;
    std::int32_t IsTrigger = 0;
    std::int32_t ShapeType = 0;
    Vector2 Center;
    // Of a circle: twice the radius, on both axes.
    Vector2 Size;
    // Unit directions of a box's own axes; zero for a circle.
    Vector2 BoxAxisX;
    Vector2 BoxAxisY;
    float Radius = 0;
    Vector2 BoundsMin;
    Vector2 BoundsMax;
    // Written by the grid when it files the snapshot.
    std::int32_t MinCellX = 0;
    std::int32_t MaxCellX = 0;
    std::int32_t MinCellY = 0;
    std::int32_t MaxCellY = 0;

    bool operator==(const LightColliderSnapshot&) const = default;
    LightAABB ToAABB() const { return LightAABB::FromMinMax(BoundsMin, BoundsMax); }
    // Each one's mask must hold the other's layer.
    bool CanCollideWith(const LightColliderSnapshot& other) const;
};
static_assert(sizeof(LightColliderSnapshot) == 104);

// The bit of a layer in a mask; only the low five bits of the layer count.
constexpr std::uint32_t LayerBit(std::int32_t layer) {
    return std::uint32_t{1} << (static_cast<std::uint32_t>(layer) & 31);
}

}  // namespace game
