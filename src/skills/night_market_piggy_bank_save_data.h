#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

namespace game {

// One piggy bank of the night market, as a checkpoint holds it.
struct NightMarketPiggyBankSaveData {
    Vector2Int gridPosition;
    std::int32_t reward = 0;
    // Every so many rounds its reward grows by so much.
    std::int32_t growthRoundInterval = 0, growthPerInterval = 0;
    std::int32_t pendingRoundCount = 0;
    // -1 before the first.
    std::int32_t lastObservedRound = 0;
};

}  // namespace game
