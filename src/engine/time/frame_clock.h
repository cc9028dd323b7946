#pragma once

#include <chrono>
#include <cstdint>

namespace engine {

// The times of the current frame. All of them stand still within a frame, fixed steps included, except
// RealTime.
class FrameClock {
public:
    // Scaled by the time scale; a frame longer than a third of a second counts as that.
    double Time() const { return time_; }
    float Delta() const { return delta_; }
    // As passed outside, whatever the time scale.
    double UnscaledTime() const { return unscaledTime_; }
    float UnscaledDelta() const { return unscaledDelta_; }
    // The first frame is 1.
    std::int32_t Frame() const { return frame_; }
    double FixedTime() const { return static_cast<double>(fixedSteps_) * kFixedStep; }
    float FixedDelta() const { return static_cast<float>(kFixedStep); }
    std::int64_t FixedSteps() const { return fixedSteps_; }
    // Seconds since the start, moving on within a frame: for budgets of a millisecond.
    double RealTime() const;
    // Runs slower than the frame's own delta when frames stutter.
    float SmoothDelta() const { return smoothDelta_; }

    // Counts from the next frame on. 0 stops scaled time and fixed steps, not the frames.
    void SetTimeScale(float scale);
    float TimeScale() const { return nextScale_; }

    // For the world: begins a frame that took `seconds`, then begins each fixed step that is due.
    void BeginFrame(double seconds);
    bool BeginFixedStep();

    static constexpr double kFixedStep = 0.02;
    // Sums of frame lengths drift by some 1e-12; nothing that waits must need a frame more for that.
    static constexpr double kDrift = 1e-9;

private:
    double time_ = 0, unscaledTime_ = 0;
    float delta_ = 0, unscaledDelta_ = 0, smoothDelta_ = 0;
    float nextScale_ = 1;
    std::int32_t frame_ = 0;
    std::int64_t fixedSteps_ = 0;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace engine
