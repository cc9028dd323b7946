#pragma once

#include "combat/session/session_screen_bounds_cache.h"
#include "field/bullets/bullet_effect_pool.h"
#include "field/bullets/bullet_runtime.h"
#include "mechanics/links/linked_projectile_contribution.h"

#include <functional>

// The effects that genes, food and weapons hang on single bullets.

namespace game {

struct BulletEffectPools;

// Bounces a projectile back into the view, or off what reflects it, a number of times. Each bounce changes
// its damage by a percent, which may be negative.
class ProjectileBoundaryBounceRuntimeEffect final : public PooledBulletEffect,
                                                    public IBulletRuntimeExternalBounceHandler,
                                                    public IBulletBounceBudget,
                                                    public IBulletRuntimeBoundaryBounceHandler {
public:
    static std::shared_ptr<ProjectileBoundaryBounceRuntimeEffect> Rent(BulletEffectPools& pools,
                                                                       float damageBonusPercent,
                                                                       std::int32_t bounceCount);

    bool TryHandleBoundaryBounce(BulletRuntime& bullet) override;
    bool TryHandleExternalBounce(BulletRuntime& bullet, Vector2 hitPosition,
                                 Vector2 reflectedDirection) override;
    std::int32_t ConsumeBounceBudget(std::int32_t requestedCount) override;
    void AddBounceBudget(std::int32_t count);

private:
    void Reset() override { boundsCache_ = nullptr; }
    void ApplyBounceDamage(BulletRuntime& bullet) const;

    std::shared_ptr<SessionScreenBoundsCache> boundsCache_;
    float damageBonusPercent_ = 0;
    std::int32_t remainingBounces_ = 0;
};

// The bounces of the princess's laser: they neither lengthen its life nor wake genes.
class BulletScreenEdgeBounceRuntimeEffect final : public IBulletRuntimeEffect,
                                                  public IBulletRuntimeTickEffect,
                                                  public IBulletRuntimeExternalBounceHandler,
                                                  public IBulletBounceBudget {
public:
    explicit BulletScreenEdgeBounceRuntimeEffect(std::int32_t bounceCount)
        : remainingBounces_(std::max(0, bounceCount)) {}

    void OnTick(BulletRuntime& bullet, float deltaTime, BulletWorld& world) override;
    bool TryHandleExternalBounce(BulletRuntime& bullet, Vector2 hitPosition,
                                 Vector2 reflectedDirection) override;
    std::int32_t ConsumeBounceBudget(std::int32_t requestedCount) override;

private:
    std::int32_t remainingBounces_;
};

// Makes an area drift and pull the enemies around it. It may execute them as it opens, up to some health;
// those who can't be executed are struck.
class BlackHoleCoreRuntimeEffect final : public PooledBulletEffect, public IBulletRuntimeTickEffect {
public:
    struct Settings {
        float radius = 0, strength = 0, driftSpeed = 0;
        float fallbackRotateSpeed = 0;  // For a template that doesn't spin by itself.
        LayerMask enemyLayerMask;
        bool executeOnSpawn = false;
        std::int32_t mostHealth = 0;  // Of whom it executes; 0 is no limit.
        std::int32_t strikeDamage = 0;
    };
    static std::shared_ptr<BlackHoleCoreRuntimeEffect> Rent(BulletEffectPools& pools,
                                                            const Settings& settings);

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;
    void OnTick(BulletRuntime& bullet, float deltaTime, BulletWorld& world) override;

private:
    void Reset() override { attractTimer_ = 0; }
    void AttractEnemiesInRange(BulletWorld& world, Vector2 center) const;
    void ExecuteEnemiesInRange(BulletRuntime& bullet, BulletWorld& world) const;

    Settings settings_;
    float attractTimer_ = 0;
};

// Sows a few seeds for each stretch of the bullet's way, up to a maximum.
class DirectTowerTravelSeedRuntimeEffect final : public PooledBulletEffect, public IBulletRuntimeTickEffect {
public:
    static std::shared_ptr<DirectTowerTravelSeedRuntimeEffect> Rent(BulletEffectPools& pools,
                                                                    float distancePerStep,
                                                                    std::int32_t seedsPerStep,
                                                                    std::int32_t maximumSeeds);

    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override { lastPosition_ = bullet.WorldPosition(); }
    void OnTick(BulletRuntime& bullet, float deltaTime, BulletWorld& world) override;

private:
    void Reset() override;

    float threshold_ = 0, traveled_ = 0;
    std::int32_t seedCountPerStep_ = 0, maxSeedCount_ = 0, placedSeedCount_ = 0;
    Vector3 lastPosition_;
};

// A gene that acts at each bounce, or grants bounces for hitting what is frozen.
class GeneBounceModifierRuntimeEffect final : public PooledBulletEffect {
public:
    static std::shared_ptr<GeneBounceModifierRuntimeEffect> Rent(BulletEffectPools& pools,
                                                                 const LinkedProjectileContribution& provider,
                                                                 TowerBase* sourceTower);

    // These act before the other kinds, and at plates too.
    bool IsTriangleDamage() const { return provider_.Kind == LinkedProjectileRuleKind::BounceDamage; }
    void OnBounce(BulletRuntime& bullet);
    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;

private:
    void Reset() override;
    std::int32_t RollGrantedBounces() const;

    LinkedProjectileContribution provider_;
    Ref<TowerBase> sourceTower_;
    Life poolsLife_;
    BulletEffectPools* pools_ = nullptr;
    std::int32_t progress_ = 0;  // Bounces counted, or bounces granted.
};

using CoinGroundPoolSpawnHandler = std::function<void(BulletRuntime&, const BulletHitContext&, BulletWorld&,
                                                      const LinkedProjectileContribution&, TowerBase*)>;

// Has a pool spawned at the bullet's first hit.
class CoinGroundPoolRuntimeEffect final : public PooledBulletEffect {
public:
    static std::shared_ptr<CoinGroundPoolRuntimeEffect> Rent(BulletEffectPools& pools,
                                                             const LinkedProjectileContribution& provider,
                                                             TowerBase* tower,
                                                             CoinGroundPoolSpawnHandler spawn);

    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;

private:
    void Reset() override;

    LinkedProjectileContribution provider_;
    Ref<TowerBase> tower_;
    CoinGroundPoolSpawnHandler spawn_;  // Empty once it has been used.
};

// The pools of these effects for one combat session. They are open from their making until Shutdown.
struct BulletEffectPools : Receiver {
    BulletEffectPools();
    void Shutdown();

    BulletEffectPool<ProjectileBoundaryBounceRuntimeEffect> boundaryBounces;
    BulletEffectPool<BlackHoleCoreRuntimeEffect> blackHoleCores;
    BulletEffectPool<DirectTowerTravelSeedRuntimeEffect> travelSeeds;
    BulletEffectPool<GeneBounceModifierRuntimeEffect> bounceModifiers;
    BulletEffectPool<CoinGroundPoolRuntimeEffect> coinGroundPools;
    // Null after the shutdown.
    std::shared_ptr<SessionScreenBoundsCache> boundsCache;
};

}  // namespace game
