/*
 * Builds a text report of how one unit attribute got its value. Format chooses an integer or a
 * scalar path by property; both append the header, the base and effective values, the sources and
 * the calculation steps to one string. Sources are first summed up in groups and, when technical
 * details are wanted, listed again one at a time. The scalar path ends with the modifiers, each
 * looked up by handle among the effect snapshots. The report is drawn from the views and snapshots
 * given at construction and changes none of them.
 */
#include "combat/unit_state/inspection/unit_attribute_inspection.h"

#include "combat/ability_system/values/growth_precision.h"
#include "engine/base/format.h"
#include "engine/registry/values.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

using Sources = std::vector<UnitAttributeSourcePtr>;

void AppendLine(std::string& text, std::string_view line) {
    text += line;
    text += '\n';
}

// "-1.5" for −1,500,000; exact, also where a double would round.
std::string ExactMillionths(std::int64_t units) {
    // Negating in unsigned arithmetic also covers the smallest int64, whose positive counterpart
    // does not fit in int64. The sign is written apart because −500,000 has a whole part of 0,
    // which would lose it.
    const std::uint64_t size =
        units < 0 ? 0 - static_cast<std::uint64_t>(units) : static_cast<std::uint64_t>(units);
    std::string text = (units < 0 ? "-" : "") + std::to_string(size / 1'000'000);
    // Adding 1,000,000 and cutting off the leading 1 keeps the zeros in front: a remainder of
    // 50,000 gives "050000", then "05" once the trailing zeros go. For a whole number only zeros
    // are left; find_last_not_of returns npos, npos + 1 wraps to 0, and the string is emptied.
    std::string decimals = std::to_string(1'000'000 + size % 1'000'000).substr(1);
    decimals.erase(decimals.find_last_not_of('0') + 1);
    return decimals.empty() ? text : text + "." + decimals;
}

std::string_view OccurrenceLabel(const UnitAttributeSource& source) {
    return source.Identity().IsGrowth() ? "累计成长次数" : "记录次数";
}

std::string SourceLabel(const UnitAttributeSource& source) {
    return source.Identity().ContentId().Text() + " · " + source.Identity().RuleId().Text();
}

// ---- the summary

bool IsPercentage(AttributeModifierOperation operation) {
    return operation == AttributeModifierOperation::PercentAdd ||
           operation == AttributeModifierOperation::BasePercentAdd ||
           operation == AttributeModifierOperation::TotalPercentAdd;
}

// CanBeSummed relies on this to keep operations whose values do not simply add up out of a total.
bool IsAdditive(AttributeModifierOperation operation) {
    return IsPercentage(operation) || operation == AttributeModifierOperation::FlatAdd ||
           operation == AttributeModifierOperation::BaseValueAdd;
}

bool BelongTogether(const UnitAttributeSource& a, const UnitAttributeSource& b) {
    // The instance key takes no part, so several instances of one rule fall into one group, while
    // a different operation, priority, scope or save policy splits them.
    return a.Identity().ContentId() == b.Identity().ContentId() &&
           a.Identity().ContentVersion() == b.Identity().ContentVersion() &&
           a.Identity().RuleId() == b.Identity().RuleId() && a.Operation() == b.Operation() &&
           a.Priority() == b.Priority() && a.Scope() == b.Scope() && a.SavePolicy() == b.SavePolicy();
}

bool CanBeSummed(const Sources& group) {
    // The first source can speak for the group because BelongTogether already demands one
    // operation. A single value of another kind, such as an integer, is enough to have the whole
    // group listed line by line.
    return IsAdditive(group.front()->Operation()) &&
           std::all_of(group.begin(), group.end(), [](const UnitAttributeSourcePtr& source) {
               return source->Value().Kind() == GameplayModifierValueKind::Float ||
                      GameplayGrowthPrecision::IsMillionths(source->Value());
           });
}

void AppendGroup(std::string& text, const Sources& group) {
    const UnitAttributeSource& first = *group.front();
    const std::string label = SourceLabel(first);
    if (!CanBeSummed(group)) {
        for (const UnitAttributeSourcePtr& source : group)
            AppendLine(text,
                       Format("  {0}/{1}：{2} {3}〔{4} {5}〕", label, source->Identity().InstanceKey().Text(),
                              NameOf(source->Operation()), DescribeValue(source->Value()),
                              OccurrenceLabel(*source), source->Occurrences()));
        return;
    }
    double sum = 0;
    // The builtin stores the wrapped sum even when it reports overflow, so the limit has to be
    // written over it.
    std::int64_t occurrences = 0;
    for (const UnitAttributeSourcePtr& source : group) {
        sum += source->Value().ToApproximateDouble();
        // A damaged save may claim any number.
        if (__builtin_add_overflow(occurrences, source->Occurrences(), &occurrences))
            occurrences = std::numeric_limits<std::int64_t>::max();
    }
    // Percentages are held as fractions: 0.05 and 0.1 add up to 0.15, which is shown as 15 with a
    // percent sign.
    const bool isPercentage = IsPercentage(first.Operation());
    const std::string amount =
        FormatNumber(isPercentage ? sum * 100 : sum, "+0.####;-0.####;0") + (isPercentage ? "%" : "");
    AppendLine(text, Format("  {0}：{1} {2}〔{3} 个来源；{4}合计 {5}〕", label, NameOf(first.Operation()),
                            amount, group.size(), OccurrenceLabel(first), occurrences));
}

void AppendSummary(std::string& text, const Sources& sources) {
    AppendLine(text, "来源汇总（数值已累计；累计次数不等于 GE 层数）：");
    std::vector<Sources> groups;
    for (const UnitAttributeSourcePtr& source : sources) {
        // Comparing with the first member is enough, as the members of a group agree in the
        // compared fields. A group is created with a source already in it, so front() has
        // something to read. Groups keep the order in which their first sources appear.
        const auto group = std::find_if(groups.begin(), groups.end(), [&](const Sources& other) {
            return BelongTogether(*other.front(), *source);
        });
        if (group == groups.end())
            groups.push_back({source});
        else
            group->push_back(source);
    }
    for (const Sources& group : groups) AppendGroup(text, group);
    AppendLine(text,
               "完整来源身份、转发路径及底层聚合项见技术细节。计次仅用于追溯历史，不代表当前效果层数。");
}

// ---- the details

void AppendDetails(std::string& text, const UnitAttributeSource& source) {
    const AttributeSourceIdentity& identity = source.Identity();
    AppendLine(text, "来源：" + identity.ContentId().Text() + "/" + identity.ContentVersion().Text() + " · " +
                         identity.RuleId().Text() + "/" + identity.InstanceKey().Text());
    // The run source id names the provider when the identity carries no valid original unit.
    const std::string provider = identity.OriginalUnit().IsValid() ? identity.OriginalUnit().ToString()
                                                                   : identity.RunSourceId().Text();
    AppendLine(text, Format("提供者：{0}；{1} {2}；{3} {4}；优先级 {5}", provider, NameOf(source.Operation()),
                            DescribeValue(source.Value()), OccurrenceLabel(source), source.Occurrences(),
                            source.Priority()));
    AppendLine(text, Format("作用域：{0}；保存：{1}；稳定标识：{2}", NameOf(source.Scope()),
                            NameOf(source.SavePolicy()), source.StableId().Text()));
    if (!identity.Route().empty()) {
        std::string route;
        for (const UnitId unit : identity.Route()) route += (route.empty() ? "" : " → ") + unit.ToString();
        AppendLine(text, "转发路径：" + route);
    }
    for (const AttributeDependencyInput& input : source.Dependencies())
        AppendLine(text, Format("  输入 {0} = {1}；单位 {2}；采样版本 {3}", input.attributeKey.Text(),
                                DescribeValue(input.value), input.unit.ToString(), input.version));
}

void AppendSources(std::string& text, const Sources& sources, bool technicalDetails) {
    AppendSummary(text, sources);
    // The summary is written either way; the details follow it ungrouped, in the order of the
    // sources.
    if (!technicalDetails) return;
    for (const UnitAttributeSourcePtr& source : sources) AppendDetails(text, *source);
}

}  // namespace

std::string DescribeValue(const GameplayModifierValue& value) {
    switch (value.Kind()) {
        case GameplayModifierValueKind::Integer: return std::to_string(value.GetInteger());
        case GameplayModifierValueKind::Float: return ToText(value.GetFloat());
        case GameplayModifierValueKind::Ratio: {
            const std::string fraction =
                std::to_string(value.Numerator()) + "/" + std::to_string(value.Denominator());
            // A ratio in millionths is shown as an exact decimal with the fraction behind it, so a
            // numerator of 1,500,000 reads 1.5. Other ratios show the fraction alone, since their
            // decimals may not end.
            return GameplayGrowthPrecision::IsMillionths(value)
                       ? ExactMillionths(value.Numerator()) + "（" + fraction + "）"
                       : fraction;
        }
        case GameplayModifierValueKind::Undefined: break;
    }
    // Reached by the undefined kind and by a value outside the enumeration, since the switch has
    // no default.
    return "?";
}

UnitAttributeInspection::UnitAttributeInspection(UnitReadViewPtr values, ScalarViews scalars,
                                                 IntegerViews integers,
                                                 std::vector<GameplayEffectDebugSnapshot> effects)
    : values_(std::move(values)),
      scalars_(std::move(scalars)),
      integers_(std::move(integers)),
      effects_(std::move(effects)) {}

std::string UnitAttributeInspection::Format(EUnitProperty property, bool technicalDetails) const {
    // These three live among the integer views under text keys and never reach the scalar lookup
    // below.
    if (property == EUnitProperty::Hp) return FormatInteger("Combat.Health", technicalDetails);
    if (property == EUnitProperty::MaxHp) return FormatInteger("Combat.MaximumHealth", technicalDetails);
    if (property == EUnitProperty::Armor) return FormatInteger("Combat.Armor", technicalDetails);
    const UnitAttributeView* view = scalars_.Find(property);
    // A property without a view is answered with this sentence alone, without a header.
    if (!view) return "此内容没有该属性。";

    std::string text;
    AppendHeader(text, EnumOf<EUnitProperty>().ToText(static_cast<std::int64_t>(property)));
    // Inside the class the plain name Format finds the member function first, hence the engine::
    // prefix.
    AppendLine(text, engine::Format("内容基础：{0} → 有效值：{1}", view->breakdown.baseValue,
                                    view->breakdown.currentValue));
    AppendSources(text, view->sources, technicalDetails);
    for (const std::string& step : view->breakdown.steps) AppendLine(text, step);
    for (const GameplayModifierDebugSnapshot& modifier : view->breakdown.modifiers)
        AppendModifier(text, *view, modifier, technicalDetails);
    return text;
}

std::string UnitAttributeInspection::FormatInteger(const std::string& key, bool technicalDetails) const {
    const UnitIntegerAttributeView& view = integers_.At(key);
    std::string text;
    AppendHeader(text, key);
    AppendLine(text, engine::Format("精确基础：{0} → 有效值：{1}；取整：{2}", view.breakdown.baseValue,
                                    view.breakdown.value, NameOf(view.breakdown.rounding)));
    AppendSources(text, view.sources, technicalDetails);
    // The integer report ends with the steps; modifier lines belong to the scalar path.
    for (const std::string& step : view.breakdown.steps) AppendLine(text, step);
    return text;
}

void UnitAttributeInspection::AppendHeader(std::string& text, std::string_view name) const {
    // Both report paths come through here, so values_ must not be null.
    AppendLine(text, std::string(name) + " · " + values_->contentId + "/" + values_->contentVersion);
    AppendLine(text, engine::Format("单位 {0} · {1} · 状态版本 {2} · 属性版本 {3} · 资源版本 {4}",
                                    values_->unitId.ToString(), NameOf(values_->context), values_->version,
                                    values_->attributeVersion, values_->resourceVersion));
}

const GameplayEffectDebugSnapshot* UnitAttributeInspection::FindEffect(EffectHandle handle) const {
    // The pointer leads into effects_ and holds only while that vector is left unchanged. Null
    // means that no snapshot carries the handle.
    const auto effect = std::find_if(
        effects_.begin(), effects_.end(),
        [&](const GameplayEffectDebugSnapshot& candidate) { return candidate.handle == handle; });
    return effect == effects_.end() ? nullptr : &*effect;
}

void UnitAttributeInspection::AppendModifier(std::string& text, const UnitAttributeView& view,
                                             const GameplayModifierDebugSnapshot& modifier,
                                             bool technicalDetails) const {
    const GameplayEffectDebugSnapshot* effect = FindEffect(modifier.owner);
    const AttributeModifierDefinition& definition = modifier.definition;
    if (!technicalDetails) {
        // A modifier is skipped when its effect's stable id is among the view's sources, because
        // the summary already covers that source and a second line would show it twice. Without a
        // matching effect there is no id to compare, so the line is printed with the stack count
        // and asset id left blank.
        const bool isInSummary =
            effect && std::any_of(view.sources.begin(), view.sources.end(), [&](const auto& source) {
                return source->StableId() == effect->source.stableId;
            });
        if (isInSummary) return;
        AppendLine(text,
                   engine::Format("其他GE贡献：{0} {1} · GE 层数 {2} · {3}", NameOf(definition.operation),
                                  definition.magnitude, effect ? std::to_string(effect->stackCount) : "",
                                  effect ? effect->assetId : ""));
        return;
    }
    // With technical details on, nothing is filtered: modifiers already covered by the summary are
    // printed too.
    AppendLine(text, engine::Format("聚合项：{0} {1}，优先级 {2}，来源 {3}，效果 {4}",
                                    NameOf(definition.operation), definition.magnitude, definition.priority,
                                    modifier.orderKey.ToString(), modifier.owner.ToString()));
    // The second line is drawn from the effect snapshot, so a modifier without one ends here.
    if (!effect) return;
    AppendLine(text,
               engine::Format("  效果规则 {0}；原来源实体 {1}；贡献槽 {2}；稳定来源 {3}；GE 层数 "
                              "{4}；输入 {5}；剩余时间 {6}",
                              effect->assetId, effect->source.entity.ToString(), effect->source.providerId,
                              effect->source.stableId.Text(), effect->stackCount, effect->magnitude,
                              effect->infinite ? "随来源生命周期" : ToText(effect->remaining)));
}

}  // namespace game
