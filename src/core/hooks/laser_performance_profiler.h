#pragma once

#include <string_view>

namespace game {

// Counts what lasers, bullets and the object pool do in a frame. The bullet world publishes the figures as
// profiler counters at the end of its tick. Called from the hot paths of combat: nothing here allocates.
class LaserPerformanceProfiler {
public:
    static void RecordLaserVolley(int validTargetCount, int configuredShotCount);
    static void RecordLaserShotRequest(int effectiveMaxBounces);
    static void RecordLaserShotSpawnResult(bool spawned);
    static void RecordLaserTotalLengthResolve();
    static void RecordLaserPreserveBounceResolve();
    static void RecordLaserTrailLifeSpanResolve();
    static void RecordLaserAdjacentLaserCountCall();
    static void RecordLaserAdjacentCountCall();
    static void RecordLaserAdjacentLinkScans(int linkCount);
    static void RecordLaserAdjacentUniqueLink();
    static void RecordLaserAdjacentGridPositionLists(int towerPositionCount, int linkedPositionCount);
    static void RecordLaserAdjacentGridPositionComparisons(int comparisonCount);
    static void RecordLaserAdjacentMatched();
    static void RecordLaserTrailVisualRequest();
    static void RecordLaserTrailVisualAddProxy();
    static void RecordLaserTrailVisualInitialized(int trailRendererCount);
    static void RecordLaserTrailVisualReleased();
    static void RecordBulletRuntimeSpawnRequest();
    static void RecordBulletRuntimeSpawnResult(bool spawned);
    static void RecordBulletRuntimeSpawnEffects(int hitRuleCount, int runtimeEffectCount);
    static void RecordBulletRuntimePoolMiss();
    static void RecordBulletRuntimeState(int activeCount, int poolCount);
    static void RecordBulletRuntimeRenderState(int visibleCount, int fadingCount);
    static void RecordBulletRuntimeRenderSyncCount(int syncedCount);
    static void RecordBulletRuntimeBatchRenderState(int uploadedCount, int batchCount, int vertexCount);
    static void RecordObjectPoolGet(std::string_view poolKey, bool missed);
    static void RecordObjectPoolCreated(std::string_view poolKey);
    static void RecordObjectPoolPush(std::string_view poolKey);
    static void FlushFrameCounters();
};

}  // namespace game
