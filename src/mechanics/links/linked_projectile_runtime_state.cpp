#include "mechanics/links/linked_projectile_runtime_state.h"

#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/entities/tower_base.h"

namespace game {

void BalloonSizeRuntimeEffect::OnSpawn(BulletRuntime& bullet, BulletWorld& /*world*/) {
    const Vector3 scale = bullet.Visual.RootScale;
    const float sizePercent = std::max(0.0f, (std::max(std::abs(scale.x), std::abs(scale.y)) - 1) * 100);
    const float steps = config.Duration > 0 ? sizePercent / config.Duration : 0;
    const float factor = std::max(0.0f, 1 + config.AreaBonusPercent * steps / 100);

    ProjectileHitRuleSpec explosion;
    explosion.Type = ProjectileHitRuleType::ExplosiveGunpowderOnFirstHit;
    explosion.SourceTower = bullet.Refs.SourceTower;
    explosion.Magnitude = config.Magnitude * factor;
    ProjectileHitRuleSpec knockback = explosion;
    explosion.Value =
        ProjectileRuleMath::TruncatePositivePercent(bullet.Combat.Damage, config.AuxiliaryMagnitude);
    knockback.Type = ProjectileHitRuleType::ExplosionKnockbackOnFirstHit;
    knockback.SecondaryMagnitude = config.TertiaryMagnitude * factor;
    bullet.HitRules.Add(explosion);
    bullet.HitRules.Add(knockback);
}

LinkedProjectileRuntimeState::LinkedProjectileRuntimeState(const StatusSession& /*session*/) {
    balloonSizeEffects_.Initialize(BalloonSizeRuntimeEffect::InitialPoolCount);
}

void LinkedProjectileRuntimeState::Dispose() {
    effectPools_.Shutdown();
    balloonSizeEffects_.Shutdown();
    ClearResources();
}

BulletEffectPtr LinkedProjectileRuntimeState::RentBalloonSizeEffect(
    const LinkedProjectileContribution& contribution) {
    const auto effect = balloonSizeEffects_.Rent();
    effect->config = contribution;
    return effect;
}

SceneObject* LinkedProjectileRuntimeState::EnsurePrefab(std::string_view path) {
    Ref<SceneObject>& known = templates_[std::string(path)];
    if (!known) {
        known = Load<SceneObject>(path);
        BulletRuntimeTemplateRegistry::TryResolve(known.Get());
    }
    return known.Get();
}

}  // namespace game
