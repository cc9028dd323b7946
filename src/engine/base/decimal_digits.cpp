/*
 * Splits numbers into decimal digits and rounds them as characters, with no binary arithmetic on
 * the value. Floats go through the shortest scientific text that reads back as the same value,
 * whole numbers through their plain digits. Both pass SetDigits, which drops trailing zeros.
 */
#include "engine/base/decimal_digits.h"

#include <charconv>

namespace engine {
namespace {

template <class Float>
DecimalDigits OfFloat(Float value, void (*take)(DecimalDigits&, const char*, const char*)) {
    DecimalDigits result;
    // Catches -0 too, which thereby loses its sign.
    if (value == 0) return result;
    char text[40];
    const char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific).ptr;
    const char* at = text;
    if (*at == '-') {
        result.isNegative = true;
        ++at;
    }
    const char* exponent = at;
    while (*exponent != 'e') ++exponent;
    take(result, at, exponent);
    ++exponent;
    // from_chars accepts a minus but no plus.
    if (*exponent == '+') ++exponent;
    int power = 0;
    std::from_chars(exponent, end, power);
    // The text has one digit before its point, the digits here none: 1500 is "1.5e+03", so 15 with
    // point 4.
    result.point = power + 1;
    return result;
}

}  // namespace

void DecimalDigits::SetDigits(const char* first, const char* last) {
    for (; first != last; ++first)
        if (*first != '.') digits[count++] = *first;
    DropTrailingZeros();
}

void DecimalDigits::DropTrailingZeros() {
    while (count > 0 && digits[count - 1] == '0') --count;
    // Zero has a single form, without digits, point or sign, also when rounding leads to it.
    if (count > 0) return;
    point = 0;
    isNegative = false;
}

DecimalDigits DecimalDigits::Of(float value) {
    return OfFloat(value, [](DecimalDigits& d, const char* a, const char* b) { d.SetDigits(a, b); });
}
DecimalDigits DecimalDigits::Of(double value) {
    return OfFloat(value, [](DecimalDigits& d, const char* a, const char* b) { d.SetDigits(a, b); });
}

DecimalDigits DecimalDigits::Of(std::uint64_t value) {
    DecimalDigits result;
    char text[24];
    const char* end = std::to_chars(text, text + sizeof text, value).ptr;
    // Set before SetDigits, which resets it for zero. Trailing zeros still count: 1200 keeps the
    // digits 12 and point 4.
    result.point = static_cast<int>(end - text);
    result.SetDigits(text, end);
    return result;
}
DecimalDigits DecimalDigits::Of(std::int64_t value) {
    const auto bits = static_cast<std::uint64_t>(value);
    // Negated without a sign, as the smallest value has no positive counterpart in 64 bits.
    DecimalDigits result = Of(value < 0 ? 0 - bits : bits);
    result.isNegative = value < 0;
    return result;
}

void DecimalDigits::RoundToDigits(int kept) {
    if (kept >= count) return;
    // With `kept` at 0 the first digit decides: 0.7 without places becomes 1. Below 0 the number
    // is too small to round up: 0.04 becomes zero.
    const bool isUp = kept >= 0 && digits[kept] >= '5';
    count = kept < 0 ? 0 : kept;
    if (isUp) {
        while (count > 0 && digits[count - 1] == '9') --count;
        if (count > 0) {
            ++digits[count - 1];
        } else {
            // Nothing but nines were kept: 9.99 to one place drops them all and becomes a 1 with
            // the point one further, 10.
            digits[count++] = '1';
            ++point;
        }
    }
    DropTrailingZeros();
}

}  // namespace engine
