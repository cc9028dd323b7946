/*
 * Turns enum values, tags and scores into names in a stable order, and declares the functions that
 * give snapshots, options, candidates, recipes and reasons as named JSON values. The templates
 * need only a name for each enum value. Lists are ordered by that name and not by the enum's
 * number, so renumbering an enum leaves the output as it was.
 */
#pragma once

#include "engine/registry/type_info.h"
#include "recommendation/gene_recommendation_module.h"

// What the readable report and the export both show, so that the two cannot drift apart.
namespace game::recommendation {

using DebugValues = JsonValue::Object;
using Names = std::vector<std::string>;
using NamedFloats = std::vector<std::pair<std::string, float>>;

// A limit of 0 or less keeps all.
template <class Item>
std::span<const Item> FirstOf(const std::vector<Item>& items, std::int32_t limit) {
    // The span only views the vector, which must outlive it and stay unchanged. Without the sign
    // test a limit of 0 would give an empty span. Of 5 items, a limit of 3 gives 3 and a limit of
    // 9 gives 5.
    return {items.data(), limit > 0 ? std::min(items.size(), static_cast<std::size_t>(limit)) : items.size()};
}

template <class Enum>
Names SortedNames(const std::vector<Enum>& values) {
    Names names;
    for (const Enum value : values) names.push_back(EnumName(value));
    std::ranges::sort(names);
    return names;
}

// The highest first; equal ones by name.
template <class Key>
NamedFloats BuildNamedFloatExports(const ScoreMap<Key>& scores) {
    NamedFloats named;
    for (const auto& [key, score] : scores) named.emplace_back(EnumName(key), score);
    // The stable second sort keeps this name order among equal scores: b 2, a 2, c 3 comes out as
    // c 3, a 2, b 2.
    std::ranges::sort(named);
    std::ranges::stable_sort(named, std::greater(), &NamedFloats::value_type::second);
    return named;
}

Names ConvertTagListToSortedNames(const std::vector<EItemTag>* tags);
std::string ResolveGeneDisplayName(const GeneRecommendationCandidateResult* candidate);
std::vector<GeneRecommendationFilterReasonStat> SortedReasonStats(
    const GeneRecommendationFilterSummary& filter);

DebugValues CountValues(const GeneRecommendationSnapshot& snapshot);
DebugValues CoinValues(const GeneRecommendationSnapshot& snapshot);
DebugValues SwitchValues(const GeneRecommendationOptions& options);
DebugValues WeightValues(const GeneRecommendationOptions& options);
DebugValues CountValues(const GeneRecommendationFilterSummary& filter);
DebugValues ScoreValues(const GeneRecommendationCandidateResult& candidate);
DebugValues RecipeValues(const GeneRecipeAccessibility& recipe);
DebugValues ReasonValues(const GeneRecommendationReason& reason);
DebugValues RuleValues(const GeneRecommendationDebugRuleScoreExport& rule);

struct OperationEconomyValues {
    DebugValues Headlines, Weights, VaultCounts, VaultCoverage, EvidenceCounts, RoleNeeds;

    OperationEconomyValues(const GeneRecommendationSnapshot& snapshot,
                           const GeneRecommendationBoardProfile& profile);
};

}  // namespace game::recommendation
