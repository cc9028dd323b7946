#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

// The arithmetic of all damage and healing: whole numbers that stop at 0 and 2147483647. Nothing here fails;
// what is no number counts as 0.
struct DamageIntMath {
    static std::int32_t TruncateToDamageInt(double value);
    static std::int32_t ClampToDamageInt(std::int64_t value);
    // Halves away from zero.
    static std::int32_t RoundToDamageInt(double value);
    // Rounds like RoundToDamageInt.
    static std::int32_t Multiply(std::int32_t damage, float multiplier);
    // Rounds up, but a product that misses a whole number only by the float's error counts as that number.
    static std::int32_t CeilMultiply(std::int32_t damage, float multiplier);
    static std::int32_t Add(std::int32_t left, std::int32_t right);
};

}  // namespace game
