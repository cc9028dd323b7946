#pragma once

#include "field/bullets/bullet_runtime_spawn_utility.h"

namespace game {

class CombatHostServices;
class EnemyBase;
class GameplayEntityMap;
struct LinkedProjectileContribution;

// Carries out the hit rules that give birth to something: explosions, fogs, further projectiles, pulls,
// contagion, seeds, black holes and pools. A missing template or a failed spawn is logged, and the hit goes
// on. The ProjectileRuntimeService owns it, and calls it only while the session is active.
class ProjectileHitRuntimeService {
public:
    ProjectileHitRuntimeService(const CombatHostServices& services, GameplayEntityMap& entityMap)
        : services_(services), entityMap_(entityMap) {}
    // Drops the explosions that wait.
    void Dispose() { pendingBurstRedArrowExplosions_.clear(); }

    void SpawnDirectTowerFrozenFogArea(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                       const ProjectileHitRuleSpec& rule);
    void SpawnLinkedPoisonFogArea(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                  const ProjectileHitRuleSpec& rule);
    void SpawnLinkedExplosionArea(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                  const ProjectileHitRuleSpec& rule);
    void SpawnLinkedSlowDownFogArea(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                    const ProjectileHitRuleSpec& rule);
    void SpawnLinkedExplosionAndWoundArea(BulletRuntime& bullet, const BulletHitContext& hit,
                                          BulletWorld& world, const ProjectileHitRuleSpec& rule);
    void TriggerLinkedAttractImpulse(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                     const ProjectileHitRuleSpec& rule);
    void TriggerDirectObliteratorBlackHole(BulletRuntime& bullet, const BulletHitContext& hit,
                                           BulletWorld& world, const ProjectileHitRuleSpec& rule);
    void SpawnLinkedFissionProjectiles(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                       const ProjectileHitRuleSpec& rule);
    void TriggerDirectTowerExplosionKnockback(BulletRuntime& bullet, const BulletHitContext& hit,
                                              BulletWorld& world, const ProjectileHitRuleSpec& rule);
    void TriggerDirectTowerContagion(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                     const ProjectileHitRuleSpec& rule);
    void SpawnDirectCoinExplosionArea(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                                      const ProjectileHitRuleSpec& rule);
    void SpawnDirectBlastCrystalExplosionArea(BulletRuntime& bullet, const BulletHitContext& hit,
                                              BulletWorld& world, const ProjectileHitRuleSpec& rule);
    void TriggerDirectTowerSeedActivation(BulletRuntime& bullet, const BulletHitContext& hit,
                                          const ProjectileHitRuleSpec& rule);
    void TriggerLinkedPlaceSeed(BulletRuntime& bullet, const BulletHitContext& hit,
                                const ProjectileHitRuleSpec& rule);
    void TriggerDirectFinalSeedDrop(BulletRuntime& bullet, SceneObject* target, Vector3 endPosition,
                                    const ProjectileHitRuleSpec& rule);
    void SpawnExplosiveRocketSplitProjectiles(BulletRuntime& bullet, SceneObject* target, Vector3 endPosition,
                                              BulletWorld& world, const ProjectileHitRuleSpec& rule);
    void TriggerDirectBlackHoleMaker(BulletRuntime& bullet, SceneObject* target, Vector3 endPosition,
                                     BulletWorld& world, const ProjectileHitRuleSpec& rule);
    void SpawnCoinGroundPools(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                              const LinkedProjectileContribution& contribution, TowerBase* tower);

    void SpawnDirectBlastPiercerExplosionArea(BulletRuntime& bullet, EnemyBase& enemy,
                                              const DamageInfo& damageInfo,
                                              const ProjectileHitRuleSpec& rule);
    // It goes off in the next frame's tick.
    void QueueBurstRedArrowExplosion(BulletRuntime& bullet, EnemyBase& enemy, const DamageInfo& damageInfo,
                                     const ProjectileHitRuleSpec& rule);
    void TickDirectTowerProjectileDeferredGameplay(std::int32_t currentFrame);

    void ApplyWeightGeneHitRule(EnemyBase* enemy, DamageInfo* damageInfo, const ProjectileHitRuleSpec& rule);
    std::int32_t ResolveGeneExplosionFlatDamage(const TowerBase* tower) const;
    // 0 when an entity is expected and the tower has another.
    std::int32_t GetGeneProjectileBounceCount(const TowerBase* tower, EntityHandle expectedEntity = {}) const;

    // Both lie at the bullet's depth.
    static Vector3 ResolveLinkedFirstHitPosition(const BulletRuntime& bullet, const BulletHitContext& hit);
    static Vector3 ResolveLinkedTargetCenteredPosition(const BulletRuntime& bullet,
                                                       const BulletHitContext& hit);

private:
    // An object template by its path, with what to say when it is missing or its spawn fails.
    struct AreaKind {
        std::string_view path;
        std::string_view missingWarning;
        std::string_view failureWarning;
    };
    struct DeferredBurstRedArrowExplosion {
        std::int32_t DueFrame = 0;
        Vector3 Position;
        std::int32_t BaseDamage = 0;
        float Radius = 0;
        std::int32_t WoundStack = 0;
        std::string SourceId;
        ProjectileStatusService* ProjectileStatuses = nullptr;
        Ref<SceneObject> SourceObject;
        Ref<TowerBase> SourceTower;
    };
    struct BlackHoleCore {
        std::string_view path;
        float scale = 1;
        DamageType damageType = DamageType::Normal;
        bool executeOnSpawn = false;
        float fallbackRotateSpeed = 0;
    };

    static TowerBase* SourceTowerOf(const BulletRuntime& bullet, const ProjectileHitRuleSpec& rule);
    static SceneObject* SourceObjectOf(const BulletRuntime& bullet, const TowerBase* tower);
    static float FinalRadius(BulletRuntime& bullet, BulletWorld& world, TowerBase* tower, float baseRadius);
    // Of the rule's radius.
    static RuntimeAreaSpawn ExplosionOf(BulletRuntime& bullet, BulletWorld& world,
                                        const ProjectileHitRuleSpec& rule, std::int32_t baseDamage);

    SceneObject* LoadTemplate(std::string_view path);
    // Null, and a warning once, when it is missing.
    SceneObject* RequireTemplate(std::string_view path, std::string_view missingWarning);
    static void WarnUnlessGunIsGone(const BulletRuntime& bullet, std::string_view warning);
    bool SpawnArea(const AreaKind& kind, BulletRuntime& bullet, BulletWorld& world, RuntimeAreaSpawn& area);
    void SpawnDeferredBurstRedArrowExplosion(const DeferredBurstRedArrowExplosion& explosion);
    void SpawnDirectBlackHolePair(BulletRuntime& bullet, BulletWorld& world, Vector3 position,
                                  const ProjectileHitRuleSpec& rule, const BlackHoleCore& core);
    void SpawnDirectTowerContagionLightning(BulletWorld& world, const EnemyBase& source, Vector3 position,
                                            float radius, bool isGore);
    void SpawnDirectSeedActivationLightning(Vector3 origin, std::span<const Vector3> targets);

    const CombatHostServices& services_;
    GameplayEntityMap& entityMap_;
    std::vector<DeferredBurstRedArrowExplosion> pendingBurstRedArrowExplosions_;
};

}  // namespace game
