/*
 * Drives random tests and makes damaged input for them. A RandomTest fixes its deadline when
 * built, and each Next() that returns true reseeds the source from the run's number. Damage draws
 * all its choices from the generator it is given, so equal seeds give equal faults.
 */
#include "engine/base/test_mode.h"

#include <algorithm>
#include <cstdlib>

namespace engine {

bool LongTests() {
    const char* value = std::getenv("GAME_LONG_TESTS");
    return value && std::string_view(value) == "1";
}

RandomTest::RandomTest(std::int64_t fullCount, std::uint64_t seed, double seconds)
    : fullCount_(fullCount),
      seed_(seed),
      end_(std::chrono::steady_clock::now() +
           std::chrono::milliseconds(static_cast<std::int64_t>(seconds * 1000))),
      source_(seed) {}

bool RandomTest::Next() {
    if (++run_ >= fullCount_) return false;
    // The first run takes place even if the deadline has already passed.
    if (!LongTests() && run_ > 0 && std::chrono::steady_clock::now() >= end_) return false;
    // With seed 1, run 7 uses seed 8, so seed 8 with a count of 1 repeats it alone.
    source_ = Random(seed_ + static_cast<std::uint64_t>(run_));
    return true;
}

std::string Damage(std::string_view text, std::span<const std::string_view> spice, Random& random) {
    std::string damaged(text);
    for (int left = random.RangeInclusive(1, 4); left > 0; --left) {
        // May be the very end, where length becomes 0; this also keeps empty text valid.
        const std::size_t at = random.Below(damaged.size() + 1);
        const std::size_t length = std::min(damaged.size() - at, random.Below(random.Chance(80) ? 4 : 40));
        const std::string part = damaged.substr(at, length);
        switch (random.Range(0, 5)) {
            case 0: damaged.erase(at, length); break;
            case 1: damaged.insert(at, part); break;
            case 2: damaged.insert(random.Below(damaged.size() + 1), part); break;
            case 3: damaged.insert(at, 1, static_cast<char>(random.Range(0, 256))); break;
            default:
                damaged.replace(at, length, spice.empty() ? std::string_view() : random.Pick(spice));
                break;
        }
    }
    return damaged;
}

}  // namespace engine
