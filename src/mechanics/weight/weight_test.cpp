/*
 * Checks the arithmetic of unit weights and the events told of it, through the public calls only.
 * Each test gets its own world and two units of weight 2. The fixture writes the events of both
 * kinds into one list, so a test can compare their number, order and values at once.
 */
#include "engine/scene/world.h"
#include "mechanics/weight/fixed_weight_service.h"
#include "mechanics/weight/weight_manager.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using Weights = WeightManager;

class Weight : public ::testing::Test {
protected:
    World world;
    SceneObject* first = &world.Create("First");
    SceneObject* second = &world.Create("Second");
    // Declared before the subscriptions, and so destroyed after them, because their callbacks
    // append to it.
    std::vector<std::string> told;
    Subscription ofUnits =
        Weights::OnUnitWeightChanged.Subscribe([this](SceneObject* unit, float before, float after) {
            // The cast drops fractions, so compare whole weights through this list.
            told.push_back(unit->Name() + " " + std::to_string(static_cast<int>(before)) + ">" +
                           std::to_string(static_cast<int>(after)));
        });
    Subscription ofAll = Weights::OnWeightChanged.Subscribe([this] { told.push_back("all"); });
};

TEST_F(Weight, APinReplacesOnlyTheWeightOfTheCells) {
    FixedWeightService pins;
    pins.Register(first, 4);
    // The second pin replaces the first: 5 + 1 + 0.5 = 6.5. Without pins the cells count again: 2
    // + 1 + 0.5 = 3.5.
    pins.Register(first, 5);
    Weights::AddBonusWeight(first, 1);
    Weights::SetGlobalPerUnitBonusWeight(0.5f);
    EXPECT_EQ(Weights::GetWeight(first), 6.5f);
    pins.Dispose();
    EXPECT_EQ(Weights::GetWeight(first), 3.5f);
    EXPECT_THROW(pins.Register(first, 1), Error);
    EXPECT_EQ(Weights::GetWeight(nullptr), 0);
}

TEST_F(Weight, ASourceTakesBackNoMoreThanItGave) {
    Weights::AddBonusWeight(first, 3, "A");
    Weights::AddBonusWeight(first, 4, "B");
    // A gave 3, so only 3 of the 5 are taken, and C gave nothing: 2 + 4 = 6.
    Weights::RemoveBonusWeight(first, 5, "A");
    Weights::RemoveBonusWeight(first, 5, "C");
    EXPECT_EQ(Weights::GetWeight(first), 6);

    Weights::AddBonusWeight(second, -2, "A");
    EXPECT_EQ(Weights::GetWeight(second), 2);
    // The part of A counts as -2, so leaving it out raises the total: 2 - (-2) = 4.
    EXPECT_EQ(Weights::GetWeightExcludingRuntimeBonusSource(second, "A"), 4);
}

TEST_F(Weight, ABatchTellsOfEachUnitsNetChangeOnce) {
    SceneObject* unchanged = &world.Create("Unchanged");
    Weights::RunWeightChangeBatch([&] {
        Weights::AddBonusWeight(unchanged, 2);
        Weights::RunWeightChangeBatch([&] { Weights::AddBonusWeight(second, 2); });
        Weights::AddBonusWeight(first, 1);
        Weights::AddBonusWeight(second, 1);
        Weights::RemoveBonusWeight(unchanged, 2);
        EXPECT_TRUE(told.empty());
    });
    // Second was touched before First and is told of first, its steps 2 to 4 and 4 to 5 joined.
    // Unchanged went from 2 to 4 and back, so it is left out.
    EXPECT_EQ(told, (std::vector<std::string>{"Second 2>5", "First 2>3", "all"}));
}

TEST_F(Weight, AFailingListenerStopsNoOther) {
    const Subscription failing = Weights::OnUnitWeightChanged.Subscribe(
        [](SceneObject*, float, float) { ThrowInvalidOperation("planted"); });
    // The error reaches the caller only after the second event, which gives the "all", has been
    // raised as well.
    EXPECT_THROW(Weights::AddBonusWeight(first, 1), Error);
    EXPECT_EQ(told, (std::vector<std::string>{"First 2>3", "all"}));
}

}  // namespace
}  // namespace game
