/*
 * Runs registered callbacks when a source is cancelled. A source and its tokens share ownership of
 * one CancellationState, while a registration holds it weakly and finds its callback by number.
 * Cancel sets the flag first and then empties the list; from then on Register runs a callback on
 * the spot. No mutex guards the state, so its users have to take turns.
 */
#include "engine/time/cancellation.h"

#include "engine/base/error.h"

#include <algorithm>
#include <utility>

namespace engine {
namespace detail {

struct CancellationState {
    struct Entry {
        std::uint64_t number;
        std::function<void()> callback;
    };
    bool isCancelled = false;
    // Raised before use, so the first entry gets 1 and the 0 of an empty registration matches
    // none.
    std::uint64_t lastNumber = 0;
    std::vector<Entry> entries;
};

}  // namespace detail

CancellationRegistration& CancellationRegistration::operator=(CancellationRegistration&& other) noexcept {
    if (this != &other) {
        // The callback held so far has to be withdrawn now, as its number is overwritten below.
        Dispose();
        state_ = std::move(other.state_);
        number_ = std::exchange(other.number_, 0);
        other.state_.reset();
    }
    return *this;
}

void CancellationRegistration::Dispose() {
    // Emptying state_ first makes a second call do nothing.
    const auto state = std::exchange(state_, {}).lock();
    if (!state) return;
    const auto found = std::find_if(state->entries.begin(), state->entries.end(),
                                    [&](const auto& entry) { return entry.number == number_; });
    // Cancel takes an entry out before calling it, so a callback that disposes its own
    // registration ends here.
    if (found == state->entries.end()) return;
    // What the callback holds may withdraw others when it goes: after the list is in order.
    const auto callback = std::move(found->callback);
    state->entries.erase(found);
}

bool CancellationToken::IsCancelled() const {
    return state_ && state_->isCancelled;
}

void CancellationToken::ThrowIfCancelled() const {
    if (IsCancelled()) throw Error(ErrorKind::Cancelled, "The operation was canceled.");
}

CancellationRegistration CancellationToken::Register(std::function<void()> callback) const {
    if (!state_) return {};
    if (state_->isCancelled) {
        callback();
        return {};
    }
    state_->entries.push_back({++state_->lastNumber, std::move(callback)});
    return CancellationRegistration(state_, state_->lastNumber);
}

CancellationSource::CancellationSource() : state_(std::make_shared<detail::CancellationState>()) {}

CancellationSource::CancellationSource(const std::vector<CancellationToken>& linked) : CancellationSource() {
    // The link holds the state weakly, so a long-lived token doesn't keep it alive. A token that
    // is cancelled already cancels this source during construction.
    for (const CancellationToken& token : linked)
        links_.push_back(token.Register([state = std::weak_ptr(state_)] {
            const auto alive = state.lock();
            if (!alive) return;
            // A temporary source takes over the living state, just to run Cancel on it.
            CancellationSource source;
            source.state_ = alive;
            source.Cancel();
        }));
}

CancellationToken CancellationSource::Token() const {
    CancellationToken token;
    token.state_ = state_;
    return token;
}

bool CancellationSource::IsCancelled() const {
    return state_->isCancelled;
}

void CancellationSource::Cancel() {
    // A callback may end this source.
    const auto state = state_;
    if (state->isCancelled) return;
    // Set before the callbacks run, so that a nested Cancel returns at once.
    state->isCancelled = true;
    std::vector<std::exception_ptr> failures;
    // One at a time from the front: a callback may withdraw others that have not run yet.
    while (!state->entries.empty()) {
        // Moved out and erased before the call, since the callback may change the entries while it
        // runs.
        const auto callback = std::move(state->entries.front().callback);
        state->entries.erase(state->entries.begin());
        try {
            callback();
        } catch (...) {
            failures.push_back(std::current_exception());
        }
    }
    if (!failures.empty()) throw Error(ErrorKind::Aggregate, "One or more errors occurred.", {}, failures);
}

}  // namespace engine
