#pragma once

#include "combat/ability_system/values/modifier_value.h"

#include <cstdint>

namespace game {

// Growth that accumulates over a run is counted in millionths, so that no step is lost to rounding.
struct GameplayGrowthPrecision {
    static constexpr std::int64_t Scale = 1'000'000;

    // Halves go away from zero.
    static std::int64_t Quantize(double value);
    static bool IsMillionths(const GameplayModifierValue& value) {
        return value.IsRatio() && value.Denominator() == Scale;
    }
    static std::int64_t ReadUnits(const GameplayModifierValue& value);
    // The fraction units / 1,000,000, not reduced: ReadUnits gives the same units back.
    static GameplayModifierValue FromUnits(std::int64_t units);
    static float ToFloat(std::int64_t units);
    // Adds `delta` to the progress and turns each full threshold into growth. A failure changes nothing.
    static void AdvanceThreshold(std::int32_t& progress, std::int64_t& units, std::int32_t delta,
                                 std::int32_t threshold, std::int64_t growthUnits);
};

}  // namespace game
