#include "field/grid/product_place.h"

#include "core/helpers/game_utils.h"
#include "economy/item_record.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"

#include <algorithm>
#include <tuple>

namespace game {
namespace {

// The tiles of a footprint whose bottom left corner is there; none unless each is free or the partner's.
std::vector<GridTile*> FindRoom(const GridMapManager& board, const IntMatrix& cells, Vector2Int corner,
                                const GridUnit& partner) {
    std::vector<GridTile*> tiles;
    for (int x = 0; x < cells.Rows(); ++x)
        for (int y = 0; y < cells.Columns(); ++y) {
            if (cells.At(x, y) == 0) continue;
            GridTile* tile = board.GetTileByGridPos(corner + Vector2Int{x, y});
            if (!tile || (tile->gridUnit && tile->gridUnit != &partner)) return {};
            tiles.push_back(tile);
        }
    return tiles;
}

}  // namespace

std::optional<ProductPlace> FindProductPlace(const std::string& productId, const GridUnit& partner,
                                             const GridCellsGroup& held,
                                             std::span<const Ref<GridTile>> heldTiles) {
    const GridMapManager& board = *Ref(GridMapManager::Instance());
    const auto isOfPartner = [&](const GridTile* tile) { return tile->gridUnit == &partner; };
    const auto isUnderHeld = [&](const GridTile* tile) {
        return std::ranges::find(heldTiles, tile, &Ref<GridTile>::Get) != heldTiles.end();
    };
    // A gun that is dropped on a charm keeps its own turn.
    const GridCellsGroup& standing = *partner.CellsGroup();
    const int turnsBefore = (held.CellsCount() > standing.CellsCount() ? held : standing).GetRotationTimes();
    const int turnsAllowed = RotationLockedGridUnitHelper::IsRotationLockedUnitId(productId) ? 1 : 4;

    std::optional<ProductPlace> best;
    std::tuple<std::ptrdiff_t, bool, std::ptrdiff_t, float> bestRank;
    IntMatrix cells = GridCellsGroup::MatrixOf(ItemRecord::TryFind(productId)->shape);
    for (int turns = 0; turns < turnsAllowed; ++turns, cells = GameUtils::Rotate90Clockwise(cells))
        for (int index = 0; index < std::ssize(board.gridTiles); ++index) {
            const Vector2Int corner = board.IndexToGridPos(index);
            const std::vector<GridTile*> tiles = FindRoom(board, cells, corner, partner);
            const auto ofPartner = std::ranges::count_if(tiles, isOfPartner);
            const auto underHeld = std::ranges::count_if(tiles, isUnderHeld);
            if (ofPartner + underHeld == 0) continue;
            const Vector2 center = board.GridPosToWorldPos(corner) +
                                   Vector2Int{cells.Rows() - 1, cells.Columns() - 1}.ToFloat() * 0.5f;
            const std::tuple rank{ofPartner, turns == turnsBefore, underHeld,
                                  -Distance(center, held.Center())};
            if (best && rank <= bestRank) continue;
            best = {center, turns, tiles};
            bestRank = rank;
        }
    return best;
}

}  // namespace game
