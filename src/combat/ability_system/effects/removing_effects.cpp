// How live effects end: removed, or undone as if they had never been. Both always finish, whatever fails.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/effects/active_effect_container.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"

#include <algorithm>

namespace game {

// Takes back what the effect has registered elsewhere, for Remove and Rollback alike. Each step
// that may throw runs on its own, so a failure is noted and the rest still happens. The handle
// must name a used slot, and the slot stays in use until ReleaseSlot.
void ActiveGameplayEffectContainer::CleanUpRegisteredState(EffectHandle handle, FirstFailure& failure) {
    Slot* const slot = slots_.TryGet(handle);
    const Definition& definition = DefinitionOf(slot->effect);
    ForgetKey(handle);
    failure.Run([&] { ReleaseAllSources(*slot); });
    if (const SchedulerHandle node = std::exchange(slot->effect.scheduler, {}); node.IsValid())
        World().Scheduler().Remove(node);

    AttributeSet& attributes = owner_.Attributes();
    if (const ModifierHandle modifiers = std::exchange(slot->effect.modifierHead, {}); modifiers.IsValid()) {
        failure.Run([&] { attributes.RunTransaction([&] { attributes.RemoveModifierChain(modifiers); }); });
        // Changes that the transaction left pending are flushed here if the attributes permit it
        // at this moment; otherwise they stay pending.
        if (attributes.HasPendingChanges() && attributes.CanFlushChanges())
            failure.Run([&] { attributes.FlushChanges(); });
    }
    // The count says how many of the definition's tags were really given, from the front. If
    // adding stopped after 2 of 3, only the first two are taken back. It is set to 0 on the way,
    // so a second call would take nothing.
    const auto takeBack = [&](std::span<const GameplayTagId> tags, std::int32_t& count,
                              GameplayTagContainer& from) {
        const auto given = tags.first(static_cast<std::size_t>(std::exchange(count, 0)));
        for (const GameplayTagId tag : given) failure.Run([&] { from.RemoveTag(tag); });
    };
    takeBack(definition.GrantedTags(), slot->grantedTagCount, owner_.Tags());
    takeBack(definition.ImmunityTags(), slot->immunityTagCount, owner_.ImmunityTags());
    owner_.Events().RemoveOwnedBy(handle);
    failure.Run([&] { owner_.Cues().StopOwnedBy(handle); });
}

// The state goes back to its factory even if Reset throws.
void ActiveGameplayEffectContainer::ReturnCustomState(ICustomEffectStateFactory& factory,
                                                      ICustomEffectState* state, FirstFailure& failure) {
    failure.Run([&] { state->Reset(); });
    failure.Run([&] { factory.Return(state); });
}

// Has to be the last step, after the hooks: it gives away the custom state that their context may
// still use and frees the slot. The definition is looked up before that, since it comes from the
// effect in the slot.
void ActiveGameplayEffectContainer::ReleaseSlot(EffectHandle handle, FirstFailure& failure) {
    Slot* const slot = slots_.TryGet(handle);
    if (ICustomEffectState* state = std::exchange(slot->effect.customState, nullptr))
        ReturnCustomState(*DefinitionOf(slot->effect).CustomStateFactory(), state, failure);
    slots_.Release(handle.index);
}

// Returns false for a stale handle and for an effect that is already ending. A failure on the way
// is thrown only when everything is cleaned up and the slot is free, so an exception doesn't mean
// that the effect is still there.
bool ActiveGameplayEffectContainer::Remove(EffectHandle handle, GameplayEffectRemovalReason reason) {
    Slot* const slot = slots_.TryGet(handle);
    if (!slot || slot->isEnding) return false;
    // Set before anything else runs: cleanup and hooks may call Remove or Rollback for the same
    // effect, and those calls must return without doing it all twice.
    slot->isEnding = true;
    // A copy, because the cleanup empties the scheduler and modifier handles in the slot. Hook,
    // cue and event get the effect as it was when its removal began.
    const ActiveGameplayEffect last = slot->effect;
    const Definition& definition = DefinitionOf(last);
    FirstFailure failure;
    CleanUpRegisteredState(handle, failure);
    failure.Run([&] { definition.Logic().OnRemoved(ContextOf(last), reason); });
    QueueCue(definition.Cues().removed, GameplayCueEvent::Removed, last);
    QueueEvent(GameplayEventType::EffectRemoved, last, last.magnitude, static_cast<std::int32_t>(reason));
    ReleaseSlot(handle, failure);
    failure.ThrowIfAny();
    return true;
}

void ActiveGameplayEffectContainer::RemoveAll(GameplayEffectRemovalReason reason) {
    FirstFailure failure;
    // The slot count is read in each round, so effects that a hook adds in new slots at the end
    // are removed as well. One failing removal doesn't keep the others.
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i)
        if (slots_.IsActive(i)) failure.Run([&] { Remove(slots_[i].effect.handle, reason); });
    failure.ThrowIfAny();
}

// Keys and the stack sequence start over even if a removal failed; the failure comes out last.
void ActiveGameplayEffectContainer::Reset(GameplayEffectRemovalReason reason) {
    FirstFailure failure;
    failure.Run([&] { RemoveAll(reason); });
    keys_.clear();
    independentStackSequence_ = 0;
    failure.ThrowIfAny();
}

// Unlike Remove, it queues no cue and no event and doesn't call OnRemoved, since the effect counts
// as never having been there. Only the matching rollback hook hears of it, and only if callHook is
// set.
void ActiveGameplayEffectContainer::Rollback(EffectHandle handle, bool callHook) {
    Slot* const slot = slots_.TryGet(handle);
    if (!slot || slot->isEnding) return;
    slot->isEnding = true;
    const bool isRestored = slot->isRestored;
    // Taken before the cleanup, which clears handles in the effect.
    const Context context = ContextOf(slot->effect);
    FirstFailure failure;
    CleanUpRegisteredState(handle, failure);
    if (callHook)
        failure.Run([&] {
            if (isRestored)
                context.definition->Logic().OnRestoreRollback(context);
            else
                context.definition->Logic().OnAddedRollback(context);
        });
    ReleaseSlot(handle, failure);
    failure.ThrowIfAny();
}

void ActiveGameplayEffectContainer::RollbackAfterFailedRestore() {
    FirstFailure failure;
    // Goes from the highest slot down, so that effects restored into rising slots are undone with
    // the latest first.
    for (std::int32_t i = slots_.SlotCount() - 1; i >= 0; --i)
        if (slots_.IsActive(i)) failure.Run([&] { Rollback(slots_[i].effect.handle, true); });
    failure.ThrowIfAny();
}

// Counts the effects it asks the owner to remove. One matching tag is enough, and the catalog
// decides which tags count as related. Unlike RemoveAll it doesn't collect failures: an exception
// from a removal ends the loop and the count is lost.
std::int32_t ActiveGameplayEffectContainer::DispelEffectsWithTag(GameplayTagId tag, EffectHandle excluded) {
    const GameplayTagCatalog& tags = World().Catalogs().tags;
    std::int32_t count = 0;
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i) {
        if (!slots_.IsActive(i) || slots_[i].effect.handle == excluded) continue;
        const auto own = DefinitionOf(slots_[i].effect).EffectTags();
        if (std::none_of(own.begin(), own.end(), [&](GameplayTagId t) { return tags.IsSameOrChild(tag, t); }))
            continue;
        owner_.RemoveEffect(slots_[i].effect.handle, GameplayEffectRemovalReason::Dispelled);
        ++count;
    }
    return count;
}

}  // namespace game
