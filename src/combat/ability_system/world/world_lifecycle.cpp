// Units come, die, are disabled and go.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"

namespace game {

std::shared_ptr<AbilitySystemComponent> GameplayAbilitySystemWorld::CreateAbilitySystem() {
    ThrowIfDisposed();
    return entities_.Create();
}

std::shared_ptr<AbilitySystemComponent> GameplayAbilitySystemWorld::CreateReusableAbilitySystem(
    const std::shared_ptr<AbilitySystemComponent>& released) {
    ThrowIfDisposed();
    return entities_.Create(released);
}

// True means that the unit was found and its death accepted. While the world is busy the work is
// merely queued, so the unit can still be operational when this returns; otherwise it is done
// before the return.
bool GameplayAbilitySystemWorld::MarkOwnerDead(EntityHandle entity) {
    if (!TryGet(entity)) return false;
    if (IsBusy())
        commandBuffer_.Enqueue(commands::MarkOwnerDead{entity});
    else
        RunOperation([&] { DeactivateOwner(entity, AbilityEndReason::OwnerDied); });
    return true;
}

bool GameplayAbilitySystemWorld::DisableOwner(EntityHandle entity) {
    if (!TryGet(entity)) return false;
    if (IsBusy())
        commandBuffer_.Enqueue(commands::DisableOwner{entity});
    else
        RunOperation([&] { DeactivateOwner(entity, AbilityEndReason::OwnerDisabled); });
    return true;
}

// The lookup is repeated here, so a unit that has gone since the request was accepted is passed
// over quietly. Both steps run even if the first one throws, and the first failure is thrown at
// the end.
void GameplayAbilitySystemWorld::DeactivateOwner(EntityHandle entity, AbilityEndReason reason) {
    AbilitySystemComponent* component = TryGet(entity);
    if (!component) return;
    FirstFailure failure;
    failure.Run([&] { component->DeactivateInternal(reason); });
    failure.Run([&] { NotifySourceInvalidated(entity); });
    failure.ThrowIfAny();
}

bool GameplayAbilitySystemWorld::DestroyAbilitySystem(EntityHandle entity) {
    // Asks the registry instead of TryGet, because a unit that has died or was disabled must still
    // be found here to be destroyed.
    if (!entities_.TryGetRegisteredAbilitySystem(entity)) return false;
    if (IsBusy()) {
        commandBuffer_.Enqueue(commands::DestroyAbilitySystem{entity});
        return true;
    }
    return RunOperation([&] { return DestroyImmediate(entity); });
}

bool GameplayAbilitySystemWorld::DestroyImmediate(EntityHandle entity) {
    AbilitySystemComponent* component = entities_.TryGetRegisteredAbilitySystem(entity);
    if (!component) return false;
    FirstFailure failure;
    failure.Run([&] { component->DeactivateInternal(AbilityEndReason::OwnerRecycled); });
    // Reached even when the deactivation threw, so a failing hook can't leave the unit registered.
    const auto released = entities_.Release(entity);
    if (released) {
        retired_.push_back(released);
        failure.Run([&] { NotifySourceInvalidated(entity); });
        if (const auto lifecycle = services_->entityLifecycle)
            failure.Run([&] { lifecycle->OnAbilitySystemDestroyed(entity); });
    }
    failure.ThrowIfAny();
    return released != nullptr;
}

void GameplayAbilitySystemWorld::NotifySourceInvalidated(EntityHandle source) {
    FirstFailure failure;
    failure.Run([&] { entityInvalidated.RaiseAllFirst(source); });
    // A copy, because the owners' handling changes the table. Taken out of the member, because it may end
    // another source in turn.
    auto owners = std::exchange(invalidationOwners_, {});
    effectSources_.CopyOwners(source, owners);
    // Handling one owner may end another one further down the list, so each handle is resolved
    // just before its use.
    for (const EntityHandle owner : owners)
        if (AbilitySystemComponent* component = TryGet(owner))
            failure.Run([&] { component->HandleSourceInvalidated(source); });
    owners.clear();
    // The emptied buffer goes back with its memory for the next call. A nested call finds the
    // member empty and works in a buffer of its own.
    invalidationOwners_ = std::move(owners);
    failure.ThrowIfAny();
}

}  // namespace game
