/*
 * Turns a sprite, its flips, size and draw mode into quads. Setters that change the shape clear
 * isCurrent_; PrepareDraw then cuts the parts and places the corners, and Draw fills the sink's
 * vertices from both, so PrepareDraw has to come first. A simple sprite is one quad; sliced and
 * tiled ones are split by Divide along each axis and crossed into parts. Parts are kept as shares
 * of the whole rectangle, so moving the object needs only new corners.
 */
#include "engine/render/sprite_renderer.h"

#include "engine/registry/register.h"
#include "engine/scene/transform.h"

namespace engine {
namespace {

// A stretch of a sliced or tiled picture along one axis, in local units and in the texture.
struct Stretch {
    float from, to, uvFrom, uvTo;
};
struct Axis {
    // Where the picture begins, and how long it is drawn.
    float start, length;
    // The sprite's own length, and its two borders, in units.
    float natural, near, far;
    float uvStart, uvLength;
    bool isTiled;
};

// Cuts one axis into near border, middle and far border, in that order; a part without length is
// left out.
void Divide(const Axis& axis, std::vector<Stretch>& out) {
    out.clear();
    if (axis.length <= 0 || axis.natural <= 0) return;
    // Borders that don't fit shrink together.
    const float borders = axis.near + axis.far;
    // Borders of 1 and 3 on a length of 2 shrink by 0.5, to 0.5 and 1.5, and leave no middle.
    const float shrink = borders > axis.length ? axis.length / borders : 1;
    const float near = axis.near * shrink, far = axis.far * shrink;
    // Uses the unshrunk borders: a squeezed border still shows its whole part of the texture.
    const float uvNear = axis.uvStart + axis.uvLength * axis.near / axis.natural;
    const float uvFar = axis.uvStart + axis.uvLength * (1 - axis.far / axis.natural);
    const float end = axis.start + axis.length;
    if (near > 0) out.push_back({axis.start, axis.start + near, axis.uvStart, uvNear});
    const float middle = axis.length - near - far;
    if (middle > 0) {
        // Beyond this the tiles are smaller than pixels.
        constexpr float kMostTiles = 512;
        // With length 2, natural length 1 and borders of 0.2, the middle is 1.6 and a tile 0.6:
        // two whole tiles and one of 0.4, which shows two thirds of the texture's middle. A sliced
        // picture has one tile as long as the middle. The lower bound also keeps the step above 0
        // when the borders fill the whole sprite.
        const float tile = axis.isTiled ? std::max(axis.natural - borders, middle / kMostTiles) : middle;
        // The small allowance keeps a rounding error from adding a sliver of a tile at the end.
        for (float at = 0; at < middle - tile * 1e-4f; at += tile) {
            const float length = std::min(tile, middle - at);
            const float from = axis.start + near + at;
            out.push_back({from, from + length, uvNear, uvNear + (uvFar - uvNear) * length / tile});
        }
    }
    if (far > 0) out.push_back({end - far, end, uvFar, axis.uvStart + axis.uvLength});
}

}  // namespace

void SpriteRenderer::SetSprite(Ref<engine::Sprite> sprite) {
    if (sprite_ == sprite) return;
    sprite_ = std::move(sprite);
    isCurrent_ = false;
}
void SpriteRenderer::SetColor(const engine::Color& color) {
    // Draw reads the colour anew, so corners and parts stay current.
    color_ = color;
}
void SpriteRenderer::SetFlipX(bool flip) {
    if (flipX_ != flip) isCurrent_ = false;
    flipX_ = flip;
}
void SpriteRenderer::SetFlipY(bool flip) {
    if (flipY_ != flip) isCurrent_ = false;
    flipY_ = flip;
}
void SpriteRenderer::SetDrawMode(SpriteDrawMode mode) {
    if (drawMode_ == mode) return;
    // Leaving the simple mode starts from the sprite's own size, so the picture doesn't jump. A
    // size set before this is overwritten; set it afterwards.
    if (drawMode_ == SpriteDrawMode::Simple)
        if (const engine::Sprite* sprite = sprite_.Get()) size_ = sprite->Size();
    drawMode_ = mode;
    isCurrent_ = false;
}
Vector2 SpriteRenderer::Size() const {
    const engine::Sprite* sprite = sprite_.Get();
    return drawMode_ == SpriteDrawMode::Simple && sprite ? sprite->Size() : size_;
}
void SpriteRenderer::SetSize(Vector2 size) {
    size_ = size;
    isCurrent_ = false;
}

void SpriteRenderer::CopyLookFrom(const SpriteRenderer& other) {
    sprite_ = other.sprite_;
    color_ = other.color_;
    size_ = other.size_;
    flipX_ = other.flipX_;
    flipY_ = other.flipY_;
    drawMode_ = other.drawMode_;
    maskInteraction = other.maskInteraction;
    sortPoint = other.sortPoint;
    SetSortingLayer(other.SortingLayer());
    SetSortingOrder(other.SortingOrder());
    CopyMaterialsFrom(other);
    isCurrent_ = false;
}

Rect SpriteRenderer::LocalRect() const {
    const engine::Sprite* sprite = sprite_.Get();
    if (!sprite) return {};
    const Vector2 size = Size(), pivot = sprite->Pivot();
    return {-pivot.x * size.x, -pivot.y * size.y, size.x, size.y};
}

engine::Bounds SpriteRenderer::PlaceCorners(std::array<Vector3, 4>& corners) const {
    const Rect local = LocalRect();
    // Flipping mirrors about the pivot and leaves right below left: 0 to 1 becomes 0 to -1. Corner
    // 0 is still the picture's bottom left, so texture coordinates need no change.
    const float left = flipX_ ? -local.x : local.x, right = flipX_ ? -local.XMax() : local.XMax();
    const float bottom = flipY_ ? -local.y : local.y, top = flipY_ ? -local.YMax() : local.YMax();
    const Matrix4& m = Transform().LocalToWorld();
    const Vector3 origin = m.MultiplyPoint({left, bottom, 0});
    const float width = right - left, height = top - bottom;
    // The matrix is stored by columns: 0 to 2 is the local x axis and 4 to 6 the y axis. Two
    // scaled axes thus give all corners from one transformed point.
    const Vector3 across{m.m[0] * width, m.m[1] * width, m.m[2] * width};
    const Vector3 up{m.m[4] * height, m.m[5] * height, m.m[6] * height};
    corners = {origin, origin + up, origin + up + across, origin + across};
    const Vector3 reach = across + up;
    // Absolute values are needed, since flips and turns can make the edges negative. Half their
    // sum is the reach of the box on each world axis.
    const Vector3 extents{(std::abs(across.x) + std::abs(up.x)) / 2,
                          (std::abs(across.y) + std::abs(up.y)) / 2,
                          (std::abs(across.z) + std::abs(up.z)) / 2};
    return {origin + reach / 2, extents};
}

engine::Bounds SpriteRenderer::Bounds() const {
    std::array<Vector3, 4> corners;
    return PlaceCorners(corners);
}

void SpriteRenderer::CutParts() {
    parts_.clear();
    const engine::Sprite* sprite = sprite_.Get();
    if (drawMode_ == SpriteDrawMode::Simple || !sprite) return;
    const Rect local = LocalRect(), uv = sprite->Uv();
    const Vector4 border = sprite->Border();
    // Borders are in pixels, while Divide works in units.
    const float unit = 1 / sprite->PixelsPerUnit();
    const bool isTiled = drawMode_ == SpriteDrawMode::Tiled;
    std::vector<Stretch> columns, rows;
    Divide(
        {local.x, local.width, sprite->Size().x, border.x * unit, border.z * unit, uv.x, uv.width, isTiled},
        columns);
    Divide(
        {local.y, local.height, sprite->Size().y, border.y * unit, border.w * unit, uv.y, uv.height, isTiled},
        rows);
    for (const Stretch& row : rows)
        for (const Stretch& column : columns) {
            parts_.push_back({Rect::FromMinMax({column.uvFrom, row.uvFrom}, {column.uvTo, row.uvTo}),
                              {(column.from - local.x) / local.width, (row.from - local.y) / local.height,
                               (column.to - column.from) / local.width, (row.to - row.from) / local.height}});
        }
}

void SpriteRenderer::PrepareDraw() {
    const std::uint32_t moves = Transform().MoveCount();
    if (isCurrent_ && moves == seenMoves_) return;
    // Parts don't depend on the transform, so a move alone doesn't cut them again.
    if (!isCurrent_) CutParts();
    item_.bounds = PlaceCorners(corners_);
    isCurrent_ = true;
    seenMoves_ = moves;
}

namespace {

// A crowd in which each one flashes in its own time would take a draw call for each. So where a plain
// sprite's properties only tint it, they go into its corners instead: the base colour into `color`, the
// overlay into the result, as four numbers of six bits for uv0.z.
float MoveTintsToCorners(DrawState& state, Color& color) {
    static const PropertyId kBase = PropertyIdOf("_BaseColor"), kBlend = PropertyIdOf("_BlendAmount"),
                            kOverlay = PropertyIdOf("_OverlayAmount"),
                            kOverlayColor = PropertyIdOf("_OverlayColor");
    // A return before the properties are taken away leaves them and the colour untouched, for the
    // shader to apply.
    if (!state.properties || state.materialProperties) return 0;
    if (state.material && (&state.material->Shader() != &Material::ForSprites().Shader() ||
                           !state.material->Values().IsEmpty()))
        return 0;
    const PropertySet& set = *state.properties;
    for (const PropertySet::Entry& entry : set.Entries())
        if (entry.id != kBase && entry.id != kBlend && entry.id != kOverlay && entry.id != kOverlayColor)
            return 0;
    const Color overlay = set.Has(kOverlayColor) ? set.GetColor(kOverlayColor) : Color::White();
    // Six bits hold only 0 to 1, so a brighter overlay stays with the properties. This has to come
    // before the colour is changed.
    if (std::max({overlay.r, overlay.g, overlay.b}) > 1) return 0;

    if (set.Has(kBase)) color = color * set.GetColor(kBase);
    // Without properties of their own, sprites can have equal states and share a draw call. The
    // set itself stays readable through the reference.
    state.properties = nullptr;
    // Blending towards white and then towards the overlay is one blend towards a mixture of the two.
    const float over = Clamp01(set.GetFloat(kOverlay) * overlay.a),
                white = Clamp01(set.GetFloat(kBlend)) * (1 - over);
    const float amount = over + white;
    // Guards the division in mixed; the base colour is already in the corners by now.
    if (amount <= 0) return 0;
    // Rounds to the nearest of 0 to 63. A blend of 0.5 without overlay gives an amount of 32 and a
    // white of 63, 63, 63.
    const auto bits = [](float share) { return static_cast<int>(Clamp01(share) * 63 + 0.5f); };
    const auto mixed = [&](float channel) { return bits((channel * over + white) / amount); };
    // Four times six bits are 24, which a float holds exactly.
    return static_cast<float>(bits(amount) << 18 | mixed(overlay.r) << 12 | mixed(overlay.g) << 6 |
                              mixed(overlay.b));
}

}  // namespace

void SpriteRenderer::Draw(DrawSink& sink) {
    const engine::Sprite* sprite = sprite_.Get();
    if (!sprite || !sprite->Texture() || color_.a <= 0) return;
    DrawState state = StateFor(sprite->Texture());
    engine::Color color = color_;
    const float overlay = MoveTintsToCorners(state, color);
    if (parts_.empty()) {
        // A sliced or tiled sprite without parts has no area to draw.
        if (drawMode_ != SpriteDrawMode::Simple) return;
        const std::span<Vertex> quad = sink.AddQuads(state, 1);
        const Rect& uv = sprite->Uv();
        quad[0] = {corners_[0], color, {uv.x, uv.y, overlay, 1}, {0, 0}};
        quad[1] = {corners_[1], color, {uv.x, uv.YMax(), overlay, 1}, {0, 1}};
        quad[2] = {corners_[2], color, {uv.XMax(), uv.YMax(), overlay, 1}, {1, 1}};
        quad[3] = {corners_[3], color, {uv.XMax(), uv.y, overlay, 1}, {1, 0}};
        return;
    }
    // The edges already carry turn, scale and flip, so each vertex is corner 0 plus shares of
    // them.
    const Vector3 across = corners_[3] - corners_[0], up = corners_[1] - corners_[0];
    Vertex* to = sink.AddQuads(state, parts_.size()).data();
    for (const Part& part : parts_) {
        const auto put = [&](float x, float y) {
            const Vector2 share{part.share.x + part.share.width * x, part.share.y + part.share.height * y};
            *to++ = {corners_[0] + across * share.x + up * share.y,
                     color,
                     {part.uv.x + part.uv.width * x, part.uv.y + part.uv.height * y, overlay, 1},
                     share};
        };
        // The same order as the single quad: bottom left, top left, top right, bottom right.
        put(0, 0);
        put(0, 1);
        put(1, 1);
        put(1, 0);
    }
}

REGISTER_ENUM(SpriteDrawMode).All();
REGISTER_ENUM(SpriteMaskInteraction).All();
REGISTER_ENUM(SpriteSortPoint).All();
REGISTER_TYPE(SpriteRenderer)
    .Base<Renderer>()
    .Property("sprite", &SpriteRenderer::Sprite, &SpriteRenderer::SetSprite)
    .Property("color", &SpriteRenderer::Color, &SpriteRenderer::SetColor)
    .Property("flipX", &SpriteRenderer::FlipX, &SpriteRenderer::SetFlipX)
    .Property("flipY", &SpriteRenderer::FlipY, &SpriteRenderer::SetFlipY)
    .Property("drawMode", &SpriteRenderer::DrawMode, &SpriteRenderer::SetDrawMode)
    .Property("size", &SpriteRenderer::Size, &SpriteRenderer::SetSize)
    .Field("maskInteraction", &SpriteRenderer::maskInteraction)
    .Field("sortPoint", &SpriteRenderer::sortPoint);

}  // namespace engine
