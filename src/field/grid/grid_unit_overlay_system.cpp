#include "field/grid/grid_unit_overlay_system.h"
#include <algorithm>
#include <limits>
#include "camp/event_objective_grid_unit.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "mechanics/links/link_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

using OverlaySolution = GridUnitOverlaySystem::OverlaySolution;
using SelfAdjustResult = GridUnitOverlaySystem::SelfAdjustResult;
REGISTER_TYPE(GridUnitOverlaySystem);
std::optional<OverlaySolution> GridUnitOverlaySystem::HandleOverlapping(Tiles targetTiles) const {
    return {};
}
std::optional<OverlaySolution> GridUnitOverlaySystem::HandleCombinationOverlapping(const GridUnit* newUnit,
                                                                                   Tiles targetTiles) const {
    return {};
}
bool GridUnitOverlaySystem::TryApplyOverlaySolution(const std::optional<OverlaySolution>& solution) {
    return {};
}
bool GridUnitOverlaySystem::CheckPositionValid(const GridUnit* unit, Vector2 center, bool strictMode) {
    return {};
}
SelfAdjustResult GridUnitOverlaySystem::TryFindValidPlacementPosition(const GridUnit* unit,
                                                                      Vector2 preferredPos) const {
    return {};
}
SelfAdjustResult GridUnitOverlaySystem::TryFindEmptyPlacementPosition(const GridUnit* unit,
                                                                      Vector2 preferredPos) const {
    return {};
}
SelfAdjustResult GridUnitOverlaySystem::FindNearestValidPosition(GridUnit* unit, Vector2 startPos,
                                                                 bool strictMode) const {
    return {};
}

}  // namespace game
