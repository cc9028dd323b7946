#include "field/grid/storage_combination_target_query.h"

#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/storage_box_item.h"
#include "engine/bodies/collider.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_unit.h"

#include <algorithm>
#include <limits>

namespace game {

void StorageCombinationTargetQuery::Collect(const Transform* preview, std::vector<CombinableUnit*>& results) {
    if (!preview || !preview->Object().IsActive()) return;
    const auto* picture = preview->Object().TryGetBelow<SpriteRenderer>(true);
    if (!picture || !picture->Sprite()) return;
    const Bounds box = picture->Bounds();
    picture->World().Module<Bodies>().OverlapBox(box.center.XY(), box.Size().XY(), 0, colliders, filter);
    for (const Collider* collider : colliders) {
        const auto* item = collider->Object().TryGetAbove<StorageBoxItem>();
        auto* unit = item ? item->TryGet<CombinableUnit>() : nullptr;
        if (unit && std::ranges::find(results, unit) == results.end()) results.push_back(unit);
    }
}

StorageBoxItem* StorageCombinationTargetQuery::FindNearestCompatible(
    GridUnit* source, Vector3 previewPosition, std::span<CombinableUnit* const> candidates,
    const CombinationManager* combinations) {
    if (!source || !combinations) return nullptr;
    const auto* sourceItem = source->TryGet<StorageBoxItem>();
    StorageBoxItem* best = nullptr;
    float bestDistance = std::numeric_limits<float>::max();
    for (const CombinableUnit* candidate : candidates) {
        auto* item = candidate ? candidate->TryGet<StorageBoxItem>() : nullptr;
        if (!item || item == sourceItem || !combinations->CanCombineWithStorageBoxItem(source, item))
            continue;
        const float distance = (candidate->Transform().Position() - previewPosition).XY().SquaredLength();
        if (distance >= bestDistance) continue;
        best = item;
        bestDistance = distance;
    }
    return best;
}

}  // namespace game
