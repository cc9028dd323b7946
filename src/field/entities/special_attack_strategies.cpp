/*
 * Provides two ways of altering a tower's attack. The first replaces bullets with motionless area
 * waves: ExecuteAttack checks tower, range and target, then SpawnWave fills one reused bullet info
 * and spawns from it, once per wave. Because the calls in between may end the strategy's validity,
 * IsCurrent is asked again after them. The second wraps another strategy and counts its attacks,
 * passing them on until the count runs out and then running the wrapped strategy once with a
 * different bullet and stronger modifiers.
 */
#include "field/entities/special_attack_strategies.h"

#include "combat/statuses/projectile_status_service.h"
#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "field/bullets/bullet_effect_manager.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"

namespace game {

namespace {

constexpr float kWaveFreezeMassFactor = 2;
constexpr std::int32_t kUnlimitedPenetration = -1;
constexpr float kReinforcedAttackShare = 1;
constexpr float kReinforcedImpulse = 2;

}  // namespace

// The tower's combat entity is remembered as it is now, and IsCurrent later compares against it. A
// negative freeze duration becomes 0, which means no freeze. The tint effect is made once and
// handed to every wave.
ForceWaveAttackSolver::ForceWaveAttackSolver(TowerBase* tower, TowerAttackSolver_Bullet* solver,
                                             SceneObject* bulletTemplate, float freezeDuration,
                                             std::optional<Color> visualTint,
                                             std::optional<Color> visualRippleTint)
    : tower_(tower),
      solver_(solver),
      bulletPrefab_(bulletTemplate),
      freezeDuration_(std::max(0.0f, freezeDuration)),
      entity_(tower ? tower->CombatEntity() : EntityHandle()) {
    if (visualTint || visualRippleTint)
        visualEffects_.push_back(
            std::make_shared<BulletVisualEffectTintRuntimeEffect>(visualTint, visualRippleTint));
}

// The handle comparison matters when the tower object lives on but has been given another entity:
// this strategy then stops attacking.
bool ForceWaveAttackSolver::IsCurrent() const {
    return !released_ && tower_ && entity_.IsValid() && tower_->CombatEntity() == entity_;
}

SceneObject* ForceWaveAttackSolver::ResolvePrimaryTarget() const {
    if (!solver_) return nullptr;
    for (const Ref<SceneObject>& target : solver_->lockedTargets)
        if (target && target->IsActive()) return target.Get();
    return nullptr;
}

void ForceWaveAttackSolver::ExecuteAttack() {
    if (!IsCurrent() || tower_->IsDead() || !tower_->UnitState() || !bulletPrefab_) return;
    const float range = tower_->ReadPropertyValue(EUnitProperty::AttackRange);
    const Ref<SceneObject> target = ResolvePrimaryTarget();
    // A target also proves that solver_ is set, since ResolvePrimaryTarget gives null without it;
    // the lines below rely on that.
    if (range <= 0 || !target) return;
    // A further bullet is a further wave.
    const std::int64_t count =
        ToInt32(tower_->ReadPropertyValue(EUnitProperty::BulletNum)) + solver_->AdditionalProjectileCount();
    // At least one wave goes out even if the count is 0 or less; a BulletNum of 2 with 1
    // additional projectile gives three. The check before each wave ends the loop if the previous
    // one led to a release.
    for (std::int64_t i = 0; i < std::max<std::int64_t>(1, count) && IsCurrent(); ++i)
        SpawnWave(range, target.Get());
}

void ForceWaveAttackSolver::SpawnWave(float range, SceneObject* target) {
    solver_->FillExternalAttackBulletInfo(reusableBulletInfo_);
    if (!IsCurrent()) return;
    // Must follow the fill, which would otherwise be free to overwrite both values. Speed 0 and
    // the zero direction below keep the wave where it spawns.
    reusableBulletInfo_.speed = 0;
    reusableBulletInfo_.PenetrationNum = kUnlimitedPenetration;

    AreaBulletSpawn wave;
    // The solver may name no spawn position; the wave then starts at the tower's own.
    wave.position = solver_->TryGetExternalAttackSpawnPosition().value_or(tower_->Transform().Position());
    if (freezeDuration_ > 0) {
        tower_->ProjectileStatuses()->TryAppendProjectileFrozen(wave.extraHitEffectSpecs, tower_.Get(),
                                                                &tower_->Object(), freezeDuration_,
                                                                kWaveFreezeMassFactor, false);
        if (!IsCurrent()) return;
    }
    wave.objectTemplate = bulletPrefab_.Get();
    wave.info = &reusableBulletInfo_;
    wave.useProvidedBulletInfoDirectly = true;
    wave.sourceObject = &tower_->Object();
    wave.sourceTower = tower_.Get();
    wave.targetObject = target;
    wave.scale = range;
    wave.extraRuntimeEffects = visualEffects_;
    wave.directionOverride = Vector2::Zero();
    wave.treatLifeExpiredAsFinalHit = true;
    wave.countsAsDirectWeaponHit = true;
    if (!BulletRuntimeSpawnUtility::SpawnAreaBullet(wave))
        GameLog::LogWarning("正式战斗 力波范围攻击未能执行。");
}

// Setting the flag makes IsCurrent false, which also stops an ExecuteAttack that is still in its
// loop. The source references are let go with it.
void ForceWaveAttackSolver::Release() {
    released_ = true;
    reusableBulletInfo_.sourceID.clear();
    reusableBulletInfo_.sourceObj = nullptr;
    visualEffects_.clear();
}

// The counter is initialised from interval_, so interval_ must stay declared before it in the
// class. A negative interval counts as 0, which reinforces every attack.
IceColumnAttackDecorator::IceColumnAttackDecorator(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver,
                                                   std::int32_t interval,
                                                   SceneObject* reinforcedBulletTemplate)
    : AttackDecorator(std::move(wrapped), solver),
      interval_(std::max(0, interval)),
      remainingNormalAttacks_(interval_),
      reinforcedBulletPrefab_(reinforcedBulletTemplate) {}

// The new decorator starts a full interval again; the attacks already counted are not carried
// over.
AttackSolverPtr IceColumnAttackDecorator::Rebuild(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver) {
    return std::make_shared<IceColumnAttackDecorator>(std::move(wrapped), solver, interval_,
                                                      reinforcedBulletPrefab_.Get());
}

void IceColumnAttackDecorator::ExecuteAttack() {
    if (!_wrapped) return;
    // With an interval of 2, attacks 1 and 2 pass through and attack 3 is reinforced. If the
    // bullet or tower is missing, the count still falls and rests at 0, so the first attack after
    // they are back is the reinforced one.
    if (remainingNormalAttacks_ > 0 || !reinforcedBulletPrefab_ || !_solver || !_solver->parentTower) {
        remainingNormalAttacks_ = std::max(0, remainingNormalAttacks_ - 1);
        return _wrapped->ExecuteAttack();
    }
    // Reset before the attack runs, so an attack triggered from within it already counts towards
    // the next interval.
    remainingNormalAttacks_ = interval_;
    _solver->ExecuteWithShotModifiers(*_wrapped, kReinforcedAttackShare, kReinforcedImpulse,
                                      reinforcedBulletPrefab_.Get());
}

}  // namespace game
