#pragma once

#include "engine/base/ordered_map.h"
#include "save/save_record.h"

namespace game {

struct EnemyHandbookSaveData;
struct InRunEventPermanentState;

// The fields that can be committed.
enum class MainProgressField : std::int32_t {
    CurrencyBalance,
    HighestClearedEndlessWave,
    DebugModes,
    DebugScenes,
    GuideTutorialCompleted,
    WeaponDialogueTriggered,
    ItemDialogueTriggered,
    TeleportDialogueTriggered,
    ItemDialogueCompleted,
    ForestCleared,
    SelectedWeaponId,
    SelectedPrincessSkinId,
    SelectedDragonSkinId,
    UnlockedItems,
    UnlockedMetaProgress,
    DisabledMetaProgress,
    UnlockedTokens,
    DisabledTokens,
    UnlockedWeapons,
    WeaponForgeOrder,
    RepairedWeaponIds,
    UnlockedSkinIds,
    PureModeItemPreferences,
    SeenModes,
    UnlockedScenes,
    DebugUnlockedScenes,
    DifficultyProgress,
    PermanentEvents,
    EnemyHandbook,
    MetaProgressLevels,
};
std::string_view ProgressFieldKey(MainProgressField field);

// The crystals that each run has been credited already, by its id.
using SettlementLedger = OrderedMap<std::string, std::int32_t>;

// The permanent progress of a profile, or a patch of it. Unlock lists and skins are in `Inputs`.
class MainProgressData : public ProgressRecord {
public:
    MainProgressData() : ProgressRecord(false) {}

    SAVE_VALUE(CurrencyBalance, std::int32_t, "Currency")
    SAVE_VALUE(HighestClearedEndlessWave, std::int32_t, "GameModeUnlock.HighestClearedEndlessWave")
    SAVE_VALUE(DebugModes, std::int32_t, "TeleportUnlockDebug.Modes")
    SAVE_VALUE(DebugScenes, std::int32_t, "TeleportUnlockDebug.Scenes")
    SAVE_VALUE(GuideTutorialCompleted, bool, "GuideTutorialCompleted")
    SAVE_VALUE(WeaponDialogueTriggered, bool, "CampDialogue_weapon")
    SAVE_VALUE(ItemDialogueTriggered, bool, "CampDialogue_item")
    SAVE_VALUE(TeleportDialogueTriggered, bool, "CampDialogue_teleport")
    SAVE_VALUE(ItemDialogueCompleted, bool, "CampDialogueCompleted_item")
    SAVE_VALUE(ForestCleared, bool, "MapProgress.ForestCleared")
    SAVE_VALUE(SelectedWeaponId, std::string, "CurrentWeaponID")
    SAVE_OBJECT(WeaponForgeOrder, "CampWeaponAltar_ForgeOrder", IdList)
    SAVE_OBJECT(RepairedWeaponIds, "CampAltarRepair_RepairedWeaponIds", IdList)
    SAVE_OBJECT(PureModeItemPreferences, "PureModeItemPreferences", IdList)
    SAVE_OBJECT(SeenModes, "GameModeUnlock.SeenModes", IdList)
    SAVE_OBJECT(UnlockedScenes, "SceneUnlock.UnlockedIds", IdList)
    SAVE_OBJECT(DebugUnlockedScenes, "SceneUnlock.DebugUnlockedIds", IdList)
    SAVE_OBJECT(DifficultyProgress, "DifficultyMainsaveData", DifficultyFileData)
    SAVE_OBJECT(PermanentEvents, "InRunEventPermanentState", InRunEventPermanentState)
    SAVE_OBJECT(EnemyHandbook, "EnemyHandbookProgress", EnemyHandbookSaveData)
    SAVE_OBJECT(RunCurrencySettlements, "RunCurrencySettlements", SettlementLedger)
    // What was paid for runs that have no checkpoint yet, by their ids.
    SAVE_OBJECT(RunEntryFees, "RunEntryFees", SettlementLedger)

    // The areas are "weapon", "item" and "teleport"; any other reads false and is ignored.
    bool GetCampDialogue(std::string_view area) const;
    void SetCampDialogue(std::string_view area, bool isTriggered);
};

}  // namespace game
