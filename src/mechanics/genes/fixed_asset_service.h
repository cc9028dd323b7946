#pragma once

#include "core/prelude.h"
#include "engine/scene/object.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

// Items that count as coins while they stand on the field.
class FixedAssetService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit FixedAssetService(Dependencies&&...) {}

    // UNBUILT: must give the coins that the unit counts as.
    bool TryGet(const SceneObject* /*unit*/, bool /*applyTerrain*/, std::int32_t& /*coinValue*/) const {
        return false;
    }
    // UNBUILT: must withdraw the item's virtual coins.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must count the unit as so many coins.
    void Register(SceneObject*, std::int32_t /*coinValue*/) {}
    // UNBUILT: must say whether the unit is a fixed asset.
    bool Contains(std::int32_t /*objectId*/) const { return false; }
    // UNBUILT: must follow the tiles under the assets.
    void RefreshTerrainContributions() {}
};

}  // namespace game
