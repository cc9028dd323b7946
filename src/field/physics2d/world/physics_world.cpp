/*
 * Runs a physics step and keeps the view that searches read. A step syncs the registry, rebuilds
 * the grid, runs the pipeline, lets the bodies solve their contacts and then tells the dispatcher.
 * The same view serves queries for the rest of the frame: changes to colliders or cell size mark
 * it stale, and PrepareView marks it current. Injected snapshots join the registry for one
 * simulation and are taken out at its end, even if it is cut short.
 */
#include "field/physics2d/world/physics_world.h"
#include "engine/base/scope_exit.h"

#include <algorithm>
#include <chrono>

namespace game {
namespace {

// Runs from its construction, on a clock that changes of the system time don't touch.
class Stopwatch {
public:
    float Milliseconds() const {
        return std::chrono::duration<float, std::milli>(std::chrono::steady_clock::now() - start_).count();
    }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace

void LightPhysicsWorld::RegisterCollider(ColliderSource* collider) {
    if (!collider) return;
    registry_.Register(collider);
    InvalidateSynchronizedFrame();
}

void LightPhysicsWorld::UnregisterCollider(ColliderSource* collider) {
    if (!collider) return;
    // Index and id are read while the collider is still registered; the dispatcher hears only of
    // one whose index isn't negative.
    if (collider->RuntimeIndex() >= 0) dispatcher_.NoteLeft(collider->ColliderId());
    registry_.Unregister(collider);
    InvalidateSynchronizedFrame();
}

void LightPhysicsWorld::MarkColliderStateDirty() {
    registry_.MarkStateDirty();
    InvalidateSynchronizedFrame();
}

void LightPhysicsWorld::MarkColliderShapeDirty(const ColliderSource* collider) {
    if (!collider) return;
    registry_.MarkShapeDirty(collider);
    InvalidateSynchronizedFrame();
}

// Either mark alone makes the next query sync again; the dirty flag also decides which counter
// that sync is booked under.
void LightPhysicsWorld::InvalidateSynchronizedFrame() {
    synchronizedFrame_ = -1;
    isQueryViewDirty_ = true;
}

void LightPhysicsWorld::ConfigureGrid(float cellSize) {
    // The comparison is false for NaN too, which becomes kMinCellSize.
    cellSize_ = cellSize > kMinCellSize ? cellSize : kMinCellSize;
    grid_.Invalidate();
    InvalidateSynchronizedFrame();
}

void LightPhysicsWorld::RunFrame(float seconds) {
    BeginRuntimeDiagnosticsFrame();
    ++diagnostics_.FixedStepCount;
    // Set up before BeginStep, so that no way out of the function leaves a step open.
    const engine::ScopeExit end([this] { bodies_.CancelStep(); });
    bodies_.BeginStep(seconds);
    SyncRegistry();
    PrepareView();
    FindAndSolveContacts(true);
}

void LightPhysicsWorld::SimulateWithInjectedSnapshots(std::span<const LightColliderSnapshot> snapshots,
                                                      float seconds) {
    BeginRuntimeDiagnosticsFrame();
    const engine::ScopeExit end([this] { bodies_.CancelStep(); });
    // Scope exits run in reverse order: the snapshots go first, then the step is closed.
    const engine::ScopeExit clear([this] { EndInjected(); });
    bodies_.BeginStep(seconds);
    SyncRegistry();
    // After the sync and before the view, so that the grid takes the snapshots in.
    registry_.InjectBatchedSnapshots(snapshots);
    PrepareView();
    FindAndSolveContacts(false);
}

// The snapshots stay in the registry for a later SimulateCurrentSnapshots, which removes them when
// it is done.
void LightPhysicsWorld::InjectBatchedSnapshots(std::span<const LightColliderSnapshot> snapshots) {
    SyncRegistry();
    registry_.InjectBatchedSnapshots(snapshots);
    InvalidateSynchronizedFrame();
}

// Takes the registry as it stands, with a refresh of places instead of a sync, and begins no step:
// bodies are solved only if one is open already.
void LightPhysicsWorld::SimulateCurrentSnapshots() {
    BeginRuntimeDiagnosticsFrame();
    const engine::ScopeExit end([this] { bodies_.CancelStep(); });
    const engine::ScopeExit clear([this] { EndInjected(); });
    registry_.RefreshPlaces();
    PrepareView();
    FindAndSolveContacts(false);
}

void LightPhysicsWorld::SimulateInjectedRawOnly(std::span<const LightColliderSnapshot> snapshots,
                                                CollisionPipeline::Pairs pairs) {
    BeginRuntimeDiagnosticsFrame();
    ++diagnostics_.RawOnlyPipelineCount;
    const Stopwatch watch;
    // If anything throws before snapshots and view are both ready, the view is marked stale and
    // the next query builds it anew.
    bool isPrepared = false;
    const engine::ScopeExit clear([&] {
        EndInjected();
        if (!isPrepared) InvalidateSynchronizedFrame();
    });
    SyncRegistry();
    if (pairs == CollisionPipeline::Pairs::InjectedAgainstColliders) {
        // The bullets are looked up, not filed: the grid holds the colliders alone. It isn't read here.
        PrepareView(false);
        registry_.InjectBatchedSnapshots(snapshots);
    } else {
        // Here the snapshots are searched through the grid as well, so they must be in the
        // registry before it is rebuilt.
        registry_.InjectBatchedSnapshots(snapshots);
        PrepareView();
    }
    isPrepared = true;
    // Raw results only: bodies aren't solved and the dispatcher isn't called.
    pipeline_.Run(registry_, grid_, CollisionPipeline::RawResults, pairs);
    // The time covers sync, view and search, but not the removal of the snapshots.
    RecordPipeline(static_cast<std::int32_t>(snapshots.size()), watch.Milliseconds());
}

void LightPhysicsWorld::EndInjected() {
    if (registry_.ClearInjectedSnapshots()) grid_.ClearInjectedView();
}

void LightPhysicsWorld::SyncRegistry() {
    BeginRuntimeDiagnosticsFrame();
    ++diagnostics_.RegistrySyncCount;
    const Stopwatch watch;
    // Added up, since one frame may sync several times.
    const engine::ScopeExit measure([&] { diagnostics_.RegistrySyncMilliseconds += watch.Milliseconds(); });
    registry_.Sync();
}

// A view that no query has asked for yet is only filed when one does.
void LightPhysicsWorld::PrepareView(bool isForQueries) {
    BeginRuntimeDiagnosticsFrame();
    ++diagnostics_.GridPrepareCount;
    grid_.Rebuild(registry_, cellSize_);
    if (isForQueries) grid_.File();
    // From here on, queries in this frame reuse the view.
    synchronizedFrame_ = frameNumber_();
    isQueryViewDirty_ = isQueryPoseDirty_ = false;
}

void LightPhysicsWorld::FindAndSolveContacts(bool recordsDiagnostics) {
    // Events are gathered only when they are switched on and somebody listens; otherwise the
    // dispatcher is cleared below.
    const bool tells = hasEvents_ && registry_.HasCollisionEventListeners();
    pipeline_.Run(registry_, grid_,
                  CollisionPipeline::BodyResults | (tells ? CollisionPipeline::CollisionEvents : 0));
    // Both numbers enter a maximum, so zeros leave the values of an earlier raw run in this frame
    // standing.
    if (recordsDiagnostics) RecordPipeline(0, 0);
    if (bodies_.IsSimulating()) {
        const bool hasSolved = bodies_.ResolveBodyCollisions(pipeline_.CurrentBodyResults());
        bodies_.WriteBackTransforms();
        // Solving moves bodies after the view was built. This flag only notes it: EnsureQueryData
        // doesn't look at it, so queries keep the earlier poses until something marks the view
        // stale or SynchronizeQueries is called.
        isQueryPoseDirty_ |= hasSolved;
    }
    if (tells)
        dispatcher_.Dispatch(registry_, pipeline_.CurrentManifolds(), frameNumber_());
    else
        dispatcher_.Clear();
}

void LightPhysicsWorld::RecordPipeline(std::int32_t injectedCount, float rawOnlyMilliseconds) {
    const GridLayer &dynamics = grid_.Dynamic(), &statics = grid_.Static();
    diagnostics_.AutoSimulate = isAutoSimulated_;
    // The largest count of the frame is kept here, while the grid's numbers below are those of the
    // latest run.
    diagnostics_.InjectedSnapshotCount = std::max(diagnostics_.InjectedSnapshotCount, injectedCount);
    diagnostics_.DynamicEntryCount = dynamics.EntryCount();
    diagnostics_.DynamicCellCount = static_cast<std::int32_t>(dynamics.Cells().size());
    diagnostics_.StaticEntryCount = statics.EntryCount();
    diagnostics_.StaticCellCount = static_cast<std::int32_t>(statics.Cells().size());
    diagnostics_.MaxDynamicCellOccupancy = dynamics.MaxOccupancy();
    diagnostics_.MaxStaticCellOccupancy = statics.MaxOccupancy();
    diagnostics_.Pipeline = pipeline_.LastRun();
    diagnostics_.RawOnlyPipelineMilliseconds =
        std::max(diagnostics_.RawOnlyPipelineMilliseconds, rawOnlyMilliseconds);
}

void LightPhysicsWorld::EnsureQueryData(bool countsAsQuery) {
    const std::int32_t frame = frameNumber_();
    if (frame != diagnosticsFrame_) BeginRuntimeDiagnosticsFrame();
    diagnostics_.QueryCount += countsAsQuery;
    if (synchronizedFrame_ == frame && !isQueryViewDirty_) {
        diagnostics_.QueryCacheHitCount += countsAsQuery;
        // The view may be current yet unfiled, after a PrepareView(false).
        grid_.File();
        return;
    }
    ++(isQueryViewDirty_ ? diagnostics_.QueryInvalidationSyncCount : diagnostics_.QueryFrameSyncCount);
    // Set before the work starts: should the sync throw, the next query tries again. PrepareView
    // clears it.
    isQueryViewDirty_ = true;
    SyncRegistry();
    PrepareView();
}

// Syncs even when the view counts as current, for callers that have moved something within the
// frame.
void LightPhysicsWorld::SynchronizeQueries() {
    BeginRuntimeDiagnosticsFrame();
    ++diagnostics_.QueryExplicitSyncCount;
    isQueryViewDirty_ = true;
    SyncRegistry();
    PrepareView();
}

void LightPhysicsWorld::BeginRuntimeDiagnosticsFrame() {
    const std::int32_t frame = frameNumber_();
    // Only the first call in a frame starts the counters over, so each entry point may call this
    // freely.
    if (frame == diagnosticsFrame_) return;
    diagnosticsFrame_ = frame;
    diagnostics_ = {.FrameCount = frame, .AutoSimulate = isAutoSimulated_};
}

LightPhysicsRuntimeDiagnostics LightPhysicsWorld::RuntimeDiagnostics() {
    // Asked in a frame in which nothing has run yet, this returns fresh counters, not those of the
    // frame before.
    BeginRuntimeDiagnosticsFrame();
    diagnostics_.QueryPosePending = isQueryPoseDirty_;
    return diagnostics_;
}

// The view is marked stale, so the next query syncs from the start. The cell size stays as
// configured.
void LightPhysicsWorld::Reset() {
    InvalidateSynchronizedFrame();
    isQueryPoseDirty_ = false;
    dispatcher_.Clear();
    pipeline_.Clear();
    grid_.ResetForDisable();
    registry_.ResetRuntimeState();
    bodies_.ResetForDisable();
}

}  // namespace game
