#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>

#include "combat/ability_system/values/handles.h"
#include "combat/content/towers/tower_mechanic_configuration.h"
#include "combat/session/tower_mechanic_dispatch_service.h"
#include "core/prelude.h"
#include "field/bullets/laser_projectile_effects.h"
#include "field/bullets/laser_tower_runtime_service.h"
#include "mechanics/towers/tower_modifier_runtime_service.h"
#include "seeds/seed_activation.h"

namespace game {

class AbilitySystemComponent;
class BulletRuntime;
class EnemyBase;
class GameplayCatalogSet;
class LevelManager;
class TowerBase;
class TowerMechanicRuntimeBinding;
struct BulletHitContext;
struct DamageInfo;
struct ProjectileHitRuleSpec;
struct StatusSession;

// Runs the special mechanism of each kind of tower. An entity is configured when it is registered, and has a
// binding for as long as its passive ability runs. The service hands the events of the level on to the
// bindings, and answers for them; without a binding every answer is 0.
class TowerMechanicRuntimeService : public Receiver {
public:
    static void RegisterTowerMechanicGameplayDefinitions(GameplayCatalogSet& catalogs);

    explicit TowerMechanicRuntimeService(const StatusSession& session);
    ~TowerMechanicRuntimeService();
    void InitializeTowerMechanicGameplay();
    // Every step runs, whatever fails.
    void DisposeRuntime();
    bool IsSessionCurrent() const;

    AbilityRuntimeId PassiveAbilityId() const { return passiveAbilityId_; }
    TowerMechanicDispatchService* Dispatch() { return &dispatch_; }
    TowerModifierRuntimeService* Modifiers() { return &modifiers_; }
    LaserTowerRuntimeService* LaserTowers() { return &laserTowers_; }
    SeedActivationRuntimeService* SeedActivations() { return &seedActivations_; }

    // ---- the life of a mechanism
    void SetTowerMechanicPassiveConfig(EntityHandle entity, const TowerMechanicConfiguration& configuration);
    void RemoveTowerMechanicPassiveConfig(EntityHandle entity);
    bool HasLivePassiveAbility(EntityHandle entity) const { return passiveRuns_.contains(entity); }
    void ActivateTowerMechanic(EntityHandle entity);
    void DeactivateTowerMechanic(EntityHandle entity);
    void OnTowerMechanicEntityReleased(std::int32_t objectId, bool forgetReusableState);
    void SetTowerMechanicTagMagnitudes(const TowerBase* tower, float magnitude, float secondaryMagnitude = 0);
    void PrepareTowerForReload(TowerBase* tower);
    void NotifyTowerRestored(TowerBase* tower);
    void RefreshTowerMechanicLinkDependentBonuses(TowerBase* tower);

    // ---- seeds
    void TickSeedActivationGameplay();
    TowerBase* TryResolveSeedActivationTarget(const SceneObject* owner, EntityHandle entity,
                                              TowerMechanicKind kind) const;
    void NotifySeedActivationCompleted(const SceneObject* owner, EntityHandle entity, TowerMechanicKind kind,
                                       std::int32_t activatedCount,
                                       std::span<const SeedHandle> createdHandles);
    void ExecuteTowerSeedActivationFirstHit(SceneObject* owner, EntityHandle entity, TowerMechanicKind kind,
                                            BulletRuntime& bullet, const BulletHitContext& hit, float radius,
                                            SeedActivationBuffers& buffers);

    // ---- what a tower has from its mechanism
    const TowerMechanicConfiguration* TryGetConfiguration(const TowerBase* tower) const;
    float GetTowerWeightAttackBonus(const TowerBase* tower) const;
    float GetTowerCoinAttackPercent(const TowerBase* tower) const;
    float GetTowerNeighborSellAttackBonus(const TowerBase* tower) const;
    float GetTowerArmorAttackBonus(const TowerBase* tower) const;
    float GetCrimsonDetonatorExplosionRadiusBonusPct(const TowerBase* tower) const;
    std::int32_t GetBloodLaserRageBounceBonus(const TowerBase* tower) const;
    float GetTowerMechanicProjectileTagMagnitude(const TowerBase* tower) const;
    // What its attacks or freezes have added in this fight.
    float GetTowerTemporaryCombatWeight(const TowerBase* tower) const;

    // ---- towers that protect the armor of their neighbours
    bool HasTowerMechanicLinkProvider(std::int32_t objectId, const SceneObject* source) const;
    void ApplyTowerMechanicLinkProvider(SceneObject* target, AbilitySystemComponent*, std::int32_t sourceId,
                                        std::int32_t count);
    void ClearTowerMechanicLinkProviders(SceneObject* target) {
        modifiers_.ClearTowerMechanicLinkProviders(target);
    }
    // They all keep a share of the armor; none keeps a flat amount.
    std::int32_t GetTowerMechanicKeepArmor(const SceneObject*) const { return 0; }
    float GetTowerMechanicKeepArmorPercent(const SceneObject* owner) const {
        return modifiers_.GetTowerMechanicKeepArmorPercent(owner);
    }
    float ResolveOrdinaryKeepArmorPercent(const SceneObject* source, const SceneObject* target) const;
    float ResolveOrdinaryDamageNegateChance(const SceneObject* source) const;
    static float ResolveKeepArmorPercent(const TowerMechanicConfiguration& configuration, float tagMagnitude,
                                         bool isFrostItem);

    // Freezes the enemy; each frozen one that the beam passes makes it stronger.
    void ApplyVeskBeamFreezeAndGrowDamage(BulletRuntime& bullet, EnemyBase* enemy, DamageInfo& hit,
                                          const ProjectileHitRuleSpec& rule);

private:
    friend class TowerMechanicPassiveAbility;
    friend class TowerMechanicRuntimeBinding;
    using Binding = TowerMechanicRuntimeBinding;
    using BindingPtr = std::shared_ptr<Binding>;

    BindingPtr FindBinding(std::int32_t objectId) const;
    BindingPtr FindBinding(const SceneObject* owner) const;
    BindingPtr TryGetTowerMechanicBinding(const TowerBase* tower) const;
    // Its tower is alive, and its entity valid.
    bool IsActive(const Binding& binding) const;
    void DisposeBinding(std::int32_t objectId);
    // Calls each chosen binding that is still active when its turn comes.
    void DispatchTo(FunctionRef<bool(const Binding&)> isChosen, FunctionRef<void(Binding&)> handle);

    void EnsureTowerMechanicLevelEvents();
    void DispatchTowerMechanicCombatStart();
    void DispatchTowerMechanicCombatEnd();
    void DispatchTowerMechanicEnemyKilled(EnemyBase* enemy, std::int32_t killerEntityId);
    void DispatchTowerMechanicAnyEnemyDead(EnemyBase* enemy, const std::string& sourceId);
    void DispatchTowerMechanicFruitCreated();

    const StatusSession& session_;
    TowerMechanicDispatchService dispatch_;
    TowerModifierRuntimeService modifiers_;
    LaserTowerRuntimeService laserTowers_;
    SeedActivationRuntimeService seedActivations_;
    BulletEffectPool<BloodLaserProjectileEffect> bloodLaserEffectPool_;
    std::shared_ptr<SessionScreenBoundsCache> bloodLaserBoundsCache_;

    AbilityRuntimeId passiveAbilityId_;
    std::unordered_map<EntityHandle, TowerMechanicConfiguration> configurations_;
    // The latest run of each entity's ability: an earlier one that ends late must not switch it off.
    std::unordered_map<EntityHandle, std::uint64_t> passiveRuns_;
    std::uint64_t lastPassiveRun_ = 0;
    // By the id of the tower's object.
    OrderedMap<std::int32_t, BindingPtr> bindings_;
    // What dispatches walk; a nested one uses the part behind that of the outer.
    std::vector<BindingPtr> workspace_;

    Ref<LevelManager> levelManager_;
    SubscriptionBag levelEvents_;
    Subscription fruitCreated_;
    bool disposed_ = false;
};

}  // namespace game
