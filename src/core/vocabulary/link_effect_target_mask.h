#pragma once

#include <cstdint>

namespace game {

// The kinds of unit that an item's link effects reach. An item is of several kinds at once, and one in common
// with the record's mask is enough.
enum class LinkEffectTargetMask : std::int32_t {
    None = 0,
    WeaponTower = 1,
    NonConnectorGene = 2,
    WallTower = 4,
    ConnectorGene = 8,
    ShootingTower = 16,  // A weapon tower that is no trap.
    RangedTower = 32,    // A weapon tower that reaches beyond its own tiles; spikes don't.
    GuardTower = 64,
    RareItem = 128,  // Tower or gene.
    Safe = 256,
    BulletTower = 512,       // A shooting tower that sends no waves.
    FreeBulletTower = 1024,  // One whose bullets fly away from it, and can bounce; some circle.
};

}  // namespace game
