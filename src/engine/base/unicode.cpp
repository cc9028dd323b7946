/*
 * Turns UTF-8 bytes into characters and back, and sorts characters into classes by their Unicode
 * category. Reading and writing both put U+FFFD in place of what can't be a character, so neither
 * fails on bad input. Classes and case go to utf8proc, with short cuts for ASCII and a few
 * exceptions.
 */
#include "engine/base/unicode.h"

#include <utf8proc.h>

namespace engine {
namespace {

constexpr char32_t kDamaged = 0xFFFD;

utf8proc_category_t CategoryOf(char32_t character) {
    return utf8proc_category(static_cast<utf8proc_int32_t>(character));
}

// Relies on utf8proc numbering related categories in one run, such as LU to LO for letters.
bool IsBetween(char32_t character, utf8proc_category_t first, utf8proc_category_t last) {
    const utf8proc_category_t category = CategoryOf(character);
    return category >= first && category <= last;
}

struct LeadInfo {
    int length;
    char32_t bits;
    char32_t least;  // a longer form than needed is damage
};

LeadInfo ReadLead(unsigned char lead) {
    // 0xC0 and 0xC1 could only begin forms longer than needed, and leads from 0xF5 up would go
    // beyond U+10FFFF.
    if (lead >= 0xC2 && lead < 0xE0) return {2, lead & 0x1Fu, 0x80};
    if (lead >= 0xE0 && lead < 0xF0) return {3, lead & 0x0Fu, 0x800};
    if (lead >= 0xF0 && lead < 0xF5) return {4, lead & 0x07u, 0x10000};
    return {1, kDamaged, 0};
}

}  // namespace

char32_t NextCharacter(std::string_view text, std::size_t& offset) {
    // The offset must lie inside the text. It moves by one byte here and further only on success,
    // so the bytes after a damaged lead are read again on their own.
    const auto lead = static_cast<unsigned char>(text[offset++]);
    if (lead < 0x80) return lead;
    auto [length, character, least] = ReadLead(lead);
    if (length == 1) return kDamaged;
    for (int i = 0; i + 1 < length; ++i) {
        const std::size_t at = offset + static_cast<std::size_t>(i);
        // A text that ends too early supplies 0, which fails the test for a following byte.
        const unsigned next = at < text.size() ? static_cast<unsigned char>(text[at]) : 0;
        if ((next & 0xC0) != 0x80) return kDamaged;
        // Each following byte adds six bits: E9 BE 99 gives 0x9, then 0x27E, then 0x9F99.
        character = (character << 6) | (next & 0x3F);
    }
    const bool isSurrogate = character >= 0xD800 && character < 0xE000;
    if (character < least || character > 0x10FFFF || isSurrogate) return kDamaged;
    offset += static_cast<std::size_t>(length - 1);
    return character;
}

void AppendCharacter(std::string& text, char32_t c) {
    const auto add = [&](char32_t bits) { text += static_cast<char>(bits); };
    // Replaced before encoding, so what is added is always well-formed UTF-8.
    if (c > 0x10FFFF || (c >= 0xD800 && c < 0xE000)) c = kDamaged;
    if (c < 0x80) return add(c);
    if (c < 0x800) {
        add(0xC0 | (c >> 6));
    } else {
        if (c < 0x10000) {
            add(0xE0 | (c >> 12));
        } else {
            add(0xF0 | (c >> 18));
            add(0x80 | ((c >> 12) & 0x3F));
        }
        add(0x80 | ((c >> 6) & 0x3F));
    }
    add(0x80 | (c & 0x3F));
}

bool IsWhiteSpace(char32_t c) {
    if (c < 0x80) return c == ' ' || (c >= '\t' && c <= '\r');
    // U+0085 is a control character by category, so the range of separators would miss it.
    return c == 0x85 || IsBetween(c, UTF8PROC_CATEGORY_ZS, UTF8PROC_CATEGORY_ZP);
}
bool IsLetter(char32_t c) {
    return IsBetween(c, UTF8PROC_CATEGORY_LU, UTF8PROC_CATEGORY_LO);
}
bool IsDigit(char32_t c) {
    return CategoryOf(c) == UTF8PROC_CATEGORY_ND;
}
bool IsLetterOrDigit(char32_t c) {
    return IsLetter(c) || IsDigit(c);
}
bool IsPunctuation(char32_t c) {
    return IsBetween(c, UTF8PROC_CATEGORY_PC, UTF8PROC_CATEGORY_PO);
}
bool IsSymbol(char32_t c) {
    return IsBetween(c, UTF8PROC_CATEGORY_SM, UTF8PROC_CATEGORY_SO);
}
bool IsFormatCharacter(char32_t c) {
    return CategoryOf(c) == UTF8PROC_CATEGORY_CF;
}
bool IsControl(char32_t c) {
    return CategoryOf(c) == UTF8PROC_CATEGORY_CC;
}

char32_t ToUpper(char32_t c) {
    if (c < 0x80) return c >= 'a' && c <= 'z' ? c - 32 : c;
    // The library would give the rare capital ẞ, which nobody types.
    if (c == U'ß') return c;
    return static_cast<char32_t>(utf8proc_toupper(static_cast<utf8proc_int32_t>(c)));
}
char32_t ToLower(char32_t c) {
    if (c < 0x80) return c >= 'A' && c <= 'Z' ? c + 32 : c;
    return static_cast<char32_t>(utf8proc_tolower(static_cast<utf8proc_int32_t>(c)));
}

}  // namespace engine
