#pragma once

#include "combat/content/towers/laser_tower_configuration.h"
#include "field/bullets/bullet_effect_pool.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/bullet_trail_visual.h"

namespace game {

class SessionScreenBoundsCache;
class TowerBase;

// A beam is a fast bullet that is drawn only by its trail, and has a number of bounces to spend at the view's
// edges and at plates.
class BeamProjectileEffect : public PooledBulletEffect,
                             public IBulletRuntimeTickEffect,
                             public IBulletRuntimeDerivedEffectFactory,
                             public IBulletRuntimeExternalBounceHandler,
                             public IBulletBounceBudget,
                             public IBulletRuntimeBoundaryBounceHandler {
public:
    struct Beam {
        std::shared_ptr<SessionScreenBoundsCache> boundsCache;
        Ref<SceneObject> trailTemplate;
        std::int32_t remainingBounces = 0;
        float preserveBounceChancePercent = 0;  // That a bounce at the view's edge costs nothing.
    };

    static bool TryResolveDistanceToScreenEdge(SessionScreenBoundsCache& cache, Vector2 origin,
                                               Vector2 direction, float& distance);
    std::int32_t RemainingBounces() const { return beam_.remainingBounces; }

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;
    void OnTick(BulletRuntime& bullet, float, BulletWorld&) override { SyncTrail(bullet); }
    void OnEnd(BulletRuntime& bullet, const BulletEndContext& end, BulletWorld& world) override;
    bool TryHandleBoundaryBounce(BulletRuntime& bullet) override;
    bool TryHandleExternalBounce(BulletRuntime& bullet, Vector2 hitPosition,
                                 Vector2 reflectedDirection) override;
    std::int32_t ConsumeBounceBudget(std::int32_t requestedCount) override;

protected:
    virtual void ApplyBounce(BulletRuntime& bullet, Vector2 position, Vector2 direction);
    virtual BulletTrailLook Look() const;
    void Reset() override;

    Beam beam_;

private:
    void SyncTrail(const BulletRuntime& bullet) const;
    void ReleaseTrail();

    Ref<BulletTrailVisualProxy> trailVisual_;
};

// What the beams of one combat session are made of.
struct LaserTowerAssets {
    Ref<SceneObject> TrailBullet;
    Ref<BulletTemplateAsset> TrailBulletTemplate;
    Ref<SceneObject> LavaArea;
    std::vector<Ref<Sprite>> LavaVariants;
    Ref<SceneObject> Explosion;
};

// The beam of a laser tower, with the lava, seeds, poison and explosions that its configuration asks for.
class LaserProjectileEffect final : public BeamProjectileEffect {
public:
    static constexpr int InitialPoolCount = 64;
    using Pool = BulletEffectPool<LaserProjectileEffect>;

    // A split beam goes on from a copy.
    struct Extras {
        std::shared_ptr<const LaserTowerAssets> assets;
        Ref<TowerBase> sourceTower;
        LaserTowerConfiguration config;
        float bounceExplosionDamageBonusPercent = 0;
        float lavaSpawnChancePercent = 0;
        std::int32_t initialPoisonStack = 0;  // Added to the bullet when it spawns.
        // The beam's damage at its first bounce: later growth doesn't reach its explosions.
        std::optional<std::int32_t> bounceExplosionSourceDamage;
        std::int32_t placedSeedCount = 0;
    };

    static std::shared_ptr<LaserProjectileEffect> Rent(Pool& pool, Beam beam, Extras extras);
    // To the view's edge, or beyond it to whom the beam is aimed at, and one diagonal more for each bounce.
    static std::optional<float> TryResolveScreenPathLength(SessionScreenBoundsCache& cache, Vector2 origin,
                                                           Vector2 direction, std::int32_t bounceCount,
                                                           float distanceToTarget = 0);

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;
    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;
    bool TryHandleBoundaryBounce(BulletRuntime& bullet) override;
    BulletEffectPtr CreateDerivedEffect(BulletRuntime&, Vector2, Vector3, std::int32_t,
                                        SceneObject*) override;

private:
    void ApplyBounce(BulletRuntime& bullet, Vector2 position, Vector2 direction) override;
    BulletTrailLook Look() const override;
    void Reset() override;
    void SpawnBounceExplosion(BulletRuntime& bullet, Vector2 position);
    void TrySpawnLava(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) const;
    void TryPlaceSeed(const BulletRuntime& bullet, const BulletHitContext& hit);

    Pool* pool_ = nullptr;
    BulletWorld* bulletWorld_ = nullptr;
    Extras extras_;
};

// The beam of the blood laser, which also bounces off every enemy that it hits.
class BloodLaserProjectileEffect final : public BeamProjectileEffect {
public:
    using Pool = BulletEffectPool<BloodLaserProjectileEffect>;

    static std::shared_ptr<BloodLaserProjectileEffect> Rent(
        Pool& pool, std::shared_ptr<SessionScreenBoundsCache> boundsCache, SceneObject* trailTemplate,
        std::int32_t bounceCount, float preserveChancePercent);

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;
    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;
    BulletEffectPtr CreateDerivedEffect(BulletRuntime&, Vector2, Vector3, std::int32_t,
                                        SceneObject*) override;

private:
    Pool* pool_ = nullptr;
};

}  // namespace game
