/*
 * Checks the sums behind virtual coins, crystal drops and recipes with small numbers that can be
 * worked out by hand. The virtual coin tests call static functions and watch how batches delay the
 * effective balance. The drop test needs no manager either, while the recipe test puts one into a
 * bare World and loads two recipes.
 */
#include "economy/combination_manager.h"
#include "economy/currency_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using Virtual = VirtualCoinManager;

TEST(VirtualCoins, ABatchHoldsTheEffectiveBalanceAndTellsOnce) {
    std::vector<std::int32_t> told;
    const Subscription listener =
        Virtual::OnVirtualCoinChanged.Subscribe([&](std::int32_t total) { told.push_back(total); });
    // This change is outside a batch, so listeners hear of 4 at once.
    Virtual::Register(1, 4, 77);
    {
        auto outer = Virtual::BeginChangeBatch();
        auto inner = Virtual::BeginChangeBatch();
        Virtual::SetSourceValue(1, 9, 77);
        Virtual::Register(2, -3);
        inner.Dispose();
        // The second call must count for nothing: if it closed the outer batch, the next line
        // would read 6 instead of 4.
        inner.Dispose();
        EXPECT_EQ(Virtual::EffectiveCoin(), 4);
    }
    // In the batch the sources become 9 and -3, and their sum of 6 is told once, when both batches
    // are closed.
    EXPECT_EQ(told, (std::vector{4, 6}));
    EXPECT_EQ(Virtual::GetVirtualCoinByOwner(77), 9);
    // Only the -3 of source 2 is left: the total may be negative, but the effective balance stops
    // at 0.
    Virtual::SetSourceValue(1, 0);
    EXPECT_EQ(Virtual::TotalVirtualCoin(), -3);
    EXPECT_EQ(Virtual::EffectiveCoin(), 0);
}

TEST(VirtualCoins, ABatchFromBeforeAClearClosesNothing) {
    auto stale = Virtual::BeginChangeBatch();
    Virtual::Clear();
    auto open = Virtual::BeginChangeBatch();
    Virtual::Register(1, 5);
    // If the old batch closed the new one, the effective balance would already be 5.
    stale.Dispose();
    EXPECT_EQ(Virtual::EffectiveCoin(), 0);
}

TEST(VirtualCoins, OnlyTheMostValuableStoredAssetsCount) {
    for (const std::int32_t value : {5, 10, 7}) Virtual::RegisterStorageAsset(value, value);
    EXPECT_FALSE(Virtual::Contains(Virtual::StorageTotalSourceKey));
    Virtual::SetStorageAssetRule(0.3f, 2);
    // The best two are 10 and 7, and 0.3 of 17 is 5.1, cut to 5. Without the 10 it is 0.3 of 12,
    // so 3.6 gives 3.
    EXPECT_EQ(Virtual::TotalVirtualCoin(), 5);
    Virtual::UnregisterStorageAsset(10);
    EXPECT_EQ(Virtual::TotalVirtualCoin(), 3);
}

TEST(Crystals, DropsThinOutInEndlessPlay) {
    const struct {
        bool isEndless;
        std::int32_t round;
        float chance;
    } cases[] = {{false, 30, 0.2f}, {true, 11, 0.2f}, {true, 16, 0.1f}, {true, 40, 0.02f}};
    // The cases are ordinary play without decay, the last round before decay, five steps of it,
    // and the floor.
    for (const auto& [isEndless, round, chance] : cases)
        EXPECT_NEAR(CurrencyManager::ResolveDropChance(0.2f, isEndless, round, nullptr), chance, 1e-6f)
            << round;
}

TEST(Recipes, OnlyTheMainIngredientAndTwinsHavePartners) {
    World world;
    auto& recipes = world.Create("Combination").Add<CombinationManager>();
    // The first ingredient is the main one. B and C pair with A but not with each other, and C
    // pairs with itself because X needs two.
    recipes.LoadRecipes({{{"A", "D"}, "Y"}, {{"A", "B", "C", "C"}, "X"}});
    const auto partnersOf = [&](const char* id) {
        const auto* partners = recipes.GetCombinableIds(id);
        return std::vector<std::string>(partners->begin(), partners->end());
    };
    EXPECT_EQ(partnersOf("A"), (std::vector<std::string>{"B", "C", "D"}));
    EXPECT_EQ(partnersOf("B"), (std::vector<std::string>{"A"}));
    EXPECT_EQ(partnersOf("C"), (std::vector<std::string>{"A", "C"}));
    // The recipe for X was loaded second, yet it comes first for A.
    EXPECT_EQ(*recipes.GetCombinableDataIndexs("A")->begin(), 1);
    // Being a result doesn't give X a related recipe here, though the next call does list the one
    // that makes Y.
    EXPECT_FALSE(recipes.HasRelatedRecipe("X"));
    EXPECT_EQ(recipes.GetRelatedRecipes("Y").size(), 1u);
}

}  // namespace
}  // namespace game
