#include "field/bullets/projectile_hit_runtime_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "core/logging/game_log.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/explosion.h"
#include "field/bullets/projectile_bounce_runtime_utility.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/links/linked_projectile_runtime_state.h"
#include "mechanics/weight/weight_manager.h"

// Explosions, fogs and derived projectiles; projectile_hit_runtime_service_field.cpp has the rest.

namespace game {
namespace {

using Rule = ProjectileHitRuleSpec;
using RuleType = ProjectileHitRuleType;

constexpr float kFissionFanDegrees = 60;
constexpr std::string_view kExplosion = LinkedTemplates::LinkedExplosionPrefab;
constexpr std::string_view kSlowDownFog = LinkedTemplates::LinkedSlowDownFogPrefab;
constexpr std::string_view kWoundExplosion = LinkedTemplates::LinkedWoundExplosionPrefab;

std::string_view LinkedExplosionPath(RuleType type) {
    if (type == RuleType::VoidMatterExplosionOnFirstHit)
        return LinkedTemplates::LinkedVoidMatterExplosionPrefab;
    return type == RuleType::BurstfrostExplosionOnFirstHit ? LinkedTemplates::LinkedInvisibleExplosionPrefab
                                                           : kExplosion;
}

// Toward the tower's first locked target, else toward what was hit, else as the tower faces.
std::optional<Vector2> TryResolveLinkedFissionAttackDirection(const BulletRuntime& bullet,
                                                              const BulletHitContext& hit, Vector2 origin) {
    const auto toward = [&](const SceneObject& target) {
        return target.Transform().Position().XY() - origin;
    };
    const TowerBase* tower = bullet.Refs.SourceTower.Get();
    if (tower && tower->attackSolver)
        for (const Ref<SceneObject>& target : tower->attackSolver->lockedTargets)
            if (target && target->IsActive() && bounce::IsUsable(toward(*target)))
                return toward(*target).Normalized();
    if (hit.TargetObject && bounce::IsUsable(toward(*hit.TargetObject)))
        return toward(*hit.TargetObject).Normalized();
    if (tower && bounce::IsUsable(tower->Transform().Right().XY()))
        return tower->Transform().Right().XY().Normalized();
    return std::nullopt;
}

// The direction of an area, or of a bullet that stands still, says nothing of the attack.
Vector2 ResolveLinkedFissionDirection(const BulletRuntime& bullet, const BulletHitContext& hit,
                                      Vector2 origin) {
    const bool isStanding = bullet.Identity.Kind == BulletKind::Area ||
                            (ApproximatelyZero(bullet.Motion.Speed) && !hit.TargetObject);
    if (isStanding || !bounce::IsUsable(bullet.Motion.Direction))
        if (const auto attack = TryResolveLinkedFissionAttackDirection(bullet, hit, origin)) return *attack;
    return bounce::DirectionOrRight(bullet.Motion.Direction);
}

}  // namespace

TowerBase* ProjectileHitRuntimeService::SourceTowerOf(const BulletRuntime& bullet, const Rule& rule) {
    return rule.SourceTower ? rule.SourceTower.Get() : bullet.Refs.SourceTower.Get();
}

SceneObject* ProjectileHitRuntimeService::SourceObjectOf(const BulletRuntime& bullet,
                                                         const TowerBase* tower) {
    return tower ? &tower->Object() : bullet.Refs.SourceObject.Get();
}

Vector3 ProjectileHitRuntimeService::ResolveLinkedFirstHitPosition(const BulletRuntime& bullet,
                                                                   const BulletHitContext& hit) {
    Vector3 position{hit.HitPosition.XY(), bullet.Visual.WorldZ};
    if (IsNearZero(position) && hit.TargetObject)
        position = {hit.TargetObject->Transform().Position().XY(), bullet.Visual.WorldZ};
    return IsNearZero(position) ? bullet.WorldPosition() : position;
}

Vector3 ProjectileHitRuntimeService::ResolveLinkedTargetCenteredPosition(const BulletRuntime& bullet,
                                                                         const BulletHitContext& hit) {
    if (!hit.TargetObject || !hit.TargetObject->IsActive()) return ResolveLinkedFirstHitPosition(bullet, hit);
    return {hit.TargetObject->Transform().Position().XY(), bullet.Visual.WorldZ};
}

float ProjectileHitRuntimeService::FinalRadius(BulletRuntime& bullet, BulletWorld& world, TowerBase* tower,
                                               float baseRadius) {
    return Explosion::ResolveRadius(tower, world.RentBulletInfoSnapshot(bullet).get(), baseRadius);
}

RuntimeAreaSpawn ProjectileHitRuntimeService::ExplosionOf(BulletRuntime& bullet, BulletWorld& world,
                                                          const Rule& rule, std::int32_t baseDamage) {
    return Explosion::Make(SourceTowerOf(bullet, rule), world.RentBulletInfoSnapshot(bullet).get(),
                           rule.Magnitude, baseDamage)
        .ToArea();
}

SceneObject* ProjectileHitRuntimeService::LoadTemplate(std::string_view path) {
    return services_.LinkedProjectileState()->EnsurePrefab(path);
}

SceneObject* ProjectileHitRuntimeService::RequireTemplate(std::string_view path,
                                                          std::string_view missingWarning) {
    SceneObject* found = LoadTemplate(path);
    if (!found) GameLog::WarnOnce(Format("[New GAS] {0}：{1}", missingWarning, path));
    return found;
}

// A shot that outlives its gun leaves nothing behind where it hits. That is no failure.
void ProjectileHitRuntimeService::WarnUnlessGunIsGone(const BulletRuntime& bullet, std::string_view warning) {
    if (bullet.SourceObjectOrTower()) GameLog::Warn(warning);
}

bool ProjectileHitRuntimeService::SpawnArea(const AreaKind& kind, BulletRuntime& bullet, BulletWorld& world,
                                            RuntimeAreaSpawn& area) {
    area.objectTemplate = RequireTemplate(kind.path, kind.missingWarning);
    const bool isSpawned = BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet, area);
    if (!isSpawned && area.objectTemplate) WarnUnlessGunIsGone(bullet, kind.failureWarning);
    return isSpawned;
}

void ProjectileHitRuntimeService::SpawnLinkedPoisonFogArea(BulletRuntime& bullet, const BulletHitContext& hit,
                                                           BulletWorld& world, const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    RuntimeAreaSpawn fog{.position = ResolveLinkedTargetCenteredPosition(bullet, hit),
                         .scale = FinalRadius(bullet, world, tower, rule.Magnitude)};
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectilePoison(fog.extraHitEffectSpecs, tower, nullptr,
                                                           rule.Value);
    SpawnArea({LinkedTemplates::LinkedPoisonFogPrefab, "未找到链接毒雾子弹资源", "链接毒雾未能执行！"},
              bullet, world, fog);
}

void ProjectileHitRuntimeService::SpawnLinkedSlowDownFogArea(BulletRuntime& bullet,
                                                             const BulletHitContext& hit, BulletWorld& world,
                                                             const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    RuntimeAreaSpawn fog{.position = ResolveLinkedFirstHitPosition(bullet, hit),
                         .scale = FinalRadius(bullet, world, tower, rule.Magnitude)};
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectileSlowDown(
            fog.extraHitEffectSpecs, tower, SourceObjectOf(bullet, tower), rule.Value, rule.Duration);
    SpawnArea({kSlowDownFog, "未找到链接迟缓雾子弹资源", "链接迟缓雾未能执行！"}, bullet, world, fog);
}

void ProjectileHitRuntimeService::SpawnDirectTowerFrozenFogArea(BulletRuntime& bullet,
                                                                const BulletHitContext& hit,
                                                                BulletWorld& world, const Rule& rule) {
    TowerBase* tower = SourceTowerOf(bullet, rule);
    RuntimeAreaSpawn fog = ExplosionOf(bullet, world, rule, rule.Value);
    fog.position = ResolveLinkedFirstHitPosition(bullet, hit);
    fog.damageType = DamageType::Ice;
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectileFrozen(fog.extraHitEffectSpecs, tower,
                                                           SourceObjectOf(bullet, tower), rule.Duration);
    SpawnArea({kSlowDownFog, "未找到极地涡旋冰冻雾资源", "极地涡旋冰冻雾未能执行！"}, bullet, world, fog);
}

void ProjectileHitRuntimeService::SpawnLinkedExplosionArea(BulletRuntime& bullet, const BulletHitContext& hit,
                                                           BulletWorld& world, const Rule& rule) {
    RuntimeAreaSpawn explosion = ExplosionOf(bullet, world, rule, rule.Value);
    explosion.position = rule.Type == RuleType::VoidMatterExplosionOnFirstHit
                             ? ResolveLinkedTargetCenteredPosition(bullet, hit)
                             : ResolveLinkedFirstHitPosition(bullet, hit);
    if (rule.Type == RuleType::BurstfrostExplosionOnFirstHit) explosion.damageType = DamageType::Ice;
    if (rule.Type == RuleType::ExplosiveGunpowderOnFirstHit && rule.SecondaryMagnitude > 0)
        explosion.damage = DamageIntMath::Multiply(explosion.damage, 1 + rule.SecondaryMagnitude / 100);
    for (std::int32_t left = std::max(1, rule.Count); left > 0; --left)
        SpawnArea({LinkedExplosionPath(rule.Type), "未找到链接爆炸子弹资源", "链接爆炸未能执行！"}, bullet,
                  world, explosion);

    TowerBase* tower = SourceTowerOf(bullet, rule);
    if (rule.Type != RuleType::SanguineMistExplosionOnFirstHit || !tower) return;
    const std::int32_t groups = CombatRuntimeUtility::CountEnemiesInRadius(
                                    explosion.position, explosion.scale, CombatRuntimeUtility::HasWound) /
                                std::max(1, rule.Requirement);
    if (const std::int32_t healing = RoundToInt(static_cast<float>(groups) * rule.SecondaryMagnitude);
        healing > 0)
        tower->RecoverHp(healing);
}

void ProjectileHitRuntimeService::SpawnDirectCoinExplosionArea(BulletRuntime& bullet,
                                                               const BulletHitContext& hit,
                                                               BulletWorld& world, const Rule& rule) {
    const std::int32_t damage = ProjectileRuleMath::ResolveDirectCoinExplosionDamage(
        bullet.Combat.Damage, VirtualCoinManager::EffectiveCoin(), rule.SecondaryMagnitude, rule.Duration);
    if (damage < 1 || !(rule.Magnitude > 0)) return;
    SpawnLinkedExplosionArea(bullet, hit, world,
                             {.Type = RuleType::CoinExplosionOnFirstHit,
                              .Magnitude = rule.Magnitude,
                              .Value = damage,
                              .SourceTower = rule.SourceTower,
                              .Source = rule.Source,
                              .ProjectileStatuses = rule.ProjectileStatuses});
}

void ProjectileHitRuntimeService::SpawnDirectBlastCrystalExplosionArea(BulletRuntime& bullet,
                                                                       const BulletHitContext& hit,
                                                                       BulletWorld& world, const Rule& rule) {
    RuntimeAreaSpawn explosion = ExplosionOf(bullet, world, rule, rule.Value);
    explosion.position = ResolveLinkedFirstHitPosition(bullet, hit);
    SpawnArea({LinkedTemplates::BlastCrystalExplosionPrefab, "未找到爆能晶枪爆炸子弹资源",
               "爆能晶枪爆炸未能执行！"},
              bullet, world, explosion);
}

void ProjectileHitRuntimeService::SpawnLinkedExplosionAndWoundArea(BulletRuntime& bullet,
                                                                   const BulletHitContext& hit,
                                                                   BulletWorld& world, const Rule& rule) {
    TowerBase* tower = SourceTowerOf(bullet, rule);
    RuntimeAreaSpawn explosion = ExplosionOf(
        bullet, world, rule, DamageIntMath::Multiply(bullet.Combat.Damage, rule.SecondaryMagnitude / 100));
    explosion.position = ResolveLinkedFirstHitPosition(bullet, hit);
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectileWound(explosion.extraHitEffectSpecs, tower,
                                                          SourceObjectOf(bullet, tower), rule.Value);
    SpawnArea({kWoundExplosion, "未找到伤口爆炸子弹资源", "伤口爆炸未能执行！"}, bullet, world, explosion);
}

// Here Duration is the explosion's percent of the hit, and SecondaryMagnitude what each pierced target adds.
void ProjectileHitRuntimeService::SpawnDirectBlastPiercerExplosionArea(BulletRuntime& bullet,
                                                                       EnemyBase& enemy,
                                                                       const DamageInfo& damageInfo,
                                                                       const Rule& rule) {
    BulletWorld* world = damageInfo.sourceRuntimeWorld;
    if (!world || damageInfo.sourceBulletFinalHit || damageInfo.damage < 1 || !(rule.Magnitude > 0) ||
        !(rule.Duration > 0))
        return;
    const auto pierced = static_cast<float>(std::max(0, damageInfo.sourceBulletPenetrationUsed));
    const std::int32_t damage = RoundToInt(rule.Duration * (rule.SecondaryMagnitude * pierced * 0.01f + 1) *
                                           static_cast<float>(damageInfo.damage) * 0.01f);
    if (damage < 1) return;
    RuntimeAreaSpawn explosion = ExplosionOf(bullet, *world, rule, damage);
    explosion.position = {
        (IsNearZero(damageInfo.hitPosition) ? enemy.Transform().Position() : damageInfo.hitPosition).XY(),
        bullet.Visual.WorldZ};
    explosion.damageEachTargetOnlyOnce = true;
    SpawnArea({kExplosion, "未找到贯爆步枪爆炸子弹资源", "贯爆步枪爆炸未能执行！"}, bullet, *world,
              explosion);
}

// The fan begins at its right edge, so a single child leaves 30 degrees off.
void ProjectileHitRuntimeService::SpawnLinkedFissionProjectiles(BulletRuntime& bullet,
                                                                const BulletHitContext& hit,
                                                                BulletWorld& world, const Rule& rule) {
    if (!rule.SourceTower || rule.Count <= 0) return;
    BulletTemplateAsset* kind = BulletRuntimeTemplateRegistry::TryResolve(
        RequireTemplate(LinkedTemplates::LinkedFissionBulletTemplate, "未找到裂变核心子弹模板"));
    if (!kind) return;
    const std::int32_t damage =
        ProjectileRuleMath::TruncatePositivePercent(bullet.Combat.Damage, rule.Magnitude);
    const Vector3 origin = ResolveLinkedFirstHitPosition(bullet, hit);
    const Vector2 direction = ResolveLinkedFissionDirection(bullet, hit, origin.XY());
    const float step = rule.Count > 1 ? kFissionFanDegrees / static_cast<float>(rule.Count - 1) : 0;
    for (std::int32_t i = 0; i < rule.Count; ++i) {
        const Vector2 turned =
            BulletWorld::RotateOffset(direction, step * static_cast<float>(i) - kFissionFanDegrees / 2);
        if (!world.TrySpawnDerivedBulletWithTemplate(&bullet, turned, origin, damage, nullptr, kind, false,
                                                     false))
            GameLog::WarnOnce("[New GAS] 裂变核心派生子弹生成失败。");
    }
}

void ProjectileHitRuntimeService::SpawnExplosiveRocketSplitProjectiles(BulletRuntime& bullet,
                                                                       SceneObject* target,
                                                                       Vector3 endPosition,
                                                                       BulletWorld& world, const Rule& rule) {
    if (!rule.SourceTower || rule.Count <= 0) return;
    BulletTemplateAsset* kind = BulletRuntimeTemplateRegistry::TryResolve(
        RequireTemplate(LinkedTemplates::ExplosiveRocketSmallBulletTemplate, "未找到爆破火箭小型子弹模板"));
    if (!kind) return;
    const std::int32_t damage =
        ProjectileRuleMath::TruncatePositivePercent(bullet.Combat.Damage, rule.Magnitude);
    const Vector3 origin = IsNearZero(endPosition) ? bullet.WorldPosition() : endPosition;
    for (std::int32_t i = 0; i < rule.Count; ++i) {
        const Vector2 turned = BulletWorld::RotateOffset(
            bullet.Motion.Direction, static_cast<float>(i) * 360 / static_cast<float>(rule.Count));
        if (!world.TrySpawnDerivedBulletWithTemplate(&bullet, turned, origin, damage, target, kind, true,
                                                     true))
            GameLog::WarnOnce("[New GAS] 爆破火箭派生子弹生成失败。");
    }
}

void ProjectileHitRuntimeService::QueueBurstRedArrowExplosion(BulletRuntime& bullet, EnemyBase& enemy,
                                                              const DamageInfo& damageInfo,
                                                              const Rule& rule) {
    // The burst is built like a shot of its tower and so carries this rule: each enemy in it would burst
    // again.
    if (bullet.Identity.Kind == BulletKind::Area) return;
    TowerBase* tower = SourceTowerOf(bullet, rule);
    pendingBurstRedArrowExplosions_.push_back(
        {.DueFrame = enemy.Clock().Frame() + 1,
         .Position = enemy.Transform().Position(),
         .BaseDamage =
             ProjectileRuleMath::ResolveBurstRedArrowBaseDamage(damageInfo.damage, rule.SecondaryMagnitude),
         .Radius = std::max(0.0f, rule.Magnitude),
         .WoundStack = std::max(0, rule.Value),
         .SourceId = tower && tower->Data() ? tower->Data()->ID : damageInfo.sourceID,
         .ProjectileStatuses = rule.ProjectileStatuses,
         .SourceObject = SourceObjectOf(bullet, tower),
         .SourceTower = tower});
}

// They were queued in order of their frames, so those that are due stand in front.
void ProjectileHitRuntimeService::TickDirectTowerProjectileDeferredGameplay(std::int32_t currentFrame) {
    auto& pending = pendingBurstRedArrowExplosions_;
    const auto firstWaiting = std::ranges::find_if(
        pending, [&](const auto& explosion) { return explosion.DueFrame > currentFrame; });
    const ScratchList<DeferredBurstRedArrowExplosion> due;
    due->assign(std::make_move_iterator(pending.begin()), std::make_move_iterator(firstWaiting));
    pending.erase(pending.begin(), firstWaiting);
    for (const DeferredBurstRedArrowExplosion& explosion : due)
        SpawnDeferredBurstRedArrowExplosion(explosion);
}

void ProjectileHitRuntimeService::SpawnDeferredBurstRedArrowExplosion(
    const DeferredBurstRedArrowExplosion& explosion) {
    SceneObject* objectTemplate = RequireTemplate(kWoundExplosion, "未找到爆裂红箭范围子弹资源");
    if (!objectTemplate) return;
    BulletInfo info{.sourceID = explosion.SourceId};
    AreaBulletSpawn area =
        Explosion::Make(explosion.SourceTower.Get(), nullptr, explosion.Radius, explosion.BaseDamage)
            .ToArea(info);
    area.objectTemplate = objectTemplate;
    area.sourceObject = explosion.SourceObject.Get();
    area.position = explosion.Position;
    if (explosion.ProjectileStatuses)
        explosion.ProjectileStatuses->TryAppendProjectileWound(area.extraHitEffectSpecs, area.sourceTower,
                                                               area.sourceObject, explosion.WoundStack);
    if (!BulletRuntimeSpawnUtility::SpawnAreaBullet(area))
        GameLog::WarnOnce("[New GAS] 爆裂红箭范围伤害生成失败。");
}

// Here Duration is the weight of one step.
void ProjectileHitRuntimeService::ApplyWeightGeneHitRule(EnemyBase* enemy, DamageInfo* damageInfo,
                                                         const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    if (!tower || !enemy) return;
    PoisonRuntimeService* poison = enemy->PoisonRuntime();
    const float steps = std::floor(std::max(0.0f, WeightManager::GetWeight(&tower->Object())) /
                                   std::max(1e-4f, rule.Duration));
    if (rule.Type == RuleType::PoisonStacksByWeight) {
        const std::int32_t stacks = DamageIntMath::RoundToDamageInt(steps * static_cast<float>(rule.Value));
        if (stacks >= 1 && poison) poison->TryApplyPoison(enemy, tower, &tower->Object(), stacks);
        return;
    }
    const bool applies = rule.Type == RuleType::FrozenDamageByWeight
                             ? enemy->HasFrozenStatus()
                             : poison && poison->GetPoisonStack(enemy) >= rule.Requirement;
    if (!applies || !damageInfo) return;
    const float percent = std::min(steps * rule.Magnitude, rule.SecondaryMagnitude);
    damageInfo->damage =
        DamageIntMath::Add(damageInfo->damage, DamageIntMath::Multiply(damageInfo->damage, percent * 0.01f));
}

std::int32_t ProjectileHitRuntimeService::ResolveGeneExplosionFlatDamage(const TowerBase* tower) const {
    if (!tower) return 0;
    std::int32_t sum = 0;
    for (const LinkedProjectileContribution& provider :
         services_.LinkedProjectiles()->ProvidersOf(&tower->Object()))
        if (provider.Kind == LinkedProjectileRuleKind::ExplosionFlatDamageByWeight)
            sum = DamageIntMath::Add(
                sum, DamageIntMath::RoundToDamageInt(
                         provider.Magnitude * std::max(0.0f, WeightManager::GetWeight(&tower->Object()))));
    return sum;
}

std::int32_t ProjectileHitRuntimeService::GetGeneProjectileBounceCount(const TowerBase* tower,
                                                                       EntityHandle expectedEntity) const {
    if (!tower ||
        (expectedEntity.IsValid() && entityMap_.GetRegisteredEntity(&tower->Object()) != expectedEntity))
        return 0;
    std::int32_t sum = 0;
    for (const LinkedProjectileContribution& provider :
         services_.LinkedProjectiles()->ProvidersOf(&tower->Object())) {
        if (provider.Kind == LinkedProjectileRuleKind::BoundaryBounce)
            sum = ProjectileRuleMath::SaturatingAddPositive(sum, provider.Value);
        else if (provider.Kind == LinkedProjectileRuleKind::ManaGeneBounce)
            sum = ProjectileRuleMath::SaturatingAddPositive(
                sum, services_.DynamicGenes()->ResolveDynamicGeneProjectileStacks(provider.SourceObject.Get(),
                                                                                  tower));
    }
    return sum;
}

}  // namespace game
