#pragma once

#include "engine/base/numbers.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace engine {

// The shortest text that reads back as the same number: "0.1", "1E+10"; "True" or "False".
std::string ToText(float value);
std::string ToText(double value);
template <std::same_as<bool> Bool>
std::string ToText(Bool value) {
    return value ? "True" : "False";
}
template <WholeNumber Int>
std::string ToText(Int value) {
    return std::to_string(value);
}

// One value for Format. Texts are only lent: they must outlive the call.
class FormatArgument {
public:
    enum class Kind : std::uint8_t { Text, Bool, Integer, Unsigned, Float, Double };

    FormatArgument(std::string_view text) : kind_(Kind::Text), text_(text) {}
    FormatArgument(const std::string& text) : FormatArgument(std::string_view(text)) {}
    // An absent text is written as nothing.
    FormatArgument(const char* text) : FormatArgument(text ? std::string_view(text) : std::string_view()) {}
    FormatArgument(float value) : kind_(Kind::Float), double_(value) {}
    FormatArgument(double value) : kind_(Kind::Double), double_(value) {}
    // Exactly bool: pointers would turn into one.
    template <std::same_as<bool> Bool>
    FormatArgument(Bool value) : kind_(Kind::Bool), integer_(value) {}
    template <WholeNumber Int>
    FormatArgument(Int value)
        : kind_(std::unsigned_integral<Int> && sizeof(Int) == 8 ? Kind::Unsigned : Kind::Integer),
          integer_(static_cast<std::int64_t>(value)) {}

    Kind GetKind() const { return kind_; }
    std::string_view Text() const { return text_; }
    std::int64_t Integer() const { return integer_; }
    double Number() const { return double_; }

private:
    Kind kind_;
    union {
        std::string_view text_;
        std::int64_t integer_;
        double double_;
    };
};

// Fills "{0}", "{1:D2}", "{0:F1}" or "{2:0.##}" with the arguments; doubled braces stand for one. Decimals
// are cut half away from zero, working on the shortest decimal digits, so 0.35f with one decimal is 0.4. A
// malformed pattern or a missing argument is a format error. Also number patterns: "+0.##;-0.##;0" (positive;
// negative; zero, also when the rounded value is 0) and "0.##E+0".
std::string FormatList(std::string_view pattern, std::span<const FormatArgument> arguments);
// False, and `result` is left alone, where FormatList would throw: for texts that others wrote.
bool TryFormatList(std::string& result, std::string_view pattern, std::span<const FormatArgument> arguments);
// Into the caller's buffer, without allocation. Returns the length written, 0 when the text doesn't fit.
std::size_t FormatListInto(std::span<char> buffer, std::string_view pattern,
                           std::span<const FormatArgument> arguments);

template <class... Args>
std::string Format(std::string_view pattern, const Args&... arguments) {
    const FormatArgument list[] = {FormatArgument(arguments)..., FormatArgument(false)};
    return FormatList(pattern, {list, sizeof...(Args)});
}
template <class... Args>
std::size_t FormatInto(std::span<char> buffer, std::string_view pattern, const Args&... arguments) {
    const FormatArgument list[] = {FormatArgument(arguments)..., FormatArgument(false)};
    return FormatListInto(buffer, pattern, {list, sizeof...(Args)});
}

// One number by a pattern alone: FormatNumber(0.35f, "F1"), FormatNumber(7, "D2").
std::string FormatNumber(const FormatArgument& value, std::string_view pattern);

}  // namespace engine
