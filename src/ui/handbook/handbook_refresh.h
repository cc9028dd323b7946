#pragma once

#include "ui/handbook/handbook_catalog.h"

// How a refresh of the handbook is spread over frames, and what it has cost.
namespace game {

// Real seconds. Tests and tools that play get a clock that doesn't depend on the machine.
double GetTimestamp();
double GetElapsedMilliseconds(double timestamp);

// The work of one frame, which all passes of a refresh share. It is spent at whichever limit comes first.
class RefreshBatchBudget {
public:
    std::int32_t ProcessedThisFrame = 0;
    double StartedAt = GetTimestamp();

    RefreshBatchBudget(std::int32_t unitsPerFrame, float milliseconds)
        : unitsPerFrame_(std::max(unitsPerFrame, 1)), milliseconds_(std::max(milliseconds, 0.1f)) {}

    // `unitsAhead`: what would come next in one piece.
    bool ShouldYieldRefreshSlice(std::int32_t unitsAhead = 0) const;
    void BeginFrame();

private:
    std::int32_t unitsPerFrame_;
    float milliseconds_;
};

struct UnitPoolCounts {
    std::int32_t created = 0, taken = 0, released = 0, destroyed = 0;
};

// One refresh, phase by phase. Development builds write it to the log.
struct HandbookRefreshPerformanceSample {
    HandbookTabType Tab{};
    bool ShowOnlyAvailable = false;
    double StartTimestamp = 0;
    std::int32_t StartFrame = 0;
    UnitPoolCounts PoolCountsAtStart;

    double BuildTilesMilliseconds = 0, EnsureResourceCachesMilliseconds = 0, WaitResourceMilliseconds = 0,
           FadeOutMilliseconds = 0, RefreshUnlockedMilliseconds = 0, ResetLayoutMilliseconds = 0,
           LoadDataMilliseconds = 0, PlacementMilliseconds = 0, FinalizeLayoutMilliseconds = 0;
    double TowerCacheLoadMilliseconds = 0, GeneCacheLoadMilliseconds = 0, SkillCacheLoadMilliseconds = 0,
           EnemyCacheLoadMilliseconds = 0, EnemyTagCacheLoadMilliseconds = 0,
           ObstacleCacheLoadMilliseconds = 0;
    std::int32_t TowerDataCount = 0, GeneDataCount = 0, SourceDataCount = 0, ValidDataCount = 0,
                 CandidateUnitCount = 0, PlacedUnitCount = 0;
    std::int32_t TokenSnapshotCount = 0;
    double TokenSnapshotMilliseconds = 0;
    std::int32_t BeamSearchCount = 0;
    EItemTag MaxBeamSearchTag{};
    double MaxBeamSearchMilliseconds = 0;
    // The units are those of the longest slice.
    std::int32_t ReleaseSliceCount = 0, MaxReleaseSliceUnitCount = 0, PlacementSliceCount = 0,
                 MaxPlacementSliceUnitCount = 0;
    double MaxReleaseSliceMilliseconds = 0, MaxPlacementSliceMilliseconds = 0;
    std::int32_t DeferredPoolReleaseUnitCount = 0;

    void RecordReleaseSlice(double start, std::int32_t count);
    void RecordPlacementSlice(double start, std::int32_t count);
    void RecordBeamSearch(double start, EItemTag tag);
    // The line for the log.
    std::string Describe(std::int32_t frame, const UnitPoolCounts& pool, std::size_t idleUnits) const;

private:
    std::string GetPerformanceDataSummary() const;
};

// What the routines of one refresh share. It lives as long as the outermost of them.
struct HandbookRefresh {
    RefreshBatchBudget budget;
    HandbookRefreshPerformanceSample sample;
};

}  // namespace game
