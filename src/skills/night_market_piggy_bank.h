#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "skills/night_market_piggy_bank_save_data.h"

#include <span>
#include <vector>

namespace game {

class GridTile;

// Marks a prop as a piggy bank. The market itself makes only genes.
class NightMarketPiggyBank : public Component {};

class NightMarketPiggyBankFactory {
public:
    static constexpr std::string_view PiggyBankGeneId = "P_PiggyBank";

    // On a free tile, drawn by lot.
    static bool Spawn(std::int32_t growthRoundInterval, std::int32_t growthPerInterval);
    static bool TryCreateAtTile(GridTile& tile, const NightMarketPiggyBankSaveData& state);

    // Piggy banks are saved as the genes that they are, so this list stays empty.
    static std::vector<NightMarketPiggyBankSaveData> ExportSaveData() { return {}; }
    // What a saved run lists there comes back as a gene.
    static void RestoreFromSaveData(std::span<const NightMarketPiggyBankSaveData> records);
};

}  // namespace game
