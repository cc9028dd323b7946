/*
 * Brings a game to a board that can be used, and puts units and obstacles on it. The start
 * functions wait for the first shop, and the one for an open board then clears what stands in the
 * way. A new unit is spawned, moved into place and handed to Settle, which enters it in the grid,
 * renews the links and lets the game take two steps. Whatever goes through Board needs a game
 * whose grid already exists.
 */
#include "testing/play_grid.h"

#include "economy/shop_controller.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/links/link_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"

#include <algorithm>

namespace game {

void StartAtFirstShop(GameDriver& game, const PlayOptions& options) {
    const UnwatchedTime wait(game);
    game.Start(options);
    const bool isOpen = game.RunUntil([] {
        // The state alone isn't enough: a test can use the shop only once it is open and the input
        // gate has let go.
        return LevelManager::CurrentState() == LevelState::Shop && ShopController::Instance()->IsOpen() &&
               !GameplayInputGate::IsLocked();
    });
    if (!isOpen) throw Error(ErrorKind::InvalidOperation, "The first shop didn't open.");
    game.Run(1);
}

void StartOnOpenBoard(GameDriver& game, const PlayOptions& options) {
    const UnwatchedTime wait(game);
    StartAtFirstShop(game, options);
    game.Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    game.Find<UnlockChunkManager>().OpenAllChunks();
    game.Run(0.5);
}

GridMapManager& Board() {
    return *Ref(GridMapManager::TryGetExisting());
}

Aim AimAtCell(Vector2Int cell) {
    return Aim::InWorld(Board().CaptureCoordinateSpace().CellCenter(cell));
}

GridUnit* UnitOnCell(Vector2Int cell) {
    return Ref(Board().GetTileByGridPos(cell))->gridUnit.Get();
}

GridUnit& DragonUnit() {
    for (const Ref<GridTile>& tile : Board().gridTiles)
        if (tile->OccupantType() == GridUnitType::Basement) return *tile->gridUnit;
    throw Error(ErrorKind::InvalidOperation, "No dragon stands on the board.");
}

std::vector<Vector2Int> CellsHeldBy(const GridUnit& unit) {
    std::vector<Vector2Int> cells;
    // Compares addresses, so two units with the same id are told apart. A unit that no tile names
    // gives an empty list.
    for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index)
        if (const Vector2Int cell = Board().IndexToGridPos(index); UnitOnCell(cell) == &unit)
            cells.push_back(cell);
    return cells;
}

static void Settle(GameDriver& game, GridUnit& unit) {
    // Registering comes first, so that the links are worked out with the unit already on its
    // tiles.
    GridUnitManager::Instance()->RegisterUnitToGridTile(&unit);
    LinkManager::Instance()->UpdateLinks();
    game.Step(2);
}

// The caller must choose free cells, since this doesn't look for room as PutUnitNear does.
GridUnit& PutUnit(GameDriver& game, const std::string& id, Vector2Int cell, int quarterTurns) {
    GridUnit& unit = *Ref(Ref(GridUnitManager::Instance())->SpawnUnit(nullptr, id, {}, false));
    // The turn comes before the offset is read, because the bottom left corner depends on how the
    // cells lie. Subtracting the offset puts that corner on the cell, and not the unit's origin.
    unit.CellsGroup()->Rotate90Clockwise(quarterTurns);
    unit.SetPosition(Board().GridPosToWorldPos(cell) - unit.CellsGroup()->BottomLeftOffset());
    Settle(game, unit);
    return unit;
}

// Tells whether each part of the shape, where it now is, lies on a tile that exists and is free.
// The unit must not be registered yet, or it would find itself in the way.
static bool HasRoom(const GridCellsGroup& shape) {
    for (const Vector2Int part : shape.GetAllValidGridPos()) {
        Vector2Int cell;
        Board().TryWorldPosToGridPosNoClamp(shape.GridPosToWorldPos(part), cell);
        if (const GridTile* tile = Board().GetTileByGridPos(cell); !tile || tile->gridUnit) return false;
    }
    return true;
}

GridUnit& PutUnitNear(GameDriver& game, const std::string& id, Vector2 place) {
    std::vector<Vector2> corners;
    for (const Ref<GridTile>& tile : Board().gridTiles) corners.push_back(tile->Transform().Position().XY());
    // Nearness is that of the corner tile, not of the unit's middle. The sort is stable, so tiles
    // equally far away are tried in the board's order and the same board gives the same place.
    std::ranges::stable_sort(corners, {}, [place](Vector2 corner) { return Distance(corner, place); });
    GridUnit& unit = *Ref(Ref(GridUnitManager::Instance())->SpawnUnit(nullptr, id, {}, false));
    for (const Vector2 corner : corners) {
        unit.SetPosition(corner - unit.CellsGroup()->BottomLeftOffset());
        if (!HasRoom(*unit.CellsGroup())) continue;
        Settle(game, unit);
        return unit;
    }
    throw Error(ErrorKind::InvalidOperation, "The board has no room for " + id);
}

ObstacleBase& PutObstacle(GameDriver& game, std::string_view id, Vector2Int cell) {
    if (!game.Find<ObstacleSpawner>().TrySpawnObstacleOnTile(Board().GetTileByGridPos(cell), id))
        throw Error(ErrorKind::InvalidOperation,
                    Format("{0} finds no room at {1}, {2}.", id, cell.x, cell.y));
    game.Step(2);
    return UnitOnCell(cell)->Get<ObstacleBase>();
}

std::string DescribeBoardFaults() {
    std::string faults;
    for (const GridUnit* unit : Board().World().FindAll<GridUnit>()) {
        const std::vector<Vector2Int> held = CellsHeldBy(*unit);
        if (unit->isPicked) faults += Format("{0} is still picked. ", unit->Object().Name());
        // Units without data, and a gun held in the survivor's slot, needn't match the tiles, so
        // for them only the picked flag counts.
        if (!unit->TryGet<EntityWithData>() || SurvivorWeaponSlot::IsHeld(&unit->Object())) continue;
        // The order of the cells doesn't matter, but their number does: a unit over {1, 1} and {2,
        // 1} that holds only {1, 1} is reported.
        if (!std::ranges::is_permutation(held, GridUnitManager::GetMapGridPosList(unit)))
            faults += Format("{0} doesn't hold the tiles under it. ", unit->Object().Name());
    }
    return faults;
}

}  // namespace game
