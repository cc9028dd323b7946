#pragma once

#include <cstdint>

namespace game {

// The arithmetic of hit rules. Amounts stop at 0 and 2147483647, and what is no number counts as 0.
struct ProjectileRuleMath {
    // Halves go to the even neighbour.
    static std::int32_t RoundToAmount(float value);
    static std::int32_t SaturatingAddPositive(std::int32_t a, std::int32_t b);
    static std::int32_t TruncatePositivePercent(std::int32_t baseDamage, float percent);
    // The bonus once for each whole `requirement` in `count`.
    static float ResolveStepBonus(std::int32_t count, std::int32_t requirement, float bonus);

    static std::int32_t ResolveDirectCoinExplosionDamage(std::int32_t projectileDamage,
                                                         std::int32_t effectiveCoin,
                                                         float projectileDamagePercent,
                                                         float coinDamageFactor);
    static float ResolveBalloonAttackMultiplier(float sizeBonusPercent, float sizeStep, float multiplier);
    static std::int32_t ResolveToxicPoolCount(std::int32_t baseCount, std::int32_t poisonStacks,
                                              std::int32_t requirement, std::int32_t extraPools,
                                              std::int32_t maxExtraPools);
    static float ResolveArmorScaledChance(std::int32_t armor, std::int32_t armorPerStack,
                                          float chancePerStack);
    static std::int32_t ResolveManafireExplosionDamage(std::int32_t projectileDamage, float damagePercent,
                                                       float growthPercent, std::int32_t applicationCount);
    static std::int32_t ResolveBurstRedArrowBaseDamage(std::int32_t projectileDamage, float percent);
};

}  // namespace game
