#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace engine {

using WallTime = std::chrono::system_clock::time_point;

WallTime WallNow();
std::int64_t UnixSeconds(WallTime time = WallNow());
// "2026-03-01 08:05:09", the player's own time.
std::string LocalTimeText(WallTime time = WallNow());
// "08:05:09".
std::string LocalClockText(WallTime time = WallNow());
int LocalHour(WallTime time = WallNow());
// "2026-03-01T07:05:09.1234567Z".
std::string UtcTimeText(WallTime time = WallNow());

// For tests: the wall clock stands at `time` while this object lives.
class FixedWallClock {
public:
    explicit FixedWallClock(WallTime time);
    ~FixedWallClock();
    FixedWallClock(const FixedWallClock&) = delete;
    FixedWallClock& operator=(const FixedWallClock&) = delete;
};

}  // namespace engine
