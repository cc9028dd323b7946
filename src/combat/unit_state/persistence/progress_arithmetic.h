#pragma once

#include <cstdint>

namespace game {

// Kills of sheep that turn into armor for the lanolin vial. Nothing here overflows.
struct LanolinProgress {
    static std::int32_t AddArmor(std::int32_t armor, std::int64_t delta);
    // A threshold below 1 counts as 1.
    static void AddKill(std::int32_t& progress, std::int32_t& armor, std::int32_t threshold,
                        std::int32_t reward);
    // Cashes in all full thresholds at once.
    static void Normalize(std::int32_t& progress, std::int32_t& armor, std::int32_t threshold,
                          std::int32_t reward);
};

// Amounts of mana: never negative, and they stop at the largest int32.
struct ManaArithmetic {
    static std::int32_t AddClamped(std::int32_t current, std::int32_t delta);
    // Stops at the threshold.
    static std::int32_t AccumulateToThreshold(std::int32_t current, std::int32_t delta,
                                              std::int32_t threshold);
    static std::int32_t SaturatingAddPositive(std::int32_t left, std::int32_t right);
    static std::int32_t SaturatingMultiplyPositive(std::int32_t value, std::int64_t multiplier);
    static float CalculateThresholdBonus(std::int32_t mana, std::int32_t threshold, float bonusPerThreshold,
                                         float maximumBonus);
};

// Turns collected mana into growth steps, up to a cap. Mana beyond the cap is lost.
struct ManaGrowthProgress {
    static void Normalize(std::int32_t& growth, std::int32_t& progress, std::int32_t manaThreshold,
                          std::int32_t growthPerThreshold, std::int32_t maximumGrowth);
};

}  // namespace game
