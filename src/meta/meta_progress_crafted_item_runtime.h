#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

// What the camp's upgrades have given to a crafted unit.
class MetaProgressCraftedItemRuntime {
public:
    // UNBUILT: must apply the universal tag and the critical shield that the unit's state carries.
    static void ApplyState(SceneObject* /*unit*/) {}
};

}  // namespace game
