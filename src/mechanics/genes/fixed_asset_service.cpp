/*
 * Books field objects as virtual coins in VirtualCoinManager under their instance id. Registering
 * publishes the value multiplied by the terrain and keeps it in publishedCoins, so that a later
 * refresh reports just the assets whose value has moved. Registering anew, clearing and disposing
 * all go through Remove, which takes the coins back.
 */
#include "mechanics/genes/fixed_asset_service.h"

#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "field/maps/special_terrain_tiles.h"

namespace game {

std::int32_t FixedAssetService::Registration::CoinsOnTerrain() const {
    return MultiplySaturating(CoinValue, SnowAmplifierTiles::GetMultiplier(OwnerObject.Get()));
}

void FixedAssetService::Register(SceneObject* owner, std::int32_t coinValue) {
    if (disposed_ || !owner) return;
    const std::int32_t id = owner->InstanceId();
    Remove(id);
    Registration asset{owner, std::max(0, coinValue)};
    asset.publishedCoins = asset.CoinsOnTerrain();
    registrations_.InsertOrAssign(id, asset);
    // A worthless asset stays in the map unpublished. A refresh does not report it either, since 0
    // stays 0 under any multiplier.
    if (asset.CoinValue > 0) VirtualCoinManager::Register(id, asset.publishedCoins);
}

void FixedAssetService::Remove(std::int32_t objectId) {
    if (registrations_.Remove(objectId)) VirtualCoinManager::Unregister(objectId);
}

bool FixedAssetService::TryGet(const SceneObject* owner, bool includeTerrain, std::int32_t& coins) const {
    const Registration* asset = owner ? registrations_.Find(owner->InstanceId()) : nullptr;
    coins = 0;
    if (asset && asset->OwnerObject.Get() == owner)
        coins = includeTerrain ? asset->CoinsOnTerrain() : asset->CoinValue;
    return coins > 0;
}

void FixedAssetService::RefreshTerrainContributions() {
    // Those who listen to coins may add and remove assets.
    std::vector<std::int32_t> ids;
    for (const auto& [id, asset] : registrations_) ids.push_back(id);
    for (const std::int32_t id : ids) {
        Registration* asset = registrations_.Find(id);
        if (!asset || asset->CoinsOnTerrain() == asset->publishedCoins) continue;
        // Stored before the call, because a listener may remove the entry and leave the pointer
        // dangling.
        asset->publishedCoins = asset->CoinsOnTerrain();
        VirtualCoinManager::SetSourceValue(id, asset->publishedCoins);
    }
}

void FixedAssetService::Clear() {
    while (!registrations_.empty()) Remove(registrations_.begin()->first);
}

void FixedAssetService::Dispose() {
    // Set first, so that a listener cannot register new assets while Clear empties the map.
    disposed_ = true;
    Clear();
}

}  // namespace game
