/*
 * Drives tweens and sequences through a real World by stepping its frames by hand, and checks both
 * the values they write and the order in which their callbacks run. Callbacks append words to one
 * log string of the fixture; Take hands the log over and empties it, so each check sees just what
 * happened since the last one. A frame lasts 0.1 seconds unless a test passes another length, and
 * frame counts are chosen against the tween lengths. Checks without a frame before them pin down
 * what must happen at once, inside the call itself.
 */
#include "engine/tween/tween.h"

#include "engine/base/enumerators.h"
#include "engine/base/log.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

class Host : public Component {};

struct TweenTest : ::testing::Test {
    std::string log;
    World world;
    void Run(int frames, double seconds = 0.1) {
        for (int i = 0; i < frames; ++i) world.Step(seconds);
    }
    std::string Take() { return std::exchange(log, {}); }
    // The callback holds the fixture by pointer and the word by copy, so it may outlive the
    // temporary string but not the test.
    std::function<void()> Say(std::string what) {
        return [this, what] { log += what + " "; };
    }
};

Tween SlideTo(Transform& transform, float x, double seconds) {
    const auto set = [&transform](float to) {
        // Y is read anew on each write, so a slide in x does not undo a y tween that runs beside
        // it on the same transform.
        transform.SetLocalPosition({to, transform.LocalPosition().y, 0});
    };
    return TweenValue<float>([&transform] { return transform.LocalPosition().x; }, set, x, seconds)
        .SetTarget(transform);
}

TEST_F(TweenTest, StartsFromTheValueAtItsBeginningAndEndsExactly) {
    SceneObject& object = world.Create("o");
    Tween tween = MoveTo(object.Transform(), {0.3f, 7, 0}, 0.5).SetDelay(0.1).OnComplete(Say("done"));
    // The position changes after the tween was made but before its first frame. The tween must
    // start from (1, 1), so the start value cannot be read on creation.
    object.Transform().SetPosition({1, 1});
    Run(1);
    EXPECT_EQ(object.Transform().Position(), (Vector3{1, 1}));
    // Delay and length make 0.6 seconds, six frames. After five it is still on its way, and the
    // sixth must land exactly on the target and not merely close to it.
    Run(4);
    EXPECT_LT(object.Transform().Position().y, 7);
    EXPECT_EQ(Take(), "");
    Run(1);
    EXPECT_EQ(object.Transform().Position(), (Vector3{0.3f, 7, 0}));
    EXPECT_EQ(Take(), "done ");
    EXPECT_FALSE(tween.IsActive());
}

TEST_F(TweenTest, ADelayedCallWithoutLengthRunsInTheNextFrameAndOnlyTheLastOne) {
    Tween last;
    for (int i = 0; i < 3; ++i) {
        // In the first round the handle is still empty, so Kill must accept that. Later rounds
        // kill the call before a frame could run it, which leaves only "2".
        last.Kill();
        last = DelayedCall(0, Say(std::to_string(i)));
    }
    EXPECT_EQ(Take(), "");
    Run(1);
    EXPECT_EQ(Take(), "2 ");
    Run(2);
    EXPECT_EQ(Take(), "");
}

// The tween is taken by value, so the coroutine keeps its own handle while suspended. The log is a
// plain pointer and must outlive the routine.
Routine WaitFor(Tween tween, std::string* log) {
    co_await tween;
    *log += "resumed ";
}

TEST_F(TweenTest, ADeadTargetEndsTheTweenAsKilled) {
    Host& host = world.Create("host").Add<Host>();
    SceneObject& target = world.Create("target");
    Tween tween = MoveTo(target.Transform(), {5, 5}, 1).OnKill(Say("killed")).OnComplete(Say("completed"));
    host.StartRoutine(WaitFor(tween, &log));
    Run(2);
    world.DestroyNow(target);
    Run(3);
    // Death of the target counts as a kill and not as completion, and a routine that waits for the
    // tween is still resumed.
    EXPECT_EQ(Take(), "killed resumed ");

    Tween paused = Progress(1, [](float) {}).SetReusable().OnKill(Say("killed")).OnComplete(Say("completed"));
    Run(3);
    paused.Pause();
    host.StartRoutine(WaitFor(paused, &log));
    // Three frames before the pause and nine after it make 1.2 seconds, more than the length of 1,
    // so an empty log shows that the pause holds.
    Run(9);
    EXPECT_EQ(Take(), "");
    KillAllTweens();
    // The second call must find nothing left to end: "killed" may appear once only.
    KillAllTweens();
    Run(2);
    EXPECT_EQ(Take(), "killed resumed ");
    EXPECT_EQ(CountTweens(), 0);
}

TEST_F(TweenTest, ASequenceRunsEveryPartThatALongFramePasses) {
    SceneObject& object = world.Create("o");
    Transform& t = object.Transform();
    Sequence sequence;
    // Times in the sequence: a at 0, slide from 0 to 0.1, y move from 0 to 0.05, gap to 0.15, b at
    // 0.15, second slide to 0.25, and c put in at 0.02.
    sequence.AppendCall(Say("a"))
        .Append(SlideTo(t, 1, 0.1).OnComplete(Say("x")))
        .Join(LocalMoveYTo(t, 2, 0.05))
        .AppendInterval(0.05)
        .AppendCall(Say("b"))
        .Append(SlideTo(t, 5, 0.1))
        .InsertCall(0.02, Say("c"));
    sequence.OnComplete(Say("end"));
    EXPECT_NEAR(sequence.Duration(), 0.25, 1e-9);
    // One frame of 0.3 passes the whole sequence. Callbacks must come in order of their times, so
    // c runs before x although it was added last.
    Run(1, 0.3);
    EXPECT_EQ(Take(), "a c x b end ");
    EXPECT_EQ(t.LocalPosition(), (Vector3{5, 2}));
}

TEST_F(TweenTest, ASequenceRunsEachPartOncePerRound) {
    SceneObject& object = world.Create("o");
    Transform& t = object.Transform();
    Sequence sequence;
    // Beginning and end fall exactly between two frames.
    sequence.AppendInterval(0.125)
        .Append(DelayedCall(0, Say("call")))
        .Append(SlideTo(t, 1, 0.125).SetEase(Ease::Linear).OnComplete(Say("x")))
        .Append(LocalMoveYTo(t, 1, 0.125).SetEase(Ease::Linear).OnComplete(Say("y")));
    sequence.SetLoops(2).OnStep(Say("step")).OnComplete(Say("end"));
    // Six frames of 0.0625 make 0.375, exactly one round, and these numbers are exact in binary.
    // The call without length sits at 0.125, on a frame border, and must run neither twice nor not
    // at all. At the border the end of the round still shows.
    for (int i = 0; i < 6; ++i) Run(1, 0.0625);
    EXPECT_EQ(Take(), "call x y step ");
    EXPECT_EQ(t.LocalPosition(), (Vector3{1, 1}));
    Run(1, 0.0625);
    EXPECT_EQ(t.LocalPosition(), (Vector3{0, 0})) << "a new round begins where the first began";
    // A single long frame finishes the second round. The parts must run again, in the same order
    // and once each.
    Run(1, 1);
    EXPECT_EQ(Take(), "call x y step end ");
    EXPECT_EQ(t.LocalPosition(), (Vector3{1, 1}));
    EXPECT_EQ(CountTweens(), 0);
}

TEST_F(TweenTest, ASequenceGoesBackTheWayItCame) {
    SceneObject& object = world.Create("o");
    Transform& t = object.Transform();
    Sequence sequence;
    sequence.Append(SlideTo(t, 4, 0.5).SetEase(Ease::Linear))
        .Append(SlideTo(t, 8, 0.5).SetEase(Ease::Linear));
    sequence.SetLoops(2, LoopKind::BackAndForth);
    // The first four frames go up through both slides, the last four come down. At 1.25 seconds
    // the way back stands at 0.75 of the round, halfway between 4 and 8, which is 6.
    for (const float x : {2, 4, 6, 8, 6, 4, 2, 0}) {
        Run(1, 0.25);
        EXPECT_EQ(t.LocalPosition().x, x);
    }
    EXPECT_EQ(CountTweens(), 0);
}

TEST_F(TweenTest, ADeadTargetOrABrokenCallbackInASequenceStopsNobodyElse) {
    LogCapture capture;
    SceneObject& doomed = world.Create("doomed");
    SceneObject& other = world.Create("other");
    Sequence sequence;
    // The first slide loses its target after one frame, the call at 0.2 throws, and the last slide
    // ends at 0.4. Five frames cover all of it, and the sequence must still reach its own end.
    sequence.Append(SlideTo(doomed.Transform(), 1, 0.2).OnKill(Say("killed")).OnComplete(Say("completed")))
        .AppendCall([] { ThrowArgument("broken"); })
        .Append(SlideTo(other.Transform(), 1, 0.2).OnComplete(Say("other")));
    sequence.SetId("Show").OnComplete(Say("end"));
    Run(1);
    world.DestroyNow(doomed);
    Run(4);
    EXPECT_EQ(Take(), "killed other end ");
    ASSERT_EQ(capture.Count(LogType::Exception), 1);
    // The failure is logged under the id of the sequence, since the call in it is no tween with a
    // name of its own.
    EXPECT_NE(capture.Entries()[0].message.find("Tween 'Show': broken"), std::string::npos);

    Sequence killed;
    killed.Append(Progress(1, [](float) {}).OnKill(Say("part")));
    killed.OnKill(Say("whole"));
    Run(1);
    killed.Kill();
    // Parts hear of the kill before the sequence that holds them.
    EXPECT_EQ(Take(), "part whole ");
}

TEST_F(TweenTest, CallbacksMayEndOrRestartTheirOwnTweenOrDestroyItsTarget) {
    SceneObject& object = world.Create("o");
    Tween self;
    // The lambda takes the handle by reference, because it is assigned only after the lambda was
    // made. Once the value callback has killed the tween, neither OnUpdate nor OnStep may follow.
    self = Progress(0.5, [&](float) { self.Kill(); })
               .OnKill(Say("self"))
               .OnUpdate(Say("never"))
               .OnStep(Say("never"));
    Run(1);
    EXPECT_EQ(Take(), "self ");

    int rounds = 0;
    Tween again = Progress(0.1, [](float) {}).SetReusable();
    again.OnComplete([&] {
        // Restarting from inside its own completion must begin a fresh round and not be undone by
        // the ending that is under way. The third completion leaves it at rest.
        if (++rounds < 3) again.Restart();
    });
    Run(10);
    EXPECT_EQ(rounds, 3);
    again.Kill();

    MoveTo(object.Transform(), {1, 1}, 0.5)
        .OnStart([&] { world.DestroyNow(object); })
        .OnKill(Say("killed"))
        .OnComplete(Say("never"));
    Run(1);
    EXPECT_EQ(Take(), "killed ");
    EXPECT_EQ(CountTweens(), 0);
}

TEST_F(TweenTest, LoopsGoBackAndForthAndCallEachStep) {
    float value = 0;
    TweenValue<float>([&] { return value; }, [&](const float& v) { value = v; }, 10, 0.2)
        .SetEase(Ease::Linear)
        .SetLoops(2, LoopKind::BackAndForth)
        .OnStep(Say("step"));
    // Two frames end the first loop at 10. The third stands halfway back at 5, and the fourth ends
    // at 0, where the tween began. OnStep also counts the last loop.
    Run(2);
    EXPECT_NEAR(value, 10, 0.01f);
    Run(1);
    EXPECT_NEAR(value, 5, 0.01f);
    Run(1);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(Take(), "step step ");
    EXPECT_EQ(CountTweens(), 0);
}

TEST_F(TweenTest, CompleteAndKillByTargetAndId) {
    SceneObject& object = world.Create("o");
    Transform& t = object.Transform();
    ScaleTo(t, 2, 1).SetId("AttackScale").OnComplete(Say("first"));
    MoveTo(t, {9, 9}, 1).OnKill(Say("move"));
    // Completing jumps to the end value and runs OnComplete within the call, with no frame in
    // between. The move on the same transform has no such id and goes on.
    EXPECT_EQ(CompleteTweens(t, "AttackScale"), 1);
    EXPECT_EQ(Take(), "first ");
    EXPECT_EQ(t.LocalScale(), (Vector3{2, 2, 2}));
    SceneObject& parent = world.Create("p");
    object.SetParent(&parent);
    // The object came under the parent only after the tween was made, so the tree counts as it
    // stands at this call. The scale tween has already ended, which leaves one.
    EXPECT_EQ(KillTweensBelow(parent), 1);
    EXPECT_EQ(Take(), "move ");
}

TEST_F(TweenTest, ALinkedTweenEndsInsideTheDeactivation) {
    SceneObject& object = world.Create("o");
    // With the flag, deactivation ends the tween; without it, only destruction does. Both are
    // expected at once, without a frame.
    Progress(1, [](float) {}).LinkTo(object, true).OnKill(Say("off"));
    Progress(1, [](float) {}).LinkTo(object).OnKill(Say("gone"));
    object.SetActive(false);
    object.SetActive(true);
    EXPECT_EQ(Take(), "off ");
    world.DestroyNow(object);
    EXPECT_EQ(Take(), "gone ");

    // No hook of an object that was never active runs, yet its end is noticed.
    SceneObject& asleep = world.Create("asleep");
    asleep.SetActive(false);
    Progress(1, [](float) {}).LinkTo(asleep).OnKill(Say("gone"));
    world.DestroyNow(asleep);
    // Here a frame is needed, unlike above.
    Run(1);
    EXPECT_EQ(Take(), "gone ");
}

TEST_F(TweenTest, TimeScaleZeroStopsScaledTweensOnly) {
    world.Clock().SetTimeScale(0);
    Run(1);
    DelayedCall(0.01, Say("scaled"));
    DelayedCall(0.01, Say("real")).SetUnscaled();
    DelayedCall(0.01, Say("fixed")).SetClock(TweenClock::Fixed);
    Run(3);
    EXPECT_EQ(Take(), "real ");
    world.Clock().SetTimeScale(1);
    Run(1);
    // One frame at normal speed finishes both, the one on the fixed clock first, although it was
    // made last.
    EXPECT_EQ(Take(), "fixed scaled ");
}

TEST_F(TweenTest, PunchAndShakeEndWhereTheyBegan) {
    SceneObject& object = world.Create("o");
    Transform& t = object.Transform();
    t.SetPosition({0.1f, 0.2f});
    ShakePosition(t, {1, 1}, 0.3);
    PunchScale(t, {0.3f, 0.3f}, 0.3);
    Run(1);
    EXPECT_NE(t.LocalScale(), (Vector3{1, 1, 1}));
    Run(3);
    // Compared exactly: the offset must be gone at the end, with no rounding rest left in values
    // such as 0.1.
    EXPECT_EQ(t.Position(), (Vector3{0.1f, 0.2f}));
    EXPECT_EQ(t.LocalScale(), (Vector3{1, 1, 1}));
}

TEST_F(TweenTest, AReusableTweenRestarts) {
    Tween tween = Progress(0.1, [](float) {}).SetReusable().OnComplete(Say("end"));
    Run(2);
    tween.Restart();
    Run(2);
    EXPECT_EQ(Take(), "end end ");
    tween.Kill();
    EXPECT_FALSE(tween.IsActive());
}

TEST_F(TweenTest, AReusableTweenTakesNewValuesAndAnotherTarget) {
    float value = 0;
    SceneObject &first = world.Create("first"), &second = world.Create("second");
    Tween flight = TweenValue<float>([&] { return value; }, [&](const float& v) { value = v; }, 1, 0.1)
                       .SetReusable()
                       .SetTarget(first)
                       .OnKill(Say("killed"));
    Run(2);
    EXPECT_EQ(value, 1);
    // Without this, the death of the first object would kill the tween, as the end of this test
    // shows for the second one.
    flight.ClearTarget();
    world.DestroyNow(first);
    flight.ChangeValues(5.0f, 9.0f, 0.2).SetTarget(second).SetEase(Ease::Linear).Restart();
    // Restart shows the new start value at once, before any frame.
    EXPECT_EQ(value, 5);
    Run(1);
    EXPECT_NEAR(value, 7, 1e-5f);
    // A quarter of 0.2 seconds on a straight line from 5 to 9 gives 6.
    flight.Seek(0.05);
    EXPECT_NEAR(value, 6, 1e-5f);
    // The tween moves a float, so values of another type are refused with an error.
    EXPECT_THROW(flight.ChangeValues(Vector3{}, Vector3{}, 1), Error);
    EXPECT_EQ(Take(), "");
    world.DestroyNow(second);
    Run(2);
    EXPECT_EQ(Take(), "killed ");
}

TEST_F(TweenTest, DelayedCallsOfAComponentAreCancelledByName) {
    Host& host = world.Create("host").Add<Host>();
    DelayedCall(host, "Begin", 0.2, Say("begin"));
    DelayedCall(host, "Advance", 0.2, Say("advance")).OnComplete(Say("too"));
    // Only the call of that name is cancelled, and the second attempt finds none.
    EXPECT_EQ(KillTweens(host, "Begin"), 1);
    EXPECT_EQ(KillTweens(host, "Begin"), 0);
    Run(3);
    EXPECT_EQ(Take(), "advance too ");
    DelayedCall(host, "Begin", 0.2, Say("begin"));
    world.DestroyNow(host);
    Run(3);
    EXPECT_EQ(Take(), "");
}

TEST_F(TweenTest, EasesBeginAndEndExactly) {
    for (const Ease ease : kEvery<Ease>) {
        EXPECT_EQ(Evaluate(ease, 0), 0);
        EXPECT_EQ(Evaluate(ease, 1), 1);
        // Close to both ends the curve must be close to its end value too, so an ease that is
        // exact at 0 and 1 but jumps there would fail.
        EXPECT_NEAR(Evaluate(ease, 0.0001f), 0, 0.01f) << static_cast<int>(ease);
        EXPECT_NEAR(Evaluate(ease, 0.9999f), 1, 0.01f) << static_cast<int>(ease);
    }
    // 1 - (1 - 0.5)² = 0.75.
    EXPECT_NEAR(Evaluate(Ease::OutQuad, 0.5f), 0.75f, 1e-6f);
}

}  // namespace
}  // namespace engine
