#include "combat/unit_state/test_units.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(UnitReadView, IsKeptUntilSomethingChanges) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const UnitReadViewPtr view = unit->CaptureReadView();
    EXPECT_EQ(unit->CaptureReadView(), view);
    unit->AbilitySystem()->Attributes().SetBaseValue(test.schema->Attack, 20);
    EXPECT_NE(unit->CaptureReadView(), view) << "changed behind the unit's back";
    EXPECT_EQ(unit->CaptureReadView()->Read(EUnitProperty::Atk), 20);
    EXPECT_EQ(view->Read(EUnitProperty::Atk), 10);
    EXPECT_EQ(
        ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { view->Read(EUnitProperty::Hp); }).Parameter(),
        "property");
}

TEST(UnitAttributeInspection, ValuesAreWrittenExactly) {
    EXPECT_EQ(DescribeValue(5), "5");
    EXPECT_EQ(DescribeValue(0.1f), "0.1");
    EXPECT_EQ(DescribeValue({3, 4}), "3/4");
    EXPECT_EQ(DescribeValue({5, 1000000}), "0.000005（5/1000000）");
    EXPECT_EQ(DescribeValue({-1500000, 1000000}), "-1.5（-1500000/1000000）");
    EXPECT_EQ(DescribeValue({std::numeric_limits<std::int64_t>::min(), 1000000}),
              "-9223372036854.775808（-9223372036854775808/1000000）");
}

TEST(UnitAttributeInspection, SumsUpTheBonusesOfOneRule) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto add = [&](std::string_view rule, std::string_view slot, AttributeModifierOperation operation,
                         GameplayModifierValue value) {
        unit->SetSource(UnitAttributeSource::Create({.target = unit->Id(),
                                                     .identity = TestUnits::Reason(*unit, rule, slot),
                                                     .attributeKey = "Combat.Attack",
                                                     .operation = operation,
                                                     .value = value,
                                                     .scope = AttributeSourceScope::Field}));
    };
    using Operation = AttributeModifierOperation;
    add("Test.Flat", "A", Operation::FlatAdd, 1.5f);
    add("Test.Flat", "B", Operation::FlatAdd, 2.0f);
    add("Growth.Percent", "A", Operation::PercentAdd, {500, 1000000});
    add("Growth.Percent", "B", Operation::PercentAdd, {250, 1000000});
    const std::string text = unit->CaptureInspection().Format(EUnitProperty::Atk, false);
    EXPECT_THAT(text, HasSubstr("Atk · T_Test/1\n单位 " + unit->Id().ToString() +
                                " · Field · 状态版本 4 · 属性版本 "));
    EXPECT_THAT(text, HasSubstr("\n内容基础：10 → 有效值："));
    EXPECT_THAT(text, HasSubstr("\n  T_Test · Test.Flat：FlatAdd +3.5〔2 个来源；记录次数合计 2〕\n"));
    EXPECT_THAT(
        text, HasSubstr("\n  T_Test · Growth.Percent：PercentAdd +0.075%〔2 个来源；累计成长次数合计 2〕\n"));
    EXPECT_THAT(text, Not(HasSubstr("其他GE贡献")));

    // A whole number can't be summed with floats: each is listed.
    add("Test.Flat", "C", Operation::FlatAdd, 3);
    const std::string listed = unit->CaptureInspection().Format(EUnitProperty::Atk, true);
    EXPECT_THAT(listed, HasSubstr("\n  T_Test · Test.Flat/C：FlatAdd 3〔记录次数 1〕\n"));
    EXPECT_THAT(listed,
                HasSubstr("\n来源：T_Test/1 · Test.Flat/A\n提供者：" + unit->Id().ToString() +
                          "；FlatAdd 1.5；记录次数 1；优先级 0\n作用域：Field；保存：None；稳定标识："));
    EXPECT_THAT(listed, HasSubstr("\n  效果规则 Combat.Source.Combat.Attack.FlatAdd.0；"));
    EXPECT_THAT(listed, HasSubstr("；剩余时间 随来源生命周期\n"));
}

// A damaged save may claim any number of them.
TEST(UnitAttributeInspection, OccurrencesStopAtTheLargestNumber) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();
    for (const char* slot : {"A", "B"})
        unit->SetSource(
            UnitAttributeSource::Create({.target = unit->Id(),
                                         .identity = TestUnits::Reason(*unit, "Growth.Test", slot),
                                         .attributeKey = "Combat.Attack",
                                         .value = 1.0f,
                                         .scope = kPermanentScope,
                                         .savePolicy = AttributeSourceSavePolicy::Unit,
                                         .occurrences = kMost}));
    EXPECT_THAT(unit->CaptureInspection().Format(EUnitProperty::Atk, false),
                HasSubstr("FlatAdd +2〔2 个来源；累计成长次数合计 9223372036854775807〕"));
}

TEST(UnitAttributeInspection, ExplainsWholeNumbersAndWhatAUnitLacks) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    unit->SetSource(TestUnits::Permanent(*unit, {.attribute = "Combat.MaximumHealth", .value = 7}));
    const auto inspection = unit->CaptureInspection();
    const std::string text = inspection.Format(EUnitProperty::MaxHp, true);
    EXPECT_THAT(text, testing::StartsWith("Combat.MaximumHealth · T_Test/1\n"));
    EXPECT_THAT(text, HasSubstr("\n精确基础：100 → 有效值：107；取整：TowardZero\n"));
    EXPECT_THAT(text, HasSubstr("\n作用域：Stored, Field；保存：Unit；"));
    EXPECT_EQ(inspection.Format(EUnitProperty::ClipCapacity, false), "此内容没有该属性。");
}

}  // namespace
}  // namespace game
