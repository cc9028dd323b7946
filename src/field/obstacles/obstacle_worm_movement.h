#pragma once

#include "core/prelude.h"

#include <vector>

namespace game {

class GridTile;
class GridUnit;
class ObstacleBase;

// One move of a worm: it burrows to a random open place, throws the units there into the storage box, and
// leaves eggs where it was.
class ObstacleWormMovement {
public:
    explicit ObstacleWormMovement(ObstacleBase& obstacle) : _obstacle(obstacle) {}

    void Move();

private:
    // Gives the tile for the worm's bottom left cell; null when it fits nowhere.
    GridTile* TrySelectTargetTiles();
    bool TryCollectTargetTiles(const GridTile& origin);
    bool TryAddTargetTile(GridTile* tile);
    bool DisplaceUnitsOnTargetTiles();
    static bool DisplaceUnit(GridUnit& unit);
    static void PlaceWormOnTile(GridUnit& worm, const GridTile& tile);

    ObstacleBase& _obstacle;
    std::vector<GridTile*> _targetTiles;
};

}  // namespace game
