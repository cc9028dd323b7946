#pragma once

#include "catalog/records/enemy_data.h"
#include "combat/unit_state/enemies/enemy_health.h"
#include "engine/scene/routine.h"
#include "field/entities/entity_with_data.h"
#include "run/difficulty/difficulty_enemy.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class EnemyAttackController;
class EnemyCombatController;
class EnemyLifecycleController;
class EnemyMovementController;
class EnemyViewController;
class GameplayUnitDefinition;
class LightBody2D;
class LightCircleCollider2D;
struct FrozenStatusSnapshot;

// An enemy on the field: through it everything hurts, heals, pushes or asks one. The object is pooled, so
// each load begins a new life, and a death recycles it inside the call and drops all its listeners.
class EnemyBase : public EntityWithData,
                  public IUnitLifetime,
                  public IUnit,
                  public IDamageable,
                  public ICombatDamageHost,
                  public IDifficultyEnemy {
public:
    using SpawnCallback = std::function<void(EnemyBase*)>;

    // Bullets and areas hit this one; the body's own collider only pushes.
    Ref<LightCircleCollider2D> lifecycleTriggerCollider;

    // The final damage, or a heal as negative damage. The record holds only during the call.
    Event<DamageInfo&> OnHPChanged;
    // With the number of stacks.
    Event<std::int32_t> OnPoisoned;
    // Listeners may change the hit that the enemy is about to deal. One that fails is logged and skipped.
    Event<DamageInfo&> OnUnitAttackBefore, OnCombatAttackBefore;
    // Its attack has hit a tower or a gene.
    Event<DamageInfo&> OnUnitAttackHit, OnCombatAttackHit;
    // True when it faces left now.
    Event<bool> IfUnitFlip;

    EnemyBase();
    ~EnemyBase() override;
    void OnCreate() override;
    void OnStart() override;
    void OnDisable() override;
    void OnDestroy() override;

    // ---- content

    EnemyDataSO* Data() const { return data_.Get(); }
    EntityDataSO* GetEntityData() const override { return data_.Get(); }
    const std::shared_ptr<const GameplayUnitDefinition>& AttributeDefinition() const {
        return attributeDefinition_;
    }
    void LoadData(EntityDataSO* data, const LoadCallback& onLoaded = {}) override;
    void LoadDataByID(const std::string& id, const LoadCallback& onLoaded = {}) override;
    void LoadDataForSpawn(EnemyDataSO* data, const SpawnCallback& onSpawning);
    void LoadEnemyData(EnemyDataSO* data, const LoadCallback& onLoaded, const SpawnCallback& onSpawning);
    UnitPersistenceBinding* Persistence() const { return persistence_.get(); }
    UnitPersistenceBinding* GetPersistenceBinding() override { return persistence_.get(); }
    std::int32_t PersistenceEntityId() const override;

    // ---- parts; null when the template lacks one

    EnemyLifecycleController* LifecycleController() const { return lifecycleController_.Get(); }
    EnemyCombatController* CombatController() const { return combatController_.Get(); }
    EnemyMovementController* MovementController() const { return movementController_.Get(); }
    EnemyAttackController* AttackController() const { return attackController_.Get(); }
    EnemyViewController* ViewController() const { return viewController_.Get(); }
    SpriteRenderer* Sr() const { return sr_.Get(); }
    LightBody2D* Rb() const { return rb_.Get(); }
    engine::Transform* BodyHolderRoot() const { return bodyHolderRoot_.Get(); }
    engine::Transform* BodyRoot() const { return bodyRoot_.Get(); }

    // ---- health; it outgrows 32 bits in late endless rounds

    std::int64_t Health() const { return health_.Health(); }
    std::int64_t MaximumHealth() const { return health_.MaximumHealth(); }
    // These stop at the largest 32-bit number.
    std::int32_t Hp() const override { return ClampLongToInt(Health()); }
    std::int32_t MaxHp() const override { return ClampLongToInt(MaximumHealth()); }
    std::int32_t GetHpAsIntClamped() const { return Hp(); }
    std::int32_t GetMaxHpAsIntClamped() const { return MaxHp(); }
    static std::int32_t ClampLongToInt(std::int64_t value) { return ClampToInt32(value); }
    float GetHpRatio() const;
    bool IsDead() const override { return isDead_; }
    // Neither gone, dead nor back in its pool.
    static bool IsAliveOnField(const EnemyBase* enemy) {
        return enemy && !enemy->IsDead() && enemy->Object().IsActive();
    }

    // Writes are ignored outside a session and after death.
    void SetHp(std::int32_t hp) override;
    void SetMaxHp(std::int32_t maxHp) override;
    void SetHp(std::int64_t current, std::int64_t maximum);
    void SetMaxHp(std::int64_t value, bool fillCurrent);
    void SetCurrentHealth(std::int64_t value, std::string_view reason);
    void SetMaximumHealth(std::int64_t value, bool fillCurrent, std::string_view reason);
    void FillHpTo(std::int64_t value) { SetHp(value, value); }
    void MultiplyHp(float multiplier, bool refill);
    // These two answer with what was really taken or given.
    std::int32_t ApplyHealthDamage(std::int32_t amount, const DamageInfo& hit);
    std::int64_t RecoverHealthResource(std::int64_t amount, bool clipExistingOverflow);

    // For the combat session.
    const EnemyHealthInitialization& HealthInitialization() const { return healthInitialization_; }
    void BindCombatHealth(const std::shared_ptr<AbilitySystemComponent>& abilitySystem,
                          const CombatAttributeSchema& schema);
    void CompleteHealthInitialization() { health_.CompleteInitialization(); }
    void CaptureHealthForDeath() { health_.CaptureDeath(); }

    // Rounded up, and at least 1 for any positive share.
    std::int32_t CalculateDamageFromMaxHpPercent(float percent) const;
    std::int32_t CalculateDamageFromCurrentHpPercent(float percent) const;
    static std::int32_t ClampDoubleToDamageInt(double value);

    // ---- damage, healing, death

    bool BeforeHitted(DamageInfo& hit) override { return OnUnitHitBefore.Ask(hit); }
    bool BeforeCombatDamage(DamageInfo& hit) override { return OnCombatDamageBefore.Ask(hit); }
    void TakeDamage(DamageInfo& hit) override;
    HostDamageResult TakeCombatDamageWithResult(DamageInfo& hit) override;
    // Kills outright, unless the difficulty resists.
    virtual void Executed(DamageInfo& hit);
    void RecoverHp(std::int32_t amount) override { RecoverHpWithResult(amount); }
    UnitHealingResult RecoverHpWithResult(std::int32_t amount) override;
    virtual void RecoverHp(std::int64_t amount);
    virtual void Dead(const std::string& sourceId = {}, SceneObject* sourceObject = nullptr);
    // Back into the pool without a death.
    virtual void Recycle();

    bool WasFrozenWhenKilled() const { return wasFrozenWhenKilled_; }
    std::int32_t LastDamageAmount() const { return lastDamageAmount_; }
    const std::string& LastDamageSourceID() const { return lastDamage_.id; }
    SceneObject* LastDamageSourceObject() const { return lastDamage_.object.Get(); }
    std::int32_t LastDamageSourceSeedRuntimeId() const { return lastDamage_.seedRuntimeId; }
    const std::string& LastDeathSourceID() const { return lastDeath_.id; }
    SceneObject* LastDeathSourceObject() const { return lastDeath_.object.Get(); }
    std::int32_t LastDeathSourceSeedRuntimeId() const { return lastDeath_.seedRuntimeId; }
    void SetDeathSource(const std::string& id, SceneObject* object, std::int32_t seedRuntimeId);
    void MarkAsDead() { isDead_ = true; }

    // Its death doesn't count for the wave, and it is recycled when the wave is cleared.
    bool IgnoreWaveClearRequirementKill() const { return ignoreWaveClearRequirementKill_; }
    void SetIgnoreWaveClearRequirementKill(bool ignore) { ignoreWaveClearRequirementKill_ = ignore; }

    float RuntimeFireDamageTakenBonusPercent() const { return fireDamageTakenBonusPercent_; }
    float RuntimeIceDamageTakenBonusPercent() const { return iceDamageTakenBonusPercent_; }
    void SetRuntimeFireDamageTakenBonus(float percent) {
        fireDamageTakenBonusPercent_ = std::max(0.0f, percent);
    }
    void SetRuntimeIceDamageTakenBonus(float percent) {
        iceDamageTakenBonusPercent_ = std::max(0.0f, percent);
    }
    bool HasFrozenStatus() const;
    bool TryGetFrozenSnapshot(FrozenStatusSnapshot& snapshot) const;

    // ---- its own attacks

    // Both change the hit in place and return it. The second runs the OnUnitAttackBefore listeners first.
    DamageInfo& ProcessCombatAttackBefore(DamageInfo& hit);
    DamageInfo& ProcessAttackBefore(DamageInfo& hit);
    void TriggerOnUnitAttackHit(DamageInfo& hit) { OnUnitAttackHit.Raise(hit); }
    void TriggerOnCombatAttackHit(DamageInfo& hit) { OnCombatAttackHit.Raise(hit); }
    void TriggerOnUnitHurt(DamageInfo& hit) { OnUnitHurt.Raise(hit); }
    void TriggerOnCombatDamageResolving(DamageInfo& hit) { OnCombatDamageResolving.Raise(hit); }
    void TriggerOnHPChanged(DamageInfo& hit) { OnHPChanged.Raise(hit); }
    void TriggerOnUnitDead() { OnUnitDead.Raise(); }
    void TriggerIfUnitFlip() { IfUnitFlip.Raise(facingLeft_); }
    void CallOnPoisoned(std::int32_t stacks) { OnPoisoned.Raise(stacks); }

    // ---- the round and the difficulty

    float RuntimeEnemyAttackDamageMultiplier() const { return attackDamageMultiplier_; }
    float RuntimeEnemySpeedFactor() const { return speedFactor_; }
    // Only from the spawn callback, while the enemy loads.
    void ApplySpawnDifficultyStats(std::string_view ruleId, float healthMultiplier,
                                   float attackMultiplier) override;
    void ClearSpawnDifficultyAttackSources();

    // ---- side, facing and body

    UnitStandPoint StandPoint() const override { return standPoint_; }
    void SwitchStandPoint(UnitStandPoint side) override;
    // Where it walks to. Null until the frame after its spawn.
    SceneObject* BasementTower() const { return basementTower_.Get(); }
    // A unit vector to the dragon; the way it faces when the dragon is missing or right here.
    Vector2 ForwardDirection() const;
    bool FacingLeft() const { return facingLeft_; }
    void SetFacingLeft(bool left, bool forceNotify = false);
    void ApplyFacingVisual();
    void MultiplyBodyScale(float multiplier);
    // How thick it is, also while it flies over everything.
    float BodyRadius() const;
    // For whoever has just scaled or moved it, and reads its body before the next step of the physics.
    void RefreshWorldShape();

    // ---- for the pool and the enemy world

    void OnSpawnedFromPool();
    virtual void FixedTickByEnemyWorld();
    void ClearRuntimeStateForRecycle();

private:
    friend class EnemyCombatController;
    struct HitSource {
        std::string id;
        Ref<SceneObject> object;
        std::int32_t seedRuntimeId = 0;
    };

    void BindParts();
    void InitializeContentState(const LoadCallback& onLoaded, const SpawnCallback& onSpawning);
    void ResetCombatState();
    void ForgetLife();
    void ApplyRoundFactors();
    void ApplySpawnHealth(std::int64_t initialHealth);
    void RecordLastDamage(std::int32_t amount, const DamageInfo& hit);
    AttributeSourceIdentityPtr CreateResourceReason(std::string_view reason, std::string_view resource) const;
    Routine CompleteSpawnLifecycleAfterSpawnSetup();
    void CompleteSpawnLifecycle();

    Ref<EnemyDataSO> data_;
    std::shared_ptr<const GameplayUnitDefinition> attributeDefinition_;
    std::unique_ptr<UnitPersistenceBinding> persistence_;
    Ref<EnemyLifecycleController> lifecycleController_;
    Ref<EnemyCombatController> combatController_;
    Ref<EnemyMovementController> movementController_;
    Ref<EnemyAttackController> attackController_;
    Ref<EnemyViewController> viewController_;
    Ref<SpriteRenderer> sr_;
    Ref<LightBody2D> rb_;
    Ref<engine::Transform> bodyHolderRoot_, bodyRoot_;
    Vector3 bodyBaseLocalScale_{1, 1, 1};

    EnemyHealthBinding health_;
    EnemyHealthInitialization healthInitialization_;
    std::vector<std::string> spawnDifficultyAttackSources_;
    float attackDamageMultiplier_ = 1, speedFactor_ = 1;
    float fireDamageTakenBonusPercent_ = 0, iceDamageTakenBonusPercent_ = 0;
    std::int32_t lastDamageAmount_ = 0;
    HitSource lastDamage_, lastDeath_;

    UnitStandPoint standPoint_ = UnitStandPoint::Monster;
    Ref<SceneObject> basementTower_;
    RoutineHandle spawnLifecycleRoutine_;
    bool spawnLifecycleStarted_ = false;
    bool isDead_ = false;
    bool wasFrozenWhenKilled_ = false;
    bool ignoreWaveClearRequirementKill_ = false;
    bool facingLeft_ = false;
};

// One life of an enemy. It is over once the enemy has died or was recycled, even if the same object is on the
// field again. Ask after every listener and every wait.
class EnemyLife {
public:
    EnemyLife() = default;
    explicit EnemyLife(EnemyBase* enemy)
        : enemy_(enemy), entity_(enemy ? enemy->CombatEntity() : EntityHandle()) {}

    bool IsCurrent() const { return IsSameEntity() && !enemy_->IsDead(); }
    // Still true while its death is being told.
    bool IsSameEntity() const { return enemy_ && entity_.IsValid() && enemy_->CombatEntity() == entity_; }
    // Null once this life is over.
    EnemyBase* Get() const { return IsCurrent() ? enemy_.Get() : nullptr; }
    EntityHandle Entity() const { return entity_; }

private:
    Ref<EnemyBase> enemy_;
    EntityHandle entity_;
};

}  // namespace game
