#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "skills/night_market_piggy_bank_save_data.h"

#include <span>
#include <vector>

namespace game {

// The night market's piggy bank, which stands on the board and can't be stored.
// UNBUILT: must grow in worth from round to round.
class NightMarketPiggyBank : public Component {};

class NightMarketPiggyBankFactory {
public:
    // UNBUILT: must list the piggy banks on the board.
    static std::vector<NightMarketPiggyBankSaveData> ExportSaveData() { return {}; }
    // UNBUILT: must put them back.
    static void RestoreFromSaveData(std::span<const NightMarketPiggyBankSaveData>) {}
};

}  // namespace game
