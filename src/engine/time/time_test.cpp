/*
 * Drives tasks, cancellation and the frame clock by hand: each TimeService made here becomes the
 * current one, and Step moves it on by a chosen number of seconds. Coroutines run inline up to
 * their first wait and append marks to a log, so one string shows what ran and in which order. A
 * Guard adds its mark when a coroutine frame ends, by return, exception or destruction.
 */
#include "engine/base/log.h"
#include "engine/time/waits.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct Guard {
    std::string* log;
    ~Guard() { *log += "~"; }
};

Task<int> Count(int from, CancellationToken token, std::string* log) {
    Guard guard{log};
    while (from > 0) {
        co_await Delay(1, token);
        *log += std::to_string(from--);
    }
    co_return 7;
}

Task<int> Outer(CancellationToken token, std::string* log) {
    const int inner = co_await Count(2, token, log);
    *log += "o";
    co_return inner + 1;
}

TEST(Task, RunsInlineThenByTheClockAndDeliversItsResult) {
    TimeService time;
    std::string log;
    Task<int> task = Outer({}, &log);
    // The delay of 1 second is over in the fourth frame. The next one begins there, at 1.0, so the
    // fifth frame adds nothing.
    for (int frame = 0; frame < 5; ++frame) time.Step(0.25);
    EXPECT_EQ(log, "2");
    // At 2.0 the second delay ends. Count returns and its guard runs before Outer goes on, all in
    // one frame.
    for (int frame = 0; frame < 3; ++frame) time.Step(0.25);
    EXPECT_EQ(log, "21~o");
    EXPECT_EQ(task.Result(), 8);
}

TEST(Task, CancellationIsNoticedInTheNextTaskPhase) {
    TimeService time;
    std::string log;
    CancellationSource source;
    Task<int> task = Outer(source.Token(), &log);
    // A delay registers no callback: it looks at the token in the next step, and the error then
    // unwinds Count and Outer without a digit or an "o".
    source.Cancel();
    EXPECT_FALSE(task.IsCompleted());
    time.Step(0.01);
    EXPECT_EQ(task.Status(), TaskStatus::Cancelled);
    EXPECT_EQ(log, "~");
}

TEST(Task, SuspendedCoroutinesAreDestroyedWithTheirService) {
    std::string log;
    CancellationSource source;
    {
        // The log is made before the service and so outlives it: the guard writes to it while the
        // service's destructor destroys the waiting coroutine.
        TimeService time;
        std::move(Outer(source.Token(), &log)).Detach();
    }
    EXPECT_EQ(log, "~");
}

Task<> WaitBoth(CancellationToken token, std::string* log, TaskSource<int>* promise) {
    try {
        co_await Never(token);
    } catch (const Error& error) {
        *log += error.Kind() == ErrorKind::Cancelled ? "n" : "?";
    }
    // A continuation may begin a new wait on the same service.
    co_await NextFrame();
    *log += std::to_string(co_await promise->GetTask());
}

TEST(Task, NeverEndsInsideTheCancel) {
    TimeService time;
    std::string log;
    CancellationSource source;
    TaskSource<int> promise;
    Task<> never = WaitBoth(source.Token(), &log, &promise);
    // A frame changes nothing for Never. The cancel itself resumes the coroutine, so the "n" is
    // there before the next step.
    time.Step(0.1);
    source.Cancel();
    EXPECT_EQ(log, "n");
    time.Step(0.1);
    // By now the coroutine waits for the promise, and setting the result resumes it within this
    // call.
    EXPECT_TRUE(promise.TrySetResult(5));
    EXPECT_FALSE(promise.TrySetResult(6));
    EXPECT_EQ(log, "n5");
}

Task<> Fail(bool later) {
    if (later) co_await NextFrame();
    ThrowArgument("nobody listened");
}

TEST(Task, FailuresOfDroppedTasksAreLoggedAndThoseSomebodyReadAreNot) {
    TimeService time;
    LogCapture capture;
    { const Task<> dropped = Fail(true); }
    { const Task<> dropped = Fail(false); }
    const Task<> read = Fail(false);
    EXPECT_EQ(read.Status(), TaskStatus::Faulted);
    // Only the second has failed unread so far; the first still waits for its frame.
    EXPECT_EQ(capture.Count(LogType::Exception), 1);
    time.Step(0.1);
    EXPECT_EQ(capture.Count(LogType::Exception), 2);
}

Task<> Ask(std::string* log) {
    try {
        co_await Until([]() -> bool { throw Error(ErrorKind::Format, "broken question"); });
    } catch (const Error& error) {
        *log += error.Message();
    }
}

TEST(Task, ABrokenConditionReachesItsWaiter) {
    TimeService time;
    std::string log;
    const Task<> task = Ask(&log);
    time.Step(0.1);
    EXPECT_EQ(log, "broken question");
    EXPECT_TRUE(task.IsCompleted());
}

Task<> Sleep(double seconds) {
    co_await Delay(seconds);
}

TEST(Task, ADelayNeedsNoFrameMoreForDriftingSums) {
    TimeService time;
    for (int i = 0; i < 1000; ++i) {
        const Task<> task = Sleep(0.3);
        // Three frames of 0.1 may add up to a hair less than 0.3, depending on where the clock
        // stands, so many starting points are tried.
        for (int frame = 0; frame < 3; ++frame) time.Step(0.1);
        ASSERT_TRUE(task.IsCompleted()) << i;
    }
}

TEST(Cancellation, CallbacksMayWithdrawOthersAndWhatTheyHoldMayToo) {
    CancellationSource source;
    std::string log;
    CancellationRegistration second, self;
    const CancellationRegistration first = source.Token().Register([&] {
        log += "1";
        // Still empty when this callback is registered, but filled before the cancel, so it is
        // withdrawn before its turn.
        second.Dispose();
    });
    second = source.Token().Register([&] { log += "2"; });
    self = source.Token().Register([&] {
        log += "3";
        self.Dispose();
    });
    // When the outer one is withdrawn, it takes the inner one along.
    auto inner = std::make_shared<CancellationRegistration>();
    CancellationRegistration outer = source.Token().Register([inner, &log] { log += "4"; });
    *inner = source.Token().Register([&] { log += "5"; });
    inner.reset();
    // Only the outer callback still holds the inner registration, so neither "4" nor "5" is
    // logged.
    outer.Dispose();
    CancellationSource linked({source.Token()});
    const CancellationRegistration last = linked.Token().Register([&] { log += "6"; });
    source.Cancel();
    EXPECT_EQ(log, "136");
}

TEST(TimeService, TheLastMadeIsCurrentInWhateverOrderTheyEnd) {
    auto first = std::make_unique<TimeService>();
    auto second = std::make_unique<TimeService>();
    first.reset();
    EXPECT_EQ(TimeService::TryCurrent(), second.get());
    second.reset();
    EXPECT_EQ(TimeService::TryCurrent(), nullptr);
}

TEST(FrameClock, StopsScaledTimeAndFixedStepsAtScaleZero) {
    FrameClock clock;
    clock.BeginFrame(0.05);
    int steps = 0;
    while (clock.BeginFixedStep()) ++steps;
    EXPECT_EQ(steps, 2);
    clock.SetTimeScale(0);
    clock.BeginFrame(0.05);
    EXPECT_FALSE(clock.BeginFixedStep());
    EXPECT_EQ(clock.Delta(), 0);
    EXPECT_FLOAT_EQ(clock.UnscaledDelta(), 0.05f);
    clock.SetTimeScale(1);
    // A long frame is cut: 5 seconds count as a third of one.
    clock.BeginFrame(5);
    EXPECT_FLOAT_EQ(clock.Delta(), 1.0f / 3);
}

}  // namespace
}  // namespace engine
