/*
 * Registers the control attributes with a catalog and derives slow strength and frozen extension
 * from a unit's current values. The bounds given at registration limit those values, so the
 * getters check no range themselves.
 */
#include "combat/unit_state/schema/control_rule_schema.h"

#include "combat/ability_system/attributes/attribute_catalog.h"
#include "combat/ability_system/component/ability_system_component.h"

#include <limits>

namespace game {

ControlRuleSchema::ControlRuleSchema(GameplayAttributeCatalog& catalog) {
    constexpr float kLargest = std::numeric_limits<float>::max();
    const auto registerUpTo = [&](const char* key, float maximum) {
        return catalog.Register({key, 0, maximum, false, -std::numeric_limits<float>::infinity(), false});
    };
    // The maximum of 1 keeps the strength, 1 minus this value, from going below 0.
    SlowWeakening = registerUpTo("Control.SlowWeakening", 1);
    ExtraFrozenTime = registerUpTo("Control.ExtraFrozenTime", kLargest);
    WoundDamageBonusPerStack = registerUpTo("Combat.WoundDamageBonusPerStack", 2147483648.0f);
    ColdSlowReduction = registerUpTo("Control.Cold.SlowReduction", 1);
    ColdFrozenDurationReduction = registerUpTo("Control.Cold.FrozenDurationReduction", 1);
}

// A weakening of 0.25 leaves a strength of 0.75.
float ControlRuleSchema::GetSlowStrength(const AbilitySystemComponent& owner) const {
    return 1 - owner.Attributes().GetCurrentValue(SlowWeakening);
}

float ControlRuleSchema::GetFrozenExtension(const AbilitySystemComponent& owner) const {
    return owner.Attributes().GetCurrentValue(ExtraFrozenTime);
}

}  // namespace game
