#pragma once

#include "run/waves/enemy_spawn_data.h"

#include <map>
#include <memory>
#include <optional>
#include <span>

namespace game {

// A round as checkpoints store it and as difficulty rules rewrite it. The fields' names are the saved keys.
struct RoundRuntimeDataSnapshot {
    std::int32_t RoundIndex = 0;
    std::vector<EnemySpawnDataPerPoint> Points;
    bool Night = false;
    std::int32_t Coins = 0;
    std::vector<float> LootRarityDistribution;
    std::vector<ItemRarityToWeight> ShopRarityDistribution;
    std::vector<DistributionData> DistributionList;
    std::int32_t PickTagNum = 0;
    std::vector<RandomTagData> TagPool;
    float HealthFactor = 0;
    float EnemyAttackFactor = 1;
    float EnemySpeedFactor = 1;
    float EnemyMassFactor = 1;
    bool IsBossWave = false;
    bool HasFiniteEnd = false;
    std::string RoundDisplayText;

    // How many of the kind the points planned when this was first asked, whatever became of them since.
    std::int32_t GetEnemyCountBeforeReplacements(std::string_view enemyId);

private:
    std::optional<std::map<std::string, std::int32_t, std::less<>>> enemyCountsBeforeReplacements_;
};

class RoundRuntimeData;
using RoundRuntimeDataPtr = std::shared_ptr<RoundRuntimeData>;

// One round of a run, resolved. It never changes, so the addresses of its points and directions name them.
class RoundRuntimeData {
public:
    // Points without keys get theirs, and no tag stays forced.
    explicit RoundRuntimeData(const RoundRuntimeDataSnapshot& values);

    // Attack, speed and mass factors that are not above 0 become 1: older saves don't have them.
    static RoundRuntimeDataPtr FromSnapshot(const RoundRuntimeDataSnapshot& snapshot);
    static RoundRuntimeDataPtr FromSnapshot(const RoundRuntimeDataSnapshot* snapshot);
    RoundRuntimeDataSnapshot CreateSnapshot() const { return values_; }

    // Counts from 0.
    std::int32_t RoundIndex() const { return values_.RoundIndex; }
    const std::vector<EnemySpawnDataPerPoint>& Points() const { return values_.Points; }
    bool Night() const { return values_.Night; }
    std::int32_t Coins() const { return values_.Coins; }
    const std::vector<float>& LootRarityDistribution() const { return values_.LootRarityDistribution; }
    const std::vector<ItemRarityToWeight>& ShopRarityDistribution() const {
        return values_.ShopRarityDistribution;
    }
    const std::vector<DistributionData>& DistributionList() const { return values_.DistributionList; }
    bool EnableDistributionControl() const { return !values_.DistributionList.empty(); }
    std::int32_t PickTagNum() const { return values_.PickTagNum; }
    const std::vector<RandomTagData>& TagPool() const { return values_.TagPool; }
    float HealthFactor() const { return values_.HealthFactor; }
    float EnemyAttackFactor() const { return values_.EnemyAttackFactor; }
    float EnemySpeedFactor() const { return values_.EnemySpeedFactor; }
    float EnemyMassFactor() const { return values_.EnemyMassFactor; }
    bool IsBossWave() const { return values_.IsBossWave; }
    // It was resolved while the run was not endless.
    bool HasFiniteEnd() const { return values_.HasFiniteEnd; }
    // "3/12" or "14/∞".
    const std::string& RoundDisplayText() const { return values_.RoundDisplayText; }

    // A copy of a tag is never forced.
    static std::vector<RandomTagData> CloneTagPool(std::span<const RandomTagData> tags);
    static std::vector<DistributionData> CloneDistributionList(std::span<const DistributionData> directions);
    static EnemySpawnDataPerPoint ClonePoint(const EnemySpawnDataPerPoint& point);

private:
    RoundRuntimeDataSnapshot values_;
};

}  // namespace game
