// All that a profile keeps, a row for each field: its name in the code, what it reads as (see SAVE_FIELD), its key
// in the files, and its place in the main save; those that stand in a run's file too have a second place there. A new
// field needs nothing but its row, after the others and with the next free place. Never change a key, a type or a
// place: players have them in their files.
//
// Who includes this file defines first what the rows become. What isn't defined becomes a PROFILE_FIELD, but a ledger
// becomes nothing.

#ifndef PROFILE_FIELD
#define PROFILE_FIELD(...)
#endif
// What a run copies at its start.
#ifndef PROFILE_INPUT
#define PROFILE_INPUT PROFILE_FIELD
#endif
// Registered beside its record, by the folder that owns it.
#ifndef PROFILE_OWNED
#define PROFILE_OWNED PROFILE_FIELD
#endif
// By the ids of runs. The manager looks after these itself, so no MainProgressField names them.
#ifndef PROFILE_LEDGER
#define PROFILE_LEDGER(...)
#endif

PROFILE_FIELD(CurrencyBalance,           std::int32_t,              "Currency", 1, 47)
PROFILE_FIELD(HighestClearedEndlessWave, std::int32_t,              "GameModeUnlock.HighestClearedEndlessWave", 2)
PROFILE_FIELD(DebugModes,                std::int32_t,              "TeleportUnlockDebug.Modes", 3)
PROFILE_FIELD(DebugScenes,               std::int32_t,              "TeleportUnlockDebug.Scenes", 4)
PROFILE_FIELD(GuideTutorialCompleted,    bool,                      "GuideTutorialCompleted", 5, 0, LegacyMissingProgressKeys)
PROFILE_FIELD(WeaponDialogueTriggered,   bool,                      "CampDialogue_weapon", 6, 0, LegacyMissingProgressKeys)
PROFILE_FIELD(ItemDialogueTriggered,     bool,                      "CampDialogue_item", 7, 0, LegacyMissingProgressKeys)
PROFILE_FIELD(TeleportDialogueTriggered, bool,                      "CampDialogue_teleport", 8, 0, LegacyMissingProgressKeys)
PROFILE_FIELD(ItemDialogueCompleted,     bool,                      "CampDialogueCompleted_item", 9, 0, LegacyMissingProgressKeys)
PROFILE_FIELD(ForestCleared,             bool,                      "MapProgress.ForestCleared", 10)
PROFILE_FIELD(SelectedWeaponId,          std::string,               "CurrentWeaponID", 11, 48)
PROFILE_INPUT(SelectedPrincessSkinId,    std::string,               "SkinSelection.SelectedPrincessSkinId", 12, 58)
PROFILE_INPUT(SelectedDragonSkinId,      std::string,               "SkinSelection.SelectedDragonSkinId", 13, 59)
PROFILE_INPUT(UnlockedItems,             IdList*,                   "UnlockedItem", 25, 50)
PROFILE_INPUT(UnlockedMetaProgress,      IdList*,                   "MetaProgressUnlocked", 26, 51)
PROFILE_INPUT(DisabledMetaProgress,      IdList*,                   "MetaProgressDisabled", 27, 52)
PROFILE_INPUT(UnlockedTokens,            IdList*,                   "TokenUnlock_UnlockedIds", 28, 53)
PROFILE_INPUT(DisabledTokens,            IdList*,                   "TokenUnlock_DisabledIds", 29, 54)
PROFILE_INPUT(UnlockedWeapons,           IdList*,                   "CharacterWeaponUnlock_UnlockedIds", 30, 55)
PROFILE_FIELD(WeaponForgeOrder,          IdList*,                   "CampWeaponAltar_ForgeOrder", 14)
PROFILE_FIELD(RepairedWeaponIds,         IdList*,                   "CampAltarRepair_RepairedWeaponIds", 15)
PROFILE_INPUT(UnlockedSkinIds,           IdList*,                   "SkinSelection.UnlockedSkinIds", 16, 57)
PROFILE_FIELD(PureModeItemPreferences,   IdList*,                   "PureModeItemPreferences", 17)
PROFILE_FIELD(SeenModes,                 IdList*,                   "GameModeUnlock.SeenModes", 18)
PROFILE_FIELD(UnlockedScenes,            IdList*,                   "SceneUnlock.UnlockedIds", 19)
PROFILE_FIELD(DebugUnlockedScenes,       IdList*,                   "SceneUnlock.DebugUnlockedIds", 20)
PROFILE_FIELD(DifficultyProgress,        DifficultyFileData*,       "DifficultyMainsaveData", 21, 49)
PROFILE_OWNED(PermanentEvents,           InRunEventPermanentState*, "InRunEventPermanentState")
PROFILE_OWNED(EnemyHandbook,             EnemyHandbookSaveData*,    "EnemyHandbookProgress")
PROFILE_INPUT(MetaProgressLevels,        std::vector<MetaProgressLevelSaveEntry>*, "MetaProgressLevels", 31, 56)

PROFILE_LEDGER(RunCurrencySettlements, "RunCurrencySettlements", 24, NoKeySet)
// What was paid for runs that have no checkpoint yet.
PROFILE_LEDGER(RunEntryFees, "RunEntryFees", 32, MainProgressKeys)

#undef PROFILE_FIELD
#undef PROFILE_INPUT
#undef PROFILE_OWNED
#undef PROFILE_LEDGER
