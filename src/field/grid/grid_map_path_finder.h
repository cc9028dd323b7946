#pragma once

#include "core/helpers/int_matrix.h"
#include "engine/base/ordered_map.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "field/grid/grid_unit_type.h"

#include <vector>

namespace game {

class GridTilesMap;
class GridUnit;

// Answers who touches whom on the board, and which cells join a gene to a tower. All searches go left, right,
// down, up, and the order of their answers follows from that. An empty answer means that nothing was found.
class GridMapPathFinder : public Component {
public:
    // The units that touch this one along an edge, each once.
    std::vector<GridUnit*> FindNeighborUnits(const GridUnit* unit);
    // The cells from a gene over path cells to a tower, both included. The two may be given in either order.
    std::vector<Vector2Int> FindPath(Vector2Int start, Vector2Int end);
    // The tower cells that a gene's cell reaches over path cells.
    std::vector<Vector2Int> FindPropLinks(Vector2Int start);
    OrderedMap<Vector2Int, std::vector<Vector2Int>> FindPropAllLinks();

    // At(x, y) is the GridUnitType of the tile's occupant.
    const IntMatrix& GenerateGridMapByGridTilesMap(const GridTilesMap& tilesMap);
    void RefreshPathFinder();
    // Inside the grid and not visited yet.
    bool CheckPosIsValid(Vector2Int position) const;
    std::vector<Vector2Int> GetNeighbors(Vector2Int position) const;

private:
    bool Contains(Vector2Int position) const;
    GridUnitType KindAt(Vector2Int position) const;
    void MarkVisited(Vector2Int position);
    void ResetStartToEnd(Vector2Int& start, Vector2Int& end) const;
    bool FindPathDFS(Vector2Int current, Vector2Int start, Vector2Int target);
    bool CheckValueIsValidInPath(Vector2Int position, Vector2Int start, Vector2Int target) const;
    std::vector<Vector2Int> HandleFindPropLinks(Vector2Int start);
    bool FindLinkDFS(Vector2Int current, Vector2Int start);
    bool CheckValueIsValidInLink(Vector2Int position, Vector2Int start) const;
    void FindNeighborDFS(const GridTilesMap& tiles, Vector2Int current, Vector2Int start);
    static bool CheckValueIsValidInNeighborUnits(const GridTilesMap& tiles, Vector2Int position,
                                                 Vector2Int start);

    IntMatrix gridMap;
    Vector2Int size_;
    std::vector<bool> visited;
    std::vector<Vector2Int> path;
};

}  // namespace game
