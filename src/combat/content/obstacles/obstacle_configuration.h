#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

// What the obstacles of one landscape do to their neighbours.
struct BiomeObstacleConfiguration {
    std::int32_t damageReduction = 0;
    std::int32_t fruitCount = 0;
    std::int32_t snowballCount = 0;
    std::int32_t healing = 0;
    std::int32_t hatchRounds = 0;
    float attackPenalty = 0;
    float rootDuration = 0;
    float rootCooldown = 0;
    float rootRadius = 0;
    float reflectionBonus = 0;
    float magneticRadius = 0;
    float magneticForce = 0;
    float freezeDuration = 0;
    float freezeInterval = 0;
    float freezeRadius = 0;
    float attackBonus = 0;
    float healInterval = 0;
};

// The values of one kind of obstacle; the fields of all others stay 0.
struct ObstacleRuntimeConfiguration {
    // Without the number of a variant: "O_GoldMine2" is "O_GoldMine".
    std::string contentId = {};
    float goldMineCoinReward = 0;
    float mineShaftCoinReward = 0;
    float lockedSafeDamageThreshold = 0;
    float lockedSafeCoinPerTrigger = 0;
    float legacyBoxRewardCount = 0;
    float cursedVaultCoinReward = 0;
    float cursedVaultCurseCount = 0;
    float cursedVaultCurseDuration = 0;
    float tombStoneGhostMinimum = 0;
    float tombStoneGhostMaximum = 0;
    float aetheriumRangeBonus = 0;
    float aetheriumSpeedPenalty = 0;
    float wineDamageMinimum = 0;
    float wineDamageMaximum = 0;
    float utopiaBiasPercent = 0;
    BiomeObstacleConfiguration biome = {};

    // An obstacle that isn't in the table must have no values. Values that don't fit are an argument error.
    static ObstacleRuntimeConfiguration Parse(std::string_view contentId, std::string_view mechanismText);
    static ObstacleRuntimeConfiguration Parse(std::string_view contentId, MechanismValues values);
    static std::string_view NormalizeId(std::string_view contentId);
    static std::int32_t RequiredValueCount(std::string_view contentId);

    static const MechanismTable<ObstacleRuntimeConfiguration>& Table();
};

}  // namespace game
