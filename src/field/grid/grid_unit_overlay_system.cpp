#include "field/grid/grid_unit_overlay_system.h"

#include "camp/event_objective_grid_unit.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "mechanics/links/link_manager.h"
#include "presentation/effects/tower_base_switch_sprite.h"

#include <algorithm>
#include <limits>

namespace game {

REGISTER_TYPE(GridUnitOverlaySystem);

namespace {

using GridUnitShiftInfo = GridUnitOverlaySystem::GridUnitShiftInfo;
using OverlaySolution = GridUnitOverlaySystem::OverlaySolution;
using SelfAdjustResult = GridUnitOverlaySystem::SelfAdjustResult;
using Tiles = GridUnitOverlaySystem::Tiles;

constexpr Vector2Int kShiftDirections[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
constexpr Vector2Int kSearchSteps[] = {{0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}, {-1, -1}, {-1, 0}, {-1, 1}};
constexpr int kSearchDepth = 2;

GridMapManager& Board() {
    return *Ref(GridMapManager::Instance());
}

int SizeOf(const GridUnit* unit) {
    return unit->CellsGroup()->CellsCount();
}

// Where the unit's cells would be with its centre there.
std::vector<Vector2Int> GridPositionsAt(const GridUnit& unit, Vector2 center) {
    const GridCellsGroup& footprint = *unit.CellsGroup();
    std::vector<Vector2Int> positions = footprint.GetAllValidGridPos();
    for (Vector2Int& cell : positions)
        cell = Board().WorldPosToGridPos(center + footprint.BottomLeftOffset() + cell.ToFloat());
    return positions;
}

std::vector<GridTile*> GetUnitTiles(const GridUnit& unit) {
    std::vector<GridTile*> tiles;
    for (const Vector2Int position : GridPositionsAt(unit, unit.CellsGroup()->Center()))
        if (GridTile* tile = Board().GetTileByGridPos(position)) tiles.push_back(tile);
    return tiles;
}

void SetUnitToTiles(GridUnit& unit) {
    for (GridTile* tile : GetUnitTiles(unit)) tile->SetGridUnit(&unit);
}

// These never make room.
bool IsFixture(const GridUnit* unit) {
    return GridUnit::AffectsEnemyNavigation(unit) || unit->UnitType() == GridUnitType::UnlockChunk ||
           EventObjectiveGridUnit::Is(unit);
}

std::vector<GridUnit*> GetOverlappingUnits(Tiles targetTiles) {
    std::vector<GridUnit*> units;
    for (const Ref<GridTile>& tile : targetTiles) {
        GridUnit* unit = tile ? tile->gridUnit.Get() : nullptr;
        if (unit && !IsFixture(unit) && std::ranges::find(units, unit) == units.end()) units.push_back(unit);
    }
    return units;
}

// In a planning map every value but 0 means "taken".
IntMatrix PrepareGridMapWithPlacement(Tiles targetTiles) {
    IntMatrix map = Board().PathFinder()->GenerateGridMapByGridTilesMap(Board().gridTilesMap);
    for (const Ref<GridTile>& tile : targetTiles) {
        if (!tile) continue;
        const Vector2Int at = Board().WorldPosToGridPos(tile->Transform().Position().XY());
        map.At(at.x, at.y) = static_cast<std::int32_t>(GridUnitType::Obstacle);
    }
    return map;
}

std::optional<GridUnitShiftInfo> TryFindShiftPosition(GridUnit& unit, const IntMatrix& map) {
    const std::vector<Vector2Int> positions = GridPositionsAt(unit, unit.CellsGroup()->Center());
    for (const Vector2Int direction : kShiftDirections) {
        const auto isFree = [&](Vector2Int from) {
            const Vector2Int to = from + direction;
            return Board().gridTilesMap.Contains(to) && map.At(to.x, to.y) == 0;
        };
        if (std::ranges::all_of(positions, isFree))
            return GridUnitShiftInfo{unit, direction,
                                     unit.GetPosition() + direction.ToFloat() * Board().cellSize()};
    }
    return std::nullopt;
}

void UpdateGridMapWithUnit(IntMatrix& map, const GridUnit& unit, Vector2 newPos) {
    for (const Vector2Int at : GridPositionsAt(unit, newPos))
        map.At(at.x, at.y) = static_cast<std::int32_t>(GridUnitType::Tower);
}

bool TryPlanShift(GridUnit& unit, IntMatrix& map, OverlaySolution& solution) {
    const std::optional<GridUnitShiftInfo> shift = TryFindShiftPosition(unit, map);
    if (!shift) return false;
    solution.shiftUnits.push_back(*shift);
    UpdateGridMapWithUnit(map, unit, shift->targetPos);
    return true;
}

OverlaySolution GenerateOverlaySolution(std::span<GridUnit* const> largestFirst, IntMatrix map) {
    OverlaySolution solution;
    solution.exchangeUnit = largestFirst.front();
    for (GridUnit* unit : largestFirst.subspan(1))
        if (!TryPlanShift(*unit, map, solution)) solution.popUnits.emplace_back(unit);
    return solution;
}

bool CanMove(const Ref<GridUnit>& unit) {
    return unit && !ObstaclePlacementRules::IsMovementBlocked(unit.Get());
}

bool TryPop(GridUnit& unit) {
    unit.ResetMouseState();
    const Vector2 from = unit.GetPosition();
    StorageBoxItem* item = Ref(StorageBoxController::Instance())->Store(&unit);
    if (!item) return false;
    item->Transform().SetPosition({from, item->Transform().Position().z});
    item->ApplyPopForce();
    return true;
}

void TrySuppressPickupOverlayIfCoveredByDrag(GridUnit& movedUnit) {
    const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
    if (!hand || !hand->dragUnit || !hand->dragUnit->Object().IsActive()) return;
    const auto* copy = hand->dragUnit->Object().TryGetBelow<SpriteRenderer>(true);
    SpriteRenderer* body = movedUnit.SR();
    if (!copy || !copy->Object().IsActive() || !copy->Sprite() || !body || !body->Sprite()) return;
    if (!copy->Bounds().Intersects(body->Bounds())) return;
    body->SetColor(Color::White());
    if (auto* switcher = movedUnit.TryGet<TowerBaseSwitchSprite>()) switcher->SetEnabled(false);
}

void Shift(GridUnit& unit, Vector2 targetPos) {
    unit.ResetMouseState();
    for (GridTile* tile : GetUnitTiles(unit)) tile->ResetGridUnit();
    unit.SetPosition(targetPos);
    TrySuppressPickupOverlayIfCoveredByDrag(unit);
    SetUnitToTiles(unit);
}

SelfAdjustResult FitAt(const GridUnit* unit, Vector2 center, bool strictMode) {
    SelfAdjustResult result;
    result.success = GridUnitOverlaySystem::CheckPositionValid(unit, center, strictMode);
    if (result.success) result.targetPos = center;
    return result;
}

// The first fit of the unit as it is turned now, in rings round the start.
SelfAdjustResult FindFirstFit(const GridUnit& unit, Vector2Int start, bool strictMode) {
    struct Place {
        Vector2Int at;
        int depth;
    };
    std::vector<Place> queue{{start, 0}};
    for (std::size_t next = 0; next < queue.size(); ++next) {
        const Place place = queue[next];
        const Vector2 center = Board().GridPosToWorldPos(place.at) - unit.CellsGroup()->BottomLeftOffset();
        if (SelfAdjustResult fit = FitAt(&unit, center, strictMode); fit.success) {
            fit.direction = place.at - start;
            return fit;
        }
        if (place.depth == kSearchDepth) continue;
        for (const Vector2Int step : kSearchSteps) {
            const Vector2Int at = place.at + step;
            if (Board().gridTilesMap.Contains(at) && std::ranges::find(queue, at, &Place::at) == queue.end())
                queue.push_back({at, place.depth + 1});
        }
    }
    return {};
}

}  // namespace

std::optional<OverlaySolution> GridUnitOverlaySystem::HandleOverlapping(Tiles targetTiles) const {
    std::vector<GridUnit*> units = GetOverlappingUnits(targetTiles);
    if (units.empty()) return std::nullopt;
    std::ranges::stable_sort(units, std::greater(), SizeOf);
    return GenerateOverlaySolution(units, PrepareGridMapWithPlacement(targetTiles));
}

std::optional<OverlaySolution> GridUnitOverlaySystem::HandleCombinationOverlapping(const GridUnit* newUnit,
                                                                                   Tiles targetTiles) const {
    std::vector<GridUnit*> units = GetOverlappingUnits(targetTiles);
    std::erase(units, newUnit);
    if (units.empty()) return std::nullopt;
    std::ranges::stable_sort(units, {}, SizeOf);
    IntMatrix map = PrepareGridMapWithPlacement(targetTiles);
    OverlaySolution solution;
    for (GridUnit* unit : units) {
        if (TryPlanShift(*unit, map, solution)) continue;
        if (solution.exchangeUnit)
            solution.popUnits.emplace_back(unit);
        else
            solution.exchangeUnit = unit;
    }
    return solution;
}

bool GridUnitOverlaySystem::TryApplyOverlaySolution(const std::optional<OverlaySolution>& solution) {
    if (!solution) return true;
    GridUnit::SetGlobalSuppressClickPick();
    for (const Ref<GridUnit>& unit : solution->popUnits)
        if (CanMove(unit) && !TryPop(*unit)) return false;
    if (CanMove(solution->exchangeUnit)) {
        solution->exchangeUnit->ResetMouseState();
        if (!Ref(StorageBoxController::Instance())->StoreAndPick(solution->exchangeUnit.Get())) return false;
    }
    for (const GridUnitShiftInfo& shift : solution->shiftUnits)
        if (CanMove(shift.unit)) Shift(*shift.unit, shift.targetPos);
    LinkManager::UpdateBoardLinks();
    return true;
}

bool GridUnitOverlaySystem::CheckPositionValid(const GridUnit* unit, Vector2 center, bool strictMode) {
    if (!unit || !unit->CellsGroup()) return false;
    const Vector2 pivot = center + unit->CellsGroup()->BottomLeftOffset();
    return std::ranges::all_of(unit->CellsGroup()->GetAllValidGridPos(), [&](Vector2Int cell) {
        Vector2Int at;
        Board().TryWorldPosToGridPosNoClamp(pivot + cell.ToFloat(), at);
        const GridTile* tile = Board().GetTileByGridPos(at);
        if (!tile || !tile->IsUnlocked()) return false;
        if (!tile->gridUnit || tile->gridUnit == unit) return true;
        return !strictMode && !IsFixture(tile->gridUnit.Get()) && CanMove(tile->gridUnit);
    });
}

SelfAdjustResult GridUnitOverlaySystem::TryFindValidPlacementPosition(const GridUnit* unit,
                                                                      Vector2 preferredPos) const {
    return FitAt(unit, preferredPos, false);
}

SelfAdjustResult GridUnitOverlaySystem::TryFindEmptyPlacementPosition(const GridUnit* unit,
                                                                      Vector2 preferredPos) const {
    return FitAt(unit, preferredPos, true);
}

SelfAdjustResult GridUnitOverlaySystem::FindNearestValidPosition(GridUnit* unit, Vector2 startPos,
                                                                 bool strictMode) const {
    if (!unit || !unit->CellsGroup()) return {};
    GridCellsGroup& footprint = *unit->CellsGroup();
    const int turnsBefore = footprint.GetRotationTimes();
    SelfAdjustResult best;
    float bestDistance = std::numeric_limits<float>::max();
    for (int turns = 0; turns < 4; ++turns) {
        footprint.ClearRotation();
        footprint.Rotate90Clockwise(turns);
        const SelfAdjustResult fit = FindFirstFit(*unit, Board().WorldPosToGridPos(startPos), strictMode);
        if (!fit.success || Distance(startPos, fit.targetPos) >= bestDistance) continue;
        best = fit;
        best.rotationTimes = turns;
        bestDistance = Distance(startPos, fit.targetPos);
    }
    footprint.ClearRotation();
    footprint.Rotate90Clockwise(turnsBefore);
    return best;
}

}  // namespace game
