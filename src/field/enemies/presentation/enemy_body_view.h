#pragma once

#include "core/prelude.h"
#include "core/vocabulary/damage_type.h"
#include "engine/base/color.h"
#include "engine/scene/routine.h"

#include <memory>
#include <optional>

namespace engine {
class ParticleSystem;
}

namespace game {

class EnemyBodyEffectDriver;
class EnemyBodyMotionDriver;
struct DamageInfo;

// How an enemy's body looks: its walk or flight, the flash and the number of a hit, frost and plague.
class EnemyBodyView : public Component {
public:
    // The sprite's transform; hits pulse its parent.
    Ref<engine::Transform> body;
    Ref<engine::Transform> shadow;
    Ref<ParticleSystem> plaguedParticleSystem;
    // Under dense fire only some hits flash and sound. Their numbers are always shown.
    bool throttleDenseHitPresentation = false;
    // Unscaled seconds.
    float minHitPresentationInterval = 0.03f;
    bool mergeSameFrameDamageText = true;

    EnemyBodyView();
    ~EnemyBodyView() override;

    engine::Transform* BodyRoot() const { return body.Get(); }
    bool IsFrozen() const { return isFrozen_; }

    void SetInitialFacingLeft(bool facingLeft) { HandleFlipChanged(facingLeft); }
    void HandleFlipChanged(bool facingLeft);
    void HandleDamaged(const DamageInfo& hit);
    void HandleDead();
    void SetFrozenVisual(bool isFrozen);
    void SetPlaguedVisual(bool isPlagued);
    // A tint that outlasts hits.
    void SetPersistentBaseColor(const Color& color);
    void SetMoveWayToFly();
    void PauseMoveVisual();
    void ResumeMoveVisual();
    // From 0 to 1; none unless it walks.
    std::optional<float> TryGetWalkBobFactor();
    void RefreshBaseTransforms();
    void StopAllEffects();

    // The floating texts call it late in the frame.
    void FlushPendingDamageTextFromScheduler();

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    // The hits of one frame that came from one source, as one number.
    struct PendingDamageText {
        std::int32_t frame = 0;
        std::uint32_t mergeKey = 0;
        std::int32_t value = 0;
        DamageType type = DamageType::Normal;
        bool isCritical = false;
    };

    EnemyBodyMotionDriver& Motion();
    EnemyBodyEffectDriver& Effects();
    Routine StartMoveVisualNextFrame();
    void QueueDamageText(const DamageInfo& hit, std::int32_t amount);
    void FlushPendingDamageText();
    void ForgetHits();
    bool TryTakeHitPresentation();

    std::unique_ptr<EnemyBodyMotionDriver> motionDriver_;
    std::unique_ptr<EnemyBodyEffectDriver> effectDriver_;
    RoutineHandle startMoveRoutine_;
    std::optional<PendingDamageText> pendingDamageText_;
    std::int32_t lastHitPresentationFrame_ = -1;
    double lastHitPresentationTime_ = -10;
    bool isDamageTextFlushRegistered_ = false;
    bool isFrozen_ = false;
};

// Shows the traits that change the body itself: flight and anger.
class EnemyTagView : public Component {
public:
    static constexpr Color AngryBaseColor{1, 0.5450981f, 0.4039216f, 1};

    void HandleEnemyTraitChanged(std::string_view id, bool isApplied);
};

}  // namespace game
