#pragma once

#include "field/bullets/bullet_spawn_request.h"

namespace game {

// One shot by its object template. Fields named like those of BulletSpawnRequest mean the same.
struct BulletRuntimeSpawnOptions {
    SceneObject* BulletObjectTemplate = nullptr;  // Gives the bullet's template and its layer.
    game::BulletInfo* BulletInfo = nullptr;
    SceneObject* SourceObject = nullptr;
    TowerBase* SourceTower = nullptr;
    SceneObject* TargetObject = nullptr;
    float DistanceToTarget = 0;
    SceneObject* IgnoreTargetObject = nullptr;
    Vector3 SpawnPosition;
    Vector2 Direction;
    Vector3 RootScale;
    bool OverrideRootScale = false;
    float LifeSpan = 0;
    bool OverrideLifeSpan = false;
    float TickInterval = 0;
    bool OverrideTickInterval = false;
    Sprite* VisualSprite = nullptr;
    bool OverrideVisualSprite = false;
    ProjectileEffectSpecs ExtraHitEffectSpecs;
    std::span<const BulletEffectPtr> ExtraRuntimeEffects;
    std::span<SceneObject* const> IgnoreTargetObjects;
    bool OverrideDamageEachTargetOnlyOnce = false;
    bool DamageEachTargetOnlyOnce = false;
    bool TreatLifeExpiredAsFinalHit = false;
    bool CountsAsDirectWeaponHit = false;
    bool TracksToxicAcidPool = false;
    bool EnableScaleGrowth = false;
    float ScaleGrowthDuration = 0;
    float ScaleGrowthMaxMultiplier = 0;
    float SpawnScaleDuration = 0;
    bool PreserveZeroDirection = false;
    bool SkipProjectileBuilding = false;
    BulletTemplateAsset* TemplateOverride = nullptr;
    BulletFlags AdditionalFlags = BulletFlags::None;
    bool HasExtraHitRule = false;
    ProjectileHitRuleSpec ExtraHitRule;
    BulletEffectPtr ExtraRuntimeEffect;
    bool UseProvidedBulletInfoDirectly = false;
    LavaSpawnEventService* LavaSpawnEvents = nullptr;
};

// An area at a place. Area templates have a radius of 1, so `scale` is the radius in the world. A life span
// or tick interval of 0 means the template's.
struct AreaBulletSpawn {
    SceneObject* objectTemplate = nullptr;
    BulletInfo* info = nullptr;
    SceneObject* sourceObject = nullptr;
    TowerBase* sourceTower = nullptr;
    Vector3 position;
    float scale = 1;
    float lifeSpan = 0;
    float tickInterval = 0;
    std::span<SceneObject* const> ignoreTargetObjects;
    std::optional<bool> damageEachTargetOnlyOnce;
    SceneObject* ignoreTargetObject = nullptr;
    std::span<const BulletEffectPtr> extraRuntimeEffects;
    std::optional<Vector2> directionOverride;
    bool treatLifeExpiredAsFinalHit = false;
    bool countsAsDirectWeaponHit = false;
    SceneObject* targetObject = nullptr;
    ProjectileEffectSpecs extraHitEffectSpecs;
    Sprite* visualSprite = nullptr;
    float scaleGrowthDuration = 0;
    float scaleGrowthMaxMultiplier = 1;
    bool useProvidedBulletInfoDirectly = false;
    bool isExplosion = false;
    bool skipProjectileBuilding = false;
    bool tracksToxicAcidPool = false;
    float spawnScaleDuration = 0;
};

// An area that a live bullet leaves. It is on the towers' side and has that bullet's source.
struct RuntimeAreaSpawn {
    SceneObject* objectTemplate = nullptr;
    Vector3 position;
    float scale = 1;
    float lifeSpan = 0;
    float tickInterval = 0;
    ProjectileEffectSpecs extraHitEffectSpecs;
    std::int32_t damage = 0;
    DamageType damageType = DamageType::Normal;
    Sprite* visualSprite = nullptr;
    bool tracksToxicAcidPool = false;
    std::optional<bool> damageEachTargetOnlyOnce;
    float scaleGrowthDuration = 0;
    float scaleGrowthMaxMultiplier = 1;
    bool isCritical = false;  // Shown as critical; `damage` holds the multiplier already.
    bool isExplosion = false;
    SceneObject* ignoreTargetObject = nullptr;
    BulletEffectPtr extraRuntimeEffect;
    float speed = 0;
    std::optional<Vector2> directionOverride;
    float spawnScaleDuration = 0;
};

// Where weapons, enemies, skills and areas fire. Each call tells whether a bullet became active; that bullet
// is live when the call returns, also in the middle of a tick.
class BulletRuntimeSpawnUtility {
public:
    static bool Spawn(const BulletRuntimeSpawnOptions& options);
    static bool SpawnAreaBullet(const AreaBulletSpawn& area);
    static bool SpawnAreaBulletFromRuntime(BulletWorld* world, BulletRuntime* sourceBullet,
                                           const RuntimeAreaSpawn& area);
    static BulletRuntimeSpawnOptions BuildAreaOptions(SceneObject* objectTemplate, BulletInfo* info,
                                                      SceneObject* sourceObject, TowerBase* sourceTower,
                                                      Vector3 position, float scale, float lifeSpan,
                                                      float tickInterval);
};

}  // namespace game
