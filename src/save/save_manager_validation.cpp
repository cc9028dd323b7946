#include "save/save_manager.h"

namespace game {

// UNBUILT: must drop and clamp the bad entries of a run file.
void SaveManager::SanitizeRunFields(SaveFieldBuffer&) {}

// UNBUILT: must refuse a checkpoint whose units break a rule.
void SaveManager::ValidateRunUnitSnapshots(RunCheckpointData&) {}

}  // namespace game
