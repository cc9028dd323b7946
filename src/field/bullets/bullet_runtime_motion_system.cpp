/*
 * Advances a bullet by one frame: age, chase, movement, bounce, rotation, growth, effects and the
 * black hole drawn for it, in that order. UpdateBullet returns false for a bullet that is inactive
 * or whose life is over, and from then on only the time since its end is counted. A chase with a
 * living target steers the heading before the move; without one, a random countdown leads to a
 * physics search. The timer, miss count, angular velocity and resume delay in the bullet's motion
 * carry this from frame to frame.
 */
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/bullets/bullet_world_systems.h"
#include "field/bullets/perf_adapter.h"
#include "field/entities/damageable.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_queries.h"
#include "presentation/effects/blackhole_controller.h"

namespace game {
namespace {

constexpr float kDefaultRetargetDelayMax = 0.5f;
constexpr float kMaxRetargetDelayMax = 3;
// A chasing bullet turns at least so fast for each unit of its way, and reaches that rate within the ramp.
constexpr float kChaseTurnDegreesPerUnit = 30;
constexpr float kChaseTurnRampDistance = 1.8f;
// After passing through a target that lives on, it flies straight for so far.
constexpr float kStraightAfterPenetration = 4;
constexpr float kTinySpeed = 0.0001f;
constexpr float kDefaultVanishSeconds = 0.15f;

// Drops the resume delay too, so a straight stretch after a penetration ends when the target is
// lost.
void StopTurning(BulletMotion& motion) {
    motion.ChaseAngularVelocity = 0;
    motion.ChaseResumeDelay = 0;
}

// A damped spring on the heading. Near the target it stiffens, so that the bullet doesn't circle it.
void UpdateChaseDirection(BulletMotion& motion, Vector2 toTarget, float deltaTime) {
    if (deltaTime <= 0) return;
    // Only the rest of the frame steers: with a delay of 0.03 and a frame of 0.05, 0.02 is left
    // for turning.
    if (motion.ChaseResumeDelay > 0) {
        motion.ChaseAngularVelocity = 0;
        const float waited = std::min(motion.ChaseResumeDelay, deltaTime);
        motion.ChaseResumeDelay -= waited;
        deltaTime -= waited;
        if (deltaTime <= 0) return;
    }
    // The distance is a divisor further down, so a target at the bullet's own place must leave
    // here.
    if (IsNearZero(toTarget)) {
        motion.ChaseAngularVelocity = 0;
        return;
    }
    const float targetAngle = DirectionToDegrees(toTarget);
    // A bullet without a heading takes the target's angle as its own, which makes the difference
    // zero.
    const float currentAngle =
        IsNearZero(motion.Direction) ? targetAngle : DirectionToDegrees(motion.Direction);
    const float delta = DeltaAngle(currentAngle, targetAngle);
    // Move adds the acceleration before it steps, so the turn reckons with the coming speed too.
    const float speed = std::abs(motion.Speed + deltaTime * motion.Acceleration);
    const float closingRate = speed / toTarget.Length();
    // The second term allows a turning circle whose radius is half the distance, just enough to
    // meet a target straight to the side. It exceeds the 30 degrees per unit at distances below
    // about 3.8, whatever the speed.
    const float maxVelocity = std::max(kChaseTurnDegreesPerUnit * speed, 2 * closingRate * kRadiansToDegrees);
    // At speed 10 the plain limit is 300 degrees per second and this is about 1667 per second
    // squared, so the limit is reached in 0.18 seconds, or 1.8 units.
    const float maxAcceleration = kChaseTurnDegreesPerUnit * speed * speed / kChaseTurnRampDistance;
    const float stiffness = std::max(2 * motion.ChaseTurnRate, 4 * closingRate);

    // The limit may have shrunk since the last frame, as the bullet slowed or the target drew
    // away.
    const float before = Clamp(motion.ChaseAngularVelocity, -maxVelocity, maxVelocity);
    // The damping uses the new velocity, hence the division, which keeps long frames from
    // overshooting by damping. From rest, with 90 degrees to go, stiffness 10 and a frame of 0.02,
    // it gives 180 / 1.4, about 129; at speed 10 the acceleration then lets only about 33 through.
    const float sprung =
        (before + deltaTime * delta * stiffness * stiffness) / (1 + 2 * stiffness * deltaTime);
    motion.ChaseAngularVelocity =
        MoveTowards(before, Clamp(sprung, -maxVelocity, maxVelocity), deltaTime * maxAcceleration);
    float step = deltaTime * (before + motion.ChaseAngularVelocity) / 2;
    // A step that would reach or pass the target's angle lands on it and stops, so the heading
    // doesn't swing about it. A step the wrong way is left to the spring.
    if (step * delta >= 0 && std::abs(step) >= std::abs(delta)) {
        step = delta;
        motion.ChaseAngularVelocity = 0;
    }
    const float heading = (currentAngle + step) * kDegreesToRadians;
    motion.Direction = {exact::Cos(heading), exact::Sin(heading)};
}

// Each miss doubles the wait, so that bullets over an empty field search ever more rarely.
float SampleRetargetDelay(const BulletMotion& motion) {
    // With a base of 0.5 the range is 0 to 0.5 before a miss, then 0.5 to 1, 1 to 2, and from the
    // third miss 1.5 to 3, where the cap cuts 4 down. Starting from 0 spreads the searches of
    // bullets fired together.
    const float base = motion.DelayBeforeRetarget > 0 ? motion.DelayBeforeRetarget : kDefaultRetargetDelayMax;
    const float longest =
        std::min(base * static_cast<float>(1 << std::min(motion.RetargetMissCount, 3)), kMaxRetargetDelayMax);
    return Random::Shared().Range(motion.RetargetMissCount > 0 ? longest / 2 : 0.0f, longest);
}

// An area outlives its first frame, however long that is: else a hitch would cost an explosion its damage.
float AgeStep(const BulletRuntime& bullet, float deltaTime) {
    // With a life span of 0.1 and a first frame of 0.2, the age becomes 0.05 and the area stays
    // alive for this frame.
    const BulletMotion& motion = bullet.Motion;
    const bool wouldNeverPulse =
        bullet.Identity.Kind == BulletKind::Area && motion.Age == 0 && deltaTime >= motion.LifeSpan;
    return wouldNeverPulse ? motion.LifeSpan / 2 : deltaTime;
}

void Move(BulletMotion& motion, float deltaTime) {
    motion.PrevPosition = motion.Position;
    motion.Speed += motion.Acceleration * deltaTime;
    motion.Position += motion.Direction * motion.Speed * deltaTime;
    // Counts the way, not the displacement: a negative speed moves the bullet backwards, but the
    // distance still grows.
    motion.TraveledDistance += std::abs(motion.Speed) * deltaTime;
}

void BounceAtBoundary(BulletRuntime& bullet) {
    // The first handler that accepts the bounce settles it, and later effects aren't asked.
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        if (auto* handler = bullet.Effects.SlotAt(i).boundaryBounce;
            handler && handler->TryHandleBoundaryBounce(bullet))
            return;
}

void Turn(BulletRuntime& bullet, float deltaTime) {
    if (!bullet.HasFlag(BulletFlags::RotateToVelocity))
        bullet.Visual.Rotation += bullet.Motion.RotateSpeed * deltaTime;
    else if (!IsNearZero(bullet.Motion.Direction))
        bullet.Visual.Rotation = DirectionToDegrees(bullet.Motion.Direction);
}

void TickScaleGrowth(BulletRuntime& bullet, float deltaTime) {
    // All sizes are taken from the base values, never from the current ones, or the growth would
    // compound each frame. With a multiplier of 3 and half the duration gone, the factor is 2. The
    // z scale stays as it was.
    BulletScaleGrowthState& growth = bullet.ScaleGrowth;
    if (!growth.Active) return;
    growth.Elapsed += std::max(deltaTime, 0.0f);
    const float factor = Lerp(1, growth.MaxMultiplier, growth.Elapsed / growth.Duration);
    bullet.Visual.RootScale = {growth.BaseRootScale.XY() * factor, growth.BaseRootScale.z};
    if (bullet.Collision.ShapeType == LightColliderShapeType::Box)
        bullet.Collision.Size = growth.BaseSize * factor;
    else
        bullet.Collision.Radius = growth.BaseRadius * factor;
    bullet.Collision.Offset = growth.BaseOffset * factor;
}

Vector3 ResolveBlackholeWorldPosition(const BulletRuntime& bullet) {
    const BulletVisual& visual = bullet.Visual;
    // The offset is scaled first and then rotated, so the hole keeps its place on a bullet that
    // grows or turns.
    return bullet.WorldPosition() + Quaternion::FromZ(visual.Rotation) *
                                        (visual.BlackholeEffect.LocalPosition * ScaleOrOne(visual.RootScale));
}

float ResolveBlackholeRadius(const BulletVisual& visual, float otherwise) {
    // Without a set radius, the widest side counts, with or without the hole's own scale: a root
    // of 2 by 1 and a local scale of 0.5 give 2.
    if (visual.BlackholeEffect.Radius > 0) return visual.BlackholeEffect.Radius;
    const Vector2 root = ScaleOrOne(visual.RootScale).XY();
    const Vector2 scaled = root * ScaleOrOne(visual.BlackholeEffect.LocalScale).XY();
    const float widest =
        std::max({std::abs(root.x), std::abs(root.y), std::abs(scaled.x), std::abs(scaled.y)});
    return widest > 0 ? widest : otherwise;
}

float ComputeSingleBlackholeVanishFactor(const BulletRuntime& bullet) {
    const float configured = bullet.Visual.BlackholeEffect.VanishDuration;
    const float duration = configured > 0 ? configured : kDefaultVanishSeconds;
    // With the default of 0.15 and 0.05 elapsed, two thirds of the strength are left.
    return Clamp01((duration - bullet.Motion.PendingEndElapsed) / duration);
}

// A single black hole gains strength over its life, and fades after its end.
void TickBlackholeVisual(const BulletRuntime& bullet) {
    const BulletBlackholeEffectConfig& hole = bullet.Visual.BlackholeEffect;
    if (!bullet.Visual.HasBlackholeEffect || !hole.Enabled()) return;
    BlackholeController* controller = BlackholeController::TryGetExisting();
    if (!controller) return;
    const float radius = ResolveBlackholeRadius(bullet.Visual, controller->radius);
    // Written as a negation so that a radius that is not a number is turned away as well.
    if (!(radius > 0)) return;

    const Vector3 position = ResolveBlackholeWorldPosition(bullet);
    // A static hole keeps its configured strength, even while the bullet's end is pending.
    if (hole.Kind == BulletBlackholeEffectKind::StaticBlackhole) {
        controller->AddBlackhole(position, radius, hole.DistortStrength, hole.Falloff, hole.EdgeGlow);
    } else if (!bullet.Motion.PendingEnd) {
        const float progress =
            bullet.Motion.LifeSpan > 0 ? Clamp01(bullet.Motion.Age / bullet.Motion.LifeSpan) : 1;
        controller->AddBlackhole(position, radius, progress * controller->distortStrength,
                                 controller->falloff, controller->edgeGlow);
    } else if (const float left = ComputeSingleBlackholeVanishFactor(bullet); left > 0) {
        controller->AddBlackhole(position, radius, left * controller->distortStrength, controller->falloff,
                                 Lerp(1, controller->edgeGlow, left));
    }
}

}  // namespace

bool BulletRuntimeMotionSystem::UpdateBullet(BulletRuntime& bullet, float deltaTime) {
    if (!bullet.Active) return false;
    BulletMotion& motion = bullet.Motion;
    if (motion.PendingEnd) {
        TickBlackholeVisual(bullet);
        motion.PendingEndElapsed += deltaTime;
        return false;
    }
    motion.Age += AgeStep(bullet, deltaTime);
    if (motion.LifeSpan <= motion.Age || PerfAdapter::ShouldCull(bullet)) {
        // Ends before the move, so the bullet stays where the last frame left it. No target or
        // collider goes with this end.
        world.MarkPendingEnd(bullet, BulletEndReason::LifeExpired, nullptr, nullptr, bullet.WorldPosition());
        TickBlackholeVisual(bullet);
        return false;
    }
    UpdateChase(bullet, deltaTime);
    Move(motion, deltaTime);
    // After Move, so that a handler sees the new position, and before Turn, so that a changed
    // heading shows in the same frame.
    BounceAtBoundary(bullet);
    Turn(bullet, deltaTime);
    TickScaleGrowth(bullet, deltaTime);
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        if (auto* ticking = bullet.Effects.SlotAt(i).tick) ticking->OnTick(bullet, deltaTime, world);
    TickBlackholeVisual(bullet);
    return true;
}

void BulletRuntimeMotionSystem::UpdateChase(BulletRuntime& bullet, float deltaTime) {
    BulletMotion& motion = bullet.Motion;
    if (!bullet.HasFlag(BulletFlags::ChaseTarget)) {
        StopTurning(motion);
    } else if (const SceneObject* target = bullet.Refs.TargetObject.Get();
               targetResolver->IsAliveObject(target)) {
        // Reset while the target lives, so that losing it later starts with a short wait again.
        motion.RetargetTimer = 0;
        motion.RetargetMissCount = 0;
        UpdateChaseDirection(motion, target->Transform().Position().XY() - motion.Position, deltaTime);
    } else {
        StopTurning(motion);
        TickRetargetCountdown(bullet, deltaTime);
    }
}

void BulletRuntimeMotionSystem::TickRetargetCountdown(BulletRuntime& bullet, float deltaTime) {
    BulletMotion& motion = bullet.Motion;
    // A timer at zero means that no countdown runs, so a lost target first draws a wait. The
    // search comes in this same frame only if that wait is no longer than the frame.
    if (motion.RetargetTimer <= 0) motion.RetargetTimer = SampleRetargetDelay(motion);
    motion.RetargetTimer -= deltaTime;
    if (motion.RetargetTimer <= 0) Retarget(bullet);
}

void BulletRuntimeMotionSystem::Retarget(BulletRuntime& bullet) {
    BulletMotion& motion = bullet.Motion;
    // Without a potential target the physics query is spared, but it still counts as a miss.
    bullet.Refs.TargetObject = targetResolver->HasPotentialTarget(bullet) ? FindRetarget(bullet) : nullptr;
    bullet.Refs.TargetEntityId = bullet.Refs.TargetObject.Id();
    if (!bullet.Refs.TargetObject) {
        ++motion.RetargetMissCount;
        // Sampled after the count went up, so this wait is already the longer one.
        motion.RetargetTimer = SampleRetargetDelay(motion);
        return;
    }
    motion.RetargetTimer = 0;
    motion.RetargetMissCount = 0;
    targetResolver->OnBulletRetargeted(bullet);
}

// The first that the query lists, not the nearest.
SceneObject* BulletRuntimeMotionSystem::FindRetarget(BulletRuntime& bullet) {
    if (!physicsQueries || bullet.Motion.SearchRadius <= 0) return nullptr;
    physicsQueries->OverlapCircle(bullet.Motion.Position, bullet.Motion.SearchRadius,
                                  targetResolver->ResolveRetargetMask(bullet.Refs.StandPoint),
                                  retargetQueryResults_);
    for (const Ref<LightCollider2D>& collider : retargetQueryResults_) {
        BulletResolvedTarget target;
        if (targetResolver->TryResolveTarget(collider.Get(), target) &&
            !(target.Damageable && target.Damageable->IsDead()) &&
            targetResolver->CanDamageTarget(bullet, target))
            return target.HitObject;
    }
    return nullptr;
}

// Skips the countdown but not the penalty: with the misses reset, a failure here waits like a
// first miss.
void BulletRuntimeMotionSystem::RetargetImmediately(BulletRuntime& bullet) {
    StopTurning(bullet.Motion);
    bullet.Motion.RetargetTimer = 0;
    bullet.Motion.RetargetMissCount = 0;
    Retarget(bullet);
}

void BulletRuntimeMotionSystem::DelayChaseAfterPenetration(BulletMotion& motion) {
    const float speed = std::abs(motion.Speed);
    motion.ChaseAngularVelocity = 0;
    // Four units at speed 8 make half a second. A bullet that hardly moves gets no delay, since
    // the division would hold it back almost endlessly.
    motion.ChaseResumeDelay = speed > kTinySpeed ? kStraightAfterPenetration / speed : 0;
}

}  // namespace game
