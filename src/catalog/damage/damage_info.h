#pragma once

#include "core/prelude.h"
#include "core/vocabulary/damage_type.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <functional>
#include <string>

namespace engine {
class SceneObject;
}

namespace game {

class BulletRuntime;
class BulletWorld;
class IBulletHitSink;
class TowerBase;

// What caused a hit.
enum class DamageSourceKind : std::int32_t { Unknown, Bullet, EnemyAttack, Seed, Skill };

// One hit on its way from its source to the last event about it. Each step reads and changes the same record.
// Whoever made or rented it owns it; one from a pool is reset before it is filled again.
struct DamageInfo {
    std::int32_t damage = 0;  // Computed with DamageIntMath.
    float CriHitDamage = 2;
    float CriHitRate = 0;
    DamageType damageType = DamageType::Normal;
    Vector2 dir;
    std::string sourceID;
    Ref<SceneObject> sourceObj;
    Ref<TowerBase> sourceTower;
    bool isCrit = false;
    bool criticalRollResolved = false;
    bool criticalImmunityResolved = false;
    Ref<SceneObject> hitObj;  // Set by areas, weapons and skills; bullets set targetObj.
    Ref<SceneObject> targetObj;
    Vector3 hitPosition;
    DamageSourceKind sourceKind = DamageSourceKind::Unknown;

    // −1: no bullet.
    bool sourceBulletIsGrounded = false;
    bool sourceBulletAtGround = false;
    std::int32_t sourceBulletPenetrationUsed = -1;
    std::int32_t sourceBulletPenetrationLimit = -1;
    bool sourceBulletFinalHit = false;
    // Only while the hit is being resolved: bullets are pooled.
    BulletRuntime* sourceRuntimeBullet = nullptr;
    BulletWorld* sourceRuntimeWorld = nullptr;
    IBulletHitSink* sourceRuntimeHitSink = nullptr;

    // Which steps have run for this record.
    bool beforeHitResolved = false;
    bool combatDamage = false;
    bool combatBeforeHitResolved = false;
    bool executeRuntimeHitStages = false;

    bool isDirectWeaponHit = false;
    std::int32_t sourceSeedRuntimeId = 0;
    bool isDotDamage = false;
    std::int32_t woundBonusDamage = 0;  // That part of `damage`.
    std::int32_t poisonStacksBeforeHit = 0;
    std::int32_t woundStacksBeforeHit = 0;
    bool guardMarkDamageAmplified = false;
    bool armorConnectorDamageTransferred = false;
    bool showZeroDamageText = false;
    bool triggerDamagedEventWhenZeroDamage = false;
    bool ignoreArmor = false;
    float lifeStealRecoveryMultiplier = 1;

    void Reset();
    // For another unit that takes this damage over: its own damage order runs from the start.
    DamageInfo CloneForDamageTransfer() const;
    // Asks the source's bullet world to let the bullet explode on the target. Nothing without a bullet.
    void RequestSourceBulletExplode(SceneObject* target, bool ifFinalBoom) const;

    // The folder of bullets sets it.
    static inline std::function<void(BulletWorld& world, BulletRuntime& bullet, SceneObject* target,
                                     bool ifFinalBoom)>
        explodeBullet;
};

// What a heal did.
struct UnitHealingResult {
    std::int32_t RequestedHealing = 0;
    std::int32_t AppliedHealing = 0;  // By which health rose.
    std::int32_t Overhealing = 0;     // What didn't fit below maximum health.
    bool operator==(const UnitHealingResult&) const = default;
};

}  // namespace game
