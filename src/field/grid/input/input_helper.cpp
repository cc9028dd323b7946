/*
 * Merges fingers and mouse into one pointer. UpdateState takes up a finger that has just begun off
 * the controls, follows it by id from frame to frame, and sets the down and up flags, which hold
 * until its next call. The queries answer from these flags, the touch list and the mouse, so
 * UpdateState has to run before them or they tell of the frame before. While any finger is down,
 * presses and places of the mouse don't count, even if no finger is followed.
 */
#include "field/grid/input/input_helper.h"

#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/pointer/event_trigger.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/widgets/selectable.h"
#include "field/grid/input/gameplay_input_gate.h"

#include <algorithm>

namespace game {

std::vector<PointerHit> InputHelper::_uiRaycastResults;

namespace {

bool HasTouches() {
    return !Input::Shared().Touches().empty();
}

Vector3 PlaceOf(const Touch& touch) {
    return {touch.position.x, touch.position.y, 0};
}

// What was hit may be a mere picture or label inside the control, so the search goes upwards. An
// EventTrigger counts only if it handles dragging; one for clicks alone doesn't keep a finger from
// the field.
bool IsControl(const SceneObject& object) {
    if (object.TryGetAbove<Selectable>() || object.TryGetAbove<DragHandler>()) return true;
    return std::ranges::any_of(object.GetAllAbove<EventTrigger>(), [](const EventTrigger* trigger) {
        return trigger->Handles(PointerEventKind::Drag);
    });
}

}  // namespace

bool InputHelper::TryGetActiveTouch(Touch& touch) {
    touch = {};
    if (_activeFingerId < 0) return false;
    const auto touches = Input::Shared().Touches();
    const auto found = std::ranges::find(touches, _activeFingerId, &Touch::id);
    if (found == touches.end()) return false;
    touch = *found;
    return true;
}

bool InputHelper::IsTouchInUse() {
    return Input::Shared().IsTouchMode() || !Input::Shared().Touches().empty();
}

// A screen of 1920 by 1080 gives 0.035 × 1080 = 37.8 pixels. Taking the shorter side gives the
// same result in portrait and landscape.
float InputHelper::TouchSlop(Vector2 screenSize) {
    return 0.035f * std::min(screenSize.x, screenSize.y);
}

Vector3 InputHelper::InputPosition() {
    Touch touch;
    if (TryGetActiveTouch(touch)) return PlaceOf(touch);
    // On the frame of the release the finger is no longer followed, and one that began on a
    // control never was. Both cases get the last place instead of the mouse's.
    if (_activeFingerUp || HasTouches()) return _lastInputPosition;
    // A quick hand is far away by the end of the frame in which it pressed or let go.
    const Input& input = Input::Shared();
    const Vector2 mouse = input.MouseWentDown(0) ? input.MouseDownPlace(0)
                          : input.MouseWentUp(0) ? input.MouseUpPlace(0)
                                                 : input.Pointer();
    return {mouse.x, mouse.y, 0};
}

bool InputHelper::GetInputDown() {
    return _activeFingerDown || (!HasTouches() && Input::Shared().MouseWentDown(0));
}

bool InputHelper::GetInput() {
    Touch touch;
    return TryGetActiveTouch(touch) || (!HasTouches() && Input::Shared().IsMouseHeld(0));
}

bool InputHelper::GetInputUp() {
    return _activeFingerUp || (!HasTouches() && Input::Shared().MouseWentUp(0));
}

bool InputHelper::WasInputTaken() {
    return _activeFingerUp ? _activeFingerTaken : GetInputUp() && Input::Shared().WasMouseTaken(0);
}

float InputHelper::HeldSeconds() {
    // The up flag keeps the finger's time readable on the frame in which it let go, when its id is
    // already −1.
    const bool isFinger = _activeFingerId >= 0 || _activeFingerUp;
    return static_cast<float>(isFinger ? _fingerHeldSeconds : Input::Shared().HeldSeconds(key::kMouse0));
}

bool InputHelper::IsPointerOverInteractableUI(Vector2 screenPosition) {
    const World* world = World::TryCurrent();
    auto* canvases = world ? world->TryModule<Canvases>() : nullptr;
    if (!canvases) return false;
    _uiRaycastResults.clear();
    canvases->CollectHits(screenPosition, _uiRaycastResults);
    return std::ranges::any_of(_uiRaycastResults,
                               [](const PointerHit& hit) { return hit.object && IsControl(*hit.object); });
}

void InputHelper::UpdateState() {
    _activeFingerDown = _activeFingerUp = false;
    if (_activeFingerId < 0) {
        BeginTouch();
        return;
    }
    Touch touch;
    const bool isThere = TryGetActiveTouch(touch);
    if (isThere) {
        _lastInputPosition = PlaceOf(touch);
        _fingerHeldSeconds = touch.heldSeconds;
    }
    // A finger that is gone from the list without an Ended phase counts as taken; its place and
    // time stay those of the frame before.
    const bool isTaken = !isThere || touch.phase == TouchPhase::Cancelled;
    if (isTaken || touch.phase == TouchPhase::Ended) ReleaseTouch(isTaken);
}

void InputHelper::BeginTouch() {
    for (const Touch& touch : Input::Shared().Touches()) {
        // Only the Began phase is taken up, so a finger that began on a control stays ignored even
        // after sliding off it.
        if (touch.phase != TouchPhase::Began || IsPointerOverInteractableUI(touch.position)) continue;
        _activeFingerId = touch.id;
        _activeFingerDown = true;
        _fingerHeldSeconds = 0;
        _lastInputPosition = PlaceOf(touch);
        return;
    }
}

void InputHelper::ReleaseTouch(bool isTaken) {
    _activeFingerUp = true;
    _activeFingerTaken = isTaken;
    _activeFingerId = -1;
}

void InputHelper::Reset() {
    _activeFingerId = -1;
    _activeFingerDown = _activeFingerUp = _activeFingerTaken = false;
    _lastInputPosition = {};
    _fingerHeldSeconds = 0;
    _uiRaycastResults.clear();
}

namespace {
REGISTER_HOOK(ProcessStage::Reset, "Input", [] {
    Input::Shared().Reset();
    InputHelper::Reset();
    GameplayInputGate::Clear();
});
}  // namespace

}  // namespace game
