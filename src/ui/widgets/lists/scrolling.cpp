/*
 * Clears tips and hovers out of the way before a scroll view moves, and ties a separate scrollbar
 * to a view that doesn't drive it. The first is done by overriding the view's pointer handlers and
 * then handing the event on to the base class. The second listens to both sides and copies the
 * value across, with one shared flag that stops the copy from echoing back.
 */
#include "ui/widgets/lists/scrolling.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/widgets/scrollbar.h"
#include "ui/handbook/canvas_grid_mouse_handlers.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(NoDragScrollRect).Base<ScrollView>();
REGISTER_TYPE(ScrollSync)
    .Field("scrollRect", &ScrollSync::scrollRect)
    .Field("customScrollbar", &ScrollSync::customScrollbar);

namespace {

// Less is no reason for a bar.
constexpr float kSpare = 0.01f;

}  // namespace

// The base call comes last, since it moves the content from under the tip and the hovered entry.
void NoDragScrollRect::OnScroll(PointerEvent* event) {
    MobileTooltipInteraction::CancelGesture();
    HandbookEntryView::ReleaseActiveHover();
    ScrollView::OnScroll(event);
}

// The tip is dismissed once, as the drag starts; the drag events that follow go straight to the
// base class.
void NoDragScrollRect::OnBeginDrag(PointerEvent* event) {
    MobileTooltipInteraction::Dismiss();
    HandbookEntryView::ReleaseActiveHover();
    ScrollView::OnBeginDrag(event);
}

void NoDragScrollRect::OnEndDrag(PointerEvent* event) {
    ScrollView::OnEndDrag(event);
}
void NoDragScrollRect::OnDrag(PointerEvent* event) {
    ScrollView::OnDrag(event);
}

void NoDragScrollRect::RefreshScrollbarImmediately() {
    if (!IsActiveAndEnabled()) return;
    // Both halves of the rebuild run here, in this order, so that the sizes measured below are up
    // to date.
    RebuildBeforeLayout();
    RebuildAfterLayout();
    if (!VerticalScrollbar() || !Content()) return;
    // What doesn't fit: a content of 400 in a view of 100 leaves 300 hidden.
    const float hidden = Content()->Transform().MakeRect().Size().y - ViewRect().Size().y;
    const bool isNeeded =
        isVertical && (scrollbarVisibility == ScrollbarVisibility::Permanent || hidden > kSpare);
    VerticalScrollbar()->Object().SetActive(isNeeded);
}

// ---- a bar of its own

void ScrollSync::OnStart() {
    if (!scrollRect || !customScrollbar) return;
    // Both are set to the top before the listeners are added, so these writes don't call the
    // handlers below.
    scrollRect->SetVerticalPosition(1);
    customScrollbar->SetValue(1);
    scrollRect->valueChanged.listeners.Add(this, &ScrollSync::OnScrollRectMoving);
    customScrollbar->valueChanged.listeners.Add(this, &ScrollSync::OnScrollbarMoving);
}

void ScrollSync::OnDestroy() {
    // The two are checked one by one, because either may be gone while the other still holds this
    // listener.
    if (scrollRect) scrollRect->valueChanged.listeners.Remove(this, &ScrollSync::OnScrollRectMoving);
    if (customScrollbar) customScrollbar->valueChanged.listeners.Remove(this, &ScrollSync::OnScrollbarMoving);
}

void ScrollSync::OnScrollRectMoving(Vector2 position) {
    if (_isUpdating || !customScrollbar) return;
    // Writing to the bar can raise its own change, which would come back through OnScrollbarMoving
    // and write to the view again.
    _isUpdating = true;
    customScrollbar->SetValue(position.y);
    _isUpdating = false;
}

void ScrollSync::OnScrollbarMoving(float value) {
    if (_isUpdating || !scrollRect) return;
    _isUpdating = true;
    scrollRect->SetVerticalPosition(value);
    _isUpdating = false;
}

void ScrollSync::RefreshScrollbarImmediately() {
    if (!scrollRect || !customScrollbar || !scrollRect->Content()) return;
    const float content = std::max(scrollRect->Content()->Transform().MakeRect().Size().y, 0.0f);
    const float view = std::max(scrollRect->ViewRect().Size().y, 0.0f);
    // Held over both writes, so that a refresh reads the view without scrolling it.
    _isUpdating = true;
    // A content of next to no height would mean dividing by zero, and gets a full bar. Otherwise
    // 100 / 400 gives 0.25, and a content of 50 in a view of 100 gives 2, cut to 1.
    customScrollbar->SetSize(content <= kSpare ? 1 : std::clamp(view / content, 0.0f, 1.0f));
    customScrollbar->SetValue(scrollRect->VerticalPosition());
    _isUpdating = false;
}

}  // namespace game
