/*
 * Runs small scenarios against Event, Question and Filter, many of which change the list of
 * listeners while it is being called. Handlers mostly append a mark to one shared string, so a
 * single comparison shows both who was called and in which order. Where a listener has to die
 * early it sits in a unique_ptr, which a handler or the test resets.
 */
#include "engine/base/event.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct Listener : Receiver {
    std::string* out;
    char name;
    Listener(std::string* o, char n) : out(o), name(n) {}
    void Hear(int) { *out += name; }
};

TEST(Event, WalksTheListAsItWasWhenRaised) {
    Event<int> event;
    std::string heard;
    Listener second(&heard, '2'), third(&heard, '3');
    Listener first(&heard, '1');
    // The first raise starts with first and second, so second is still heard after its removal and
    // third, added meanwhile, is not: "12".
    event.Add(&first, [&](int) {
        heard += '1';
        event.Remove(&second, &Listener::Hear);
        event.Add(&third, &Listener::Hear);
    });
    event.Add(&second, &Listener::Hear);
    event.Raise(0);
    EXPECT_EQ(heard, "12");
    // Otherwise the next raise would run this handler again, adding another '1' and a further
    // registration of third.
    event.RemoveAll(&first);
    event.Raise(0);
    EXPECT_EQ(heard, "123");
}

TEST(Event, SkipsAReceiverThatDiedDuringTheRaise) {
    Event<int> event;
    std::string heard;
    auto doomed = std::make_unique<Listener>(&heard, 'x');
    Listener last(&heard, 'l'), killer(&heard, 'k');
    // The lambda is registered in place of Hear, so no 'k' is ever written.
    event.Add(&killer, [&](int) { doomed.reset(); });
    event.Add(doomed.get(), &Listener::Hear);
    event.Add(&last, &Listener::Hear);
    event.Raise(0);
    EXPECT_EQ(heard, "l");
}

TEST(Event, RemoveTakesTheLastEqualRegistration) {
    Event<int> event;
    std::string heard;
    Listener a(&heard, 'a'), b(&heard, 'b');
    event.Add(&a, &Listener::Hear);
    event.Add(&b, &Listener::Hear);
    event.Add(&a, &Listener::Hear);
    // Of a, b, a the last goes and "ab" is left; taking out the first would give "ba".
    event.Remove(&a, &Listener::Hear);
    event.Raise(0);
    EXPECT_EQ(heard, "ab");
    event.Remove(&a, &Listener::Hear);
    // The line above took the remaining a, so this one finds nothing and must leave b alone.
    event.Remove(&a, &Listener::Hear);
    EXPECT_EQ(event.Count(), 1u);
}

TEST(Event, DispatchFormsDifferInWhatAFailureStops) {
    Event<int> event;
    std::string heard;
    Listener a(&heard, 'a'), b(&heard, 'b');
    event.Add(&a, [](int) { ThrowArgument("broken"); });
    // Raise stops at the throw before b is reached, while RaiseAllFirst still calls b and then
    // throws.
    event.Add(&b, &Listener::Hear);
    EXPECT_THROW(event.Raise(0), Error);
    EXPECT_EQ(heard, "");
    try {
        event.RaiseAllFirst(0);
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.Message(), "broken");
    }
    EXPECT_EQ(heard, "b");
}

TEST(Event, SubscriptionEndsWithItsToken) {
    auto event = std::make_unique<Event<int>>();
    int count = 0;
    {
        const Subscription subscription = event->Subscribe([&](int) { ++count; });
        event->Raise(0);
    }
    event->Raise(0);
    EXPECT_EQ(count, 1);
    // This token is destroyed after its event, which must do no harm.
    Subscription outlives = event->Subscribe([&](int) { ++count; });
    event.reset();
}

TEST(Event, ASecondRegistrationOfTheSameSourceTakesThePlaceOfTheFirst) {
    Event<> event;
    std::string heard;
    Receiver a, b;
    event.Replace(&a, [&] { heard += "old "; });
    event.Replace(&b, [&] { heard += "b "; });
    event.Replace(&a, [&] { heard += "new "; });
    event.Raise();
    EXPECT_EQ(heard, "new b ");
}

TEST(Event, AnEndedSubscriptionIsNotCalledEvenByTheRaiseUnderWay) {
    Event<> event;
    Receiver owner;
    auto count = std::make_unique<int>(0);
    int named = 0;
    Subscription bare, byReceiver;
    event.Add(&owner, [&] {
        bare.Disconnect();
        // A later call of bare's handler would dereference null, so the raise must skip it at
        // once.
        count.reset();
        byReceiver.Disconnect();
    });
    bare = event.Subscribe([&] { ++*count; });
    byReceiver = event.Subscribe(&owner, [&] { ++named; });
    event.Raise();
    event.Raise();
    // Its receiver lives: it is only unsubscribed, which counts from the next raise on.
    EXPECT_EQ(named, 1);
    EXPECT_EQ(event.Count(), 1u);
}

TEST(Event, TheDeadAreNeitherCountedNorKeptNorCalledLater) {
    Event<int> event;
    std::string heard;
    const std::size_t before = detail::ListenerOwners().size();
    auto doomed = std::make_unique<Listener>(&heard, 'x');
    event.Add(doomed.get(), &Listener::Hear);
    // The capture outlives the receiver: called again after the death, it must add no second 'x'.
    const auto captured = event.Capture();
    captured.Call(0, 1);
    EXPECT_EQ(detail::ListenerOwners().size(), before + 1);
    doomed.reset();
    captured.Call(0, 1);
    EXPECT_EQ(heard, "x");
    EXPECT_FALSE(event.HasListeners());
    EXPECT_EQ(detail::ListenerOwners().size(), before);
}

TEST(Question, FormsAnswerAsTheirNamesSay) {
    Question<bool> may;
    Receiver owner;
    struct Holder : Receiver {
    } a, b;
    EXPECT_TRUE(may.Ask());
    int asked = 0;
    may.Add(&a, [&] { return ++asked, false; });
    may.Add(&b, [&] { return ++asked, true; });
    EXPECT_FALSE(may.Ask());
    EXPECT_EQ(asked, 1);
    EXPECT_TRUE(may.LastAnswer(false));

    Filter<int> heal;
    heal.Add(&a, [](int v) { return v * 2; });
    heal.Add(&b, [](int v) { return v + 1; });
    EXPECT_EQ(heal.Apply(5), 11);
    // 5 doubled is 10, which fails the condition, so the second handler's + 1 is left out.
    EXPECT_EQ(heal.ApplyWhile(5, [](int v) { return v < 10; }), 10);
}

}  // namespace
}  // namespace engine
