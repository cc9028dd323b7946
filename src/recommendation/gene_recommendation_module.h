#pragma once

#include "engine/base/json.h"
#include "recommendation/scoring_rules.h"

#include <memory>
#include <optional>

namespace game {

struct GeneRecommendationFilterReasonStat {
    std::string Reason;
    std::int32_t Count = 0;
};

struct GeneRecommendationFilteredGeneRecord {
    std::string GeneID, GeneName;
    std::string Reason;  // The first test that it failed.
};

// Why genes were left out, to explain an empty or surprising result.
struct GeneRecommendationFilterSummary {
    static constexpr std::size_t MostSamples = 12;

    std::int32_t TotalGeneIdCount = 0, MissingDataCount = 0, PassedCount = 0, FilteredCount = 0;
    std::vector<GeneRecommendationFilterReasonStat> ReasonStats;
    std::vector<GeneRecommendationFilteredGeneRecord> SampleFilteredGenes;
};

struct GeneRecommendationResult {
    GeneRecommendationSnapshot Snapshot;
    std::optional<GeneRecommendationCandidateResult> BestCandidate;
    GeneRecommendationFilterSummary FilterSummary;
    std::vector<GeneRecommendationCandidateResult> Candidates;  // The best first.
};

// All that one rule gave one candidate.
struct GeneRecommendationDebugRuleScoreExport {
    std::string RuleId;
    float TotalScore = 0;
    std::int32_t ContributionCount = 0;
    std::string TopSummary;  // Of the largest contribution.
};

// Every way through here finds the same best gene. Options that are left open are the snapshot's; a summary
// is filled only where one is given.
class GeneRecommendationModule {
public:
    using Options = GeneRecommendationOptions;
    using Candidate = GeneRecommendationCandidateResult;

    // A search that is spread over frames. To cancel it, drop it.
    struct TopCandidateSearchState {
        std::unique_ptr<RecommendationEvaluationContext> EvaluationContext;
        GeneRecommendationOptions Options;
        GeneRecommendationFilterSummary* FilterSummary = nullptr;
        std::vector<std::string> AllGeneIds;
        std::size_t NextGeneIndex = 0;
        std::optional<Candidate> BestCandidate;

        std::int32_t TotalGeneCount() const { return static_cast<std::int32_t>(AllGeneIds.size()); }
        bool IsCompleted() const { return NextGeneIndex >= AllGeneIds.size(); }
    };

    static GeneRecommendationSnapshot CaptureSnapshot(const Options& options = {}) {
        return GeneRecommendationSnapshot::Capture(options);
    }

    static GeneRecommendationResult RecommendBestGene(const Options& options = {});
    // Without the list of candidates.
    static GeneRecommendationResult RecommendBestGeneFast(const Options& options = {});
    static std::vector<Candidate> RecommendGenes(const GeneRecommendationSnapshot& snapshot,
                                                 const Options* options = nullptr,
                                                 GeneRecommendationFilterSummary* filterSummary = nullptr);
    static std::optional<Candidate> RecommendBestCandidate(
        const GeneRecommendationSnapshot& snapshot, const Options* options = nullptr,
        GeneRecommendationFilterSummary* filterSummary = nullptr);

    // Without a catalogue it is complete from the start.
    static TopCandidateSearchState BeginBestCandidateSearch(
        const GeneRecommendationSnapshot& snapshot, const Options* options = nullptr,
        GeneRecommendationFilterSummary* filterSummary = nullptr);
    // Looks at so many more genes, one at least. True when none is left.
    static bool StepBestCandidateSearch(TopCandidateSearchState& search, std::int32_t maxGeneChecks);

    // Why a gene was picked, for developers. Each takes null, and a limit of 0 or less keeps all.
    using Result = GeneRecommendationResult;
    static std::string BuildStructuredDebugReport(const Result* result, std::int32_t maxCandidateCount);
    static std::string BuildBoardStateSummary(const Result* result);
    static std::string BuildFilterSummary(const Result* result);
    static std::string BuildProjectStateSummary(const Result* result);
    static std::string BuildCandidateModeSummary(const Result* result);
    static std::string BuildReasonSummary(const Candidate* candidate, std::int32_t maxReasonCount);
    // The weightiest first, for or against.
    static std::vector<GeneRecommendationDebugRuleScoreExport> BuildRuleScoreExportData(
        const Candidate* candidate, std::int32_t maxRuleCount);
    static std::string BuildRuleScoreSummary(const Candidate* candidate, std::int32_t maxRuleCount);
    static std::string BuildTopRuleId(const Candidate* candidate);

    // The same for tools.
    static JsonValue BuildStructuredDebugExportData(const Result* result, std::int32_t maxCandidateCount);
    static std::string BuildStructuredDebugJson(const Result* result, std::int32_t maxCandidateCount);
};

}  // namespace game
