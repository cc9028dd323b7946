#pragma once

#include <cstdint>
#include <string_view>

namespace engine {

// Texts to numbers, the same in every country. The plain forms throw: a malformed text is a format error, a
// whole number that doesn't fit an overflow error. The Try forms answer false and leave 0.

// 0 to 15 in either letter case; −1 for any other character.
int HexDigit(char c);

// Blanks around, one sign, digits.
std::int32_t ParseInt32(std::string_view text);
std::int64_t ParseInt64(std::string_view text);
bool TryParseInt32(std::string_view text, std::int32_t& value);
bool TryParseInt64(std::string_view text, std::int64_t& value);

// Digits only: no blanks, no sign.
std::int32_t ParseDigits(std::string_view text);
bool TryParseDigits(std::string_view text, std::int32_t& value);
bool TryParseDigits(std::string_view text, std::int64_t& value);

// Also a decimal point, commas between thousands and an exponent. Too large a number gives infinity: callers
// that want finite numbers test for it.
float ParseFloat(std::string_view text);
double ParseDouble(std::string_view text);
bool TryParseFloat(std::string_view text, float& value);
bool TryParseDouble(std::string_view text, double& value);

// "True" or "False" in any letter case, blanks around.
bool TryParseBool(std::string_view text, bool& value);

}  // namespace engine
