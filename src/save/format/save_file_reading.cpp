/*
 * Turns a save file into a result and, when this build may use it, its envelope. ReadSaveFile
 * fetches the text, and ReadSaveText parses it once and uses that one tree first for the header
 * and then for the entries. Errors thrown on the way end in ReadSaveFile, where ResultOfFailure
 * sorts them into results.
 */
#include "save/format/save_file_reading.h"

#include "core/logging/game_log.h"

namespace game {

SaveFileReading ReadSaveText(std::string_view text, bool permanentProgress) {
    SaveFileReading reading;
    JsonValue root = SaveFormat::ParseSaveJson(text);
    reading.envelope.header = SaveFormat::ReadFileHeader(root);
    const std::optional<SaveHeader>& header = reading.envelope.header;
    reading.result = SaveFilePolicy::Check(header ? &*header : nullptr, permanentProgress);
    // The header is judged before the shape of the entries, so a newer file with an unknown layout
    // is reported as newer and not as damaged.
    if (!reading.IsReadable()) return reading;
    reading.envelope = SaveFormat::ParseFileEnvelope(root);
    // Without a list of entries there is nothing to load, even if the header is in order.
    if (!reading.envelope.entries) reading.result = SaveReadResult::Corrupt;
    return reading;
}

SaveReadResult ResultOfFailure(const Error& failure) {
    if (failure.Is(ErrorKind::FileNotFound) || failure.Is(ErrorKind::DirectoryNotFound))
        return SaveReadResult::Missing;
    if (failure.Is(ErrorKind::IO) || failure.Is(ErrorKind::Access)) return SaveReadResult::ReadFailed;
    for (const ErrorKind kind :
         {ErrorKind::Json, ErrorKind::Argument, ErrorKind::InvalidOperation, ErrorKind::Overflow})
        if (failure.Is(kind)) return SaveReadResult::Corrupt;
    throw failure;
}

SaveFileReading ReadSaveFile(const FilePath& path, bool permanentProgress) {
    // The next write sets it aside.
    if (FolderExists(path)) return {SaveReadResult::Missing, {}};
    try {
        return ReadSaveText(ReadTextFile(path), permanentProgress);
    } catch (const Error& failure) {
        const SaveReadResult result = ResultOfFailure(failure);
        const std::string name = path.stem().string();
        if (result == SaveReadResult::ReadFailed)
            GameLog::LogError("存档暂时无法访问，保留文件：" + name + "，" + failure.Message());
        if (result == SaveReadResult::Corrupt)
            GameLog::LogError("存档读取失败：" + name + "，" + failure.Message());
        return {result, {}};
    }
}

}  // namespace game
