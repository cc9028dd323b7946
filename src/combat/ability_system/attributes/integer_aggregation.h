#pragma once

#include "combat/ability_system/attributes/integer_modifier.h"
#include "combat/ability_system/values/integer_rounding.h"

#include <span>

namespace game {

struct GameplayIntegerAttributeDebugSnapshot;

struct GameplayIntegerAggregation {
    // Sums up exactly and rounds once, at the very end.
    static std::int64_t Evaluate(std::int64_t baseValue, std::span<const GameplayIntegerModifier> modifiers,
                                 std::int64_t minimum, std::int64_t maximum, GameplayIntegerRounding rounding,
                                 GameplayIntegerAttributeDebugSnapshot* debug = nullptr);
};

}  // namespace game
