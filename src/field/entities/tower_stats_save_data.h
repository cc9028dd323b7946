/*
 * Plain records that carry the tallies of TowerStats into a save and back, with the damage per
 * round as a list of pairs in place of a map.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The damage statistics as a run's checkpoint holds them. The fields are the members of the JSON.
namespace game {

struct RoundDamageEntry {
    std::int32_t round = 0;
    std::int64_t damage = 0;
};

struct TowerStatEntry {
    std::string towerID;
    std::int64_t damage = 0;
    std::int32_t killCount = 0;
    std::vector<RoundDamageEntry> roundDamageDict;
};

struct TowerEntityStatEntry {
    std::int32_t entityID = 0;
    // Empty when no content id was known at the export; the load then registers none.
    std::string contentId;
    std::int64_t damage = 0;
    std::int32_t killCount = 0;
    std::vector<RoundDamageEntry> roundDamageDict;
};

struct TowerPoisonStatEntry {
    std::string towerID;
    std::int64_t totalPoisonDamage = 0;
    std::int32_t poisonTicks = 0;
    std::int32_t maxStacks = 0;
};

struct TowerDamageEntry {
    std::string towerID;
    std::int64_t damage = 0;
};

struct TowerStatsSaveData {
    std::vector<TowerStatEntry> towerStats;
    std::vector<TowerEntityStatEntry> towerEntityStats;
    std::vector<TowerPoisonStatEntry> towerPoisonStats;
    // Repeats the damage found in towerStats, because the live tally is restored from this list.
    std::vector<TowerDamageEntry> towerDamageStats;
};

}  // namespace game
