#pragma once

#include "combat/ability_system/values/integer_rounding.h"
#include "combat/ability_system/values/modifier_value.h"
#include "engine/base/big_integer.h"

#include <string>

namespace game {

// A fraction without any rounding, always in lowest terms with a positive denominator. Include it in .cpp
// files only: big integers are slow to compile.
class GameplayExactRatio {
public:
    GameplayExactRatio() : GameplayExactRatio(0) {}
    explicit GameplayExactRatio(std::int64_t value) : numerator_(value), denominator_(1) {}
    // The denominator must be positive.
    GameplayExactRatio(engine::BigInteger numerator, engine::BigInteger denominator);
    // Fails for floats: no approximation enters an exact result.
    static GameplayExactRatio From(const GameplayModifierValue& value);

    static const GameplayExactRatio& Zero();
    static const GameplayExactRatio& One();

    friend GameplayExactRatio operator+(const GameplayExactRatio& left, const GameplayExactRatio& right);
    friend GameplayExactRatio operator*(const GameplayExactRatio& left, const GameplayExactRatio& right);
    std::int32_t CompareTo(const GameplayExactRatio& other) const;

    // An overflow error when the result doesn't fit.
    std::int64_t Round(GameplayIntegerRounding mode) const;
    // "3/2", or "3" for a whole number.
    std::string ToString() const;

private:
    engine::BigInteger numerator_;
    engine::BigInteger denominator_;
};

}  // namespace game
