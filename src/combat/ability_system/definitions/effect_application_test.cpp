/*
 * Runs receipts against a real test world and checks what each call answers, the unit's power and
 * the log of the effect's hooks. The cases cover a live effect, one that still waits, one taken
 * back by its own hook, one that fails, and one handled inside a state command. The last test
 * leaves receipts aside and checks that a unit still accepts state commands after a listener
 * threw.
 */
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/test_world.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using engine::ErrorKind;
using Reason = GameplayEffectRemovalReason;

// Gives each test a started world with one unit, an endless effect worth 10 power and a receipt
// that is not submitted yet.
struct Receipts : testing::Test {
    Receipts() {
        GameplayEffectDefinitionBuilder builder{
            .assetId = "Effect.Strong",
            .durationType = GameplayEffectDurationType::Infinite,
            .modifiers = {{game.power, AttributeModifierOperation::FlatAdd, 10}},
            .logic = logic};
        strong = game.Register(builder);
        game.Start();
        unit = game.AddUnit();
        receipt = GameplayEffectApplication::Create(*unit);
    }
    float Power() const { return unit->Attributes().GetCurrentValue(game.power); }
    GameplayEffectSpec Spec() const { return TestWorld::Spec(strong, *unit); }

    TestWorld game;
    // Initialized before the constructor's body runs, so the builder there already gets this
    // object, and tests can add hooks to it later.
    std::shared_ptr<TestEffectLogic> logic = std::make_shared<TestEffectLogic>();
    EffectRuntimeId strong;
    std::shared_ptr<AbilitySystemComponent> unit;
    std::shared_ptr<GameplayEffectApplication> receipt;
};

TEST_F(Receipts, FollowALiveEffect) {
    EXPECT_FALSE(receipt->SetMagnitude(INFINITY)) << "nothing was applied yet";
    receipt->Apply(Spec());
    EXPECT_EQ(receipt->Result().status, EffectApplyStatus::Added);
    // The magnitude scales the modifier: 10 times 2 gives 20.
    EXPECT_TRUE(receipt->SetMagnitude(2));
    EXPECT_EQ(Power(), 20);
    // The same call answered false above. Now the receipt is live, so the number itself is checked
    // and refused.
    EXPECT_EQ(
        ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { receipt->SetMagnitude(INFINITY); }).Parameter(),
        "magnitude");
    ExpectError(ErrorKind::InvalidOperation, "效果回执只能提交一次。", [&] { receipt->Apply(Spec()); });
    EXPECT_TRUE(receipt->Remove(Reason::Consumed));
    EXPECT_FALSE(receipt->Remove(Reason::Consumed));
    EXPECT_FALSE(receipt->IsValid());
    EXPECT_EQ(Power(), 0);
}

TEST_F(Receipts, TakeBackWhatStillWaits) {
    // Inside an operation the application has to wait, so Remove finds nothing to end and only
    // marks the receipt.
    game.world->RunOperation([&] {
        receipt->Apply(Spec());
        EXPECT_TRUE(receipt->IsPending() && receipt->IsValid());
        EXPECT_TRUE(receipt->Remove(Reason::Dispelled));
    });
    EXPECT_EQ(Power(), 0);
    EXPECT_EQ(logic->log, "") << "it never came to life";
    // The other order: Remove comes first, and Apply then returns without handing anything to the
    // world.
    const auto early = GameplayEffectApplication::Create(*unit);
    early->Remove(Reason::Dispelled);
    early->Apply(Spec());
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
}

TEST_F(Receipts, TakeBackAnEffectFromItsOwnHook) {
    // The hook runs before the receipt is completed. Remove notes the reason, and Complete ends
    // the effect with it, which is why the log shows "added" and then the removal with Replaced.
    logic->on["added"] = [&](const auto&) { EXPECT_TRUE(receipt->Remove(Reason::Replaced)); };
    receipt->Apply(Spec());
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    EXPECT_EQ(logic->log, "added removed" + std::to_string(static_cast<int>(Reason::Replaced)));
}

TEST_F(Receipts, AFailedApplicationDoesNotStayPending) {
    // The error passes through Apply to the caller, and the receipt must not go on looking as if
    // it waited.
    logic->on["added"] = [](const auto&) { engine::ThrowArgument("no"); };
    ExpectError(ErrorKind::Argument, "no", [&] { receipt->Apply(Spec()); });
    EXPECT_FALSE(receipt->IsPending() || receipt->IsValid());
    EXPECT_EQ(Power(), 0);
}

// Lets a test write the body of a command as a lambda.
struct StateCommand final : IGameplayStateCommand {
    explicit StateCommand(std::function<void(const GameplayStateCommandContext&)> work_)
        : work(std::move(work_)) {}
    void Execute(const GameplayStateCommandContext& context) override { work(context); }
    std::function<void(const GameplayStateCommandContext&)> work;
};

TEST_F(Receipts, ActAtOnceInsideAStateCommand) {
    game.world->SubmitStateCommand(
        MakeStateCommand<StateCommand>([&](const GameplayStateCommandContext& context) {
            // With the context nothing waits: power is 10 at once, then 10 times 3 is 30, then 0
            // after the removal. SetMagnitude would throw here if Apply had not completed the
            // receipt.
            receipt->Apply(Spec(), &context);
            EXPECT_EQ(Power(), 10);
            EXPECT_TRUE(receipt->SetMagnitude(3, &context));
            EXPECT_EQ(Power(), 30);
            EXPECT_TRUE(receipt->Remove(Reason::Consumed, &context));
            EXPECT_EQ(Power(), 0);
        }));
    TestWorld other;
    other.Start();
    ExpectError(ErrorKind::InvalidOperation, "效果回执与状态命令不属于同一世界。", [&] {
        other.world->SubmitStateCommand(
            MakeStateCommand<StateCommand>([&](const GameplayStateCommandContext& context) {
                // The unit belongs to the first world and the context to the second, so
                // RequireWorld refuses.
                GameplayEffectApplication::Create(*unit)->Apply(Spec(), &context);
            }));
    });
}

// Once, a listener that failed left later changes of the unit untold, and it refused every state command.
TEST_F(Receipts, AFailingListenerDoesNotLockTheUnit) {
    const IntegerAttributeId mana = game.mana;
    const auto subscription = unit->IntegerAttributes().changed.Subscribe([&](const auto& change) {
        // Setting 6 from inside the listener calls for a second notification, which matches
        // neither condition and so does not recurse. The outer one then throws.
        if (change.current == 5) unit->IntegerAttributes().Set(mana, 6);
        if (change.current == 5) engine::ThrowArgument("no");
    });
    ExpectError(ErrorKind::Argument, "no", [&] { unit->IntegerAttributes().Set(mana, 5); });
    // Starts as false, so a command that never ran fails the test too.
    bool canCommit = false;
    game.world->SubmitStateCommand(MakeStateCommand<StateCommand>(
        [&](const GameplayStateCommandContext& context) { canCommit = context.CanCommit(unit.get()); }));
    EXPECT_TRUE(canCommit);
}

}  // namespace
}  // namespace game
