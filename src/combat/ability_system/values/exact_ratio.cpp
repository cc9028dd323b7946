#include "combat/ability_system/values/exact_ratio.h"

namespace game {

using engine::BigInteger;

GameplayExactRatio::GameplayExactRatio(BigInteger numerator, BigInteger denominator)
    : numerator_(std::move(numerator)), denominator_(std::move(denominator)) {
    if (numerator_ == 0) {
        denominator_ = 1;
    } else if (denominator_ != 1) {
        const BigInteger divisor = engine::GreatestCommonDivisor(numerator_, denominator_);
        numerator_ /= divisor;
        denominator_ /= divisor;
    }
}

GameplayExactRatio GameplayExactRatio::From(const GameplayModifierValue& value) {
    if (value.IsInteger()) return GameplayExactRatio(value.GetInteger());
    return GameplayExactRatio(BigInteger(value.Numerator()), BigInteger(value.Denominator()));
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
    if (left.numerator_ == 0) return right;
    if (right.numerator_ == 0) return left;
    if (left.denominator_ == right.denominator_)
        return GameplayExactRatio(left.numerator_ + right.numerator_, left.denominator_);
    return GameplayExactRatio(left.numerator_ * right.denominator_ + right.numerator_ * left.denominator_,
                              left.denominator_ * right.denominator_);
}

GameplayExactRatio operator*(const GameplayExactRatio& left, const GameplayExactRatio& right) {
    return GameplayExactRatio(left.numerator_ * right.numerator_, left.denominator_ * right.denominator_);
}

std::int32_t GameplayExactRatio::CompareTo(const GameplayExactRatio& other) const {
    const BigInteger difference = numerator_ * other.denominator_ - other.numerator_ * denominator_;
    return difference.sign();
}

std::int64_t GameplayExactRatio::Round(GameplayIntegerRounding mode) const {
    BigInteger whole = numerator_ / denominator_;
    const BigInteger rest = numerator_ % denominator_;
    switch (mode) {
        case GameplayIntegerRounding::TowardZero: break;
        case GameplayIntegerRounding::Ceiling:
            if (rest > 0) ++whole;
            break;
        case GameplayIntegerRounding::Floor:
            if (rest < 0) --whole;
            break;
        case GameplayIntegerRounding::NearestAwayFromZero:
            if (abs(rest) * 2 >= denominator_) whole += numerator_.sign();
            break;
    }
    return engine::ToInt64Checked(whole);
}

std::string GameplayExactRatio::ToString() const {
    return denominator_ == 1 ? numerator_.str() : numerator_.str() + "/" + denominator_.str();
}

}  // namespace game
