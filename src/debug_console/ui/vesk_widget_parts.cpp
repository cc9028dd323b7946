/*
 * Gives the widgets their common steps: placing a rectangle at the cursor, drawing text and boxes,
 * and telling whether the pointer is on them. Everything reads and writes the one current context,
 * so the order of calls within a frame counts. A widget places its rectangle first, which leaves
 * the cursor where it was, then tests and draws it, and FinishField moves the cursor on. The
 * scroll thumb keeps no state between frames but the context's ActiveId and the caller's offset.
 */
#include "debug_console/ui/vesk_widget_parts.h"

namespace game {

VeskStyle VeskUI::Style;

namespace {
// The style is static and would carry its changes past a reset, so the hook puts the defaults
// back.
REGISTER_HOOK(ProcessStage::Reset, "VeskUI", [] { VeskUI::Style = {}; });
}

namespace vesk {

Vector2 Measure(std::string_view text) {
    return Context().TextRenderer.CalcTextSize(text, VeskUI::Style.FontSize);
}

void Write(std::string_view text, Vector2 position, Color32 color, float fontSize) {
    Context().TextRenderer.AddText(text, position, color, fontSize > 0 ? fontSize : VeskUI::Style.FontSize);
}

void Fill(VeskDrawList& list, const Rect& rect, Color32 color) {
    list.AddRectFilled(rect, color, color);
}

Rect PlaceItem(Vector2 size) {
    VeskContext& context = Context();
    // The cursor stays put here. Whoever places an item must advance it, or the next item lands on
    // the same spot.
    const Rect rect{context.CursorPosition.x, context.CursorPosition.y, size.x, size.y};
    const WindowState* window = context.CurrentWindow();
    // What is scrolled out of its window must not keep the pointer from the field.
    context.RegisterInteractiveRect(
        window && window->ScrollAreaStarted ? VeskDrawList::RectIntersect(rect, window->ScrollArea()) : rect);
    return rect;
}

Rect PlaceControl(std::string_view label, Vector2 size) {
    const Rect rect = PlaceItem(size);
    // The callback gets the full rectangle, even where part of it is scrolled out of view.
    if (Context().OnControlPlaced) Context().OnControlPlaced(label, rect);
    return rect;
}

float RowWidth(float outsideWindows) {
    const WindowState* window = Context().CurrentWindow();
    return window ? window->Rect.width - 20 : outsideWindows;
}

void FinishField(const Rect& field, std::string_view label) {
    constexpr float kGap = 10;
    // Centres the text on the field: a height of 30 and a font size of 14 start it 8 below the
    // top. The same gap goes to the cursor below, so that the space reserved matches the space
    // drawn.
    Write(label, {field.XMax() + kGap, field.y + (field.height - VeskUI::Style.FontSize) / 2},
          VeskUI::Style.Text);
    VeskUI::AdvanceCursorWithLabel(field.Size(), label, kGap);
}

bool IsPointerOverPopup() {
    const VeskContext& context = Context();
    const VeskPopups& popups = context.Popups;
    // A list still counts in the frame in which it closes. Otherwise the click that closed it
    // would also reach the widget beneath.
    const bool hasList = popups.activeDropdownId != 0 || popups.dropdownCloseFrame == context.Frame();
    return (hasList && popups.activeDropdownRect.Contains(context.MousePosition)) ||
           (popups.activeMenuId != 0 && popups.activeMenuDropdownRect.Contains(context.MousePosition));
}

bool IsPointerOn(const Rect& rect, const WindowState* window) {
    const VeskContext& context = Context();
    // For a widget outside all windows `window` is null, which passes as long as no window is
    // hovered.
    return rect.Contains(context.MousePosition) && !IsPointerOverPopup() &&
           (!context.HoveredWindow() || context.HoveredWindow() == window);
}

Rect ScrollThumb::At(float offset) const {
    // With a track at y 100 of height 200, a thumb of 50 and a maxOffset of 300, an offset of 150
    // gives a share of 0.5 and y 175. Content that doesn't scroll keeps the thumb at the top
    // instead of dividing by zero.
    const float share = maxOffset > 0 ? offset / maxOffset : 0;
    return {track.x, track.y + (track.height - height) * share, track.width, height};
}

void ScrollThumb::Drag(std::int32_t id, bool isHovered, float& offset) const {
    VeskContext& context = Context();
    // Once taken, the thumb follows by id alone, so the drag goes on when the pointer leaves the
    // track.
    if (isHovered && context.MouseClicked) context.ActiveId = id;
    if (context.ActiveId != id) return;
    // Letting go leaves the offset as it is. A thumb that fills its track has no way to travel,
    // and the division below would fail. Otherwise this reverses At: in its example a pointer at y
    // 200 gives (200 - 25 - 100) / 150 = 0.5, an offset of 150.
    if (!context.MouseDown)
        context.ActiveId = 0;
    else if (track.height > height)
        offset =
            Clamp01((context.MousePosition.y - height / 2 - track.y) / (track.height - height)) * maxOffset;
}

}  // namespace vesk
}  // namespace game
