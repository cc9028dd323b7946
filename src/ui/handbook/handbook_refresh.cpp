/*
 * Measures a refresh and tells when its work should pause for the next frame. The budget only
 * compares: its user adds to ProcessedThisFrame and calls BeginFrame once a new frame has come.
 * The sample collects durations and counts while the refresh runs, and Describe turns them into
 * one line of text. All times come from the world's clock through GetTimestamp.
 */
#include "ui/handbook/handbook_refresh.h"

#include "engine/base/format.h"
#include "engine/registry/type_info.h"
#include "engine/scene/world.h"

namespace game {

using Sample = HandbookRefreshPerformanceSample;

namespace {

const char* GetTabDisplayName(HandbookTabType tab) {
    // In the order of HandbookTabType, whose value is the index.
    constexpr const char* kNames[] = {"物品", "技能", "敌人", "敌人标签", "障碍物"};
    return kNames[static_cast<std::size_t>(tab)];
}

// True when it is the longest so far.
bool KeepLongest(double& longest, double start) {
    const double milliseconds = GetElapsedMilliseconds(start);
    // The longest starts at 0, so a slice that took no measurable time never becomes it, and of
    // equal ones the first stays.
    if (milliseconds <= longest) return false;
    longest = milliseconds;
    return true;
}

}  // namespace

double GetTimestamp() {
    return World::Current().Clock().RealTime();
}

double GetElapsedMilliseconds(double timestamp) {
    return (GetTimestamp() - timestamp) * 1000;
}

// With a limit of 10 units and 7 done, 3 ahead make it true and 2 don't, unless the time is up.
// Units ahead that reach the limit alone make it true even right after BeginFrame, so don't wait
// in a loop for it to turn false.
bool RefreshBatchBudget::ShouldYieldRefreshSlice(std::int32_t unitsAhead) const {
    return ProcessedThisFrame + unitsAhead >= unitsPerFrame_ ||
           GetElapsedMilliseconds(StartedAt) >= milliseconds_;
}

void RefreshBatchBudget::BeginFrame() {
    ProcessedThisFrame = 0;
    StartedAt = GetTimestamp();
}

void Sample::RecordReleaseSlice(double start, std::int32_t count) {
    // A pass that released nothing isn't a slice; placement slices count even when empty.
    if (count <= 0) return;
    ++ReleaseSliceCount;
    if (KeepLongest(MaxReleaseSliceMilliseconds, start)) MaxReleaseSliceUnitCount = count;
}

void Sample::RecordPlacementSlice(double start, std::int32_t count) {
    ++PlacementSliceCount;
    if (KeepLongest(MaxPlacementSliceMilliseconds, start)) MaxPlacementSliceUnitCount = count;
}

void Sample::RecordBeamSearch(double start, EItemTag tag) {
    ++BeamSearchCount;
    if (KeepLongest(MaxBeamSearchMilliseconds, start)) MaxBeamSearchTag = tag;
}

std::string Sample::GetPerformanceDataSummary() const {
    // Items come from two lists, towers and genes, so each has its own count.
    if (Tab == HandbookTabType::Item)
        return Format("Tower:{0},Gene:{1},候选:{2},摆放:{3}", TowerDataCount, GeneDataCount,
                      CandidateUnitCount, PlacedUnitCount);
    return Format("资源:{0},有效:{1},候选:{2},摆放:{3}", SourceDataCount, ValidDataCount, CandidateUnitCount,
                  PlacedUnitCount);
}

std::string Sample::Describe(std::int32_t frame, const UnitPoolCounts& pool, std::size_t idleUnits) const {
    std::string slices =
        Format("最大连续={0:F1}ms/{1}个", MaxPlacementSliceMilliseconds, MaxPlacementSliceUnitCount);
    if (BeamSearchCount > 0)
        slices += Format(", 束搜索最大={0:F1}ms/{1}", MaxBeamSearchMilliseconds, EnumName(MaxBeamSearchTag));
    // The pool's counts run on from one refresh to the next, so only the difference since the
    // start belongs to this one. Of 12 taken and 5 created, 7 were reused; that number is kept
    // from falling below 0.
    const std::int32_t taken = pool.taken - PoolCountsAtStart.taken,
                       created = pool.created - PoolCountsAtStart.created;

    std::string line = Format("[HandbookRefreshPerf] 页签={0} | 模式={1} | 总计={2:F1}ms/{3}帧",
                              GetTabDisplayName(Tab), ShowOnlyAvailable ? "当前可获取" : "所有物品",
                              GetElapsedMilliseconds(StartTimestamp), frame - StartFrame);
    line += Format(" | 网格={0:F1}ms", BuildTilesMilliseconds);
    line += Format(" | 资源缓存={0:F1}ms", EnsureResourceCachesMilliseconds);
    line +=
        Format("(Tower:{0:F1}ms,Gene:{1:F1}ms,技能:{2:F1}ms,敌人:{3:F1}ms,敌人标签:{4:F1}ms,障碍物:{5:F1}ms)",
               TowerCacheLoadMilliseconds, GeneCacheLoadMilliseconds, SkillCacheLoadMilliseconds,
               EnemyCacheLoadMilliseconds, EnemyTagCacheLoadMilliseconds, ObstacleCacheLoadMilliseconds);
    line += Format(" | 等待资源={0:F1}ms", WaitResourceMilliseconds);
    line += Format(" | 淡出={0:F1}ms", FadeOutMilliseconds);
    line += Format(" | 解锁={0:F1}ms", RefreshUnlockedMilliseconds);
    line += Format(" | 回收={0:F1}ms(最大连续={1:F1}ms/{2}个)", ResetLayoutMilliseconds,
                   MaxReleaseSliceMilliseconds, MaxReleaseSliceUnitCount);
    line += Format(" | 构建={0:F1}ms", LoadDataMilliseconds);
    line += Format(" | 摆放={0:F1}ms({1})", PlacementMilliseconds, slices);
    line += Format(" | 收尾={0:F1}ms", FinalizeLayoutMilliseconds);
    line += " | 数据=" + GetPerformanceDataSummary();
    line += Format(" | 信物快照构建={0}次/{1:F1}ms", TokenSnapshotCount, TokenSnapshotMilliseconds);
    // The units alive come from the pool's totals, as those made by earlier refreshes still count.
    line += Format(" | 单位池=取:{0},复用:{1},新建:{2},归还:{3},延迟归还:{4},销毁:{5},存活:{6},空闲:{7}",
                   taken, std::max(0, taken - created), created, pool.released - PoolCountsAtStart.released,
                   DeferredPoolReleaseUnitCount, pool.destroyed - PoolCountsAtStart.destroyed,
                   pool.created - pool.destroyed, idleUnits);
    return line;
}

}  // namespace game
