/*
 * Drives abilities through a whole unit in a test world: how they are checked, paid for, run,
 * cancelled and removed, and how sets of them are granted and restored. A test builds a definition
 * around the shared TestAbility, registers it, starts the world, grants the ability to the unit
 * and activates it. What happens then is read from the returned status, the unit's tags and
 * counts, and the string of signs that Watch collects. Time moves only when a test advances the
 * clock. The AbilitySets fixture does the registering and starting in its SetUp, so its tests
 * begin with the grant.
 */
#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/abilities/ability_set.h"
#include "combat/ability_system/abilities/event_wait_source.h"
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/test_world.h"

#include <limits>

namespace game {
namespace {

using engine::ErrorKind;
using engine::Task;
using Policy = GameplayAbilityExecutionPolicy;
using Reactivation = GameplayAbilityReactivationPolicy;
using Status = AbilityActivationStatus;
using Token = engine::CancellationToken;

// An ability made of functions. A coroutine must not be a capturing lambda: it gets what it needs handed in.
class TestAbility final : public GameplayAbility {
public:
    // Stands in for the body of Instant abilities; left empty, Execute does nothing and the
    // activation completes.
    std::function<void(const AbilityContext&)> execute;
    // Stands in for the body of Async and Passive abilities. Left empty, a finished task is
    // returned, so the execution is over before ActivateAbility returns.
    std::function<Task<void>(AbilityContext, Token)> run;
    // Handed back by ResolveCooldownDuration on each call, so a test can change it between two
    // activations.
    float cooldown = 1;
    bool allows = true;
    bool rebuilds = true;

    bool CanRebuildPassiveFromSave() const override { return rebuilds; }
    float ResolveCooldownDuration(const AbilityContext&, float) override { return cooldown; }
    bool CanActivate(const AbilityContext&) override { return allows; }
    void Execute(const AbilityContext& context) override {
        if (execute) execute(context);
    }
    Task<void> ActivateAsync(AbilityContext context, Token token) override {
        return run ? run(std::move(context), token) : engine::Task<>();
    }
};

// Keeps an execution running until it is cancelled: no test moves the clock as far as 100, and the
// token ends the wait early.
Task<void> WaitLong(AbilityContext context, Token token) {
    co_await context.Tasks().WaitDelayAsync(100, token);
}
// Heals the owner by the value of each signal, so that the health total tells which signals were
// taken. The second wait begins only after the first has ended, and a signal with an id other than
// 7 is passed over.
Task<void> WaitForTwoSignals(AbilityContext context, Token token) {
    for (int i = 0; i < 2; ++i) {
        auto wait = context.Tasks().WaitGameplayEventAsync(context.executionScope, GameplayEventType::Custom,
                                                           7, token);
        const GameplayEvent event = co_await wait;
        context.Commands().SubmitHealing(context.Owner(), context.Owner(), event.value);
    }
}

struct Abilities : testing::Test {
    TestWorld test;
    // One object serves every ability that Builder makes, so changing its functions or flags
    // affects all of them, including those granted before.
    std::shared_ptr<TestAbility> logic = std::make_shared<TestAbility>();
    std::shared_ptr<AbilitySystemComponent> unit;
    std::string events;
    GameplayTagId busy = test.Tag("Busy"), stun = test.Tag("Stun"), needed = test.Tag("Needed");

    GameplayAbilityDefinitionBuilder Builder(Policy policy = Policy::Async,
                                             const std::string& name = "Test.Ability") {
        GameplayAbilityDefinitionBuilder builder;
        builder.assetId = name;
        builder.executionPolicy = policy;
        // Held for as long as an execution runs, which lets tests see from outside whether its
        // tags were given back.
        builder.executionGrantedTags = {busy};
        builder.logic = logic;
        return builder;
    }
    // Called after the definitions are registered; unit is null until then, so nothing can be
    // granted earlier.
    void Start() {
        test.Start();
        unit = test.AddUnit();
        Watch(*unit);
    }
    // Writes down "+" for activated, "." for ended and "x" for cancelled.
    void Watch(AbilitySystemComponent& watched) {
        const std::pair<GameplayEventType, const char*> kinds[] = {
            {GameplayEventType::AbilityActivated, "+"},
            {GameplayEventType::AbilityEnded, "."},
            {GameplayEventType::AbilityCancelled, "x"}};
        // The listener outlives this loop and its table, so it keeps its own copy of the sign.
        for (const auto& [type, sign] : kinds)
            test.Listen(watched, type, [this, sign = sign](auto&, auto&) { events += sign; });
    }
    AbilityHandle Grant(AbilityRuntimeId ability) {
        return unit->GrantAbility(
            {.abilityRuntimeId = ability, .source = GameplaySource(unit->Owner(), 0, 0)});
    }
    void Signal(std::int32_t id, float value) {
        GameplayEvent event;
        event.customEventId = id;
        event.value = value;
        unit->SendEvent(event);
    }
    // Empties the record as it reads it, so each check sees only what happened since the one
    // before.
    std::string TakeEvents() { return std::exchange(events, {}); }
    void TearDown() override {
        // One test gives up its world before the end, hence the check for null.
        if (test.world) test.world->Validate();
    }
};

// Starts with several conditions unmet at once and mends them one by one. Each status shows which
// check speaks first: required tags, blocking tags, the ability's own rule, the cooldown's length,
// the price, and last the cooldown effect.
TEST_F(Abilities, ChecksComeInFixedOrderAndChangeNothing) {
    auto cooldown = GameplayEffectDefinitionBuilder();
    cooldown.assetId = "Test.Cooldown";
    cooldown.durationType = GameplayEffectDurationType::Duration;
    cooldown.duration = 1;
    cooldown.grantedTags = {test.Tag("Cooling")};
    // The effect is blocked by the very tag that it grants, so it can't be applied again while the
    // first one lasts.
    cooldown.blockedByTags = GameplayTagQuery({test.Tag("Cooling")});
    auto builder = Builder(Policy::Instant);
    builder.requiredTags = GameplayTagQuery({needed});
    builder.blockedByTags = GameplayTagQuery({stun});
    builder.costs = {{test.power, 5.0f}, {test.mana, std::int64_t{3}}};
    builder.cooldownEffect = test.Register(cooldown);
    builder.cooldownDuration = 1;
    const AbilityRuntimeId id = test.Register(builder);
    Start();
    const AbilityHandle ability = Grant(id);
    const auto activate = [&] { return unit->ActivateAbility(ability).status; };
    unit->AddLooseTag(stun);
    logic->allows = false;
    EXPECT_EQ(activate(), Status::MissingRequiredTags);
    unit->AddLooseTag(needed);
    EXPECT_EQ(activate(), Status::BlockedByTags);
    unit->RemoveLooseTag(stun);
    EXPECT_EQ(activate(), Status::CustomRuleFailed);
    logic->allows = true;
    // A cooldown length has to be finite and above 0; the price isn't even looked at before that
    // holds.
    for (const float bad :
         {0.0f, -1.0f, std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()}) {
        logic->cooldown = bad;
        EXPECT_EQ(activate(), Status::CooldownFailed);
    }
    logic->cooldown = 2;
    unit->Attributes().SetBaseValue(test.power, 10);
    unit->IntegerAttributes().Set(test.mana, 2);
    EXPECT_EQ(activate(), Status::CostFailed);
    // Mana is one short, and the power that could have been paid is still whole: nothing is taken
    // unless all costs can be met.
    EXPECT_EQ(unit->Attributes().GetBaseValue(test.power), 10);
    unit->IntegerAttributes().Set(test.mana, 6);
    EXPECT_EQ(activate(), Status::Completed);
    EXPECT_EQ(unit->Attributes().GetBaseValue(test.power), 5);
    EXPECT_EQ(unit->IntegerAttributes().Get(test.mana), 3);
    // The cooldown effect refuses a second one, and the price is given back.
    EXPECT_EQ(activate(), Status::CooldownFailed);
    EXPECT_EQ(unit->Attributes().GetBaseValue(test.power), 5);
    EXPECT_EQ(unit->IntegerAttributes().Get(test.mana), 3);
    test.Advance(2);
    // The first payment left 5 power and 3 mana, exactly the price, and the refused second try
    // took none of it.
    EXPECT_EQ(activate(), Status::Completed) << "a price that leaves nothing can be paid";
    // This handle was never given out by a grant.
    EXPECT_EQ(unit->ActivateAbility({5, 1}).status, Status::InvalidHandle);
    unit->MarkDead();
    EXPECT_EQ(activate(), Status::OwnerInactive);
    EXPECT_FALSE(Grant(id).IsValid());
}

// Paying changes an attribute, and its listeners run in the middle of the activation. An ability
// activated from there is turned away, even one that costs nothing and isn't running itself.
TEST_F(Abilities, NothingActivatesWhileThePriceIsPaid) {
    auto builder = Builder(Policy::Instant);
    builder.costs = {{test.power, 5.0f}};
    const AbilityRuntimeId id = test.Register(builder),
                           freeId = test.Register(Builder(Policy::Instant, "Test.Free"));
    Start();
    const AbilityHandle ability = Grant(id), free = Grant(freeId);
    unit->Attributes().SetBaseValue(test.power, 5);
    // Begins with a status that the check below doesn't accept, so a listener that never ran would
    // fail the test.
    Status inner = Status::Completed;
    // Subscribed after the power was set, so that only the payment reaches the listener.
    const auto subscription = unit->Attributes().changed.Subscribe(
        [&](const auto&) { inner = unit->ActivateAbility(free).status; });
    EXPECT_EQ(unit->ActivateAbility(ability).status, Status::Completed);
    EXPECT_EQ(inner, Status::AlreadyRunning);
}

// The listener removes the ability while its price is being paid. The activation has to look the
// handle up again afterwards, or it would start something that is no longer there.
TEST_F(Abilities, OneThatItsOwnCostTakesAwayDoesNotStart) {
    auto builder = Builder();
    builder.costs = {{test.power, 5.0f}};
    const AbilityRuntimeId id = test.Register(builder);
    Start();
    const AbilityHandle ability = Grant(id);
    unit->Attributes().SetBaseValue(test.power, 5);
    const auto subscription =
        unit->Attributes().changed.Subscribe([&](const auto&) { unit->RemoveAbilityInternal(ability); });
    EXPECT_EQ(unit->ActivateAbility(ability).status, Status::InvalidHandle);
    // Neither a start nor a cancellation is announced, because the execution never began.
    EXPECT_EQ(TakeEvents(), "");
}

// The error of a tag listener reaches the caller of ActivateAbility, and the tag that set it off
// must not stay behind without an execution to remove it.
TEST_F(Abilities, AnExecutionTagWhoseListenerFailsIsTakenBack) {
    const AbilityRuntimeId id = test.Register(Builder());
    Start();
    const AbilityHandle ability = Grant(id);
    const auto subscription = unit->Tags().changed.Subscribe([&](const auto&) {
        // Fails only while the tag is present, so taking the tag back doesn't throw a second time.
        if (unit->Tags().HasTag(busy)) engine::ThrowInvalidOperation("listener");
    });
    EXPECT_THROW(unit->ActivateAbility(ability), engine::Error);
    EXPECT_FALSE(unit->Tags().HasTag(busy));
}

TEST_F(Abilities, InstantOnesHoldTheirTagsOnlyWhileTheyRun) {
    const AbilityRuntimeId id = test.Register(Builder(Policy::Instant));
    Start();
    const AbilityHandle ability = Grant(id);
    logic->execute = [&](const AbilityContext& context) {
        EXPECT_TRUE(unit->Tags().HasTag(busy));
        // Refused with an error: an Instant ability is over when Execute returns, so there is no
        // lasting execution that could hold the tag.
        context.AddTemporaryTag(stun);
    };
    EXPECT_EQ(unit->ActivateAbility(ability).status, Status::ExecutionFailed);
    // The error ends up in the log and in the status instead of being thrown at the caller.
    EXPECT_EQ(test.log->failures, std::vector<std::string>{"Instant Ability 不能持有执行期临时标签。"});
    EXPECT_FALSE(unit->Tags().HasTag(busy));
    // It was announced as activated before Execute ran, so the failure has to close it with a
    // cancellation.
    EXPECT_EQ(TakeEvents(), "+x");
    logic->execute = nullptr;
    unit->ActivateAbility(ability);
    EXPECT_EQ(TakeEvents(), "+.");
}

TEST_F(Abilities, OneThatEndsAtOnceLeavesAStaleExecution) {
    const AbilityRuntimeId id = test.Register(Builder());
    Start();
    const AbilityHandle ability = Grant(id);
    const AbilityActivationResult result = unit->ActivateAbility(ability);
    // The status tells that the ability started, not that it still runs; a caller has to check the
    // handle before using it.
    EXPECT_EQ(result.status, Status::Activated);
    EXPECT_FALSE(unit->IsExecutionHandleValid(result.execution));
    EXPECT_EQ(unit->GetRunningCount(ability), 0);
    EXPECT_EQ(TakeEvents(), "+.");
}

// Activates each ability twice and compares the second status and the number left running. The
// last case shows that a Passive ability runs once at most, even where its reactivation policy
// would allow more.
TEST_F(Abilities, ReactivationFollowsPolicy) {
    struct Case {
        Policy policy;
        Reactivation reactivation;
        Status second;
        std::int32_t running;
    };
    const Case cases[] = {{Policy::Async, Reactivation::AllowConcurrent, Status::Activated, 2},
                          {Policy::Async, Reactivation::RejectWhileRunning, Status::AlreadyRunning, 1},
                          {Policy::Async, Reactivation::CancelPrevious, Status::Activated, 1},
                          {Policy::Passive, Reactivation::AllowConcurrent, Status::AlreadyRunning, 1}};
    std::vector<AbilityRuntimeId> ids;
    for (const Case& c : cases) {
        // The number of ids so far makes each name different: Test.Ability0, Test.Ability1 and so
        // on.
        auto builder = Builder(c.policy, "Test.Ability" + std::to_string(ids.size()));
        builder.reactivationPolicy = c.reactivation;
        ids.push_back(test.Register(builder));
    }
    logic->run = WaitLong;
    Start();
    for (std::size_t i = 0; i < ids.size(); ++i) {
        SCOPED_TRACE(i);
        const AbilityHandle ability = Grant(ids[i]);
        unit->ActivateAbility(ability);
        EXPECT_EQ(unit->ActivateAbility(ability).status, cases[i].second);
        EXPECT_EQ(unit->GetRunningCount(ability), cases[i].running);
        // Removal ends the waits through their token, so no execution or tag is carried over into
        // the next case. A second removal finds nothing and says so.
        EXPECT_TRUE(unit->RemoveAbility(ability));
        EXPECT_FALSE(unit->RemoveAbility(ability));
        EXPECT_EQ(unit->ActiveExecutionCount(), 0);
        EXPECT_FALSE(unit->Tags().HasTag(busy));
    }
}

TEST_F(Abilities, WaitsTakeOneEventEach) {
    const AbilityRuntimeId id = test.Register(Builder());
    logic->run = WaitForTwoSignals;
    Start();
    const AbilityHandle ability = Grant(id);
    // Watch has already added listeners, so the counts below are compared with this number and not
    // with 0.
    const std::int32_t listeners = unit->Events().ActiveListenerCount();
    unit->ActivateAbility(ability);
    EXPECT_EQ(unit->Events().ActiveListenerCount(), listeners + 1);
    // The wait is for id 7, so this signal neither heals nor ends it.
    Signal(8, 100);
    EXPECT_EQ(test.combat->health[unit->Owner()], 100);
    Signal(7, 1);
    Signal(7, 2);
    Signal(7, 4);
    // 100 + 1 + 2: the first two signals were taken, one by each wait, and the third found nobody
    // waiting.
    EXPECT_EQ(test.combat->health[unit->Owner()], 103);
    EXPECT_EQ(unit->Events().ActiveListenerCount(), listeners);
    EXPECT_EQ(TakeEvents(), "+.");
    // Sources are used again.
    const std::size_t pooled = GameplayEventWaitSource::PooledCount();
    unit->ActivateAbility(ability);
    // The running wait has taken one source out of the pool, and its cancellation below puts that
    // one back.
    EXPECT_EQ(GameplayEventWaitSource::PooledCount(), pooled - 1);
    unit->RemoveAbility(ability);
    EXPECT_EQ(GameplayEventWaitSource::PooledCount(), pooled);
    EXPECT_EQ(unit->Events().ActiveListenerCount(), listeners);
}

// Cancels the same execution twice, once with the weaker reason first and once with the stronger.
// OwnerDied has to remain in both orders, so a later and lesser reason can't hide the death of the
// owner.
TEST_F(Abilities, LargestEndReasonWins) {
    auto builder = Builder();
    // Cancelled once more by the loss of its own tag, in the midst of each cancellation.
    builder.cancellationQueries = {GameplayTagQuery({}, {}, {busy})};
    const AbilityRuntimeId id = test.Register(builder);
    struct Run {
        static Task<void> Wait(AbilityContext context, AbilityExecutionScope** scope) {
            *scope = context.executionScope.get();
            // Not bound to the token: the execution goes on after it was cancelled.
            co_await context.Tasks().WaitDelayAsync(1, Token());
        }
    };
    // Points into the running execution; each pass of the loop sets it anew by activating and
    // reads it only before that execution ends.
    AbilityExecutionScope* scope = nullptr;
    logic->run = [&](AbilityContext context, Token) { return Run::Wait(std::move(context), &scope); };
    Start();
    const AbilityHandle ability = Grant(id);
    for (const bool isRising : {true, false}) {
        const AbilityExecutionHandle execution = unit->ActivateAbility(ability).execution;
        // Without a cancellation the reason handed in comes back unchanged.
        EXPECT_EQ(scope->ResolveEndReason(AbilityEndReason::Completed), AbilityEndReason::Completed);
        unit->CancelExecution(execution,
                              isRising ? AbilityEndReason::Cancelled : AbilityEndReason::OwnerDied);
        unit->CancelExecution(execution,
                              isRising ? AbilityEndReason::OwnerDied : AbilityEndReason::Cancelled);
        EXPECT_EQ(scope->ResolveEndReason(AbilityEndReason::Completed), AbilityEndReason::OwnerDied);
        EXPECT_FALSE(unit->Tags().HasTag(busy)) << "what it held goes at once";
        // The body ignores its token, so the execution stays valid until its own wait is over,
        // though its tag is gone already.
        EXPECT_TRUE(unit->IsExecutionHandleValid(execution));
        test.Advance(1);
        EXPECT_FALSE(unit->IsExecutionHandleValid(execution));
        // Several cancellations still make a single event, sent when the body has finished.
        EXPECT_EQ(TakeEvents(), "+x");
    }
}

// The error comes after ActivateAbility has returned, so no caller is left to catch it. It has to
// be logged once and the execution closed as cancelled.
TEST_F(Abilities, FailingRunIsReportedOnceAndEnds) {
    const AbilityRuntimeId id = test.Register(Builder(Policy::Passive));
    struct Run {
        static Task<void> Fail(AbilityContext context, Token token) {
            co_await context.Tasks().WaitDelayAsync(1, token);
            engine::ThrowArgument("ability failed");
        }
    };
    logic->run = Run::Fail;
    Start();
    const AbilityHandle ability = Grant(id);
    unit->ActivateAbility(ability);
    test.Advance(1);
    EXPECT_EQ(test.log->failures, std::vector<std::string>{"ability failed"});
    EXPECT_EQ(TakeEvents(), "+x");
    // A Passive ability is refused while it runs, so this success shows that the failed execution
    // is really gone.
    EXPECT_EQ(unit->ActivateAbility(ability).status, Status::Activated);
}

TEST_F(Abilities, TagsCanCancelARunningAbility) {
    auto builder = Builder();
    // The empty query is there to show that it cancels nothing: the ability starts and runs on
    // until the stun tag arrives.
    builder.cancellationQueries = {GameplayTagQuery(), GameplayTagQuery({stun})};
    const AbilityRuntimeId id = test.Register(builder);
    logic->run = WaitLong;
    Start();
    unit->ActivateAbility(Grant(id));
    EXPECT_EQ(TakeEvents(), "+");
    unit->AddLooseTag(stun);
    EXPECT_EQ(TakeEvents(), "x");
    EXPECT_EQ(unit->ActiveExecutionCount(), 0);
}

// A wait that was begun and never awaited outlives its execution. It must not end with an unrelated one that
// uses the same slot, nor be counted as that one's.
TEST_F(Abilities, LeftOverWaitStaysApartFromLaterExecutions) {
    const AbilityRuntimeId id = test.Register(Builder());
    std::vector<std::string> ends;
    std::weak_ptr<int> listening;
    struct Run {
        static Task<void> Rest(AbilityContext context, Token token, std::vector<std::string>* ends) {
            try {
                co_await context.Tasks().WaitDelayAsync(5, token);
                ends->push_back("done");
            } catch (const engine::Error&) {
                // Tells a cancelled wait apart from one that ran out, so the checks below can see
                // which of the two happened.
                ends->push_back("cancelled");
            }
        }
        // The last parameter is never read; it lives in the coroutine's frame and so shows when
        // that frame is destroyed.
        static Task<void> Listen(AbilityContext context, Token token, std::shared_ptr<int>) {
            auto wait = context.Tasks().WaitGameplayEventAsync(context.executionScope,
                                                               GameplayEventType::Custom, 0, token);
            co_await wait;
        }
    };
    Token firstToken;
    logic->run = [&](AbilityContext context, Token token) {
        firstToken = token;
        const auto life = std::make_shared<int>(1);
        listening = life;
        Run::Rest(context, token, &ends).Detach();
        Run::Listen(context, token, life).Detach();
        // The ability itself is finished at once, while the two detached coroutines began under
        // its token and are still waiting.
        return engine::Task<>();
    };
    Start();
    const AbilityHandle ability = Grant(id);
    unit->ActivateAbility(ability);
    // Once the lambda has returned, only the frame of Listen could still hold the pointer, so its
    // expiry proves that the frame is gone.
    EXPECT_TRUE(listening.expired()) << "its listener is gone, so nobody could ever end it";
    logic->run = WaitLong;
    const AbilityExecutionHandle later = unit->ActivateAbility(ability).execution;
    // The token of the ended execution must not be matched to the later one.
    EXPECT_FALSE(unit->FindExecutionForToken(firstToken).IsValid());
    unit->CancelExecution(later, AbilityEndReason::Cancelled);
    // Cancelling the later execution leaves the old delay alone; it ends by itself when 5 have
    // passed.
    EXPECT_TRUE(ends.empty());
    test.Advance(5);
    EXPECT_EQ(ends, std::vector<std::string>{"done"});
}

// The body waits without its token and wakes when the test has let go of both unit and world.
// Through its context it still reaches them, and it has to find the world disposed and its owner
// invalid.
TEST_F(Abilities, SuspendedAbilityOutlivesUnitAndWorld) {
    const AbilityRuntimeId id = test.Register(Builder());
    bool wentOn = false;
    struct Run {
        static Task<void> Wait(AbilityContext context, bool* wentOn) {
            co_await context.Tasks().WaitDelayAsync(1, Token());
            *wentOn = context.abilitySystem->World().IsDisposed() && !context.Owner().IsValid();
            // Asks for a tag when no live owner is left to carry it.
            context.AddTemporaryTag(context.abilitySystem->World().Catalogs().tags.Resolve("Busy"));
        }
    };
    logic->run = [&](AbilityContext context, Token) { return Run::Wait(std::move(context), &wentOn); };
    Start();
    unit->ActivateAbility(Grant(id));
    unit.reset();
    test.world.reset();
    // The world is gone, so the clock is moved directly.
    test.clock->Advance(1);
    EXPECT_TRUE(wentOn);
}

// A component is used again for a new unit while an ability of the previous one still waits, since
// its body ignores the cancellation. The end of that ability must not be announced to the new
// unit's listeners.
TEST_F(Abilities, TheNextUnitInAComponentHearsNothingOfTheLastOnesAbilities) {
    const AbilityRuntimeId id = test.Register(Builder());
    struct Run {
        static Task<void> IgnoreTheEnd(AbilityContext context) {
            co_await context.Tasks().WaitDelayAsync(1, Token());
        }
    };
    logic->run = [](AbilityContext context, Token) { return Run::IgnoreTheEnd(std::move(context)); };
    Start();
    unit->ActivateAbility(Grant(id));
    EXPECT_EQ(TakeEvents(), "+");
    test.world->DestroyAbilitySystem(unit->Owner());
    test.world->CreateReusableAbilitySystem(unit);
    Watch(*unit);
    // The old execution is still counted in the reused component until its wait is over.
    EXPECT_EQ(unit->ActiveExecutionCount(), 1);
    test.Advance(1);
    EXPECT_EQ(unit->ActiveExecutionCount(), 0);
    EXPECT_EQ(TakeEvents(), "");
}

// Whoever could end the wait is gone: the ability must not count as running for good.
TEST_F(Abilities, DroppedRunEndsItsExecution) {
    const AbilityRuntimeId id = test.Register(Builder(Policy::Passive));
    struct Run {
        static Task<void> Wait(Task<void> promise) { co_await promise; }
    };
    auto source = std::make_unique<engine::TaskSource<void>>();
    logic->run = [&](AbilityContext, Token) { return Run::Wait(source->GetTask()); };
    Start();
    const AbilityHandle ability = Grant(id);
    unit->ActivateAbility(ability);
    EXPECT_EQ(unit->GetRunningCount(ability), 1);
    // Destroys the source without completing it, so the awaiting body can never go on.
    source.reset();
    EXPECT_EQ(unit->GetRunningCount(ability), 0);
    // The dropped body counts as cancelled, not as ended normally.
    EXPECT_EQ(TakeEvents(), "+x");
}

// --- Waits and services ---

TEST_F(Abilities, TasksRefuseMissingServicesAndForeignScopesAtTheCall) {
    const AbilityRuntimeId id = test.Register(Builder());
    std::shared_ptr<AbilityExecutionScope> scope;
    struct Run {
        static Task<void> Wait(AbilityContext context, Token token,
                               std::shared_ptr<AbilityExecutionScope>* scope) {
            *scope = context.executionScope;
            co_await context.Tasks().WaitDelayAsync(100, token);
        }
    };
    logic->run = [&](AbilityContext context, Token token) {
        return Run::Wait(std::move(context), token, &scope);
    };
    Start();
    const auto other = test.AddUnit();
    const AbilityExecutionHandle execution = unit->ActivateAbility(Grant(id)).execution;
    const auto refuses = [](const std::string& message, auto&& call) {
        ExpectError(ErrorKind::InvalidOperation, message, call);
    };
    const std::string badScope = "Ability Task 必须绑定当前 Owner 的有效 ExecutionScope。";
    const auto waitOn = [](AbilitySystemComponent& on, const std::shared_ptr<AbilityExecutionScope>& s,
                           Token token) {
        return on.Tasks().WaitGameplayEventAsync(s, GameplayEventType::Custom, 0, token);
    };
    const std::int32_t listeners = other->Events().ActiveListenerCount();
    // The scope is live but belongs to the first unit, so the other unit's tasks refuse it.
    refuses(badScope, [&] { waitOn(*other, scope, {}).Detach(); });
    refuses(badScope, [&] { waitOn(*unit, nullptr, {}).Detach(); });
    // The refused calls must not leave a listener behind.
    EXPECT_EQ(other->Events().ActiveListenerCount(), listeners);

    AbilityTaskApi& tasks = unit->Tasks();
    const auto missing = [](const std::string& name) { return "当前 GAS World 未配置 " + name + "。"; };
    refuses(missing("IGameplayInputSource"), [&] { tasks.WaitInputAsync(GameplayInputId(1), {}).Detach(); });
    refuses(missing("ITargetQuery2D"), [&] { tasks.WaitTargetAsync({}, {}).Detach(); });
    refuses(missing("IAnimationSignalSource"), [&] { tasks.WaitAnimationSignalAsync({}, {}, {}).Detach(); });
    refuses(missing("IProjectileService"), [&] { tasks.WaitProjectileHitAsync({}, {}).Detach(); });
    refuses(missing("IProjectileService"), [&] { tasks.WaitProjectileEndAsync({}, {}).Detach(); });
    refuses(missing("IProjectileService"), [&] { tasks.SpawnProjectile({}); });
    refuses(missing("IMovementMotor2D"), [&] { tasks.MoveToAsync({}, {}).Detach(); });

    const GameplayCueRequest cue{.cueId = GameplayCueId(1)};
    engine::CancellationSource cancelled;
    cancelled.Cancel();
    // A token cancelled beforehand is no misuse: the call gives back a cancelled task and doesn't
    // throw. The scope has to be live still, so this comes before the execution is cancelled.
    EXPECT_EQ(waitOn(*unit, scope, cancelled.Token()).Status(), engine::TaskStatus::Cancelled);
    unit->CancelExecution(execution, AbilityEndReason::Cancelled);
    // With true the cue needs a live scope. With false the ended one is accepted, but the handle
    // that comes back is invalid.
    refuses(badScope, [&] { tasks.PlayCue(scope, cue, true); });
    EXPECT_FALSE(tasks.PlayCue(scope, cue, false).IsValid());
}

TEST_F(Abilities, DiagnosticsListPendingWaits) {
    const AbilityRuntimeId id = test.Register(Builder());
    logic->run = WaitLong;
    Start();
    GameplayTaskDiagnostics& diagnostics = test.world->TaskDiagnostics();
    const AbilityHandle ability = Grant(id);
    std::vector<std::string> lines;
    // Begun before the diagnostics are switched on, so this wait doesn't appear in the list.
    unit->ActivateAbility(ability);
    diagnostics.SetEnabled(true);
    const AbilityExecutionHandle execution = unit->ActivateAbility(ability).execution;
    test.Advance(0.5);
    diagnostics.CopyTo(unit->Owner(), test.clock->now, lines);
    EXPECT_EQ(lines,
              std::vector<std::string>{"Task Delay Execution=" + execution.ToString() + " Elapsed=0.500"});
    // Together with the one listed above this makes 17 waits on record, for which there is room
    // for 32.
    for (int i = 0; i < 16; ++i) unit->ActivateAbility(ability);
    EXPECT_EQ(diagnostics.Capacity(), 32);
    unit->RemoveAbility(ability);
    // Emptied first, so that the earlier line can't be taken for a new one.
    lines.clear();
    diagnostics.CopyTo(unit->Owner(), test.clock->now, lines);
    EXPECT_TRUE(lines.empty());
}

// --- Sets ---

struct AbilitySets : Abilities {
    EffectRuntimeId boost, stacking;
    AbilityRuntimeId passive;
    // Hides the Grant of the base fixture. The set is kept in a member as well, so that a test can
    // restore it on another unit.
    AbilitySetHandle Grant(std::vector<AbilitySetAbility> abilities, std::vector<EffectRuntimeId> effects) {
        std::vector<GameplayEffectSpec> specs;
        for (const EffectRuntimeId effect : effects) specs.push_back(TestWorld::Spec(effect, *unit));
        set = std::make_shared<GameplayAbilitySet>("Test.Set", std::move(abilities), std::move(specs));
        return unit->GrantAbilitySet(set, GameplaySource(unit->Owner(), 1, 2));
    }
    void SetUp() override {
        GameplayEffectDefinitionBuilder builder;
        builder.assetId = "Test.Boost";
        builder.durationType = GameplayEffectDurationType::Infinite;
        builder.modifiers = {{test.power, AttributeModifierOperation::FlatAdd, 10}};
        builder.stacking.scope = GameplayEffectStackingScope::Independent;
        boost = test.Register(builder);
        // The same builder serves twice: only the name and the stacking scope change, which leaves
        // the scope as the one reason for a set to refuse this effect.
        builder.assetId = "Test.Stacking";
        builder.stacking.scope = GameplayEffectStackingScope::Target;
        stacking = test.Register(builder);
        passive = test.Register(Builder(Policy::Passive));
        logic->run = WaitLong;
        Start();
    }
    std::shared_ptr<GameplayAbilitySet> set;
};

TEST_F(AbilitySets, ComeAndGoAsAWhole) {
    const AbilitySetHandle grant = Grant({{passive, true}}, {boost});
    EXPECT_EQ(unit->Attributes().GetCurrentValue(test.power), 10);
    // The flag beside the ability asks for activation with the grant, so it runs already without a
    // call from the test.
    EXPECT_EQ(unit->GetRunningCount(unit->GetAbilitySetAbility(grant, 0)), 1);
    unit->ValidateAbilitySetSaveState(grant);
    EXPECT_TRUE(unit->RevokeAbilitySet(grant));
    EXPECT_FALSE(unit->RevokeAbilitySet(grant));
    EXPECT_EQ(unit->Attributes().GetCurrentValue(test.power), 0);
    // None of the counts can be negative, so a sum of 0 means that each of them is 0.
    EXPECT_EQ(unit->ActiveAbilityCount() + unit->ActiveExecutionCount() + unit->ActiveAbilitySetCount(), 0);
}

// A set is refused for naming an effect twice, for an effect that isn't independent, and for an
// ability that should start by itself and can't. In each case the grant has to be undone as a
// whole.
TEST_F(AbilitySets, RefusedGrantLeavesNothing) {
    ExpectError(ErrorKind::Argument, "AbilitySet Test.Set 重复声明了同一初始效果。", [&] {
        Grant({}, {boost, boost});
    });
    ExpectError(ErrorKind::Argument,
                "AbilitySet Test.Set 的效果 Test.Stacking 必须为独立、可撤销的持续效果。",
                [&] { Grant({}, {stacking}); });
    logic->allows = false;
    ExpectError(ErrorKind::InvalidOperation, "AbilitySet Test.Set 自动激活失败。", [&] {
        // The first ability doesn't start by itself and is no obstacle; the second fails to start,
        // and the first and the effect have to go with it.
        Grant({{passive, false}, {passive, true}}, {boost});
    });
    EXPECT_EQ(unit->ActiveAbilityCount() + unit->ActiveEffectCount() + unit->ActiveAbilitySetCount(), 0);
}

// Restoring goes in steps: RestoreAbilitySet makes the grant, the effects are restored on their
// own and attached to it, and ActivateRestoredAbilitySet starts the abilities. Until that last
// step the grant can't be saved.
TEST_F(AbilitySets, AreRebuiltFromASavedGame) {
    Grant({{passive, true}}, {boost});
    const auto saved = set;
    const auto fresh = test.AddUnit();
    const AbilitySetHandle grant = fresh->RestoreAbilitySet(saved, GameplaySource(unit->Owner(), 1, 2));
    // The restored grant brings no effects and starts nothing, unlike a fresh one.
    EXPECT_EQ(fresh->ActiveEffectCount() + fresh->ActiveExecutionCount(), 0);
    ExpectError(ErrorKind::NotSupported, "授予身份无效或仍在恢复，不能保存。",
                [&] { fresh->ValidateAbilitySetSaveState(grant); });
    const EffectHandle effect = fresh->RestoreEffect(saved->Effects()[0], -1, -1, nullptr, nullptr).handle;
    const EffectHandle foreign =
        fresh->RestoreEffect(TestWorld::Spec(stacking, *fresh), -1, -1, nullptr, nullptr).handle;
    // This effect isn't among those of the set, so the grant won't take it over.
    ExpectError(ErrorKind::InvalidOperation, "恢复的效果不属于当前授予定义。",
                [&] { fresh->AttachRestoredAbilitySetEffect(grant, foreign); });
    fresh->AttachRestoredAbilitySetEffect(grant, effect);
    EXPECT_TRUE(fresh->IsAbilitySetEffect(grant, effect));
    fresh->ActivateRestoredAbilitySet(grant);
    EXPECT_EQ(fresh->ActiveExecutionCount(), 1);
    // The activation closes the restoring, so a second one is refused and can't start the
    // abilities twice.
    ExpectError(ErrorKind::InvalidOperation, "恢复的授予身份已经失效。",
                [&] { fresh->ActivateRestoredAbilitySet(grant); });
    fresh->ValidateAbilitySetSaveState(grant);
    fresh->RevokeAbilitySet(grant);
    // Only the effect that was never attached is left; the attached one went with the grant.
    EXPECT_EQ(fresh->ActiveEffectCount(), 1);
}

}  // namespace
}  // namespace game
