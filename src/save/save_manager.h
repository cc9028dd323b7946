#pragma once

#include "core/scene/singleton.h"
#include "save/format/save_format.h"

namespace game {

class EntityWithData;
class GridUnit;
class UnitState;

// The game's door to the player's saves.
class SaveManager : public Singleton<SaveManager>, public SaveFormat {
public:
    using DifficultyFileData = game::DifficultyFileData;
    using OpaqueSaveValue = game::OpaqueSaveValue;
    using SaveEntry = game::SaveEntry;
    using SaveFieldBuffer = game::SaveFieldBuffer;
    using SaveFileWrapper = game::SaveFileWrapper;
    using StringIntPair = game::StringIntPair;

    // What a run takes from the permanent progress.
    struct RunProgressInputs {
        std::vector<std::string> valueUnlockedItems;
    };
    // UNBUILT: must give the inputs of the run, else those of the permanent progress.
    static const RunProgressInputs* ActiveProgressInputs() { return nullptr; }

    // UNBUILT: must mark the restore as failed and pause the game.
    void RejectIncompleteUnitTransition(const std::exception_ptr& failure) { GameLog::LogException(failure); }
    // UNBUILT: must give the unit its persistent weight back.
    static void RestorePersistentWeight(SceneObject* /*unit*/, UnitState* /*state*/) {}
    // UNBUILT: must put the coating back on, keeping the unit's health.
    static void RestoreCoating(EntityWithData* /*host*/, GridUnit* /*unit*/,
                               const std::string& /*coatingId*/) {}
    // UNBUILT: must tell the services that keep state for each unit.
    static void NotifyRuntimeUnitRestored(SceneObject* /*unit*/, bool /*notifyNewMechanics*/) {}

    // UNBUILT: must give the run's seed, and draw one when there is none yet.
    std::int32_t EnsureSingleRunRandomSeed() { return 1; }
    // UNBUILT: must be true while a saved run is being restored, and after that has failed.
    bool IsGameplayRestoreBlocked() const { return false; }

    struct MainProgressData {
        // UNBUILT: must say whether the flag is present, and give it.
        bool TryGetGuideTutorialCompleted(bool& /*isCompleted*/) const { return false; }
    };
    // UNBUILT: must read the main save anew.
    bool LoadMainProgress() { return false; }
    // UNBUILT: must give what was read.
    MainProgressData* MainProgress() { return nullptr; }
    // UNBUILT: must delete the saved run.
    void DeleteAutoSave() {}

    // Just before a run starts. A failure is only a warning.
    static void BackupMainSaveBeforeRun();
    // The file and its backups.
    static void DeleteSaveFamily(std::string_view name);
    // UNBUILT: the state of a restore, the run's seed, and the checkpoint of a loot phase.
    bool IsReloadingScene() const { return false; }
    void TryRestoreLootChestsAfterStateEntered() {}
    bool SaveLevel() { return false; }
    void SaveAutoSave(bool /*prettyPrint*/) {}
    // UNBUILT: must read the permanent progress.
    static bool HasClearedForest() { return false; }
};

}  // namespace game
