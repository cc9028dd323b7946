/*
 * Turns values into text by patterns. The functions that fill a whole pattern share WriteAll,
 * which copies plain text and hands each hole to WriteHole; FormatNumber and ToText enter further
 * down, at WriteArgument. There the kind of the value and its pattern choose a writer, and finite
 * numbers become DecimalDigits, so that rounding happens in decimal. The writers append to an
 * Output and return a Fault instead of throwing, which leaves it to the outermost functions
 * whether a bad pattern becomes an exception. A fault can come after part of the text has been
 * written.
 */
#include "engine/base/format.h"

#include "engine/base/decimal_digits.h"
#include "engine/base/error.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace engine {
namespace {

// Where the text goes: a string that grows, or a buffer that may turn out too small.
class Output {
public:
    explicit Output(std::string& text) : text_(&text) {}
    explicit Output(std::span<char> buffer) : buffer_(buffer) {}

    void Add(char c) { Add(std::string_view(&c, 1)); }
    void Add(std::string_view part) {
        if (text_) {
            text_->append(part);
        } else if (part.size() <= buffer_.size() - length_) {
            std::memcpy(buffer_.data() + length_, part.data(), part.size());
            length_ += part.size();
        } else {
            // A part that doesn't fit is dropped whole, yet a shorter one after it may still be
            // copied. The buffer's content is therefore meaningless once this is set.
            isFull_ = true;
        }
    }
    // 0 stands for an overflow as well as for an empty text. Only the buffer form counts; with a
    // string this stays 0.
    std::size_t Length() const { return isFull_ ? 0 : length_; }

private:
    std::string* text_ = nullptr;
    std::span<char> buffer_;
    std::size_t length_ = 0;
    bool isFull_ = false;
};

// What is wrong with a pattern; null when nothing is. The Try form must not pay for a throw.
using Fault = const char*;

constexpr Fault kBadNumberPattern = "Unknown number pattern.";
constexpr int kMaxPlaces = 99;

// Pads with zeros but never cuts: with two digits at least, 5 becomes 05 and 123 stays 123.
void WriteExponent(int exponent, int leastDigits, bool withPlus, Output& out) {
    if (exponent < 0 || withPlus) out.Add(exponent < 0 ? '-' : '+');
    char text[12];
    const auto end = std::to_chars(text, text + sizeof text, std::abs(exponent)).ptr;
    for (auto written = end - text; written < leastDigits; ++written) out.Add('0');
    out.Add({text, static_cast<std::size_t>(end - text)});
}

// Powers count from the decimal point: 0 is the ones, -1 the tenths. Nothing is written when
// highest is below lowest, which callers use for an empty fraction. They also ask for places
// beyond the stored digits and rely on '0' there, as in 5 by "F1", which gives 5.0.
void WritePlaces(const DecimalDigits& number, int highest, int lowest, Output& out) {
    for (int power = highest; power >= lowest; --power) out.Add(number.At(power));
}

// As short as possible; very large and very small numbers with an exponent.
void WriteShortest(const DecimalDigits& number, int maxPlainDigits, Output& out) {
    if (number.IsZero()) return out.Add('0');
    if (number.isNegative) out.Add('-');
    // The point is the number of digits before the decimal point. 1e10f has 11 of them but stores
    // one digit, so 11 > max(1, 7) and it becomes 1E+10. 16777216.0f has 8 and stores all 8, so it
    // stays plain. At the small end 0.0001 has point -3 and stays plain, while 0.00001 has -4 and
    // becomes 1E-05.
    if (number.point > std::max(number.count, maxPlainDigits) || number.point < -3) {
        out.Add(number.digits[0]);
        if (number.count > 1) out.Add('.');
        out.Add({number.digits + 1, static_cast<std::size_t>(number.count - 1)});
        out.Add('E');
        return WriteExponent(number.point - 1, 2, true, out);
    }
    WritePlaces(number, std::max(number.point, 1) - 1, 0, out);
    if (number.count > number.point) out.Add('.');
    WritePlaces(number, -1, number.point - number.count, out);
}

void WriteFixed(DecimalDigits number, int places, Output& out) {
    number.RoundToPlaces(places);
    // The sign is read only after the rounding, which may leave zero: -0.04 with one place is 0.0,
    // but -0.05 is -0.1.
    if (number.isNegative) out.Add('-');
    WritePlaces(number, std::max(number.point, 1) - 1, 0, out);
    if (places > 0) out.Add('.');
    WritePlaces(number, -1, -places, out);
}

// One section of a pattern such as "+0.0#": what stands before and after the digits, and how many of them
// there are.
struct NumberSection {
    // Both are views into the pattern, which must outlive the section.
    std::string_view before, after;
    // "0.0#" gives leastWhole 1, leastPlaces 1 and mostPlaces 2.
    int leastWhole = 0, leastPlaces = 0, mostPlaces = 0;
    int wholeMarks = 0;
    int exponentDigits = 0;  // 0: written plainly
    bool exponentPlus = false;

    bool HasMarks() const { return wholeMarks + mostPlaces > 0; }
};

bool IsMark(char c) {
    return c == '0' || c == '#';
}

// Refuses characters that mean something in a pattern, so that a misplaced one is a fault and not
// printed. In "0.0.0" the second point ends up in the text after the digits and fails here.
bool IsPlainText(std::string_view text) {
    return text.find_first_of("0#.,%;'\"\\{}Ee") == text.npos;
}

bool ReadExponent(std::string_view pattern, std::size_t& i, NumberSection& section) {
    if (i >= pattern.size() || pattern[i] != 'E') return true;
    ++i;
    // A '-' is accepted but changes nothing, since a negative exponent shows its sign anyway; '+'
    // also marks the others.
    if (i < pattern.size() && (pattern[i] == '+' || pattern[i] == '-'))
        section.exponentPlus = pattern[i++] == '+';
    for (; i < pattern.size() && pattern[i] == '0'; ++i) ++section.exponentDigits;
    return section.exponentDigits > 0;
}

bool ReadSection(std::string_view pattern, NumberSection& section) {
    std::size_t i = 0;
    while (i < pattern.size() && !IsMark(pattern[i]) && pattern[i] != '.') ++i;
    section.before = pattern.substr(0, i);
    for (; i < pattern.size() && IsMark(pattern[i]); ++i) {
        ++section.wholeMarks;
        // From the first '0' on a '#' counts as well, because places to the right of a required
        // one are required too: "#0#" writes at least two digits.
        if (pattern[i] == '0' || section.leastWhole > 0) ++section.leastWhole;
    }
    if (i < pattern.size() && pattern[i] == '.') {
        for (++i; i < pattern.size() && IsMark(pattern[i]); ++i) {
            ++section.mostPlaces;
            // Makes all places up to this one required, so ".#0" always writes two.
            if (pattern[i] == '0') section.leastPlaces = section.mostPlaces;
        }
    }
    // Without marks, only a lone '.' can have moved i past the leading text.
    if (!section.HasMarks() && i > section.before.size()) return false;
    if (!ReadExponent(pattern, i, section)) return false;
    section.after = pattern.substr(i);
    return IsPlainText(section.before) && IsPlainText(section.after);
}

void WriteSection(const NumberSection& section, DecimalDigits number, bool withMinus, Output& out) {
    int exponent = 0;
    if (section.exponentDigits > 0 && !number.IsZero()) {
        // Shifts the point so that as many digits stand before it as the section has whole marks.
        // 1234567 by "0.##E+0" is already rounded to 123 with point 7; the exponent becomes 6, the
        // point 1, and the text 1.23E+6. Zero skips this and keeps exponent 0.
        exponent = number.point - section.wholeMarks;
        number.point = section.wholeMarks;
    }
    if (withMinus && number.isNegative) out.Add('-');
    out.Add(section.before);
    if (section.HasMarks()) {
        // When no whole digit is required, a number below 1 gets none: 0.5 by "#.##" is .5.
        WritePlaces(number, std::max(number.point, section.leastWhole) - 1, 0, out);
        // The rounding has already limited the stored digits to mostPlaces, so zeros are added
        // only up to leastPlaces. 3.0 by "0.#" needs no places and loses its point too.
        const int places = std::max(section.leastPlaces, number.count - number.point);
        if (places > 0 && section.mostPlaces > 0) {
            out.Add('.');
            WritePlaces(number, -1, -places, out);
        }
    }
    if (section.exponentDigits > 0) {
        out.Add('E');
        WriteExponent(exponent, section.exponentDigits, section.exponentPlus, out);
    }
    out.Add(section.after);
}

// With an exponent, digits are counted from the first one that isn't zero. 0.00995 by "0.#E+0"
// keeps two digits and becomes 1E-2, whereas rounding to one place would leave 0.
void RoundFor(const NumberSection& section, DecimalDigits& number) {
    if (section.exponentDigits > 0)
        number.RoundToDigits(section.wholeMarks + section.mostPlaces);
    else
        number.RoundToPlaces(section.mostPlaces);
}

// "positive;negative;zero". A missing section falls back to the first, which then shows the minus itself.
Fault WriteCustom(DecimalDigits number, std::string_view pattern, Output& out) {
    std::string_view parts[3];
    int count = 0;
    for (std::string_view rest = pattern;;) {
        if (count == 3) return kBadNumberPattern;
        const std::size_t end = rest.find(';');
        parts[count++] = rest.substr(0, end);
        if (end == rest.npos) break;
        rest.remove_prefix(end + 1);
    }
    NumberSection sections[3];
    for (int i = 0; i < count; ++i)
        if (!ReadSection(parts[i], sections[i])) return kBadNumberPattern;
    // "N2" and the like would come out as they stand.
    if (!sections[0].HasMarks()) return kBadNumberPattern;
    // An empty part, as after the ';' in "0;", counts as missing.
    const auto choose = [&](int wanted) { return wanted < count && !parts[wanted].empty() ? wanted : 0; };
    int section = choose(number.IsZero() ? 2 : number.isNegative ? 1 : 0);
    RoundFor(sections[section], number);
    // The section chosen by the sign does the rounding, and if that leaves zero the third one
    // takes over: -0.00001 by "+0.####;-0.####;0" is written as 0.
    if (number.IsZero()) section = choose(2);
    // Only the first section gets an automatic minus; a negative section must bring its own, so -3
    // by "0;0" is 3.
    WriteSection(sections[section], number, section == 0, out);
    return nullptr;
}

// The whole text must be a number from 0 to kMaxPlaces, so "F100" and "F1x" are refused. An empty
// text gives the fallback: "F" alone means two places.
bool ReadDigitCount(std::string_view text, int fallback, int& count) {
    count = fallback;
    if (text.empty()) return true;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), count);
    return error == std::errc() && end == text.data() + text.size() && count >= 0 && count <= kMaxPlaces;
}

Fault WriteWholeNumber(const DecimalDigits& number, std::string_view digits, Output& out) {
    int least = 0;
    if (!ReadDigitCount(digits, 1, least)) return kBadNumberPattern;
    if (number.isNegative) out.Add('-');
    // 7 with at least two digits is 07, 123 stays as it is, and the 1 keeps a digit even for "D0".
    WritePlaces(number, std::max({number.point, least, 1}) - 1, 0, out);
    return nullptr;
}

// The pattern must not be empty, as its first character is read at once; both callers see to that.
// That letter alone decides between D, F and a custom pattern.
Fault WritePattern(const DecimalDigits& number, bool isWhole, std::string_view pattern, Output& out) {
    const std::string_view digits = pattern.substr(1);
    if (pattern[0] == 'D' || pattern[0] == 'd')
        return isWhole ? WriteWholeNumber(number, digits, out) : "Only whole numbers can be written as D.";
    if (pattern[0] != 'F' && pattern[0] != 'f') return WriteCustom(number, pattern, out);
    int places = 0;
    if (!ReadDigitCount(digits, 2, places)) return kBadNumberPattern;
    WriteFixed(number, places, out);
    return nullptr;
}

template <class Float>
Fault WriteFloat(Float value, int maxPlainDigits, std::string_view pattern, Output& out) {
    // These values have no digits. They return before the pattern is looked at, so even a faulty
    // one is no error here.
    if (std::isnan(value)) return out.Add("NaN"), nullptr;
    if (std::isinf(value)) return out.Add(value < 0 ? "-Infinity" : "Infinity"), nullptr;
    const DecimalDigits number = DecimalDigits::Of(value);
    if (!pattern.empty()) return WritePattern(number, false, pattern, out);
    WriteShortest(number, maxPlainDigits, out);
    return nullptr;
}

template <class Int>
Fault WriteInteger(Int value, std::string_view pattern, Output& out) {
    return WritePattern(DecimalDigits::Of(value), true, pattern.empty() ? "D" : pattern, out);
}

constexpr int kPlainFloatDigits = 7, kPlainDoubleDigits = 15;

Fault WriteArgument(const FormatArgument& argument, std::string_view pattern, Output& out) {
    using Kind = FormatArgument::Kind;
    switch (argument.GetKind()) {
        // A pattern for numbers means nothing to these two.
        case Kind::Text: return out.Add(argument.Text()), nullptr;
        case Kind::Bool: return out.Add(argument.Integer() ? "True" : "False"), nullptr;
        case Kind::Integer: return WriteInteger(argument.Integer(), pattern, out);
        case Kind::Unsigned:
            // Undoes the cast made when the argument was stored; without it the largest unsigned
            // value would be written as -1.
            return WriteInteger(static_cast<std::uint64_t>(argument.Integer()), pattern, out);
        case Kind::Float:
            // Going back to float gives 0.35f the digits 0.35, which one place rounds to 0.4. As a
            // double it is slightly below 0.35 and would give 0.3.
            return WriteFloat(static_cast<float>(argument.Number()), kPlainFloatDigits, pattern, out);
        case Kind::Double: return WriteFloat(argument.Number(), kPlainDoubleDigits, pattern, out);
    }
    return "Unknown kind of argument.";
}

// Writes one "{1:F2}", given without its braces.
Fault WriteHole(std::string_view hole, std::span<const FormatArgument> arguments, Output& out) {
    std::size_t index = 0;
    // Reading into an unsigned type refuses a minus sign, an empty hole and a number too large for
    // it.
    const auto [end, error] = std::from_chars(hole.data(), hole.data() + hole.size(), index);
    if (error != std::errc()) return "Expected the number of an argument in braces.";
    hole.remove_prefix(static_cast<std::size_t>(end - hole.data()));
    if (!hole.empty() && hole.front() != ':') return "Expected ':' or '}' after the number of an argument.";
    if (index >= arguments.size()) return "Too few arguments.";
    return WriteArgument(arguments[index], hole.empty() ? hole : hole.substr(1), out);
}

Fault WriteAll(std::string_view pattern, std::span<const FormatArgument> arguments, Output& out) {
    while (true) {
        const std::size_t brace = pattern.find_first_of("{}");
        out.Add(pattern.substr(0, brace));
        if (brace == pattern.npos) return nullptr;
        const char kind = pattern[brace];
        pattern.remove_prefix(brace + 1);
        // The first brace is already taken off, so a second one of the same kind directly behind
        // it makes the pair.
        if (pattern.starts_with(kind)) {
            out.Add(kind);
            pattern.remove_prefix(1);
            continue;
        }
        if (kind == '}') return "'}' without '{'; a single brace is written twice.";
        // A hole ends at the next brace of either kind, so no pattern inside one can hold a brace.
        // "{0:}}" is the hole "0:" followed by a lone '}', which is a fault.
        const std::size_t end = pattern.find_first_of("{}");
        if (end == pattern.npos || pattern[end] == '{')
            return "'{' without '}'; a single brace is written twice.";
        if (const Fault fault = WriteHole(pattern.substr(0, end), arguments, out)) return fault;
        pattern.remove_prefix(end + 1);
    }
}

void ThrowIfFaulty(Fault fault, std::string_view pattern) {
    if (fault) throw Error(ErrorKind::Format, std::string(fault) + " Pattern: " + std::string(pattern));
}

template <class Value>
std::string Plain(Value value) {
    std::string text;
    Output out(text);
    // Without a pattern there is nothing to find fault with, so the result is dropped.
    WriteArgument(FormatArgument(value), {}, out);
    return text;
}

}  // namespace

std::string ToText(float value) {
    return Plain(value);
}
std::string ToText(double value) {
    return Plain(value);
}

std::string FormatList(std::string_view pattern, std::span<const FormatArgument> arguments) {
    std::string text;
    Output out(text);
    ThrowIfFaulty(WriteAll(pattern, arguments, out), pattern);
    return text;
}

bool TryFormatList(std::string& result, std::string_view pattern, std::span<const FormatArgument> arguments) {
    // A text of its own keeps `result` unchanged on a fault, and lets the arguments be views into
    // `result`.
    std::string text;
    Output out(text);
    if (WriteAll(pattern, arguments, out)) return false;
    result = std::move(text);
    return true;
}

std::size_t FormatListInto(std::span<char> buffer, std::string_view pattern,
                           std::span<const FormatArgument> arguments) {
    // No terminating zero is written, and after a throw the buffer may hold the beginning of the
    // text.
    Output out(buffer);
    ThrowIfFaulty(WriteAll(pattern, arguments, out), pattern);
    return out.Length();
}

std::string FormatNumber(const FormatArgument& value, std::string_view pattern) {
    std::string text;
    Output out(text);
    ThrowIfFaulty(WriteArgument(value, pattern, out), pattern);
    return text;
}

}  // namespace engine
