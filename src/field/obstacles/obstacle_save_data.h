#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <string>

namespace game {

// One obstacle as checkpoints and shared builds hold it. The fields' names are the saved keys.
struct ObstacleSaveData {
    std::string id;
    // The world position of the footprint's bottom left cell.
    Vector2 position;
    std::int32_t hp = 0;
    std::int32_t growthRounds = 0, lastGrowthRound = 0, lastShopEffectRound = 0;
    bool skipNextShopEffect = false;

    bool operator==(const ObstacleSaveData&) const = default;
};

}  // namespace game
