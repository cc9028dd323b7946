/*
 * Floats a UI element up and down with an endless tween, and turns the grid unit in the player's
 * hand when a press lands on a button. The float works from the anchored position read at
 * creation, and each start first goes through a stop that puts the element back there. The button
 * is shown and hidden through its canvas group by the drag events it hears while enabled, and
 * tests a press against its visual rectangle before it asks the hand to rotate.
 */
#include "ui/widgets/motion/ui_motion.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_event.h"
#include "field/grid/grid_unit_place_holder.h"

namespace game {

REGISTER_TYPE(UIEffect)
    .Field("floating", &UIEffect::floating)
    .Field("floatDistance", &UIEffect::floatDistance)
    .Field("floatDuration", &UIEffect::floatDuration)
    .Field("floatEase", &UIEffect::floatEase)
    .Operation("SetFloating", &UIEffect::SetFloating)
    .Operation("StartFloating", &UIEffect::StartFloating)
    .Operation("StopFloating", &UIEffect::StopFloating);
REGISTER_TYPE(RotateBtn).Field("visualRect", &RotateBtn::visualRect);
MAY_STAY_EMPTY(RotateBtn, "visualRect");
REGISTER_TYPE(UITransition);

// ---- floating

void UIEffect::OnCreate() {
    startPosition = Transform().MakeRect().AnchoredPosition();
}
void UIEffect::OnEnable() {
    if (floating) StartFloating();
}

void UIEffect::StartFloating() {
    StopFloating();
    // Half the duration for each way: with the defaults, 10 units up in 0.5 s and back down in the
    // next 0.5 s.
    floatTweener = AnchoredMoveYTo(Transform(), startPosition.y + floatDistance, floatDuration / 2)
                       .SetEase(floatEase)
                       .SetLoops(-1, LoopKind::BackAndForth)
                       .SetReusable();
}

void UIEffect::StopFloating() {
    floatTweener.Kill();
    floatTweener = {};
    // Before OnCreate startPosition hasn't been read, so there is no place to go back to.
    if (WasCreated()) Transform().MakeRect().SetAnchoredPosition(startPosition);
}

void UIEffect::SetFloating(bool isFloating) {
    if (isFloating == floating) return;
    floating = isFloating;
    if (floating)
        StartFloating();
    else
        StopFloating();
}

// ---- turning

void RotateBtn::OnCreate() {
    _canvasGroup = Object().GetOrAdd<CanvasGroup>();
    if (!visualRect) visualRect = Object();
}
void RotateBtn::OnEnable() {
    GridUnitPlaceHolder::OnBeginDragGridUnit.Add(this, &RotateBtn::OnBeginDragGridUnit);
    GridUnitPlaceHolder::OnEndDragGridUnit.Add(this, &RotateBtn::OnEndDragGridUnit);
}
void RotateBtn::OnDisable() {
    GridUnitPlaceHolder::OnBeginDragGridUnit.Remove(this, &RotateBtn::OnBeginDragGridUnit);
    GridUnitPlaceHolder::OnEndDragGridUnit.Remove(this, &RotateBtn::OnEndDragGridUnit);
}

void RotateBtn::SetShown(bool isShown) {
    if (!_canvasGroup) return;
    // Hidden by alpha and not by deactivating the object: OnDisable would drop the drag events
    // that bring it back.
    _canvasGroup->SetAlpha(isShown ? 1 : 0);
    _canvasGroup->SetBlocksPointer(isShown);
    _canvasGroup->SetInteractable(isShown);
}
void RotateBtn::Show() {
    SetShown(true);
}
void RotateBtn::Hide() {
    SetShown(false);
}

Camera* RotateBtn::GetUICamera() {
    // A flag of its own, because null is a valid answer and would otherwise be looked up again at
    // each press.
    if (!_uiCameraCached) _uiCamera = CameraOf(Transform());
    _uiCameraCached = true;
    return _uiCamera.Get();
}

void RotateBtn::OnPointerDown(PointerEvent* event) {
    const RectTransform* area = visualRect ? visualRect->Transform().TryRect() : nullptr;
    GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
    if (hand && event && area && ContainsScreenPoint(*area, event->position, GetUICamera()))
        hand->RotateClockwise();
}

}  // namespace game
