#pragma once

#include "engine/scene/routine.h"
#include "ui/handbook/handbook_refresh.h"

namespace game {

class EnemyDataSO;
class GeneDataSO;
class ObstacleDataSO;
class TowerDataSO;

// The records that the tabs list, loaded once. A folder without a live record is tried again the next time.
struct HandbookRecords {
    std::vector<Ref<TowerDataSO>> cachedTowerData;
    std::vector<Ref<GeneDataSO>> cachedGeneData;
    std::vector<Ref<SkillDataSO>> cachedSkillData;
    std::vector<Ref<EnemyDataSO>> cachedEnemyData;
    std::vector<Ref<EnemyTagSO>> cachedEnemyTagData;
    std::vector<Ref<ObstacleDataSO>> cachedObstacleData;

    bool HasResourceCacheForTab(HandbookTabType tab) const;
    // Warns of each folder that stays empty.
    void TryLoadResourceCacheForTab(HandbookTabType tab);
    // All that are missing, one in a frame.
    Routine EnsureResourceCachesAsync(HandbookRefreshPerformanceSample& sample);
};

}  // namespace game
