#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "field/grid/grid_map_manager.h"
#include "field/obstacles/unlock_chunk_manager.h"

#include <algorithm>

namespace game {
namespace {

// Builds the board from a drawing in its template, when the scene is loaded. The board is centred on this
// object, and the units that the scene holds are snapped onto it. It sits after the GridMapManager.
class BoardLayout : public Component {
public:
    // From the top row down: '.' is an open tile, '#' a locked one.
    std::vector<std::string> rows;
    Ref<SceneObject> tileTemplate;
    // The tiles become its children.
    Ref<SceneObject> tiles;
    Ref<UnlockChunkManager> chunks;

    void OnCreate() override {
        const auto isRagged = [&](const std::string& row) { return row.size() != rows.front().size(); };
        if (rows.empty() || std::ranges::any_of(rows, isRagged))
            throw Error(ErrorKind::BadContent, "The rows of a board must be equally long.");
        GridMapManager& board = Get<GridMapManager>();
        board.mapSize = {static_cast<int>(rows.front().size()), static_cast<int>(rows.size())};
        const Vector2 corner = Transform().Position().XY() - (board.mapSize - Vector2Int{1, 1}).ToFloat() / 2;

        std::vector<Vector2> locked;
        for (int index = 0; index < board.mapSize.x * board.mapSize.y; ++index) {
            const Vector2Int cell = board.IndexToGridPos(index);
            Instantiate(*tileTemplate, corner + cell.ToFloat(), {}, tiles.Get());
            if (rows.rbegin()[cell.y].begin()[cell.x] == '#') locked.push_back(corner + cell.ToFloat());
        }
        board.SetGridTiles();
        // The tiles were created before they knew their occupants.
        for (const Ref<GridTile>& tile : board.gridTiles) tile->SetGridUnit(tile->gridUnitProperty.Get());
        for (const Vector2 position : locked) chunks->CreateChunk(position);
    }
};

REGISTER_TYPE(BoardLayout)
    .Field("rows", &BoardLayout::rows)
    .Field("tileTemplate", &BoardLayout::tileTemplate)
    .Field("tiles", &BoardLayout::tiles)
    .Field("chunks", &BoardLayout::chunks);

}  // namespace
}  // namespace game
