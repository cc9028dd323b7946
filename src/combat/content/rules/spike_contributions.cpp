/*
 * Adds up spike stacks and spike damage from linked providers and from a tower's own armor. Sums
 * run in 64 bits and are narrowed to 32 only at the end, through the two clamps.
 */
#include "combat/content/rules/spike_contributions.h"

#include "engine/base/numbers.h"

#include <algorithm>
#include <optional>

namespace game {

LinkedSpikeContribution SpikeContributionRules::CalculateLinkedSpikeContribution(
    std::span<const LinkedSpikeProvider> providers, std::int32_t armor) {
    // Negative armor counts as none, so it can't take stacks or damage away.
    const std::int64_t steady = std::max(0, armor);
    std::int64_t stack = 0, baseDamage = 0, damagePerStep = 0;
    // The first provider's step counts for all.
    std::optional<std::int64_t> damageStep;
    for (const LinkedSpikeProvider& provider : providers) {
        // A step of zero or less becomes 1, which keeps the divisions below from dividing by zero.
        const std::int64_t step = std::max(1, provider.armorStep);
        switch (provider.kind) {
            case LinkedSpikeProviderKind::FlatStack: stack += std::max(0, provider.baseStack); break;
            case LinkedSpikeProviderKind::StackByArmor:
                // Whole steps only, and the cap leaves out the base: armor 25, step 10, 3 per
                // step, cap 5 and base 2 give min(2 * 3, 5) + 2 = 7.
                stack += std::min<std::int64_t>(steady / step * std::max(0, provider.valuePerArmorStep),
                                                std::max(0, provider.maxArmorStack)) +
                         std::max(0, provider.baseStack);
                break;
            case LinkedSpikeProviderKind::DamageByArmor:
                baseDamage += provider.baseDamage;
                damagePerStep += provider.valuePerArmorStep;
                if (!damageStep) damageStep = step;
                break;
        }
    }
    // Rates are summed first: 4 per step of 10, then 1 per step of 5, give 5 * (25 / 10) = 10 at
    // armor 25.
    const std::int64_t armorDamage = damageStep ? damagePerStep * (steady / *damageStep) : 0;
    // The fixed part is already inside the damage bonus, so adding both would count it twice.
    return {ClampNonNegativeInt(stack), ClampSignedInt(baseDamage + armorDamage), ClampSignedInt(baseDamage)};
}

std::int32_t SpikeContributionRules::CalculateSelfSpikeStack(std::int32_t baseStack, std::int32_t armorStep,
                                                             std::int32_t stackPerArmorStep,
                                                             std::int32_t armor) {
    std::int64_t stack = std::max(0, baseStack);
    // A step or rate of zero or less leaves just the base. Otherwise base 2, step 10, 3 per step
    // and armor 25 give 2 + 3 * 2 = 8.
    if (armorStep > 0 && stackPerArmorStep > 0)
        stack += std::int64_t{stackPerArmorStep} * (std::max(0, armor) / armorStep);
    return ClampNonNegativeInt(stack);
}

std::int32_t SpikeContributionRules::ClampNonNegativeInt(std::int64_t value) {
    return ClampToInt32(std::max<std::int64_t>(0, value));
}

std::int32_t SpikeContributionRules::ClampSignedInt(std::int64_t value) {
    return ClampToInt32(value);
}

}  // namespace game
