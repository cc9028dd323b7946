#pragma once

#include "core/helpers/int_matrix.h"

#include <optional>

namespace game {

// Where the parts of a status bar stand on a footprint, in cells. Armor and damage share a boundary: one sits
// on it, the other hangs from it.
struct ItemStatusBarLayoutResult {
    // The footprint's top edge, from its centre.
    float BarRootY = 0;
    // From that edge.
    float BoundaryY = 0;
    float ArmorCenterX = 0;
    bool ArmorAboveBoundary = true;
    float DamageCenterX = 0;
    bool DamageAboveBoundary = false;
    // The part of the top edge that is the unit's own, from 0 to 1: beside it somebody else may stand.
    float EdgeLeft = 0, EdgeRight = 1;
    bool operator==(const ItemStatusBarLayoutResult&) const = default;
};

class ItemStatusBarLayoutCalculator {
public:
    // The cells are read as At(x, y), y upwards. None, and an error, for a shape without a clear boundary.
    static std::optional<ItemStatusBarLayoutResult> TryCalculate(const IntMatrix& cells);
};

}  // namespace game
