#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

// The marks that make enemies take more damage from guards.
class GuardCommanderMarkService {
public:
    // UNBUILT: must take the mark off the target.
    void Remove(SceneObject* /*target*/) {}
};

}  // namespace game
