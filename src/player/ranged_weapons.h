#pragma once

#include "core/vocabulary/audio_key.h"
#include "field/bullets/bullet_world_ports.h"
#include "player/bullet_interception.h"
#include "player/weapon_base.h"

// The weapons that shoot at the nearest enemy, or at the one that the player has locked.
namespace game {

// The gun, and any other weapon that fires plain bullets. It takes one interval to aim at a new target.
class DefaultWeapon final : public WeaponBase {
public:
    static constexpr std::string_view GunWeaponId = "Gun";

    // The chance, in percent, that a bullet of the gun kills outright.
    float gunExecuteChance = 5;

    void OnUpdate() override;
    void OnDisable() override { ClearManualLockedTarget(); }
    void SetTarget(SceneObject* target) override { ToggleManualLockedTarget(target); }
    BulletInfo GetBulletInfo() override;

private:
    void OnAwake() override;
    std::optional<ProjectileHitRuleSpec> TryBuildAttackHitRule() const override;
    void OnAttackFeedback() override;
};

// What bow and laser share: they fire as soon as they may, and stop enemy bullets close to the princess.
class GuardingRangedWeapon : public WeaponBase, public IBulletRuntimePreCollisionProcessor {
public:
    bool damageEachTargetOnlyOnce = true;
    // The sound and her own twitch come no more often than this, in seconds.
    float attackFeedbackInterval = 0.16f;
    Ref<engine::Transform> bodyGuardCenter;
    float bodyGuardRadius = 0.45f;
    bool onlyGuardDuringCombat = true;
    bool playDeflectParticle = true;
    std::string deflectParticleId = "OnTowerHit";

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;
    void SetTarget(SceneObject* target) override { ToggleManualLockedTarget(target); }
    void Attack(Vector3 aim) override;
    BulletInfo GetBulletInfo() override;
    bool ShouldProcess(float deltaTime) override;
    bool ShouldRecycle(BulletRuntime& bullet) override;

protected:
    struct Kind {
        std::string_view damageSourceId;
        std::string_view bulletPath;
        Audio::AudioKey sound;
        std::int32_t penetration;
    };

    explicit GuardingRangedWeapon(const Kind& kind) : kind_(kind) {}
    virtual bool Fire(BulletRuntimeSpawnOptions& shot);

private:
    void OnAwake() override;
    void OnAttackFeedback() override;

    Kind kind_;
    DeflectEffect deflect_;
    double nextFeedbackTime_ = 0;
};

// Its arrows wound.
class BowWeapon final : public GuardingRangedWeapon {
public:
    std::int32_t woundStackPerHit = 1;

    BowWeapon();

private:
    std::optional<ProjectileHitRuleSpec> TryBuildAttackHitRule() const override;
};

// Its shot is a hidden bullet with a bright trail. It passes through everything, and bounces off the screen's
// edge.
class LaserWeapon final : public GuardingRangedWeapon {
public:
    std::int32_t screenEdgeBounceCount = 1;
    // The shot lives only as long as it needs to cross the range, but no less than the minimum.
    bool limitLifeSpanToRange = false;
    float minimumLaserLifeSpan = 0.08f;
    bool attachTrailVisual = true;

    LaserWeapon();
    float ResolveLaserLifeSpan() const;

private:
    bool Fire(BulletRuntimeSpawnOptions& shot) override;
};

}  // namespace game
