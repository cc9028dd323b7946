/*
 * Turns a text and its style into measures, a layout and a mesh, as late as possible. The setters
 * store a value and call MarkText, which voids the cached measures and the layout; whoever asks
 * next has them computed from ShownText, ShownStyle and Pictures. SetText also requests OnPrepare,
 * which lays the text out and raises TextChanged. The layout depends on the rectangle too, so
 * UpdateLayout must run before layout_ is read.
 */
#include "engine/ui/text/label.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/text/font_textures.h"
#include "engine/ui/text/text_mesh.h"

namespace engine {
namespace {

REGISTER_ENUM(HorizontalAlign).All();
REGISTER_ENUM(VerticalAlign).All();
// minSize and maxSize share one setter, so each lambda passes the other bound along unchanged.
REGISTER_TYPE(Label)
    .Base<Graphic>()
    .Property("text", &Label::Text, &Label::SetText)
    .Property("font", &Label::Font, &Label::SetFont)
    .Property("size", &Label::Size, &Label::SetSize)
    .Property("bold", &Label::IsBold, &Label::SetBold)
    .Property("horizontal", &Label::Horizontal, &Label::SetHorizontal)
    .Property("vertical", &Label::Vertical, &Label::SetVertical)
    .Property("wraps", &Label::Wraps, &Label::SetWraps)
    .Property("autoSize", &Label::HasAutoSize, &Label::SetAutoSize)
    .Property(
        "minSize", [](Label& l) { return l.Style().minSize; },
        [](Label& l, float v) { l.SetAutoSizeRange(v, l.Style().maxSize); })
    .Property(
        "maxSize", [](Label& l) { return l.Style().maxSize; },
        [](Label& l, float v) { l.SetAutoSizeRange(l.Style().minSize, v); })
    .Property("margins", &Label::Margins, &Label::SetMargins)
    .Property("lineSpacing", &Label::LineSpacing, &Label::SetLineSpacing)
    .Property("paragraphSpacing", &Label::ParagraphSpacing, &Label::SetParagraphSpacing)
    .Property("characterSpacing", &Label::CharacterSpacing, &Label::SetCharacterSpacing)
    .Property("markup", &Label::HasMarkup, &Label::SetMarkup)
    .Property("sheet", &Label::Sheet, &Label::SetSheet)
    .Operation("SetText", &Label::SetText);
// ShownStyle fills in the default font for an empty one.
MAY_STAY_EMPTY(Label, "font");

}  // namespace

Event<Label&>& Label::TextChanged() {
    static Event<Label&> event;
    return event;
}

void Label::SetText(std::string_view text) {
    if (text == text_) return;
    text_.assign(text);
    if (preprocess_) processed_ = preprocess_(text_);
    hasNews_ = true;
    MarkText();
    RequestPrepare();
}

void Label::SetPreprocessor(std::function<std::string(const std::string&)> preprocess) {
    preprocess_ = std::move(preprocess);
    // Run at once for the present text, since ShownText gives processed_ from now on. hasNews_
    // stays as it is: a new preprocessor alone doesn't raise TextChanged.
    if (preprocess_) processed_ = preprocess_(text_);
    MarkText();
}

void Label::SetStyle(const TextStyle& style) {
    if (style == style_) return;
    style_ = style;
    MarkText();
}

// The text and the preprocessor stay this label's own.
void Label::CopyStyleFrom(const Label& other) {
    SetStyle(other.style_);
    SetSheet(other.sheet_);
    SetColor(other.Color());
    SetMaterial(other.Material());
}

void Label::SetAutoSizeRange(float min, float max) {
    Change(&TextStyle::minSize, min);
    Change(&TextStyle::maxSize, max);
}

void Label::SetSheet(Ref<SpriteSheet> sheet) {
    if (sheet == sheet_) return;
    sheet_ = std::move(sheet);
    MarkText();
}

void Label::MarkText() {
    isLayoutMarked_ = true;
    isPreferredKnown_ = false;
    // 0 stands for no cached width, as Measure answers widths up to 0 from preferred_ before it
    // compares.
    wrapWidth_ = 0;
    MarkAll();
}

TextStyle Label::ShownStyle() const {
    TextStyle style = style_;
    // Filled in on a copy: style_ stays empty, so Font() still gives null.
    if (!style.font) style.font = DefaultFont();
    return style;
}

PictureSource Label::Pictures() const {
    // Captures a bare pointer, so the source mustn't outlive sheet_; it is made anew for each use.
    return [sheet = sheet_.Get()](const MarkupSprite& wanted) {
        return SpriteSheet::FindAnywhere(sheet, wanted);
    };
}

Vector2 Label::Measure(float width) const {
    if (width <= 0) {
        if (!isPreferredKnown_) preferred_ = TextLayout::Measure(ShownText(), ShownStyle(), 0, Pictures());
        isPreferredKnown_ = true;
        return preferred_;
    }
    if (width == wrapWidth_) return wrapped_;
    // What fits without a limit has no need to wrap.
    const bool fits = isPreferredKnown_ && preferred_.x <= width;
    // If the unlimited text is 180 wide, a width of 200 takes preferred_ as it is, while 100 needs
    // a layout of its own.
    wrapped_ = fits ? preferred_ : TextLayout::Measure(ShownText(), ShownStyle(), width, Pictures());
    wrapWidth_ = width;
    return wrapped_;
}

// Without wrapping, or while the rectangle has no width, the height is that of the unlimited text.
LayoutSizes Label::Measure(LayoutAxis axis) {
    if (axis == LayoutAxis::Horizontal) return {0, PreferredSize().x, -1};
    // Widths are settled before heights are asked for.
    const float width = Rect().Size().x;
    return {0, style_.wraps && width > 0 ? PreferredHeight(width) : PreferredSize().y, -1};
}

void Label::UpdateLayout() {
    const Vector2 area = Rect().Size();
    // A resized rectangle needs new lines even when the text and style are unchanged.
    if (!isLayoutMarked_ && area == layoutArea_) return;
    isLayoutMarked_ = false;
    layoutArea_ = area;
    layout_.Set(ShownText(), ShownStyle(), area, Pictures());
}

const TextLayout& Label::Layout() {
    UpdateLayout();
    return layout_;
}

Vector2 Label::DrawnSize() {
    return Layout().Size();
}

const std::string* Label::LinkAt(Vector2 screenPoint) {
    Vector2 local;
    engine::Canvas* canvas = Canvas();
    if (!ScreenToLocal(Rect(), screenPoint, canvas ? canvas->EventCamera() : nullptr, local)) return nullptr;
    // The layout counts from the lower left corner of the rectangle: with Min at (-300, -30), the
    // local point (0, 0) becomes (300, 30).
    return Layout().LinkAt(local - Rect().LocalRect().Min());
}

void Label::OnPrepare() {
    if (!hasNews_) return;
    // Cleared before the event, so a listener that sets another text raises it anew. Several texts
    // set before one prepare are told once, with the last.
    hasNews_ = false;
    UpdateLayout();
    TextChanged().RaiseLogged(*this);
}

void Label::OnPopulateMesh(GraphicMesh& mesh) {
    UpdateLayout();
    AddText(layout_, {.corner = Rect().LocalRect().Min(), .color = Color(), .material = Material()}, mesh,
            &firstVertices_);
}

const std::vector<Label::Letter>& Label::RebuildLetters() {
    MarkMesh();
    // Asking for the marked mesh runs OnPopulateMesh, which brings layout_ and firstVertices_ up
    // to date for the loop below.
    Mesh();
    // Characters without a quad keep isVisible false. The next call overwrites this vector, so
    // copy it to keep it.
    letters_.assign(layout_.Markup().characters.size(), {});
    for (std::size_t i = 0; i < layout_.Quads().size(); ++i)
        letters_[static_cast<std::size_t>(layout_.Quads()[i].character)] = {true, firstVertices_[i]};
    return letters_;
}

}  // namespace engine
