/*
 * Applies a tower's explosion bonuses to a base radius or damage, and passes on kills by
 * explosions, without keeping any state. The overloads that take a BulletEndContext first look for
 * the tower behind the bullet and then go the same way as the others. Unlike Explosion::Make,
 * nothing here fills in a missing shot or applies the rocket model, and the largest radius is up
 * to the caller.
 */
#include "field/bullets/explosion_runtime_utility.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_base.h"
#include "skills/catalogue/global_bonus_skills.h"

namespace game {
namespace {

ProjectileRuntimeService* ProjectilesOf(const TowerBase* tower) {
    return tower ? tower->ProjectileRuntime() : nullptr;
}

TowerBase* SourceTowerOf(const BulletEndContext& end) {
    return ExplosionRadiusRuntimeUtility::ResolveSourceTower(end.SourceTower, end.BulletInfo,
                                                             end.SourceObject);
}

}  // namespace

// The damage already holds the multiplier, so the info gets a multiplier of 1, and a rate of 100
// or 0 that leaves nothing to chance.
void ExplosionDamageResult::ApplyCriticalStateTo(BulletInfo* info) const {
    if (!info) return;
    info->CriHitDamage = 1;
    info->CriHitRate = IsCritical ? 100 : 0;
}

// The first tower found wins: the one given, then the shooter in the info, then the source object.
// An info whose source is no tower doesn't end the search.
TowerBase* ExplosionRadiusRuntimeUtility::ResolveSourceTower(TowerBase* preferred, const BulletInfo* info,
                                                             const SceneObject* sourceObject) {
    if (preferred) return preferred;
    if (TowerBase* shooter = info && info->sourceObj ? info->sourceObj->TryGet<TowerBase>() : nullptr)
        return shooter;
    return sourceObject ? sourceObject->TryGet<TowerBase>() : nullptr;
}

float ExplosionRadiusRuntimeUtility::ResolveFinalRadius(float baseRadius, TowerBase* sourceTower,
                                                        const BulletInfo* info, float maxFinalRadius) {
    float flatBonus = 0, percentBonus = Skill_Firework::GlobalExplosionRadiusBonus;
    if (ProjectileRuntimeService* projectiles = ProjectilesOf(sourceTower))
        projectiles->AccumulateExplosionRadiusBonuses(sourceTower, info, flatBonus, percentBonus);
    // Each factor is held at 0 by itself, since two negative ones would multiply to a positive
    // radius: base 1 with -3 flat and a bonus of -2 would give 2.
    const float radius = std::max(0.0f, baseRadius + flatBonus) * std::max(0.0f, 1 + percentBonus);
    // A limit of 0 or less means no limit.
    return maxFinalRadius > 0 ? std::min(radius, maxFinalRadius) : radius;
}

float ExplosionRadiusRuntimeUtility::ResolveFinalRadius(float baseRadius, const BulletEndContext& end,
                                                        float maxFinalRadius) {
    return ResolveFinalRadius(baseRadius, SourceTowerOf(end), end.BulletInfo, maxFinalRadius);
}

// A base below 1 gives an empty result. With a service at hand each call makes its own critical
// roll, so two calls for the same blast can differ; resolve once and pass the result on.
ExplosionDamageResult ExplosionDamageRuntimeUtility::ResolveFinalDamageResult(std::int32_t baseDamage,
                                                                              TowerBase* sourceTower,
                                                                              const BulletInfo* info) {
    if (baseDamage < 1) return {};
    ProjectileRuntimeService* projectiles = ProjectilesOf(sourceTower);
    if (!projectiles) return {baseDamage, false};
    float percentBonus = 0, criticalMultiplier = 1;
    projectiles->AccumulateExplosionDamageBonuses(sourceTower, percentBonus);
    const std::int32_t damage = DamageIntMath::Multiply(
        DamageIntMath::Add(baseDamage, projectiles->ResolveExplosionFlatDamage(sourceTower)),
        1 + percentBonus);
    if (!TryRollCritical(sourceTower, info, criticalMultiplier)) return {damage, false};
    return {DamageIntMath::Multiply(damage, std::max(1.0f, criticalMultiplier)), true};
}

ExplosionDamageResult ExplosionDamageRuntimeUtility::ResolveFinalDamageResult(std::int32_t baseDamage,
                                                                              const BulletEndContext& end) {
    return ResolveFinalDamageResult(baseDamage, SourceTowerOf(end), end.BulletInfo);
}

// Gives the number alone: it may hold a critical's multiplier, but the caller can't tell.
std::int32_t ExplosionDamageRuntimeUtility::ResolveFinalDamage(std::int32_t baseDamage,
                                                               TowerBase* sourceTower,
                                                               const BulletInfo* info) {
    return ResolveFinalDamageResult(baseDamage, sourceTower, info).Damage;
}

std::int32_t ExplosionDamageRuntimeUtility::ResolveFinalDamage(std::int32_t baseDamage,
                                                               const BulletEndContext& end) {
    return ResolveFinalDamageResult(baseDamage, end).Damage;
}

bool ExplosionDamageRuntimeUtility::TryRollCritical(TowerBase* sourceTower, const BulletInfo* info,
                                                    float& criticalMultiplier) {
    // Reset first, so that the caller has a neutral multiplier even when there is no tower or
    // service to roll.
    criticalMultiplier = 1;
    ProjectileRuntimeService* projectiles = ProjectilesOf(sourceTower);
    return projectiles && projectiles->TryRollExplosionCritical(sourceTower, info, criticalMultiplier);
}

bool ExplosionKillRuntimeUtility::HasExplosionKillListener(TowerBase* sourceTower) {
    DamageLifecycleService* items = sourceTower ? sourceTower->DamageLifecycle() : nullptr;
    return items && items->HasDamageLifecycleExplosionListener(sourceTower);
}

void ExplosionKillRuntimeUtility::NotifyExplosionKill(TowerBase* sourceTower, EnemyBase* enemy) {
    // This check also covers a null tower and a null service, which the next line relies on.
    if (HasExplosionKillListener(sourceTower))
        sourceTower->DamageLifecycle()->NotifyDamageLifecycleExplosionKill(sourceTower, enemy);
}

// Takes the spawn by value, so the changes to its fields don't reach the caller's. The source
// object is filled from the info before the tower is looked up, and that tower decides whether
// kills are reported. A tower set by the caller is replaced, because null is passed as the
// preferred one.
bool BulletExplosionEffectUtility::SpawnExplosionBullet(AreaBulletSpawn explosion) {
    if (!explosion.sourceObject && explosion.info) explosion.sourceObject = explosion.info->sourceObj.Get();
    explosion.sourceTower =
        ExplosionRadiusRuntimeUtility::ResolveSourceTower(nullptr, explosion.info, explosion.sourceObject);
    explosion.notifyExplosionKill =
        ExplosionKillRuntimeUtility::HasExplosionKillListener(explosion.sourceTower);
    explosion.useProvidedBulletInfoDirectly = false;
    return BulletRuntimeSpawnUtility::SpawnAreaBullet(explosion);
}

}  // namespace game
