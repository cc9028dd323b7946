#pragma once

#include "field/bullets/bullet_runtime_effect.h"
#include "field/bullets/projectile_hit_rule.h"

#include <functional>

namespace game {

class BulletRuntimeSpawnCapture;
class CombatHostServices;
class EnemyBase;
class GameplayAbilitySystemWorld;
class GameplayEntityMap;
class LinkedProjectileExpansionService;
class ProjectileHitRuntimeService;
class ProjectileSpawnModifierWriter;
struct GuardProjectileSnapshot;
struct LinkedProjectileContribution;
struct LinkedProjectileRuleSet;
struct SeedActivationBuffers;
enum class TowerMechanicKind : std::uint8_t;

// Stands between the bullets and the services of a combat session. Before a tower's shot spawns it gathers
// what is added to it; while the shot flies it has the shot's rules carried out. Unless an operation says
// otherwise, it does nothing while the session is inactive or the service is disposed.
class ProjectileRuntimeService {
public:
    // The bundle is only read after Initialize, so it may still be filling.
    ProjectileRuntimeService(const CombatHostServices& services, GameplayAbilitySystemWorld& world,
                             GameplayEntityMap& entityMap, std::function<bool()> isActive);
    ~ProjectileRuntimeService();
    void Initialize();
    void Dispose();
    bool IsSessionActive() const { return isActive_ && isActive_(); }
    // Null while the session is inactive.
    ProjectileHitRuntimeService* Hits() const { return IsUsable() ? hit_.get() : nullptr; }
    // Lets the explosions go off that were put off to this frame.
    void Tick(std::int32_t currentFrame);

    // ---- building a shot
    void BuildSpawnCapture(TowerBase* tower, BulletRuntimeSpawnCapture& capture);
    void PreloadResources(const LinkedProjectileRuleSet& rules);
    // All that is linked to the tower with this entity.
    void Append(EntityHandle target, ProjectileEffectSpecWriter*& effects, ProjectileHitRuleWriter& rules,
                ProjectileSpawnModifierWriter& modifiers);
    void AppendLinkedExplosionRule(ProjectileHitRuleWriter& rules, TowerBase* tower,
                                   std::int32_t projectileDamage,
                                   const LinkedProjectileContribution& contribution);
    // An explosion at the first hit, with so many percent of the shot's damage.
    void AppendExplosionRule(ProjectileHitRuleWriter& rules, TowerBase* tower, std::int32_t projectileDamage,
                             float radius, float damagePercent);
    void AppendManaProjectileRules(EntityHandle source, bool isWeapon, GameplayEvent& event);

    // ---- what a tower's genes add
    void AccumulateExplosionRadiusBonuses(TowerBase* tower, const BulletInfo* info, float& flatBonus,
                                          float& percentBonus);
    void AccumulateExplosionDamageBonuses(TowerBase* tower, float& percentBonus);
    std::int32_t ResolveExplosionFlatDamage(TowerBase* tower);
    std::int32_t GetGeneProjectileBounceCount(TowerBase* tower);
    bool TryRollExplosionCritical(TowerBase* tower, const BulletInfo* info, float& criticalMultiplier);

    // ---- within a hit
    void ApplyHitEffectSpecs(BulletRuntime& bullet, SceneObject* target);
    void ApplyPostCriticalHitEffectSpecs(BulletRuntime& bullet, SceneObject* target, bool isCritical);
    void ExecuteGuardProjectileBeforeDamage(BulletRuntime& bullet, EnemyBase* enemy, DamageInfo& damageInfo);
    void ApplyGuardProjectileMark(TowerBase* tower, EntityHandle source,
                                  const GuardProjectileSnapshot& snapshot, EnemyBase* enemy,
                                  DamageInfo& damageInfo);
    void ApplyGuardProjectileHit(TowerBase* tower, EntityHandle source, BulletRuntime& bullet,
                                 const BulletHitContext& hit, const GuardProjectileSnapshot& snapshot,
                                 bool isFirstHit, SeedActivationBuffers& buffers);
    void ExecuteTowerSeedActivationFirstHit(SceneObject* owner, EntityHandle entity, TowerMechanicKind kind,
                                            BulletRuntime& bullet, const BulletHitContext& hit, float radius,
                                            SeedActivationBuffers& buffers);

    // ---- a bullet's life
    void RegisterToxicAcidPool(BulletRuntime& bullet);
    void UnregisterToxicAcidPool(BulletRuntime& bullet);
    void ApplyHitLifecycleRules(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                bool damageRejected);
    void ApplyEndLifecycleRules(BulletRuntime& bullet, BulletEndReason reason, SceneObject* target,
                                Vector3 endPosition, BulletWorld& world);

private:
    bool IsUsable() const { return !disposed_ && IsSessionActive(); }
    void AppendSkillSupport(TowerBase* tower, ProjectileHitRuleWriter& rules,
                            BulletRuntimeSpawnCapture& capture);
    void ApplySpecs(BulletRuntime& bullet, SceneObject* target, bool isAfterRoll, bool isCritical);

    const CombatHostServices& services_;
    GameplayAbilitySystemWorld& world_;
    GameplayEntityMap& entityMap_;
    std::function<bool()> isActive_;
    std::unique_ptr<LinkedProjectileExpansionService> expansion_;
    std::unique_ptr<ProjectileHitRuntimeService> hit_;
    bool disposed_ = false;
};

using IProjectileRuntimeService = ProjectileRuntimeService;

}  // namespace game
