#pragma once

#include "core/vocabulary/item_kinds.h"

namespace game {

// From which side enemies come: an angle in degrees, 0 to the right and 90 up.
struct DistributionData {
    // Drawn once between the two limits, or Position.
    bool UseRandomPosition = false;
    float Position = 0;
    float MinRandomPosition = 0;
    float MaxRandomPosition = 360;
    // Each enemy strays so far from it.
    float Scatter = 30;
    // A weight among the entries of its list.
    float Probability = 0.5f;
    bool operator==(const DistributionData&) const = default;
};

// How often a rarity is drawn, among the others of its list.
struct ItemRarityToWeight {
    EItemRarity rarity = EItemRarity::Rank1;
    float weight = 0;
    bool operator==(const ItemRarityToWeight&) const = default;
};

}  // namespace game
