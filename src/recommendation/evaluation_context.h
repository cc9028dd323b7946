/*
 * Holds one board snapshot with the profile and economy derived from it, and answers what is
 * unlocked, available and worth having there. Results are computed on first request and kept in
 * caches that are never cleared, which holds good because the snapshot is const. Many lookups
 * therefore write to the object, so one context must not be used from two threads at once.
 */
#pragma once

#include "core/content/combinable_data.h"
#include "recommendation/operation_economy.h"

#include <span>
#include <unordered_map>

namespace game {

class CombinationManager;

// What the recipes that use an item lead to.
struct RecipeDrivenAffinityCacheEntry {
    ScoreMap<EItemTag> TagAffinities;
    ScoreMap<RecommendationPlaystyleSignal> PlaystyleAffinities;
    ScoreMap<MechanismExplanationType> MechanismAffinities;
    std::vector<std::string> Evidence;  // Three lines at most.
};

// One board under evaluation, with all that is worked out for it only once.
class RecommendationEvaluationContext {
public:
    RecommendationEvaluationContext(GeneRecommendationSnapshot snapshot, std::vector<CombinableData> recipes);
    // The recipe index points into this object's own recipes_, and a copy would point into the
    // source. With no copy there is no implicit move either, so a context is handed on by pointer.
    RecommendationEvaluationContext(const RecommendationEvaluationContext&) = delete;

    // These three must stay in this order. Members are initialized as declared, and each of the
    // later two is built from those before it.
    const GeneRecommendationSnapshot Snapshot;
    const GeneRecommendationBoardProfile Profile;
    const OperationEconomy Economy;

    bool IsEntityUnlocked(const std::string& id);
    bool IsItemAvailableBySnapshotToken(const std::string& id) const;
    // By the snapshot's options, whatever a search asks for.
    bool IsEntityAvailableForRecommendation(const std::string& id);
    // Those whose result is available, in the catalogue's order.
    std::span<const CombinableData* const> GetRecipesBySourceItem(const std::string& itemId);
    // What having this tower or gene would be worth here.
    float EvaluateRecipeTargetValue(const std::string& targetId);
    // The reference stays valid as long as the context, since entries are never erased and growth
    // does not move them.
    const RecipeDrivenAffinityCacheEntry& GetRecipeDrivenAffinityCacheEntry(const std::string& itemId);

    // Between 0.28 and 1; below 1 only for items tagged Normal.
    static float GetSkillSupportScale(const std::vector<EItemTag>& tags);

private:
    struct Walk;
    struct RelatedSkills;
    struct RecipeList {
        // Point into recipes_ and own nothing.
        std::vector<const CombinableData*> recipes;
        // Set at the first request, when recipes with unavailable results are dropped for good.
        bool isFiltered = false;
    };
    struct FutureSkill {
        Ref<SkillDataSO> record;
        std::vector<EItemTag> requiredTags;
        std::vector<MechanismExplanationType> mechanisms;
        // Judged once at construction by the tokens owned then, without the tags of any gene under
        // evaluation.
        bool isAvailable;
    };

    float EvaluateTowerTargetValue(const TowerDataSO& tower) const;
    float EvaluateGeneTargetValue(const GeneDataSO& gene);
    float EvaluateMechanisms(const std::string& id, float share, float most) const;
    float EstimateRecipeDrivenTagDemandScore(const GeneDataSO& gene);
    RelatedSkills CountRelatedSkills(const GeneDataSO& gene) const;
    float EstimateSkillSupportScore(const GeneDataSO& gene) const;
    float EvaluateOwnedEntityCommitment(const std::string& itemId) const;
    float EstimateEntityStaticStrategicDemandScore(const std::string& itemId) const;
    float BuildRecipeDrivenTargetAffinityWeight(const std::string& targetId, int depth) const;
    void CollectRecipeDrivenStrategicAffinities(Walk& walk, const std::string& itemId, int depth,
                                                float chainWeight);
    void AddEntityStrategicAffinities(Walk& walk, const std::string& itemId, int depth, float weight);

    // Must keep its size and place after construction, because the index below points at its
    // elements.
    std::vector<CombinableData> recipes_;
    std::vector<FutureSkill> futureSkills_;
    // May be null; unlock checks then go by the saved progress.
    Ref<CombinationManager> combinations_;
    std::unordered_map<std::string, RecipeList> recipesBySourceItem_;
    std::unordered_map<std::string, bool> unlockedCache_;
    std::unordered_map<std::string, float> recipeTargetValueCache_;
    std::unordered_map<std::string, RecipeDrivenAffinityCacheEntry> recipeDrivenAffinityCache_;
};

}  // namespace game
