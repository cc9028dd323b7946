#pragma once

#include "core/vocabulary/damage_type.h"
#include "engine/base/color.h"
#include "field/enemies/presentation/serialize_transform.h"

#include <optional>

namespace engine {
class ParticleSystem;
class SpriteRenderer;
}  // namespace engine

namespace game {

// Tints one body. The values lie over the shared material, so a body at rest is drawn with all the others.
class EnemyBodyShaderEffectDriver {
public:
    explicit EnemyBodyShaderEffectDriver(SpriteRenderer* renderer);

    void RestoreInitialMaterialValues();
    // None goes back to the material's own colour.
    void SetPersistentBaseColor(std::optional<Color> color);
    // A white flash.
    void ApplyNormalHit(float elapsed);
    // A colour that fades out over a second.
    void ApplyElementalTint(const Color& color, float elapsed);

private:
    Ref<SpriteRenderer> renderer_;
};

// Plays the tint and the scale pulse of a hit or a freeze, and the plague's pulse once a second. Times are
// scaled game time.
class EnemyBodyEffectDriver {
public:
    EnemyBodyEffectDriver(Transform* bodyHolder, SpriteRenderer* renderer,
                          ParticleSystem* plaguedParticleSystem);

    bool HasActiveEffects() const { return temporary_ || plaguedVisualActive_; }
    void Tick(double time);
    void PlayHitPresentation(DamageType type, double time);
    void PlayFrozenAppliedVisual(double time) { PlayHitPresentation(DamageType::Ice, time); }
    void SetPlaguedVisual(bool isOn, double time);
    void SetPersistentBaseColor(std::optional<Color> color) {
        shaderEffectDriver_.SetPersistentBaseColor(color);
    }
    void RefreshBaseTransforms(double time);
    void StopAllEffects();

private:
    struct TemporaryPresentation {
        DamageType type = DamageType::Normal;
        double startTime = 0;
    };
    struct PlaguedSeries {
        double startTime = 0;
        std::int32_t cycleIndex = -1;
    };

    void ApplyPlaguedTint(double time);
    void PausePlaguedVisual();
    void UpdateScalePulse(double time);
    void ResetHolder();

    Ref<Transform> bodyHolder_;
    Ref<ParticleSystem> plaguedParticleSystem_;
    EnemyBodyShaderEffectDriver shaderEffectDriver_;
    SerializeTransform bodyHolderTransform_;
    std::optional<TemporaryPresentation> temporary_;
    // A hit interrupts the series, which then begins anew.
    std::optional<PlaguedSeries> plaguedSeries_;
    std::optional<double> scalePulseStartTime_;
    bool plaguedVisualActive_ = false;
    bool bodyHolderScaleDirty_ = false;
};

// Bobs and sways a walking body, or lets a flying one hover over its breathing shadow.
class EnemyBodyMotionDriver {
public:
    EnemyBodyMotionDriver(Transform* body, Transform* shadow);

    void Advance(float seconds);
    // Nothing while frozen.
    void PlayCurrentMoveVisual();
    // Body and shadow go back to their rest.
    void StopMoveVisual();
    bool HasActiveMoveVisual() const { return isPlaying_; }
    void SetMoveWayToFly();
    void SetFrozen(bool isFrozen);
    void HandleFlipChanged(bool facingLeft) { currentFlip_ = facingLeft; }
    std::optional<float> TryGetWalkBobFactor() const;
    // The body's scale is taken as it is: facing and traits set it from outside.
    void RefreshBaseTransforms();
    void StopAllEffects();

private:
    void ApplyPose();

    Ref<Transform> body_, shadow_;
    SerializeTransform bodyTransform_, shadowTransform_;
    // From 0 to 1.
    float cycle_ = 0;
    // Drawn at each start, so that a crowd doesn't move in step: for the height, and for sway or shadow.
    float heightMultiplier_ = 1, secondMultiplier_ = 1;
    bool isPlaying_ = false;
    bool isFrozen_ = false;
    bool isFlyingMovement_ = false;
    bool currentFlip_ = false;  // Facing left.
};

}  // namespace game
