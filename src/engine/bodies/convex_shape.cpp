/*
 * Geometry of convex pieces: it cuts polygons into them, places them, and works out distances,
 * nearest points, ray hits and mass. AppendPolygon takes an outline and hands on pieces with
 * counter-clockwise corners; the edge tests read the inner side from that direction. The queries
 * branch on the corner count: one is a disc, two an edge, more a polygon. ClosestPoint and TryHit
 * ask Contains first, so the code after it may take the point to lie outside.
 */
#include "engine/bodies/convex_shape.h"

#include "engine/base/exact_math.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace engine {
namespace {

// Pieces of a cut polygon must not leave a gap between them where rounding falls apart.
constexpr float kSlack = 1e-6f;
constexpr float kSmallestArea = 1e-9f;

// Sums a fan of triangles around the first corner, which keeps the products small for an outline
// far from the origin. Positive when counter-clockwise: (0,0), (2,0), (2,1), (0,1) gives 0 + 2 + 2
// + 0 = 4 for an area of 2.
float DoubleArea(std::span<const Vector2> corners) {
    float sum = 0;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const Vector2 next = corners[(i + 1) % corners.size()];
        sum += Cross(corners[i] - corners[0], next - corners[0]);
    }
    return sum;
}

// Every corner lies on the inner side of every edge. Looking at the turns alone would let a star pass.
bool IsConvex(std::span<const Vector2> corners) {
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const Vector2 a = corners[i], way = corners[(i + 1) % corners.size()] - a;
        for (const Vector2 corner : corners)
            if (Cross(way, corner - a) < 0) return false;
    }
    return true;
}

// Takes at most kMostCorners corners, the room in the array; AppendPolygon cuts down to that
// before it calls.
ConvexShape Polygon(std::span<const Vector2> corners) {
    ConvexShape shape;
    shape.count = static_cast<int>(corners.size());
    std::copy(corners.begin(), corners.end(), shape.corners.begin());
    return shape;
}

bool IsInTriangle(Vector2 p, Vector2 a, Vector2 b, Vector2 c) {
    return Cross(b - a, p - a) >= 0 && Cross(c - b, p - b) >= 0 && Cross(a - c, p - c) >= 0;
}

// A corner that can be cut off without cutting through the rest.
bool IsEar(std::span<const Vector2> corners, std::size_t at) {
    const std::size_t n = corners.size();
    const Vector2 a = corners[(at + n - 1) % n], b = corners[at], c = corners[(at + 1) % n];
    if (Cross(b - a, c - b) <= 0) return false;
    // Compared by position, so a second corner in the same place as one of the triangle's own does
    // not block the cut. Others on its border do, as IsInTriangle counts the border.
    return std::none_of(corners.begin(), corners.end(),
                        [&](Vector2 p) { return p != a && p != b && p != c && IsInTriangle(p, a, b, c); });
}

// The share along the edge is clamped to its ends: from (0,0) to (4,0), the point (5,3) gives 20 /
// 16 = 1.25, hence 1 and the end (4,0). An edge without length gives its start, which avoids a
// division by 0.
Vector2 ClosestOnEdge(Vector2 a, Vector2 b, Vector2 p) {
    const Vector2 way = b - a;
    const float square = way.SquaredLength();
    if (square <= 0) return a;
    return a + way * std::clamp(Dot(p - a, way) / square, 0.0f, 1.0f);
}

// Whether a line along an edge of `a` has all of `b` on its outer side.
bool AreApart(const ConvexShape& a, const ConvexShape& b) {
    for (int i = 0; i < a.count; ++i) {
        const Vector2 from = a.corners[static_cast<std::size_t>(i)];
        const Vector2 way = a.corners[static_cast<std::size_t>((i + 1) % a.count)] - from;
        const std::span<const Vector2> corners = b.Corners();
        // Strict, so shapes that just touch are not apart. This tries the edges of `a` alone,
        // which is why DistanceBetween asks both ways round.
        if (std::all_of(corners.begin(), corners.end(), [&](Vector2 p) { return Cross(way, p - from) < 0; }))
            return true;
    }
    return false;
}

// No line along them can part these when one lies behind the other.
bool AreParallelEdges(const ConvexShape& a, const ConvexShape& b) {
    return a.count == 2 && b.count == 2 &&
           Cross(a.corners[1] - a.corners[0], b.corners[1] - b.corners[0]) == 0;
}

float CornersToEdges(const ConvexShape& a, const ConvexShape& b) {
    float square = std::numeric_limits<float>::infinity();
    for (const Vector2 corner : a.Corners())
        for (int i = 0; i < b.count; ++i) {
            const Vector2 near =
                ClosestOnEdge(b.corners[static_cast<std::size_t>(i)],
                              b.corners[static_cast<std::size_t>((i + 1) % b.count)], corner);
            square = std::min(square, (near - corner).SquaredLength());
        }
    return std::sqrt(square);
}

bool TryHitDisc(const ConvexShape& disc, Vector2 from, Vector2 direction, float length, ShapeHit& hit) {
    const Vector2 toCenter = disc.corners[0] - from;
    const float along = Dot(toCenter, direction);
    // How far the centre lies off the ray; `square` is then half the chord, squared. From (0,0)
    // along (1,0), a disc at (5,3) with radius 5 has 3 and 16, so the hit is at 5 - 4 = 1.
    const float aside = Cross(direction, toCenter);
    const float square = disc.radius * disc.radius - aside * aside;
    if (along < 0 || square < 0) return false;
    hit.distance = along - std::sqrt(square);
    if (hit.distance > length) return false;
    hit.normal = (from + direction * hit.distance - disc.corners[0]).Normalized();
    return true;
}

bool TryHitEdge(const ConvexShape& edge, Vector2 from, Vector2 direction, float length, ShapeHit& hit) {
    const Vector2 way = edge.corners[1] - edge.corners[0], start = edge.corners[0] - from;
    // Solves from + direction * distance = corner + way * share with cross products. From (0,0)
    // along (1,0) to the edge from (2,-1) to (2,3): across is 4, share 1 / 4, distance 8 / 4 = 2.
    // A ray parallel to the edge has 0 here and misses, even when it runs along it.
    const float across = Cross(direction, way);
    if (across == 0) return false;
    const float share = Cross(start, direction) / across;
    hit.distance = Cross(start, way) / across;
    if (share < 0 || share > 1 || hit.distance < 0 || hit.distance > length) return false;
    hit.normal = Vector2{way.y, -way.x}.Normalized();
    if (Dot(hit.normal, direction) > 0) hit.normal = -hit.normal;
    return true;
}

bool TryHitPolygon(const ConvexShape& shape, Vector2 from, Vector2 direction, float length, ShapeHit& hit) {
    // Clips the ray at the line of each edge: heading inwards can raise enter, heading outwards
    // can lower leave, and once enter passes leave there is no hit. For a box from x = 2 to 4 and
    // a ray from (0,0) along (1,0), enter becomes 2 and leave 4. As leave starts at length,
    // anything farther misses.
    float enter = 0, leave = length;
    for (int i = 0; i < shape.count; ++i) {
        const Vector2 a = shape.corners[static_cast<std::size_t>(i)];
        const Vector2 b = shape.corners[static_cast<std::size_t>((i + 1) % shape.count)];
        const Vector2 outwards{b.y - a.y, a.x - b.x};
        const float behind = Dot(outwards, a - from), speed = Dot(outwards, direction);
        if (speed == 0) {
            // A negative value means that the start lies outside this edge, and a parallel ray
            // stays there.
            if (behind < 0) return false;
        } else if (const float at = behind / speed; speed < 0) {
            if (at > enter) {
                enter = at;
                hit.normal = outwards.Normalized();
            }
        } else {
            leave = std::min(leave, at);
        }
        if (enter > leave) return false;
    }
    hit.distance = enter;
    return true;
}

}  // namespace

// ---- placements

bool ShapePlace::IsNear(const ShapePlace& other) const {
    const auto isNear = [](Vector2 a, Vector2 b) {
        // Grows with the values, as floats get coarser: for (600, 399) the room is 0.01.
        const float room = 1e-5f * (1 + std::abs(a.x) + std::abs(a.y));
        return std::abs(a.x - b.x) <= room && std::abs(a.y - b.y) <= room;
    };
    return isNear(x, other.x) && isNear(y, other.y) && isNear(origin, other.origin);
}

bool ShapePlace::IsFinite() const {
    // One infinite or NaN part makes the sum infinite or NaN, so a single test covers all six
    // values.
    return std::isfinite(x.x + x.y + y.x + y.y + origin.x + origin.y);
}

ShapePlace ShapePlace::Of(const Matrix4& matrix) {
    const auto& m = matrix.m;
    return {{m[0], m[1]}, {m[4], m[5]}, {m[12], m[13]}};
}

ShapePlace ShapePlace::Turned(float radians, Vector2 origin) {
    const float c = exact::Cos(radians), s = exact::Sin(radians);
    return {{c, s}, {-s, c}, origin};
}

// ---- shapes

ConvexShape ConvexShape::Disc(Vector2 center, float radius) {
    ConvexShape disc;
    disc.corners[0] = center;
    disc.count = 1;
    disc.radius = radius;
    return disc;
}

ConvexShape ConvexShape::Edge(Vector2 from, Vector2 to) {
    ConvexShape edge;
    edge.corners[0] = from;
    edge.corners[1] = to;
    edge.count = 2;
    return edge;
}

bool AppendPolygon(std::span<const Vector2> corners, std::vector<ConvexShape>& shapes) {
    std::vector<Vector2> rest;
    for (const Vector2 corner : corners)
        if (rest.empty() || !Approximately(rest.back(), corner)) rest.push_back(corner);
    while (rest.size() > 1 && Approximately(rest.back(), rest.front())) rest.pop_back();
    if (rest.size() < 3) return true;
    const float area = DoubleArea(rest);
    if (std::abs(area) < kSmallestArea) return true;
    if (area < 0) std::reverse(rest.begin(), rest.end());

    // Cuts off one corner per pass. A convex outline with too many corners is cut as well: of 10
    // corners, two go with their triangles and 8 remain for the last piece.
    while (rest.size() > ConvexShape::kMostCorners || !IsConvex(rest)) {
        std::size_t ear = 0;
        while (ear < rest.size() && !IsEar(rest, ear)) ++ear;
        // Without an ear the cutting cannot go on. Pieces cut before this stay in `shapes`.
        if (ear == rest.size()) return false;
        const std::size_t n = rest.size();
        const Vector2 piece[] = {rest[(ear + n - 1) % n], rest[ear], rest[(ear + 1) % n]};
        // A sliver is left out, but its corner still goes, or the loop would find the same ear
        // again.
        if (DoubleArea(piece) > kSmallestArea) shapes.push_back(Polygon(piece));
        rest.erase(rest.begin() + static_cast<std::ptrdiff_t>(ear));
        if (rest.size() < 3) return true;
    }
    if (DoubleArea(rest) > kSmallestArea) shapes.push_back(Polygon(rest));
    return true;
}

ConvexShape Placed(const ConvexShape& shape, const ShapePlace& placement) {
    // Only the corners are mapped; their order and the radius are taken over as they are.
    ConvexShape placed = shape;
    for (int i = 0; i < shape.count; ++i) {
        Vector2& corner = placed.corners[static_cast<std::size_t>(i)];
        corner = placement.Point(corner);
    }
    return placed;
}

Rect BoxAround(const ConvexShape& shape) {
    Vector2 min = shape.corners[0], max = min;
    for (const Vector2 corner : shape.Corners()) {
        min = {std::min(min.x, corner.x), std::min(min.y, corner.y)};
        max = {std::max(max.x, corner.x), std::max(max.y, corner.y)};
    }
    const Vector2 rim{shape.radius, shape.radius};
    return Rect::FromMinMax(min - rim, max + rim);
}

bool Contains(const ConvexShape& shape, Vector2 point) {
    if (shape.count == 1) return (point - shape.corners[0]).SquaredLength() <= shape.radius * shape.radius;
    if (shape.count == 2) return false;
    for (int i = 0; i < shape.count; ++i) {
        const Vector2 a = shape.corners[static_cast<std::size_t>(i)];
        const Vector2 way = shape.corners[static_cast<std::size_t>((i + 1) % shape.count)] - a;
        // The cross product divided by the length is the distance from the edge's line, so points
        // up to kSlack outside still count. Multiplying instead avoids a division by 0 for an edge
        // without length.
        if (Cross(way, point - a) < -kSlack * way.Length()) return false;
    }
    return true;
}

// By separating lines, then from corner to edge. The search that the library offers for this ends a hair
// above 0 for some forms that lie one in the other.
float DistanceBetween(const ConvexShape& a, const ConvexShape& b) {
    if (a.count == 1) return std::max(0.0f, Distance(ClosestPoint(b, a.corners[0]), a.corners[0]) - a.radius);
    if (b.count == 1) return DistanceBetween(b, a);
    // No parting line means that they touch or overlap, except for parallel edges: two in one line
    // find none even with a gap between them, so they go on to be measured.
    if (!AreApart(a, b) && !AreApart(b, a) && !AreParallelEdges(a, b)) return 0;
    // Between shapes that are apart, a shortest way starts at a corner of one of them, hence both
    // directions.
    return std::min(CornersToEdges(a, b), CornersToEdges(b, a));
}

Vector2 ClosestPoint(const ConvexShape& shape, Vector2 point) {
    if (Contains(shape, point)) return point;
    if (shape.count == 1)
        return shape.corners[0] +
               (point - shape.corners[0]) * (shape.radius / Distance(point, shape.corners[0]));
    Vector2 best;
    float bestSquare = std::numeric_limits<float>::infinity();
    for (int i = 0; i < shape.count; ++i) {
        const Vector2 near =
            ClosestOnEdge(shape.corners[static_cast<std::size_t>(i)],
                          shape.corners[static_cast<std::size_t>((i + 1) % shape.count)], point);
        const float square = (near - point).SquaredLength();
        if (square < bestSquare) {
            best = near;
            bestSquare = square;
        }
    }
    return best;
}

bool TryHit(const ConvexShape& shape, Vector2 from, Vector2 direction, float length, ShapeHit& hit) {
    // The functions below count on a start outside the shape. They may write to `hit` before they
    // give up, so it holds a result only after true.
    if (Contains(shape, from)) {
        hit = {0, -direction};
        return true;
    }
    if (shape.count == 1) return TryHitDisc(shape, from, direction, length, hit);
    if (shape.count == 2) return TryHitEdge(shape, from, direction, length, hit);
    return TryHitPolygon(shape, from, direction, length, hit);
}

ShapeMass MassOf(std::span<const ConvexShape> shapes) {
    ShapeMass mass;
    for (const ConvexShape& shape : shapes) {
        if (shape.count == 1) {
            const float square = shape.radius * shape.radius, area = std::numbers::pi_v<float> * square;
            mass.area += area;
            mass.center += shape.corners[0] * area;
            mass.moment += area * (square / 2 + shape.corners[0].SquaredLength());
            continue;
        }
        // Adds the signed triangles between the origin and each edge; what lies beyond the outline
        // cancels. The box from (0,0) to (2,2) has crosses 0, 4, 4, 0: area 4, centre sum (4,4)
        // and moment 32 / 3. An edge is passed once each way and adds 0.
        for (int i = 0; i < shape.count; ++i) {
            const Vector2 a = shape.corners[static_cast<std::size_t>(i)];
            const Vector2 b = shape.corners[static_cast<std::size_t>((i + 1) % shape.count)];
            const float cross = Cross(a, b);
            mass.area += cross / 2;
            mass.center += (a + b) * (cross / 6);
            mass.moment += cross * (Dot(a, a) + Dot(a, b) + Dot(b, b)) / 12;
        }
    }
    if (mass.area > 0) mass.center /= mass.area;
    return mass;
}

}  // namespace engine
