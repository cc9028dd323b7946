/*
 * Lays out a text and draws it as quads in world space. The setters store a value and mark the
 * mesh as outdated; the work waits for UpdateMesh, which rebuilds layout and mesh together. Bounds
 * calls it, and PrepareDraw calls Bounds, so Draw can read the mesh without a check of its own.
 * After a change PrepareDraw therefore has to run before Draw, or the old text is drawn.
 */
#include "engine/ui/text/world_label.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/ui/text/font_textures.h"
#include "engine/ui/text/text_mesh.h"

namespace engine {
namespace {

// A property that is one field of the style.
template <auto Field>
auto StyleOf(const WorldLabel& label) {
    return label.Style().*Field;
}
// Changes one field in a copy and hands the whole style to SetStyle, so that its comparison and
// the mark for a rebuild apply to properties too.
template <auto Field, class T>
void SetStyleOf(WorldLabel& label, T value) {
    TextStyle style = label.Style();
    style.*Field = std::move(value);
    label.SetStyle(style);
}

REGISTER_TYPE(WorldLabel)
    .Base<Renderer>()
    .Property("text", &WorldLabel::Text, &WorldLabel::SetText)
    .Property("font", &StyleOf<&TextStyle::font>, &SetStyleOf<&TextStyle::font, Ref<Font>>)
    .Property("size", &StyleOf<&TextStyle::size>, &SetStyleOf<&TextStyle::size, float>)
    .Property("bold", &StyleOf<&TextStyle::isBold>, &SetStyleOf<&TextStyle::isBold, bool>)
    .Property("horizontal", &StyleOf<&TextStyle::horizontal>,
              &SetStyleOf<&TextStyle::horizontal, HorizontalAlign>)
    .Property("vertical", &StyleOf<&TextStyle::vertical>, &SetStyleOf<&TextStyle::vertical, VerticalAlign>)
    .Property("color", &WorldLabel::Color, &WorldLabel::SetColor)
    .Property("unitsPerPoint", &WorldLabel::UnitsPerPoint, &WorldLabel::SetUnitsPerPoint);
// An empty font is a valid state: UpdateMesh then takes the default one.
MAY_STAY_EMPTY(WorldLabel, "font");

}  // namespace

void WorldLabel::SetText(std::string_view text) {
    if (text == text_) return;
    text_.assign(text);
    isCurrent_ = false;
}

void WorldLabel::SetStyle(const TextStyle& style) {
    if (style == style_) return;
    style_ = style;
    isCurrent_ = false;
}

void WorldLabel::SetColor(const engine::Color& color) {
    if (color == color_) return;
    color_ = color;
    isCurrent_ = false;
}

void WorldLabel::SetUnitsPerPoint(float units) {
    unitsPerPoint_ = units;
    isCurrent_ = false;
}

Material& WorldLabel::StandardMaterial() const {
    return TextMaterial();
}

void WorldLabel::UpdateMesh() const {
    if (isCurrent_) return;
    isCurrent_ = true;
    TextStyle style = style_;
    // The default font goes into the copy only; Style() still reports that none was chosen.
    if (!style.font) style.font = DefaultFont();
    const PictureSource pictures = [](const MarkupSprite& wanted) {
        return SpriteSheet::FindAnywhere(nullptr, wanted);
    };
    // An area without a size: the text spreads from the object's place.
    layout_.Set(text_, style, {}, pictures);
    mesh_.Clear();
    AddText(layout_, {.scale = unitsPerPoint_, .color = color_}, mesh_);
}

engine::Bounds WorldLabel::Bounds() const {
    UpdateMesh();
    const Matrix4& toWorld = Transform().LocalToWorld();
    // Without quads the bounds are just the object's position.
    engine::Bounds bounds{Transform().Position(), {}};
    const Rect drawn = layout_.DrawnBounds();
    if (layout_.Quads().empty()) return bounds;
    const Vector2 low = drawn.Min() * unitsPerPoint_, high = drawn.Max() * unitsPerPoint_;
    bounds = {toWorld.MultiplyPoint(Vector3(low)), {}};
    // All four corners count, because the object may be turned. A square from (-1, -1) to (1, 1)
    // turned by 45 degrees has these two corners at x = 0; only the other two give it its width.
    for (const Vector2 corner : {high, Vector2{low.x, high.y}, Vector2{high.x, low.y}})
        bounds = bounds.Including({toWorld.MultiplyPoint(Vector3(corner)), {}});
    return bounds;
}

void WorldLabel::PrepareDraw() {
    item_.bounds = Bounds();
}

void WorldLabel::Draw(DrawSink& sink) {
    // Null means that no material of its own was set, and each run of letters keeps the one of its
    // font.
    Material* const chosen = SharedMaterial() == &StandardMaterial() ? nullptr : SharedMaterial();
    // Vertices lie in the order of the quads: a run with firstIndex 12 and indexCount 18 takes 12
    // vertices from number 8 on.
    const std::span<const Vertex> vertices(mesh_.Vertices());
    for (const GraphicMesh::Run& run : mesh_.Runs()) {
        DrawState state = StateFor(run.texture.Get());
        // Letters name their font's material; pictures have none, and are drawn like sprites.
        state.material = run.material && chosen ? chosen : run.material.Get();
        // Quads only: six indices for four vertices.
        sink.AddQuads(state, vertices.subspan(run.firstIndex / 6 * 4, run.indexCount / 6 * 4),
                      &Transform().LocalToWorld());
    }
}

}  // namespace engine
