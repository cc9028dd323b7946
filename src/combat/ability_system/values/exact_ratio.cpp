/*
 * Calculates with exact fractions, so nothing is rounded until Round is called. A ratio holds two
 * 64-bit integers while both fit and a shared pair of big integers otherwise. The operators first
 * try overflow-checked 64-bit arithmetic and fall back to Widened copies. Results are reduced
 * either way, and the big constructor returns to the small form when it can. Denominators are
 * taken to be above zero throughout.
 */
#include "combat/ability_system/values/exact_ratio.h"

#include <limits>
#include <numeric>

namespace game {
namespace {

using engine::BigInteger;

constexpr auto kLeast = std::numeric_limits<std::int64_t>::min();

// Number: std::int64_t or BigInteger.
template <class Number>
Number RoundQuotient(const Number& numerator, const Number& denominator, GameplayIntegerRounding mode) {
    // Division cuts toward zero and the rest takes the numerator's sign. For -7/2, whole is -3 and
    // rest is -1, so Ceiling keeps -3 while Floor goes to -4.
    Number whole = numerator / denominator;
    Number rest = numerator % denominator;
    switch (mode) {
        case GameplayIntegerRounding::TowardZero: break;
        case GameplayIntegerRounding::Ceiling:
            if (rest > 0) ++whole;
            break;
        case GameplayIntegerRounding::Floor:
            if (rest < 0) --whole;
            break;
        case GameplayIntegerRounding::NearestAwayFromZero:
            if (rest < 0) rest = -rest;
            // Compares without doubling the rest, which could overflow. For -5/2 the rest is 1 and
            // 1 >= 2 - 1, giving -3. The direction comes from the numerator because whole may be
            // 0, as for -1/2, and rest has lost its sign.
            if (rest >= denominator - rest) numerator < 0 ? --whole : ++whole;
            break;
    }
    return whole;
}

}  // namespace

GameplayExactRatio::GameplayExactRatio(BigInteger numerator, BigInteger denominator) {
    // A zero numerator yields the denominator as divisor, so 0/6 becomes 0/1.
    const BigInteger divisor = engine::GreatestCommonDivisor(numerator, denominator);
    numerator /= divisor;
    denominator /= divisor;
    if (numerator.fits_slong_p() && denominator.fits_slong_p()) {
        numerator_ = numerator.get_si();
        denominator_ = denominator.get_si();
    } else {
        big_ = std::make_shared<const Big>(Big{std::move(numerator), std::move(denominator)});
    }
}

GameplayExactRatio GameplayExactRatio::Reduced(std::int64_t numerator, std::int64_t denominator) {
    // Its amount has no std::int64_t.
    if (numerator == kLeast) return GameplayExactRatio(BigInteger(numerator), BigInteger(denominator));
    // Dividing by the common divisor keeps later products small: 10/24 is stored as 5/12.
    const std::int64_t divisor = std::gcd(numerator, denominator);
    GameplayExactRatio ratio(numerator / divisor);
    ratio.denominator_ = denominator / divisor;
    return ratio;
}

GameplayExactRatio::Big GameplayExactRatio::Widened() const {
    return big_ ? *big_ : Big{BigInteger(numerator_), BigInteger(denominator_)};
}

GameplayExactRatio GameplayExactRatio::From(const GameplayModifierValue& value) {
    if (value.IsInteger()) return GameplayExactRatio(value.GetInteger());
    return Reduced(value.Numerator(), value.Denominator());
}

const GameplayExactRatio& GameplayExactRatio::Zero() {
    static const GameplayExactRatio zero(0);
    return zero;
}

const GameplayExactRatio& GameplayExactRatio::One() {
    static const GameplayExactRatio one(1);
    return one;
}

GameplayExactRatio operator+(const GameplayExactRatio& left, const GameplayExactRatio& right) {
    // For 1/6 + 1/4, a is 4 and b is 6, giving 10/24 and then 5/12. An overflow in any step
    // abandons the attempt, and the sum is worked out anew in big integers.
    std::int64_t a, b, numerator, denominator;
    if (!left.big_ && !right.big_ && !__builtin_mul_overflow(left.numerator_, right.denominator_, &a) &&
        !__builtin_mul_overflow(right.numerator_, left.denominator_, &b) &&
        !__builtin_add_overflow(a, b, &numerator) &&
        !__builtin_mul_overflow(left.denominator_, right.denominator_, &denominator))
        return GameplayExactRatio::Reduced(numerator, denominator);
    const auto x = left.Widened(), y = right.Widened();
    return GameplayExactRatio(x.numerator * y.denominator + y.numerator * x.denominator,
                              x.denominator * y.denominator);
}

GameplayExactRatio operator*(const GameplayExactRatio& left, const GameplayExactRatio& right) {
    std::int64_t numerator, denominator;
    if (!left.big_ && !right.big_ && !__builtin_mul_overflow(left.numerator_, right.numerator_, &numerator) &&
        !__builtin_mul_overflow(left.denominator_, right.denominator_, &denominator))
        return GameplayExactRatio::Reduced(numerator, denominator);
    const auto x = left.Widened(), y = right.Widened();
    return GameplayExactRatio(x.numerator * y.numerator, x.denominator * y.denominator);
}

// Multiplying crosswise keeps the order only because denominators are positive. For 1/3 and 2/5, a
// is 5 and b is 6, so the result is -1.
std::int32_t GameplayExactRatio::CompareTo(const GameplayExactRatio& other) const {
    std::int64_t a, b;
    if (!big_ && !other.big_ && !__builtin_mul_overflow(numerator_, other.denominator_, &a) &&
        !__builtin_mul_overflow(other.numerator_, denominator_, &b))
        return a < b ? -1 : a > b ? 1 : 0;
    const Big x = Widened(), y = other.Widened();
    return sgn(BigInteger(x.numerator * y.denominator - y.numerator * x.denominator));
}

std::int64_t GameplayExactRatio::Round(GameplayIntegerRounding mode) const {
    // A big pair may still have a small quotient, so the range is checked only after rounding.
    if (big_) return engine::ToInt64Checked(RoundQuotient(big_->numerator, big_->denominator, mode));
    return RoundQuotient(numerator_, denominator_, mode);
}

std::string GameplayExactRatio::ToString() const {
    const Big whole = Widened();
    // Whole numbers are written without "/1".
    return whole.denominator == 1 ? whole.numerator.get_str()
                                  : whole.numerator.get_str() + "/" + whole.denominator.get_str();
}

}  // namespace game
