#pragma once

#include "debug_console/ui/vesk_draw_list.h"
#include "debug_console/ui/vesk_text_renderer.h"

#include <any>
#include <unordered_map>

namespace game {

// What a window remembers from frame to frame.
struct WindowState {
    // On the right of the content, for the scrollbar.
    static constexpr float kScrollbarRoom = 12;

    std::int32_t Id = 0;
    std::string Title;
    // Without width until it is first placed.
    engine::Rect Rect;
    bool IsOpen = true;
    Vector2 ContentStart;
    float TitleBarHeight = 26;
    Vector2 ScrollOffset;
    // As measured at the last EndWindow.
    float ContentHeight = 0;
    float MenuBarHeight = 0;
    bool ScrollAreaStarted = false;
    float ContentStartY = 0;

    float ScrollableTop() const { return Rect.y + TitleBarHeight + MenuBarHeight; }
    float ScrollableHeight() const {
        return std::max(1.0f, Rect.height - TitleBarHeight - MenuBarHeight - 10);
    }
    float MaxScrollY() const { return std::max(0.0f, ContentHeight - ScrollableHeight()); }
    bool HasVerticalScroll() const { return ContentHeight > ScrollableHeight(); }
    engine::Rect ScrollArea() const { return {Rect.x, ScrollableTop(), Rect.width, ScrollableHeight()}; }
    engine::Rect ContentClip() const {
        return {Rect.x, ScrollableTop(), Rect.width - kScrollbarRoom, ScrollableHeight()};
    }
};

// The one open dropdown list and the one open menu, of whichever window. An id of 0 is none.
struct VeskPopups {
    std::int32_t activeDropdownId = 0;
    Rect activeDropdownRect, activeDropdownTriggerRect;
    float dropdownScrollOffset = 0;
    // The frame in which a choice closed the list: its click must not reach what lay under it.
    std::int64_t dropdownCloseFrame = -1;

    std::int32_t activeMenuId = 0;
    std::int32_t currentMenuItemIndex = 0;
    Rect activeMenuDropdownRect, activeMenuTitleRect;
    bool menuClickedThisFrame = false;
    float menuBarY = 0, menuBarHeight = 0;
};

// All that the immediate-mode interface knows: the frame's input, the layout cursor, who holds the pointer
// and the keys, and what is to be drawn. Places are pixels from the top left corner of the screen.
class VeskContext {
public:
    static VeskContext& Current();

    void BeginFrame();
    void EndFrame();
    std::int64_t Frame() const { return frame_; }

    // An id depends on the parent's, the label, and how many were taken before it in this frame: a widget
    // keeps its state only while the same ones come before it.
    std::int32_t GetId(std::string_view label);
    static std::int32_t HashLabel(std::string_view label);
    static std::int32_t HashCombine(std::int32_t seed, std::int32_t value);
    void PushId(std::int32_t id) { idStack_.push_back(id); }
    void PopId();
    std::int32_t ParentId() const;

    // A value of another type counts as absent.
    template <class T>
    T GetState(std::int32_t id, T defaultValue) const {
        const auto stored = stateStorage_.find(id);
        const T* value = stored == stateStorage_.end() ? nullptr : std::any_cast<T>(&stored->second);
        return value ? *value : defaultValue;
    }
    template <class T>
    void SetState(std::int32_t id, T value) {
        stateStorage_[id] = std::move(value);
    }

    static std::int32_t WindowId(std::string_view title) { return HashCombine(0, HashLabel(title)); }
    WindowState& GetWindowState(std::int32_t id);
    void BringWindowToFront(std::int32_t id);
    int GetWindowZOrder(std::int32_t id) const;
    bool IsWindowTopMost(std::int32_t id) const { return !windowOrder_.empty() && windowOrder_.back() == id; }
    void PushWindow(WindowState& window);
    void PopWindow();
    WindowState* CurrentWindow() const { return windowStack_.empty() ? nullptr : windowStack_.back(); }
    // Of the last frame's windows under the pointer, the one that was drawn last. Only it may take a press.
    const WindowState* HoveredWindow() const { return hoveredWindow_; }

    void RegisterInteractiveRect(const Rect& rect) { interactiveRects_.push_back(rect); }
    bool IsOverInterface(Vector2 point) const;

    // ---- this frame's input, which the controller writes
    Vector2 ScreenSize;
    // Unscaled seconds: the tools go on while the game stands still.
    double Time = 0;
    Vector2 MousePosition, MouseDelta;
    bool MouseDown = false, MouseClicked = false, MouseReleased = false, DoubleClicked = false;
    // Positive away from the user.
    float ScrollDelta = 0;
    std::string InputText;
    bool HasKeyboardInput = false;
    bool BackspacePressed = false, DeletePressed = false, EnterPressed = false, EscapePressed = false;
    bool LeftArrowPressed = false, RightArrowPressed = false, HomePressed = false, EndPressed = false;
    bool ShiftHeld = false, CtrlHeld = false;
    bool SelectAllRequested = false, CopyRequested = false, PasteRequested = false, CutRequested = false;

    // ---- who holds what; 0 is nobody
    std::int32_t HotId = 0, ActiveId = 0, FocusedInputId = 0, DraggingWindowId = 0;
    Vector2 DragOffset;
    VeskPopups Popups;
    // Both tell of the last finished frame.
    bool WantCaptureMouse = false, WantCaptureKeyboard = false;
    // Below the caret of the focused field. None when that field wasn't issued in this frame.
    std::optional<Vector2> CaretPosition;

    // Hears of each button, checkbox, tab and slider as it is issued: for whoever works them by script.
    std::function<void(std::string_view label, const Rect& rect)> OnControlPlaced;

    // ---- layout
    Vector2 CursorPosition;
    float CurrentLineHeight = 0;
    float StartX = 10, ItemSpacing = 5;
    float LastItemY = 0, LastItemEndX = 0;

    // ---- the layers, in the order of drawing
    VeskDrawList DrawListBackground, DrawListForeground;
    VeskTextRenderer TextRenderer;
    VeskDrawList DrawListOverlay;
    VeskTextRenderer TextRendererOverlay;

private:
    std::int64_t frame_ = 0;
    std::vector<std::int32_t> idStack_;
    std::int32_t currentItemIndex_ = 0;
    std::unordered_map<std::int32_t, std::any> stateStorage_;
    // Never removed, so the pointers below stay good.
    std::unordered_map<std::int32_t, WindowState> windowStates_;
    std::vector<WindowState*> windowStack_, drawnWindows_;
    const WindowState* hoveredWindow_ = nullptr;
    std::vector<std::int32_t> windowOrder_;
    std::vector<Rect> interactiveRects_;
};

}  // namespace game
