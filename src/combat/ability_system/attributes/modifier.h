#pragma once

#include "combat/ability_system/interned_text.h"
#include "combat/ability_system/values/handles.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace game {

// What a bonus does to a stat. Float attributes take all nine; integer attributes all but the last.
enum class AttributeModifierOperation : std::int32_t {
    FlatAdd,          // added after the base and its percentages
    PercentAdd,       // 0.15 is +15 % of the total
    Multiply,         // the whole result
    ClampMinimum,     // the largest one counts
    ClampMaximum,     // the smallest one counts, and it beats ClampMinimum
    Override,         // replaces the result; one wins
    BaseValueAdd,     // added to the base
    BasePercentAdd,   // of the base
    TotalPercentAdd,  // as PercentAdd, shown apart as the strategy percent
};
std::string_view NameOf(AttributeModifierOperation operation);

struct AttributeModifierDefinition {
    GameplayAttributeId attribute;
    AttributeModifierOperation operation = AttributeModifierOperation::FlatAdd;
    float magnitude = 0;
    std::int32_t priority = 0;  // among overrides

    AttributeModifierDefinition() = default;
    // Refuses an invalid attribute.
    AttributeModifierDefinition(GameplayAttributeId attribute, AttributeModifierOperation operation,
                                float magnitude, std::int32_t priority = 0);
};

// Who a bonus comes from, the same in every run: it decides the order in which bonuses are summed up. The
// default key belongs to bonuses without such an identity; they go by the order in which they were applied.
struct GameplayModifierOrderKey {
    InternedText sourceId;
    InternedText ruleId;
    std::int32_t modifierIndex = 0;

    GameplayModifierOrderKey() = default;
    GameplayModifierOrderKey(InternedText sourceId, InternedText ruleId, std::int32_t modifierIndex);

    bool IsStable() const { return sourceId.IsSet(); }
    bool operator==(const GameplayModifierOrderKey&) const = default;
    std::strong_ordering operator<=>(const GameplayModifierOrderKey&) const = default;
    std::string ToString() const;
};

}  // namespace game
