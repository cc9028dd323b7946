#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace engine {

inline constexpr std::string_view kApplicationVersion = "0.1.0";
inline constexpr std::string_view kEngineName = "Wyrmhearth Engine", kEngineVersion = kApplicationVersion;

// What the system tells of the machine. A text that it keeps to itself is "Unknown", a number 0.
struct DeviceFacts {
    std::string platform, deviceName, deviceModel, deviceType;
    // The same at each start, and of no use for recognising the machine outside the game.
    std::string deviceId;
    std::string operatingSystem;
    std::int64_t memoryMegabytes = 0;
    std::string batteryStatus;
    // 0 to 1; −1 without a battery.
    float batteryLevel = -1;
    std::string processor;
    int processorCount = 0, processorMegahertz = 0;

    // From a dozen small files: not for every frame.
    static DeviceFacts Read();
};

// The bytes of this process that lie in memory now.
std::int64_t MemoryInUse();

}  // namespace engine
