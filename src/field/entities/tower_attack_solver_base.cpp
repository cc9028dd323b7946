/*
 * Runs a tower's automatic fire: waiting, loading, choosing targets and shooting. Each update
 * drops stale targets, then HandleAttack advances the wait, acquires targets, books the shot and
 * calls ExecuteAttack. The wait is counted in units that pass at the rate of the attack speed, so
 * the loading methods convert between those units and seconds. Range and load duration follow the
 * tower through property events; while these are unbound nothing is heard, and RefreshRuntimeState
 * reads both values afresh before binding again.
 */
#include "field/entities/tower_attack_solver_base.h"

#include "combat/unit_state/state/unit_state.h"
#include "core/helpers/game_utils.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_info.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "field/physics2d/light_physics_system.h"
#include "player/weapon_base.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(TowerAttackSolverBase);

namespace {

// Speeding a load up never makes the wait shorter than this.
constexpr float kShortestLoadSeconds = 0.1f;
// Limits how many targets one call of LeaveDoomedTargets looks over, not the length of
// doomedTargets_, which can grow over several calls.
constexpr std::int32_t kMostDoomed = 32;

}  // namespace

// ---- following the tower

void TowerAttackSolverBase::FindParts() {
    // Only empty references are filled, so this can be called from every entry point and keeps
    // parts that were already set.
    if (!parentTower) parentTower = Object().TryGetAbove<TowerBase>();
    if (!TargetDetector) TargetDetector = TryGet<DetectTargetCompBase>();
}

void TowerAttackSolverBase::OnCreate() {
    FindParts();
    GameUtils::EnsureValid(parentTower);
    if (parentTower) RefreshTargetStandPoint(parentTower->StandPoint());
}

void TowerAttackSolverBase::OnEnable() {
    FindParts();
    if (!parentTower) return;
    parentTower->OnUnitInit.Add(this, &TowerAttackSolverBase::OnTowerInit);
    RefreshRuntimeState();
}

// Takes back both the init subscription made in OnEnable and the events bound by
// RefreshRuntimeState.
void TowerAttackSolverBase::OnDisable() {
    if (parentTower) parentTower->OnUnitInit.Remove(this, &TowerAttackSolverBase::OnTowerInit);
    UnbindRuntimeEvents();
}

bool TowerAttackSolverBase::IsOnField() const {
    return parentTower && parentTower->UnitState() && parentTower->UnitState()->IsActiveFieldHost();
}

// Starts the tower's attack state over. Clearing ammoInitialized_ is what makes the refresh below
// fill the clip.
void TowerAttackSolverBase::OnTowerInit() {
    if (!IsOnField()) return;
    wait_ = {};
    activeLoadTimer_ = receivedCharge_ = spareCharge_ = 0;
    ammoInitialized_ = false;
    lockedTargets.clear();
    RefreshRuntimeState();
}

void TowerAttackSolverBase::RefreshRuntimeState() {
    FindParts();
    if (!IsOnField()) return;
    // The clip is filled only the first time after an init, so disabling and enabling the solver
    // does not hand out free ammunition.
    if (!std::exchange(ammoInitialized_, true)) remainingAmmo_ = ClipCapacity();
    RefreshAttackRange(parentTower->ReadPropertyValue(EUnitProperty::AttackRange));
    RefreshLoadDuration(LoadDuration());
    if (IsActiveAndEnabled() && AutomaticAttackEnabled()) BindRuntimeEvents();
}

void TowerAttackSolverBase::BindRuntimeEvents() {
    // RefreshRuntimeState can run many times; the flag prevents a second set of subscriptions.
    if (std::exchange(runtimeEventsBound_, true)) return;
    const auto showRange = [this](bool isVisible) {
        if (TargetDetector) TargetDetector->SetSignerVisible(isVisible);
    };
    runtimeEvents_ += parentTower->OnMouseEnterEvent.Subscribe(this, [showRange] { showRange(true); });
    runtimeEvents_ += parentTower->OnMouseExitEvent.Subscribe(this, [showRange] { showRange(false); });
    runtimeEvents_ +=
        parentTower->UnitPropertyChanged.Subscribe(this, &TowerAttackSolverBase::OnTowerPropertyChanged);
}

void TowerAttackSolverBase::UnbindRuntimeEvents() {
    // Nobody will hear the pointer leave.
    if (runtimeEventsBound_ && TargetDetector && TargetDetector->IsLive())
        TargetDetector->SetSignerVisible(false);
    runtimeEvents_.Clear();
    runtimeEventsBound_ = false;
}

void TowerAttackSolverBase::OnTowerPropertyChanged(EUnitProperty property, float value) {
    if (property == EUnitProperty::LoadDuration) RefreshLoadDuration(value);
    if (property == EUnitProperty::AttackRange) RefreshAttackRange(value);
}

// The detector is told its owner's side and looks for targets on the opposite one.
void TowerAttackSolverBase::RefreshTargetStandPoint(UnitStandPoint ownerStandPoint) {
    FindParts();
    if (!TargetDetector) return;
    TargetDetector->SetOwnerStandPoint(ownerStandPoint);
    TargetDetector->SetTargetStandPoint(GameUtils::GetOppsiteStandPoint(ownerStandPoint));
}

void TowerAttackSolverBase::RefreshAttackRange(float newValue) {
    // Drops the cached range, so that the next GetDetectRange measures the collider again.
    cachedRangeMoveCount_ = -1;
    if (!TargetDetector) return;
    engine::Transform& detector = TargetDetector->Transform();
    // Set from the plain range rather than multiplied onto the old scale, so the factor for a held
    // weapon below does not pile up over repeated calls.
    detector.SetLocalScale(Vector3::One() * newValue);
    LightCollider2D* collider = TargetDetector->DetectColl2d();
    if (!collider) return;
    // A tower in the princess's hands shoots from its muzzle, and reaches that much further.
    const bool isHeld = parentTower && SurvivorWeaponSlot::IsHeld(&parentTower->Object());
    if (const auto* view = isHeld ? parentTower->TryGet<SurvivorHeldWeaponView>() : nullptr) {
        // GetDetectRange has to see the plain scale set above; the factor is worked out from that
        // range and the weapon's padding.
        const float factor =
            SurvivorHeldWeaponView::ResolveAttackRangeScale(GetDetectRange(), view->AttackRangePadding());
        detector.SetLocalScale(detector.LocalScale() * factor);
    }
    collider->RefreshWorldShape();
    LightPhysicsSystem::MarkColliderShapeDirty(collider);
}

void TowerAttackSolverBase::SuppressAutomaticAttacks() {
    // Suppressions are counted: two callers need two restores before automatic fire resumes, and
    // only the first unbinds the events.
    if (++automaticAttackSuppressionCount_ == 1) UnbindRuntimeEvents();
}

void TowerAttackSolverBase::RestoreAutomaticAttacks() {
    // A restore without a matching suppression is ignored, so the count cannot go below 0.
    if (automaticAttackSuppressionCount_ > 0 && --automaticAttackSuppressionCount_ == 0 &&
        IsActiveAndEnabled())
        RefreshRuntimeState();
}

// ---- the tower's numbers

float TowerAttackSolverBase::AttackSpeed() const {
    return parentTower ? parentTower->ReadPropertyValue(EUnitProperty::AttackSpeed) : 0;
}

std::int32_t TowerAttackSolverBase::ClipCapacity() const {
    return parentTower ? RoundToInt(parentTower->ReadPropertyValue(EUnitProperty::ClipCapacity)) : 0;
}

float TowerAttackSolverBase::LoadDuration() const {
    return parentTower ? parentTower->ReadPropertyValue(EUnitProperty::LoadDuration) : 0;
}

std::int32_t TowerAttackSolverBase::AttackTargetNum() const {
    return parentTower ? RoundToInt(parentTower->ReadPropertyValue(EUnitProperty::TargetNumToAttack)) : 0;
}

bool TowerAttackSolverBase::UsesChargingLoadOnlyTiming() const {
    return parentTower && parentTower->IsCharging();
}

// Units of wait that pass per second. A negative speed gives 0 here, while HandleAttack skips the
// wait for it altogether.
float TowerAttackSolverBase::ResolveAttackTimerRate() const {
    return std::max(0.0f, AttackSpeed());
}

float TowerAttackSolverBase::ResolveLoadDurationSeconds(float loadDuration) const {
    return UsesChargingLoadOnlyTiming() ? TowerStatLimits::ClampChargeDuration(loadDuration)
                                        : std::max(0.0f, loadDuration);
}

// Multiplying by the rate cancels the attack speed: 3 seconds of loading at speed 2 give 6 units,
// which pass at 2 per second and so still last 3 seconds.
float TowerAttackSolverBase::ResolveCurrentLoadTimer() const {
    return ResolveLoadDurationSeconds(LoadDuration()) * ResolveAttackTimerRate();
}

// ---- the loop

void TowerAttackSolverBase::OnUpdate() {
    if (!parentTower || !parentTower->UnitState() || parentTower->IsDead() ||
        automaticAttackSuppressionCount_ > 0)
        return;
    CleanupLockedTargets();
    HandleAttack();
}

void TowerAttackSolverBase::HandleAttack() {
    if (!parentTower || !parentTower->UnitState()) return;
    // These checks come before the wait is advanced, so it stands still during a restore or while
    // the tower is mortgaged.
    const auto* saves = SaveManager::TryGetExisting();
    if ((saves && saves->IsGameplayRestoreBlocked()) ||
        parentTower->UnitState()->HasPendingResourceRestore() || parentTower->IsMortgaged())
        return;
    // A negative speed knows no wait.
    const float speed = AttackSpeed();
    if (speed >= 0 && !wait_.Advance(speed * Clock().Delta())) return;
    AcquireTargets();
    if (!IfHaveValidTarget()) return wait_.StayReady();
    // Booked before the attack, so that anything the attack does to the load meets the new wait.
    // Without a valid target this is not reached, and no ammunition is spent.
    BookShot();
    ExecuteAttack();
}

void TowerAttackSolverBase::AcquireTargets() {
    if (RefreshManualAttackTarget()) return;
    // Automatic detection may be switched off only while a locked target remains; once the list is
    // empty it comes back.
    if (lockedTargets.empty()) DisableAutoDetectTarget = false;
    if (!DisableAutoDetectTarget && TargetDetector) FindTargets();
}

void TowerAttackSolverBase::FindTargets() {
    if (Clock().Time() >= doomedUntil_) doomedTargets_.clear();
    const std::size_t wanted = static_cast<std::size_t>(std::max(0, AttackTargetNum()));
    // Asks for as many extra targets as are doomed, so enough can remain after the filter. With 2
    // wanted and 3 doomed it asks for 5, removes the doomed ones and cuts the rest to 2.
    TargetDetector->GetSortedFirstTarget(
        lockedTargets, AttackTargetNum() + static_cast<std::int32_t>(doomedTargets_.size()));
    if (doomedTargets_.empty()) return;
    std::erase_if(lockedTargets, [this](const Ref<SceneObject>& target) {
        return std::ranges::count(doomedTargets_, target) > 0;
    });
    if (lockedTargets.size() > wanted) lockedTargets.resize(wanted);
}

void TowerAttackSolverBase::BookShot() {
    // The last round takes the other branch: a clip of 3 counts 3, 2, 1 over three shots, and the
    // third refills it and starts the load. A capacity of 1 or less loads after each shot.
    if (remainingAmmo_ >= 2) {
        --remainingAmmo_;
        activeLoadTimer_ = 0;
        wait_.Begin(1);
    } else {
        remainingAmmo_ = ClipCapacity();
        activeLoadTimer_ = ResolveCurrentLoadTimer();
        wait_.Begin(ResolveLoadCompletionThreshold() + activeLoadTimer_);
        receivedCharge_ = 0;
        // Needs the new load to be running already. The spare charge is zeroed first because
        // ReceiveCharge puts back whatever it cannot use, which would otherwise be counted twice.
        ReceiveCharge(std::exchange(spareCharge_, 0.0f));
    }
}

// ---- loading

bool TowerAttackSolverBase::IsLoading() const {
    // The part of the wait up to the threshold comes after the load and does not count as loading.
    return activeLoadTimer_ > 0 && wait_.left > ResolveLoadCompletionThreshold();
}

float TowerAttackSolverBase::RemainingLoadDuration() const {
    const float rate = IsLoading() ? ResolveAttackTimerRate() : 0;
    return rate > 0 ? (wait_.left - ResolveLoadCompletionThreshold()) / rate : 0;
}

void TowerAttackSolverBase::AccelerateLoad(float seconds) {
    const float rate = seconds > 0 && IsLoading() ? ResolveAttackTimerRate() : 0;
    if (rate <= 0) return;
    const float threshold = ResolveLoadCompletionThreshold();
    const float left = wait_.left - threshold, least = kShortestLoadSeconds * rate;
    if (left <= least) return;
    // At rate 2 with 6 units left, 1 second of help leaves 4. Help of 5 seconds stops at 0.2
    // units, which is 0.1 seconds. A load already at or below that floor has returned above, so it
    // is never lengthened.
    wait_.left = threshold + std::max(least, left - rate * seconds);
    if (GameLog::EnableCombatHotPathLogs)
        GameLog::LogFormat("AccelerateLoad: seconds={0}, new attackTimer={1}", seconds, wait_.left);
}

// Gives the running load as much of the charge as the cap per load allows, and keeps the rest for
// the next one. When nothing is loading, all of it goes to the spare, which has the same cap.
void TowerAttackSolverBase::ReceiveCharge(float seconds) {
    if (seconds <= 0) return;
    const float most = TowerStatLimits::MostChargeFromNeighbors * ResolveLoadDurationSeconds(LoadDuration());
    const float before = RemainingLoadDuration();
    AccelerateLoad(std::min(seconds, most - receivedCharge_));
    // AccelerateLoad may use less than it is offered, or nothing, so the amount taken is measured
    // from the remaining time before and after.
    const float taken = before - RemainingLoadDuration();
    receivedCharge_ += taken;
    spareCharge_ = std::min(spareCharge_ + seconds - taken, most);
}

void TowerAttackSolverBase::CompleteLoad() {
    if (IsLoading()) wait_.left = ResolveLoadCompletionThreshold();
}

void TowerAttackSolverBase::RefreshLoadDuration(float newValue) {
    if (!IsLoading()) return;
    const float threshold = ResolveLoadCompletionThreshold();
    // Keeps the share still to be loaded: with 3 of 6 units left, a new total of 2 units leaves 1.
    // IsLoading has made sure that the divisor is above 0.
    const float shareLeft = Clamp01((wait_.left - threshold) / activeLoadTimer_);
    activeLoadTimer_ = ResolveLoadDurationSeconds(newValue) * ResolveAttackTimerRate();
    wait_.left = threshold + shareLeft * activeLoadTimer_;
}

// ---- targets

bool TowerAttackSolverBase::RefreshManualAttackTarget() {
    SceneObject* target = manualLockedTarget_.Get();
    if (!target) return false;
    lockedTargets.clear();
    if (!WeaponBase::IsValidAttackTarget(target)) {
        manualLockedTarget_ = nullptr;
        DisableAutoDetectTarget = false;
        return false;
    }
    // A chosen target that is merely out of range stays chosen. The nearest living enemy stands in
    // for it, if that one is in range.
    if (!IfTargetValid(target)) target = TargetDetector ? TargetDetector->GetNearestLivingEnemy() : nullptr;
    if (IfTargetValid(target)) lockedTargets.emplace_back(target);
    return true;
}

// Marks enemies that the current shot should kill on its way, so that FindTargets passes them over
// until it has arrived. A shot without speed has no arrival time and marks nothing.
void TowerAttackSolverBase::LeaveDoomedTargets() {
    constexpr double kMarginSeconds = 0.1;
    if (!parentTower || !TargetDetector) return;
    const BulletInfo shot = parentTower->GetBulletInfo();
    if (shot.speed <= 0) return;
    const Vector2 from = Transform().Position().XY();
    const auto isInItsWay = [&](Vector2 place) {
        constexpr float kHalfWidth = 0.5f;
        return std::ranges::any_of(lockedTargets, [&](const Ref<SceneObject>& target) {
            const Vector2 way =
                target ? (target->Transform().Position().XY() - from).Normalized() : Vector2();
            // The way has length 1, so the dot product tells whether the place lies ahead, and the
            // cross product is its distance from the line of fire. A missing target gives a zero
            // vector, which matches nothing.
            return Dot(way, place - from) > 0 && std::abs(Cross(way, place - from)) < kHalfWidth;
        });
    };
    // It may pass through whom it hits, to those behind.
    for (const Ref<SceneObject>& target : TargetDetector->GetTargets(kMostDoomed)) {
        const EnemyBase* enemy = target ? target->TryGet<EnemyBase>() : nullptr;
        const Vector2 place = enemy ? target->Transform().Position().XY() : Vector2();
        if (!enemy || enemy->Health() > shot.damage || !isInItsWay(place)) continue;
        doomedTargets_.push_back(target);
        // An enemy 6 units away and a speed of 12 give 0.5 seconds plus the margin, 0.6 in all.
        // The latest arrival counts for the whole list, which FindTargets clears at once.
        doomedUntil_ =
            std::max(doomedUntil_, Clock().Time() + Distance(from, place) / shot.speed + kMarginSeconds);
    }
}

void TowerAttackSolverBase::CleanupLockedTargets() {
    std::erase_if(lockedTargets,
                  [this](const Ref<SceneObject>& target) { return !IfTargetValid(target.Get()); });
}

bool TowerAttackSolverBase::IfHaveValidTarget() {
    // Repeated after the update's own cleanup because AcquireTargets may have filled the list
    // since.
    CleanupLockedTargets();
    return !lockedTargets.empty();
}

bool TowerAttackSolverBase::IfTargetValid(const SceneObject* target) const {
    return target && target->IsActiveSelf() && IsTargetInAttackRange(target);
}

bool TowerAttackSolverBase::IsTargetInAttackRange(const SceneObject* target) const {
    if (!target) return false;
    // Without a detector or collider there is no range to test against, and every target counts as
    // within reach.
    if (!TargetDetector || !TargetDetector->DetectColl2d()) return true;
    const float range = GetDetectRange();
    // Measured between the two positions, so the target's own size does not extend the reach.
    // Comparing squares saves the root.
    return (target->Transform().Position() - Transform().Position()).SquaredLength() <= range * range;
}

float TowerAttackSolverBase::GetDetectRange() const {
    LightCollider2D* collider = TargetDetector ? TargetDetector->DetectColl2d() : nullptr;
    if (!collider) return 0;
    // The collider is measured again only when its transform's move count has changed or
    // RefreshAttackRange has set the stored count to -1.
    if (cachedRangeMoveCount_ != collider->Transform().MoveCount()) {
        collider->RefreshWorldShape();
        cachedRange_ = collider->WorldBounds().Extents().x;
        cachedRangeMoveCount_ = collider->Transform().MoveCount();
    }
    return cachedRange_;
}

}  // namespace game
