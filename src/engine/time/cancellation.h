#pragma once

#include <functional>
#include <memory>
#include <vector>

namespace engine {

class CancellationToken;

namespace detail {
struct CancellationState;
}

// A callback registered with a token; it is withdrawn when this ends, also from inside the callback.
class CancellationRegistration {
public:
    CancellationRegistration() = default;
    CancellationRegistration(std::weak_ptr<detail::CancellationState> state, std::uint64_t number)
        : state_(std::move(state)), number_(number) {}
    CancellationRegistration(CancellationRegistration&& other) noexcept { *this = std::move(other); }
    CancellationRegistration& operator=(CancellationRegistration&& other) noexcept;
    ~CancellationRegistration() { Dispose(); }
    void Dispose();

private:
    std::weak_ptr<detail::CancellationState> state_;
    std::uint64_t number_ = 0;
};

// Asked by whoever does the work. Two tokens are equal when they come from the same source.
class CancellationToken {
public:
    // Never cancelled.
    CancellationToken() = default;
    bool CanBeCancelled() const { return state_ != nullptr; }
    bool IsCancelled() const;
    // Throws an Error of kind Cancelled.
    void ThrowIfCancelled() const;
    // Runs inside Cancel(), in order of registering; at once when it is cancelled already.
    [[nodiscard]] CancellationRegistration Register(std::function<void()> callback) const;
    bool operator==(const CancellationToken&) const = default;

private:
    friend class CancellationSource;
    std::shared_ptr<detail::CancellationState> state_;
};

// Owned by whoever may end the work. Ending the source does not cancel.
class CancellationSource {
public:
    CancellationSource();
    // Cancelled as soon as one of the given tokens is.
    explicit CancellationSource(const std::vector<CancellationToken>& linked);
    CancellationSource(CancellationSource&&) noexcept = default;
    CancellationSource& operator=(CancellationSource&&) noexcept = default;

    CancellationToken Token() const;
    bool IsCancelled() const;
    // Runs the callbacks before it returns; all run, then their failures are thrown together. Twice is
    // harmless.
    void Cancel();

private:
    std::shared_ptr<detail::CancellationState> state_;
    std::vector<CancellationRegistration> links_;
};

}  // namespace engine
