/*
 * Advances a measured time and a capped, scaled one with each BeginFrame, and derives from the
 * scaled one how often BeginFixedStep returns true.
 */
#include "engine/time/frame_clock.h"

#include "engine/base/error.h"
#include "engine/base/repeatable.h"

#include <algorithm>
#include <cmath>

namespace engine {
namespace {
constexpr double kLongestFrame = 1.0 / 3;
}

double FrameClock::RealTime() const {
    if (const auto within = Repeatable::TimeWithinFrame(frame_)) return unscaledTime_ + *within;
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
}

void FrameClock::SetTimeScale(float scale) {
    // Written as a negation so that NaN, which fails every comparison, is refused too.
    if (!(scale >= 0) || !std::isfinite(scale)) ThrowOutOfRange("scale", "The time scale must be 0 or more.");
    nextScale_ = scale;
}

void FrameClock::BeginFrame(double seconds) {
    // Not a number is no time either.
    seconds = seconds > 0 ? seconds : 0;
    ++frame_;
    unscaledDelta_ = static_cast<float>(seconds);
    unscaledTime_ += seconds;
    // A frame of 2 seconds at scale 0.5 adds 2 to the unscaled time, but 1/3 * 0.5, about 0.167,
    // here.
    const double scaled = std::min(seconds, kLongestFrame) * static_cast<double>(nextScale_);
    delta_ = static_cast<float>(scaled);
    time_ += scaled;
    // Moves a fifth of the way: from 0.02, a delta of 0.07 gives 0.03.
    smoothDelta_ = frame_ == 1 ? delta_ : smoothDelta_ + (delta_ - smoothDelta_) * 0.2f;
}

bool FrameClock::BeginFixedStep() {
    if (static_cast<double>(fixedSteps_ + 1) * kFixedStep > time_ + kDrift) return false;
    ++fixedSteps_;
    return true;
}

}  // namespace engine
