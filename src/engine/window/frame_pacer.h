#pragma once

#include <chrono>

namespace engine {

// Keeps frames apart: says when the next one is due.
class FramePacer {
public:
    using Time = std::chrono::steady_clock::time_point;

    explicit FramePacer(Time start = std::chrono::steady_clock::now()) : last_(start) {}
    // May lie in the past, for a late frame. After a long one the next don't hurry to catch up.
    Time Next(Time now, double framesPerSecond);
    // Sleeps until then.
    void Wait(double framesPerSecond);

private:
    Time last_;
};

}  // namespace engine
