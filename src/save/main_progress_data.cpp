#include "save/main_progress_data.h"

#include "engine/base/error.h"

namespace game {
namespace {

// In the order of MainProgressField.
constexpr std::string_view kKeys[] = {
    "Currency",
    "GameModeUnlock.HighestClearedEndlessWave",
    "TeleportUnlockDebug.Modes",
    "TeleportUnlockDebug.Scenes",
    "GuideTutorialCompleted",
    "CampDialogue_weapon",
    "CampDialogue_item",
    "CampDialogue_teleport",
    "CampDialogueCompleted_item",
    "MapProgress.ForestCleared",
    "CurrentWeaponID",
    "SkinSelection.SelectedPrincessSkinId",
    "SkinSelection.SelectedDragonSkinId",
    "UnlockedItem",
    "MetaProgressUnlocked",
    "MetaProgressDisabled",
    "TokenUnlock_UnlockedIds",
    "TokenUnlock_DisabledIds",
    "CharacterWeaponUnlock_UnlockedIds",
    "CampWeaponAltar_ForgeOrder",
    "CampAltarRepair_RepairedWeaponIds",
    "SkinSelection.UnlockedSkinIds",
    "PureModeItemPreferences",
    "GameModeUnlock.SeenModes",
    "SceneUnlock.UnlockedIds",
    "SceneUnlock.DebugUnlockedIds",
    "DifficultyMainsaveData",
    "InRunEventPermanentState",
    "EnemyHandbookProgress",
    "MetaProgressLevels",
};
static_assert(std::size(kKeys) == static_cast<std::size_t>(MainProgressField::MetaProgressLevels) + 1);

}  // namespace

std::string_view ProgressFieldKey(MainProgressField field) {
    const auto index = static_cast<std::size_t>(field);
    if (index >= std::size(kKeys))
        throw Error(ErrorKind::ArgumentOutOfRange, "There is no such field.", "field");
    return kKeys[index];
}

bool MainProgressData::GetCampDialogue(std::string_view area) const {
    return (area == "weapon" && WeaponDialogueTriggered()) || (area == "item" && ItemDialogueTriggered()) ||
           (area == "teleport" && TeleportDialogueTriggered());
}

void MainProgressData::SetCampDialogue(std::string_view area, bool isTriggered) {
    if (area == "weapon") SetWeaponDialogueTriggered(isTriggered);
    if (area == "item") SetItemDialogueTriggered(isTriggered);
    if (area == "teleport") SetTeleportDialogueTriggered(isTriggered);
}

}  // namespace game
