/*
 * Computes a whole-number attribute from its base and modifiers in exact fractions. Evaluate
 * collects the modifiers into sums, combines them in one formula, applies the limits of the
 * sources and then of the definition, and turns the fraction into an integer as its last step.
 * Callers supply modifiers in ascending key order, because ties between overrides are settled by
 * position. On request it also writes the steps down as text.
 */
#include "combat/ability_system/attributes/integer_aggregation.h"

#include "combat/ability_system/attributes/attribute_debug.h"
#include "combat/ability_system/values/exact_ratio.h"
#include "engine/base/format.h"

#include <algorithm>
#include <limits>
#include <optional>

namespace game {
namespace {

using engine::Format;
using Operation = AttributeModifierOperation;
using Ratio = GameplayExactRatio;

// Additive sums start at Ratio's default and the product at one, so an operation that doesn't
// occur leaves the formula unchanged. Limits and override are optional because zero is a valid
// value for them.
struct ExactSums {
    Ratio flatAdd;
    Ratio percentAdd;
    Ratio multiply = Ratio::One();
    Ratio baseAdd;
    Ratio basePercentAdd;
    std::optional<Ratio> minimum;
    std::optional<Ratio> maximum;
    std::optional<Ratio> override;
    // The lowest priority is the starting point, and the comparison in Add lets equals pass, so an
    // override of that very priority counts here, unlike in the float attributes.
    std::int32_t overridePriority = std::numeric_limits<std::int32_t>::min();
    GameplayModifierOrderKey overrideKey;

    void Add(const GameplayIntegerModifier& modifier) {
        const Ratio value = Ratio::From(modifier.value);
        switch (modifier.operation) {
            case Operation::FlatAdd: flatAdd = flatAdd + value; break;
            case Operation::PercentAdd: percentAdd = percentAdd + value; break;
            case Operation::Multiply: multiply = multiply * value; break;
            case Operation::BaseValueAdd: baseAdd = baseAdd + value; break;
            case Operation::BasePercentAdd: basePercentAdd = basePercentAdd + value; break;
            case Operation::ClampMinimum:
                // Several limits combine to the tightest: lower limits of 10 and 30 leave 30,
                // upper limits of 80 and 50 leave 50.
                if (!minimum || value.CompareTo(*minimum) > 0) minimum = value;
                break;
            case Operation::ClampMaximum:
                if (!maximum || value.CompareTo(*maximum) < 0) maximum = value;
                break;
            case Operation::Override:
                // Among equals the last one, which has the greatest key.
                if (modifier.priority < overridePriority) break;
                override = value;
                overridePriority = modifier.priority;
                overrideKey = modifier.key;
                break;
            case Operation::TotalPercentAdd: break;
        }
    }
};

Ratio Clamp(const Ratio& value, const std::optional<Ratio>& minimum, const std::optional<Ratio>& maximum) {
    // Raises before it lowers, so with crossed limits the upper one wins: 6 with a minimum of 50
    // and a maximum of 40 gives 40.
    const Ratio& raised = minimum && value.CompareTo(*minimum) < 0 ? *minimum : value;
    return maximum && raised.CompareTo(*maximum) > 0 ? *maximum : raised;
}

std::string Text(const std::optional<Ratio>& value) {
    return value ? value->ToString() : "无";
}

}  // namespace

std::int64_t GameplayIntegerAggregation::Evaluate(std::int64_t baseValue,
                                                  std::span<const GameplayIntegerModifier> modifiers,
                                                  std::int64_t minimum, std::int64_t maximum,
                                                  GameplayIntegerRounding rounding,
                                                  GameplayIntegerAttributeDebugSnapshot* debug) {
    // Base and limits are whole numbers, so without modifiers there is nothing to round and the
    // fractions can be skipped.
    if (modifiers.empty()) {
        const std::int64_t result = std::min(std::max(baseValue, minimum), maximum);
        if (debug)
            debug->steps.push_back(Format("整数基础值{0}，定义限幅[{1},{2}]→{3}，无需分数取整", baseValue,
                                          minimum, maximum, result));
        return result;
    }

    ExactSums sums;
    for (const GameplayIntegerModifier& modifier : modifiers) sums.Add(modifier);
    const Ratio base = Ratio(baseValue) + sums.baseAdd;
    // Base 100 with +20, base percentage 0.5, flat 10 and percentage 0.25 gives (120 + 10 + 60) ×
    // 1.25 = 237.5. Rounding parts on the way could lose units: 1 with two halves is 2, but 1 if
    // each half is cut first.
    const Ratio sum =
        (base + sums.flatAdd + base * sums.basePercentAdd) * (Ratio::One() + sums.percentAdd) * sums.multiply;
    // An override replaces the sum and skips the limits of the sources, but not those of the
    // definition below.
    const Ratio bounded = sums.override ? *sums.override : Clamp(sum, sums.minimum, sums.maximum);
    // Clamping comes before rounding, so the fraction is within the 64-bit limits when it is
    // converted. As both limits are whole, rounding to a neighbouring integer can't leave the
    // range.
    const Ratio exact = Clamp(bounded, Ratio(minimum), Ratio(maximum));
    const std::int64_t result = exact.Round(rounding);

    if (debug) {
        debug->modifiers.insert(debug->modifiers.end(), modifiers.begin(), modifiers.end());
        debug->overrideKey = sums.overrideKey;
        const std::string baseText = base.ToString();
        auto& steps = debug->steps;
        steps.push_back(Format("有效基础={0}+{1}={2}", baseValue, sums.baseAdd.ToString(), baseText));
        steps.push_back(Format("({0}+{1}+{2}×{3})×(1+{4})×{5}={6}", baseText, sums.flatAdd.ToString(),
                               baseText, sums.basePercentAdd.ToString(), sums.percentAdd.ToString(),
                               sums.multiply.ToString(), sum.ToString()));
        steps.push_back("来源下限=" + Text(sums.minimum) + "，上限=" + Text(sums.maximum) +
                        "，覆盖=" + Text(sums.override));
        steps.push_back(Format("定义限幅[{0},{1}]→{2}，{3}→{4}", minimum, maximum, exact.ToString(),
                               NameOf(rounding), result));
    }
    return result;
}

}  // namespace game
