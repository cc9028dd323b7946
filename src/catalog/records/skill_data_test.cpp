/*
 * Pins the growth of skill values over the levels and the way they are handed out to the
 * placeholders of a description.
 */
#include "catalog/records/skill_data.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

TEST(SkillData, ValuesGrowWithTheLevelWithinItsLimits) {
    SkillDataSO data;
    data.SkillAttributeConfigs = {{10, 0.5f, ESkillAttributeCalcFunc::Multiply},
                                  {1, 2, ESkillAttributeCalcFunc::Add}};
    EXPECT_THAT(data.GetSkillAttributeValues(0), ElementsAre(10, 1));
    // Two steps above the first level: 10 * (1 + 0.5 * 2) is 20, and 1 + 2 * 2 is 5.
    EXPECT_THAT(data.GetSkillAttributeValues(3), ElementsAre(20, 5));
    EXPECT_EQ(data.GetSkillAttributeValues(1001), data.GetSkillAttributeValues(1000));
}

TEST(SkillData, FillsItsDescription) {
    SkillDataSO data;
    data.SkillAttributeConfigs = {{0.25f}, {2.5f}};
    data.Description =
        "<SkillAttributeValue:percent> <SkillAttributeValue:percent> <SkillAttributeValue:x> "
        "<SkillAttributeValue:int> <SkillAttributeValue:number> <SkillAttributeValue>";
    // Both percent places share 0.25 and "int" takes 2.5. No value is left for "number", which
    // turns to 0, or for the plain one, which stays.
    EXPECT_EQ(data.GetSkillDescription(1), "25% 25% <SkillAttributeValue:x> 2 0 <SkillAttributeValue>");
    EXPECT_EQ(SkillDataSO::FormatValue(2, "number"), "2");
    EXPECT_EQ(SkillDataSO::FormatValue(2.5f, "number"), "2.50");
}

}  // namespace
}  // namespace game
