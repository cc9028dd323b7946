#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/test_world.h"

namespace game {
namespace {

using engine::ErrorKind;
using Type = GameplayEventType;
using Flags = GameplayEventFlags;

struct Damage : testing::Test {
    TestWorld test;
    std::shared_ptr<AbilitySystemComponent> attacker, target;
    std::string log;

    void SetUp() override {
        test.Start();
        attacker = test.AddUnit();
        target = test.AddUnit();
        const std::pair<Type, const char*> kinds[] = {
            {Type::DamagePreparing, "preparing"}, {Type::DamageCalculated, "calculated"},
            {Type::HealthCommitted, "health"},    {Type::DamageCommitted, "committed"},
            {Type::KillConfirmed, "kill"},        {Type::DamageRejected, "rejected"}};
        // Prefixes tell the sides apart: "a-" is written by the attacker's listener, "t-" by the
        // target's.
        for (const auto& [type, name] : kinds) {
            Write(*attacker, type, std::string("a-") + name);
            Write(*target, type, std::string("t-") + name);
        }
    }
    void Write(AbilitySystemComponent& unit, Type type, const std::string& name) {
        test.Listen(unit, type, [this, name](auto&, GameplayEvent& event) {
            // The value is cut to a whole number, so the damage amounts in these tests are whole
            // too.
            log += name + ":" + std::to_string(static_cast<int>(event.value)) + " ";
        });
    }
    GameplayDamageResult Hit(float damage) {
        return target->SubmitDamage(TestWorld::Hit(*attacker, *target, damage));
    }
    // Empties the log as it is read, so each expectation covers only what happened since the last
    // one.
    std::string TakeLog() { return std::exchange(log, {}); }
    void TearDown() override {
        EXPECT_EQ(test.combat->openContexts, 0) << "each calculation's context is given back once";
        test.world->Validate();
    }
};

TEST_F(Damage, HitTellsBothSidesInOrder) {
    const GameplayDamageResult result = Hit(30);
    EXPECT_EQ(result.healthLost, 30);
    EXPECT_EQ(TakeLog(),
              "a-preparing:30 t-preparing:30 a-calculated:30 t-calculated:30 a-health:30 t-health:30 "
              "a-committed:30 t-committed:30 ");
    // The first hit left 70 of 100 health. The events before the commit still say 100; those after
    // it say 70, what was really lost.
    const GameplayDamageResult kill = Hit(100);
    EXPECT_TRUE(kill.killed);
    EXPECT_EQ(kill.overkill, 30);
    EXPECT_EQ(TakeLog(),
              "a-preparing:100 t-preparing:100 a-calculated:100 t-calculated:100 a-health:70 t-health:70 "
              "a-committed:70 t-committed:70 a-kill:70 t-kill:70 ");
    EXPECT_FALSE(target->IsOperational());
    EXPECT_FALSE(Hit(1).committed);
    EXPECT_EQ(TakeLog(), "") << "the dead are not hit";
}

TEST_F(Damage, ListenersChangeOrRefuseAHit) {
    // `lost` is the health that a hit of 10 should take, and `calculations` is how often the
    // service is asked. The veto is the only case that never gets that far.
    struct Case {
        const char* what;
        Type when;
        std::function<void(GameplayEvent&)> change;
        std::int64_t lost;
        int calculations;
    };
    // All cases hit the same target. Together they take 20 + 3 = 23 of its 100 health, so it lives
    // through the whole table.
    const Case cases[] = {
        {"prepared more", Type::DamagePreparing, [](GameplayEvent& e) { e.value *= 2; }, 20, 1},
        {"vetoed", Type::DamagePreparing, [](GameplayEvent& e) { e.flags |= Flags::Rejected; }, 0, 0},
        {"calculated less", Type::DamageCalculated, [](GameplayEvent& e) { e.value = 3; }, 3, 1},
        {"below nothing", Type::DamageCalculated, [](GameplayEvent& e) { e.value = -3; }, 0, 1},
        {"refused late", Type::DamageCalculated, [](GameplayEvent& e) { e.flags |= Flags::Rejected; }, 0, 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        TestReceiver receiver([&](auto&, GameplayEvent& event) { c.change(event); });
        const auto listener =
            target->Events().Register(c.when, 0, 5, GameplayEventListenerOwner::External(), &receiver);
        test.combat->calculations = 0;
        TakeLog();
        EXPECT_EQ(Hit(10).healthLost, c.lost);
        EXPECT_EQ(test.combat->calculations, c.calculations);
        // Checks both directions: a rejection is told exactly when no health was lost. Damage
        // lowered to 0 counts as one too, because nothing is committed.
        EXPECT_EQ(TakeLog().ends_with("a-rejected:0 t-rejected:0 "), c.lost == 0);
        // The receiver lives for one round only, so its registration has to go before the next
        // case.
        target->Events().Unregister(listener);
    }
}

TEST_F(Damage, NobodyLiftsTheServicesRefusal) {
    test.combat->rejectsAll = true;
    // Clears the flag on the event, which must not help: the pipeline also looks at the service's
    // own calculation.
    TestReceiver lift([](auto&, GameplayEvent& event) { event.flags &= ~Flags::Rejected; });
    target->Events().Register(Type::DamageCalculated, 0, 0, GameplayEventListenerOwner::External(), &lift);
    EXPECT_FALSE(Hit(10).committed);
    EXPECT_EQ(test.combat->health[target->Owner()], 100);
}

TEST_F(Damage, TargetDiesAndAllAreToldEvenWhenAListenerFails) {
    TestReceiver failing([](auto&, auto&) { engine::ThrowArgument("listener failed"); });
    attacker->Events().Register(Type::HealthCommitted, 0, 0, GameplayEventListenerOwner::External(),
                                &failing);
    ExpectError(ErrorKind::Argument, "listener failed", [&] { Hit(200); });
    // Compared from "t-health" on, which leaves open whether the attacker's own line was written
    // before its other listener threw. The value is 100 because a hit of 200 can take no more than
    // the health there is.
    EXPECT_TRUE(TakeLog().ends_with("t-health:100 a-committed:100 t-committed:100 a-kill:100 t-kill:100 "));
    EXPECT_FALSE(target->IsOperational());
}

TEST_F(Damage, FailuresGiveTheContextBack) {
    // Two ways to fail after the calculation: first the commit itself, then a listener asked
    // before it. TearDown does the real check, that no context stays open.
    test.combat->failsToCommit = true;
    ExpectError(ErrorKind::InvalidOperation, "commit failed", [&] { Hit(10); });
    test.combat->failsToCommit = false;
    TestReceiver failing([](auto&, auto&) { engine::ThrowArgument("listener failed"); });
    target->Events().Register(Type::DamageCalculated, 0, 0, GameplayEventListenerOwner::External(), &failing);
    ExpectError(ErrorKind::Argument, "listener failed", [&] { Hit(10); });
}

TEST_F(Damage, WhatAHitCausesNamesItAndRunsAfterIt) {
    struct Cause {
        std::int64_t cause, parent, root;
        bool operator==(const Cause&) const = default;
    };
    std::vector<Cause> causes;
    test.Listen(*target, Type::DamageCommitted, [&](auto&, GameplayEvent& event) {
        causes.push_back({event.causeId, event.parentCauseId, event.rootCauseId});
        // Only the first two hits cause more. Hit 1 asks for 2 and 3, hit 2 asks for 4 and 5, and
        // from the third entry on nothing is added, so the chain ends.
        if (causes.size() > 2) return;
        const GameplayDamageResult queued = Hit(1);
        EXPECT_FALSE(queued.committed) << "it waits";
        Hit(1);
    });
    Hit(10);
    // Hits 2 and 3 name 1 as parent, 4 and 5 name 2, and all share root 1. Hit 3 comes before 4,
    // so waiting hits run in the order they were asked for.
    const std::vector<Cause> expected = {{1, 0, 1}, {2, 1, 1}, {3, 1, 1}, {4, 2, 1}, {5, 2, 1}};
    EXPECT_EQ(causes, expected);
    // Ids given by the caller are kept. The parent stays 0 because this hit is asked for while no
    // other is being processed.
    GameplayDamageRequest known = TestWorld::Hit(*attacker, *target, 1);
    known.causeId = 77;
    known.rootCauseId = 70;
    target->SubmitDamage(known);
    EXPECT_EQ(causes.back(), (Cause{77, 0, 70}));
}

TEST_F(Damage, HealingAsksTheServiceOnlyForTheLiving) {
    GameplayAbilitySystemWorld& world = *test.world;
    EXPECT_TRUE(world.SubmitHealing(attacker->Owner(), target->Owner(), 5).Committed());
    EXPECT_FALSE(world.SubmitHealing(attacker->Owner(), target->Owner(), 0).Committed());
    target->MarkDead();
    EXPECT_FALSE(world.SubmitHealing(attacker->Owner(), target->Owner(), 5).Committed());
    // Only the first healing arrived: 100 + 5 = 105. The amount of 0 and the dead target changed
    // nothing.
    EXPECT_EQ(test.combat->health[target->Owner()], 105);
    test.services->combat = nullptr;
    // Heals the attacker this time. The target is dead, and the pipeline would return before it
    // missed the service.
    ExpectError(ErrorKind::InvalidOperation, "当前 GAS World 未配置 IGameplayCombatService。",
                [&] { world.SubmitHealing(target->Owner(), attacker->Owner(), 5); });
}

TEST(GameplaySource, RefusesABlankKeyButNeedsNone) {
    // A key of nothing but spaces is refused, while leaving the key out is allowed. Keys that
    // differ only in case are different sources.
    ExpectError(ErrorKind::Argument, "已提供的逻辑来源键不能为空。", [] { GameplaySource({}, 1, 2, "   "); });
    EXPECT_EQ(GameplaySource({}, 1, 2), GameplaySource({}, 1, 2));
    EXPECT_NE(GameplaySource({}, 1, 2, "a"), GameplaySource({}, 1, 2, "A"));
}

}  // namespace
}  // namespace game
