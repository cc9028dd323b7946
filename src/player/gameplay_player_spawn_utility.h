#pragma once

#include "core/prelude.h"

namespace game {

// Finds the princess a place to begin.
struct GameplayPlayerSpawnUtility {
    // UNBUILT: must move her to a free tile beside the dragon.
    static void EnsureMainPlayerSpawnPosition() {}
};

}  // namespace game
