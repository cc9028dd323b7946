// The order of hooks, and what may happen inside them.

#include "engine/base/event.h"
#include "engine/base/log.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>

namespace engine {
namespace {

constexpr double kFrame = 0.02;

// Writes its name and each hook into the log, and does what a test asks in it.
class Probe : public Component {
public:
    std::string* log = nullptr;
    std::string label;
    std::map<std::string, std::function<void(Probe&)>> doIn;

    void OnCreate() override { Note("C"); }
    void OnEnable() override { Note("E"); }
    void OnStart() override { Note("S"); }
    void OnFixedUpdate() override { Note("f"); }
    void OnUpdate() override { Note("u"); }
    void OnLateUpdate() override { Note("l"); }
    void OnDisable() override { Note("D"); }
    void OnDestroy() override { Note("X"); }

private:
    void Note(const std::string& hook) {
        if (log) *log += label + hook + " ";
        if (const auto found = doIn.find(hook); found != doIn.end()) {
            const auto action = found->second;
            action(*this);
        }
    }
};

struct LifecycleTest : ::testing::Test {
    std::string log;
    World world;

    Probe& Add(std::string label, SceneObject* parent = nullptr,
               std::map<std::string, std::function<void(Probe&)>> doIn = {}) {
        SceneObject& object = world.Create(label, parent);
        return object.Add<Probe>([&](Probe& probe) {
            probe.log = &log;
            probe.label = label;
            probe.doIn = std::move(doIn);
        });
    }
    std::string Take() { return std::exchange(log, {}); }
};

TEST_F(LifecycleTest, ATreeIsCreatedWholeBeforeAnyOfItIsEnabled) {
    SceneObject& root = world.CreateDormant("root");
    Add("a", &root);
    Add("b", &root);
    EXPECT_EQ(Take(), "");
    world.Wake(root);
    EXPECT_EQ(Take(), "aC bC aE bE ");
    world.Step(kFrame);
    EXPECT_EQ(Take(), "aS bS af bf au bu al bl ");
    root.SetActive(false);
    root.SetActive(true);
    EXPECT_EQ(Take(), "aD bD aE bE ");
}

TEST_F(LifecycleTest, WhatAHookInstantiatesIsReadyBeforeTheCallReturns) {
    std::string inside;
    Add("a", nullptr, {{"u", [&](Probe& self) {
                            if (self.WasStarted() && !world.FindByName("new")) {
                                Add("new");
                                inside = Take();
                            }
                        }}});
    world.Step(0.001);
    EXPECT_EQ(inside, "aC aE aS au newC newE ");
    // Started and late follow in the same frame, but no frame hook.
    EXPECT_EQ(Take(), "newS al newl ");
}

TEST_F(LifecycleTest, AComponentThatDisablesItselfInEnabledNeverStarts) {
    Add("a", nullptr, {{"E", [](Probe& self) { self.SetEnabled(false); }}});
    Add("b", nullptr, {{"C", [](Probe& self) { self.SetEnabled(false); }}});
    world.Step(kFrame);
    EXPECT_EQ(Take(), "aC aE aD bC ");
}

TEST_F(LifecycleTest, DestroyedObjectsStayReadableUntilTheEndOfTheLateStep) {
    SceneObject& parent = world.Create("parent");
    Probe& unit = Add("unit", &parent);
    std::map<Ref<Probe>, int> table{{Ref<Probe>(unit), 1}};
    const Ref<Probe> ref(unit);
    world.Step(kFrame);
    Take();
    world.Destroy(unit.Object());
    world.Destroy(unit.Object());
    EXPECT_TRUE(ref);
    EXPECT_EQ(ref->label, "unit");
    EXPECT_EQ(world.FindFirst<Probe>(), &unit);
    EXPECT_EQ(parent.ChildCount(), 1);
    world.Step(kFrame);
    EXPECT_EQ(Take(), "unitf unitu unitl unitD unitX ");
    EXPECT_FALSE(ref);
    EXPECT_EQ(world.FindFirst<Probe>(true), nullptr);
    EXPECT_EQ(parent.ChildCount(), 0);
    EXPECT_EQ(table.erase(ref), 1u);
    EXPECT_THROW(ref->label.size(), Error);
}

TEST_F(LifecycleTest, InsideItsLastHooksAnObjectIsStillWhole) {
    int seen = 0;
    const auto look = [&](Probe& self) {
        seen += Ref<Probe>(self) && self.TryGet<Probe>() == &self && world.FindFirst<Probe>(true) == &self;
    };
    Probe& probe = Add("a", nullptr, {{"D", look}, {"X", look}});
    world.DestroyNow(probe.Object());
    EXPECT_EQ(seen, 2);
}

TEST_F(LifecycleTest, DestroyNowFromOnesOwnHookWaitsForItsReturn) {
    bool wasAliveAfterwards = false;
    Probe& probe = Add("a", nullptr, {{"u", [&](Probe& self) {
                                           world.DestroyNow(self.Object());
                                           wasAliveAfterwards = !self.IsDestroyed();
                                       }}});
    Add("b", nullptr, {{"u", [&](Probe&) { log += "(" + std::to_string(Ref<Probe>(probe) != nullptr) + ") "; }}});
    world.Step(0.001);
    EXPECT_TRUE(wasAliveAfterwards);
    EXPECT_EQ(Take(), "aC aE bC bE aS bS au aD aX bu (0) bl ");
}

TEST_F(LifecycleTest, AHookThatThrowsEveryFrameStopsNobody) {
    LogCapture capture;
    Add("a", nullptr, {{"u", [](Probe&) { ThrowInvalidOperation("broken"); }}});
    Add("b");
    world.Step(0.001);
    world.Step(0.001);
    EXPECT_EQ(Take(), "aC aE bC bE aS bS au bu al bl au bu al bl ");
    ASSERT_EQ(capture.Count(LogType::Exception), 2);
    EXPECT_NE(capture.Entries()[0].message.find("Probe on 'a': broken"), std::string::npos);
}

TEST_F(LifecycleTest, WhoIsSwitchedOffDuringAStepIsNotCalledAnyMore) {
    Probe* second = nullptr;
    Add("a", nullptr, {{"u", [&](Probe&) {
                            second->Object().SetActive(!second->Object().IsActiveSelf());
                        }}});
    second = &Add("b");
    world.Step(0.001);
    EXPECT_EQ(Take(), "aC aE bC bE aS bS au bD al ");
    // Joins from the next step on.
    world.Step(0.001);
    EXPECT_EQ(Take(), "au bE al bl ");
}

class Early : public Probe {
public:
    static constexpr int kOrder = -10;
};

TEST_F(LifecycleTest, OrderNumbersComeBeforeAge) {
    SceneObject& root = world.CreateDormant("root");
    Add("late", &root);
    root.Add<Early>([&](Early& early) {
        early.log = &log;
        early.label = "early";
    });
    world.Wake(root);
    world.Step(0.001);
    EXPECT_EQ(Take(), "earlyC lateC earlyE lateE earlyS lateS earlyu lateu earlyl latel ");
}

TEST_F(LifecycleTest, AnInactiveManagerIsFoundThoughNoHookHasRun) {
    std::set<std::int32_t> ids;
    for (int i = 0; i < 10000; ++i) {
        SceneObject& object = world.Create("o");
        EXPECT_TRUE(ids.insert(object.InstanceId()).second);
        world.DestroyNow(object);
        if (i % 500 == 0) world.Step(0.001);
    }
    SceneObject& hidden = world.Create("hidden");
    hidden.SetActive(false);
    hidden.Add<Probe>([&](Probe& probe) { probe.log = &log; });
    EXPECT_EQ(world.FindFirst<Probe>(), nullptr);
    EXPECT_NE(world.FindFirst<Probe>(true), nullptr);
    EXPECT_NE(world.FindFirst<Component>(true), nullptr);
    EXPECT_EQ(Take(), "");
}

class Speaker {
public:
    virtual ~Speaker() = default;
    virtual std::string Speak() = 0;
};
class Parrot : public Component, public Speaker {
public:
    std::string Speak() override { return "hello"; }
};

TEST_F(LifecycleTest, ComponentsAreFoundAndRememberedByInterface) {
    SceneObject& cage = world.Create("cage");
    SceneObject& perch = world.Create("perch", &cage);
    Parrot& parrot = perch.Add<Parrot>();
    EXPECT_EQ(cage.TryGetBelow<Speaker>()->Speak(), "hello");
    const Ref<Speaker> speaker(world.FindFirst<Speaker>());
    EXPECT_EQ(speaker.As<Component>(), &parrot);
    cage.SetActive(false);
    EXPECT_EQ(world.FindFirst<Speaker>(), nullptr);
    EXPECT_EQ(cage.TryGetBelow<Speaker>(), &parrot);
    perch.SetActive(false);
    EXPECT_EQ(cage.TryGetBelow<Speaker>(), nullptr);
    EXPECT_EQ(cage.TryGetBelow<Speaker>(true), &parrot);
    world.DestroyNow(cage);
    EXPECT_FALSE(speaker);
}

TEST_F(LifecycleTest, OnASceneChangeTheOldHooksRunBeforeTheNewOnes) {
    world.SetSceneList({"Base", "Old", "New"});
    world.SetScenePopulator([&](World& w, Scene& scene) {
        if (scene.Name() == "Broken") throw Error(ErrorKind::BadContent, "Broken.json: nothing fits");
        SceneObject& root = w.CreateDormant(scene.Name());
        root.Add<Probe>([&](Probe& probe) {
            probe.log = &log;
            probe.label = scene.Name();
        });
    });
    world.LoadSceneNow("Base");
    const SceneOperation loading = world.LoadScene(1);
    EXPECT_FALSE(loading.IsDone());
    world.Step(0.001);
    ASSERT_TRUE(loading.IsDone());
    world.SetActiveScene(*loading.Scene());
    EXPECT_EQ(world.Create("loose").Scene(), loading.Scene());
    Take();

    world.UnloadScene(*loading.Scene());
    world.LoadScene(2);
    world.Step(0.001);
    world.Step(0.001);
    const std::string order = Take();
    // The new scene loads at the beginning of a frame, the old one leaves at its end: a change waits for the unload.
    EXPECT_NE(order.find("OldX"), std::string::npos);
    EXPECT_EQ(world.FindByName("loose"), nullptr);
    EXPECT_EQ(&world.ActiveScene(), world.FindScene("Base"));

    LogCapture capture;
    const SceneOperation broken = world.LoadScene("Broken");
    world.Step(0.001);
    EXPECT_TRUE(broken.IsDone());
    EXPECT_EQ(broken.Scene(), nullptr);
    EXPECT_EQ(broken.Failure(), "Broken.json: nothing fits");
    EXPECT_EQ(world.Scenes().size(), 2u);
}

// ---- events and receivers

class Hearer : public Component {
public:
    int heard = 0;
    void Hear() { ++heard; }
};

TEST_F(LifecycleTest, ADestroyedReceiverIsSkippedAndItsRaiserLivesOn) {
    Event<> event;
    Hearer& raiser = world.Create("raiser").Add<Hearer>();
    Hearer& second = world.Create("second").Add<Hearer>();
    Hearer& third = world.Create("third").Add<Hearer>();
    Hearer& doomed = world.Create("doomed").Add<Hearer>();
    event.Add(&raiser, [&] {
        event.Remove(&second, &Hearer::Hear);
        event.Add(&third, &Hearer::Hear);
        world.Destroy(raiser.Object());
        world.DestroyNow(doomed.Object());
    });
    event.Add(&second, &Hearer::Hear);
    event.Add(&doomed, &Hearer::Hear);
    event.Raise();
    EXPECT_EQ(second.heard, 1);
    EXPECT_EQ(third.heard, 0);
    EXPECT_EQ(doomed.heard, 0);
    EXPECT_FALSE(raiser.IsDestroyed());
}

// ---- routines

struct Guard {
    std::string* log;
    ~Guard() { *log += "~ "; }
};

Routine CountFrames(std::string* log, std::string label) {
    Guard guard{log};
    for (int i = 0;; ++i) {
        *log += label + std::to_string(i) + " ";
        co_await NextFrame();
    }
}

Routine StopAllThenStartAnother(Component* host, std::string* log) {
    Guard guard{log};
    co_await NextFrame();
    host->StopRoutines();
    host->StartRoutine(CountFrames(log, "n"));
    *log += "after ";
    co_await NextFrame();
    *log += "never ";
}

TEST_F(LifecycleTest, ARoutineMayStopAllOfItsHostAndStartItsSuccessor) {
    Hearer& host = world.Create("host").Add<Hearer>();
    const RoutineHandle other = host.StartRoutine(CountFrames(&log, "o"));
    host.StartRoutine(StopAllThenStartAnother(&host, &log));
    EXPECT_EQ(Take(), "o0 ");
    world.Step(0.001);
    EXPECT_EQ(Take(), "o1 ~ n0 after ~ ");
    EXPECT_FALSE(other.IsRunning());
    world.Step(0.001);
    EXPECT_EQ(Take(), "n1 ");
}

TEST_F(LifecycleTest, DeactivatingTheHostEndsItsRoutinesDisablingTheComponentDoesNot) {
    Hearer& host = world.Create("host").Add<Hearer>();
    host.StartRoutine(CountFrames(&log, "r"));
    host.SetEnabled(false);
    world.Step(0.001);
    EXPECT_EQ(Take(), "r0 r1 ");
    host.Object().SetActive(false);
    EXPECT_EQ(Take(), "~ ");
    LogCapture capture;
    EXPECT_FALSE(host.StartRoutine(CountFrames(&log, "x")).IsRunning());
    EXPECT_EQ(Take(), "");
}

Routine Failing() {
    co_await NextFrame();
    ThrowArgument("inner");
}
Routine Catching(std::string* log) {
    try {
        co_await Failing();
    } catch (const Error& error) {
        *log += error.Message() + " ";
    }
    co_await EndOfFrame();
    *log += "end ";
}

TEST_F(LifecycleTest, ANestedRoutinesFailureReachesTheOuterOneInTheSameStep) {
    Hearer& host = world.Create("host").Add<Hearer>();
    const RoutineHandle handle = host.StartRoutine(Catching(&log));
    EXPECT_TRUE(handle.IsRunning());
    world.Step(0.001);
    EXPECT_EQ(Take(), "inner end ");
    EXPECT_FALSE(handle.IsRunning());
}

Routine WaitAt(std::string* log, bool real) {
    if (real)
        co_await RealDelay(0.01);
    else
        co_await Delay(0.01);
    *log += real ? "real " : "scaled ";
}

TEST_F(LifecycleTest, AtTimeScaleZeroFramesGoOnButScaledTimeStands) {
    Hearer& host = world.Create("host").Add<Hearer>();
    Add("a");
    world.Clock().SetTimeScale(0);
    world.Step(kFrame);
    Take();
    host.StartRoutine(WaitAt(&log, true));
    host.StartRoutine(WaitAt(&log, false));
    for (int i = 0; i < 3; ++i) world.Step(kFrame);
    EXPECT_EQ(Take(), "au real al au al au al ");
    world.Clock().SetTimeScale(1);
    world.Step(kFrame);
    EXPECT_EQ(Take(), "af au scaled al ");
}

}  // namespace
}  // namespace engine
