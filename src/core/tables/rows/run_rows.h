/*
 * Declares rows about the course of a run as plain data for DataTableUtils. MetaProgressData is
 * made from content records; the others are read from a JSON file named after their class. Every
 * row needs an ID that is unique in its own table, even where other fields repeat.
 */
#pragma once

#include "core/tables/table_data.h"
#include "core/vocabulary/spawn_distribution.h"

#include <string_view>
#include <vector>

namespace game {

// Rows about runs: rescue events, waves, permanent upgrades.

struct InRunEventData : TableDataBase {
    std::int32_t Order = 0, Kind = 0;
    // The required ids are one text, not a list, so whoever uses them has to split it.
    std::string NpcId, LocalizationKey, RequiredRescuedNpcIds;
    std::int32_t EarliestBattleOrdinal = 0, BattlesAfterLatestPrerequisite = 0, MinimumDifficulty = 0,
                 MinimumVictories = 0, MinimumWave = 0, MaximumWave = 0;
    bool Guaranteed = false, CanDecline = false;
    std::int32_t ObjectiveWidth = 0, ObjectiveHeight = 0, ObjectiveMaxHp = 0, RequiredSurvivalRounds = 0;
    std::string PlaceholderColor;
};

struct MetaProgressData : TableDataBase {
    static constexpr RecordSource kRecords{"SO/MetaProgress", "MetaProgressDataSO"};

    std::string Name;
    std::int32_t TabIdx = 0;
    std::string Description, Caption;
    std::int32_t UnlockCost = 0;
    std::string DiscountCondition, MechParams, MechParamDescription;
    float DiscountPercent = 0;
    std::int32_t MaxLevel = 0;
    // Costs and parameters by level are also single texts, unlike the vectors in WaveData.
    std::string LevelCosts, LevelMechParams;
};

struct WaveData : TableDataBase {
    std::string LevelFolder, WaveName;
    bool Night = false;
    std::int32_t Coins = 0;
    std::vector<float> LootRarityDistribution;
    std::vector<ItemRarityToWeight> ShopRarityDistribution;
    bool EnableDistributionControl = false;
    std::vector<DistributionData> DistributionList;
    std::int32_t PickTagNum = 0;
};

struct WavePointData : TableDataBase {
    // WaveData has the same two fields. Several points may repeat them, but each still needs an ID
    // of its own or CheckIds refuses the table.
    std::string LevelFolder, WaveName;
    std::int32_t PointIndex = 0;
    std::string EnemyID;
    std::int32_t Count = 0;
    float Wait = 0, Interval = 0;
    bool EnableDistributionControl = false;
    std::vector<DistributionData> DistributionList;
};

struct WaveTagData : TableDataBase {
    std::string TagID;
    std::int32_t Weight = 0;
    float Probability = 0;
};

struct TestData : TableDataBase {
    std::string Name;
};

// Same fields as TestData but another table, since the class name picks the file.
struct TestDataTable : TableDataBase {
    std::string Name;
};

}  // namespace game
