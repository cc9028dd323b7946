#pragma once

#include "core/vocabulary/enemy_kinds.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "field/enemies/presentation/serialize_transform.h"

#include <array>
#include <optional>

namespace engine {
class ParticleSystem;
class SpriteRenderer;
}  // namespace engine

namespace game {

class EnemyBodyView;

// The weapon that an enemy holds, below its body: it aims, lifts, bobs, burns its fuse and glows. The weapon
// is mirrored with the body, so all its positions and angles are those of an enemy that faces right.
class EnemyWeaponView : public Component {
public:
    // Angles are degrees, durations seconds.
    bool aimAtTarget = true;
    float aimAngleOffset = 0;
    bool limitVisualAimAngle = false;
    float visualAimAngleLimit = 30;
    // Off: the weapon stays on its side of the screen when the enemy turns.
    bool mirrorWeaponAnchorPositionOnFlip = true;

    bool useAttackPunch = true;
    bool useAttackLift = false;
    Vector2 attackLiftLocalOffset{0.0625f, 0.1875f};
    float attackLiftAngle = -20;
    float attackLiftUpDuration = 0.1f, attackLiftDownDuration = 0.18f;

    Color empoweredGlowColor{4, 2.4f, 0.25f, 1};
    float empoweredGlowIntensity = 1.8f, empoweredGlowWidth = 1.5f;
    float empoweredGlowFadeInDuration = 0.3f, empoweredGlowFadeOutDuration = 0.22f;
    float empoweredGlowPulseSpeed = 2, empoweredGlowPulseAmount = 0.15f;
    float empoweredGlowAlphaThreshold = 0.05f;

    bool useSummonCastPose = false;
    // Only its y raises the weapon.
    Vector2 summonCastLocalOffset{0.02f, 0.28f};
    float summonCastRaiseDuration = 0.14f, summonCastLowerDuration = 0.18f;

    bool useMoveBob = false;
    float moveBobAmplitude = 0.0625f;

    void Bind(engine::Transform* attackRoot, EnemyBodyView* bodyView);
    // After the body was scaled from outside.
    void RefreshRuntimeAnchors();
    void HandleFlipChanged(bool facingLeft);
    void PlayAttackEffect(EnemyAttackType type);
    void SetAngryVisual(bool isOn);
    void StopAllEffects();

    void SetAimTarget(SceneObject* target) { aimTarget_ = target; }
    void SetMoveVisualActive(bool isActive) { isMoveVisualActive_ = isActive; }
    void SetEmpoweredAttackReady(bool isReady) { isEmpoweredAttackReady_ = isReady; }
    void SetSummonCasting(bool isCasting);
    void SetSuicideExploding(bool isExploding, float countdown = 0, float duration = 0);

    // Where the muzzle would be if the weapon pointed straight at its target, even when its swing is limited.
    bool TryGetBulletSpawnPosition(Vector3& position) const;
    bool IsEmpoweredGlowFullyVisible() const;
    float SummonCastProgress() const { return summonCastProgress_; }

    void OnLateUpdate() override;
    void OnDisable() override { StopAllEffects(); }

private:
    struct Part {
        Ref<SpriteRenderer> renderer;
        Color originalColor;
    };

    // −1 while the weapon undoes the body's mirroring, else 1.
    float FacingSign() const;
    Vector3 WeaponLocalPosition() const;
    std::optional<float> TryGetUnclampedAimAngle() const;
    void RefreshWeaponPose();
    void PlayAttackPunch();
    void PlayAttackLift();
    void AdvanceAttackPunch();
    void AdvanceAttackLift();
    void RefreshFuse();
    void UpdateBlinking();
    void SetHighlighted(bool isHighlighted);
    void UpdateGlow();
    void WriteGlow(float intensity);

    Ref<engine::Transform> attackRoot_, weaponRoot_, bulletSpawnPoint_;
    Ref<EnemyBodyView> bodyView_;
    std::array<Ref<ParticleSystem>, 2> fuseParticles_;
    std::vector<Part> parts_;
    SerializeTransform attackRootTransform_, weaponRootTransform_;
    // In the weapon root's space.
    Vector3 bulletSpawnPointLocalOffset_;

    Tween summonCastTween_;
    // Seconds into a punch and a lift. They are no tweens, because a crowd starts hundreds of them a second.
    std::optional<float> attackPunchTime_, attackLiftTime_;
    Ref<SceneObject> aimTarget_;
    float attackLiftProgress_ = 0, summonCastProgress_ = 0, empoweredGlowProgress_ = 0;
    float lastAppliedGlowIntensity_ = 0;
    float suicideExplodeCountdown_ = 0, suicideExplodeDuration_ = 0, suicideBlinkTimer_ = 0;
    bool currentFlip_ = false;  // Facing left.
    bool isSummonCasting_ = false;
    bool isSuicideExploding_ = false;
    bool suicideBlinkHighlighted_ = false;
    bool isMoveVisualActive_ = false;
    bool isEmpoweredAttackReady_ = false;
};

}  // namespace game
