// Taking a checkpoint of the running game.

#include "save/save_manager.h"

namespace game {

// UNBUILT: must capture the run in its ten stages and commit it as the current checkpoint.
bool SaveManager::SaveLevel() {
    return false;
}

// UNBUILT: must also pause the game.
void SaveManager::RejectIncompleteUnitTransition(const std::exception_ptr& failure) {
    checkpointRestoreFailed_ = true;
    GameLog::LogException(failure);
}

}  // namespace game
