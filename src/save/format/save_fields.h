#pragma once

#include "core/prelude.h"
#include "engine/registry/values.h"

#include <string_view>
#include <vector>

namespace game {

// Groups of keys.
enum SaveKeySet : std::uint8_t {
    NoKeySet = 0,
    MainProgressKeys = 1,          // Permanent progress. May stand in old files in an older form.
    RunOnlyKeys = 2,               // Of a run; the main save has no business with them.
    RunInputKeys = 4,              // Permanent progress that a run copies at its start.
    LegacyMissingProgressKeys = 8  // Old files say "nothing" where they mean "absent".
};
constexpr SaveKeySet operator|(SaveKeySet a, SaveKeySet b) {
    return static_cast<SaveKeySet>(std::uint8_t{a} | std::uint8_t{b});
}

// Places in the order of the two files, from 1; 0: never written there.
struct SavePlaces {
    int main = 0, run = 0;
};

// A key of the save files and the type of its value. Register it beside the record that it stores:
//
//   REGISTER_SAVE_FIELDS({SaveField::Of<RunDifficultyState>("RunDifficultyState", {.run = 22},
//   RunOnlyKeys)});
//
// Never change a type or reuse a key: players have them in their files.
struct SaveField {
    std::string_view key;
    // Null for a former key.
    const ValueType& (*type)() = nullptr;
    SavePlaces places;
    SaveKeySet sets = NoKeySet;

    template <class T>
    static SaveField Of(std::string_view key, SavePlaces places, SaveKeySet sets) {
        return {key, &ValueTypeOf<T>, places, sets};
    }
};

#define REGISTER_SAVE_FIELDS(...)                                                             \
    [[maybe_unused]] static const bool ENGINE_REGISTERED(registeredSaveFields, __COUNTER__) = \
        ::game::AddSaveFields(__VA_ARGS__)
bool AddSaveFields(std::initializer_list<SaveField> fields);

// Null for a key that this build doesn't know.
const ValueType* TryGetSaveFieldType(std::string_view key);
bool IsInKeySet(std::string_view key, SaveKeySet set);
std::vector<std::string_view> KeysOf(SaveKeySet set);
// In the order in which the file holds them.
std::vector<const SaveField*> MainSaveFields();
std::vector<const SaveField*> RunFileFields();

}  // namespace game
