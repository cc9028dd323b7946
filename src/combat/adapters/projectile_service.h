#pragma once

#include "combat/ability_system/definitions/projectile_requests.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/adapters/wait_list.h"
#include "engine/registry/asset.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/bullet_runtime_effect.h"

#include <deque>
#include <unordered_map>

namespace game {

class BulletTemplateAsset;
class GameplayAbilitySystemWorld;
class GameplayEntityMap;

struct ProjectileCatalogEntry {
    std::int32_t ProjectileId = 0;
    Ref<BulletTemplateAsset> Template;
    UnitStandPoint StandPoint = UnitStandPoint::none;
    std::int32_t BulletLayer = 0;
    std::string SourceAssetId;
};

class ProjectileCatalogAsset : public DataAsset {
public:
    using Catalog = std::unordered_map<std::int32_t, ProjectileCatalogEntry>;

    std::vector<ProjectileCatalogEntry> entries;

    // Throws at the first entry that is incomplete or repeats an id.
    void BuildRuntimeCatalog(Catalog& destination) const;
};

// Fires the projectiles of abilities as bullets, and resolves their hits through the ability system in place
// of the bullets' own sink. Its bullets share it, so it must be owned by a shared_ptr, and be disposed before
// its world.
class ProjectileService final : public IProjectileService,
                                public IBulletRuntimeEffect,
                                public IBulletRuntimeValidatedHitHandler,
                                public std::enable_shared_from_this<ProjectileService> {
public:
    ProjectileService(GameplayAbilitySystemWorld& gasWorld, const GameplayEntityMap& entityMap,
                      const ProjectileCatalogAsset& catalogAsset);

    static DamageType ResolveDamageType(std::int32_t damageTypeId);

    ProjectileHandle Spawn(const GameplayProjectileSpawnRequest& request) override;
    // One waiter of each kind for a projectile. An end cancels the wait for a hit.
    Task<GameplayProjectileHit> WaitHitAsync(ProjectileHandle projectile, CancellationToken token) override;
    Task<> WaitEndAsync(ProjectileHandle projectile, CancellationToken token) override;
    bool End(ProjectileHandle projectile) override;
    // Ends all projectiles and cancels all waits.
    void Dispose();

    bool ResolveValidatedHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) override;
    void OnEnd(BulletRuntime& bullet, const BulletEndContext& end, BulletWorld& world) override;

private:
    struct ProjectileSlot {
        bool Active = false;
        std::int32_t Generation = 1;
        std::int32_t BulletInstanceId = 0, BulletVersion = 0;
        Ref<BulletRuntime> Bullet;
        EntityHandle Source;
        InternedText SourceId;
        bool IsFromEnemy = false;
        std::vector<GameplayEffectSpec> HitEffects;
    };

    ProjectileSlot* Find(ProjectileHandle projectile);
    ProjectileHandle HandleOf(const BulletRuntime& bullet) const;
    ProjectileHandle RentSlot();
    void Invalidate(ProjectileHandle projectile);

    GameplayAbilitySystemWorld& gasWorld_;
    const GameplayEntityMap& entityMap_;
    ProjectileCatalogAsset::Catalog projectileCatalog_;
    std::unordered_map<std::int32_t, std::int32_t> slotByBulletInstanceId_;
    WaitList<ProjectileHandle, GameplayProjectileHit> hitWaiters_;
    WaitList<ProjectileHandle> endWaiters_;
    BulletInfo spawnInfo_;
    // Listeners spawn during a hit: slots never move, and one that is freed in it rests until it is over.
    std::deque<ProjectileSlot> slots_;
    std::vector<std::int32_t> freeSlots_, deferredFreeSlots_;
    std::int32_t runtimeCallbackDepth_ = 0;
    bool disposed_ = false;
};

}  // namespace game
