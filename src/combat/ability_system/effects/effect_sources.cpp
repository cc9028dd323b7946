// On whom an effect depends, and what happens when one of them is gone.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/effects/active_effect_container.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {

using SourcePolicy = GameplayEffectSourceInvalidationPolicy;

// A source is listed once per effect however often it applies, and the world is told only on the
// first time. This keeps each tracking call paired with one release.
void ActiveGameplayEffectContainer::RecordSource(Slot& slot, EntityHandle source) {
    if (std::find(slot.sources.begin(), slot.sources.end(), source) != slot.sources.end()) return;
    slot.sources.push_back(source);
    World().TrackEffectSource(source, owner_.Owner());
}

// False means that the effect did not hold this source, which callers use to leave the effect
// untouched.
bool ActiveGameplayEffectContainer::ReleaseSource(Slot& slot, EntityHandle source) {
    const auto found = std::find(slot.sources.begin(), slot.sources.end(), source);
    if (found == slot.sources.end()) return false;
    slot.sources.erase(found);
    World().UntrackEffectSource(source, owner_.Owner());
    return true;
}

void ActiveGameplayEffectContainer::ReleaseAllSources(Slot& slot) {
    FirstFailure failure;
    while (!slot.sources.empty()) {
        const EntityHandle source = slot.sources.back();
        // Taken off the list before the world is told, so the loop moves on even when that call
        // fails. The first failure is thrown after all sources are released.
        slot.sources.pop_back();
        failure.Run([&] { World().UntrackEffectSource(source, owner_.Owner()); });
    }
    failure.ThrowIfAny();
}

// Adds a source without an application, so it repeats the check of the source's identity. An ended
// effect or an unaccepted source throws and leaves the list as it was.
void ActiveGameplayEffectContainer::RetainSource(EffectHandle handle, EntityHandle source) {
    Slot* const slot = Find(handle);
    if (!slot) engine::ThrowInvalidOperation("来源引用的效果已结束。");
    if (!IsAcceptedSource(DefinitionOf(slot->effect), source))
        engine::ThrowInvalidOperation("不能登记其他 World 或未知的来源身份。");
    RecordSource(*slot, source);
}

// Effects that outlive their source may also be restored with one that is gone for good.
bool ActiveGameplayEffectContainer::IsAcceptedSource(const Definition& definition,
                                                     EntityHandle source) const {
    const GameplayEntityRegistry& entities = World().Entities();
    return entities.IsValid(source) ||
           (definition.Stacking().sourceInvalidationPolicy == SourcePolicy::Keep &&
            entities.IsRetiredSourceIdentity(source));
}

void ActiveGameplayEffectContainer::HandleSourceInvalidated(EntityHandle source) {
    // A source ends once: an effect that missed it, because another one's end failed, would stay for good.
    FirstFailure failure;
    // Slots are walked by index and the count is read anew each turn, because hooks and removals
    // within the loop may change them.
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i) {
        if (!slots_.IsActive(i)) continue;
        const EffectHandle handle = slots_[i].effect.handle;
        const SourcePolicy policy = DefinitionOf(slots_[i].effect).Stacking().sourceInvalidationPolicy;
        if (policy == SourcePolicy::Keep) continue;
        failure.Run([&] {
            // The source is released first, so WithdrawSource finds only the remaining holders.
            // Effects that did not depend on it stop here.
            if (!ReleaseSource(slots_[i], source)) return;
            if (policy == SourcePolicy::RemoveEffect)
                Remove(handle, GameplayEffectRemovalReason::SourceRemoved);
            else
                WithdrawSource(handle, source);
        });
    }
    failure.ThrowIfAny();
}

// Expects the source to be off the slot's list already. The logic decides how many stacks stay: 3
// of 5 lowers the count and reports 5 as the previous one, while less than 1 ends the effect.
void ActiveGameplayEffectContainer::WithdrawSource(EffectHandle handle, EntityHandle source) {
    RemoveOnFailure(handle, [&] {
        Slot* slot = Find(handle);
        if (!slot) return;
        const std::int32_t previous = slot->effect.stackCount;
        const std::int32_t remaining =
            DefinitionOf(slot->effect).Logic().OnSourceInvalidated(ContextOf(slot->effect), source, previous);
        if (remaining < 1) {
            Remove(handle, GameplayEffectRemovalReason::SourceRemoved);
            return;
        }
        // The logic's hook may have ended the effect, so the slot is fetched again.
        slot = Find(handle);
        if (!slot) return;
        // The latest of those who still hold the effect stands for it now.
        if (slot->effect.source.entity == source && !slot->sources.empty())
            slot->effect.source = GameplaySource(slot->sources.back(), 0, 0);
        if (remaining == previous) return;
        ChangeStackCount(handle, remaining);
        NotifyStackChange(handle, previous);
    });
}

// False if the effect has ended or does not hold the source. An effect whose policy is not
// RemoveContribution throws, even when the source is unknown to it.
bool ActiveGameplayEffectContainer::RemoveSourceContribution(EffectHandle handle, EntityHandle source) {
    Slot* const slot = Find(handle);
    if (!slot) return false;
    RequireContributions(DefinitionOf(slot->effect));
    if (!ReleaseSource(*slot, source)) return false;
    WithdrawSource(handle, source);
    return true;
}

// Withdraws one particular source, not the entity as a whole: the entity stays on the slot's list,
// so its end still reaches the effect later. True means that the logic was asked, even if the
// stack count stayed the same.
bool ActiveGameplayEffectContainer::RemoveSourceContribution(EffectHandle handle,
                                                             const GameplaySource& source) {
    const Slot* const slot = Find(handle);
    if (!slot) return false;
    RequireContributions(DefinitionOf(slot->effect));
    RemoveOnFailure(handle, [&] {
        const ActiveGameplayEffect& effect = slot->effect;
        const std::int32_t previous = effect.stackCount;
        const std::int32_t remaining =
            DefinitionOf(effect).Logic().OnSourceContributionRemoved(ContextOf(effect), source, previous);
        if (remaining < 1) {
            Remove(handle, GameplayEffectRemovalReason::SourceRemoved);
        } else if (remaining != previous) {
            ChangeStackCount(handle, remaining);
            NotifyStackChange(handle, previous);
        }
    });
    return true;
}

// Only under this policy may single contributions be taken back; under the others a call is a
// usage error, not a quiet false.
void ActiveGameplayEffectContainer::RequireContributions(const Definition& definition) {
    if (definition.Stacking().sourceInvalidationPolicy != SourcePolicy::RemoveContribution)
        engine::ThrowInvalidOperation("该效果没有声明可独立撤销的来源贡献。");
}

}  // namespace game
