/*
 * Scores one gene as a recommendation for the current board. ScoreGene runs six rules over a
 * shared context, and each rule returns its share of the total while AddReason notes the rule id,
 * score and a sentence for the player on the candidate. The rules weigh the board's leading tags,
 * the recipes the gene would advance, the gene's own recipe, known key pieces, copies already held
 * and rarity. Most of them stand alone, but the duplicate rule reads fields that the two recipe
 * rules write, so it has to run after them.
 */
#include "recommendation/scoring_rules.h"

#include "catalog/records/gene_data.h"
#include "engine/base/exact_math.h"
#include "engine/registry/register.h"

namespace game {

using namespace recommendation;

namespace {

using Context = RecommendationEvaluationContext;
using Candidate = GeneRecommendationCandidateResult;
using Profile = GeneRecommendationBoardProfile;

// A need is an alternative to holding a listed tower, not a further condition. With None, a tower
// is the only way for the pivot to apply.
enum class Need { None, Defense, Guards };

// A gene that opens or pushes a line of towers, once the board has one of them or shows the need.
struct Pivot {
    std::string_view geneId;
    // One held tower of the list is enough. Rows with fewer than three ids leave the rest empty,
    // and those are looked up like the others.
    std::array<std::string_view, 3> towerIds;
    // Added to the total unscaled when the pivot applies, so it competes directly with the scores
    // of the other rules.
    float weight;
    std::string_view summary;
    Need need = Need::None;
};

// The lookup stops at the first row with the gene's id, so a second row for the same gene would
// have no effect. Extra towers belong in the existing row.
constexpr Pivot kPivots[] = {
    {"P_UniversalClay",
     {"T_SapphireWall", "T_SapphireWall_Extend"},
     9,
     "墙体延长链已经启动，万能粘土能立刻把墙系推进到强化分支"},
    {"P_IronThorn", {"T_SapphireWall", "T_SapphireWall_Extend"}, 8, "已有墙体底座，铁棘能直接开启荆棘墙链路"},
    {"P_GlassBottle",
     {"T_SapphireWall", "T_SynergyGun", "T_ChargeGun"},
     6.5f,
     "当前局面对护甲和墙体分支有明显需求，玻璃瓶是高频中枢件",
     Need::Defense},
    {"P_EnergyCell",
     {"T_ChargeGun", "T_SynergyGun"},
     9,
     "充能枪系已经在场，能量电池是回响之枪和集束炮的核心过渡件"},
    {"P_Charger",
     {"T_DarkMatterGun", "T_ChargeGun"},
     7.5f,
     "当前可转黑洞发生器或补充充能成长，充能器是高价值启动件"},
    {"P_AccelHourglass", {"T_ChargeGun", "T_SynergyGun"}, 4.5f, "已有充能武器，沙漏能稳定补足战斗节奏"},
    {"P_Resonator", {"T_ChargeGun", "T_SynergyGun"}, 4, "充能武器数量起来后，共振器的联动收益会明显放大"},
    {"P_IRLaser", {"T_StdSentry", "T_Commander"}, 9, "守卫底座已存在，红外激光能直接打开守卫激光链"},
    {"P_ShadowMaker", {"T_StdSentry"}, 7.5f, "已有标准哨兵，影子制造器能快速转入幻影守卫分支"},
    {"P_Rangefinder",
     {"T_ShadowSentry", "T_Commander"},
     6.5f,
     "守卫体系已经成形，探距仪能把收益推向黑影猎杀者/远距守卫打法"},
    {"P_MechaNest", {}, 5, "当前守卫标签占比不低，机械巢穴能补足静态守卫增益", Need::Guards},
    {"P_SuctionCup", {}, 4, "守卫体系已在场，吸盘适合作为驻停增伤组件", Need::Guards},
    {"P_FlowerBud", {"T_SeedSower", "T_GaiaCannon"}, 8, "自然播种底座已经存在，花蕾能立即打开点播者升级链"},
    {"P_WateringCan",
     {"T_SpikeBallGun", "T_SeedSower"},
     8,
     "自然体系已经具备种子或果实端，水壶是强化刺球分支的关键件"},
    {"P_GrowthHormone",
     {"T_SeedSower", "T_SpikeBallGun"},
     4.5f,
     "自然体系已启动，生长激素能明显放大果实产出"},
    {"P_Weight", {"T_StoneBreaker"}, 7.5f, "重装枪底座已经在场，秤砣是地震/裂变路线的第一关键件"},
    {"P_HeavyWeight",
     {"T_ImpactGenerator", "T_StoneBreaker"},
     8,
     "重装链路已经有承载体，大秤砣能直接推进更高阶分支"},
    {"P_GravityAnchor",
     {"T_Earthshaker", "T_StoneBreaker"},
     8.5f,
     "已有质量型塔，重力锚点是地核裂变炮的强转折件"},
    {"P_SpaceEngine",
     {"T_ForceWaveGun", "T_ImpactGenerator"},
     8.5f,
     "冲击波系已在场，空间引擎能直接开启冲击制造器主链"},
    {"P_ManaOrb", {"T_MagFlowGun", "T_SheepGun"}, 7, "魔力体系已有承载塔，魔力球能稳定打开成长曲线"},
    {"P_ManaCoil", {"T_SheepGun", "T_MagFlowGun"}, 5, "魔力体系已启动，导魔线圈能补足持续魔力来源"},
    {"P_GoldenFleece", {"T_SheepGun"}, 6, "已有变羊枪，金羊毛能放大绵羊路线的事件收益"},
    {"P_ShepherdsBell",
     {"T_RamsHornMagicGun", "T_SheepGun"},
     7,
     "绵羊路线已成形，铃铛是推进永久成长的关键中间件"},
    {"P_FrostPrism",
     {"T_IceSpikeLauncher", "T_PhotonRifle"},
     7,
     "寒冰底座已在场，霜棱镜能把迟缓稳定转成冰冻"},
    {"P_BurstfrostGem",
     {"T_IceSpikeLauncher", "T_LavaGun"},
     7.5f,
     "寒冰或火系底座已存在，爆裂霜石能直接打开混伤转化链"},
    {"P_VoidMatter", {"T_DarkMatterGun"}, 8.5f, "黑洞枪已在场，吞噬物质能直接推进吞灭破坏者"},
};

// Folds repeated ingredients into one entry with a count. A recipe listing the same item twice
// then asks for 2 of it, and a single held unit can't be matched to both places.
ItemCounts BuildRecipeCountMap(const std::vector<std::string>& ingredients) {
    ItemCounts counts;
    for (const std::string& ingredient : ingredients) counts.AddItemCount(ingredient);
    return counts;
}

struct GeneRecommendationRecipeOpportunity {
    // A view into the recipe record's own id, so it is good only as long as that record lives. The
    // list of these stays local to ScoreRecipeProgression.
    std::string_view TargetID;
    float Score;
};

// Passes the score through, so a rule can note its reason and return in one statement. Penalties
// are kept too, because the size is compared without its sign. A score too small to note is still
// returned and still enters the total.
float AddReason(Candidate& candidate, std::string_view ruleId, float score, std::string_view summary) {
    if (std::abs(score) > kNoScore)
        candidate.Reasons.push_back({std::string(ruleId), score, std::string(summary)});
    return score;
}

// The best matching tag decides, and the shares don't add up. With a commitment of 10, a gene with
// the target tag gets 10, one with AllPowerful 7.2, one with Normal 1.8 and others 0.
float ScoreCandidateAgainstArchetypeTag(const Profile& profile, const std::vector<EItemTag>& tags,
                                        EItemTag target) {
    const float commitment = profile.GetTagCommitmentScore(target);
    if (IsAmong(target, tags)) return commitment;
    if (IsAmong(EItemTag::AllPowerful, tags)) return 0.72f * commitment;
    return IsAmong(EItemTag::Normal, tags) ? 0.18f * commitment : 0;
}

// Used when the gene's own tags say nothing. The share starts near 0.32 for a faint affinity,
// grows with its logarithm and stops at 1.25, so many recipes leading to one tag can't raise the
// score without limit. At the cap it exceeds the full share of 1 that a direct tag gives.
float ScoreRecipeAffinityAgainstArchetypeTag(const Profile& profile, const ScoreMap<EItemTag>& affinities,
                                             EItemTag target) {
    if (affinities[target] <= kNoScore) return 0;
    return std::min(0.58f * exact::Log(affinities[target] + 1) + 0.32f, 1.25f) *
           profile.GetTagCommitmentScore(target);
}

std::string BuildTagListText(const std::vector<EItemTag>& tags) {
    std::vector<std::string> names;
    for (const EItemTag tag : tags) names.emplace_back(EnumName(tag));
    return JoinParts(names, " / ");
}

float ScoreArchetypeAffinity(Context& context, const GeneDataSO& gene, Candidate& candidate) {
    const Profile& profile = context.Profile;
    float primary = ScoreCandidateAgainstArchetypeTag(profile, gene.Tags, profile.PrimaryArchetypeTag);
    float secondary = ScoreCandidateAgainstArchetypeTag(profile, gene.Tags, profile.SecondaryArchetypeTag);
    // Recipes are consulted only if neither archetype tag matched directly. One direct match, even
    // the weak one through Normal, keeps the recipe affinities out.
    if (primary <= kNoScore && secondary <= kNoScore) {
        const ScoreMap<EItemTag>& leads = context.GetRecipeDrivenAffinityCacheEntry(gene.ID).TagAffinities;
        primary = ScoreRecipeAffinityAgainstArchetypeTag(profile, leads, profile.PrimaryArchetypeTag);
        secondary = ScoreRecipeAffinityAgainstArchetypeTag(profile, leads, profile.SecondaryArchetypeTag);
    }
    std::vector<EItemTag> matched;
    if (primary > kNoScore) matched.push_back(profile.PrimaryArchetypeTag);
    if (secondary > kNoScore) matched.push_back(profile.SecondaryArchetypeTag);
    // A single archetype lets the secondary tag count for little. With primary 6 and secondary 4
    // the score is 7.68 + 0.72 = 8.4.
    if (!profile.IsComboArchetype)
        return AddReason(candidate, "Archetype", 1.28f * primary + 0.18f * secondary,
                         "当前盘面判定为单一主流派，优先推荐主流派候选：" + BuildTagListText(matched));
    // In a combined archetype, serving both tags earns a flat 2 on top of higher factors: primary
    // 6 and secondary 4 give 6.3 + 3.8 + 2 = 12.1. With primary 6 alone the gene gets 4.68.
    return AddReason(
        candidate, "Archetype",
        matched.size() == 2 ? (0.95f * secondary + 1.05f * primary) + 2 : 0.78f * primary + 0.72f * secondary,
        "当前盘面判定为组合流派，优先推荐能同时服务主副流派的候选：" + BuildTagListText(matched));
}

float ScoreArchetypePivots(const Context& context, Candidate& candidate) {
    const Pivot* pivot = std::ranges::find(kPivots, candidate.GeneID, &Pivot::geneId);
    if (pivot == std::end(kPivots)) return 0;
    // Any one of the three conditions suffices, and meeting several doesn't raise the weight. Rows
    // without towers, such as P_MechaNest, depend wholly on the weight of the Guard tag.
    const bool applies =
        std::ranges::any_of(pivot->towerIds,
                            [&](std::string_view id) { return context.Snapshot.OwnedItemCounts[id] > 0; }) ||
        (pivot->need == Need::Defense && context.Profile.GetDefenseNeedScore() >= 8) ||
        (pivot->need == Need::Guards && context.Profile.TagWeights[EItemTag::Guard] >= 1.2f);
    return applies ? AddReason(candidate, "ArchetypePivot", pivot->weight, pivot->summary) : 0;
}

// One more of what the player has plenty of is worth less.
float EvaluateProgressionTargetStockMultiplier(const Context& context, const std::string& targetId) {
    // The rows must run from most copies to fewest, because the first one reached is used. Four
    // copies skip the rows for 9 and 5 and take the row for 3: 0.65 for a tower, 0.5 for anything
    // else. Towers lose less value than other items at every step.
    const struct {
        std::int32_t least;
        float ofTower, ofOther;
    } kFromCopies[] = {
        {9, 0.5f, 0.18f}, {5, 0.5f, 0.32f}, {3, 0.65f, 0.5f}, {2, 0.8f, 0.68f}, {1, 0.92f, 0.82f}};
    for (const auto& [least, ofTower, ofOther] : kFromCopies)
        if (context.Snapshot.OwnedItemCounts[targetId] >= least)
            return FindTower(targetId) ? ofTower : ofOther;
    return 1;
}

// The candidate is one unit, so it brings a recipe one step nearer.
float EvaluateRecipeOpportunityScore(std::int32_t missingAfter, std::size_t sourceCount, float targetValue) {
    // For a target worth 10, completing the recipe gives 18.5, leaving one item missing 10.5, and
    // leaving more 3. The fixed parts keep a completed recipe worth something even when its target
    // has no value.
    const float base = missingAfter == 0   ? targetValue * 1.05f + 8
                       : missingAfter == 1 ? targetValue * 0.65f + 4
                                           : targetValue * 0.18f + 1.2f;
    // Short recipes are favoured and long ones marked down: a base of 18.5 becomes 20.35 with two
    // ingredients and 16.65 with four or more. Three leave it unchanged.
    return sourceCount == 2 ? base * 1.1f : sourceCount >= 4 ? base * 0.9f : base;
}

// Each relative already accepted takes off 0.12, down to a floor of 0.62 that is reached at the
// fourth. The result depends on the order in which recipes are visited, since the first of a
// family is not reduced. Targets without a family key are never reduced.
float EvaluateProgressionTargetFamilyDiversityMultiplier(
    std::span<const GeneRecommendationRecipeOpportunity> accepted, std::string_view targetId) {
    const std::string_view family = GetEntityFamilyKey(targetId);
    if (family.empty()) return 1;
    const auto relatives = std::ranges::count(
        accepted, family, [](const auto& opportunity) { return GetEntityFamilyKey(opportunity.TargetID); });
    return std::max(1 - 0.12f * static_cast<float>(relatives), 0.62f);
}

// What the result of a completed recipe would complete, or nearly, in its turn.
float EvaluateSecondHopRecipeBonus(Context& context, ItemCounts counts, const CombinableData& completed) {
    for (const std::string& ingredient : completed.sourceIDs) counts.ConsumeItemCount(ingredient);
    counts.AddItemCount(completed.targetID);
    float best = 0, second = 0;
    for (const CombinableData* recipe : context.GetRecipesBySourceItem(completed.targetID)) {
        const std::int32_t missing = counts.CountRecipeMissing(recipe->sourceIDs);
        if (missing > 1) continue;
        const float value = context.EvaluateRecipeTargetValue(recipe->targetID);
        const float bonus = (missing == 0 ? value * 0.45f + 3 : value * 0.2f + 1.5f) *
                            EvaluateProgressionTargetStockMultiplier(context, recipe->targetID);
        // The runner-up has to be updated before the best, while best still holds the earlier
        // maximum. Bonuses of 5, 8 and 6 leave best 8 and second 6, so the function returns 8 +
        // 0.35 * 6 = 10.1. In the other order, a new best would be counted as its own runner-up.
        second = std::max(second, std::min(best, bonus));
        best = std::max(best, bonus);
    }
    return best + 0.35f * second;
}

float ScoreRecipeProgression(Context& context, Candidate& candidate) {
    const ItemCounts& owned = context.Snapshot.OwnedItemCounts;
    ItemCounts afterGain = owned;
    afterGain.AddItemCount(candidate.GeneID);
    std::vector<GeneRecommendationRecipeOpportunity> accepted;
    std::int32_t completed = 0, oneShort = 0;
    for (const CombinableData* recipe : context.GetRecipesBySourceItem(candidate.GeneID)) {
        const std::int32_t missing = afterGain.CountRecipeMissing(recipe->sourceIDs);
        // Skips recipes whose shortfall the extra unit doesn't reduce, such as those that already
        // have enough of this gene. What passes with nothing missing is therefore completed by
        // this very unit.
        if (missing >= owned.CountRecipeMissing(recipe->sourceIDs)) continue;
        const float targetValue = context.EvaluateRecipeTargetValue(recipe->targetID);
        // A target without value is dropped while its recipe stays unfinished, but kept if the
        // recipe is completed.
        if (missing >= 1 && targetValue <= kNoScore) continue;
        float value = EvaluateRecipeOpportunityScore(missing, recipe->sourceIDs.size(), targetValue) *
                      EvaluateProgressionTargetStockMultiplier(context, recipe->targetID) *
                      EvaluateProgressionTargetFamilyDiversityMultiplier(accepted, recipe->targetID);
        if (missing == 1) ++oneShort;
        if (missing == 0) {
            ++completed;
            value += EvaluateSecondHopRecipeBonus(context, afterGain, *recipe);
        }
        accepted.push_back({recipe->targetID, value});
    }
    if (accepted.empty()) return 0;

    // Sorted only after the loop, as the shares below go by rank. Scores of 20, 10, 8 and 6 give
    // 20 + 6 + 2.8 = 28.8. The fourth adds nothing to the score but still counts in
    // RecipeProgressionCount.
    std::ranges::stable_sort(accepted, std::greater(), &GeneRecommendationRecipeOpportunity::Score);
    constexpr float kShareByRank[] = {1, 0.6f, 0.35f};
    std::vector<std::string> names;
    for (std::size_t i = 0; i < std::min(accepted.size(), std::size(kShareByRank)); ++i) {
        candidate.RecipeProgressionScore += accepted[i].Score * kShareByRank[i];
        if (i < 2) names.push_back(GetEntityDisplayName(std::string(accepted[i].TargetID)));
    }
    candidate.RecipeProgressionCount = static_cast<std::int32_t>(accepted.size());
    std::string summary = "拿到后可推进 " + JoinParts(names, " / ");
    if (completed > 0) summary += Format("，其中 {0} 条可立即完成", completed);
    if (oneShort > 0) summary += Format("，另有 {0} 条会推进到只差 1 件", oneShort);
    return AddReason(candidate, "Progression", candidate.RecipeProgressionScore, summary);
}

// Keeps the whole result on the candidate, since ScoreDuplicatePenalty later asks whether the gene
// can be crafted directly.
float ScoreRecipeAccessibility(const Context& context, const GeneDataSO& gene, Candidate& candidate) {
    candidate.Recipe = EvaluateRecipeAccessibility(context.Snapshot, gene);
    return AddReason(candidate, "Recipe", candidate.Recipe.Score, candidate.Recipe.Summary);
}

// Reads what the two recipe rules have left on the candidate.
float ScoreDuplicatePenalty(const Context& context, Candidate& candidate) {
    const std::int32_t count = context.Snapshot.OwnedItemCounts[candidate.GeneID];
    if (count < 2) return 0;
    // The first copy is free and each further one costs 3.5, so three copies give -7. If the gene
    // advances recipes with a score of 16 or more, that shrinks to -2.45, and being directly
    // craftable brings it to about -2.08.
    float penalty = static_cast<float>(1 - count) * 3.5f;
    if (candidate.RecipeProgressionCount >= 1)
        penalty *= candidate.RecipeProgressionScore >= 16 ? 0.35f : 0.6f;
    if (candidate.Recipe.IsDirectCraftable) penalty *= 0.85f;
    return AddReason(candidate, "Duplicate", penalty,
                     Format("当前已持有 {0} 份同名 Gene，适度降低重复推荐权重", count));
}

float GetRarityBaseScore(EItemRarity rarity) {
    return 0.5f * (Profile::ConvertRarityToNumericValue(rarity) - 1);
}

float ScoreRarityConsistency(const Profile& profile, const GeneDataSO& gene, Candidate& candidate) {
    const float rarity = Profile::ConvertRarityToNumericValue(static_cast<EItemRarity>(gene.RankLevel));
    const float average = std::max(profile.AverageRarityValue, 1.0f), distance = std::abs(rarity - average);
    // A board of mixed rarities accepts a wider range. A deviation of 1 gives a tolerance of 1.4,
    // while a uniform board gets the lower bound of 0.65, which also keeps the division below from
    // meeting zero.
    const float tolerance = Clamp(0.85f * profile.RarityStdDeviation + 0.55f, 0.65f, 2.1f);
    // With average 2, rarity 3 and tolerance 1.4, the distance of 1 leaves 4.8 * (1 - 1 / 1.4),
    // about 1.37. Past the tolerance this part is 0, and the penalty starts only 0.65 further out,
    // so there is a neutral band between.
    float score = 4.8f * Clamp01(1 - distance / tolerance);
    if (distance <= 0.35f)
        score += 1.2f;
    else if (distance >= tolerance + 0.65f)
        score -= std::min(1.15f * (distance - tolerance), 2.8f);
    score += 0.45f * GetRarityBaseScore(static_cast<EItemRarity>(gene.RankLevel));
    if (std::abs(score) <= kNoScore) return 0;
    return AddReason(
        candidate, "Rarity", score,
        Format("当前盘面稀有度均值 {0:F2}，候选稀有度 {1:F2}，偏差 {2:F2}", average, rarity, distance));
}

}  // namespace

// A result of 0 can mean that the rule gave nothing or that its score was too small to note. Each
// rule notes at most one reason, so the first match is the only one.
float Candidate::GetReasonScore(std::string_view ruleId) const {
    const auto reason = std::ranges::find(Reasons, ruleId, &GeneRecommendationReason::RuleId);
    return reason == Reasons.end() ? 0 : reason->Score;
}

Candidate recommendation::ScoreGene(Context& context, const GeneDataSO& gene) {
    Candidate candidate{.GeneID = gene.ID, .GeneData = &gene};
    // Separate statements fix the order of the calls. Within a single sum the operands could be
    // evaluated in any order, and the duplicate rule might then read recipe fields that are still
    // empty.
    const float archetype = ScoreArchetypeAffinity(context, gene, candidate);
    const float progression = ScoreRecipeProgression(context, candidate);
    const float recipe = ScoreRecipeAccessibility(context, gene, candidate);
    const float pivot = ScoreArchetypePivots(context, candidate);
    const float duplicate = ScoreDuplicatePenalty(context, candidate);
    const float rarity = ScoreRarityConsistency(context.Profile, gene, candidate);
    candidate.TotalScore = archetype + progression + pivot + recipe + duplicate + rarity;
    // A stable sort, so reasons with equal scores stay in the order the rules ran. Penalties end
    // up last.
    std::ranges::stable_sort(candidate.Reasons, std::greater(), &GeneRecommendationReason::Score);
    return candidate;
}

GeneRecipeAccessibility recommendation::EvaluateRecipeAccessibility(
    const GeneRecommendationSnapshot& snapshot, const GeneDataSO& gene) {
    // Returns with MissingCount 0 but IsDirectCraftable false, so a count of 0 alone doesn't mean
    // that the gene can be crafted.
    if (gene.CombFormula.empty()) return {.Summary = "基础 Gene 不因没有上游配方而被扣分"};
    GeneRecipeAccessibility recipe{.HasRecipe = true,
                                   .TotalRequiredCount = static_cast<std::int32_t>(gene.CombFormula.size())};
    recipe.RequiredCounts = BuildRecipeCountMap(gene.CombFormula);
    for (const auto& [id, required] : recipe.RequiredCounts) {
        // Field items are used first, and storage covers only what remains. If 3 are required with
        // 1 on the field and 5 stored, the matches are 1 and 2 and nothing is missing. Surplus
        // units never make up for another ingredient.
        const std::int32_t onField = std::min(required, snapshot.FieldItemCounts[id]);
        const std::int32_t stored = std::min(required - onField, snapshot.StoredItemCounts[id]);
        recipe.FieldMatchedCount += onField;
        recipe.StoredMatchedCount += stored;
        recipe.MissingCount += required - onField - stored;
    }
    recipe.IsDirectCraftable = recipe.MissingCount == 0;
    recipe.IsOneStepAway = recipe.MissingCount == 1;
    switch (recipe.MissingCount) {
        case 0:
            recipe.Score = 4.5f;
            recipe.Summary =
                Format(recipe.StoredMatchedCount == 0 ? "原料匹配 {0}/{1}，可立即在场上直接合成"
                                                      : "原料匹配 {0}/{1}，场上与储物箱合起来可直接合成",
                       recipe.FieldMatchedCount + recipe.StoredMatchedCount, recipe.TotalRequiredCount);
            break;
        case 1:
            recipe.Score = 2.5f;
            recipe.Summary = "自身上游配方只差 1 个，作为捷径有一定价值";
            break;
        case 2:
            recipe.Score = 0.75f;
            recipe.Summary = "自身上游配方还有基础进度，但优先级低于直接推进现有盘面";
            break;
        // With three or more missing the score stays 0, and the summary remains readable on the
        // candidate's Recipe.
        default: recipe.Summary = Format("当前距离自身上游配方还差 {0} 个原料", recipe.MissingCount);
    }
    return recipe;
}

// "T_A2" and "T_A13" both give "T_A". The result is a view into the id passed in, so that string
// must outlive it.
std::string_view recommendation::GetEntityFamilyKey(std::string_view id) {
    const std::size_t last = id.find_last_not_of("0123456789");
    return last == id.npos || last + 1 == id.size() ? std::string_view() : id.substr(0, last + 1);
}

}  // namespace game
