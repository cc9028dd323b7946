#include "save/format/type_tags.h"

#include "engine/base/text.h"
#include "engine/registry/values.h"
#include "save/format/save_format.h"

#include <algorithm>

namespace game {
namespace {

constexpr std::string_view kUniversal = "Object", kCore = "corelib", kGame = "game";
// Basic types may move between the two folders that everything stands on; their files stay readable.
constexpr std::string_view kCoreNames[] = {"engine", "core"};
// Files go on calling the record by its first name.
constexpr std::string_view kDifficulty = "SaveManager+DifficultyFileData",
                           kStoredDifficulty = "SaveManager+DifficultyMainsaveData";

bool IsOfGame(const ValueType& type) {
    return type.Record() || type.Enum() || (type.Element() && IsOfGame(*type.Element()));
}

std::string InModule(std::string name, std::string_view module) {
    return std::move(name) + ", " + std::string(module);
}

// Of a part between commas and brackets: a qualifier, "Version=2", is no part of the name.
bool IsQualifier(std::string_view part) {
    return part.find('=') != part.npos;
}

}  // namespace

std::string FullTypeName(const ValueType& type) {
    return ReplaceAll(type.Name(), ".", "+");
}
std::string FullTypeName(const SaveValue& value) {
    return value.HasValue() ? FullTypeName(*value.Type()) : "null";
}

std::string SaveFormat::FileTypeName(const ValueType& type) {
    return InModule(FullTypeName(type), IsOfGame(type) ? kGame : kCore);
}

std::string SaveFormat::NormalizeFileTypeName(std::string_view tag) {
    const std::string text = ReplaceAll(tag, kStoredDifficulty, kDifficulty);
    std::string normalized;
    for (std::size_t begin = 0; begin < text.size();) {
        const std::size_t end = std::min(text.find_first_of(",[]<>", begin + 1), text.size());
        std::string_view part = std::string_view(text).substr(begin, end - begin);
        begin = end;
        const bool isBehindComma = part.starts_with(',');
        if (isBehindComma && IsQualifier(part)) continue;
        if (isBehindComma && std::ranges::find(kCoreNames, Trim(part.substr(1))) != std::end(kCoreNames))
            normalized += InModule("", kCore);
        else
            normalized += part;
    }
    return std::string(Trim(normalized));
}

bool SaveFormat::MatchesFileType(std::string_view tag, const ValueType& expected) {
    const std::string full = FullTypeName(expected), qualified = FileTypeName(expected);
    if (tag == qualified || tag == full) return true;
    const std::string normalized = NormalizeFileTypeName(tag);
    return normalized == NormalizeFileTypeName(qualified) || normalized == NormalizeFileTypeName(full);
}

std::string StoredTypeTag(const ValueType& type) {
    return ReplaceAll(SaveFormat::FileTypeName(type), kDifficulty, kStoredDifficulty);
}

std::string UniversalTypeTag() {
    return InModule(std::string(kUniversal), kCore);
}

bool IsUniversalType(std::string_view tag) {
    const std::string normalized = SaveFormat::NormalizeFileTypeName(tag);
    return normalized == kUniversal || normalized == UniversalTypeTag();
}

bool IsLegacyTagOf(std::string_view tag, const ValueType& type) {
    switch (type.Kind()) {
        case ValueKind::Int32: return tag == "int";
        case ValueKind::Bool: return tag == "bool";
        case ValueKind::Text: return tag == "string";
        default: return false;
    }
}

}  // namespace game
