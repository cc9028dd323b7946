#pragma once

#include "combat/ability_system/abilities/ability_execution_scope.h"
#include "combat/ability_system/abilities/ability_set_container.h"
#include "combat/ability_system/abilities/ability_task_api.h"
#include "combat/ability_system/attributes/attribute_set.h"
#include "combat/ability_system/attributes/integer_attribute_set.h"
#include "combat/ability_system/cues/cue_manager.h"
#include "combat/ability_system/damage/damage_records.h"
#include "combat/ability_system/effects/active_effect_container.h"
#include "combat/ability_system/events/event_router.h"
#include "combat/ability_system/slot_table.h"
#include "combat/ability_system/tags/tag_container.h"

#include <memory>
#include <optional>
#include <vector>

namespace game {

class GameplayAbilityDefinition;
struct AbilityContext;
class GameplayAbilitySystemWorld;

// The gameplay state of one unit: its attributes, tags, effects, abilities, listeners and cues.
//
// Calls from outside go through the world, which runs or queues them and then comes back to the "…Internal"
// functions. A unit that died or was disabled stays registered without taking part; once destroyed, the
// component may serve another unit.
class AbilitySystemComponent final : public IGameplayEventLifetime,
                                     public std::enable_shared_from_this<AbilitySystemComponent> {
public:
    // Made by the world's registry alone.
    explicit AbilitySystemComponent(GameplayAbilitySystemWorld& world);
    ~AbilitySystemComponent() override;

    EntityHandle Owner() const { return owner_; }
    // Alive, enabled and registered.
    bool IsOperational() const { return isOperational_; }
    GameplayAbilitySystemWorld& World() const { return *world_; }
    AttributeSet& Attributes() { return attributes_; }
    const AttributeSet& Attributes() const { return attributes_; }
    GameplayIntegerAttributeSet& IntegerAttributes() { return integerAttributes_; }
    const GameplayIntegerAttributeSet& IntegerAttributes() const { return integerAttributes_; }
    GameplayTagContainer& Tags() { return tags_; }
    const GameplayTagContainer& Tags() const { return tags_; }
    GameplayTagContainer& ImmunityTags() { return immunityTags_; }
    const GameplayTagContainer& ImmunityTags() const { return immunityTags_; }
    GameplayEventRouter& Events() { return events_; }
    const GameplayEventRouter& Events() const { return events_; }
    GameplayCueManager& Cues() { return cues_; }
    const GameplayCueManager& Cues() const { return cues_; }
    ActiveGameplayEffectContainer& Effects() { return effects_; }
    const ActiveGameplayEffectContainer& Effects() const { return effects_; }
    AbilityTaskApi& Tasks() { return tasks_; }

    std::int32_t ActiveAbilityCount() const { return abilities_.ActiveCount(); }
    std::int32_t ActiveExecutionCount() const { return executions_.ActiveCount(); }
    std::int32_t ActiveEffectCount() const { return effects_.ActiveCount(); }
    std::int32_t ActiveAbilitySetCount() const { return abilitySets_.ActiveCount(); }
    // What is submitted now waits in the world's queue.
    bool IsCommandSubmissionDeferred() const;
    // No change to the component's values is open anywhere.
    bool HasCommittedState() const;

    void Initialize(EntityHandle owner);
    void MarkDead();
    void Disable();
    void DeactivateInternal(AbilityEndReason reason);

    // Abilities. The invalid handle while not operational.
    AbilityHandle GrantAbility(const GameplayAbilitySpec& spec);
    bool RemoveAbility(AbilityHandle ability);
    bool RemoveAbilityInternal(AbilityHandle ability);
    bool IsAbilityHandleValid(AbilityHandle ability) const { return abilities_.TryGet(ability) != nullptr; }
    // Executions of this ability that run now.
    std::int32_t GetRunningCount(AbilityHandle ability) const;
    AbilityActivationResult ActivateAbility(AbilityHandle ability,
                                            const GameplayAbilityTargetData& targetData = {});
    AbilityActivationResult ActivateAbilityInternal(AbilityHandle ability,
                                                    const GameplayAbilityTargetData& targetData);
    // Throws when the ability's state could not be rebuilt from a save.
    void ValidateAbilitySaveState(AbilityHandle ability, bool rebuildPassive) const;

    // Executions.
    bool CancelExecution(AbilityExecutionHandle execution, AbilityEndReason reason);
    bool CancelExecutionInternal(AbilityExecutionHandle execution, AbilityEndReason reason);
    void CancelExecutionsForAbility(AbilityHandle ability, AbilityEndReason reason);
    void CancelAllExecutions(AbilityEndReason reason);
    void EndExecutionInternal(AbilityExecutionHandle execution, AbilityEndReason reason);
    bool IsExecutionHandleValid(AbilityExecutionHandle execution) const {
        return executions_.TryGet(execution) != nullptr;
    }
    // Which execution's waits carry this token; the invalid handle for none.
    AbilityExecutionHandle FindExecutionForToken(const engine::CancellationToken& token) const;
    void AddExecutionTag(AbilityExecutionScope& scope, GameplayTagId tag);

    // Ability sets: abilities and lasting effects that come and go together.
    AbilitySetHandle GrantAbilitySet(std::shared_ptr<const GameplayAbilitySet> set,
                                     const GameplaySource& source);
    AbilitySetHandle RestoreAbilitySet(std::shared_ptr<const GameplayAbilitySet> set,
                                       const GameplaySource& source);
    void AttachRestoredAbilitySetEffect(AbilitySetHandle grant, EffectHandle effect);
    void ActivateRestoredAbilitySet(AbilitySetHandle grant);
    void ValidateAbilitySetSaveState(AbilitySetHandle grant) const;
    bool RevokeAbilitySet(AbilitySetHandle grant);
    AbilityHandle GetAbilitySetAbility(AbilitySetHandle grant, std::int32_t index) const;
    bool IsAbilitySetEffect(AbilitySetHandle grant, EffectHandle effect) const;

    // Loose tags are counted apart, so that removing one never takes what an effect or execution holds.
    void AddLooseTag(GameplayTagId tag);
    bool RemoveLooseTag(GameplayTagId tag);
    std::int32_t GetLooseTagCount(GameplayTagId tag) const;
    void AddLooseTagInternal(GameplayTagId tag);
    bool RemoveLooseTagInternal(GameplayTagId tag);

    // Effects. While the world is busy the changes are queued, and the answer promises nothing.
    EffectApplyResult ApplyEffect(const GameplayEffectSpec& spec);
    EffectApplyResult ApplyEffectInternal(const GameplayEffectSpec& spec);
    bool RemoveEffect(EffectHandle effect, GameplayEffectRemovalReason reason);
    bool RemoveEffectInternal(EffectHandle effect, GameplayEffectRemovalReason reason);
    bool SetEffectStackCount(EffectHandle effect, std::int32_t count,
                             GameplayEffectRemovalReason reasonWhenZero);
    bool SetEffectMagnitude(EffectHandle effect, float magnitude);
    void ReevaluateEffectsInternal() { effects_.ReevaluateTagRequirements(); }
    void HandleSourceInvalidated(EntityHandle source) { effects_.HandleSourceInvalidated(source); }
    // Null when there is none; good until the effect ends.
    const ActiveGameplayEffect* TryGetActiveEffect(EffectHandle effect) const {
        return effects_.TryGet(effect);
    }
    const ActiveGameplayEffect* TryGetTargetEffect(EffectRuntimeId effect) const {
        return effects_.TryGetTargetEffect(effect);
    }
    const ActiveGameplayEffect* TryGetProviderEffect(EffectRuntimeId effect, std::int32_t providerId) const {
        return effects_.TryGetProviderEffect(effect, providerId);
    }
    const ActiveGameplayEffect* TryGetActiveEffectWithTag(GameplayTagId tag) const {
        return effects_.TryGetFirstWithTag(tag);
    }
    void CopyActiveEffects(std::vector<ActiveGameplayEffect>& effects) const { effects_.CopyTo(effects); }
    bool RestoreEffectTiming(EffectHandle effect, double remainingDuration, double remainingPeriod);

    // These three act at once; the first two only at a safe point of the world.
    EffectApplyResult RestoreEffect(const GameplayEffectSpec& spec, double remainingDuration,
                                    double remainingPeriod,
                                    const GameplayCustomEffectStateSnapshot* savedState,
                                    IGameplayPersistentEntityResolver* entities);
    bool RemoveEffectSourceContribution(EffectHandle effect, EntityHandle source);
    bool RemoveEffectSourceContribution(EffectHandle effect, const GameplaySource& source);
    void RollbackEffectsAfterFailedRestore();

    GameplayDamageResult SubmitDamage(const GameplayDamageRequest& request);
    void SendEvent(const GameplayEvent& event);
    // Listeners change the caller's own event.
    void DispatchMutableEvent(GameplayEvent& event);
    float GetGlobalAttribute(GameplayAttributeId attribute) const;

    bool IsGameplayEventOwnerValid(const GameplayEventListenerOwner& listenerOwner) override;

    // Throws when a table or a count doesn't hold together. For tests and debug builds.
    void Validate() const;

private:
    struct AbilitySlot {
        std::int32_t runningCount = 0;
        GameplayAbilitySpec spec;
    };
    // The scope stays for the slot's next execution, unless somebody still holds it.
    struct ExecutionSlot {
        std::shared_ptr<AbilityExecutionScope> scope;
        void Clear() {}
    };

    AbilityActivationResult ActivateAbilityCore(AbilityHandle ability,
                                                const GameplayAbilityTargetData& targetData);
    AbilityActivationResult ExecuteInstantAbility(const AbilityContext& context,
                                                  const GameplayAbilityDefinition& definition);
    AbilityActivationResult StartExecution(AbilityHandle ability, const GameplayAbilitySpec& spec,
                                           const GameplayAbilityDefinition& definition);
    // Nothing when the costs are paid and the cooldown runs; else why not, with everything given back.
    std::optional<AbilityActivationStatus> CommitAbility(const GameplayAbilityDefinition& definition,
                                                         const GameplayAbilitySpec& spec,
                                                         float cooldownSeconds);
    bool CanPayCosts(const GameplayAbilityDefinition& definition) const;
    void PayCosts(const GameplayAbilityDefinition& definition);
    void RefundCosts(const GameplayAbilityDefinition& definition);
    bool ApplyCooldown(const GameplayAbilityDefinition& definition, const GameplayAbilitySpec& spec,
                       float seconds);
    void QueueAbilityEvent(GameplayEventType type, AbilityHandle ability, AbilityExecutionHandle execution);
    void HandleOwnedTagChanged();
    void RequireSafePoint(const char* refusal) const;

    std::shared_ptr<GameplayAbilitySystemWorld> world_;
    EntityHandle owner_;
    bool isOperational_ = false;
    // Costs are being paid: listeners that run meanwhile may not activate anything here.
    bool committingAbility_ = false;
    std::vector<float> costSnapshots_;
    std::vector<std::int64_t> integerCostSnapshots_;
    std::vector<std::int32_t> looseTagCounts_;
    SlotTable<AbilitySlot> abilities_;
    SlotTable<ExecutionSlot> executions_;
    GameplayAbilitySetContainer abilitySets_;
    AttributeSet attributes_;
    GameplayIntegerAttributeSet integerAttributes_;
    GameplayTagContainer tags_;
    GameplayTagContainer immunityTags_;
    GameplayEventRouter events_;
    GameplayCueManager cues_;
    ActiveGameplayEffectContainer effects_;
    AbilityTaskApi tasks_;
    engine::Subscription ownedTagsChanged_;
};

}  // namespace game
