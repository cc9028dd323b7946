#pragma once

#include "core/prelude.h"

namespace game {

// Finds the princess a place to begin.
struct GameplayPlayerSpawnUtility {
    static constexpr Vector2Int DefaultSpawnGridPos{4, 3};

    // Puts the main player on the free place nearest to her usual one from which she can walk away.
    static void EnsureMainPlayerSpawnPosition();
};

}  // namespace game
