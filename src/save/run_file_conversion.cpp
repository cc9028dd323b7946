#include "save/run_file_conversion.h"

#include "save/format/save_file_reading.h"
#include "save/save_manager.h"

namespace game {

std::string PrepareRunFileForBuild(std::string_view text) {
    const SaveFileReading file = ReadSaveText(text, false);
    if (file.result != SaveReadResult::Success || !file.envelope.entries)
        ThrowInvalidOperation("此存档的发行版本、特殊标记或结构不允许转换构筑。");
    SaveFieldBuffer fields = SaveManager::ParseRunEntries(file.envelope, true);
    SaveManager::SanitizeRunFields(fields);
    RunCheckpointData run = SaveManager::DecodeRunFields(fields);
    SaveManager::ValidateRunUnitSnapshots(run);
    // The header that has just passed is this build's own, so writing it anew keeps it.
    return SaveManager::SerializeFileFields(fields);
}

}  // namespace game
