#pragma once

#include "field/bullets/hit_rules.h"

namespace game {

class GameplayEntityMap;
struct LinkedProjectileContribution;

// What a session's hits leave for later, and what the genes beside a tower add to all its shots. The
// ProjectileRuntimeService owns it, and hands it out only while the session is active.
class ProjectileHitRuntimeService {
public:
    ProjectileHitRuntimeService(const CombatHostServices& services, GameplayEntityMap& entityMap)
        : services_(services), entityMap_(entityMap) {}
    // Drops the explosions that wait.
    void Dispose() { pendingBurstRedArrowExplosions_.clear(); }

    // It goes off in the next frame's tick.
    void QueueBurstRedArrowExplosion(const HitRuleRun& run, const ProjectileHitRuleSpec& rule);
    void TickDirectTowerProjectileDeferredGameplay(std::int32_t currentFrame);
    // Lava or acid that grows with the coins held.
    void SpawnCoinGroundPools(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world,
                              const LinkedProjectileContribution& contribution, TowerBase* tower);

    std::int32_t ResolveGeneExplosionFlatDamage(const TowerBase* tower) const;
    // 0 when an entity is expected and the tower has another.
    std::int32_t GetGeneProjectileBounceCount(const TowerBase* tower, EntityHandle expectedEntity = {}) const;

private:
    struct DeferredBurstRedArrowExplosion {
        std::int32_t DueFrame = 0;
        Vector3 Position;
        std::int32_t BaseDamage = 0;
        std::string SourceId;
        Ref<SceneObject> SourceObject;
        Ref<TowerBase> SourceTower;
        ProjectileHitRuleSpec Rule;
    };

    void SpawnDeferredBurstRedArrowExplosion(const DeferredBurstRedArrowExplosion& explosion);

    const CombatHostServices& services_;
    GameplayEntityMap& entityMap_;
    std::vector<DeferredBurstRedArrowExplosion> pendingBurstRedArrowExplosions_;
};

}  // namespace game
