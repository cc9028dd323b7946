#pragma once

#include "engine/scene/component.h"

#include <functional>
#include <memory>

namespace engine {

// Calls that come again until the component is destroyed or this handle is dropped or disposed. Disabling the
// component doesn't end them.
class Repeating {
public:
    Repeating() = default;
    explicit Repeating(std::shared_ptr<void> state) : state_(std::move(state)) {}
    void Dispose() { state_.reset(); }

private:
    std::shared_ptr<void> state_;
};

// From the next frame on. `filter`, when given, decides each frame whether to call; with `firstOnly` the
// first call is the last.
[[nodiscard]] Repeating EveryFrame(Component& owner, std::function<void()> call,
                                   std::function<bool()> filter = {}, bool firstOnly = false);
[[nodiscard]] inline Repeating InNextFrame(Component& owner, std::function<void()> call) {
    return EveryFrame(owner, std::move(call), {}, true);
}
// Scaled seconds; once, or again and again.
[[nodiscard]] Repeating Timer(Component& owner, double seconds, std::function<void()> call,
                              bool repeats = false);

}  // namespace engine
