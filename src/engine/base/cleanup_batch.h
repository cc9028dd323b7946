#pragma once

#include <exception>
#include <utility>
#include <vector>

namespace engine {

// Runs a series of clean-up steps, goes on after one that fails, and throws all failures together at the end.
// A local of the operation that cleans up; without failures it allocates nothing.
class CombatCleanupBatch {
public:
    CombatCleanupBatch() = default;
    CombatCleanupBatch(const CombatCleanupBatch&) = delete;
    CombatCleanupBatch& operator=(const CombatCleanupBatch&) = delete;

    template <class Step>
    void Run(Step&& step) {
        try {
            std::forward<Step>(step)();
        } catch (...) {
            failures_.push_back(std::current_exception());
        }
    }

    // The form for hot paths: a fixed function that receives what it needs as `state`.
    template <class State, class Step>
    void Run(State&& state, Step&& step) {
        try {
            std::forward<Step>(step)(std::forward<State>(state));
        } catch (...) {
            failures_.push_back(std::current_exception());
        }
    }

    // Calls service->Dispose(); nothing when the service is absent. Takes raw, smart and weak pointers.
    template <class Service>
    void Dispose(Service&& service) {
        if (!service) return;
        Run([&] { service->Dispose(); });
    }

    void Record(std::exception_ptr failure) { failures_.push_back(std::move(failure)); }
    bool HasFailures() const { return !failures_.empty(); }
    void ThrowIfFailed() const;

private:
    std::vector<std::exception_ptr> failures_;
};

}  // namespace engine
