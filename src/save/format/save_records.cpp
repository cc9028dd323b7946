// Registers the records that every save file is made of.

#include "engine/registry/register.h"
#include "save/format/save_format.h"

namespace game {
namespace {

// Files name these types as members of the manager, which stands above this folder.
namespace SaveManager {
using DifficultyFileData = game::DifficultyFileData;
using OpaqueSaveValue = game::OpaqueSaveValue;
using SaveEntry = game::SaveEntry;
using SaveFileWrapper = game::SaveFileWrapper;
using StringIntPair = game::StringIntPair;
}  // namespace SaveManager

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

}  // namespace
}  // namespace game
