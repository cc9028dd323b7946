/*
 * Turns one finger's drag into InputDirection, a vector no longer than 1 that other code reads. A
 * press that isn't blocked and doesn't land on something in the world makes the joystick active
 * and records the pointer in holder_; drags then move the handle, and the release, a lock or a
 * change of mode puts all back to rest. In floating mode the background appears under the finger
 * and hides again afterwards. The touch zone and the raycast filter keep no state of their own and
 * ask the joystick.
 */
#include "ui/widgets/joystick/virtual_joystick.h"

#include "engine/base/numbers.h"
#include "engine/bodies/bodies.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/pointer/pointer_event.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/overlay_mouse_input_manager.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "run/loop/level_manager.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace game {

REGISTER_ENUM(JoystickMode).All();
REGISTER_TYPE(VirtualJoystick)
    .Field("bg", &VirtualJoystick::bg)
    .Field("handle", &VirtualJoystick::handle)
    .Field("range", &VirtualJoystick::range)
    .Field("mode", &VirtualJoystick::mode)
    .Field("touchZone", &VirtualJoystick::touchZone)
    .Field("blockingLayers", &VirtualJoystick::blockingLayers)
    .Field("directionIndicator", &VirtualJoystick::directionIndicator)
    .Field("indicatorDeadZone", &VirtualJoystick::indicatorDeadZone)
    .Operation("SetMode", &VirtualJoystick::SetMode)
    .Operation("ForceRelease", &VirtualJoystick::ForceRelease);
MAY_STAY_EMPTY(VirtualJoystick, "touchZone");
REGISTER_TYPE(JoystickTouchZone).Field("joystick", &JoystickTouchZone::joystick);
REGISTER_TYPE(JoystickRaycastFilter);

void VirtualJoystick::OnCreate() {
    if (bg) {
        // Remembered before any touch can move the background; ForceRelease and SetMode bring it
        // back here.
        _fixedBgPosition = bg->Transform().MakeRect().AnchoredPosition();
        bg->GetOrAdd<JoystickRaycastFilter>();
    }
    if (!touchZone) touchZone = Object();
    // A separate zone gets a component that forwards its events. The joystick's own object needs
    // none, as it receives them itself.
    if (touchZone.Get() != &Object()) touchZone->GetOrAdd<JoystickTouchZone>().joystick = this;
    HideDirectionIndicator();
}

void VirtualJoystick::OnStart() {
    if (mode == JoystickMode::Floating) ShowBackground(false);
}

void VirtualJoystick::OnUpdate() {
    // A finger at rest may send no drag, so a lock that comes meanwhile has to be noticed here, or
    // the last direction would stay in force.
    if (_active && IsBlocked()) ForceRelease();
}

// ---- who has the touch

bool VirtualJoystick::IsBlocked() const {
    if (GameplayInputGate::IsLocked()) return true;
    const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
    // In the shop a unit in hand also blocks, so that one finger doesn't carry it and steer at
    // once.
    return LevelManager::CurrentState() == LevelState::Shop && hand && hand->IsHoldingUnit();
}

bool VirtualJoystick::IsTouchOnWorldObject(Vector2 screenPosition) const {
    const Camera* main = World().Module<Cameras>().Main();
    auto& bodies = World().Module<Bodies>();
    if (LevelManager::CurrentState() == LevelState::OpenChunk) {
        const OverlayMouseInputManager* pointer = OverlayMouseInputManager::TryGetExisting();
        const Camera* overlay = pointer ? pointer->overlayCamera.Get() : nullptr;
        // The overlay camera goes first when there is one; the main camera is the fallback.
        const Camera* camera = overlay ? overlay : main;
        if (!camera) return false;
        const Ray ray = camera->ScreenRay(screenPosition);
        std::vector<RayHit> hits;
        bodies.RayCast({ray.origin.x, ray.origin.y}, {ray.direction.x, ray.direction.y}, camera->farPlane,
                       hits);
        // Only a chunk that can be used now claims the touch; other colliders along the ray leave
        // it to the joystick.
        return std::ranges::any_of(hits, [](const RayHit& hit) {
            const auto* chunk = hit.collider->Object().TryGetAbove<UnlockChunkUnit>();
            return chunk && chunk->IsInteractable();
        });
    }
    // An empty mask means that nothing in the world blocks the joystick.
    if (blockingLayers == LayerMask() || !main) return false;
    const Vector3 point = main->ScreenToWorld({screenPosition.x, screenPosition.y, 0});
    std::vector<Collider*> found;
    bodies.CollectAt({point.x, point.y}, found, blockingLayers);
    return !found.empty();
}

bool VirtualJoystick::IsRaycastLocationValid(Vector2 screenPosition, Camera*) {
    return !IsBlocked() && !IsTouchOnWorldObject(screenPosition);
}

// ---- the touch

bool VirtualJoystick::IsHeldByAnother(const PointerEvent* event) const {
    // A missing event doesn't count as another finger's, so OnPointerUp without one still
    // releases.
    return _active && event && event->pointerId != holder_;
}

void VirtualJoystick::OnPointerDown(PointerEvent* event) {
    if (!event || !bg || IsBlocked() || IsHeldByAnother(event)) return;
    // A touch that starts on a world object leaves the joystick inactive, so its later drags are
    // ignored as well.
    _active = !IsTouchOnWorldObject(event->position);
    if (!_active) return;
    holder_ = event->pointerId;
    if (mode == JoystickMode::Floating) {
        const auto* parent = bg->Parent() ? bg->Parent()->Transform().TryRect() : nullptr;
        Vector3 place;
        // If the point can't be converted, the background appears where it last was.
        if (parent && ScreenToWorld(*parent, event->position, CameraOf(Transform()), place))
            bg->Transform().SetPosition(place);
        ShowBackground(true);
    }
    // Comes after the move, because the drag is measured from the background. A fixed joystick
    // thus answers at once to where it was pressed.
    OnDrag(event);
}

void VirtualJoystick::OnDrag(PointerEvent* event) {
    if (IsBlocked()) {
        if (_active) ForceRelease();
        return;
    }
    Vector2 way;
    if (!_active || !event || !bg || IsHeldByAnother(event) ||
        !ScreenToLocal(bg->Transform().MakeRect(), event->position, CameraOf(Transform()), way))
        return;
    // With a range of 100, a way of (300, 400) is 500 long and becomes (60, 80); the direction
    // below is then (0.6, 0.8). The range must be above 0, since it divides.
    if (const float length = way.Length(); length > range) way = way * (range / length);
    if (handle) handle->Transform().MakeRect().SetAnchoredPosition(way);
    InputDirection = way / range;
    UpdateDirectionIndicator();
}

void VirtualJoystick::OnPointerUp(PointerEvent* event) {
    if (_active && !IsHeldByAnother(event)) ForceRelease();
}

// Ends the input but leaves the background alone, since its two callers treat that differently.
void VirtualJoystick::Rest() {
    if (handle) handle->Transform().MakeRect().SetAnchoredPosition({});
    _active = false;
    InputDirection = {};
    HideDirectionIndicator();
}

void VirtualJoystick::ForceRelease() {
    Rest();
    // A fixed background was never moved by the touch and stays visible.
    if (mode != JoystickMode::Floating || !bg) return;
    bg->Transform().MakeRect().SetAnchoredPosition(_fixedBgPosition);
    ShowBackground(false);
}

void VirtualJoystick::SetMode(JoystickMode newMode) {
    mode = newMode;
    // Drops a finger that is still down; its further drags do nothing until a new press.
    Rest();
    if (!bg) return;
    bg->Transform().MakeRect().SetAnchoredPosition(_fixedBgPosition);
    ShowBackground(mode == JoystickMode::Fixed);
}

void VirtualJoystick::ShowBackground(bool isShown) {
    if (bg) bg->SetActive(isShown);
}

void VirtualJoystick::HideDirectionIndicator() {
    if (directionIndicator) directionIndicator->SetActive(false);
}

void VirtualJoystick::UpdateDirectionIndicator() {
    if (!directionIndicator) return;
    const Vector2 way = InputDirection;
    // Compares squares and so needs no root: with a dead zone of 0.2, the direction (0.1, 0.1)
    // gives 0.02 against 0.04 and hides the indicator.
    if (way.x * way.x + way.y * way.y < indicatorDeadZone * indicatorDeadZone)
        return HideDirectionIndicator();
    // Radians to degrees: right is 0 and up is 90, so the indicator's picture has to point right
    // when unturned.
    directionIndicator->Transform().SetLocalAngle(std::atan2(way.y, way.x) *
                                                  (180 / std::numbers::pi_v<float>));
    directionIndicator->SetActive(true);
}

// ---- its helpers

bool JoystickTouchZone::IsRaycastLocationValid(Vector2 screenPosition, Camera* camera) {
    return joystick && joystick->IsRaycastLocationValid(screenPosition, camera);
}
void JoystickTouchZone::OnPointerDown(PointerEvent* event) {
    if (joystick) joystick->OnPointerDown(event);
}
void JoystickTouchZone::OnDrag(PointerEvent* event) {
    if (joystick) joystick->OnDrag(event);
}
void JoystickTouchZone::OnPointerUp(PointerEvent* event) {
    if (joystick) joystick->OnPointerUp(event);
}

bool JoystickRaycastFilter::IsRaycastLocationValid(Vector2 screenPosition, Camera* camera) {
    auto* joystick = Object().TryGetAbove<VirtualJoystick>();
    // Without a joystick above it, the background accepts no touch at all.
    return joystick && joystick->IsRaycastLocationValid(screenPosition, camera);
}

}  // namespace game
