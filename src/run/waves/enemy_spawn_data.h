#pragma once

#include "core/prelude.h"
#include "core/vocabulary/spawn_distribution.h"
#include "engine/base/curve.h"
#include "engine/base/ref.h"
#include "engine/registry/asset.h"

#include <string>
#include <vector>

namespace game {

// A trait that enemies of a wave may carry.
struct RandomTagData {
    std::string TagID;
    // Its weight when the round's traits are chosen; a negative one counts as 0.
    std::int32_t weight = 0;
    // The share of enemies that get it, in percent.
    float Probability = 0;
    // The developer console forced it, so it needs no token.
    bool ForceApplyByDebug = false;
    bool operator==(const RandomTagData&) const = default;
};

// So many enemies of one kind, one after the other. Times are in seconds.
struct EnemySpawnDataPerPoint {
    // An id that begins with "B" makes it a boss point.
    std::string ID;
    std::int32_t Count = 0;
    float Wait = 0;
    // With 0 or less all come at once.
    float Interval = 0;
    std::vector<RandomTagData> RandomTagDatas;
    // Unique in its round; the round fills it in when it is empty.
    std::string RuntimePointKey;
    // Points of one family share their progress when a running wave is rebuilt.
    std::string RuntimeSpawnFamilyKey;
    bool EnableDistributionControl = false;
    std::vector<DistributionData> DistributionList;
    bool operator==(const EnemySpawnDataPerPoint&) const = default;
};

// One finite round as the designer wrote it.
class EnemySpawnDataPerWave : public DataAsset {
public:
    std::vector<EnemySpawnDataPerPoint> Points;
    bool Night = false;
    // Paid when the round's shop opens.
    std::int32_t Coins = 0;
    std::vector<float> LootRarityDistribution;
    std::vector<ItemRarityToWeight> ShopRarityDistribution;
    // Runs don't ask this switch: a list that isn't empty overrides the directions of all points.
    bool EnableDistributionControl = false;
    std::vector<DistributionData> DistributionList;
    std::int32_t PickTagNum = 0;
    std::vector<RandomTagData> TagPool;
};

// The rounds of a level, in "SO/EnemySpawn/Level". Endless rounds are made from the last one.
class EnemySpawnDataPerLevel : public DataAsset {
public:
    // The factor on enemy health in each round; 1 beyond the list.
    std::vector<float> DifficultyWaveFactor;
    Curve DifficultyCurve;
    std::vector<Ref<EnemySpawnDataPerWave>> Waves;
};

}  // namespace game
