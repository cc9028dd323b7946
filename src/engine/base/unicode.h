#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace engine {

// Reads the character at `offset` and moves the offset past it. A damaged byte reads as U+FFFD, alone.
char32_t NextCharacter(std::string_view text, std::size_t& offset);
void AppendCharacter(std::string& text, char32_t character);

bool IsWhiteSpace(char32_t character);
bool IsLetter(char32_t character);
bool IsDigit(char32_t character);
bool IsLetterOrDigit(char32_t character);
bool IsPunctuation(char32_t character);
bool IsSymbol(char32_t character);
// Invisible characters that steer layout, such as U+200B's kin and the marks for writing direction.
bool IsFormatCharacter(char32_t character);
bool IsControl(char32_t character);

// One character to one character; "ß" stays.
char32_t ToUpper(char32_t character);
char32_t ToLower(char32_t character);

}  // namespace engine
