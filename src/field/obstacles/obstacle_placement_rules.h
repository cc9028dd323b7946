#pragma once

#include "core/prelude.h"

#include <string_view>
#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

class CombinableUnit;
class GridUnit;

// Who a unit's neighbours are, and whether something holds it in its place.
class ObstaclePlacementRules {
public:
    // Offers and stored items have none, wherever they lie.
    static std::vector<GridUnit*> FindNeighbors(const GridUnit* unit);
    static bool HasLiveNeighborObstacle(const GridUnit* unit, std::string_view obstacleId);
    // True for a unit set in cement, and for one beside an ancient tentacle.
    static bool IsMovementBlocked(const GridUnit* unit);
    static bool HasCementBucketLock(const SceneObject* object);
    static bool IsCombinationBlocked(const CombinableUnit* unit);
};

}  // namespace game
