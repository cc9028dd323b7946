/*
 * Tests the scheduler with a fixture that is its own receiver: each callback appends the effect's
 * index to a list, then runs the test's reaction if one is set. The fixture's Tick empties that
 * list, ticks, validates the structure and returns what ran, so a test compares plain lists of
 * names. The last test checks a long random run against a sorted set that follows the same order.
 */
#include "combat/ability_system/scheduling/effect_scheduler.h"

#include "engine/base/random.h"

#include <gtest/gtest.h>

#include <functional>
#include <set>

namespace game {
namespace {

struct Scheduler : testing::Test, IGameplayEffectScheduleReceiver {
    void ProcessScheduledEffect(EntityHandle, EffectHandle effect, double) override {
        ran.push_back(effect.index);
        if (react) react(effect.index);
    }
    SchedulerHandle At(double dueTime, int name) { return scheduler.Schedule({}, {name, 1}, dueTime); }
    std::vector<int> Tick(double now) {
        ran.clear();
        scheduler.Tick(now);
        scheduler.Validate();
        return ran;
    }

    // The constructor raises the capacity of 0 to 8; the budget of 100 is the limit that the
    // random test's model repeats.
    GameplayEffectScheduler scheduler{*this, 0, 100};
    std::vector<int> ran;
    std::function<void(int)> react;
};

using Names = std::vector<int>;

TEST_F(Scheduler, RunsByTimeThenByOrderOfSchedulingOrMoving) {
    const SchedulerHandle first = At(2, 1);
    At(2, 2);
    At(1, 3);
    // Same time but a new sequence, so name 1 now runs after name 2.
    EXPECT_TRUE(scheduler.Update(first, 2));
    EXPECT_EQ(Tick(2), (Names{3, 2, 1}));
    EXPECT_FALSE(scheduler.Update(first, 5));
    // Slots are reused last released first, so this takes the slot that first had, now with
    // generation 2.
    At(9, 4);
    EXPECT_FALSE(scheduler.Remove(first)) << "the slot is used again, the handle is not";
    EXPECT_EQ(scheduler.ActiveNodeCount(), 1);
}

TEST_F(Scheduler, ForgivesAMillionthOfASecond) {
    At(1, 1);
    // Now plus the tolerance is 1 - 1e-6 here, just short of the due time; in the next line it is
    // 1 + 0.5e-6, which is enough.
    EXPECT_EQ(Tick(1 - 2e-6), Names{});
    EXPECT_EQ(Tick(1 - 0.5e-6), Names{1});
}

TEST_F(Scheduler, LeavesWhatIsBeyondItsBudget) {
    for (int i = 1; i <= 5; ++i) At(i, i);
    scheduler.SetMaxCallbacksPerTick(2);
    EXPECT_EQ(Tick(10), (Names{1, 2}));
    EXPECT_EQ(scheduler.LastTickProcessedCount(), 2);
    EXPECT_TRUE(scheduler.HasDeferredCallbacks());
    EXPECT_EQ(scheduler.OldestDeferredSeconds(), 7);
    EXPECT_EQ(Tick(10), (Names{3, 4}));
    EXPECT_EQ(Tick(10), Names{5});
    EXPECT_FALSE(scheduler.HasDeferredCallbacks());
    scheduler.SetMaxCallbacksPerTick(-3);
    EXPECT_EQ(scheduler.MaxCallbacksPerTick(), 1);
}

TEST_F(Scheduler, ACallbackDecidesAboutItsOwnNode) {
    SchedulerHandle again = At(1, 1);
    SchedulerHandle gone = At(1, 2);
    double next = 1;
    react = [&](int name) {
        EXPECT_TRUE(name == 1 ? scheduler.Update(again, ++next) : scheduler.Remove(gone));
    };
    // Name 1 runs for the due times 1, 2, 3 and 4 within one tick, since each move puts it back on
    // the heap while still due; moved to 5, it waits.
    EXPECT_EQ(Tick(4), (Names{1, 2, 1, 1, 1})) << "missed periods are caught up";
    EXPECT_EQ(scheduler.ActiveNodeCount(), 1);
    react = nullptr;
    EXPECT_EQ(Tick(5), Names{1});
    EXPECT_EQ(scheduler.ActiveNodeCount(), 0) << "neither moved nor removed: released";
}

TEST_F(Scheduler, AFailureLeavesTheRestForTheNextTick) {
    for (int i = 1; i <= 3; ++i) At(i, i);
    react = [](int name) {
        if (name == 2) engine::ThrowArgument("no");
    };
    EXPECT_THROW(Tick(5), engine::Error);
    EXPECT_EQ(ran, (Names{1, 2}));
    // The exception skips EndTick, so the count keeps its initial value although one callback had
    // succeeded.
    EXPECT_EQ(scheduler.LastTickProcessedCount(), 0);
    EXPECT_EQ(scheduler.ActiveNodeCount(), 1);
    EXPECT_EQ(Tick(5), Names{3});
}

TEST_F(Scheduler, ClearingFromACallbackEndsTheTick) {
    At(1, 1);
    At(1, 2);
    // This also releases the slot of the running node, which must not be released again when the
    // callback returns.
    react = [&](int) { scheduler.Clear(); };
    EXPECT_EQ(Tick(1), Names{1});
    EXPECT_EQ(scheduler.ActiveNodeCount(), 0);
}

TEST_F(Scheduler, RandomUseMatchesASortedSet) {
    engine::Random random(3);
    std::set<std::tuple<double, int, int>> model;  // due time, order, name
    std::map<int, std::pair<SchedulerHandle, std::tuple<double, int, int>>> nodes;
    int order = 0;
    double now = 0;
    for (int step = 0; step < 20000; ++step) {
        const double due = now + random.Range(0, 50);
        const int action = random.Range(0, 10);
        if (action < 5 || nodes.empty()) {
            const auto key = std::tuple(due, ++order, step);
            model.insert(key);
            nodes[step] = {At(due, step), key};
        } else if (action < 9) {
            const auto node =
                std::next(nodes.begin(),
                          static_cast<std::ptrdiff_t>(random.Below(std::min<std::size_t>(nodes.size(), 30))));
            model.erase(node->second.second);
            if (action < 7) {
                ASSERT_TRUE(scheduler.Update(node->second.first, due));
                node->second.second = {due, ++order, node->first};
                model.insert(node->second.second);
            } else {
                ASSERT_TRUE(scheduler.Remove(node->second.first));
                nodes.erase(node);
            }
        } else {
            Names expected;
            now += 5;
            // Repeats the scheduler's rule without its tolerance, which agrees as long as no due
            // time lies within 1e-6 after now.
            while (!model.empty() && std::get<0>(*model.begin()) <= now && expected.size() < 100) {
                expected.push_back(std::get<2>(*model.begin()));
                // With no reaction set, the scheduler releases each node that ran, so its handle
                // must not be picked again.
                nodes.erase(expected.back());
                model.erase(model.begin());
            }
            ASSERT_EQ(Tick(now), expected);
        }
    }
}

}  // namespace
}  // namespace game
