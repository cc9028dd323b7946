#pragma once

#include "core/content/difficulty_selection.h"
#include "save/format/save_field_buffer.h"
#include "save/format/save_file_policy.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace game {

using IdList = std::vector<std::string>;

struct StringIntPair {
    std::string key;
    std::int32_t value = 0;
    bool operator==(const StringIntPair&) const = default;
};

struct DifficultyFileData {
    // Older files have it; the main save writes none.
    std::optional<DifficultySelectionState> SelectionState;
    std::int32_t MaxUnlockedLinearTierIndex = 0;
    bool CustomModeUnlocked = false;
    bool operator==(const DifficultyFileData&) const = default;
};

struct MetaProgressLevelSaveEntry {
    std::string ID;
    std::int32_t Level = 0;
    bool operator==(const MetaProgressLevelSaveEntry&) const = default;
};

// One value of a file: its key, the name of its type, and {"v": …} as text.
struct SaveEntry {
    std::string key;
    std::optional<std::string> type, value;
    bool operator==(const SaveEntry&) const = default;
};

// A whole file. What is missing in a damaged one is absent.
struct SaveFileWrapper {
    std::optional<SaveHeader> header;
    std::optional<std::vector<std::optional<SaveEntry>>> entries;
};

// The two progress files as text: strict about structure and types, so that damage is found before it
// spreads; lenient only about single elements of lists, which are dropped. Failures are errors; the save
// manager turns them into read results. It also makes all of this its own.
class SaveFormat {
public:
    // ---- whole files
    // None when the file has none. Of a newer build's header only the version is read.
    static std::optional<SaveHeader> ReadFileHeader(std::string_view text);
    static SaveFileWrapper ParseFileEnvelope(std::string_view text);
    // The same of a text that is parsed already, for those who want both.
    static std::optional<SaveHeader> ReadFileHeader(JsonValue& root);
    static SaveFileWrapper ParseFileEnvelope(JsonValue& root);
    // `repair` drops bad elements of lists, with a warning.
    static SaveFieldBuffer ParseMainSaveEntries(const SaveFileWrapper& envelope, bool repair);
    static SaveFieldBuffer ParseRunEntries(const SaveFileWrapper& envelope, bool repair);
    static std::string SerializeFileFields(const SaveFieldBuffer& buffer, bool prettyPrint = false);

    // ---- entries
    static SaveEntry CreateEntry(const std::string& key, const SaveValue& value);
    // None for an entry that counts as absent.
    static std::optional<SaveValue> DeserializeFileEntry(const SaveEntry& entry, bool allowLegacy,
                                                         bool repair);
    // The checked, perhaps repaired {"v": …}.
    static JsonValue ValidateFileEntryJson(const SaveEntry& entry, const ValueType& expected, bool repair);
    // The bare value of the oldest files: "int", "bool" or "string". Nothing when it can't be read.
    static SaveValue ParseValueLegacy(std::string_view legacyTag, std::string_view raw);

    // ---- values
    // Texts, lists and records may be null in a file; numbers and flags may not.
    static bool MayBeNothing(const ValueType& type);
    static JsonValue ParseSaveJson(std::string_view text) { return ParseJson(text); }
    static void ValidateJsonShape(JsonValue& json, const ValueType& expected, bool repairLists);
    // {"v": …}
    static std::string SerializeAny(const SaveValue& value);
    static SaveValue DeserializeAny(const ValueType& type, std::string_view text);
    // A shared build as text from outside: checked against its record, without bad elements of lists.
    static std::string NormalizeBuildJson(std::string_view json, const ValueType& buildRecord);

    // ---- names of types
    static std::string FileTypeName(const ValueType& type);
    static std::string NormalizeFileTypeName(std::string_view tag);
    static bool MatchesFileType(std::string_view tag, const ValueType& expected);
};

}  // namespace game
