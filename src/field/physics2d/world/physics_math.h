#pragma once

#include "field/physics2d/world/collider_data.h"

namespace game {

// Whether and how two shapes touch.
struct LightCollisionJobResult {
    std::int32_t HasCollision = 0;
    std::int32_t FirstIndex = 0;
    std::int32_t SecondIndex = 0;
    // Unit length, from the first shape toward the second.
    Vector2 Normal;
    Vector2 ContactPoint;
    // Depth along the normal; 0 when they only touch.
    float Penetration = 0;

    bool operator==(const LightCollisionJobResult&) const = default;
};

// The exact tests between shapes. Shapes that only touch do collide. Pure: any number of threads may call
// them.
namespace LightPhysicsMath {

// The result is filled in every case. The indices are the caller's; they only decide which way the normal of
// two circles with one centre points.
bool TryGetCollision(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
                     std::int32_t firstIndex, std::int32_t secondIndex, LightCollisionJobResult& result);
// The same answer without normal, point and depth.
inline bool Overlaps(const LightColliderSnapshot& first, const LightColliderSnapshot& second);

bool TryCircleCircle(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
                     std::int32_t firstIndex, std::int32_t secondIndex, LightCollisionJobResult& result);
bool TryBoxBox(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
               std::int32_t firstIndex, std::int32_t secondIndex, LightCollisionJobResult& result);
bool TryCircleBox(const LightColliderSnapshot& circle, const LightColliderSnapshot& box,
                  std::int32_t circleIndex, std::int32_t boxIndex, LightCollisionJobResult& result);
bool TryCircleOBB(Vector2 center, float radius, const LightColliderSnapshot& box, Vector2& normal,
                  Vector2& contactPoint, float& penetration);

// False when the shapes are apart along `axis`; else normal and penetration hold the shallowest overlap so
// far.
bool TryUpdateBoxAxisOverlap(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
                             Vector2 axis, Vector2 centerDelta, Vector2& normal, float& penetration);
Vector2 GetBoxBoxContactPoint(const LightColliderSnapshot& first, const LightColliderSnapshot& second);
// A point inside the box is its own.
Vector2 GetClosestPointOnBox(const LightColliderSnapshot& box, Vector2 point);

LightCollisionJobResult CreateNoCollision(std::int32_t firstIndex, std::int32_t secondIndex);
inline bool Intersects(Vector2 firstMin, Vector2 firstMax, Vector2 secondMin, Vector2 secondMax) {
    return firstMin.x <= secondMax.x && firstMax.x >= secondMin.x && firstMin.y <= secondMax.y &&
           firstMax.y >= secondMin.y;
}

// Query shapes lie in all layers' reach. A negative or broken radius counts as 0.
LightColliderSnapshot CreateCircleQuery(Vector2 center, float radius);
LightColliderSnapshot CreateBoxQuery(Vector2 center, Vector2 size, float degrees = 0);

inline bool Overlaps(const LightColliderSnapshot& first, const LightColliderSnapshot& second) {
    if ((first.ShapeType | second.ShapeType) == static_cast<std::int32_t>(LightColliderShapeType::Circle)) {
        const float reach = first.Radius + second.Radius;
        return !((second.Center - first.Center).SquaredLength() > reach * reach);
    }
    LightCollisionJobResult ignored;
    return TryGetCollision(first, second, 0, 1, ignored);
}

}  // namespace LightPhysicsMath
}  // namespace game
