/*
 * Gathers the state of one run into a record whose fields are tied to string keys.
 * SaveManager::DecodeRunFields makes such a record from a field buffer and
 * ValidateRunUnitSnapshots checks it, while a SaveManager holds one as the current run and a list
 * of others as its history. The Inputs that ProgressInputs returns during a run are not declared
 * here, so they come from ProgressRecord. Plain numbers, strings and small vectors are held by
 * value, the larger parts through pointers.
 */
#pragma once

#include "core/vocabulary/item_tag.h"
#include "engine/base/ordered_map.h"
#include "engine/base/vector.h"
#include "save/save_record.h"

namespace game {

// Each of these belongs to the folder whose state it holds, and registers its key there.
struct BasementSaveData;
// A forward declaration is enough because the fields below use these types only behind a pointer,
// alone or as the element of a vector that is pointed to. Code that reads such a part through its
// pointer has to include the type's own header.
struct CampFoodRuntimeSaveData;
struct DragonSkillRunState;
struct GeneSaveData;
struct InRunEventRunState;
struct LockedOfferSaveData;
struct OpeningOfferSaveData;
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
    using Counts = OrderedMap<std::string, std::int32_t>;

    RunCheckpointData() : ProgressRecord(true) {}

    // The arguments are the member, its type and its key, and the key may differ from the member:
    // EarnedCurrency goes by "Currency", apart from Coin, and WeaponId by "CurrentWeaponID".
    // Renaming a member leaves its key alone, while a changed key no longer matches entries
    // written under the old one. A type with a comma in its template arguments needs an alias such
    // as Counts, since the macro would take that comma as the start of another argument.
    SAVE_FIELD(Coin, std::int32_t, "Coin")
    SAVE_FIELD(Round, std::int32_t, "Round")
    SAVE_FIELD(ShopRewardSettledRound, std::int32_t, "ShopRewardSettledRound")
    SAVE_FIELD(AttributeSourceFormatVersion, std::int32_t, "RunAttributeSourceFormatVersion")
    SAVE_FIELD(RandomSeed, std::int32_t, "SingleRunRandomSeed")
    SAVE_FIELD(LootChestSequence, std::int32_t, "LootChestSequence")
    SAVE_FIELD(GameMode, std::int32_t, "RunGameMode")
    SAVE_FIELD(CheckpointRevision, std::int64_t, "CheckpointRevision")
    SAVE_FIELD(GameTime, float, "GameTime")
    SAVE_FIELD(IsEndlessMode, bool, "IsEndlessMode")
    SAVE_FIELD(TokenSystemEnabled, bool, "TokenSystemEnabled")
    SAVE_FIELD(WingCycloneUsed, bool, "MetaProgress_WingCycloneUsed")
    SAVE_FIELD(EternalFireUsed, bool, "MetaProgress_EternalFireUsed")
    SAVE_FIELD(TutorialConnectorGranted, bool, "TutorialConnectorGranted")
    SAVE_FIELD(RunId, std::string, "SingleRunId")
    SAVE_FIELD(CurrentLevelState, std::string, "CurrentLevelState")
    SAVE_FIELD(FateChoiceLockedSkillId, std::string, "SkillDice_FateChoiceLockedSkillId")
    SAVE_FIELD(GameplayMapId, std::string, "GameplayMapId")
    SAVE_FIELD(TelemetryCheckpoint, std::string, "Telemetry.Local.Checkpoint.v1")
    SAVE_FIELD(PureModeItemIds, IdList*, "RunPureModeItemIds")
    SAVE_FIELD(Events, InRunEventRunState*, "InRunEventRunState")
    SAVE_FIELD(DifficultyState, RunDifficultyState*, "RunDifficultyState")
    SAVE_FIELD(DesertMiragePatterns, std::vector<std::int32_t>*, "DesertMiragePatterns")
    SAVE_FIELD(UnopenedChunks, std::vector<Vector2>*, "UnopenedChunks")
    SAVE_FIELD(CrystalConduitPositions, std::vector<Vector2>*, "CrystalConduitPositions")
    SAVE_FIELD(SnowAmplifierPositions, std::vector<Vector2>*, "SnowAmplifierPositions")
    SAVE_FIELD(DesertMiragePositions, std::vector<Vector2>*, "DesertMiragePositions")
    SAVE_FIELD(Obstacles, std::vector<ObstacleSaveData>*, "ObstacleSaveData")
    SAVE_FIELD(Skills, std::vector<StringIntPair>*, "Skills_List")
    SAVE_FIELD(OwnedTokenTags, std::vector<EItemTag>*, "OwnedTokenTags")
    SAVE_FIELD(SkillRuntimeStates, Counts*, "SkillRuntimeStates")
    SAVE_FIELD(DragonSkill, DragonSkillRunState*, "DragonSkill.RunState")
    SAVE_FIELD(NightMarketPiggyBanks, std::vector<NightMarketPiggyBankSaveData>*, "NightMarketPiggyBanks")
    SAVE_FIELD(RoundRuntimeCache, std::vector<RoundRuntimeDataSnapshot>*, "RoundRuntimeCache")
    SAVE_FIELD(CurrentRoundRuntimeData, RoundRuntimeDataSnapshot*, "CurrentRoundRuntimeData")
    SAVE_FIELD(WaveTagDatas, std::vector<WaveTagListWrapper>*, "WaveTagDatas")
    SAVE_FIELD(Basement, BasementSaveData*, "BasementSaveData")
    SAVE_FIELD(Towers, std::vector<TowerSaveData>*, "Towers")
    SAVE_FIELD(Genes, std::vector<GeneSaveData>*, "Genes")
    SAVE_FIELD(StorageItems, std::vector<StorageItemSaveData>*, "StorageItems")
    SAVE_FIELD(TowerStatistics, TowerStatsSaveData*, "TowerStatsData")
    SAVE_FIELD(LootPosition, Vector3, "LootPosition")
    SAVE_FIELD(MapSize, Vector2Int, "MapSize")
    SAVE_FIELD(LootChests, std::vector<LootChestSaveData>*, "LootChestSaveData")
    SAVE_FIELD(CursedVaultPendingCurses, std::vector<PendingCurseSaveData>*, "CursedVaultPendingCurses")
    SAVE_FIELD(PendingShopRewards, std::int32_t, "ObstaclePendingShopRewards")
    SAVE_FIELD(LockedOffers, std::vector<LockedOfferSaveData>*, "LockedShopOffers")
    SAVE_FIELD(OpeningOffers, std::vector<OpeningOfferSaveData>*, "OpeningShopOffers")
    SAVE_FIELD(CampFood, CampFoodRuntimeSaveData*, "CampFoodRuntimeState")
    SAVE_FIELD(EarnedCurrency, std::int32_t, "Currency")
    SAVE_FIELD(WeaponId, std::string, "CurrentWeaponID")
    SAVE_FIELD(DifficultyConfiguration, DifficultyFileData*, "DifficultyMainsaveData")
};

}  // namespace game
