#include "engine/window/frame_pacer.h"

#include <algorithm>
#include <thread>

namespace engine {
namespace {
// Sleeping is this exact at best.
constexpr std::chrono::milliseconds kSlack{2};
}  // namespace

FramePacer::Time FramePacer::Next(Time now, double framesPerSecond) {
    const std::chrono::duration<double> length(1 / framesPerSecond);
    const Time due = last_ + std::chrono::duration_cast<Time::duration>(length);
    last_ = std::max(due, now - kSlack);
    return due;
}

void FramePacer::Wait(double framesPerSecond) {
    std::this_thread::sleep_until(Next(std::chrono::steady_clock::now(), framesPerSecond));
}

}  // namespace engine
