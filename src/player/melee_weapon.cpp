/*
 * Gives melee weapons their common parts: timing a swing, finding whom it reaches and dealing the
 * damage. SwingWatch starts an animation and, polled over time, reports when the blow lands and
 * when the swing is over. The searches ask the physics for colliders in a circle and narrow them
 * down with a test passed in by the caller. MakeHit or MakeAimedHit then fills in the damage, and
 * Strike commits it to whatever can be damaged at or above the target.
 */
#include "player/melee_weapon.h"

#include "combat/statuses/host_damage_commit.h"
#include "engine/animation/animator.h"
#include "engine/base/exact_math.h"
#include "engine/base/scratch_list.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"

#include <numbers>

namespace game {

namespace {

// A swing whose animation hasn't begun by then is given up.
constexpr double kSwingPatienceSeconds = 1;
// Compared with a squared length, so it stands for a distance of 0.01.
constexpr float kNoDirection = 0.0001f;

}  // namespace

// With an amplitude of 10 and a frequency of 2 the angle is 0 at time 0 and reaches 10 degrees at
// 0.125 s, a quarter of a period.
Quaternion WeaponSway(float amplitudeDegrees, float frequency, double time) {
    return Quaternion::FromZ(amplitudeDegrees * exact::Sin(2 * std::numbers::pi * frequency * time));
}

// A swing that is still running is stopped first. The deadline is set on the animator's clock, so
// the time given to Poll has to come from the same clock.
void SwingWatch::Begin(Animator& animator, std::string_view state, float damageTimePercent) {
    Stop();
    animator_ = animator;
    state_ = state;
    damageTimePercent_ = damageTimePercent;
    giveUpTime_ = animator.Clock().Time() + kSwingPatienceSeconds;
    animator.Play(state);
}

SwingWatch::Moment SwingWatch::Poll(double now) {
    if (!IsRunning()) return Moment::None;
    const Animator::StateInfo current = animator_ ? animator_->CurrentState() : Animator::StateInfo();
    const bool isSwinging = current.IsName(state_);
    // The animator may still show the old state just after Play. Remembering that the swing has
    // been seen tells "not yet begun" from "already over".
    hasBegun_ |= isSwinging;
    if (!hasBegun_ && animator_ && now <= giveUpTime_) return Moment::None;
    if (!isSwinging || current.normalizedTime >= 1) {
        // Tells the caller that the blow is still owed. With a damage time of 0.5, polls at 0.45
        // and then at 1.02 skip the landing and give EndsEarly. A swing that never began gives
        // Ends.
        const bool isEarly = hasBegun_ && !hasLanded_;
        Stop();
        return isEarly ? Moment::EndsEarly : Moment::Ends;
    }
    // The flag is exchanged only once the damage time is reached, so Lands is reported once in a
    // swing and later polls give None.
    return current.normalizedTime >= damageTimePercent_ && !std::exchange(hasLanded_, true) ? Moment::Lands
                                                                                            : Moment::None;
}

// Must be matched by the Unregister in OnDisable, as the registry is given this object itself.
void MeleeWeapon::OnEnable() {
    BulletRuntimePreCollisionProcessorRegistry::Register(this);
}

void MeleeWeapon::OnDisable() {
    BulletRuntimePreCollisionProcessorRegistry::Unregister(this);
}

// The old target is dropped first, so without physics or anyone in reach the weapon ends up with
// none.
void MeleeWeapon::FindNearestInReach(Vector2 origin, float searchRadius, Reach reaches) {
    currentTarget_ = nullptr;
    const ScratchList<Ref<LightCollider2D>> colliders;
    if (LightPhysicsSystem* physics = LightPhysicsSystem::Instance())
        physics->Queries().OverlapCircle(origin, searchRadius, targetLayer, *colliders);
    float nearestSquared = std::numeric_limits<float>::max();
    for (const Ref<LightCollider2D>& collider : colliders) {
        SceneObject* target = ResolveTargetObject(collider.Get());
        if (!IsValidAttackTarget(target)) continue;
        const Vector2 delta =
            (collider->OwnerBody() ? collider->OwnerBody()->Position() : collider->WorldCenter()) - origin;
        const float squared = delta.SquaredLength();
        // A target right on the origin has no direction of its own, and normalizing would divide
        // by almost nothing; the side she faces is used instead.
        const Vector2 direction =
            squared > kNoDirection ? delta.Normalized() : Vector2{isFacingRight_ ? 1.0f : -1.0f, 0};
        // The caller's test runs only for colliders nearer than the best so far. Of two equally
        // near, the first stays.
        if (squared >= nearestSquared || !reaches(*collider, direction)) continue;
        nearestSquared = squared;
        currentTarget_ = target;
    }
    hasFindTarget_ = static_cast<bool>(currentTarget_);
}

std::vector<Ref<SceneObject>> MeleeWeapon::CollectTargets(Vector2 center, float searchRadius,
                                                          FunctionRef<bool(LightCollider2D&)> isMet) {
    const ScratchList<Ref<LightCollider2D>> colliders;
    if (LightPhysicsSystem* physics = LightPhysicsSystem::Instance())
        physics->Queries().OverlapCircle(center, searchRadius, targetLayer, *colliders);
    std::vector<Ref<SceneObject>> targets;
    for (const Ref<LightCollider2D>& collider : colliders) {
        const Ref<SceneObject> target = ResolveTargetObject(collider.Get());
        // An object with several colliders is listed once, and it is enough that one of them meets
        // the test. currentTarget_ isn't touched.
        if (target && target->IsActive() && std::ranges::count(targets, target) == 0 && isMet(*collider))
            targets.push_back(target);
    }
    return targets;
}

DamageInfo MeleeWeapon::MakeHit(const BulletInfo& info, std::string_view sourceId, Vector2 direction) {
    DamageInfo hit;
    hit.damage = info.damage;
    hit.damageType = info.damageType;
    hit.CriHitRate = info.CriHitRate;
    hit.CriHitDamage = info.CriHitDamage;
    hit.sourceID = sourceId;
    hit.sourceObj = info.sourceObj;
    hit.dir = direction;
    hit.hitObj = Object();
    hit.isDirectWeaponHit = true;
    return hit;
}

// Starts from MakeHit, then replaces the source object with the weapon's own and marks the hit as
// a skill's.
DamageInfo MeleeWeapon::MakeAimedHit(const BulletInfo& info, std::string_view sourceId, Vector2 direction,
                                     SceneObject& target) {
    DamageInfo hit = MakeHit(info, sourceId, direction);
    hit.sourceObj = GetSource();
    hit.targetObj = target;
    hit.hitPosition = target.Transform().Position();
    hit.sourceKind = DamageSourceKind::Skill;
    return hit;
}

// The hit is taken by value, so a caller can use the same one for several targets. The result is
// true only if the damage was really committed.
bool MeleeWeapon::Strike(SceneObject& target, DamageInfo hit) {
    IDamageable* body = target.TryGetAbove<IDamageable>();
    return body && HostDamageCommit::BeforeDamage(body, hit) &&
           HostDamageCommit::CommitDamage(body, hit).Committed;
}

void MeleeWeapon::GetTouchedItems(std::vector<Ref<FieldItem>>& items) const {
    if (!playerController_ || !IsInCombat()) return;
    const ScratchList<Ref<SceneObject>> touched;
    playerController_->GetTouchedObjects(*touched);
    for (const Ref<SceneObject>& object : touched) {
        FieldItem* item = object ? object->TryGet<FieldItem>() : nullptr;
        const auto* tower = dynamic_cast<const TowerBase*>(item);
        // Appends to the list without clearing it. Dead items are left out, and a tower counts
        // only if it has a grid unit and isn't a basement.
        if (item && !item->IsDead() && (!tower || (tower->gridUnit && !tower->IsBasement())))
            items.emplace_back(item);
    }
}

// A pivot that is the weapon itself stays, or the weapon would switch itself off.
void MeleeWeapon::ShowPivot(bool isShown) {
    if (pivot && &pivot->Object() != &Object() && pivot->Object().IsActiveSelf() != isShown)
        pivot->Object().SetActive(isShown);
}

}  // namespace game
