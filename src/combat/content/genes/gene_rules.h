#pragma once

#include "combat/content/genes/gene_configurations.h"

// What a gene's configuration and the state of play give together. Used by the running combat and by
// tooltips.
namespace game {

// Bonuses that follow something that changes in play.
struct DynamicAttributeContributionRules {
    using Gene = DynamicAttributeGeneConfiguration;

    static float FromCoins(const Gene& gene, std::int32_t coins);
    static float FromFruits(const Gene& gene, std::int32_t fruits);
    static float FromMissingHp(const Gene& gene, std::int32_t maximumHealth, std::int32_t health);
    static float FromLowHp(const Gene& gene, std::int32_t health, std::int32_t maximumHealth);
    static float RangeFromWeight(const Gene& gene, float weight);
    static float AttackFromWeight(const Gene& gene, float weight);
    static float FromDistance(const Gene& gene, float distance, float cellSize);
};

// What a lens adds to the damage of shots that pass it, in percent.
struct LensDamageRules {
    static float FromWeight(const LensGeneConfiguration& lens, float weight);
    static float FromCoins(const LensGeneConfiguration& lens, std::int32_t coins);
};

struct GildedShadowVirtualCoinRules {
    static std::int32_t ResolveSourceContribution(std::int32_t globalPhantomCount,
                                                  std::int32_t virtualCoinsPerPhantom, bool isInCombat,
                                                  bool isSourceAvailable);
};

struct PhantomRecyclerGrowthRules {
    static std::int32_t AddExpiredPhantoms(std::int32_t currentGrowth, std::int32_t attackGrowthPerPhantom,
                                           std::int32_t expiredPhantomCount);
};

}  // namespace game
