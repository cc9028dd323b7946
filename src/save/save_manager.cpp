#include "save/save_manager.h"

#include "engine/registry/register.h"
#include "save/format/save_file_store.h"

namespace game {

REGISTER_TYPE(SaveManager).Field("dontDestroyOnLoad", &SaveManager::dontDestroyOnLoad);
REGISTER_TYPE(SaveManager::StringIntPair)
    .Field("key", &StringIntPair::key)
    .Field("value", &StringIntPair::value);
REGISTER_TYPE(SaveManager::DifficultyFileData)
    .Field("SelectionState", &DifficultyFileData::SelectionState)
    .Field("MaxUnlockedLinearTierIndex", &DifficultyFileData::MaxUnlockedLinearTierIndex)
    .Field("CustomModeUnlocked", &DifficultyFileData::CustomModeUnlocked);
REGISTER_TYPE(SaveManager::OpaqueSaveValue)
    .Field("TypeName", &OpaqueSaveValue::TypeName)
    .Field("Json", &OpaqueSaveValue::Json);
REGISTER_TYPE(SaveManager::SaveEntry)
    .Field("key", &SaveEntry::key)
    .Field("type", &SaveEntry::type)
    .Field("value", &SaveEntry::value);
REGISTER_TYPE(SaveManager::SaveFileWrapper)
    .Field("header", &SaveFileWrapper::header)
    .Field("entries", &SaveFileWrapper::entries);
REGISTER_TYPE(MetaProgressLevelSaveEntry)
    .Field("ID", &MetaProgressLevelSaveEntry::ID)
    .Field("Level", &MetaProgressLevelSaveEntry::Level);

void SaveManager::BackupMainSaveBeforeRun() {
    SaveFileStore::Backup(SaveFilePolicy::GetPath("mainsave"),
                          [](const std::string& text) { GameLog::LogWarning(text); });
}

void SaveManager::DeleteSaveFamily(std::string_view name) {
    SaveFileStore::DeleteFamily(SaveFilePolicy::GetPath(name));
}

}  // namespace game
