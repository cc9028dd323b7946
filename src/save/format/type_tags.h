#pragma once

#include "core/prelude.h"

#include <string>
#include <string_view>

namespace engine {
class ValueType;
}

// How files name the type of a value: "List<SaveManager+StringIntPair>, game". It is compared with the type
// that the key has in this build; no text from a file ever makes a type.
namespace game {

// As it is written.
std::string StoredTypeTag(const ValueType& type);
// Of an absent value.
std::string UniversalTypeTag();
bool IsUniversalType(std::string_view tag);
// "int", "bool" and "string" of the oldest files.
bool IsLegacyTagOf(std::string_view tag, const ValueType& type);

}  // namespace game
