#pragma once

#include "recommendation/evaluation_context.h"

namespace game {

struct GeneRecommendationReason {
    std::string RuleId;
    float Score = 0;
    std::string Summary;
};

// How far the board is from making the gene by its own recipe.
struct GeneRecipeAccessibility {
    bool HasRecipe = false, IsDirectCraftable = false, IsOneStepAway = false;
    std::int32_t MissingCount = 0, TotalRequiredCount = 0, FieldMatchedCount = 0, StoredMatchedCount = 0;
    float Score = 0;
    std::string Summary;
    ItemCounts RequiredCounts;
};

struct GeneRecommendationCandidateResult {
    std::string GeneID;
    const GeneDataSO* GeneData = nullptr;
    float TotalScore = 0;
    float RecipeProgressionScore = 0;
    std::int32_t RecipeProgressionCount = 0;
    GeneRecipeAccessibility Recipe;
    std::vector<GeneRecommendationReason> Reasons;  // The strongest first.

    // "Archetype", "Progression", "Recipe", "ArchetypePivot", "Duplicate" or "Rarity".
    float GetReasonScore(std::string_view ruleId) const;
    // Of equal totals the smaller id wins.
    bool IsBetterThan(const GeneRecommendationCandidateResult& other) const {
        return TotalScore != other.TotalScore ? TotalScore > other.TotalScore : GeneID < other.GeneID;
    }
};

namespace recommendation {

GeneRecommendationCandidateResult ScoreGene(RecommendationEvaluationContext& context, const GeneDataSO& gene);
GeneRecipeAccessibility EvaluateRecipeAccessibility(const GeneRecommendationSnapshot& snapshot,
                                                    const GeneDataSO& gene);
// The id without the digits that it ends in; empty when it has none, or nothing else.
std::string_view GetEntityFamilyKey(std::string_view id);

}  // namespace recommendation
}  // namespace game
