/*
 * Supplies the defaults of an ability that may always run and does nothing, and the coroutine that
 * keeps an event ability listening.
 */
#include "combat/ability_system/definitions/ability.h"

#include "combat/ability_system/abilities/ability_context.h"
#include "engine/time/waits.h"

namespace game {

float GameplayAbility::ResolveCooldownDuration(const AbilityContext&, float configuredDuration) {
    return configuredDuration;
}

bool GameplayAbility::CanActivate(const AbilityContext&) {
    return true;
}

void GameplayAbility::Execute(const AbilityContext&) {}

engine::Task<void> GameplayAbility::ActivateAsync(AbilityContext, engine::CancellationToken) {
    co_return;
}

engine::Task<void> GameplayEventAbility::ActivateAsync(AbilityContext context,
                                                       engine::CancellationToken token) {
    context.RegisterEvent(eventType_, customEventId_, priority_, this);
    // Without this wait the coroutine would end right after registering; it holds the execution
    // open until the token is cancelled.
    co_await engine::Never(token);
}

}  // namespace game
