/*
 * Turns a sprite's pixels into a closed clockwise path in the unit square and draws the first part
 * of it as a stroke. A flood fill from a seed near the middle makes a mask, the mask's boundary is
 * cut into loops, and the loop with the largest area, turned to start at the top centre, is the
 * path. Configure rebuilds it only for another sprite; SetProgress just stores the share to draw
 * and marks the mesh. Mesh and head pose come from the same walk, so they can't disagree.
 */
#include "run/hud/sprite_alpha_progress_outline.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_pixels.h"
#include "engine/ui/graphics/graphic_mesh.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace game {

REGISTER_TYPE(SpriteAlphaProgressOutline)
    .Base<Graphic>()
    .Field("knownPath", &SpriteAlphaProgressOutline::knownPath);

namespace {

using Polygon = std::vector<Vector2>;

// Right, down, left, up: each is a clockwise turn from the one before.
constexpr Vector2Int kDirections[] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};

template <class T>
struct Raster {
    int width, height;
    std::vector<T> cells = std::vector<T>(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));

    bool Contains(Vector2Int at) const { return at.x >= 0 && at.y >= 0 && at.x < width && at.y < height; }
    // Row by row: with a width of 10, (3, 2) is cell 23. Nothing is checked here, so operator[]
    // needs a position inside.
    std::size_t Index(Vector2Int at) const { return static_cast<std::size_t>(at.y * width + at.x); }
    T& operator[](Vector2Int at) { return cells[Index(at)]; }
    // Empty outside.
    T At(Vector2Int at) const { return Contains(at) ? cells[Index(at)] : T{}; }
};

// Dark outlines, cyan glows and white highlights are not a button's body.
bool IsBodyColor(Color32 c) {
    const bool isCyan = c.b - c.r > 70 && c.g - c.r > 60;
    const bool isWhite = c.r > 190 && c.g > 190 && c.b > 190;
    // The sum cuts off near-black: (10, 10, 10) adds up to 30 and fails, (10, 10, 11) passes.
    return c.a > 0 && c.r + c.g + c.b >= 31 && !isCyan && !isWhite;
}

std::optional<Vector2Int> FindSeed(const Raster<Color32>& picture) {
    const Vector2Int center{picture.width / 2, picture.height / 2};
    // The squares are scanned whole, so a hit lies on the rim of its square; the lowest row wins,
    // then the leftmost pixel.
    for (int reach = 0; reach < std::max(picture.width, picture.height); ++reach)
        for (int y = center.y - reach; y <= center.y + reach; ++y)
            for (int x = center.x - reach; x <= center.x + reach; ++x)
                if (picture.Contains({x, y}) && IsBodyColor(picture.At({x, y}))) return Vector2Int{x, y};
    return std::nullopt;
}

// The body round the seed, grown by one visible pixel so that it takes in its own border.
Raster<char> BuildCentralButtonBodyMask(const Raster<Color32>& picture, Vector2Int seed) {
    Raster<char> mask{picture.width, picture.height};
    mask[seed] = true;
    for (std::vector<Vector2Int> open{seed}; !open.empty();) {
        const Vector2Int at = open.back();
        open.pop_back();
        for (const Vector2Int step : kDirections) {
            const Vector2Int next = at + step;
            if (!picture.Contains(next) || mask[next] || picture.At(next).a == 0) continue;
            mask[next] = true;
            // Only body pixels spread further. Of a dark border three pixels wide, just the one
            // next to the body enters the mask.
            if (IsBodyColor(picture.At(next))) open.push_back(next);
        }
    }
    return mask;
}

// For each corner of the pixel grid, a bit for each direction in which the mask's boundary leaves it. Every
// pixel is walked clockwise.
Raster<unsigned char> FindBoundaryEdges(const Raster<char>& mask) {
    // In the order of kDirections: side 0 runs right along the top from the upper left corner. The
    // neighbour across a side is one turn back, for the top kDirections[3], up.
    constexpr Vector2Int kEdgeStarts[] = {{0, 1}, {1, 1}, {1, 0}, {0, 0}};
    Raster<unsigned char> edges{mask.width + 1, mask.height + 1};
    for (Vector2Int at; at.y < mask.height; ++at.y)
        for (at.x = 0; at.x < mask.width; ++at.x)
            for (int side = 0; side < 4; ++side)
                if (mask.At(at) && !mask.At(at + kDirections[(side + 3) % 4]))
                    edges[at + kEdgeStarts[side]] |= static_cast<unsigned char>(1 << side);
    return edges;
}

// Of the edges that leave a corner: a clockwise turn before straight on, before the other turn. Where two
// regions touch at a corner, that keeps them apart.
int FindNextEdge(unsigned char leaving, int direction) {
    // 1 is the clockwise turn, 0 straight on, 3 the other turn. Heading right with edges down and
    // up to choose from, it takes down.
    for (const int turn : {1, 0, 3})
        if (leaving >> (direction + turn) % 4 & 1) return (direction + turn) % 4;
    return (direction + 2) % 4;
}

// Uses up the edges of one loop and gives its corners.
Polygon TraceLoop(Raster<unsigned char>& edges, Vector2Int anchor, int first) {
    Polygon corners;
    int direction = first;
    for (Vector2Int at = anchor;;) {
        edges[at] &= static_cast<unsigned char>(~(1 << direction));
        at = at + kDirections[direction];
        // Back at the anchor, the first direction closes the ring, so the anchor counts as a
        // corner only if the path turns there. Straight runs add no point: a lone pixel gives 4
        // corners.
        const int next = at == anchor ? first : FindNextEdge(edges[at], direction);
        if (next != direction) corners.push_back(at.ToFloat());
        if (at == anchor) return corners;
        direction = next;
    }
}

// Positive when counter-clockwise.
float GetSignedArea(const Polygon& polygon) {
    float twice = 0;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        const Vector2 a = polygon[i], b = polygon[(i + 1) % polygon.size()];
        // The last point pairs with the first. The clockwise unit square (0,0), (0,1), (1,1),
        // (1,0) sums to -2, an area of -1.
        twice += a.x * b.y - a.y * b.x;
    }
    return twice / 2;
}

// Takes a copy of the edges, because tracing empties it. Holes run counter-clockwise, so sizes are
// compared without their sign.
Polygon TraceLargestLoop(Raster<unsigned char> edges) {
    Polygon largest;
    for (Vector2Int at; at.y < edges.height; ++at.y)
        for (at.x = 0; at.x < edges.width; ++at.x)
            for (int direction = 0; direction < 4; ++direction) {
                if (!(edges[at] >> direction & 1)) continue;
                Polygon loop = TraceLoop(edges, at, direction);
                if (std::abs(GetSignedArea(loop)) > std::abs(GetSignedArea(largest)))
                    largest = std::move(loop);
            }
    return largest;
}

Polygon BuildClockwisePathFromTopCenter(Polygon outline) {
    if (GetSignedArea(outline) > 0) std::ranges::reverse(outline);
    std::optional<Vector2> start;
    std::size_t next = 0;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const Vector2 a = outline[i], b = outline[(i + 1) % outline.size()];
        if ((a.x - 0.5f) * (b.x - 0.5f) > 0 || Approximately(a.x, b.x)) continue;
        const float y = Lerp(a.y, b.y, (0.5f - a.x) / (b.x - a.x));
        // The highest crossing wins: with a top at 0.9 and an underside at 0.1, the stroke starts
        // at 0.9.
        if (start && y <= start->y) continue;
        start = Vector2{0.5f, y};
        next = (i + 1) % outline.size();
    }
    // A body that lies off the middle starts at its corner nearest the top centre.
    const auto first = start ? outline.begin() + static_cast<std::ptrdiff_t>(next)
                             : std::ranges::max_element(outline, {}, [](Vector2 point) {
                                   return point.y - std::abs(point.x - 0.5f);
                               });
    // Rotate first, then insert: an insertion may move the points and leave the iterator invalid.
    std::rotate(outline.begin(), first, outline.end());
    if (start) outline.insert(outline.begin(), *start);
    // Closed by repeating the first point: 4 corners with a start on the top edge become 6 points.
    // The outline must not be empty here.
    outline.push_back(outline.front());
    return outline;
}

// In the picture's unit square; none when no pixel has a body's colour.
std::optional<Polygon> TryBuildPixelAlphaOutline(const Raster<Color32>& picture) {
    const std::optional<Vector2Int> seed = picture.cells.empty() ? std::nullopt : FindSeed(picture);
    if (!seed) return std::nullopt;
    Polygon outline = TraceLargestLoop(FindBoundaryEdges(BuildCentralButtonBodyMask(picture, *seed)));
    for (Vector2& point : outline)
        point = {point.x / static_cast<float>(picture.width), point.y / static_cast<float>(picture.height)};
    return outline;
}

void AddLineQuad(GraphicMesh& mesh, Vector2 start, Vector2 end, float width, engine::Color color) {
    constexpr float kShortestStretch = 0.01f;
    const Vector2 line = end - start;
    if (line.Length() <= kShortestStretch) return;
    // Half the width to either side: for a line to the right and a width of 4, side is (0, 2).
    const Vector2 side = Vector2{-line.y, line.x}.Normalized() * (width / 2);
    const std::uint32_t first = mesh.VertexCount();
    for (const Vector2 corner : {start + side, end + side, end - side, start - side})
        mesh.AddVertex(corner, color);
    mesh.AddTriangle(first, first + 1, first + 2);
    mesh.AddTriangle(first, first + 2, first + 3);
}

}  // namespace

Polygon SpriteAlphaProgressOutline::TraceNormalizedPath(std::span<const Color32> pixels, int width,
                                                        int height) {
    std::optional<Polygon> outline =
        TryBuildPixelAlphaOutline({width, height, {pixels.begin(), pixels.end()}});
    if (!outline) return {{0.5f, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 1}, {0.5f, 1}};
    return BuildClockwisePathFromTopCenter(std::move(*outline));
}

void SpriteAlphaProgressOutline::Configure(Ref<Sprite> sprite, float width) {
    lineWidth_ = std::max(width, 0.5f);
    MarkMesh();
    // Only another sprite brings a rebuild, so knownPath must be set before the call that hands
    // the sprite over.
    if (std::exchange(sourceSprite_, sprite) != sprite) RebuildNormalizedPath();
}

void SpriteAlphaProgressOutline::RebuildNormalizedPath() {
    const Texture* page = sourceSprite_ ? sourceSprite_->Texture() : nullptr;
    const bool isReadable = page && page->IsReadable();
    if (!isReadable && !knownPath.empty()) {
        normalizedPath_ = knownPath;
        return;
    }
    const Bitmap picture = isReadable ? ReadPixels(*sourceSprite_) : Bitmap();
    normalizedPath_ = TraceNormalizedPath(picture.pixels, picture.width, picture.height);
}

void SpriteAlphaProgressOutline::SetProgress(float progress) {
    progress = Clamp01(progress);
    // Compared with the last value stored, so many tiny steps add up until one is taken.
    if (Approximately(progress, progress_)) return;
    progress_ = progress;
    MarkMesh();
}

template <class Visit>
void SpriteAlphaProgressOutline::WalkStroke(Visit visit) const {
    const engine::Rect rect = PixelRect();
    const auto pointAt = [&](std::size_t i) {
        return Vector2{rect.x + rect.width * normalizedPath_[i].x,
                       rect.y + rect.height * normalizedPath_[i].y};
    };
    // Lengths are measured in the rectangle, not in the unit square. In 200 by 100 the plain
    // rectangle path is 600 long; a progress of 0.25 leaves 150: the 100 to the upper right
    // corner, then 50 down.
    float remaining = 0;
    for (std::size_t i = 1; i < normalizedPath_.size(); ++i)
        remaining += (pointAt(i) - pointAt(i - 1)).Length();
    remaining *= progress_;
    // Zero still counts: at progress 0 the first stretch is visited without length, which gives
    // GetHeadPose its start and heading.
    for (std::size_t i = 1; i < normalizedPath_.size() && remaining >= 0; ++i) {
        const Vector2 start = pointAt(i - 1), whole = pointAt(i) - start;
        const float length = whole.Length();
        // Points that coincide are skipped, or the heading would divide by zero.
        if (length > 0) visit(start, start + whole * Clamp01(remaining / length), whole / length);
        remaining -= length;
    }
}

void SpriteAlphaProgressOutline::GetHeadPose(Vector2& position, Vector2& direction) const {
    // These stay when the path has no length; otherwise the last stretch visited sets both.
    position = {};
    direction = {1, 0};
    WalkStroke([&](Vector2, Vector2 end, Vector2 heading) {
        position = end;
        direction = heading;
    });
}

void SpriteAlphaProgressOutline::OnPopulateMesh(GraphicMesh& mesh) {
    WalkStroke(
        [&](Vector2 start, Vector2 end, Vector2) { AddLineQuad(mesh, start, end, lineWidth_, Color()); });
}

}  // namespace game
