#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "core/vocabulary/unit_property.h"

#include <optional>

namespace game {

class GameplayCatalogSet;
class TowerBase;
struct GameplayEvent;
struct ManaMechanicConfiguration;

// Towers whose mechanism runs on mana.
class ManaMechanicRuntimeService {
public:
    // UNBUILT: must store it and reconfigure the tower.
    void SetManaMechanicPassiveConfig(EntityHandle, const ManaMechanicConfiguration&) {}
    // UNBUILT: must drop it.
    void RemoveManaMechanicPassiveConfig(EntityHandle) {}
    // UNBUILT: must add the tower's rules to a shot that is being built.
    void AppendManaMechanicProjectileRules(EntityHandle, GameplayEvent&) {}
    // UNBUILT: must apply the changes of weight.
    void FlushWeightConsumers() {}
    // UNBUILT: these three must reach the tower's binding.
    void SetManaMechanicTagIntegerBonus(TowerBase*, std::int32_t) {}
    void SetHeavyManaTagDamageFactor(TowerBase*, float) {}
    std::int32_t GetCurrentLifestealStack(const TowerBase*) const { return 0; }

    // UNBUILT: must register "GameplayAbility.Passive.ManaMechanic".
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
    // UNBUILT: must find the units that are linked to the tower.
    void RefreshLinkedObjects(TowerBase*) {}
    // UNBUILT: these must read and restore the tracks that an orbit tower has earned.
    std::optional<std::int32_t> TryGetManaOrbitExtraTrackBonus(const TowerBase*) const { return {}; }
    bool TryRestoreManaOrbitExtraTrackBonus(TowerBase*, std::int32_t /*bonus*/) { return false; }
    // UNBUILT: must give the weight that the tower has from its mana.
    std::optional<float> TryGetManaTemporaryWeight(const TowerBase*) const { return {}; }
};

}  // namespace game
