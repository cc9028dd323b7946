/*
 * Keeps one registry of save keys, which AddSaveFields fills and the other functions query by key,
 * by key set or by place. Registration runs from static initializers in many files, so a clash
 * throws at startup, and a list is complete only once they have all run.
 */
#include "save/format/save_fields.h"

#include "engine/base/error.h"
#include "engine/base/format.h"

#include <algorithm>
#include <map>

namespace game {
namespace {

// A local static, so the map exists whenever the first registration comes, whatever the order of
// initialization between files. It stores views, so key text must outlive it; literals do.
std::map<std::string_view, SaveField>& AllFields() {
    static std::map<std::string_view, SaveField> fields;
    return fields;
}

// Place 0 means unlisted and is skipped. The pointers stay valid as more fields are added, since
// map nodes don't move.
std::vector<const SaveField*> InOrder(int SavePlaces::*place) {
    std::vector<const SaveField*> fields;
    for (const auto& [key, field] : AllFields())
        if (field.places.*place > 0) fields.push_back(&field);
    std::ranges::sort(fields, {}, [&](const SaveField* field) { return field->places.*place; });
    return fields;
}

}  // namespace

// Main and run places are checked apart: main 1 and run 1 may belong to different keys, but two
// keys can't both have run 1. Any number of keys may share 0.
bool AddSaveFields(std::initializer_list<SaveField> fields) {
    for (const SaveField& field : fields) {
        for (const auto& [key, other] : AllFields())
            for (const auto place : {&SavePlaces::main, &SavePlaces::run})
                if (field.places.*place > 0 && field.places.*place == other.places.*place)
                    ThrowInvalidOperation(Format("The save key '{0}' has the place {1} of '{2}'.", field.key,
                                                 field.places.*place, key));
        if (!AllFields().emplace(field.key, field).second)
            ThrowInvalidOperation("The save key '" + std::string(field.key) + "' is registered twice.");
    }
    return true;
}

// Null also for a former key, which IsInKeySet still recognizes.
const ValueType* TryGetSaveFieldType(std::string_view key) {
    const auto found = AllFields().find(key);
    return found != AllFields().end() && found->second.type ? &found->second.type() : nullptr;
}

bool IsInKeySet(std::string_view key, SaveKeySet set) {
    const auto found = AllFields().find(key);
    return found != AllFields().end() && (found->second.sets & set) != 0;
}

// Sorted by key text, not by place in a file.
std::vector<std::string_view> KeysOf(SaveKeySet set) {
    std::vector<std::string_view> keys;
    for (const auto& [key, field] : AllFields())
        if ((field.sets & set) != 0) keys.push_back(key);
    return keys;
}

std::vector<const SaveField*> MainSaveFields() {
    return InOrder(&SavePlaces::main);
}
std::vector<const SaveField*> RunFileFields() {
    return InOrder(&SavePlaces::run);
}

}  // namespace game
