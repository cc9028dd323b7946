#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "field/grid/grid_tile.h"

#include <memory>
#include <optional>
#include <vector>

namespace engine {
class Sprite;
}

namespace game {

class EnemyFlowField;
class GridMapPathFinder;

// The tiles of the board by grid position, (0, 0) at the bottom left. It tests false until it is built.
class GridTilesMap {
public:
    GridTilesMap() = default;
    GridTilesMap(int width, int height);

    explicit operator bool() const { return !tiles_.empty(); }
    int Width() const { return width_; }
    int Height() const { return height_; }
    bool Contains(Vector2Int at) const { return at.x >= 0 && at.y >= 0 && at.x < width_ && at.y < height_; }
    // Null outside the map, and where no tile stands.
    GridTile* At(Vector2Int at) const { return Contains(at) ? tiles_[Index(at)].Get() : nullptr; }
    GridTile* At(int x, int y) const { return At({x, y}); }
    // Throws outside the map.
    void Set(Vector2Int at, GridTile* tile);

private:
    std::size_t Index(Vector2Int at) const { return static_cast<std::size_t>(at.y * width_ + at.x); }

    int width_ = 0, height_ = 0;
    std::vector<Ref<GridTile>> tiles_;
};

// The board: its tiles, the conversion between world and grid positions, and the searches that run on it.
class GridMapManager : public Singleton<GridMapManager> {
public:
    // Converts many positions without asking the tiles again. Halves round to the even tile.
    class GridCoordinateSpace {
    public:
        GridCoordinateSpace(Vector3 origin, float size, Vector2Int dimensions)
            : origin_(origin), size_(size), dimensions_(dimensions) {}

        // The position is written in any case; the answer says whether it lies inside the map.
        bool TryWorldPosToGridPosNoClamp(Vector2 world, Vector2Int& position) const;
        // The nearest position inside the map.
        Vector2Int WorldPosToGridPos(Vector2 world) const;
        // The middle of the cell, also of one beyond the map's edge.
        Vector2 CellCenter(Vector2Int position) const { return origin_.XY() + position.ToFloat() * size_; }

    private:
        Vector3 origin_;
        float size_;
        Vector2Int dimensions_;
    };

    GridMapManager();
    ~GridMapManager() override;

    Vector2Int mapSize;
    // The bottom row comes first, each row from left to right.
    std::vector<Ref<GridTile>> gridTiles;
    // The checkerboard: the first where x + y is even, the second where it is odd.
    std::vector<Ref<Sprite>> tileSprites;
    GridTilesMap gridTilesMap;

    // Raised each time the tile map has been built. Listeners run in the order in which they were enabled.
    static Event<> OnGridMapInitialized;

    GridMapPathFinder* PathFinder() const;
    game::EnemyFlowField* EnemyFlowField() const { return flowField_.get(); }
    void MarkEnemyFlowFieldDirty();
    // The distance between two neighbouring tiles, in world units.
    float cellSize() const;

    Vector2Int IndexToGridPos(int index) const { return {index % mapSize.x, index / mapSize.x}; }
    int GridPosToIndex(Vector2Int position) const { return position.y * mapSize.x + position.x; }
    // Throws where no tile stands.
    Vector2 GridPosToWorldPos(Vector2Int position) const;
    Vector2Int WorldPosToGridPos(Vector2 world) const;
    bool TryWorldPosToGridPosNoClamp(Vector2 world, Vector2Int& position) const;
    GridCoordinateSpace CaptureCoordinateSpace() const;

    // Null outside the map.
    GridTile* GetTileByGridPos(Vector2Int position) const { return gridTilesMap.At(position); }
    // The nearest tile.
    GridTile* GetTileByWorldPos(Vector2 world) const { return GetTileByGridPos(WorldPosToGridPos(world)); }
    bool CheckHasObstacle() const;
    bool CheckHasObstacle(Vector2Int position) const;

    void InitGridTilesMap();

    // Lays out a board from the tiles below this object, and snaps the scene's units onto it. The four
    // functions after it are its steps.
    void SetGridTiles();
    void SortGridTiles();
    void SetGridTileSprites();
    void ResetGridUnits();
    void AlignGridUnitsToTiles();

    void OnCreate() override;
    void OnStart() override { InitGridTilesMap(); }
    void OnDestroy() override;

private:
    void BuildTilesMap();
    void AlignGridUnitToTiles(GridUnit& unit);
    void LogLayout() const;

    Ref<GridMapPathFinder> pathFinder_;
    std::unique_ptr<game::EnemyFlowField> flowField_;
    // Tiles don't move in play, so the space is kept until the tile map is built again.
    mutable std::optional<GridCoordinateSpace> space_;
};

}  // namespace game
