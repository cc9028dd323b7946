/*
 * Decides which of the camp's three virtual cameras is enabled and lends two of them out for a
 * while. A temporary focus borrows the weapon stand's camera by changing what it follows, and
 * gives it back at the end. A tutorial focus places its own camera once, and while it lasts
 * SwitchToCamera merely notes what others ask for, to be carried out when it ends.
 */
#include "camp/grounds/camp_vc_controller.h"

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/camp_rescued_npc_placeholder_spawner.h"
#include "engine/render/camera.h"
#include "meta/achievement_panel.h"

namespace game {
namespace {

// A tutorial's shot stands this far from the princess's head towards its target, and keeps this room round
// her.
constexpr float kShotShare = 0.65f;
constexpr Vector2 kHeadOffset{0, 1}, kPlayerMargin{3, 2.5f};

}  // namespace

REGISTER_TYPE(TutorialCameraShot)
    .Field("Target", &TutorialCameraShot::Target)
    .Field("Offset", &TutorialCameraShot::Offset)
    .Field("OrthographicSize", &TutorialCameraShot::OrthographicSize)
    .Field("ZoomInDuration", &TutorialCameraShot::ZoomInDuration)
    .Field("ZoomOutDuration", &TutorialCameraShot::ZoomOutDuration);
REGISTER_TYPE(CampVCController)
    .Field("FollowPlayerVC", &CampVCController::FollowPlayerVC)
    .Field("NearWeaponStandVC", &CampVCController::NearWeaponStandVC)
    .Field("tutorialVC", &CampVCController::tutorialVC)
    .Field("cameraBrain", &CampVCController::cameraBrain)
    .Field("weaponGuideShot", &CampVCController::weaponGuideShot)
    .Field("itemUnlockShot", &CampVCController::itemUnlockShot)
    .Field("teleportGuideShot", &CampVCController::teleportGuideShot);

void CampVCController::OnCreate() {
    Singleton::OnCreate();
    // A second controller stops here, so that it neither adds components nor switches cameras.
    if (TryGetExisting() != this) return;
    if (!CampRescuedNpcPlaceholderSpawner::FindForCamp()) Object().Add<CampRescuedNpcPlaceholderSpawner>();
    Object().GetOrAdd<CampAchievementShortcut>();
    Object().GetOrAdd<CampWeaponUnlockPresentation>();
    World().Module<CameraImpulses>().ignoresTimeScale = true;
    // Switching only enables and disables the components, which has no effect on an inactive
    // object, so the objects are woken first.
    for (const Ref<VirtualCamera>& camera : {FollowPlayerVC, NearWeaponStandVC})
        if (camera) camera->Object().SetActive(true);
    SwitchToFollowPlayerVC();
}

void CampVCController::OnEnable() {
    blendOverride_ = CameraBrain::Blending().Subscribe(this, &CampVCController::GetTutorialBlend);
}

void CampVCController::SwitchToCamera(VirtualCamera* target) {
    // During a tutorial the last request wins and waits for the end. The tutorial's own camera is
    // let through, as BeginTutorialFocus sets the flag before it switches.
    if (hasTutorialFocus_ && tutorialVC != target) {
        cameraAfterTutorial_ = target;
        return;
    }
    for (const Ref<VirtualCamera>& camera : {FollowPlayerVC, NearWeaponStandVC, tutorialVC})
        if (camera && camera != target) camera->SetEnabled(false);
    if (target) target->SetEnabled(true);
    currentCamera_ = target;
}

CameraBlend CampVCController::GetTutorialBlend(CameraBlend blend, VirtualCamera* from, VirtualCamera* to,
                                               CameraBrain& owner) const {
    // Blends of another brain keep their times. The active shot is not cleared when the focus
    // ends, because the blend away from it still needs its zoom-out time.
    if (cameraBrain != &owner || !tutorialVC) return blend;
    if (tutorialVC == to)
        blend.seconds = activeTutorialShot_.ZoomInDuration;
    else if (tutorialVC == from)
        blend.seconds = activeTutorialShot_.ZoomOutDuration;
    return blend;
}

bool CampVCController::BeginTemporaryFocus(engine::Transform* target) {
    if (!NearWeaponStandVC || !target) return false;
    // Only the first call saves the originals. A second one before the end would otherwise save
    // the borrowed target as if it were the original.
    if (!std::exchange(hasTemporaryFocus_, true)) {
        originalNearFollow_ = NearWeaponStandVC->follow;
        originalNearLookAt_ = NearWeaponStandVC->lookAt;
    }
    NearWeaponStandVC->follow = target;
    NearWeaponStandVC->lookAt = nullptr;
    SwitchToNearWeaponStandVC();
    return true;
}

void CampVCController::EndTemporaryFocus() {
    SwitchToFollowPlayerVC();
    if (!std::exchange(hasTemporaryFocus_, false) || !NearWeaponStandVC) return;
    NearWeaponStandVC->follow = originalNearFollow_;
    NearWeaponStandVC->lookAt = originalNearLookAt_;
}

bool CampVCController::BeginTutorialFocus(std::string_view areaKey, const engine::Transform* player) {
    // An unknown key gives no shot, and the focus is then refused.
    const TutorialCameraShot* shot = areaKey == "weapon"     ? &weaponGuideShot
                                     : areaKey == "item"     ? &itemUnlockShot
                                     : areaKey == "teleport" ? &teleportGuideShot
                                                             : nullptr;
    if (!shot || !shot->Target || !tutorialVC || !player || hasTutorialFocus_) return false;
    const Vector2 princess = player->Position().XY(), head = princess + kHeadOffset;
    // With the princess at (0, 0) her head is at (0, 1), and a target at (10, 1) without an offset
    // puts the camera at (6.5, 1).
    const Vector2 place = head + (shot->Target->Position().XY() + shot->Offset - head) * kShotShare;
    tutorialVC->Transform().SetPosition({place.x, place.y, FollowPlayerVC->Transform().Position().z});
    // The largest of three needs wins. In the example above with an aspect of 2, the height asks
    // for 1 + 2.5 = 3.5 and the width for (6.5 + 3) / 2 = 4.75, so the shot's own size counts only
    // above 4.75.
    tutorialVC->halfHeight =
        std::max({shot->OrthographicSize, std::abs(princess.y - place.y) + kPlayerMargin.y,
                  (std::abs(princess.x - place.x) + kPlayerMargin.x) / cameraBrain->Get<Camera>().Aspect()});
    tutorialVC->InvalidatePreviousState();
    // Noted before the switch below overwrites the current camera.
    cameraAfterTutorial_ = currentCamera_;
    activeTutorialShot_ = *shot;
    hasTutorialFocus_ = true;
    SwitchToCamera(tutorialVC.Get());
    return true;
}

void CampVCController::EndTutorialFocus() {
    // The flag has to fall before the switch, or SwitchToCamera would only store the request
    // again. A second call does nothing.
    if (std::exchange(hasTutorialFocus_, false))
        SwitchToCamera(std::exchange(cameraAfterTutorial_, nullptr).Get());
}

Routine CampVCController::WaitForCameraBlend() {
    // A copy of its own, so that the loop does not reach into this controller after a wait.
    const Ref<CameraBrain> brain = cameraBrain;
    // Waits at least one frame, since a blend asked for just now may not have begun yet.
    do co_await NextFrame();
    while (brain && brain->IsBlending());
}

}  // namespace game
