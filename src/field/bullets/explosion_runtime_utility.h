#pragma once

#include "field/bullets/bullet_runtime_spawn_utility.h"

// Every explosion of the game gets its radius and damage here, so that a tower's bonuses count everywhere.
// What is missing (tower, info) adds nothing.

namespace game {

class EnemyBase;

struct ExplosionDamageResult {
    std::int32_t Damage = 0;
    bool IsCritical = false;

    // So that an area shows the hit as critical without multiplying it again.
    void ApplyCriticalStateTo(BulletInfo* info) const;
};

struct ExplosionRadiusRuntimeUtility {
    static constexpr float MaxExplosionRadius = 10;
    static constexpr float NoCap = -1;

    static TowerBase* ResolveSourceTower(TowerBase* preferred, const BulletInfo* info,
                                         const SceneObject* sourceObject);
    static float ResolveFinalRadius(float baseRadius, TowerBase* sourceTower, const BulletInfo* info,
                                    float maxFinalRadius);
    static float ResolveFinalRadius(float baseRadius, const BulletEndContext& end, float maxFinalRadius);
};

struct ExplosionDamageRuntimeUtility {
    static ExplosionDamageResult ResolveFinalDamageResult(std::int32_t baseDamage, TowerBase* sourceTower,
                                                          const BulletInfo* info);
    static ExplosionDamageResult ResolveFinalDamageResult(std::int32_t baseDamage,
                                                          const BulletEndContext& end);
    static std::int32_t ResolveFinalDamage(std::int32_t baseDamage, TowerBase* sourceTower,
                                           const BulletInfo* info);
    static std::int32_t ResolveFinalDamage(std::int32_t baseDamage, const BulletEndContext& end);
    static bool TryRollCritical(TowerBase* sourceTower, const BulletInfo* info, float& criticalMultiplier);
};

// Tells a tower's items of the kills by its explosions.
struct ExplosionKillRuntimeUtility {
    static bool HasExplosionKillListener(TowerBase* sourceTower);
    static void NotifyExplosionKill(TowerBase* sourceTower, EnemyBase* enemy);
};

struct BulletExplosionEffectUtility {
    // The area's source tower, and whether that hears of kills, follow from its info and source object. The
    // info is copied with its speed: leave that 0, or the explosion drifts.
    static bool SpawnExplosionBullet(AreaBulletSpawn explosion);
};

}  // namespace game
