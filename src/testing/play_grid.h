#pragma once

#include "testing/game_driver.h"

#include <string>
#include <vector>

// Short ways to a board that a test wants. Cells count from the bottom left one.
namespace game {

class GridMapManager;
class GridUnit;
class ObstacleBase;

// Starts a run, and waits until its first shop can be used.
void StartAtFirstShop(GameDriver& game, const PlayOptions& options = {});
// The same, on a board without locks and obstacles, where only the dragon stands.
void StartOnOpenBoard(GameDriver& game, const PlayOptions& options = {});

GridMapManager& Board();
Aim AimAtCell(Vector2Int cell);
// Null for an empty cell.
GridUnit* UnitOnCell(Vector2Int cell);
GridUnit& DragonUnit();
// The cells whose tiles name this unit, row by row from the bottom.
std::vector<Vector2Int> CellsHeldBy(const GridUnit& unit);

// Sets a new tower or gene down, turned clockwise, with the bottom left corner of its footprint on `cell`.
GridUnit& PutUnit(GameDriver& game, const std::string& id, Vector2Int cell, int quarterTurns = 0);
// As near to that place as there is room.
GridUnit& PutUnitNear(GameDriver& game, const std::string& id, Vector2 place);
ObstacleBase& PutObstacle(GameDriver& game, std::string_view id, Vector2Int cell);

// Empty while every unit holds exactly the tiles under it. Ask it only while nothing is being dragged.
std::string DescribeBoardFaults();

}  // namespace game
