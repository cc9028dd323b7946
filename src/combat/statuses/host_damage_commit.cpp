/*
 * Takes a hit to its target in two steps: BeforeDamage lets the target refuse it, CommitDamage
 * lets the target take it and adds the extra effect of direct weapon hits. Each step looks the
 * target up afresh, because it may have died since the last one. A target that can't be hurt ends
 * either step quietly, while a living one that is no ICombatDamageHost throws.
 */
#include "combat/statuses/host_damage_commit.h"

#include "camp/camp_food_run_effect_controller.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/scene/singleton.h"
#include "field/entities/entity_with_data.h"

namespace game {
namespace {

ICombatDamageHost& RequireHost(IDamageable& target) {
    auto* host = dynamic_cast<ICombatDamageHost*>(&target);
    if (!host)
        ThrowInvalidOperation(game::detail::QualifiedName(typeid(target)) + " 未实现 ICombatDamageHost。");
    return *host;
}

}  // namespace

// A null target, or one that is no Component, leaves component_ null, and then unit_ is null too.
DamageTarget::DamageTarget(IDamageable* target)
    : target_(target),
      component_(dynamic_cast<const Component*>(target)),
      unit_(dynamic_cast<const EntityWithData*>(component_)) {}

bool DamageTarget::CanReceiveDamage() const {
    if (!target_ || (component_ && component_->IsDestroyed()) || target_->IsDead()) return false;
    return !unit_ || (unit_->UnitState() && unit_->UnitState()->IsActiveFieldHost());
}

bool HostDamageCommit::BeforeDamage(IDamageable* target, DamageInfo& damageInfo) {
    if (!CanReceiveDamage(target)) return false;
    ICombatDamageHost& host = RequireHost(*target);
    damageInfo.combatDamage = true;
    // A listener may kill or release the target without refusing the hit.
    if (!host.BeforeCombatDamage(damageInfo) || !CanReceiveDamage(target)) return false;
    damageInfo.combatBeforeHitResolved = true;
    return true;
}

HostDamageResult HostDamageCommit::CommitDamage(IDamageable* target, DamageInfo& damageInfo) {
    if (!CanReceiveDamage(target)) return {};
    const HostDamageResult result = RequireHost(*target).TakeCombatDamageWithResult(damageInfo);
    // Without a sourceObj, hitObj stands in as the source.
    if (result.Committed && damageInfo.isDirectWeaponHit)
        CampFoodRunEffectController::TryApplyColdCafeDirectWeaponHit(
            damageInfo.sourceObj ? damageInfo.sourceObj.Get() : damageInfo.hitObj.Get(), target);
    return result;
}

}  // namespace game
