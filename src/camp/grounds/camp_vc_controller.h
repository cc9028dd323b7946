#pragma once

#include "core/scene/singleton.h"
#include "engine/render/virtual_camera.h"
#include "engine/scene/routine.h"

namespace game {

// How the camp's guide shows one of its places.
struct TutorialCameraShot {
    Ref<engine::Transform> Target;
    Vector2 Offset;
    // The least half height.
    float OrthographicSize = 5;
    float ZoomInDuration = 1, ZoomOutDuration = 1;
};

// The camp's cameras, of which one is on at a time. It also adds what must exist once in the camp.
class CampVCController : public Singleton<CampVCController> {
public:
    Ref<VirtualCamera> FollowPlayerVC, NearWeaponStandVC, tutorialVC;
    Ref<CameraBrain> cameraBrain;
    TutorialCameraShot weaponGuideShot, itemUnlockShot, teleportGuideShot;

    // During a tutorial's shot the switch waits for its end.
    void SwitchToCamera(VirtualCamera* target);
    void SwitchToFollowPlayerVC() { SwitchToCamera(FollowPlayerVC.Get()); }
    void SwitchToNearWeaponStandVC() { SwitchToCamera(NearWeaponStandVC.Get()); }

    // The near camera looks at the target meanwhile. It always ends on the princess.
    bool BeginTemporaryFocus(engine::Transform* target);
    void EndTemporaryFocus();
    bool BeginTemporaryWeaponStandFocus(engine::Transform* target) { return BeginTemporaryFocus(target); }
    void EndTemporaryWeaponStandFocus() { EndTemporaryFocus(); }

    // Frames the area "weapon", "item" or "teleport" together with the princess.
    bool BeginTutorialFocus(std::string_view areaKey, const engine::Transform* player);
    void EndTutorialFocus();
    Routine WaitForCameraBlend();
    CameraBlend GetTutorialBlend(CameraBlend blend, VirtualCamera* from, VirtualCamera* to,
                                 CameraBrain& owner) const;

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override { blendOverride_ = {}; }

private:
    Ref<VirtualCamera> currentCamera_, cameraAfterTutorial_;
    TutorialCameraShot activeTutorialShot_;
    Ref<engine::Transform> originalNearFollow_, originalNearLookAt_;
    Subscription blendOverride_;
    bool hasTutorialFocus_ = false, hasTemporaryFocus_ = false;
};

}  // namespace game
