#pragma once

#include <exception>
#include <utility>

namespace game {

// Runs steps that must all happen, whatever fails, and throws the first failure at the end. This is how
// operations and transactions end: their end may run other code and throw, which no destructor may do.
class FirstFailure {
public:
    // False when the step failed.
    template <class Step>
    bool Run(Step&& step) {
        try {
            std::forward<Step>(step)();
            return true;
        } catch (...) {
            Keep(std::current_exception());
            return false;
        }
    }
    void Keep(std::exception_ptr failure) {
        if (!failure_) failure_ = std::move(failure);
    }
    bool Any() const { return failure_ != nullptr; }
    void ThrowIfAny() const {
        if (failure_) std::rethrow_exception(failure_);
    }

private:
    std::exception_ptr failure_;
};

}  // namespace game
