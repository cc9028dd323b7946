#pragma once

#include "core/scene/singleton.h"
#include "engine/render/camera.h"
#include "engine/render/virtual_camera.h"
#include "engine/tween/tween.h"

#include <vector>

namespace game {

class PlayerController;

// The camera rig: one shot for each phase of a round, each sized for the shape of the screen. Every switch
// leaves exactly one shot enabled, and the camera blends to it.
class CameraController : public Singleton<CameraController> {
public:
    // Whoever wakes up later finds MainCamera set.
    static constexpr int kOrder = -800;

    Ref<VirtualCamera> standbyCamera, combatCamera, shopCamera, lootFocusCamera, lootEndCamera,
        openChunkCamera;
    // For AutoFocusBetweenTwo, which no shot uses yet: the loot is seen as its camera stands.
    float lootFocusCameraSizeScale = 1;
    float lootFocusCameraMinSize = 3;
    float lootFocusCameraMaxSize = 6;
    // Seconds of game time.
    float lootFocusCameraLifespan = 0.5f;
    bool smoothCombatFollowAnchor = true;
    float combatFollowSmoothSharpness = 60;
    // A player who jumps farther than this is followed at once.
    float combatFollowSnapDistance = 1.5f;
    // Cells that stay in view above and below the board.
    float combatGridScreenPadding = 1.5f;
    // The combat shot's upper edge may always travel this high. The bars lie over the upper row of the
    // picture, and so over whom the princess fights at the field's upper end.
    float combatUpperEdge = 0;
    // Later fights surround the board. From this round on the combat shot has at least these half heights on
    // every screen, one for each round, and then the last of them.
    std::int32_t firstLateRound = 6;
    std::vector<float> lateCombatSizes;

    Ref<Camera> MainCamera, UpperCamera;

    // The rig's camera, or else the scene's main one; null without either.
    static Camera* GameplayCamera();
    // Numbers, bars and badges on the field were drawn for the shop's picture. In one that shows more of the
    // field they grow by this, or nobody could read them.
    static float MarkScale();

    void SwitchToStandbyCamera();
    void SwitchToCombatCamera();
    void SwitchToShopCamera() { SwitchToCamera(shopCamera.Get()); }
    void SwitchToOpenChunkCamera() { SwitchToCamera(openChunkCamera.Get()); }
    // The loot shots are framed in the scene, whatever the two places are. The end shot follows by itself.
    void SwitchToLootFocusCamera(Vector3 posA, Vector3 posB);
    // Any other switch before that cancels it.
    void SwitchToLootEndCamera(float delaySeconds);
    void SwitchToCamera(VirtualCamera* target);

    // Aims the combat shot at the player, or at the dragon when the preference "FixedPerspective" is 1.
    void ApplyFixedPerspectiveSetting();

    // The combat shot glides there and stays.
    void FocusCombatOn(Vector2 place);

    float DebugZoomScale() const { return debugZoomScale_; }
    void SetDebugZoomScale(float scale);
    float ApplyDebugZoomScale(float orthoSize) const { return orthoSize * debugZoomScale_; }

    // 0 at 16:9 and wider, 1 at 4:3 and narrower.
    float GetAspectLerpValue() const;
    // 0 in the first late round, 1 in the next; negative before, and where there are no rounds.
    std::int32_t LateRound() const;
    float GetInitialOrthoSize(const VirtualCamera* camera) const;
    float GetCurrentMappedOrthoSize(const VirtualCamera* camera) const;
    void RefreshAspectOrthoSizes(bool forceRefresh);
    // Keeps the combat shot from travelling past the board's upper and lower edge.
    void RefreshCombatVerticalBounds();
    void AutoFocusBetweenTwo(VirtualCamera& target, Vector3 mainPos, Vector3 subPos, float sizeScale,
                             float minSize, float maxSize) const;

    void OnCreate() override;
    void OnUpdate() override;

private:
    struct Shot {
        Ref<VirtualCamera> camera;
        // Half the view's height at 16:9, as the scene has it, and at 4:3.
        float wideSize = 0, narrowSize = 0;
    };

    const Shot* FindShot(const VirtualCamera* camera) const;
    float LateCombatSize() const;
    void CacheInitialOrthoSizes();
    void ApplyCurrentOrthoSizes();
    void FitScreen();
    engine::Transform& EnsureCombatFollowAnchor();
    void SyncCombatFollowAnchor(bool immediate);

    std::vector<Shot> shots_;
    int lastScreenWidth_ = -1, lastScreenHeight_ = -1;
    float debugZoomScale_ = 1;
    Tween lootEndSwitch_;
    Ref<engine::Transform> combatFollowAnchor_;
    Ref<PlayerController> combatFollowPlayer_;
    bool combatFollowAnchorInitialized_ = false;
};

// Makes the camera on its object show what another one shows.
class CameraCopy : public Component {
public:
    // After the source has been moved to its shot.
    static constexpr int kOrder = CameraBrain::kOrder + 10;

    Ref<Camera> source;

    void OnLateUpdate() override;
};

}  // namespace game
