#pragma once

#include <utility>

namespace engine {

// Runs a step when the scope is left, by a failure too. The step itself must not fail.
template <class Step>
class ScopeExit {
public:
    explicit ScopeExit(Step step) : step_(std::move(step)) {}
    ScopeExit(const ScopeExit&) = delete;
    ScopeExit& operator=(const ScopeExit&) = delete;
    ~ScopeExit() { step_(); }

private:
    Step step_;
};

}  // namespace engine
