#pragma once

#include "combat/ability_system/attributes/modifier.h"
#include "combat/ability_system/values/modifier_value.h"

namespace game {

// One exact bonus to a derived integer attribute. Amounts are whole numbers; the three operations that scale
// take fractions too (3/20 is +15 %). A float never gets in.
struct GameplayIntegerModifier {
    GameplayModifierOrderKey key;
    AttributeModifierOperation operation = AttributeModifierOperation::FlatAdd;
    GameplayModifierValue value;
    std::int32_t priority = 0;

    GameplayIntegerModifier() = default;
    GameplayIntegerModifier(GameplayModifierOrderKey key, AttributeModifierOperation operation,
                            GameplayModifierValue value, std::int32_t priority = 0);
    bool operator==(const GameplayIntegerModifier&) const = default;
};

}  // namespace game
