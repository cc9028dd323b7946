#pragma once

#include "core/prelude.h"
#include "engine/scene/object.h"

namespace game {

// The tiles of the snow map on which a gene works twice.
class SnowAmplifierTiles {
public:
    // UNBUILT: must give 2 for a gene on such a tile.
    static std::int32_t GetMultiplier(const SceneObject* /*source*/) { return 1; }
};

}  // namespace game
