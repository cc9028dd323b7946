// Putting a saved run back into play.

#include "run/difficulty/run_difficulty_state.h"
#include "save/save_manager.h"

namespace game {

// UNBUILT: must tell whether the run file reads and can be continued.
bool SaveManager::CheckCanContinue() {
    return false;
}

// UNBUILT: must read both files and start the restore.
void SaveManager::ContinueGame() {}

// UNBUILT: must reload the gameplay scene and restore the current run in its eleven stages.
bool SaveManager::LoadLevel() {
    return false;
}

void SaveManager::RestoreCheckpointHistory(const RunCheckpointData& checkpoint) {
    currentRun_ = checkpoint;
    singleRunRandomSeed_ = currentRun_->RandomSeed();
    RestoreDifficultyContext();
}

// UNBUILT: must bring the chests of the pending checkpoint back.
void SaveManager::TryRestoreLootChestsAfterStateEntered() {}

}  // namespace game
