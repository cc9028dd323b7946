/*
 * Turns live play values such as coins, health, weight, distance and phantom counts into bonuses,
 * using the rates in a gene's or lens's configuration. The step-based bonuses divide the live
 * value by a step size, drop the fraction and multiply by the gain per step, so they jump at whole
 * steps. No state is kept between calls: growth that builds up is passed in and handed back. Step
 * sizes for coins, fruits, missing health and weight are divided by as they are, so the
 * configuration must hold non-zero ones.
 */
#include "combat/content/genes/gene_rules.h"

#include <cmath>

namespace game {

// Integer division drops the part step: at 2 percent per 10 coins, 35 coins make 3 steps and give
// 6.
float DynamicAttributeContributionRules::FromCoins(const Gene& gene, std::int32_t coins) {
    return gene.attackPercentPerStep * static_cast<float>(coins / gene.coinsPerStep);
}

float DynamicAttributeContributionRules::FromFruits(const Gene& gene, std::int32_t fruits) {
    return gene.attackPercentPerStep * static_cast<float>(fruits / gene.fruitsPerStep);
}

float DynamicAttributeContributionRules::FromMissingHp(const Gene& gene, std::int32_t maximumHealth,
                                                       std::int32_t health) {
    // Subtracting in 64 bits keeps a negative health from overflowing, and health above the
    // maximum counts as nothing missing.
    const std::int32_t missing =
        ClampToInt32(std::max<std::int64_t>(0, std::int64_t{maximumHealth} - health));
    return gene.attackPercentPerStep * static_cast<float>(missing / gene.missingHpPerStep);
}

float DynamicAttributeContributionRules::FromLowHp(const Gene& gene, std::int32_t health,
                                                   std::int32_t maximumHealth) {
    const float share =
        static_cast<float>(std::max(0, health)) / static_cast<float>(std::max(1, maximumHealth));
    // Health of exactly the threshold counts as low.
    constexpr float kTolerance = 0.0001f;
    // The tolerance absorbs float rounding in the share and in the scaled threshold. With a
    // threshold of 30, 30 of 100 health passes and 31 of 100 gives 0.
    return share <= gene.lowHpThresholdPercent * 0.01f + kTolerance ? gene.lowHpAttackPercent : 0;
}

float DynamicAttributeContributionRules::RangeFromWeight(const Gene& gene, float weight) {
    return std::min(gene.rangePerWeightStep * std::floor(weight / gene.weightPerStep),
                    gene.maximumRangeBonus);
}

float DynamicAttributeContributionRules::AttackFromWeight(const Gene& gene, float weight) {
    return gene.attackPercentPerStep * std::floor(std::max(0.0f, weight) / gene.weightPerStep);
}

float DynamicAttributeContributionRules::FromDistance(const Gene& gene, float distance, float cellSize) {
    // The lower limit keeps the divisor above zero when the cell count or the cell size is 0.
    const float step = std::max(0.01f, static_cast<float>(gene.cellsPerStep) * cellSize);
    return gene.attackPercentPerStep * std::floor(distance / step);
}

float LensDamageRules::FromWeight(const LensGeneConfiguration& lens, float weight) {
    return std::min(lens.damagePercentPerStep * std::floor(weight / lens.weightPerDamageStep),
                    lens.maximumDamageBonusPercent);
}

float LensDamageRules::FromCoins(const LensGeneConfiguration& lens, std::int32_t coins) {
    return std::min(lens.damagePercentPerStep * static_cast<float>(coins / lens.coinsPerDamageStep),
                    lens.maximumDamageBonusPercent);
}

std::int32_t GildedShadowVirtualCoinRules::ResolveSourceContribution(std::int32_t globalPhantomCount,
                                                                     std::int32_t virtualCoinsPerPhantom,
                                                                     bool isInCombat,
                                                                     bool isSourceAvailable) {
    if (!isInCombat || !isSourceAvailable) return 0;
    return MultiplySaturating(std::max(0, globalPhantomCount), std::max(0, virtualCoinsPerPhantom));
}

std::int32_t PhantomRecyclerGrowthRules::AddExpiredPhantoms(std::int32_t currentGrowth,
                                                            std::int32_t attackGrowthPerPhantom,
                                                            std::int32_t expiredPhantomCount) {
    // The product of two non-negative 32-bit values fits in 64 bits with room for the current
    // growth, so limiting once at the end is enough.
    const std::int64_t added =
        std::int64_t{std::max(0, expiredPhantomCount)} * std::max(0, attackGrowthPerPhantom);
    return ClampToInt32(added + std::max(0, currentGrowth));
}

}  // namespace game
