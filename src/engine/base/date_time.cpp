/*
 * Reads the wall clock and writes times as text. The writers split a time into calendar parts,
 * local or UTC, and pass them to WriteParts. FixedWallClock sets fixedTime, which WallNow returns
 * in place of the system clock for the whole process.
 */
#include "engine/base/date_time.h"

#include "engine/base/format.h"

#include <atomic>
#include <ctime>
#include <limits>

namespace engine {
namespace {

// Marks that no time is fixed; 0 wouldn't do, as it is a real time, the epoch itself.
constexpr WallTime::rep kRunning = std::numeric_limits<WallTime::rep>::min();
std::atomic<WallTime::rep> fixedTime = kRunning;

std::tm LocalParts(WallTime time) {
    const std::time_t seconds = UnixSeconds(time);
    std::tm parts{};
    localtime_r(&seconds, &parts);
    return parts;
}

std::string WriteParts(const std::tm& t, const char* pattern) {
    // A pattern picks parts by number, from {0} for the year to {5} for the second. std::tm counts
    // years from 1900 and months from 0.
    return Format(pattern, t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec);
}

}  // namespace

WallTime WallNow() {
    const WallTime::rep fixed = fixedTime;
    return fixed == kRunning ? std::chrono::system_clock::now() : WallTime(WallTime::duration(fixed));
}

std::int64_t UnixSeconds(WallTime time) {
    // Rounds down, also before 1970: half a second before the epoch is -1, not 0.
    return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
}

std::string LocalTimeText(WallTime time) {
    return WriteParts(LocalParts(time), "{0:D4}-{1:D2}-{2:D2} {3:D2}:{4:D2}:{5:D2}");
}

std::string LocalClockText(WallTime time) {
    return WriteParts(LocalParts(time), "{3:D2}:{4:D2}:{5:D2}");
}

int LocalHour(WallTime time) {
    return LocalParts(time).tm_hour;
}

std::string UtcTimeText(WallTime time) {
    const std::time_t seconds = UnixSeconds(time);
    std::tm parts{};
    gmtime_r(&seconds, &parts);
    const auto fraction = time - std::chrono::floor<std::chrono::seconds>(time);
    // Steps of 100 ns fill seven digits: 123456700 ns become 1234567. Rounding down above keeps
    // the fraction from being negative.
    const auto ticks = std::chrono::duration_cast<std::chrono::nanoseconds>(fraction).count() / 100;
    return WriteParts(parts, "{0:D4}-{1:D2}-{2:D2}T{3:D2}:{4:D2}:{5:D2}") + Format(".{0:D7}Z", ticks);
}

FixedWallClock::FixedWallClock(WallTime time) {
    fixedTime = time.time_since_epoch().count();
}
// Sets the clock running again rather than back to an earlier fixed time, so these objects don't
// nest.
FixedWallClock::~FixedWallClock() {
    fixedTime = kRunning;
}

}  // namespace engine
