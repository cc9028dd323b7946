/*
 * Names the modifier operations and guards the constructors of modifiers and their keys. Bad input
 * throws there, so a value built through these constructors meets the rules; the default
 * constructors skip the checks.
 */
#include "combat/ability_system/attributes/modifier.h"

#include "combat/ability_system/attributes/integer_modifier.h"
#include "combat/ability_system/enum_names.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <limits>

namespace game {

std::string_view NameOf(AttributeModifierOperation operation) {
    // Indexed by the enum's value, so the order must match the enumerators: Override is 5 and
    // finds the sixth name.
    static constexpr std::array<std::string_view, 9> kNames = {
        "FlatAdd",  "PercentAdd",   "Multiply",       "ClampMinimum",   "ClampMaximum",
        "Override", "BaseValueAdd", "BasePercentAdd", "TotalPercentAdd"};
    return NameIn(kNames, operation);
}

AttributeModifierDefinition::AttributeModifierDefinition(GameplayAttributeId attribute_,
                                                         AttributeModifierOperation operation_,
                                                         float magnitude_, std::int32_t priority_)
    : attribute(attribute_), operation(operation_), magnitude(magnitude_), priority(priority_) {
    if (!attribute.IsValid()) engine::ThrowArgument("Modifier 必须引用有效 Attribute。", "attribute");
}

GameplayModifierOrderKey::GameplayModifierOrderKey(InternedText sourceId_, InternedText ruleId_,
                                                   std::int32_t modifierIndex_)
    : sourceId(sourceId_), ruleId(ruleId_), modifierIndex(modifierIndex_) {
    if (engine::IsBlank(sourceId.Text()) || engine::IsBlank(ruleId.Text()) || modifierIndex < 0)
        engine::ThrowArgument("稳定修饰项顺序需要来源、规则和非负槽位。");
}

std::string GameplayModifierOrderKey::ToString() const {
    // A default key has no source and so no text of its own to show.
    if (!IsStable()) return "运行期施加序号";
    return sourceId.Text() + "/" + ruleId.Text() + "/" + std::to_string(modifierIndex);
}

namespace {

// The operations that scale. Only these may carry a fraction; for the others the value must be
// whole.
bool TakesRatio(AttributeModifierOperation operation) {
    return operation == AttributeModifierOperation::PercentAdd ||
           operation == AttributeModifierOperation::Multiply ||
           operation == AttributeModifierOperation::BasePercentAdd;
}

bool IsAcceptable(const GameplayIntegerModifier& modifier) {
    // Relies on the enum's order: TotalPercentAdd comes after BasePercentAdd and falls outside, as
    // does a number cast from nowhere. An enumerator inserted between the two ends would be
    // accepted.
    const bool isKnown = modifier.operation >= AttributeModifierOperation::FlatAdd &&
                         modifier.operation <= AttributeModifierOperation::BasePercentAdd;
    // The lowest priority is refused for overrides only; other operations may carry it.
    const bool neverWins = modifier.operation == AttributeModifierOperation::Override &&
                           modifier.priority == std::numeric_limits<std::int32_t>::min();
    // 3/20 passes for PercentAdd but not for FlatAdd, and a float passes for neither.
    const bool isExact =
        modifier.value.IsInteger() || (modifier.value.IsRatio() && TakesRatio(modifier.operation));
    return isKnown && modifier.key.IsStable() && !neverWins && isExact;
}

}  // namespace

GameplayIntegerModifier::GameplayIntegerModifier(GameplayModifierOrderKey key_,
                                                 AttributeModifierOperation operation_,
                                                 GameplayModifierValue value_, std::int32_t priority_)
    : key(key_), operation(operation_), value(value_), priority(priority_) {
    if (!IsAcceptable(*this))
        engine::ThrowArgument("整数来源必须有稳定键、整数金额或显式分数倍率；不能输入float近似值。");
}

}  // namespace game
