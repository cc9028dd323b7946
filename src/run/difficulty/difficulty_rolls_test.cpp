/*
 * Checks by exact hashes that rolls follow from seed, round, key, use count and salt, and that
 * picks and counters survive saving. TestRolls takes the place of the run's manager and holds the
 * state directly. Expected numbers depend on the calls made before them, since each roll moves its
 * key's counter on.
 */
#include "run/difficulty/difficulty_rolls.h"

#include "run/difficulty/difficulty_enemy.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace game {
namespace {

using Ids = std::vector<std::int32_t>;

class TestRolls : public DifficultyRolls {
public:
    RunDifficultyState state;
    std::int32_t round = 3;
    // Unset means that the modifier isn't active, which differs from active with a chance of 0.
    std::optional<float> resistance;

protected:
    RunDifficultyRandomState& RandomState() override { return state.RandomState; }
    std::int32_t CurrentRound() const override { return round; }
    bool HasModifier(std::string_view) const override { return resistance.has_value(); }
    float GetResolvedValue(std::string_view) const override { return resistance.value_or(0); }
};

class DifficultyRollsTest : public testing::Test {
protected:
    DifficultyRollsTest() { rolls.state.RandomState.RootSeed = 12345; }
    TestRolls rolls;
};

TEST_F(DifficultyRollsTest, KnownHashes) {
    // Saved runs rely on them.
    EXPECT_EQ(DifficultyRolls::ComputeStableHash(""), -2128831035);
    EXPECT_EQ(DifficultyRolls::ComputeStableHash("a"), -468965076);
    EXPECT_EQ(DifficultyRolls::ComputeStableHash("龙"), -1692944684);
}

TEST_F(DifficultyRollsTest, ARollHashesSeedRoundKeyCountAndSalt) {
    EXPECT_EQ(rolls.GetDeterministicValue("k", 0), 1137353244);   // 12345:3:k:0:0
    EXPECT_EQ(rolls.GetDeterministicValue("k", 0), -1169955173);  // 12345:3:k:1:0
    EXPECT_EQ(rolls.GetDeterministicIndex("k", 0, 0), 0);
    EXPECT_EQ(rolls.GetDeterministicIndex("k", 1000, 0), 2103964618 % 1000) << "an empty range uses no step";
    rolls.round = -1;
    EXPECT_EQ(rolls.GetDeterministicValue(" ", 0), -999553069);  // 12345:-1:difficulty:0:0
    // The blank key above was counted under "difficulty", so one use is on record.
    EXPECT_EQ(rolls.ConsumeCounter("difficulty"), 1);
}

TEST_F(DifficultyRollsTest, PickedUnitsStayPicked) {
    // Ids of 0 and below are left out; 7 stands for two entries and may be picked twice.
    const Ids source{5, 0, 7, 7, -2};
    const Ids picked = rolls.SelectDeterministicEntityIds("Shop_Item_Fragile:4", source, 3);
    EXPECT_THAT(picked, testing::UnorderedElementsAre(5, 7, 7));
    EXPECT_EQ(rolls.SelectDeterministicEntityIds("Shop_Item_Fragile:4", Ids{1, 2}, 1), picked);
    // Three picks took three steps, the repeated answer none.
    EXPECT_EQ(rolls.ConsumeCounter("Shop_Item_Fragile:4"), 3);
    EXPECT_THAT(rolls.SelectDeterministicEntityIds("both", Ids{8, 9}, 5),
                testing::UnorderedElementsAre(8, 9));
    EXPECT_EQ(rolls.SelectDeterministicEntityIds("none", {}, 5), Ids());
}

TEST_F(DifficultyRollsTest, ARestoredRunGoesOnAsItWould) {
    // b is used before a, yet the saved counters below are sorted by key.
    rolls.GetDeterministicValue("b", 1);
    rolls.GetDeterministicValue("a", 1);
    rolls.SelectDeterministicEntityIds("units", Ids{1, 2, 3, 4}, 2);
    rolls.SyncRuntimeCachesToState();
    EXPECT_EQ(rolls.state.RandomState.Counters,
              (std::vector<DifficultyRandomCounter>{{"a", 1}, {"b", 1}, {"units", 2}}));
    TestRolls restored;
    restored.state = rolls.state.Clone();
    restored.LoadRuntimeCachesFromState();
    // Both sides go on with count 1. The new salt doesn't matter to the counter, which belongs to
    // the key alone.
    EXPECT_EQ(restored.GetDeterministicValue("b", 7), rolls.GetDeterministicValue("b", 7));
    EXPECT_EQ(restored.SelectDeterministicEntityIds("units", Ids{9}, 1),
              rolls.SelectDeterministicEntityIds("units", Ids{9}, 1));
}

TEST_F(DifficultyRollsTest, EnemiesResistByChance) {
    struct Enemy : IDifficultyEnemy {
        std::int32_t PersistenceEntityId() const override { return 12; }
        void ApplySpawnDifficultyStats(std::string_view, float, float) override {}
    } enemy;
    EXPECT_FALSE(rolls.TryRollEnemyExecuteResist(&enemy, "Execute"));
    const auto countOf100 = [&](float chance) {
        rolls.resistance = chance;
        int count = 0;
        // Each call moves the counter on, so these are 100 different rolls, and the same ones on
        // each test run.
        for (int i = 0; i < 100; ++i) count += rolls.TryRollEnemyExecuteResist(&enemy, "Execute");
        return count;
    };
    EXPECT_EQ(countOf100(100), 100);
    EXPECT_EQ(countOf100(0.5f), 0) << "half to even";
    EXPECT_EQ(countOf100(-5), 0);
    EXPECT_GT(countOf100(50), 20);
    EXPECT_FALSE(rolls.ShouldIgnoreSheepTransform(nullptr));
    // −7:2:Enemy_Execute_Resist:Execute:12:0:0 hashes to …492.
    TestRolls fresh;
    fresh.state.RandomState.RootSeed = -7;
    fresh.round = 2;
    fresh.resistance = 92;
    // The last two digits, 92, aren't below 92; a chance of 93 would resist.
    EXPECT_FALSE(fresh.TryRollEnemyExecuteResist(&enemy, "Execute"));
    // Finding one use under this key also pins down how the key is put together.
    EXPECT_EQ(fresh.ConsumeCounter("Enemy_Execute_Resist:Execute:12"), 1);
}

}  // namespace
}  // namespace game
