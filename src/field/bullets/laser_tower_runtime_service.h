#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

#include <cstdint>

namespace game {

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
};

}  // namespace game
