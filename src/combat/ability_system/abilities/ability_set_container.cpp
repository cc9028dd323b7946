/*
 * Each grant of a set takes a slot that records the handles of the effects and abilities it
 * brought, so that Revoke can take back just those. A new grant applies effects, grants abilities
 * and then activates some of them. A restored grant only gets its abilities at first;
 * AttachRestoredEffect and then ActivateRestored complete it. Effects and abilities can call back
 * into this container, so slots are looked up again after such calls.
 */
#include "combat/ability_system/abilities/ability_set_container.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {
namespace {

[[noreturn]] void ThrowNotSupported(std::string message) {
    throw engine::Error(engine::ErrorKind::NotSupported, std::move(message));
}

}  // namespace

// The owner is compared first, as the slots belong to this owner alone. A slot that is being
// revoked counts as gone here, though it is still occupied.
const GameplayAbilitySetContainer::Slot* GameplayAbilitySetContainer::Find(AbilitySetHandle handle) const {
    const Slot* slot = handle.owner == owner_.Owner() ? slots_.TryGet(handle) : nullptr;
    return slot && !slot->isEnding ? slot : nullptr;
}

GameplayAbilitySetContainer::Slot* GameplayAbilitySetContainer::Find(AbilitySetHandle handle) {
    return const_cast<Slot*>(std::as_const(*this).Find(handle));
}

// --- Granting ---

AbilitySetHandle GameplayAbilitySetContainer::Grant(std::shared_ptr<const GameplayAbilitySet> set,
                                                    const GameplaySource& source, bool isRestoring) {
    GameplayAbilitySystemWorld& world = owner_.World();
    if (!set) engine::ThrowArgumentNull("set");
    if (!owner_.IsOperational() || !world.Entities().IsValid(source.entity))
        engine::ThrowInvalidOperation("AbilitySet 的拥有者或来源已失效。");
    // Checked before a slot is rented, so a set that does not fit leaves nothing to undo.
    set->Validate(world.Catalogs());
    const std::int32_t index = slots_.Rent(world.RentRuntimeHandleGeneration());
    const AbilitySetHandle handle{owner_.Owner(), index, slots_.Generation(index)};
    slots_[index].definition = set;
    slots_[index].isRestoring = isRestoring;
    return world.RunOperation([&] {
        try {
            // Activation waits until all abilities are granted, so an ability that starts at once
            // finds the whole set in place. When restoring, effects and activation are left to the
            // later calls.
            if (!isRestoring) ApplyInitialEffects(handle, *set, source);
            GrantAbilities(handle, *set, source);
            if (!isRestoring)
                for (std::size_t i = 0; i < set->Abilities().size(); ++i)
                    if (set->Abilities()[i].activateOnGrant) Activate(handle, i, " 自动激活失败。");
        } catch (...) {
            // The caller should learn why the grant failed, so a failure while undoing it is
            // dropped. If the set has been revoked meanwhile, Revoke just returns false.
            const std::exception_ptr first = std::current_exception();
            FirstFailure ignored;
            ignored.Run([&] { Revoke(handle); });
            std::rethrow_exception(first);
        }
        return handle;
    });
}

void GameplayAbilitySetContainer::ApplyInitialEffects(AbilitySetHandle handle, const GameplayAbilitySet& set,
                                                      const GameplaySource& source) {
    // A copy for each grant: the set is shared, and the source differs from grant to grant.
    for (GameplayEffectSpec spec : set.Effects()) {
        spec.source = source;
        spec.rootCauseId = 0;
        const EffectApplyResult result = owner_.ApplyEffectInternal(spec);
        // Success without a valid handle is refused too, since Revoke would have nothing to
        // remove.
        if (!result.Succeeded() || !result.handle.IsValid())
            engine::ThrowInvalidOperation("AbilitySet " + set.Id() + " 初始效果被拒绝：" +
                                          std::string(NameOf(result.rejectReason)) + "。");
        RequireGranting(handle).effects.push_back(result.handle);
    }
}

void GameplayAbilitySetContainer::GrantAbilities(AbilitySetHandle handle, const GameplayAbilitySet& set,
                                                 const GameplaySource& source) {
    // Granted in the order of the definition, so index i means the same ability in the slot and in
    // the set. Activate and ValidateSaveState count on that.
    for (const AbilitySetAbility& ability : set.Abilities()) {
        const AbilityHandle granted =
            owner_.GrantAbility({.abilityRuntimeId = ability.definition, .source = source, .level = 1});
        RequireGranting(handle).abilities.push_back(granted);
    }
}

// Effects and abilities run code of their own, which may have revoked the set meanwhile.
GameplayAbilitySetContainer::Slot& GameplayAbilitySetContainer::RequireGranting(AbilitySetHandle handle) {
    if (Slot* slot = Find(handle)) return *slot;
    engine::ThrowInvalidOperation("AbilitySet 的拥有者或来源已失效。");
}

void GameplayAbilitySetContainer::Activate(AbilitySetHandle handle, std::size_t ability,
                                           const char* refusal) {
    const Slot& slot = RequireGranting(handle);
    // Shares the set, because the activation may revoke it and empty the slot while the message
    // still needs the id.
    const auto set = slot.definition;
    if (!owner_.ActivateAbility(slot.abilities[ability]).Succeeded())
        engine::ThrowInvalidOperation("AbilitySet " + set->Id() + refusal);
}

// --- Revoking ---

bool GameplayAbilitySetContainer::Revoke(AbilitySetHandle handle) {
    Slot* const slot = Find(handle);
    if (!slot) return false;
    // From here on Find hides the slot: a nested Revoke returns false, and a grant still under way
    // throws at its next lookup.
    slot->isEnding = true;
    // The last first. Read afresh each time: the end of the owner may empty the slot meanwhile.
    const auto take = [&](auto Slot::*list) {
        using Handle = typename std::remove_reference_t<decltype(slots_[0].*list)>::value_type;
        // Looked up in the slots directly, as Find would refuse a slot that is ending.
        Slot* const live = slots_.TryGet(handle);
        // An invalid handle ends the loops below. For abilities [a, b] the calls give b, a and
        // then an invalid one.
        if (!live || (live->*list).empty()) return Handle();
        const Handle last = (live->*list).back();
        (live->*list).pop_back();
        return last;
    };
    owner_.World().RunOperation([&] {
        FirstFailure failure;
        // Abilities go before effects, the reverse of granting. One that fails to go does not keep
        // the rest from being removed.
        for (auto ability = take(&Slot::abilities); ability.IsValid(); ability = take(&Slot::abilities))
            failure.Run([&] { owner_.RemoveAbilityInternal(ability); });
        for (auto effect = take(&Slot::effects); effect.IsValid(); effect = take(&Slot::effects))
            failure.Run([&] { owner_.Effects().Remove(effect, GameplayEffectRemovalReason::SourceRemoved); });
        // A Reset during the removals may have released the slot already. The handle is checked,
        // not just the index, so a slot rented anew is left alone.
        if (slots_.TryGet(handle)) slots_.Release(handle.index);
        failure.ThrowIfAny();
    });
    return true;
}

// Only frees the slots; the abilities and effects recorded in them are not removed here.
void GameplayAbilitySetContainer::Reset() {
    for (std::int32_t i = slots_.SlotCount() - 1; i >= 0; --i)
        if (slots_.IsActive(i)) slots_.Release(i);
}

// --- Reading ---

AbilityHandle GameplayAbilitySetContainer::GetAbility(AbilitySetHandle handle, std::int32_t index) const {
    // While a grant is under way, an index whose ability has not been granted yet also gives an
    // empty handle.
    const Slot* slot = Find(handle);
    if (!slot || index < 0 || static_cast<std::size_t>(index) >= slot->abilities.size()) return {};
    return slot->abilities[static_cast<std::size_t>(index)];
}

bool GameplayAbilitySetContainer::OwnsEffect(AbilitySetHandle handle, EffectHandle effect) const {
    const Slot* slot = Find(handle);
    return slot && std::find(slot->effects.begin(), slot->effects.end(), effect) != slot->effects.end();
}

// --- Saved games ---

GameplayAbilitySetContainer::Slot& GameplayAbilitySetContainer::RequireRestoring(AbilitySetHandle handle) {
    // Holds from a restoring Grant until ActivateRestored clears the flag; after that no more
    // effects can be attached.
    Slot* slot = Find(handle);
    if (!slot || !slot->isRestoring) engine::ThrowInvalidOperation("恢复的授予身份已经失效。");
    return *slot;
}

void GameplayAbilitySetContainer::AttachRestoredEffect(AbilitySetHandle handle, EffectHandle effect) {
    Slot& slot = RequireRestoring(handle);
    const ActiveGameplayEffectContainer& live = owner_.Effects();
    const ActiveGameplayEffect* const restored = live.TryGet(effect);
    if (!restored) engine::ThrowInvalidOperation("恢复的授予效果已失效。");
    const auto specs = slot.definition->Effects();
    // Both the runtime id and the config handle must match an effect of the set.
    const bool isOfThisSet = std::any_of(specs.begin(), specs.end(), [&](const GameplayEffectSpec& spec) {
        return spec.effectRuntimeId == restored->effectRuntimeId &&
               spec.effectConfigHandle == restored->effectConfigHandle;
    });
    // A set with two effects takes two at most: a third is refused even if it matches one of them.
    if (!isOfThisSet || slot.effects.size() >= specs.size())
        engine::ThrowInvalidOperation("恢复的效果不属于当前授予定义。");
    for (const EffectHandle attached : slot.effects) {
        // An attached effect that has ended since is not found and so does not count as a
        // duplicate.
        const ActiveGameplayEffect* other = live.TryGet(attached);
        if (other && other->effectRuntimeId == restored->effectRuntimeId)
            engine::ThrowInvalidOperation("存档重复声明了同一授予效果。");
    }
    // One effect may belong to one grant only, or revoking one would take it from the other. The
    // search covers all occupied slots, this one and those being revoked included.
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i) {
        const auto& owned = slots_[i].effects;
        if (slots_.IsActive(i) && std::find(owned.begin(), owned.end(), effect) != owned.end())
            engine::ThrowInvalidOperation("效果已有授予所有者。");
    }
    slot.effects.push_back(effect);
}

void GameplayAbilitySetContainer::ActivateRestored(AbilitySetHandle handle) {
    Slot& slot = RequireRestoring(handle);
    // Cleared before anything is activated, so ability code that runs below already sees an
    // ordinary grant.
    slot.isRestoring = false;
    // Kept alive for the loop, as an activation may empty the slot. The next Activate then throws.
    const auto set = slot.definition;
    for (std::size_t i = 0; i < set->Abilities().size(); ++i) {
        if (!set->Abilities()[i].activateOnGrant) continue;
        // Activating again runs the ability from its start, so only passive logic that says it can
        // be rebuilt this way is let through.
        const GameplayAbilityDefinition& definition =
            owner_.World().Catalogs().abilities.Get(set->Abilities()[i].definition);
        if (definition.ExecutionPolicy() != GameplayAbilityExecutionPolicy::Passive ||
            !definition.Logic().CanRebuildPassiveFromSave())
            ThrowNotSupported("读档不能重新执行非无状态被动能力：" + definition.AssetId());
        Activate(handle, i, " 恢复激活失败。");
    }
}

void GameplayAbilitySetContainer::ValidateSaveState(AbilitySetHandle handle) const {
    const Slot* const slot = Find(handle);
    if (!slot || slot->isRestoring) ThrowNotSupported("授予身份无效或仍在恢复，不能保存。");
    // The flag is taken from the same index in the definition, which tells the check whether this
    // ability was to start with the grant.
    for (std::size_t i = 0; i < slot->abilities.size(); ++i)
        owner_.ValidateAbilitySaveState(slot->abilities[i], slot->definition->Abilities()[i].activateOnGrant);
}

}  // namespace game
