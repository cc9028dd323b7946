#pragma once

#include "core/vocabulary/unit_property.h"
#include "engine/base/event.h"
#include "field/entities/attack_solver.h"
#include "field/entities/attack_wait.h"
#include "field/entities/detect_target_comp_base.h"

namespace game {

class TowerBase;

// The firing loop of a tower: it waits, picks targets, books a shot against the clip and reloads. It sits on
// a child of the tower, beside the target detector.
//
// Its timer counts shots, not seconds: see AttackWait.
class TowerAttackSolverBase : public Component, public IAttackSolver {
public:
    Ref<TowerBase> parentTower;
    Ref<DetectTargetCompBase> TargetDetector;
    // While this is set, locked targets are kept as long as they last.
    bool DisableAutoDetectTarget = false;
    // The targets of the next attack.
    TargetList lockedTargets;

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

    // One step of the timer, with a shot when it has run out.
    virtual void HandleAttack();
    void ExecuteAttack() override {}

    // ---- the tower's numbers, read each time

    float AttackSpeed() const;
    std::int32_t ClipCapacity() const;
    float LoadDuration() const;
    std::int32_t AttackTargetNum() const;
    bool UsesChargingLoadOnlyTiming() const;
    // Timer units a second.
    float ResolveAttackTimerRate() const;
    // The timer's value at which a load is done.
    float ResolveLoadCompletionThreshold() const { return UsesChargingLoadOnlyTiming() ? 0 : 1; }
    float ResolveLoadDurationSeconds(float loadDuration) const;
    // What a load that began now would add to the timer.
    float ResolveCurrentLoadTimer() const;

    // ---- loading

    std::int32_t RemainingAmmo() const { return remainingAmmo_; }
    bool IsLoading() const;
    // In seconds.
    float RemainingLoadDuration() const;
    // It never leaves less than a tenth of a second.
    void AccelerateLoad(float seconds);
    void CompleteLoad();
    // The same from a neighbor. What the running load has no room for counts for the next one: guns that load
    // equally long fall into step, and would never find each other loading. Neighbors together give a part of
    // each load only.
    void ReceiveCharge(float seconds);

    // ---- targets

    SceneObject* ManualLockedTarget() const { return manualLockedTarget_.Get(); }
    void SetManualLockedTarget(SceneObject* target) { manualLockedTarget_ = target; }
    // True when the target locked by hand decides this attack, even if that leaves nothing to shoot at.
    bool RefreshManualAttackTarget();
    void CleanupLockedTargets();
    // Those whom the shot that has just left will kill are no targets until it has arrived: one that follows
    // at once would pass over their bodies.
    void LeaveDoomedTargets();
    bool IfHaveValidTarget();
    bool IfTargetValid(const SceneObject* target) const;
    bool IsTargetInAttackRange(const SceneObject* target) const;
    float GetDetectRange() const;

    // ---- following the tower

    void RefreshRuntimeState();
    void RefreshTargetStandPoint(UnitStandPoint ownerStandPoint);
    void RefreshAttackRange(float newValue);
    // A running load keeps the share that it has done.
    void RefreshLoadDuration(float newValue);
    // Calls of these two nest.
    void SuppressAutomaticAttacks();
    void RestoreAutomaticAttacks();
    bool AutomaticAttackEnabled() const { return automaticAttackSuppressionCount_ == 0; }

private:
    void FindParts();
    bool IsOnField() const;
    void OnTowerInit();
    void OnTowerPropertyChanged(EUnitProperty property, float value);
    void BindRuntimeEvents();
    void UnbindRuntimeEvents();
    void AcquireTargets();
    void FindTargets();
    void BookShot();

    Ref<SceneObject> manualLockedTarget_;
    SubscriptionBag runtimeEvents_;
    TargetList doomedTargets_;
    double doomedUntil_ = 0;
    AttackWait wait_;
    // The part of the timer that the running load set; 0 after a shot that didn't empty the clip.
    float activeLoadTimer_ = 0;
    // In seconds: what neighbors have given to the running load, and what is left over for the next one.
    float receivedCharge_ = 0, spareCharge_ = 0;
    std::int32_t remainingAmmo_ = 0;
    std::int32_t automaticAttackSuppressionCount_ = 0;
    // The range as it was measured at that count of the detector's moves; no count means never.
    mutable float cachedRange_ = 0;
    mutable std::int64_t cachedRangeMoveCount_ = -1;
    bool runtimeEventsBound_ = false;
    bool ammoInitialized_ = false;
};

}  // namespace game
