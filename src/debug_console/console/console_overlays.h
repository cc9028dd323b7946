#pragma once

#include "debug_console/console/console_state.h"
#include "engine/storage/files.h"

namespace game::console {

// Degrees Celsius, or −1. Systems write degrees, tenths or thousandths, and only the size tells which.
float ReadThermalTemp(const FilePath& file);

// The processor's temperature, from the likeliest of the system's thermal zones.
class CpuThermometer {
public:
    explicit CpuThermometer(FilePath zones = "/sys/class/thermal") : zones_(std::move(zones)) {}
    // −1 where no zone looks like the processor's.
    float ReadCpuTemperature();

private:
    FilePath FindCpuZone() const;

    FilePath zones_, cachedCpuThermalPath_;
    bool cpuThermalScanned_ = false;
};

// The panel in the top right corner: frame rate, memory and temperature, sampled once a second.
class PerfOverlay {
public:
    static constexpr float PERF_SAMPLE_INTERVAL = 1;

    void UpdatePerfStats(float unscaledDelta);
    void DrawPerfOverlay(float unscaledDelta) const;
    float Fps() const { return perfFps_; }

private:
    float perfFrameAccum_ = 0, perfFps_ = 0, perfCpuTemp_ = -1;
    int perfFrameCount_ = 0;
    std::int64_t perfUsedMemoryMB_ = 0;
    CpuThermometer thermometer_;
};

// The lines of one unit, and where in the world they begin.
struct UnitLabels {
    Vector3 position;
    float pixelsBelow = 0;
    std::vector<std::string> lines;
};

std::vector<UnitLabels> CollectEnemyLabels(const LabelSwitches& switches);
std::vector<UnitLabels> CollectTowerLabels(const LabelSwitches& switches);
// After the windows, so that they can leave out what those cover.
void DrawEnemyESP(const LabelSwitches& switches, Color32 color);
void DrawTowerDamageESP(const LabelSwitches& switches, Color32 color);

}  // namespace game::console
