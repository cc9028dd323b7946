#pragma once

#include "ui/tooltips/tooltip_data.h"

namespace game {

class FieldItem;
class GeneBase;
class TowerBase;

// Lists the live effects of a unit on the field. The caller's list is refilled; a dead unit has none.
struct TooltipBuffBadgeUtility {
    // Null when the run has no tokens.
    using TokenTags = const std::vector<EItemTag>*;
    static constexpr const char* StackValueLocalizationKey = "BuffBadgeStackValue";

    static void BuildForTower(TowerBase* tower, TokenTags ownedTokenTags, TooltipBuffBadges& badges);
    static void BuildForGene(GeneBase* gene, TokenTags ownedTokenTags, TooltipBuffBadges& badges);

    // With one decimal at most.
    static std::string FormatNumber(float value);
    static bool IsBadgeAvailableByOwnedTokenTags(const TooltipBuffBadgeData& badge, TokenTags ownedTokenTags);
    static std::int32_t ResolveOwnedVirtualCoinValue(const FieldItem& unit);
    static float CalculateCappedDamageImmuneChance(float baseImmuneChance, float bufferChance);
};

}  // namespace game
