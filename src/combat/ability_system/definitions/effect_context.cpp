/*
 * Implements what hooks can ask of their execution context, by passing each request on to the
 * target's component or its world. The context holds plain pointers, and target must be set before
 * any of these calls. The default answer to a lost source is here too, since it needs the full
 * component type.
 */
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"

namespace game {

GameplayCommandWriter GameplayEffectExecutionContext::Commands() const {
    return target->World().Commands();
}

const GameplayEffectConfigStore& GameplayEffectExecutionContext::Configs() const {
    return target->World().Catalogs().effectConfigs;
}

IGameplayClock& GameplayEffectExecutionContext::Clock() const {
    return target->World().Clock();
}

double GameplayEffectExecutionContext::Time() const {
    return Clock().Time();
}

void GameplayEffectExecutionContext::RetainSource(EntityHandle source) const {
    target->Effects().RetainSource(effect, source);
}

std::int32_t GameplayEffectExecutionContext::DispelEffectsWithTag(GameplayTagId tag) const {
    // Passes the effect's own handle along, so that an effect with the same tag does not end
    // itself.
    return target->Effects().DispelEffectsWithTag(tag, effect);
}

EventListenerHandle GameplayEffectExecutionContext::RegisterEvent(GameplayEventType type,
                                                                  std::int32_t customEventId,
                                                                  std::int32_t priority,
                                                                  IGameplayEventReceiver* receiver) const {
    return target->Events().Register(type, customEventId, priority,
                                     GameplayEventListenerOwner::ForEffect(effect), receiver);
}

std::int32_t GameplayEffectLogic::OnSourceInvalidated(const Context& context, EntityHandle source,
                                                      std::int32_t currentStacks) {
    const ActiveGameplayEffect* effect = context.target->TryGetActiveEffect(context.effect);
    // Only the loss of the effect's main source ends it. With 3 stacks, losing that entity answers
    // 0, while losing one added by RetainSource answers 3. An effect that is no longer found keeps
    // its count as well.
    return effect && effect->source.entity == source ? 0 : currentStacks;
}

}  // namespace game
