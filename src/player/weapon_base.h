#pragma once

#include "combat/unit_state/inspection/unit_read_view.h"
#include "engine/base/quaternion.h"
#include "engine/scene/component.h"
#include "engine/scene/layers.h"
#include "field/entities/shoot_bulletable.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace engine {
class SpriteRenderer;
}

namespace game {

class EnemyBase;
class LightCollider2D;
class PlayerController;
class UnitState;
class WeaponDataSO;
struct BulletRuntimeSpawnOptions;
struct ProjectileHitRuleSpec;

class IWeapon {
public:
    virtual ~IWeapon() = default;
    virtual void OnEquip() {}
    virtual void OnUnequip() {}
};

// What all weapons of the princess share: their numbers, the search for a target, the target that the player
// has locked, aiming, and a plain shot. The weapon's object is a child of hers.
class WeaponBase : public Component, public IShootBulletable, public IWeapon {
public:
    static constexpr std::string_view WeaponDataResourceFolder = "SO/Weapons/";

    // The weapon's id; left empty, it is the object's name. Its record replaces the five numbers below.
    std::string weaponName;
    // Seconds between two attacks.
    float fireRate = 0.2f;
    std::int32_t damage = 10;
    float range = 10;
    float critic = 0;
    float critDamageMultiplier = 2;

    Ref<SceneObject> owner;
    Ref<SceneObject> bulletPrefab;
    float bulletSpeed = 10;
    // The part that turns toward the target, and the muzzle on it.
    Ref<engine::Transform> pivot;
    Ref<engine::Transform> firePoint;
    float rotationSpeed = 10;
    bool autoFire = true;
    float detectionRadius = 8;
    float targetSearchInterval = 0.2f;
    LayerMask targetLayer;
    // The marker over a locked target.
    Ref<SceneObject> manualTargetFXPrefab;
    Vector3 manualTargetFXOffset{0, 0.96f, 0};

    WeaponBase();
    ~WeaponBase() override;
    void OnCreate() override;
    void OnStart() override;
    void OnDestroy() override;

    virtual void Init(SceneObject* carrier) { owner = carrier; }
    virtual bool CanAttack() const { return Clock().Time() >= nextFireTime_; }
    // One plain shot. The caller sets the time of the next.
    virtual void Attack(Vector3 direction);
    // Skills may change the damage here, so it is asked once for each shot.
    BulletInfo GetBulletInfo() override;
    SceneObject* GetSource() const override;
    WeaponDataSO* WeaponData() const { return weaponData_.Get(); }
    std::string ResolveWeaponDataId() const;
    void ApplyWeaponData();

    // ---- numbers

    // Null before the weapon's first frame in a session.
    UnitState* BoundUnitState() const { return weaponState_.get(); }
    UnitState& RequireWeaponState();
    // One flat bonus to attack for each key; 0 removes it.
    void SetAttackContribution(std::string_view sourceKey, float value);
    void RemoveAttackContribution(std::string_view sourceKey);
    float GetAttackContribution(std::string_view sourceKey) const;
    // A bonus of `percent` of the attack. No such bonus counts another, or two would feed each other for
    // ever.
    void SetAttackPercentContribution(std::string_view sourceKey, float percent);
    std::int32_t GetCurrentDamage();
    std::int32_t CurrentDamage() { return GetCurrentDamage(); }
    std::int32_t GetCurrentDamageExcludingContribution(std::string_view sourceKey);
    UnitAttributeView CaptureAttackView();

    // ---- targets

    static bool IsLivingHostileEnemy(const EnemyBase* enemy);
    static bool IsValidAttackTarget(SceneObject* target);
    static void NotifyTargetSelected(const SceneObject* target);
    static constexpr LayerMask GetPlayerWeaponAutoTargetMask() { return {Layers::kEnemy}; }
    static constexpr LayerMask GetPlayerWeaponDamageTargetMask() {
        return {Layers::kEnemy, Layers::kObstacle};
    }
    void EnsurePlayerWeaponAutoTargetLayer() { targetLayer = GetPlayerWeaponAutoTargetMask(); }

    // The player has clicked this enemy or obstacle.
    virtual void SetTarget(SceneObject* target);
    virtual bool CanManuallyLockTarget(SceneObject* target) const { return IsValidAttackTarget(target); }
    SceneObject* ManualLockedTarget() const { return manualLockedTarget_.Get(); }
    void GetTargetsInRange(std::vector<Ref<SceneObject>>& results, Vector2 center, float radius,
                           LayerMask layers);
    // It also becomes the current target.
    SceneObject* GetNearestTarget();
    bool IsTargetWithinAttackRange(const SceneObject* target) const;
    // True when the target is locked afterwards.
    bool ToggleManualLockedTarget(SceneObject* target);
    void ClearManualLockedTarget();
    // True while a lock holds. With its target out of range, the nearest enemy is taken meanwhile.
    bool TryUseManualLockedTarget();
    void UpdateManualLockVisual();

    // ---- aiming

    Vector3 ResolveStableAimOrigin() const;
    // Not normalised. A target right on top of the weapon leaves the aim as it was.
    Vector3 ResolveStableAimDirection(const SceneObject* target) const;
    bool ShouldFaceRightWithDeadZone(Vector3 direction) const;
    // What the last wait has run over in this frame shortens the next, as with the towers.
    void SetNextFireTime() {
        nextFireTime_ = std::max(nextFireTime_, Clock().Time() - Clock().Delta()) + fireRate;
    }
    void PlayWeaponAttackScaleFeedback();

protected:
    // The start-up of a kind of weapon; the record has been applied by then.
    virtual void OnAwake() {}
    virtual std::optional<ProjectileHitRuleSpec> TryBuildAttackHitRule() const;
    // The hostile unit behind a collider; null for anything else.
    virtual SceneObject* ResolveTargetObject(const LightCollider2D* collider) const;
    virtual void OnAttackFeedback() {}

    static bool IsInCombat();
    // True, and the next search is booked, when the time for one has come.
    bool TakeSearchTurn();
    // Follows the lock, or else looks for the nearest enemy when a search is due.
    void RefreshTarget();
    void TurnPivotToward(float degrees, bool facesRight);
    // Turns toward an aim, and keeps the facing while the aim is nearly upright.
    void TurnPivotToward(Vector3 aim);
    // Of unit length; without an aim it is the last shot's direction, or else to the right.
    Vector2 ResolveShotDirection(Vector3 aim) const;
    // A shot of this weapon's bullet from its muzzle. The options point to `info`.
    BulletRuntimeSpawnOptions MakeShot(BulletInfo& info, Vector2 direction) const;

    Ref<SpriteRenderer> sr_;
    Ref<PlayerController> playerController_;
    Ref<SceneObject> currentTarget_;
    Ref<SceneObject> manualLockedTarget_;
    Vector3 lastShootDir_;
    double nextFireTime_ = 0;
    double nextSearchTime_ = 0;
    bool isFacingRight_ = true;
    // It is engaging a target.
    bool hasFindTarget_ = false;

private:
    struct StateHome;

    bool HasLiveState() const;
    UnitAttributeSourcePtr MakeAttackSource(std::string_view sourceKey, float value);

    Ref<WeaponDataSO> weaponData_;
    Ref<SceneObject> manualTargetFXInstance_;
    std::unique_ptr<StateHome> stateHome_;
    std::shared_ptr<UnitState> weaponState_;
    std::vector<std::string> percentKeys_;
};

}  // namespace game
