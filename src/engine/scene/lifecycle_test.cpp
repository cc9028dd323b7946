// The order of hooks, and what may happen inside them.

#include "engine/base/log.h"
#include "engine/scene/test_probe.h"

#include <set>

namespace engine {
namespace {

// A log entry is the label of a probe and the letter of a hook: C for created, E for enabled, S
// for started, D for disabled, X for the last one of all; f, u and l come within a step. The f
// hook shows up in steps of kFrame but not in those of 0.001.
TEST_F(LifecycleTest, ATreeIsCreatedWholeBeforeAnyOfItIsEnabled) {
    SceneObject& root = world.CreateDormant("root");
    Add("a", &root);
    Add("b", &root);
    EXPECT_EQ(Take(), "");
    world.Wake(root);
    EXPECT_EQ(Take(), "aC bC aE bE ");
    world.Step(kFrame);
    EXPECT_EQ(Take(), "aS bS af bf au bu al bl ");
    // Off and on again gives D and E for the whole tree, but no second C.
    root.SetActive(false);
    root.SetActive(true);
    EXPECT_EQ(Take(), "aD bD aE bE ");
}

TEST_F(LifecycleTest, WhatAHookInstantiatesIsReadyBeforeTheCallReturns) {
    std::string inside;
    Add("a", nullptr, {{"u", [&](Probe& self) {
                            if (self.WasStarted() && !world.FindByName("new")) {
                                Add("new");
                                // Taken inside the hook, so it shows what had run by the time Add
                                // returned: newC and newE, but no newS.
                                inside = Take();
                            }
                        }}});
    world.Step(0.001);
    EXPECT_EQ(inside, "aC aE aS au newC newE ");
    // Started and late follow in the same frame, but no frame hook.
    EXPECT_EQ(Take(), "newS al newl ");
}

TEST_F(LifecycleTest, WhatIsMadeInCreatedIsCreatedAndEnabledInTheCallAndStartsBeforeItsLateHook) {
    std::string inside;
    Add("a", nullptr, {{"C", [&](Probe&) {
                            Add("new");
                            inside = Take();
                        }}});
    EXPECT_EQ(inside, "aC newC newE ");
    // aE ran at the end of the outer Add. The new probe exists before this step begins, so it
    // starts together with a and gets its u, unlike the one in the test above, which was born
    // during the u hooks.
    world.Step(0.001);
    EXPECT_EQ(Take(), "aE aS newS au newu al newl ");
}

TEST_F(LifecycleTest, SwitchesThrownWhileATreeIsCreatedCountWhenItsEnabledHooksAreDue) {
    SceneObject& root = world.CreateDormant("root");
    Probe *first = nullptr, *last = nullptr;
    // Runs in b's created hook, when a has had its C and c hasn't. Neither is enabled yet, so
    // going off and on leaves no D behind, and each gets a single E when the whole tree is
    // enabled.
    const auto flicker = [&](Probe&) {
        for (Probe* other : {first, last}) {
            other->SetEnabled(false);
            other->SetEnabled(true);
        }
    };
    first = &Add("a", &root);
    Add("b", &root, {{"C", flicker}});
    last = &Add("c", &root);
    world.Wake(root);
    EXPECT_EQ(Take(), "aC bC cC aE bE cE ");
}

TEST_F(LifecycleTest, AComponentThatDisablesItselfInEnabledNeverStarts) {
    Add("a", nullptr, {{"E", [](Probe& self) { self.SetEnabled(false); }}});
    Add("b", nullptr, {{"C", [](Probe& self) { self.SetEnabled(false); }}});
    // By now a has had its E and the D that answers it. b was off before its E was due, so it got
    // neither. The step gives no S to either of them.
    world.Step(kFrame);
    EXPECT_EQ(Take(), "aC aE aD bC ");
}

TEST_F(LifecycleTest, DestroyedObjectsStayReadableUntilTheEndOfTheLateStep) {
    SceneObject& parent = world.Create("parent");
    Probe& unit = Add("unit", &parent);
    // Keyed by a Ref, to show further down that the entry can still be found and erased once the
    // target is gone.
    std::map<Ref<Probe>, int> table{{Ref<Probe>(unit), 1}};
    const Ref<Probe> ref(unit);
    world.Step(kFrame);
    Take();
    world.Destroy(unit.Object());
    // Asking a second time changes nothing: D and X still run once each.
    world.Destroy(unit.Object());
    EXPECT_TRUE(ref);
    EXPECT_EQ(ref->label, "unit");
    EXPECT_EQ(world.FindFirst<Probe>(), &unit);
    EXPECT_EQ(parent.ChildCount(), 1);
    world.Step(kFrame);
    // The doomed object goes through a whole step first; D and X follow its l hook.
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
        // Adds one for each hook in which the Ref, the object's own look-up and the search of the
        // world all still find the probe. The 2 below thus stands for D and X both.
        seen += Ref<Probe>(self) && self.TryGet<Probe>() == &self && world.FindFirst<Probe>(true) == &self;
    };
    Probe& probe = Add("a", nullptr, {{"D", look}, {"X", look}});
    world.DestroyNow(probe.Object());
    EXPECT_EQ(seen, 2);
}

// ---- ends inside ends

TEST_F(LifecycleTest, AComponentCantSwitchItselfOnAgainWhileItIsDestroyed) {
    SceneObject& host = world.Create("host");
    // The fill function runs before C, so the log and the D hook are in place in time. No label is
    // set, so the entries are bare letters.
    Probe& probe = host.Add<Probe>([&](Probe& p) {
        p.log = &log;
        p.doIn["D"] = [](Probe& self) {
            self.SetEnabled(false);
            self.SetEnabled(true);
        };
    });
    world.DestroyNow(probe);
    // One D and no second E: the switches thrown inside D call no further hooks.
    EXPECT_EQ(Take(), "C E D X ");
    world.Validate();
    world.Step(kFrame);
    EXPECT_EQ(Take(), "");
}

TEST_F(LifecycleTest, EachLastHookRunsOnceWhoeverEndsWhomInThem) {
    SceneObject& parent = world.Create("parent");
    Probe& component = Add("a", &parent,
                           {{"D", [&](Probe&) { world.DestroyNow(parent); }},
                            {"X", [&](Probe& self) { world.DestroyNow(self.Object()); }}});
    Add("b", &parent, {{"D", [&](Probe&) { world.DestroyNow(component.Object()); }}});
    Take();
    // The ends cross here. aD destroys the parent, which brings bD; that one asks for the end of
    // a's object, which is under way already. Both D hooks run before the first X, and the call
    // inside aX adds nothing.
    world.DestroyNow(component);
    EXPECT_EQ(Take(), "aD bD aX bX ");
    EXPECT_FALSE(world.FindByName("parent"));
    world.Validate();
    world.Step(kFrame);
    EXPECT_EQ(Take(), "");
}

TEST_F(LifecycleTest, AChildTakenOutOfADyingTreeLivesOn) {
    SceneObject& parent = world.Create("parent");
    SceneObject& refuge = world.Create("refuge");
    Probe* child = nullptr;
    Add("a", &parent, {{"X", [&](Probe&) { child->Object().SetParent(&refuge); }}});
    child = &Add("b", &parent);
    Take();
    // When aX runs, b has had its D but not yet its X. Moved out at that moment, it gets an E
    // under its new parent and no X.
    world.DestroyNow(parent);
    EXPECT_EQ(Take(), "aD bD aX bE ");
    EXPECT_EQ(refuge.ChildCount(), 1);
    world.Validate();

    // Not for long, when its own end was asked for as well.
    SceneObject& second = world.Create("second");
    Probe* marked = nullptr;
    // The same move as before, but d is first asked to end by itself. SetParent spares only an
    // object that is ending because of a tree above it.
    Add("c", &second, {{"X", [&](Probe&) {
                            world.DestroyNow(marked->Object());
                            marked->Object().SetParent(&refuge);
                        }}});
    marked = &Add("d", &second);
    const Ref<Probe> life(*marked);
    world.DestroyNow(second);
    EXPECT_TRUE(life);
    world.Validate();
    Take();
    world.Step(0.001);
    // b has its S only now because this is the first step of the test. d still gets a whole step
    // under the refuge before dD and dX, and afterwards b is the one child left there.
    EXPECT_EQ(Take(), "bS dS bu du bl dl dD dX ");
    EXPECT_FALSE(life);
    EXPECT_EQ(refuge.ChildCount(), 1);
    world.Validate();
    world.Step(0.001);
    EXPECT_EQ(Take(), "bu bl ");
}

TEST_F(LifecycleTest, WhoMovesAwayInItsDisabledHookIsNotDestroyedWithTheRest) {
    SceneObject& outer = world.Create("outer");
    SceneObject& refuge = world.Create("refuge");
    // The tree above ends while the inner one is still being switched off.
    Probe& first = Add("a", &outer, {{"D", [&](Probe&) { world.DestroyNow(outer); }}});
    Add("b", &first.Object(), {{"D", [&](Probe& self) { self.Object().SetParent(&refuge); }}});
    Take();
    world.DestroyNow(first.Object());
    // a is through with its X before b gets its D. b moves out in that very hook, so an E follows
    // instead of an X, and the next step starts it as usual.
    EXPECT_EQ(Take(), "aD aX bD bE ");
    world.Validate();
    world.Step(0.001);
    EXPECT_EQ(Take(), "bS bu bl ");
}

TEST_F(LifecycleTest, NothingCanBeTiedToTheDead) {
    SceneObject& dead = world.Create("dead");
    Hearer& hearer = dead.Add<Hearer>();
    world.DestroyNow(dead);
    // A function of the object may still be on the stack.
    EXPECT_THROW(dead.Add<Probe>(), Error);
    EXPECT_THROW(world.Create("child", &dead), Error);
    SceneObject& living = world.Create("living");
    // SetParent checks both the object that moves and its new parent before it changes anything,
    // so a refused move leaves both trees as they were.
    EXPECT_THROW(dead.SetParent(&living), Error);
    EXPECT_THROW(living.SetParent(&dead), Error);
    LogCapture capture;
    // Starting a routine on the dead doesn't throw; it hands back one that isn't running, and the
    // step below logs nothing from it.
    EXPECT_FALSE(hearer.StartRoutine(CountFrames(&log, "r")).IsRunning());
    // Only the switch is noted: SetActive returns before any hook when the object is destroyed.
    dead.SetActive(false);
    world.Validate();
    world.Step(0.001);
    EXPECT_EQ(Take(), "");
}

TEST_F(LifecycleTest, DestroyNowFromOnesOwnHookWaitsForItsReturn) {
    bool wasAliveAfterwards = false;
    Probe& probe = Add("a", nullptr, {{"u", [&](Probe& self) {
                                           // The end is put off until this hook returns, so the
                                           // probe is still alive on the next line, and aD and aX
                                           // come after au.
                                           world.DestroyNow(self.Object());
                                           wasAliveAfterwards = !self.IsDestroyed();
                                       }}});
    Add("b", nullptr,
        {{"u", [&](Probe&) { log += "(" + std::to_string(Ref<Probe>(probe) != nullptr) + ") "; }}});
    world.Step(0.001);
    EXPECT_TRUE(wasAliveAfterwards);
    EXPECT_EQ(Take(), "aC aE bC bE aS bS au aD aX bu (0) bl ");
}

TEST_F(LifecycleTest, AHookThatThrowsEveryFrameStopsNobody) {
    LogCapture capture;
    const Error broken(ErrorKind::InvalidOperation, "broken");
    // One error made out here is thrown in both steps, so its trace can be compared with the
    // logged one.
    Add("a", nullptr, {{"u", [&](Probe&) { throw broken; }}});
    Add("b");
    world.Step(0.001);
    world.Step(0.001);
    EXPECT_TRUE(world.FindByName("a"));
    EXPECT_EQ(Take(), "aC aE bC bE aS bS au bu al bl au bu al bl ");
    // One entry for each step. The throw ends only that one call: a still gets its l hook and is
    // called again in the next step.
    ASSERT_EQ(capture.Count(LogType::Exception), 2);
    EXPECT_NE(capture.Entries()[0].message.find("Probe on 'a': broken"), std::string::npos);
    // The trace leads to where it was made, not to where it was caught.
    EXPECT_EQ(capture.Entries()[0].stackTrace, broken.StackTrace());
}

TEST_F(LifecycleTest, WhoIsSwitchedOffDuringAStepIsNotCalledAnyMore) {
    Probe* second = nullptr;
    // Flips b's object each time: off in the first step, on in the second.
    Add("a", nullptr, {{"u", [&](Probe&) { second->Object().SetActive(!second->Object().IsActiveSelf()); }}});
    second = &Add("b");
    world.Step(0.001);
    EXPECT_EQ(Take(), "aC aE bC bE aS bS au bD al ");
    // Joins from the next step on.
    world.Step(0.001);
    // The round of u hooks is under way when b comes back, so there is no bu; the l round begins
    // later and includes it. There is no second bS either.
    EXPECT_EQ(Take(), "au bE al bl ");
}

class Early : public Probe {
public:
    static constexpr int kOrder = -10;
};

TEST_F(LifecycleTest, OrderNumbersComeBeforeAge) {
    SceneObject& root = world.CreateDormant("root");
    Add("late", &root);
    // Added second and so the younger one, yet it leads in each kind of hook, because HookPlace
    // compares the order number before the id.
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
        // The insert fails if an id is ever handed out again, even though its former owner has
        // been destroyed.
        EXPECT_TRUE(ids.insert(object.InstanceId()).second);
        world.DestroyNow(object);
        if (i % 500 == 0) world.Step(0.001);
    }
    SceneObject& hidden = world.Create("hidden");
    hidden.SetActive(false);
    // No hook runs on an inactive object, not even C. The component can be found all the same,
    // because attaching enters it in the index of the world.
    hidden.Add<Probe>([&](Probe& probe) { probe.log = &log; });
    EXPECT_EQ(world.FindFirst<Probe>(), nullptr);
    EXPECT_NE(world.FindFirst<Probe>(true), nullptr);
    EXPECT_NE(world.FindFirst<Component>(true), nullptr);
    EXPECT_EQ(Take(), "");
}

// Has no tie to Component, so a look-up by this type must get from the component to its other base
// class.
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
    // The world counts the parrot as inactive now, but TryGetBelow judges only by the switches
    // below the cage, and the perch is still on. Once the perch is off too, only a search with
    // inactive ones finds it.
    EXPECT_EQ(world.FindFirst<Speaker>(), nullptr);
    EXPECT_EQ(cage.TryGetBelow<Speaker>(), &parrot);
    perch.SetActive(false);
    EXPECT_EQ(cage.TryGetBelow<Speaker>(), nullptr);
    EXPECT_EQ(cage.TryGetBelow<Speaker>(true), &parrot);
    world.DestroyNow(cage);
    EXPECT_FALSE(speaker);
}

// ---- events and receivers

TEST_F(LifecycleTest, ADestroyedReceiverIsSkippedAndItsRaiserLivesOn) {
    Event<> event;
    Hearer& raiser = world.Create("raiser").Add<Hearer>();
    Hearer& second = world.Create("second").Add<Hearer>();
    Hearer& third = world.Create("third").Add<Hearer>();
    Hearer& doomed = world.Create("doomed").Add<Hearer>();
    Hearer& last = world.Create("last").Add<Hearer>();
    // Runs first and changes the list of receivers in the middle of the round: one is removed, one
    // added, one destroyed at once, and the raiser itself is doomed.
    event.Add(&raiser, [&] {
        event.Remove(&second, &Hearer::Hear);
        event.Add(&third, &Hearer::Hear);
        world.Destroy(raiser.Object());
        world.DestroyNow(doomed.Object());
    });
    event.Add(&second, &Hearer::Hear);
    event.Add(&doomed, &Hearer::Hear);
    event.Add(&last, &Hearer::Hear);
    event.Raise();
    // The round goes by the list as it stood when Raise was called: the removed one is still
    // called, the added one isn't. The destroyed one is passed over, and the last still gets its
    // turn.
    EXPECT_EQ(second.heard, 1);
    EXPECT_EQ(third.heard, 0);
    EXPECT_EQ(doomed.heard, 0);
    EXPECT_EQ(last.heard, 1);
    // Destroy waits for the end of the step, so the raiser outlives its own event and is gone only
    // after Step.
    const Ref<Hearer> life(raiser);
    EXPECT_TRUE(life);
    world.Step(0.001);
    EXPECT_FALSE(life);
}

}  // namespace
}  // namespace engine
