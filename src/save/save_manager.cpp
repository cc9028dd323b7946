/*
 * Backs up the main save, passing the store's messages on as logged warnings, and deletes a named
 * save's family; both turn names into paths through SaveFilePolicy.
 */
#include "save/save_manager.h"

#include "engine/registry/register.h"
#include "save/format/save_file_store.h"

namespace game {

REGISTER_TYPE(SaveManager).Field("dontDestroyOnLoad", &SaveManager::dontDestroyOnLoad);

void SaveManager::BackupMainSaveBeforeRun() {
    SaveFileStore::Backup(SaveFilePolicy::GetPath("mainsave"),
                          [](const std::string& text) { GameLog::LogWarning(text); });
}

void SaveManager::DeleteSaveFamily(std::string_view name) {
    SaveFileStore::DeleteFamily(SaveFilePolicy::GetPath(name));
}

}  // namespace game
