#pragma once

#include "core/vocabulary/item_tag.h"
#include "engine/base/ordered_map.h"
#include "engine/base/vector.h"
#include "save/save_record.h"

namespace game {

// Each of these belongs to the folder whose state it holds, and registers its key there.
struct BasementSaveData;
struct CampFoodRuntimeSaveData;
struct DragonSkillRunState;
struct GeneSaveData;
struct InRunEventRunState;
struct LockedOfferSaveData;
struct LootChestSaveData;
struct NightMarketPiggyBankSaveData;
struct ObstacleSaveData;
struct PendingCurseSaveData;
struct RoundRuntimeDataSnapshot;
struct RunDifficultyState;
struct StorageItemSaveData;
struct TowerSaveData;
struct TowerStatsSaveData;
struct WaveTagListWrapper;

// All that puts a run back into play at the beginning of one of the phases between two fights.
class RunCheckpointData : public ProgressRecord {
public:
    RunCheckpointData() : ProgressRecord(true) {}

    SAVE_VALUE(Coin, std::int32_t, "Coin")
    SAVE_VALUE(Round, std::int32_t, "Round")
    SAVE_VALUE(ShopRewardSettledRound, std::int32_t, "ShopRewardSettledRound")
    SAVE_VALUE(AttributeSourceFormatVersion, std::int32_t, "RunAttributeSourceFormatVersion")
    SAVE_VALUE(RandomSeed, std::int32_t, "SingleRunRandomSeed")
    SAVE_VALUE(LootChestSequence, std::int32_t, "LootChestSequence")
    SAVE_VALUE(GameMode, std::int32_t, "RunGameMode")
    SAVE_VALUE(CheckpointRevision, std::int64_t, "CheckpointRevision")
    SAVE_VALUE(GameTime, float, "GameTime")
    SAVE_VALUE(IsEndlessMode, bool, "IsEndlessMode")
    SAVE_VALUE(TokenSystemEnabled, bool, "TokenSystemEnabled")
    SAVE_VALUE(WingCycloneUsed, bool, "MetaProgress_WingCycloneUsed")
    SAVE_VALUE(EternalFireUsed, bool, "MetaProgress_EternalFireUsed")
    SAVE_VALUE(TutorialConnectorGranted, bool, "TutorialConnectorGranted")
    SAVE_VALUE(RunId, std::string, "SingleRunId")
    SAVE_VALUE(CurrentLevelState, std::string, "CurrentLevelState")
    SAVE_VALUE(FateChoiceLockedSkillId, std::string, "SkillDice_FateChoiceLockedSkillId")
    SAVE_VALUE(GameplayMapId, std::string, "GameplayMapId")
    SAVE_VALUE(TelemetryCheckpoint, std::string, "Telemetry.Local.Checkpoint.v1")
    SAVE_OBJECT(PureModeItemIds, "RunPureModeItemIds", IdList)
    SAVE_OBJECT(Events, "InRunEventRunState", InRunEventRunState)
    SAVE_OBJECT(DifficultyState, "RunDifficultyState", RunDifficultyState)
    SAVE_OBJECT(DesertMiragePatterns, "DesertMiragePatterns", std::vector<std::int32_t>)
    SAVE_OBJECT(UnopenedChunks, "UnopenedChunks", std::vector<Vector2>)
    SAVE_OBJECT(CrystalConduitPositions, "CrystalConduitPositions", std::vector<Vector2>)
    SAVE_OBJECT(SnowAmplifierPositions, "SnowAmplifierPositions", std::vector<Vector2>)
    SAVE_OBJECT(DesertMiragePositions, "DesertMiragePositions", std::vector<Vector2>)
    SAVE_OBJECT(Obstacles, "ObstacleSaveData", std::vector<ObstacleSaveData>)
    SAVE_OBJECT(Skills, "Skills_List", std::vector<StringIntPair>)
    SAVE_OBJECT(OwnedTokenTags, "OwnedTokenTags", std::vector<EItemTag>)
    SAVE_OBJECT(SkillRuntimeStates, "SkillRuntimeStates", OrderedMap<std::string, std::int32_t>)
    SAVE_OBJECT(DragonSkill, "DragonSkill.RunState", DragonSkillRunState)
    SAVE_OBJECT(NightMarketPiggyBanks, "NightMarketPiggyBanks", std::vector<NightMarketPiggyBankSaveData>)
    SAVE_OBJECT(RoundRuntimeCache, "RoundRuntimeCache", std::vector<RoundRuntimeDataSnapshot>)
    SAVE_OBJECT(CurrentRoundRuntimeData, "CurrentRoundRuntimeData", RoundRuntimeDataSnapshot)
    SAVE_OBJECT(WaveTagDatas, "WaveTagDatas", std::vector<WaveTagListWrapper>)
    SAVE_OBJECT(Basement, "BasementSaveData", BasementSaveData)
    SAVE_OBJECT(Towers, "Towers", std::vector<TowerSaveData>)
    SAVE_OBJECT(Genes, "Genes", std::vector<GeneSaveData>)
    SAVE_OBJECT(StorageItems, "StorageItems", std::vector<StorageItemSaveData>)
    SAVE_OBJECT(TowerStatistics, "TowerStatsData", TowerStatsSaveData)
    SAVE_VALUE(LootPosition, Vector3, "LootPosition")
    SAVE_VALUE(MapSize, Vector2Int, "MapSize")
    SAVE_OBJECT(LootChests, "LootChestSaveData", std::vector<LootChestSaveData>)
    SAVE_OBJECT(CursedVaultPendingCurses, "CursedVaultPendingCurses", std::vector<PendingCurseSaveData>)
    SAVE_VALUE(PendingShopRewards, std::int32_t, "ObstaclePendingShopRewards")
    SAVE_OBJECT(LockedOffers, "LockedShopOffers", std::vector<LockedOfferSaveData>)
    SAVE_OBJECT(CampFood, "CampFoodRuntimeState", CampFoodRuntimeSaveData)
    SAVE_VALUE(EarnedCurrency, std::int32_t, "Currency")
    SAVE_VALUE(WeaponId, std::string, "CurrentWeaponID")
    SAVE_OBJECT(DifficultyConfiguration, "DifficultyMainsaveData", DifficultyFileData)
};

}  // namespace game
