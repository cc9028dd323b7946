#pragma once

#include "debug_console/ui/vesk_context.h"
#include "debug_console/ui/vesk_style.h"

namespace game {

// The widgets. They are issued anew in every frame, from a controller's OnVeskUI; each draws at the layout
// cursor, moves it on, and edits the caller's value in place.
//
//     if (isOpen && VeskUI::BeginWindow("Tools", isOpen, {50, 50}, {400, 300})) {
//         if (VeskUI::Button("Heal")) Heal();
//         VeskUI::EndWindow();
//     }
class VeskUI {
public:
    // The caret and the selection of one text field, in characters.
    struct InputFieldState {
        int CursorIndex = 0;
        // The other end of the selection; −1 is none.
        int SelectionAnchor = -1;
        // Pixels of text that lie hidden on the left.
        float ScrollOffset = 0;
        bool IsDragging = false;

        bool HasSelection() const { return SelectionAnchor >= 0 && SelectionAnchor != CursorIndex; }
        int SelectionMin() const;
        int SelectionMax() const { return std::max(CursorIndex, SelectionAnchor); }
        void ClearSelection() { SelectionAnchor = -1; }
        void BeginSelection();
        std::u32string GetSelectedText(std::u32string_view text) const;
        void DeleteSelection(std::u32string& text);
    };

    static VeskStyle Style;
    static bool WantCaptureMouse() { return VeskContext::Current().WantCaptureMouse; }

    // ---- windows (vesk_ui_windows.cpp)
    // A window is known by its title. Answers `isOpen`, which its close box clears; EndWindow is needed only
    // after true.
    static bool BeginWindow(std::string_view title, bool& isOpen, Vector2 defaultPos, Vector2 defaultSize);
    static void EndWindow();
    static void MoveWindow(std::string_view title, const Rect& rect);
    // From here on the window's content scrolls. Most widgets begin it themselves.
    static void BeginScrollArea();
    static void BeginScrollableContent() { BeginScrollArea(); }
    static void EnsureScrollAreaStarted() { BeginScrollArea(); }
    // Not under an open list, a menu or another window, and not scrolled out of its own.
    static bool IsItemHovered(const Rect& rect);
    static Rect RectUnion(const Rect& a, const Rect& b);

    // ---- layout and simple controls (vesk_ui_controls.cpp)
    static void AdvanceCursor(Vector2 size);
    static void AdvanceCursorWithLabel(Vector2 size, std::string_view label, float spacing);
    static void SameLine(float spacing = 6);
    static void Spacing(float height);
    static void Separator();
    static void Label(std::string_view text) { Text(text); }
    static void Text(std::string_view text, std::optional<Color32> color = {});
    // True when it is let go over the button.
    static bool Button(std::string_view label, std::optional<Vector2> size = {});
    // These answer the value, not whether it changed.
    static bool Checkbox(std::string_view label, bool& value);
    static bool Toggle(std::string_view label, bool& value) { return Checkbox(label, value); }
    // True while it is dragged, but not yet in the frame of the press: compare the value to see a change.
    static bool Slider(std::string_view label, float& value, float min, float max, float width);
    static bool SliderInt(std::string_view label, int& value, int min, int max, float width);

    // ---- text fields (vesk_ui_input.cpp); true when the text changed
    static bool InputText(std::string_view label, std::string& text, float width);
    static bool InputText(std::string_view label, std::string& text, std::string_view placeholder,
                          float width);
    static bool InputInt(std::string_view label, int& value, float width);
    static bool InputFloat(std::string_view label, float& value, float width);
    static int FindWordStart(std::u32string_view text, int index);
    // Goes on over the blanks behind the word.
    static int FindWordEnd(std::u32string_view text, int index);
    static bool IsWordChar(char32_t character);

    // ---- vesk_ui_dropdown.cpp; true when an entry was chosen, the selected one too
    static bool Dropdown(std::string_view label, int& selectedIndex, std::span<const std::string> options,
                         float width, int maxVisibleItems = 8);

    // ---- menus, tabs and trees (vesk_ui_structure.cpp)
    static void BeginMenuBar();
    static void EndMenuBar();
    // Its items and EndMenu follow only after true.
    static bool BeginMenu(std::string_view label);
    static void EndMenu();
    static bool MenuItem(std::string_view label, std::string_view shortcut = {});
    static void BeginTabBar(std::string_view id);
    static void EndTabBar();
    static bool TabItem(std::string_view label, int& selectedIndex, int thisIndex);
    // Its children and TreePop follow only after true.
    static bool TreeNode(std::string_view label);
    static void TreePop();
    static bool TreeLeaf(std::string_view label);
    static bool CollapsingHeader(std::string_view label, bool& isOpen);

private:
    static void HandleWindowDrag(std::int32_t id, WindowState& state);
    static void DrawScrollbar(WindowState& state);
    static void CheckCloseMenuOnClickOutside();
    static bool InputTextInternal(std::string_view label, std::string& text, std::string_view placeholder,
                                  float width);
};

}  // namespace game
