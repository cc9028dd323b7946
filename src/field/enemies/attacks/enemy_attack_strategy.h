#pragma once

#include "core/vocabulary/enemy_kinds.h"
#include "field/entities/detect_target_comp_base.h"

namespace game {

class EnemyAttackController;
class EnemyBase;
class EnemyDataSO;
struct DamageInfo;

// One way of attacking. Its controller makes it once and initialises it for each life of the enemy.
class EnemyAttackStrategy {
public:
    virtual ~EnemyAttackStrategy() = default;

    virtual EnemyAttackType AttackType() const = 0;
    virtual bool RequiresDetector() const { return true; }
    virtual bool CanAttackBlockingObstacles() const { return false; }
    // While the exclusive action of such a strategy is active, the enemy stands and its other attacks rest.
    virtual bool HasExclusiveAttackPriority() const { return false; }
    virtual bool IsExclusiveActionActive() const { return false; }
    virtual bool BlocksMovement() const { return isAttacking_; }
    bool IsAttacking() const { return isAttacking_; }
    DetectTargetCompBase* Detector() const { return detector_.Get(); }

    virtual void Init(EnemyBase& owner, EnemyAttackController& controller, DetectTargetCompBase* detector);
    void UpdateAttack();
    // Runs also while the enemy is frozen or suppressed.
    virtual void UpdatePassiveState() {}
    void SuspendForExclusiveAction() { isAttacking_ = false; }
    // Breaks off what is under way.
    virtual void ResetRuntimeState();
    // Also forgets what a suppression leaves alone.
    virtual void ResetLifecycleState() { ResetRuntimeState(); }

    void ConfigureDetector();
    // Obstacles are sensed only while one blocks the way.
    void RefreshObstacleDetection();
    // Null when there is none.
    virtual SceneObject* TryGetAimTarget();

    static void SetDetectorActive(DetectTargetCompBase& detector, bool isActive);

protected:
    static constexpr auto kStep = static_cast<float>(FrameClock::kFixedStep);

    virtual void HandleAttackLogic() = 0;
    virtual float GetDetectorRange() const;

    // False once the enemy has died or left the field.
    bool CanContinueAttackRuntime() const;
    const EnemyDataSO& Data() const;
    float GetAttackValue() const;
    // Rounded half to even.
    std::int32_t GetAttackDamage() const;
    float GetAttackInterval() const;
    // A decoy puppet that taunts from within the detector comes first.
    bool TryGetDetectorTargets(TargetList& targets, std::int32_t maxAttackTargetNum);
    // A hit of this enemy on the target, before any listener has seen it.
    DamageInfo CreateHit(SceneObject& target) const;
    void NotifyAttackPerformed(SceneObject* primaryTarget, std::int32_t targetCount) const;

    Ref<EnemyBase> owner_;
    Ref<EnemyAttackController> attackController_;
    Ref<DetectTargetCompBase> detector_;
    // A cool-down or a charge-up, in seconds.
    float attackTimer_ = 0;
    TargetList targetBuffer_;
    bool isAttacking_ = false;

private:
    Ref<LightCollider2D> detectorCollider_;
    // Kept here, so that a tick needn't look at the collider.
    bool sensesObstacles_ = false;
};

}  // namespace game
