#include "presentation/camera/camera_controller.h"

namespace game {

// UNBUILT: everything in this file must do what its header says.

Camera* CameraController::GameplayCamera() {
    return {};
}
void CameraController::SwitchToStandbyCamera() {}
void CameraController::SwitchToCombatCamera() {}
void CameraController::SwitchToLootFocusCamera(Vector3, Vector3) {}
void CameraController::SwitchToLootEndCamera(float) {}
void CameraController::SwitchToCamera(VirtualCamera*) {}
void CameraController::ApplyFixedPerspectiveSetting() {}
void CameraController::SetDebugZoomScale(float) {}
float CameraController::GetAspectLerpValue() const {
    return {};
}
float CameraController::GetInitialOrthoSize(const VirtualCamera*) const {
    return {};
}
float CameraController::GetCurrentMappedOrthoSize(const VirtualCamera*) const {
    return {};
}
void CameraController::RefreshAspectOrthoSizes(bool) {}
void CameraController::RefreshCombatVerticalBounds() {}
void CameraController::AutoFocusBetweenTwo(VirtualCamera&, Vector3, Vector3, float, float, float) const {}
void CameraController::OnCreate() {}
void CameraController::OnStart() {}
void CameraController::OnUpdate() {}

}  // namespace game
