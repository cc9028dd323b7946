#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

// Effects that a tower gains from the tags of its neighbours.
class TowerTagRuntimeService {
public:
    // UNBUILT: must work out the tower's tag effects anew.
    void Reset(SceneObject* /*tower*/) {}
    // UNBUILT: must forget the tower's tag configuration and stacks.
    void Remove(std::int32_t /*objectId*/) {}
};

}  // namespace game
