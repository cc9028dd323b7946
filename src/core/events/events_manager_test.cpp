/*
 * Tests the event bus through listeners that write what they hear into one shared list, so its
 * contents show who was called and in what order. Some listeners also throw or clear the bus in
 * the middle of a raise.
 */
#include "core/events/events_manager.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

struct Listener : Receiver {
    std::vector<std::string>* heard;
    std::string name;
    bool fails = false;
    Listener(std::vector<std::string>& list, std::string ownName) : heard(&list), name(std::move(ownName)) {}

    void OnDead(TowerBase*) {
        heard->push_back(name);
        // The name is recorded before the throw, so a failing listener still shows up in the list.
        if (fails) throw Error(ErrorKind::InvalidOperation, name);
    }
    void OnDamage(const std::string& source, std::int32_t damage) {
        heard->push_back(source + std::to_string(damage));
    }
    void ClearsAll(TowerBase*) {
        heard->push_back(name);
        EventsManager::ClearAllEvents();
    }
};

// The bus is static and outlives each test. Clearing it in the destructor keeps later tests from
// calling listeners that are gone. The list is declared before the listeners because they keep its
// address.
struct EventsManagerTest : testing::Test {
    ~EventsManagerTest() override { EventsManager::ClearAllEvents(); }
    std::vector<std::string> heard;
    Listener a{heard, "a"}, b{heard, "b"}, c{heard, "c"};
};
constexpr auto kTowerDead = EventType::T1_OnTowerDead;

TEST_F(EventsManagerTest, CallsInOrderAndOnceForEachRegistration) {
    // Nobody has registered yet, so there is no handler and the raise does nothing.
    EventsManager::CallEvent<kTowerDead>(nullptr);
    for (Listener* listener : {&a, &b, &a})
        EventsManager::AddEventListening<kTowerDead>(listener, &Listener::OnDead);
    EventsManager::CallEvent<kTowerDead>(nullptr);
    EXPECT_THAT(heard, ElementsAre("a", "b", "a"));
    // Takes away the second registration of a, which leaves a, b; removing the first would leave
    // b, a. The next line removes a listener that was not registered, which changes nothing.
    EventsManager::RemoveEvent<kTowerDead>(&a, &Listener::OnDead);
    EventsManager::RemoveEvent<kTowerDead>(&c, &Listener::OnDead);
    heard.clear();
    EventsManager::CallEvent<kTowerDead>(nullptr);
    EXPECT_THAT(heard, ElementsAre("a", "b"));
}

TEST_F(EventsManagerTest, ConvertsArgumentsToThoseOfTheEvent) {
    EventsManager::AddEventListening<EventType::T2_OnEnemyTakeDamage>(&a, &Listener::OnDamage);
    // The literal becomes a std::string on the way to the listener, which joins it with the 8.
    EventsManager::CallEvent<EventType::T2_OnEnemyTakeDamage>("T_Pistol", 8);
    EXPECT_THAT(heard, ElementsAre("T_Pistol8"));
}

TEST_F(EventsManagerTest, AFailureEndsAPlainRaiseButNotACompletingOne) {
    b.fails = true;
    for (Listener* listener : {&a, &b, &c})
        EventsManager::AddEventListening<kTowerDead>(listener, &Listener::OnDead);
    EXPECT_THROW(EventsManager::CallEvent<kTowerDead>(nullptr), Error);
    EXPECT_THAT(heard, ElementsAre("a", "b"));
    heard.clear();
    try {
        // The argument's type is deduced here, and a bare nullptr would not give a TowerBase
        // pointer, hence the cast.
        EventsManager::CallEventCompleting<kTowerDead>(static_cast<TowerBase*>(nullptr));
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.Message(), "战斗清理中有步骤失败，其余步骤已继续执行。");
        // One failure is kept inside the joint error, and c was still called after b had failed.
        EXPECT_EQ(error.Inner().size(), 1u);
    }
    EXPECT_THAT(heard, ElementsAre("a", "b", "c"));
}

TEST_F(EventsManagerTest, ARaiseGoesOnWhenAListenerClearsTheBus) {
    EventsManager::AddEventListening<kTowerDead>(&a, &Listener::ClearsAll);
    EventsManager::AddEventListening<kTowerDead>(&b, &Listener::OnDead);
    // In the first raise a clears the bus, yet b is still called because the raise holds on to the
    // handler. The second raise finds no handler and adds nothing.
    EventsManager::CallEvent<kTowerDead>(nullptr);
    EventsManager::CallEvent<kTowerDead>(nullptr);
    EXPECT_THAT(heard, ElementsAre("a", "b"));
}

}  // namespace
}  // namespace game
