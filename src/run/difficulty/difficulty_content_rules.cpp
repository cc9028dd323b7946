/*
 * Checks the loaded difficulty records and gathers what is wrong as texts. The path runs from a
 * forced reload of the profile through its tiers and then its custom modifiers, and both end in
 * the same check of one modifier with one list of values. There the raw values are joined with the
 * modifier's types, parsed, and, where they are formulas, tried wave by wave. Faults are collected
 * instead of thrown, so one bad record doesn't hide the next.
 */
#include "run/difficulty/difficulty_content_rules.h"

#include "core/tables/table_row_parser.h"
#include "engine/base/format.h"
#include "engine/base/text.h"
#include "run/difficulty/difficulty_parameters.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/difficulty/wave_expression_evaluator.h"

namespace game {
namespace {

// Its values come in groups with a wave limit in each, so they skip the general search for
// formulas.
constexpr std::string_view kReplacement = "New_Enemy";
// A plain number is no formula, and would be refused in every wave.
constexpr std::string_view kHealthByWave = "Enemy_HP_Add";

// Made for a single Run, which moves the gathered faults out.
class DifficultyContentCheck {
public:
    explicit DifficultyContentCheck(const DifficultyProfile& profile) : profile_(profile) {}

    std::vector<std::string> Run() {
        // Only a tier's own entries are looked at; those it takes over from lower tiers are
        // checked where they stand.
        for (const DifficultyLinearTierDefinition& tier : profile_.LinearTiers())
            for (const DifficultyTierModifierDefinition& entry : tier.Modifiers)
                CheckValues(Format("tier {0}", tier.TierIndex), entry.ModifierId, entry.ParamValues);
        for (const CustomDifficultyModifierDefinition& custom : profile_.CustomModifiers())
            CheckCustom(custom);
        return std::move(faults_);
    }

private:
    void Report(const std::string& where, const std::string& fault) {
        faults_.push_back(Format("SO/Difficulty: {0}: {1}", where, fault));
    }

    void CheckCustom(const CustomDifficultyModifierDefinition& custom) {
        const std::string where = "Custom/" + custom.SelectionKey;
        // Empty parts are dropped here just as in GetLevelValue, so both count the same levels:
        // "5;;10" has two.
        const auto levels = Split(custom.ParamValues, ";", EmptyParts::Drop).size();
        if (levels != static_cast<std::size_t>(custom.MaxLevel))
            Report(where, Format("{0} levels, but values for {1}", custom.MaxLevel, levels));
        // Runs even when the counts differ. With MaxLevel 3 and "5;10" the levels get 5, 10 and
        // 10, so a fault in the last entry is reported twice.
        for (std::int32_t level = 1; level <= custom.MaxLevel; ++level)
            CheckValues(where, custom.ModifierId, custom.GetParamValues(level));
    }

    void CheckValues(const std::string& where, const std::string& modifierId, const std::string& rawValues) {
        const DifficultyModifierDefinition* modifier = profile_.GetModifier(modifierId);
        if (!modifier) return Report(where, "there is no modifier '" + modifierId + "'");
        // For example "string;float" with "Archer,20" becomes "string,Archer;float,20".
        const std::string typed =
            DifficultyParameterUtility::BuildTypedParamValues(modifier->ParamTypes, rawValues);
        std::vector<TableValue> values;
        try {
            values = TableRowParser::ParseMechData(typed);
        } catch (const Error&) {
            return Report(where, "\"" + typed + "\" can't be read");
        }
        // This doesn't end the check: the values are still tried as formulas below.
        for (const TableValue& value : values)
            if (!value.HasValue()) Report(where, "\"" + typed + "\" names an unknown type");
        if (modifierId == kReplacement) return CheckReplacement(where, values);
        // Elsewhere only a text with "=" counts as a formula, so "20" or "Archer" passes untried.
        for (const TableValue& value : values)
            if (const std::string text = value.ToText();
                modifierId == kHealthByWave || text.find('=') != text.npos)
                CheckInEachWave(where, text, &WaveExpressionEvaluator::TryEvaluateFloat);
    }

    // Who is replaced, by whom, how many percent, and the most in a wave: a whole number, or "/".
    void CheckReplacement(const std::string& where, const std::vector<TableValue>& values) {
        constexpr std::size_t kRule = 4;
        // Zero is a multiple of four as well, so an empty list needs its own test.
        if (values.empty() || values.size() % kRule != 0)
            return Report(where, std::string(kReplacement) + " wants four values for each rule");
        // The limit is the last of each four: with eight values, those at 3 and 7.
        for (std::size_t most = kRule - 1; most < values.size(); most += kRule)
            CheckInEachWave(where, values[most].ToText(), &WaveExpressionEvaluator::TryEvaluateInteger);
    }

    // The evaluator passed in decides whether Value is a float or a whole number. A formula is
    // reported once at most, for the first wave that refuses it.
    template <class Value>
    void CheckInEachWave(const std::string& where, const std::string& formula,
                         bool (*evaluate)(std::string_view, std::int32_t, Value&, std::string&)) {
        constexpr std::int32_t kRounds = 100;
        // Evaluators count waves from 0 and the report from 1, so a failure in round 0 reads "wave
        // 1".
        for (std::int32_t round = 0; round < kRounds; ++round) {
            Value value{};
            std::string error;
            if (evaluate(formula, round, value, error)) continue;
            return Report(where, Format("\"{0}\" in wave {1}: {2}", formula, round + 1, error));
        }
    }

    // A reference only: the caller has to hold the profile until Run returns.
    const DifficultyProfile& profile_;
    std::vector<std::string> faults_;
};

}  // namespace

// The reload makes it judge the content as it is now, and also replaces the profile that later
// callers get from the cache.
std::vector<std::string> CheckDifficultyContent() {
    const std::shared_ptr<const DifficultyProfile> profile = DifficultyProfile::LoadRuntimeProfile(true);
    if (!profile)
        return {"SO/Difficulty: there are neither modifiers nor tiers, so no saved run could be read"};
    return DifficultyContentCheck(*profile).Run();
}

}  // namespace game
