#pragma once

#include "field/bullets/bullet_world.h"

// The parts of a BulletWorld. Only the world uses them; resolver and sink are null in a direct-only world.

namespace game {

struct BulletWorldParts {
    BulletWorld& world;
    BulletRuntimePool& pool;
    IBulletTargetResolver* targetResolver;
    IBulletHitSink* hitSink;
    IBulletAreaTrackingSink* areaTrackingSink;
    IBulletVisualSink& visualSink;
    LightPhysicsQueries* physicsQueries;
};

std::int32_t CurrentFrame();
float DirectionToDegrees(Vector2 direction);
// What the bullet's collider would overlap at that position.
void QueryBulletOverlap(LightPhysicsQueries& queries, const BulletRuntime& bullet, Vector2 position,
                        std::vector<Ref<LightCollider2D>>& results);

// Turns requests into active bullets.
class BulletRuntimeSpawnSystem : private BulletWorldParts {
public:
    explicit BulletRuntimeSpawnSystem(const BulletWorldParts& parts) : BulletWorldParts(parts) {}

    BulletRuntime* Spawn(const BulletSpawnRequest& request);
    bool TrySpawnDerivedBullet(BulletRuntime* sourceBullet, const DerivedBulletRequest& derived);

private:
    void Initialize(BulletRuntime& bullet, const BulletSpawnRequest& request, Vector2 direction);
    LayerMask CollisionMaskFor(const BulletSpawnRequest& request, UnitStandPoint side) const;
    void Announce(BulletRuntime& bullet);
    void ResolveImmediateDerivedBulletHits(BulletRuntime& bullet);
    void SweepAtBirth(BulletRuntime& bullet, Vector2 path, std::int32_t sampleCount);
};

// Ages, steers, moves and grows one bullet.
class BulletRuntimeMotionSystem : private BulletWorldParts {
public:
    explicit BulletRuntimeMotionSystem(const BulletWorldParts& parts) : BulletWorldParts(parts) {}

    // True while the bullet flies on.
    bool UpdateBullet(BulletRuntime& bullet, float deltaTime);
    void RetargetImmediately(BulletRuntime& bullet);
    static void DelayChaseAfterPenetration(BulletMotion& motion);

private:
    void UpdateChase(BulletRuntime& bullet, float deltaTime);
    void TickRetargetCountdown(BulletRuntime& bullet, float deltaTime);
    void Retarget(BulletRuntime& bullet);
    SceneObject* FindRetarget(BulletRuntime& bullet);

    std::vector<Ref<LightCollider2D>> retargetQueryResults_;
};

// Decides what a touch between a projectile and a collider means.
class BulletRuntimeHitResolver : private BulletWorldParts {
public:
    explicit BulletRuntimeHitResolver(const BulletWorldParts& parts) : BulletWorldParts(parts) {}

    void ResolveHit(const BulletHitEvent& hitEvent);

private:
    void ResolveTargetHit(BulletRuntime& bullet, const BulletResolvedTarget& target, BulletHitContext hit);
    void ResolveDirectHit(BulletRuntime& bullet, const BulletHitEvent& hitEvent);
    void EndByFinalHit(BulletRuntime& bullet, const BulletHitContext& hit, Vector3 endPosition);
};

// Damages all that stands in an area, once in each tick interval.
class BulletAreaDamageSystem : private BulletWorldParts {
public:
    explicit BulletAreaDamageSystem(const BulletWorldParts& parts) : BulletWorldParts(parts) {}

    void TickAreaDamage(BulletRuntime& bullet, float deltaTime);

private:
    void ResolveAreaHit(BulletRuntime& bullet, LightCollider2D* collider);

    std::vector<Ref<LightCollider2D>> areaQueryResults_;
};

}  // namespace game
