/*
 * Answers which units stand beside a given one and whether that unit may be moved or combined.
 * Both blocking questions end in IsMovementBlocked, which looks for a cement lock on the unit
 * itself and a live tentacle beside it.
 */
#include "field/obstacles/obstacle_placement_rules.h"

#include "combat/unit_state/state/unit_state.h"
#include "economy/combinable_unit.h"
#include "economy/shop_grid_unit.h"
#include "economy/storage_box_grid_unit.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/obstacles/obstacle_ids.h"

#include <algorithm>

namespace game {
namespace {

// Null is off the field as well, which lets callers pass a missing unit.
bool IsOnField(const GridUnit* unit) {
    return unit && !dynamic_cast<const ShopGridUnit*>(unit) && !dynamic_cast<const StorageBoxGridUnit*>(unit);
}

}  // namespace

std::vector<GridUnit*> ObstaclePlacementRules::FindNeighbors(const GridUnit* unit) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    // Before the board and its path finder exist, a unit simply has no neighbours.
    if (!IsOnField(unit) || !board || !board->PathFinder()) return {};
    return board->PathFinder()->FindNeighborUnits(unit);
}

bool ObstaclePlacementRules::HasLiveNeighborObstacle(const GridUnit* unit, std::string_view obstacleId) {
    return std::ranges::any_of(FindNeighbors(unit), [&](const GridUnit* neighbor) {
        const auto* obstacle = neighbor->TryGet<ObstacleBase>();
        return obstacle && !obstacle->IsDead() && obstacle->GetEntityData() &&
               obstacle->GetEntityData()->ID == obstacleId;
    });
}

bool ObstaclePlacementRules::IsMovementBlocked(const GridUnit* unit) {
    // Asked first, so an offer or a stored item is never held, not even by a cement lock.
    if (!IsOnField(unit)) return false;
    // A unit in the hand is off its tiles. Nothing holds it, whatever stands beside the place it left.
    return HasCementBucketLock(&unit->Object()) ||
           (!unit->isPicked && HasLiveNeighborObstacle(unit, ObstacleIds::kAncientTentacle));
}

bool ObstaclePlacementRules::HasCementBucketLock(const SceneObject* object) {
    if (!object) return false;
    const EntityWithData* unit = object->TryGet<TowerBase>();
    // Only towers and genes can be locked; for any other object the answer is false.
    if (!unit) unit = object->TryGet<GeneBase>();
    return unit && unit->UnitState() && unit->UnitState()->CementBucketLocked();
}

bool ObstaclePlacementRules::IsCombinationBlocked(const CombinableUnit* unit) {
    return unit && IsMovementBlocked(unit->TryGet<GridUnit>());
}

}  // namespace game
