// Values that game code wants a channel to have: the unit keeps the difference as a bonus under the caller's
// key.

#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// Turns requested attribute values into attribute sources on the unit. The setters check the
// input, work out an amount relative to the base or to 100 percent, and pass it to
// SetRuntimeInput, which builds the identity from one of these two rule names and the caller's
// key. An amount too small to matter removes the source, unless a maximum health input brings
// dependencies. SetMaximumAndHealth queues both of its steps as one command.
constexpr char kAttributeInput[] = "Runtime.AttributeInput";
constexpr char kStrategyInput[] = "Runtime.StrategyPercentInput";
// Below it a difference is rounding noise.
constexpr float kLeastAmount = 0.000001f;

}  // namespace

InternedText UnitState::FindRuntimeAttributeSourceStableId(std::string_view sourceKey) const {
    return FindRuntimeSourceStableId(kAttributeInput, sourceKey);
}

// Returns the key of the first source that matches both texts. One caller key can cover several
// attributes or operations, so other sources may match too. Without a workspace or a match the
// result is empty.
InternedText UnitState::FindRuntimeSourceStableId(std::string_view ruleId, std::string_view sourceKey) const {
    if (!workspace_) return {};
    for (const auto& [key, source] : workspace_->sources)
        if (source->Identity().InstanceKey().Text() == sourceKey &&
            source->Identity().RuleId().Text() == ruleId)
            return key;
    return {};
}

// Attribute and operation are part of the source's key, so clearing a Percent input leaves a
// BaseValue input under the same caller key alone. When isSet is false, value and dependencies are
// ignored.
void UnitState::SetRuntimeInput(const char* rule, std::string_view sourceKey, InternedText attribute,
                                AttributeModifierOperation operation, const GameplayModifierValue& value,
                                std::vector<AttributeDependencyInput> dependencies, bool isSet) {
    const AttributeSourceIdentityPtr identity = AttributeSourceIdentity::Create({.ruleId = rule,
                                                                                 .instanceKey = sourceKey,
                                                                                 .originalUnit = id_,
                                                                                 .contentId = rule,
                                                                                 .contentVersion = "1"});
    // By its computed key: the source may still wait to be added, where no look-up finds it.
    if (!isSet) {
        RemoveSource(UnitAttributeSource::CreateStableId(id_, *identity, attribute, operation));
        return;
    }
    SetSource(
        UnitAttributeSource::Create({.target = id_,
                                     .identity = identity,
                                     .attributeKey = attribute,
                                     .operation = operation,
                                     .value = value,
                                     .scope = AttributeSourceScope::Field | AttributeSourceScope::Combat,
                                     .dependencies = std::move(dependencies)}));
}

void UnitState::SetRuntimeAttributeInput(EUnitProperty property, EPropertyBonusType bonus, float requested,
                                         std::string_view sourceKey) {
    RequireCommitted();
    // NaN must stop here: it fails the comparison with kLeastAmount below and would silently
    // remove the source.
    if (!std::isfinite(requested) || IsBlank(sourceKey))
        ThrowArgument("运行时属性来源输入无效。", "requested");
    if (bonus < EPropertyBonusType::BaseValue || bonus > EPropertyBonusType::Percent)
        ThrowArgument("属性通道无效。", "bonus");
    // With a base of 100, a BaseValue request of 130 gives 30. A Percent request of 25 gives 0.25.
    // Other channels take the request as it is.
    float amount = requested;
    if (bonus == EPropertyBonusType::BaseValue)
        amount = requested - asc_->Attributes().GetBaseValue(schema_->GetScalar(property));
    if (bonus == EPropertyBonusType::Percent) amount = requested / 100;
    SetRuntimeInput(kAttributeInput, sourceKey, schema_->GetScalarKey(property), ScalarOperation(bonus),
                    amount, {}, std::abs(amount) > kLeastAmount);
}

void UnitState::SetStrategyPercentInput(EUnitProperty property, float requested, std::string_view sourceKey) {
    RequireCommitted();
    if (!std::isfinite(requested) || IsBlank(sourceKey))
        ThrowArgument("策略总百分比来源输入无效。", "requested");
    // 120 gives 0.2 and 80 gives -0.2; 100 gives 0, which removes the source.
    const float amount = (requested - 100) / 100;
    SetRuntimeInput(kStrategyInput, sourceKey, schema_->GetScalarKey(property),
                    AttributeModifierOperation::TotalPercentAdd, amount, {}, std::abs(amount) > kLeastAmount);
}

void UnitState::SetRuntimeMaximumHealth(std::int64_t requested, std::string_view sourceKey,
                                        std::optional<std::vector<AttributeDependencyInput>> dependencies) {
    RequireCommitted();
    if (requested < 0 || IsBlank(sourceKey)) ThrowArgument("运行时最大生命来源输入无效。", "requested");
    // With a base of 500, a request of 450 gives -50. An empty dependency list still counts as
    // given and keeps a zero difference.
    const std::int64_t difference = SubtractChecked(requested, ReadMaximumHealthBase());
    // Inputs are kept also when they come to nothing: they explain the value.
    const bool isSet = dependencies.has_value() || difference != 0;
    SetRuntimeInput(kAttributeInput, sourceKey, "Combat.MaximumHealth",
                    AttributeModifierOperation::BaseValueAdd, difference,
                    std::move(dependencies).value_or(std::vector<AttributeDependencyInput>()), isSet);
}

void UnitState::SetMaximumAndHealth(std::int64_t maximum, std::int64_t health, std::string_view sourceKey,
                                    const AttributeSourceIdentityPtr& reason,
                                    std::optional<std::vector<AttributeDependencyInput>> dependencies) {
    RequireCommitted();
    if (maximum < 0 || !reason || IsBlank(sourceKey)) ThrowArgument("上限与资源命令必须包含合法上限和来源。");
    // The command may run after the caller's text is gone, so it owns a copy of the key.
    Submit([=, key = std::string(sourceKey), inputs = std::move(dependencies)](UnitState& state) {
        // Must come before the health step, which reads the resulting maximum as its limit.
        state.SetRuntimeMaximumHealth(maximum, key, inputs);
        // With a resulting maximum of 300, a health of 450 becomes 300 and one of -20 becomes 0.
        const std::int64_t allowed = std::max<std::int64_t>(0, std::min(health, state.ReadMaximumHealth()));
        state.SetResources(allowed, state.ReadArmor(), state.ReadMana(), reason);
    });
}

}  // namespace game
