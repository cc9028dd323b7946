#include "field/obstacles/obstacle_placement_rules.h"
#include <algorithm>
#include "combat/unit_state/state/unit_state.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/obstacles/obstacle_ids.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

std::vector<GridUnit*> ObstaclePlacementRules::FindNeighbors(const GridUnit* unit) {
    return {};
}
bool ObstaclePlacementRules::HasLiveNeighborObstacle(const GridUnit* unit, std::string_view obstacleId) {
    return {};
}
bool ObstaclePlacementRules::IsMovementBlocked(const GridUnit* unit) {
    return {};
}
bool ObstaclePlacementRules::HasCementBucketLock(const SceneObject* object) {
    return {};
}
bool ObstaclePlacementRules::IsCombinationBlocked(const CombinableUnit* unit) {
    return {};
}

}  // namespace game
