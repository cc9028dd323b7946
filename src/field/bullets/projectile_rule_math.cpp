/*
 * Turns the numbers behind hit rules (damage, percentages, stack counts, chances) into results the
 * rules can use. Inputs are mostly floored at 0 by Positive or std::max before they are combined,
 * so a negative one removes its own term instead of eating into another. Float damage sums then
 * leave through RoundToAmount, which rounds once at the end. Nothing here keeps state, so the
 * functions can be called in any order.
 */
#include "field/bullets/projectile_rule_math.h"

#include "catalog/damage/damage_int_math.h"
#include "core/prelude.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace game {
namespace {

// The comparison is false for NaN, so NaN becomes 0 here as negatives do.
template <class Number>
float Positive(Number value) {
    return value > 0 ? static_cast<float>(value) : 0;
}

}  // namespace

std::int32_t ProjectileRuleMath::RoundToAmount(float value) {
    return std::max(0, RoundToInt(value));
}

std::int32_t ProjectileRuleMath::SaturatingAddPositive(std::int32_t a, std::int32_t b) {
    return AddSaturating(std::max(0, a), std::max(0, b));
}

// Working in double keeps large damage exact where a float would lose its low digits.
std::int32_t ProjectileRuleMath::TruncatePositivePercent(std::int32_t baseDamage, float percent) {
    return DamageIntMath::TruncateToDamageInt(static_cast<double>(percent) * std::max(0, baseDamage) / 100);
}

// Integer division drops the unfinished part: count 7, requirement 3 and bonus 5 give 2 * 5 = 10.
// A requirement below 1 leaves before the division, which would fail on 0.
float ProjectileRuleMath::ResolveStepBonus(std::int32_t count, std::int32_t requirement, float bonus) {
    return requirement < 1 ? 0 : Positive(bonus) * Positive(count / requirement);
}

std::int32_t ProjectileRuleMath::ResolveDirectCoinExplosionDamage(std::int32_t projectileDamage,
                                                                  std::int32_t effectiveCoin,
                                                                  float projectileDamagePercent,
                                                                  float coinDamageFactor) {
    return RoundToAmount(Positive(projectileDamagePercent) / 100 * Positive(projectileDamage) +
                         Positive(coinDamageFactor) * Positive(effectiveCoin));
}

float ProjectileRuleMath::ResolveBalloonAttackMultiplier(float sizeBonusPercent, float sizeStep,
                                                         float multiplier) {
    if (sizeStep <= 0 || multiplier <= 0) return 1;
    // The small addend rescues quotients that fall just short of a whole step: 0.7f / 0.1f is
    // about 6.9999998 in double and would otherwise floor to 6.
    const double steps = std::floor(static_cast<double>(Positive(sizeBonusPercent)) / sizeStep + 1e-6);
    return std::min(exact::Pow(multiplier, steps), std::numeric_limits<float>::max());
}

std::int32_t ProjectileRuleMath::ResolveToxicPoolCount(std::int32_t baseCount, std::int32_t poisonStacks,
                                                       std::int32_t requirement, std::int32_t extraPools,
                                                       std::int32_t maxExtraPools) {
    // With 7 stacks, requirement 3 and 2 extra pools, extra is 2 * 2 = 4; a maximum of 3 and a
    // base of 1 then give 4 pools. A negative maximum counts as 0 in the final addition.
    const std::int32_t extra = requirement < 1 ? 0
                                               : MultiplySaturating(std::max(0, poisonStacks) / requirement,
                                                                    std::max(0, extraPools));
    return SaturatingAddPositive(std::max(1, baseCount), std::min(extra, maxExtraPools));
}

float ProjectileRuleMath::ResolveArmorScaledChance(std::int32_t armor, std::int32_t armorPerStack,
                                                   float chancePerStack) {
    return Clamp(chancePerStack * Positive(armor / std::max(1, armorPerStack)), 0.0f, 100.0f);
}

// Growth applies once and isn't compounded per application: 50% of 200 with 20% growth and 3
// applications is 100 * 1.2 * 3 = 360. A negative applicationCount ends as 0 in RoundToAmount.
std::int32_t ProjectileRuleMath::ResolveManafireExplosionDamage(std::int32_t projectileDamage,
                                                                float damagePercent, float growthPercent,
                                                                std::int32_t applicationCount) {
    return RoundToAmount(Positive(damagePercent) / 100 * Positive(projectileDamage) *
                         (Positive(growthPercent) / 100 + 1) * static_cast<float>(applicationCount));
}

std::int32_t ProjectileRuleMath::ResolveBurstRedArrowBaseDamage(std::int32_t projectileDamage,
                                                                float percent) {
    return RoundToAmount(Positive(percent) / 100 * Positive(projectileDamage));
}

}  // namespace game
