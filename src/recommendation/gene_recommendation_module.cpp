#include "recommendation/gene_recommendation_module.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"

namespace game {

using namespace recommendation;

namespace {

using Module = GeneRecommendationModule;
using Search = Module::TopCandidateSearchState;

// Empty for a gene that passes.
std::string_view FindRejection(RecommendationEvaluationContext& context, const Module::Options& options,
                               const GeneDataSO* gene) {
    if (!gene) return "MissingData";
    if (options.ExcludedGeneIds.contains(gene->ID)) return "ExplicitlyExcluded";
    if (options.OnlyUnlockedGenes && !context.IsEntityUnlocked(gene->ID)) return "Locked";
    if (options.OnlyTokenAvailableGenes && !context.IsItemAvailableBySnapshotToken(gene->ID))
        return "TokenUnavailable";
    if (options.OnlyDirectCraftableGenes &&
        !EvaluateRecipeAccessibility(context.Snapshot, *gene).IsDirectCraftable)
        return "NotDirectCraftable";
    return {};
}

void Record(GeneRecommendationFilterSummary& summary, const std::string& id, std::string_view rejection) {
    if (rejection.empty()) {
        ++summary.PassedCount;
        return;
    }
    ++(FindGene(id) ? summary.FilteredCount : summary.MissingDataCount);
    const auto stat =
        std::ranges::find(summary.ReasonStats, rejection, &GeneRecommendationFilterReasonStat::Reason);
    ++(stat != summary.ReasonStats.end()
           ? *stat
           : summary.ReasonStats.emplace_back(GeneRecommendationFilterReasonStat{std::string(rejection)}))
          .Count;
    if (summary.SampleFilteredGenes.size() < summary.MostSamples)
        summary.SampleFilteredGenes.push_back({id, GetEntityDisplayName(id), std::string(rejection)});
}

std::optional<Module::Candidate> ExamineNext(Search& search) {
    const std::string& id = search.AllGeneIds[search.NextGeneIndex++];
    const GeneDataSO* gene = FindGene(id);
    const std::string_view rejection = FindRejection(*search.EvaluationContext, search.Options, gene);
    if (search.FilterSummary) Record(*search.FilterSummary, id, rejection);
    if (!rejection.empty()) return std::nullopt;
    return ScoreGene(*search.EvaluationContext, *gene);
}

}  // namespace

Search Module::BeginBestCandidateSearch(const GeneRecommendationSnapshot& snapshot, const Options* options,
                                        GeneRecommendationFilterSummary* filterSummary) {
    const GameBlackBoard* catalogue = GameBlackBoard::TryGetExisting();
    if (!catalogue) return {};
    Search search{std::make_unique<RecommendationEvaluationContext>(
                      snapshot, GameBlackBoard::ComboData ? GameBlackBoard::ComboData->data
                                                          : std::vector<CombinableData>()),
                  options ? *options : snapshot.Options, filterSummary, catalogue->GetAllGenesID()};
    if (filterSummary) *filterSummary = {.TotalGeneIdCount = search.TotalGeneCount()};
    return search;
}

bool Module::StepBestCandidateSearch(Search& search, std::int32_t maxGeneChecks) {
    for (std::int32_t left = std::max(1, maxGeneChecks); left > 0 && !search.IsCompleted(); --left) {
        std::optional<Candidate> candidate = ExamineNext(search);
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
    if (const std::int32_t most = search.Options.MaxResultCount; most > 0 && most < std::ssize(ranking))
        ranking.erase(ranking.begin() + most, ranking.end());
    return ranking;
}

GeneRecommendationResult Module::RecommendBestGene(const Options& options) {
    GeneRecommendationResult result{CaptureSnapshot(options)};
    result.Candidates = RecommendGenes(result.Snapshot, &options, &result.FilterSummary);
    if (!result.Candidates.empty()) result.BestCandidate = result.Candidates.front();
    return result;
}

GeneRecommendationResult Module::RecommendBestGeneFast(const Options& options) {
    GeneRecommendationResult result{CaptureSnapshot(options)};
    result.BestCandidate = RecommendBestCandidate(result.Snapshot, &options, &result.FilterSummary);
    return result;
}

}  // namespace game
