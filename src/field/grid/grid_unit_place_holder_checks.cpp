#include <algorithm>
#include "camp/event_objective_grid_unit.h"
#include "engine/base/scratch_list.h"
#include "engine/bodies/bodies.h"
#include "engine/bodies/collider.h"
#include "engine/ui/pointer/pointer_events.h"
#include "field/entities/unit.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/storage_combination_target_query.h"
#include "field/obstacles/obstacle_placement_rules.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

RayHit GridUnitPlaceHolder::GetHitByCellPos(const GridCellsGroup& footprint, Vector2Int cell) const {
    return {};
}
GridTile* GridUnitPlaceHolder::GetHitTile(const GridCellsGroup& footprint, Vector2Int cell) const {
    return {};
}
Vector2 GridUnitPlaceHolder::GetHitTilePosByCellPos(Vector2Int cell) const {
    return {};
}
Vector2 GridUnitPlaceHolder::GetSnappedCenter() const {
    return {};
}
bool GridUnitPlaceHolder::IsObstacleCleanerHeld() const {
    return {};
}
bool GridUnitPlaceHolder::CheckCanPlace(const GridTile* tile) const {
    return {};
}
void GridUnitPlaceHolder::ResetCanPlaceColor() {}
bool GridUnitPlaceHolder::CheckAllCellsCanPlace() {
    return {};
}
bool GridUnitPlaceHolder::CheckAllCellsCanPlaceAsNormal() {
    return {};
}
bool GridUnitPlaceHolder::CheckAllCellsCanPlaceAsObstacle() {
    return {};
}
std::vector<GridTile*> GridUnitPlaceHolder::GetOverlayTiles(const GridCellsGroup& footprint) const {
    return {};
}
std::vector<GridUnit*> GridUnitPlaceHolder::GetOverlayUnits(const GridCellsGroup& footprint) const {
    return {};
}
std::vector<CombinableUnit*> GridUnitPlaceHolder::GetOverlayCombinableUnits(
    const CombinableUnit* main, const GridCellsGroup& footprint) const {
    return {};
}
std::vector<CombinableUnit*> GridUnitPlaceHolder::GetCurrentOverlayCombinableUnits() const {
    return {};
}
void GridUnitPlaceHolder::CollectStorageBoxOverlapCombinableUnits(std::vector<CombinableUnit*>& units) const {
}
bool GridUnitPlaceHolder::TryGetCurrentPreviewFootprintGridPositions(
    std::vector<Vector2Int>& positions) const {
    return {};
}
bool GridUnitPlaceHolder::TryGetCurrentPreviewRotationTimes(int& times) const {
    return {};
}
bool GridUnitPlaceHolder::TryGetCurrentPreviewAnchorWorldX(float& x) const {
    return {};
}
bool GridUnitPlaceHolder::CheckCanSell() const {
    return {};
}
bool GridUnitPlaceHolder::CheckCanStore() const {
    return {};
}
bool GridUnitPlaceHolder::CheckCanCombine() const {
    return {};
}
GridUnit* GridUnitPlaceHolder::FindCoatingTargetFromDrag() const {
    return {};
}
std::string GridUnitPlaceHolder::GetGridUnitLinkedID(const GridUnit* unit) {
    return {};
}
std::string GridUnitPlaceHolder::GetCoatingID(const GridUnit* unit) {
    return {};
}
bool GridUnitPlaceHolder::CheckIsCoating(const GridUnit* unit) {
    return {};
}

}  // namespace game
