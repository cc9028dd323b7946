/*
 * Keeps the overlap of several rectangles as one upright box, plus four edges for each rectangle
 * that is turned. Intersect only ever narrows the area, until Reset opens it again. Points and
 * boxes are tested against the box first and then the edges, and Cut trims a triangle by each side
 * in turn.
 */
#include "engine/ui/canvas/clip_area.h"

#include <algorithm>

namespace engine {
namespace {

Vertex Between(const Vertex& a, const Vertex& b, float t) {
    const auto mix = [t](float x, float y) { return x + (y - x) * t; };
    return {LerpUnclamped(a.position, b.position, t),
            LerpUnclamped(a.color, b.color, t),
            {mix(a.uv0.x, b.uv0.x), mix(a.uv0.y, b.uv0.y), mix(a.uv0.z, b.uv0.z), mix(a.uv0.w, b.uv0.w)},
            LerpUnclamped(a.uv1, b.uv1, t)};
}

// A triangle cut by n edges has at most n + 3 corners; more masks than this inside each other nobody builds.
constexpr std::size_t kMaxCorners = 64;

struct Polygon {
    std::array<Vertex, kMaxCorners> corners;
    std::size_t count = 0;
    void Add(const Vertex& corner) {
        if (count < kMaxCorners) corners[count++] = corner;
    }
};

// Keeps the part of a convex polygon where `distance` is at least 0. Where a side crosses the
// line, a corner is added at a / (a - b): distances 3 and -1 put it at 0.75 of the way. The signs
// differ there, so the divisor is never 0.
template <class Distance>
void CutBy(Polygon& polygon, const Distance& distance) {
    static thread_local Polygon source;
    source.count = polygon.count;
    std::copy_n(polygon.corners.begin(), polygon.count, source.corners.begin());
    polygon.count = 0;
    for (std::size_t i = 0; i < source.count; ++i) {
        const Vertex& from = source.corners[i];
        const Vertex& to = source.corners[(i + 1) % source.count];
        const float a = distance(from.position.XY()), b = distance(to.position.XY());
        if (a >= 0) polygon.Add(from);
        if ((a >= 0) != (b >= 0)) polygon.Add(Between(from, to, a / (a - b)));
    }
}

}  // namespace

void ClipArea::Reset() {
    min_ = {-kFar, -kFar};
    max_ = {kFar, kFar};
    edges_.clear();
}

void ClipArea::Intersect(const std::array<Vector2, 4>& corners) {
    Vector2 low = corners[0], high = corners[0];
    for (const Vector2 corner : corners) {
        low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
        high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
    }
    min_ = {std::max(min_.x, low.x), std::max(min_.y, low.y)};
    // The maximum is held at or above the minimum, so rectangles that don't meet leave an empty
    // box: 0 to 5 with 10 to 20 gives 10 to 10, which contains no point.
    max_ = {std::max(min_.x, std::min(max_.x, high.x)), std::max(min_.y, std::min(max_.y, high.y))};
    const bool isUpright = (corners[0].x == corners[1].x && corners[1].y == corners[2].y) ||
                           (corners[0].y == corners[1].y && corners[1].x == corners[2].x);
    if (isUpright) return;
    const float turn = Cross(corners[1] - corners[0], corners[2] - corners[1]);
    for (std::size_t i = 0; i < 4; ++i) {
        const Vector2 from = corners[i], along = corners[(i + 1) % 4] - from;
        const float side = turn < 0 ? -1.0f : 1.0f;
        // The value is the cross product of the side with the way from its start to the point,
        // turned positive inside for either direction of the corners. It grows with the side's
        // length, which does no harm, as only its sign and ratios are used.
        edges_.push_back({-along.y * side, along.x * side, (along.y * from.x - along.x * from.y) * side});
    }
}

bool ClipArea::Contains(Vector2 p) const {
    return p.x >= min_.x && p.x < max_.x && p.y >= min_.y && p.y < max_.y &&
           std::all_of(edges_.begin(), edges_.end(), [p](const Edge& edge) { return edge.At(p) >= 0; });
}

ClipArea::Overlap ClipArea::Against(const Rect& box) const {
    if (box.x >= max_.x || box.y >= max_.y || box.XMax() <= min_.x || box.YMax() <= min_.y)
        return Overlap::None;
    // With edges present the answer is at best Part, even for a box well inside them.
    const bool isWhole =
        edges_.empty() && box.x >= min_.x && box.y >= min_.y && box.XMax() <= max_.x && box.YMax() <= max_.y;
    return isWhole ? Overlap::Whole : Overlap::Part;
}

void ClipArea::Cut(const Vertex (&triangle)[3], std::vector<Vertex>& vertices,
                   std::vector<std::uint16_t>& indices, std::size_t firstVertex) const {
    static thread_local Polygon polygon;
    polygon.count = 0;
    for (const Vertex& corner : triangle) polygon.Add(corner);
    CutBy(polygon, [this](Vector2 p) { return p.x - min_.x; });
    CutBy(polygon, [this](Vector2 p) { return max_.x - p.x; });
    CutBy(polygon, [this](Vector2 p) { return p.y - min_.y; });
    CutBy(polygon, [this](Vector2 p) { return max_.y - p.y; });
    for (const Edge& edge : edges_) CutBy(polygon, [&edge](Vector2 p) { return edge.At(p); });
    if (polygon.count < 3) return;
    // Indices count from firstVertex: with 100 vertices and firstVertex 96, five corners give the
    // triangles 4-5-6, 4-6-7 and 4-7-8. They have 16 bits, so the count from firstVertex must stay
    // within that range.
    const auto first = static_cast<std::uint16_t>(vertices.size() - firstVertex);
    vertices.insert(vertices.end(), polygon.corners.begin(),
                    polygon.corners.begin() + static_cast<std::ptrdiff_t>(polygon.count));
    for (std::size_t i = 2; i < polygon.count; ++i) {
        indices.push_back(first);
        indices.push_back(static_cast<std::uint16_t>(first + i - 1));
        indices.push_back(static_cast<std::uint16_t>(first + i));
    }
}

}  // namespace engine
