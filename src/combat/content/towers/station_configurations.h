#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

// Mines and spikes, which pay with their own health. Health limits and multipliers in percent are of the full
// health.
struct TrapTowerConfiguration {
    std::string contentId = {};
    float cost = 0;
    float multiplier = 0;
    float radius = 0;
    float minimum = 0;
    float lowThreshold = 0;
    float lowMultiplier = 0;
    float fixedAttack = 0;
    float growth = 0;

    static const MechanismTable<TrapTowerConfiguration>& Table();
};

// Towers that leave their cell and follow the player.
struct GuardTowerConfiguration {
    std::string contentId = {};
    float spawnInterval = 0;
    float phantomDuration = 0;
    float distanceStep = 0;
    float distanceDamagePercent = 0;
    // What these two are depends on the tower.
    float primary = 0;
    float secondary = 0;
    std::int32_t lifesteal = 0;
    float phantomLifestealMultiplier = 1;
    std::int32_t overhealUnit = 1;
    std::int32_t rageStack = 0;
    std::int32_t rageRounds = 1;

    static const MechanismTable<GuardTowerConfiguration>& Table();
};

// Towers that share damage along their links: the dragon bases too.
struct ConnectorTowerConfiguration {
    std::string contentId = {};
    float baseNegateChance = 0;

    static const MechanismTable<ConnectorTowerConfiguration>& Table();
};

}  // namespace game
