// What a bonus becomes on its unit: which attribute, which operation, how much, and in whose name.

#include "combat/ability_system/values/growth_precision.h"
#include "combat/unit_state/contributions/contribution_record.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"

#include <cmath>

namespace game {
namespace {

using Value = GameplayModifierValue;

bool StartsWithAny(std::string_view rule, std::initializer_list<std::string_view> starts) {
    return std::any_of(starts.begin(), starts.end(),
                       [&](std::string_view start) { return rule.starts_with(start); });
}

// Cuts towards zero: 7.9 gives 7 and -7.9 gives -7. The range is tested before the cast, because
// converting a float that doesn't fit is undefined.
std::int64_t TruncateChecked(float value) {
    constexpr float kTwoTo63 = 9223372036854775808.0f;
    // Written as a negation so that NaN, which fails both comparisons, throws as well. 2^63 is
    // exact as a float but one more than the largest std::int64_t, hence the < at the upper end.
    if (!(value >= -kTwoTo63 && value < kTwoTo63))
        throw Error(ErrorKind::Overflow, "Arithmetic operation resulted in an overflow.");
    return static_cast<std::int64_t>(value);
}

// A fraction stays exact, since only its denominator grows: 1/3 becomes 1/300. A denominator that
// gets too large throws instead of wrapping.
Value DivideBy100(const Value& value) {
    if (value.IsRatio())
        return Value::FromRatio(value.Numerator(), MultiplyChecked(value.Denominator(), 100));
    return Value::FromFloat(value.GetFloat() / 100);
}

// Whole numbers take percentages only as exact fractions.
Value ExactPercentage(const Value& value) {
    // Going through growth units first turns a float into a whole number of millionths: 12.5
    // becomes 12500000/1000000, and the division then gives 12500000/100000000.
    return DivideBy100(GameplayGrowthPrecision::FromUnits(GameplayGrowthPrecision::ReadUnits(value)));
}

// The same bonus can act differently on two units: a percentage on attack becomes TotalPercentAdd
// for an enemy, but BasePercentAdd for every other role, a boss included.
AttributeModifierOperation OperationOf(EUnitProperty property, EPropertyBonusType bonus,
                                       GameplayUnitRole role) {
    switch (bonus) {
        case EPropertyBonusType::BaseValue: return AttributeModifierOperation::BaseValueAdd;
        case EPropertyBonusType::AddValue: return AttributeModifierOperation::FlatAdd;
        case EPropertyBonusType::Percent:
            if (role != GameplayUnitRole::Enemy) return AttributeModifierOperation::BasePercentAdd;
            // The same for whole numbers, which don't show a strategy percent.
            return property == EUnitProperty::MaxHp ? AttributeModifierOperation::PercentAdd
                                                    : AttributeModifierOperation::TotalPercentAdd;
        case EPropertyBonusType::None: break;
    }
    // Reached for None and for numbers outside the enum.
    ThrowArgument("属性贡献操作无效。", "bonus");
}

// "Coating.P_Gilded/Slot/Primary" comes from the content "P_Gilded".
std::string_view CoatingOf(std::string_view rule) {
    // The rule must start with "Coating.", which the caller checks. Without "/Slot/" the search
    // finds nothing and the whole rest is the content, so "Coating.P_Gilded" gives "P_Gilded" too.
    // The result is a view into the rule.
    const std::string_view content = rule.substr(std::string_view("Coating.").size());
    return content.substr(0, content.find("/Slot/"));
}

// Adds the origin only when it is valid and not the target itself, so that the same key from two
// foreign entities gives two different run sources.
std::string RunSourceOf(std::string_view instanceKey, EntityHandle origin, EntityHandle target) {
    std::string source = "AttributeContribution:" + std::string(instanceKey);
    if (!origin.IsValid() || origin == target) return source;
    return source + "|" + std::to_string(origin.worldId) + ":" + std::to_string(origin.index) + ":" +
           std::to_string(origin.generation);
}

}  // namespace

// Percentages become shares, 30 to 0.3. Maximum health is kept whole: a flat 50.9 counts as 50,
// while an integer is passed on untouched, without a detour through float that could round a large
// one.
GameplayModifierValue ScaleContribution(EUnitProperty property, EPropertyBonusType bonus,
                                        const Value& value) {
    const bool isWhole = property == EUnitProperty::MaxHp;
    if (bonus == EPropertyBonusType::Percent) return isWhole ? ExactPercentage(value) : DivideBy100(value);
    return isWhole && !value.IsInteger() ? Value(TruncateChecked(value.GetFloat())) : value;
}

UnitAttributeSourcePtr AttributeContributionService::CreateStateSource(const Creation& creation,
                                                                       const UnitState& state,
                                                                       std::int64_t id) {
    const bool isMaximumHealth = creation.property == EUnitProperty::MaxHp;
    // The range follows the order of the enum, so a property placed between Atk and MoveSpeed
    // would be let in. Maximum health is tested by itself and has a key of its own.
    if (!isMaximumHealth &&
        (creation.property < EUnitProperty::Atk || creation.property > EUnitProperty::MoveSpeed))
        ThrowArgument("属性贡献不能写入资源或未知属性。", "property");
    const AttributeModifierOperation operation =
        OperationOf(creation.property, creation.bonus, state.Definition().Role());
    // A ready identity is taken as it is; only without one is it derived from the rule and the
    // origin.
    return UnitAttributeSource::Create(
        {.target = state.Id(),
         .identity = creation.identity ? creation.identity : CreateIdentity(creation, state, id),
         .attributeKey = isMaximumHealth ? InternedText("Combat.MaximumHealth")
                                         : state.Schema().GetScalarKey(creation.property),
         .operation = operation,
         .value = ScaleContribution(creation.property, creation.bonus, creation.value),
         .scope = AttributeSourceScope::Field | AttributeSourceScope::Combat,
         .dependencies = {creation.dependencies.begin(), creation.dependencies.end()}});
}

// Finds out in whose name the bonus stands: a known unit, a foreign entity without a unit state,
// or the rule itself.
AttributeSourceIdentityPtr AttributeContributionService::CreateIdentity(const Creation& creation,
                                                                        const UnitState& state,
                                                                        std::int64_t id) const {
    const std::string handleKey = "Handle." + std::to_string(id);
    // These are views, so handleKey must live until Create is called. The last assignment that
    // applies wins: the source key goes before the rule, and the rule before the number.
    std::string_view instanceKey = handleKey;
    if (!IsBlank(creation.ruleId)) instanceKey = creation.ruleId;
    if (!IsBlank(creation.sourceKey)) instanceKey = creation.sourceKey;
    const std::string_view rule =
        IsBlank(creation.ruleId) ? std::string_view("Runtime.AttributeContribution") : creation.ruleId;

    const bool isOwn = creation.origin == state.Entity();
    // The unit at hand needs no lookup. Another origin may have no unit state; the run source then
    // carries its key and entity numbers instead of a unit id.
    const UnitState* const owner = isOwn ? &state : resolveState_(creation.origin);
    UnitId originalUnit = owner ? owner->Id() : UnitId();
    std::string runSource = owner ? "" : RunSourceOf(instanceKey, creation.origin, state.Entity());
    std::string_view content = owner ? std::string_view(owner->Definition().Id()) : rule;
    std::string_view version = owner ? std::string_view(owner->Definition().Version()) : "1";
    // These rules stand for themselves: even a known origin is dropped, and with it the route
    // below. The instance key stays, so bonuses of one rule can still be told apart by it.
    if (StartsWithAny(rule, {"Skill.", "SkillBond.", "Difficulty."})) {
        originalUnit = {};
        runSource = rule;
        content = rule;
        version = "1";
    }
    // Only the content changes here; the unit, the run source and the version stay as found above.
    if (rule.starts_with("Coating.")) content = CoatingOf(rule);
    return AttributeSourceIdentity::Create({.ruleId = rule,
                                            .instanceKey = instanceKey,
                                            .originalUnit = originalUnit,
                                            .runSourceId = runSource,
                                            .contentId = content,
                                            .contentVersion = version,
                                            .route = originalUnit.IsValid()
                                                         ? GetLinkRoute(state.Id(), originalUnit)
                                                         : std::span<const UnitId>()});
}

}  // namespace game
