#pragma once

#include "combat/unit_state/persistence/unit_snapshot.h"
#include "core/vocabulary/item_tag.h"
#include "save/format/save_format.h"

namespace game {

// Moves the build of a run out of the game and back in.
// UNBUILT: export, import and share codes, with the records' other members (formats, basement, map, rewards).
class BuildTransferService {
public:
    struct StoredTowerPersistenceData {
        std::int32_t entityID = 0;
        std::optional<UnitPersistentSnapshot> persistentSnapshot;
    };
    using StoredGenePersistenceData = StoredTowerPersistenceData;

    struct PlacedUnitData {
        std::string id;
        Vector2Int gridPos{};  // The footprint's bottom left cell.
        std::int32_t rotateTimes = 0;
        StoredGenePersistenceData genePersistence;
        std::optional<UnitPersistentSnapshot> persistentSnapshot;  // Of a tower.
    };

    struct StoredUnitData {
        std::string id;
        std::int32_t fixedAssetCoinValue = 0;
        bool wasWarpPortalDestroyed = false;
        StoredTowerPersistenceData towerPersistence;
        StoredGenePersistenceData genePersistence;
    };

    struct BuildData {
        std::string weaponID;
        std::int32_t currentRealCoin = 0, currentVirtualCoin = 0, currentEffectiveCoin = 0;
        std::vector<StringIntPair> skills;  // Ids and levels.
        bool tokenSystemEnabled = true;
        std::vector<EItemTag> ownedTokenTags;
        std::vector<PlacedUnitData> towers, genes;
        std::vector<StoredUnitData> storageItems;
    };
};

}  // namespace game
