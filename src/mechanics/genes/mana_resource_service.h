#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

// UNBUILT: must do so through each unit's state.
// Reads, adds and spends the mana of units.
class ManaResourceService {
public:
    // UNBUILT: must bring a restored unit's registration in line with its state.
    void SynchronizeRestored(SceneObject* /*unit*/) {}
};

}  // namespace game
