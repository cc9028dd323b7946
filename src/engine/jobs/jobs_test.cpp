/*
 * Tests parallel loops and background threads. A WorkerLimit fixes the number of workers for loops
 * started by the test's thread while it lives, so the same loop can run with one and with eight.
 * ParallelFor returns only after its pieces have ended, so results are read afterwards without a
 * lock.
 */
#include "engine/base/error.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/jobs/background_thread.h"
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
            // Seeded by the index and stored by the index, so no result depends on which worker
            // ran it. The last of the 157 pieces has only 10,007 − 156 · 64 = 23 items.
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
                // Two pieces of 10 items throw before they are counted, and the others still run:
                // 1000 − 20 = 980.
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
    // Around the batch size: 0 makes no piece, 64 a single one, and 65 makes one of 64 and one of
    // 1.
    for (const int count : {0, 1, 63, 64, 65}) {
        calls = 0;
        ParallelFor(count, 64, [&](std::int32_t begin, std::int32_t end) { calls += end - begin; });
        EXPECT_EQ(calls, count);
    }
}

TEST(ParallelFor, JobsKeepTheSmallestNumbers) {
    const auto check = [] {
        // Volatile keeps the product from being worked out at compile time; it is 0 on a thread
        // that flushes denormal numbers to zero.
        const volatile float smallest = std::numeric_limits<float>::denorm_min();
        return Approximately(0, 0) && smallest * 2 != 0;
    };
    EXPECT_TRUE(check());
    const WorkerLimit limit(8);
    std::atomic<int> wrong = 0;
    ParallelFor(1000, 1, [&](std::int32_t, std::int32_t) { wrong += !check(); });
    EXPECT_EQ(wrong, 0);
}

TEST(BackgroundThread, JoinGivesUpInTimeAndTheThreadRunsOn) {
    using namespace std::chrono_literals;
    const ManualResetEvent go;
    // The lambda's copy of the gate shares its state, so Set below reaches it. The system gets the
    // name cut to "worker with a l".
    const BackgroundThread thread("worker with a long name", [go] { go.Wait(); });
    // Certain to time out, as the work can't end before go is set.
    EXPECT_FALSE(thread.Join(1ms));
    EXPECT_TRUE(thread.IsRunning());
    go.Set();
    EXPECT_TRUE(thread.Join(60s));
}

}  // namespace
}  // namespace engine
