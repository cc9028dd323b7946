#pragma once

#include "combat/content/rules/linked_rules.h"

#include <span>

namespace game {

struct LinkedSpikeContribution {
    std::int32_t stack = 0;
    std::int32_t damageBonus = 0;
    // The part of it that doesn't follow the armor.
    std::int32_t fixedDamageBonus = 0;
};

// How spikes from several sources add up.
struct SpikeContributionRules {
    static LinkedSpikeContribution CalculateLinkedSpikeContribution(
        std::span<const LinkedSpikeProvider> providers, std::int32_t armor);
    static std::int32_t CalculateSelfSpikeStack(std::int32_t baseStack, std::int32_t armorStep,
                                                std::int32_t stackPerArmorStep, std::int32_t armor);
    static std::int32_t ClampNonNegativeInt(std::int64_t value);
    static std::int32_t ClampSignedInt(std::int64_t value);
};

}  // namespace game
