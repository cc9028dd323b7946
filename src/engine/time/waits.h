#pragma once

#include "engine/time/cancellation.h"
#include "engine/time/task.h"
#include "engine/time/time_service.h"

namespace engine {

namespace detail {

// Whoever owns a coroutine resumes it himself, to end it properly.
class WaitResumer {
public:
    virtual void Resume(std::coroutine_handle<> waiter) = 0;
    virtual std::string Name() const = 0;

protected:
    ~WaitResumer() = default;
};

// Base of all waits of tasks: it lies in the waiting coroutine's frame and allocates nothing.
class TaskWait : public ScheduledWait {
public:
    explicit TaskWait(CancellationToken token) : token_(std::move(token)) {}
    void RunIn(WaitPhase phase, WaitResumer* resumer) {
        phase_ = phase;
        resumer_ = resumer;
    }

    bool await_ready() const { return token_.IsCancelled(); }
    void await_suspend(std::coroutine_handle<> waiter) {
        waiter_ = waiter;
        TimeService& time = TimeService::Current();
        Begin(time.Clock());
        time.Waits().Add(phase_, *this);
    }
    void await_resume() const {
        ThrowIfFailed();
        token_.ThrowIfCancelled();
    }
    WaitKind Kind() const override { return resumer_ ? WaitKind::Routine : WaitKind::Task; }
    std::string Owner() const override { return resumer_ ? resumer_->Name() : std::string(); }

protected:
    virtual void Begin(const FrameClock&) {}
    virtual bool IsOver(const FrameClock& clock) = 0;
    bool IsDue(const FrameClock& clock) override {
        try {
            return token_.IsCancelled() || IsOver(clock);
        } catch (...) {
            // It reaches the waiting coroutine: asked again each frame, a broken question would never end.
            failure_ = std::current_exception();
            return true;
        }
    }
    void ThrowIfFailed() const {
        if (failure_) std::rethrow_exception(failure_);
    }
    void OnDue() override {
        if (resumer_)
            resumer_->Resume(waiter_);
        else
            waiter_.resume();
    }
    // An owned coroutine is ended by its owner.
    void OnAbandoned() override {
        if (!resumer_) waiter_.destroy();
    }

    CancellationToken token_;
    std::coroutine_handle<> waiter_;
    std::exception_ptr failure_;
    WaitPhase phase_ = WaitPhase::Tasks;
    WaitResumer* resumer_ = nullptr;
};

}  // namespace detail

// All waits look at their token in the next task phase and then throw an Error of kind Cancelled, unless said
// otherwise. A wait begun in one frame ends in a later one at the earliest, even with length 0.

// Scaled seconds: stands still while the time scale is 0.
class Delay : public detail::TaskWait {
public:
    explicit Delay(double seconds, CancellationToken token = {})
        : TaskWait(std::move(token)), seconds_(seconds) {}

protected:
    void Begin(const FrameClock& clock) override { end_ = clock.Time() + seconds_; }
    bool IsOver(const FrameClock& clock) override { return clock.Time() + FrameClock::kDrift >= end_; }

private:
    double seconds_, end_ = 0;
};

class RealDelay : public detail::TaskWait {
public:
    explicit RealDelay(double seconds, CancellationToken token = {})
        : TaskWait(std::move(token)), seconds_(seconds) {}

protected:
    void Begin(const FrameClock& clock) override { end_ = clock.UnscaledTime() + seconds_; }
    bool IsOver(const FrameClock& clock) override {
        return clock.UnscaledTime() + FrameClock::kDrift >= end_;
    }

private:
    double seconds_, end_ = 0;
};

class NextFrame : public detail::TaskWait {
public:
    explicit NextFrame(CancellationToken token = {}) : TaskWait(std::move(token)) {}

protected:
    bool IsOver(const FrameClock&) override { return true; }
};

// co_await answers false when it was cancelled, and never throws.
class TryNextFrame : public NextFrame {
public:
    using NextFrame::NextFrame;
    bool await_resume() const { return !token_.IsCancelled(); }
};

// Asks once a frame until the answer is true. What the condition throws reaches the waiter.
class Until : public detail::TaskWait {
public:
    explicit Until(std::function<bool()> condition, CancellationToken token = {})
        : TaskWait(std::move(token)), condition_(std::move(condition)) {}

protected:
    bool IsOver(const FrameClock&) override { return condition_(); }

private:
    std::function<bool()> condition_;
};

// Ends as cancelled inside the call that cancels.
class Never : public ScheduledWait {
public:
    explicit Never(CancellationToken token) : token_(std::move(token)) {}
    bool await_ready() const { return token_.IsCancelled(); }
    void await_suspend(std::coroutine_handle<> waiter);
    void await_resume() const { token_.ThrowIfCancelled(); }
    WaitKind Kind() const override { return WaitKind::Task; }

private:
    bool IsDue(const FrameClock&) override { return false; }
    void OnDue() override {}
    void OnAbandoned() override { waiter_.destroy(); }
    CancellationToken token_;
    CancellationRegistration registration_;
    std::coroutine_handle<> waiter_;
};

}  // namespace engine
