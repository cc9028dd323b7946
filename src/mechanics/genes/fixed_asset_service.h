#pragma once

#include <cstdint>

#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/object.h"

namespace game {

// Items that count as virtual coins while they stand on the field. Each is booked under its object's id.
class FixedAssetService {
public:
    void Register(SceneObject* owner, std::int32_t coinValue);
    void Remove(std::int32_t objectId);
    bool Contains(std::int32_t objectId) const { return registrations_.Contains(objectId); }
    std::int32_t Count() const { return static_cast<std::int32_t>(registrations_.size()); }
    // False for an asset that is worth nothing.
    bool TryGet(const SceneObject* owner, bool includeTerrain, std::int32_t& coins) const;
    // Follows the tiles under the assets.
    void RefreshTerrainContributions();
    void Clear();
    void Dispose();

private:
    struct Registration {
        Ref<SceneObject> OwnerObject;
        std::int32_t CoinValue = 0;
        std::int32_t publishedCoins = 0;

        std::int32_t CoinsOnTerrain() const;
    };

    OrderedMap<std::int32_t, Registration> registrations_;
    bool disposed_ = false;
};

}  // namespace game
