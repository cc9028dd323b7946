#pragma once

#include "combat/ability_system/definitions/active_effect.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "combat/ability_system/events/gameplay_event.h"

namespace game {

class AbilitySystemComponent;
class GameplayCommandWriter;
class GameplayEffectConfigStore;
class IGameplayClock;
class IGameplayEventReceiver;

// Where a hook runs, and what it may do there.
struct GameplayEffectExecutionContext {
    AbilitySystemComponent* target = nullptr;
    // Invalid for instant effects and before the effect exists.
    EffectHandle effect;
    const GameplayEffectDefinition* definition = nullptr;
    ICustomEffectState* customState = nullptr;

    // What is submitted here runs at the next safe point.
    GameplayCommandWriter Commands() const;
    const GameplayEffectConfigStore& Configs() const;
    IGameplayClock& Clock() const;
    double Time() const;
    // The effect depends on this entity too.
    void RetainSource(EntityHandle source) const;
    // Asks for the end of every other effect that has the tag or one below it, and tells how many there are.
    std::int32_t DispelEffectsWithTag(GameplayTagId tag) const;
    // The listener ends with the effect.
    EventListenerHandle RegisterEvent(GameplayEventType type, std::int32_t customEventId,
                                      std::int32_t priority, IGameplayEventReceiver* receiver) const;
};

// What an effect does beyond its modifiers and tags. One object serves all effects of a kind: what belongs to
// one of them is in its custom state. A failing hook undoes the application, or removes the effect.
class GameplayEffectLogic {
public:
    using Context = GameplayEffectExecutionContext;

    virtual ~GameplayEffectLogic() = default;

    // Asked after the tags. Override the first when the target and the spec are enough.
    virtual bool CanApply(AbilitySystemComponent& target, const GameplayEffectSpec& spec);
    virtual bool CanApply(const Context& context, const GameplayEffectSpec& spec);
    // The new stack count under the policy Custom; `currentStacks` is 0 for a new effect.
    virtual std::int32_t CalculateCustomStack(std::int32_t currentStacks, std::int32_t incomingStacks,
                                              std::int32_t maximumStacks);
    virtual std::int32_t CalculateCustomStack(const Context& context, const GameplayEffectSpec& spec,
                                              std::int32_t currentStacks);
    virtual float CalculateModifierMagnitude(const ActiveGameplayEffect& effect,
                                             const AttributeModifierDefinition& modifier,
                                             float scaledMagnitude);

    virtual void OnInstant(const Context& context, const GameplayEffectSpec& spec);
    virtual void OnAdded(const Context& context, const GameplayEffectSpec& spec);
    virtual void OnAddedRollback(const Context& context);
    // In place of the two above when the effect comes from a saved game.
    virtual void OnRestored(const Context& context, const GameplayEffectSpec& spec);
    virtual void OnRestoreRollback(const Context& context);
    virtual void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t previousStacks,
                          std::int32_t currentStacks);
    virtual void OnStackAdjusted(const Context& context, std::int32_t previousStacks,
                                 std::int32_t currentStacks);
    virtual void OnOverflow(const Context& context, const GameplayEffectSpec& spec);
    virtual void OnPeriodic(const Context& context);
    virtual void OnInhibitionChanged(const Context& context, bool isInhibited);
    // A source ended or took its part back: answer the stacks that remain. Below 1 the effect ends.
    virtual std::int32_t OnSourceInvalidated(const Context& context, EntityHandle source,
                                             std::int32_t currentStacks);
    virtual std::int32_t OnSourceContributionRemoved(const Context& context, const GameplaySource& source,
                                                     std::int32_t currentStacks);
    // Not called when an application is undone.
    virtual void OnRemoved(const Context& context, GameplayEffectRemovalReason reason);
};

class EmptyGameplayEffectLogic final : public GameplayEffectLogic {
public:
    static const std::shared_ptr<GameplayEffectLogic>& Instance();
};

}  // namespace game
