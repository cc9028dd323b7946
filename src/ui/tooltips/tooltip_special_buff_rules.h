#pragma once

#include "ui/tooltips/tooltip_data.h"

#include <optional>

namespace game {

class FieldItem;
class GeneBase;
class TowerBase;

// Picks the first line of a badge.
enum class TooltipSpecialBuffEffectSource : std::int32_t { Weapon, CurrentWeapon, Item, ItemCanAdd, Wall };

// The unit under the tooltip: one of the two.
struct TooltipSpecialBuffContext {
    TowerBase* Tower = nullptr;
    GeneBase* Gene = nullptr;

    FieldItem* Unit() const;
    std::string_view ItemId() const;
};

// A figure that only one kind of unit has. It gets a badge while it is above 0.
struct TooltipSpecialBuffRule {
    enum class Unit { Plain, Percent, Count, Stacks, Seconds };

    std::string_view RuleId;
    std::string_view TargetItemId;
    TooltipSpecialBuffEffectSource EffectSource;
    std::string_view PropertyLocalizationKey;
    float (*Resolve)(const TooltipSpecialBuffContext&);
    Unit ValueUnit = Unit::Plain;
    // Off for what holds of the gene itself, however often it gives something, and for what counts that
    // already.
    bool DoublesOnFrostRune = true;

    std::optional<TooltipBuffBadgeData> TryBuildBadge(const TooltipSpecialBuffContext& context) const;
    std::string_view GetEffectSourceLocalizationKey() const;
};

struct TooltipSpecialBuffItemRules {
    static std::span<const TooltipSpecialBuffRule> Rules();
    static void Append(TooltipBuffBadges& badges, const TooltipSpecialBuffContext& context);
};

}  // namespace game
