#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class TowerBase;

// Gives charging towers attack in place of the attack speed that they cannot use.
class ChargingCompensationService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit ChargingCompensationService(Dependencies&&...) {}

    // UNBUILT: must keep each bonus in step with its tower.
    void Tick() {}
    // UNBUILT: must remove the registration and its bonus.
    void Release(SceneObject*) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must turn a charging tower's bonuses to speed into attack.
    void Refresh(TowerBase*) {}
};

}  // namespace game
