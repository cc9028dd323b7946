/*
 * Hands work from any thread to the main thread through one locked list, which PumpMainThreadQueue
 * empties and runs in the order it was added.
 */
#include "engine/jobs/main_thread_queue.h"

#include "engine/base/log.h"

#include <mutex>
#include <vector>

namespace engine {
namespace {

struct Queue {
    std::mutex mutex;
    std::vector<std::function<void()>> waiting;
};

// Never destroyed: background threads may still add to it while the process ends.
Queue& TheQueue() {
    static Queue& queue = *new Queue;
    return queue;
}

}  // namespace

void RunOnMainThread(std::function<void()> work) {
    const std::lock_guard lock(TheQueue().mutex);
    TheQueue().waiting.push_back(std::move(work));
}

void PumpMainThreadQueue() {
    std::vector<std::function<void()>> ready;
    {
        const std::lock_guard lock(TheQueue().mutex);
        // Taking the whole list lets the work run without the lock, so it may call RunOnMainThread
        // itself without a deadlock.
        ready.swap(TheQueue().waiting);
    }
    for (auto& work : ready) {
        try {
            work();
        } catch (...) {
            LogException(std::current_exception(), "RunOnMainThread");
        }
    }
}

}  // namespace engine
