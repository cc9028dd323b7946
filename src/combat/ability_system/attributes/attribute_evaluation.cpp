/*
 * Works out the value of a float attribute from its base, its chain of modifiers and the rules in
 * the catalog, without storing anything. The public queries each pack their special wish into a
 * Question and pass it to one private Evaluate. That gathers the chain into Sums, applies the
 * formula, then the clamps, a winning override, the attribute's range and the unit's limits. With
 * a debug snapshot in the Question, the same run also records its modifiers and steps, so the
 * explanation comes from the numbers really used.
 */
#include "combat/ability_system/attributes/attribute_set.h"
#include "engine/base/format.h"

#include <algorithm>

namespace game {

using engine::Format;
using Operation = AttributeModifierOperation;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
// An override of this priority never takes effect.
constexpr std::int32_t kNoPriority = std::numeric_limits<std::int32_t>::min();

// What one walk over a chain gathers. Each field starts at the value that changes nothing for its
// operation: 0 for sums, 1 for the product, infinities for the clamps. Of several minimums the
// highest counts, of several maximums the lowest.
struct AttributeSet::Sums {
    float flatAdd = 0;
    float percentAdd = 0;
    float multiply = 1;
    float minimum = -kInfinity;
    float maximum = kInfinity;
    float baseAdd = 0;
    float basePercentAdd = 0;
    float totalPercentAdd = 0;

    float overrideMagnitude = 0;
    std::int32_t overridePriority = kNoPriority;
    GameplayModifierOrderKey overrideKey;
    std::int64_t overrideSequence = std::numeric_limits<std::int64_t>::min();

    bool HasOverride() const { return overridePriority > kNoPriority; }
    void Add(const AttributeModifierDefinition& modifier, const GameplayModifierOrderKey& key,
             std::int64_t sequence);
    void AddOverride(const AttributeModifierDefinition& modifier, const GameplayModifierOrderKey& key,
                     std::int64_t sequence);
};

bool AttributeSet::Question::Excludes(EffectHandle owner) const {
    // Without the validity check, the default handle of a Question that excludes nothing would
    // match modifiers whose owner is that same handle.
    if (excludedEffect.IsValid() && owner == excludedEffect) return true;
    return std::find(excludedEffects.begin(), excludedEffects.end(), owner) != excludedEffects.end();
}

bool AttributeSet::WinsOverride(const GameplayModifierOrderKey& candidate, std::int64_t candidateSequence,
                                const GameplayModifierOrderKey& current, std::int64_t currentSequence) {
    // A stable key beats any unstable one, even a later one: stable with sequence 3 wins over
    // unstable with sequence 9. Between two stable keys the greater wins, and on a tie the current
    // one stays.
    if (candidate.IsStable()) return !current.IsStable() || candidate > current;
    return !current.IsStable() && candidateSequence > currentSequence;
}

void AttributeSet::Sums::Add(const AttributeModifierDefinition& modifier, const GameplayModifierOrderKey& key,
                             std::int64_t sequence) {
    const float magnitude = modifier.magnitude;
    switch (modifier.operation) {
        case Operation::FlatAdd: flatAdd += magnitude; break;
        case Operation::PercentAdd: percentAdd += magnitude; break;
        case Operation::Multiply: multiply *= magnitude; break;
        case Operation::ClampMinimum: minimum = std::max(minimum, magnitude); break;
        case Operation::ClampMaximum: maximum = std::min(maximum, magnitude); break;
        case Operation::BaseValueAdd: baseAdd += magnitude; break;
        case Operation::BasePercentAdd: basePercentAdd += magnitude; break;
        case Operation::TotalPercentAdd: totalPercentAdd += magnitude; break;
        case Operation::Override: AddOverride(modifier, key, sequence); break;
    }
}

void AttributeSet::Sums::AddOverride(const AttributeModifierDefinition& modifier,
                                     const GameplayModifierOrderKey& key, std::int64_t sequence) {
    // Priority decides first, and keys and sequences only break ties. With priority 5 in place, a
    // 3 is dropped, an 8 replaces it whatever its key, and another 5 has to win by WinsOverride.
    if (modifier.priority < overridePriority) return;
    if (modifier.priority == overridePriority && !WinsOverride(key, sequence, overrideKey, overrideSequence))
        return;
    overrideMagnitude = modifier.magnitude;
    overridePriority = modifier.priority;
    overrideKey = key;
    overrideSequence = sequence;
}

AttributeSet::Sums AttributeSet::SumModifiers(const Attribute& attribute, const Question& question) const {
    Sums sums;
    for (std::int32_t i = attribute.firstModifier; i >= 0;) {
        const ModifierSlot& slot = modifiers_[i];
        // Step on before the exclusion test, or `continue` would visit the same slot forever.
        i = slot.nextByAttribute;
        if (question.Excludes(slot.owner)) continue;
        if (question.debug)
            question.debug->modifiers.push_back({slot.owner, slot.definition, slot.sequence, slot.orderKey});
        sums.Add(slot.definition, slot.orderKey, slot.sequence);
    }
    return sums;
}

// The values on the way to the result, as the steps of a debug snapshot show them.
struct AttributeSet::Terms {
    float plainBase;
    float base;
    float flat;
    float basePercent;
    float totalFactor;
    bool dividesBase;
};

// Single precision in exactly this order: the last bit is part of the result.
float AttributeSet::Evaluate(GameplayAttributeId id, const Question& question) const {
    // At throws for an id out of range, before the id is used as an index into the limits below.
    const Attribute& attribute = At(id);
    const GameplayAttributeDefinition& rules = catalog_->Get(id);
    const Sums sums = SumModifiers(attribute, question);

    // A base given by the question is used as it is, without being moved into the attribute's
    // range.
    const float plainBase = question.baseOverride.value_or(attribute.base);
    const float base = plainBase + sums.baseAdd;
    const float flat = sums.flatAdd + question.flatAdd;
    const float basePercent = sums.basePercentAdd + question.basePercentAdd;
    // Both percentages are added, not multiplied: 0.2 and 0.3 give a factor of 1.5. The rules'
    // minimum keeps large reductions in check: with a minimum of 0.1, a sum of −1.5 gives 0.1 and
    // not −0.5.
    const float percentFactor = sums.totalPercentAdd + (sums.percentAdd + 1);
    const float totalFactor = std::max(percentFactor, rules.minimumPercentFactor);
    // The divisor 1 - basePercent is at least 1 here, so it cannot reach zero. A basePercent of −1
    // turns a base of 100 into 50, where the plain formula would give 0.
    const bool dividesBase = basePercent <= 0 && rules.negativeBasePercentUsesReciprocal;

    float value;
    if (rules.percentAffectsBaseOnly) {
        // All percentages form one factor on the base, and the reciprocal rule plays no part. Base
        // 100, flat 20 and +50 % give 20 + 150 = 170; the other branch gives 1.5 × 120 = 180 for a
        // percentAdd of 0.5.
        value = flat + base * std::max(percentFactor + basePercent, rules.minimumPercentFactor);
    } else {
        const float scaledBase = dividesBase ? base / (1 - basePercent) : (basePercent + 1) * base;
        value = totalFactor * (flat + scaledBase);
    }
    value = sums.multiply * value;
    // The maximum is applied last and so wins when the two cross: a minimum of 50 and a maximum of
    // 30 turn 10 into 30.
    value = std::min(std::max(value, sums.minimum), sums.maximum);
    // An override discards everything computed so far, the clamp modifiers included, but still
    // obeys the attribute's own range: 150 in a range of 0 to 100 becomes 100.
    if (sums.HasOverride()) value = sums.overrideMagnitude;
    value = std::min(std::max(value, rules.minimum), rules.maximum);

    // Described before the unit's limits apply, so the last step written here shows the value
    // within the attribute's range. Apply gets the same snapshot afterwards.
    if (question.debug)
        Describe(*question.debug, rules, sums, {plainBase, base, flat, basePercent, totalFactor, dividesBase},
                 value);
    // Empty until limits are first set. From then on there is an entry for each id, and the
    // default ones limit nothing.
    if (finalLimits_.empty()) return value;
    return finalLimits_[static_cast<std::size_t>(id.value)].Apply(value, question.debug);
}

void AttributeSet::Describe(GameplayAttributeDebugSnapshot& debug, const GameplayAttributeDefinition& rules,
                            const Sums& sums, const Terms& terms, float value) {
    // The texts spell out the formulas of Evaluate by hand, so a change to the arithmetic there
    // has to be repeated here.
    auto& steps = debug.steps;
    steps.push_back(Format("有效基础 = {0} + 基础加值 {1} = {2}", terms.plainBase, sums.baseAdd, terms.base));
    if (rules.percentAffectsBaseOnly)
        steps.push_back(
            Format("(有效基础 {0} × max(1 + 基础百分比 {1} + 总百分比 {2} + 策略百分比 {3}, {4}) + "
                   "固定加值 {5}) × 乘法 {6}",
                   terms.base, terms.basePercent, sums.percentAdd, sums.totalPercentAdd,
                   rules.minimumPercentFactor, terms.flat, sums.multiply));
    else
        steps.push_back(
            Format(terms.dividesBase
                       ? "(有效基础 {0} ÷ (1 - 基础百分比 {1}) + 固定加值 {2}) × 总百分比系数 {3} × 乘法 {4}"
                       : "(有效基础 {0} × (1 + 基础百分比 {1}) + 固定加值 {2}) × 总百分比系数 {3} × 乘法 {4}",
                   terms.base, terms.basePercent, terms.flat, terms.totalFactor, sums.multiply));
    // Without clamp modifiers these two show as infinities.
    steps.push_back(Format("先下限 {0}，再上限 {1}", sums.minimum, sums.maximum));

    if (!sums.HasOverride())
        steps.emplace_back("无生效覆盖；优先级 int.MinValue 的覆盖不生效（当前聚合规则）");
    else if (sums.overrideKey.IsStable())
        steps.push_back(Format("覆盖 {0}，优先级 {1}，稳定键 {2}；同优先级取稳定键最大项",
                               sums.overrideMagnitude, sums.overridePriority, sums.overrideKey.ToString()));
    else
        steps.push_back(Format("覆盖 {0}，优先级 {1}，序号 {2}；该来源未声明稳定键，取最新施加序号",
                               sums.overrideMagnitude, sums.overridePriority, sums.overrideSequence));
    steps.push_back(Format("定义限幅 [{0}, {1}] → {2}", rules.minimum, rules.maximum, value));
    // An override of the ignored priority still leaves its sequence and key in the sums, so
    // HasOverride must be asked before either is shown.
    debug.overrideSequence = sums.HasOverride() ? sums.overrideSequence : 0;
    debug.overrideOrderKey = sums.HasOverride() ? sums.overrideKey : GameplayModifierOrderKey();
}

float AttributeSet::Evaluate(GameplayAttributeId attribute, GameplayAttributeDebugSnapshot* debug) const {
    // Computes afresh from the stored base and modifiers, so it also sees changes that wait for a
    // flush. A snapshot gets only its modifiers, steps and override fields, and they are appended:
    // pass an empty one.
    return Evaluate(attribute, Question{.debug = debug});
}

float AttributeSet::ClampFinalValue(GameplayAttributeId attribute, float value) const {
    // Called only for its range check, before the id becomes an index.
    At(attribute);
    const GameplayAttributeDefinition& rules = catalog_->Get(attribute);
    value = std::min(std::max(value, rules.minimum), rules.maximum);
    return finalLimits_.empty() ? value
                                : finalLimits_[static_cast<std::size_t>(attribute.value)].Apply(value);
}

float AttributeSet::GetCurrentValueWithBase(GameplayAttributeId attribute, float baseValue) const {
    At(attribute);
    // Unlike SetBaseValue, this does not move the base into the range first. With a maximum of 100
    // and a percentAdd of −0.5, a base of 150 is taken as 75, while storing it would lead to 50.
    if (!std::isfinite(baseValue)) engine::ThrowOutOfRange("baseValue");
    return Evaluate(attribute, Question{.baseOverride = baseValue});
}

float AttributeSet::GetCurrentValueForShot(GameplayAttributeId attribute, float flatAdd,
                                           float basePercentAdd) const {
    // The extras join the sums of their own kind: a flatAdd of 5 beside modifiers worth 10 counts
    // as 15, and goes through the same factors and clamps.
    return Evaluate(attribute, Question{.flatAdd = flatAdd, .basePercentAdd = basePercentAdd});
}

float AttributeSet::GetCurrentValueWithCandidate(GameplayAttributeId attribute, EffectHandle excludedEffect,
                                                 float basePercentAdd) const {
    // Leaves one effect out and puts the candidate's percentage in, which shows the result of
    // replacing the one by the other.
    return Evaluate(attribute, Question{.excludedEffect = excludedEffect, .basePercentAdd = basePercentAdd});
}

float AttributeSet::GetCurrentValueWithoutEffect(GameplayAttributeId attribute,
                                                 EffectHandle excludedEffect) const {
    return Evaluate(attribute, Question{.excludedEffect = excludedEffect});
}

float AttributeSet::GetCurrentValueWithoutEffects(GameplayAttributeId attribute,
                                                  std::span<const EffectHandle> excludedEffects) const {
    return Evaluate(attribute, Question{.excludedEffects = excludedEffects});
}

float AttributeSet::GetModifierTotal(GameplayAttributeId attribute,
                                     AttributeModifierOperation operation) const {
    // A plain sum for every operation, Multiply included: factors 2 and 3 give 5 here, while the
    // evaluation multiplies by 6.
    float total = 0;
    for (std::int32_t i = At(attribute).firstModifier; i >= 0; i = modifiers_[i].nextByAttribute)
        if (modifiers_[i].definition.operation == operation) total += modifiers_[i].definition.magnitude;
    return total;
}

GameplayAttributeDebugSnapshot AttributeSet::CaptureDebug(GameplayAttributeId attribute,
                                                          std::optional<float> baseOverride) const {
    // Inside a transaction or flush the committed version would not belong to the base and
    // modifiers copied below.
    if (!IsCommitted()) engine::ThrowInvalidOperation("属性尚未提交，不能混合采集有效值与来源。");
    GameplayAttributeDebugSnapshot snapshot;
    snapshot.id = attribute;
    snapshot.definition = catalog_->Get(attribute);
    snapshot.baseValue = baseOverride.value_or(GetBaseValue(attribute));
    snapshot.version = committedVersion_;
    // Evaluated anew instead of read from the stored value, because this is the run that fills in
    // modifiers and steps, and because `baseOverride` may ask for another base.
    snapshot.currentValue = Evaluate(attribute, Question{.debug = &snapshot, .baseOverride = baseOverride});
    return snapshot;
}

}  // namespace game
