#pragma once

#include <cstdint>

namespace engine {

// A number as its shortest decimal digits: 0.d₁d₂d₃… × 10^point. What `format.h` rounds and writes. Zero has
// no digits.
struct DecimalDigits {
    char digits[24];
    int count = 0;
    int point = 0;
    bool isNegative = false;

    // From a finite number.
    static DecimalDigits Of(float value);
    static DecimalDigits Of(double value);
    static DecimalDigits Of(std::int64_t value);
    static DecimalDigits Of(std::uint64_t value);

    bool IsZero() const { return count == 0; }
    // The digit that is worth 10^power, as a character; '0' outside.
    char At(int power) const {
        const int index = point - 1 - power;
        return index >= 0 && index < count ? digits[index] : '0';
    }
    // Keeps so many places after the decimal point, half away from zero.
    void RoundToPlaces(int places) { RoundToDigits(point + places); }
    void RoundToDigits(int kept);

private:
    void SetDigits(const char* first, const char* last);
    void DropTrailingZeros();
};

}  // namespace engine
