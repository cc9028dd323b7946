#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "core/vocabulary/unit_property.h"

#include <optional>

namespace game {

class GameplayCatalogSet;
class TowerBase;
class EnemyBase;
class TowerBase;

class IProjectileRuleWriter;
struct ManaWeaponConfiguration;

// Weapons that spend mana on their shots.
class ManaWeaponRuntimeService {
public:
    // UNBUILT: must store it and reconfigure the weapon.
    void SetManaWeaponPassiveConfig(EntityHandle, const ManaWeaponConfiguration&) {}
    // UNBUILT: must drop it.
    void RemoveManaWeaponPassiveConfig(EntityHandle) {}
    // UNBUILT: must add the weapon's hit rules to a shot.
    void AppendManaWeaponRules(IProjectileRuleWriter&, EntityHandle) {}
    // UNBUILT: must give the tower and its neighbours mana for hitting a sheep.
    void ApplyManaOnSheepHit(EnemyBase*, TowerBase*, std::int32_t /*amount*/) {}
    // UNBUILT: must raise the limit of the weapon's bonus.
    void SetManaThresholdMaximumBonus(TowerBase*, float) {}

    // UNBUILT: must register "GameplayAbility.Passive.ManaWeapon".
    static AbilityRuntimeId RegisterPassiveAbility(GameplayCatalogSet&) { return {}; }
    // UNBUILT: must listen to mana and to the level.
    void Initialize() {}
    // UNBUILT: must switch every tower off.
    void Shutdown() {}
    // UNBUILT: must switch the tower off until it gets its configuration again.
    void PrepareManaTowerForReload(TowerBase*) {}
    // UNBUILT: must forget the tower.
    void OnEntityReleased(std::int32_t /*objectId*/) {}
    // UNBUILT: must give what the tower's mana adds to the property.
    std::optional<float> TryGetManaThresholdBonus(const TowerBase*, EUnitProperty) const { return {}; }
    // UNBUILT: must find the neighbours that share the tower's mana.
    void RefreshAdjacentRecipients(TowerBase*) {}
    // UNBUILT: must take up a restored tower's mana.
    void NotifyManaTowerRestored(TowerBase*) {}
};

}  // namespace game
