/*
 * Holds the effects active on one ability system component, finds them by handle, tag or stack
 * key, and keeps their attribute modifiers in step with magnitude and stack count. A change to
 * either is written to the slot first, and RebuildModifiers then replaces the modifier chain from
 * it. A stack change also informs the effect's logic, updates cues and queues an event. Calls into
 * logic and cues can end the effect, so methods look it up again by handle afterwards.
 */
#include "combat/ability_system/effects/active_effect_container.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/exact_math.h"

#include <algorithm>

namespace game {

ActiveGameplayEffectContainer::ActiveGameplayEffectContainer(AbilitySystemComponent& owner,
                                                             std::int32_t initialCapacity)
    : owner_(owner), slots_(std::max(4, initialCapacity)) {
    // Clamped before the cast, as a negative capacity would become a huge unsigned size; 0 gives
    // 4, 32 stays 32.
    keys_.reserve(static_cast<std::size_t>(std::max(4, initialCapacity)));
}

GameplayAbilitySystemWorld& ActiveGameplayEffectContainer::World() const {
    return owner_.World();
}

double ActiveGameplayEffectContainer::Now() const {
    return World().Clock().Time();
}

const GameplayEffectDefinition& ActiveGameplayEffectContainer::DefinitionOf(
    const ActiveGameplayEffect& effect) const {
    return World().Catalogs().effects.Get(effect.effectRuntimeId);
}

GameplayEffectExecutionContext ActiveGameplayEffectContainer::ContextOf(
    const ActiveGameplayEffect& effect) const {
    return {&owner_, effect.handle, &DefinitionOf(effect), effect.customState};
}

// --- Queries ---

const ActiveGameplayEffect* ActiveGameplayEffectContainer::TryGet(EffectHandle handle) const {
    const Slot* slot = slots_.TryGet(handle);
    return slot ? &slot->effect : nullptr;
}

const ActiveGameplayEffect* ActiveGameplayEffectContainer::TryGetFirstWithTag(GameplayTagId tag) const {
    const GameplayTagCatalog& tags = World().Catalogs().tags;
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i) {
        if (!slots_.IsActive(i)) continue;
        for (const GameplayTagId own : DefinitionOf(slots_[i].effect).EffectTags())
            if (tags.IsSameOrChild(tag, own)) return &slots_[i].effect;
    }
    return nullptr;
}

// Throws unless the definition stacks per target, the one scope that leaves the source and scope
// fields of the key unset. Null when no active effect has the key.
const ActiveGameplayEffect* ActiveGameplayEffectContainer::TryGetTargetEffect(EffectRuntimeId id) const {
    if (World().Catalogs().effects.Get(id).Stacking().scope != GameplayEffectStackingScope::Target)
        engine::ThrowArgument("唯一目标查询要求 Target 合并规则。");
    return FindByKey({.effectRuntimeId = id.value});
}

const ActiveGameplayEffect* ActiveGameplayEffectContainer::TryGetProviderEffect(
    EffectRuntimeId id, std::int32_t providerId) const {
    if (World().Catalogs().effects.Get(id).Stacking().scope != GameplayEffectStackingScope::Provider)
        engine::ThrowArgument("Provider 查询要求 Provider 合并规则。");
    return FindByKey({.effectRuntimeId = id.value, .scopeValue = providerId});
}

void ActiveGameplayEffectContainer::CopyTo(std::vector<ActiveGameplayEffect>& effects) const {
    effects.clear();
    ForEach([&](const ActiveGameplayEffect& effect) { effects.push_back(effect); });
}

// --- Stack keys ---

EffectStackKey ActiveGameplayEffectContainer::MakeStackKey(const GameplayEffectSpec& spec,
                                                           const Definition& definition) {
    // Fields that a scope does not use keep their defaults. Under Target two sources therefore get
    // equal keys for the same effect and config, while SourceEntity keeps them apart.
    EffectStackKey key{.effectRuntimeId = spec.effectRuntimeId.value,
                       .effectConfigHandle = spec.effectConfigHandle};
    switch (definition.Stacking().scope) {
        case GameplayEffectStackingScope::Target: break;
        case GameplayEffectStackingScope::SourceEntity:
            key.sourceIndex = spec.source.entity.index;
            key.sourceGeneration = spec.source.entity.generation;
            break;
        case GameplayEffectStackingScope::SourceType: key.scopeValue = spec.source.sourceTypeId; break;
        case GameplayEffectStackingScope::Provider: key.scopeValue = spec.source.providerId; break;
        // Advancing the sequence gives each independent effect a key of its own, so building a key
        // here changes the container.
        case GameplayEffectStackingScope::Independent: key.scopeValue = ++independentStackSequence_; break;
    }
    return key;
}

// The hash only narrows the search and the key in the slot decides, so a collision cannot return
// the wrong effect. Entries whose handle no longer resolves are passed over.
const ActiveGameplayEffect* ActiveGameplayEffectContainer::FindByKey(const EffectStackKey& key) const {
    const std::int32_t hash = key.GetHashCode();
    for (const KeyEntry& entry : keys_) {
        if (entry.hash != hash) continue;
        const Slot* slot = slots_.TryGet(entry.handle);
        if (slot && slot->effect.stackKey == key) return &slot->effect;
    }
    return nullptr;
}

// Fills the gap with the last entry instead of shifting the rest, so nothing may rely on the order
// of keys_.
void ActiveGameplayEffectContainer::ForgetKey(EffectHandle handle) {
    const auto entry =
        std::find_if(keys_.begin(), keys_.end(), [&](const KeyEntry& e) { return e.handle == handle; });
    if (entry == keys_.end()) return;
    *entry = keys_.back();
    keys_.pop_back();
}

// --- Modifiers and stacks ---

void ActiveGameplayEffectContainer::AddModifiers(EffectHandle handle) {
    Slot* slot = Find(handle);
    // An inhibited effect keeps its slot but adds nothing, so rebuilding one leaves it without
    // modifiers.
    if (!slot || slot->effect.isInhibited) return;
    const Definition& definition = DefinitionOf(slot->effect);
    const auto modifiers = definition.Modifiers();
    const float stackMagnitude = slot->effect.magnitude * static_cast<float>(slot->effect.stackCount);
    for (std::size_t i = 0; i < modifiers.size(); ++i) {
        AttributeModifierDefinition modifier = modifiers[i];
        // Multipliers compound while other operations scale linearly. With magnitude 1 and 3
        // stacks, a multiplier of 1.1 becomes 1.1 to the power of 3, or 1.331, and any other
        // modifier of 5 becomes 15.
        const float scaled = modifier.operation == AttributeModifierOperation::Multiply
                                 ? engine::exact::Pow(modifier.magnitude, stackMagnitude)
                                 : modifier.magnitude * stackMagnitude;
        // The logic has the last word: it gets the scaled value beside the untouched definition,
        // and its answer is what is applied.
        modifier.magnitude =
            definition.Logic().CalculateModifierMagnitude(slot->effect, modifiers[i], scaled);
        // The logic may have ended the effect; adding more would then leave modifiers with no slot
        // to hold their chain.
        slot = Find(handle);
        if (!slot) return;
        const InternedText sourceId = slot->effect.source.stableId;
        const auto key = sourceId.IsSet() ? GameplayModifierOrderKey(sourceId, definition.AssetId(),
                                                                     static_cast<std::int32_t>(i))
                                          : GameplayModifierOrderKey();
        // Kept at once, so that whatever ends the effect finds all of its modifiers.
        slot->effect.modifierHead =
            owner_.Attributes().AddModifier(modifier, handle, slot->effect.modifierHead, key);
    }
}

// Withdraws the old chain and adds a fresh one inside a single attribute transaction. Effects
// whose definition has no modifiers skip it.
void ActiveGameplayEffectContainer::RebuildModifiers(EffectHandle handle) {
    const Slot* slot = Find(handle);
    if (!slot || DefinitionOf(slot->effect).Modifiers().empty()) return;
    // The slot's head is emptied before the chain is removed, so a second call after a failure
    // sees only what AddModifiers has added since.
    const auto withdraw = [&] {
        if (Slot* live = Find(handle))
            owner_.Attributes().RemoveModifierChain(std::exchange(live->effect.modifierHead, {}));
    };
    owner_.Attributes().RunTransaction([&] {
        withdraw();
        try {
            AddModifiers(handle);
        } catch (...) {
            // An effect that lives on has all of its bonuses or none.
            withdraw();
            throw;
        }
    });
}

// Stores the count before rebuilding, because AddModifiers reads it from the slot. It tells
// nobody; SetStackCount adds the logic callback and the notification.
void ActiveGameplayEffectContainer::ChangeStackCount(EffectHandle handle, std::int32_t stacks) {
    Slot* slot = Find(handle);
    if (!slot) return;
    slot->effect.stackCount = std::min(stacks, DefinitionOf(slot->effect).Stacking().maximumStacks);
    RebuildModifiers(handle);
}

// A request below 1 removes the effect. Otherwise it is clamped: at 3 stacks with a maximum of 5,
// asking for 9 gives 5, and asking again returns true at once, with no rebuild, callback or event.
bool ActiveGameplayEffectContainer::SetStackCount(EffectHandle handle, std::int32_t requested,
                                                  GameplayEffectRemovalReason reasonWhenZero) {
    const Slot* slot = Find(handle);
    if (!slot) return false;
    if (requested < 1) return Remove(handle, reasonWhenZero);
    // Read now, since ChangeStackCount overwrites it and both the logic and the event need the old
    // count.
    const std::int32_t previous = slot->effect.stackCount;
    const std::int32_t current = std::min(requested, DefinitionOf(slot->effect).Stacking().maximumStacks);
    if (current == previous) return true;
    RemoveOnFailure(handle, [&] {
        ChangeStackCount(handle, current);
        if (const ActiveGameplayEffect* effect = TryGet(handle))
            DefinitionOf(*effect).Logic().OnStackAdjusted(ContextOf(*effect), previous, current);
        NotifyStackChange(handle, previous);
    });
    return true;
}

// An equal value returns early and spares the rebuild. Unlike a stack change, a new magnitude does
// not go through NotifyStackChange.
bool ActiveGameplayEffectContainer::SetMagnitude(EffectHandle handle, float magnitude) {
    Slot* slot = Find(handle);
    if (!slot) return false;
    if (slot->effect.magnitude == magnitude) return true;
    slot->effect.magnitude = magnitude;
    RemoveOnFailure(handle, [&] { RebuildModifiers(handle); });
    return true;
}

// --- Events and cues ---

void ActiveGameplayEffectContainer::QueueEvent(GameplayEventType type, const ActiveGameplayEffect& effect,
                                               float value, std::int32_t intValue) {
    GameplayEvent event;
    event.type = type;
    event.source = effect.source.entity;
    event.target = owner_.Owner();
    event.effect = effect.handle;
    event.value = value;
    event.intValue = intValue;
    World().EnqueueEvent(owner_.Owner(), event);
}

GameplayCueRequest ActiveGameplayEffectContainer::MakeCue(GameplayCueId cue, GameplayCueEvent event,
                                                          const ActiveGameplayEffect& effect) const {
    return {.cueId = cue,
            .event = event,
            .source = effect.source.entity,
            .target = owner_.Owner(),
            .effect = effect.handle,
            .strength = static_cast<float>(effect.stackCount),
            .stackCount = effect.stackCount};
}

void ActiveGameplayEffectContainer::QueueCue(GameplayCueId cue, GameplayCueEvent event,
                                             const ActiveGameplayEffect& effect) {
    if (cue.IsValid()) World().EnqueueCue(owner_.Owner(), MakeCue(cue, event, effect));
}

// A one-shot cue is queued, but a persistent one is started directly, because its handle must be
// stored in the slot for later updates.
void ActiveGameplayEffectContainer::StartAddedCue(EffectHandle handle) {
    const ActiveGameplayEffect* effect = TryGet(handle);
    if (!effect) return;
    const GameplayEffectCueSet& cues = DefinitionOf(*effect).Cues();
    if (!cues.addedIsPersistent) return QueueCue(cues.added, GameplayCueEvent::Added, *effect);
    if (!cues.added.IsValid()) return;
    const CueHandle cue = owner_.Cues().Start(MakeCue(cues.added, GameplayCueEvent::Added, *effect));
    // If starting the cue ended the effect, no slot is left to keep the handle, so the cue is
    // stopped here while it is still known.
    if (Slot* slot = Find(handle))
        slot->effect.persistentCue = cue;
    else
        owner_.Cues().Stop(cue, GameplayCueEvent::Removed);
}

// Must run after the new count is stored, since it reads that from the effect. Going from 2 to 5
// stacks queues an event with value 2 and intValue 5.
void ActiveGameplayEffectContainer::NotifyStackChange(EffectHandle handle, std::int32_t previousStacks) {
    const ActiveGameplayEffect* effect = TryGet(handle);
    if (!effect) return;
    const GameplayEffectCueSet& cues = DefinitionOf(*effect).Cues();
    if (effect->persistentCue.IsValid()) {
        // The persistent cue was started under the added id, so its update uses that id too;
        // stackChanged is a separate cue, queued below.
        owner_.Cues().Update(effect->persistentCue,
                             MakeCue(cues.added, GameplayCueEvent::StackChanged, *effect));
        effect = TryGet(handle);
        if (!effect) return;
    }
    QueueCue(cues.stackChanged, GameplayCueEvent::StackChanged, *effect);
    QueueEvent(GameplayEventType::EffectStackChanged, *effect, static_cast<float>(previousStacks),
               effect->stackCount);
}

}  // namespace game
