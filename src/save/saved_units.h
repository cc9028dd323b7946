#pragma once

#include "combat/unit_state/persistence/unit_snapshot.h"
#include "engine/base/vector.h"
#include "run/waves/enemy_spawn_data.h"

namespace game {

// The units of a checkpoint. A snapshot that a file lacks reads as an empty one, whose format version is 0.
// Grid positions are those of the footprint's lower left cell; turns are clockwise quarters.

struct TowerSaveData {
    std::string id;
    Vector2Int gridPos;
    std::int32_t rotateTimes = 0;
    std::int32_t entityID = 0;
    bool hasReward = false;
    float reward = 0;
    bool heldByPrincess = false;
    UnitPersistentSnapshot persistentSnapshot;
};

struct BasementSaveData {
    Vector2Int gridPos;
    std::int32_t rotateTimes = 0;
    std::int32_t entityID = 0;
    std::string skinId;
    UnitPersistentSnapshot persistentSnapshot;
};

struct StoredUnitPersistenceSaveData {
    std::int32_t entityID = 0;
    // An absent record is written as an empty one, and that too must hold only known values.
    UnitPersistentSnapshot persistentSnapshot{.Context = UnitContext::Stored};

    bool IsPresent() const { return persistentSnapshot.FormatVersion != 0; }
};

struct GeneSaveData {
    std::string id;
    Vector2Int gridPos;
    std::int32_t rotateTimes = 0;
    StoredUnitPersistenceSaveData genePersistence;
    bool hasReward = false;
    float reward = 0;
};

struct StorageItemSaveData {
    std::string id;
    // Only the one of the id's kind is filled.
    StoredUnitPersistenceSaveData towerPersistence, genePersistence;
    std::int32_t rotateTimes = 0;
    bool hasReward = false;
    float reward = 0;
    bool wasWarpPortalDestroyed = false;
    std::int32_t warpPortalRepairCost = 0;
    std::int32_t warpPortalRepairHp = 0;
    // How it lies: canvas units from the tray's middle, and degrees. Older files don't know.
    bool hasPlace = false;
    Vector2 place;
    float angle = 0;
};

// The random traits of one endless wave.
struct WaveTagListWrapper {
    bool generated = false;
    std::vector<RandomTagData> tags;
};

}  // namespace game
