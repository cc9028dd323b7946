/*
 * Drives the effects of one entity through its component and compares what comes back with
 * expected values. A test registers its definitions, calls Start, and then applies them to `unit`,
 * mostly with `other` as the source. The definitions share one logic object that writes a log of
 * its hooks. TakeLog returns that text and empties it, so an expected log covers what happened
 * since the last call. Hooks set in `logic->on` let a test fail or remove effects in the midst of
 * the work. After the test, TearDown has the world check its own tables.
 */
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/test_world.h"

#include <cmath>
#include <limits>

namespace game {
namespace {

using Duration = GameplayEffectDurationType;
using Scope = GameplayEffectStackingScope;
using Overflow = GameplayEffectOverflowPolicy;
using Status = EffectApplyStatus;
using engine::ErrorKind;

// `unit` and `other` are null until Start. `logic` exists from the beginning, because definitions
// take a pointer to it when they are built.
struct Effects : testing::Test {
    TestWorld test;
    std::shared_ptr<TestEffectLogic> logic = std::make_shared<TestEffectLogic>();
    std::shared_ptr<AbilitySystemComponent> unit, other;

    // Lasts 10 s and adds 10 power a stack.
    GameplayEffectDefinitionBuilder Builder(const std::string& name = "Test.Effect") {
        // The base value of power is 0 here, so one active stack reads as 10 and none as 0. Tests
        // that register several definitions pass different names.
        GameplayEffectDefinitionBuilder builder;
        builder.assetId = name;
        builder.durationType = Duration::Duration;
        builder.duration = 10;
        builder.modifiers = {{test.power, AttributeModifierOperation::FlatAdd, 10}};
        builder.logic = logic;
        return builder;
    }
    // With this policy two applications of one stack add up, so the 10 power of Builder becomes
    // 20. Without it the count stays at 1 however often the effect is applied.
    static GameplayEffectStackingPolicy Stacks(std::int32_t most, Overflow overflow = Overflow::Clamp) {
        GameplayEffectStackingPolicy policy;
        policy.magnitudePolicy = GameplayEffectStackMagnitudePolicy::Add;
        policy.maximumStacks = most;
        policy.overflowPolicy = overflow;
        return policy;
    }
    // Definitions have to be registered before this.
    void Start() {
        test.Start();
        unit = test.AddUnit();
        other = test.AddUnit();
    }
    // `other` is the source and `unit` the target. Tests that need another source, duration or
    // period build the spec themselves.
    EffectApplyResult Apply(EffectRuntimeId effect, std::int32_t stacks = 1) {
        return unit->ApplyEffect(TestWorld::Spec(effect, *other, stacks));
    }
    // The current value has the modifiers of active effects in it. Instant effects show here too,
    // as they change the base value beneath.
    float Power() const { return unit->Attributes().GetCurrentValue(test.power); }
    // A test can pass its own expectations and still leave keys, sources or scheduled nodes that
    // contradict each other; Validate throws then and the test fails. The world is null if Start
    // was never reached.
    void TearDown() override {
        if (test.world) test.world->Validate();
    }
};

// With the default stacking a second application finds the first record and merges into it. It
// adds no stack and no second modifier.
TEST_F(Effects, RepeatedApplicationsKeepOneEffect) {
    const EffectRuntimeId effect = test.Register(Builder());
    Start();
    const EffectApplyResult first = Apply(effect);
    EXPECT_EQ(first.status, Status::Added);
    const EffectApplyResult second = Apply(effect);
    EXPECT_EQ(second.status, Status::Merged);
    EXPECT_EQ(second.handle, first.handle);
    EXPECT_EQ(second.previousStackCount, 1);
    EXPECT_EQ(second.currentStackCount, 1);
    EXPECT_EQ(Power(), 10);
    // The numbers after `merged` are the stack count before and after. The hook runs even if the
    // count hasn't changed.
    EXPECT_EQ(logic->TakeLog(), "added merged1>1");
}

// Each effect has 4 of at most 5 stacks and gets 3 more, and 4 + 3 = 7 is over the limit.
TEST_F(Effects, OverflowFollowsItsPolicy) {
    struct Case {
        Overflow policy;
        Status status;
        EffectRejectReason reason;
        std::int32_t stacksAfter;
        const char* log;
    };
    // The first two policies fill up to 5 and go on to merge. Reject keeps the 4 stacks and skips
    // the merge hook, and RemoveEffect ends the effect. The status is Overflowed in all four, so
    // the reject reason tells a refusal apart. The number after `removed` is the removal reason.
    const Case cases[] = {
        {Overflow::Clamp, Status::Overflowed, EffectRejectReason::None, 5, "overflow merged4>5"},
        {Overflow::ExecuteLogic, Status::Overflowed, EffectRejectReason::None, 5, "overflow merged4>5"},
        {Overflow::Reject, Status::Overflowed, EffectRejectReason::Overflow, 4, "overflow"},
        {Overflow::RemoveEffect, Status::Overflowed, EffectRejectReason::None, 0, "overflow removed6"},
    };
    std::vector<EffectRuntimeId> effects;
    for (const Case& c : cases) {
        auto builder = Builder("Test.Effect" + std::to_string(effects.size()));
        builder.stacking = Stacks(5, c.policy);
        effects.push_back(test.Register(builder));
    }
    Start();
    for (std::size_t i = 0; i < effects.size(); ++i) {
        SCOPED_TRACE(i);
        // The handle of the first application is kept, because the second result has no valid one
        // when the overflow removes the effect.
        const EffectHandle handle = Apply(effects[i], 4).handle;
        logic->TakeLog();
        const EffectApplyResult result = Apply(effects[i], 3);
        EXPECT_EQ(result.status, cases[i].status);
        EXPECT_EQ(result.rejectReason, cases[i].reason);
        EXPECT_EQ(result.previousStackCount, 4);
        EXPECT_EQ(result.currentStackCount, cases[i].stacksAfter);
        // A refused overflow still returns a valid handle: the effect lives on with its 4 stacks.
        EXPECT_EQ(result.handle.IsValid(), cases[i].stacksAfter > 0);
        EXPECT_EQ(unit->TryGetActiveEffect(handle) != nullptr, cases[i].stacksAfter > 0);
        EXPECT_EQ(logic->TakeLog(), cases[i].log);
    }
}

// Here no effect exists yet, and the first application alone brings 3 stacks where 2 are allowed.
TEST_F(Effects, NewEffectWithTooManyStacksIsClampedOrRefused) {
    auto clamped = Builder("Test.Clamped");
    clamped.stacking = Stacks(2);
    auto refused = Builder("Test.Refused");
    refused.stacking = Stacks(2, Overflow::Reject);
    const EffectRuntimeId clampedId = test.Register(clamped), refusedId = test.Register(refused);
    Start();
    const EffectApplyResult added = Apply(clampedId, 3);
    EXPECT_EQ(added.status, Status::Overflowed);
    EXPECT_TRUE(added.Succeeded());
    EXPECT_EQ(unit->TryGetActiveEffect(added.handle)->stackCount, 2);
    // For a new effect the overflow hook comes after `added`, when there is a record to refer to.
    // In a merge it comes before `merged`.
    EXPECT_EQ(logic->TakeLog(), "added overflow");

    // A refused new effect never gets a record, so its overflow hook sees an invalid handle. The
    // count of 1 below is the clamped effect from before.
    logic->on["overflow"] = [](const auto& context) { EXPECT_FALSE(context.effect.IsValid()); };
    EXPECT_FALSE(Apply(refusedId, 3).Succeeded());
    EXPECT_EQ(unit->ActiveEffectCount(), 1);
}

// Four applications on the same target differ in source entity and in the two numbers of the
// source. The count of records shows which of these belong to the stack key.
TEST_F(Effects, ScopeDecidesWhatMerges) {
    struct Case {
        Scope scope;
        std::size_t
            effects;  // after applications from (unit, 1, 1), (other, 1, 1), (other, 2, 2), (other, 1, 2)
    };
    // Target ignores the source, so one record takes all four. SourceEntity splits them into unit
    // and other. SourceType and Provider each see the values 1 and 2, whatever the entity, which
    // makes two again. Independent never merges.
    const Case cases[] = {{Scope::Target, 1},
                          {Scope::SourceEntity, 2},
                          {Scope::SourceType, 2},
                          {Scope::Provider, 2},
                          {Scope::Independent, 4}};
    std::vector<EffectRuntimeId> ids;
    for (const Case& c : cases) {
        auto builder = Builder("Test.Effect" + std::to_string(ids.size()));
        builder.stacking.scope = c.scope;
        ids.push_back(test.Register(builder));
    }
    Start();
    for (std::size_t i = 0; i < ids.size(); ++i) {
        SCOPED_TRACE(i);
        // Effects of earlier cases stay on the unit, so the number before is subtracted.
        const auto before = static_cast<std::size_t>(unit->ActiveEffectCount());
        GameplayEffectSpec spec = TestWorld::Spec(ids[i], *unit);
        for (const GameplaySource& source :
             {GameplaySource(unit->Owner(), 1, 1), GameplaySource(other->Owner(), 1, 1),
              GameplaySource(other->Owner(), 2, 2), GameplaySource(other->Owner(), 1, 2)}) {
            spec.source = source;
            unit->ApplyEffect(spec);
        }
        EXPECT_EQ(static_cast<std::size_t>(unit->ActiveEffectCount()) - before, cases[i].effects);
    }
    EXPECT_EQ(unit->TryGetTargetEffect(ids[0])->stackCount, 1);
    EXPECT_NE(unit->TryGetProviderEffect(ids[3], 2), nullptr);
    EXPECT_EQ(unit->TryGetProviderEffect(ids[3], 3), nullptr);
    // Asking by target or provider for an effect that merges by another rule is an error of the
    // caller and throws. A provider that merely has no effect, like 3 above, gives null.
    ExpectError(ErrorKind::Argument, "唯一目标查询要求 Target 合并规则。",
                [&] { unit->TryGetTargetEffect(ids[1]); });
    ExpectError(ErrorKind::Argument, "Provider 查询要求 Provider 合并规则。",
                [&] { unit->TryGetProviderEffect(ids[1], 1); });
}

// The spec starts with several reasons for refusal at once, and the test takes away the one
// reported to uncover the next. Swapping two checks in the container would change the reported
// reason.
TEST_F(Effects, RefusesInFixedOrder) {
    const GameplayTagId needed = test.Tag("Needed"), blocking = test.Tag("Blocking");
    const GameplayTagId debuff = test.Tag("Debuff"), frozen = test.Tag("Debuff.Frozen");
    auto builder = Builder();
    builder.applicationRequirements = GameplayTagQuery({needed});
    builder.blockedByTags = GameplayTagQuery({blocking});
    // The effect has the child tag and the shield is immune to the parent, so this also shows that
    // immunity covers tags below it.
    builder.effectTags = {frozen};
    auto shield = Builder("Test.Shield");
    shield.immunityTags = {debuff};
    const EffectRuntimeId effect = test.Register(builder), shieldId = test.Register(shield);
    Start();
    bool ruleAllows = false;
    // Both definitions share this logic, so the shield has to be let through while the rule still
    // refuses the other effect.
    logic->canApply = [&](const GameplayEffectSpec& spec) {
        return ruleAllows || spec.effectRuntimeId == shieldId;
    };
    std::vector<std::int32_t> announced;
    test.Listen(*unit, GameplayEventType::EffectRejected,
                [&](auto&, GameplayEvent& event) { announced.push_back(event.intValue); });

    const EffectHandle immunity = Apply(shieldId).handle;
    unit->AddLooseTag(blocking);
    GameplayEffectSpec spec = TestWorld::Spec(effect, *other);
    // This really applies the spec. When the reason is None, the effect has been added to the
    // unit.
    const auto reason = [&] { return unit->ApplyEffect(spec).rejectReason; };
    EXPECT_EQ(reason(), EffectRejectReason::ApplicationTags);
    unit->AddLooseTag(needed);
    EXPECT_EQ(reason(), EffectRejectReason::BlockedTags);
    unit->RemoveLooseTag(blocking);
    EXPECT_EQ(reason(), EffectRejectReason::Immunity);
    unit->RemoveEffect(immunity, GameplayEffectRemovalReason::Dispelled);
    EXPECT_EQ(reason(), EffectRejectReason::CustomRule);
    ruleAllows = true;
    EXPECT_EQ(reason(), EffectRejectReason::None);
    // The id 99 isn't registered. The spec keeps it when the source is emptied below, and
    // InvalidSource is then reported: the source is checked before the definition.
    spec.effectRuntimeId = EffectRuntimeId(99);
    EXPECT_EQ(reason(), EffectRejectReason::InvalidDefinition);
    spec.source = {};
    EXPECT_EQ(reason(), EffectRejectReason::InvalidSource);
    // The numbers are the reject reasons in the order they came up. The application that succeeded
    // announces none.
    EXPECT_EQ(announced, (std::vector<std::int32_t>{4, 5, 6, 7, 3, 1}));
    // Source and definition are still invalid at this point, so InvalidTarget shows that the
    // target is checked before both.
    unit->MarkDead();
    EXPECT_EQ(reason(), EffectRejectReason::InvalidTarget);
}

// Instant effects leave no record; they write their result into the base value.
TEST_F(Effects, InstantEffectsChangeTheBaseValueInOneFormula) {
    using Operation = AttributeModifierOperation;
    struct Case {
        std::vector<std::pair<Operation, float>> modifiers;
        float result;
    };
    // From a base of 10: (10 + 5) * 2 = 30. An override of 7 beats the sum and the factor. (10 +
    // 10) * 1.5 * 2 = 60, so the addition to the base comes before its percentage. With crossed
    // limits 10 is raised to 50 and then cut to 40, so the maximum has the last word.
    const Case cases[] = {
        {{{Operation::FlatAdd, 5}, {Operation::Multiply, 2}}, 30},
        {{{Operation::FlatAdd, 5}, {Operation::Override, 7}, {Operation::Multiply, 2}}, 7},
        {{{Operation::BaseValueAdd, 10}, {Operation::BasePercentAdd, 0.5f}, {Operation::PercentAdd, 1}}, 60},
        {{{Operation::ClampMinimum, 50}, {Operation::ClampMaximum, 40}}, 40},
    };
    std::vector<EffectRuntimeId> ids;
    for (const Case& c : cases) {
        auto builder = Builder("Test.Effect" + std::to_string(ids.size()));
        builder.durationType = Duration::Instant;
        builder.modifiers.clear();
        for (const auto& [operation, magnitude] : c.modifiers)
            builder.modifiers.push_back({test.power, operation, magnitude});
        ids.push_back(test.Register(builder));
    }
    Start();
    for (std::size_t i = 0; i < ids.size(); ++i) {
        SCOPED_TRACE(i);
        // The case before has changed the base value for good, so it is set back to 10.
        unit->Attributes().SetBaseValue(test.power, 10);
        EXPECT_EQ(Apply(ids[i]).status, Status::Executed);
        EXPECT_EQ(Power(), cases[i].result);
    }
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
}

// For a factor, stacks and magnitude are exponents: three stacks of 0.9 give 0.9 * 0.9 * 0.9 =
// 0.729 and not 2.7.
TEST_F(Effects, StacksMultiplyAndPowerTheirModifiers) {
    auto builder = Builder();
    builder.stacking = Stacks(3);
    builder.modifiers = {{test.power, AttributeModifierOperation::Multiply, 0.9f}};
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    unit->Attributes().SetBaseValue(test.power, 1000);
    const EffectHandle handle = Apply(effect, 3).handle;
    EXPECT_FLOAT_EQ(Power(), 729);
    EXPECT_TRUE(unit->SetEffectStackCount(handle, 1, GameplayEffectRemovalReason::Consumed));
    EXPECT_FLOAT_EQ(Power(), 900);
    // One stack with magnitude 2 gives 0.9 * 0.9 = 0.81, thus 810. The change of magnitude leaves
    // no entry in the log.
    EXPECT_TRUE(unit->SetEffectMagnitude(handle, 2));
    EXPECT_FLOAT_EQ(Power(), 810);
    // A count of 0 is a removal with the reason given. The log has `removed10` for it and no
    // `adjusted1>0`.
    EXPECT_TRUE(unit->SetEffectStackCount(handle, 0, GameplayEffectRemovalReason::Consumed));
    EXPECT_EQ(Power(), 1000);
    EXPECT_EQ(logic->TakeLog(), "added adjusted3>1 removed10");
}

// The period is 1 s throughout. The log shows how many periods ran and whether the end came.
TEST_F(Effects, PeriodsAndEndComeWhenDue) {
    using Policy = GameplayEffectPeriodExecutionPolicy;
    struct Case {
        const char* what;
        float duration;  // 0: infinite
        bool atOnce;
        Policy policy;
        std::vector<double> steps;
        const char* log;
    };
    // With 3 s the periods at 1 and 2 run, and the one at 3 gives way to the end. The step of 0 is
    // a tick at the time of application. A step of 5.5 s runs five periods under CatchUp and one
    // under OncePerTick, where the next second brings the second one. For the tolerance, 0.9999995
    // is half a millionth short and counts as due, while 0.999998 is two millionths short and
    // doesn't.
    const Case cases[] = {
        {"a period on the end doesn't run",
         3,
         false,
         Policy::CatchUp,
         {1, 1, 1},
         "added periodic periodic removed0"},
        {"the first period at once",
         3,
         true,
         Policy::CatchUp,
         {0, 1, 1, 1},
         "added periodic periodic periodic removed0"},
        {"one long step catches up",
         0,
         false,
         Policy::CatchUp,
         {5.5},
         "added periodic periodic periodic periodic periodic"},
        {"or runs once", 0, false, Policy::OncePerTick, {5.5, 0.9, 0.1}, "added periodic periodic"},
        {"due within a millionth", 3, false, Policy::CatchUp, {0.9999995}, "added periodic"},
        {"but not earlier", 3, false, Policy::CatchUp, {0.999998}, "added"},
    };
    std::vector<EffectRuntimeId> ids;
    for (const Case& c : cases) {
        auto builder = Builder("Test.Effect" + std::to_string(ids.size()));
        builder.durationType = c.duration > 0 ? Duration::Duration : Duration::Infinite;
        builder.duration = c.duration;
        builder.period = 1;
        builder.executePeriodicOnApplication = c.atOnce;
        builder.periodExecutionPolicy = c.policy;
        ids.push_back(test.Register(builder));
    }
    Start();
    for (std::size_t i = 0; i < ids.size(); ++i) {
        SCOPED_TRACE(cases[i].what);
        const EffectHandle handle = Apply(ids[i]).handle;
        for (const double step : cases[i].steps) test.Advance(step);
        EXPECT_EQ(logic->TakeLog(), cases[i].log);
        // The endless effects, and those with time left, would write into the log of the next
        // case. Their own removal is dropped from the log too.
        unit->RemoveEffect(handle, GameplayEffectRemovalReason::Dispelled);
        logic->TakeLog();
    }
}

// The scheduler calls again at once for a time that has come: an effect that wakes up with nothing to do
// would use up the whole tick.
TEST_F(Effects, WakesUpOnlyWhenThereIsSomethingToDo) {
    auto timed = Builder("Test.Timed");
    timed.duration = 7;
    timed.period = 0.7f;  // a little less, as a float: the tenth comes a moment before the end
    auto endless = Builder("Test.Endless");
    endless.durationType = Duration::Infinite;
    const EffectRuntimeId timedId = test.Register(timed), endlessId = test.Register(endless);
    Start();
    Apply(timedId);
    // The tenth period would come at about 6.99999988, less than a millionth from now and so
    // already due, while the end at 7 is still 1.1 millionths away. A period that falls on the end
    // doesn't run, so waking up for it would change nothing and repeat. The count of 9 shows that
    // it isn't scheduled.
    test.Advance(6.9999989);
    EXPECT_EQ(test.world->Scheduler().LastTickProcessedCount(), 9);
    test.Advance(0.0000011);
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    const EffectHandle handle = Apply(endlessId).handle;
    // The definition is endless, and a remaining duration of 1 doesn't change that. The call
    // succeeds, yet nothing is scheduled, and 2 s later the effect is still there.
    EXPECT_TRUE(unit->RestoreEffectTiming(handle, 1, -1));
    test.Advance(2);
    EXPECT_EQ(test.world->Scheduler().LastTickProcessedCount(), 0);
    EXPECT_TRUE(unit->TryGetActiveEffect(handle));
}

// Each effect lasts 10 s and is met after 6 s by an application that brings 6 s.
TEST_F(Effects, RefreshedDurationFollowsPolicyAndFlags) {
    using Refresh = GameplayEffectDurationRefreshPolicy;
    struct Case {
        Refresh policy;
        GameplayEffectSpecFlags flags;
        double left;  // after 10 s with 4 s to go met 6 s
    };
    // Accumulating gives 4 + 6 = 10, and a plain refresh starts anew with 6. Never keeps the 4 s.
    // So does OnStackChanged, because the count stays at 1 in this merge. The infinite flag moves
    // the end to infinity.
    const Case cases[] = {
        {Refresh::OnSuccessfulApplication, GameplayEffectSpecFlags::AccumulateDurationOnRefresh, 10},
        {Refresh::OnSuccessfulApplication, GameplayEffectSpecFlags::None, 6},
        {Refresh::OnSuccessfulApplicationPreserveLongest, GameplayEffectSpecFlags::None, 10},
        {Refresh::Never, GameplayEffectSpecFlags::None, 4},
        {Refresh::OnStackChanged, GameplayEffectSpecFlags::None, 4},
        {Refresh::Always, GameplayEffectSpecFlags::InfiniteDuration, std::numeric_limits<double>::infinity()},
    };
    std::vector<EffectRuntimeId> ids;
    for (const Case& c : cases) {
        auto builder = Builder("Test.Effect" + std::to_string(ids.size()));
        builder.stacking.durationRefreshPolicy = c.policy;
        ids.push_back(test.Register(builder));
    }
    Start();
    for (std::size_t i = 0; i < ids.size(); ++i) {
        SCOPED_TRACE(i);
        const EffectHandle handle = Apply(ids[i]).handle;
        test.Advance(6);
        GameplayEffectSpec spec = TestWorld::Spec(ids[i], *other);
        spec.duration = 6;
        spec.flags = cases[i].flags;
        unit->ApplyEffect(spec);
        // The record holds the end as a point in time, so the clock is subtracted to get the time
        // left. Infinity minus the clock is still infinity, which compares as equal.
        EXPECT_DOUBLE_EQ(unit->TryGetActiveEffect(handle)->expirationTime - test.clock->now, cases[i].left);
    }
}

// The scope is Independent so that a second application makes a record of its own instead of
// merging into the first.
TEST_F(Effects, SpecPeriodReplacesTheDefinitionsUnlessMinusOne) {
    auto builder = Builder();
    builder.period = 2;
    builder.stacking.scope = Scope::Independent;
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    GameplayEffectSpec spec = TestWorld::Spec(effect, *other);
    EXPECT_EQ(unit->TryGetActiveEffect(unit->ApplyEffect(spec).handle)->period, 2);
    spec.period = 0.5f;
    EXPECT_EQ(unit->TryGetActiveEffect(unit->ApplyEffect(spec).handle)->period, 0.5f);
    // Of the negative values -1 alone has a meaning, to take the period of the definition. Any
    // other throws before something is added, so the count stays at 2.
    spec.period = -2;
    ExpectError(ErrorKind::Argument, "效果运行期周期必须为有限非负数，Spec 的 -1 表示继承定义值。",
                [&] { unit->ApplyEffect(spec); });
    EXPECT_EQ(unit->ActiveEffectCount(), 2);
}

// An effect whose ongoing requirement isn't met is still there: its tag is granted and its clock
// runs, but it has no modifiers and its periods pass in silence.
TEST_F(Effects, InhibitedEffectKeepsTagsAndPeriodsButDoesNothing) {
    const GameplayTagId awake = test.Tag("Awake"), marked = test.Tag("Marked"), end = test.Tag("End");
    auto builder = Builder();
    builder.durationType = Duration::Infinite;
    builder.period = 1;
    builder.ongoingRequirements = GameplayTagQuery({awake});
    builder.removalRequirements = GameplayTagQuery({end});
    builder.grantedTags = {marked};
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    Apply(effect);
    EXPECT_EQ(Power(), 0);
    EXPECT_TRUE(unit->Tags().HasTag(marked));
    test.Advance(1.5);
    // The period at 1 s has gone by without a call. An effect that starts out inhibited doesn't
    // get the `inhibited` hook either.
    EXPECT_EQ(logic->TakeLog(), "added");
    unit->AddLooseTag(awake);
    EXPECT_EQ(Power(), 10);
    // The time is now 2 s, where the second period falls. Had the period started anew with the
    // revival at 1.5 s, it would be due at 2.5 s and the log below would lack `periodic`.
    test.Advance(0.5);  // the phase went on meanwhile
    // Loose tags are counted. The second add and the remove leave one, so the effect isn't
    // inhibited.
    unit->AddLooseTag(awake);
    unit->RemoveLooseTag(awake);
    EXPECT_EQ(logic->TakeLog(), "revived periodic");
    unit->RemoveLooseTag(awake);
    EXPECT_EQ(Power(), 0);
    EXPECT_EQ(logic->TakeLog(), "inhibited");
    // The removal requirement is judged for an inhibited effect as well, and the granted tag goes
    // with it.
    unit->AddLooseTag(end);
    EXPECT_EQ(logic->TakeLog(), "removed7");
    EXPECT_FALSE(unit->Tags().HasTag(marked));
}

// The first modifier can be added and the second one fails. The first has to be taken back, or the
// unit would keep 10 power from an effect that didn't revive.
TEST_F(Effects, FailingRevivalLeavesNoHalfBonus) {
    struct FailsToMultiply : GameplayEffectLogic {
        float CalculateModifierMagnitude(const ActiveGameplayEffect&,
                                         const AttributeModifierDefinition& modifier, float scaled) override {
            if (modifier.operation == AttributeModifierOperation::Multiply) engine::ThrowArgument("failed");
            return scaled;
        }
    };
    const GameplayTagId awake = test.Tag("Awake");
    auto builder = Builder();
    builder.ongoingRequirements = GameplayTagQuery({awake});
    builder.modifiers.push_back({test.power, AttributeModifierOperation::Multiply, 2});
    builder.logic = std::make_shared<FailsToMultiply>();
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    // The required tag is missing, so no modifiers are calculated yet and the application succeeds
    // in spite of the failing logic.
    const EffectHandle handle = Apply(effect).handle;
    // The failure reaches whoever changed the tag. The effect itself stays, without modifiers, and
    // can still be removed below.
    ExpectError(ErrorKind::Argument, "failed", [&] { unit->AddLooseTag(awake); });
    EXPECT_EQ(Power(), 0);
    EXPECT_EQ(unit->Attributes().ActiveModifierCount(), 0);
    EXPECT_TRUE(unit->RemoveEffect(handle, GameplayEffectRemovalReason::Dispelled));
}

// The hook fails late, when tags, modifiers, schedule and source reference are already in place.
// Each of them is checked for leftovers.
TEST_F(Effects, FailingAddLeavesNoTrace) {
    const GameplayTagId marked = test.Tag("Marked"), immune = test.Tag("Immune");
    auto builder = Builder();
    builder.period = 1;
    builder.grantedTags = {marked};
    builder.immunityTags = {immune};
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    logic->on["added"] = [&](const auto& context) {
        context.RegisterEvent(GameplayEventType::Custom, 0, 0, nullptr);  // fails: nobody receives
    };
    EXPECT_THROW(Apply(effect), engine::Error);
    // An effect whose adding failed gets the rollback hook instead of `removed`.
    EXPECT_EQ(logic->TakeLog(), "added added-rollback");
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    EXPECT_EQ(Power(), 0);
    EXPECT_EQ(unit->Tags().ExplicitTagCount(), 0);
    EXPECT_EQ(unit->ImmunityTags().ExplicitTagCount(), 0);
    EXPECT_EQ(test.world->Scheduler().ActiveNodeCount(), 0);
    EXPECT_FALSE(test.world->HasEffectSourceReferences(other->Owner()));
    logic->on.clear();
    // Added and not Merged: the stack key of the failed attempt was forgotten too.
    EXPECT_EQ(Apply(effect).status, Status::Added);
}

// A failure while merging can't be undone to the state before, so the effect is removed as a whole
// and the caller gets the error.
TEST_F(Effects, FailingMergeOrTagListenerEndsTheEffectWhole) {
    const GameplayTagId first = test.Tag("First"), second = test.Tag("Second");
    auto builder = Builder();
    builder.grantedTags = {first, second};
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    Apply(effect);
    logic->on["merged"] = [](const auto&) { engine::ThrowArgument("merge failed"); };
    ExpectError(ErrorKind::Argument, "merge failed", [&] { Apply(effect); });
    EXPECT_EQ(logic->TakeLog(), "added merged1>1 removed9");

    // The second tag's listener fails when it comes, and again when it goes.
    const auto subscription = unit->Tags().changed.Subscribe([&](const GameplayTagChange& change) {
        // The first tag is already granted when this fails. Taking back the second fails once
        // more, and the clean-up has to go on past that, or a tag would stay behind.
        if (change.tag == second) engine::ThrowArgument("listener failed");
    });
    ExpectError(ErrorKind::Argument, "listener failed", [&] { Apply(effect); });
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    EXPECT_EQ(unit->Tags().ExplicitTagCount(), 0);
}

// After a hook the container must not go on with a record that the hook has removed.
TEST_F(Effects, HookMayRemoveItsOwnEffect) {
    auto builder = Builder();
    builder.stacking = Stacks(9);
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    for (const char* hook : {"added", "merged"}) {
        SCOPED_TRACE(hook);
        logic->on[hook] = [](const auto& context) {
            context.target->RemoveEffectInternal(context.effect, GameplayEffectRemovalReason::Consumed);
        };
        Apply(effect);
        // With the `added` hook the effect is already gone and a second application would start
        // over. With `merged` it is still there, and this application brings the merge.
        if (unit->ActiveEffectCount() > 0) Apply(effect);
        EXPECT_EQ(unit->ActiveEffectCount(), 0);
        // Checked for each hook, so that a broken table is reported with the hook that caused it.
        test.world->Validate();
        logic->on.clear();
    }
}

// --- Sources ---

TEST_F(Effects, EndOfASourceFollowsThePolicy) {
    using Policy = GameplayEffectSourceInvalidationPolicy;
    struct Case {
        Policy policy;
        bool mergedByUnit;  // a second source, which stays
        bool survives;
    };
    // Keep lets the effect outlive its source. RemoveEffect ends it even though `unit` has merged
    // in and is still alive.
    const Case cases[] = {{Policy::Keep, false, true},
                          {Policy::RemoveEffect, true, false},
                          {Policy::RemoveContribution, true, false}};  // its own source takes all by default
    std::vector<EffectRuntimeId> ids;
    for (const Case& c : cases) {
        auto builder = Builder("Test.Effect" + std::to_string(ids.size()));
        builder.stacking.sourceInvalidationPolicy = c.policy;
        ids.push_back(test.Register(builder));
    }
    Start();
    std::vector<EffectHandle> handles;
    for (std::size_t i = 0; i < ids.size(); ++i) {
        handles.push_back(Apply(ids[i]).handle);
        if (cases[i].mergedByUnit) unit->ApplyEffect(TestWorld::Spec(ids[i], *unit));
    }
    // A source that only merged in leaves the effect and its own source as they are.
    const auto third = test.AddUnit();
    unit->ApplyEffect(TestWorld::Spec(ids[2], *third));
    // The death of a source counts as its end, just as its destruction does below.
    third->MarkDead();
    EXPECT_EQ(unit->TryGetActiveEffect(handles[2])->source.entity, other->Owner());

    test.world->DestroyAbilitySystem(other->Owner());
    for (std::size_t i = 0; i < ids.size(); ++i)
        EXPECT_EQ(unit->TryGetActiveEffect(handles[i]) != nullptr, cases[i].survives) << i;
}

// Three effects of one source end together, and the first two throw from their removal hooks. The
// third must still be reached, and the caller gets the first failure.
TEST_F(Effects, EndOfASourceReachesAllEffectsWhateverFails) {
    auto builder = Builder();
    builder.stacking.scope = Scope::Independent;
    builder.stacking.sourceInvalidationPolicy = GameplayEffectSourceInvalidationPolicy::RemoveEffect;
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    for (int i = 0; i < 3; ++i) Apply(effect);
    int ended = 0;
    logic->on["removed"] = [&](const auto&) {
        if (++ended < 3) engine::ThrowArgument("failure " + std::to_string(ended));
    };
    ExpectError(ErrorKind::Argument, "failure 1", [&] { test.world->DestroyAbilitySystem(other->Owner()); });
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    EXPECT_EQ(Power(), 0);
}

// The logic decides how many stacks remain when a source goes. Here each source is worth one: 2
// stacks become 1, and then 0, which ends the effect.
TEST_F(Effects, ContributionsCanBeWithdrawnOneByOne) {
    struct Shares : GameplayEffectLogic {
        std::int32_t OnSourceInvalidated(const Context&, EntityHandle, std::int32_t stacks) override {
            return stacks - 1;
        }
    };
    auto builder = Builder();
    builder.logic = std::make_shared<Shares>();
    builder.stacking = Stacks(5);
    builder.stacking.sourceInvalidationPolicy = GameplayEffectSourceInvalidationPolicy::RemoveContribution;
    const EffectRuntimeId effect = test.Register(builder), keeping = test.Register(Builder("Test.Keeping"));
    Start();
    const EffectHandle handle = Apply(effect).handle;
    unit->ApplyEffect(TestWorld::Spec(effect, *unit));
    EXPECT_EQ(Power(), 20);
    EXPECT_TRUE(unit->RemoveEffectSourceContribution(handle, other->Owner()));
    EXPECT_EQ(Power(), 10);
    // The withdrawn source was the effect's own, so the effect passes to the one that is left.
    EXPECT_EQ(unit->TryGetActiveEffect(handle)->source.entity, unit->Owner());
    // A source that no longer contributes gives false. A definition without separate
    // contributions, as at the end of this test, throws instead.
    EXPECT_FALSE(unit->RemoveEffectSourceContribution(handle, other->Owner()));
    EXPECT_TRUE(unit->RemoveEffectSourceContribution(handle, unit->Owner()));
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    const EffectHandle kept = Apply(keeping).handle;
    ExpectError(ErrorKind::InvalidOperation, "该效果没有声明可独立撤销的来源贡献。",
                [&] { unit->RemoveEffectSourceContribution(kept, other->Owner()); });
}

// The cleansing effect has the Debuff tag itself and isn't counted. Frost matches through its
// child tag and Plain has no tag, so the answer is 1.
TEST_F(Effects, DispelAsksForAllOthersWithTheTag) {
    const GameplayTagId debuff = test.Tag("Debuff"), frozen = test.Tag("Debuff.Frozen");
    auto cleanse = Builder("Test.Cleanse"), frost = Builder("Test.Frost"), plain = Builder("Test.Plain");
    cleanse.effectTags = {debuff};
    frost.effectTags = {frozen};
    const EffectRuntimeId cleanseId = test.Register(cleanse), frostId = test.Register(frost);
    const EffectRuntimeId plainId = test.Register(plain);
    Start();
    Apply(frostId);
    Apply(plainId);
    logic->on["added"] = [&](const auto& context) {
        // The hook runs inside an operation, so the removal is queued and the three effects are
        // still there. When Apply returns it has been carried out, and two are left.
        EXPECT_EQ(context.DispelEffectsWithTag(debuff), 1);
        EXPECT_EQ(context.target->ActiveEffectCount(), 3) << "the removal waits for its turn";
    };
    Apply(cleanseId);
    EXPECT_EQ(unit->ActiveEffectCount(), 2);
    EXPECT_EQ(unit->TryGetActiveEffectWithTag(frozen), nullptr);
    EXPECT_NE(unit->TryGetActiveEffectWithTag(debuff), nullptr);
}

// --- Saved games ---

struct CountState final : ICustomEffectState {
    int value = 0;
    void Reset() override { value = 0; }
};
// `rented` goes up with Rent and down with Return, so 0 at the end means that each state was given
// back. The casts below rely on Rent making nothing but CountState.
struct CountFactory final : ICustomEffectStateFactory, ICustomEffectStatePersistence {
    int rented = 0;
    ICustomEffectState* Rent() override {
        ++rented;
        return new CountState;
    }
    void Return(ICustomEffectState* state) override {
        --rented;
        delete state;
    }
    std::string PersistenceId() const override { return "count"; }
    std::int32_t PersistenceVersion() const override { return 2; }
    std::string Capture(const ICustomEffectState& state, IGameplayPersistentEntityResolver&) override {
        return std::to_string(static_cast<const CountState&>(state).value);
    }
    void Restore(ICustomEffectState& state, const std::string& data,
                 IGameplayPersistentEntityResolver&) override {
        // The text is what Capture writes, a decimal number. std::stoi throws if it can't read
        // one.
        static_cast<CountState&>(state).value = std::stoi(data);
    }
};
// The saved count refers to no entities, but restoring custom state demands a resolver all the
// same.
struct NoEntities final : IGameplayPersistentEntityResolver {
    std::string GetPersistentId(EntityHandle) override { return {}; }
    EntityHandle ResolvePersistentId(const std::string&) override { return {}; }
};

TEST_F(Effects, RestoreBringsBackStateAndTimes) {
    auto builder = Builder();
    builder.period = 2;
    const auto factory = std::make_shared<CountFactory>();
    builder.customStateFactory = factory;
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    NoEntities entities;
    GameplayCustomEffectStateSnapshot saved{"count", 2, "7"};
    const GameplayEffectSpec spec = TestWorld::Spec(effect, *other);
    // `saved` is captured by reference, so the changes of its version below apply to later calls.
    const auto restore = [&](double duration, double period) {
        return unit->RestoreEffect(spec, duration, period, &saved, &entities);
    };
    // A negative time means "never", which doesn't fit a definition that has an end, nor, in the
    // next line, one that has a period.
    ExpectError(ErrorKind::Argument, "存档层数或剩余时序与当前效果定义不匹配。", [&] { restore(-0.5, 1); });
    ExpectError(ErrorKind::Argument, "存档层数或剩余时序与当前效果定义不匹配。", [&] { restore(3, -1); });
    saved.version = 1;
    ExpectError(ErrorKind::NotSupported, "自定义效果存档缺少匹配的编码器、版本或实体解析器。",
                [&] { restore(3, 1); });
    saved.version = 2;

    const EffectHandle handle = restore(1.5, 1).handle;
    EXPECT_EQ(static_cast<CountState*>(unit->TryGetActiveEffect(handle)->customState)->value, 7);
    // Applying again would merge, but two saved states can't be joined. The restore is refused and
    // the existing effect stays as it was.
    ExpectError(ErrorKind::InvalidOperation, "恢复效果与已有实例冲突，不能合并存档状态。",
                [&] { restore(3, 1); });
    test.Advance(1);
    test.Advance(0.5);
    // With 1.5 s left and a period due in 1 s, one period runs and the end follows half a second
    // later. The refused attempts left no entry in the log and, as the next line shows, no rented
    // state.
    EXPECT_EQ(logic->TakeLog(), "restored periodic removed0");
    EXPECT_EQ(factory->rented, 0);
}

// During a batch the tags of the unit may not be complete yet, so restored effects are judged when
// it is finished.
TEST_F(Effects, BatchJudgesRestoredEffectsOnceAndTakesRetiredSources) {
    const GameplayTagId end = test.Tag("End");
    auto builder = Builder();
    builder.removalRequirements = GameplayTagQuery({end});
    const EffectRuntimeId effect = test.Register(builder);
    Start();
    GameplayAbilitySystemWorld& world = *test.world;
    // This tag fulfils the removal requirement from the start. Without a batch it would end the
    // effect as soon as it was judged.
    unit->AddLooseTag(end);
    ExpectError(ErrorKind::InvalidOperation, "退场身份只能在会话恢复事务中创建。",
                [&] { world.Entities().CreateRetiredSourceIdentity(); });
    const auto batch = world.BeginEffectRestoration();
    ExpectError(ErrorKind::InvalidOperation, "效果恢复批次必须从安全点开始且不能嵌套。",
                [&] { world.BeginEffectRestoration(); });
    GameplayEffectSpec spec = TestWorld::Spec(effect, *other);
    // The identity stands for a source that is no longer in the world. Its index is negative, the
    // first being -1, and -2 isn't recognised as long as it hasn't been created.
    spec.source.entity = world.Entities().CreateRetiredSourceIdentity();
    EXPECT_EQ(spec.source.entity, EntityHandle(-1, 1, world.Id()));
    EXPECT_FALSE(world.Entities().IsRetiredSourceIdentity(EntityHandle(-2, 1, world.Id())));
    unit->RestoreEffect(spec, 3, -1, nullptr, nullptr);
    EXPECT_EQ(unit->ActiveEffectCount(), 1) << "judged only when the batch is complete";
    ExpectError(ErrorKind::InvalidOperation, "效果恢复批次未提交时不能推进 World。", [&] { world.Tick(); });
    world.RunOperation([&] {
        ExpectError(ErrorKind::InvalidOperation, "恢复批次只能在安全点提交。", [&] { batch->Complete(); });
    });
    // Now the End tag takes effect: the log has the restoring first and then the removal. The
    // batch is used up by this, and completing it again throws.
    batch->Complete();
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    EXPECT_EQ(logic->TakeLog(), "restored removed7");
    ExpectError(ErrorKind::InvalidOperation, "恢复批次已经结束。", [&] { batch->Complete(); });
}

// The rollback takes away the effect that was applied normally as well as the restored one.
TEST_F(Effects, FailedRestoreIsUndoneWithoutATrace) {
    const EffectRuntimeId effect = test.Register(Builder()), second = test.Register(Builder("Test.Second"));
    Start();
    Apply(effect);
    unit->RestoreEffect(TestWorld::Spec(second, *other), 3, -1, nullptr, nullptr);
    int removals = 0;
    test.Listen(*unit, GameplayEventType::EffectRemoved, [&](auto&, auto&) { ++removals; });
    unit->RollbackEffectsAfterFailedRestore();
    // The latest effect is undone first. Each gets the rollback hook that fits how it came, and
    // neither a `removed` hook nor an EffectRemoved event tells of it.
    EXPECT_EQ(logic->TakeLog(), "added restored restore-rollback added-rollback");
    EXPECT_EQ(unit->ActiveEffectCount(), 0);
    EXPECT_EQ(removals, 0);
}

}  // namespace
}  // namespace game
