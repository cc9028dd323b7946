/*
 * Requests for attack, strategy percent or maximum health become attribute sources inside the
 * unit; the first tests check them through the value reads, CaptureSources and the listener's
 * text. The later tests mostly set sources directly and ask what a value would be under other
 * conditions. The expected numbers rest on a test unit with attack 10 and maximum health 100.
 */
#include "combat/unit_state/test_units.h"

#include <limits>

namespace game {
namespace {

using Bonus = EPropertyBonusType;
constexpr EUnitProperty kAttack = EUnitProperty::Atk;

GameplayUnitDefinitionBuilder Enemy() {
    auto definition = TestUnits::Tower();
    definition.id = "E_Test";
    definition.role = GameplayUnitRole::Enemy;
    return definition;
}

TEST(UnitInputs, AChannelTakesTheRequestedValue) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    unit->SetRuntimeAttributeInput(kAttack, Bonus::BaseValue, 30, "Base");
    unit->SetRuntimeAttributeInput(kAttack, Bonus::AddValue, 5, "Flat");
    unit->SetRuntimeAttributeInput(kAttack, Bonus::Percent, 50, "Percent");
    // The percentage acts on the base, not on the flat bonus: 30 × 1.5 + 5 = 50. Acting on the sum
    // would give 52.5.
    EXPECT_EQ(unit->ReadScalar(kAttack), 50);
    EXPECT_EQ(unit->ReadModifierInput(kAttack, Bonus::BaseValue), 30);
    EXPECT_EQ(unit->ReadModifierInput(kAttack, Bonus::Percent), 50);
    // 10 is the unit's own attack, so this request needs no source, just as 0 needs none in the
    // other two channels.
    unit->SetRuntimeAttributeInput(kAttack, Bonus::BaseValue, 10, "Base");
    unit->SetRuntimeAttributeInput(kAttack, Bonus::AddValue, 0, "Flat");
    unit->SetRuntimeAttributeInput(kAttack, Bonus::Percent, 0, "Percent");
    EXPECT_TRUE(unit->CaptureSources().empty());
    ExpectError(ErrorKind::Argument, "运行时属性来源输入无效。", [&] {
        unit->SetRuntimeAttributeInput(kAttack, Bonus::AddValue, std::numeric_limits<float>::infinity(),
                                       "Flat");
    });
    ExpectError(ErrorKind::Argument, "属性通道无效。",
                [&] { unit->SetRuntimeAttributeInput(kAttack, Bonus::None, 1, "Flat"); });
}

// "Back to normal" must not miss a request that still waits: nothing is in the table yet.
TEST(UnitInputs, BackToNormalWinsOverARequestThatStillWaits) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit(Enemy());
    // Commands wait inside InFlush, so the second request of a pair still finds an empty table.
    // Skipped as already normal, it would leave the first one to be carried out later.
    test.InFlush([&] {
        unit->SetRuntimeAttributeInput(kAttack, Bonus::AddValue, 5, "Flat");
        unit->SetRuntimeAttributeInput(kAttack, Bonus::AddValue, 0, "Flat");
        unit->SetStrategyPercentInput(kAttack, 150, "Strategy");
        unit->SetStrategyPercentInput(kAttack, 100, "Strategy");
        unit->SetRuntimeMaximumHealth(500, "Health");
        unit->SetRuntimeMaximumHealth(100, "Health");
    });
    EXPECT_TRUE(unit->CaptureSources().empty());
    EXPECT_EQ(unit->ReadMaximumHealth(), 100);
}

TEST(UnitInputs, MaximumAndHealthChangeTogether) {
    struct Case {
        std::int64_t health, expected;
    };
    // Health is cut to the new maximum, not the old one: 150 ends at 120, where the old maximum
    // would give 100. 60 fits, and -5 ends at 0.
    for (const Case& each : {Case{150, 120}, Case{60, 60}, Case{-5, 0}}) {
        TestUnits test;
        const UnitStatePtr unit = test.AddUnit();
        UnitListener listener(*unit);
        unit->SetMaximumAndHealth(120, each.health, "Enemy.MaximumHealth", TestUnits::Reason(*unit));
        EXPECT_EQ(unit->ReadMaximumHealth(), 120);
        EXPECT_EQ(unit->ReadHealth(), each.expected);
        EXPECT_EQ(listener.Take(), "Health:100>" + std::to_string(each.expected) + " MaxHp Hp");
        // Inputs that come to nothing are kept: they explain the value.
        unit->SetRuntimeMaximumHealth(100, "Enemy.MaximumHealth", std::vector<AttributeDependencyInput>());
        // 100 is the base maximum, and the same request without a dependency list leaves no
        // source. Handing in a list, even an empty one, keeps it.
        EXPECT_EQ(unit->CaptureSources().size(), 1u);
        EXPECT_EQ(unit->FindRuntimeAttributeSourceStableId("Enemy.MaximumHealth"),
                  unit->CaptureSources()[0]->StableId());
    }
}

TEST(UnitReads, AnswerWhatWouldBeWithoutChangingAnything) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto flat = TestUnits::Source(*unit, {.rule = "A", .value = 5.0f});
    unit->SetSource(flat);
    unit->SetSource(TestUnits::Source(
        *unit, {.rule = "B", .operation = AttributeModifierOperation::BasePercentAdd, .value = 0.5f}));
    unit->SetSource(TestUnits::Source(*unit, {.rule = "B", .value = 1.0f}));
    const std::int64_t version = unit->AbilitySystem()->Attributes().CommittedVersion();
    // The two sources of rule B differ in operation, so the second does not replace the first: 10
    // × 1.5 + 5 + 1 = 21.
    EXPECT_EQ(unit->ReadScalar(kAttack), 21);
    EXPECT_EQ(unit->ReadScalarWithBase(kAttack, 20), 36);
    // The shot's 0.5 is added to the 0.5 already there, not multiplied with it: 10 × 2 + 6 + 2 =
    // 28.
    EXPECT_EQ(unit->ReadScalarForShot(kAttack, 2, 0.5f), 28);
    EXPECT_EQ(unit->ReadScalarWithoutSource(kAttack, flat->StableId()), 16);
    EXPECT_EQ(unit->ReadScalarWithoutSource(kAttack, "unknown"), 21);
    // Leaving out a rule drops both of its sources, so 10 + 5 = 15 remains.
    EXPECT_EQ(unit->ReadScalarWithoutRule(kAttack, "B"), 15);
    EXPECT_EQ(unit->AbilitySystem()->Attributes().CommittedVersion(), version);
}

TEST(UnitReads, APercentageGoesAsFarAsTheCeiling) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto source =
        TestUnits::Source(*unit, {.operation = AttributeModifierOperation::BasePercentAdd, .value = 9.0f});
    unit->SetSource(source);
    const auto limit = [&](float desired, float maximum) {
        return unit->LimitBasePercentSource(kAttack, source->StableId(), desired, maximum);
    };
    // The source in place gives +900 percent, attack 100. Its own effect must be left out, or the
    // ceilings 12 and 100 would count as reached already.
    EXPECT_EQ(limit(50, 10), 0) << "reached without the bonus";
    EXPECT_EQ(limit(50, 100), 50);
    // 10 × 1.2 = 12, so 20 of the desired 50 percent are enough. Float rounding may miss 20
    // slightly, but must not leave the value below 12.
    const float percent = limit(50, 12);
    EXPECT_NEAR(percent, 20, 0.001);
    EXPECT_GE(10 * (1 + percent / 100), 12) << "the smallest that reaches it";
}

TEST(UnitReads, EnemiesAreScaledByTheirWave) {
    TestUnits test;
    const UnitStatePtr enemy = test.AddUnit(Enemy());
    enemy->SetStrategyPercentInput(kAttack, 150, "Strategy");
    EXPECT_EQ(enemy->ReadStrategyPercentInput(kAttack), 150);
    // 150 percent of 10 is 15, and × 2 × 0.5 gives 15 again. A multiplier of 0 or less makes the
    // result 0, never negative.
    EXPECT_EQ(enemy->ReadStrategy(kAttack, 10, 2, 0.5f), 15);
    EXPECT_EQ(enemy->ReadStrategy(kAttack, 10, 0, 0.5f), 0);
    EXPECT_EQ(enemy->ReadStrategy(kAttack, 10, 2, -1), 0);
    const auto explained = enemy->ExplainStrategy(kAttack, 10, 2, 0.5f);
    EXPECT_EQ(explained.currentValue, 15);
    EXPECT_EQ(explained.steps.back(),
              "策略外层：聚合 15 × Enemy.Wave.Attack 2 × Skill.ClownMask 0.5 = 15；任一非正则为0");
}

}  // namespace
}  // namespace game
