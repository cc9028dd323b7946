/*
 * Turns a recommendation result into a tree of JSON values and, on request, into JSON text.
 * BuildStructuredDebugExportData is the root: it takes the summaries from the module, then hands
 * the snapshot, the filter and the leading candidates to builders that work down to single units,
 * skills, reasons and rules. The builders join flat lists of named values, many shared with the
 * text report, and wrap nested data with ArrayOf. Nothing is kept between calls and the result is
 * only read.
 */
#include "catalog/records/gene_data.h"
#include "recommendation/debug_values.h"

namespace game {

using namespace recommendation;

namespace {

using Module = GeneRecommendationModule;

// Tools rely on the members' names and order: raise it with any change to them.
constexpr std::int32_t kSchemaVersion = 1;

// Keeps the order of both sides and doesn't merge equal names, so the order of the operands is the
// order of the members in the export. The left side is taken by value, so that a chain of
// temporaries extends one list and doesn't copy it at each step.
DebugValues operator+(DebugValues first, const DebugValues& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Calls the exporter once for each item, from first to last, which the rank counter in
// BuildCandidateExports needs. Without an exporter the items go in as they are. An empty list
// gives an empty array, not a null.
template <class List, class Export = std::identity>
JsonValue ArrayOf(const List& items, Export exportItem = {}) {
    JsonValue::Array array;
    for (const auto& item : items) array.emplace_back(exportItem(item));
    return array;
}

// Makes each pair an object with Name and Value, so that the order survives and a name is data,
// not a member of the schema.
template <class List>
JsonValue NamedValues(const List& values) {
    return ArrayOf(values, [](const auto& entry) {
        const auto& [name, value] = entry;
        return DebugValues{{"Name", name}, {"Value", value}};
    });
}

DebugValues Identity(const std::string& id) {
    return {{"Id", id}, {"Name", GetEntityDisplayName(id)}};
}

DebugValues SignalValues(const RecommendationSignals& signals) {
    return {{"MechanismSignals", ArrayOf(SortedNames(signals.Mechanisms))},
            {"PlaystyleSignals", ArrayOf(SortedNames(signals.Playstyles))}};
}

JsonValue BuildItemCountExports(const ItemCounts& counts) {
    return ArrayOf(counts, [](const auto& item) {
        return Identity(item.first) + DebugValues{{"Count", item.second}};
    });
}

DebugValues BuildSkillExport(const GeneRecommendationSkillSnapshot& skill) {
    return Identity(skill.ID) +
           DebugValues{{"Stack", skill.Stack},
                       {"SkillType", EnumName(skill.SkillType)},
                       {"RequiredTags", ArrayOf(ConvertTagListToSortedNames(&skill.RequiredTags))}} +
           SignalValues(skill.Signals);
}

// Taken by value because the sort must not reorder the snapshot that the caller still holds.
JsonValue BuildOwnedSkillExports(std::vector<GeneRecommendationSkillSnapshot> skills) {
    std::ranges::sort(skills, {}, &GeneRecommendationSkillSnapshot::ID);
    return ArrayOf(skills, BuildSkillExport);
}

DebugValues BuildUnitExport(const GeneRecommendationUnitSnapshot& unit) {
    const DebugValues state = {{"IsTower", unit.IsTower},
                               {"IsStored", unit.IsStored},
                               {"IsMortgaged", unit.IsMortgaged},
                               {"WasWarpPortalDestroyed", unit.WasWarpPortalDestroyed},
                               {"Weight", unit.Weight},
                               {"HpRatio", unit.HpRatio},
                               {"Atk", unit.Atk},
                               {"AttackSpeed", unit.AttackSpeed},
                               {"AttackRange", unit.AttackRange},
                               {"BulletNum", unit.BulletNum},
                               {"FixedAssetCoinValue", unit.FixedAssetCoinValue}};
    const DebugValues kind = {{"Rarity", EnumName(unit.Rarity)},
                              {"Tags", ArrayOf(ConvertTagListToSortedNames(&unit.Tags))}};
    return Identity(unit.ID) + state + kind + SignalValues(unit.Signals());
}

JsonValue BuildUnitExports(const std::vector<GeneRecommendationUnitSnapshot>& units) {
    return ArrayOf(units, BuildUnitExport);
}

DebugValues BuildOptionsExport(const GeneRecommendationOptions& options) {
    return SwitchValues(options) + DebugValues{{"ExcludedGeneIds", ArrayOf(options.ExcludedGeneIds)}} +
           WeightValues(options);
}

// The vault's coverage joins the weights under Metrics, and its counts join the evidence under
// Counts, so the vault has no list of its own.
DebugValues BuildOperationEconomyExport(const OperationEconomyValues& economy) {
    return economy.Headlines +
           DebugValues{{"Metrics", NamedValues(economy.Weights + economy.VaultCoverage)},
                       {"Counts", NamedValues(economy.EvidenceCounts + economy.VaultCounts)},
                       {"RoleNeeds", NamedValues(economy.RoleNeeds)}};
}

// Works the board profile out again, so the weights and demands shown follow from the same
// snapshot as the units beside them. Mechanism demand is written even when there are no mechanism
// weights, where the text report leaves it out.
DebugValues BuildSnapshotExport(const GeneRecommendationSnapshot& snapshot) {
    const auto profile = BuildBoardProfile(snapshot);
    const DebugValues weapon = {{"CurrentWeaponId", snapshot.CurrentWeaponID},
                                {"CurrentWeaponName", snapshot.CurrentWeaponName},
                                {"CurrentWeaponAttackSpeed", snapshot.CurrentWeaponAttackSpeed},
                                {"CurrentWeaponRange", snapshot.CurrentWeaponRange},
                                {"CurrentWeaponDamage", snapshot.CurrentWeaponDamage}};
    const DebugValues lists = {
        {"Options", BuildOptionsExport(snapshot.Options)},
        {"OwnedTokens", ArrayOf(SortedNames(snapshot.OwnedTokenTags))},
        {"OwnedSkills", BuildOwnedSkillExports(snapshot.OwnedSkills)},
        {"CurrentWeaponMechanisms", ArrayOf(SortedNames(snapshot.CurrentWeaponSignals.Mechanisms))},
        {"CurrentWeaponPlaystyles", ArrayOf(SortedNames(snapshot.CurrentWeaponSignals.Playstyles))},
        {"OwnedItems", BuildItemCountExports(snapshot.OwnedItemCounts)},
        {"FieldTowers", BuildUnitExports(snapshot.FieldTowers)},
        {"FieldGenes", BuildUnitExports(snapshot.FieldGenes)},
        {"StoredTowers", BuildUnitExports(snapshot.StoredTowers)},
        {"StoredGenes", BuildUnitExports(snapshot.StoredGenes)},
        {"MechanismWeights", NamedValues(BuildNamedFloatExports(profile.MechanismWeights))},
        {"MechanismDemand", NamedValues(BuildNamedFloatExports(profile.MechanismDemand))},
        {"PlaystyleWeights", NamedValues(BuildNamedFloatExports(profile.PlaystyleWeights))},
        {"TagDemand", NamedValues(BuildNamedFloatExports(profile.TagDemand))},
        {"OperationEconomy", BuildOperationEconomyExport({snapshot, profile})}};
    return CountValues(snapshot) + weapon + CoinValues(snapshot) + lists;
}

JsonValue BuildFilterReasonStatExports(const GeneRecommendationFilterSummary& filter) {
    return ArrayOf(SortedReasonStats(filter), [](const GeneRecommendationFilterReasonStat& stat) {
        return DebugValues{{"Reason", stat.Reason}, {"Count", stat.Count}};
    });
}

// A gene without a stored name gets the one looked up by its ID. Reasons is an array although a
// record holds one reason, so it has one item.
JsonValue BuildFilteredGeneExports(const GeneRecommendationFilterSummary& filter) {
    return ArrayOf(filter.SampleFilteredGenes, [](const GeneRecommendationFilteredGeneRecord& gene) {
        return DebugValues{
            {"GeneId", gene.GeneID},
            {"GeneName", gene.GeneName.empty() ? GetEntityDisplayName(gene.GeneID) : gene.GeneName},
            {"Reasons", ArrayOf(Names{gene.Reason})}};
    });
}

DebugValues BuildFilterExport(const GeneRecommendationResult& result) {
    const auto& filter = result.FilterSummary;
    return CountValues(filter) + DebugValues{{"Summary", Module::BuildFilterSummary(&result)},
                                             {"ReasonStats", BuildFilterReasonStatExports(filter)},
                                             {"SampleFilteredGenes", BuildFilteredGeneExports(filter)}};
}

DebugValues BuildRecipeExport(const GeneRecipeAccessibility& recipe) {
    return RecipeValues(recipe) +
           DebugValues{{"RequiredCounts", BuildItemCountExports(recipe.RequiredCounts)}};
}

// A candidate may come without gene data; its tags are then an empty array. The rule scores are
// summed here from the same reasons that are listed in full before them.
DebugValues BuildCandidateExport(const Module::Candidate& candidate, int rank) {
    const DebugValues head = {
        {"Rank", rank}, {"GeneId", candidate.GeneID}, {"GeneName", ResolveGeneDisplayName(&candidate)}};
    const DebugValues lists = {
        {"Tags",
         ArrayOf(ConvertTagListToSortedNames(candidate.GeneData ? &candidate.GeneData->Tags : nullptr))},
        {"Recipe", BuildRecipeExport(candidate.Recipe)},
        {"Reasons", ArrayOf(candidate.Reasons, ReasonValues)},
        {"RuleScores", ArrayOf(Module::BuildRuleScoreExportData(&candidate, 0), RuleValues)}};
    return head + ScoreValues(candidate) + lists;
}

// Ranks count from 1 in the order given: the counter goes up before use, so the third candidate
// gets 3. They come from the place in this list, not from the candidate.
JsonValue BuildCandidateExports(std::span<const Module::Candidate> candidates) {
    int rank = 0;
    return ArrayOf(candidates, [&](const Module::Candidate& candidate) {
        return BuildCandidateExport(candidate, ++rank);
    });
}

}  // namespace

// Without a result the same members are written, with Status NullResult, empty texts, a score of
// 0, no candidates and default values for Snapshot and Filter, so a reader finds the same members
// in both cases.
JsonValue Module::BuildStructuredDebugExportData(const Result* result, std::int32_t maxCandidateCount) {
    // The best candidate doesn't depend on maxCandidateCount. A result without one leaves its ID
    // and name empty and its score 0.
    const Candidate* best = result && result->BestCandidate ? &*result->BestCandidate : nullptr;
    const auto candidates =
        result ? FirstOf(result->Candidates, maxCandidateCount) : std::span<const Candidate>();
    // The summaries are asked for only with a result, because for null they return a placeholder
    // sentence, not an empty text.
    return DebugValues{{"SchemaVersion", kSchemaVersion},
                       {"Status", result ? "OK" : "NullResult"},
                       {"BoardSummary", result ? BuildBoardStateSummary(result) : ""},
                       {"FilterSummary", result ? BuildFilterSummary(result) : ""},
                       {"ProjectStateSummary", result ? BuildProjectStateSummary(result) : ""},
                       {"CandidateModeSummary", result ? BuildCandidateModeSummary(result) : ""},
                       {"BestGeneId", best ? best->GeneID : ""},
                       {"BestGeneName", ResolveGeneDisplayName(best)},
                       {"BestScore", best ? best->TotalScore : 0.0f},
                       {"Snapshot", result ? JsonValue(BuildSnapshotExport(result->Snapshot)) : JsonValue()},
                       {"Filter", result ? JsonValue(BuildFilterExport(*result)) : JsonValue()},
                       {"Candidates", BuildCandidateExports(candidates)}};
}

// A null result still gives a whole JSON document, with Status NullResult.
std::string Module::BuildStructuredDebugJson(const Result* result, std::int32_t maxCandidateCount) {
    return WriteJson(BuildStructuredDebugExportData(result, maxCandidateCount), 4);
}

}  // namespace game
