/*
 * Turns texts into integers, floating-point numbers and booleans. Integers pass through
 * ReadInteger, which reports an Outcome: the throwing forms give it to Checked, which picks the
 * error, and the Try forms reduce it to true or false. Floating-point texts are first copied into
 * a spelling that std::from_chars accepts; what can't be copied is tried as Infinity or NaN. The
 * readers set the value to 0 before anything else, so a failure leaves 0 behind.
 */
#include "engine/base/parse.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

#include <charconv>
#include <cstdlib>
#include <limits>
#include <string>
#include <system_error>

namespace engine {
namespace {

// TooLarge also stands for numbers below the lowest value.
enum class Outcome { Good, Malformed, TooLarge };

// The range from '\t' to '\r' also takes in line feed, vertical tab and form feed.
bool IsBlankByte(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}
bool IsDigitByte(char c) {
    return c >= '0' && c <= '9';
}

std::string_view WithoutBlanks(std::string_view text) {
    while (!text.empty() && IsBlankByte(text.front())) text.remove_prefix(1);
    while (!text.empty() && IsBlankByte(text.back())) text.remove_suffix(1);
    return text;
}

// The standard reader knows "-" but not "+".
bool DropPlus(std::string_view& text) {
    if (text.empty() || text.front() != '+') return true;
    text.remove_prefix(1);
    // Refuses a lone "+", and also "+-5", which would otherwise pass as −5.
    return !text.empty() && text.front() != '-';
}

template <class Int>
Outcome ReadInteger(std::string_view text, Int& value) {
    value = 0;
    if (!DropPlus(text)) return Outcome::Malformed;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // Even when the number is too large, `end` lies behind its last digit, so a long number with a
    // letter after it counts as malformed, not as too large.
    if (error == std::errc::invalid_argument || end != text.data() + text.size()) {
        // For "12x" from_chars has already stored 12.
        value = 0;
        return Outcome::Malformed;
    }
    // When the number is too large, from_chars leaves the value alone, so it is still 0.
    return error == std::errc() ? Outcome::Good : Outcome::TooLarge;
}

template <class Int>
Outcome ReadDigits(std::string_view text, Int& value) {
    value = 0;
    // Looking at the first character is enough: a sign can stand only there, and ReadInteger
    // refuses whatever else follows the digits.
    if (text.empty() || !IsDigitByte(text.front())) return Outcome::Malformed;
    return ReadInteger(text, value);
}

// Takes "12,345.6e-7" as "12345.6e-7"; false when it is no number.
bool CopyPlainNumber(std::string_view text, std::string& plain) {
    std::size_t i = 0;
    // Appends a run of digits and tells whether there were any. Commas are skipped once the run
    // has a digit, wherever they stand: "1,2,3" gives 123, but ",5" stops at once. The comparison
    // is with `before` because `plain` may already hold a minus sign.
    const auto takeDigits = [&](bool withCommas) {
        const std::size_t before = plain.size();
        for (; i < text.size(); ++i) {
            if (IsDigitByte(text[i]))
                plain += text[i];
            else if (!withCommas || text[i] != ',' || plain.size() == before)
                break;
        }
        return plain.size() > before;
    };
    if (i < text.size() && (text[i] == '-' || text[i] == '+')) {
        // A leading plus is left out, because from_chars doesn't accept one there.
        if (text[i] == '-') plain += '-';
        ++i;
    }
    bool hasDigits = takeDigits(true);
    if (i < text.size() && text[i] == '.') {
        plain += text[i++];
        hasDigits |= takeDigits(false);
    }
    // One side of the point may be empty, so "5." and ".5" pass while "." fails.
    if (!hasDigits) return false;
    if (i < text.size() && (text[i] == 'e' || text[i] == 'E')) {
        plain += text[i++];
        // In the exponent from_chars does accept a plus, so either sign is copied.
        if (i < text.size() && (text[i] == '-' || text[i] == '+')) plain += text[i++];
        // Without this check "1e" would be read as 1, since ReadFloat doesn't look at where
        // from_chars stopped.
        if (!takeDigits(false)) return false;
    }
    return i == text.size();
}

template <class Float>
bool ReadNamedNumber(std::string_view text, Float& value) {
    // Takes off one sign at most, so "+-Infinity" matches neither name.
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
    if (EqualsIgnoringCase(text, "Infinity"))
        value = std::numeric_limits<Float>::infinity();
    else if (EqualsIgnoringCase(text, "NaN"))
        value = std::numeric_limits<Float>::quiet_NaN();
    else
        return false;
    if (isNegative) value = -value;
    return true;
}

// The unnamed parameter only picks the overload. Each type needs its own reader, because their
// ranges differ: "1e39" is infinity as a float but finite as a double.
float ReadPastRange(const char* text, float) {
    return std::strtof(text, nullptr);
}
double ReadPastRange(const char* text, double) {
    return std::strtod(text, nullptr);
}

template <class Float>
bool ReadFloat(std::string_view text, Float& value) {
    value = 0;
    text = WithoutBlanks(text);
    std::string plain;
    if (!CopyPlainNumber(text, plain)) return ReadNamedNumber(text, value);
    const auto [end, error] = std::from_chars(plain.data(), plain.data() + plain.size(), value);
    // Tells a number near zero from one that is too large, which from_chars doesn't.
    if (error == std::errc::result_out_of_range) value = ReadPastRange(plain.c_str(), value);
    return true;
}

[[noreturn]] void ThrowMalformed(std::string_view text, std::string_view wanted) {
    throw Error(ErrorKind::Format,
                "'" + RepairUtf8(CutFront(text, 100)) + "' is not " + std::string(wanted) + ".");
}

template <class Int>
Int Checked(Outcome outcome, Int value, std::string_view text) {
    if (outcome == Outcome::Malformed) ThrowMalformed(text, "a whole number");
    // Such a text has already been read as blanks, a sign and digits, so unlike a malformed one it
    // needs no UTF-8 repair before it is quoted.
    if (outcome == Outcome::TooLarge)
        throw Error(ErrorKind::Overflow, "'" + std::string(CutFront(text, 100)) + "' does not fit into " +
                                             std::to_string(sizeof(Int) * 8) + " bits.");
    return value;
}

}  // namespace

int HexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

std::int32_t ParseInt32(std::string_view text) {
    std::int32_t value;
    // Kept apart from the call below: the order in which arguments are evaluated is not fixed, so
    // in one expression `value` could be copied before it is read.
    const Outcome outcome = ReadInteger(WithoutBlanks(text), value);
    return Checked(outcome, value, text);
}
std::int64_t ParseInt64(std::string_view text) {
    std::int64_t value;
    const Outcome outcome = ReadInteger(WithoutBlanks(text), value);
    return Checked(outcome, value, text);
}
bool TryParseInt32(std::string_view text, std::int32_t& value) {
    return ReadInteger(WithoutBlanks(text), value) == Outcome::Good;
}
bool TryParseInt64(std::string_view text, std::int64_t& value) {
    return ReadInteger(WithoutBlanks(text), value) == Outcome::Good;
}

std::int32_t ParseDigits(std::string_view text) {
    std::int32_t value;
    const Outcome outcome = ReadDigits(text, value);
    return Checked(outcome, value, text);
}
bool TryParseDigits(std::string_view text, std::int32_t& value) {
    return ReadDigits(text, value) == Outcome::Good;
}
bool TryParseDigits(std::string_view text, std::int64_t& value) {
    return ReadDigits(text, value) == Outcome::Good;
}

float ParseFloat(std::string_view text) {
    float value;
    if (!ReadFloat(text, value)) ThrowMalformed(text, "a number");
    return value;
}
double ParseDouble(std::string_view text) {
    double value;
    if (!ReadFloat(text, value)) ThrowMalformed(text, "a number");
    return value;
}
bool TryParseFloat(std::string_view text, float& value) {
    return ReadFloat(text, value);
}
bool TryParseDouble(std::string_view text, double& value) {
    return ReadFloat(text, value);
}

bool TryParseBool(std::string_view text, bool& value) {
    text = Trim(text);
    // The value is false both for "False" and for a text that is neither; only the result tells
    // them apart.
    value = EqualsIgnoringCase(text, "True");
    return value || EqualsIgnoringCase(text, "False");
}

}  // namespace engine
