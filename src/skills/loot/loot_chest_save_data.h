#pragma once

#include "engine/base/vector.h"
#include "skills/loot/loot_chest_seed_context.h"

#include <optional>
#include <string>
#include <vector>

namespace game {

// An unopened chest in a saved run.
struct LootChestSaveData {
    Vector3 Position;
    bool IsNightChest = false;
    bool IsTokenChest = false;
    // How many options are drawn, or the number of fixed ones.
    std::int32_t OptionCount = 0;
    std::vector<float> RarityList;
    // Only a damaged file has none.
    std::optional<LootChestSeedContext> SeedContext = LootChestSeedContext();
    std::vector<std::string> FixedOptionIds;

    bool operator==(const LootChestSaveData&) const = default;
};

}  // namespace game
