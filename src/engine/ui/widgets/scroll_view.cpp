#include "engine/ui/widgets/scroll_view.h"

#include "engine/base/numbers.h"
#include "engine/base/smoothing.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/widgets/scrollbar.h"

namespace engine {
namespace {

// Slower than this it stands, in units a second.
constexpr float kRestSpeed = 1;
// Less than this is no reason for a bar.
constexpr float kSpare = 0.01f;

float& Along(Vector2& v, int axis) {
    return axis == 0 ? v.x : v.y;
}

// How far a content pulled `past` its edge follows the finger.
float RubberBand(float past, float viewLength) {
    if (viewLength <= 0) return 0;
    const float way = 1 - 1 / (std::fabs(past) * 0.55f / viewLength + 1);
    return std::copysign(way * viewLength, past);
}

}  // namespace

void ScrollView::SetContent(Ref<SceneObject> content) {
    content_ = std::move(content);
}
void ScrollView::SetViewport(Ref<SceneObject> viewport) {
    viewport_ = std::move(viewport);
}

RectTransform& ScrollView::ViewRect() const {
    return (viewport_ ? *viewport_ : Object()).Transform().MakeRect();
}

void ScrollView::SetHorizontalScrollbar(Ref<Scrollbar> bar) {
    if (bars_[0]) bars_[0]->valueChanged.listeners.RemoveAll(this);
    bars_[0] = std::move(bar);
    if (bars_[0]) bars_[0]->valueChanged.listeners.Add(this, [this](float value) { HearBar(0, value); });
}
void ScrollView::SetVerticalScrollbar(Ref<Scrollbar> bar) {
    if (bars_[1]) bars_[1]->valueChanged.listeners.RemoveAll(this);
    bars_[1] = std::move(bar);
    if (bars_[1]) bars_[1]->valueChanged.listeners.Add(this, [this](float value) { HearBar(1, value); });
}

void ScrollView::HearBar(int axis, float value) {
    if (isWritingBars_ || !IsLive()) return;
    Along(velocity_, axis) = 0;
    SetNormalizedAlong(axis, value);
}

// ---- where the content lies

ScrollView::Extent ScrollView::ExtentOf(int axis) const {
    const RectTransform& view = ViewRect();
    const Rect room = view.LocalRect();
    const RectTransform* content = content_ ? content_->Transform().TryRect() : nullptr;
    const Rect box = content ? BoundsIn(view, *content) : room;
    return axis == 0 ? Extent{room.x, room.XMax(), box.x, box.XMax()}
                     : Extent{room.y, room.YMax(), box.y, box.YMax()};
}

float ScrollView::NormalizedAlong(int axis) const {
    const Extent extent = ExtentOf(axis);
    // Everything fits: it counts as the top, or the left.
    if (extent.Hidden() <= kSpare) return axis == 0 ? 0 : 1;
    return (extent.viewLow - extent.low) / extent.Hidden();
}

void ScrollView::SetNormalizedAlong(int axis, float value) {
    const Extent extent = ExtentOf(axis);
    Vector2 step;
    Along(step, axis) = extent.viewLow - value * extent.Hidden() - extent.low;
    MoveContent(step);
}

float ScrollView::VerticalPosition() const {
    return NormalizedAlong(1);
}
void ScrollView::SetVerticalPosition(float position) {
    SetNormalizedAlong(1, position);
}
float ScrollView::HorizontalPosition() const {
    return NormalizedAlong(0);
}

float ScrollView::Overflow(int axis, float step) const {
    if (movement == ScrollMovement::Unrestricted) return 0;
    const Extent extent = ExtentOf(axis);
    const float atLow = extent.viewLow - (extent.low + step), atHigh = extent.viewHigh - (extent.high + step);
    // What fits lies at the left and at the top.
    if (extent.Hidden() <= 0) return axis == 0 ? atLow : atHigh;
    return atLow < 0 ? atLow : atHigh > 0 ? atHigh : 0;
}

void ScrollView::MoveContent(Vector2 step) {
    if (!content_ || step == Vector2{}) return;
    RectTransform& rect = content_->Transform().MakeRect();
    rect.SetAnchoredPosition(rect.AnchoredPosition() + step);
}

// ---- the pointer

void ScrollView::OnScroll(PointerEvent* event) {
    if (!event || !IsLive() || !content_) return;
    // A wheel turns one way only: it moves a horizontal list too.
    Vector2 wheel = event->scroll;
    if (isHorizontal && !isVertical && wheel.x == 0) wheel.x = -wheel.y;
    Vector2 step{isHorizontal ? -wheel.x * sensitivity : 0, isVertical ? -wheel.y * sensitivity : 0};
    if (step == Vector2{}) return;
    for (int axis = 0; axis < 2; ++axis)
        if (Along(step, axis) != 0) {
            Along(step, axis) += Overflow(axis, Along(step, axis));
            Along(velocity_, axis) = 0;
        }
    MoveContent(step);
    // Whoever drags it at the same time goes on from here.
    grip_ -= step;
}

void ScrollView::OnBeginDrag(PointerEvent* event) {
    if (!event || event->button != PointerButton::Left || !IsLive() || !content_) return;
    Vector2 pointer;
    // From the press on, so that the content stays under the finger.
    if (!ScreenToLocal(ViewRect(), event->pressPosition, CameraOf(Transform()), pointer)) return;
    isDragging_ = true;
    draggingPointer_ = event->pointerId;
    velocity_ = {};
    lastPosition_ = content_->Transform().MakeRect().AnchoredPosition();
    grip_ = pointer - lastPosition_;
}

void ScrollView::OnDrag(PointerEvent* event) {
    Vector2 pointer;
    if (!event || !isDragging_ || event->pointerId != draggingPointer_ || !content_ ||
        !ScreenToLocal(ViewRect(), event->position, CameraOf(Transform()), pointer))
        return;
    Vector2 step = pointer - grip_ - content_->Transform().MakeRect().AnchoredPosition();
    if (!isHorizontal) step.x = 0;
    if (!isVertical) step.y = 0;
    const Vector2 view = ViewRect().Size();
    for (int axis = 0; axis < 2; ++axis) {
        if (Along(step, axis) == 0) continue;
        const float back = Overflow(axis, Along(step, axis));
        Along(step, axis) += back;
        if (movement == ScrollMovement::Elastic && back != 0)
            Along(step, axis) -= RubberBand(back, axis == 0 ? view.x : view.y);
    }
    MoveContent(step);
}

void ScrollView::OnEndDrag(PointerEvent* event) {
    if (event && event->pointerId != draggingPointer_) return;
    isDragging_ = false;
}

// ---- between the frames

void ScrollView::Settle(int axis, float seconds) {
    float& speed = Along(velocity_, axis);
    const float back = Overflow(axis, 0);
    Vector2 step;
    if (back != 0 && movement == ScrollMovement::Elastic) {
        Along(step, axis) = SmoothDamp(0.0f, back, speed, elasticity, seconds);
        if (std::fabs(speed) < kRestSpeed && std::fabs(back - Along(step, axis)) < kSpare) {
            Along(step, axis) = back;
            speed = 0;
        }
    } else {
        speed = hasInertia ? speed * std::pow(decelerationRate, seconds) : 0;
        if (std::fabs(speed) < kRestSpeed) speed = 0;
        Along(step, axis) = speed * seconds;
        if (movement == ScrollMovement::Clamped) {
            const float stop = Overflow(axis, Along(step, axis));
            if (stop != 0) speed = 0;
            Along(step, axis) += stop;
        }
    }
    MoveContent(step);
}

void ScrollView::OnLateUpdate() {
    // In a window that grows from nothing the content can't be measured yet, and would be pushed away.
    const Vector3 scale = Transform().WorldScale();
    if (!content_ || scale.x == 0 || scale.y == 0) return;
    const float seconds = Clock().UnscaledDelta();
    const RectTransform& rect = content_->Transform().MakeRect();
    if (isDragging_) {
        if (hasInertia && seconds > 0) {
            const Vector2 now = (rect.AnchoredPosition() - lastPosition_) / seconds;
            // Smoothed, since fingers stop and go.
            velocity_ = LerpUnclamped(velocity_, now, std::fmin(seconds * 10, 1.0f));
        }
    } else {
        if (isHorizontal) Settle(0, seconds);
        if (isVertical) Settle(1, seconds);
    }
    lastPosition_ = rect.AnchoredPosition();
    RebuildBeforeLayout();
    RebuildAfterLayout();
    const Vector2 normalized = NormalizedPosition();
    if (normalized == lastNormalized_) return;
    const bool isFirst = lastNormalized_.x < 0 && lastNormalized_.y < 0;
    lastNormalized_ = normalized;
    if (!isFirst) valueChanged.Run(normalized);
}

void ScrollView::OnLiveChanged(bool isLive) {
    if (isLive) return;
    isDragging_ = false;
    velocity_ = {};
}

void ScrollView::RebuildBeforeLayout() {
    if (scrollbarVisibility == ScrollbarVisibility::Permanent) return;
    for (int axis = 0; axis < 2; ++axis)
        if (Scrollbar* bar = bars_[axis].Get()) bar->Object().SetActive(ExtentOf(axis).Hidden() > kSpare);
    if (scrollbarVisibility != ScrollbarVisibility::AutoHideAndExpand || !viewport_) return;
    const auto taken = [](Scrollbar* bar, int axis) {
        if (!bar || !bar->Object().IsActiveSelf()) return 0.0f;
        const Vector2 size = bar->Transform().MakeRect().Size();
        return axis == 0 ? size.x : size.y;
    };
    ViewRect().SetAll({0, 0}, {1, 1}, {0, 1}, {}, {-taken(bars_[1].Get(), 0), -taken(bars_[0].Get(), 1)});
}

void ScrollView::RebuildAfterLayout() {
    isWritingBars_ = true;
    for (int axis = 0; axis < 2; ++axis)
        if (Scrollbar* bar = bars_[axis].Get()) {
            const Extent extent = ExtentOf(axis);
            const float length = extent.high - extent.low;
            bar->SetSize(length > kSpare ? (extent.viewHigh - extent.viewLow) / length : 1);
            bar->SetValue(NormalizedAlong(axis));
        }
    isWritingBars_ = false;
}

}  // namespace engine
