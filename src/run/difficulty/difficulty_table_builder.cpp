/*
 * Turns the flat rows of two tables into a list of modifier definitions and a ladder of tiers in
 * rising order. The two lists are built apart from each other; only then are the tiers walked
 * again, to stamp each modifier with the place where it first appears on the ladder. Nothing is
 * kept between calls, so the result depends on the rows alone.
 */
#include "engine/base/ordered_map.h"
#include "engine/base/text.h"
#include "run/difficulty/difficulty_profile.h"

#include <algorithm>
#include <map>
#include <set>

namespace game {

DifficultyTableBuilder::ProfileData DifficultyTableBuilder::BuildProfileData(
    std::span<const DifficultyModifierData> modifierRows, std::span<const DifficultyTierData> tierRows) {
    ProfileData data{BuildModifierDefinitions(modifierRows), BuildLinearTiers(tierRows)};
    ApplyLinearNodeOrder(data.modifiers, data.linearTiers);
    return data;
}

std::vector<DifficultyModifierDefinition> DifficultyTableBuilder::BuildModifierDefinitions(
    std::span<const DifficultyModifierData> rows) {
    // Keyed by the trimmed ID, so " a" and "a" are one modifier, and the later row replaces the
    // earlier.
    OrderedMap<std::string, DifficultyModifierDefinition> byId;
    for (const DifficultyModifierData& row : rows) {
        if (IsBlank(row.ID)) continue;
        const std::string id(Trim(row.ID));
        byId.InsertOrAssign(id, DifficultyModifierDefinition::Create(
                                    id, id, DifficultyProfile::NormalizeParamTypes(row.ParamTypes)));
    }
    std::vector<DifficultyModifierDefinition> definitions;
    for (auto& [id, definition] : byId) definitions.push_back(std::move(definition));
    return definitions;
}

std::vector<DifficultyLinearTierDefinition> DifficultyTableBuilder::BuildLinearTiers(
    std::span<const DifficultyTierData> rows) {
    std::map<std::int32_t, DifficultyLinearTierDefinition> byIndex;
    // Tier 0 exists even without rows, so the result is never empty and starts with index 0.
    byIndex[0];
    // Counts through all rows, not per tier: modifiers in rows of difficulty 2, 1, 2 get the
    // orders 0, 1, 2, so tier 2 holds 0 and 2.
    std::int32_t order = 0;
    for (const DifficultyTierData& row : rows) {
        // A negative difficulty joins tier 0.
        const std::int32_t index = std::max(row.Difficulty, 0);
        DifficultyLinearTierDefinition& tier = byIndex[index];
        tier.TierIndex = index;
        // A row without a modifier still creates its tier above, but uses up no order number.
        if (!IsBlank(row.ModifierId))
            tier.Modifiers.push_back(
                {std::string(Trim(row.ModifierId)), 1, order++, std::string(Trim(row.ParamValues))});
    }
    std::vector<DifficultyLinearTierDefinition> tiers;
    // The map hands out its tiers by rising index, which ApplyLinearNodeOrder needs to meet the
    // lowest tier first.
    for (auto& [index, tier] : byIndex) tiers.push_back(std::move(tier));
    return tiers;
}

void DifficultyTableBuilder::ApplyLinearNodeOrder(
    std::span<DifficultyModifierDefinition> modifiers,
    std::span<const DifficultyLinearTierDefinition> linearTiers) {
    for (DifficultyModifierDefinition& modifier : modifiers) {
        modifier.IsLinearChainNode = false;
        modifier.LinearOrder = 0;
    }
    for (const DifficultyLinearTierDefinition& tier : linearTiers) {
        // Modifiers named only in tier 0 stay outside the chain.
        if (tier.TierIndex <= 0) continue;
        for (const DifficultyTierModifierDefinition& entry : tier.Modifiers) {
            const auto modifier =
                std::ranges::find(modifiers, entry.ModifierId, &DifficultyModifierDefinition::Id);
            // The lowest tier names the place.
            if (modifier == modifiers.end() || modifier->IsLinearChainNode) continue;
            modifier->IsLinearChainNode = true;
            modifier->LinearOrder = tier.TierIndex;
        }
    }
}

}  // namespace game
