#pragma once

#include "core/vocabulary/item_tag.h"
#include "engine/storage/files.h"
#include "field/obstacles/obstacle_save_data.h"
#include "save/format/save_format.h"
#include "save/saved_units.h"

namespace game {

// Moves the build of a run out of the game and back in: the dragon, the board, the storage box, skills, coins
// and the map. A share code is "C1:" and the Base64 of the build's compressed JSON.
class BuildTransferService {
public:
    static constexpr std::string_view CompressedCodePrefix = "C1:";
    static constexpr std::int32_t CurrentBuildFormatVersion = 1, CurrentAttributeSourceFormatVersion = 16;

    // The fields' names are the members of the JSON. An entity id of 0 gets a new one on import.
    struct StoredTowerPersistenceData {
        std::int32_t entityID = 0;
        std::optional<UnitPersistentSnapshot> persistentSnapshot;
    };
    using StoredGenePersistenceData = StoredTowerPersistenceData;

    struct PlacedUnitData {
        std::string id;
        Vector2Int gridPos{};  // The footprint's bottom left cell.
        std::int32_t rotateTimes = 0;
        std::int32_t entityID = 0;
        bool hasReward = false;
        float reward = 0;
        StoredGenePersistenceData genePersistence;
        std::optional<UnitPersistentSnapshot> persistentSnapshot;  // Of a tower.
    };

    struct StoredUnitData {
        std::string id;
        std::int32_t fixedAssetCoinValue = 0;
        bool wasWarpPortalDestroyed = false;
        std::int32_t warpPortalRepairCost = 0, warpPortalRepairHp = 0;
        std::int32_t rotateTimes = 0;
        std::int32_t entityID = 0;
        bool hasReward = false;
        float reward = 0;
        // Only the one of the id's kind counts.
        StoredTowerPersistenceData towerPersistence;
        StoredGenePersistenceData genePersistence;
    };

    struct BuildData {
        // 0 is a build of the time when they had no dragon.
        std::int32_t buildFormatVersion = 0;
        std::optional<BasementSaveData> basement;
        std::int32_t attributeSourceFormatVersion = 0;
        std::string weaponID;
        // Only the real ones are imported.
        std::int32_t currentRealCoin = 0, currentVirtualCoin = 0, currentEffectiveCoin = 0;
        std::vector<StringIntPair> skills;  // Ids and levels.
        std::optional<std::vector<StringIntPair>> skillRuntimeStates;
        bool tokenSystemEnabled = true;
        std::vector<EItemTag> ownedTokenTags;
        std::vector<Vector2> unopenedChunks;
        std::vector<ObstacleSaveData> obstacles;
        std::vector<PlacedUnitData> towers, genes;
        std::vector<StoredUnitData> storageItems;
        // The text had null for one of the three lists of units, or for skills, chunks or obstacles.
        bool lacksUnitList = false, lacksOtherList = false;
    };

    // ---- out; in any phase of a run, and without changing it
    // These two throw when the board can't be exported.
    static BuildData ExportCurrentBuild();
    static std::string ExportCurrentBuildToJson(bool prettyPrint = false);
    // Empty after a failure, which is logged.
    static std::string ExportCurrentBuildToCode();

    // ---- in; only in the shop. After a refusal the run is as before. After a failure half-way it is loaded
    // anew from a checkpoint of the moment before. Both are logged, and told in `error`.
    static bool ImportBuildFromCode(std::string_view code, bool importSkills, std::string* error = nullptr);
    static bool ImportBuildFromJson(std::string_view json, bool importSkills, std::string* error = nullptr);
    // The same, but it throws.
    static void ApplyBuild(BuildData build, bool importSkills);

    // ---- reading, without any effect on the game
    static bool TryDecodeBuildCodeToJson(std::string_view code, std::string& json, std::string& error);
    static bool TryDecodeBuildCodeToData(std::string_view code, std::optional<BuildData>& data,
                                         std::string& error);
    static bool TryDecodeBuildCodeToPrettyJson(std::string_view code, std::string& json, std::string& error);
    static bool TryParseBuildDataJson(std::string_view json, std::optional<BuildData>& data,
                                      std::string& error);
    // The board of a saved run, checked as an import would.
    static bool TryLoadBuildDataFromSaveFile(const FilePath& path, std::optional<BuildData>& data,
                                             std::string& error);
};

}  // namespace game
