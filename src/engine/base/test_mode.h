#pragma once

#include "engine/base/random.h"

#include <chrono>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace engine {

// True under `./check --long`: random and kill tests then run their full count.
bool LongTests();

// Counts the runs of a random test: all of them in long mode, else as many as fit into about 5 seconds.
//   for (RandomTest test(1'000'000); test.Next();) { … test.Source().Range(0, 10) … }
class RandomTest {
public:
    explicit RandomTest(std::int64_t fullCount, std::uint64_t seed = 1, double seconds = 5);
    bool Next();
    // Each run has a seed of its own, so that a failing one can be repeated alone.
    Random& Source() { return source_; }
    std::int64_t Run() const { return run_; }

private:
    std::int64_t fullCount_;
    std::uint64_t seed_;
    std::chrono::steady_clock::time_point end_;
    std::int64_t run_ = -1;
    Random source_;
};

// A copy of `text` with a few random faults: changed, lost, doubled and moved bytes, and bits of `spice`.
std::string Damage(std::string_view text, std::span<const std::string_view> spice, Random& random);

}  // namespace engine
