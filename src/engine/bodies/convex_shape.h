#pragma once

#include "engine/base/matrix.h"
#include "engine/base/rect.h"

#include <array>
#include <span>
#include <vector>

namespace engine {

// A map of the plane: turned, scaled, mirrored, slanted and moved.
struct ShapePlace {
    Vector2 x{1, 0}, y{0, 1}, origin;

    Vector2 Point(Vector2 p) const { return x * p.x + y * p.y + origin; }
    // Closer than anybody can see.
    bool IsNear(const ShapePlace& other) const;
    bool IsFinite() const;

    // What a transform does to points of its plane, seen from the front.
    static ShapePlace Of(const Matrix4& matrix);
    static ShapePlace Turned(float radians, Vector2 origin = {});
};

// A convex piece of a collider: its corners counter-clockwise, and a rim around them. One corner makes a
// disc, two make an edge.
struct ConvexShape {
    static constexpr int kMostCorners = 8;
    std::array<Vector2, kMostCorners> corners;
    int count = 0;
    float radius = 0;

    std::span<const Vector2> Corners() const { return {corners.data(), static_cast<std::size_t>(count)}; }
    static ConvexShape Disc(Vector2 center, float radius);
    static ConvexShape Edge(Vector2 from, Vector2 to);
};

// Appends a polygon of any form and either direction, in convex pieces. One without an area gives none. False
// when its edges cross: then only a part of it is there.
bool AppendPolygon(std::span<const Vector2> corners, std::vector<ConvexShape>& shapes);

ConvexShape Placed(const ConvexShape& shape, const ShapePlace& placement);
Rect BoxAround(const ConvexShape& shape);
// The rim belongs to it; an edge contains nothing.
bool Contains(const ConvexShape& shape, Vector2 point);
// 0 when they touch or overlap.
float DistanceBetween(const ConvexShape& a, const ConvexShape& b);
// The point itself when it is inside.
Vector2 ClosestPoint(const ConvexShape& shape, Vector2 point);

struct ShapeHit {
    float distance = 0;
    Vector2 normal;
};
// `direction` has length 1. From inside it hits at once.
bool TryHit(const ConvexShape& shape, Vector2 from, Vector2 direction, float length, ShapeHit& hit);

// Area, centre and second moment about the origin, for a thickness of 1.
struct ShapeMass {
    float area = 0;
    Vector2 center;
    float moment = 0;
};
ShapeMass MassOf(std::span<const ConvexShape> shapes);

}  // namespace engine
