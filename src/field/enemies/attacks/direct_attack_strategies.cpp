/*
 * Carries out three kinds of enemy attack: a strike on one victim, a shot or fan of bullets with
 * an empowered variant, and a blast that costs the enemy its life. Each sets isAttacking_ anew per
 * tick and drives attackTimer_, downward as a cool-down for strikes and shots, upward as the wait
 * before the fuse for the blast. Strikes and blasts pass a hit through the owner's
 * ProcessCombatAttackBefore and deal it at once, while shots hand their damage to bullets. A dealt
 * hit can end the attacker, so its state is asked again afterwards.
 */
#include "field/enemies/attacks/direct_attack_strategies.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/host_damage_commit.h"
#include "core/pools/object_pool.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_info.h"
#include "field/enemies/attacks/enemy_bullet_manager.h"
#include "field/enemies/attacks/wolf_sheep_targeting.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/obstacle_base.h"
#include "field/physics2d/light_physics_system.h"

#include <algorithm>

namespace game {
namespace {

constexpr float kBitePercentOfMaximumHealth = 5;
// Compared with a squared length, so it stands for 0.01 units.
constexpr float kLeastSquaredShotDistance = 1e-4f;
// Its radius is one unit, and it goes back to the pool by itself.
constexpr std::string_view kBlastPath = "Prefabs/Effect/BulletRuntime/FX_Bullet_Explosion";

void ShowBlast(Vector3 position, float radius) {
    const Ref<SceneObject> model = Load<SceneObject>(kBlastPath);
    if (SceneObject* blast = ObjectPool::Instance()->GetObject(model.Get(), position, {}, true))
        blast->Transform().SetLocalScale({radius, radius, 1});
}

}  // namespace

// ---- melee

void MeleeAttackStrategy::HandleAttackLogic() {
    isAttacking_ = false;
    if (!detector_) return;
    EnemyBase* sheep = TryGetSheepToBite();
    // The timer stands still while nobody is in reach: with 0.3 seconds left when the target goes,
    // 0.3 are left when the next one comes. The strike falls in a later tick than the one that
    // empties the timer, as this branch always returns.
    if (attackTimer_ > 0) {
        isAttacking_ = sheep || detector_->HasFoundedTargets();
        if (isAttacking_) attackTimer_ -= kStep;
        return;
    }
    if (!sheep && !TryGetDetectorTargets(targetBuffer_, 1)) return;
    if (sheep)
        Bite(*sheep);
    else
        LaunchAttack(*targetBuffer_.front());
    // The cool-down starts even if the target could not be damaged, but not after a strike that
    // has ended this attack.
    isAttacking_ = CanContinueAttackRuntime();
    if (isAttacking_) attackTimer_ = GetAttackInterval();
}

void MeleeAttackStrategy::LaunchAttack(SceneObject& target) {
    IDamageable* victim = detector_->TryGetTargetDamageable(&target);
    if (!victim) return;
    DamageInfo hit = CreateHit(target);
    owner_->ProcessCombatAttackBefore(hit);
    if (!CanContinueAttackRuntime() || !HostDamageCommit::CanReceiveDamage(victim)) return;
    HostDamageCommit::CommitDamage(victim, hit);
    if (CanContinueAttackRuntime()) NotifyAttackPerformed(&target, 1);
}

EnemyBase* MeleeAttackStrategy::TryGetSheepToBite() const {
    EnemyBase* sheep = WolfSheepTargeting::TryFindPrioritySheep(owner_.Get());
    return WolfSheepTargeting::IsInBiteRange(owner_.Get(), sheep) ? sheep : nullptr;
}

void MeleeAttackStrategy::Bite(EnemyBase& sheep) {
    DamageInfo bite = CreateHit(sheep.Object());
    bite.damage = sheep.CalculateDamageFromMaxHpPercent(kBitePercentOfMaximumHealth);
    bite.sourceID.clear();
    owner_->ProcessCombatAttackBefore(bite);
    if (!CanContinueAttackRuntime()) return;
    sheep.TakeCombatDamage(bite);
    if (CanContinueAttackRuntime()) NotifyAttackPerformed(&sheep.Object(), 1);
}

// ---- shots

SceneObject* RangedAttackStrategy::TryGetCurrentTarget() const {
    if (targetBuffer_.empty() || !detector_ || !detector_->IsActiveAndEnabled()) return nullptr;
    SceneObject* target = targetBuffer_.front().Get();
    return detector_->ContainsTarget(target) ? target : nullptr;
}

void RangedAttackStrategy::HandleAttackLogic() {
    // During the cool-down the enemy keeps its target and searches again only when that one is
    // lost. Once the timer has run out it searches afresh, so each shot can go to a new target.
    SceneObject* target = attackTimer_ > 0 ? TryGetCurrentTarget() : nullptr;
    if (!target && TryGetDetectorTargets(targetBuffer_, 1)) target = targetBuffer_.front().Get();
    isAttacking_ = target != nullptr;
    if (!target) return;
    if (EnemyMovementController* movement = owner_->MovementController())
        movement->UpdateAttackFacing(target->Transform().Position());
    if (attackTimer_ > 0) {
        attackTimer_ -= kStep;
    } else if (CanLaunchAttack()) {
        LaunchAttack(*target);
        isAttacking_ = CanContinueAttackRuntime();
        if (isAttacking_) attackTimer_ = GetAttackInterval();
    }
}

void RangedAttackStrategy::LaunchAttack(SceneObject& target) {
    const EnemyDataSO& data = Data();
    const Ref<SceneObject> prefab = data.GetProjectilePrefab(AttackType());
    // This return and the one below come before TakeShotExtras, so no empowered charge is spent on
    // a shot that is not fired.
    if (!prefab)
        return GameLog::ErrorOnce("RangedAttackStrategy: BulletPrefab not found! Check EnemyDataSO.");
    EnemyBulletManager* bullets = EnemyBulletManager::Instance();
    if (!bullets) return;

    BulletInfo info;
    info.damage = GetAttackDamage();
    info.standPoint = UnitStandPoint::Monster;
    info.sourceObj = owner_->Object();
    info.sourceID = data.ID;
    info.speed = data.GetProjectileSpeed(AttackType());
    Vector3 muzzle;
    if (!owner_->ViewController() || !owner_->ViewController()->TryGetRangedBulletSpawnPosition(muzzle))
        muzzle = owner_->Transform().Position();
    const Vector2 toTarget = (target.Transform().Position() - muzzle).XY();
    // A target on top of the muzzle gives no usable direction, so the shot then goes along
    // positive x.
    const Vector2 aim =
        toTarget.SquaredLength() > kLeastSquaredShotDistance ? toTarget.Normalized() : Vector2{1, 0};

    const ShotExtras extras = TakeShotExtras();
    const float spread = data.GetProjectileSpreadAngle(AttackType());
    const std::int32_t count = spread > 0 ? data.GetProjectileCount(AttackType()) : 1;
    // A bullet hurts an obstacle only when that is its target.
    SceneObject* sideTarget = target.TryGet<ObstacleBase>() ? &target : nullptr;
    for (std::int32_t i = 0; i < count; ++i) {
        // Three bullets at a spread of 10 degrees fly at -10, 0 and 10, and the middle one, with 2
        // * 1 + 1 == 3, is the centre. Four fly at -15, -5, 5 and 15 without a centre. The centre
        // uses aim unrotated and alone carries the disable duration.
        const bool isCentre = 2 * i + 1 == count;
        const float degrees = (static_cast<float>(i) - static_cast<float>(count - 1) / 2) * spread;
        const Vector2 direction = isCentre ? aim : (Quaternion::FromZ(degrees) * aim).XY();
        bullets->SpawnBullet(prefab.Get(), muzzle, info, isCentre ? &target : sideTarget, direction,
                             extras.sprite, isCentre ? extras.disableDuration : 0);
    }
    NotifyAttackPerformed(&target, count);
}

bool DisableProjectileAttackStrategy::IsEmpoweredReady() const {
    return owner_ && owner_->Data() && empoweredTimer_ >= Data().DisableProjectileInterval;
}

// Without a weapon there is no glow to wait for.
bool DisableProjectileAttackStrategy::CanLaunchAttack() {
    const EnemyViewController* view = owner_->ViewController();
    const bool mustGlowFirst = IsEmpoweredReady() && view && view->WeaponView();
    const bool isGlowing = mustGlowFirst && view->IsEmpoweredGlowFullyVisible();
    // A single tick without full glow starts the count again. HandleAttackLogic asks only with a
    // target and an expired cool-down, so glow at other times adds nothing.
    empoweredAttackWindupTimer_ = isGlowing ? empoweredAttackWindupTimer_ + kStep : 0;
    return !mustGlowFirst || empoweredAttackWindupTimer_ >= EmpoweredAttackWindupAfterGlowDuration;
}

RangedAttackStrategy::ShotExtras DisableProjectileAttackStrategy::TakeShotExtras() {
    if (!IsEmpoweredReady()) return {.sprite = Data().DisableProjectileBulletSprite.Get()};
    empoweredTimer_ = empoweredAttackWindupTimer_ = 0;
    return {.sprite = Data().DisableProjectileEmpoweredBulletSprite.Get(),
            .disableDuration = Data().DisableProjectileDuration};
}

void DisableProjectileAttackStrategy::ResetRuntimeState() {
    RangedAttackStrategy::ResetRuntimeState();
    empoweredAttackWindupTimer_ = 0;
}

void DisableProjectileAttackStrategy::ResetLifecycleState() {
    ResetRuntimeState();
    empoweredTimer_ = 0;
}

// ---- suicide

void SuicideAttackStrategy::ResetRuntimeState() {
    EnemyAttackStrategy::ResetRuntimeState();
    isExploding_ = false;
    explodeCountdown_ = explodeDuration_ = 0;
}

float SuicideAttackStrategy::GetDetectorRange() const {
    return Data().SuicideTriggerRange > 0 ? Data().SuicideTriggerRange
                                          : EnemyAttackStrategy::GetDetectorRange();
}

void SuicideAttackStrategy::HandleAttackLogic() {
    isAttacking_ = isExploding_ || (detector_ && detector_->HasFoundedTargets());
    if (isExploding_) {
        explodeCountdown_ -= kStep;
    } else {
        // Counts up while a target is near and drops to zero when none is: at an interval of 1
        // second, a target that leaves after 0.9 makes the next approach start from zero.
        attackTimer_ = isAttacking_ ? attackTimer_ + kStep : 0;
        if (!isAttacking_ || attackTimer_ < GetAttackInterval()) return;
        attackTimer_ = 0;
        isExploding_ = true;
        // The duration keeps the starting value while the countdown falls. A delay of zero
        // explodes in this same tick.
        explodeCountdown_ = explodeDuration_ = Data().SuicideExplodeDelay;
    }
    if (explodeCountdown_ <= 0) ExplodeNow();
}

void SuicideAttackStrategy::CollectExplosionTargets(TargetList& targets) const {
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics) return;
    const LayerMask layers(IUnit::GetIUnitOppositeLayer(owner_->StandPoint()).bits |
                           LayerMask{Layers::kObstacle}.bits);
    ScratchList<Ref<LightCollider2D>> colliders;
    physics->Queries().OverlapCircle(owner_->Transform().Position().XY(), Data().SuicideAttackRange, layers,
                                     *colliders);
    for (const Ref<LightCollider2D>& collider : colliders) {
        // Colliders may sit on objects below their unit, so each is led up to it, and the search
        // below keeps a unit with several colliders from being hit twice. What belongs to no unit
        // counts as its own object.
        const auto* unit = dynamic_cast<const Component*>(collider->Object().TryGetAbove<IUnit>());
        SceneObject* target = unit ? &unit->Object() : &collider->Object();
        if (!DetectTargetCompBase::IsGhosted(target) &&
            std::find(targets.begin(), targets.end(), target) == targets.end())
            targets.emplace_back(target);
    }
}

// The blast reaches everybody, even when the thorns of its first victim kill the enemy.
void SuicideAttackStrategy::ExplodeNow() {
    // Remembers this life before any damage is dealt, so that the check after the loop can tell
    // whether the enemy died meanwhile.
    const EnemyLife life(owner_.Get());
    // Read before the first hit, so each victim starts from the same value even if the enemy dies
    // midway.
    const std::int32_t damage = GetAttackDamage();
    ScratchList<Ref<SceneObject>> targets;
    CollectExplosionTargets(*targets);
    ShowBlast(owner_->Transform().Position(), Data().SuicideAttackRange);
    SceneObject* primaryTarget = nullptr;
    std::int32_t count = 0;
    for (const Ref<SceneObject>& target : targets) {
        IDamageable* victim = target ? target->TryGet<IDamageable>() : nullptr;
        if (!victim) continue;
        DamageInfo hit = CreateHit(*target);
        hit.damage = damage;
        owner_->ProcessCombatAttackBefore(hit);
        // Multiplied after the owner's processing, so the factor applies to its result too: 20
        // becomes 100 against an obstacle.
        if (target->TryGet<ObstacleBase>())
            hit.damage = DamageIntMath::Multiply(hit.damage, ObstacleDamageMultiplier);
        if (count++ == 0) primaryTarget = target.Get();
        HostDamageCommit::CommitDamage(victim, hit);
    }
    // An enemy that died in the loop must neither report an attack nor die a second time.
    if (!life.IsCurrent()) return;
    if (count > 0) NotifyAttackPerformed(primaryTarget, count);
    // The fuse is cleared before the death, so whatever Dead sets off finds no explosion running.
    ResetRuntimeState();
    owner_->Dead(Data().ID);
}

}  // namespace game
