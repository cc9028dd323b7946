#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/jobs/append_list.h"
#include "engine/jobs/background_thread.h"
#include "engine/jobs/job.h"
#include "engine/jobs/main_thread_queue.h"
#include "engine/jobs/parallel_for.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <limits>
#include <numeric>
#include <thread>

namespace engine {
namespace {

std::vector<float> Simulate(int workers) {
    const WorkerLimit limit(workers);
    std::vector<float> results(10'007);
    ParallelFor(static_cast<std::int64_t>(results.size()), 64, [&](std::int32_t begin, std::int32_t end) {
        for (std::int32_t i = begin; i < end; ++i) {
            Random random(static_cast<std::uint64_t>(i));
            float sum = 0;
            for (int step = 0; step < 50; ++step) sum = sum * 0.7f + random.Range(-1.0f, 1.0f) / 3;
            results[static_cast<std::size_t>(i)] = sum;
        }
    });
    return results;
}

TEST(ParallelFor, GivesTheSameBytesWithOneAndEightWorkers) {
    const std::vector<float> one = Simulate(1), eight = Simulate(8);
    EXPECT_EQ(std::memcmp(one.data(), eight.data(), one.size() * sizeof(float)), 0);
}

TEST(ParallelFor, ThrowsTheLowestFailureAfterAllPiecesEnded) {
    for (const int workers : {1, 8}) {
        const WorkerLimit limit(workers);
        std::atomic<int> done = 0;
        try {
            ParallelFor(1000, 10, [&](std::int32_t begin, std::int32_t end) {
                if (begin == 500 || begin == 900) ThrowInvalidOperation(std::to_string(begin));
                done += end - begin;
            });
            FAIL();
        } catch (const Error& error) {
            EXPECT_EQ(error.Message(), "500");
        }
        EXPECT_EQ(done, 980);
    }
}

TEST(ParallelFor, NestedLoopsRunSeriallyAndOddCountsAreCovered) {
    const WorkerLimit limit(8);
    std::atomic<int> strays = 0, calls = 0;
    ParallelFor(100, 1, [&](std::int32_t, std::int32_t) {
        const auto outer = std::this_thread::get_id();
        ParallelFor(10, 1,
                    [&](std::int32_t, std::int32_t) { strays += std::this_thread::get_id() != outer; });
    });
    EXPECT_EQ(strays, 0);
    for (const int count : {0, 1, 63, 64, 65}) {
        calls = 0;
        ParallelFor(count, 64, [&](std::int32_t begin, std::int32_t end) { calls += end - begin; });
        EXPECT_EQ(calls, count);
    }
}

TEST(ParallelFor, JobsKeepTheSmallestNumbers) {
    const auto check = [] {
        const volatile float smallest = std::numeric_limits<float>::denorm_min();
        return Approximately(0, 0) && smallest * 2 != 0;
    };
    EXPECT_TRUE(check());
    const WorkerLimit limit(8);
    std::atomic<int> wrong = 0;
    ParallelFor(1000, 1, [&](std::int32_t, std::int32_t) { wrong += !check(); });
    EXPECT_EQ(wrong, 0);
}

TEST(Job, BeginsAfterThoseItNeeds) {
    for (int round = 0; round < 300; ++round) {
        std::vector<int> values(1000);
        std::int64_t sum = 0;
        const JobHandle fill = StartParallelFor(1000, 64, [&](std::int32_t begin, std::int32_t end) {
            std::iota(values.begin() + begin, values.begin() + end, begin);
        });
        const JobHandle twice = StartParallelFor(1000, 64,
                                                 [&](std::int32_t begin, std::int32_t end) {
                                                     for (std::int32_t i = begin; i < end; ++i)
                                                         values[static_cast<std::size_t>(i)] *= 2;
                                                 },
                                                 {fill});
        const JobHandle add = StartJob(
            [&] { sum = std::accumulate(values.begin(), values.end(), std::int64_t{0}); }, {fill, twice});
        add.Wait();
        ASSERT_EQ(sum, 999'000);
        ASSERT_TRUE(fill.IsDone() && twice.IsDone());
    }
}

TEST(Job, AFailureReachesAllThatWaitForIt) {
    bool ran = false;
    const JobHandle broken = StartJob([] { ThrowArgument("broken"); });
    const JobHandle next = StartJob([&] { ran = true; }, {JobHandle(), broken});
    EXPECT_THROW(WaitForAll({next, broken}), Error);
    EXPECT_THROW(next.Wait(), Error);
    EXPECT_FALSE(ran);
}

TEST(AppendList, TakesWhatFitsFromManyJobs) {
    AppendList<int> list;
    list.Reset(500);
    const WorkerLimit limit(8);
    ParallelFor(1000, 8, [&](std::int32_t begin, std::int32_t end) {
        for (std::int32_t i = begin; i < end; ++i)
            if (i % 2 == 0) list.TryAppend(i);
    });
    std::ranges::sort(list.Items());
    ASSERT_EQ(list.Items().size(), 500u);
    for (std::size_t i = 0; i < 500; ++i) ASSERT_EQ(list.Items()[i], static_cast<int>(i) * 2);
    EXPECT_FALSE(list.TryAppend(1));
    EXPECT_EQ(list.Items().size(), 500u);
}

TEST(MainThreadQueue, RunsInOrderAndLeavesNewWorkForTheNextFrame) {
    LogCapture capture;
    std::string order;
    std::thread([&] {
        RunOnMainThread([&] {
            order += "a";
            RunOnMainThread([&] { order += "c"; });
        });
        RunOnMainThread([] { ThrowArgument("broken"); });
        RunOnMainThread([&] { order += "b"; });
    }).join();
    PumpMainThreadQueue();
    EXPECT_EQ(order, "ab");
    PumpMainThreadQueue();
    EXPECT_EQ(order, "abc");
    EXPECT_EQ(capture.Count(LogType::Exception), 1);
}

TEST(BackgroundThread, JoinGivesUpInTimeAndTheThreadRunsOn) {
    using namespace std::chrono_literals;
    const ManualResetEvent go;
    const BackgroundThread thread("worker with a long name", [go] { go.Wait(); });
    EXPECT_FALSE(thread.Join(1ms));
    EXPECT_TRUE(thread.IsRunning());
    go.Set();
    EXPECT_TRUE(thread.Join(60s));
}

}  // namespace
}  // namespace engine
