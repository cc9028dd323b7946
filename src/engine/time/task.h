#pragma once

#include "engine/base/error.h"

#include <coroutine>
#include <memory>
#include <optional>
#include <source_location>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace engine {

enum class TaskStatus { Pending, Succeeded, Faulted, Cancelled };

namespace detail {

struct Nothing {};
template <class T>
using TaskValue = std::conditional_t<std::is_void_v<T>, Nothing, T>;

// What a task and its waiter share. When nobody can finish it any more, the waiting coroutine is destroyed,
// so that its destructors run.
template <class T>
struct TaskState {
    TaskStatus status = TaskStatus::Pending;
    std::optional<TaskValue<T>> value;
    std::exception_ptr failure;
    std::coroutine_handle<> waiter;
    bool isDetached = false;
    // Somebody has asked how it ended.
    bool isNoticed = false;

    void Succeed(TaskValue<T> result) {
        value.emplace(std::move(result));
        status = TaskStatus::Succeeded;
    }
    void Fail(std::exception_ptr reason) {
        failure = std::move(reason);
        status =
            ToError(failure).Kind() == ErrorKind::Cancelled ? TaskStatus::Cancelled : TaskStatus::Faulted;
    }
    // The waiter goes on inside this call.
    void Continue() {
        if (const auto next = std::exchange(waiter, nullptr)) next.resume();
    }
    void Abandon() {
        if (status != TaskStatus::Pending) return;
        if (const auto next = std::exchange(waiter, nullptr)) next.destroy();
    }
};

template <class T>
struct TaskPromise;

void LogDetachedFailure(const std::exception_ptr& failure) noexcept;

// "game::Shop::Refresh" of what the compiler calls "Task<> game::Shop::Refresh(int)".
std::string FunctionName(const char* signature);

// Each running coroutine of a task hangs in one chain, so that what never ended can be found.
class LiveTask {
public:
    LiveTask();
    LiveTask(const LiveTask&) = delete;
    LiveTask& operator=(const LiveTask&) = delete;
    ~LiveTask();
    const char* signature = "";

private:
    friend std::vector<std::string> LiveTaskNames();
    LiveTask* previous_ = nullptr;
    LiveTask* next_ = nullptr;
};
std::vector<std::string> LiveTaskNames();

}  // namespace detail

// Work that starts at once, runs inside the call to its first real wait, and goes on by itself: dropping the
// task does not end it, only a cancellation token does; it counts as detached then. One consumer may await
// it. Coroutine parameters by value; never a capturing lambda, whose captures die with the lambda.
//
//     Task<int> CountDown(int seconds, CancellationToken token) {
//         while (seconds > 0) { co_await Delay(1, token); --seconds; }
//         co_return 0;
//     }
template <class T = void>
class [[nodiscard]] Task {
public:
    using promise_type = detail::TaskPromise<T>;

    Task() = default;
    explicit Task(std::shared_ptr<detail::TaskState<T>> state) : state_(std::move(state)) {}
    Task(Task&&) noexcept = default;
    Task& operator=(Task&& other) noexcept {
        Task taken(std::move(other));
        std::swap(state_, taken.state_);
        return *this;
    }
    ~Task() { std::move(*this).Detach(); }

    bool IsValid() const { return state_ != nullptr; }
    // Read without consuming.
    TaskStatus Status() const {
        if (!state_) return TaskStatus::Succeeded;
        state_->isNoticed |= state_->status != TaskStatus::Pending;
        return state_->status;
    }
    bool IsCompleted() const { return !state_ || state_->status != TaskStatus::Pending; }
    std::exception_ptr Failure() const {
        return Status() == TaskStatus::Pending || !state_ ? nullptr : state_->failure;
    }

    // The result of a finished task; throws its failure.
    T Result() {
        if (!IsCompleted()) throw Error(ErrorKind::InvalidOperation, "The task has not completed.");
        if (const std::exception_ptr failure = Failure()) std::rethrow_exception(failure);
        if constexpr (!std::is_void_v<T>) return std::move(*state_->value);
    }

    // Nobody waits: a failure is logged, a cancellation is silent.
    void Detach() && {
        if (!state_) return;
        const auto state = std::move(state_);
        state->isDetached = true;
        if (state->status == TaskStatus::Faulted && !state->isNoticed)
            detail::LogDetachedFailure(state->failure);
    }

    bool await_ready() const { return IsCompleted(); }
    void await_suspend(std::coroutine_handle<> waiter) {
        if (state_->waiter) throw Error(ErrorKind::InvalidOperation, "A task has one consumer only.");
        state_->waiter = waiter;
    }
    T await_resume() { return Result(); }

private:
    std::shared_ptr<detail::TaskState<T>> state_;
};

namespace detail {

template <class T>
struct TaskPromiseBase {
    std::shared_ptr<TaskState<T>> state = std::make_shared<TaskState<T>>();

    ~TaskPromiseBase() { state->Abandon(); }
    Task<T> get_return_object(std::source_location place = std::source_location::current()) {
        live.signature = place.function_name();
        return Task<T>(state);
    }
    std::suspend_never initial_suspend() noexcept { return {}; }

    // The waiter goes on only after the frame is gone with all that it held.
    struct End {
        bool await_ready() noexcept { return false; }
        template <class Promise>
        void await_suspend(std::coroutine_handle<Promise> self) noexcept {
            const auto state = self.promise().state;
            if (self.promise().failure)
                state->Fail(std::move(self.promise().failure));
            else
                state->Succeed(std::move(*self.promise().outcome));
            if (state->isDetached && state->status == TaskStatus::Faulted) LogDetachedFailure(state->failure);
            self.destroy();
            state->Continue();
        }
        void await_resume() noexcept {}
    };
    End final_suspend() noexcept { return {}; }
    void unhandled_exception() { failure = std::current_exception(); }

    std::optional<TaskValue<T>> outcome;
    std::exception_ptr failure;
    LiveTask live;
};

template <class T>
struct TaskPromise : TaskPromiseBase<T> {
    template <class U>
    void return_value(U&& value) {
        this->outcome.emplace(std::forward<U>(value));
    }
};
template <>
struct TaskPromise<void> : TaskPromiseBase<void> {
    void return_void() { outcome.emplace(); }
};

}  // namespace detail

// A task that somebody finishes by hand. The waiter goes on inside the finishing call; of several attempts
// the first counts. When the source ends unfinished, the waiter is destroyed.
template <class T = void>
class TaskSource {
public:
    TaskSource() : state_(std::make_shared<detail::TaskState<T>>()) {}
    TaskSource(TaskSource&&) noexcept = default;
    TaskSource& operator=(TaskSource&& other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~TaskSource() {
        if (state_) state_->Abandon();
    }

    Task<T> GetTask() const { return Task<T>(state_); }
    bool IsCompleted() const { return state_->status != TaskStatus::Pending; }
    bool TrySetResult(detail::TaskValue<T> value = {}) {
        if (IsCompleted()) return false;
        const auto state = state_;
        state->Succeed(std::move(value));
        state->Continue();
        return true;
    }
    bool TrySetFailure(std::exception_ptr failure) {
        if (IsCompleted()) return false;
        const auto state = state_;
        state->Fail(std::move(failure));
        state->Continue();
        return true;
    }
    bool TrySetCancelled() {
        return TrySetFailure(std::make_exception_ptr(Error(ErrorKind::Cancelled, "A task was canceled.")));
    }
    // Makes a finished source pending again, without new memory, once nobody holds its task any more: for
    // sources that are pooled.
    bool TryReset() {
        if (!IsCompleted() || state_.use_count() > 1) return false;
        *state_ = {};
        return true;
    }

private:
    std::shared_ptr<detail::TaskState<T>> state_;
};

// Ready-made tasks.
template <class T>
Task<T> TaskFromResult(T value) {
    TaskSource<T> source;
    source.TrySetResult(std::move(value));
    return source.GetTask();
}
template <class T = void>
Task<T> CancelledTask() {
    TaskSource<T> source;
    source.TrySetCancelled();
    return source.GetTask();
}

}  // namespace engine
