/*
 * Moves a worm obstacle to a random place where each tile is unlocked and holds nothing that
 * blocks it. Move picks the place, and TryCollectTargetTiles leaves its tiles in _targetTiles,
 * from which DisplaceUnitsOnTargetTiles throws the units into the storage box. The worm leaves the
 * grid before that and is registered again whether or not it succeeds. Eggs, the move effect and
 * the links follow only once the worm stands in its new place.
 */
#include "field/obstacles/obstacle_worm_movement.h"

#include "camp/event_objective_grid_unit.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/ordered_set.h"
#include "engine/base/random.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/obstacles/biome_obstacle_behaviour.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "field/obstacles/obstacle_spawner.h"
#include "mechanics/links/link_manager.h"

#include <algorithm>

namespace game {

void ObstacleWormMovement::Move() {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    GridUnitManager* units = GridUnitManager::TryGetExisting();
    GridUnit* worm = _obstacle.gridUnit.Get();
    if (_obstacle.IsDead() || !worm || !board || !units) return;
    // The search runs while the worm is still registered, which is how its own tiles come to be
    // refused. Unregistering it first would let it pick them.
    const GridTile* destination = TrySelectTargetTiles();
    if (!destination) return;

    const Vector3 from = worm->Transform().Position();
    GridTile* oldTile = board->GetTileByWorldPos(worm->CellsGroup()->Pivot());
    units->UnregisterUnitFromGridTile(worm);
    // The worm's position has not changed yet, so registering it again puts it back where it was.
    if (!DisplaceUnitsOnTargetTiles()) return units->RegisterUnitToGridTile(worm);
    PlaceWormOnTile(*worm, *destination);
    // Eggs need a tile under the old pivot that is empty once the worm has settled.
    if (auto* spawner = worm->World().FindFirst<ObstacleSpawner>(); spawner && oldTile && !oldTile->gridUnit)
        spawner->TrySpawnObstacleOnTile(oldTile, ObstacleIds::kWormEggs);
    BiomeObstacleBehaviour::PlayWormMove(_obstacle, from);
    LinkManager::UpdateBoardLinks();
}

GridTile* ObstacleWormMovement::TrySelectTargetTiles() {
    std::vector<GridTile*> candidates;
    for (const Ref<GridTile>& tile : GridMapManager::Instance()->gridTiles)
        if (tile && TryCollectTargetTiles(*tile)) candidates.push_back(tile.Get());
    if (candidates.empty()) return nullptr;
    GridTile* chosen = Random::Shared().Pick(candidates);
    // _targetTiles still holds the cells of the last tile tried, so those of the chosen one are
    // collected again.
    TryCollectTargetTiles(*chosen);
    return chosen;
}

bool ObstacleWormMovement::TryCollectTargetTiles(const GridTile& origin) {
    const GridMapManager& board = *GridMapManager::Instance();
    const Vector2Int corner = board.WorldPosToGridPos(origin.Transform().Position().XY());
    _targetTiles.clear();
    // Stops at the first refused cell, so after a false result the list is incomplete.
    return std::ranges::all_of(_obstacle.gridUnit->CellsGroup()->GetAllValidGridPos(), [&](Vector2Int cell) {
        return TryAddTargetTile(board.GetTileByGridPos(corner + cell));
    });
}

// The worm is an obstacle itself, so its own tiles are refused too.
bool ObstacleWormMovement::TryAddTargetTile(GridTile* tile) {
    if (!tile || !tile->IsUnlocked()) return false;
    const GridUnit* occupant = tile->gridUnit.Get();
    if (GridUnit::AffectsEnemyNavigation(occupant) || EventObjectiveGridUnit::Is(occupant) ||
        ObstaclePlacementRules::IsMovementBlocked(occupant))
        return false;
    _targetTiles.push_back(tile);
    return true;
}

bool ObstacleWormMovement::DisplaceUnitsOnTargetTiles() {
    // A unit that covers several target tiles enters the set once, and so is stored once.
    OrderedSet<Ref<GridUnit>> units;
    for (const GridTile* tile : _targetTiles)
        if (tile->gridUnit) units.Add(tile->gridUnit);
    if (!units.empty()) GridUnit::SetGlobalSuppressClickPick();
    for (const Ref<GridUnit>& unit : units)
        if (unit && !DisplaceUnit(*unit)) return false;
    return true;
}

bool ObstacleWormMovement::DisplaceUnit(GridUnit& unit) {
    // Read before Store, so that the item can pop up where the unit stood.
    const Vector2 position = unit.GetPosition();
    unit.ResetMouseState();
    StorageBoxController* box = StorageBoxController::TryGetExisting();
    StorageBoxItem* item = box ? box->Store(&unit) : nullptr;
    if (!item) {
        GameLog::LogWarning("[Worm] 无法将单位放入储物箱，取消本次移动：" + unit.Name());
        return false;
    }
    item->ResetVelocity();
    item->GridUnit()->SetPosition(position);
    item->ApplyPopForce();
    return true;
}

void ObstacleWormMovement::PlaceWormOnTile(GridUnit& worm, const GridTile& tile) {
    // Brings the bottom left cell onto the tile: an offset of (-0.5, -0.5) puts the worm half a
    // unit right of and above the tile's position.
    const Vector2 center = tile.Transform().Position().XY() - worm.CellsGroup()->BottomLeftOffset();
    worm.Transform().SetPosition({center, worm.Transform().Position().z});
    GridUnitManager::Instance()->RegisterUnitToGridTile(&worm);
}

}  // namespace game
