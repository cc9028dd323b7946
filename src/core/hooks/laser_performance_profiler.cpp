/*
 * Collects per-frame counts for lasers, runtime bullets and the object pool in one file-wide
 * FrameFigures, which the named Figure objects are bound to. The Record methods share one shape:
 * they call EnsureFrame first, then change their figures by adding, raising a maximum or setting a
 * value. FlushFrameCounters hands the whole set to Publish, and a hook at the Reset stage clears
 * it. There is no lock around the shared figures here, so callers must not assume that recording
 * from several threads is coordinated by this code.
 */
#include "core/hooks/laser_performance_profiler.h"

#include "core/hooks/frame_figures.h"
#include "engine/scene/process_hooks.h"

namespace game {
namespace {

using Figure = FrameFigures::Figure;

// Must stay above the Figure objects: globals in one source file are constructed in the order of
// their definitions, and each Figure takes this object in its constructor.
FrameFigures figures;
Figure laserVolleyCount(figures, "Laser.Volley.Count");
Figure laserVolleyValidTargets(figures, "Laser.Volley.ValidTargets");
Figure laserVolleyConfiguredShots(figures, "Laser.Volley.ConfiguredShots");
Figure laserShotRequests(figures, "Laser.Shot.Requests");
Figure laserShotSpawned(figures, "Laser.Shot.Spawned");
Figure laserShotFailed(figures, "Laser.Shot.Failed");
Figure laserShotTotalBounces(figures, "Laser.Shot.TotalBounces");
// The one figure here that is changed with RaiseTo. It holds a peak, so it can't be derived from
// the total above.
Figure laserShotMaxBounces(figures, "Laser.Shot.MaxBounces");
Figure laserTotalLengthResolveCalls(figures, "Laser.TotalLength.ResolveCalls");
Figure laserPreserveBounceResolveCalls(figures, "Laser.PreserveBounce.ResolveCalls");
Figure laserTrailLifeSpanResolveCalls(figures, "Laser.TrailLifeSpan.ResolveCalls");
Figure laserAdjacentLaserCountCalls(figures, "Laser.Adjacent.LaserCountCalls");
Figure laserAdjacentCountCalls(figures, "Laser.Adjacent.CountCalls");
Figure laserAdjacentLinkScans(figures, "Laser.Adjacent.LinkScans");
Figure laserAdjacentUniqueLinks(figures, "Laser.Adjacent.UniqueLinks");
Figure laserAdjacentTowerGridPositions(figures, "Laser.Adjacent.TowerGridPositions");
Figure laserAdjacentLinkedGridPositions(figures, "Laser.Adjacent.LinkedGridPositions");
Figure laserAdjacentGridPositionComparisons(figures, "Laser.Adjacent.GridPositionComparisons");
Figure laserAdjacentMatched(figures, "Laser.Adjacent.Matched");
Figure laserTrailVisualRequests(figures, "Laser.TrailVisual.Requests");
Figure laserTrailVisualAddProxy(figures, "Laser.TrailVisual.AddProxy");
Figure laserTrailVisualInitialized(figures, "Laser.TrailVisual.Initialized");
Figure laserTrailVisualReleased(figures, "Laser.TrailVisual.Released");
Figure laserTrailVisualTrailRenderers(figures, "Laser.TrailVisual.TrailRenderers");
Figure bulletRuntimeSpawnRequests(figures, "BulletRuntime.Spawn.Requests");
Figure bulletRuntimeSpawnSucceeded(figures, "BulletRuntime.Spawn.Succeeded");
Figure bulletRuntimeSpawnFailed(figures, "BulletRuntime.Spawn.Failed");
Figure bulletRuntimeSpawnHitRules(figures, "BulletRuntime.Spawn.HitRules");
Figure bulletRuntimeSpawnEffects(figures, "BulletRuntime.Spawn.RuntimeEffects");
Figure bulletRuntimePoolMisses(figures, "BulletRuntime.Pool.Misses");
// Active and Pooled are declared as levels because they tell how many bullets there are, not how
// often something happened. The render figures below are also written with Set but keep the
// default kind.
Figure bulletRuntimeActive(figures, "BulletRuntime.Active", Figure::Kind::Level);
Figure bulletRuntimePooled(figures, "BulletRuntime.Pooled", Figure::Kind::Level);
Figure bulletRuntimeRenderVisible(figures, "BulletRuntime.RenderVisible");
Figure bulletRuntimeRenderFading(figures, "BulletRuntime.RenderFading");
Figure bulletRuntimeRenderSynced(figures, "BulletRuntime.RenderSynced");
Figure bulletRuntimeRenderUploaded(figures, "BulletRuntime.RenderUploaded");
Figure bulletRuntimeRenderBatches(figures, "BulletRuntime.RenderBatches");
Figure bulletRuntimeRenderVertices(figures, "BulletRuntime.RenderVertices");
Figure objectPoolGets(figures, "ObjectPool.Get");
Figure objectPoolMisses(figures, "ObjectPool.Miss");
Figure objectPoolCreated(figures, "ObjectPool.Created");
Figure objectPoolPushes(figures, "ObjectPool.Push");
// The TrailBullet figures are a subset of the pool figures above: a matching key counts in both
// groups, so adding the groups together would count it twice.
Figure objectPoolTrailBulletGets(figures, "ObjectPool.TrailBullet.Get");
Figure objectPoolTrailBulletMisses(figures, "ObjectPool.TrailBullet.Miss");
Figure objectPoolTrailBulletCreated(figures, "ObjectPool.TrailBullet.Created");
Figure objectPoolTrailBulletPushes(figures, "ObjectPool.TrailBullet.Push");

// The figures are globals and would otherwise carry their state past a reset of the process.
REGISTER_HOOK(ProcessStage::Reset, "LaserPerformanceProfiler", [] { figures.Reset(); });

// A case-sensitive search anywhere in the key: "Pool/TrailBullet_2" matches, "trailbullet" and an
// empty key don't. It works on the view itself, so no string is allocated.
bool IsTrailBulletKey(std::string_view poolKey) {
    return poolKey.find("TrailBullet") != std::string_view::npos;
}

}  // namespace

// Adds sums over all volleys of the frame. Two volleys with 3 and 1 targets and 4 configured shots
// each give Count 2, ValidTargets 4 and ConfiguredShots 8.
void LaserPerformanceProfiler::RecordLaserVolley(int validTargetCount, int configuredShotCount) {
    figures.EnsureFrame();
    laserVolleyCount.Add();
    laserVolleyValidTargets.Add(validTargetCount);
    laserVolleyConfiguredShots.Add(configuredShotCount);
}

// Keeps both the sum and the peak of the bounces. Requests with 2, 5 and 1 bounces give Requests
// 3, TotalBounces 8 and MaxBounces 5; the total divided by the requests is the average.
void LaserPerformanceProfiler::RecordLaserShotRequest(int effectiveMaxBounces) {
    figures.EnsureFrame();
    laserShotRequests.Add();
    laserShotTotalBounces.Add(effectiveMaxBounces);
    laserShotMaxBounces.RaiseTo(effectiveMaxBounces);
}

// Each call counts in exactly one of two figures. The conditional yields a reference to the chosen
// global, so Add changes that figure and not a copy. Requests are counted by a separate method, so
// Spawned plus Failed matches Requests only if callers report both.
void LaserPerformanceProfiler::RecordLaserShotSpawnResult(bool spawned) {
    figures.EnsureFrame();
    (spawned ? laserShotSpawned : laserShotFailed).Add();
}

void LaserPerformanceProfiler::RecordLaserTotalLengthResolve() {
    figures.EnsureFrame();
    laserTotalLengthResolveCalls.Add();
}

void LaserPerformanceProfiler::RecordLaserPreserveBounceResolve() {
    figures.EnsureFrame();
    laserPreserveBounceResolveCalls.Add();
}

void LaserPerformanceProfiler::RecordLaserTrailLifeSpanResolve() {
    figures.EnsureFrame();
    laserTrailLifeSpanResolveCalls.Add();
}

void LaserPerformanceProfiler::RecordLaserAdjacentLaserCountCall() {
    figures.EnsureFrame();
    laserAdjacentLaserCountCalls.Add();
}

void LaserPerformanceProfiler::RecordLaserAdjacentCountCall() {
    figures.EnsureFrame();
    laserAdjacentCountCalls.Add();
}

// Takes a whole batch at once, so a caller can report the length of a list after its loop instead
// of calling once for each link. A count of 0 adds nothing.
void LaserPerformanceProfiler::RecordLaserAdjacentLinkScans(int linkCount) {
    figures.EnsureFrame();
    laserAdjacentLinkScans.Add(linkCount);
}

void LaserPerformanceProfiler::RecordLaserAdjacentUniqueLink() {
    figures.EnsureFrame();
    laserAdjacentUniqueLinks.Add();
}

// Sums the lengths of the two position lists separately. The comparisons made between them are
// reported through the next method, since the product of the two sums is not the number of
// comparisons over several pairs.
void LaserPerformanceProfiler::RecordLaserAdjacentGridPositionLists(int towerPositionCount,
                                                                    int linkedPositionCount) {
    figures.EnsureFrame();
    laserAdjacentTowerGridPositions.Add(towerPositionCount);
    laserAdjacentLinkedGridPositions.Add(linkedPositionCount);
}

void LaserPerformanceProfiler::RecordLaserAdjacentGridPositionComparisons(int comparisonCount) {
    figures.EnsureFrame();
    laserAdjacentGridPositionComparisons.Add(comparisonCount);
}

void LaserPerformanceProfiler::RecordLaserAdjacentMatched() {
    figures.EnsureFrame();
    laserAdjacentMatched.Add();
}

void LaserPerformanceProfiler::RecordLaserTrailVisualRequest() {
    figures.EnsureFrame();
    laserTrailVisualRequests.Add();
}

void LaserPerformanceProfiler::RecordLaserTrailVisualAddProxy() {
    figures.EnsureFrame();
    laserTrailVisualAddProxy.Add();
}

// Counts one visual but all its renderers: a visual with 3 trail renderers adds 1 to Initialized
// and 3 to TrailRenderers.
void LaserPerformanceProfiler::RecordLaserTrailVisualInitialized(int trailRendererCount) {
    figures.EnsureFrame();
    laserTrailVisualInitialized.Add();
    laserTrailVisualTrailRenderers.Add(trailRendererCount);
}

void LaserPerformanceProfiler::RecordLaserTrailVisualReleased() {
    figures.EnsureFrame();
    laserTrailVisualReleased.Add();
}

void LaserPerformanceProfiler::RecordBulletRuntimeSpawnRequest() {
    figures.EnsureFrame();
    bulletRuntimeSpawnRequests.Add();
}

// As with laser shots, the conditional picks one of the two globals by reference, and the request
// itself is counted elsewhere.
void LaserPerformanceProfiler::RecordBulletRuntimeSpawnResult(bool spawned) {
    figures.EnsureFrame();
    (spawned ? bulletRuntimeSpawnSucceeded : bulletRuntimeSpawnFailed).Add();
}

// Both arguments are added, so the figures are totals over the spawns reported in the frame, not
// the values of the last bullet.
void LaserPerformanceProfiler::RecordBulletRuntimeSpawnEffects(int hitRuleCount, int runtimeEffectCount) {
    figures.EnsureFrame();
    bulletRuntimeSpawnHitRules.Add(hitRuleCount);
    bulletRuntimeSpawnEffects.Add(runtimeEffectCount);
}

void LaserPerformanceProfiler::RecordBulletRuntimePoolMiss() {
    figures.EnsureFrame();
    bulletRuntimePoolMisses.Add();
}

// Set replaces where Add would accumulate: reporting 40 active and then 38 in one frame leaves 38,
// not 78. Callers must therefore pass complete counts, not changes.
void LaserPerformanceProfiler::RecordBulletRuntimeState(int activeCount, int poolCount) {
    figures.EnsureFrame();
    bulletRuntimeActive.Set(activeCount);
    bulletRuntimePooled.Set(poolCount);
}

// Also replaces the values, so a caller that draws in several parts has to sum them up before it
// reports.
void LaserPerformanceProfiler::RecordBulletRuntimeRenderState(int visibleCount, int fadingCount) {
    figures.EnsureFrame();
    bulletRuntimeRenderVisible.Set(visibleCount);
    bulletRuntimeRenderFading.Set(fadingCount);
}

void LaserPerformanceProfiler::RecordBulletRuntimeRenderSyncCount(int syncedCount) {
    figures.EnsureFrame();
    bulletRuntimeRenderSynced.Set(syncedCount);
}

// The three numbers belong to one report and are set together, so that uploads, batches and
// vertices describe the same rendering pass.
void LaserPerformanceProfiler::RecordBulletRuntimeBatchRenderState(int uploadedCount, int batchCount,
                                                                   int vertexCount) {
    figures.EnsureFrame();
    bulletRuntimeRenderUploaded.Set(uploadedCount);
    bulletRuntimeRenderBatches.Set(batchCount);
    bulletRuntimeRenderVertices.Set(vertexCount);
}

void LaserPerformanceProfiler::RecordObjectPoolGet(std::string_view poolKey, bool missed) {
    figures.EnsureFrame();
    objectPoolGets.Add();
    // The flag converts to 0 or 1, so a hit adds 0 and a miss adds 1. Gets minus misses is the
    // number of hits.
    objectPoolMisses.Add(missed);
    // The general figures are already counted at this point; only the TrailBullet subset is
    // skipped for other keys.
    if (!IsTrailBulletKey(poolKey)) return;
    objectPoolTrailBulletGets.Add();
    objectPoolTrailBulletMisses.Add(missed);
}

// Separate from the miss count of RecordObjectPoolGet, so objects that are made without a
// preceding get can be counted too.
void LaserPerformanceProfiler::RecordObjectPoolCreated(std::string_view poolKey) {
    figures.EnsureFrame();
    objectPoolCreated.Add();
    if (IsTrailBulletKey(poolKey)) objectPoolTrailBulletCreated.Add();
}

void LaserPerformanceProfiler::RecordObjectPoolPush(std::string_view poolKey) {
    figures.EnsureFrame();
    objectPoolPushes.Add();
    if (IsTrailBulletKey(poolKey)) objectPoolTrailBulletPushes.Add();
}

// Unlike the Record methods, this doesn't call EnsureFrame first. It has to run after the frame's
// last Record call for that call to be part of what is published.
void LaserPerformanceProfiler::FlushFrameCounters() {
    figures.Publish();
}

}  // namespace game
