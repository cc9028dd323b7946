/*
 * Opens, moves, scrolls and ends the windows of the debug console. BeginWindow finds the stored
 * state by the title, handles presses and drags, draws the frame and puts the cursor at the start
 * of the content. The widgets then run in a scroll area that starts at most once per window and
 * frame, and EndWindow measures the height they took. That height stays in the WindowState and
 * limits the scrolling in the next frame. Frames go to the background list and scrolled content to
 * the foreground list, where the clip applies.
 */
#include "debug_console/ui/vesk_widget_parts.h"

namespace game {

using namespace vesk;

namespace {

constexpr Color32 kShadow{0, 0, 0, 60}, kClear{0, 0, 0, 0}, kTopLine{120, 180, 255, 80};
constexpr Color32 kTrack{40, 50, 60, 100}, kThumb{80, 120, 160, 150}, kThumbHovered{100, 150, 200, 200};
constexpr float kMargin = 10, kCloseBoxSide = 18, kScrollbarWidth = 8, kShortestThumb = 20;
constexpr float kPixelsPerNotch = 30;

Rect TitleBarOf(const WindowState& window) {
    return {window.Rect.x, window.Rect.y, window.Rect.width, window.TitleBarHeight};
}

// For a window at (50, 50), 760 wide with a title bar 26 high, the box runs from (787, 54) to
// (805, 72).
Rect CloseBoxOf(const WindowState& window) {
    return {window.Rect.XMax() - kCloseBoxSide - 5,
            window.Rect.y + (window.TitleBarHeight - kCloseBoxSide) / 2, kCloseBoxSide, kCloseBoxSide};
}

void DrawFrame(const WindowState& window, bool isCloseBoxHovered) {
    const VeskStyle& style = VeskUI::Style;
    VeskDrawList& list = Context().DrawListBackground;
    const auto [x, y, width, height] = window.Rect;
    // Drawn first, so that the window lies over it and only a strip of 4 stands out at the right
    // and below.
    list.AddRectFilled({x + 4, y + 4, width, height}, kShadow, kClear);
    list.AddRectFilled(window.Rect, style.WindowBackground, style.WindowBorder);
    list.AddRect({x + 1, y + 1, width - 2, 1}, kTopLine);
    list.AddRectFilled(TitleBarOf(window), style.TitleBarBackground, style.WindowBorder);
    Write(window.Title, {x + kMargin, y + (window.TitleBarHeight - Measure(window.Title).y) / 2}, style.Text);

    const Rect box = CloseBoxOf(window);
    Fill(list, box, isCloseBoxHovered ? style.CloseButtonHovered : style.CloseButtonNormal);
    Write("×", {box.x + 4, box.y + 1}, style.Text, 14);
}

}  // namespace

bool VeskUI::BeginWindow(std::string_view title, bool& isOpen, Vector2 defaultPos, Vector2 defaultSize) {
    VeskContext& context = Context();
    // It takes its turn among the ids, but goes by its title alone: it must keep its place whatever the
    // windows before it show.
    context.GetId(title);
    const std::int32_t id = VeskContext::WindowId(title);
    context.PushId(id);
    WindowState& state = context.GetWindowState(id);
    state.Title = title;
    state.MenuBarHeight = 0;
    state.ScrollAreaStarted = false;
    // A width of 0 means that the window has no place yet; after that the defaults no longer
    // count.
    if (state.Rect.width == 0) state.Rect = {defaultPos.x, defaultPos.y, defaultSize.x, defaultSize.y};

    if (context.MouseClicked && IsPointerOn(state.Rect, &state)) context.BringWindowToFront(id);
    // Moves the window before its rectangle is registered and drawn, so the frame, the close box
    // and the content all use this frame's place.
    HandleWindowDrag(id, state);
    context.RegisterInteractiveRect(state.Rect);
    const bool isCloseBoxHovered = IsPointerOn(CloseBoxOf(state), &state);
    DrawFrame(state, isCloseBoxHovered);
    if (isCloseBoxHovered && context.MouseClicked) isOpen = false;

    state.ContentStart = {state.Rect.x + kMargin, state.Rect.y + state.TitleBarHeight + 5};
    context.CursorPosition = state.ContentStart;
    context.StartX = state.ContentStart.x;
    context.PushWindow(state);
    state.IsOpen = isOpen;
    return isOpen;
}

void VeskUI::HandleWindowDrag(std::int32_t id, WindowState& state) {
    VeskContext& context = Context();
    if (context.MouseClicked && context.DraggingWindowId == 0 && IsPointerOn(TitleBarOf(state), &state) &&
        !CloseBoxOf(state).Contains(context.MousePosition)) {
        context.DraggingWindowId = id;
        // Where the pointer took hold: pressed at (600, 60) on a window at (580, 50) it is (20,
        // 10), so a pointer at (1020, 160) puts the window at (1000, 150).
        context.DragOffset = context.MousePosition - state.Rect.Min();
    }
    if (context.DraggingWindowId != id) return;
    const Vector2 wanted = context.MousePosition - context.DragOffset;
    // The title of a window that is larger than the screen must stay within reach.
    state.Rect.x = Clamp(wanted.x, 0.0f, std::max(0.0f, context.ScreenSize.x - state.Rect.width));
    state.Rect.y = Clamp(wanted.y, 0.0f, std::max(0.0f, context.ScreenSize.y - state.Rect.height));
}

void VeskUI::BeginScrollArea() {
    VeskContext& context = Context();
    WindowState* window = context.CurrentWindow();
    // A second call in the same frame must do nothing: it would push the clips again, and
    // EndWindow pops them once.
    if (!window || window->ScrollAreaStarted) return;
    window->ScrollAreaStarted = true;
    window->ContentStartY = context.CursorPosition.y;
    float& offset = window->ScrollOffset.y;
    if (IsPointerOn(window->ContentClip(), window)) offset -= context.ScrollDelta * kPixelsPerNotch;
    // Clamped even when the wheel rests, since the content may have become shorter since the last
    // frame.
    offset = Clamp(offset, 0.0f, window->MaxScrollY());
    context.DrawListForeground.PushClipRect(window->ContentClip());
    context.TextRenderer.PushClipRect(window->ContentClip());
    // Shifts all that follows up by the offset; EndWindow adds it back when it measures.
    context.CursorPosition.y -= offset;
}

// Also works ahead of the first BeginWindow, which then finds a width and leaves its defaults
// aside.
void VeskUI::MoveWindow(std::string_view title, const Rect& rect) {
    Context().GetWindowState(VeskContext::WindowId(title)).Rect = rect;
}

void VeskUI::EndWindow() {
    VeskContext& context = Context();
    // Comes after the window's menus and lists, whose rectangles are up to date by now.
    CheckCloseMenuOnClickOutside();
    WindowState* window = context.CurrentWindow();
    if (window && window->ScrollAreaStarted) {
        // With a start at 81, an offset of 30 and the cursor at 1499, the height is 1499 + 30 - 81
        // = 1448.
        window->ContentHeight = context.CursorPosition.y + window->ScrollOffset.y - window->ContentStartY;
        // The bar lies outside the content's clip.
        context.DrawListForeground.PopClipRect();
        context.TextRenderer.PopClipRect();
        if (window->HasVerticalScroll()) DrawScrollbar(*window);
    }
    context.PopWindow();
    context.PopId();
    context.StartX = kMargin;
    context.CursorPosition = {kMargin, window->Rect.YMax() + kMargin};
}

void VeskUI::DrawScrollbar(WindowState& state) {
    VeskContext& context = Context();
    const Rect track{state.Rect.XMax() - kScrollbarWidth - 4, state.ScrollableTop() + 2, kScrollbarWidth,
                     state.ScrollableHeight() - 4};
    // The thumb has the share of the track that the visible part has of the content: 720 * 724 /
    // 1448 = 360. Very long content would make it tiny, so it is never shorter than 20.
    const float height = track.height * state.ScrollableHeight() / std::max(state.ContentHeight, 1.0f);
    const ScrollThumb thumb{track, std::max(height, kShortestThumb), state.MaxScrollY()};
    const Rect place = thumb.At(state.ScrollOffset.y);
    const bool isHovered = IsPointerOn(place, &state);
    Fill(context.DrawListForeground, track, kTrack);
    Fill(context.DrawListForeground, place, isHovered ? kThumbHovered : kThumb);
    thumb.Drag(context.GetId("__scrollbar__"), isHovered, state.ScrollOffset.y);
}

// Once the scroll area has started, the pointer must lie inside it too; a widget scrolled beneath
// the title bar could otherwise still be touched.
bool VeskUI::IsItemHovered(const Rect& rect) {
    const WindowState* window = Context().CurrentWindow();
    return IsPointerOn(rect, window) &&
           (!window || !window->ScrollAreaStarted || window->ScrollArea().Contains(Context().MousePosition));
}

// A list or menu stays open when the click falls on it or on the control that opened it, since
// that control handles its own presses.
void VeskUI::CheckCloseMenuOnClickOutside() {
    VeskContext& context = Context();
    VeskPopups& popups = context.Popups;
    if (!context.MouseClicked) return;
    if (!RectUnion(popups.activeDropdownTriggerRect, popups.activeDropdownRect)
             .Contains(context.MousePosition))
        popups.activeDropdownId = 0;
    if (!popups.menuClickedThisFrame &&
        !RectUnion(popups.activeMenuTitleRect, popups.activeMenuDropdownRect).Contains(context.MousePosition))
        popups.activeMenuId = 0;
}

// The smallest rectangle around both, with the corners that neither covers. One without a size is
// left out, or its position alone would stretch the result.
Rect VeskUI::RectUnion(const Rect& a, const Rect& b) {
    if (a.Size() == Vector2{}) return b;
    if (b.Size() == Vector2{}) return a;
    return Rect::FromMinMax({std::min(a.x, b.x), std::min(a.y, b.y)},
                            {std::max(a.XMax(), b.XMax()), std::max(a.YMax(), b.YMax())});
}

}  // namespace game
