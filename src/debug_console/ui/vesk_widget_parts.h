#pragma once

#include "debug_console/ui/vesk_ui.h"

// What the files of the widgets share.
namespace game::vesk {

inline VeskContext& Context() {
    return VeskContext::Current();
}

Vector2 Measure(std::string_view text);
// On the normal layer; a size of 0 is the style's.
void Write(std::string_view text, Vector2 position, Color32 color, float fontSize = 0);
// A plain box without a border of its own.
void Fill(VeskDrawList& list, const Rect& rect, Color32 color);

// A widget's rectangle at the cursor. What shows of it counts as the interface's.
Rect PlaceItem(Vector2 size);
Rect PlaceControl(std::string_view label, Vector2 size);
// The window's width less its margins.
float RowWidth(float outsideWindows);
// Writes the label on the right of a field, and moves the cursor past both.
void FinishField(const Rect& field, std::string_view label);

// Whether an open list or menu lies under the pointer.
bool IsPointerOverPopup();
// Inside the rectangle, with neither a popup nor another window than this one in between.
bool IsPointerOn(const Rect& rect, const WindowState* window);

// The thumb of a scrollbar, which a press takes and then keeps centred on the pointer.
struct ScrollThumb {
    Rect track;
    float height = 0, maxOffset = 0;

    Rect At(float offset) const;
    void Drag(std::int32_t id, bool isHovered, float& offset) const;
};

}  // namespace game::vesk
