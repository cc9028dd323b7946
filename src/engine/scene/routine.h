#pragma once

#include "engine/scene/component.h"
#include "engine/time/task.h"
#include "engine/time/waits.h"

#include <concepts>
#include <coroutine>
#include <memory>
#include <source_location>

namespace engine {

class World;

namespace detail {
struct RoutineRun;
}

// A body of work that a component carries through frames:
//
//     Routine Blink(int times) {
//         for (; times > 0; --times) { Hide(); co_await Delay(0.1); Show(); co_await Delay(0.1); }
//     }
//     StartRoutine(Blink(3));
//
// It can wait for NextFrame, Delay, RealDelay, Until, EndOfFrame, another Routine (which then runs as part of
// it), and anything with IsDone(), IsCompleted(), IsRunning() or KeepWaiting(): handles, tasks, tweens, scene
// operations.
// Stopping it destroys its frame, so destructors are the clean-up on every way out.
class Routine {
public:
    struct promise_type;

    Routine(Routine&& other) noexcept : frame_(std::exchange(other.frame_, nullptr)) {}
    Routine& operator=(Routine&& other) noexcept {
        std::swap(frame_, other.frame_);
        return *this;
    }
    ~Routine() {
        if (frame_) frame_.destroy();
    }

    // Awaited by another routine: runs at once, and the outer one goes on in the same step in which it ends.
    bool await_ready() const { return false; }
    std::coroutine_handle<> await_suspend(std::coroutine_handle<promise_type> outer);
    void await_resume();

private:
    friend class RoutineRunner;
    explicit Routine(std::coroutine_handle<promise_type> frame) : frame_(frame) {}
    std::coroutine_handle<promise_type> frame_;
};

// Remembers a started routine; reads "not running" once it ended, in whatever way.
class RoutineHandle {
public:
    RoutineHandle() = default;
    bool IsRunning() const;
    // From inside the routine it takes effect at its next wait.
    void Stop();

private:
    friend class RoutineRunner;
    std::weak_ptr<detail::RoutineRun> run_;
};

// Goes on after this frame is drawn.
class EndOfFrame : public detail::TaskWait {
public:
    EndOfFrame() : TaskWait({}) {}

protected:
    bool IsOver(const FrameClock&) override { return true; }
};

namespace detail {

// Waits for anything that can be asked whether it is over.
template <class T>
class PolledWait : public TaskWait {
public:
    PolledWait(T target, WaitResumer* resumer) : TaskWait({}), target_(std::move(target)) {
        RunIn(WaitPhase::Routines, resumer);
    }
    bool await_ready() { return IsEnded(); }
    decltype(auto) await_resume() {
        this->ThrowIfFailed();
        if constexpr (requires { target_.Result(); }) return target_.Result();
    }

protected:
    bool IsOver(const FrameClock&) override { return IsEnded(); }

private:
    bool IsEnded() {
        if constexpr (requires { target_.IsDone(); })
            return target_.IsDone();
        else if constexpr (requires { target_.IsCompleted(); })
            return target_.IsCompleted();
        else if constexpr (requires { target_.KeepWaiting(); })
            return !target_.KeepWaiting();
        else
            return !target_.IsRunning();
    }
    T target_;
};

}  // namespace detail

struct Routine::promise_type {
    detail::RoutineRun* run = nullptr;
    std::coroutine_handle<promise_type> outer;
    std::exception_ptr failure;
    const char* signature = "";

    Routine get_return_object(std::source_location place = std::source_location::current()) {
        signature = place.function_name();
        return Routine(std::coroutine_handle<promise_type>::from_promise(*this));
    }
    std::suspend_always initial_suspend() noexcept { return {}; }
    struct End {
        bool await_ready() noexcept { return false; }
        std::coroutine_handle<> await_suspend(std::coroutine_handle<promise_type> self) noexcept {
            const auto next = self.promise().outer;
            return next ? std::coroutine_handle<>(next) : std::noop_coroutine();
        }
        void await_resume() noexcept {}
    };
    End final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { failure = std::current_exception(); }

    // Time waits of tasks serve routines too, in the routines' own phase.
    template <std::derived_from<detail::TaskWait> Wait>
    Wait await_transform(Wait wait) {
        const bool atEnd = std::is_same_v<Wait, EndOfFrame>;
        wait.RunIn(atEnd ? WaitPhase::EndOfFrame : WaitPhase::Routines, Resumer());
        return wait;
    }
    Routine await_transform(Routine inner) { return inner; }
    template <class T>
    detail::PolledWait<T> await_transform(T target) {
        return detail::PolledWait<T>(std::move(target), Resumer());
    }

private:
    detail::WaitResumer* Resumer();
};

// Runs the routines of a world.
class RoutineRunner {
public:
    explicit RoutineRunner(World& world) : world_(world) {}
    ~RoutineRunner();

    RoutineHandle Start(Component& host, Routine routine);
    void StopAll(Component& host);
    int Count() const;
    // "game::Sign::Blink on Sign on 'Camp/Sign'" for each.
    std::vector<std::string> Names() const;

private:
    friend class World;
    friend struct detail::RoutineRun;
    World& world_;
    std::vector<std::shared_ptr<detail::RoutineRun>> runs_;
};

}  // namespace engine
