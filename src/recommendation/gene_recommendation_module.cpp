/*
 * Runs through the catalogue's gene ids, filters each gene, scores those that pass and keeps
 * either the best one or a sorted ranking. Searches start in BeginBestCandidateSearch and take
 * their genes through ExamineNext, so stepped, fast and full runs share the same filters and
 * scores. The search state owns its evaluation context, and thus the caches that the genes share.
 * The optional summary is filled along the way.
 */
#include "recommendation/gene_recommendation_module.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"

namespace game {

using namespace recommendation;

namespace {

using Module = GeneRecommendationModule;
using Search = Module::TopCandidateSearchState;

using Summary = GeneRecommendationFilterSummary;

// Reasons stay in the order in which they first occur; they are not sorted by count.
void AddFilterReasonCount(Summary& summary, std::string_view reason) {
    const auto stat =
        std::ranges::find(summary.ReasonStats, reason, &GeneRecommendationFilterReasonStat::Reason);
    if (stat != summary.ReasonStats.end())
        ++stat->Count;
    else
        summary.ReasonStats.push_back({std::string(reason), 1});
}

// Only the first genes left out are kept as samples, while the counts go on beyond the limit.
void AddFilteredSample(Summary& summary, const std::string& id, std::string_view reason) {
    if (summary.SampleFilteredGenes.size() < Summary::MostSamples)
        summary.SampleFilteredGenes.push_back({id, GetEntityDisplayName(id), std::string(reason)});
}

// Kept apart from FilteredCount. After a full run, missing, filtered and passed genes add up to
// the total.
void RecordMissingCandidateData(Summary& summary, const std::string& id) {
    ++summary.MissingDataCount;
    AddFilterReasonCount(summary, "MissingData");
    AddFilteredSample(summary, id, "MissingData");
}

void RecordFilteredCandidate(Summary& summary, const GeneDataSO& gene, std::string_view reason) {
    ++summary.FilteredCount;
    AddFilterReasonCount(summary, reason);
    AddFilteredSample(summary, gene.ID, reason);
}

// Only the first test that a gene fails is recorded.
bool PassCandidateFilter(Search& search, const GeneDataSO& gene) {
    // Returns false even without a summary, so that recording never affects which genes pass.
    const auto reject = [&](std::string_view reason) {
        if (search.FilterSummary) RecordFilteredCandidate(*search.FilterSummary, gene, reason);
        return false;
    };
    RecommendationEvaluationContext& context = *search.EvaluationContext;
    // The search's own options decide here, while the context filters recipe results by the
    // snapshot's. The two can differ when a caller passes options of its own.
    const Module::Options& options = search.Options;
    // The order of the tests decides which reason is reported: a gene that is both excluded and
    // locked counts as ExplicitlyExcluded. The recipe check comes last, so it runs only for genes
    // that passed the others.
    if (options.ExcludedGeneIds.contains(gene.ID)) return reject("ExplicitlyExcluded");
    if (options.OnlyUnlockedGenes && !context.IsEntityUnlocked(gene.ID)) return reject("Locked");
    if (options.OnlyTokenAvailableGenes && !context.IsItemAvailableBySnapshotToken(gene.ID))
        return reject("TokenUnavailable");
    if (options.OnlyDirectCraftableGenes &&
        !EvaluateRecipeAccessibility(context.Snapshot, gene).IsDirectCraftable)
        return reject("NotDirectCraftable");
    return true;
}

// The caller must make sure that the search is not completed, as the index is not checked here. It
// moves on before any test, so a missing or rejected gene is not looked at again.
std::optional<Module::Candidate> ExamineNext(Search& search) {
    const std::string& id = search.AllGeneIds[search.NextGeneIndex++];
    const GeneDataSO* gene = FindGene(id);
    if (!gene && search.FilterSummary) RecordMissingCandidateData(*search.FilterSummary, id);
    if (!gene || !PassCandidateFilter(search, *gene)) return std::nullopt;
    if (search.FilterSummary) ++search.FilterSummary->PassedCount;
    return ScoreGene(*search.EvaluationContext, *gene);
}

}  // namespace

Search Module::BeginBestCandidateSearch(const GeneRecommendationSnapshot& snapshot, const Options* options,
                                        GeneRecommendationFilterSummary* filterSummary) {
    const GameBlackBoard* catalogue = GameBlackBoard::TryGetExisting();
    if (!catalogue) return {};
    // The context gets its own copies of the snapshot and the recipes, and the options are copied
    // too, so the caller may drop them between steps. The summary is held by pointer and must
    // outlive the search.
    Search search{std::make_unique<RecommendationEvaluationContext>(
                      snapshot, GameBlackBoard::ComboData ? GameBlackBoard::ComboData->data
                                                          : std::vector<CombinableData>()),
                  options ? *options : snapshot.Options, filterSummary, catalogue->GetAllGenesID()};
    // Clears what an earlier search left in the summary, so counts do not add up across runs.
    if (filterSummary) *filterSummary = {.TotalGeneIdCount = search.TotalGeneCount()};
    return search;
}

// A count of 0 or less still checks one gene, so a loop that steps until true always ends.
bool Module::StepBestCandidateSearch(Search& search, std::int32_t maxGeneChecks) {
    for (std::int32_t left = std::max(1, maxGeneChecks); left > 0 && !search.IsCompleted(); --left) {
        std::optional<Candidate> candidate = ExamineNext(search);
        // A rejected gene leaves the best candidate as it was; if none passes, it stays empty.
        if (candidate && (!search.BestCandidate || candidate->IsBetterThan(*search.BestCandidate)))
            search.BestCandidate = std::move(candidate);
    }
    return search.IsCompleted();
}

std::optional<Module::Candidate> Module::RecommendBestCandidate(
    const GeneRecommendationSnapshot& snapshot, const Options* options,
    GeneRecommendationFilterSummary* filterSummary) {
    Search search = BeginBestCandidateSearch(snapshot, options, filterSummary);
    StepBestCandidateSearch(search, search.TotalGeneCount());
    // A member of a local object is not moved on return by itself; without the move the candidate
    // would be copied.
    return std::move(search.BestCandidate);
}

std::vector<Module::Candidate> Module::RecommendGenes(const GeneRecommendationSnapshot& snapshot,
                                                      const Options* options,
                                                      GeneRecommendationFilterSummary* filterSummary) {
    Search search = BeginBestCandidateSearch(snapshot, options, filterSummary);
    std::vector<Candidate> ranking;
    while (!search.IsCompleted())
        if (std::optional<Candidate> candidate = ExamineNext(search))
            ranking.push_back(std::move(*candidate));
    std::ranges::sort(ranking, &Candidate::IsBetterThan);
    // Cut only after sorting, or better genes found late would be lost. With 40 candidates a limit
    // of 5 keeps the first 5; the summary still counts all 40 as passed.
    if (const std::int32_t most = search.Options.MaxResultCount; most > 0 && most < std::ssize(ranking))
        ranking.erase(ranking.begin() + most, ranking.end());
    return ranking;
}

// The same options go into the capture and the search, so genes and recipe results are filtered
// alike.
GeneRecommendationResult Module::RecommendBestGene(const Options& options) {
    GeneRecommendationResult result{CaptureSnapshot(options)};
    result.Candidates = RecommendGenes(result.Snapshot, &options, &result.FilterSummary);
    if (!result.Candidates.empty()) result.BestCandidate = result.Candidates.front();
    return result;
}

// Holds one best candidate at a time instead of sorting them all, and leaves Candidates empty.
GeneRecommendationResult Module::RecommendBestGeneFast(const Options& options) {
    GeneRecommendationResult result{CaptureSnapshot(options)};
    result.BestCandidate = RecommendBestCandidate(result.Snapshot, &options, &result.FilterSummary);
    return result;
}

}  // namespace game
