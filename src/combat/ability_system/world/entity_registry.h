#pragma once

#include "combat/ability_system/slot_table.h"
#include "combat/ability_system/values/handles.h"

#include <memory>

namespace game {

class AbilitySystemComponent;
class GameplayAbilitySystemWorld;

// Finds the ability system behind a handle.
class IEntityResolver {
public:
    virtual ~IEntityResolver() = default;
    // Registered, and takes part in play.
    virtual bool IsValid(EntityHandle entity) const = 0;
    // Null unless IsValid.
    virtual AbilitySystemComponent* TryGetAbilitySystem(EntityHandle entity) const = 0;
};

// All units of one world. A handle that outlives its unit never reaches the slot's next one.
class GameplayEntityRegistry final : public IEntityResolver {
public:
    GameplayEntityRegistry(GameplayAbilitySystemWorld& world, std::int32_t initialCapacity);

    std::int32_t ActiveCount() const { return slots_.ActiveCount(); }
    // A new component, or a fully released one of this world under a new handle.
    std::shared_ptr<AbilitySystemComponent> Create(std::shared_ptr<AbilitySystemComponent> released = {});
    // The component that was registered, or null when the handle names no live slot.
    std::shared_ptr<AbilitySystemComponent> Release(EntityHandle entity);

    bool IsValid(EntityHandle entity) const override { return TryGetAbilitySystem(entity) != nullptr; }
    AbilitySystemComponent* TryGetAbilitySystem(EntityHandle entity) const override;
    // Also finds dead and disabled units that are not destroyed yet.
    AbilitySystemComponent* TryGetRegisteredAbilitySystem(EntityHandle entity) const;

    // In slot order. The visitor may create and release units.
    template <class Visit>
    void ForEachActive(Visit&& visit) const {
        for (std::int32_t i = 0; i < slots_.SlotCount(); ++i)
            if (slots_.IsActive(i)) visit(*slots_[i]);
    }
    std::int32_t SlotCount() const { return slots_.SlotCount(); }
    // Null for a free slot.
    AbilitySystemComponent* AtSlot(std::int32_t index) const;

    // A name for the source of a restored effect when that source no longer exists; only while effects are
    // being restored.
    EntityHandle CreateRetiredSourceIdentity();
    bool IsRetiredSourceIdentity(EntityHandle entity) const;

    void Validate() const { slots_.Validate(); }

private:
    GameplayAbilitySystemWorld& world_;
    SlotTable<std::shared_ptr<AbilitySystemComponent>> slots_;
    std::int32_t retiredIdentityCount_ = 0;
};

}  // namespace game
