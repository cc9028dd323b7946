/*
 * Pins how an upgrade's prices, mechanism texts and descriptions follow from its fields, on
 * records filled in by hand without loading an asset.
 */
#include "catalog/records/meta_progress_data.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

TEST(MetaProgressData, PricesFallBackToTheUnlockCost) {
    MetaProgressDataSO data;
    data.UnlockCost = 5;
    data.MaxLevel = 4;
    data.LevelCosts = "10|20|";
    std::vector<int> prices;
    for (int level = 0; level <= 4; ++level) prices.push_back(data.GetBaseCostForNextLevel(level));
    // Level 2 meets the empty third entry and level 3 has no entry, so both cost UnlockCost; at
    // MaxLevel nothing is left to buy.
    EXPECT_THAT(prices, ElementsAre(10, 20, 5, 5, 0));
    data.LevelCosts = "10;20,30";
    EXPECT_EQ(data.GetBaseCostForNextLevel(2), 30);
    data.MaxLevel = -1;
    EXPECT_EQ(data.GetBaseCostForNextLevel(1), 0);
}

TEST(MetaProgressData, LevelsWithoutParametersUseTheCommonOnes) {
    MetaProgressDataSO data;
    data.MechParams = "int,7";
    data.MaxLevel = 3;
    data.LevelMechParams = "int,1||int,3";
    std::vector<std::string> params;
    for (const int level : {0, 1, 2, 3, 9}) params.push_back(data.GetMechParamsForLevel(level));
    // Level 2 has an empty entry and takes MechParams, while 9 lies past the last level and reads
    // the text of level 3.
    EXPECT_THAT(params, ElementsAre("int,1", "int,1", "int,7", "int,3", "int,3"));
}

TEST(MetaProgressData, FillsDescriptions) {
    const auto red = [](const std::string& text) { return "<color=#E30000>" + text + "</color>"; };
    // Named placeholders use up the values in turn, 3 and then 0.5 as 50%, and the third finds
    // none left; {1} picks by position and so reads 0.5 again.
    EXPECT_EQ(MetaProgressDataSO::FormatAttributePlaceholders(
                  "<SkillAttributeValue:int>, <SkillAttributeValue:percent>, <SkillAttributeValue>, {1}",
                  "int,3;float,0.5"),
              red("3") + ", " + red("50%") + ", <SkillAttributeValue>, " + red("0.5"));
    // The second value is 2 on both sides, so it is shown once and without an arrow.
    EXPECT_EQ(
        MetaProgressDataSO::FormatUpgradeAttributePlaceholders("{0} {1}", "int,1;int,2", "float,1.5;int,2"),
        red("1") + " → " + red("1.5") + " " + red("2"));
    EXPECT_EQ(MetaProgressDataSO::FormatAttributePlaceholders("{0}", "broken"), "{0}");
    EXPECT_EQ(MetaProgressDataSO::FormatAttributeValue(0.125f, "percent"), "12.5%");
}

}  // namespace
}  // namespace game
