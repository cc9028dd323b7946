#pragma once

#include <cstdint>

namespace game {

// The kinds of unit that an item's link effects reach.
enum class LinkEffectTargetMask : std::int32_t {
    None = 0,
    WeaponTower = 1,
    NonConnectorGene = 2,
    WallTower = 4,
    ConnectorGene = 8,
};

}  // namespace game
