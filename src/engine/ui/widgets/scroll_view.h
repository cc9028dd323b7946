#pragma once

#include "engine/base/rect.h"
#include "engine/registry/operations.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace engine {

class RectTransform;
class SceneObject;
class Scrollbar;

enum class ScrollMovement {
    Unrestricted,
    // Gives way beyond the edge and springs back.
    Elastic,
    // Stops at the edge.
    Clamped,
};
enum class ScrollbarVisibility {
    Permanent,
    // Hidden while everything fits.
    AutoHide,
    // And the viewport takes its room meanwhile.
    AutoHideAndExpand,
};

// Moves a content larger than its viewport, by dragging, wheel and scrollbars.
class ScrollView : public Component,
                   public BeginDragHandler,
                   public DragHandler,
                   public EndDragHandler,
                   public ScrollHandler {
public:
    // The normalized position, after each move.
    Operations<Vector2> valueChanged;

    SceneObject* Content() const { return content_.Get(); }
    void SetContent(Ref<SceneObject> content);
    // None means its own rectangle.
    SceneObject* Viewport() const { return viewport_.Get(); }
    void SetViewport(Ref<SceneObject> viewport);
    RectTransform& ViewRect() const;
    Scrollbar* VerticalScrollbar() const { return bars_[1].Get(); }
    void SetVerticalScrollbar(Ref<Scrollbar> bar);
    Scrollbar* HorizontalScrollbar() const { return bars_[0].Get(); }
    void SetHorizontalScrollbar(Ref<Scrollbar> bar);

    bool isHorizontal = false;
    bool isVertical = true;
    ScrollMovement movement = ScrollMovement::Clamped;
    float elasticity = 0.1f;
    // Goes on after the release, on unscaled time; the rate is what is left of the speed after a second.
    bool hasInertia = true;
    float decelerationRate = 0.135f;
    // Units for one notch of the wheel.
    float sensitivity = 40;
    ScrollbarVisibility scrollbarVisibility = ScrollbarVisibility::Permanent;

    // Units in a second.
    Vector2 Velocity() const { return velocity_; }
    void StopMovement() { velocity_ = {}; }

    // 0 left or bottom, 1 right or top; 1 is also the answer of a vertical axis on which everything fits.
    Vector2 NormalizedPosition() const { return {HorizontalPosition(), VerticalPosition()}; }
    float VerticalPosition() const;
    void SetVerticalPosition(float position);
    float HorizontalPosition() const;

    // The wheel also reaches it from others: pass their event on to here.
    void OnScroll(PointerEvent* event) override;
    void OnBeginDrag(PointerEvent* event) override;
    void OnDrag(PointerEvent* event) override;
    void OnEndDrag(PointerEvent* event) override;

    // Inertia, springing back and scrollbars.
    void OnLateUpdate() override;
    void OnLiveChanged(bool isLive) override;

    // The two halves of what layouts do to it, to be called when sizes must be right at once: whether bars
    // are shown, then their size and place.
    virtual void RebuildBeforeLayout();
    virtual void RebuildAfterLayout();

private:
    // Along one axis, in the viewport's units.
    struct Extent {
        float viewLow, viewHigh, low, high;
        // Above 0 when there is something to scroll.
        float Hidden() const { return (high - low) - (viewHigh - viewLow); }
    };
    Extent ExtentOf(int axis) const;
    float NormalizedAlong(int axis) const;
    void SetNormalizedAlong(int axis, float value);
    // How far the content must move back, if it moved by `step` first.
    float Overflow(int axis, float step) const;
    void MoveContent(Vector2 step);
    void Settle(int axis, float seconds);
    void HearBar(int axis, float value);

    Ref<SceneObject> content_, viewport_;
    Ref<Scrollbar> bars_[2];
    Vector2 velocity_;
    bool isDragging_ = false;
    // Who drags it: the pointer that began last.
    int draggingPointer_ = 0;
    bool isWritingBars_ = false;
    Vector2 grip_;
    Vector2 lastPosition_, lastNormalized_{-1, -1};
};

}  // namespace engine
