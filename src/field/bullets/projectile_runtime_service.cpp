#include "field/bullets/projectile_runtime_service.h"

#include "field/bullets/projectile_hit_runtime_service.h"
#include "mechanics/links/linked_projectile_expansion_service.h"

namespace game {

// UNBUILT: every operation forwards to the session's services.
ProjectileRuntimeService::ProjectileRuntimeService(const CombatHostServices& services,
                                                   GameplayAbilitySystemWorld& world,
                                                   GameplayEntityMap& entityMap,
                                                   std::function<bool()> isActive)
    : services_(services), world_(world), entityMap_(entityMap), isActive_(std::move(isActive)) {
    (void)services_;
    (void)world_;
    (void)entityMap_;
}
ProjectileRuntimeService::~ProjectileRuntimeService() = default;
void ProjectileRuntimeService::Initialize() {}
void ProjectileRuntimeService::Dispose() {}
void ProjectileRuntimeService::Tick(std::int32_t) {}
void ProjectileRuntimeService::BuildSpawnCapture(TowerBase*, BulletRuntimeSpawnCapture&) {}
void ProjectileRuntimeService::PreloadResources(const LinkedProjectileRuleSet&) {}
void ProjectileRuntimeService::Append(EntityHandle, ProjectileEffectSpecWriter*&, ProjectileHitRuleWriter&,
                                      ProjectileSpawnModifierWriter&) {}
void ProjectileRuntimeService::AppendLinkedExplosionRule(ProjectileHitRuleWriter&, TowerBase*, std::int32_t,
                                                         const LinkedProjectileContribution&) {}
void ProjectileRuntimeService::AppendExplosionRule(ProjectileHitRuleWriter&, TowerBase*, std::int32_t, float,
                                                   float) {}
void ProjectileRuntimeService::AppendManaProjectileRules(EntityHandle, bool, GameplayEvent&) {}
void ProjectileRuntimeService::AccumulateExplosionRadiusBonuses(TowerBase*, const BulletInfo*, float&,
                                                                float&) {}
void ProjectileRuntimeService::AccumulateExplosionDamageBonuses(TowerBase*, float&) {}
std::int32_t ProjectileRuntimeService::ResolveExplosionFlatDamage(TowerBase*) {
    return {};
}
std::int32_t ProjectileRuntimeService::GetGeneProjectileBounceCount(TowerBase*) {
    return {};
}
bool ProjectileRuntimeService::TryRollExplosionCritical(TowerBase*, const BulletInfo*, float&) {
    return {};
}
void ProjectileRuntimeService::AddArmorToSource(TowerBase*, std::int32_t) {}
void ProjectileRuntimeService::ApplyHitEffectSpecs(BulletRuntime&, SceneObject*) {}
void ProjectileRuntimeService::ApplyPostCriticalHitEffectSpecs(BulletRuntime&, SceneObject*, bool) {}
void ProjectileRuntimeService::ExecuteGuardProjectileBeforeDamage(BulletRuntime&, EnemyBase*, DamageInfo&) {}
void ProjectileRuntimeService::ApplyGuardProjectileMark(TowerBase*, EntityHandle,
                                                        const GuardProjectileSnapshot&, EnemyBase*,
                                                        DamageInfo&) {}
void ProjectileRuntimeService::ApplyGuardProjectileHit(TowerBase*, EntityHandle, BulletRuntime&,
                                                       const BulletHitContext&,
                                                       const GuardProjectileSnapshot&, bool,
                                                       SeedActivationBuffers&) {}
void ProjectileRuntimeService::ExecuteTowerSeedActivationFirstHit(SceneObject*, EntityHandle,
                                                                  TowerMechanicKind, BulletRuntime&,
                                                                  const BulletHitContext&, float,
                                                                  SeedActivationBuffers&) {}
void ProjectileRuntimeService::ApplyWeightGeneHitRule(EnemyBase*, DamageInfo*, const ProjectileHitRuleSpec&) {
}
void ProjectileRuntimeService::SpawnBlastPiercerExplosion(BulletRuntime&, EnemyBase&, const DamageInfo&,
                                                          const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::QueueBurstRedArrowExplosion(BulletRuntime&, EnemyBase&, const DamageInfo&,
                                                           const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::RegisterFrozenFogOnKill(EnemyBase*, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::RegisterToxicAcidPool(BulletRuntime&) {}
void ProjectileRuntimeService::UnregisterToxicAcidPool(BulletRuntime&) {}
void ProjectileRuntimeService::ApplyHitLifecycleRules(BulletRuntime&, const BulletHitContext&, BulletWorld&,
                                                      bool) {}
void ProjectileRuntimeService::ApplyEndLifecycleRules(BulletRuntime&, BulletEndReason, SceneObject*, Vector3,
                                                      BulletWorld&) {}
void ProjectileRuntimeService::SpawnDirectTowerFrozenFogArea(BulletRuntime&, const BulletHitContext&,
                                                             BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnLinkedPoisonFogArea(BulletRuntime&, const BulletHitContext&, BulletWorld&,
                                                        const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnLinkedExplosionArea(BulletRuntime&, const BulletHitContext&, BulletWorld&,
                                                        const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnLinkedSlowDownFogArea(BulletRuntime&, const BulletHitContext&,
                                                          BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnLinkedExplosionAndWoundArea(BulletRuntime&, const BulletHitContext&,
                                                                BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerLinkedAttractImpulse(BulletRuntime&, const BulletHitContext&,
                                                           BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerDirectObliteratorBlackHole(BulletRuntime&, const BulletHitContext&,
                                                                 BulletWorld&, const ProjectileHitRuleSpec&) {
}
void ProjectileRuntimeService::SpawnLinkedFissionProjectiles(BulletRuntime&, const BulletHitContext&,
                                                             BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerDirectTowerExplosionKnockback(BulletRuntime&, const BulletHitContext&,
                                                                    BulletWorld&,
                                                                    const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerDirectTowerContagion(BulletRuntime&, const BulletHitContext&,
                                                           BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnDirectCoinExplosionArea(BulletRuntime&, const BulletHitContext&,
                                                            BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnDirectBlastCrystalExplosionArea(BulletRuntime&, const BulletHitContext&,
                                                                    BulletWorld&,
                                                                    const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerDirectTowerSeedActivation(BulletRuntime&, const BulletHitContext&,
                                                                const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerLinkedPlaceSeed(BulletRuntime&, const BulletHitContext&,
                                                      const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerDirectFinalSeedDrop(BulletRuntime&, SceneObject*, Vector3,
                                                          const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnExplosiveRocketSplitProjectiles(BulletRuntime&, SceneObject*, Vector3,
                                                                    BulletWorld&,
                                                                    const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::TriggerDirectBlackHoleMaker(BulletRuntime&, SceneObject*, Vector3,
                                                           BulletWorld&, const ProjectileHitRuleSpec&) {}
void ProjectileRuntimeService::SpawnCoinGroundPools(BulletRuntime&, const BulletHitContext&, BulletWorld&,
                                                    const LinkedProjectileContribution&, TowerBase*) {}

}  // namespace game
