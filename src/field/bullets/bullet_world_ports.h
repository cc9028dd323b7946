#pragma once

#include "core/vocabulary/unit_stand_point.h"
#include "engine/base/ref.h"
#include "engine/scene/layers.h"
#include "field/bullets/bullet_runtime_effect.h"

#include <span>

// What the bullet world asks of the game: who can be hit, what a hit does, and how bullets are drawn.

namespace game {

class EnemyBase;
class IDamageable;
class IUnit;

// A bullet has begun to touch a collider.
struct BulletHitEvent {
    BulletRuntime* Bullet = nullptr;
    Ref<LightCollider2D> TargetCollider;
    std::int32_t TargetInstanceId = 0;
    Vector2 Normal;  // From the bullet toward the collider.
    Vector2 ContactPoint;
    bool HasContactPoint = false;
};

// The unit behind a collider.
struct BulletResolvedTarget {
    SceneObject* HitObject = nullptr;
    IUnit* TargetUnit = nullptr;
    IDamageable* Damageable = nullptr;
    std::int32_t EntityId = 0;  // The hit object's instance id.
};

struct BulletHitSinkRequest {
    BulletRuntime* Bullet = nullptr;
    BulletResolvedTarget Target;
    LightCollider2D* TargetCollider = nullptr;
    Vector3 HitPosition;
    Vector2 DamageDirection;
    bool IsFinalHit = false;
    bool IsAreaHit = false;
};

// Turns hits into damage.
class IBulletHitSink {
public:
    virtual ~IBulletHitSink() = default;
    virtual void BeginBatch() = 0;
    virtual void EndBatch() = 0;
    // True when a lens or plate has taken the contact, and nothing else is to come of it.
    virtual bool TryHandleSpecialCollision(BulletWorld& world, BulletRuntime& bullet,
                                           const BulletHitEvent& hitEvent) = 0;
    // Null when the target refuses. The record is the sink's, and good until the outermost batch ends.
    virtual DamageInfo* TryApplyHit(BulletWorld& world, const BulletHitSinkRequest& request) = 0;
    virtual void ApplyProjectileHitLifecycle(BulletRuntime& bullet, const BulletHitContext& hit,
                                             BulletWorld& world, bool damageRejected) = 0;
    virtual void ApplyProjectileEndLifecycle(BulletRuntime& bullet, BulletEndReason reason,
                                             SceneObject* targetObject, Vector3 endPosition,
                                             BulletWorld& world) = 0;
    // The enemy calls these two while it takes the damage: after its critical roll, and after its health
    // has dropped.
    virtual void ApplyPostCriticalHitEffects(BulletRuntime* bullet, EnemyBase* enemy,
                                             DamageInfo& damageInfo) = 0;
    virtual void ApplyPostDamageHitRules(BulletRuntime* bullet, EnemyBase* enemy, DamageInfo& damageInfo) = 0;
    virtual void OnBulletSpawned(std::int32_t activeCount) = 0;
    virtual void OnBulletRecycled(std::int32_t killCount, std::int32_t activeCount) = 0;
    virtual void OnBulletEnding(BulletRuntime& bullet, BulletEndReason reason, SceneObject* targetObject,
                                SceneObject* rawTargetObject, Vector3 endPosition) = 0;
    virtual void Dispose() = 0;
};

// A hit sink that also derives from this hears of the bullets flagged TracksToxicAcidPool.
class IBulletAreaTrackingSink {
public:
    virtual ~IBulletAreaTrackingSink() = default;
    virtual void RegisterToxicAcidPool(BulletRuntime& bullet) = 0;
    // Called at the end and again at recycling.
    virtual void UnregisterToxicAcidPool(BulletRuntime& bullet) = 0;
};

// Knows the sides of the game.
class IBulletTargetResolver {
public:
    virtual ~IBulletTargetResolver() = default;
    virtual void BeginBatch() = 0;
    virtual void EndBatch() = 0;
    virtual bool IsAliveObject(const SceneObject* targetObject) const = 0;
    // False spares a chasing bullet its search.
    virtual bool HasPotentialTarget(const BulletRuntime& bullet) const = 0;
    virtual LayerMask ResolveCollisionMask(UnitStandPoint standPoint) const = 0;
    virtual LayerMask ResolveRetargetMask(UnitStandPoint standPoint) const = 0;
    virtual bool TryResolveTarget(LightCollider2D* collider, BulletResolvedTarget& target) = 0;
    virtual bool CanDamageTarget(const BulletRuntime& bullet, const BulletResolvedTarget& target) const = 0;
    virtual void AddIgnoreTarget(BulletRuntime& bullet, SceneObject* targetObject) const = 0;
    virtual void OnBulletRetargeted(BulletRuntime& bullet) = 0;
    virtual void Dispose() = 0;
};

class IBulletVisualSink {
public:
    virtual ~IBulletVisualSink() = default;
    // While something still fades, the world is ticked even without bullets.
    virtual bool HasTransientVisuals() const = 0;
    virtual std::int32_t VisibleRenderCount() const = 0;
    virtual std::int32_t FadingRenderCount() const = 0;
    virtual void RegisterBullet(BulletRuntime& bullet) = 0;
    virtual void RecycleBullet(BulletRuntime& bullet) = 0;
    virtual void SyncBullet(BulletRuntime& bullet) = 0;
    virtual void Render() = 0;
    virtual void PlayImpact(BulletRuntime& bullet, const BulletHitContext& hit) = 0;
    virtual void PlayAreaPulse(BulletRuntime& bullet) = 0;
    virtual void Dispose() = 0;
};

class IBulletRenderBackend {
public:
    virtual ~IBulletRenderBackend() = default;
    virtual bool HasTransientVisuals() const = 0;
    virtual std::int32_t VisibleRenderCount() const = 0;
    virtual std::int32_t FadingRenderCount() const = 0;
    virtual void RegisterBullet(BulletRuntime& bullet) = 0;
    virtual void SyncBullet(BulletRuntime& bullet) = 0;
    virtual void Render() = 0;
    virtual void NotifyBulletRecycled(BulletRuntime& bullet) = 0;
    virtual void Dispose() {}
};

class IBulletCollisionBackend {
public:
    virtual ~IBulletCollisionBackend() = default;
    // Empties `hitEvents`, then lists each new contact of a flying projectile, in the order of resolution.
    virtual void Simulate(std::span<BulletRuntime* const> bullets,
                          std::vector<BulletHitEvent>& hitEvents) = 0;
};

// Looks at every ordinary bullet between its move and its sweep. It takes part while it is entered in
// BulletRuntimePreCollisionProcessorRegistry.
class IBulletRuntimePreCollisionProcessor {
public:
    virtual ~IBulletRuntimePreCollisionProcessor() = default;
    // Asked once in each tick.
    virtual bool ShouldProcess(float deltaTime) = 0;
    virtual bool ShouldRecycle(BulletRuntime& bullet) = 0;
};

// For a processor that also changes bullets; called before ShouldRecycle.
class IBulletRuntimePreCollisionModifier {
public:
    virtual ~IBulletRuntimePreCollisionModifier() = default;
    virtual void Process(BulletRuntime& bullet) = 0;
};

// A processor leaves before it is destroyed.
class BulletRuntimePreCollisionProcessorRegistry {
public:
    static void Register(IBulletRuntimePreCollisionProcessor* processor);
    static void Unregister(IBulletRuntimePreCollisionProcessor* processor);
    static std::int32_t Count();
    // Null beyond the end.
    static IBulletRuntimePreCollisionProcessor* Get(std::int32_t index);
};

// Takes the hits and the end of a direct bullet. It must outlive its bullets.
class IBulletDirectHitReceiver {
public:
    virtual ~IBulletDirectHitReceiver() = default;
    // Null when the collider is nothing to hit.
    virtual SceneObject* TryResolveTarget(BulletRuntime& bullet, LightCollider2D& collider) = 0;
    // False when the hit doesn't count.
    virtual bool OnHit(BulletRuntime& bullet, SceneObject& target, Vector3 position) = 0;
    virtual void OnEnded(BulletRuntime& bullet, BulletEndReason reason) = 0;
};

}  // namespace game
