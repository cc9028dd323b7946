/*
 * Spawns units and keeps the board's tiles in step with the cells that each unit covers. A spawn
 * with placement turns and snaps the unit first and then writes it on its tiles, because
 * registration works out the covered tiles from the unit's current pivot. For the same reason a
 * unit must be unregistered before it is moved or turned. The remaining functions only read: they
 * give a unit's covered map positions and its content id.
 */
#include "field/grid/grid_unit_manager.h"

#include "economy/shop_item.h"
#include "economy/storage_box_item.h"
#include "engine/base/exact_math.h"
#include "engine/registry/register.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "run/waves/spawn_manager.h"

namespace game {

REGISTER_TYPE(GridUnitManager);

namespace {

// Calls `use` with each tile under the unit. Cells beyond the board are left out.
template <class Use>
void ForEachTileUnder(const GridUnit* unit, Use use) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!unit || !board) return;
    const GridCellsGroup& cells = *Ref(unit->CellsGroup());
    const Vector2Int origin = board->WorldPosToGridPos(cells.Pivot());
    for (const Vector2Int cell : cells.GetAllValidGridPos())
        if (GridTile* tile = board->GetTileByGridPos(origin + cell)) use(*tile);
}

// The angle is measured from straight up and is negative to the left; adding 4 before the modulo
// keeps the result in 0 to 3. For up = (-1, 0), Acos gives 90, the sign makes it -90, and (-1 + 4)
// % 4 is 3 clockwise turns.
int ClockwiseTurnsToFace(Vector2 up) {
    if (up.SquaredLength() < 1e-30f) return 0;
    const float angle = exact::Acos(Clamp(up.y / up.Length(), -1.0f, 1.0f)) * kRadiansToDegrees;
    return (RoundToInt((up.x < 0 ? -angle : angle) / 90) + 4) % 4;
}

}  // namespace

GridUnit* GridUnitManager::SpawnUnit(engine::Transform* refTrans, const std::string& id,
                                     const std::function<void(EntityWithData*)>& initializeState,
                                     bool registerPlacement) {
    EntityWithData* entity = Ref(SpawnManager::Instance())->SpawnEntity(id, initializeState);
    if (!entity) return nullptr;
    auto* unit = entity->TryGet<GridUnit>();
    if (!unit) {
        GameLog::LogError("生成GridUnit失败: " + id);
        return nullptr;
    }
    // `refTrans` is read only here, so it may be null when `registerPlacement` is false.
    if (registerPlacement) {
        AlignUnitToGridTile(unit, refTrans);
        RegisterUnitToGridTile(unit);
    }
    // This follows placement, so the tower refreshes with its final position and turn.
    if (auto* tower = unit->TryGet<TowerBase>()) tower->RefreshAttackSolverRuntimeState();
    return unit;
}

void GridUnitManager::AlignUnitToGridTile(GridUnit* unit, engine::Transform* refTrans) {
    if (!refTrans) ThrowArgumentNull("refTrans");
    AlignUnitToGridTile(unit, refTrans->Up().XY(), refTrans->Position().XY());
}

void GridUnitManager::AlignUnitToGridTile(GridUnit* unit, Vector2 up, Vector2 position) {
    if (!unit) ThrowArgumentNull("unit");
    GridCellsGroup& cells = *Ref(unit->CellsGroup());
    cells.Rotate90Clockwise(ClockwiseTurnsToFace(up));
    unit->SetPosition(position);
    // The pivot is read after the turn and the move, since it picks the tile. If there is no tile
    // there, the unit stays at the unsnapped `position`.
    if (const GridTile* tile = Ref(GridMapManager::Instance())->GetTileByWorldPos(cells.Pivot()))
        unit->SetPosition(tile->Transform().Position().XY() - cells.BottomLeftOffset());
}

void GridUnitManager::RegisterUnitToGridTile(GridUnit* unit) {
    ForEachTileUnder(unit, [&](GridTile& tile) { tile.SetGridUnit(unit); });
}

void GridUnitManager::UnregisterUnitFromGridTile(GridUnit* unit) {
    CombatCleanupBatch batch;
    ForEachTileUnder(unit, [&](GridTile& tile) {
        if (tile.gridUnit == unit) batch.Run([&] { tile.ResetGridUnit(); });
    });
    // Failures are raised only after the loop, when the unit's other tiles have had their turn.
    batch.ThrowIfFailed();
}

std::vector<Vector2Int> GridUnitManager::GetMapGridPosList(const GridUnit* unit) {
    std::vector<Vector2Int> positions;
    GetMapGridPosList(unit, positions);
    return positions;
}

void GridUnitManager::GetMapGridPosList(const GridUnit* unit, std::vector<Vector2Int>& positions) {
    positions.clear();
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!unit || !unit->CellsGroup() || !board) return;
    const GridMapManager::GridCoordinateSpace space = board->CaptureCoordinateSpace();
    // The caller's buffer first holds local cells, and the loop then overwrites each with its map
    // position.
    positions = unit->CellsGroup()->GetAllValidGridPos();
    for (Vector2Int& cell : positions)
        cell = space.WorldPosToGridPos(unit->CellsGroup()->GridPosToWorldPos(cell));
}

std::string GridUnitManager::GetUnitID(const GridUnit* unit) {
    if (!unit) return {};
    // An id that is present but empty is still returned, without trying the offer or the stored
    // item.
    if (std::optional<std::string> id = unit->GridUnit::GetEntityID()) return *id;
    if (const auto* offer = unit->TryGet<ShopItem>()) return offer->ID();
    if (const auto* stored = unit->TryGet<StorageBoxItem>()) return stored->ID();
    return {};
}

}  // namespace game
