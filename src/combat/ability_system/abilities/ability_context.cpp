/*
 * Ability logic reaches the ability system through these calls. Owner, tasks and commands are
 * looked up through the shared component at the call, with or without a scope. Listeners and
 * temporary tags need an execution scope and throw before touching anything when there is none.
 */
#include "combat/ability_system/abilities/ability_context.h"

#include "combat/ability_system/abilities/ability_execution_scope.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

namespace game {

EntityHandle AbilityContext::Owner() const {
    return abilitySystem->Owner();
}
AbilityTaskApi& AbilityContext::Tasks() const {
    return abilitySystem->Tasks();
}
GameplayCommandWriter AbilityContext::Commands() const {
    return abilitySystem->World().Commands();
}

EventListenerHandle AbilityContext::RegisterEvent(GameplayEventType type, std::int32_t customEventId,
                                                  std::int32_t priority,
                                                  IGameplayEventReceiver* receiver) const {
    if (!executionScope) engine::ThrowInvalidOperation("Instant Ability 不能持有长期事件监听。");
    const auto owner = GameplayEventListenerOwner::ForExecution(executionScope->Handle());
    const EventListenerHandle listener =
        abilitySystem->Events().Register(type, customEventId, priority, owner, receiver);
    // A suspended ability may still hold the scope after Cleanup has cleared its owner, and
    // TrackListener would then neither keep nor unregister the listener. It is taken back here,
    // and the caller gets a handle that no longer listens.
    if (executionScope->IsActive())
        executionScope->TrackListener(listener);
    else  // left over from an execution that has ended
        abilitySystem->Events().Unregister(listener);
    return listener;
}

void AbilityContext::AddTemporaryTag(GameplayTagId tag) const {
    if (!executionScope) engine::ThrowInvalidOperation("Instant Ability 不能持有执行期临时标签。");
    abilitySystem->AddExecutionTag(*executionScope, tag);
}

}  // namespace game
