/*
 * Tests GameplayIntegerAttributeSet and its catalog against a fake world. The tests cover the
 * exact arithmetic and its single rounding, the refusal of inexact input, and which changes reach
 * listeners. The last three tests follow announcements through trouble: a listener that throws, a
 * set destroyed while changes wait, and a listener that writes back. Where a test needs changes to
 * stay queued, it holds a world operation open, because the fake flushes and runs commands only
 * once nothing is open.
 */
#include "combat/ability_system/attributes/integer_attribute_set.h"

#include "combat/ability_system/callback_world_fake.h"
#include "combat/ability_system/error_expectations.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using engine::ErrorKind;
using Operation = AttributeModifierOperation;
using Rounding = GameplayIntegerRounding;
using Change = const GameplayIntegerAttributeChange&;

// The operation's number becomes the key's last part. Two modifiers of one source with different
// operations therefore live side by side, while a second one with the same operation has the same
// key and replaces the first.
GameplayIntegerModifier Modifier(Operation operation, GameplayModifierValue value,
                                 const char* source = "unit", std::int32_t priority = 0) {
    return {{source, "rule", static_cast<std::int32_t>(operation)}, operation, value, priority};
}

// Members are destroyed in reverse order, so the set goes before the world and the catalog it
// points to. It is optional because it can only be built after Seal(), and because one test ends
// it early.
struct IntegerAttributes : testing::Test {
    IntegerAttributes() {
        // The last argument marks a derived attribute. Health and armor are plain resources that
        // refuse modifiers; maximum and balance accept them.
        health = catalog.Register("Combat.Health", 0, 2147483647, false);
        armor = catalog.Register("Combat.Armor", 0, 2147483647, false);
        maximum = catalog.Register("Combat.MaximumHealth", 0, 2147483647, true);
        // The narrow, partly negative range lets small numbers reach the upper bound and lets
        // negative values show how each rounding treats the sign.
        balance = catalog.Register("Balance", -1000, 60, true);
        catalog.Seal();
        set.emplace(catalog, world);
    }
    GameplayIntegerAttributeCatalog catalog;
    IntegerAttributeId health, armor, maximum, balance;
    FakeCallbackWorld world;
    std::optional<GameplayIntegerAttributeSet> set;
};

// (1200 + 50 + 120) × 5/4 × 3/2 is 2568.75. Rounding between the steps would lose the quarters, so
// the four modes could no longer be told apart as they are here.
TEST_F(IntegerAttributes, RoundsOnceAtTheEnd) {
    set->Set(maximum, 1000);
    set->SetModifier(maximum, Modifier(Operation::BaseValueAdd, 200));
    set->SetModifier(maximum, Modifier(Operation::BasePercentAdd, {1, 10}));
    set->SetModifier(maximum, Modifier(Operation::FlatAdd, 50));
    set->SetModifier(maximum, Modifier(Operation::PercentAdd, {1, 4}));
    set->SetModifier(maximum, Modifier(Operation::Multiply, {3, 2}));
    for (const auto& [mode, value] :
         {std::pair(Rounding::TowardZero, 2568), std::pair(Rounding::Floor, 2568),
          std::pair(Rounding::Ceiling, 2569), std::pair(Rounding::NearestAwayFromZero, 2569)}) {
        // Changing the mode alone must recompute the value, since no other input changes in this
        // loop.
        set->SetRounding(maximum, mode);
        EXPECT_EQ(set->Get(maximum), value);
    }
    // The loop ends on NearestAwayFromZero, so that is the mode the last step shows. The fraction
    // stays exact up to that step.
    EXPECT_EQ(set->CaptureDebug(maximum).steps,
              (std::vector<std::string>{"有效基础=1000+200=1200", "(1200+50+1200×1/10)×(1+1/4)×3/2=10275/4",
                                        "来源下限=无，上限=无，覆盖=无",
                                        "定义限幅[0,2147483647]→10275/4，NearestAwayFromZero→2569"}));
}

TEST_F(IntegerAttributes, AggregationTable) {
    struct Case {
        std::int64_t base;
        std::vector<GameplayIntegerModifier> modifiers;
        Rounding rounding;
        std::int64_t expected;
    };
    // The minimum lies above the maximum on purpose: with both present the maximum wins and the
    // result is 50.
    const auto low = Modifier(Operation::ClampMinimum, 100);
    const auto high = Modifier(Operation::ClampMaximum, 50);
    // Worked rows: 10 × 4/3 is 13.33, up to 14; 3 × 7/6 is 3.5, away from zero to 4; -10 / 4 is
    // -2.5, giving -2 or -3. Override 70 passes the source's maximum of 50 but not the attribute's
    // own 60. Between overrides the higher priority wins; on a tie, the later key.
    const Case cases[] = {
        {10, {Modifier(Operation::PercentAdd, {1, 3})}, Rounding::Ceiling, 14},
        {3, {Modifier(Operation::PercentAdd, {1, 6})}, Rounding::NearestAwayFromZero, 4},
        {-10, {Modifier(Operation::Multiply, {1, 4})}, Rounding::TowardZero, -2},
        {-10, {Modifier(Operation::Multiply, {1, 4})}, Rounding::NearestAwayFromZero, -3},
        {0, {low, high}, Rounding::Floor, 50},
        {0, {low, high, Modifier(Operation::Override, 70)}, Rounding::Floor, 60},
        {0,
         {Modifier(Operation::Override, 1, "a"), Modifier(Operation::Override, 2, "b")},
         Rounding::Floor,
         2},
        {0,
         {Modifier(Operation::Override, 1, "a", 1), Modifier(Operation::Override, 2, "b")},
         Rounding::Floor,
         1},
        {5000, {}, Rounding::Floor, 60},
        // Far beyond 64 bits on the way.
        {60,
         {Modifier(Operation::Multiply, std::numeric_limits<std::int64_t>::max()),
          {{"zero", "rule", 0}, Operation::Multiply, {1, std::numeric_limits<std::int64_t>::max()}, 0}},
         Rounding::Floor,
         60},
    };
    for (const Case& c : cases)
        EXPECT_EQ(catalog.EvaluateDerived(balance, c.base, c.modifiers, c.rounding), c.expected);
    // The same key twice breaks the strictly ascending order that EvaluateDerived demands.
    const GameplayIntegerModifier twice[] = {low, low};
    ExpectError(ErrorKind::Argument, "整数来源必须按唯一稳定键升序提供。",
                [&] { catalog.EvaluateDerived(balance, 0, twice, Rounding::Floor); });
}

TEST_F(IntegerAttributes, RefusesWhatIsNotExactOrNotItsKind) {
    const char* inexact = "整数来源必须有稳定键、整数金额或显式分数倍率；不能输入float近似值。";
    // In turn: a fraction as an amount, a float, the one operation integers do not take, and a key
    // without a source.
    ExpectError(ErrorKind::Argument, inexact, [] { Modifier(Operation::FlatAdd, {1, 2}); });
    ExpectError(ErrorKind::Argument, inexact, [] { Modifier(Operation::Multiply, 0.5f); });
    ExpectError(ErrorKind::Argument, inexact, [] { Modifier(Operation::TotalPercentAdd, 1); });
    ExpectError(ErrorKind::Argument, inexact, [] { GameplayIntegerModifier({}, Operation::FlatAdd, 1); });
    ExpectError(ErrorKind::InvalidOperation, "当前资源不接受派生修饰项。",
                [&] { set->SetModifier(health, Modifier(Operation::FlatAdd, 1)); });
    EXPECT_EQ(ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { set->Set(health, -1); }).Parameter(),
              "value");
    // The range 1 to 2 leaves out zero, which a resource must be able to hold.
    ExpectError(ErrorKind::Argument, "整数资源边界必须包含零，派生属性边界不能反转。",
                [] { GameplayIntegerAttributeCatalog().Register("A", 1, 2, false); });
}

TEST_F(IntegerAttributes, TellsOnlyRealChanges) {
    std::vector<std::int64_t> heard;
    const auto subscription = set->changed.Subscribe([&](Change change) { heard.push_back(change.current); });
    // Writing the value that is already there neither counts as a commit nor reaches the listener.
    set->Set(health, 0);
    EXPECT_EQ(set->CommittedVersion(), 0);
    set->Set(health, 5);
    set->SetModifier(maximum, Modifier(Operation::FlatAdd, 3));
    set->SetModifier(maximum, Modifier(Operation::FlatAdd, 3));
    EXPECT_EQ(set->CommittedVersion(), 2);
    // The value goes 3, 103, 3, so nothing is told, yet the version still rises to 3 because the
    // transaction did write.
    set->RunTransaction([&] {
        set->Set(maximum, 100);
        set->Set(maximum, 0);
    });
    EXPECT_EQ(heard, (std::vector<std::int64_t>{5, 3}));
    EXPECT_EQ(set->CommittedVersion(), 3);
    EXPECT_TRUE(set->RemoveModifier(maximum, Modifier(Operation::FlatAdd, 3).key));
    EXPECT_FALSE(set->RemoveModifier(maximum, Modifier(Operation::FlatAdd, 3).key));
    EXPECT_EQ(set->Get(maximum), 0);
}

// Once, the changes behind a failing listener stayed queued, and the unit refused state commands from then
// on.
TEST_F(IntegerAttributes, AFailingListenerDoesNotLeaveTheUnitUnsettled) {
    std::string log;
    const auto subscription = set->changed.Subscribe([&](Change change) {
        log += catalog.GetName(change.attribute) + " ";
        if (change.attribute == health) engine::ThrowArgument("no");
    });
    // The open operation keeps the boundary from running, so the state after the failure can be
    // looked at before the world repairs it.
    world.BeginOperation();
    ExpectError(ErrorKind::Argument, "no", [&] {
        set->RunTransaction([&] {
            set->Set(health, 5);
            set->Set(armor, 5);
        });
    });
    EXPECT_EQ(log, "Combat.Health ");
    EXPECT_FALSE(set->IsCommitted());
    // The command waits for EndOperation(). The boundary flushes armor first, so the command
    // already finds the set settled.
    world.Submit([&] { log += set->IsCommitted() ? "settled" : "stuck"; });
    world.EndOperation();
    EXPECT_EQ(log, "Combat.Health Combat.Armor settled");
    // Both announcements belong to one transaction; the late flush does not count as a second
    // commit.
    EXPECT_EQ(set->CommittedVersion(), 1);
}

TEST_F(IntegerAttributes, ASetMayEndWhileItsChangesWait) {
    const auto subscription = set->changed.Subscribe([](Change) { engine::ThrowArgument("no"); });
    world.BeginOperation();
    EXPECT_THROW(set->RunTransaction([&] {
        set->Set(health, 5);
        set->Set(armor, 5);
    }),
                 engine::Error);
    // The world still lists this set for its next flush. Unless the set withdraws itself on
    // destruction, EndOperation() would call into a dead object.
    set.reset();
    world.EndOperation();
    EXPECT_TRUE(world.IsIdle());
}

// The listener lowers 10 step by step and stops once it hears 3. All of these nested writes fall
// under the one commit.
TEST_F(IntegerAttributes, ListenersMayChangeTheSetWhileTheyHear) {
    const auto subscription = set->changed.Subscribe([&](Change change) {
        if (change.attribute == health && change.current > 3) set->Set(health, change.current - 1);
    });
    set->Set(health, 10);
    EXPECT_EQ(set->Get(health), 3);
    EXPECT_EQ(set->CommittedVersion(), 1);
}

}  // namespace
}  // namespace game
