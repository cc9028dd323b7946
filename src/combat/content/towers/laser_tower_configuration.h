/*
 * Describes a laser tower's beam as one flat structure shared by all kinds. Each kind uses only
 * some of the fields, and the rest stay at their zero defaults, so the kind tells which numbers
 * mean something. Table gives the rows from which configurations are made.
 */
#pragma once

#include "combat/content/reader/mechanism_table.h"
#include "engine/base/color.h"

namespace game {

enum class LaserTowerKind : std::uint8_t {
    LaserGun,
    PhotonRifle,
    RefractLaser,
    SolarFlare,
    VeskBeam,
    DiscoBall,
    DazzleSphere,
    ElysianMirage,
    VerdantRay,
    BlastRefractor,
    ArcPrism,
    GoldlineBeam,
    PrismAegis,
    ToxicPiercer
};

// The laser of one tower.
struct LaserTowerConfiguration {
    // Starts as LaserGun, the enumerator with value zero.
    LaserTowerKind kind{};
    bool useScreenEdgeLength = false;
    bool useRandomDirection = false;
    bool boundaryBounceEnabled = false;
    std::int32_t baseBounceCount = 0;
    float bounceDamageBonusPercent = 0;
    // Both colors are clear until Beam sets them, so a configuration made without it has no
    // visible color.
    Color beamStartColor = Color::Clear();
    Color beamEndColor = Color::Clear();
    float lavaSpawnChancePercent = 0;
    float lavaScale = 0;
    float lavaTickInterval = 0;  // seconds
    std::int32_t lavaDamage = 0;
    float lavaDuration = 0;    // seconds
    float freezeDuration = 0;  // seconds
    float frozenPierceDamagePercent = 0;
    std::int32_t maximumSeedCount = 0;
    float bounceExplosionRadius = 0;
    std::int32_t bounceExplosionDamagePercent = 0;
    std::int32_t killManaGain = 0;
    // Only T_ArcPrism reads this; the table's limit for it starts at 1, not at this default.
    std::int32_t baseParallelLaserCount = 0;
    std::int32_t manaThreshold = 0;
    std::int32_t laserPerManaStep = 0;
    std::int32_t maximumManaLaserBonus = 0;
    std::int32_t coinUnitForAttack = 0;
    float attackPercentPerCoinUnit = 0;
    std::int32_t coinUnitForLaser = 0;
    std::int32_t laserPerCoinStep = 0;
    // Not read from a value: T_GoldlineBeam fixes it at 5.
    std::int32_t maximumCoinLaserBonus = 0;
    std::int32_t armorOnKill = 0;
    std::int32_t armorThreshold = 0;
    std::int32_t bouncePerArmorStep = 0;
    std::int32_t maximumArmorBounceBonus = 0;
    std::int32_t basePoisonStack = 0;
    float poisonBounceMultiplier = 0;

    static const MechanismTable<LaserTowerConfiguration>& Table();
};

}  // namespace game
