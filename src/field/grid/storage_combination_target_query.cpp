#include "field/grid/storage_combination_target_query.h"
#include <algorithm>
#include <limits>
#include "engine/bodies/collider.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_unit.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

void StorageCombinationTargetQuery::Collect(const Transform* preview, std::vector<CombinableUnit*>& results) {
}
StorageBoxItem* StorageCombinationTargetQuery::FindNearestCompatible(
    GridUnit* source, Vector3 previewPosition, std::span<CombinableUnit* const> candidates,
    const CombinationManager* combinations) {
    return {};
}

}  // namespace game
