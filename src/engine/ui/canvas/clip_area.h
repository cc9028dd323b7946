#pragma once

#include "engine/base/rect.h"
#include "engine/render/draw_list.h"

#include <array>
#include <vector>

namespace engine {

// The part of a canvas that masks leave visible, in the canvas's local units: where several rectangles
// overlap.
class ClipArea {
public:
    void Reset();
    // Four corners in order, in either direction.
    void Intersect(const std::array<Vector2, 4>& corners);

    bool Contains(Vector2 point) const;
    enum class Overlap { None, Part, Whole };
    // `box` surrounds what is to be drawn. "Part" may turn out to be none.
    Overlap Against(const Rect& box) const;

    // Cuts a triangle and appends what is left as a fan of vertices; indices count from `vertices`' own
    // start.
    void Cut(const Vertex (&triangle)[3], std::vector<Vertex>& vertices, std::vector<std::uint16_t>& indices,
             std::size_t firstVertex) const;

private:
    // Points with a·x + b·y + c ≥ 0 are inside.
    struct Edge {
        float a, b, c;
        float At(Vector2 p) const { return a * p.x + b * p.y + c; }
    };
    // Around the visible part; with upright rectangles alone it is the visible part.
    Vector2 min_{-kFar, -kFar}, max_{kFar, kFar};
    std::vector<Edge> edges_;
    static constexpr float kFar = 1e9f;
};

}  // namespace engine
