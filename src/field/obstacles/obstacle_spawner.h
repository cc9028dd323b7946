#pragma once

#include "engine/base/ordered_set.h"
#include "engine/scene/component.h"
#include "field/obstacles/obstacle_save_data.h"

#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace game {

class GridTile;
class GridUnit;
class ObstacleBase;
class ObstacleDataSO;

// Scatters obstacles over the board at the start of a run, places single ones for other rules, and saves and
// restores them all. It sits on "ObstacleTilemap", and its children are the one list of the field's
// obstacles. An obstacle may take a locked tile, which opens it.
class ObstacleSpawner : public Component {
public:
    static constexpr Vector2Int CardinalNeighborOffsets[] = {{0, 1}, {0, -1}, {-1, 0}, {1, 0}};

    std::vector<std::string> requireAdjacentOpenedTileObstacleIds{"O_CreepSpore"};
    // How many go on open and on locked tiles; further ones are split in the same proportion.
    std::int32_t nullSpawnCount = 3, unlockChunkSpawnCount = 2;
    // At 0 tiles are drawn evenly. Up to 0.5 those far from earlier obstacles are preferred, above it near
    // ones.
    float clusteringFactor = 0.3f;
    float minDistanceBetweenObstacles = 1;

    std::string CurrentMapId() const;
    // Does nothing while there are obstacles, or while a run is restored.
    void SpawnObstacles();
    // It lasts until the next pass asks the difficulty again.
    void SetRuntimeAdditionalObstacleCount(std::int32_t additionalCount);
    // Replaces all obstacles, and answers how many there are then.
    std::int32_t RespawnObstaclesByRule(std::int32_t totalCount);
    bool TrySpawnObstacleOnTile(GridTile* targetTile, std::string_view obstacleId);
    bool SpawnSpecificObstacle(std::string_view obstacleId);
    // The new obstacle stands on no tile.
    GridUnit* SpawnObstacleForDebugPickup(std::string_view obstacleId, Vector3 position);

    std::vector<Vector2> GetAllObstacles() const;
    std::vector<ObstacleBase*> GetSpawnedObstacleEntities() const;
    std::int32_t ClearAllSpawnedObstacles();
    bool ClearSpawnedObstacle(ObstacleBase* obstacle);
    std::vector<ObstacleSaveData> GetAllObstacleSaveData() const;
    void SyncObstacles(std::span<const ObstacleSaveData> obstacles);

    // How many of `total` go on open and on locked tiles, of which there are so many.
    std::pair<std::int32_t, std::int32_t> SplitSpawnCount(std::int32_t total, std::int32_t open,
                                                          std::int32_t locked) const;
    // Takes a difficulty's text such as "O_CursedVault|-O_Stone", which adds the one and removes the other.
    void ApplyPoolChange(std::string_view text);
    // The ids from which random obstacles are drawn.
    std::vector<std::string> ResolvePool(std::string_view mapId, bool hasClearedForest) const;

    void OnEnable() override;
    void OnDisable() override;

private:
    using Tiles = std::vector<GridTile*>;

    void RefreshDifficulty();
    void Scatter(std::int32_t total);
    void SpawnObstaclesWithDistribution(const Tiles& tiles, std::int32_t count);
    const ObstacleDataSO* ChooseObstacle(std::span<const std::string> pool, const Tiles& tiles) const;
    Tiles GetValidTiles(const ObstacleDataSO& record, const Tiles& tiles) const;
    GridTile* ChooseTile(const Tiles& tiles) const;
    float DistanceToNearestObstacle(const GridTile& tile) const;
    bool MeetsTileRequirement(const ObstacleDataSO& record, const GridTile& tile) const;
    bool CanSpawnAnother(std::string_view obstacleId) const;
    GridUnit* SpawnObstacleOnTile(GridTile* tile, std::string_view obstacleId);
    GridUnit* CreateObstacleUnit(std::string_view obstacleId);
    void Remove(ObstacleBase& obstacle);

    // Where this pass has put obstacles, to keep the next ones apart from them.
    std::vector<Vector2> spawnedPositions;
    std::int32_t runtimeAdditionalObstacleCount = 0;
    OrderedSet<std::string> runtimeDifficultyObstacleConfigs, runtimeDifficultyRemovedObstacleIds;
};

}  // namespace game
