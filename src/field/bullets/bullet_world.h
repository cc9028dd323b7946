#pragma once

#include "field/bullets/bullet_spawn_request.h"
#include "field/bullets/bullet_world_ports.h"

namespace game {

class BulletAreaDamageSystem;
class BulletRuntimeHitResolver;
class BulletRuntimeMotionSystem;
class BulletRuntimePool;
class BulletRuntimeSpawnSystem;
class LightPhysicsQueries;

// What the world has done in one frame, for the profiler.
struct BulletFrameStatistics {
    std::int32_t frame = -1;
    std::int32_t queuedHits = 0;
    std::int32_t attemptedHits = 0;
    std::int32_t resolvedHits = 0;
    std::int32_t finalHits = 0;
    std::int32_t hitRules = 0;
    std::int32_t runtimeEffects = 0;
    std::int32_t endRequests = 0;
    std::int32_t endEffects = 0;
};

// All live bullets of a scene. A bullet that ends is only marked; the world recycles it later in the tick.
// The collaborators are borrowed and must outlive the world; Dispose disposes them too.
class BulletWorld {
public:
    BulletWorld(IBulletTargetResolver* targetResolver, IBulletHitSink* hitSink, IBulletVisualSink& visualSink,
                LightPhysicsQueries* physicsQueries);
    // A world for direct bullets only.
    BulletWorld(IBulletVisualSink& visualSink, LightPhysicsQueries* physicsQueries);
    ~BulletWorld();
    // Recycles every bullet, so that sinks and receivers hear of it.
    void Dispose();

    // ---- spawning; null or false when the request is declined
    BulletRuntime* Spawn(const BulletSpawnRequest& request);
    BulletRuntime* SpawnDirect(const BulletDirectSpawnRequest& request);
    // A derived bullet hits what it overlaps on its first step at once.
    bool TrySpawnDerivedBullet(BulletRuntime* sourceBullet, const DerivedBulletRequest& request);
    bool TrySpawnDerivedBullet(BulletRuntime* sourceBullet, Vector2 direction, Vector3 spawnPosition,
                               std::int32_t damage, SceneObject* targetObject = nullptr,
                               const BulletEffectPtr& extraRuntimeEffect = nullptr);
    bool TrySpawnDerivedBulletWithTemplate(BulletRuntime* sourceBullet, Vector2 direction,
                                           Vector3 spawnPosition, std::int32_t damage,
                                           SceneObject* targetObject, BulletTemplateAsset* bulletTemplate,
                                           bool forceTargetChasing = false,
                                           bool inheritSourceProjectileEffects = true);

    // ---- ending
    // False for a bullet that isn't active.
    bool RequestEnd(BulletRuntime* bullet);
    // From within a hit: the shot goes no further, and what it does at a hit it still does. An area has no
    // way to go, and stays for everybody else.
    static void RequestBulletExplode(BulletRuntime* bullet, bool ifFinalBoom);
    // Runs the end's rules and effects now.
    void MarkPendingEnd(BulletRuntime& bullet, BulletEndReason reason, SceneObject* targetObject,
                        SceneObject* rawTargetObject, Vector3 endPosition);

    // ---- one tick, as BulletWorldDriver runs it
    // Moves all bullets, and tells whether any is left to sweep.
    bool BeginTick(float deltaTime);
    std::vector<BulletHitEvent>& CollisionHitEvents() { return hitEvents_; }
    void CompleteCollisionQuery();
    // A bullet or hit that fails doesn't hold up the others: the tick's first failure is thrown here, at its
    // very end.
    void FinishTick();
    float CurrentTickDeltaTime() const { return currentTickDeltaTime_; }

    // ---- hits
    void ResolveHit(const BulletHitEvent& hitEvent);
    void OnBulletPenetrated(BulletRuntime& bullet, bool targetKilled);
    void BeginResolveHitsBatch();
    void EndResolveHitsBatch();
    std::int32_t ResolveHitsDepth() const { return resolveHitsDepth_; }
    // Runs `work` inside a batch, which ends also when it throws.
    template <class Work>
    void RunHitBatch(Work&& work);
    void RecordResolvedHit(std::int32_t hitRuleCount, std::int32_t runtimeEffectCount, bool isFinalHit);

    // ---- the numbers of a live bullet as a BulletInfo
    struct SnapshotReturn {
        BulletWorld* world;
        void operator()(BulletInfo* info) const;
    };
    // Goes back to the world's pool when it ends.
    using InfoSnapshot = std::unique_ptr<BulletInfo, SnapshotReturn>;
    InfoSnapshot RentBulletInfoSnapshot(const BulletRuntime& bullet);
    static BulletInfo BuildBulletInfoSnapshot(const BulletRuntime& bullet);
    static void FillBulletInfoSnapshot(const BulletRuntime& bullet, BulletInfo& info);
    static float ResolveLifeStealRecoveryMultiplier(float value) { return value > 0 ? value : 1; }

    // ---- pool
    void Prewarm(std::int32_t count);
    // Makes at most `budget` bullets toward a reserve, so call it in every frame for a while.
    void PrepareReserve(std::int32_t minimumTotal, std::int32_t spareCount, std::int32_t budget);
    std::int32_t ActiveCount() const;
    std::int32_t PoolCount() const;
    // Spawning appends to it and recycling reorders it: walk it by index.
    const std::vector<BulletRuntime*>& ActiveBullets() const;
    BulletRuntime* ActiveBulletByInstanceId(std::int32_t instanceId) const;

    // ---- questions
    bool OverlapCircle(Vector2 center, float radius, LayerMask layerMask,
                       std::vector<Ref<LightCollider2D>>& results);
    bool HasTransientVisuals() const { return visualSink_.HasTransientVisuals(); }
    std::int32_t VisibleRenderCount() const { return visualSink_.VisibleRenderCount(); }
    std::int32_t FadingRenderCount() const { return visualSink_.FadingRenderCount(); }
    const BulletFrameStatistics& FrameStatistics() { return CurrentStatistics(); }

    static void ClearFrameHitTargets(BulletRuntime& bullet) { bullet.HitTargetIdsThisFrame.Clear(); }
    // True when the target is new in this frame.
    static bool AddFrameHitTarget(BulletRuntime& bullet, std::int32_t entityId) {
        return bullet.HitTargetIdsThisFrame.Add(entityId);
    }
    static void AddIgnoreTarget(BulletRuntime& bullet, std::int32_t entityId) {
        bullet.IgnoreTargetIdSet.Add(entityId);
    }
    // Counter-clockwise.
    static Vector2 RotateOffset(Vector2 offset, float degrees);

    // For the world's systems: runs the work of one bullet or hit, and keeps its failure for FinishTick.
    template <class Work>
    void Isolate(Work&& work);

private:
    BulletFrameStatistics& CurrentStatistics();
    void KeepFirstHitsForNextSweep();
    void RunPreCollisionProcessors(float deltaTime);
    void RunEndEffects(BulletRuntime& bullet, BulletEndContext context);
    void RecycleEnded();
    void RecycleAt(std::int32_t index);
    void KeepFailure(std::exception_ptr failure);

    IBulletTargetResolver* targetResolver_;
    IBulletHitSink* hitSink_;
    IBulletAreaTrackingSink* areaTrackingSink_;
    IBulletVisualSink& visualSink_;
    LightPhysicsQueries* physicsQueries_;
    std::unique_ptr<BulletRuntimePool> runtimePool_;
    std::unique_ptr<BulletRuntimeSpawnSystem> spawnSystem_;
    std::unique_ptr<BulletRuntimeMotionSystem> motionSystem_;
    std::unique_ptr<BulletAreaDamageSystem> areaDamageSystem_;
    std::unique_ptr<BulletRuntimeHitResolver> hitResolver_;
    std::vector<BulletHitEvent> hitEvents_;
    std::vector<std::unique_ptr<BulletInfo>> bulletInfoPool_;
    BulletFrameStatistics statistics_;
    std::exception_ptr tickFailure_;
    std::int32_t resolveHitsDepth_ = 0;
    float currentTickDeltaTime_ = 0;
    bool hasPendingCollisionResults_ = false;
};

template <class Work>
void BulletWorld::RunHitBatch(Work&& work) {
    BeginResolveHitsBatch();
    try {
        work();
    } catch (...) {
        EndResolveHitsBatch();
        throw;
    }
    EndResolveHitsBatch();
}

template <class Work>
void BulletWorld::Isolate(Work&& work) {
    try {
        work();
    } catch (...) {
        KeepFailure(std::current_exception());
    }
}

}  // namespace game
