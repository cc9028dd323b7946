/*
 * Hooks tower weapon passives into the moment a projectile is built. The shared event handler
 * passes the event and the owning tower to AppendToShot, and each override asks its runtime for
 * that tower's config and, if there is one, hands it back to be appended to the same event.
 */
#include "combat/statuses/effects/weapon_passive_abilities.h"

#include "combat/ability_system/component/ability_system_component.h"

namespace game {

void WeaponPassiveAbility::ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) {
    if (event.type == GameplayEventType::ProjectileBuilding) AppendToShot(event, owner.Owner());
}

void PlagueGunPassiveAbility::AppendToShot(GameplayEvent& shot, EntityHandle tower) {
    // An empty optional means that the tower has no such config, and this ability then leaves the
    // shot alone.
    if (const auto config = runtime_.TryGetPlagueGunConfig(tower))
        runtime_.AppendPlagueGunConfiguration(shot, tower, *config);
}

void AcidPoolWeaponPassiveAbility::AppendToShot(GameplayEvent& shot, EntityHandle tower) {
    if (const auto config = runtime_.TryGetAcidPoolConfig(tower))
        runtime_.AppendAcidPoolConfiguration(shot, tower, *config);
}

void LavaPoolWeaponPassiveAbility::AppendToShot(GameplayEvent& shot, EntityHandle tower) {
    if (const auto config = runtime_.TryGetLavaPoolConfig(tower))
        runtime_.AppendLavaPoolConfiguration(shot, tower, *config);
}

void ProjectileStatusPassiveAbility::AppendToShot(GameplayEvent& shot, EntityHandle tower) {
    if (const auto config = runtime_.TryGetConfig(tower)) runtime_.AppendConfiguration(shot, tower, *config);
}

}  // namespace game
