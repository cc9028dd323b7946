/*
 * Turns contacts between bullets and colliders into hits, by two paths. A single hit event goes
 * through ResolveHit to a direct receiver, a special collision or a resolved target, and there it
 * may use up penetration or end the bullet. An area bullet queries its overlap on a timer and
 * resolves what it finds as one batch. Both paths share the bullet's list of targets hit in this
 * frame, and the target paths share the helpers that apply a hit and run its effects. Sinks and
 * effects may end the bullet, so its flight is checked again after such calls.
 */
#include "engine/scene/object.h"
#include "field/bullets/bullet_world_systems.h"
#include "field/entities/damageable.h"
#include "field/physics2d/light_collider.h"

namespace game {
namespace {

// Empties the list at the first hit of a frame instead of touching every bullet in every frame.
// With LastHitFrame 7, a hit in frame 8 clears the list and stores 8; a second hit in frame 8
// returns early and keeps it.
void BeginHitFrame(BulletRuntime& bullet) {
    const std::int32_t frame = CurrentFrame();
    // A derived bullet dates its first hits one frame ahead; they hold in the frame of its birth too.
    if (bullet.Collision.LastHitFrame >= frame) return;
    BulletWorld::ClearFrameHitTargets(bullet);
    bullet.Collision.LastHitFrame = frame;
}

// A bullet hits one target at most once in a frame, however many colliders that has.
bool IsFirstHitOfFrame(BulletRuntime& bullet, std::int32_t entityId) {
    // Must come before the add, or ids left from an earlier frame would refuse a target that may
    // be hit again.
    BeginHitFrame(bullet);
    return BulletWorld::AddFrameHitTarget(bullet, entityId);
}

// A negative limit never runs out. With a limit of 2 the hits find 0, 1 and 2 used, so the third
// is final; with a limit of 0 the first is.
bool IsFinalHit(const BulletCombat& combat) {
    return combat.PenetrationLimit >= 0 && combat.PenetrationUsed >= combat.PenetrationLimit;
}

// A bullet without a direction, such as a standing area, pushes away from its own position
// instead.
Vector2 HitDirection(const BulletRuntime& bullet, const SceneObject& target) {
    const BulletMotion& motion = bullet.Motion;
    return (IsNearZero(motion.Direction) ? target.Transform().Position().XY() - motion.Position
                                         : motion.Direction)
        .Normalized();
}

Vector3 ResolveHitPosition(const SceneObject& hitObject, const BulletHitEvent& hitEvent) {
    return hitEvent.HasContactPoint ? Vector3(hitEvent.ContactPoint) : hitObject.Transform().Position();
}

// Through the first effect that resolves hits itself, else through the sink. False when the hit is refused.
bool ApplyHit(BulletWorld& world, IBulletHitSink& sink, BulletRuntime& bullet,
              const BulletResolvedTarget& target, BulletHitContext& hit, bool isAreaHit) {
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        if (auto* handler = bullet.Effects.SlotAt(i).validatedHit)
            return handler->ResolveValidatedHit(bullet, hit, world);
    // The result stays in the context, where the lifecycle and the effects can read it; null means
    // refused.
    hit.DamageInfo = sink.TryApplyHit(world, {&bullet, target, hit.TargetCollider, hit.HitPosition,
                                              hit.BulletDirection, hit.IsFinalHit, isAreaHit});
    return hit.DamageInfo != nullptr;
}

// False when an effect has ended the bullet.
bool RunHitEffects(BulletWorld& world, BulletRuntime& bullet, const BulletHitContext& hit) {
    // Recorded before the loop, so that the hit counts even if its first effect ends the bullet.
    world.RecordResolvedHit(bullet.HitRules.Count(), bullet.Effects.Count(), hit.IsFinalHit);
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i) {
        // ApplyHit has given the hit to the first effect with such a slot; the others of that kind
        // are passed over as well.
        if (bullet.Effects.SlotAt(i).validatedHit) continue;
        bullet.Effects.Item(i).OnHit(bullet, hit, world);
        if (!bullet.IsFlying()) return false;
    }
    return true;
}

// The frame's list is cleared by the first hit of a later frame, so a rule for the whole flight
// needs the ignore list.
void RememberIfOnlyOnce(BulletRuntime& bullet, std::int32_t entityId) {
    if (bullet.HasFlag(BulletFlags::DamageEachTargetOnlyOnce)) BulletWorld::AddIgnoreTarget(bullet, entityId);
}

}  // namespace

void BulletRuntimeHitResolver::ResolveHit(const BulletHitEvent& hitEvent) {
    LightCollider2D* collider = hitEvent.TargetCollider.Get();
    if (!hitEvent.Bullet || !collider) return;
    BulletRuntime& bullet = *hitEvent.Bullet;
    // Suppression holds for the one frame stored, and needs no reset afterwards.
    if (!bullet.IsFlying() || bullet.Collision.ExternalCollisionSuppressFrame == CurrentFrame()) return;

    if (bullet.DirectHitReceiver) {
        ResolveDirectHit(bullet, hitEvent);
    } else if (!hitSink->TryHandleSpecialCollision(world, bullet, hitEvent)) {
        BulletResolvedTarget target;
        // The frame check stands last because it writes to the list: a target refused by the
        // checks before it must not be recorded.
        if (!targetResolver->TryResolveTarget(collider, target) ||
            !targetResolver->CanDamageTarget(bullet, target) || !IsFirstHitOfFrame(bullet, target.EntityId))
            return;
        ResolveTargetHit(bullet, target,
                         {target.HitObject, collider, ResolveHitPosition(*target.HitObject, hitEvent),
                          HitDirection(bullet, *target.HitObject), IsFinalHit(bullet.Combat)});
    }
    if (bullet.Active) visualSink.SyncBullet(bullet);
}

void BulletRuntimeHitResolver::ResolveTargetHit(BulletRuntime& bullet, const BulletResolvedTarget& target,
                                                BulletHitContext hit) {
    // Plays before the hit is applied, so a refused hit shows its impact too.
    visualSink.PlayImpact(bullet, hit);
    if (!ApplyHit(world, *hitSink, bullet, target, hit, false)) {
        // A refused hit runs no effects and uses no penetration. The bullet flies on unless the
        // final boom was triggered.
        hitSink->ApplyProjectileHitLifecycle(bullet, hit, world, true);
        if (bullet.Combat.FinalBoomTriggered)
            EndByFinalHit(bullet, hit, {hit.HitPosition.XY(), bullet.Visual.WorldZ});
        return;
    }
    if (!bullet.IsFlying()) return;
    // A shield stops also what would have gone on.
    hit.IsFinalHit |= bullet.Combat.FinalBoomTriggered;
    hitSink->ApplyProjectileHitLifecycle(bullet, hit, world, false);
    if (!RunHitEffects(world, bullet, hit)) return;

    RememberIfOnlyOnce(bullet, target.EntityId);
    // The hit may have won it a bounce, and with that one target more.
    if (hit.IsFinalHit && (bullet.Combat.FinalBoomTriggered || IsFinalHit(bullet.Combat))) {
        EndByFinalHit(bullet, hit, {hit.HitPosition.XY(), bullet.Visual.WorldZ});
        return;
    }
    // Counted only when the bullet goes on. If an effect raises the limit from 2 to 3 with 2 used,
    // the bullet passes, 3 are used, and the next hit is final again.
    ++bullet.Combat.PenetrationUsed;
    world.OnBulletPenetrated(bullet, !targetResolver->IsAliveObject(target.HitObject) ||
                                         (target.Damageable && target.Damageable->IsDead()));
}

// Here the receiver finds the target and takes the hit, so neither the target resolver nor the
// sink nor the hit effects run. Targets are known by the object's instance id, not by an entity
// id.
void BulletRuntimeHitResolver::ResolveDirectHit(BulletRuntime& bullet, const BulletHitEvent& hitEvent) {
    LightCollider2D& collider = *hitEvent.TargetCollider;
    SceneObject* target = bullet.DirectHitReceiver->TryResolveTarget(bullet, collider);
    if (!target || bullet.IgnoreTargetIdSet.Contains(target->InstanceId()) ||
        !IsFirstHitOfFrame(bullet, target->InstanceId()))
        return;
    const Vector3 position = ResolveHitPosition(*target, hitEvent);
    // A refusal leaves no impact and no penetration used, but the target stays in the frame's list
    // and isn't tried again in this frame.
    if (!bullet.DirectHitReceiver->OnHit(bullet, *target, position) || !bullet.IsFlying()) return;

    const BulletHitContext hit{target, &collider, position, bullet.Motion.Direction,
                               IsFinalHit(bullet.Combat)};
    world.RecordResolvedHit(0, 0, hit.IsFinalHit);
    visualSink.PlayImpact(bullet, hit);
    RememberIfOnlyOnce(bullet, target->InstanceId());
    if (hit.IsFinalHit)
        EndByFinalHit(bullet, hit, position);
    else
        ++bullet.Combat.PenetrationUsed;
}

void BulletRuntimeHitResolver::EndByFinalHit(BulletRuntime& bullet, const BulletHitContext& hit,
                                             Vector3 endPosition) {
    bullet.Combat.FinalBoomTriggered = true;
    world.MarkPendingEnd(bullet, BulletEndReason::FinalHit, hit.TargetObject, &hit.TargetCollider->Object(),
                         endPosition);
}

void BulletAreaDamageSystem::TickAreaDamage(BulletRuntime& bullet, float deltaTime) {
    // An area without an interval works in every frame, but not while time stands still.
    if (bullet.Identity.Kind != BulletKind::Area || deltaTime <= 0 || !physicsQueries) return;
    BulletCollisionState& collision = bullet.Collision;
    if (collision.TickInterval > 0) {
        // One pulse at most per frame, and the overshoot isn't carried over: with an interval of
        // 0.5 and frames of 0.2 the timer runs 0.3, 0.1, -0.1, so pulses come every 0.6.
        collision.TickTimer -= deltaTime;
        if (collision.TickTimer > 0) return;
        collision.TickTimer = collision.TickInterval;
    }
    QueryBulletOverlap(*physicsQueries, bullet, bullet.Motion.Position, areaQueryResults_);
    // Done once for the whole pulse, since ResolveAreaHit adds to the list directly.
    BeginHitFrame(bullet);
    visualSink.PlayAreaPulse(bullet);
    world.RunHitBatch([&] {
        for (const Ref<LightCollider2D>& collider : areaQueryResults_)
            world.Isolate([&] { ResolveAreaHit(bullet, collider.Get()); });
    });
}

// An area's hits play no impact and never end it. Only those of a wave, which is the shot itself, set off
// what shots do at their first hit: pools and bursts would give birth to others without end.
void BulletAreaDamageSystem::ResolveAreaHit(BulletRuntime& bullet, LightCollider2D* collider) {
    BulletResolvedTarget target;
    // Flight is checked for each collider, because a hit earlier in the batch may have ended the
    // bullet.
    if (!bullet.IsFlying() || !targetResolver->TryResolveTarget(collider, target) ||
        !targetResolver->CanDamageTarget(bullet, target) ||
        !BulletWorld::AddFrameHitTarget(bullet, target.EntityId))
        return;
    if (bullet.HasFlag(BulletFlags::DamageEachTargetOnlyOnce) &&
        bullet.IgnoreTargetIdSet.Contains(target.EntityId))
        return;

    BulletHitContext hit{target.HitObject, collider, target.HitObject->Transform().Position(),
                         HitDirection(bullet, *target.HitObject)};
    const bool isAccepted = ApplyHit(world, *hitSink, bullet, target, hit, true);
    if (bullet.IsFlying() && bullet.HasFlag(BulletFlags::CountsAsDirectWeaponHit))
        hitSink->ApplyProjectileHitLifecycle(bullet, hit, world, !isAccepted);
    // A refused hit isn't remembered, so a later pulse may try the same target again.
    if (isAccepted && bullet.IsFlying() && RunHitEffects(world, bullet, hit))
        RememberIfOnlyOnce(bullet, target.EntityId);
}

}  // namespace game
