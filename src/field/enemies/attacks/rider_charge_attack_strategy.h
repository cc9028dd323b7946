#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/tween/tween.h"
#include "field/enemies/attacks/enemy_attack_strategy.h"
#include "field/enemies/presentation/serialize_transform.h"

namespace game {

class EnemyBodyView;
class GridUnit;

// Once in its life the rider rears up, charges a tower or gene ahead of it and knocks it into the storage
// box. The charge is one sequence that moves the body; if that is broken off, the rider may try again.
class RiderChargeAttackStrategy : public EnemyAttackStrategy {
public:
    EnemyAttackType AttackType() const override { return EnemyAttackType::Charge; }
    bool RequiresDetector() const override { return false; }
    bool HasExclusiveAttackPriority() const override { return true; }
    bool IsExclusiveActionActive() const override { return riderIsCharging_; }
    void Init(EnemyBase& owner, EnemyAttackController& controller, DetectTargetCompBase* detector) override;
    void ResetRuntimeState() override;

protected:
    void HandleAttackLogic() override;

private:
    // How the body differs from its rest: factors of its scale, and degrees of tilt.
    struct Pose {
        Vector2 scale{1, 1};
        float tilt = 0;
    };
    // A stretch of the charge. The pose changes during its first `poseSeconds`.
    struct Leg {
        float seconds = 0;
        Vector2 from, to;
        float (*progress)(float) = nullptr;
        Pose fromPose, toPose;
        float poseSeconds = 0;
    };

    GridUnit* FindRiderChargeTarget() const;
    void ExecuteRiderCharge(GridUnit& target);
    void BeginCharge();
    void EndCharge();
    void RemoveRiderChargeImmunity();
    void RestoreRiderChargeVisual();
    Tween Travel(const Leg& leg);
    void ApplyRiderBodyPose(const Pose& pose) const;
    void HandleRiderChargeHit(GridUnit* target, Vector2 direction) const;

    bool riderHasCharged_ = false;
    bool riderIsCharging_ = false;
    Tween riderChargeSequence_;
    Ref<EnemyBodyView> riderBodyView_;
    SerializeTransform bodyBasePose_;
    EffectHandle riderChargeImmunityEffect_;
};

}  // namespace game
