#pragma once

namespace game {

class AbilitySystemComponent;
class EntityWithData;
struct AbilityContext;

// Finds the field unit that an ability system belongs to; null when there is none.
struct GameplayAbilityOwnerResolver {
    static EntityWithData* Resolve(const AbilitySystemComponent* abilitySystem);
    static EntityWithData* Resolve(const AbilityContext& context);
};

}  // namespace game
