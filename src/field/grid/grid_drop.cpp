#include "field/grid/grid_drop.h"
#include "engine/base/error.h"
#include "field/entities/base_register.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

GridDropAction GridDropResolver::Resolve(IGridDropRules* rules) {
    return {};
}
bool RotationLockedGridUnitHelper::IsRotationLockedUnitId(std::string_view unitId) {
    return {};
}

}  // namespace game
