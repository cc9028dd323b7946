/*
 * Drives a whole ability world through its public calls and checks when a change takes effect.
 * Work asked for while a hook, transaction or operation is open goes into the command queue and
 * runs in order once the outermost one closes; work asked for outside runs at once. The cases
 * cover failures in the middle of the queue, units that die or are reused, and disposal requested
 * from within running code. Most of them share one fixture, where hooks set on the common effect
 * logic provide the way into the middle of an application. The command buffer is also tried by
 * itself.
 */
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/test_world.h"

namespace game {
namespace {

using engine::ErrorKind;

// Two units in a started world: effects made by Spec() come from other, and the tests mostly put
// them on unit. The effect adds 1 to power, has no end of its own and ticks with period 1. Its
// stacking is independent, so applying it twice gives two active effects.
struct World : testing::Test {
    TestWorld test;
    std::shared_ptr<TestEffectLogic> logic = std::make_shared<TestEffectLogic>();
    EffectRuntimeId effect;
    std::shared_ptr<AbilitySystemComponent> unit, other;
    // A plain pointer that keeps nothing alive. It still works after test.world is reset as long
    // as something else, such as a unit, holds the world's memory.
    GameplayAbilitySystemWorld* world = nullptr;

    void SetUp() override {
        GameplayEffectDefinitionBuilder builder;
        builder.assetId = "Test.Effect";
        builder.durationType = GameplayEffectDurationType::Infinite;
        builder.stacking.scope = GameplayEffectStackingScope::Independent;
        builder.period = 1;
        builder.modifiers = {{test.power, AttributeModifierOperation::FlatAdd, 1}};
        builder.logic = logic;
        effect = test.Register(builder);
        test.Start();
        world = test.world.get();
        unit = test.AddUnit();
        other = test.AddUnit();
    }
    void TearDown() override {
        // Every test ends with a check of the world's inner state, except those that have let the
        // world go.
        if (test.world) test.world->Validate();
    }
    GameplayEffectSpec Spec() const { return TestWorld::Spec(effect, *other); }
};

// Runs a function of the test, and counts how often it was given back.
struct TestCommand final : IGameplayRecyclableStateCommand {
    std::function<void(const GameplayStateCommandContext&)> work;
    int released = 0;
    void Execute(const GameplayStateCommandContext& context) override { work(context); }
    void Release() noexcept override { ++released; }
    // The command stays the property of the test and must outlive its time in the queue. The
    // pointer gives it back through Release instead of deleting it.
    GameplayStateCommandPtr Lend() { return GameplayStateCommandPtr(this); }
};

TEST_F(World, AHookMayGrowTheListThatIsBeingApplied) {
    std::vector<GameplayEffectSpec> specs{Spec(), Spec(), Spec()};
    // Assigning a new vector frees the storage that the caller handed over, in the middle of the
    // loop. Three effects must still arrive, so the world can't go on reading the old memory or
    // take the new size of 6, 12 or 24 for its count.
    logic->on["added"] = [&](const auto&) { specs = std::vector<GameplayEffectSpec>(specs.size() * 2); };
    world->ApplyEffects(unit->Owner(), specs, 3);
    EXPECT_EQ(unit->ActiveEffectCount(), 3);
}

TEST_F(World, ChangesFromInsideAHookWaitTheirTurn) {
    EffectApplyResult inner;
    int depth = 0;
    logic->on["added"] = [&](const auto& context) {
        EXPECT_EQ(depth++, 0) << "no effect is applied inside another one's hook";
        // The hook sees 1, 2 and 3 active effects and asks for one more each time; at 4 it stops.
        // Each request is answered with Queued and is carried out after the hook has returned,
        // which is why depth is back at 0 on every entry.
        if (context.target->ActiveEffectCount() < 4) {
            inner = world->ApplyEffect(unit->Owner(), Spec());
            EXPECT_FALSE(world->IsAtSafePoint());
        }
        --depth;
    };
    EXPECT_EQ(world->ApplyEffect(unit->Owner(), Spec()).status, EffectApplyStatus::Added);
    EXPECT_EQ(inner.status, EffectApplyStatus::Queued);
    EXPECT_EQ(unit->ActiveEffectCount(), 4);
    EXPECT_TRUE(world->IsAtSafePoint());
}

TEST_F(World, StateCommandsRunAtTheFirstSafePoint) {
    std::string order;
    // Sized once and not grown afterwards, because each lent pointer refers to an element by its
    // address.
    std::vector<TestCommand> commands(4);
    const auto submit = [&](std::size_t i) {
        commands[i].work = [&, i](const auto&) { order += std::to_string(i); };
        world->SubmitStateCommand(commands[i].Lend());
    };
    submit(0);
    EXPECT_EQ(order, "0") << "at once when nothing is open";
    unit->Attributes().RunTransaction([&] {
        // Two attribute sets have a transaction open here. The end of the inner one isn't enough
        // to run the command; it waits for the outer one as well.
        unit->IntegerAttributes().RunTransaction([&] { submit(1); });
        EXPECT_EQ(order, "0");
    });
    EXPECT_EQ(order, "01");
    world->RunOperation([&] {
        submit(2);
        // Closing this transaction runs nothing, since the operation around it is still open.
        // Commands 2 and 3 then run in the order in which they were submitted, not in the order in
        // which their scopes closed.
        unit->Attributes().RunTransaction([&] { submit(3); });
        EXPECT_EQ(order, "01");
    });
    EXPECT_EQ(order, "0123");
    for (const TestCommand& command : commands) EXPECT_EQ(command.released, 1);
    ExpectError(ErrorKind::ArgumentNull, "", [&] { world->SubmitStateCommand(nullptr); });
}

TEST_F(World, StateCommandsActAtOnceButNotInsideTheirOwnHooks) {
    GameplayStateCommandContext kept;
    TestCommand command;
    command.work = [&](const GameplayStateCommandContext& context) {
        // The copy outlives the command on purpose, to show that the permission ends with the
        // execution and not with the object.
        kept = context;
        EXPECT_TRUE(context.CanCommit(unit.get()));
        // This hook runs inside the ApplyEffect below. The command is still executing at that
        // moment, yet its context refuses a change from within the hook.
        logic->on["added"] = [&](const auto&) {
            ExpectError(ErrorKind::InvalidOperation, "状态命令提交许可已结束或当前处于回调中。",
                        [&] { context.ApplyEffect(unit->Owner(), Spec()); });
        };
        // Takes effect at once and gives back a usable handle, whereas world->ApplyEffect from
        // within a hook is merely queued. The following lines depend on that: they change and
        // remove the effect in the same command.
        const EffectApplyResult result = context.ApplyEffect(unit->Owner(), Spec());
        EXPECT_EQ(result.status, EffectApplyStatus::Added);
        EXPECT_TRUE(context.SetEffectMagnitude(unit->Owner(), result.handle, 5));
        // The effect adds 1 at magnitude 1, so magnitude 5 brings power from 0 to 5.
        EXPECT_EQ(unit->Attributes().GetCurrentValue(test.power), 5);
        EXPECT_TRUE(
            context.RemoveEffect(unit->Owner(), result.handle, GameplayEffectRemovalReason::Consumed));
    };
    world->SubmitStateCommand(command.Lend());
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    EXPECT_FALSE(kept.IsExecuting());
    TestCommand second;
    second.work = [&](const auto& context) {
        EXPECT_FALSE(kept.IsExecuting()) << "a permit serves one command only";
        // Catalogs and services are the same, so the world itself is the one thing in which the
        // two differ.
        const auto elsewhere = GameplayAbilitySystemWorld::Create(test.catalogs, test.services);
        ExpectError(ErrorKind::InvalidOperation, "效果回执与状态命令不属于同一世界。",
                    [&] { context.RequireWorld(*elsewhere); });
    };
    world->SubmitStateCommand(second.Lend());
}

TEST_F(World, FailingCommandDropsTheRestOfTheQueue) {
    TestCommand before, failing, after;
    std::string order;
    before.work = [&](const auto&) { order += "before "; };
    failing.work = [&](const auto&) { engine::ThrowArgument("failed"); };
    after.work = [&](const auto&) { order += "after "; };
    const auto receipt = GameplayEffectApplication::Create(*unit);
    // The queue holds a reevaluation, before, failing, after and the receipt's application. The
    // error ends the run at the third entry and comes out of the outer RunOperation.
    ExpectError(ErrorKind::Argument, "failed", [&] {
        world->RunOperation([&] {
            world->RequestEffectReevaluation(unit->Owner());
            world->SubmitStateCommand(before.Lend());
            world->SubmitStateCommand(failing.Lend());
            world->SubmitStateCommand(after.Lend());
            receipt->Apply(Spec());
        });
    });
    EXPECT_EQ(order, "before ");
    // Dropped commands are given back too: one release for the one that ran, one for the one that
    // threw and one for the one that had no turn.
    EXPECT_EQ(before.released + failing.released + after.released, 3);
    EXPECT_FALSE(receipt->IsPending()) << "it will never be applied";
    EXPECT_TRUE(world->IsAtSafePoint());
}

// Health, armor and mana of a unit would be stuck for good if its changes stayed untold.
TEST_F(World, ChangesBehindAFailingListenerAreToldAtTheNextBoundary) {
    int told = 0;
    // Throws on its first call and not again, so that a second round of telling can succeed.
    const auto failing = unit->IntegerAttributes().changed.Subscribe([&](const auto&) {
        if (++told == 1) engine::ThrowArgument("listener failed");
    });
    const IntegerAttributeId mana = test.mana;
    TestCommand command;
    command.work = [&](const auto&) {
        unit->IntegerAttributes().RunTransaction([&] { unit->IntegerAttributes().Set(mana, 5); });
    };
    ExpectError(ErrorKind::Argument, "listener failed", [&] { world->SubmitStateCommand(command.Lend()); });
    bool canCommit = false;
    TestCommand next;
    // CanCommit is the probe here: it must be true again for the next command although the failed
    // listener broke off the telling of the mana change.
    next.work = [&](const auto& context) { canCommit = context.CanCommit(unit.get()); };
    world->SubmitStateCommand(next.Lend());
    EXPECT_TRUE(canCommit);
}

TEST_F(World, ReceiptsFollowAnApplicationThatWaits) {
    const auto cancelled = GameplayEffectApplication::Create(*unit);
    const auto applied = GameplayEffectApplication::Create(*unit);
    world->RunOperation([&] {
        cancelled->Apply(Spec());
        applied->Apply(Spec());
        // Nothing has been applied yet, so this withdraws the waiting application. The receipt
        // accepts a new magnitude at this stage as well, and the effect then starts with it.
        EXPECT_TRUE(cancelled->Remove(GameplayEffectRemovalReason::Consumed));
        EXPECT_TRUE(applied->SetMagnitude(4));
        EXPECT_TRUE(applied->IsPending());
    });
    EXPECT_EQ(unit->ActiveEffectCount(), 1);
    // Only the second effect arrived, with magnitude 4 instead of 1, hence 1 times 4.
    EXPECT_EQ(unit->Attributes().GetCurrentValue(test.power), 4);
    EXPECT_TRUE(applied->Remove(GameplayEffectRemovalReason::Consumed));
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
}

TEST_F(World, OneReevaluationWaitsForEachUnit) {
    world->RunOperation([&] {
        world->RequestEffectReevaluation(unit->Owner());
        world->RequestEffectReevaluation(unit->Owner());
        world->RequestEffectReevaluation(other->Owner());
        // Three requests make two commands, because the second one for the same unit is covered by
        // the first that still waits.
        EXPECT_EQ(world->QueuedCommandCount(), 2);
    });
    world->RunOperation([&] {
        world->RequestEffectReevaluation(unit->Owner());
        EXPECT_EQ(world->QueuedCommandCount(), 1) << "it may wait again once it has run";
    });
}

TEST_F(World, DeathDisablingAndDestroyingWaitForTheQueue) {
    const EntityHandle dying = unit->Owner();
    logic->on["added"] = [&](const auto& context) {
        // Called from inside a hook, so it is accepted and queued. The unit stays operational
        // until the hook has returned and the queue is run.
        EXPECT_TRUE(world->MarkOwnerDead(dying));
        EXPECT_TRUE(context.target->IsOperational());
    };
    unit->ApplyEffect(Spec());
    EXPECT_FALSE(unit->IsOperational());
    // Death takes the handle out of use but doesn't take it from the component. The component
    // can't be reused yet either; that needs DestroyAbilitySystem first, which works once and then
    // returns false.
    EXPECT_EQ(unit->Owner(), dying);
    EXPECT_FALSE(world->Entities().IsValid(dying));
    EXPECT_FALSE(world->MarkOwnerDead(dying));
    ExpectError(ErrorKind::InvalidOperation, "只能复用已由当前 World 完整回收的 AbilitySystemComponent。",
                [&] { world->CreateReusableAbilitySystem(unit); });
    EXPECT_TRUE(world->DestroyAbilitySystem(dying));
    EXPECT_FALSE(world->DestroyAbilitySystem(dying));

    const auto reused = world->CreateReusableAbilitySystem(unit);
    EXPECT_EQ(reused, unit);
    // The slot with index 0 is used again, and the second number has gone up to 2. That difference
    // keeps the old handle from reaching the new life of the component.
    EXPECT_EQ(unit->Owner(), EntityHandle(0, 2, world->Id()));
    EXPECT_FALSE(world->Entities().TryGetAbilitySystem(dying));
    // The hook still holds the old handle and expects MarkOwnerDead to accept it, which it no
    // longer would.
    logic->on.clear();
    EXPECT_EQ(unit->ApplyEffect(Spec()).status, EffectApplyStatus::Added);
}

TEST_F(World, EveryOneHearsOfAnEndWhateverFails) {
    std::string heard;
    const auto first = world->entityInvalidated.Subscribe([&](EntityHandle) {
        heard += "1";
        engine::ThrowArgument("first");
    });
    const auto second = world->entityInvalidated.Subscribe([&](EntityHandle) {
        heard += "2";
        engine::ThrowArgument("second");
    });
    // Both listeners throw. The second is called all the same, the first error is the one that
    // reaches the caller, and the unit is gone from the registry regardless: one of two is left.
    ExpectError(ErrorKind::Argument, "first", [&] { world->DestroyAbilitySystem(unit->Owner()); });
    EXPECT_EQ(heard, "12");
    EXPECT_EQ(world->Entities().ActiveCount(), 1);
}

TEST_F(World, SourcesAreCountedAndToldOnceWhenFree) {
    int released = 0;
    const auto subscription = world->effectSourceReleased.Subscribe([&](EntityHandle source) {
        ++released;
        EXPECT_EQ(source, other->Owner());
    });
    const EffectHandle first = unit->ApplyEffect(Spec()).handle, second = unit->ApplyEffect(Spec()).handle;
    unit->RemoveEffect(first, GameplayEffectRemovalReason::Dispelled);
    // Two effects hold other as their source. Removing one leaves a reference, so the release is
    // told after the second removal, and once.
    EXPECT_TRUE(world->HasEffectSourceReferences(other->Owner()));
    unit->RemoveEffect(second, GameplayEffectRemovalReason::Dispelled);
    EXPECT_FALSE(world->HasEffectSourceReferences(other->Owner()));
    EXPECT_EQ(released, 1);
}

TEST_F(World, DisposalWaitsForTheOperationAndDropsTheQueue) {
    TestCommand command;
    command.work = [](const auto&) { ADD_FAILURE() << "queued commands are dropped"; };
    bool wasDisposed = false;
    // Looks at IsDisposed from within the notification, to show that the state is already final
    // when the listeners hear of it.
    const auto subscription = world->disposalCompleted.Subscribe([&] { wasDisposed = world->IsDisposed(); });
    unit->ApplyEffect(Spec());
    world->RunOperation([&] {
        world->SubmitStateCommand(command.Lend());
        world->Dispose();
        EXPECT_FALSE(world->IsDisposed());
        EXPECT_FALSE(world->IsAtSafePoint());
    });
    EXPECT_TRUE(wasDisposed);
    EXPECT_EQ(command.released, 1);
    // The active effect is taken down through its removal hook, even though the queue is thrown
    // away.
    EXPECT_EQ(logic->TakeLog(), "added removed5");
    ExpectError(ErrorKind::ObjectDisposed, "", [&] { world->Tick(); });
    ExpectError(ErrorKind::ObjectDisposed, "", [&] { world->SubmitStateCommand(command.Lend()); });
    // An application to a disposed world is answered with a rejection, while Tick and
    // SubmitStateCommand throw.
    const EffectApplyResult late = world->ApplyEffect(unit->Owner(), Spec());
    EXPECT_EQ(late.rejectReason, EffectRejectReason::InvalidTarget);
}

TEST_F(World, DisposalWaitsWhereverItIsAskedFor) {
    // The entries capture the fixture's members by reference, so each one acts on the world and
    // units that the round before has set up.
    const std::pair<const char*, std::function<void()>> places[] = {
        {"a hook", [&] { unit->ApplyEffect(Spec()); }},
        {"a scheduled hook", [&] { test.Advance(1); }},
        {"a state command",
         [&] {
             struct Ask final : IGameplayStateCommand {
                 std::function<void()> ask;
                 void Execute(const GameplayStateCommandContext&) override { ask(); }
             };
             auto command = MakeStateCommand<Ask>();
             // Calls the hook by hand with an empty context, since here the command itself is the
             // place from which disposal is asked, not an effect.
             static_cast<Ask&>(*command).ask = [&] { logic->on["added"](GameplayEffectExecutionContext()); };
             world->SubmitStateCommand(std::move(command));
         }},
        {"an attribute transaction",
         [&] {
             unit->Attributes().RunTransaction([&] { logic->on["added"](GameplayEffectExecutionContext()); });
         }},
    };
    for (const auto& [place, act] : places) {
        SCOPED_TRACE(place);
        bool isHookDone = false;
        // The owner lets go as well: what still runs must not fall into nothing.
        const auto letGo = [&](const auto&) {
            // Two requests in a row: an explicit one, then the loss of the owner. Neither may
            // finish the world while the code that called this is still running in it.
            test.world->Dispose();
            test.world.reset();
            EXPECT_FALSE(world->IsDisposed());
            EXPECT_FALSE(world->IsAtSafePoint());
            isHookDone = true;
        };
        // Applied before the hooks are set, so that the scheduled case has an effect whose period
        // of 1 elapses, and every case has one that disposal must remove.
        unit->ApplyEffect(Spec());
        logic->on["added"] = logic->on["periodic"] = letGo;
        act();
        EXPECT_TRUE(isHookDone);
        EXPECT_TRUE(unit->World().IsDisposed());
        EXPECT_EQ(unit->ActiveEffectCount(), 0);
        // The hooks refer to isHookDone, which ends with this round, and they would also dispose
        // the next world.
        logic->on.clear();
        test.world = GameplayAbilitySystemWorld::Create(test.catalogs, test.services);
        world = test.world.get();
        unit = test.AddUnit();
        other = test.AddUnit();
    }
}

TEST_F(World, EndsWithItsLastOwnerWhileComponentsKeepItsMemory) {
    // A weak pointer shows when the last shared reference has gone. Losing the owner ends the
    // world at once, but its memory stays until both units have let go, so that unit->World() can
    // still be asked.
    const std::weak_ptr<GameplayAbilitySystemWorld> memory = world->weak_from_this();
    test.world.reset();
    EXPECT_TRUE(unit->World().IsDisposed());
    EXPECT_FALSE(unit->IsOperational());
    unit.reset();
    other.reset();
    EXPECT_TRUE(memory.expired());
}

TEST_F(World, ConstructionRefusesWhatIsMissingButUsesUpItsNumber) {
    ExpectError(ErrorKind::Argument, "GameplayCatalogSet 必须在创建 World 前封存。", [&] {
        GameplayAbilitySystemWorld::Create(std::make_shared<GameplayCatalogSet>(), test.services);
    });
    ExpectError(ErrorKind::Argument, "GameplayServiceSet 必须提供 IGameplayClock。", [&] {
        GameplayAbilitySystemWorld::Create(test.catalogs, std::make_shared<GameplayServiceSet>());
    });
    const auto services = std::make_shared<GameplayServiceSet>();
    services->clock = test.clock;
    const auto next = GameplayAbilitySystemWorld::Create(test.catalogs, services);
    // The two refused attempts took a number each, and this world takes the third.
    EXPECT_EQ(next->Id(), world->Id() + 3);
    // Nothing but a clock was given. Creating the world fills in cues and log in the caller's own
    // set.
    EXPECT_TRUE(services->cues && services->log);
}

TEST_F(World, ApplyingSeveralEffectsChecksTheCountFirst) {
    const std::vector<GameplayEffectSpec> specs(2, Spec());
    world->ApplyEffects(unit->Owner(), specs, 0);
    // Both the count and the resolver are wrong here, and the count is what gets reported. With a
    // count of 2 the missing resolver is.
    ExpectError(ErrorKind::ArgumentOutOfRange, "",
                [&] { world->ApplyEffects(unit->Owner(), specs, 3, nullptr); });
    ExpectError(ErrorKind::ArgumentNull, "", [&] { world->ApplyEffects(unit->Owner(), specs, 2, nullptr); });
    EXPECT_EQ(unit->ActiveEffectCount(), 0);

    struct OnlyStronger final : IGameplayEffectSpecResolver {
        bool TryResolve(EntityHandle, const GameplayEffectSpec& source,
                        GameplayEffectSpecResolveContext context, GameplayEffectSpec& resolved) override {
            resolved = source;
            resolved.magnitude = 7;
            // Refuses the first effect and accepts the second. The calls are counted only if the
            // critical-hit flag has come through, so a lost flag would leave power at 0. If the
            // refused effect were applied as well, power would be 14.
            return context.IsCriticalHit() && ++calls == 2;
        }
        int calls = 0;
    } resolver;
    world->ApplyEffects(unit->Owner(), specs, 2, {GameplayEffectSpecResolveContextFlags::CriticalHit},
                        &resolver);
    EXPECT_EQ(unit->Attributes().GetCurrentValue(test.power), 7);
}

#ifndef NDEBUG
// Two units that retaliate against each other for ever would hang the frame without a sign.
TEST_F(World, EndlessFlushIsReportedWithItsRootCause) {
    int rounds = 0;
    test.Listen(*unit, GameplayEventType::DamageCommitted, [&](auto&, auto&) {
        // Refills the health on every hit, so that death can't end the exchange before the count
        // does.
        test.combat->health[unit->Owner()] = 100;
        if (++rounds < 40'000) unit->SubmitDamage(TestWorld::Hit(*other, *unit, 1));
        // Cheap company, so that the test needn't last as long as a real quarrel.
        for (int i = 0; i < 2; ++i) world->EnqueueCue(unit->Owner(), {});
    });
    GameplayDamageRequest first = TestWorld::Hit(*other, *unit, 1);
    // Given to the first request alone. The report must still name it, although the later hits are
    // built without it.
    first.causeId = first.rootCauseId = 4711;
    unit->SubmitDamage(first);
    EXPECT_EQ(rounds, 40'000) << "it is reported, not ended";
    ASSERT_EQ(test.log->failures.size(), 1u);
    EXPECT_NE(test.log->failures[0].find("4711"), std::string::npos) << test.log->failures[0];
}
#endif

// --- The queue itself ---

TEST(CommandBuffer, KeepsItsOrderWhenItWrapsAndGrows) {
    // A wish for no capacity still gives 8 slots.
    GameplayCommandBuffer buffer(0);
    EXPECT_EQ(buffer.Capacity(), 8);
    int written = 0, read = 0;
    const auto write = [&](int count) {
        for (int i = 0; i < count; ++i)
            buffer.Enqueue(commands::MarkOwnerDead{EntityHandle(written++, 1, 1)});
    };
    GameplayCommand command;
    const auto expectNext = [&] {
        ASSERT_TRUE(buffer.TryDequeue(command));
        EXPECT_EQ(std::get<commands::MarkOwnerDead>(command).target.index, read++);
    };
    write(6);
    expectNext();
    expectNext();
    // Four of the first six are left, and two slots at the front have been read. Four more writes
    // fill the ring past its end, and the fifth forces it to grow while its oldest entry lies in
    // the middle. 4 plus 10 leaves 14 waiting in 16 slots.
    write(10);
    EXPECT_EQ(buffer.Capacity(), 16);
    EXPECT_EQ(buffer.Count(), 14);
    while (read < written) expectNext();
    EXPECT_FALSE(buffer.TryDequeue(command));
}

TEST_F(World, QueuedShotsKeepTheirOwnHitEffects) {
    struct Projectiles final : IProjectileService {
        std::vector<float> magnitudes;
        ProjectileHandle Spawn(const GameplayProjectileSpawnRequest& request) override {
            for (const GameplayEffectSpec& spec : request.hitEffects.Used())
                magnitudes.push_back(spec.magnitude);
            return {1, 1};
        }
        engine::Task<GameplayProjectileHit> WaitHitAsync(ProjectileHandle,
                                                         engine::CancellationToken) override {
            return {};
        }
        engine::Task<void> WaitEndAsync(ProjectileHandle, engine::CancellationToken) override { return {}; }
        bool End(ProjectileHandle) override { return false; }
    };
    const auto projectiles = std::make_shared<Projectiles>();
    GameplayProjectileSpawnRequest request;
    ExpectError(ErrorKind::InvalidOperation, "当前 GAS World 未配置 IProjectileService。",
                [&] { world->RequestProjectileSpawn(request); });
    // The world holds this very set, so a service put in after its creation is found by the next
    // request.
    test.services->projectiles = projectiles;
    world->RunOperation([&] {
        for (int shot = 0; shot < 20; ++shot) {
            std::vector<GameplayEffectSpec> effects(2, Spec());
            effects[1].magnitude = static_cast<float>(shot);
            // One request object serves all twenty shots and is overwritten while the earlier ones
            // wait, so each queued shot needs effects of its own.
            request.hitEffects = ProjectileEffectSpecBuffer(effects, 2);
            world->RequestProjectileSpawn(request);
        }
    });
    ASSERT_EQ(projectiles->magnitudes.size(), 40u);
    // Each shot reports two magnitudes, and the second carries its number: shot 3 stands at index
    // 7. Sharing between shots would show as repeated values.
    for (std::size_t shot = 0; shot < 20; ++shot) EXPECT_EQ(projectiles->magnitudes[2 * shot + 1], shot);
}

}  // namespace
}  // namespace game
