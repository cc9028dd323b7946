#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <optional>
#include <vector>

namespace game {

class GridUnit;
class StorageBoxItem;

// The container of the stored items. It has no limit: when it gets crowded, all of them are drawn smaller.
class StorageBoxSlot : public Component {
public:
    // A locked slot refuses new items.
    bool Locked = false;
    // In the order in which they came.
    std::vector<Ref<GridUnit>> gridUnits;
    Ref<SceneObject> spawnPoint;

    Vector3 SpawnPosition() const;
    bool SetGridUnitByItem(StorageBoxItem* item, std::optional<Vector3> worldPosition = {});
    bool RemoveGridUnitByItem(StorageBoxItem* item);
    // As it lay before: canvas units from the middle, and degrees. One that lay beyond the edges falls in
    // anew.
    void LayDown(StorageBoxItem& item, Vector2 place, float angle);

    void OnFixedUpdate() override;

private:
    // The share of the usual size at which the heap stays below the buttons on the edge.
    float FittingSize() const;

    float itemSize_ = 1;
};

}  // namespace game
