/*
 * Picks values out of the snapshot, options, filter, recipe and score records and puts them in
 * ordered lists of name and value. The JSON export and the text report both print these lists, so
 * a change to a name or to the order here shows in both, and the JSON side ties them to its schema
 * version. Nested data is left to the callers. The constructor at the end also asks
 * OperationEconomy for needs, evidence and summaries and groups them with the profile's weights.
 */
#include "recommendation/debug_values.h"

#include "catalog/records/gene_data.h"

namespace game::recommendation {

// std::unique removes only neighbours, so it relies on SortedNames to bring equal names together:
// b, a, b is sorted to a, b, b and ends as a, b. Null gives an empty list, which is what a
// candidate without gene data needs.
Names ConvertTagListToSortedNames(const std::vector<EItemTag>* tags) {
    Names names = tags ? SortedNames(*tags) : Names();
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return names;
}

// The name in the gene data wins; without data or with an empty name, the ID is looked up. A null
// candidate gives an empty text, which the export uses when there is no best candidate.
std::string ResolveGeneDisplayName(const GeneRecommendationCandidateResult* candidate) {
    if (!candidate) return {};
    const GeneDataSO* gene = candidate->GeneData;
    return gene && !gene->Name.empty() ? gene->Name : GetEntityDisplayName(candidate->GeneID);
}

// Sorts a copy, so the filter keeps its own order. Highest count first, equal counts by reason: B
// 2, A 2, C 5 becomes C 5, A 2, B 2. Without the second key equal counts could come out in any
// order, as std::ranges::sort isn't stable.
std::vector<GeneRecommendationFilterReasonStat> SortedReasonStats(
    const GeneRecommendationFilterSummary& filter) {
    auto stats = filter.ReasonStats;
    std::ranges::sort(stats, [](const auto& a, const auto& b) {
        return a.Count != b.Count ? a.Count > b.Count : a.Reason < b.Reason;
    });
    return stats;
}

// Sizes of the snapshot's lists, with the token switch among them as a bool. OwnedItemKindCount
// counts entries, so three of one item add 1.
DebugValues CountValues(const GeneRecommendationSnapshot& snapshot) {
    return {{"FieldTowerCount", snapshot.FieldTowers.size()},
            {"FieldGeneCount", snapshot.FieldGenes.size()},
            {"StoredTowerCount", snapshot.StoredTowers.size()},
            {"StoredGeneCount", snapshot.StoredGenes.size()},
            {"OwnedSkillCount", snapshot.OwnedSkills.size()},
            {"AllSkillCount", snapshot.AllSkills.size()},
            {"TokenSystemEnabled", snapshot.TokenSystemEnabled},
            {"OwnedTokenCount", snapshot.OwnedTokenTags.size()},
            {"OwnedItemKindCount", snapshot.OwnedItemCounts.size()}};
}

// Copied as the snapshot holds them; the effective amount isn't worked out from the others here.
DebugValues CoinValues(const GeneRecommendationSnapshot& snapshot) {
    return {{"CurrentRealCoin", snapshot.CurrentRealCoin},
            {"CurrentVirtualCoin", snapshot.CurrentVirtualCoin},
            {"CurrentEffectiveCoin", snapshot.CurrentEffectiveCoin},
            {"CoinStateUsedOfflineFallback", snapshot.CoinStateUsedOfflineFallback},
            {"FixedAssetVirtualCoinContribution", snapshot.FixedAssetVirtualCoinContribution},
            {"MortgageVirtualCoinContribution", snapshot.MortgageVirtualCoinContribution},
            {"OffshoreVaultVirtualCoinContribution", snapshot.OffshoreVaultVirtualCoinContribution}};
}

// Kept apart from the weights because both outputs put the excluded genes between the two.
DebugValues SwitchValues(const GeneRecommendationOptions& options) {
    return {{"IncludeStoredUnits", options.IncludeStoredUnits},
            {"OnlyUnlockedGenes", options.OnlyUnlockedGenes},
            {"OnlyTokenAvailableGenes", options.OnlyTokenAvailableGenes},
            {"OnlyDirectCraftableGenes", options.OnlyDirectCraftableGenes},
            {"MaxResultCount", options.MaxResultCount}};
}

DebugValues WeightValues(const GeneRecommendationOptions& options) {
    return {{"FieldUnitWeight", options.FieldUnitWeight}, {"StoredUnitWeight", options.StoredUnitWeight}};
}

DebugValues CountValues(const GeneRecommendationFilterSummary& filter) {
    return {{"TotalGeneIdCount", filter.TotalGeneIdCount},
            {"PassedCount", filter.PassedCount},
            {"FilteredCount", filter.FilteredCount},
            {"MissingDataCount", filter.MissingDataCount}};
}

DebugValues ScoreValues(const GeneRecommendationCandidateResult& candidate) {
    return {{"TotalScore", candidate.TotalScore},
            {"RecipeProgressionScore", candidate.RecipeProgressionScore},
            {"RecipeProgressionCount", candidate.RecipeProgressionCount}};
}

// RequiredCounts isn't among them: it is a list, and the callers add it after these in their own
// form, an array in JSON and indented entries in the text.
DebugValues RecipeValues(const GeneRecipeAccessibility& recipe) {
    return {{"HasRecipe", recipe.HasRecipe},
            {"IsDirectCraftable", recipe.IsDirectCraftable},
            {"IsOneStepAway", recipe.IsOneStepAway},
            {"MissingCount", recipe.MissingCount},
            {"TotalRequiredCount", recipe.TotalRequiredCount},
            {"FieldMatchedCount", recipe.FieldMatchedCount},
            {"StoredMatchedCount", recipe.StoredMatchedCount},
            {"Score", recipe.Score},
            {"Summary", recipe.Summary}};
}

// Passed by name to ArrayOf and to Indexed, as RuleValues is. ArrayOf deduces the function's type
// from it, so a second overload of the name would not compile there.
DebugValues ReasonValues(const GeneRecommendationReason& reason) {
    return {{"RuleId", reason.RuleId}, {"Score", reason.Score}, {"Summary", reason.Summary}};
}

DebugValues RuleValues(const GeneRecommendationDebugRuleScoreExport& rule) {
    return {{"RuleId", rule.RuleId},
            {"TotalScore", rule.TotalScore},
            {"ContributionCount", rule.ContributionCount},
            {"TopSummary", rule.TopSummary}};
}

// The JSON export joins some of these groups and the text report prints them one by one, so an
// entry moved to another group can change its place in both.
OperationEconomyValues::OperationEconomyValues(const GeneRecommendationSnapshot& snapshot,
                                               const GeneRecommendationBoardProfile& profile) {
    using Role = OperationEconomyRole;
    using Playstyle = RecommendationPlaystyleSignal;
    const OperationEconomy economy(snapshot, profile);

    // Starts from a real need, not 0, so that the top would be right even if all needs were below
    // 0: for -2 and -1 it is -1.
    float topNeed = economy.Need(Role::Entry);
    // Only the first pair is spelled out: it sets the element type, with the name as a plain const
    // char*, and the braces after it convert to that type. The order here is the order of
    // RoleNeeds in both outputs.
    for (const auto& [name, role] : {std::pair{"Entry", Role::Entry},
                                     {"Asset", Role::Asset},
                                     {"Payout", Role::Payout},
                                     {"Recovery", Role::Recovery},
                                     {"Operation", Role::Operation},
                                     {"Shop", Role::Shop}}) {
        RoleNeeds.push_back({name, economy.Need(role)});
        topNeed = std::max(topNeed, economy.Need(role));
    }
    // Has to follow the loop, which settles topNeed.
    Headlines = {{"Summary", economy.BuildOperationEconomyBoardSummary()},
                 {"EvidenceSummary", economy.BuildOperationEconomyBoardEvidenceSummary()},
                 {"TopNeedScore", topNeed}};

    const auto& weights = profile.PlaystyleWeights;
    Weights = {{"TreasureAccessWeight", weights[Playstyle::TreasureAccess]},
               {"StorageValueWeight", weights[Playstyle::StorageValue]},
               {"StorageRecoveryWeight", weights[Playstyle::StorageRecovery]},
               {"CoinScalingWeight", weights[Playstyle::CoinScaling]},
               {"AdjacencyWeight", weights[Playstyle::AdjacencyScaling]},
               {"ShopGrowthWeight", weights[Playstyle::ShopGrowth]}};
    // The names follow the playstyles, the values the roles: Asset gives the count for storage
    // value, Payout the one for coin scaling, Operation the one for adjacency. The order matches
    // the weights above. RoleNeeds has Payout before Recovery, so it can't be matched with these
    // by position.
    EvidenceCounts = {{"TreasureAccessCount", economy.Evidence(Role::Entry)},
                      {"StorageValueCount", economy.Evidence(Role::Asset)},
                      {"StorageRecoveryCount", economy.Evidence(Role::Recovery)},
                      {"CoinScalingCount", economy.Evidence(Role::Payout)},
                      {"AdjacencyCount", economy.Evidence(Role::Operation)},
                      {"ShopGrowthCount", economy.Evidence(Role::Shop)}};
    // The penalty and the bridge are 1 while their skill is owned, as its recovery weight is.
    const DebugValues assets = {{"FieldStorageValueWeight", profile.FieldStorageValueWeight},
                                {"StoredStorageValueWeight", profile.StoredStorageValueWeight},
                                {"FieldStorageRecoveryWeight", profile.FieldStorageRecoveryWeight},
                                {"StoredStorageRecoveryWeight", profile.StoredStorageRecoveryWeight},
                                {"WarpPortalRecoveryPenalty", profile.WarpPortalRecoveryWeight},
                                {"MortgageAdjacencyPenalty", profile.MortgageAdjacencyPenalty},
                                {"OffshoreVaultStoredPayoutBoost", profile.OffshoreVaultStoredPayoutBoost},
                                {"BigPolicyRecoveryBridge", profile.BigPolicyRecoveryWeight},
                                {"WarpPortalRecoveryWeight", profile.WarpPortalRecoveryWeight},
                                {"BigPolicyRecoveryWeight", profile.BigPolicyRecoveryWeight},
                                {"DirectDestructionPayoutWeight", profile.DirectDestructionPayoutWeight},
                                {"FixedAssetCapitalWeight", profile.FixedAssetCapitalWeight},
                                {"FixedAssetQualityWeight", profile.FixedAssetQualityWeight},
                                {"AssetLiquidityWeight", profile.AssetLiquidityWeight},
                                {"TreasureAssetWeight", profile.TreasureAssetWeight},
                                {"ConversionAssetWeight", profile.ConversionAssetWeight},
                                {"SafeGeneratedAssetWeight", profile.SafeGeneratedAssetWeight},
                                {"MortgageGeneratedAssetWeight", profile.MortgageGeneratedAssetWeight},
                                {"MortgageVirtualCoinValueWeight", profile.MortgageVirtualCoinValueWeight},
                                {"MortgagedCarrierWeight", profile.MortgagedCarrierWeight},
                                {"MortgagedHighLeverageWeight", profile.MortgagedHighLeverageWeight},
                                {"MortgagedFixedAssetValueWeight", profile.MortgagedFixedAssetValueWeight},
                                {"MortgagedEntryLossWeight", profile.MortgagedEntryLossWeight},
                                {"MortgagedPayoutLossWeight", profile.MortgagedPayoutLossWeight},
                                {"MortgagedOperationLossWeight", profile.MortgagedOperationLossWeight},
                                {"RecoveredStoredAssetWeight", profile.RecoveredStoredAssetWeight},
                                {"WarpPortalStoredAssetWeight", profile.WarpPortalStoredAssetWeight},
                                {"NativeFixedAssetWeight", profile.NativeFixedAssetWeight},
                                {"FieldNativeFixedAssetWeight", profile.FieldNativeFixedAssetWeight},
                                {"StoredNativeFixedAssetWeight", profile.StoredNativeFixedAssetWeight}};
    // The playstyle weights stay first and the asset weights follow in the same list, so both
    // outputs show them as one run.
    Weights.insert(Weights.end(), assets.begin(), assets.end());
    // Kept apart from the coverage below, since the JSON export puts these under Counts and the
    // coverage under Metrics.
    VaultCounts = {{"OffshoreVaultAssetCapacity", profile.OffshoreVaultAssetCapacity},
                   {"StoredFixedAssetCount", profile.StoredFixedAssetCount},
                   {"OffshoreVaultCoveredFixedAssetCount", profile.OffshoreVaultCoveredFixedAssetCount}};
    VaultCoverage = {{"OffshoreVaultCoverageRatio", profile.OffshoreVaultCoverageRatio},
                     {"OffshoreVaultCoveredValueWeight", profile.OffshoreVaultCoveredValueWeight},
                     {"OffshoreVaultOverflowValueWeight", profile.OffshoreVaultOverflowValueWeight}};
}

}  // namespace game::recommendation
