/*
 * Handles UTF-8 text, but measures and orders it in UTF-16 units. Loops over characters advance
 * through NextCharacter, which moves the index past what it read, while splitting, joining and
 * replacing work on bytes. Trimming and CutFront return views into the caller's text, which must
 * outlive them.
 */
#include "engine/base/text.h"

#include <algorithm>

namespace engine {
namespace {

std::size_t UnitsOf(char32_t character) {
    return character > 0xFFFF ? 2 : 1;
}

// Characters beyond U+FFFF begin with a surrogate in UTF-16, which sorts before U+E000 … U+FFFF.
int CompareCharacters(char32_t a, char32_t b) {
    if (a == b) return 0;
    const bool aIsPair = a > 0xFFFF, bIsPair = b > 0xFFFF;
    // U+1F600 is D83D DE00 in UTF-16, so it sorts before U+FF01 here, but after U+4E00 by the
    // plain comparison below.
    if (aIsPair != bIsPair && (aIsPair ? b : a) >= 0xE000) return aIsPair ? -1 : 1;
    return a < b ? -1 : 1;
}

template <class Map>
std::string MapCharacters(std::string_view text, Map map) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) AppendCharacter(result, map(NextCharacter(text, i)));
    return result;
}

std::vector<std::string> SplitAtEach(std::string_view text, std::span<const std::string_view> separators,
                                     EmptyParts empty) {
    std::vector<std::string> parts;
    const auto add = [&](std::string_view part) {
        if (!part.empty() || empty == EmptyParts::Keep) parts.emplace_back(part);
    };
    std::size_t begin = 0;
    for (std::size_t i = 0; i < text.size();) {
        const std::string_view rest = text.substr(i);
        // The first match in list order wins, not the longest: "xaby" split at "a" and "ab" gives
        // "x" and "by". An empty separator would match everywhere without moving i on, so it is
        // skipped.
        const auto found = std::ranges::find_if(
            separators, [&](std::string_view s) { return !s.empty() && rest.starts_with(s); });
        if (found == separators.end()) {
            ++i;
            continue;
        }
        add(text.substr(begin, i - begin));
        i += found->size();
        begin = i;
    }
    // The rest after the last separator counts as a part even when empty: with Keep, "a," gives
    // "a" and "", and empty text gives one empty part.
    add(text.substr(begin));
    return parts;
}

}  // namespace

std::size_t Utf16Length(std::string_view text) {
    // Most texts are keys in plain ASCII, which need no decoding.
    unsigned char allBits = 0;
    for (const char c : text) allBits |= static_cast<unsigned char>(c);
    return allBits < 0x80 ? text.size() : Utf16IndexOfByte(text, text.size());
}

std::size_t ByteOffsetOfUtf16(std::string_view text, std::size_t index) {
    std::size_t offset = 0;
    for (std::size_t units = 0; offset < text.size();) {
        std::size_t next = offset;
        units += UnitsOf(NextCharacter(text, next));
        // An index in the middle of a surrogate pair falls back to the start of that character, so
        // a cut never splits it. An index past the end gives the text's size.
        if (units > index) break;
        offset = next;
    }
    return offset;
}

std::size_t Utf16IndexOfByte(std::string_view text, std::size_t byteOffset) {
    std::size_t units = 0;
    for (std::size_t i = 0; i < text.size();) {
        const std::size_t length = UnitsOf(NextCharacter(text, i));
        // Counts only characters that end at or before the offset: offset 1 inside a two-byte
        // character gives 0.
        if (i > byteOffset) break;
        units += length;
    }
    return units;
}

std::string_view CutFront(std::string_view text, std::size_t maxUnits) {
    return text.substr(0, ByteOffsetOfUtf16(text, maxUnits));
}

std::string RepairUtf8(std::string_view text) {
    // Not a plain copy: damaged bytes are decoded as U+FFFD and written out as that character.
    return MapCharacters(text, [](char32_t c) { return c; });
}

bool IsValidUtf8(std::string_view text) {
    for (std::size_t i = 0; i < text.size();) {
        const std::size_t begin = i;
        // A real U+FFFD takes three bytes, a damaged one is read alone.
        if (NextCharacter(text, i) == 0xFFFD && i - begin == 1) return false;
    }
    return true;
}

bool IsBlank(std::string_view text) {
    return TrimStart(text).empty();
}

std::string_view Trim(std::string_view text) {
    return TrimEnd(TrimStart(text));
}

std::string_view TrimStart(std::string_view text) {
    for (std::size_t i = 0; i < text.size();) {
        const std::size_t begin = i;
        if (!IsWhiteSpace(NextCharacter(text, i))) return text.substr(begin);
    }
    return {};
}

std::string_view TrimEnd(std::string_view text) {
    while (!text.empty()) {
        // Steps back over continuation bytes (10xxxxxx) to where the last character begins.
        std::size_t begin = text.size() - 1;
        while (begin > 0 && (static_cast<unsigned char>(text[begin]) & 0xC0) == 0x80) --begin;
        std::size_t end = begin;
        const char32_t last = NextCharacter(text, end);
        // The character must reach exactly to the end. For a space followed by a stray
        // continuation byte, begin lands on the space and end falls short, and without this test
        // the stray byte would be cut off along with it.
        if (end != text.size() || !IsWhiteSpace(last)) break;
        text = text.substr(0, begin);
    }
    return text;
}

std::vector<std::string> Split(std::string_view text, std::string_view separator, EmptyParts empty) {
    return SplitAtEach(text, {&separator, 1}, empty);
}

std::vector<std::string> SplitAny(std::string_view text, std::initializer_list<std::string_view> separators,
                                  EmptyParts empty) {
    return SplitAtEach(text, separators, empty);
}

std::string Join(std::span<const std::string> parts, std::string_view separator) {
    std::string result;
    for (const std::string& part : parts) {
        // Compares addresses rather than testing result for emptiness, so that an empty first part
        // still gets its separator: "" and "a" join to ",a".
        if (&part != parts.data()) result += separator;
        result += part;
    }
    return result;
}

std::string ReplaceAll(std::string_view text, std::string_view what, std::string_view with) {
    // An empty pattern is found at once and moves begin by nothing, so the loop below would never
    // end.
    if (what.empty()) return std::string(text);
    std::string result;
    std::size_t begin = 0;
    // Goes on behind the match and never searches the inserted text: replacing "aa" by "a" in
    // "aaa" gives "aa".
    for (std::size_t at; (at = text.find(what, begin)) != text.npos; begin = at + what.size()) {
        result += text.substr(begin, at - begin);
        result += with;
    }
    result += text.substr(begin);
    return result;
}

std::string ToUpper(std::string_view text) {
    return MapCharacters(text, [](char32_t c) { return ToUpper(c); });
}
std::string ToLower(std::string_view text) {
    return MapCharacters(text, [](char32_t c) { return ToLower(c); });
}

int CompareOrdinal(std::string_view a, std::string_view b) {
    const auto [inA, inB] = std::ranges::mismatch(a, b);
    // One text is the start of the other, or they are equal: the shorter sorts first, equal ones
    // give 0.
    if (inA == a.end() || inB == b.end())
        return static_cast<int>(inA != a.end()) - static_cast<int>(inB != b.end());
    // Where char is signed, bytes from 0x80 on would otherwise sort before ASCII.
    const auto byteA = static_cast<unsigned char>(*inA), byteB = static_cast<unsigned char>(*inB);
    // Bytes sort like the characters, but for those beyond U+FFFF (first byte from F0 on) against U+E000 …
    // U+FFFF.
    if (byteA >= 0xEE && byteB >= 0xEE && (byteA >= 0xF0) != (byteB >= 0xF0)) return byteA >= 0xF0 ? -1 : 1;
    return byteA < byteB ? -1 : 1;
}

int CompareIgnoringCase(std::string_view a, std::string_view b) {
    std::size_t i = 0, j = 0;
    // Two indexes, because characters that match without case may differ in byte length.
    while (i < a.size() && j < b.size())
        if (const int order = CompareCharacters(ToUpper(NextCharacter(a, i)), ToUpper(NextCharacter(b, j))))
            return order;
    return static_cast<int>(i < a.size()) - static_cast<int>(j < b.size());
}

int CompareForDisplay(std::string_view a, std::string_view b) {
    // Case only breaks ties, so "a" comes before "A" and both before "b".
    if (const int order = CompareIgnoringCase(a, b)) return order;
    // Upper-case letters have the lower codes.
    return CompareOrdinal(b, a);
}

bool EqualsIgnoringCase(std::string_view a, std::string_view b) {
    return CompareIgnoringCase(a, b) == 0;
}

bool StartsWithIgnoringCase(std::string_view text, std::string_view start) {
    std::size_t i = 0, j = 0;
    // An empty start fits every text; a text that ends first doesn't match.
    while (j < start.size())
        if (i >= text.size() || ToUpper(NextCharacter(text, i)) != ToUpper(NextCharacter(start, j)))
            return false;
    return true;
}

bool ContainsIgnoringCase(std::string_view text, std::string_view part) {
    // Searching bytes is enough, since in UTF-8 no character's bytes begin inside another's. An
    // empty part is always found.
    return ToUpper(text).find(ToUpper(part)) != std::string::npos;
}

}  // namespace engine
