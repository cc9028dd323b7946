#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

namespace engine {
class Scene;
}

namespace game {

// The weather of a map.
class MapAtmosphere {
public:
    // UNBUILT: must be above 1 for a walk with the scene's wind and below 1 for one against it.
    static float MovementMultiplier(const Scene* /*scene*/, Vector2 /*direction*/) { return 1; }
};

}  // namespace game
