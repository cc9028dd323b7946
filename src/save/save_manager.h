#pragma once

#include "core/scene/singleton.h"
#include "save/format/save_format.h"

namespace game {

// The game's door to the player's saves.
class SaveManager : public Singleton<SaveManager>, public SaveFormat {
public:
    using DifficultyFileData = game::DifficultyFileData;
    using OpaqueSaveValue = game::OpaqueSaveValue;
    using SaveEntry = game::SaveEntry;
    using SaveFieldBuffer = game::SaveFieldBuffer;
    using SaveFileWrapper = game::SaveFileWrapper;
    using StringIntPair = game::StringIntPair;

    // Just before a run starts. A failure is only a warning.
    static void BackupMainSaveBeforeRun();
    // The file and its backups.
    static void DeleteSaveFamily(std::string_view name);
};

}  // namespace game
