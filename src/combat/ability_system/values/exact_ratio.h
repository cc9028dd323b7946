#pragma once

#include "combat/ability_system/values/integer_rounding.h"
#include "combat/ability_system/values/modifier_value.h"
#include "engine/base/big_integer.h"

#include <cstdint>
#include <memory>
#include <string>

namespace game {

// A fraction without any rounding, always in lowest terms with a positive denominator.
class GameplayExactRatio {
public:
    GameplayExactRatio() : GameplayExactRatio(0) {}
    explicit GameplayExactRatio(std::int64_t value) : numerator_(value) {}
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
    struct Big {
        engine::BigInteger numerator, denominator;
    };
    static GameplayExactRatio Reduced(std::int64_t numerator, std::int64_t denominator);
    Big Widened() const;

    // Nearly every ratio fits into these. Of the others big_ holds the numbers.
    std::int64_t numerator_ = 0, denominator_ = 1;
    std::shared_ptr<const Big> big_;
};

}  // namespace game
