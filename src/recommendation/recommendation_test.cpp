/*
 * Pins the numbers and texts of gene recommendation. The plain tests build small boards by hand
 * and check profile weights, scoring rules and report texts against worked values, so a changed
 * constant shows up here first. The fixture tests start the game with its real records and check
 * how parts agree: the full search with the sliced one, the export with its result, a saved build
 * with the board made from it.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "engine/registry/register.h"
#include "recommendation/build_gene_recommendation_utility.h"
#include "recommendation/gene_recommendation_module.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"

namespace game {
namespace {

using Module = GeneRecommendationModule;
using Snapshot = GeneRecommendationSnapshot;
using Profile = GeneRecommendationBoardProfile;
using Unit = GeneRecommendationUnitSnapshot;
using Mechanism = MechanismExplanationType;

// Adds the units in the order listed, each as many times as its count, so a test can also vary the
// order of adding.
Snapshot BoardOf(std::initializer_list<std::pair<int, Unit>> units) {
    Snapshot board{{.OnlyUnlockedGenes = false}};
    for (const auto& [count, unit] : units)
        for (int i = 0; i < count; ++i) board.AddUnit(unit);
    return board;
}

// The demands of an empty board are the baseline that needs start from, so a change to those
// constants moves these five numbers together.
TEST(BoardProfile, AnEmptyBoardAsksForDefenceAndAWeakOneForDamage) {
    const Profile empty = BuildBoardProfile({});
    EXPECT_FLOAT_EQ(empty.GetDefenseNeedScore(), 10.2f);
    for (const auto& [mechanism, demand] : {std::pair{Mechanism::Shield, 1.674f},
                                            {Mechanism::Spike, 1.540f},
                                            {Mechanism::Shadow, 1.205f},
                                            {Mechanism::Trap, 1.336f}})
        EXPECT_NEAR(empty.MechanismDemand[mechanism], demand, 0.001f);

    // Ten towers with an attack of 3 and no bullets: numerous, but weak. Bullet and poison demand
    // answer that.
    const Profile weak = BuildBoardProfile(
        BoardOf({{10, {.ID = "T_X", .IsTower = true, .Atk = 3, .AttackSpeed = 1, .BulletNum = 0}}}));
    EXPECT_NEAR(weak.TagDemand[EItemTag::Bullet], 1.4f, 1e-4f);
    EXPECT_NEAR(weak.TagDemand[EItemTag::Poison], 0.91f, 1e-4f);
    EXPECT_NEAR(weak.MechanismDemand[Mechanism::Poisoned], 0.3536f, 1e-4f);
}

// The pairs are unit counts of Guard and Bullet. Thirty Normal units outnumber both and still do
// not become the archetype. Neither ratio nor gap of the counts decides alone: 7 of 10 is closer
// than 2 of 3 and yet no combination, while 15 of 20 is one despite the widest gap.
TEST(BoardProfile, TwoTagsOfLikeWeightAreACombination) {
    for (const auto& [first, second, isCombo] : {std::tuple{3, 2, true}, {10, 7, false}, {20, 15, true}}) {
        const Profile profile =
            BuildBoardProfile(BoardOf({{30, {.ID = "P_X", .Tags = {EItemTag::Normal}}},
                                       {second, {.ID = "P_X", .Tags = {EItemTag::Bullet}}},
                                       {first, {.ID = "P_X", .Tags = {EItemTag::Guard}}}}));
        // Guard units are added last, so the primary tag cannot come from the order of adding.
        EXPECT_EQ(profile.PrimaryArchetypeTag, EItemTag::Guard);
        EXPECT_EQ(profile.IsComboArchetype, isCombo) << first;
        if (first == 20) {
            EXPECT_FLOAT_EQ(profile.GetTagCommitmentScore(EItemTag::Guard), 11.4f);
        }
    }
}

TEST(BoardProfile, AssetsCountByWhereTheyLieAndWhatIsPledged) {
    const Unit ring{.ID = "P_GoldRing", .FixedAssetCoinValue = 150}, contract{.ID = "P_MortgageContract"};
    // A stored asset counts 0.55 of one on the field: the quality of 1.45 for a ring of 120 coins
    // or more becomes 0.7975, and its 0.96 from safes becomes 0.528.
    const Profile lost = BuildBoardProfile(BoardOf({{1,
                                                     {.ID = "P_GoldRing",
                                                      .IsStored = true,
                                                      .WasWarpPortalDestroyed = true,
                                                      .FixedAssetCoinValue = 150}}}));
    EXPECT_FLOAT_EQ(lost.FixedAssetQualityWeight, 0.7975f);
    EXPECT_FLOAT_EQ(lost.WarpPortalStoredAssetWeight, 0.55f);
    EXPECT_FLOAT_EQ(lost.SafeGeneratedAssetWeight, 0.528f);

    const Profile key = BuildBoardProfile(BoardOf({{1, {.ID = "P_SafeKey", .IsMortgaged = true}}}));
    // Tuples compare with ==, so these weights must equal the literals exactly, without the
    // tolerance of EXPECT_FLOAT_EQ.
    EXPECT_EQ(
        std::tuple(key.MortgagedCarrierWeight, key.MortgagedHighLeverageWeight, key.MortgagedEntryLossWeight,
                   key.MortgagedOperationLossWeight, key.SafeGeneratedAssetWeight, key.TreasureAssetWeight),
        std::tuple(0.92f, 1.0f, 1.0f, 0.35f, 0.18f, 0.10f));

    // The contract must find the ring whether it was added before or after it, so the sum is 0.94
    // both ways.
    for (const Snapshot& board : {BoardOf({{1, ring}, {1, contract}}), BoardOf({{1, contract}, {1, ring}})})
        EXPECT_FLOAT_EQ(BuildBoardProfile(board).MortgageGeneratedAssetWeight, 0.22f + 0.72f);

    // The values are added out of order, with the highest in the middle, so neither a rising nor a
    // falling list is taken for granted.
    const auto stored = [](int coins) {
        return std::pair(1, Unit{.ID = "P_X", .IsStored = true, .FixedAssetCoinValue = coins});
    };
    AssetProfile vault;
    // Runs this one step on a bare asset profile, so the rest of the board profile cannot blur the
    // two numbers.
    vault.FinalizeOffshoreVaultCoverageProfile(BoardOf({stored(10), stored(150), stored(50)}), 2);
    EXPECT_FLOAT_EQ(vault.OffshoreVaultOverflowValueWeight, 0.28f);
    EXPECT_NEAR(vault.OffshoreVaultStoredPayoutBoost, 1.331f, 0.001f);
}

// A score here jumps at fixed amounts instead of growing evenly. The step at 6 coins is held from
// both sides by 5 and 6; the later ones are checked at a single amount.
TEST(BoardProfile, CoinsSkillsAndCommitmentCountInSteps) {
    for (const auto& [coins, state] :
         {std::pair{5, 0.06f}, {6, 0.22f}, {12, 0.48f}, {25, 0.82f}, {40, 1.1f}, {60, 1.45f}})
        EXPECT_EQ(BuildBoardProfile({.CurrentEffectiveCoin = coins}).CoinScalingStateScore, state);

    // Seven levels of one skill and a second skill of the same tag still come to less than 1, so
    // levels must not simply be multiplied in.
    const Profile skilled =
        BuildBoardProfile({.OwnedSkills = {{.ID = "S_X", .Stack = 7, .RequiredTags = {EItemTag::Mana}},
                                           {.ID = "S_ManaToken", .RequiredTags = {EItemTag::Mana}}}});
    EXPECT_FLOAT_EQ(skilled.TagWeights[EItemTag::Mana], 0.86f);

    // A low weight commits to nothing, and higher ones are not passed on unchanged: 2.4 gives 0, 6
    // gives 4.14 and 20 gives 12.
    for (const auto& [tag, weight, commitment] : {std::tuple{EItemTag::Poison, 2.4f, 0.0f},
                                                  {EItemTag::Bullet, 6.0f, 4.14f},
                                                  {EItemTag::Poison, 20.0f, 12.0f}}) {
        Profile profile;
        profile.TagWeights.Add(tag, weight);
        EXPECT_FLOAT_EQ(profile.GetTagCommitmentScore(tag), commitment);
    }
    // The family is the id without its trailing digits. An id without such digits has none, and
    // neither has one made of digits alone.
    for (const auto& [id, family] :
         {std::pair{"P_Connector2", "P_Connector"}, {"T_1000", "T_"}, {"T_Gun", ""}, {"47", ""}})
        EXPECT_EQ(recommendation::GetEntityFamilyKey(id), family);
}

// One coin moves quality from 1.02 to 1.45 and the safe weight from 0.72 to 0.96, while the
// capital weight stays at 1.0.
TEST(BoardProfile, AnAssetOfAHundredAndTwentyCoinsIsAHighOne) {
    for (const auto& [coins, quality, fromSafes] : {std::tuple{119, 1.02f, 0.72f}, {120, 1.45f, 0.96f}}) {
        const Profile p =
            BuildBoardProfile(BoardOf({{1, {.ID = "P_GoldRing", .FixedAssetCoinValue = coins}}}));
        EXPECT_EQ(std::tuple(p.FixedAssetCapitalWeight, p.FixedAssetQualityWeight,
                             p.FieldNativeFixedAssetWeight, p.SafeGeneratedAssetWeight),
                  std::tuple(1.0f, quality, 1.0f, fromSafes));
    }
    // Both numbers again carry the stored share of 0.55: 0.66 * 0.55 = 0.363 and 0.48 * 0.55 =
    // 0.264.
    const Profile stored = BuildBoardProfile(
        BoardOf({{1, {.ID = "P_MortgageContract", .IsStored = true, .Rarity = EItemRarity::Rank3}}}));
    EXPECT_FLOAT_EQ(stored.MortgageGeneratedAssetWeight, 0.363f);
    EXPECT_FLOAT_EQ(stored.ConversionAssetWeight, 0.264f);
}

TEST(GeneScoring, TheRulesGiveTheirWorkedNumbers) {
    // Scores one made-up gene that is crafted from two P_A and one P_B. Board and recipes are
    // handed in, so the real records do not decide the result.
    const auto score = [](Snapshot board, std::int32_t rank, std::vector<CombinableData> recipes = {}) {
        GeneDataSO gene;
        gene.ID = "P_C";
        gene.RankLevel = rank;
        gene.CombFormula = {"P_A", "P_A", "P_B"};
        RecommendationEvaluationContext context(std::move(board), std::move(recipes));
        return recommendation::ScoreGene(context, gene);
    };
    // The empty board gives the base of 6 that the next two cases are compared with: a gene of
    // rank 2 beside a Rank3 unit gains a little, one of rank 5 beside a Rank2 unit drops below 0.
    EXPECT_FLOAT_EQ(score({}, 0).TotalScore, 6);
    EXPECT_FLOAT_EQ(score(BoardOf({{1, {.ID = "P_X", .Rarity = EItemRarity::Rank3}}}), 2).TotalScore, 6.45f);
    EXPECT_FLOAT_EQ(score(BoardOf({{1, {.ID = "P_X", .Rarity = EItemRarity::Rank2}}}), 5).TotalScore,
                    -1.675f);
    // Looks at a single rule, so other rules can change without touching the penalty for three
    // copies already owned.
    EXPECT_FLOAT_EQ(score(BoardOf({{3, {.ID = "P_C"}}}), 0).GetReasonScore("Duplicate"), -7);

    // One P_A lies on the field, the other and the P_B in storage, so the ingredients are complete
    // just when both places are added up. The third recipe takes two P_C, which a single new copy
    // cannot finish.
    const auto craftable = score(
        BoardOf(
            {{1, {.ID = "P_A"}}, {1, {.ID = "P_A", .IsStored = true}}, {1, {.ID = "P_B", .IsStored = true}}}),
        0, {{{"P_C", "P_B"}, "T_Line1"}, {{"P_C", "P_A"}, "T_Line2"}, {{"P_C", "P_C"}, "T_Far"}});
    EXPECT_EQ(craftable.Recipe.Summary, "原料匹配 3/3，场上与储物箱合起来可直接合成");
    // The first finished recipe counts in full and the second at 0.6 * 0.88, together 13.4464.
    // T_Far adds nothing to it.
    EXPECT_FLOAT_EQ(craftable.RecipeProgressionScore, 8.8f + 0.6f * 8.8f * 0.88f);
    EXPECT_EQ(craftable.Reasons.front().Summary, "拿到后可推进 T_Line1 / T_Line2，其中 2 条可立即完成");
    EXPECT_FLOAT_EQ(
        RecommendationEvaluationContext::GetSkillSupportScale({EItemTag::Normal, EItemTag::Poison}), 0.76f);
    // Five pieces beyond the first would damp by 5 * 0.22 = 1.1, which is held at 1. Without need
    // to win anything back, 1 - 0.4 remains.
    EXPECT_FLOAT_EQ(OperationEconomy::GetOperationEconomyRoleScale(6, 0), 0.6f);
}

// Tests on this fixture read the live game and its records, so they start it before anything else.
class Recommendation : public PlayFixture {};

TEST_F(Recommendation, TheLiveBoardGetsTheSameGeneAtOnceAndInSlices) {
    StartOnOpenBoard(*this);
    WaitForShop(*this);
    PutUnit(*this, "T_ChargeGun", {1, 3});
    DropIntoTray(*this, "P_GoldRing");
    const GeneRecommendationResult result = Module::RecommendBestGene();
    EXPECT_EQ(result.Snapshot.FieldItemCounts["T_ChargeGun"], 1);
    // The ring was dropped into the tray, and the snapshot has to list it as stored, not as on the
    // field.
    ASSERT_EQ(result.Snapshot.StoredGenes.size(), 1u);
    EXPECT_GT(recommendation::ResolveConfiguredFixedAssetCoinValue("P_GoldRing"), 0);
    ASSERT_EQ(result.Candidates.size(), 5u);
    const auto& summary = result.FilterSummary;
    // A gene is either passed or filtered, so one that slips out without being counted breaks this
    // sum.
    EXPECT_EQ(summary.PassedCount + summary.FilteredCount, summary.TotalGeneIdCount);
    EXPECT_EQ(summary.SampleFilteredGenes.size(), 12u);

    auto search = Module::BeginBestCandidateSearch(result.Snapshot);
    // Starts at 1 because the call that ends the loop is not counted inside it.
    int steps = 1;
    while (!Module::StepBestCandidateSearch(search, 12)) ++steps;
    // Rounds up: 25 genes take three slices, 24 take two. So filtered genes use up the slice as
    // well, and the call that reaches the last gene must itself report the end.
    EXPECT_EQ(steps, (summary.TotalGeneIdCount + 11) / 12);
    EXPECT_EQ(search.BestCandidate->GeneID, result.BestCandidate->GeneID);
    // With the winner excluded, the fast path has to arrive at the second place of the full
    // ranking.
    EXPECT_EQ(Module::RecommendBestGeneFast({.ExcludedGeneIds = {result.BestCandidate->GeneID}})
                  .BestCandidate->GeneID,
              result.Candidates[1].GeneID);
}

// Checks the whole scoring on real records instead of single numbers: on a board built around one
// tag, the best gene has to help that tag.
TEST_F(Recommendation, ABoardOfOneKindGetsAGeneThatServesIt) {
    Start();
    for (const EItemTag tag : {EItemTag::Poison, EItemTag::Freeze, EItemTag::Wealth}) {
        // As early in a run: the commonest towers and genes of the kind, and its token.
        Snapshot board{{.OnlyUnlockedGenes = false}};
        board.TokenSystemEnabled = true;
        board.OwnedTokenTags = {EItemTag::Normal, EItemTag::Bullet, EItemTag::Defend, tag};
        board.AppendAllKnownSkills();
        std::string report;
        const auto addCommonest = [&](const auto& records, std::size_t count) {
            std::vector<Unit> units;
            for (const auto& [id, record] : records)
                if (IsAmong(tag, record->Tags)) units.push_back(*Unit::OfRecord(id));
            // The sort is stable, so units of equal rarity keep the order of the records and the
            // board is the same from run to run.
            std::ranges::stable_sort(units, {}, &Unit::Rarity);
            // The count is limited to what exists, as first() must not ask for more than the span
            // holds. Each unit is a copy, so setting attack and speed leaves the records alone and
            // gives the three boards equal strength per unit.
            for (Unit unit : std::span(units).first(std::min(count, units.size()))) {
                unit.Atk = 10;
                unit.AttackSpeed = 1;
                report += unit.ID + " ";
                board.AddUnit(unit);
            }
        };
        addCommonest(GameBlackBoard::TowersSO, 4);
        addCommonest(GameBlackBoard::GenesSO, 2);
        const auto ranking = Module::RecommendGenes(board);
        for (const auto& candidate : ranking)
            report += Format("\n{0} {1:F1}: {2}", candidate.GeneID, candidate.TotalScore,
                             Module::BuildReasonSummary(&candidate, 3));
        // Stores the ranking with the test's results, so it can be read even when the test passes.
        RecordProperty(std::string(EnumName(tag)), report);

        // It is of the kind, or it completes a recipe for a tower or gene that is.
        const Module::Candidate& best = ranking.front();
        // Counts the board as if the gene were already taken, which is what a recipe needs in
        // order to be complete.
        ItemCounts withBest = board.OwnedItemCounts;
        withBest.AddItemCount(best.GeneID);
        // The recipe must use the gene itself, or one that the board could finish anyway would
        // pass. The tags of its target are looked up last, after the cheaper conditions hold.
        const bool completes = std::ranges::any_of(GameBlackBoard::ComboData->data, [&](const auto& recipe) {
            return IsAmong(best.GeneID, recipe.sourceIDs) &&
                   withBest.CountRecipeMissing(recipe.sourceIDs) == 0 &&
                   IsAmong(tag, *recommendation::FindTags(recipe.targetID));
        });
        EXPECT_TRUE(IsAmong(tag, best.GeneData->Tags) || completes) << report;
        EXPECT_GT(best.GetReasonScore("Archetype"), 0) << report;
    }
}

// The signals are read from the records' descriptions, so rewording a text can change what an item
// is taken to serve. These ids guard against that in both directions.
TEST_F(Recommendation, TheRecordsOwnTextsTellWhatTheyServe) {
    using Playstyle = RecommendationPlaystyleSignal;
    Start();
    EXPECT_TRUE(RecommendationSignals::CollectEntitySignals("P_Charger").Has(Playstyle::AdjacencyScaling));
    EXPECT_TRUE(RecommendationSignals::CollectSkillSignals(SkillRecord("S_Skillet")).Has(Playstyle::Bounce));
    EXPECT_TRUE(IsAmong(Mechanism::Seed,
                        RecommendationSignals::CollectSkillSignals(SkillRecord("S_SowingBag")).Mechanisms));
    Snapshot board = Module::CaptureSnapshot();
    board.PopulateCurrentWeaponSnapshot("MagicWand");
    // The weapon's signals exist only after the snapshot has been filled for that weapon, hence
    // the call before.
    EXPECT_TRUE(IsAmong(Mechanism::Sheep, board.CurrentWeaponSignals.Mechanisms));
    // The keywords are Chinese, so a text in plain Latin letters says nothing.
    for (const Ref<SkillDataSO>& skill : board.AllSkills)
        EXPECT_TRUE(std::ranges::any_of(skill->Description, [](char letter) { return letter & 0x80; }))
            << skill->ID;
    // Skills and units are read by different collectors, and the S_ prefix decides which one is
    // asked.
    const auto has = [](const std::string& id, Playstyle playstyle) {
        return id.starts_with("S_")
                   ? RecommendationSignals::CollectSkillSignals(SkillRecord(id)).Has(playstyle)
                   : RecommendationSignals::CollectEntitySignals(id).Has(playstyle);
    };
    for (const char* id : {"P_CoinAmulet", "P_CoinCoil", "P_GoldenThorn", "P_MidasStone", "T_CoinRain"})
        EXPECT_TRUE(has(id, Playstyle::CoinScaling)) << id;
    for (const char* id : {"T_BloodWall", "P_WhiteLily", "P_LizardTails", "P_RegenCoating", "P_SanguineMist"})
        EXPECT_TRUE(has(id, Playstyle::StorageRecovery)) << id;
    // The counterpart to the list above: these must not be taken for recovery.
    for (const char* id : {"T_BerserkMine", "T_MartyrSpikes", "P_ChainedDetonator"})
        EXPECT_FALSE(has(id, Playstyle::StorageRecovery)) << id;
    for (const char* id : {"S_WealthToken", "S_BulletToken", "S_GuardToken"})
        EXPECT_FALSE(has(id, Playstyle::TreasureAccess)) << id;
    // A gene needs every one of its tags among the tokens, and most have this one.
    EXPECT_TRUE(!board.TokenSystemEnabled || IsAmong(EItemTag::Normal, board.OwnedTokenTags));
}

// Wealth comes to 2 and leads, the three at 1 follow by name, and Mana at kNoScore is left out. A
// fixed order matters because float sums depend on it.
TEST(GeneScoring, EqualAffinitiesAreSummedInTheOrderOfTheirNames) {
    ScoreMap<EItemTag> affinities;
    affinities.Add({EItemTag::Poison, EItemTag::Freeze, EItemTag::Bullet, EItemTag::Wealth}, 1);
    affinities.Add(EItemTag::Wealth, 1);
    affinities.Add(EItemTag::Mana, kNoScore);
    std::string order;
    // Each name is followed by a space, so the expected text ends with one too.
    for (const auto& [tag, affinity] : GetSortedAffinityPairs(affinities))
        order += Format("{0} ", EnumName(tag));
    EXPECT_EQ(order, "Wealth Bullet Freeze Poison ");
}

TEST(RecommendationReport, RulesAreTotalledAndTheWeightiestComesFirst) {
    // The two Archetype reasons total 1.5 - 2 = -0.5, which puts them behind the unnamed 0.5. One
    // summary holds a line break, to show where it is kept and where it is escaped.
    const Module::Candidate candidate{
        .Reasons = {{"Archetype", 1.5f, ""}, {"Archetype", -2, "a\nb"}, {"Recipe", 3, "c"}, {"", 0.5f, ""}}};
    // A limit of 0 shows all rules. The summary in brackets comes from the second Archetype
    // reason, as the first has none.
    EXPECT_EQ(Module::BuildRuleScoreSummary(&candidate, 0),
              "Recipe:3.00x1(c) ; UnknownRule:0.50x1 ; Archetype:-0.50x2(a\nb)");
    // The limit counts reasons as listed: the first has no summary and is left out, and Recipe in
    // third place is not reached.
    EXPECT_EQ(Module::BuildReasonSummary(&candidate, 2), "Archetype:-2.00(a\nb)");
    EXPECT_EQ(Module::BuildTopRuleId(&candidate), "Recipe");
    EXPECT_EQ(Module::BuildRuleScoreSummary(nullptr, 0), "无规则汇总");

    const GeneRecommendationResult result{.Candidates = {candidate}};
    const std::string report = Module::BuildStructuredDebugReport(&result, 0);
    // In this report a line holds one field, so the break inside the summary has to be written as
    // a backslash and an n.
    for (const char* lines : {"\n        Score=-2.00\n        Summary=a\\nb\n",
                              "\n  MechanismWeights:\n    []\n  PlaystyleWeights:\n",
                              "\n    FieldUnitWeight=1.00\n", "\n  TokenSystemEnabled=False\n"})
        EXPECT_NE(report.find(lines), std::string::npos) << lines << report;
    // The last reason has an empty summary, and no line break follows it.
    EXPECT_TRUE(report.ends_with("Summary="));
}

TEST_F(Recommendation, ReportAndExportShowAsManyCandidatesAsAskedFor) {
    Start();
    const GeneRecommendationResult result = Module::RecommendBestGene();
    const std::string report = Module::BuildStructuredDebugReport(&result, 2);
    // Count tells how many candidates there are, OutputCount how many are printed, so a shortened
    // report still shows that it is one.
    EXPECT_NE(report.find("  Count=5\n  OutputCount=2\n  - Rank=1\n    Exists=true\n    GeneID=" +
                          result.BestCandidate->GeneID),
              std::string::npos);
    EXPECT_EQ(report.find("Rank=3"), std::string::npos);

    const JsonValue json = ParseJson(Module::BuildStructuredDebugJson(&result, 2));
    // Compared exactly, so the score has to survive being written as text and read back.
    EXPECT_EQ(json.Find("BestScore")->AsFloat(), result.BestCandidate->TotalScore);
    EXPECT_EQ(json.Find("Candidates")->Items().size(), 2u);
    // Adding a metric or a count to the export means raising its number here; the 6 is one need
    // for each role.
    for (const auto& [list, size] : {std::pair{"Metrics", 39u}, {"Counts", 9u}, {"RoleNeeds", 6u}})
        EXPECT_EQ(json.Find("Snapshot")->Find("OperationEconomy")->Find(list)->Items().size(), size);
    EXPECT_EQ(Module::BuildStructuredDebugExportData(nullptr, 0).Find("Status")->AsText(), "NullResult");
}

// Builds a saved game with good and bad entries side by side and checks that the board keeps the
// first and drops the rest.
TEST_F(Recommendation, AnExportedBuildGetsItsBonusesMortgagesAndCoinsBack) {
    using Utility = BuildGeneRecommendationUtility;
    Start();
    const TowerDataSO* tower = nullptr;
    // Runs to the end and keeps the last match. A tower of one cell is needed so that the two
    // placed below touch the contract, or miss it, by position alone.
    for (const auto& [id, record] : GameBlackBoard::TowersSO)
        if (record->Shape == GridCellsShape::s1x1 && record->Atk > 0) tower = record.Get();
    ASSERT_TRUE(tower);
    const auto bonus = [](AttributeModifierOperation operation, float value) {
        return AttributeSourceSnapshot{
            .AttributeKey = "Combat.Attack",
            .Operation = operation,
            .Value = ModifierValueSnapshot{.Kind = GameplayModifierValueKind::Float, .FloatValue = value}};
    };
    // The health is far above what a tower has, so the ratio below must be held at 1.
    UnitPersistentSnapshot saved{.Health = 999999, .Metadata = UnitPersistenceMetadataSnapshot()};
    // Expected is the base with its percentage first and the flat bonus after: an attack of 10
    // becomes 10 * 1.5 + 5 = 20. The PercentAdd of 9 must leave no trace, and the empty entry must
    // be skipped.
    saved.Metadata->PermanentSources = {{bonus(AttributeModifierOperation::FlatAdd, 5),
                                         bonus(AttributeModifierOperation::BasePercentAdd, 0.5f),
                                         bonus(AttributeModifierOperation::PercentAdd, 9), std::nullopt}};
    const Utility::BuildData build{
        .currentRealCoin = 25,
        .skills = {{"S_OffshoreVault", 1}, {"S_BigPolicy", 0}},
        .towers = {{.id = tower->ID, .gridPos = {-1, 0}, .persistentSnapshot = saved},
                   {tower->ID, {-1, -1}, -1},
                   {"T_Unknown"}},
        .genes = {{"P_MortgageContract"}, {"P_GoldRing", {20, 20}}, {"P_IronPaddle", {30, 30}}},
        .storageItems = {{"P_GoldRing", 100}, {"P_GoldRing", 500, true}}};

    std::optional<GeneRecommendationResult> result;
    std::string log, error;
    // Asserted, because the lines after it read the result.
    ASSERT_TRUE(Utility::TryRecommendFromBuildData(&build, {}, true, result, log, error)) << log << error;
    const Snapshot& board = result->Snapshot;
    // The unknown tower is dropped without failing the whole build.
    ASSERT_EQ(board.FieldTowers.size(), 2u);
    EXPECT_FLOAT_EQ(board.FieldTowers[0].Atk, static_cast<float>(tower->Atk) * 1.5f + 5);
    EXPECT_EQ(board.FieldTowers[0].HpRatio, 1);
    EXPECT_TRUE(board.FieldTowers[0].IsMortgaged);
    EXPECT_FALSE(board.FieldTowers[1].IsMortgaged) << "a corner is no contact";
    EXPECT_EQ(board.FieldItemCounts["P_IronRuler"], 1) << "an id that was given up";
    // The skill saved at level 0 does not count as owned.
    EXPECT_EQ(board.OwnedSkills.size(), 1u);
    EXPECT_EQ(board.OffshoreVaultVirtualCoinContribution, 30);
    EXPECT_GT(board.MortgageVirtualCoinContribution, 0);
    // Real coins, vault, mortgage and the configured value of one ring make up the total, although
    // the build lists three rings.
    EXPECT_EQ(board.CurrentEffectiveCoin,
              25 + 30 + board.MortgageVirtualCoinContribution +
                  recommendation::ResolveConfiguredFixedAssetCoinValue("P_GoldRing"));
    EXPECT_TRUE(result->BestCandidate);
    EXPECT_EQ(log.find("mainsave"), std::string::npos) << "the running game keeps its progress";
}

}  // namespace
}  // namespace game
