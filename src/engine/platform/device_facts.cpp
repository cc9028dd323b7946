/*
 * Describes a Linux machine from uname, sysconf and small text files under /proc, /sys and /etc.
 * ReadValue does the file work and gives an empty text for a file or key that isn't there.
 * ReadNumber and OrUnknown turn that into 0 or "Unknown", so one absent fact doesn't keep Read
 * from filling in the others.
 */
#include "engine/platform/device_facts.h"

#include "engine/base/hash.h"
#include "engine/base/numbers.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/platform/platform.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <fstream>

namespace engine {
namespace {

// What follows `key` and its separator in the first line that begins with it; without a key, the first line.
std::string ReadValue(const char* path, std::string_view key = {}) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with(key)) continue;
        const std::size_t begin = line.find_first_not_of(" \t:=\"", key.size());
        // For MemTotal, "MemTotal:   2048 kB" gives "2048 kB"; for PRETTY_NAME, the quotes around
        // the value go too. A line with nothing after its separators is passed over and the search
        // goes on.
        if (begin != std::string::npos)
            return RepairUtf8(line.substr(begin, line.find_last_not_of(" \"") + 1 - begin));
    }
    return {};
}

double ReadNumber(const char* path, std::string_view key = {}) {
    const std::string text = ReadValue(path, key);
    double number = 0;
    // Cuts off the unit, "2048 kB" becoming 2048. Without a space, find gives npos and the whole
    // text is parsed.
    return TryParseDouble(text.substr(0, text.find(' ')), number) ? number : 0;
}

std::string OrUnknown(std::string text) {
    return text.empty() ? "Unknown" : text;
}

// The machine's own id is confidential: programs may only derive theirs from it.
std::string DeriveDeviceId() {
    const std::string machine = ReadValue("/etc/machine-id");
    // Half of the 64 hex digits. Without a machine id the text stays empty, so Read reports
    // "Unknown" instead of the same hash for each such machine.
    return machine.empty() ? "" : Sha256Hex(std::string(kEngineName) + machine).substr(0, 32);
}

}  // namespace

DeviceFacts DeviceFacts::Read() {
    utsname system{};
    // Should this fail, the zeroed struct leaves empty names, which OrUnknown replaces.
    uname(&system);
    const std::string battery = ReadValue("/sys/class/power_supply/BAT0/status");
    return {.platform = OrUnknown(system.sysname),
            .deviceName = OrUnknown(system.nodename),
            .deviceModel = OrUnknown(ReadValue("/sys/class/dmi/id/product_name")),
            .deviceType = Platform::IsMobile() ? "Handheld" : "Desktop",
            .deviceId = OrUnknown(DeriveDeviceId()),
            .operatingSystem = OrUnknown(ReadValue("/etc/os-release", "PRETTY_NAME")) + " " + system.release +
                               " " + system.machine,
            .memoryMegabytes = ToInt64(ReadNumber("/proc/meminfo", "MemTotal") / 1024),
            .batteryStatus = OrUnknown(battery),
            .batteryLevel = battery.empty() ? -1
                                            : static_cast<float>(
                                                  ReadNumber("/sys/class/power_supply/BAT0/capacity") / 100),
            .processor = OrUnknown(ReadValue("/proc/cpuinfo", "model name")),
            .processorCount = static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)),
            .processorMegahertz = ToInt32(ReadNumber("/proc/cpuinfo", "cpu MHz"))};
}

std::int64_t MemoryInUse() {
    // The kernel counts in kB: 2048 becomes 2097152 bytes.
    return ToInt64(ReadNumber("/proc/self/status", "VmRSS") * 1024);
}

}  // namespace engine
