/*
 * Two value types for regions: Rect holds a corner and a size in the plane, Bounds a centre and
 * half size in space, and both work out their far ends when asked. They treat edges differently:
 * rectangles that share only an edge don't overlap, while boxes that only touch do intersect.
 */
#pragma once

#include "engine/base/vector.h"

namespace engine {

// A rectangle by its lower-left corner and size.
struct Rect {
    float x = 0, y = 0, width = 0, height = 0;

    constexpr bool operator==(const Rect&) const = default;
    constexpr float XMax() const { return x + width; }
    constexpr float YMax() const { return y + height; }
    constexpr Vector2 Min() const { return {x, y}; }
    constexpr Vector2 Max() const { return {XMax(), YMax()}; }
    constexpr Vector2 Size() const { return {width, height}; }
    constexpr Vector2 Center() const { return {x + width / 2, y + height / 2}; }
    // The lower and left edges belong to it, the upper and right ones don't.
    constexpr bool Contains(Vector2 p) const { return p.x >= x && p.x < XMax() && p.y >= y && p.y < YMax(); }
    // Strict on all four sides: x from 0 to 1 and x from 1 to 2 don't overlap, since 1 < 1 fails.
    constexpr bool Overlaps(const Rect& o) const {
        return o.XMax() > x && o.x < XMax() && o.YMax() > y && o.y < YMax();
    }
    static constexpr Rect FromMinMax(Vector2 min, Vector2 max) {
        // The corners aren't sorted. A min above its max gives a negative size, and such a
        // rectangle contains no point.
        return {min.x, min.y, max.x - min.x, max.y - min.y};
    }
};

// An axis-aligned box by its centre and half size.
struct Bounds {
    Vector3 center;
    Vector3 extents;

    constexpr bool operator==(const Bounds&) const = default;
    constexpr Vector3 Min() const { return center - extents; }
    constexpr Vector3 Max() const { return center + extents; }
    constexpr Vector3 Size() const { return extents * 2; }
    static constexpr Bounds FromMinMax(Vector3 min, Vector3 max) {
        return {(min + max) / 2, (max - min) / 2};
    }
    constexpr bool Contains(Vector3 p) const {
        const Vector3 lo = Min(), hi = Max();
        return p.x >= lo.x && p.x <= hi.x && p.y >= lo.y && p.y <= hi.y && p.z >= lo.z && p.z <= hi.z;
    }
    constexpr bool Intersects(const Bounds& o) const {
        const Vector3 a = Min(), b = Max(), c = o.Min(), d = o.Max();
        return a.x <= d.x && b.x >= c.x && a.y <= d.y && b.y >= c.y && a.z <= d.z && b.z >= c.z;
    }
    Bounds Including(const Bounds& o) const {
        // Goes through the corners because centres and half sizes can't be merged directly: 0 … 2
        // and 4 … 10 give 0 … 10, so centre 5 and extent 5.
        const Vector3 a = Min(), b = Max(), c = o.Min(), d = o.Max();
        return FromMinMax({std::fmin(a.x, c.x), std::fmin(a.y, c.y), std::fmin(a.z, c.z)},
                          {std::fmax(b.x, d.x), std::fmax(b.y, d.y), std::fmax(b.z, d.z)});
    }
};

}  // namespace engine
