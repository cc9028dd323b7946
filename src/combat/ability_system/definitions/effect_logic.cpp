/*
 * Supplies the default hooks, with which an effect does no more than its modifiers and tags say.
 * Where a hook has two forms, the one with the context forwards to the simpler one, so overriding
 * either is enough when the context form is called. An override of the context form bypasses the
 * simpler one unless it calls it.
 */
#include "combat/ability_system/definitions/effect_logic.h"

#include <algorithm>

namespace game {

bool GameplayEffectLogic::CanApply(AbilitySystemComponent&, const GameplayEffectSpec&) {
    return true;
}

bool GameplayEffectLogic::CanApply(const Context& context, const GameplayEffectSpec& spec) {
    return CanApply(*context.target, spec);
}

std::int32_t GameplayEffectLogic::CalculateCustomStack(std::int32_t currentStacks, std::int32_t,
                                                       std::int32_t) {
    // By default another application leaves the count as it was.
    return currentStacks;
}

std::int32_t GameplayEffectLogic::CalculateCustomStack(const Context& context, const GameplayEffectSpec& spec,
                                                       std::int32_t currentStacks) {
    // A stackDelta of 0 or less still counts as one stack: -2 becomes 1.
    const std::int32_t incoming = std::max(1, spec.stackDelta);
    // A new effect starts with the incoming count, and the simpler form is not asked. With a
    // stackDelta of 3, 0 stacks give 3, while 2 stacks pass 2, 3 and the maximum on.
    if (currentStacks == 0) return incoming;
    return CalculateCustomStack(currentStacks, incoming, context.definition->Stacking().maximumStacks);
}

float GameplayEffectLogic::CalculateModifierMagnitude(const ActiveGameplayEffect&,
                                                      const AttributeModifierDefinition&,
                                                      float scaledMagnitude) {
    return scaledMagnitude;
}

// Empty rather than pure, so logic overrides just the hooks it needs.
void GameplayEffectLogic::OnInstant(const Context&, const GameplayEffectSpec&) {}
void GameplayEffectLogic::OnAdded(const Context&, const GameplayEffectSpec&) {}
void GameplayEffectLogic::OnAddedRollback(const Context&) {}
void GameplayEffectLogic::OnRestored(const Context&, const GameplayEffectSpec&) {}
void GameplayEffectLogic::OnRestoreRollback(const Context&) {}
void GameplayEffectLogic::OnMerged(const Context&, const GameplayEffectSpec&, std::int32_t, std::int32_t) {}
void GameplayEffectLogic::OnStackAdjusted(const Context&, std::int32_t, std::int32_t) {}
void GameplayEffectLogic::OnOverflow(const Context&, const GameplayEffectSpec&) {}
void GameplayEffectLogic::OnPeriodic(const Context&) {}
void GameplayEffectLogic::OnInhibitionChanged(const Context&, bool) {}
void GameplayEffectLogic::OnRemoved(const Context&, GameplayEffectRemovalReason) {}

std::int32_t GameplayEffectLogic::OnSourceContributionRemoved(const Context& context,
                                                              const GameplaySource& source,
                                                              std::int32_t currentStacks) {
    // Only the entity is passed on, so by default taking back the main source's part ends the
    // effect like losing that source.
    return OnSourceInvalidated(context, source.entity, currentStacks);
}

const std::shared_ptr<GameplayEffectLogic>& EmptyGameplayEffectLogic::Instance() {
    // Created on the first call and then shared by all definitions without logic, which works
    // because it holds no state.
    static const std::shared_ptr<GameplayEffectLogic> instance = std::make_shared<EmptyGameplayEffectLogic>();
    return instance;
}

}  // namespace game
