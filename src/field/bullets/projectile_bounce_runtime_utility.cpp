/*
 * Turns projectiles around at the edges of the view or at a surface, and settles what a bounce
 * costs and changes. For a bounce off an enemy, TryReflectRuntime asks the bullet's own handlers
 * first, and otherwise takes one bounce from the budgets among its effects, places the bullet off
 * the surface and applies the bounce effects. Areas are turned away at these entry points.
 */
#include "field/bullets/projectile_bounce_runtime_utility.h"

#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "combat/session/session_screen_bounds_cache.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_world_systems.h"
#include "field/bullets/enemy_projectile_bounce_rules.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

// Triangle modifiers run before the others, whatever their order in the list, and the refraction
// damage comes last, on the bullet as they have left it.
void ProjectileBounceRuntimeUtility::ApplyRuntimeBounceEffects(BulletRuntime& bullet) {
    ApplyRuntimeBounceLifeSpan(bullet);
    ApplyRuntimeBounceModifiers(bullet, true);
    ApplyRuntimeBounceModifiers(bullet, false);
    SkillBondCombatEffects::ApplyEndlessRefractionDamage(bullet);
}

// Leaves out the modifiers that aren't for triangle damage; otherwise the same steps in the same
// order.
void ProjectileBounceRuntimeUtility::ApplyRuntimeRulerBounceEffects(BulletRuntime& bullet) {
    ApplyRuntimeBounceLifeSpan(bullet);
    ApplyRuntimeBounceModifiers(bullet, true);
    SkillBondCombatEffects::ApplyEndlessRefractionDamage(bullet);
}

void ProjectileBounceRuntimeUtility::ApplyRuntimeBounceModifiers(BulletRuntime& bullet, bool triangleOnly) {
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        if (auto* modifier = bullet.Effects.As<GeneBounceModifierRuntimeEffect>(i);
            modifier && modifier->IsTriangleDamage() == triangleOnly)
            modifier->OnBounce(bullet);
}

namespace bounce {
namespace {

// Turns only a bullet that is still heading outwards. One past the edge but already flying back is
// left alone, or it would flip again on the next check and stick there. With a max of 10, position
// 10.5 and direction 0.6 become 9.5 and -0.6.
bool ReflectAxis(float& position, float& direction, float min, float max) {
    const bool isPastMax = position >= max && direction > 0;
    if (!isPastMax && !(position <= min && direction < 0)) return false;
    position = 2 * (isPastMax ? max : min) - position;
    direction = -direction;
    return true;
}

}  // namespace

Vector2 DirectionOrRight(Vector2 direction) {
    return IsUsable(direction) ? direction.Normalized() : Vector2{1, 0};
}

// The normal must have length 1. Direction (1, -1) on normal (0, 1) gives (1, 1) before it is
// normalized. If the result isn't usable, the bullet goes straight back.
Vector2 Reflect(Vector2 direction, Vector2 normal) {
    const Vector2 mirrored = direction - normal * (2 * Dot(direction, normal));
    return (IsUsable(mirrored) ? mirrored : -direction).Normalized();
}

// A box counts as a circle of half its longer side, whatever its rotation: 2 by 1 gives 1.
float CollisionRadius(const BulletRuntime& bullet) {
    const BulletCollisionState& shape = bullet.Collision;
    return shape.ShapeType == LightColliderShapeType::Box ? std::max(shape.Size.x, shape.Size.y) / 2
                                                          : std::max(0.0f, shape.Radius);
}

float EstimatePadding(const BulletRuntime& bullet) {
    return CollisionRadius(bullet) + ProjectileBounceRuntimeUtility::DefaultPadding;
}

// The padding shrinks the bounds, so that the bullet's rim and not its center turns at the edge.
// Bounds of 0 to 10 with padding 1 turn a bullet at 9.4 back to 8.6. In a corner both axes turn at
// once.
std::optional<Course> TryReflectInsideBounds(Course course, Vector2 min, Vector2 max, float padding) {
    auto& [position, direction] = course;
    direction = DirectionOrRight(direction);
    min += Vector2{padding, padding};
    max -= Vector2{padding, padding};
    const bool hasTurnedX = ReflectAxis(position.x, direction.x, min.x, max.x);
    const bool hasTurnedY = ReflectAxis(position.y, direction.y, min.y, max.y);
    if (!hasTurnedX && !hasTurnedY) return std::nullopt;
    // Mirroring a far overshoot can land beyond the opposite edge: with limits 1 and 9, position
    // 20 becomes -2 and is clamped to 1.
    return Course{{Clamp(position.x, min.x, max.x), Clamp(position.y, min.y, max.y)}, direction};
}

std::optional<Course> TryReflectAtViewEdge(const BulletRuntime& bullet,
                                           SessionScreenBoundsCache* boundsCache) {
    SessionScreenBoundsCache forThisCall;
    Vector2 min, max;
    const BulletMotion& motion = bullet.Motion;
    // A bullet that hasn't yet flown the distance to its target passes the edge unturned.
    if (bullet.Identity.Kind != BulletKind::Projectile || motion.TraveledDistance < motion.DistanceToTarget ||
        !(boundsCache ? *boundsCache : forThisCall).TryGet(min, max))
        return std::nullopt;
    const float padding = EstimatePadding(bullet);
    // If the previous position would be turned as well, the bullet was already outside, and only
    // its direction changes. With a limit of 9, a bullet that went from 15 to 16 stays at 16 and
    // flies back, where mirroring would put it at 2.
    std::optional<Course> course =
        TryReflectInsideBounds({motion.Position, motion.Direction}, min, max, padding);
    // Mirrored at an edge that lies well behind it, it would jump over all that is in between.
    if (course && TryReflectInsideBounds({motion.PrevPosition, motion.Direction}, min, max, padding))
        course->position = motion.Position;
    return course;
}

// The larger chance counts, not the sum: 20 and 30 percent give 30. No random number is drawn when
// the infinity mirror is active or the chance is 0.
bool IsFreeForLasers(float ownChancePercent) {
    const float percent =
        std::max(ownChancePercent, NewMetaSkillRuntime::KaleidoscopePreserveBounceChancePercent());
    return NewMetaSkillRuntime::InfinityMirrorBouncePreserveActive() ||
           (percent > 0 && Random::Shared().Unit() * 100 < percent);
}

void Place(BulletRuntime& bullet, Course course) {
    // The previous position moves along, or the next check would take the jump for a path flown.
    bullet.Motion.Position = bullet.Motion.PrevPosition = course.position;
    bullet.Motion.Direction = course.direction;
    if (bullet.HasFlag(BulletFlags::RotateToVelocity) && IsUsable(course.direction))
        bullet.Visual.Rotation = DirectionToDegrees(course.direction);
}

void PlaceOffSurface(BulletRuntime& bullet, Vector2 hitPosition, Vector2 direction) {
    const Vector2 away = direction.Normalized();
    Place(bullet, {hitPosition + away * EstimatePadding(bullet), away});
    // Keeps the surface just left from being hit again within the same frame.
    bullet.Collision.ExternalCollisionSuppressFrame = CurrentFrame();
}

bool CanBounceOff(const BulletRuntime& bullet, std::int32_t remainingBounces, Vector2 reflectedDirection) {
    return remainingBounces > 0 && bullet.Identity.Kind == BulletKind::Projectile &&
           IsUsable(reflectedDirection);
}

std::int32_t TakeFromBudget(std::int32_t& remainingBounces, std::int32_t requestedCount) {
    // Asking for 5 with 3 left takes 3, and a negative request takes nothing, so the budget can't
    // fall below 0 or grow.
    const std::int32_t taken = Clamp(requestedCount, 0, remainingBounces);
    remainingBounces -= taken;
    return taken;
}

// Rounds up, so a small bonus still counts on small damage: 10 raised by 5 percent becomes 11.
// Damage below 1 stays as it is.
void RaiseDamage(BulletRuntime& bullet, float percent) {
    std::int32_t& damage = bullet.Combat.Damage;
    if (damage >= 1 && percent > 0)
        damage = std::max(damage, DamageIntMath::CeilMultiply(damage, 1 + percent * 0.01f));
}

}  // namespace bounce

std::int32_t EnemyProjectileBounceRules::ConsumeSourceBounceBudget(const DamageInfo& damageInfo,
                                                                   std::int32_t requestedCount) {
    return damageInfo.sourceRuntimeBullet
               ? ConsumeRuntimeBounceBudget(*damageInfo.sourceRuntimeBullet, requestedCount)
               : 0;
}

// Draws on the budgets in the order of the effects until the request is met: 3 from budgets of 2
// and 4 takes 2, then 1. The result may be less than requested, so callers must compare.
std::int32_t EnemyProjectileBounceRules::ConsumeRuntimeBounceBudget(BulletRuntime& bullet,
                                                                    std::int32_t requestedCount) {
    if (bullet.Identity.Kind != BulletKind::Projectile) return 0;
    std::int32_t consumed = 0;
    for (std::int32_t i = 0; i < bullet.Effects.Count() && consumed < requestedCount; ++i)
        if (auto* budget = bullet.Effects.As<IBulletBounceBudget>(i))
            consumed += budget->ConsumeBounceBudget(requestedCount - consumed);
    return consumed;
}

void EnemyProjectileBounceRules::ReduceSourceBulletDamage(const DamageInfo& damageInfo,
                                                          float reductionFraction) {
    BulletRuntime* bullet = damageInfo.sourceRuntimeBullet;
    // An area is as strong as before for everybody else.
    if (bullet && bullet->Identity.Kind == BulletKind::Projectile)
        bullet->Combat.Damage =
            DamageIntMath::Multiply(bullet->Combat.Damage, 1 - Clamp01(reductionFraction));
}

bool EnemyProjectileBounceRules::TryReflectRuntime(BulletRuntime& bullet, Vector2 hitPosition,
                                                   Vector2 reflectedDirection) {
    if (bullet.Identity.Kind != BulletKind::Projectile) return false;
    // The first handler that accepts ends the search, and the shared budget isn't touched here, so
    // a handler has to account for its own bounces.
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        if (auto* handler = bullet.Effects.As<IBulletRuntimeExternalBounceHandler>(i);
            handler && handler->TryHandleExternalBounce(bullet, hitPosition, reflectedDirection))
            return true;
    // Refused before the bullet is moved, so a bullet without bounces keeps its course.
    if (ConsumeRuntimeBounceBudget(bullet, 1) < 1) return false;
    ApplyGenericRuntimeReflection(bullet, hitPosition, reflectedDirection);
    return true;
}

void EnemyProjectileBounceRules::ApplyGenericRuntimeReflection(BulletRuntime& bullet, Vector2 hitPosition,
                                                               Vector2 reflectedDirection) {
    // Placed first, so that the bounce effects see the new position and direction.
    bounce::PlaceOffSurface(bullet, hitPosition, reflectedDirection);
    ProjectileBounceRuntimeUtility::ApplyRuntimeBounceEffects(bullet);
}

float EnemyProjectileBounceRules::GetRuntimeCollisionRadius(const BulletRuntime* bullet) {
    return bullet ? bounce::CollisionRadius(*bullet) : ProjectileBounceRuntimeUtility::DefaultPadding;
}

}  // namespace game
