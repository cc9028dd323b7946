#pragma once

#include "engine/base/unicode.h"

#include <initializer_list>
#include <span>
#include <vector>

namespace engine {

// Texts are UTF-8. What players count (characters in a field, places of the caret) and what is hashed are
// UTF-16 code units; a character beyond U+FFFF counts two.
std::size_t Utf16Length(std::string_view text);
// The byte where code unit `index` begins. Inside a character: where that character begins; past the end: the
// end.
std::size_t ByteOffsetOfUtf16(std::string_view text, std::size_t index);
std::size_t Utf16IndexOfByte(std::string_view text, std::size_t byteOffset);
// At most `maxUnits` code units from the front, never half a character.
std::string_view CutFront(std::string_view text, std::size_t maxUnits);
// Replaces damaged bytes by U+FFFD, for texts from outside.
std::string RepairUtf8(std::string_view text);
bool IsValidUtf8(std::string_view text);

// Blank: empty, or nothing but Unicode white space (the full-width blank too).
bool IsBlank(std::string_view text);
std::string_view Trim(std::string_view text);
std::string_view TrimStart(std::string_view text);
std::string_view TrimEnd(std::string_view text);

enum class EmptyParts { Keep, Drop };
std::vector<std::string> Split(std::string_view text, std::string_view separator,
                               EmptyParts empty = EmptyParts::Keep);
// Cuts at each of several separators: SplitAny(cell, {",", "，", ";"}).
std::vector<std::string> SplitAny(std::string_view text, std::initializer_list<std::string_view> separators,
                                  EmptyParts empty = EmptyParts::Keep);
std::string Join(std::span<const std::string> parts, std::string_view separator);
std::string ReplaceAll(std::string_view text, std::string_view what, std::string_view with);

// Whole texts, one character to one character, in no country's rules.
std::string ToUpper(std::string_view text);
std::string ToLower(std::string_view text);

// Negative, 0 or positive. Ordinal goes by UTF-16 code units: ids, keys and all sorted lists.
int CompareOrdinal(std::string_view a, std::string_view b);
int CompareIgnoringCase(std::string_view a, std::string_view b);
// For lists that players read: ignoring case first, then lower case before upper.
int CompareForDisplay(std::string_view a, std::string_view b);
bool EqualsIgnoringCase(std::string_view a, std::string_view b);
bool StartsWithIgnoringCase(std::string_view text, std::string_view start);
bool ContainsIgnoringCase(std::string_view text, std::string_view part);

// For std::map and std::sort.
struct OrdinalLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return CompareOrdinal(a, b) < 0; }
};

}  // namespace engine
