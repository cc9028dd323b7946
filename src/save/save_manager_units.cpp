// What a unit needs when it comes back from a snapshot.

#include "save/save_manager.h"

namespace game {

// UNBUILT: must give the unit its persistent weight back.
void SaveManager::RestorePersistentWeight(SceneObject*, UnitState*) {}

// UNBUILT: must put the coating back on.
void SaveManager::RestoreCoating(EntityWithData*, GridUnit*, const std::string&) {}

// UNBUILT: must tell the services that keep state for each unit.
void SaveManager::NotifyRuntimeUnitRestored(SceneObject*, bool) {}

}  // namespace game
