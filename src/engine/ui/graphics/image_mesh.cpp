// The triangles of images.

#include "engine/base/numbers.h"
#include "engine/render/sprite.h"
#include "engine/ui/graphics/image.h"

#include <algorithm>

namespace engine {
namespace {

// More tiles than this come out larger, not more numerous.
constexpr float kMaxTilesAlong = 64;

// Without a sprite the whole texture range is used.
Rect Uv(const Sprite* sprite) {
    return sprite ? sprite->Uv() : Rect{0, 0, 1, 1};
}

// A part given by shares of the whole.
Rect Part(const Rect& whole, Vector2 from, Vector2 to) {
    return Rect::FromMinMax({whole.x + whole.width * from.x, whole.y + whole.height * from.y},
                            {whole.x + whole.width * to.x, whole.y + whole.height * to.y});
}

// Where the pieces of a picture with a border begin and end along one axis, on the canvas and in the texture.
struct Slices {
    // Four edges bound three pieces: piece i runs from entry i to entry i + 1, and both arrays use
    // the same numbering.
    float place[4];
    float uv[4];
};
Slices Slice(float start, float length, float low, float high, float uvStart, float uvLength, float lowShare,
             float highShare) {
    // From 20, 60 long, with borders of 4 and shares of a third, the places are 20, 24, 76, 80 and
    // the texture edges 0, 1/3, 2/3, 1 of the sprite's range.
    return {
        {start, start + low, start + length - high, start + length},
        {uvStart, uvStart + uvLength * lowShare, uvStart + uvLength * (1 - highShare), uvStart + uvLength}};
}

// The columns and the rows; `units` is the sprite's border as it is drawn.
std::pair<Slices, Slices> SliceBothWays(const Sprite& sprite, const Rect& rect, Vector4 units) {
    // The texture edges come from the border in pixels, not from `units`. A border drawn wider or
    // narrower therefore still shows exactly its own part of the sprite.
    const Vector4 border = sprite.Border();
    const Vector2 pixels = sprite.PixelRect().Size();
    const Rect uv = sprite.Uv();
    return {
        Slice(rect.x, rect.width, units.x, units.z, uv.x, uv.width, border.x / pixels.x, border.z / pixels.x),
        Slice(rect.y, rect.height, units.y, units.w, uv.y, uv.height, border.y / pixels.y,
              border.w / pixels.y)};
}

}  // namespace

// `FillSliced` and `FillTiled` use the sprite without asking, so they are reached only when there
// is one. A sliced image whose sprite has no border is drawn like a simple one. The aspect is kept
// for whole and filled pictures, while pieces with borders and tiles take the full rectangle.
void Image::OnPopulateMesh(GraphicMesh& mesh) {
    const engine::Sprite* sprite = ShownSprite();
    const bool isCut = sprite && sprite->HasBorder();
    const engine::Rect rect = PixelRect();
    switch (kind_) {
        case ImageKind::Simple: mesh.AddRect(AspectRect(rect), Uv(sprite), Color()); return;
        case ImageKind::Sliced:
            if (isCut) return FillSliced(mesh, rect);
            mesh.AddRect(AspectRect(rect), Uv(sprite), Color());
            return;
        case ImageKind::Tiled:
            if (sprite) return FillTiled(mesh, rect);
            mesh.AddRect(rect, Uv(sprite), Color());
            return;
        case ImageKind::Filled: return FillPart(mesh, AspectRect(rect));
    }
}

void Image::FillSliced(GraphicMesh& mesh, const engine::Rect& rect) const {
    const engine::Sprite& sprite = *ShownSprite();
    const auto [x, y] = SliceBothWays(sprite, rect, BorderUnits(rect.Size()));
    for (int column = 0; column < 3; ++column)
        for (int row = 0; row < 3; ++row) {
            if (column == 1 && row == 1 && !fillsCenter_) continue;
            // A missing border, or borders that take up all the room, leave pieces without width
            // or height.
            if (x.place[column + 1] <= x.place[column] || y.place[row + 1] <= y.place[row]) continue;
            mesh.AddRect(
                engine::Rect::FromMinMax({x.place[column], y.place[row]},
                                         {x.place[column + 1], y.place[row + 1]}),
                engine::Rect::FromMinMax({x.uv[column], y.uv[row]}, {x.uv[column + 1], y.uv[row + 1]}),
                Color());
        }
}

// Uses the same nine pieces as `FillSliced`, but repeats the middle ones at their natural size:
// corners come once, edges repeat along one axis and the centre along both.
void Image::FillTiled(GraphicMesh& mesh, const engine::Rect& rect) const {
    const engine::Sprite& sprite = *ShownSprite();
    const auto [x, y] = SliceBothWays(sprite, rect, BorderUnits(rect.Size()));
    const Vector4 border = sprite.Border();
    const Vector2 pixels = sprite.PixelRect().Size();
    const float scale = UnitsPerPixel() / pixelsPerUnitMultiplier_;
    // The last tile of a row or column is cut off where the room ends.
    const auto tile = [](const Slices& slices, int part, float length) {
        const float room = slices.place[part + 1] - slices.place[part];
        return part == 1 ? std::max(length, room / kMaxTilesAlong) : room;
    };
    const float tileWidth = (pixels.x - border.x - border.z) * scale;
    const float tileHeight = (pixels.y - border.y - border.w) * scale;
    for (int column = 0; column < 3; ++column)
        for (int row = 0; row < 3; ++row) {
            if (column == 1 && row == 1 && !fillsCenter_) continue;
            const float stepX = tile(x, column, tileWidth), stepY = tile(y, row, tileHeight);
            if (stepX <= 0 || stepY <= 0) continue;
            for (float left = x.place[column]; left < x.place[column + 1]; left += stepX)
                for (float bottom = y.place[row]; bottom < y.place[row + 1]; bottom += stepY) {
                    // With a step of 10 in a room of 28, the third tile starts at 20 and ends at
                    // 28. It then takes 8 / 10 of the texture part, so it is cut and not squeezed.
                    const Vector2 end{std::min(left + stepX, x.place[column + 1]),
                                      std::min(bottom + stepY, y.place[row + 1])};
                    const engine::Rect whole = engine::Rect::FromMinMax({x.uv[column], y.uv[row]},
                                                                        {x.uv[column + 1], y.uv[row + 1]});
                    mesh.AddRect(engine::Rect::FromMinMax({left, bottom}, end),
                                 Part(whole, {0, 0}, {(end.x - left) / stepX, (end.y - bottom) / stepY}),
                                 Color());
                }
        }
}

namespace {

// The outline of a unit square from the middle of its top clockwise, at an angle in turns.
Vector2 OnSquare(float turns) {
    const float angle = turns * 2 * kPi;
    // Sine for x and cosine for y make 0 point straight up and let growing angles turn clockwise.
    const Vector2 ray{std::sin(angle), std::cos(angle)};
    // Dividing by the larger side stretches the ray until it meets the edge: an eighth of a turn
    // ends in the corner (1, 1), a quarter at (1, 0.5). The larger side of a unit ray can't be
    // zero.
    return Vector2{0.5f, 0.5f} + ray * (0.5f / std::fmax(std::fabs(ray.x), std::fabs(ray.y)));
}

}  // namespace

void Image::FillPart(GraphicMesh& mesh, const engine::Rect& rect) const {
    const engine::Rect uv = Uv(ShownSprite());
    // An empty fill adds no triangles, and a full one needs just the plain rectangle.
    if (fillAmount_ <= 0) return;
    if (fillAmount_ >= 1) {
        mesh.AddRect(rect, uv, Color());
        return;
    }
    // The part shown along the fill's direction: an amount of 0.25 is 0 to 0.25, or 0.75 to 1 when
    // reversed.
    const float low = isFillReversed_ ? 1 - fillAmount_ : 0, high = isFillReversed_ ? 1 : fillAmount_;
    if (fillMethod_ == engine::FillMethod::Horizontal) {
        mesh.AddRect(Part(rect, {low, 0}, {high, 1}), Part(uv, {low, 0}, {high, 1}), Color());
        return;
    }
    if (fillMethod_ == engine::FillMethod::Vertical) {
        // Shares count from the bottom but the fill starts at the top, so the range is turned
        // over: 0 to 0.25 becomes 0.75 to 1. Cutting place and texture alike keeps the picture
        // unsqueezed.
        mesh.AddRect(Part(rect, {0, 1 - high}, {1, 1 - low}), Part(uv, {0, 1 - high}, {1, 1 - low}), Color());
        return;
    }
    const auto add = [&](Vector2 share) {
        // Mirrors the place before both position and texture are taken from it, so the sweep runs
        // the other way while the picture stays as it is.
        if (isFillReversed_) share.x = 1 - share.x;
        return mesh.AddVertex({Vector3(rect.Min() + rect.Size() * share),
                               Color(),
                               {uv.x + uv.width * share.x, uv.y + uv.height * share.y, 0, 0},
                               share});
    };
    // A fan of triangles round the middle, starting at the middle of the top. Each call of `reach`
    // joins the last point on the outline to the next.
    const std::uint32_t middle = add({0.5f, 0.5f});
    std::uint32_t last = add({0.5f, 1});
    const auto reach = [&](Vector2 share) {
        const std::uint32_t next = add(share);
        mesh.AddTriangle(middle, last, next);
        last = next;
    };
    constexpr Vector2 kCorners[] = {{1, 1}, {1, 0}, {0, 0}, {0, 1}};
    for (int i = 0; i < 4; ++i)
        if (fillAmount_ > (static_cast<float>(i) * 2 + 1) / 8) reach(kCorners[i]);
    reach(OnSquare(fillAmount_));
}

}  // namespace engine
