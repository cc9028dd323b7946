#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"

#include <optional>

namespace engine {
class ParticleSystem;
class SpriteRenderer;
}  // namespace engine

namespace game {

class CampNpcController;
class CollectionUnlockPanel;
class DialogueData;
class WeaponStand;

// The fades of a scene. One that is cut short must not leave the screen black.
class CampCurtain {
public:
    Routine Lower();
    Routine Raise();
    void RaiseIfLowered();

private:
    bool isLowered_ = false;
};

// The blacksmith's hammer and its sparks, in real time.
class CampBlacksmithForgePresentation : public Component {
public:
    // Left open, they are "BodyHolder/Visual/Tool", "Blacksmith_Tools2" and "WeaponUnlockPlayerAnchor".
    Ref<SceneObject> hammer, anvil, playerDialogueAnchor;
    std::int32_t defaultHitCount = 4, sparkCount = 45;
    float windupDuration = 0.18f, strikeDuration = 0.12f, reboundDuration = 0.16f,
          intervalBetweenHits = 0.08f;
    // Degrees.
    float sparkSpreadAngle = 150, sparkDirectionAngle = 90;
    Vector2 sparkSpeedRange{2.5f, 6};
    float sparkSpawnRadius = 0.06f;

    bool IsReady() const { return hammer && anvil; }
    Routine PlayForge(std::int32_t hitCount);
    void ResetPresentation();

    void OnCreate() override;
    void OnDisable() override { ResetPresentation(); }

private:
    // A copy of the ship's sparks. In a scene without those the hits make none.
    void EnsureSparkParticle();
    Vector3 GetImpactWorldPosition() const;
    void PlaySpark(Vector3 position) const;

    Ref<ParticleSystem> sparkParticle_;
    Vector3 hammerIdlePosition_;
    float hammerIdleAngle_ = 0;
    Tween forgeSequence_;
};

// Shows the blacksmith forging a weapon that has just been bought, and its arrival on an altar.
class CampWeaponUnlockPresentation : public Component {
public:
    float panelCloseDelay = 0.45f, cameraBlendDuration = 0.9f, weaponRevealDuration = 0.55f,
          weaponHoldDuration = 1.1f;
    std::int32_t forgeHitCount = 4;

    // False when it can't be shown; nothing has changed then.
    static bool TryPlay(const std::string& weaponId, CollectionUnlockPanel* sourcePanel);
    bool TryBegin(const std::string& weaponId, CollectionUnlockPanel* sourcePanel);
    bool IsPlaying() const { return presentationCoroutine_.IsRunning(); }
    static DialogueData CreateDialogue(SceneObject* blacksmithAnchor, SceneObject* player);

    void OnDisable() override;

private:
    Routine PlayPresentation(Ref<CollectionUnlockPanel> sourcePanel, Ref<CampNpcController> blacksmith);
    void MovePlayerToDialoguePosition(const CampNpcController& blacksmith);
    void RestorePlayerPosition();
    void CleanupPresentation();

    RoutineHandle presentationCoroutine_;
    CampCurtain curtain_;
    Ref<WeaponStand> pendingStand_;
    Ref<CampBlacksmithForgePresentation> pendingForge_;
    std::optional<Vector2> playerOriginalPosition_;
    Ref<SpriteRenderer> playerSprite_;
    bool playerOriginalFlipX_ = false;
};

// Takes the crystals for an altar and shows the restorer mending it. Cut short, it gives them back. A game
// that is killed can give nothing back, so the payment is stored together with the repair that it buys.
class CampAltarRepairPresentation : public Component {
public:
    // Mirrored towards the altar.
    Vector2 restorerPlayerOffset{1.1f, 0};
    float repairedAltarHoldDuration = 0.35f;

    bool TryPlay(WeaponStand* stand);
    bool IsPlaying() const { return presentationCoroutine_.IsRunning(); }
    static DialogueData CreateDialogue(SceneObject* restorerAnchor);

    void OnDisable() override;

private:
    Routine PlayPresentation(Ref<CampNpcController> restorer);
    void ShowRepairAsSaved();
    void MoveRestorerBesidePlayer(const CampNpcController& restorer, const WeaponStand& stand);
    void RestoreRestorerPosition();
    void CleanupPresentation();

    RoutineHandle presentationCoroutine_;
    CampCurtain curtain_;
    // What was moved, and from where.
    std::vector<std::pair<Ref<SceneObject>, Vector3>> restorerOriginalPositions_;
    Ref<SpriteRenderer> restorerSprite_;
    bool restorerOriginalFlipX_ = false;
    // The altar that is paid for and not yet mended. Its id outlasts it when the scene is left.
    Ref<WeaponStand> activeStand_;
    std::string paidAltarId_;
    std::int32_t paidCost_ = 0;
};

}  // namespace game
