/*
 * Writes a recommendation result as indented plain text and builds one-line summaries, some of
 * which the JSON export uses too. BuildStructuredDebugReport makes one ReportWriter and passes it
 * through the snapshot, profile, filter and candidate steps; each appends to the same text, so the
 * order of the calls is the layout, and Finish comes last. The summaries can also be called alone
 * and answer null with a fixed sentence. Rule totals come from BuildRuleScoreExportData, which the
 * report, the rule summary and the top rule share.
 */
#include "catalog/records/gene_data.h"
#include "engine/base/format.h"
#include "recommendation/debug_values.h"

namespace game {

using namespace recommendation;

namespace {

using Module = GeneRecommendationModule;
using Snapshot = GeneRecommendationSnapshot;
using Profile = GeneRecommendationBoardProfile;

// Turns line breaks into visible escapes, so that a value can't spill over its line: a, CR, LF, b
// becomes the six characters a\r\nb. Backslashes already in the text stay as they are.
std::string SanitizeDebugValue(std::string_view text) {
    std::string line;
    for (const char letter : text) {
        if (letter == '\r' || letter == '\n')
            line += letter == '\r' ? "\\r" : "\\n";
        else
            line += letter;
    }
    return line;
}

std::string JoinOr(const Names& parts, std::string_view separator, std::string_view fallback) {
    return parts.empty() ? std::string(fallback) : JoinParts(parts, separator);
}

// At most three names, then how many were left out: five names A to E give A/B/C/+2. The fourth
// slot is overwritten before the list is cut, since the count needs the full size.
std::string ConciseList(Names values) {
    constexpr std::size_t most = 3;
    if (values.size() > most) {
        values[most] = Format("+{0}", values.size() - most);
        values.resize(most + 1);
    }
    return JoinOr(values, "/", "None");
}

// Takes entries from the front and doesn't sort, so which ones are on top is up to the order of
// the scores passed in.
std::string TopEntries(const NamedFloats& scores, std::int32_t most) {
    Names parts;
    for (const auto& [name, score] : FirstOf(scores, most))
        parts.push_back(Format("{0}:{1:F1}", name, score));
    return JoinOr(parts, "/", "None");
}

// Sorts the finished texts, so the display name decides before the ID and the stack. The name is
// escaped here because List writes its items as they are.
Names CollectOwnedSkillNames(const Snapshot& snapshot) {
    Names names;
    for (const auto& skill : snapshot.OwnedSkills)
        names.push_back(Format("{0}<{1}>x{2}", SanitizeDebugValue(GetEntityDisplayName(skill.ID)), skill.ID,
                               skill.Stack));
    std::ranges::sort(names);
    return names;
}

// One value on each line, indented by so many blanks.
class ReportWriter {
public:
    // Call it last: it moves the text out of the writer. Trailing blanks and line breaks are cut
    // before that; for an empty text npos + 1 wraps to 0 and the erase does nothing.
    std::string Finish() {
        text_.erase(text_.find_last_not_of(" \t\n") + 1);
        return std::move(text_);
    }
    void Line(std::size_t indent, std::string_view line) { text_.append(indent, ' ').append(line) += '\n'; }
    // The type decides the form: text is escaped, whole numbers keep their digits, and what is
    // left is written as a float with two decimals, so 1.5 becomes 1.50. Lists and objects have no
    // branch here and need List, Items or Entry.
    void Values(std::size_t indent, const DebugValues& values) {
        for (const auto& [name, value] : values)
            Line(indent, name + "=" +
                             (value.IsText()      ? SanitizeDebugValue(value.AsText())
                              : value.IsBool()    ? ToText(value.AsBool())
                              : value.IsInteger() ? value.Digits()
                                                  : Format("{0:F2}", value.AsFloat())));
    }
    void Section(std::size_t indent, std::string_view title) {
        Line(indent, title);
        Line(indent + 2, "Exists=true");
    }
    // The key goes through Values as well, so it is escaped too. The values sit two deeper, under
    // the name after the dash: at indent 4, "- Reason=X" is followed by Count=3 at indent 6.
    void Entry(std::size_t indent, const std::string& name, JsonValue key, const DebugValues& values) {
        Values(indent, {{"- " + name, std::move(key)}});
        Values(indent + 2, values);
    }
    void List(std::size_t indent, std::string_view label, const Names& values) {
        Line(indent, Format("{0}=[{1}]", label, JoinParts(values, ", ")));
    }
    void Items(std::size_t indent, const std::string& label, const ItemCounts& counts) {
        Line(indent, label + (counts.size() == 0 ? "=[]" : ":"));
        for (const auto& [id, count] : counts)
            Entry(indent + 2, "ID", id, {{"Name", GetEntityDisplayName(id)}, {"Count", count}});
    }
    void Scores(const std::string& key, const std::string& value, const NamedFloats& scores) {
        if (scores.empty()) Line(4, "[]");
        for (const auto& [name, score] : scores) Entry(4, key, name, {{value, score}});
    }
    // Item is deduced from the function too, so valuesOf must be a plain function and not a
    // lambda. Index counts from 0, unlike Rank, which counts from 1.
    template <class Item>
    void Indexed(std::string_view title, const std::vector<Item>& items,
                 DebugValues (*valuesOf)(const Item&)) {
        Line(4, title);
        Values(6, {{"Count", items.size()}});
        for (std::size_t index = 0; index < items.size(); ++index) {
            Section(6, Format("- Index={0}", index));
            Values(8, valuesOf(items[index]));
        }
    }

private:
    std::string text_;
};

// Units appear only as counts and the weapon only with ID and name; the JSON export has the
// details.
void WriteSnapshot(ReportWriter& out, const GeneRecommendationResult& result) {
    const Snapshot& snapshot = result.Snapshot;
    out.Section(0, "Snapshot:");
    out.Values(2, CountValues(snapshot));
    out.Values(2, {{"CurrentWeaponID", snapshot.CurrentWeaponID},
                   {"CurrentWeaponName", snapshot.CurrentWeaponName}});
    out.Values(2, CoinValues(snapshot));
    out.Values(2, {{"BoardSummary", Module::BuildBoardStateSummary(&result)}});

    const GeneRecommendationOptions& options = snapshot.Options;
    out.Section(2, "Options:");
    out.Values(4, SwitchValues(options));
    out.List(4, "ExcludedGeneIds", Names(options.ExcludedGeneIds.begin(), options.ExcludedGeneIds.end()));
    out.Values(4, WeightValues(options));

    out.List(2, "OwnedTokens", SortedNames(snapshot.OwnedTokenTags));
    out.List(2, "OwnedSkills", CollectOwnedSkillNames(snapshot));
    out.List(2, "CurrentWeaponMechanisms", SortedNames(snapshot.CurrentWeaponSignals.Mechanisms));
    out.List(2, "CurrentWeaponPlaystyles", SortedNames(snapshot.CurrentWeaponSignals.Playstyles));
    out.Items(2, "OwnedItems", snapshot.OwnedItemCounts);
}

// Has no heading of its own: it writes at indent 2 and so continues the Snapshot section, which
// must be the last thing written before it.
void WriteProfile(ReportWriter& out, const Snapshot& snapshot) {
    const Profile profile = BuildBoardProfile(snapshot);
    const NamedFloats mechanisms = BuildNamedFloatExports(profile.MechanismWeights);
    out.Line(2, "MechanismWeights:");
    out.Scores("Mechanism", "Weight", mechanisms);
    // With no mechanism weights, demand is left out together with its heading.
    if (!mechanisms.empty()) {
        out.Line(2, "MechanismDemand:");
        out.Scores("Mechanism", "Demand", BuildNamedFloatExports(profile.MechanismDemand));
    }
    out.Line(2, "PlaystyleWeights:");
    out.Values(4, {{"CoinStateScore", profile.CoinScalingStateScore}});
    out.Values(4, {{"CurrentRealCoin", snapshot.CurrentRealCoin},
                   {"CurrentVirtualCoin", snapshot.CurrentVirtualCoin},
                   {"CurrentEffectiveCoin", snapshot.CurrentEffectiveCoin}});
    out.Scores("Playstyle", "Weight", BuildNamedFloatExports(profile.PlaystyleWeights));

    const OperationEconomyValues economy(snapshot, profile);
    out.Line(2, "OperationEconomy:");
    // Weights already holds the asset weights, which the constructor of OperationEconomyValues
    // appends to it.
    for (const DebugValues* values : {&economy.Headlines, &economy.Weights, &economy.VaultCounts,
                                      &economy.VaultCoverage, &economy.EvidenceCounts})
        out.Values(4, *values);
    out.Line(4, "RoleNeeds:");
    out.Values(6, economy.RoleNeeds);
}

void WriteFilter(ReportWriter& out, const GeneRecommendationResult& result) {
    const GeneRecommendationFilterSummary& filter = result.FilterSummary;
    out.Section(0, "Filter:");
    out.Values(2, CountValues(filter));
    out.Values(2, {{"Summary", Module::BuildFilterSummary(&result)}});
    out.Line(2, "ReasonStats:");
    if (filter.ReasonStats.empty()) out.Line(4, "[]");
    for (const auto& stat : SortedReasonStats(filter))
        out.Entry(4, "Reason", stat.Reason, {{"Count", stat.Count}});
    out.Line(2, "SampleFilteredGenes:");
    if (filter.SampleFilteredGenes.empty()) out.Line(4, "[]");
    for (const auto& gene : filter.SampleFilteredGenes) {
        out.Entry(4, "GeneID", gene.GeneID,
                  {{"GeneName", gene.GeneName.empty() ? GetEntityDisplayName(gene.GeneID) : gene.GeneName}});
        out.List(6, "Reasons", {gene.Reason});
    }
}

void WriteCandidate(ReportWriter& out, const Module::Candidate& candidate, int rank) {
    out.Section(2, Format("- Rank={0}", rank));
    out.Values(4, {{"GeneID", candidate.GeneID}, {"GeneName", ResolveGeneDisplayName(&candidate)}});
    out.Values(4, ScoreValues(candidate));
    out.List(4, "Tags",
             ConvertTagListToSortedNames(candidate.GeneData ? &candidate.GeneData->Tags : nullptr));
    out.Section(4, "Recipe:");
    out.Values(6, RecipeValues(candidate.Recipe));
    out.Items(6, "RequiredCounts", candidate.Recipe.RequiredCounts);
    out.Indexed("RuleScores:", Module::BuildRuleScoreExportData(&candidate, 0), RuleValues);
    out.Indexed("Reasons:", candidate.Reasons, ReasonValues);
}

}  // namespace

// Without a result it is just the heading and a status; a full report has no Status line.
std::string Module::BuildStructuredDebugReport(const Result* result, std::int32_t maxCandidateCount) {
    if (!result) return "[GeneRecommendationDebug]\nStatus=NullResult";
    ReportWriter out;
    out.Line(0, "[GeneRecommendationDebug]");
    WriteSnapshot(out, *result);
    WriteProfile(out, result->Snapshot);
    WriteFilter(out, *result);

    const auto shown = FirstOf(result->Candidates, maxCandidateCount);
    out.Line(0, "Candidates:");
    // Count is the number of candidates in the result, OutputCount the number written below; the
    // second is missing when none is written.
    out.Values(2, {{"Count", result->Candidates.size()}});
    if (!shown.empty()) out.Values(2, {{"OutputCount", shown.size()}});
    int rank = 0;
    for (const Candidate& candidate : shown) WriteCandidate(out, candidate, ++rank);
    return out.Finish();
}

std::string Module::BuildBoardStateSummary(const Result* result) {
    if (!result) return "无盘面摘要";
    const auto& snapshot = result->Snapshot;
    const Profile profile = BuildBoardProfile(snapshot);
    return Format(
        "Field={0}T/{1}G, Stored={2}T/{3}G, Coin={4}+{5}, Demand={6}, Mechanism={7}, Playstyle={8}, "
        "Economy={9}",
        profile.FieldTowerCount, profile.FieldGeneCount, profile.StoredTowerCount, profile.StoredGeneCount,
        snapshot.CurrentRealCoin, snapshot.CurrentVirtualCoin,
        TopEntries(BuildNamedFloatExports(profile.TagDemand), 3),
        TopEntries(BuildNamedFloatExports(profile.MechanismWeights), 2),
        TopEntries(BuildNamedFloatExports(profile.PlaystyleWeights), 2),
        OperationEconomy(snapshot, profile).BuildOperationEconomyBoardEvidenceSummary());
}

std::string Module::BuildFilterSummary(const Result* result) {
    if (!result) return "无过滤摘要";
    const auto& filter = result->FilterSummary;
    const auto stats = SortedReasonStats(filter);
    Names reasons;
    for (const auto& stat : FirstOf(stats, 3)) reasons.push_back(Format("{0}:{1}", stat.Reason, stat.Count));
    return Format("Total={0}, Passed={1}, Filtered={2}, MissingData={3}, Reasons={4}",
                  filter.TotalGeneIdCount, filter.PassedCount, filter.FilteredCount, filter.MissingDataCount,
                  JoinOr(reasons, "/", "None"));
}

// Coin is real, virtual and effective as the snapshot holds them. FieldItems and StoredItems are
// numbers of entries, not sums: two kinds with counts 3 and 4 show as 2.
std::string Module::BuildProjectStateSummary(const Result* result) {
    if (!result) return "无项目级状态摘要";
    const auto& snapshot = result->Snapshot;
    const AssetProfile assets = AssetProfile::Build(snapshot);
    return Format(
        "Weapon={0}, Token={1}, Skills={2}, Coin={3}+{4}/{5}, StoredFixedAsset={6}, "
        "OffshoreCovered={7}, FieldItems={8}, StoredItems={9}",
        snapshot.CurrentWeaponID.empty() ? "None" : snapshot.CurrentWeaponID,
        ConciseList(SortedNames(snapshot.OwnedTokenTags)), ConciseList(CollectOwnedSkillNames(snapshot)),
        snapshot.CurrentRealCoin, snapshot.CurrentVirtualCoin, snapshot.CurrentEffectiveCoin,
        assets.StoredFixedAssetCount, assets.OffshoreVaultCoveredFixedAssetCount,
        snapshot.FieldItemCounts.size(), snapshot.StoredItemCounts.size());
}

std::string Module::BuildCandidateModeSummary(const Result* result) {
    if (!result) return "无候选模式摘要";
    const Options& options = result->Snapshot.Options;
    return Format("Mode=StrategicProxy, Unlock={0}, Token={1}, Craft={2}, Storage={3}",
                  options.OnlyUnlockedGenes ? "UnlockedOnly" : "IgnoreUnlock",
                  options.OnlyTokenAvailableGenes ? "TokenVisibleOnly" : "IgnoreToken",
                  options.OnlyDirectCraftableGenes ? "DirectCraftOnly" : "AllCraftStages",
                  options.IncludeStoredUnits ? "IncludeStored" : "FieldOnly");
}

// The limit applies before reasons without a summary are dropped, so fewer can be shown: with a
// limit of 3 and the second one empty, two remain. No candidate and no remaining part give the
// same fallback.
std::string Module::BuildReasonSummary(const Candidate* candidate, std::int32_t maxReasonCount) {
    Names parts;
    if (candidate)
        for (const auto& reason : FirstOf(candidate->Reasons, maxReasonCount))
            if (!reason.Summary.empty())
                parts.push_back(Format("{0}:{1:F2}({2})", reason.RuleId, reason.Score, reason.Summary));
    return JoinOr(parts, " ; ", "无推荐理由");
}

// Sums the reasons for each rule. Scores 2, -5 and 1 for one rule give a total of -2, a count of 3
// and the summary of the -5, the largest in magnitude. Reasons without a rule ID share the group
// UnknownRule.
std::vector<GeneRecommendationDebugRuleScoreExport> Module::BuildRuleScoreExportData(
    const Candidate* candidate, std::int32_t maxRuleCount) {
    using Total = GeneRecommendationDebugRuleScoreExport;
    if (!candidate) return {};
    std::vector<Total> totals;
    std::map<std::string, float> largest;
    for (const auto& reason : candidate->Reasons) {
        const std::string id = reason.RuleId.empty() ? "UnknownRule" : reason.RuleId;
        // Starts below any magnitude, so that a reason with score 0 can still give its summary.
        const auto [magnitude, isNew] = largest.emplace(id, -1.0f);
        if (isNew) totals.push_back({id});
        // Looked up again for each reason, because a push_back may have moved the totals.
        Total& total = *std::ranges::find(totals, id, &Total::RuleId);
        ++total.ContributionCount;
        total.TotalScore += reason.Score;
        // Comes after the count and the sum, so a reason without a summary still adds to both. On
        // a tie the earlier summary stays.
        if (reason.Summary.empty() || std::abs(reason.Score) <= magnitude->second) continue;
        total.TopSummary = reason.Summary;
        magnitude->second = std::abs(reason.Score);
    }
    // Largest magnitude first, then plus before minus, then more contributions, then the ID, so
    // equal totals have a fixed order: 3, -3 and 5 become 5, 3, -3.
    std::ranges::sort(totals, {}, [](const Total& total) {
        return std::tuple(-std::abs(total.TotalScore), -total.TotalScore, -total.ContributionCount,
                          std::string_view(total.RuleId));
    });
    totals.resize(FirstOf(totals, maxRuleCount).size());
    return totals;
}

// The number after x is how many reasons were summed, not a factor still to apply: A:-2.00x3 is a
// total of -2.
std::string Module::BuildRuleScoreSummary(const Candidate* candidate, std::int32_t maxRuleCount) {
    Names parts;
    for (const auto& total : BuildRuleScoreExportData(candidate, maxRuleCount))
        parts.push_back(Format("{0}:{1:F2}x{2}{3}", total.RuleId, total.TotalScore, total.ContributionCount,
                               total.TopSummary.empty() ? "" : "(" + total.TopSummary + ")"));
    return JoinOr(parts, " ; ", "无规则汇总");
}

// Can be a rule that lowers the score, since magnitude decides. Empty without a candidate or
// reasons.
std::string Module::BuildTopRuleId(const Candidate* candidate) {
    const auto totals = BuildRuleScoreExportData(candidate, 1);
    return totals.empty() ? "" : totals.front().RuleId;
}

}  // namespace game
