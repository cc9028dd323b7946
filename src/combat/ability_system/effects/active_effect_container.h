#pragma once

#include "combat/ability_system/cues/cue_request.h"
#include "combat/ability_system/definitions/active_effect.h"
#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/ability_system/first_failure.h"
#include "combat/ability_system/slot_table.h"

#include <optional>
#include <vector>

namespace game {

class AbilitySystemComponent;
class GameplayAbilitySystemWorld;

// The live effects of one entity: applies them, merges repeated ones, times them, and takes them away again.
//
// Listeners and the effects' own logic run in the midst of this, and may remove what is being worked on.
// After each of them the effect is looked up again by its handle.
class ActiveGameplayEffectContainer {
public:
    ActiveGameplayEffectContainer(AbilitySystemComponent& owner, std::int32_t initialCapacity);
    ActiveGameplayEffectContainer(const ActiveGameplayEffectContainer&) = delete;
    ActiveGameplayEffectContainer& operator=(const ActiveGameplayEffectContainer&) = delete;

    std::int32_t ActiveCount() const { return slots_.ActiveCount(); }
    bool IsValid(EffectHandle handle) const { return slots_.TryGet(handle) != nullptr; }

    // These point to the live record, which is good until the effect ends; null when there is none.
    const ActiveGameplayEffect* TryGet(EffectHandle handle) const;
    const ActiveGameplayEffect* TryGetFirstWithTag(GameplayTagId tag) const;
    // For definitions that merge by target or by provider, applied without a configuration record.
    const ActiveGameplayEffect* TryGetTargetEffect(EffectRuntimeId id) const;
    const ActiveGameplayEffect* TryGetProviderEffect(EffectRuntimeId id, std::int32_t providerId) const;
    // Replaces the list's content, in slot order.
    void CopyTo(std::vector<ActiveGameplayEffect>& effects) const;
    template <class Visit>
    void ForEach(Visit&& visit) const {
        for (std::int32_t i = 0; i < slots_.SlotCount(); ++i)
            if (slots_.IsActive(i)) visit(slots_[i].effect);
    }

    EffectApplyResult Apply(const GameplayEffectSpec& spec);
    // Below 1 the effect ends with the given reason.
    bool SetStackCount(EffectHandle handle, std::int32_t requested,
                       GameplayEffectRemovalReason reasonWhenZero);
    bool SetMagnitude(EffectHandle handle, float magnitude);
    bool Remove(EffectHandle handle, GameplayEffectRemovalReason reason);
    void RemoveAll(GameplayEffectRemovalReason reason);
    void Reset(GameplayEffectRemovalReason reason);
    // Asks the owner to remove all others that have the tag or one below it; tells how many.
    std::int32_t DispelEffectsWithTag(GameplayTagId tag, EffectHandle excluded);

    // The scheduler calls this when a period or the end is due.
    void ProcessScheduled(EffectHandle handle, double now);
    // The owner's tags changed: effects end, pause or go on.
    void ReevaluateTagRequirements();

    // An effect also depends on the sources of merged applications, and on those that its logic retains.
    void RetainSource(EffectHandle handle, EntityHandle source);
    void HandleSourceInvalidated(EntityHandle source);
    bool RemoveSourceContribution(EffectHandle handle, EntityHandle source);
    bool RemoveSourceContribution(EffectHandle handle, const GameplaySource& source);

    // Saved games. Negative remaining times mean "never".
    bool RestoreTiming(EffectHandle handle, double remainingDuration, double remainingPeriod);
    EffectApplyResult Restore(const GameplayEffectSpec& spec, double remainingDuration,
                              double remainingPeriod, const GameplayCustomEffectStateSnapshot* savedState,
                              IGameplayPersistentEntityResolver* entities);
    void RollbackAfterFailedRestore();

    // Throws when the tables contradict each other, the definitions or the scheduler.
    void Validate() const;
    std::int32_t SourceDependencyCount() const;

private:
    using Context = GameplayEffectExecutionContext;
    using Definition = GameplayEffectDefinition;

    struct Slot {
        bool isRestored = false;
        // Its removal has begun: hooks that run meanwhile can't begin another.
        bool isEnding = false;
        // How many of the definition's tags the owner has got from this effect so far.
        std::int32_t grantedTagCount = 0;
        std::int32_t immunityTagCount = 0;
        ActiveGameplayEffect effect;
        std::vector<EntityHandle> sources;  // the latest last

        void Clear() {
            isRestored = isEnding = false;
            grantedTagCount = immunityTagCount = 0;
            effect = {};
            sources.clear();
        }
    };
    struct KeyEntry {
        std::int32_t hash;
        EffectHandle handle;
    };
    struct RestoredState {
        double remainingDuration;
        double remainingPeriod;
        const GameplayCustomEffectStateSnapshot* saved;
        IGameplayPersistentEntityResolver* entities;
    };

    GameplayAbilitySystemWorld& World() const;
    double Now() const;
    // Null also for an effect that is being removed: nothing may be added to it any more.
    Slot* Find(EffectHandle handle) {
        Slot* slot = slots_.TryGet(handle);
        return slot && !slot->isEnding ? slot : nullptr;
    }
    const Definition& DefinitionOf(const ActiveGameplayEffect& effect) const;
    Context ContextOf(const ActiveGameplayEffect& effect) const;

    // Stack keys.
    EffectStackKey MakeStackKey(const GameplayEffectSpec& spec, const Definition& definition);
    const ActiveGameplayEffect* FindByKey(const EffectStackKey& key) const;
    void ForgetKey(EffectHandle handle);

    // Applying.
    static float ResolvePeriod(const GameplayEffectSpec& spec, const Definition& definition);
    EffectRejectReason FindRefusal(const GameplayEffectSpec& spec) const;
    EffectApplyResult ExecuteInstant(const GameplayEffectSpec& spec, const Definition& definition);
    EffectApplyResult Add(const GameplayEffectSpec& spec, const Definition& definition,
                          const EffectStackKey& key, const RestoredState* restored);
    EffectHandle Occupy(const EffectStackKey& key, ICustomEffectState* state, bool isRestored);
    void SetRemainingTimes(ActiveGameplayEffect& effect, const RestoredState& restored) const;
    void Fill(Slot& slot, const GameplayEffectSpec& spec, const Definition& definition, std::int32_t stacks,
              float period) const;
    void GrantTagsAndModifiers(EffectHandle handle, const Definition& definition);
    void AnnounceAdded(EffectHandle handle, const GameplayEffectSpec& spec, const Definition& definition,
                       std::int32_t requestedStacks, const RestoredState* restored);
    EffectApplyResult Merge(EffectHandle handle, const GameplayEffectSpec& spec,
                            const Definition& definition);
    EffectApplyResult MergeCore(EffectHandle handle, const GameplayEffectSpec& spec,
                                const Definition& definition);
    std::optional<EffectApplyResult> HandleOverflow(const Context& context, const GameplayEffectSpec& spec,
                                                    std::int32_t previousStacks);
    void TakeOver(EffectHandle handle, const GameplayEffectSpec& spec, const Definition& definition,
                  std::int32_t stacks);
    void RefreshDuration(ActiveGameplayEffect& effect, const GameplayEffectSpec& spec,
                         const Definition& definition);
    void RestartPeriod(ActiveGameplayEffect& effect, const GameplayEffectSpec& spec,
                       const Definition& definition);
    void AddModifiers(EffectHandle handle);
    void RebuildModifiers(EffectHandle handle);
    void ChangeStackCount(EffectHandle handle, std::int32_t stacks);
    void NotifyStackChange(EffectHandle handle, std::int32_t previousStacks);
    // A failure in `work` removes the effect and goes on to the caller.
    template <class Work>
    auto RemoveOnFailure(EffectHandle handle, Work&& work);

    // Ending.
    // Every step runs, whatever fails.
    void CleanUpRegisteredState(EffectHandle handle, FirstFailure& failure);
    static void ReturnCustomState(ICustomEffectStateFactory& factory, ICustomEffectState* state,
                                  FirstFailure& failure);
    void ReleaseSlot(EffectHandle handle, FirstFailure& failure);
    void Rollback(EffectHandle handle, bool callHook);

    // Timing.
    double DueTime(const ActiveGameplayEffect& effect) const;
    void RefreshSchedule(ActiveGameplayEffect& effect);
    void ExecutePeriod(EffectHandle handle, double now);

    // Sources.
    void RecordSource(Slot& slot, EntityHandle source);
    bool ReleaseSource(Slot& slot, EntityHandle source);
    void ReleaseAllSources(Slot& slot);
    void WithdrawSource(EffectHandle handle, EntityHandle source);
    bool IsAcceptedSource(const Definition& definition, EntityHandle source) const;
    static void RequireContributions(const Definition& definition);

    // Events and cues; all but the lasting cue wait for the world's queue.
    void QueueEvent(GameplayEventType type, const ActiveGameplayEffect& effect, float value,
                    std::int32_t intValue);
    GameplayCueRequest MakeCue(GameplayCueId cue, GameplayCueEvent event,
                               const ActiveGameplayEffect& effect) const;
    void QueueCue(GameplayCueId cue, GameplayCueEvent event, const ActiveGameplayEffect& effect);
    void StartAddedCue(EffectHandle handle);

    AbilitySystemComponent& owner_;
    SlotTable<Slot> slots_;
    // Few enough per entity that a walk over the hashes beats any map.
    std::vector<KeyEntry> keys_;
    std::int32_t independentStackSequence_ = 0;
};

template <class Work>
auto ActiveGameplayEffectContainer::RemoveOnFailure(EffectHandle handle, Work&& work) {
    try {
        return std::forward<Work>(work)();
    } catch (...) {
        const std::exception_ptr first = std::current_exception();
        try {
            Remove(handle, GameplayEffectRemovalReason::ExecutionFailed);
        } catch (...) {
            // The failure that led here tells more.
        }
        std::rethrow_exception(first);
    }
}

}  // namespace game
