/*
 * Gives the members of the saved unit records the names by which the registry knows them, then
 * enters five keys of the run in the save format. A name is written apart from its member pointer,
 * so renaming a member in C++ leaves the registered name as it was. Four of the keys hold lists
 * and one a single record; the record for a stored unit has no key and travels inside genes and
 * storage items.
 */
#include "save/saved_units.h"

#include "engine/registry/register.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(SaveManager::WaveTagListWrapper)
    .Field("generated", &WaveTagListWrapper::generated)
    .Field("tags", &WaveTagListWrapper::tags);
// hasReward goes along with reward because 0 is also the default of reward: only the flag tells a
// reward of 0 from none.
REGISTER_TYPE(SaveManager::TowerSaveData)
    .Field("id", &TowerSaveData::id)
    .Field("gridPos", &TowerSaveData::gridPos)
    .Field("rotateTimes", &TowerSaveData::rotateTimes)
    .Field("entityID", &TowerSaveData::entityID)
    .Field("hasReward", &TowerSaveData::hasReward)
    .Field("reward", &TowerSaveData::reward)
    .Field("heldByPrincess", &TowerSaveData::heldByPrincess)
    .Field("persistentSnapshot", &TowerSaveData::persistentSnapshot);
REGISTER_TYPE(SaveManager::BasementSaveData)
    .Field("gridPos", &BasementSaveData::gridPos)
    .Field("rotateTimes", &BasementSaveData::rotateTimes)
    .Field("entityID", &BasementSaveData::entityID)
    .Field("skinId", &BasementSaveData::skinId)
    .Field("persistentSnapshot", &BasementSaveData::persistentSnapshot);
// Whether a record is present is read from the snapshot's format version, not from entityID, so
// the snapshot has to be registered even for units that have none.
REGISTER_TYPE(SaveManager::StoredUnitPersistenceSaveData)
    .Field("entityID", &StoredUnitPersistenceSaveData::entityID)
    .Field("persistentSnapshot", &StoredUnitPersistenceSaveData::persistentSnapshot);
REGISTER_TYPE(SaveManager::GeneSaveData)
    .Field("id", &GeneSaveData::id)
    .Field("gridPos", &GeneSaveData::gridPos)
    .Field("rotateTimes", &GeneSaveData::rotateTimes)
    .Field("genePersistence", &GeneSaveData::genePersistence)
    .Field("hasReward", &GeneSaveData::hasReward)
    .Field("reward", &GeneSaveData::reward);
// Both persistence records are registered although one stays empty, and IsPresent tells them
// apart. hasPlace does the same for place, whose default (0, 0) is also a real spot, the tray's
// middle.
REGISTER_TYPE(SaveManager::StorageItemSaveData)
    .Field("id", &StorageItemSaveData::id)
    .Field("towerPersistence", &StorageItemSaveData::towerPersistence)
    .Field("genePersistence", &StorageItemSaveData::genePersistence)
    .Field("rotateTimes", &StorageItemSaveData::rotateTimes)
    .Field("hasReward", &StorageItemSaveData::hasReward)
    .Field("reward", &StorageItemSaveData::reward)
    .Field("wasWarpPortalDestroyed", &StorageItemSaveData::wasWarpPortalDestroyed)
    .Field("warpPortalRepairCost", &StorageItemSaveData::warpPortalRepairCost)
    .Field("warpPortalRepairHp", &StorageItemSaveData::warpPortalRepairHp)
    .Field("hasPlace", &StorageItemSaveData::hasPlace)
    .Field("place", &StorageItemSaveData::place)
    .Field("angle", &StorageItemSaveData::angle);

REGISTER_SAVE_FIELDS({
    SaveField::Of<std::vector<WaveTagListWrapper>>("WaveTagDatas", {.run = 36}, RunOnlyKeys),
    SaveField::Of<BasementSaveData>("BasementSaveData", {.run = 37}, RunOnlyKeys),
    SaveField::Of<std::vector<TowerSaveData>>("Towers", {.run = 38}, RunOnlyKeys),
    SaveField::Of<std::vector<GeneSaveData>>("Genes", {.run = 39}, RunOnlyKeys),
    SaveField::Of<std::vector<StorageItemSaveData>>("StorageItems", {.run = 40}, RunOnlyKeys),
});

}  // namespace game
