#pragma once

#include "combat/ability_system/definitions/ability_types.h"
#include "combat/ability_system/world/gameplay_command_writer.h"

#include <memory>

namespace game {

class AbilityExecutionScope;
class AbilitySystemComponent;
class AbilityTaskApi;
class IGameplayEventReceiver;
enum class GameplayEventType : std::int32_t;

// What ability logic receives, by value. It shares the ability system: a suspended ability may go on after
// its unit is gone.
struct AbilityContext {
    std::shared_ptr<AbilitySystemComponent> abilitySystem;
    AbilityHandle ability;
    // As granted, with this activation's target data.
    GameplayAbilitySpec spec;
    // None for an instant activation and for the checks before any activation.
    std::shared_ptr<AbilityExecutionScope> executionScope;

    EntityHandle Owner() const;
    AbilityTaskApi& Tasks() const;
    GameplayCommandWriter Commands() const;

    // Both last as long as the execution, so an instant ability can have neither.
    EventListenerHandle RegisterEvent(GameplayEventType type, std::int32_t customEventId,
                                      std::int32_t priority, IGameplayEventReceiver* receiver) const;
    void AddTemporaryTag(GameplayTagId tag) const;
};

}  // namespace game
