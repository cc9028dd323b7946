#pragma once

#include "combat/ability_system/abilities/ability_set.h"
#include "combat/ability_system/slot_table.h"

#include <memory>
#include <vector>

namespace game {

class AbilitySystemComponent;

// The ability sets that one entity has been granted. Reached through the component's functions of like names.
class GameplayAbilitySetContainer {
public:
    explicit GameplayAbilitySetContainer(AbilitySystemComponent& owner) : owner_(owner) {}
    GameplayAbilitySetContainer(const GameplayAbilitySetContainer&) = delete;
    GameplayAbilitySetContainer& operator=(const GameplayAbilitySetContainer&) = delete;

    std::int32_t ActiveCount() const { return slots_.ActiveCount(); }
    // All or nothing. A set that is being restored gets its effects and its start later, by the two calls
    // below.
    AbilitySetHandle Grant(std::shared_ptr<const GameplayAbilitySet> set, const GameplaySource& source,
                           bool isRestoring);
    void AttachRestoredEffect(AbilitySetHandle handle, EffectHandle effect);
    void ActivateRestored(AbilitySetHandle handle);
    bool Revoke(AbilitySetHandle handle);

    // The invalid handle when there is none.
    AbilityHandle GetAbility(AbilitySetHandle handle, std::int32_t index) const;
    bool OwnsEffect(AbilitySetHandle handle, EffectHandle effect) const;
    void ValidateSaveState(AbilitySetHandle handle) const;
    // Forgets all grants; their abilities and effects are gone already.
    void Reset();
    void Validate() const { slots_.Validate(); }

private:
    // The lists keep their memory for the slot's next grant.
    struct Slot {
        std::shared_ptr<const GameplayAbilitySet> definition;
        std::vector<AbilityHandle> abilities;
        std::vector<EffectHandle> effects;
        bool isRestoring = false;
        bool isEnding = false;

        void Clear() {
            definition.reset();
            abilities.clear();
            effects.clear();
            isRestoring = isEnding = false;
        }
    };

    Slot* Find(AbilitySetHandle handle);
    const Slot* Find(AbilitySetHandle handle) const;
    Slot& RequireRestoring(AbilitySetHandle handle);
    Slot& RequireGranting(AbilitySetHandle handle);
    void ApplyInitialEffects(AbilitySetHandle handle, const GameplayAbilitySet& set,
                             const GameplaySource& source);
    void GrantAbilities(AbilitySetHandle handle, const GameplayAbilitySet& set, const GameplaySource& source);
    void Activate(AbilitySetHandle handle, std::size_t ability, const char* refusal);

    AbilitySystemComponent& owner_;
    SlotTable<Slot> slots_;
};

}  // namespace game
