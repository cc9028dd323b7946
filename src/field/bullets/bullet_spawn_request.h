#pragma once

#include "field/bullets/bullet_runtime.h"

#include <span>

namespace game {

// All that the world needs to start one bullet. It is read during the call and not kept.
struct BulletSpawnRequest {
    IBulletDirectHitReceiver* DirectHitReceiver = nullptr;
    LayerMask DirectCollisionMask;
    BulletTemplateAsset* Template = nullptr;
    const BulletInfo* Info = nullptr;  // Null is a default record.
    std::span<const ProjectileHitRuleSpec> HitRules;
    std::span<const BulletEffectPtr> RuntimeEffects;
    ProjectileEffectSpecs* HitEffectSpecs = nullptr;  // The bullet takes what is in them.
    // One of these two is needed.
    TowerBase* SourceTower = nullptr;
    SceneObject* SourceObject = nullptr;
    SceneObject* TargetObject = nullptr;  // Chased, and aimed at when there is no direction.
    float DistanceToTarget = 0;           // For a shot that is aimed at somebody but not given a target.
    SceneObject* IgnoreTargetObject = nullptr;
    std::span<SceneObject* const> IgnoreTargetObjects;
    Vector2 SpawnPosition;
    Vector2 Direction;
    std::int32_t BulletLayer = 0;  // Negative means the template's.
    Vector3 RootScale;             // Zero means the template's.
    bool OverrideLifeSpan = false;
    float LifeSpan = 0;
    bool OverrideTickInterval = false;
    float TickInterval = 0;
    bool OverrideVisualSprite = false;
    Sprite* VisualSprite = nullptr;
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
    BulletFlags AdditionalFlags = BulletFlags::None;
    LavaSpawnEventService* LavaSpawnEvents = nullptr;  // Null means the source tower's.
};

// A projectile outside the rules of the game: its receiver decides what it hits and what that does.
struct BulletDirectSpawnRequest {
    BulletTemplateAsset* Template = nullptr;
    SceneObject* Source = nullptr;
    Vector2 Position;
    Vector2 Direction;
    float Speed = 0;
    float LifeSpan = 0;
    std::int32_t Penetration = 0;
    std::int32_t Layer = 0;
    LayerMask CollisionMask;
    IBulletDirectHitReceiver* Receiver = nullptr;
};

// A bullet that a live one gives birth to. Without template defaults it has its source's looks and the rest
// of its life.
struct DerivedBulletRequest {
    Vector2 direction;
    Vector3 spawnPosition;
    std::int32_t damage = 0;
    SceneObject* targetObject = nullptr;
    std::span<const BulletEffectPtr> extraRuntimeEffects;
    BulletTemplateAsset* templateOverride = nullptr;
    bool useTemplateDefaults = false;
    BulletFlags additionalFlags = BulletFlags::None;
    bool forceTargetChasing = false;
    bool inheritSourceProjectileEffects = true;
};

}  // namespace game
