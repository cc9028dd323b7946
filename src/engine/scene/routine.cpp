/*
 * Carries coroutines from wait to wait on behalf of components. Start moves the frame into a
 * shared run, lists it and resumes it up to its first wait; later waits come back through Resume,
 * and End unlists the run and destroys the frame. A routine awaited by another shares the outer
 * one's run, and its failure is rethrown there.
 */
#include "engine/scene/routine.h"

#include "engine/base/event.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {
namespace detail {

struct RoutineRun final : WaitResumer, std::enable_shared_from_this<RoutineRun> {
    RoutineRunner* runner = nullptr;
    Component* host = nullptr;
    // The outermost frame; null once the run has ended.
    std::coroutine_handle<Routine::promise_type> body;
    bool isRunning = false;
    bool isStopped = false;

    void Resume(std::coroutine_handle<> waiter) override;
    std::string Name() const override {
        return FunctionName(body.promise().signature) + " on " + host->Description();
    }
    void End();
};

void RoutineRun::Resume(std::coroutine_handle<> waiter) {
    // Ending takes it off the runner's list, so somebody must hold it meanwhile.
    const std::shared_ptr<RoutineRun> self = shared_from_this();
    isRunning = true;
    // This may be a nested routine's frame, while body stays the outermost one, which alone
    // decides whether the run is over.
    waiter.resume();
    isRunning = false;
    if (body.done()) {
        if (const auto failure = body.promise().failure) LogListenerFailure(failure, host->Description());
        End();
    } else if (isStopped) {
        End();
    }
}

void RoutineRun::End() {
    // A frame can't be destroyed while it executes, so the stop is only marked and Resume carries
    // it out at the next wait.
    if (isRunning) {
        isStopped = true;
        return;
    }
    // Cleared first, so a second End, perhaps from a destructor in the frame, finds nothing to
    // destroy.
    const auto frame = std::exchange(body, nullptr);
    std::erase_if(runner->runs_, [this](const auto& run) { return run.get() == this; });
    // Last: destructors in the frame may stop others.
    if (frame) frame.destroy();
}

}  // namespace detail

std::coroutine_handle<> Routine::await_suspend(std::coroutine_handle<promise_type> outer) {
    frame_.promise().run = outer.promise().run;
    frame_.promise().outer = outer;
    return frame_;
}

void Routine::await_resume() {
    if (frame_.promise().failure) std::rethrow_exception(frame_.promise().failure);
}

detail::WaitResumer* Routine::promise_type::Resumer() {
    return run;
}

bool RoutineHandle::IsRunning() const {
    const auto run = run_.lock();
    return run && run->body && !run->isStopped;
}

void RoutineHandle::Stop() {
    if (const auto run = run_.lock()) run->End();
}

RoutineRunner::~RoutineRunner() {
    while (!runs_.empty()) {
        // Taken afresh each time, as ending one run may remove others from the list.
        const auto run = runs_.back();
        run->End();
    }
}

RoutineHandle RoutineRunner::Start(Component& host, Routine routine) {
    const auto run = std::make_shared<detail::RoutineRun>();
    run->runner = this;
    run->host = &host;
    run->body = std::exchange(routine.frame_, nullptr);
    // Set before the first step, because waits ask the promise whom to resume.
    run->body.promise().run = run.get();
    runs_.push_back(run);
    host.hasRoutines_ = true;
    run->Resume(run->body);
    RoutineHandle handle;
    handle.run_ = run;
    return handle;
}

void RoutineRunner::StopAll(Component& host) {
    host.hasRoutines_ = false;
    // Ending erases from runs_, so it works on a copy, which also keeps runs alive that another's
    // destructors have already ended.
    std::vector<std::shared_ptr<detail::RoutineRun>> mine;
    std::copy_if(runs_.begin(), runs_.end(), std::back_inserter(mine),
                 [&](const auto& run) { return run->host == &host; });
    for (const auto& run : mine) run->End();
}

std::vector<std::string> RoutineRunner::Names() const {
    std::vector<std::string> names;
    for (const auto& run : runs_) names.push_back(run->Name());
    return names;
}

int RoutineRunner::Count() const {
    return static_cast<int>(runs_.size());
}

}  // namespace engine
