#pragma once

#include <optional>
#include <vector>

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

namespace game {

class GeneBase;
class GridMapManager;

// Measures how far the princess walks across a money tree in combat, and rolls for a coin after each stretch.
class MoneyTreeWalker {
public:
    // The chance is in percent.
    MoneyTreeWalker(GeneBase& gene, float cellsPerCoinRoll, float coinDropChance);

    void Tick();
    // Forgets the distance that was walked.
    void ResetPlayerTracking();
    float ResolveCoinRollDistance() const;

private:
    void RollCoins(float distance);
    float TravelDistance(const GridMapManager& map, Vector2 from, Vector2 to);
    bool IsOnTree(const GridMapManager& map, Vector2 position) const;
    void RefreshOccupiedCells(const GridMapManager& map);

    Ref<GeneBase> gene_;
    float moveCellsPerCoinRoll_;
    float coinDropChance_;
    std::vector<Vector2Int> occupiedGridPositions_;
    // The shares of one step, from 0 to 1, at which it enters and leaves each cell.
    std::vector<std::pair<float, float>> overlapIntervals_;
    std::optional<Vector2> lastPlayerPosition_;
    Vector2 lastOwnerPosition_;
    float walkDistance_ = 0;
};

}  // namespace game
