#include "ui/front_end/stat_number_formatter.h"

#include "engine/base/format.h"

#include <array>

namespace game {
namespace {

constexpr std::string_view kScientific = "{0:0.##E+0}";
static_assert(kScientific.substr(3, 7) == UIStatNumberFormatter::ScientificNotationFormat);

}  // namespace

std::string UIStatNumberFormatter::FormatValue(std::int64_t value) {
    std::array<char, 24> text;
    return {text.data(), static_cast<std::size_t>(WriteValue(value, text))};
}

std::int32_t UIStatNumberFormatter::WriteValue(std::int64_t value, std::span<char> destination) {
    const bool isPlain = value > -ScientificNotationThreshold && value < ScientificNotationThreshold;
    return static_cast<std::int32_t>(FormatInto(destination, isPlain ? "{0}" : kScientific, value));
}

}  // namespace game
