#pragma once

#include "core/prelude.h"

#include <cstdint>
#include <span>
#include <string>

namespace game {

// How players read damage and kills: plainly up to 999999, then as "1.23E+6".
class UIStatNumberFormatter {
public:
    static constexpr std::int64_t ScientificNotationThreshold = 1000000;
    static constexpr std::string_view ScientificNotationFormat = "0.##E+0";

    static std::string FormatValue(std::int64_t value);
    // For texts of every frame: allocates nothing. The number of characters written; 0 when they don't fit,
    // and then the buffer holds nothing of use.
    static std::int32_t WriteValue(std::int64_t value, std::span<char> destination);
};

}  // namespace game
