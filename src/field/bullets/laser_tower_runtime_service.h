#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/scene/object.h"

#include <cstdint>

namespace game {

class TowerBase;
struct LaserTowerConfiguration;

// Runs the mechanisms of laser towers.
class LaserTowerRuntimeService {
public:
    // UNBUILT: must listen to kills and coins.
    void InitializeLaserTowerGameplay() {}
    // UNBUILT: must say whether the entity is a laser tower.
    bool HasConfig(EntityHandle) const { return {}; }
    // UNBUILT: must store it and start the mechanism.
    void SetLaserTowerPassiveConfig(EntityHandle, const LaserTowerConfiguration&) {}
    // UNBUILT: must drop it and stop the mechanism.
    void RemoveLaserTowerPassiveConfig(EntityHandle) {}
    // UNBUILT: must forget the tower.
    void OnLaserTowerEntityReleased(std::int32_t /*objectId*/, bool /*forget*/) {}
    // UNBUILT: these two must switch the entity's laser on and off.
    void ActivateLaserTowerMechanic(EntityHandle) {}
    void DeactivateLaserTowerMechanic(EntityHandle) {}
    // UNBUILT: these four must reach the tower's binding.
    void PrepareLaserTowerForReload(TowerBase*) {}
    void NotifyLaserTowerRestored(TowerBase*) {}
    void RefreshLaserTowerAdjacentRecipients(TowerBase*) {}
    void SetLaserTowerTagMagnitudes(TowerBase*, float /*primary*/, float /*secondary*/) {}
    // UNBUILT: these two must answer what the tower's beams carry.
    std::int32_t GetBounceCount(const SceneObject*) const { return 0; }
    std::int32_t GetPoisonStack(const SceneObject*) const { return 0; }
    // UNBUILT: must stop every laser.
    void Dispose() {}
};

}  // namespace game
