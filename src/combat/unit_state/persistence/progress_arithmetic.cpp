#include "combat/unit_state/persistence/progress_arithmetic.h"

#include "core/prelude.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

constexpr std::int32_t kMost = std::numeric_limits<std::int32_t>::max();

constexpr std::int32_t Positive(std::int32_t value) {
    return std::max(0, value);
}
constexpr std::int32_t ToAmount(std::int64_t value) {
    return static_cast<std::int32_t>(Clamp<std::int64_t>(value, 0, kMost));
}

}  // namespace

// ---- LanolinProgress

std::int32_t LanolinProgress::AddArmor(std::int32_t armor, std::int64_t delta) {
    std::int64_t sum = 0;
    // Beyond 64 bits only the sign counts.
    if (__builtin_add_overflow(std::int64_t{Positive(armor)}, delta, &sum)) return delta > 0 ? kMost : 0;
    return ToAmount(sum);
}

void LanolinProgress::AddKill(std::int32_t& progress, std::int32_t& armor, std::int32_t threshold,
                              std::int32_t reward) {
    const std::int64_t next = std::int64_t{Positive(progress)} + 1;
    if (next < std::max(1, threshold)) {
        progress = static_cast<std::int32_t>(next);
        return;
    }
    progress = 0;
    armor = AddArmor(armor, reward);
}

void LanolinProgress::Normalize(std::int32_t& progress, std::int32_t& armor, std::int32_t threshold,
                                std::int32_t reward) {
    const std::int32_t step = std::max(1, threshold);
    const std::int32_t count = Positive(progress) / step;
    armor = AddArmor(armor, std::int64_t{count} * reward);
    progress = Positive(progress) - count * step;
}

// ---- ManaArithmetic

std::int32_t ManaArithmetic::AddClamped(std::int32_t current, std::int32_t delta) {
    return ToAmount(std::int64_t{Positive(current)} + delta);
}

std::int32_t ManaArithmetic::AccumulateToThreshold(std::int32_t current, std::int32_t delta,
                                                   std::int32_t threshold) {
    return static_cast<std::int32_t>(
        std::min<std::int64_t>(std::int64_t{Positive(current)} + Positive(delta), threshold));
}

std::int32_t ManaArithmetic::SaturatingAddPositive(std::int32_t left, std::int32_t right) {
    return ToAmount(std::int64_t{Positive(left)} + Positive(right));
}

std::int32_t ManaArithmetic::SaturatingMultiplyPositive(std::int32_t value, std::int64_t multiplier) {
    if (value < 1 || multiplier < 1) return 0;
    if (multiplier > kMost / value) return kMost;
    return static_cast<std::int32_t>(value * multiplier);
}

float ManaArithmetic::CalculateThresholdBonus(std::int32_t mana, std::int32_t threshold,
                                              float bonusPerThreshold, float maximumBonus) {
    // Written so that NaN gives nothing.
    if (mana < 1 || threshold < 1 || !(bonusPerThreshold > 0) || !(maximumBonus > 0)) return 0;
    const double bonus = static_cast<double>(bonusPerThreshold) * (mana / threshold);
    return bonus < static_cast<double>(maximumBonus) ? static_cast<float>(bonus) : maximumBonus;
}

// ---- ManaGrowthProgress

void ManaGrowthProgress::Normalize(std::int32_t& growth, std::int32_t& progress, std::int32_t manaThreshold,
                                   std::int32_t growthPerThreshold, std::int32_t maximumGrowth) {
    if (manaThreshold < 1) ThrowOutOfRange("manaThreshold");
    if (growthPerThreshold < 0) ThrowOutOfRange("growthPerThreshold");
    if (maximumGrowth < 0) ThrowOutOfRange("maximumGrowth");
    growth = std::min(maximumGrowth, Positive(growth));
    progress = Positive(progress);
    if (maximumGrowth == 0 || growthPerThreshold == 0 || growth == maximumGrowth) {
        progress = 0;
        return;
    }
    const std::int64_t missing = std::int64_t{maximumGrowth} - growth;
    const std::int64_t stepsToCap = (missing + growthPerThreshold - 1) / growthPerThreshold;
    const std::int64_t steps = std::min<std::int64_t>(progress / manaThreshold, stepsToCap);
    if (steps < 1) return;
    growth =
        static_cast<std::int32_t>(std::min<std::int64_t>(growth + steps * growthPerThreshold, maximumGrowth));
    progress = growth < maximumGrowth ? static_cast<std::int32_t>(progress - steps * manaThreshold) : 0;
}

}  // namespace game
