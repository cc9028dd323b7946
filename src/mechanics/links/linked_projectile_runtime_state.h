/*
 * Declares the balloon effect, the paths of what hit rules spawn, and the state that lends effects
 * and caches templates. A caller rents an effect, which carries its own copy of the settings, and
 * attaches it to a bullet. EnsurePrefab fills the cache by path, and Dispose shuts the pools down
 * before it empties that cache.
 */
#pragma once

#include "combat/statuses/status_session.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "mechanics/links/linked_projectile_contribution.h"

#include <map>

namespace game {

// Makes a bullet explode and push the further, the larger it is.
class BalloonSizeRuntimeEffect final : public PooledBulletEffect {
public:
    static constexpr int InitialPoolCount = 64;

    // Its fields have their own meaning here: Magnitude is the base radius, Duration the size
    // percent of one step, AreaBonusPercent the growth for each step, AuxiliaryMagnitude the
    // explosion's percent of bullet damage, and TertiaryMagnitude the base knockback.
    LinkedProjectileContribution config;

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;

private:
    // Clears the source object along with the numbers, so an idle effect in the pool doesn't go on
    // referring to a gene.
    void Reset() override { config = {}; }
};

// What hit rules spawn. A template is loaded by its path when the first unit with such a rule comes.
struct LinkedTemplates {
    static constexpr std::string_view LinkedPoisonFogPrefab = "Prefabs/Bullet/Bullet_PoisonFog";
    static constexpr std::string_view LinkedExplosionPrefab = "Prefabs/Bullet/Bullet_Explosion";
    static constexpr std::string_view LinkedInvisibleExplosionPrefab = "Prefabs/Bullet/Bullet_Invisible";
    static constexpr std::string_view LinkedSlowDownFogPrefab = "Prefabs/Bullet/Bullet_SlowdownFog";
    static constexpr std::string_view LinkedWoundExplosionPrefab = "Prefabs/Bullet/Bullet_WoundExplosion";
    static constexpr std::string_view LinkedVoidMatterExplosionPrefab =
        "Prefabs/Bullet/Bullet_VoidMatterExplosion";
    static constexpr std::string_view LinkedBlackholePrefab = "Prefabs/Bullet/Bullet_Blackhole";
    static constexpr std::string_view DirectObliteratorBlackHoleCorePrefab =
        "Prefabs/Bullet/Obliterator_BlackHole";
    static constexpr std::string_view DirectBlackHoleMakerCorePrefab =
        "Prefabs/Bullet/BlackHoleMaker_BlackHole";
    static constexpr std::string_view LinkedContagionLightningPrefab = "Prefabs/Effect/Lightning";
    static constexpr std::string_view LinkedGoreContagionFogPrefab = "Prefabs/Bullet/Bullet_GoreContagionFog";
    static constexpr std::string_view LinkedGoreContagionLightningPrefab =
        "Prefabs/Effect/Lightning_GoreContagion";
    // The same path as the contagion lightning. The cache goes by path, so both names share one
    // entry, and changing one leaves the other as it is.
    static constexpr std::string_view DirectSeedActivationLightningPrefab = "Prefabs/Effect/Lightning";
    static constexpr std::string_view BlastCrystalExplosionPrefab =
        "Prefabs/Bullet/Bullet_BlastCrystalExplosion";
    static constexpr std::string_view LinkedFissionBulletTemplate = "Prefabs/Bullet/FissionCore_Bullet";
    static constexpr std::string_view ExplosiveRocketSmallBulletTemplate =
        "Prefabs/Bullet/ExplosiveRocket_Small_Bullet";
};

// The templates and effect pools of linked shots.
class LinkedProjectileRuntimeState {
public:
    explicit LinkedProjectileRuntimeState(const StatusSession& session);
    void Dispose();

    BulletEffectPools& EffectPools() { return effectPools_; }
    BulletEffectPtr RentBoundaryBounceEffect(float damageBonusPercent, std::int32_t bounceCount);
    BulletEffectPtr RentGeneBounceModifierEffect(const LinkedProjectileContribution& contribution,
                                                 TowerBase* tower);
    // The handler is taken by value and moved into the effect, so what it captures must stay valid
    // for as long as the effect may call it.
    BulletEffectPtr RentCoinGroundPoolEffect(const LinkedProjectileContribution& contribution,
                                             TowerBase* tower, CoinGroundPoolSpawnHandler spawn);
    BulletEffectPtr RentTravelSeedEffect(float distancePerStep, std::int32_t seedsPerStep,
                                         std::int32_t maximumSeeds);
    BulletEffectPtr RentBalloonSizeEffect(const LinkedProjectileContribution& contribution);
    // Loads a template, with its bullet template if it has one, so that no shot waits for it.
    SceneObject* EnsurePrefab(std::string_view path);
    // Empties only the cache. The next EnsurePrefab for a path loads it again, which may then
    // happen during a hit.
    void ClearResources() { templates_.clear(); }

private:
    BulletEffectPools effectPools_;
    BulletEffectPool<BalloonSizeRuntimeEffect> balloonSizeEffectPool_;
    // The transparent comparison lets a string view be looked up without building a string. A
    // reference to an entry also stays good while others are added, which EnsurePrefab relies on
    // during a load.
    std::map<std::string, Ref<SceneObject>, std::less<>> templates_;
};

}  // namespace game
