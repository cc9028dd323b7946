/*
 * Places, tests and draws the plain widgets of a window. A control first makes sure that the
 * scroll area has begun, takes its rectangle at the layout cursor, reacts to the mouse, draws
 * itself and lastly moves the cursor on. From frame to frame only the context's ActiveId, the
 * control that the mouse was pressed on, and the caller's own values carry a press or a drag.
 * Moving the cursor also notes where the item ended, which is what SameLine goes back to.
 */
#include "debug_console/ui/vesk_widget_parts.h"

namespace game {

using namespace vesk;

namespace {

constexpr Color32 kButtonTopLine{150, 200, 255, 60};
constexpr float kCheckboxSide = 18, kCheckboxRoom = 28;
constexpr float kSliderHeight = 20, kHandleSide = 14;

// `share` is the value's place on the track, 0 to 1. The handle travels the width less its own
// side, so it stays on the track at both ends: on 200 pixels a share of 0.5 fills 100 and puts the
// handle from 93 to 107.
void DrawSlider(const Rect& rect, std::string_view label, float value, float share, bool isLit) {
    const VeskStyle& style = VeskUI::Style;
    VeskDrawList& list = Context().DrawListForeground;
    list.AddRectFilled({rect.x, rect.y + 7, rect.width, 6}, style.SliderTrack, style.WindowBorder);
    Fill(list, {rect.x, rect.y + 7, share * rect.width, 6}, style.SliderFill);
    list.AddRectFilled({rect.x + (rect.width - kHandleSide) * share, rect.y + 3, kHandleSide, kHandleSide},
                       isLit ? style.SliderHandleHovered : style.SliderHandle, style.WindowBorder);

    const std::string number = FormatNumber(value, "F1");
    const Vector2 size = Context().TextRenderer.CalcTextSize(number, style.FontSize - 2);
    Write(number, {rect.XMax() + 8, rect.y + (rect.height - size.y) / 2}, style.TextHighlight,
          style.FontSize - 2);
    Write(label, {rect.XMax() + size.x + 16, rect.y + (rect.height - Measure(label).y) / 2}, style.Text);
}

}  // namespace

// An item of 80 by 32 at (10, 100), with StartX 10 and an ItemSpacing of 4, leaves the cursor at
// (10, 136) and notes the end (90, 100) for SameLine.
void VeskUI::AdvanceCursor(Vector2 size) {
    VeskContext& context = Context();
    context.LastItemY = context.CursorPosition.y;
    context.LastItemEndX = context.CursorPosition.x + size.x;
    context.CursorPosition = {context.StartX, context.CursorPosition.y + size.y + context.ItemSpacing};
    context.CurrentLineHeight = std::max(context.CurrentLineHeight, size.y);
}

void VeskUI::AdvanceCursorWithLabel(Vector2 size, std::string_view label, float spacing) {
    if (!label.empty()) size.x += Measure(label).x + spacing;
    AdvanceCursor(size);
}

// Undoes the line break of the last AdvanceCursor, and a Spacing since then too, as that moves
// only the cursor.
void VeskUI::SameLine(float spacing) {
    VeskContext& context = Context();
    context.CursorPosition = {context.LastItemEndX + spacing, context.LastItemY};
}

void VeskUI::Spacing(float height) {
    EnsureScrollAreaStarted();
    VeskContext& context = Context();
    context.CursorPosition = {context.StartX, context.CursorPosition.y + height};
}

void VeskUI::Separator() {
    EnsureScrollAreaStarted();
    const Vector2 at = Context().CursorPosition;
    const float width = RowWidth(200);
    Context().DrawListForeground.AddRect({at.x, at.y + 5, width, 1}, Style.Separator);
    AdvanceCursor({width, 12});
}

void VeskUI::Text(std::string_view text, std::optional<Color32> color) {
    EnsureScrollAreaStarted();
    Write(text, Context().CursorPosition, color.value_or(Style.Text));
    AdvanceCursor(Measure(text));
}

bool VeskUI::Button(std::string_view label, std::optional<Vector2> size) {
    EnsureScrollAreaStarted();
    VeskContext& context = Context();
    const std::int32_t id = context.GetId(label);
    const Vector2 text = Measure(label);
    const Rect rect = PlaceControl(
        label, size.value_or(Vector2{std::max(text.x + 36, 70.0f), std::max(text.y + 20, 32.0f)}));
    const bool isHovered = IsItemHovered(rect);
    if (isHovered) context.HotId = id;
    if (isHovered && context.MouseClicked) context.ActiveId = id;
    // Read before ActiveId is cleared. The button gives up the press wherever the mouse is let go,
    // but only a release over it counts as a click, so dragging off cancels.
    const bool isLetGo = context.ActiveId == id && context.MouseReleased;
    if (isLetGo) context.ActiveId = 0;

    const Color32 fill = context.ActiveId == id ? Style.ButtonActive
                         : context.HotId == id  ? Style.ButtonHovered
                                                : Style.ButtonNormal;
    context.DrawListForeground.AddRectFilled(rect, fill, Style.ButtonBorder);
    if (isHovered)
        context.DrawListForeground.AddRect({rect.x + 1, rect.y + 1, rect.width - 2, 1}, kButtonTopLine);
    Write(label, rect.Center() - text / 2, Style.Text);
    AdvanceCursor(rect.Size());
    return isLetGo && isHovered;
}

bool VeskUI::Checkbox(std::string_view label, bool& value) {
    EnsureScrollAreaStarted();
    const Vector2 text = Measure(label);
    const Rect rect = PlaceControl(label, {text.x + kCheckboxRoom, std::max(text.y + 4, 20.0f)});
    const bool isHovered = IsItemHovered(rect);
    // Flips on the press, not on the release, and before the drawing, so the mark is right in this
    // very frame. The label belongs to the rectangle and can be clicked too.
    if (isHovered && Context().MouseClicked) value = !value;

    Context().DrawListForeground.AddRectFilled({rect.x, rect.y + 1, kCheckboxSide, kCheckboxSide},
                                               value ? Style.CheckboxChecked : Style.CheckboxUnchecked,
                                               isHovered ? Style.CheckboxHovered : Style.CheckboxBorder);
    if (value) Write("✓", {rect.x + 3, rect.y + 2}, Style.Text, 14);
    Write(label, {rect.x + kCheckboxRoom, rect.y + (rect.height - text.y) / 2},
          isHovered ? Style.Text : Style.TextDim);
    AdvanceCursor(rect.Size());
    return value;
}

bool VeskUI::Slider(std::string_view label, float& value, float min, float max, float width) {
    EnsureScrollAreaStarted();
    VeskContext& context = Context();
    const std::int32_t id = context.GetId(label);
    const Rect rect = PlaceControl(label, {width, kSliderHeight});
    const bool isHovered = IsItemHovered(rect), wasActive = context.ActiveId == id;
    if (isHovered && context.MouseClicked) context.ActiveId = id;
    // Only the press needs the pointer over the slider; the drag goes on outside it while the
    // button is held. With the track from 100 to 300 and a range of 0 to 10, a pointer at 150
    // gives 2.5.
    if (context.ActiveId == id && context.MouseDown)
        value = Lerp(min, max, (context.MousePosition.x - rect.x) / width);
    else if (context.ActiveId == id)
        context.ActiveId = 0;
    DrawSlider(rect, label, value, InverseLerp(min, max, value), isHovered || wasActive);
    AdvanceCursor(rect.Size());
    return wasActive;
}

bool VeskUI::SliderInt(std::string_view label, int& value, int min, int max, float width) {
    auto exact = static_cast<float>(value);
    const bool wasActive = Slider(label, exact, static_cast<float>(min), static_cast<float>(max), width);
    // The drag runs on a float copy: a pointer held at 3.4 shows 3.4 on the slider, while the
    // caller gets 3.
    value = RoundToInt(exact);
    return wasActive;
}

}  // namespace game
