/*
 * Gives components a slot and a handle made of slot index, generation and world id, and finds them
 * again by that handle. Lookups come in two strengths: registered, and registered as well as
 * operational, the second built on the first. Sources that no longer exist get handles with
 * negative indices, which need no slot and are recognised by range alone.
 */
#include "combat/ability_system/world/entity_registry.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

#include <algorithm>

namespace game {

GameplayEntityRegistry::GameplayEntityRegistry(GameplayAbilitySystemWorld& world,
                                               std::int32_t initialCapacity)
    : world_(world), slots_(std::max(8, initialCapacity)) {}

std::shared_ptr<AbilitySystemComponent> GameplayEntityRegistry::Create(
    std::shared_ptr<AbilitySystemComponent> released) {
    // A component that still has an owner, is operational or belongs to another world would end up
    // answering to two identities.
    if (released &&
        (&released->World() != &world_ || released->IsOperational() || released->Owner().IsValid()))
        engine::ThrowInvalidOperation("只能复用已由当前 World 完整回收的 AbilitySystemComponent。");
    auto component = released ? std::move(released) : std::make_shared<AbilitySystemComponent>(world_);
    const std::int32_t index = slots_.Rent();
    slots_[index] = component;
    // The slot is filled before this call, so a lookup by the new handle already finds the
    // component while it initializes.
    component->Initialize(EntityHandle(index, slots_.Generation(index), world_.Id()));
    return component;
}

std::shared_ptr<AbilitySystemComponent> GameplayEntityRegistry::Release(EntityHandle entity) {
    // Without this check an outdated handle could release the unit that has since taken the slot.
    if (!TryGetRegisteredAbilitySystem(entity)) return nullptr;
    auto component = std::move(slots_[entity.index]);
    slots_.Release(entity.index);
    return component;
}

AbilitySystemComponent* GameplayEntityRegistry::TryGetRegisteredAbilitySystem(EntityHandle entity) const {
    // Index and generation may coincide between worlds, so the world id has to be compared as
    // well.
    if (entity.worldId != world_.Id()) return nullptr;
    const auto* component = slots_.TryGet(entity);
    return component ? component->get() : nullptr;
}

AbilitySystemComponent* GameplayEntityRegistry::TryGetAbilitySystem(EntityHandle entity) const {
    AbilitySystemComponent* component = TryGetRegisteredAbilitySystem(entity);
    return component && component->IsOperational() ? component : nullptr;
}

AbilitySystemComponent* GameplayEntityRegistry::AtSlot(std::int32_t index) const {
    return index >= 0 && index < slots_.SlotCount() && slots_.IsActive(index) ? slots_[index].get() : nullptr;
}

EntityHandle GameplayEntityRegistry::CreateRetiredSourceIdentity() {
    if (!world_.IsRestoringEffects()) engine::ThrowInvalidOperation("退场身份只能在会话恢复事务中创建。");
    // Adding in 64 bits lets the checked conversion see an overflow before it can wrap.
    retiredIdentityCount_ = engine::ToInt32Checked(std::int64_t{retiredIdentityCount_} + 1);
    return EntityHandle(-retiredIdentityCount_, 1, world_.Id());
}

// Identities count downwards from -1. After two have been created, -1 and -2 are accepted and -3
// is not.
bool GameplayEntityRegistry::IsRetiredSourceIdentity(EntityHandle entity) const {
    return entity.worldId == world_.Id() && entity.generation == 1 && entity.index < 0 &&
           entity.index >= -retiredIdentityCount_;
}

}  // namespace game
