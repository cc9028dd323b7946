/*
 * Tests the event router with receivers that append their names to a log, so that who was called,
 * and in which order, can be read from one string. The fixture's On registers a function as a
 * receiver; its Dispatch empties the log, sends one event, validates the router's tables and
 * returns the log. Lifetime stands in for the owner check and regards a single owner as ended. The
 * tests go from plain order to changes, nesting and failures during a dispatch, and end with a
 * random mix of these.
 */
#include "combat/ability_system/events/event_router.h"

#include "combat/ability_system/callback_world_fake.h"
#include "combat/ability_system/error_expectations.h"
#include "engine/base/random.h"

#include <gtest/gtest.h>

#include <functional>
#include <list>

namespace game {
namespace {

using Type = GameplayEventType;
using Owner = GameplayEventListenerOwner;

// The initial value is an owner that no test uses, so nothing ends until a test sets another.
struct Lifetime final : IGameplayEventLifetime {
    bool IsGameplayEventOwnerValid(const Owner& owner) override { return owner != ended; }
    Owner ended = Owner::ForEffect({99, 99});
};

struct Router : testing::Test {
    struct Receiver final : IGameplayEventReceiver {
        void ReceiveGameplayEvent(AbilitySystemComponent&, GameplayEvent& event) override { react(event); }
        std::function<void(GameplayEvent&)> react;
    };

    EventListenerHandle On(Type type, std::int32_t priority, std::function<void(GameplayEvent&)> react,
                           std::int32_t customId = 0, const Owner& owner = Owner::External()) {
        // The router keeps the address of the receiver, so the container must not move its
        // elements when it grows, even during a call. Nothing is erased from it, so a function
        // that unregisters itself goes on running on a living object.
        receivers.emplace_back().react = std::move(react);
        return router.Register(type, customId, priority, owner, &receivers.back());
    }
    std::function<void(GameplayEvent&)> Log(const char* name) {
        return [this, name](GameplayEvent&) { log += name; };
    }
    std::string Dispatch(Type type, std::int32_t customId = 0) {
        log.clear();
        GameplayEvent event{.type = type, .customEventId = customId};
        router.Dispatch(event);
        // Checked after each dispatch that returns, so tests cover the links and counts as well as
        // the log. A dispatch that throws skips it.
        router.Validate();
        return log;
    }

    // The router only hands its owner on.
    alignas(std::max_align_t) std::byte component[16];
    FakeCallbackWorld world;
    Lifetime lifetime;
    // Capacity 0 is raised to 4 by the router, so tests with more listeners also make its tables
    // grow.
    GameplayEventRouter router{reinterpret_cast<AbilitySystemComponent&>(component), lifetime, world, 0};
    std::list<Receiver> receivers;
    std::string log;
};

TEST_F(Router, CallsByPriorityThenByRegistration) {
    On(Type::DamagePreparing, 0, Log("b"));
    On(Type::DamagePreparing, 0, Log("c"));
    // Registered third, but called first for its lower priority; b and c share priority 0 and keep
    // their order.
    On(Type::DamagePreparing, -5, Log("a"));
    On(Type::DamagePreparing, 7, Log("d"));
    On(Type::KillConfirmed, 0, Log("x"));
    EXPECT_EQ(Dispatch(Type::DamagePreparing), "abcd");
}

TEST_F(Router, CustomIdsSelectCustomEventsOnly) {
    On(Type::Custom, 0, Log("all"));
    On(Type::Custom, 0, Log(",7"), 7);
    // The id 7 has no effect on a type other than Custom: the event with id 1 still reaches it.
    On(Type::KillConfirmed, 0, Log("kill"), 7);
    EXPECT_EQ(Dispatch(Type::Custom, 7), "all,7");
    EXPECT_EQ(Dispatch(Type::Custom, 8), "all");
    EXPECT_EQ(Dispatch(Type::KillConfirmed, 1), "kill");
}

TEST_F(Router, LaterListenersSeeWhatEarlierOnesChanged) {
    On(Type::DamageCalculated, 0, [](GameplayEvent& event) { event.value *= 2; });
    On(Type::DamageCalculated, 1, [](GameplayEvent& event) { event.value += 1; });
    GameplayEvent event{.type = Type::DamageCalculated, .value = 5};
    router.Dispatch(event);
    // 5 is doubled to 10 and then raised by 1. In the opposite order it would be 12.
    EXPECT_EQ(event.value, 11);
}

TEST_F(Router, ListenersMayComeAndGoDuringADispatch) {
    EventListenerHandle second;
    EventListenerHandle added;
    On(Type::EffectAdded, 0, [&](GameplayEvent&) {
        log += "1";
        // The changes are made in the first dispatch only; in the second one this listener just
        // logs.
        if (added.IsValid()) return;
        EXPECT_TRUE(router.Unregister(second));
        EXPECT_FALSE(router.Unregister(second));
        added = On(Type::EffectAdded, 5, Log("new"));
        // It sits in the slot that this dispatch had already chosen.
        EXPECT_EQ(added.index, second.index);
        // More listeners than the initial slots hold, added while the router is in the middle of
        // its loop.
        for (int i = 0; i < 20; ++i) On(Type::EffectAdded, 9, Log("."));
    });
    second = On(Type::EffectAdded, 1, Log("2"));
    On(Type::EffectAdded, 2, Log("3"));
    // Three were selected. The second is gone, and the new one in its slot is too late for this
    // event, which leaves 1 and 3. The next dispatch finds the new one at priority 5 and then the
    // twenty at 9.
    EXPECT_EQ(Dispatch(Type::EffectAdded), "13");
    EXPECT_EQ(Dispatch(Type::EffectAdded), "13new....................");
}

TEST_F(Router, DispatchesNestWithoutDisturbingEachOther) {
    On(Type::DamageCommitted, 0, [&](GameplayEvent& outer) {
        log += "a(";
        GameplayEvent inner{.type = Type::KillConfirmed};
        router.Dispatch(inner);
        // Stops the recursion: only the outermost event has the value 0.
        if (outer.intValue == 0) {
            GameplayEvent same{.type = Type::DamageCommitted, .intValue = 1};
            router.Dispatch(same);
        }
        log += ")";
    });
    On(Type::DamageCommitted, 0, Log("b"));
    for (const char* name : {"x", "y"}) On(Type::KillConfirmed, 0, Log(name));
    // The outer a sends KillConfirmed (xy), then the same type again, which runs completely as
    // a(xy)b, and only then does the outer b get its turn. Up to six entries are selected at once,
    // more than the initial four, so the list also grows while outer dispatches use it.
    EXPECT_EQ(Dispatch(Type::DamageCommitted), "a(xya(xy)b)b");
}

TEST_F(Router, AFailureEndsOneDispatchOnly) {
    bool fails = true;
    On(Type::EffectPeriodic, 0, [&](GameplayEvent&) {
        // Throws the first time only, so the second dispatch shows that the router still works
        // after a failure.
        if (std::exchange(fails, false)) engine::ThrowArgument("no");
    });
    On(Type::EffectPeriodic, 1, Log("2"));
    ExpectError(engine::ErrorKind::Argument, "no", [&] { Dispatch(Type::EffectPeriodic); });
    EXPECT_EQ(log, "");
    EXPECT_EQ(Dispatch(Type::EffectPeriodic), "2");
}

TEST_F(Router, ListenersEndWithTheirOwner) {
    // All three owners carry the same numbers 3 and 1, so only the kind tells them apart.
    const EffectHandle effect(3, 1);
    On(Type::EffectMerged, 0, Log("effect"), 0, Owner::ForEffect(effect));
    On(Type::EffectMerged, 0, Log("ability"), 0, Owner::ForAbility({3, 1}));
    On(Type::EffectMerged, 0, Log("execution"), 0, Owner::ForExecution({3, 1}));
    lifetime.ended = Owner::ForEffect(effect);
    EXPECT_EQ(Dispatch(Type::EffectMerged), "abilityexecution");
    // The dispatch itself has dropped the listener of the ended effect; nobody unregistered it.
    EXPECT_EQ(router.ActiveListenerCount(), 2);
    router.RemoveOwnedBy(AbilityHandle(3, 1));
    EXPECT_EQ(Dispatch(Type::EffectMerged), "execution");
    router.Clear();
    EXPECT_EQ(Dispatch(Type::EffectMerged), "");
}

TEST_F(Router, UnknownTypesAreRefusedOrIgnored) {
    const auto unknown = static_cast<Type>(23);
    // Dispatch ignores the unknown type, while registering for it is an error that names the
    // parameter.
    EXPECT_EQ(Dispatch(unknown), "");
    EXPECT_EQ(
        ExpectError(engine::ErrorKind::ArgumentOutOfRange, "", [&] { On(unknown, 0, Log("")); }).Parameter(),
        "eventType");
    EXPECT_EQ(ExpectError(engine::ErrorKind::ArgumentNull, "",
                          [&] { router.Register(Type::Custom, 0, 0, Owner::External(), nullptr); })
                  .Parameter(),
              "receiver");
}

// Listeners that register, unregister, dispatch and fail at random: each event reaches exactly those that
// were there when it began and still are when their turn comes.
TEST_F(Router, RandomReentrancyKeepsTheTablesWhole) {
    // A fixed seed repeats the same run, so a failure can be reproduced.
    engine::Random random(11);
    // Kept in step with the router: its size is the expected number of listeners after each round.
    std::vector<EventListenerHandle> live;
    int depth = 0;
    std::function<void(GameplayEvent&)> act = [&](GameplayEvent&) {
        // Listeners dispatch again from within, so without a limit the nesting might not end. At
        // depth 4 they return at once.
        if (depth > 3) return;
        switch (random.Range(0, 6)) {
            case 0:
            case 1:
                if (live.size() < 40)
                    live.push_back(On(static_cast<Type>(random.Range(0, 3)), random.Range(-2, 3), act));
                break;
            case 2:
            case 3:
                if (!live.empty()) {
                    const std::size_t index = random.Below(live.size());
                    const EventListenerHandle handle = live[index];
                    live.erase(live.begin() + static_cast<std::ptrdiff_t>(index));
                    // Whatever is still in live must be registered, even if it is removed in the
                    // middle of a dispatch.
                    EXPECT_TRUE(router.Unregister(handle));
                }
                break;
            case 4: {
                ++depth;
                GameplayEvent event{.type = static_cast<Type>(random.Range(0, 3))};
                // Caught here so that depth is lowered again after a failure; otherwise the limit
                // would soon stop all further actions.
                try {
                    router.Dispatch(event);
                } catch (const engine::Error&) {
                }
                --depth;
                break;
            }
            case 5:
                if (random.Chance(20)) engine::ThrowArgument("random");
                break;
        }
    };
    GameplayEvent any;
    for (int i = 0; i < 3000; ++i) {
        try {
            act(any);
        } catch (const engine::Error&) {
        }
        ASSERT_EQ(router.ActiveListenerCount(), static_cast<std::int32_t>(live.size()));
        router.Validate();
    }
}

}  // namespace
}  // namespace game
