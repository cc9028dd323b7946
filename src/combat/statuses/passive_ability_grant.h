#pragma once

#include <string_view>

#include "combat/ability_system/values/handles.h"

namespace game {

class AbilitySystemComponent;
struct GameplaySource;

// Grants an ability and starts it at once. One that doesn't start is taken away again, with a warning.
struct PassiveAbilityGrant {
    static bool TryGrant(AbilitySystemComponent& abilitySystem, AbilityRuntimeId abilityId,
                         const GameplaySource& source, std::string_view displayName, AbilityHandle& ability);
};

}  // namespace game
