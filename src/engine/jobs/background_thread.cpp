/*
 * Builds a gate from a mutex, a condition variable and a flag in shared state, and a detached
 * thread that opens such a gate as its last step. Join is therefore a timed wait at the gate,
 * which can give up while the work goes on. The thread holds its own name, work and copy of the
 * gate, so it needs nothing from the BackgroundThread object.
 */
#include "engine/jobs/background_thread.h"

#include "engine/base/log.h"

#include <pthread.h>

#include <condition_variable>
#include <mutex>
#include <thread>

namespace engine {

struct ManualResetEvent::State {
    std::mutex mutex;
    std::condition_variable changed;
    bool isSet = false;
};

ManualResetEvent::ManualResetEvent(bool isSet) : state_(std::make_shared<State>()) {
    state_->isSet = isSet;
}

void ManualResetEvent::Set() const {
    const std::lock_guard lock(state_->mutex);
    state_->isSet = true;
    state_->changed.notify_all();
}
void ManualResetEvent::Reset() const {
    const std::lock_guard lock(state_->mutex);
    state_->isSet = false;
}
bool ManualResetEvent::IsSet() const {
    const std::lock_guard lock(state_->mutex);
    return state_->isSet;
}
void ManualResetEvent::Wait() const {
    std::unique_lock lock(state_->mutex);
    // The flag is tested before sleeping and after each wake-up, so an earlier Set isn't missed
    // and a spurious wake-up doesn't pass.
    state_->changed.wait(lock, [&] { return state_->isSet; });
}
bool ManualResetEvent::Wait(std::chrono::milliseconds most) const {
    std::unique_lock lock(state_->mutex);
    return state_->changed.wait_for(lock, most, [&] { return state_->isSet; });
}

BackgroundThread::BackgroundThread(std::string name, std::function<void()> work) {
    std::thread([name = std::move(name), work = std::move(work), ended = ended_]() mutable {
        // The system takes 15 characters.
        pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
        try {
            work();
        } catch (...) {
            LogException(std::current_exception(), name);
        }
        work = nullptr;  // whoever joins may rely on what it held being free
        ended.Set();
    }).detach();
}

}  // namespace engine
