#pragma once

#include "engine/base/error.h"

#include <coroutine>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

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

    void Finish(TaskStatus end) {
        status = end;
        // The waiter goes on inside this call.
        if (const auto next = std::exchange(waiter, nullptr)) next.resume();
    }
    void Succeed(TaskValue<T> result) {
        value.emplace(std::move(result));
        Finish(TaskStatus::Succeeded);
    }
    void Fail(std::exception_ptr reason) {
        failure = std::move(reason);
        Finish(ToError(failure).Kind() == ErrorKind::Cancelled ? TaskStatus::Cancelled : TaskStatus::Faulted);
    }
    void Abandon() {
        if (status != TaskStatus::Pending) return;
        if (const auto next = std::exchange(waiter, nullptr)) next.destroy();
    }
};

template <class T>
struct TaskPromise;

void LogDetachedFailure(const std::exception_ptr& failure) noexcept;

}  // namespace detail

// Work that starts at once, runs inside the call to its first real wait, and goes on by itself: dropping the
// task does not end it, only a cancellation token does. One consumer may await it. Coroutine parameters by
// value; never a capturing lambda, whose captures die with the lambda.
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
    Task& operator=(Task&&) noexcept = default;

    bool IsValid() const { return state_ != nullptr; }
    // Read without consuming.
    TaskStatus Status() const { return state_ ? state_->status : TaskStatus::Succeeded; }
    bool IsCompleted() const { return Status() != TaskStatus::Pending; }
    std::exception_ptr Failure() const { return state_ ? state_->failure : nullptr; }

    // The result of a finished task; throws its failure.
    T Result() {
        if (!IsCompleted()) throw Error(ErrorKind::InvalidOperation, "The task has not completed.");
        if (state_ && state_->failure) std::rethrow_exception(state_->failure);
        if constexpr (!std::is_void_v<T>) return std::move(*state_->value);
    }

    // Nobody waits: a failure is logged, a cancellation is silent.
    void Detach() && {
        if (!state_) return;
        const auto state = std::move(state_);
        state->isDetached = true;
        if (state->status == TaskStatus::Faulted) detail::LogDetachedFailure(state->failure);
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
    Task<T> get_return_object() { return Task<T>(state); }
    std::suspend_never initial_suspend() noexcept { return {}; }

    // Finishes only after the frame is complete, so that its locals are gone before the waiter goes on.
    struct End {
        bool await_ready() noexcept { return false; }
        template <class Promise>
        void await_suspend(std::coroutine_handle<Promise> self) noexcept {
            const auto state = self.promise().state;
            auto outcome = std::move(self.promise().outcome);
            auto failure = std::move(self.promise().failure);
            if (failure) {
                if (state->isDetached && ToError(failure).Kind() != ErrorKind::Cancelled)
                    LogDetachedFailure(failure);
                state->status = TaskStatus::Faulted;
            } else {
                state->status = TaskStatus::Succeeded;
            }
            self.destroy();
            if (failure)
                state->Fail(std::move(failure));
            else
                state->Succeed(std::move(*outcome));
        }
        void await_resume() noexcept {}
    };
    End final_suspend() noexcept { return {}; }
    void unhandled_exception() { failure = std::current_exception(); }

    std::optional<TaskValue<T>> outcome;
    std::exception_ptr failure;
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
        return true;
    }
    bool TrySetFailure(std::exception_ptr failure) {
        if (IsCompleted()) return false;
        const auto state = state_;
        state->Fail(std::move(failure));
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
inline Task<> CompletedTask() {
    return {};
}
template <class T>
Task<T> TaskFromResult(T value) {
    TaskSource<T> source;
    source.TrySetResult(std::move(value));
    return source.GetTask();
}
template <class T = void>
Task<T> TaskFromFailure(std::exception_ptr failure) {
    TaskSource<T> source;
    source.TrySetFailure(std::move(failure));
    return source.GetTask();
}
template <class T = void>
Task<T> CancelledTask() {
    TaskSource<T> source;
    source.TrySetCancelled();
    return source.GetTask();
}

}  // namespace engine
