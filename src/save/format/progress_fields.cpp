// The keys whose values are plain, or records of this folder. All others are registered by their owners.

#include "core/vocabulary/item_tag.h"
#include "engine/base/vector.h"
#include "save/format/save_fields.h"
#include "save/format/save_format.h"

namespace game {
namespace {

using Text = std::string;
using Texts = std::vector<std::string>;
using Int = std::int32_t;
using Counts = OrderedMap<std::string, std::int32_t>;

template <class T>
SaveField Main(std::string_view key, SavePlaces places, SaveKeySet more = NoKeySet) {
    return SaveField::Of<T>(key, places, MainProgressKeys | more);
}
template <class T>
SaveField Run(std::string_view key, int place) {
    return SaveField::Of<T>(key, {.run = place}, RunOnlyKeys);
}

REGISTER_SAVE_FIELDS({
    // The balance of crystals; in a run's file, what the run has earned.
    Main<Int>("Currency", {1, 47}),
    Main<Int>("GameModeUnlock.HighestClearedEndlessWave", {2}),
    Main<Int>("TeleportUnlockDebug.Modes", {3}),
    Main<Int>("TeleportUnlockDebug.Scenes", {4}),
    Main<bool>("GuideTutorialCompleted", {5}, LegacyMissingProgressKeys),
    Main<bool>("CampDialogue_weapon", {6}, LegacyMissingProgressKeys),
    Main<bool>("CampDialogue_item", {7}, LegacyMissingProgressKeys),
    Main<bool>("CampDialogue_teleport", {8}, LegacyMissingProgressKeys),
    Main<bool>("CampDialogueCompleted_item", {9}, LegacyMissingProgressKeys),
    Main<bool>("MapProgress.ForestCleared", {10}),
    Main<Text>("CurrentWeaponID", {11, 48}),
    Main<Text>("SkinSelection.SelectedPrincessSkinId", {12, 58}, RunInputKeys),
    Main<Text>("SkinSelection.SelectedDragonSkinId", {13, 59}, RunInputKeys),
    Main<Texts>("CampWeaponAltar_ForgeOrder", {14}),
    Main<Texts>("CampAltarRepair_RepairedWeaponIds", {15}),
    Main<Texts>("SkinSelection.UnlockedSkinIds", {16, 57}, RunInputKeys),
    Main<Texts>("PureModeItemPreferences", {17}),
    Main<Texts>("GameModeUnlock.SeenModes", {18}),
    Main<Texts>("SceneUnlock.UnlockedIds", {19}),
    Main<Texts>("SceneUnlock.DebugUnlockedIds", {20}),
    Main<DifficultyFileData>("DifficultyMainsaveData", {21, 49}),
    // Settled runs are looked after by their own rules, never committed with the rest.
    SaveField::Of<Counts>("RunCurrencySettlements", {24}, NoKeySet),
    Main<Texts>("UnlockedItem", {25, 50}, RunInputKeys),
    Main<Texts>("MetaProgressUnlocked", {26, 51}, RunInputKeys),
    Main<Texts>("MetaProgressDisabled", {27, 52}, RunInputKeys),
    Main<Texts>("TokenUnlock_UnlockedIds", {28, 53}, RunInputKeys),
    Main<Texts>("TokenUnlock_DisabledIds", {29, 54}, RunInputKeys),
    Main<Texts>("CharacterWeaponUnlock_UnlockedIds", {30, 55}, RunInputKeys),
    Main<std::vector<MetaProgressLevelSaveEntry>>("MetaProgressLevels", {31, 56}, RunInputKeys),
    Main<Counts>("RunEntryFees", {32}),
});

REGISTER_SAVE_FIELDS({
    Run<Int>("Coin", 1),
    Run<Int>("Round", 2),
    Run<Int>("ShopRewardSettledRound", 3),
    Run<Int>("RunAttributeSourceFormatVersion", 4),
    Run<Int>("SingleRunRandomSeed", 5),
    Run<Int>("LootChestSequence", 6),
    Run<Int>("RunGameMode", 7),
    Run<std::int64_t>("CheckpointRevision", 8),
    Run<float>("GameTime", 9),
    Run<bool>("IsEndlessMode", 10),
    Run<bool>("TokenSystemEnabled", 11),
    Run<bool>("MetaProgress_WingCycloneUsed", 12),
    Run<bool>("MetaProgress_EternalFireUsed", 13),
    Run<bool>("TutorialConnectorGranted", 14),
    Run<Text>("SingleRunId", 15),
    Run<Text>("CurrentLevelState", 16),
    Run<Text>("SkillDice_FateChoiceLockedSkillId", 17),
    Run<Text>("GameplayMapId", 18),
    Run<Text>("Telemetry.Local.Checkpoint.v1", 19),
    Run<Texts>("RunPureModeItemIds", 20),
    Run<std::vector<Int>>("DesertMiragePatterns", 23),
    Run<std::vector<Vector2>>("UnopenedChunks", 24),
    Run<std::vector<Vector2>>("CrystalConduitPositions", 25),
    Run<std::vector<Vector2>>("SnowAmplifierPositions", 26),
    Run<std::vector<Vector2>>("DesertMiragePositions", 27),
    Run<std::vector<StringIntPair>>("Skills_List", 29),
    Run<std::vector<EItemTag>>("OwnedTokenTags", 30),
    Run<Counts>("SkillRuntimeStates", 31),
    Run<Vector3>("LootPosition", 42),
    Run<Vector2Int>("MapSize", 43),
    // Read from old files, never written.
    Run<Int>("ObstacleBiome", 0),
    {"WaveProgressFlags", nullptr, {}, RunOnlyKeys},
});

}  // namespace
}  // namespace game
