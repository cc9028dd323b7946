/*
 * Works out what a tower or gene would be worth on one captured board. A target's value adds up
 * tag, playstyle and economy demand, rank and mechanisms; genes also gain from related skills and,
 * if they have no strategic tag, from what their recipes lead to. That last part comes from a
 * bounded walk from ingredient to result, which collects weighted tags, playstyles and mechanisms.
 * The constructor indexes recipes and unowned skills first, and later answers are cached against a
 * snapshot that never changes.
 */
#include "recommendation/evaluation_context.h"

#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "economy/combination_manager.h"
#include "engine/base/exact_math.h"
#include "engine/registry/register.h"
#include "save/save_manager.h"
#include "skills/skill_data_manager.h"

namespace game {

using namespace recommendation;

namespace {

using Context = RecommendationEvaluationContext;
using Mechanism = MechanismExplanationType;

// Recipes are looked up at depths 0, 1 and 2, so a result can lie three recipes away at most.
constexpr int kMaxWalkDepth = 2;
constexpr float kPassThroughWeight = 0.72f, kDeepResultWeight = 0.62f;
constexpr std::size_t kMostEvidenceLines = 3;

bool HasAnyStrategicTag(const std::vector<EItemTag>& tags) {
    return std::ranges::any_of(tags, IsStrategicTag);
}

template <class T>
bool Intersect(const std::vector<T>& a, const std::vector<T>& b) {
    return std::ranges::find_first_of(a, b) != a.end();
}

// 0 for the lowest.
float RankOf(EItemRarity rarity) {
    return GeneRecommendationBoardProfile::ConvertRarityToNumericValue(rarity) - 1;
}

// Stands in for the combination manager where there is none. An unknown id counts as locked, an
// entity without a cost as unlocked even with no save; one with a cost needs active progress that
// lists it.
bool IsUnlockedInSave(const std::string& id) {
    const TowerDataSO* tower = FindTower(id);
    const GeneDataSO* gene = FindGene(id);
    if (!tower && !gene) return false;
    if ((tower ? tower->UnlockCost : gene->UnlockCost) <= 0) return true;
    const RunProgressInputs* progress = SaveManager::ActiveProgressInputs();
    return progress && ListHolds(progress->UnlockedItems(), id);
}

void TryAppendAffinityEvidence(std::vector<std::string>& evidence, const std::string& id,
                               const std::vector<EItemTag>& tags, std::int32_t owned) {
    // The first lines found stay, so the order of the recipes decides which evidence is shown, not
    // the weight.
    if (evidence.size() >= kMostEvidenceLines) return;
    const RecommendationSignals& signals = RecommendationSignals::CollectEntitySignals(id);
    std::vector<std::string> leads;
    if (const auto tag = std::ranges::find_if(tags, IsStrategicTag); tag != tags.end())
        leads.emplace_back(EnumName(*tag));
    if (!signals.Playstyles.empty()) leads.emplace_back(EnumName(signals.Playstyles.front()));
    if (!signals.Mechanisms.empty()) leads.emplace_back(EnumName(signals.Mechanisms.front()));
    // An entity with neither strategic tag, playstyle nor mechanism has nothing to point to, and
    // must not use up one of the lines.
    if (leads.empty()) return;
    evidence.push_back(Format("{0}{1} -> {2}", GetEntityDisplayName(id),
                              owned > 0 ? " x" + ToText(owned) : "", JoinParts(leads, " / ")));
}

void AddStrategicTagWeights(ScoreMap<EItemTag>& affinities, const std::vector<EItemTag>& tags, float weight) {
    for (const EItemTag tag : tags)
        if (IsStrategicTag(tag)) affinities.Add(tag, weight);
}

// The tokens that the player would hold with these.
std::vector<EItemTag> BuildSkillAvailabilityTokenTags(const GeneRecommendationSnapshot& snapshot,
                                                      const std::vector<EItemTag>& additional) {
    std::vector<EItemTag> tokens = snapshot.OwnedTokenTags;
    for (const EItemTag tag : additional) SkillTokenRequirementHelper::AddUniqueTag(tokens, tag);
    return tokens;
}

// Owned skills, unowned ones that the present tokens already allow, and those that only the gene's
// own tags would add. They are floats because they go straight into weighted sums.
struct SkillCounts {
    float owned = 0, future = 0, newlyUnlocked = 0;
};

// Only owned skills count without a cap. With 2 owned, 10 future and 1 newly unlocked this gives 5
// + 0.5 * 8 + 1.2 = 10.2.
float BuildSkillSupportScore(const SkillCounts& skills) {
    return 2.5f * skills.owned + 0.5f * std::min(skills.future, 8.0f) +
           1.2f * std::min(skills.newlyUnlocked, 6.0f);
}

// Lower weights and tighter caps than for tags: the same 2, 10 and 1 give 2.6 + 0.35 * 6 + 0.9 =
// 5.6.
float BuildMechanismSkillSupportScore(const SkillCounts& skills) {
    return 1.3f * skills.owned + 0.35f * std::min(skills.future, 6.0f) +
           0.9f * std::min(skills.newlyUnlocked, 4.0f);
}

}  // namespace

// The skills that a gene goes with.
struct Context::RelatedSkills {
    SkillCounts byTag, byMechanism;
};

// State of one walk. An item is expanded once per depth, so recipes that loop or meet again do not
// multiply the work. The views point into the starting id and the stored recipes' target ids,
// which must outlive the walk.
struct Context::Walk {
    RecipeDrivenAffinityCacheEntry& entry;
    std::set<std::pair<std::string_view, int>> visited;
};

// The initializers rely on the order of the members in the class: the profile reads the snapshot,
// and the economy reads both.
Context::RecommendationEvaluationContext(GeneRecommendationSnapshot snapshot,
                                         std::vector<CombinableData> recipes)
    : Snapshot(std::move(snapshot)),
      Profile(BuildBoardProfile(Snapshot)),
      Economy(Snapshot, Profile),
      recipes_(std::move(recipes)),
      combinations_(CombinationManager::TryGetExisting()) {
    // The index keeps the addresses of these elements, hence the loop by reference; recipes_ must
    // not be changed afterwards.
    for (const CombinableData& recipe : recipes_) {
        for (const std::string& ingredient : recipe.sourceIDs) {
            auto& uses = recipesBySourceItem_[ingredient].recipes;
            // A recipe that names an ingredient twice would otherwise be walked and weighted
            // twice. Comparing with the last entry is enough, since recipes are added one after
            // another: sources A, B, A enter it once under A.
            if (!recipe.targetID.empty() && (uses.empty() || uses.back() != &recipe)) uses.push_back(&recipe);
        }
    }
    // Null tells the helper that the token system is off, which differs from an empty list of
    // tokens.
    const auto* tokens = Snapshot.TokenSystemEnabled ? &Snapshot.OwnedTokenTags : nullptr;
    for (const Ref<SkillDataSO>& skill : Snapshot.AllSkills) {
        // Owned skills are counted from the snapshot, so keeping them out here stops them from
        // counting twice.
        if (!skill || Snapshot.FindOwnedSkill(skill->ID)) continue;
        futureSkills_.push_back(
            {skill, SkillTokenRequirementHelper::GetRequiredTags(skill.Get()),
             RecommendationSignals::CollectSkillMechanismSignals(*skill),
             SkillTokenRequirementHelper::IsAvailableByOwnedTokenTags(skill.Get(), tokens)});
    }
}

// The answer is kept as long as the context lives; an unlock that happens meanwhile is not seen.
bool Context::IsEntityUnlocked(const std::string& id) {
    const auto [answer, isNew] = unlockedCache_.try_emplace(id);
    if (isNew) answer->second = combinations_ ? combinations_->IsItemUnlocked(id) : IsUnlockedInSave(id);
    return answer->second;
}

// With tokens off or none owned, everything passes, even an unknown id. Otherwise each tag of the
// item must be owned: with tokens A and B, an item tagged A and C fails, and one with no tags
// passes.
bool Context::IsItemAvailableBySnapshotToken(const std::string& id) const {
    if (!Snapshot.TokenSystemEnabled || Snapshot.OwnedTokenTags.empty()) return true;
    const std::vector<EItemTag>* tags = FindTags(id);
    return tags &&
           std::ranges::all_of(*tags, [&](EItemTag tag) { return IsAmong(tag, Snapshot.OwnedTokenTags); });
}

bool Context::IsEntityAvailableForRecommendation(const std::string& id) {
    return (!Snapshot.Options.OnlyUnlockedGenes || IsEntityUnlocked(id)) &&
           (!Snapshot.Options.OnlyTokenAvailableGenes || IsItemAvailableBySnapshotToken(id));
}

// Filters a list on its first request and reuses it. The walk asks for further lists while it
// still loops over this one; that works because an unordered_map keeps its elements in place when
// it grows, and because a filtered list is not erased from again.
std::span<const CombinableData* const> Context::GetRecipesBySourceItem(const std::string& itemId) {
    RecipeList& list = recipesBySourceItem_[itemId];
    if (!std::exchange(list.isFiltered, true))
        std::erase_if(list.recipes, [&](const CombinableData* recipe) {
            return !IsEntityAvailableForRecommendation(recipe->targetID);
        });
    return list.recipes;
}

// A tower is looked for before a gene. An id that is neither is worth 0, and that answer is cached
// too.
float Context::EvaluateRecipeTargetValue(const std::string& targetId) {
    if (const auto known = recipeTargetValueCache_.find(targetId); known != recipeTargetValueCache_.end())
        return known->second;
    float value = 0;
    if (const TowerDataSO* tower = FindTower(targetId))
        value = EvaluateTowerTargetValue(*tower);
    else if (const GeneDataSO* gene = FindGene(targetId))
        value = EvaluateGeneTargetValue(*gene);
    return recipeTargetValueCache_[targetId] = value;
}

// The limit holds for each mechanism, not for the sum. With a share of 0.18 and a limit of 1.7, a
// commitment of 12 and a demand of 5 give min(2.16, 1.7) = 1.7.
float Context::EvaluateMechanisms(const std::string& id, float share, float most) const {
    float sum = 0;
    for (const Mechanism mechanism : RecommendationSignals::CollectEntitySignals(id).Mechanisms)
        sum += std::min(share * std::max(Profile.GetMechanismCommitmentScore(mechanism),
                                         Profile.GetMechanismDemandScore(mechanism)),
                        most);
    return sum;
}

float Context::EvaluateTowerTargetValue(const TowerDataSO& tower) const {
    const float dps = GeneRecommendationBoardProfile::EstimateTowerDps(
        static_cast<float>(tower.Atk), tower.AttackSpeed, static_cast<float>(tower.BulletNum));
    // The root flattens high damage: 100 dps gives 9, and from about 178 on the cap of 12 holds.
    const float firepower = std::min(0.9f * std::sqrt(dps), 12.0f);
    const bool defends =
        tower.IsWall > 0 || IsAmong(EItemTag::Defend, tower.Tags) || IsAmong(EItemTag::Guard, tower.Tags);
    // Health counts only for a tower that defends, and reaches its cap of 4 at 100 Hp.
    const float defense = defends ? 0.55f * Profile.GetDefenseNeedScore() +
                                        Clamp(0.04f * static_cast<float>(tower.Hp), 0.0f, 4.0f)
                                  : 0;
    float mechanisms = 0;
    // Charging and Trap earn these bonuses on top of their share in the general mechanism sum
    // below.
    if (IsAmong(Mechanism::Charging, tower.MechanismExplanationTypes))
        mechanisms += 0.25f * Profile.TagDemand[EItemTag::Energy] + 0.8f;
    if (IsAmong(Mechanism::Trap, tower.MechanismExplanationTypes)) mechanisms += 0.6f;
    mechanisms += EvaluateMechanisms(tower.ID, 0.18f, 1.7f);
    const float own =
        0.85f * Profile.EstimateStaticTagDemandScore(tower.Tags) + firepower + defense + mechanisms;
    // The brackets fix the order of the float additions. Regrouping them can change the last
    // digits, and with them the order of near-equal targets.
    return 0.7f * RankOf(tower.RankLevel) + (0.8f * Economy.EvaluateOperationEconomyTargetValue(tower.ID) +
                                             (0.85f * Profile.EstimatePlaystyleDemandScore(tower.ID) + own));
}

// Not const, unlike the tower's counterpart, because the recipe part may fill the affinity and
// recipe caches.
float Context::EvaluateGeneTargetValue(const GeneDataSO& gene) {
    float mechanisms = IsAmong(Mechanism::AllPowerful, gene.MechanismExplanationTypes) ? 1.2f : 0;
    if (IsAmong(Mechanism::Unique, gene.MechanismExplanationTypes)) mechanisms += 0.8f;
    mechanisms += EvaluateMechanisms(gene.ID, 0.16f, 1.55f);
    const float own = Profile.EstimateStaticTagDemandScore(gene.Tags) +
                      EstimateRecipeDrivenTagDemandScore(gene) + EstimateSkillSupportScore(gene) +
                      0.625f * RankOf(static_cast<EItemRarity>(gene.RankLevel)) + mechanisms;
    return 0.9f * Economy.EvaluateOperationEconomyTargetValue(gene.ID) +
           (0.8f * Profile.EstimatePlaystyleDemandScore(gene.ID) + own);
}

// A plain ingredient is wanted for what it becomes.
float Context::EstimateRecipeDrivenTagDemandScore(const GeneDataSO& gene) {
    // A gene with a strategic tag is already scored by its own tags, and the walk is spared.
    if (HasAnyStrategicTag(gene.Tags)) return 0;
    const RecipeDrivenAffinityCacheEntry& leads = GetRecipeDrivenAffinityCacheEntry(gene.ID);
    float sum = 0;
    // The logarithm dampens long recipe lists. For tags the factor runs from 0.18 at an affinity
    // near 0 up to 0.85, so a demand of 2 yields between 0.36 and 1.7. Whatever the board does not
    // want adds nothing.
    const auto add = [&](float affinity, float perLog, float least, float most, float wanted) {
        if (wanted > kNoScore) sum += std::min(perLog * exact::Log(affinity + 1) + least, most) * wanted;
    };
    for (const auto& [tag, affinity] : GetSortedAffinityPairs(leads.TagAffinities))
        add(affinity, 0.24f, 0.18f, 0.85f, Profile.TagDemand[tag]);
    for (const auto& [playstyle, affinity] : GetSortedAffinityPairs(leads.PlaystyleAffinities))
        add(affinity, 0.22f, 0.16f, 0.8f, Profile.PlaystyleWeights[playstyle]);
    for (const auto& [mechanism, affinity] : GetSortedAffinityPairs(leads.MechanismAffinities))
        add(affinity, 0.2f, 0.15f, 0.76f,
            std::max(Profile.MechanismWeights[mechanism], Profile.GetMechanismDemandScore(mechanism)));
    return sum;
}

// Counts skills by shared tag and by shared mechanism; one skill may count in both. A gene without
// tags gets zeros, even where its mechanisms would match.
Context::RelatedSkills Context::CountRelatedSkills(const GeneDataSO& gene) const {
    if (gene.Tags.empty()) return {};
    const std::vector<Mechanism>& mechanisms =
        RecommendationSignals::CollectEntitySignals(gene.ID).Mechanisms;
    SkillCounts byTag, byMechanism;
    for (const auto& skill : Snapshot.OwnedSkills) {
        if (Intersect(gene.Tags, skill.RequiredTags)) ++byTag.owned;
        if (Intersect(mechanisms, skill.Signals.Mechanisms)) ++byMechanism.owned;
    }
    // The tokens as they would be with the gene on the board, to find skills that it would open
    // up.
    const std::vector<EItemTag> tokensWithGene = BuildSkillAvailabilityTokenTags(Snapshot, gene.Tags);
    for (const FutureSkill& skill : futureSkills_) {
        const bool sharesTag = Intersect(gene.Tags, skill.requiredTags),
                   sharesMechanism = Intersect(mechanisms, skill.mechanisms);
        if (!sharesTag && !sharesMechanism) continue;
        // A skill that stays unavailable even with the gene's tags is no support. The stored flag
        // is tested first, which saves the second check for skills already open.
        if (!skill.isAvailable &&
            !SkillTokenRequirementHelper::IsAvailableByOwnedTokenTags(skill.record.Get(), &tokensWithGene))
            continue;
        // One choice serves both tallies, so a skill is either future or newly unlocked, never
        // both.
        const auto count = skill.isAvailable ? &SkillCounts::future : &SkillCounts::newlyUnlocked;
        if (sharesTag) ++(byTag.*count);
        if (sharesMechanism) ++(byMechanism.*count);
    }
    return {byTag, byMechanism};
}

// The scale weakens only the tag part. With the counts 2, 10 and 1 on both sides and Normal as the
// sole tag: 0.65 * (0.28 * 10.2 + 5.6) = 5.5.
float Context::EstimateSkillSupportScore(const GeneDataSO& gene) const {
    const RelatedSkills related = CountRelatedSkills(gene);
    return 0.65f * (GetSkillSupportScale(gene.Tags) * BuildSkillSupportScore(related.byTag) +
                    BuildMechanismSkillSupportScore(related.byMechanism));
}

// Weakens matches of genes tagged Normal. Normal alone gives 0.28, with one other tag 1.28 / 2 +
// 0.12 = 0.76, with two or more 1. Repeated tags and None do not count as others.
float Context::GetSkillSupportScale(const std::vector<EItemTag>& tags) {
    std::set<EItemTag> distinct(tags.begin(), tags.end());
    distinct.erase(EItemTag::None);
    if (!distinct.contains(EItemTag::Normal)) return 1;
    const auto others = static_cast<float>(distinct.size() - 1);
    return std::min((others + 0.28f) / (others + 1) + 0.12f * others, 1.0f);
}

// The entry is made before the walk, which fills it in place through a reference. An item that
// leads nowhere keeps an empty entry and is not walked again.
const RecipeDrivenAffinityCacheEntry& Context::GetRecipeDrivenAffinityCacheEntry(const std::string& itemId) {
    const auto [entry, isNew] = recipeDrivenAffinityCache_.try_emplace(itemId);
    if (isNew) {
        Walk walk{entry->second};
        CollectRecipeDrivenStrategicAffinities(walk, itemId, 0, 1);
    }
    return entry->second;
}

// Follows each available recipe of an item one step on, taking turns with
// AddEntityStrategicAffinities. The weights along a chain multiply, so a weak step weakens all
// that lies behind it.
void Context::CollectRecipeDrivenStrategicAffinities(Walk& walk, const std::string& itemId, int depth,
                                                     float chainWeight) {
    if (chainWeight <= kNoScore || depth > kMaxWalkDepth || !walk.visited.emplace(itemId, depth).second)
        return;
    for (const CombinableData* recipe : GetRecipesBySourceItem(itemId))
        AddEntityStrategicAffinities(
            walk, recipe->targetID, depth + 1,
            BuildRecipeDrivenTargetAffinityWeight(recipe->targetID, depth) * chainWeight);
}

// Towers and genes with a direction end the walk. It goes on through plain ingredients.
void Context::AddEntityStrategicAffinities(Walk& walk, const std::string& itemId, int depth, float weight) {
    const std::vector<EItemTag>* tags = FindTags(itemId);
    if (weight <= kNoScore || !tags) return;
    // A plain ingredient records nothing itself and only hands on a reduced weight. A tower is
    // recorded even without a strategic tag.
    if (!FindTower(itemId) && !HasAnyStrategicTag(*tags))
        return CollectRecipeDrivenStrategicAffinities(walk, itemId, depth, weight * kPassThroughWeight);
    const RecommendationSignals& signals = RecommendationSignals::CollectEntitySignals(itemId);
    AddStrategicTagWeights(walk.entry.TagAffinities, *tags, weight);
    walk.entry.PlaystyleAffinities.Add(signals.Playstyles, weight);
    walk.entry.MechanismAffinities.Add(signals.Mechanisms, weight);
    TryAppendAffinityEvidence(walk.entry.Evidence, itemId, *tags, Snapshot.OwnedItemCounts[itemId]);
}

// The root makes each further copy count for less. One tower gives 2.05 and four give 3; one gene
// gives 1.9 and four also 3. The caps take hold at 13 towers or 19 genes.
float Context::EvaluateOwnedEntityCommitment(const std::string& itemId) const {
    if (Snapshot.OwnedItemCounts[itemId] < 1) return 0;
    const float copies = std::sqrt(static_cast<float>(Snapshot.OwnedItemCounts[itemId]));
    return FindTower(itemId) ? std::min(1.1f + 0.95f * copies, 4.5f) : std::min(0.8f + 1.1f * copies, 5.5f);
}

// Uses the same test as the walk: a plain gene has no direction of its own, so its tags score 0
// here.
float Context::EstimateEntityStaticStrategicDemandScore(const std::string& itemId) const {
    const std::vector<EItemTag>* tags = FindTags(itemId);
    return tags && (FindTower(itemId) || HasAnyStrategicTag(*tags))
               ? Profile.EstimateStaticTagDemandScore(*tags)
               : 0;
}

// Even an unowned target that nothing asks for starts from 0.85. One owned tower without other
// demand gets 0.9 * 2.05 + 0.85 = 2.695, or 1.67 beyond the first recipe.
float Context::BuildRecipeDrivenTargetAffinityWeight(const std::string& targetId, int depth) const {
    const float weight = 0.9f * EvaluateOwnedEntityCommitment(targetId) + 0.85f +
                         0.12f * EstimateEntityStaticStrategicDemandScore(targetId) +
                         0.16f * Profile.EstimatePlaystyleDemandScore(targetId) +
                         0.2f * Economy.EvaluateOperationEconomyTargetValue(targetId);
    // The clamp comes before the depth factor, so deeper results range from 0.279 to 4.216 and not
    // from 0.45 to 6.8.
    return Clamp(weight, 0.45f, 6.8f) * (depth >= 1 ? kDeepResultWeight : 1);
}

}  // namespace game
