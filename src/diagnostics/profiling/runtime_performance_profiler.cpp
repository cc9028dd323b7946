/*
 * Gathers figures of collisions, enemy damage and poison in one shared group and publishes them on
 * request. A Record call first brings the group to the current frame, then adds to its figures or
 * raises them. Times arrive as clock ticks and pass through ToNanoseconds before they are added.
 * FlushFrameCounters then hands the whole group on, so it belongs after the frame's last Record
 * call.
 */
#include "diagnostics/profiling/runtime_performance_profiler.h"

#include "core/hooks/frame_figures.h"

namespace game {
namespace {

using Figure = FrameFigures::Figure;
using enum Figure::Kind;

constexpr std::string_view ProjectileCollisionCategory = "Projectile Collision";
constexpr std::string_view EnemyDamageCategory = "Enemy Damage";
constexpr std::string_view StatusEffectCategory = "Status Effect";

// Has to stand before the figures: each takes it in its constructor, and objects of one file are
// initialised in the order of their declaration.
FrameFigures figures;
Figure snapshots(figures, "Snapshots", Sum, ProjectileCollisionCategory);
Figure rawResults(figures, "Raw Results", Sum, ProjectileCollisionCategory);
Figure hitEvents(figures, "Hit Events", Sum, ProjectileCollisionCategory);
Figure candidates(figures, "LightPhysics Candidates", Sum, ProjectileCollisionCategory);
Figure narrowHits(figures, "LightPhysics Narrow Hits", Sum, ProjectileCollisionCategory);
Figure pairChecks(figures, "LightPhysics Pair Checks", Sum, ProjectileCollisionCategory);
Figure pairWorkItems(figures, "LightPhysics Work Items", Sum, ProjectileCollisionCategory);
Figure pairBudget(figures, "LightPhysics Pair Budget", Sum, ProjectileCollisionCategory);
Figure maxPairCellEntries(figures, "LightPhysics Max Pair Cell Entries", Sum, ProjectileCollisionCategory);
Figure maxCellPairChecks(figures, "LightPhysics Max Cell Pair Checks", Sum, ProjectileCollisionCategory);
Figure takeDamageCalls(figures, "TakeDamage Calls", Sum, EnemyDamageCategory);
Figure takeDamageTime(figures, "TakeDamage Time", Nanoseconds, EnemyDamageCategory);
Figure damageResolvingTime(figures, "Damage Resolving Time", Nanoseconds, EnemyDamageCategory);
Figure onHpChangedTime(figures, "OnHPChanged Time", Nanoseconds, EnemyDamageCategory);
Figure exCritSourceContextMissing(figures, "HurtCallbacks.ExCrit Source Context Missing", Sum,
                                  EnemyDamageCategory);
Figure getArmorOnCritSourceContextMissing(figures, "HurtCallbacks.GetArmorOnCrit Source Context Missing", Sum,
                                          EnemyDamageCategory);
Figure poisonApplyCalls(figures, "Poison Apply Calls", Sum, StatusEffectCategory);
Figure poisonApplyTime(figures, "Poison Apply Time", Nanoseconds, StatusEffectCategory);
Figure poisonSourceContextFallbacks(figures, "Poison.Source Context Fallbacks", Sum, StatusEffectCategory);

// The group lives as long as the process, so without this hook its figures would outlast a reset
// of the game.
REGISTER_HOOK(ProcessStage::Reset, "RuntimePerformanceProfiler", [] { figures.Reset(); });

}  // namespace

void RuntimePerformanceProfiler::RecordProjectileCollision(int snapshotCount, int rawResultCount,
                                                           int hitEventCount) {
    // Comes before the first Add, so that what an earlier frame left behind does not run into this
    // frame's sums.
    figures.EnsureFrame();
    snapshots.Add(snapshotCount);
    rawResults.Add(rawResultCount);
    hitEvents.Add(hitEventCount);
}

// Takes the pair checks in 64 bits because pairs grow with the square of the entries: 100,000
// entries in one cell make about 5,000,000,000 pairs, more than an int holds.
void RuntimePerformanceProfiler::RecordLightPhysicsQuery(int candidateCount, int narrowHitCount,
                                                         std::int64_t pairCheckCount, int pairWorkItemCount,
                                                         int pairCheckBudget, int maxPairCellEntryCount,
                                                         std::int64_t maxCellPairCheckCount) {
    figures.EnsureFrame();
    candidates.Add(candidateCount);
    narrowHits.Add(narrowHitCount);
    pairChecks.Add(pairCheckCount);
    pairWorkItems.Add(pairWorkItemCount);
    // The budget and the two peaks are raised, not added, because a sum over queries would mean
    // nothing: after peaks of 5 and 8 the frame's peak is 8, not 13.
    pairBudget.RaiseTo(pairCheckBudget);
    maxPairCellEntries.RaiseTo(maxPairCellEntryCount);
    maxCellPairChecks.RaiseTo(maxCellPairCheckCount);
}

// One call stands for one hit taken. Each time is converted by itself, so a negative one counts as
// 0 and takes nothing away from the other two.
void RuntimePerformanceProfiler::RecordEnemyDamage(std::int64_t takeDamageTicks,
                                                   std::int64_t damageResolvingTicks,
                                                   std::int64_t onHpChangedTicks) {
    figures.EnsureFrame();
    takeDamageCalls.Add();
    takeDamageTime.Add(ToNanoseconds(takeDamageTicks));
    damageResolvingTime.Add(ToNanoseconds(damageResolvingTicks));
    onHpChangedTime.Add(ToNanoseconds(onHpChangedTicks));
}

void RuntimePerformanceProfiler::RecordExCritSourceContextMissing() {
    figures.EnsureFrame();
    exCritSourceContextMissing.Add();
}

void RuntimePerformanceProfiler::RecordGetArmorOnCritSourceContextMissing() {
    figures.EnsureFrame();
    getArmorOnCritSourceContextMissing.Add();
}

// The call is counted whatever its time, so a time of 0 or less still shows as an application.
void RuntimePerformanceProfiler::RecordPoisonApply(std::int64_t elapsedTicks) {
    figures.EnsureFrame();
    poisonApplyCalls.Add();
    poisonApplyTime.Add(ToNanoseconds(elapsedTicks));
}

void RuntimePerformanceProfiler::RecordPoisonSourceContextFallback() {
    figures.EnsureFrame();
    poisonSourceContextFallbacks.Add();
}

// Until this runs, recorded values do not show in the counters that are looked up by name.
void RuntimePerformanceProfiler::FlushFrameCounters() {
    figures.Publish();
}

// Reads the number as ticks of steady_clock, whatever their length on the platform: with ticks of
// 100 nanoseconds, 25 of them give 2500.
std::int64_t RuntimePerformanceProfiler::ToNanoseconds(std::int64_t stopwatchTicks) {
    // Negative input becomes 0, so a bad measurement cannot lower a sum. The explicit type is
    // needed because the literal 0 is an int and std::max wants both arguments alike.
    const std::chrono::steady_clock::duration time(std::max<std::int64_t>(0, stopwatchTicks));
    return std::chrono::duration_cast<std::chrono::nanoseconds>(time).count();
}

}  // namespace game
