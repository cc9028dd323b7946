/*
 * Tests circles and turned boxes against one another and works out normal, contact point and
 * depth. TryGetCollision picks the test by the two shape types. Circles are compared by the
 * distance of their centres, boxes along the directions of their edges, and a circle with a box in
 * the box's own frame. TryBoxBox and TryCircleBox reject by bounds first, so a snapshot's bounds
 * must enclose its shape. CreateCircleQuery and CreateBoxQuery build such snapshots from plain
 * numbers.
 */
#include "field/physics2d/world/physics_math.h"

#include "engine/base/exact_math.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace game::LightPhysicsMath {
namespace {

// For squared lengths and for the distance between centres.
constexpr float kTolerance = 0.0001f;
constexpr auto kCircle = static_cast<std::int32_t>(LightColliderShapeType::Circle);
constexpr auto kBox = static_cast<std::int32_t>(LightColliderShapeType::Box);

// The dot products are coordinates only while the box's axes have unit length and stand at right
// angles; ToWorld undoes this under the same condition.
Vector2 ToLocal(const LightColliderSnapshot& box, Vector2 point) {
    const Vector2 delta = point - box.Center;
    return {Dot(delta, box.BoxAxisX), Dot(delta, box.BoxAxisY)};
}
Vector2 DirectionToWorld(const LightColliderSnapshot& box, Vector2 direction) {
    return box.BoxAxisX * direction.x + box.BoxAxisY * direction.y;
}
Vector2 ToWorld(const LightColliderSnapshot& box, Vector2 local) {
    return box.Center + box.BoxAxisX * local.x + box.BoxAxisY * local.y;
}

// A broken number ends at the bound.
float ClampTo(float value, float limit) {
    // Both comparisons are false for NaN, which therefore comes out as -limit.
    return value > -limit ? (value < limit ? value : limit) : -limit;
}

// Half the length of the box's shadow on `axis`, which must have unit length. A box of 2 by 1
// turned by 45° reaches 0.707 · 1 + 0.707 · 0.5 ≈ 1.06 along x.
float ProjectedRadius(const LightColliderSnapshot& box, Vector2 axis) {
    return std::fabs(Dot(box.BoxAxisX, axis)) * box.Size.x / 2 +
           std::fabs(Dot(box.BoxAxisY, axis)) * box.Size.y / 2;
}

bool BoundsTouch(const LightColliderSnapshot& first, const LightColliderSnapshot& second) {
    return Intersects(first.BoundsMin, first.BoundsMax, second.BoundsMin, second.BoundsMax);
}

LightCollisionJobResult Hit(std::int32_t firstIndex, std::int32_t secondIndex, Vector2 normal,
                            Vector2 contactPoint, float penetration) {
    return {1, firstIndex, secondIndex, normal, contactPoint, penetration};
}

// The way out of a box from a point inside it.
struct Face {
    float distance;
    Vector2 point;
    Vector2 outward;
};

// With half = {2, 1} and local = {1.5, 0.2} the right face is 0.5 away, the lower 1.2 and the
// upper 0.8, so the right one wins. On a tie the earlier candidate stays: a side face before the
// lower one, that before the upper one.
Face NearestFace(Vector2 local, Vector2 half) {
    Face nearest = local.x > 0 ? Face{half.x - local.x, {half.x, local.y}, {1, 0}}
                               : Face{half.x + local.x, {-half.x, local.y}, {-1, 0}};
    const Face others[] = {{half.y + local.y, {local.x, -half.y}, {0, -1}},
                           {half.y - local.y, {local.x, half.y}, {0, 1}}};
    for (const Face& face : others)
        if (face.distance < nearest.distance) nearest = face;
    return nearest;
}

// A mask of −1 has all bits set. Bounds, radius and axes are left for the caller to fill in.
LightColliderSnapshot Query(LightColliderShapeType type, Vector2 center, Vector2 size) {
    LightColliderSnapshot query;
    query.CollisionMask = -1;
    query.ShapeType = static_cast<std::int32_t>(type);
    query.Center = center;
    query.Size = size;
    return query;
}

}  // namespace

LightCollisionJobResult CreateNoCollision(std::int32_t firstIndex, std::int32_t secondIndex) {
    return {0, firstIndex, secondIndex, {}, {}, 0};
}

bool TryGetCollision(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
                     std::int32_t firstIndex, std::int32_t secondIndex, LightCollisionJobResult& result) {
    if (first.ShapeType == kCircle && second.ShapeType == kCircle)
        return TryCircleCircle(first, second, firstIndex, secondIndex, result);
    if (first.ShapeType == kBox && second.ShapeType == kBox)
        return TryBoxBox(first, second, firstIndex, secondIndex, result);
    if (first.ShapeType == kCircle && second.ShapeType == kBox)
        return TryCircleBox(first, second, firstIndex, secondIndex, result);
    if (first.ShapeType == kBox && second.ShapeType == kCircle) {
        // TryCircleBox wants the circle first, so shapes and indices go in swapped. The indices
        // are put back even on a miss, and a hit's normal is turned round to point from the box,
        // here the first shape, to the circle.
        const bool isHit = TryCircleBox(second, first, secondIndex, firstIndex, result);
        result.FirstIndex = firstIndex;
        result.SecondIndex = secondIndex;
        if (isHit) result.Normal = -result.Normal;
        return isHit;
    }
    // A shape type that is neither circle nor box collides with nothing.
    result = CreateNoCollision(firstIndex, secondIndex);
    return false;
}

bool TryCircleCircle(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
                     std::int32_t firstIndex, std::int32_t secondIndex, LightCollisionJobResult& result) {
    const Vector2 delta = second.Center - first.Center;
    const float squared = delta.SquaredLength(), reach = first.Radius + second.Radius;
    // Squares are compared, so that a miss costs no root.
    if (squared > reach * reach) {
        result = CreateNoCollision(firstIndex, secondIndex);
        return false;
    }
    const float distance = std::sqrt(squared);
    if (distance > kTolerance) {
        const Vector2 normal = delta / distance;
        const float penetration = reach - distance;
        // The contact point is the middle of the overlap. Two circles of radius 1 at x = 0 and x =
        // 1.5 overlap by 0.5, from 0.5 to 1, and meet at 1 − 0.25 = 0.75.
        result = Hit(firstIndex, secondIndex, normal,
                     first.Center + normal * (first.Radius - penetration / 2), penetration);
    } else {
        // Any direction is as good; the two must only agree on opposite ones.
        const Vector2 normal{firstIndex > secondIndex ? -1.0f : 1.0f, 0};
        result = Hit(firstIndex, secondIndex, normal, first.Center, reach);
    }
    return true;
}

bool TryBoxBox(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
               std::int32_t firstIndex, std::int32_t secondIndex, LightCollisionJobResult& result) {
    // The miss is written first, so that each early return leaves a filled result.
    result = CreateNoCollision(firstIndex, secondIndex);
    if (!BoundsTouch(first, second)) return false;
    const Vector2 delta = second.Center - first.Center;
    float penetration = std::numeric_limits<float>::max();
    Vector2 normal{1, 0};
    // Two rectangles are apart exactly when one of their edge directions separates them, so these
    // four axes are enough. The one with the least overlap gives normal and depth.
    for (const Vector2 axis : {first.BoxAxisX, first.BoxAxisY, second.BoxAxisX, second.BoxAxisY})
        if (!TryUpdateBoxAxisOverlap(first, second, axis, delta, normal, penetration)) return false;
    result = Hit(firstIndex, secondIndex, normal, GetBoxBoxContactPoint(first, second), penetration);
    return true;
}

bool TryUpdateBoxAxisOverlap(const LightColliderSnapshot& first, const LightColliderSnapshot& second,
                             Vector2 axis, Vector2 centerDelta, Vector2& normal, float& penetration) {
    const float squared = axis.SquaredLength();
    // An axis no longer than 0.01 has no dependable direction; it separates nothing and leaves
    // normal and depth alone.
    if (squared <= kTolerance) return true;
    const Vector2 direction = axis / std::sqrt(squared);
    const float separation = Dot(centerDelta, direction);
    // Two upright boxes 2 wide whose centres are 1.5 apart along x overlap by 1 + 1 − 1.5 = 0.5.
    const float overlap =
        ProjectedRadius(first, direction) + ProjectedRadius(second, direction) - std::fabs(separation);
    if (overlap < 0) return false;
    // On equal overlaps the axis tested earlier keeps the normal.
    if (overlap < penetration) {
        penetration = overlap;
        // The sign of the separation turns the normal from the first box toward the second.
        normal = separation >= 0 ? direction : -direction;
    }
    return true;
}

// Halfway between the point of each box that is nearest to the other's centre. For two boxes of 2
// by 2 at x = 0 and x = 1.5 these are x = 1 and x = 0.5, which gives 0.75.
Vector2 GetBoxBoxContactPoint(const LightColliderSnapshot& first, const LightColliderSnapshot& second) {
    return (GetClosestPointOnBox(first, second.Center) + GetClosestPointOnBox(second, first.Center)) * 0.5f;
}

Vector2 GetClosestPointOnBox(const LightColliderSnapshot& box, Vector2 point) {
    const Vector2 local = ToLocal(box, point);
    return ToWorld(box, {ClampTo(local.x, box.Size.x / 2), ClampTo(local.y, box.Size.y / 2)});
}

bool TryCircleBox(const LightColliderSnapshot& circle, const LightColliderSnapshot& box,
                  std::int32_t circleIndex, std::int32_t boxIndex, LightCollisionJobResult& result) {
    result = CreateNoCollision(circleIndex, boxIndex);
    if (!BoundsTouch(circle, box)) return false;
    Vector2 normal, contactPoint;
    float penetration;
    if (!TryCircleOBB(circle.Center, circle.Radius, box, normal, contactPoint, penetration)) return false;
    result = Hit(circleIndex, boxIndex, normal, contactPoint, penetration);
    return true;
}

// Fills all three outputs on a miss too. The normal points from the circle to the box.
bool TryCircleOBB(Vector2 center, float radius, const LightColliderSnapshot& box, Vector2& normal,
                  Vector2& contactPoint, float& penetration) {
    const Vector2 local = ToLocal(box, center), half = box.Size / 2;
    const Vector2 clamped{ClampTo(local.x, half.x), ClampTo(local.y, half.y)}, delta = clamped - local;
    const float squared = delta.SquaredLength();
    // The centre is more than 0.01 outside the box. Nearer than that, delta is too short to give a
    // direction, and the nearest face decides instead.
    if (squared > kTolerance) {
        if (squared > radius * radius) {
            normal = contactPoint = {};
            penetration = 0;
            return false;
        }
        const float distance = std::sqrt(squared);
        normal = DirectionToWorld(box, delta / distance);
        contactPoint = ToWorld(box, clamped);
        penetration = radius - distance;
        return true;
    }
    // The centre is inside, or outside by at most 0.01. To come free the circle must travel to the
    // face and then its whole radius: 0.2 from the face with radius 0.5, the depth is 0.7.
    const Face face = NearestFace(local, half);
    normal = -DirectionToWorld(box, face.outward);
    contactPoint = ToWorld(box, face.point);
    penetration = face.distance + radius;
    // Just outside, the face distance can be slightly negative; a radius smaller than that gap
    // makes a miss.
    return penetration >= 0;
}

LightColliderSnapshot CreateCircleQuery(Vector2 center, float radius) {
    const float r = radius > 0 ? radius : 0;
    LightColliderSnapshot query = Query(LightColliderShapeType::Circle, center, {2 * r, 2 * r});
    query.Radius = r;
    query.BoundsMin = center - Vector2{r, r};
    query.BoundsMax = center + Vector2{r, r};
    return query;
}

LightColliderSnapshot CreateBoxQuery(Vector2 center, Vector2 size, float degrees) {
    const float angle = degrees * 3.1415927f / 180;
    const float c = engine::exact::Cos(angle);
    const float s = engine::exact::Sin(angle);
    // The sign of a size has no meaning here: {−2, 1} is the same box as {2, 1}.
    LightColliderSnapshot query =
        Query(LightColliderShapeType::Box, center, {std::fabs(size.x), std::fabs(size.y)});
    query.BoxAxisX = {c, s};
    query.BoxAxisY = {-s, c};
    const Vector2 half = query.Size / 2;
    // The upright bounds of the turned box. A box of 2 by 1 turned by 90° reaches 0.5 sideways and
    // 1 upward.
    const Vector2 extents{half.x * std::fabs(c) + half.y * std::fabs(s),
                          half.x * std::fabs(s) + half.y * std::fabs(c)};
    query.BoundsMin = center - extents;
    query.BoundsMax = center + extents;
    return query;
}

}  // namespace game::LightPhysicsMath
