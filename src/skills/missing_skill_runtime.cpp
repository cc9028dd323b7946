/*
 * Applies run-wide skill values to new shots and redirects generated mana for a time.
 * AppendProjectileModifiers reads the static values while a shot is built and attaches effect
 * objects, which then follow that shot through spawn, ticks and hits with state of their own. The
 * mana funnel is one target and one end time shared by the whole run, and it expires when next
 * asked for. ResetGlobalState clears all of it.
 */
#include "skills/missing_skill_runtime.h"

#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/render/camera.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "mechanics/genes/mana_mechanic_runtime_binding.h"
#include "presentation/camera/camera_controller.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_registry.h"

#include <cmath>

namespace game {
namespace {

// An expired or destroyed target counts as no funnel.
Ref<SceneObject> manaFunnelTarget;
float manaFunnelEndTime = 0;

const GlobalSkillEffect reset(&MissingSkillRuntime::ResetGlobalState);

// Turns a projectile that has hit nobody back at the edge of the view, once, and makes it stronger.
class BoomerangSkillRuntimeEffect final : public IBulletRuntimeEffect, public IBulletRuntimeTickEffect {
public:
    // The bonus is copied, so a later change of the static value does not reach shots in flight.
    // Negative values count as 0.
    explicit BoomerangSkillRuntimeEffect(float bonus) : damageBonus(std::max(0.0f, bonus)) {}

    // It must live long enough to cross the view and come back. What circles its gun never leaves the view,
    // and would only go on circling.
    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override {
        const Camera* camera =
            bullet.Effects.FindFirst<ManaOrbitRuntimeEffect>() ? nullptr : CameraFor(bullet);
        if (!camera) return;
        // With a half height of 5 and an aspect of 1.6 the longer side is 16. At speed 8 the way
        // there and back adds 2 * 16 / 8 = 4 seconds. A fast shot still gets 2 seconds, and the
        // floor of 0.1 prevents a division by zero.
        const float longerSide = 2 * camera->halfHeight * std::max(1.0f, camera->Aspect());
        bullet.Motion.LifeSpan +=
            std::max(2.0f, 2 * longerSide / std::max(0.1f, std::abs(bullet.Motion.Speed)));
        bullet.Visual.VisualLifetime = bullet.Motion.LifeSpan;
    }

    // One enemy hit rules out the turn for good; hits on other objects do not count.
    void OnHit(BulletRuntime&, const BulletHitContext& hit, BulletWorld&) override {
        if (hit.TargetObject && hit.TargetObject->TryGetAbove<EnemyBase>()) hitEnemy = true;
    }

    void OnTick(BulletRuntime& bullet, float, BulletWorld&) override {
        const Camera* camera = returned || hitEnemy ? nullptr : CameraFor(bullet);
        BulletMotion& motion = bullet.Motion;
        if (!camera || !IsLeavingView(motion, *camera)) return;
        // Set before the turn, so the bonus is applied once and the shot may leave the view on its
        // way back.
        returned = true;
        // A bonus of 0.5 turns 10 damage into 15.
        bullet.Combat.Damage = DamageIntMath::Multiply(bullet.Combat.Damage, 1 + damageBonus);
        // A direction too short to normalize has no opposite, so such a shot is sent to the left.
        motion.Direction =
            motion.Direction.SquaredLength() > 0.0001f ? -motion.Direction.Normalized() : Vector2{-1, 0};
        // The way back starts at the turning point, without the last outward step.
        motion.PrevPosition = motion.Position;
        if (bullet.HasFlag(BulletFlags::RotateToVelocity))
            bullet.Visual.Rotation = exact::Atan2(motion.Direction.y, motion.Direction.x) * kRadiansToDegrees;
    }

private:
    // Null stands for "no turn": there is no gameplay camera, it is not orthographic, so the view
    // has no fixed size, or the bullet is not a projectile.
    static const Camera* CameraFor(const BulletRuntime& bullet) {
        const Camera* camera = CameraController::GameplayCamera();
        return camera && camera->isOrthographic && bullet.Identity.Kind == BulletKind::Projectile ? camera
                                                                                                  : nullptr;
    }

    // Whoever it was aimed at may stand beyond the edge.
    static bool IsLeavingView(const BulletMotion& motion, const Camera& camera) {
        if (motion.TraveledDistance < motion.DistanceToTarget) return false;
        constexpr float kMargin = 0.05f;
        const Vector2 offset = motion.Position - camera.Transform().Position().XY();
        const auto leaves = [](float at, float heading, float reach) {
            // Position and heading must agree. With a reach of 8, a shot at 7.95 or beyond counts
            // only while it moves outward, so one that enters from outside is not turned.
            return (at <= kMargin - reach && heading < 0) || (at >= reach - kMargin && heading > 0);
        };
        return leaves(offset.x, motion.Direction.x, camera.halfHeight * camera.Aspect()) ||
               leaves(offset.y, motion.Direction.y, camera.halfHeight);
    }

    float damageBonus;
    bool hitEnemy = false, returned = false;
};

// Makes a projectile stronger when its first target is far away.
class LongshotSkillRuntimeEffect final : public IBulletRuntimeEffect,
                                         public IBulletRuntimeBeforeDamageEffect {
public:
    explicit LongshotSkillRuntimeEffect(float bonus) : damageBonus(std::max(0.0f, bonus)) {}

    void BeforeDamage(BulletRuntime& bullet, DamageInfo& damageInfo) override {
        // The first call for a projectile uses up the chance, whether or not the bonus is granted.
        // A shot that hits a near target first gets nothing for a far one behind it.
        if (bullet.Identity.Kind != BulletKind::Projectile || std::exchange(firstHitResolved, true)) return;
        // What circles its gun comes a long way without getting far.
        if (bullet.Motion.TraveledDistance <= RequiredDistance ||
            bullet.Effects.FindFirst<ManaOrbitRuntimeEffect>())
            return;
        // The damage of the current hit is already in damageInfo, so both are raised: this hit
        // through damageInfo, later ones through the bullet. The distance must exceed 6; exactly 6
        // is not enough.
        bullet.Combat.Damage = DamageIntMath::Multiply(bullet.Combat.Damage, 1 + damageBonus);
        damageInfo.damage = DamageIntMath::Multiply(damageInfo.damage, 1 + damageBonus);
    }

private:
    static constexpr float RequiredDistance = 6;
    float damageBonus;
    bool firstHitResolved = false;
};

}  // namespace

void MissingSkillRuntime::ResetGlobalState() {
    BoomerangDamageBonus = LongshotDamageBonus = ArmorSpikeChance = 0;
    BerserkRetentionCap = 0;
    RemoteControlEnabled = false;
    manaFunnelTarget = nullptr;
    manaFunnelEndTime = 0;
}

// At time 10, a duration of 5 would end at 15, but an earlier funnel that lasts until 18 keeps its
// end, even for a new target. With null the old end is overwritten, so it cannot prolong a later
// funnel.
void MissingSkillRuntime::SetManaFunnelTarget(SceneObject* target, float duration) {
    const float endTime = NewMetaSkillHelpers::Now() + std::max(0.0f, duration);
    manaFunnelEndTime = target ? std::max(manaFunnelEndTime, endTime) : endTime;
    manaFunnelTarget = target;
}

// The out parameter is cleared first, so it is null whenever the result is false. Mana is not
// redirected if its source is the funnel target itself or no field item.
bool MissingSkillRuntime::TryRedirectGeneratedMana(SceneObject* source, SceneObject*& target) {
    target = nullptr;
    if (manaFunnelTarget && NewMetaSkillHelpers::Now() >= manaFunnelEndTime) manaFunnelTarget = nullptr;
    if (!manaFunnelTarget || !source || manaFunnelTarget == source || !source->TryGet<FieldItem>())
        return false;
    target = manaFunnelTarget.Get();
    return true;
}

void MissingSkillRuntime::AppendProjectileModifiers(BulletRuntimeSpawnCapture& capture) {
    BulletInfo* info = capture.Info;
    if (!info || info->standPoint == UnitStandPoint::Monster) return;
    // With a chance of 0.25, a roll of 0.2 adds one pierce and 0.3 none. A negative penetration
    // count is left as it is, since adding 1 could turn it into an ordinary number.
    if (ArmorSpikeChance > 0 && Random::Shared().Unit() < ArmorSpikeChance && info->PenetrationNum >= 0)
        info->PenetrationNum = DamageIntMath::Add(info->PenetrationNum, 1);
    if (BoomerangDamageBonus > 0)
        capture.RuntimeEffects.push_back(std::make_shared<BoomerangSkillRuntimeEffect>(BoomerangDamageBonus));
    if (LongshotDamageBonus > 0)
        capture.RuntimeEffects.push_back(std::make_shared<LongshotSkillRuntimeEffect>(LongshotDamageBonus));
}

}  // namespace game
