// Routines: what they wait for, and how they end.

#include "engine/base/log.h"
#include "engine/scene/test_probe.h"

namespace engine {
namespace {

using RoutineTest = LifecycleTest;

Routine StopAllThenStartAnother(Component* host, std::string* log) {
    Guard guard{log};
    co_await NextFrame();
    host->StopRoutines();
    host->StartRoutine(CountFrames(log, "n"));
    *log += "after ";
    co_await NextFrame();
    *log += "never ";
}

TEST_F(RoutineTest, ARoutineMayStopAllOfItsHostAndStartItsSuccessor) {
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

TEST_F(RoutineTest, DeactivatingTheHostEndsItsRoutinesDisablingTheComponentDoesNot) {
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

TEST_F(RoutineTest, ANestedRoutinesFailureReachesTheOuterOneInTheSameStep) {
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

TEST_F(RoutineTest, AtTimeScaleZeroFramesGoOnButScaledTimeStands) {
    Hearer& host = world.Create("host").Add<Hearer>();
    Add("a");
    world.Clock().SetTimeScale(0);
    world.Step(kFrame);
    Take();
    host.StartRoutine(WaitAt(&log, true));
    host.StartRoutine(WaitAt(&log, false));
    const RoutineHandle frames = host.StartRoutine(CountFrames(&log, "n"));
    for (int i = 0; i < 3; ++i) world.Step(kFrame);
    EXPECT_EQ(Take(), "n0 au real n1 al au n2 al au n3 al ");
    RoutineHandle(frames).Stop();
    Take();
    world.Clock().SetTimeScale(1);
    world.Step(kFrame);
    EXPECT_EQ(Take(), "af au scaled al ");
}

struct Playback {
    int* left;
    bool KeepWaiting() const { return *left > 0; }
};

Routine WaitInManyWays(std::string* log, int* left) {
    Guard guard{log};
    const Playback playback{left};
    co_await playback;
    *log += "played ";
    bool isFine = true;
    try {
        co_await Until([]() -> bool { throw Error(ErrorKind::Format, "broken question"); });
    } catch (const Error& error) {
        isFine = false;
        *log += error.Message() + " ";
    }
    while (!isFine) co_await NextFrame();
}

TEST_F(RoutineTest, RoutinesWaitForWhatAsksThemToAndHearOfBrokenConditions) {
    int left = 1;
    Hearer& host = world.Create("host").Add<Hearer>();
    host.StartRoutine(WaitInManyWays(&log, &left));
    world.Step(0.001);
    EXPECT_EQ(Take(), "");
    left = 0;
    world.Step(0.001);
    world.Step(0.001);
    EXPECT_EQ(Take(), "played broken question ");
}

Routine Outer(std::string* log) {
    Guard guard{log};
    co_await CountFrames(log, "inner");
}

TEST_F(RoutineTest, ARoutineStoppedWhileANestedOneRunsTakesItAlong) {
    Hearer& host = world.Create("host").Add<Hearer>();
    RoutineHandle handle = host.StartRoutine(Outer(&log));
    world.Step(0.001);
    handle.Stop();
    handle.Stop();
    EXPECT_EQ(Take(), "inner0 inner1 ~ ~ ");
    world.Step(0.001);
    EXPECT_EQ(Take(), "");
}

Routine EndHost(World* world, Component* host, std::string* log) {
    Guard guard{log};
    co_await NextFrame();
    world->DestroyNow(host->Object());
    *log += "still ";
    co_await NextFrame();
    *log += "never ";
}

TEST_F(RoutineTest, ARoutineMayDestroyItsHost) {
    Hearer& host = world.Create("host").Add<Hearer>();
    const Ref<Hearer> life(host);
    host.StartRoutine(EndHost(&world, &host, &log));
    world.Step(0.001);
    EXPECT_EQ(Take(), "still ~ ");
    EXPECT_FALSE(life);
    world.Step(0.001);
    EXPECT_EQ(Take(), "");
}

TEST_F(RoutineTest, NoRoutineBeginsInADestroyedHook) {
    LogCapture capture;
    Probe& probe =
        Add("a", nullptr, {{"X", [&](Probe& self) { self.StartRoutine(CountFrames(&log, "zombie")); }}});
    Take();
    world.DestroyNow(probe);
    world.Step(0.001);
    EXPECT_EQ(Take(), "aD aX ");
    EXPECT_EQ(capture.Count(LogType::Exception), 1);
}

}  // namespace
}  // namespace engine
