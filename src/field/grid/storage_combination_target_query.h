#pragma once

#include "core/prelude.h"
#include "engine/bodies/bodies.h"

#include <span>
#include <vector>

namespace game {

class CombinableUnit;
class CombinationManager;
class GridUnit;
class StorageBoxItem;

// Finds the stored item that a unit dragged over the storage box would combine with.
class StorageCombinationTargetQuery {
public:
    // Appends the stored items under the preview's picture, each once.
    void Collect(const Transform* preview, std::vector<CombinableUnit*>& results);
    static StorageBoxItem* FindNearestCompatible(GridUnit* source, Vector3 previewPosition,
                                                 std::span<CombinableUnit* const> candidates,
                                                 const CombinationManager* combinations);

private:
    std::vector<Collider*> colliders;
    ColliderFilter filter{LayerMask{Layers::kStorageBoxItem}};
};

}  // namespace game
