/*
 * Builds and draws what lies over the running game: text lines at enemies and towers, and a small
 * panel of performance figures. Labels go in two stages: the collecting functions turn switches
 * and unit lists into plain records, and DrawLabels projects those onto the screen, so the texts
 * can be had without drawing. The panel is split too: UpdatePerfStats has to be fed the time of
 * each frame and renews the figures when an interval is full, while DrawPerfOverlay shows what was
 * stored. The thermometer keeps the zone it found and searches again when that zone gives no
 * reading.
 */
#include "debug_console/console/console_overlays.h"

#include "debug_console/console/console_lookups.h"
#include "debug_console/ui/vesk_ui.h"
#include "engine/base/text.h"
#include "engine/platform/device_facts.h"
#include "engine/render/camera.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/entities/unit_persistence_binding.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

#include <fstream>

namespace game::console {
namespace {

// The best first.
constexpr std::string_view CpuThermalTypeKeywords[] = {"cpu", "soc",    "tsens", "mtktscpu", "exynos",
                                                       "big", "little", "core",  "cluster"};
// One of these words rules a zone out even where a keyword fits as well: "cpu-skin" is dropped for
// its "skin".
constexpr std::string_view ThermalTypeExclusions[] = {"battery", "skin", "gpu",   "npu", "camera", "charger",
                                                      "usb",     "wifi", "modem", "pa",  "display"};
// Numbers 0 to 29 are tried. A gap in the numbering does no harm, since a missing zone reads as an
// empty type and matches no keyword.
constexpr int kZoneCount = 30;

constexpr Color32 kGood{0x80, 0xFF, 0x80, 255}, kFair{0xFF, 0xFF, 0x60, 255}, kBad{0xFF, 0x60, 0x60, 255},
    kWhite{255, 255, 255, 255};
constexpr float kLabelLineHeight = 20;

// The system's files tell no length, so they are read as a stream. Empty when there is none.
std::string FirstLineOf(const FilePath& file) {
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

// An enemy without an attack controller still gets its health and speed; the lines that need the
// controller are left out rather than shown as zero.
void AddEnemyLabels(const LabelSwitches& show, const EnemyBase& enemy, std::vector<UnitLabels>& all) {
    std::vector<std::string> lines;
    const EnemyAttackController* attacks = enemy.AttackController();
    if (show.enemyHp) lines.push_back(Format("HP: {0}/{1}", enemy.Health(), enemy.MaximumHealth()));
    if (show.enemyAtk && attacks) lines.push_back(Format("Atk: {0}", attacks->GetDebugAttackValue()));
    if (show.enemyMoveSpeed)
        lines.push_back(Format("MoveSpeed: {0}", enemy.ReadPropertyValue(EUnitProperty::MoveSpeed)));
    if (show.enemyAtkRange && attacks && enemy.Data()) {
        // One line stands for all attack types, so the longest range wins: 2 and 3.5 give 3.5.
        // Without any type it stays 0.
        float range = 0;
        for (const EnemyAttackType type : attacks->GetAttackTypes())
            range = std::max(range, attacks->GetResolvedAttackRange(type));
        lines.push_back(Format("AttackRange: {0:0.##}", range));
    }
    // Enemies that ended up without a line are not added. Their text starts one line height below
    // the projected point, that of towers right at it.
    if (!lines.empty()) all.push_back({enemy.Transform().Position(), kLabelLineHeight, std::move(lines)});
}

void AddTowerLabels(const LabelSwitches& show, SpawnManager& spawner, std::vector<UnitLabels>& all) {
    const LevelManager* level = LevelManager::TryGetExisting();
    const TowerStats* stats = InScene<TowerStats>();
    if (!level || !stats) return;
    for (const Ref<TowerBase>& tower : spawner.TowerList()) {
        // The list can hold empty references and inactive towers. The one tagged as the base is a
        // tower here too, but gets no label.
        if (!tower || !tower->Object().IsActive() || tower->Object().Tag() == "Base") continue;
        const UnitPersistenceBinding* binding = tower->GetPersistenceBinding();
        // Damage is looked up by the binding's entity ID, so a tower without a binding has nothing
        // to show.
        if (!binding) continue;
        const std::int64_t total = stats->GetTowerDamage(binding->EntityID()),
                           round = stats->GetTowerRoundDamage(binding->EntityID(), level->Round());
        // The reference into `all` holds until the next emplace_back, which may move the entries,
        // so a tower's lines are completed within its own pass. CollectTowerLabels comes here only
        // with a tower switch on, so no entry stays without lines.
        auto& lines =
            all.emplace_back(UnitLabels{.position = tower->Transform().Position(), .lines = {}}).lines;
        if (show.towerDmg) lines.push_back(Format("Dmg:{0}", total));
        if (show.towerRoundDmg) lines.push_back(Format("RoundDmg:{0}", round));
        if (show.towerRoundAndTotalDmg) lines.push_back(Format("Round/Total:{0}/{1}", round, total));
    }
}

void DrawLabels(const std::vector<UnitLabels>& units, Color32 color) {
    const Camera* camera = World::Current().Module<Cameras>().Main();
    if (!camera) return;
    VeskContext& context = VeskContext::Current();
    const float size = VeskUI::Style.FontSize;
    for (const UnitLabels& unit : units) {
        const Vector3 onScreen = camera->WorldToScreen(unit.position);
        // A negative depth lies behind the camera, where the projected point would put the label
        // in a wrong place.
        if (onScreen.z < 0) continue;
        // The camera counts y from the bottom, the interface from the top. At a screen height of
        // 1080, y = 300 with 20 pixels below gives 1080 - 300 + 20 = 800.
        Vector2 at{onScreen.x, context.ScreenSize.y - onScreen.y + unit.pixelsBelow};
        for (const std::string& line : unit.lines) {
            // Tested for each line at its starting point, so a window may hide some lines of a
            // unit and leave others. The position moves on for hidden lines too, which keeps the
            // rest in place.
            if (!context.IsOverInterface(at)) {
                // Thin light letters are lost on grass and snow without a ground of their own.
                const float width = context.TextRenderer.AddText(line, at, color, size).x;
                // The width is known only once the text has been added. Two pixels stand out on
                // either side: a text 60 wide at x = 100 gets a ground from 98 to 162.
                context.DrawListBackground.AddRect({at.x - 2, at.y, width + 4, kLabelLineHeight},
                                                   {0, 0, 0, 150});
            }
            at.y += kLabelLineHeight;
        }
    }
}

}  // namespace

float ReadThermalTemp(const FilePath& file) {
    const std::int32_t value = ParseInt(FirstLineOf(file), 0);
    // Zero and less count as no reading; the callers test the sign.
    if (value < 1) return -1;
    // 45000 is divided by 1000, 450 by 10 and 45 by 1, and each gives 45 degrees. The larger limit
    // has to be tested first, since 45000 is above 200 as well.
    return static_cast<float>(value) / (value > 10000 ? 1000.0f : value > 200 ? 10.0f : 1.0f);
}

FilePath CpuThermometer::FindCpuZone() const {
    FilePath chosen;
    auto best = std::end(CpuThermalTypeKeywords);
    for (int number = 0; number < kZoneCount; ++number) {
        const FilePath zone = zones_ / Format("thermal_zone{0}", number);
        const std::string type = ToLower(FirstLineOf(zone / "type"));
        const auto isNamed = [&](std::string_view word) { return type.find(word) != std::string::npos; };
        const auto keyword = std::ranges::find_if(CpuThermalTypeKeywords, isNamed);
        // `best` starts at the end of the keywords, so this also skips a zone that matches none.
        // With equal keywords the zone with the lower number stays.
        if (keyword >= best || std::ranges::any_of(ThermalTypeExclusions, isNamed)) continue;
        best = keyword;
        chosen = zone / "temp";
    }
    return chosen;
}

float CpuThermometer::ReadCpuTemperature() {
    // The exchange marks the scan as done and tells whether it had been done before, so the first
    // call goes straight to the search.
    if (std::exchange(cpuThermalScanned_, true)) {
        // A search that found nothing is not repeated, which also keeps the warning below from
        // coming back with every sample.
        if (cachedCpuThermalPath_.empty()) return -1;
        if (const float degrees = ReadThermalTemp(cachedCpuThermalPath_); degrees > 0) return degrees;
    }
    cachedCpuThermalPath_ = FindCpuZone();
    if (cachedCpuThermalPath_.empty()) {
        LogWarning("[PerfOverlay] 未找到 CPU 热区");
        return -1;
    }
    LogInfo("[PerfOverlay] 找到 CPU 热区: " + cachedCpuThermalPath_.string());
    return ReadThermalTemp(cachedCpuThermalPath_);
}

void PerfOverlay::UpdatePerfStats(float unscaledDelta) {
    ++perfFrameCount_;
    perfFrameAccum_ += unscaledDelta;
    if (perfFrameAccum_ < PERF_SAMPLE_INTERVAL) return;
    // Divided by the time that really passed, not by the interval: three frames of 0.4 s make 1.2
    // s and 2.5 frames per second.
    perfFps_ = static_cast<float>(perfFrameCount_) / perfFrameAccum_;
    perfFrameCount_ = 0;
    perfFrameAccum_ = 0;
    perfUsedMemoryMB_ = MemoryInUse() / (1024 * 1024);
    // This reads system files, so it belongs behind the interval check and not in every frame.
    perfCpuTemp_ = thermometer_.ReadCpuTemperature();
}

void PerfOverlay::DrawPerfOverlay(float unscaledDelta) const {
    constexpr float kWidth = 280, kMargin = 10, kPadding = 8;
    VeskContext& context = VeskContext::Current();
    const float size = std::max(std::floor(context.ScreenSize.y / 50), 14.0f), lineHeight = size + 15;
    const Rect box{context.ScreenSize.x - kWidth - kMargin, kMargin, kWidth,
                   lineHeight * (perfCpuTemp_ >= 0 ? 3.0f : 2.0f) + 2 * kPadding};
    context.DrawListBackground.AddRect(box, {0, 0, 0, 140});
    // From right to left; answers where the text begins.
    const auto write = [&](const std::string& text, float right, float line, Color32 color) {
        const float left = right - context.TextRenderer.CalcTextSize(text, size).x;
        context.TextRenderer.AddText(text, {left, box.y + kPadding + line * lineHeight}, color, size);
        return left;
    };
    const float right = box.XMax() - kPadding;
    // The inner call runs first: it writes the milliseconds at the right edge and returns where
    // they begin, which is the right edge for the frame rate. The milliseconds are those of the
    // current frame, the rate is that of the last sample.
    write(Format("FPS: {0:0.#}", perfFps_),
          write(Format("  ({0:0.#} ms)", unscaledDelta * 1000), right, 0, kWhite), 0,
          perfFps_ >= 55   ? kGood
          : perfFps_ >= 30 ? kFair
                           : kBad);
    write(Format("Mem: {0} MB", perfUsedMemoryMB_), right, 1, kWhite);
    // The same condition gives the box its third row, so the two must change together.
    if (perfCpuTemp_ >= 0)
        write(Format("CPU: {0:0.#}°C", perfCpuTemp_), right, 2,
              perfCpuTemp_ <= 50   ? kGood
              : perfCpuTemp_ <= 65 ? kFair
                                   : kBad);
}

std::vector<UnitLabels> CollectEnemyLabels(const LabelSwitches& show) {
    std::vector<UnitLabels> all;
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    // With no enemy switch on, the enemies are not gone through at all.
    if (!spawner || !(show.enemyHp || show.enemyAtk || show.enemyMoveSpeed || show.enemyAtkRange)) return all;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList())
        if (enemy && enemy->UnitState()) AddEnemyLabels(show, *enemy, all);
    return all;
}

std::vector<UnitLabels> CollectTowerLabels(const LabelSwitches& show) {
    std::vector<UnitLabels> all;
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (spawner && (show.towerDmg || show.towerRoundDmg || show.towerRoundAndTotalDmg))
        AddTowerLabels(show, *spawner, all);
    return all;
}

void DrawEnemyESP(const LabelSwitches& switches, Color32 color) {
    DrawLabels(CollectEnemyLabels(switches), color);
}

void DrawTowerDamageESP(const LabelSwitches& switches, Color32 color) {
    DrawLabels(CollectTowerLabels(switches), color);
}

}  // namespace game::console
