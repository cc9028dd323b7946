/*
 * Runs work once its predecessors are done, on a TBB worker or on a thread that waits for it.
 * StartJob enters the job as a follower of its unfinished predecessors, and each of them releases
 * it on finishing; the last release starts it. Wait may claim a job sooner, and then runs or
 * awaits the predecessors first. Handles, followers and queued tasks share the state, so it
 * outlives the caller's handle.
 */
#include "engine/jobs/job.h"

#include "engine/jobs/job_scope.h"
#include "engine/jobs/parallel_for.h"

#include <tbb/task_arena.h>

#include <atomic>
#include <condition_variable>
#include <exception>
#include <mutex>

namespace engine {

struct JobHandle::State : std::enable_shared_from_this<JobHandle::State> {
    std::function<void()> work;
    std::vector<JobHandle> after;
    std::atomic<bool> isClaimed = false;
    std::atomic<int> waitingFor = 1;  // one for StartJob itself, which is still handing them out

    std::mutex mutex;
    std::condition_variable finished;
    bool isDone = false;
    std::exception_ptr failure;
    std::vector<std::shared_ptr<State>> followers;

    // Whoever comes first, a worker or somebody who waits, runs the work.
    void RunIfUnclaimed() {
        if (isClaimed.exchange(true)) return;
        std::exception_ptr thrown;
        try {
            // Needed when a waiting thread claims the job before its predecessors ended. If one of
            // them failed, Wait throws here, so the work is skipped and the failure becomes this
            // job's own.
            for (const JobHandle& job : after) job.Wait();
            const JobScope inside;
            work();
        } catch (...) {
            thrown = std::current_exception();
        }
        work = nullptr;  // what it holds may be large
        after.clear();
        Finish(std::move(thrown));
    }

    void Finish(std::exception_ptr thrown) {
        std::vector<std::shared_ptr<State>> next;
        {
            const std::lock_guard lock(mutex);
            failure = std::move(thrown);
            // Set under the same lock that AddFollower takes: a follower is either in the list
            // taken here or is told that the job is done, never lost between the two.
            isDone = true;
            next.swap(followers);
        }
        finished.notify_all();
        for (const auto& follower : next) follower->Release();
    }

    // False when this is done already.
    bool AddFollower(const std::shared_ptr<State>& follower) {
        const std::lock_guard lock(mutex);
        if (!isDone) followers.push_back(follower);
        return !isDone;
    }

    void Release() {
        if (--waitingFor > 0) return;
        // With one worker the job runs right here, inside StartJob or on the thread that finished
        // the last predecessor.
        if (WorkerCount() == 1) return RunIfUnclaimed();
        static tbb::task_arena arena;
        arena.enqueue([self = shared_from_this()] { self->RunIfUnclaimed(); });
    }
};

bool JobHandle::IsDone() const {
    if (!state_) return true;
    const std::lock_guard lock(state_->mutex);
    return state_->isDone;
}

void JobHandle::Wait() const {
    if (!state_) return;
    state_->RunIfUnclaimed();
    std::unique_lock lock(state_->mutex);
    state_->finished.wait(lock, [&] { return state_->isDone; });
    if (state_->failure) std::rethrow_exception(state_->failure);
}

JobHandle StartJob(std::function<void()> work, std::vector<JobHandle> after) {
    JobHandle job;
    job.state_ = std::make_shared<JobHandle::State>();
    job.state_->work = std::move(work);
    // Its own list: the work may begin, and drop the other, as soon as the last of them ends.
    job.state_->after = after;
    for (const JobHandle& earlier : after) {
        if (!earlier.state_) continue;
        // Counted before it is added, since the predecessor may finish and release at once. With
        // two unfinished ones the count goes 1, 2, 3, and the third release starts the job.
        ++job.state_->waitingFor;
        if (!earlier.state_->AddFollower(job.state_)) --job.state_->waitingFor;
    }
    job.state_->Release();
    return job;
}

JobHandle StartParallelFor(std::int64_t count, std::int32_t batch,
                           std::function<void(std::int32_t begin, std::int32_t end)> range,
                           std::vector<JobHandle> after) {
    return StartJob(
        [count, batch, range = std::move(range)] {
            const JobScope outside(false);  // the loop itself may spread out
            ParallelFor(count, batch, range);
        },
        std::move(after));
}

void WaitForAll(const std::vector<JobHandle>& jobs) {
    std::exception_ptr first;
    for (const JobHandle& job : jobs) {
        try {
            job.Wait();
        } catch (...) {
            // Goes on waiting after a failure, so none of the jobs is still running when this
            // throws.
            if (!first) first = std::current_exception();
        }
    }
    if (first) std::rethrow_exception(first);
}

}  // namespace engine
