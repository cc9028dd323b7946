#pragma once

#include "combat/ability_system/values/handles.h"
#include "combat/session/tower_mechanic_dispatch_service.h"
#include "core/prelude.h"
#include "field/bullets/laser_tower_runtime_service.h"
#include "mechanics/towers/tower_modifier_runtime_service.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

class BulletRuntime;
class EnemyBase;
struct BulletHitContext;
struct DamageInfo;
struct ProjectileHitRuleSpec;
struct SeedActivationBuffers;
enum class TowerMechanicKind : std::uint8_t;

class AbilitySystemComponent;
class DynamicGeneRuntimeService;
class GameplayCatalogSet;
class TowerBase;
class WoundRuntimeService;
struct TowerMechanicConfiguration;

// Runs the special mechanism of each kind of tower.
class TowerMechanicRuntimeService {
public:
    TowerMechanicDispatchService* Dispatch() { return &dispatch_; }
    TowerModifierRuntimeService* Modifiers() { return &modifiers_; }
    LaserTowerRuntimeService* LaserTowers() { return &laserTowers_; }

    // UNBUILT: must register the passive ability that starts a mechanism.
    static void RegisterTowerMechanicGameplayDefinitions(GameplayCatalogSet&) {}
    // UNBUILT: must answer that ability.
    AbilityRuntimeId PassiveAbilityId() const { return {}; }
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    void BindDependencies(Dependencies&&...) {}
    // UNBUILT: must keep both.
    void BindDomainServices(WoundRuntimeService&, DynamicGeneRuntimeService&) {}
    // UNBUILT: must also listen to kills, fruits and the level.
    void InitializeTowerMechanicGameplay() { dispatch_.StartListening(); }
    // UNBUILT: must store it and start the mechanism.
    void SetTowerMechanicPassiveConfig(EntityHandle, const TowerMechanicConfiguration&) {}
    // UNBUILT: must drop it and stop the mechanism.
    void RemoveTowerMechanicPassiveConfig(EntityHandle) {}
    // UNBUILT: must let towers activate seeds.
    void TickSeedActivationGameplay() {}
    // UNBUILT: must answer how much armor the tower keeps between rounds.
    float GetTowerMechanicKeepArmorPercent(SceneObject*) const { return {}; }
    // UNBUILT: must answer the bounces that rage adds.
    std::int32_t GetBloodLaserRageBounceBonus(const TowerBase*) const { return {}; }
    // UNBUILT: must say whether the tower gives something to its neighbours.
    bool HasTowerMechanicLinkProvider(std::int32_t /*objectId*/, SceneObject* /*source*/) const { return {}; }
    // UNBUILT: must give it.
    void ApplyTowerMechanicLinkProvider(SceneObject* /*target*/, AbilitySystemComponent*,
                                        std::int32_t /*sourceId*/, std::int32_t /*count*/) {}
    // UNBUILT: must take it all back.
    void ClearTowerMechanicLinkProviders(SceneObject* /*target*/) {}
    // UNBUILT: must forget the tower.
    void OnTowerMechanicEntityReleased(std::int32_t /*objectId*/, bool /*forget*/) {}
    // UNBUILT: must also stop every mechanism.
    void DisposeRuntime() { dispatch_.Dispose(); }
    // UNBUILT: must give the armor that mechanisms keep after a wave.
    std::int32_t GetTowerMechanicKeepArmor(SceneObject*) const { return 0; }
    // UNBUILT: must drop what the mechanism derived from the old content.
    void PrepareTowerForReload(TowerBase*) {}
    // UNBUILT: must work out the bonuses that depend on links.
    void RefreshTowerMechanicLinkDependentBonuses(TowerBase*) {}
    // UNBUILT: must take up the saved state of the mechanism.
    void NotifyTowerRestored(TowerBase*) {}
    // UNBUILT: must freeze the enemy, and grow the beam's damage on one that is frozen.
    void ApplyVeskBeamFreezeAndGrowDamage(BulletRuntime&, EnemyBase*, DamageInfo&,
                                          const ProjectileHitRuleSpec&) {}
    // UNBUILT: must activate the seeds around the hit.
    void ExecuteTowerSeedActivationFirstHit(SceneObject* /*owner*/, EntityHandle, TowerMechanicKind,
                                            BulletRuntime&, const BulletHitContext&, float /*radius*/,
                                            SeedActivationBuffers&) {}

private:
    TowerMechanicDispatchService dispatch_;
    TowerModifierRuntimeService modifiers_;
    LaserTowerRuntimeService laserTowers_;
};

}  // namespace game
