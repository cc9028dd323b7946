#pragma once

#include "combat/ability_system/attributes/attribute_debug.h"
#include "combat/ability_system/diagnostics/gameplay_diagnostics.h"
#include "combat/unit_state/inspection/unit_read_view.h"
#include "combat/unit_state/values/attribute_source.h"
#include "engine/base/ordered_map.h"

#include <array>
#include <string>
#include <string_view>
#include <vector>

namespace game {

// How one float attribute of a unit came to its value, and which bonuses act on it.
struct UnitAttributeView {
    UnitId unitId;
    UnitContext context{};
    std::int64_t stateVersion = 0;
    GameplayAttributeDebugSnapshot breakdown;
    std::vector<UnitAttributeSourcePtr> sources;
};

struct UnitIntegerAttributeView {
    UnitId unitId;
    std::int64_t stateVersion = 0;
    GameplayIntegerAttributeDebugSnapshot breakdown;
    std::vector<UnitAttributeSourcePtr> sources;
};

// All attributes of a unit explained, for the developer tools. Doesn't follow later changes.
class UnitAttributeInspection {
public:
    static constexpr std::array<std::string_view, 4> ResourceKeys = {"Combat.Health", "Combat.MaximumHealth",
                                                                     "Combat.Armor", "Combat.Mana"};
    using ScalarViews = engine::OrderedMap<EUnitProperty, UnitAttributeView>;
    using IntegerViews = engine::OrderedMap<std::string, UnitIntegerAttributeView>;

    UnitAttributeInspection(UnitReadViewPtr values, ScalarViews scalars, IntegerViews integers,
                            std::vector<GameplayEffectDebugSnapshot> effects);

    const UnitReadView& Values() const { return *values_; }
    // Of the properties that the unit's definition supports.
    const ScalarViews& Scalars() const { return scalars_; }
    // By resource key.
    const IntegerViews& Integers() const { return integers_; }

    // One property as lines to read; with every source's identity, route and inputs when asked for.
    std::string Format(EUnitProperty property, bool technicalDetails) const;

private:
    std::string FormatInteger(const std::string& key, bool technicalDetails) const;
    void AppendHeader(std::string& text, std::string_view name) const;
    void AppendModifier(std::string& text, const UnitAttributeView& view,
                        const GameplayModifierDebugSnapshot& modifier, bool technicalDetails) const;
    const GameplayEffectDebugSnapshot* FindEffect(EffectHandle handle) const;

    UnitReadViewPtr values_;
    ScalarViews scalars_;
    IntegerViews integers_;
    std::vector<GameplayEffectDebugSnapshot> effects_;
};

// "5", "0.1", "3/4", or "1.5（1500000/1000000）" for growth in millionths.
std::string DescribeValue(const GameplayModifierValue& value);

}  // namespace game
