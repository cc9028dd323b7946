/*
 * Grants a level 1 ability to a unit and activates it in the same call. Granting and activating
 * can change the unit, so after each step the code checks that the component still works and still
 * serves the same entity. The caller gets a handle only on full success; on each failure it stays
 * empty.
 */
#include "combat/statuses/passive_ability_grant.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "core/logging/game_log.h"

namespace game {

bool PassiveAbilityGrant::TryGrant(AbilitySystemComponent& abilitySystem, AbilityRuntimeId abilityId,
                                   const GameplaySource& source, std::string_view displayName,
                                   AbilityHandle& ability) {
    ability = {};
    if (!abilitySystem.IsOperational()) return false;
    const auto held = abilitySystem.shared_from_this();
    const EntityHandle entity = abilitySystem.Owner();
    const auto isSameUnit = [&] { return abilitySystem.IsOperational() && abilitySystem.Owner() == entity; };

    const AbilityHandle granted =
        abilitySystem.GrantAbility({.abilityRuntimeId = abilityId, .source = source, .level = 1});
    if (!isSameUnit() || !abilitySystem.IsAbilityHandleValid(granted)) return false;
    const AbilityActivationResult result = abilitySystem.ActivateAbility(granted);
    if (!isSameUnit()) return false;
    if (!result.Succeeded()) {
        // Without this the unit would keep a granted ability that never started.
        abilitySystem.RemoveAbility(granted);
        GameLog::LogWarningFormat("{0}被动能力启动失败：{1}", displayName, NameOf(result.status));
        return false;
    }
    // The activation can succeed and the ability still be gone by now.
    if (!abilitySystem.IsAbilityHandleValid(granted)) return false;
    ability = granted;
    return true;
}

}  // namespace game
