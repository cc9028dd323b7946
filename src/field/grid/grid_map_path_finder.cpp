/*
 * Runs depth-first searches over the cells of the board. The path and link searches first copy the
 * kinds of the occupants into gridMap and work on that snapshot, while FindNeighborUnits reads the
 * tiles directly. They share size_, visited and path, so a search must set size_ and then call
 * RefreshPathFinder before it starts, and two must not overlap on one component. Marked cells are
 * not entered again, which is what ends the recursion.
 */
#include "field/grid/grid_map_path_finder.h"

#include "engine/registry/register.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "run/modes/survivor_weapon_slot.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(GridMapPathFinder);

namespace {

constexpr Vector2Int kSteps[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

const GridTilesMap& CurrentTiles() {
    return Ref<GridMapManager>(GridMapManager::Instance())->gridTilesMap;
}

}  // namespace

// FindNeighborUnits changes size_ without renewing gridMap, so a search that uses KindAt has to
// call this first.
const IntMatrix& GridMapPathFinder::GenerateGridMapByGridTilesMap(const GridTilesMap& tilesMap) {
    size_ = {tilesMap.Width(), tilesMap.Height()};
    gridMap = IntMatrix(size_.x, size_.y);
    for (int x = 0; x < size_.x; ++x)
        for (int y = 0; y < size_.y; ++y)
            if (const GridTile* tile = tilesMap.At(x, y))
                gridMap.At(x, y) = static_cast<std::int32_t>(tile->OccupantType());
    return gridMap;
}

void GridMapPathFinder::RefreshPathFinder() {
    // Sized from size_, which therefore has to be up to date before this call.
    visited.assign(static_cast<std::size_t>(size_.x * size_.y), false);
    path.clear();
}

bool GridMapPathFinder::Contains(Vector2Int position) const {
    return position.x >= 0 && position.y >= 0 && position.x < size_.x && position.y < size_.y;
}

bool GridMapPathFinder::CheckPosIsValid(Vector2Int position) const {
    return Contains(position) && !visited.at(static_cast<std::size_t>(position.y * size_.x + position.x));
}

void GridMapPathFinder::MarkVisited(Vector2Int position) {
    visited.at(static_cast<std::size_t>(position.y * size_.x + position.x)) = true;
}

// Answers None outside the grid, so ResetStartToEnd and HandleFindPropLinks may ask about a start
// that nobody has checked.
GridUnitType GridMapPathFinder::KindAt(Vector2Int position) const {
    return Contains(position) ? static_cast<GridUnitType>(gridMap.At(position.x, position.y))
                              : GridUnitType::None;
}

std::vector<Vector2Int> GridMapPathFinder::GetNeighbors(Vector2Int position) const {
    std::vector<Vector2Int> neighbors;
    for (const Vector2Int step : kSteps)
        if (Contains(position + step)) neighbors.push_back(position + step);
    return neighbors;
}

// Every link update asks this for every unit, so it floods the tiles themselves and takes no snapshot.
std::vector<GridUnit*> GridMapPathFinder::FindNeighborUnits(const GridUnit* unit) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!unit || !unit->CellsGroup() || !board || !board->gridTilesMap) return {};
    // The gun in a survivor's hands would have the neighbours of whatever she walks over.
    if (SurvivorWeaponSlot::IsHeld(&unit->Object())) return {};
    const GridTilesMap& tiles = board->gridTilesMap;
    size_ = {tiles.Width(), tiles.Height()};
    RefreshPathFinder();
    // The position is clamped to the board, and the flood goes by whichever unit that tile holds.
    // If the tile is empty, the flood stops at once and the answer is empty.
    const Vector2Int start = board->WorldPosToGridPos(unit->CellsGroup()->GetValidWorldPos());
    FindNeighborDFS(tiles, start, start);

    std::vector<GridUnit*> neighbors;
    neighbors.reserve(path.size());
    for (const Vector2Int position : path) {
        const GridTile* tile = tiles.At(position);
        GridUnit* occupant = tile ? tile->gridUnit.Get() : nullptr;
        // A neighbour that touches the unit along two cells appears twice in path, but only once
        // in the answer.
        if (occupant && std::ranges::find(neighbors, occupant) == neighbors.end())
            neighbors.push_back(occupant);
    }
    return neighbors;
}

// Floods the cells of the start tile's unit and collects the cells just outside it. These are
// marked before they are tested, so each is listed once: a unit of 2 by 1 in the open has six.
void GridMapPathFinder::FindNeighborDFS(const GridTilesMap& tiles, Vector2Int current, Vector2Int start) {
    if (!CheckPosIsValid(current)) return;
    MarkVisited(current);
    if (!CheckValueIsValidInNeighborUnits(tiles, current, start)) {
        path.push_back(current);
        return;
    }
    for (const Vector2Int step : kSteps) FindNeighborDFS(tiles, current + step, start);
}

bool GridMapPathFinder::CheckValueIsValidInNeighborUnits(const GridTilesMap& tiles, Vector2Int position,
                                                         Vector2Int start) {
    const GridTile* here = tiles.At(position);
    const GridTile* first = tiles.At(start);
    // Without the test for a unit, an empty start tile would match the other empty tiles and the
    // flood would run on over them.
    return here && first && here->gridUnit && here->gridUnit == first->gridUnit;
}

std::vector<Vector2Int> GridMapPathFinder::FindPath(Vector2Int start, Vector2Int end) {
    GenerateGridMapByGridTilesMap(CurrentTiles());
    RefreshPathFinder();
    ResetStartToEnd(start, end);
    return FindPathDFS(start, start, end) ? path : std::vector<Vector2Int>();
}

void GridMapPathFinder::ResetStartToEnd(Vector2Int& start, Vector2Int& end) const {
    // Makes the Prop the start, so that the path runs from it to the tower whichever way round the
    // two were given.
    if (KindAt(start) != GridUnitType::Prop) std::swap(start, end);
}

// Finds the first path in the order of kSteps, which need not be the shortest. From (1, 0) to a
// tower at (2, 0), with path cells at (0, 0), (0, 1), (1, 1) and (2, 1), it goes left first and
// returns six cells.
bool GridMapPathFinder::FindPathDFS(Vector2Int current, Vector2Int start, Vector2Int target) {
    if (!CheckPosIsValid(current) || !CheckValueIsValidInPath(current, start, target)) return false;
    MarkVisited(current);
    path.push_back(current);
    if (current == target) return true;
    for (const Vector2Int step : kSteps)
        if (FindPathDFS(current + step, start, target)) return true;
    // Takes back the cell but not its mark: the target can't be reached from here, so another
    // branch needn't try it again.
    path.pop_back();
    return false;
}

bool GridMapPathFinder::CheckValueIsValidInPath(Vector2Int position, Vector2Int start,
                                                Vector2Int target) const {
    // Only the target may be a tower, so other towers and Props block the way.
    const GridUnitType kind = KindAt(position);
    return position == start || kind == GridUnitType::Path ||
           (position == target && kind == GridUnitType::Tower);
}

std::vector<Vector2Int> GridMapPathFinder::FindPropLinks(Vector2Int start) {
    GenerateGridMapByGridTilesMap(CurrentTiles());
    return HandleFindPropLinks(start);
}

// One snapshot serves all starts, and only the visited marks are reset between them. Cells that
// reach no tower get no entry.
OrderedMap<Vector2Int, std::vector<Vector2Int>> GridMapPathFinder::FindPropAllLinks() {
    GenerateGridMapByGridTilesMap(CurrentTiles());
    OrderedMap<Vector2Int, std::vector<Vector2Int>> links;
    for (int x = 0; x < size_.x; ++x)
        for (int y = 0; y < size_.y; ++y)
            if (std::vector<Vector2Int> towers = HandleFindPropLinks({x, y}); !towers.empty())
                links.InsertOrAssign(Vector2Int{x, y}, std::move(towers));
    return links;
}

std::vector<Vector2Int> GridMapPathFinder::HandleFindPropLinks(Vector2Int start) {
    RefreshPathFinder();
    if (KindAt(start) != GridUnitType::Prop || !FindLinkDFS(start, start)) return {};
    // Returns a copy, so the next search can clear path without touching this answer.
    return path;
}

// Collects the towers it reaches, not the way to them. A tower cell ends its branch, so what lies
// behind it is found only by a way around.
bool GridMapPathFinder::FindLinkDFS(Vector2Int current, Vector2Int start) {
    if (!CheckPosIsValid(current) || !CheckValueIsValidInLink(current, start)) return false;
    MarkVisited(current);
    if (KindAt(current) == GridUnitType::Tower) {
        path.push_back(current);
        return true;
    }
    bool hasFound = false;
    // The |= makes the search go on in all four directions; with || it would stop at the first
    // tower.
    for (const Vector2Int step : kSteps) hasFound |= FindLinkDFS(current + step, start);
    return hasFound;
}

bool GridMapPathFinder::CheckValueIsValidInLink(Vector2Int position, Vector2Int start) const {
    // The start is let through because it is a Prop itself; any other Prop blocks the way.
    return position == start || KindAt(position) == GridUnitType::Path ||
           KindAt(position) == GridUnitType::Tower;
}

}  // namespace game
