/*
 * Takes a bullet's hit from the first contact to the committed damage. TryApplyHit rents a record,
 * fills it from the bullet, lets effects and rules change it and commits it; the two post-hit
 * methods then carry on with a record handed back to them. Records are pooled and stay rented
 * until the outermost batch ends, so pointers to them hold across nested hits. The staged rules
 * object is built anew for each stage, so what one stage leaves for the next must live outside it.
 * The remaining methods pass events on to the projectile service, the achievements or the log.
 */
#include "field/bullets/gameplay_bullet_hit_sink.h"

#include "combat/statuses/host_damage_commit.h"
#include "core/logging/game_log.h"
#include "engine/scene/world.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/explosion.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/bullets/staged_hit_rules.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "meta/achievement_events.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {
namespace {

// A bullet knocks each target back at most once in its life.
void TryApplyKnockbackOnce(BulletRuntime& bullet, EnemyBase* enemy, const BulletHitSinkRequest& request) {
    // Strength is compared with 0 only, so a negative one passes. Without a direction there is
    // nowhere to push.
    if (!enemy || bullet.Combat.ImpulseStrength == 0 || IsNearZero(request.DamageDirection)) return;
    EnemyMovementController* movement = enemy->MovementController();
    // Adding the id comes last because it uses up the target's one knockback. An immune enemy
    // isn't noted, so the same bullet can still push it later, once the immunity is gone.
    if (!movement || movement->IsKnockbackImmune() ||
        !bullet.KnockbackedTargetIds.Add(request.Target.EntityId))
        return;
    movement->ApplyKnockback(request.DamageDirection, NewMetaSkillRuntime::ModifyKnockbackStrength(
                                                          enemy, bullet.Combat.ImpulseStrength));
}

// Null while the relay is switched off: a pledged gene's glass lets shots pass as if it weren't there.
template <class Relay>
Relay* WorkingRelayOn(const LightCollider2D& collider) {
    // A relay that is found but disabled counts as none, and the caller goes on to the next kind.
    Relay* relay = collider.Object().TryGetAbove<Relay>();
    return relay && relay->IsActiveAndEnabled() ? relay : nullptr;
}

std::string_view NameOrNull(const SceneObject* object) {
    return object ? std::string_view(object->Name()) : "null";
}

}  // namespace

void GameplayBulletHitSink::EndBatch() {
    // Batches nest: after two begins the first end leaves the depth at 1 and keeps the records,
    // and the second brings it to 0 and frees them.
    if (--batchDepth_ > 0) return;
    // An end without a begin would leave -1 here, and the next batch would then close one level
    // off.
    batchDepth_ = 0;
    ReleasePendingDamageInfos();
}

void GameplayBulletHitSink::Dispose() {
    // Unlike the end of a batch, this destroys the records themselves, so references handed out
    // earlier are dead afterwards.
    pendingCount_ = 0;
    damageInfos_.clear();
    batchDepth_ = 0;
    services_ = nullptr;
}

DamageInfo& GameplayBulletHitSink::RentDamageInfo() {
    // Grows only when all records are rented: with 2 of 2 in use, a third is added and handed out.
    // The vector may move its pointers as it grows, but the records stay where they are, so
    // earlier references remain good.
    if (pendingCount_ == damageInfos_.size()) damageInfos_.push_back(std::make_unique<DamageInfo>());
    return *damageInfos_[pendingCount_++];
}

// Resets the rented records from the last to the first and keeps them for reuse. Resetting here is
// what lets RentDamageInfo hand one out without clearing it.
void GameplayBulletHitSink::ReleasePendingDamageInfos() {
    while (pendingCount_ > 0) damageInfos_[--pendingCount_]->Reset();
}

// True means that a relay has dealt with the bullet. The plate is asked first, then the focus
// lens, then the splitter, and the first that handles it ends the search. The event must have a
// collider, as it is used unchecked.
bool GameplayBulletHitSink::TryHandleSpecialCollision(BulletWorld& world, BulletRuntime& bullet,
                                                      const BulletHitEvent& hitEvent) {
    LightCollider2D& collider = *hitEvent.TargetCollider;
    if (auto* plate = WorkingRelayOn<ShadePlateCollisionRelay>(collider)) {
        const ShadePlateResult result =
            plate->TryHandleRuntimeBullet(bullet, hitEvent.Normal, hitEvent.ContactPoint);
        // Only a reflection marks the present frame on the bullet; other results that count as
        // handled leave the mark alone.
        if (result == ShadePlateResult::Reflected)
            bullet.Collision.ExternalCollisionSuppressFrame = collider.Clock().Frame();
        if (result != ShadePlateResult::NotHandled) return true;
    }
    if (auto* lens = WorkingRelayOn<FocusLensCollisionRelay>(collider);
        lens && lens->TryHandleRuntimeBullet(bullet, hitEvent.ContactPoint))
        return true;
    // The splitter is found by its own lookup, not by the helper used for the other two.
    SplitLensCollisionRelay* splitter = SplitLensCollisionRelay::ResolveForHit(&collider);
    return splitter && splitter->TryHandleRuntimeBullet(bullet, hitEvent.ContactPoint, world) !=
                           SplitLensResult::NotHandled;
}

// Null means that no damage was tried: the bullet deals none by area, or the target refused.
// Otherwise the record is good until the outermost batch ends.
DamageInfo* GameplayBulletHitSink::TryApplyHit(BulletWorld& world, const BulletHitSinkRequest& request) {
    BulletRuntime& bullet = *request.Bullet;
    const BulletResolvedTarget& target = request.Target;
    // The target is put on the bullet's ignore list before leaving, and no record is rented. A
    // direct hit is not stopped by the flag here.
    if (request.IsAreaHit && bullet.Combat.NoDamageApply) {
        BulletWorld::AddIgnoreTarget(bullet, target.EntityId);
        return nullptr;
    }
    // Null for a target that is no enemy. It still takes the damage, but staged rules and
    // knockback are left out.
    EnemyBase* enemy = target.HitObject->TryGet<EnemyBase>();
    const bool runsRules = services_ && enemy && bullet.HitRules.Count() > 0;

    // A pointer, because an attacking enemy may put another record in its place below.
    DamageInfo* damageInfo = &RentDamageInfo();
    FillBulletDamageInfo(*damageInfo, world, request);
    // Only the returned record counts from here on. The lookup on the source relies on this kind
    // being set just for bullets whose source object is an enemy.
    if (damageInfo->sourceKind == DamageSourceKind::EnemyAttack)
        damageInfo = &damageInfo->sourceObj->Get<EnemyBase>().ProcessCombatAttackBefore(*damageInfo);
    // Has to come before the hit effects further down, which may add stacks of their own and so
    // blur what the target had before the hit.
    if (runsRules) StagedHitRules(*services_, *this, bullet, *enemy, *damageInfo).NoteStacksBeforeHit();
    // A refusal ends the hit before any effect, rule or knockback. The rented record simply waits
    // for the end of the batch.
    if (!HostDamageCommit::BeforeDamage(target.Damageable, *damageInfo)) return nullptr;

    // These effects get the record itself, so a change to the damage reaches the commit.
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        if (auto* effect = bullet.Effects.SlotAt(i).beforeDamage) effect->BeforeDamage(bullet, *damageInfo);
    if (services_) {
        services_->ProjectileRuntime()->ApplyHitEffectSpecs(bullet, target.HitObject);
        services_->ProjectileRuntime()->ExecuteGuardProjectileBeforeDamage(bullet, enemy, *damageInfo);
    }
    // The last step that can change the record before it is committed; it sees what the effects
    // above have done.
    if (runsRules) StagedHitRules(*services_, *this, bullet, *enemy, *damageInfo).ApplyPreCriticalHitRules();

    const HostDamageResult result = HostDamageCommit::CommitDamage(target.Damageable, *damageInfo);
    // Doesn't ask for the result: a hit that committed nothing can still push.
    TryApplyKnockbackOnce(bullet, enemy, request);
    // What the enemies deal is none of the player's deeds.
    if (result.Committed && damageInfo->sourceKind != DamageSourceKind::EnemyAttack)
        AchievementEvents::TriggerBulletDamageDealt(result.ResolvedDamage);
    if (result.Killed) {
        // Raised before the notice goes out, so the first kill is reported as 1, not 0.
        ++bullet.Combat.KillCount;
        if (bullet.HasFlag(BulletFlags::Explosion))
            Explosion::NotifyExplosionKill(bullet.Refs.SourceTower.Get(), enemy, bullet.Combat.KillCount);
    }
    // Returned even if the commit reports that nothing was committed, so a record in hand is no
    // proof of damage.
    return damageInfo;
}

void GameplayBulletHitSink::FillBulletDamageInfo(DamageInfo& damageInfo, BulletWorld& world,
                                                 const BulletHitSinkRequest& request) {
    BulletRuntime& bullet = *request.Bullet;
    // Decided by what the source object carries, not by the side the bullet stands on. It steers
    // both the enemy's own attack step and the achievements.
    const bool isFromEnemy = bullet.Refs.SourceObject && bullet.Refs.SourceObject->TryGet<EnemyBase>();
    damageInfo.damage = bullet.Combat.Damage;
    // Only the odds and the factor are copied; whether the hit is critical isn't settled here.
    damageInfo.CriHitDamage = bullet.Combat.CritMultiplier;
    damageInfo.CriHitRate = bullet.Combat.CritRate;
    damageInfo.damageType = bullet.Combat.DamageType;
    damageInfo.dir = request.DamageDirection;
    damageInfo.sourceID = bullet.Refs.SourceID;
    damageInfo.sourceObj = bullet.SourceObjectOrTower();
    damageInfo.sourceTower = bullet.Refs.SourceTower;
    damageInfo.targetObj = request.Target.HitObject;
    damageInfo.hitPosition = request.HitPosition;
    damageInfo.sourceKind = isFromEnemy ? DamageSourceKind::EnemyAttack : DamageSourceKind::Bullet;
    // A bullet without a template counts as neither grounded nor at the ground.
    damageInfo.sourceBulletIsGrounded = bullet.Template && bullet.Template->isGroundedBullet;
    damageInfo.sourceBulletAtGround = bullet.Template && bullet.Template->atGround;
    damageInfo.sourceBulletFinalHit = request.IsFinalHit;
    damageInfo.sourceBulletPenetrationUsed = bullet.Combat.PenetrationUsed;
    damageInfo.sourceBulletPenetrationLimit = bullet.Combat.PenetrationLimit;
    // The record points at the live bullet, so later stages see its present state, while the
    // numbers copied above stay as they were at the hit.
    damageInfo.sourceRuntimeBullet = &bullet;
    damageInfo.sourceRuntimeWorld = &world;
    damageInfo.sourceRuntimeHitSink = this;
    damageInfo.executeRuntimeHitStages = true;
    damageInfo.lifeStealRecoveryMultiplier =
        BulletWorld::ResolveLifeStealRecoveryMultiplier(bullet.Combat.LifeStealRecoveryMultiplier);
}

void GameplayBulletHitSink::ApplyPostCriticalHitEffects(BulletRuntime* bullet, EnemyBase* enemy,
                                                        DamageInfo& damageInfo) {
    // Any of the three may be missing, and then the hit goes on without these effects.
    if (!bullet || !enemy || !services_) return;
    // Needs the critical state in the record to be settled, so it can't be called before that.
    services_->ProjectileRuntime()->ApplyPostCriticalHitEffectSpecs(*bullet, &enemy->Object(),
                                                                    damageInfo.isCrit);
    if (bullet->HitRules.Count() > 0)
        StagedHitRules(*services_, *this, *bullet, *enemy, damageInfo).ApplyPostCriticalHitRules();
}

void GameplayBulletHitSink::ApplyPostDamageHitRules(BulletRuntime* bullet, EnemyBase* enemy,
                                                    DamageInfo& damageInfo) {
    // The count of hit rules isn't asked here, so this stage is entered for a bullet without any
    // too.
    if (bullet && enemy && services_)
        StagedHitRules(*services_, *this, *bullet, *enemy, damageInfo).ApplyAfterDamageRules();
}

void GameplayBulletHitSink::ApplyProjectileHitLifecycle(BulletRuntime& bullet, const BulletHitContext& hit,
                                                        BulletWorld& world, bool damageRejected) {
    // The rejected flag is passed on as it is, leaving the service to tell a refused hit from a
    // real one.
    if (services_) services_->ProjectileRuntime()->ApplyHitLifecycleRules(bullet, hit, world, damageRejected);
}

void GameplayBulletHitSink::ApplyProjectileEndLifecycle(BulletRuntime& bullet, BulletEndReason reason,
                                                        SceneObject* targetObject, Vector3 endPosition,
                                                        BulletWorld& world) {
    if (services_)
        services_->ProjectileRuntime()->ApplyEndLifecycleRules(bullet, reason, targetObject, endPosition,
                                                               world);
}

void GameplayBulletHitSink::RegisterToxicAcidPool(BulletRuntime& bullet) {
    if (services_) services_->ProjectileRuntime()->RegisterToxicAcidPool(bullet);
}

void GameplayBulletHitSink::UnregisterToxicAcidPool(BulletRuntime& bullet) {
    if (services_) services_->ProjectileRuntime()->UnregisterToxicAcidPool(bullet);
}

void GameplayBulletHitSink::OnBulletSpawned(std::int32_t activeCount) {
    AchievementEvents::TriggerBulletCountChanged(activeCount);
}

void GameplayBulletHitSink::OnBulletRecycled(std::int32_t killCount, std::int32_t activeCount) {
    // A bullet without kills sends no kill event, but the changed number of active bullets is
    // reported either way.
    if (killCount > 0) AchievementEvents::TriggerBulletKillCount(killCount);
    AchievementEvents::TriggerBulletCountChanged(activeCount);
}

// A trace of the hot path: every enemy shot ends, each with another text.
void GameplayBulletHitSink::OnBulletEnding(BulletRuntime& bullet, BulletEndReason reason,
                                           SceneObject* targetObject, SceneObject* rawTargetObject,
                                           Vector3 endPosition) {
    // Tested before any text is built, so the formatting costs nothing while the log is off or for
    // bullets that are not monster projectiles.
    if (!GameLog::EnableCombatHotPathLogs || bullet.Identity.Kind != BulletKind::Projectile ||
        bullet.Refs.StandPoint != UnitStandPoint::Monster)
        return;
    const auto place = [](Vector2 at) { return Format("({0:F2}, {1:F2})", at.x, at.y); };
    // The reason is printed as its number in the enum. Target and raw target may be null and show
    // up as the word null.
    GameLog::Log(
        Format("[PrincessEnemyBulletIntercept] MarkPendingEnd：template={0} reason={1} target={2} "
               "rawTarget={3} endPos={4} bulletPos={5}",
               bullet.Template ? bullet.Template->AssetName() : "null", static_cast<std::int32_t>(reason),
               NameOrNull(targetObject), NameOrNull(rawTargetObject), place(endPosition.XY()),
               place(bullet.Motion.Position)));
}

}  // namespace game
