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
    // UNBUILT: must add the mana, or pass it on to a funnel.
    void AddMana(SceneObject* /*unit*/, std::int32_t /*amount*/) {}
    // UNBUILT: must bring a restored unit's registration in line with its state.
    void SynchronizeRestored(SceneObject* /*unit*/) {}
};

}  // namespace game
