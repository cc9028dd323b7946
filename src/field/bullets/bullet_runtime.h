#pragma once

#include "combat/ability_system/flags.h"
#include "engine/base/quaternion.h"
#include "engine/scene/layers.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/bullet_runtime_effect.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/projectile_effect_specs.h"
#include "field/bullets/projectile_hit_rule.h"

namespace game {

class IBulletDirectHitReceiver;
class LavaSpawnEventService;

enum class BulletFlags : std::int32_t {
    None = 0,
    ChaseTarget = 1,
    RotateToVelocity = 2,
    DamageEachTargetOnlyOnce = 4,
    TreatLifeExpiredAsFinalHit = 8,
    CountsAsDirectWeaponHit = 16,
    TracksToxicAcidPool = 32,
    SplitLensDerived = 64,  // Inherited by every bullet derived from this one.
    Explosion = 128,        // Its kills are an explosion's.
};
template <>
inline constexpr bool kIsFlagSet<BulletFlags> = true;

// A direction or scale as short as this counts as not given.
constexpr bool IsNearZero(Vector2 v) {
    return v.SquaredLength() < 1e-10f;
}
constexpr bool IsNearZero(Vector3 v) {
    return v.SquaredLength() < 1e-10f;
}
constexpr Vector3 ScaleOrOne(Vector3 scale) {
    return IsNearZero(scale) ? Vector3::One() : scale;
}

// Where the render backend keeps a bullet.
struct BulletRenderHandle {
    std::int32_t BatchId = 0;
    std::int32_t SlotIndex = 0;
    std::int32_t Version = 0;

    bool IsValid() const { return Version != 0; }
};

struct BulletIdentity {
    std::int32_t InstanceId = 0;
    std::int32_t RuntimeIndex = 0;  // In the world's active list; −1 until it is activated.
    std::int32_t Version = 0;
    std::int32_t TemplateId = 0;
    BulletKind Kind = BulletKind::Projectile;
    BulletFlags Flags = BulletFlags::None;
    BulletRenderHandle RenderHandle;
};

struct BulletMotion {
    Vector2 Position;
    Vector2 PrevPosition;  // Where this frame's sweep begins.
    Vector2 Direction;
    Vector2 SplitLensLastPassDirection;
    float Speed = 0;
    float Acceleration = 0;
    float RotateSpeed = 0;
    float Age = 0;
    float LifeSpan = 0;
    float TraveledDistance = 0;
    // How far away whom it was aimed at stood: it doesn't turn at the view's edge before it has come so far.
    float DistanceToTarget = 0;
    float SearchRadius = 0;
    float ChaseTurnRate = 0;
    float ChaseAngularVelocity = 0;  // Degrees a second.
    float ChaseResumeDelay = 0;
    float DelayBeforeRetarget = 0;
    float RetargetTimer = 0;
    std::int32_t RetargetMissCount = 0;
    bool PendingEnd = false;
    BulletEndReason PendingEndReason = BulletEndReason::None;
    float PendingEndElapsed = 0;
};

struct BulletCombat {
    std::int32_t Damage = 0;
    float CritRate = 0;
    float CritMultiplier = 0;
    game::DamageType DamageType = game::DamageType::Normal;
    float ImpulseStrength = 0;
    std::int32_t PenetrationLimit = 0;
    std::int32_t PenetrationUsed = 0;
    std::int32_t KillCount = 0;
    bool FinalBoomTriggered = false;  // It ends with the hit that is being resolved.
    bool NoDamageApply = false;
    float LifeStealRecoveryMultiplier = 0;
};

struct BulletCollisionState {
    LightColliderShapeType ShapeType = LightColliderShapeType::Circle;
    float Radius = 0;
    Vector2 Size;
    Vector2 Offset;
    LayerMask Mask;
    std::int32_t Layer = 0;
    LightColliderSnapshot Snapshot;  // The last sample of the last sweep.
    std::int32_t LastHitFrame = 0;
    // In this frame its contacts count for nothing: a relay or a bounce has just moved it.
    std::int32_t ExternalCollisionSuppressFrame = 0;
    float TickInterval = 0;
    float TickTimer = 0;
};

struct BulletVisual {
    BulletRenderKind RenderKind = BulletRenderKind::None;
    std::int32_t MaterialId = 0;
    std::int32_t SpriteId = 0;
    Ref<engine::Sprite> Sprite;
    Ref<engine::Material> Material;
    engine::Color Color;
    Vector2 Size;
    float Rotation = 0;  // Degrees; it turns the collider too.
    float Width = 0;
    Vector3 LocalPosition;
    Quaternion LocalRotation;
    Vector3 LocalScale;
    Vector3 RootScale;
    float WorldZ = 0;
    std::int32_t SortingLayerId = 0;
    std::int32_t SortingOrder = 0;
    float FadeDelay = 0;
    float FadeDuration = 0;
    float VisualLifetime = 0;
    float SpawnScaleDuration = 0;
    Ref<SceneObject> ExplosionObjectTemplate;
    bool OverrideVisualEffectTint = false;
    engine::Color VisualEffectTint;
    bool OverrideVisualEffectRippleTint = false;
    engine::Color VisualEffectRippleTint;
    bool HasBlackholeEffect = false;
    BulletBlackholeEffectConfig BlackholeEffect;

    // The root scale, popping in from nearly nothing during SpawnScaleDuration.
    Vector3 GetRenderRootScale(float age) const;
};

// Growth of picture and collider over time, from their values at the spawn.
struct BulletScaleGrowthState {
    bool Active = false;
    float Duration = 0;
    float MaxMultiplier = 0;
    float Elapsed = 0;
    Vector3 BaseRootScale;
    float BaseRadius = 0;
    Vector2 BaseSize;
    Vector2 BaseOffset;
};

struct BulletRefs {
    Ref<SceneObject> SourceObject;
    Ref<TowerBase> SourceTower;
    Ref<SceneObject> TargetObject;
    std::string SourceID;
    UnitStandPoint StandPoint = UnitStandPoint::none;
    std::int32_t SourceEntityId = 0;
    std::int32_t TargetEntityId = 0;
    LavaSpawnEventService* LavaSpawnEvents = nullptr;
};

// Instance ids, sorted. Clearing keeps the memory, so a reused bullet allocates nothing.
class BulletTargetSet {
public:
    // True when the id is new.
    bool Add(std::int32_t id);
    bool Contains(std::int32_t id) const;
    void Clear() { ids_.clear(); }
    std::int32_t Count() const { return static_cast<std::int32_t>(ids_.size()); }
    auto begin() const { return ids_.begin(); }
    auto end() const { return ids_.end(); }

private:
    std::vector<std::int32_t> ids_;
};

// One live bullet. The world's pool owns the record and uses it again: remember it as a BulletHandle.
class BulletRuntime : public Tracked {
public:
    // Set for a direct bullet, whose hits and end go here and not through the rules of the game.
    IBulletDirectHitReceiver* DirectHitReceiver = nullptr;
    BulletIdentity Identity;
    BulletMotion Motion;
    BulletCombat Combat;
    BulletCollisionState Collision;
    BulletVisual Visual;
    BulletScaleGrowthState ScaleGrowth;
    BulletRefs Refs;
    Ref<BulletTemplateAsset> Template;
    ProjectileHitRuleCollection HitRules;
    BulletTargetSet HitTargetIdsThisFrame;
    BulletTargetSet IgnoreTargetIdSet;
    BulletTargetSet KnockbackedTargetIds;
    BulletEffectList Effects;
    ProjectileEffectSpecs HitEffectSpecs;  // The statuses that a hit brings.
    bool Active = false;

    // Active, and its end is not marked yet.
    bool IsFlying() const { return Active && !Motion.PendingEnd; }
    bool HasFlag(BulletFlags flag) const { return HasAny(Identity.Flags, flag); }
    // Its position at the depth where it is drawn.
    Vector3 WorldPosition() const { return {Motion.Position, Visual.WorldZ}; }
    // The source object, else the source tower's; null when both are gone.
    SceneObject* SourceObjectOrTower() const;
    // Its collider as it would stand at that position.
    LightColliderSnapshot ShapeAt(Vector2 position) const;

    void ResetForReuse();
};

// Remembers one life of a bullet record.
class BulletHandle {
public:
    BulletHandle() = default;
    BulletHandle(BulletRuntime* bullet) : bullet_(bullet), version_(bullet ? bullet->Identity.Version : 0) {}

    // Null once that bullet has been recycled.
    BulletRuntime* Get() const {
        BulletRuntime* bullet = bullet_.Get();
        return bullet && bullet->Active && bullet->Identity.Version == version_ ? bullet : nullptr;
    }
    explicit operator bool() const { return Get() != nullptr; }
    bool operator==(const BulletHandle& other) const {
        return bullet_ == other.bullet_ && version_ == other.version_;
    }

private:
    Ref<BulletRuntime> bullet_;
    std::int32_t version_ = 0;
};

}  // namespace game
