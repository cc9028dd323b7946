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

bool HostDamageCommit::CanReceiveDamage(IDamageable* target) {
    if (!target) return false;
    const auto* component = dynamic_cast<const Component*>(target);
    if ((component && component->IsDestroyed()) || target->IsDead()) return false;
    const auto* unit = dynamic_cast<const EntityWithData*>(component);
    return !unit || (unit->UnitState() && unit->UnitState()->IsActiveFieldHost());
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
    if (result.Committed && damageInfo.isDirectWeaponHit)
        CampFoodRunEffectController::TryApplyColdCafeDirectWeaponHit(
            damageInfo.sourceObj ? damageInfo.sourceObj.Get() : damageInfo.hitObj.Get(), target);
    return result;
}

}  // namespace game
