#include "engine/base/test_mode.h"

#include <cstdlib>
#include <string_view>

namespace engine {

bool LongTests() {
    const char* value = std::getenv("GAME_LONG_TESTS");
    return value && std::string_view(value) == "1";
}

RandomTest::RandomTest(std::int64_t fullCount, std::uint64_t seed, double seconds)
    : fullCount_(fullCount),
      seed_(seed),
      end_(std::chrono::steady_clock::now() + std::chrono::milliseconds(static_cast<std::int64_t>(seconds * 1000))),
      source_(seed) {}

bool RandomTest::Next() {
    if (++run_ >= fullCount_) return false;
    if (!LongTests() && run_ > 0 && std::chrono::steady_clock::now() >= end_) return false;
    source_ = Random(seed_ + static_cast<std::uint64_t>(run_));
    return true;
}

}  // namespace engine
