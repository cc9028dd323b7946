#include "field/grid/grid_unit_manager.h"
#include <cmath>
#include "engine/registry/register.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

REGISTER_TYPE(GridUnitManager);
GridUnit* GridUnitManager::SpawnUnit(engine::Transform* refTrans, const std::string& id,
                                     const std::function<void(EntityWithData*)>& initializeState,
                                     bool registerPlacement) {
    return {};
}
void GridUnitManager::AlignUnitToGridTile(GridUnit* unit, engine::Transform* refTrans) {}
void GridUnitManager::AlignUnitToGridTile(GridUnit* unit, Vector2 up, Vector2 position) {}
void GridUnitManager::RegisterUnitToGridTile(GridUnit* unit) {}
void GridUnitManager::UnregisterUnitFromGridTile(GridUnit* unit) {}
std::vector<Vector2Int> GridUnitManager::GetMapGridPosList(const GridUnit* unit) const {
    return {};
}
std::string GridUnitManager::GetUnitID(const GridUnit* unit) {
    return {};
}

}  // namespace game
