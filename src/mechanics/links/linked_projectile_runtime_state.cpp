/*
 * Lends bullets their pooled effects and keeps loaded templates by path. The balloon effect turns
 * the size of a spawned bullet into two hit rules, an explosion and a knockback, with numbers from
 * the contribution it was rented with. The other effects come from the shared pools.
 */
#include "mechanics/links/linked_projectile_runtime_state.h"

#include "catalog/damage/damage_int_math.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/entities/tower_base.h"

namespace game {

void BalloonSizeRuntimeEffect::OnSpawn(BulletRuntime& bullet, BulletWorld& /*world*/) {
    const Vector3 scale = bullet.Visual.RootScale;
    // Measures growth above the normal scale by the larger axis; a mirrored, negative axis counts
    // by its size. A scale of 1.5 by 1.2 gives 50, and anything up to 1 gives 0.
    const float sizePercent = std::max(0.0f, (std::max(std::abs(scale.x), std::abs(scale.y)) - 1) * 100);
    const float steps = config.Duration > 0 ? sizePercent / config.Duration : 0;
    // Steps may be fractions. With 50 percent, a Duration of 25 and an AreaBonusPercent of 10,
    // that is 2 steps and a factor of 1.2, so a Magnitude of 2 gives a radius of 2.4. A Duration
    // of 0 means no growth.
    const float factor = std::max(0.0f, 1 + config.AreaBonusPercent * steps / 100);

    ProjectileHitRuleSpec explosion;
    explosion.Type = ProjectileHitRuleType::ExplosiveGunpowderOnFirstHit;
    explosion.SourceTower = bullet.Refs.SourceTower;
    explosion.Radius = config.Magnitude * factor;
    // Copied before the damage is set, so the knockback shares tower and radius but doesn't deal
    // the damage a second time.
    ProjectileHitRuleSpec knockback = explosion;
    // Size doesn't enter here: bullet damage of 200 at 50 percent gives 100, however large the
    // balloon is.
    explosion.Damage = DamageIntMath::Multiply(bullet.Combat.Damage, config.AuxiliaryMagnitude / 100);
    knockback.Type = ProjectileHitRuleType::ExplosionKnockbackOnFirstHit;
    knockback.Strength = config.TertiaryMagnitude * factor;
    bullet.HitRules.Add(explosion);
    bullet.HitRules.Add(knockback);
}

LinkedProjectileRuntimeState::LinkedProjectileRuntimeState(const StatusSession& /*session*/) {
    balloonSizeEffectPool_.Initialize(BalloonSizeRuntimeEffect::InitialPoolCount);
}

void LinkedProjectileRuntimeState::Dispose() {
    effectPools_.Shutdown();
    balloonSizeEffectPool_.Shutdown();
    ClearResources();
}

BulletEffectPtr LinkedProjectileRuntimeState::RentBoundaryBounceEffect(float damageBonusPercent,
                                                                       std::int32_t bounceCount) {
    return ProjectileBoundaryBounceRuntimeEffect::Rent(effectPools_, damageBonusPercent, bounceCount);
}

BulletEffectPtr LinkedProjectileRuntimeState::RentGeneBounceModifierEffect(
    const LinkedProjectileContribution& contribution, TowerBase* tower) {
    return GeneBounceModifierRuntimeEffect::Rent(effectPools_, contribution, tower);
}

BulletEffectPtr LinkedProjectileRuntimeState::RentCoinGroundPoolEffect(
    const LinkedProjectileContribution& contribution, TowerBase* tower, CoinGroundPoolSpawnHandler spawn) {
    return CoinGroundPoolRuntimeEffect::Rent(effectPools_, contribution, tower, std::move(spawn));
}

BulletEffectPtr LinkedProjectileRuntimeState::RentTravelSeedEffect(float distancePerStep,
                                                                   std::int32_t seedsPerStep,
                                                                   std::int32_t maximumSeeds) {
    return DirectTowerTravelSeedRuntimeEffect::Rent(effectPools_, distancePerStep, seedsPerStep,
                                                    maximumSeeds);
}

BulletEffectPtr LinkedProjectileRuntimeState::RentBalloonSizeEffect(
    const LinkedProjectileContribution& contribution) {
    const auto effect = balloonSizeEffectPool_.Rent();
    // Must be set before the effect is handed out, as OnSpawn reads nothing else for its radius,
    // damage and push.
    effect->config = contribution;
    return effect;
}

SceneObject* LinkedProjectileRuntimeState::EnsurePrefab(std::string_view path) {
    // Hits ask too, so the key is made only once.
    auto slot = templates_.find(path);
    if (slot == templates_.end()) slot = templates_.emplace(path, nullptr).first;
    Ref<SceneObject>& known = slot->second;
    // A slot that is still empty after an earlier load is tried again at the next call.
    if (!known) {
        known = Load<SceneObject>(path);
        BulletRuntimeTemplateRegistry::TryResolve(known.Get());
    }
    return known.Get();
}

}  // namespace game
