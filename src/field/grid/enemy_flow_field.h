#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <cstdint>
#include <vector>

namespace game {

class GridMapManager;
class ObstacleBase;

// Tells walking enemies the way to the dragon round the obstacles, and which obstacle to break when the
// dragon is walled in. It rebuilds itself on the first question after a change. Positions beyond the board
// count as lying on its nearest border cell.
class EnemyFlowField {
public:
    explicit EnemyFlowField(GridMapManager* owner);

    bool HasValidField() const { return hasValidField_; }
    void SetHasValidField(bool isValid) { hasValidField_ = isValid; }
    void MarkDirty();
    // False while there is no board, or no base on it.
    bool EnsureField();

    bool TryGetInterpolatedDirection(Vector2 worldPosition, Vector2& direction);
    bool HasClearLineOfSight(Vector2 startWorldPosition, Vector2 targetWorldPosition);
    // Only for an enemy that can't walk to the base. `approachPosition` is the next cell on the way.
    bool TryGetBreachRoute(Vector2 worldPosition, ObstacleBase*& obstacle, Vector2& approachPosition);
    // The nearest place with room for this body, for one over which obstacles were raised. False beside them.
    bool TryGetWayOutOfObstacles(Vector2 worldPosition, float radius, Vector2& place);
    bool TryGetFieldCoordinate(Vector2 worldPosition, Vector2& fieldCoordinate) const;

private:
    struct FrontierEntry {
        float cost;
        // Of equally cheap cells the one that was found first goes first.
        std::int32_t arrival;
        Vector2Int cell;
    };

    bool RebuildField();
    void BuildNavigationGrid();
    void AssignBasementTargetDirections();
    void BuildHeatMap(std::vector<float>& costs, bool allowBreach);
    void BuildVectorField();
    bool HasReachableBoundary() const;
    bool TryGetWayAround(Vector2 worldPosition, Vector2& waypoint) const;

    std::size_t Index(Vector2Int cell) const {
        return static_cast<std::size_t>(cell.x * fieldHeight + cell.y);
    }
    bool Contains(Vector2Int cell) const;
    bool IsWalkable(Vector2Int cell) const;
    bool IsObstacleCell(Vector2Int cell) const;
    bool CanTraverse(Vector2Int current, Vector2Int next) const;
    Vector2 FieldCoordinate(Vector2 worldPosition) const;
    bool TryGetCellDirection(Vector2Int cell, Vector2& direction) const;
    Vector2 GetInterpolationSample(Vector2Int sampleCell, Vector2Int referenceCell,
                                   Vector2 fallbackDirection) const;
    bool IsLineWalkable(Vector2Int startCell, Vector2Int targetCell, Vector2 startCellCoordinate,
                        Vector2 targetCellCoordinate) const;

    Ref<GridMapManager> gridMapManager;
    // One entry a cell, column by column.
    std::vector<std::uint8_t> blockedCells, targetCells;
    std::vector<Vector2> targetDirections, vectorField;
    std::vector<float> heatMap;
    std::vector<Ref<ObstacleBase>> obstacleCells;
    // These three are empty until an enemy first asks for a breach.
    std::vector<Ref<ObstacleBase>> breachTargets;
    std::vector<Vector2Int> breachNextCells;
    std::vector<float> breachCosts;

    std::vector<Vector2Int> baseCells_;
    std::vector<FrontierEntry> frontier_;
    std::vector<std::uint8_t> settled_;

    int fieldWidth = 0, fieldHeight = 0;
    float cellSize = 1;
    Vector2 worldOrigin;
    bool hasBlockedCells = false, isBasementEnclosed = false, isDirty = true;
    bool hasValidField_ = false;
};

}  // namespace game
