/*
 * Turns a builder into an immutable ability definition, or throws if the builder makes no sense.
 * Build passes the builder to the constructor, which copies it, checks the copy and then replaces
 * its costs with one total per attribute.
 */
#include "combat/ability_system/definitions/ability_definition.h"

#include "combat/ability_system/enum_names.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"
#include "engine/base/ordered_map.h"
#include "engine/base/text.h"

#include <cmath>

namespace game {

std::string_view NameOf(AbilityActivationStatus value) {
    static constexpr std::array<std::string_view, 11> kNames = {
        "Activated",        "Completed",           "InvalidHandle", "OwnerInactive",
        "BlockedByTags",    "MissingRequiredTags", "CostFailed",    "CooldownFailed",
        "CustomRuleFailed", "ExecutionFailed",     "AlreadyRunning"};
    return NameIn(kNames, value);
}

GameplayAbilityCost::GameplayAbilityCost(GameplayAttributeId attribute_, float amount_)
    : attribute(attribute_), amount(amount_) {
    // NaN needs the isfinite test, as NaN < 0 is false. A cost of zero is accepted.
    if (!attribute.IsValid() || !std::isfinite(amount) || amount < 0)
        engine::ThrowArgument("Ability Cost 必须引用有效 Attribute 且不能为负数。");
}

GameplayAbilityCost::GameplayAbilityCost(IntegerAttributeId attribute_, std::int64_t amount_)
    : integerAttribute(attribute_), integerAmount(amount_) {
    if (!integerAttribute.IsValid() || integerAmount < 0) engine::ThrowArgument("整数费用的属性或金额无效。");
}

namespace {

// One cost for each attribute, in order of first mention, float ones first.
std::vector<GameplayAbilityCost> SumUp(std::span<const GameplayAbilityCost> costs) {
    engine::OrderedMap<GameplayAttributeId, float> floats;
    engine::OrderedMap<IntegerAttributeId, std::int64_t> integers;
    for (const GameplayAbilityCost& cost : costs) {
        // A default cost has no attribute, so it counts as a float one and is refused below when
        // its total is built.
        if (cost.IsInteger()) {
            std::int64_t& total = integers[cost.integerAttribute];
            total = engine::AddChecked(total, cost.integerAmount);
        } else {
            floats[cost.attribute] += cost.amount;
        }
    }
    // Totals go through the checking constructors again, so a float sum that has grown to infinity
    // is refused. Integer sums have already thrown on overflow.
    std::vector<GameplayAbilityCost> totals;
    for (const auto& [attribute, amount] : floats) totals.emplace_back(attribute, amount);
    for (const auto& [attribute, amount] : integers) totals.emplace_back(attribute, amount);
    return totals;
}

}  // namespace

std::shared_ptr<const GameplayAbilityDefinition> GameplayAbilityDefinitionBuilder::Build() const {
    return std::make_shared<const GameplayAbilityDefinition>(*this);
}

GameplayAbilityDefinition::GameplayAbilityDefinition(const GameplayAbilityDefinitionBuilder& builder)
    : data_(builder) {
    const auto refuse = [](const char* message) { engine::ThrowArgument(message, "builder"); };
    if (engine::IsBlank(data_.assetId)) refuse("Ability AssetId 不能为空。");
    if (!data_.logic) refuse("Ability 必须绑定显式 Logic。");
    // Written as a negation so that NaN is refused too. Without a cooldown effect the duration
    // isn't checked.
    if (data_.cooldownEffect.IsValid() && !(data_.cooldownDuration > 0))
        refuse("配置 Cooldown Effect 时必须提供正持续时间。");
    // Only the copy gets the totals; the builder keeps its own list and can be changed and built
    // again.
    data_.costs = SumUp(builder.costs);
}

}  // namespace game
