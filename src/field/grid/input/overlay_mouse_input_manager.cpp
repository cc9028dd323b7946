#include "field/grid/input/overlay_mouse_input_manager.h"
#include <algorithm>
#include <limits>
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/window/screen.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/grid/input/overlay_input_blocker.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

using Listener = IOverlayMouseInputListener;
REGISTER_TYPE(OverlayMouseInputManager)
    .Field("overlayCamera", &OverlayMouseInputManager::overlayCamera)
    .Field("overlayLayerMask", &OverlayMouseInputManager::overlayLayerMask)
    .Field("clickMaxDuration", &OverlayMouseInputManager::clickMaxDuration)
    .Field("clickMaxDistance", &OverlayMouseInputManager::clickMaxDistance)
    .Field("shopTouchPadding", &OverlayMouseInputManager::shopTouchPadding)
    .Field("enableDebugLog", &OverlayMouseInputManager::enableDebugLog);
void OverlayMouseInputManager::OnCreate() {}
void OverlayMouseInputManager::OnEnable() {}
void OverlayMouseInputManager::OnDisable() {}
void OverlayMouseInputManager::ForgetScene() {}
void OverlayMouseInputManager::FindCameraOfScene(std::int32_t sceneIndex) {}
Camera* OverlayMouseInputManager::FindOverlayCamera() const {
    return {};
}
void OverlayMouseInputManager::SetOverlayCamera(Camera* camera) {}
void OverlayMouseInputManager::SetLayerMask(LayerMask mask) {}
Collider* OverlayMouseInputManager::CurrentHoveredCollider() const {
    return {};
}
float OverlayMouseInputManager::PointerClickDistance() const {
    return {};
}
bool OverlayMouseInputManager::IsClick() const {
    return {};
}
bool OverlayMouseInputManager::HasOverlayInputBlockerInHierarchy(const Collider* collider) {
    return {};
}
bool OverlayMouseInputManager::HasOverlayListenerInHierarchy(const Collider* collider) {
    return {};
}
void OverlayMouseInputManager::CollectOverlayListenersInHierarchy(const Collider* collider,
                                                                  Listeners& listeners) {}
bool OverlayMouseInputManager::IsAvailableShopTouchCollider(const Collider* collider) {
    return {};
}
void OverlayMouseInputManager::OnUpdate() {}
void OverlayMouseInputManager::ResetPressedStateForGateLock() {}
void OverlayMouseInputManager::ResetHoverStateForGateLock() {}
void OverlayMouseInputManager::UpdateHover() {}
Collider* OverlayMouseInputManager::ChooseCollider(Vector2 point) {
    return {};
}
Collider* OverlayMouseInputManager::HelpFingerOntoOffer(Collider* candidate, Vector2 point) {
    return {};
}
Collider* OverlayMouseInputManager::FindNearbyShopTouchCollider(Vector2 screenPosition, Vector2 point) {
    return {};
}
Collider* OverlayMouseInputManager::GetInspectedCollider() {
    return {};
}
void OverlayMouseInputManager::HandleHoverStateChange(Collider* target) {}
void OverlayMouseInputManager::HandleHoverEvents() {}
void OverlayMouseInputManager::SendWhileHovered(const Listeners& listeners, Notice notice,
                                                std::string_view what) {}
void OverlayMouseInputManager::Send(const Ref<Listener>& listener, Notice notice,
                                    std::string_view what) const {}
void OverlayMouseInputManager::HandleMouseDown() {}
void OverlayMouseInputManager::HandleMouseUp() {}
void OverlayMouseInputManager::InspectPinnedTooltip() {}
bool OverlayMouseInputManager::MayHoverEnemy(const Collider* candidate) const {
    return {};
}
void OverlayMouseInputManager::RefreshEnemyHover(const Collider* candidate) {}
EnemyBase* OverlayMouseInputManager::FindEnemyUnderPointer() {
    return {};
}
void OverlayMouseInputManager::ClearEnemyHover() {}
bool OverlayMouseInputManager::CanLockEnemy(EnemyBase* enemy) {
    return {};
}
void OverlayMouseInputManager::LockPressedEnemy() {}

}  // namespace game
