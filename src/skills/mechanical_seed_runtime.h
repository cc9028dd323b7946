#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// A seed on the board that grows into a machine.
class MechanicalSeedRuntime : public Component {
public:
    // UNBUILT: must say whether a seed is turning into its reward right now.
    static bool IsMaturing() { return false; }
    // UNBUILT: must see to it that the component exists.
    static void EnsureInstance() {}
    // UNBUILT: must put a seed into the storage box.
    static bool GrantMechanicalSeedToStorage(bool /*pickOnSpawn*/) { return false; }
};

}  // namespace game
