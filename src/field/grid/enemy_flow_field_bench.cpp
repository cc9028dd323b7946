/*
 * Measures how long an EnemyFlowField takes to rebuild. World and board are built once, outside
 * the timed loop. Each pass then marks the field dirty and calls EnsureField, which does the work.
 */
#include "engine/scene/world.h"
#include "field/grid/enemy_flow_field.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"

#include <benchmark/benchmark.h>

namespace game {
namespace {

// A board of the game's size, with the dragon in the middle and an obstacle on every seventh tile.
GridMapManager& BuildBoard(World& world) {
    const auto occupant = [&](GridUnitType kind) {
        SceneObject& object = world.Create("Occupant");
        object.SetActive(false);
        GridUnit& unit = object.Add<GridUnit>();
        unit.unitTypeProp = kind;
        return &unit;
    };
    // One unit of each kind stands for all its tiles: the 14 indices from 0 to 91 that divide by 7
    // share the same stone.
    GridUnit* dragon = occupant(GridUnitType::Basement);
    GridUnit* stone = occupant(GridUnitType::Obstacle);

    GridMapManager& board = world.Create("Grid").Add<GridMapManager>();
    board.mapSize = {12, 8};
    for (int index = 0; index < 12 * 8; ++index) {
        const Vector2Int cell = board.IndexToGridPos(index);
        GridTile& tile = world.Create("Tile").Add<GridTile>();
        tile.Transform().SetPosition(cell.ToFloat());
        if (index % 7 == 0) tile.SetGridUnit(stone);
        // Comes after the stone, so the dragon is set last on a tile that meets both conditions.
        if ((cell.x == 5 || cell.x == 6) && (cell.y == 3 || cell.y == 4)) tile.SetGridUnit(dragon);
        board.gridTiles.emplace_back(tile);
    }
    board.InitGridTilesMap();
    return board;
}

// Aim: under 50 µs.
void RebuildFlowField(benchmark::State& state) {
    World world;
    EnemyFlowField& field = *BuildBoard(world).EnemyFlowField();
    for (auto _ : state) {
        // Without this, passes after the first would find a clean field and time no rebuild.
        field.MarkDirty();
        if (!field.EnsureField()) state.SkipWithError("The board has no way to the dragon.");
    }
}
BENCHMARK(RebuildFlowField)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace game
