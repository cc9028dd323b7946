/*
 * Pins down the text formats and small rules that difficulty data relies on: typed parameters,
 * values by level, rewards, saved state and effects on enemies. The parameter tests cover both
 * directions, since typed text is built from types and raw values and read back by position.
 */
#include "engine/base/log.h"
#include "engine/registry/records.h"
#include "run/difficulty/difficulty_data.h"
#include "run/difficulty/difficulty_level_data.h"
#include "run/difficulty/difficulty_parameters.h"
#include "run/difficulty/run_difficulty_state.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(DifficultyParameters, GetTheirTypes) {
    using Utility = DifficultyParameterUtility;
    // Types and values pair up by position after trimming; a value beyond the last type becomes a
    // string.
    EXPECT_EQ(Utility::BuildTypedParamValues("int;float", "3, 12.5 ,x"), "int,3;float,12.5;string,x");
    EXPECT_EQ(Utility::BuildTypedParamValues("int", "3,4"), "int,3;string,4");
    EXPECT_EQ(Utility::BuildTypedParamValues("int", " "), "");
    // Case doesn't matter and only the first type counts. Halves go to the even number: 2.5 gives
    // 2 here, 3.5 gives 4 below.
    EXPECT_EQ(Utility::BuildSingleParam("INT;float", 2.5f), "int,2");
    EXPECT_EQ(Utility::BuildSingleParam(" ", 2.5f), "float,2.5");
    EXPECT_EQ(Utility::BuildSingleRawParam("int", 3.5f), "4");
}

TEST(DifficultyParameters, AreReadByPosition) {
    // Only the first comma of an entry parts type from value, so "1,2" is one value and "Common"
    // has position 4.
    constexpr std::string_view kText = "string,12;bool,1;float,-2.5;string,1,2;string,Common";
    // Starts at 9 so that the reset to 0 on failure shows.
    float number = 9;
    EXPECT_TRUE(DifficultyParameterUtility::TryGetFloatParam(kText, 0, number));
    EXPECT_EQ(number, 12);
    EXPECT_FALSE(DifficultyParameterUtility::TryGetFloatParam(kText, 1, number)) << "a flag is no number";
    EXPECT_EQ(number, 0);
    EXPECT_FALSE(DifficultyParameterUtility::TryGetFloatParam(kText, 5, number));
    EXPECT_FALSE(DifficultyParameterUtility::TryGetFloatParam(kText, -1, number));
    bool flag = false;
    EXPECT_TRUE(DifficultyParameterUtility::TryGetBoolParam(kText, 1, flag) && flag);
    EXPECT_FALSE(DifficultyParameterUtility::TryGetBoolParam(kText, 0, flag));
    std::string text;
    EXPECT_TRUE(DifficultyParameterUtility::TryGetStringParam(kText, 4, text));
    EXPECT_EQ(text, "Common");
    LogCapture log;
    EXPECT_TRUE(DifficultyParameterUtility::ParseParams("string,;int,3").empty()) << "damaged text ends here";
}

TEST(CustomDifficulty, LevelsBeyondTheListTakeItsEnds) {
    struct Case {
        std::string_view values;
        std::int32_t level;
        std::string_view value;
    };
    // Empty parts aren't levels: "5;;8" has two, so level 2 is 8, level 0 takes the first and
    // level 9 the last.
    for (const Case& c :
         {Case{"5;;8", 2, "8"}, {"5;;8", 0, "5"}, {"5;; 8 ", 9, "8"}, {" ", 1, ""}, {";", 1, ""}})
        EXPECT_EQ(CustomDifficultyModifierDefinition::GetLevelValue(c.values, c.level), c.value) << c.values;
}

TEST(DifficultyRewards, GrowWithTheLevel) {
    RunDifficultySnapshot custom{.Mode = DifficultyMode::Custom};
    // Only levels above 0 add up: 3 + 2 = 5, where a plain sum would give 1.
    for (const std::int32_t level : {3, 0, 2, -4}) custom.ActiveModifiers.push_back({.Level = level});
    EXPECT_EQ(DifficultyRewardRules::GetLevel(&custom), 5);
    EXPECT_EQ(DifficultyRewardRules::GetCrystalMultiplier(&custom), 1.5f);
    const RunDifficultySnapshot tier{.SelectedLinearTierIndex = 20};
    EXPECT_EQ(DifficultyRewardRules::GetLevel(&tier), 20);
    // Level 5 above gets 0.1 a level; at that rate 20 would give 3, but the result is 2.5.
    EXPECT_EQ(DifficultyRewardRules::GetCrystalMultiplier(&tier), 2.5f);
    EXPECT_EQ(DifficultyRewardRules::GetCrystalMultiplier(nullptr), 1);
}

TEST(RunDifficultyState, AMissingSnapshotIsToldApartFromAnEmptyOne) {
    const auto missing =
        RecordFromJson<RunDifficultyState>(R"({"RunSnapshot":null,"RandomState":{"RootSeed":5}})");
    ASSERT_TRUE(missing);
    EXPECT_FALSE(missing->RunSnapshot);
    // A clone replaces the missing snapshot by an empty one, so the difference must be looked for
    // before cloning.
    EXPECT_EQ(missing->Clone().RunSnapshot, RunDifficultySnapshot());
    EXPECT_EQ(missing->Clone().RandomState.RootSeed, 5);
    EXPECT_TRUE(RunDifficultyState().RunSnapshot);
}

TEST(DifficultyLevels, AnEffectChangesEnemiesUntilItIsReverted) {
    struct Enemies : IDifficultyEnemySource, IDifficultyEnemy {
        Event<IDifficultyEnemy&> loaded;
        std::string applied;
        Event<IDifficultyEnemy&>& OnEnemyLoaded() override { return loaded; }
        std::int32_t PersistenceEntityId() const override { return 0; }
        void ApplySpawnDifficultyStats(std::string_view ruleId, float health, float attack) override {
            // Appended, not assigned: a second application would double the text and fail the
            // check at the end.
            applied += ruleId;
            EXPECT_TRUE(health == 1.15f && attack == 1.15f);
        }
    } enemies;
    ModifyEnemyStatsEffect effect;
    effect.SetAssetName("Hard");
    effect.Apply(enemies);
    enemies.loaded(enemies);
    effect.Revert(enemies);
    enemies.loaded(enemies);
    EXPECT_EQ(enemies.applied, "Difficulty.EnemyStats.Hard");
}

}  // namespace
}  // namespace game
