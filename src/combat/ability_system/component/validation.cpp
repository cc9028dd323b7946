// Whether all tables of an ability system agree. Asked by tests after each step.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// Throws at the first rule that doesn't hold, so later checks don't run. `what` is a bare clause:
// "each effect needs one stack key" becomes "Ability system: each effect needs one stack key."
void Expect(bool holds, const char* what) {
    if (!holds) engine::ThrowInvalidOperation(std::string("Ability system: ") + what + ".");
}

}  // namespace

void ActiveGameplayEffectContainer::Validate() const {
    slots_.Validate();
    // Equal numbers alone would not show a wrong key. Together with the lookup of each effect by
    // its own key below, they leave no room for a key without an effect.
    Expect(keys_.size() == static_cast<std::size_t>(slots_.ActiveCount()), "each effect needs one stack key");
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i) {
        if (!slots_.IsActive(i)) continue;
        const Slot& slot = slots_[i];
        const ActiveGameplayEffect& effect = slot.effect;
        const Definition& definition = DefinitionOf(effect);
        // Compares index and generation, so a handle left over from an earlier use of the same
        // slot fails too.
        Expect(effect.handle == EffectHandle(i, slots_.Generation(i)), "an effect lies in the wrong slot");
        Expect(FindByKey(effect.stackKey) == &effect, "two effects share a stack key");
        Expect(effect.stackCount >= 1 && effect.stackCount <= definition.Stacking().maximumStacks,
               "a stack count is out of range");
        // Holds both ways: an inhibited effect, or one whose definition has no modifiers, must not
        // keep a modifier list.
        Expect(effect.modifierHead.IsValid() == (!effect.isInhibited && !definition.Modifiers().empty()),
               "an effect's modifiers don't fit its state");
        Expect(static_cast<std::size_t>(slot.grantedTagCount) == definition.GrantedTags().size() &&
                   static_cast<std::size_t>(slot.immunityTagCount) == definition.ImmunityTags().size(),
               "an effect's tags are incomplete");
        // A finite due time needs a live scheduler entry, and an effect that is never due must not
        // have one.
        Expect(std::isfinite(DueTime(effect)) == World().Scheduler().IsValid(effect.scheduler),
               "an effect's schedule doesn't fit its times");
    }
}

std::int32_t ActiveGameplayEffectContainer::SourceDependencyCount() const {
    std::int32_t count = 0;
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i)
        if (slots_.IsActive(i)) count += static_cast<std::int32_t>(slots_[i].sources.size());
    return count;
}

void AbilitySystemComponent::Validate() const {
    abilities_.Validate();
    executions_.Validate();
    abilitySets_.Validate();
    attributes_.Validate();
    events_.Validate();
    cues_.Validate();
    effects_.Validate();
    for (std::int32_t i = 0; i < abilities_.SlotCount(); ++i) {
        if (!abilities_.IsActive(i)) continue;
        const AbilityHandle ability(i, abilities_.Generation(i));
        // Counted afresh from the executions rather than read from a second counter. This walks
        // every execution slot for each active ability.
        std::int32_t running = 0;
        for (std::int32_t e = 0; e < executions_.SlotCount(); ++e)
            running += executions_.IsActive(e) && executions_[e].scope->Ability() == ability;
        Expect(running == abilities_[i].runningCount, "an ability counts its executions wrongly");
    }
    // Index 0 is skipped. The explicit count may be higher than the loose one but not lower: 2
    // loose with 3 explicit passes, 2 loose with 1 explicit fails.
    for (std::size_t i = 1; i < looseTagCounts_.size(); ++i)
        Expect(looseTagCounts_[i] <=
                   tags_.ReadDebugCounts(GameplayTagId(static_cast<std::int32_t>(i))).explicitCount,
               "a loose tag is missing among the tags");
}

// Each component is checked on its own first; the sums gathered on the way are then compared with
// the tables that all components share.
void GameplayAbilitySystemWorld::Validate() const {
    entities_.Validate();
    scheduler_.Validate();
    std::int32_t dependencies = 0;
    std::int32_t timedEffects = 0;
    entities_.ForEachActive([&](const AbilitySystemComponent& component) {
        component.Validate();
        dependencies += component.Effects().SourceDependencyCount();
        component.Effects().ForEach(
            [&](const ActiveGameplayEffect& effect) { timedEffects += effect.scheduler.IsValid(); });
    });
    // Equality fails in both directions, so a source table with too many dependencies is caught as
    // well as one with too few.
    Expect(dependencies == effectSources_.DependencyCount(), "a dependency on a source was lost");
    Expect(timedEffects == scheduler_.ActiveNodeCount(), "the scheduler holds an effect that is gone");
}

}  // namespace game
