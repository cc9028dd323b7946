#pragma once

#include "core/prelude.h"

namespace game {

// Finds the princess a place to begin.
struct GameplayPlayerSpawnUtility {
    static constexpr Vector2Int DefaultSpawnGridPos{4, 3};

    // Puts the main player on the free tile nearest to her usual one; she stays where she is without any.
    static void EnsureMainPlayerSpawnPosition();
};

}  // namespace game
