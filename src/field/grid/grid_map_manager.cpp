/*
 * Keeps the board: the list of tiles, the map from cells to tiles that is built from it, and the
 * conversion between world and grid positions. At the start of play InitGridTilesMap builds the
 * map and raises OnGridMapInitialized. SetGridTiles lays the board out instead, sorting and
 * painting the tiles and snapping the units, and raises nothing. Both go through BuildTilesMap,
 * which drops the cached coordinate space and marks the flow field dirty. The list must be in row
 * order by then, because a tile's index alone decides its cell.
 */
#include "field/grid/grid_map_manager.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/base_register.h"
#include "field/grid/enemy_flow_field.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_unit.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(GridMapManager)
    .Field("mapSize", &GridMapManager::mapSize)
    .Field("gridTiles", &GridMapManager::gridTiles)
    .Field("tileSprites", &GridMapManager::tileSprites);
MAY_STAY_EMPTY(GridMapManager, "gridTiles");

Event<> GridMapManager::OnGridMapInitialized;

GridTilesMap::GridTilesMap(int width, int height)
    : width_(width), height_(height), tiles_(static_cast<std::size_t>(width * height)) {}

void GridTilesMap::Set(Vector2Int at, GridTile* tile) {
    // Stops a list that is too long for mapSize: on a board of 3 by 2 the seventh tile has index
    // 6, which is cell (0, 2), above the top row.
    if (!Contains(at))
        throw Error(ErrorKind::IndexOutOfRange, "The board has more tiles than its size allows.");
    tiles_[Index(at)] = tile;
}

bool GridMapManager::GridCoordinateSpace::TryWorldPosToGridPosNoClamp(Vector2 world,
                                                                      Vector2Int& position) const {
    // The origin is the middle of cell (0, 0), so rounding finds the cell. With origin 1 and size
    // 2, a world x of 4.2 gives 1.6 and thus column 2.
    position = {RoundToInt((world.x - origin_.x) / size_), RoundToInt((world.y - origin_.y) / size_)};
    return position.x >= 0 && position.x < dimensions_.x && position.y >= 0 && position.y < dimensions_.y;
}

Vector2Int GridMapManager::GridCoordinateSpace::WorldPosToGridPos(Vector2 world) const {
    Vector2Int position;
    TryWorldPosToGridPosNoClamp(world, position);
    return {Clamp(position.x, 0, dimensions_.x - 1), Clamp(position.y, 0, dimensions_.y - 1)};
}

// Defined here because the header only declares EnemyFlowField, and the unique_ptr needs the whole
// type to destroy it.
GridMapManager::GridMapManager() = default;
GridMapManager::~GridMapManager() = default;

void GridMapManager::OnCreate() {
    Singleton::OnCreate();
    pathFinder_ = Object().TryGetBelow<GridMapPathFinder>();
    flowField_ = std::make_unique<game::EnemyFlowField>(this);
    // The event belongs to GridUnit and not to this object, so OnDestroy has to take the handler
    // off again.
    GridUnit::OnEnemyNavigationChanged.Add(this, &GridMapManager::MarkEnemyFlowFieldDirty);
}

void GridMapManager::OnDestroy() {
    GridUnit::OnEnemyNavigationChanged.Remove(this, &GridMapManager::MarkEnemyFlowFieldDirty);
}

GridMapPathFinder* GridMapManager::PathFinder() const {
    return pathFinder_.Get();
}

void GridMapManager::MarkEnemyFlowFieldDirty() {
    // The test lets a tile map be built before OnCreate, when there is no flow field yet.
    if (flowField_) flowField_->MarkDirty();
}

// Measures the first two tiles of the list. In a row they differ in x, on a board one tile wide in
// y, and the greater difference is the size. The tiles must be sorted, and with fewer than two of
// them at() throws.
float GridMapManager::cellSize() const {
    const Vector3 step = gridTiles.at(1)->Transform().Position() - gridTiles.at(0)->Transform().Position();
    return std::max(step.x, step.y);
}

Vector2 GridMapManager::GridPosToWorldPos(Vector2Int position) const {
    if (!gridTilesMap.Contains(position))
        throw Error(ErrorKind::IndexOutOfRange,
                    Format("({0}, {1}) is not on the board.", position.x, position.y));
    return Ref<GridTile>(gridTilesMap.At(position))->Transform().Position().XY();
}

Vector2Int GridMapManager::WorldPosToGridPos(Vector2 world) const {
    return CaptureCoordinateSpace().WorldPosToGridPos(world);
}

bool GridMapManager::TryWorldPosToGridPosNoClamp(Vector2 world, Vector2Int& position) const {
    return CaptureCoordinateSpace().TryWorldPosToGridPosNoClamp(world, position);
}

GridMapManager::GridCoordinateSpace GridMapManager::CaptureCoordinateSpace() const {
    if (space_) return *space_;
    std::optional<Vector2> origin;
    for (const Ref<GridTile>& tile : gridTiles) {
        if (!tile) continue;
        const Vector2 at = tile->Transform().Position().XY();
        // The least x and the least y are taken separately, so the corner doesn't depend on the
        // order of the list.
        origin = origin ? Vector2{std::min(origin->x, at.x), std::min(origin->y, at.y)} : at;
    }
    if (!origin) ThrowInvalidOperation("The board has no tiles.");
    return space_.emplace(*origin, cellSize(), mapSize);
}

bool GridMapManager::CheckHasObstacle() const {
    return std::ranges::any_of(gridTiles, [](const Ref<GridTile>& tile) {
        return tile && tile->OccupantType() == GridUnitType::Obstacle;
    });
}

bool GridMapManager::CheckHasObstacle(Vector2Int position) const {
    // A cell outside the map or without a tile counts as free of obstacles.
    const GridTile* tile = GetTileByGridPos(position);
    return tile && tile->OccupantType() == GridUnitType::Obstacle;
}

void GridMapManager::BuildTilesMap() {
    // The size and the tiles' positions may have changed since the space was cached, so the next
    // conversion has to measure them again.
    space_.reset();
    gridTilesMap = GridTilesMap(mapSize.x, mapSize.y);
    int index = 0;
    // A null tile still uses up an index, so its cell stays empty and the tiles after it keep
    // their places.
    for (const Ref<GridTile>& tile : gridTiles) gridTilesMap.Set(IndexToGridPos(index++), tile.Get());
    MarkEnemyFlowFieldDirty();
}

void GridMapManager::InitGridTilesMap() {
    BuildTilesMap();
    OnGridMapInitialized.Raise();
}

// The order counts: sprites and map go by the sorted index, and the old units must be cleared
// before the alignment enters new ones. mapSize must be set beforehand with a width above zero,
// since the sorting already divides by it.
void GridMapManager::SetGridTiles() {
    const std::vector<GridTile*> tiles = Object().GetAllBelow<GridTile>(true);
    gridTiles.assign(tiles.begin(), tiles.end());
    SortGridTiles();
    SetGridTileSprites();
    ResetGridUnits();
    AlignGridUnitsToTiles();
    LogLayout();
}

void GridMapManager::SortGridTiles() {
    std::ranges::stable_sort(gridTiles, {}, [](const Ref<GridTile>& tile) {
        const Vector3 at = tile->Transform().Position();
        // Compares exact heights, so the tiles of a row must share the same y; one that stands
        // slightly higher is sorted behind its whole row.
        return std::pair(at.y, at.x);
    });
    int index = 0;
    for (const Ref<GridTile>& tile : gridTiles) {
        const Vector2Int at = IndexToGridPos(index);
        tile->Object().SetSiblingIndex(index++);
        tile->Object().SetName(Format("GridTile({0},{1})", at.x, at.y));
    }
}

void GridMapManager::SetGridTileSprites() {
    if (mapSize.x <= 0 || tileSprites.size() < 2) return;
    int index = 0;
    for (const Ref<GridTile>& tile : gridTiles) {
        const Vector2Int at = IndexToGridPos(index++);
        if (tile && tile->SR())
            tile->SR()->SetSprite(tileSprites[static_cast<std::size_t>((at.x + at.y) % 2)]);
    }
}

void GridMapManager::ResetGridUnits() {
    for (const Ref<GridTile>& tile : gridTiles) tile->gridUnit = tile->gridUnitProperty = nullptr;
}

void GridMapManager::AlignGridUnitsToTiles() {
    // Laying out is no start of play: those who fill the board wait for the manager's start.
    BuildTilesMap();
    for (GridUnit* unit : World().FindAll<GridUnit>(true)) {
        // Caught for each unit, so that one that fails doesn't keep the rest from being aligned.
        try {
            AlignGridUnitToTiles(*unit);
        } catch (const std::exception& failure) {
            GameLog::LogError("处理 " + unit->Name() + " 时出错: " + failure.what());
        }
    }
}

void GridMapManager::AlignGridUnitToTiles(GridUnit& unit) {
    if (const auto* base = unit.TryGet<BaseRegister>(); base && base->IsReplaced()) return;
    if (!unit.CellsGroup()) unit.Init();
    const GridCellsGroup* cells = unit.CellsGroup();
    if (!cells) return;

    std::vector<GridTile*> tiles;
    // The lookup clamps to the board, so a cell beyond the edge yields the nearest edge tile. The
    // same tile may then be listed twice, which only writes the same unit again.
    for (const Vector2Int cell : cells->GetAllValidGridPos())
        if (GridTile* tile = GetTileByWorldPos(cells->GridPosToWorldPos(cell))) tiles.push_back(tile);
    if (tiles.empty()) return;

    const Vector2 firstCell = cells->BottomLeftOffset() + cells->GetValidGridPos().ToFloat();
    // Moves the unit so that its first cell lies on the first tile. With that tile at (3, 2) and
    // firstCell (-0.5, 0), the unit goes to (3.5, 2).
    const Vector2 center = tiles.front()->Transform().Position().XY() - firstCell;
    unit.Transform().SetPosition({center, unit.Transform().Position().z});
    for (GridTile* tile : tiles) tile->gridUnitProperty = &unit;
    // Comes after the move, so that whatever Init takes from the position is the snapped one.
    unit.Init();
}

// Runs last in SetGridTiles, so the positions it lists are the final ones.
void GridMapManager::LogLayout() const {
    GameLog::LogFormat("网格地图初始化完成:\n地图大小: {0}x{1}\n单元格数量: {2}\n单元格实际大小: {3}",
                       mapSize.x, mapSize.y, gridTiles.size(), cellSize());
    const std::vector<GridUnit*> units = World().FindAll<GridUnit>(true);
    std::string text = Format("已对齐的单元:\n单元总数: {0}", units.size());
    for (const GridUnit* unit : units)
        text += Format("\n- {0}: 位置({1:F2}, {2:F2})", unit->Name(), unit->GetPosition().x,
                       unit->GetPosition().y);
    GameLog::LogInfo(text);
}

}  // namespace game
