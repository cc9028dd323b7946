/*
 * Plain records that take a copy of an attribute's evaluation for display.
 * AttributeSet::CaptureDebug fills the float one: SumModifiers appends the modifiers that counted,
 * and Describe appends the written steps.
 */
#pragma once

#include "combat/ability_system/attributes/attribute_catalog.h"
#include "combat/ability_system/attributes/integer_modifier.h"
#include "combat/ability_system/attributes/modifier.h"
#include "combat/ability_system/values/integer_rounding.h"

#include <string>
#include <vector>

namespace game {

struct GameplayModifierDebugSnapshot {
    EffectHandle owner;
    AttributeModifierDefinition definition;
    std::int64_t sequence = 0;
    GameplayModifierOrderKey orderKey;
};

// How a float attribute came to its value, step by step.
struct GameplayAttributeDebugSnapshot {
    GameplayAttributeId id;
    GameplayAttributeDefinition definition;
    float baseValue = 0;
    float currentValue = 0;
    std::int64_t version = 0;
    // 0 when no override took effect; the same goes for the order key below, which is then a
    // default one.
    std::int64_t overrideSequence = 0;
    GameplayModifierOrderKey overrideOrderKey;
    // In the order they were summed. Modifiers of excluded effects are missing here.
    std::vector<GameplayModifierDebugSnapshot> modifiers;
    std::vector<std::string> steps;
};

// The same for an integer attribute.
struct GameplayIntegerAttributeDebugSnapshot {
    IntegerAttributeId id;
    std::string name;
    std::int64_t baseValue = 0;
    std::int64_t value = 0;
    std::int64_t version = 0;
    bool isDerived = false;
    GameplayIntegerRounding rounding = GameplayIntegerRounding::TowardZero;
    GameplayModifierOrderKey overrideKey;
    std::vector<GameplayIntegerModifier> modifiers;
    std::vector<std::string> steps;
};

}  // namespace game
