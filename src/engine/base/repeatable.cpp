#include "engine/base/repeatable.h"

#include <atomic>
#include <utility>

namespace engine {
namespace {

constexpr double kSecondsPerReading = 0.00025;

std::atomic<int> holders = 0;
std::atomic<std::uint64_t> sharedSeed = 0;
std::int32_t lastFrame = 0, readings = 0;

}  // namespace

Repeatable::Repeatable(std::uint64_t seed) {
    ++holders;
    // Seed() returns this inverted number, not the one passed in.
    sharedSeed = ~seed;
    lastFrame = readings = 0;
}

Repeatable::~Repeatable() {
    --holders;
}

std::optional<std::uint64_t> Repeatable::Seed() {
    return holders > 0 ? std::optional(sharedSeed.load()) : std::nullopt;
}

std::optional<double> Repeatable::TimeWithinFrame(std::int32_t frame) {
    if (holders == 0) return std::nullopt;
    // A new frame restarts the count, so its third call gives 0.00075.
    if (std::exchange(lastFrame, frame) != frame) readings = 0;
    return ++readings * kSecondsPerReading;
}

}  // namespace engine
