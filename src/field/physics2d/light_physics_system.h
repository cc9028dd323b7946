#pragma once

#include "engine/scene/component.h"
#include "field/physics2d/light_physics_queries.h"
#include "field/physics2d/world/physics_world.h"

#include <span>
#include <vector>

namespace game {

// The light physics world of a scene. It steps all enabled colliders and bodies, answers queries, and tests
// bullets against them. Colliders report themselves; one that is enabled before any system waits for it.
class LightPhysicsSystem final : public Component {
public:
    // The scene's other objects find it when they wake up.
    static constexpr int kOrder = -1000;

    LightPhysicsSystem();
    ~LightPhysicsSystem() override;

    // The enabled one; null when there is none.
    static LightPhysicsSystem* Instance() { return instance_; }

    // ---- settings
    bool AutoSimulate() const { return autoSimulate_; }
    void SetAutoSimulate(bool value);
    bool EnableCollisionEvents() const { return enableCollisionEvents_; }
    void SetEnableCollisionEvents(bool value);
    float GridCellSize() const { return world_.GridCellSize(); }
    // At least 0.1.
    void ConfigureGrid(float cellSize) { world_.ConfigureGrid(cellSize); }
    // Only a description: nothing is held inside.
    LightAABB WorldBounds() const { return {worldCenter_, worldSize_}; }
    void ConfigureWorldBounds(Vector2 center, Vector2 size);
    Vector2 WorldCenter() const { return worldCenter_; }
    Vector2 WorldSize() const { return worldSize_; }

    // ---- queries
    LightPhysicsQueries& Queries() { return queries_; }
    // So that the next queries see a body where it was just put.
    void SynchronizeQueries();

    // ---- steps by hand
    void Simulate();
    void SimulateWithInjectedSnapshots(std::span<const LightColliderSnapshot> snapshots, float seconds);
    void InjectBatchedSnapshots(std::span<const LightColliderSnapshot> snapshots);
    void SimulateCurrentSnapshots();
    // Finds what the snapshots touch, and moves and tells nothing: read CurrentRawCollisionResults(). Indices
    // below the number of colliders mean colliders, the others the snapshots in their order.
    void SimulateInjectedRawOnly(std::span<const LightColliderSnapshot> snapshots,
                                 CollisionPipeline::Pairs pairs = CollisionPipeline::Pairs::All);
    const std::vector<LightRawCollisionResult>& CurrentRawCollisionResults() const {
        return world_.CurrentRawResults();
    }
    // Null for the index of an injected snapshot.
    LightCollider2D* TryGetComponentColliderByCombinedIndex(std::int32_t index);

    // ---- figures
    std::int32_t ActiveColliderCount() { return world_.Registry().ActiveColliderCount(); }
    std::int32_t BroadPhaseCandidateCount() { return world_.Pipeline().LastRun().BroadPhaseCandidateCount; }
    std::int32_t NarrowPhaseHitCount() { return world_.Pipeline().LastRun().NarrowPhaseHitCount; }
    std::int32_t SpatialIndexRebuildCount() const { return world_.Grid().RebuildCount(); }
    LightPhysicsRuntimeDiagnostics RuntimeDiagnostics() { return world_.RuntimeDiagnostics(); }
    void BeginRuntimeDiagnosticsFrame() { world_.BeginRuntimeDiagnosticsFrame(); }

    // ---- called by colliders and bodies; fine without a system
    static void RegisterCollider(LightCollider2D* collider);
    static void UnregisterCollider(LightCollider2D* collider);
    static void MarkColliderStateDirty(LightCollider2D* collider);
    static void MarkColliderShapeDirty(LightCollider2D* collider);
    static void NotifyQueryPoseChanged();
    static bool HadContact(const LightCollider2D& collider);

    void OnEnable() override;
    void OnDisable() override;

private:
    static inline LightPhysicsSystem* instance_ = nullptr;
    // Enabled while there was no system.
    static std::vector<Ref<LightCollider2D>> pendingColliders_;

    Vector2 worldCenter_;
    Vector2 worldSize_{100, 100};
    bool autoSimulate_ = true;
    bool enableCollisionEvents_ = true;
    LightPhysicsWorld world_;
    LightPhysicsQueries queries_;
};

}  // namespace game
