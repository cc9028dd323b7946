#pragma once

#include "field/physics2d/world/body_world.h"
#include "field/physics2d/world/collider_registry.h"
#include "field/physics2d/world/collision_pipeline.h"
#include "field/physics2d/world/event_dispatcher.h"
#include "field/physics2d/world/spatial_grid.h"

#include <functional>

namespace game {

// What the world did in one rendered frame.
struct LightPhysicsRuntimeDiagnostics {
    std::int32_t FrameCount = 0;
    std::int32_t FixedStepCount = 0;
    std::int32_t RawOnlyPipelineCount = 0;
    std::int32_t QueryCount = 0;
    std::int32_t QueryCacheHitCount = 0;
    std::int32_t QueryFrameSyncCount = 0;
    std::int32_t QueryInvalidationSyncCount = 0;
    std::int32_t QueryExplicitSyncCount = 0;
    std::int32_t RegistrySyncCount = 0;
    float RegistrySyncMilliseconds = 0;
    std::int32_t GridPrepareCount = 0;
    bool QueryPosePending = false;
    bool AutoSimulate = false;
    std::int32_t InjectedSnapshotCount = 0;
    std::int32_t DynamicEntryCount = 0;
    std::int32_t DynamicCellCount = 0;
    std::int32_t StaticEntryCount = 0;
    std::int32_t StaticCellCount = 0;
    std::int32_t MaxDynamicCellOccupancy = 0;
    std::int32_t MaxStaticCellOccupancy = 0;
    // Of the last run.
    CollisionPipeline::Counters Pipeline;
    float RawOnlyPipelineMilliseconds = 0;
};

// The light physics world without its scene: colliders and bodies come in through their interfaces, and it
// runs steps, passes for injected snapshots, and queries.
//
// Steps, passes and queries share one view of the colliders. It is brought up to date at most once per
// rendered frame unless something says that it has changed.
class LightPhysicsWorld {
public:
    static constexpr float kMinCellSize = 0.1f;

    // Tells the number of the rendered frame.
    explicit LightPhysicsWorld(std::function<std::int32_t()> frameNumber)
        : frameNumber_(std::move(frameNumber)) {}

    void RegisterCollider(ColliderSource* collider);
    void UnregisterCollider(ColliderSource* collider);
    void MarkColliderStateDirty();
    void MarkColliderShapeDirty(const ColliderSource* collider);
    // A body was teleported: told in the diagnostics, but queries see it only at the next synchronisation.
    void NotifyQueryPoseChanged() { isQueryPoseDirty_ = true; }
    void InvalidateSynchronizedFrame();

    void ConfigureGrid(float cellSize);
    float GridCellSize() const { return cellSize_; }
    void SetCollisionEvents(bool isEnabled) { hasEvents_ = isEnabled; }
    void SetAutoSimulate(bool isOn) { isAutoSimulated_ = isOn; }

    // One step: bodies move, contacts are found and solved, transforms are written, listeners are told.
    void RunFrame(float seconds);
    // The same with snapshots of others taking part for this one time.
    void SimulateWithInjectedSnapshots(std::span<const LightColliderSnapshot> snapshots, float seconds);
    void InjectBatchedSnapshots(std::span<const LightColliderSnapshot> snapshots);
    // A step over what InjectBatchedSnapshots left, without moving bodies.
    void SimulateCurrentSnapshots();
    // Only finds out what the snapshots touch: read CurrentRawResults(). Moves and tells nothing.
    void SimulateInjectedRawOnly(std::span<const LightColliderSnapshot> snapshots,
                                 CollisionPipeline::Pairs pairs = CollisionPipeline::Pairs::All);
    const std::vector<LightRawCollisionResult>& CurrentRawResults() const {
        return pipeline_.CurrentRawResults();
    }

    // Brings the view up to date for queries, if it isn't.
    void EnsureQueryData(bool countsAsQuery);
    // In any case, for callers who must see a body at the place where they just put it.
    void SynchronizeQueries();

    LightPhysicsRuntimeDiagnostics RuntimeDiagnostics();
    void BeginRuntimeDiagnosticsFrame();
    // Forgets everything; whoever was registered must register again.
    void Reset();

    ColliderRegistry& Registry() { return registry_; }
    const SpatialGridManager& Grid() const { return grid_; }
    CollisionPipeline& Pipeline() { return pipeline_; }
    LightBodyRuntimeWorld& Bodies() { return bodies_; }
    const EventDispatcher& Dispatcher() const { return dispatcher_; }
    // Kept between queries, so that they allocate nothing.
    IndexBuffer& QueryBuffer() { return queryBuffer_; }

private:
    void SyncRegistry();
    void PrepareView(bool isForQueries = true);
    void FindAndSolveContacts(bool recordsDiagnostics);
    void RecordPipeline(std::int32_t injectedCount, float rawOnlyMilliseconds);
    void EndInjected();

    std::function<std::int32_t()> frameNumber_;
    ColliderRegistry registry_;
    SpatialGridManager grid_;
    CollisionPipeline pipeline_;
    EventDispatcher dispatcher_;
    LightBodyRuntimeWorld bodies_;
    IndexBuffer queryBuffer_;
    float cellSize_ = 1;
    bool hasEvents_ = true, isAutoSimulated_ = true;
    // −1 = never, or something has changed since.
    std::int32_t synchronizedFrame_ = -1;
    bool isQueryViewDirty_ = true, isQueryPoseDirty_ = false;
    LightPhysicsRuntimeDiagnostics diagnostics_;
    std::int32_t diagnosticsFrame_ = -1;
};

}  // namespace game
