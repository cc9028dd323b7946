/*
 * Carries out the hit rules that act on more than the enemy struck: pulls, knockback, contagion,
 * seeds, black holes and pools that depend on coins. Most methods first settle a centre from the
 * hit or the bullet's end, then act on the enemies or seeds in a circle, or spawn area bullets
 * that take over from there. Such areas get their statuses, pull and timing before they are
 * spawned. Lightning is only a picture of what has already happened and decides nothing.
 */
#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "core/logging/game_log.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/content/instantiate.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_sources.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/projectile_hit_runtime_service.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/links/linked_projectile_runtime_state.h"
#include "presentation/effects/lightning_fx.h"
#include "seeds/fruit_damage_runtime_utility.h"
#include "seeds/seed_manager.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/new_meta_skill_runtime.h"

// The rules that reach out over the field: pulls, knockback, contagion, seeds, black holes and pools.

namespace game {
namespace {

using Rule = ProjectileHitRuleSpec;
using RuleType = ProjectileHitRuleType;

constexpr LayerMask kEnemies{Layers::kEnemy};
constexpr std::string_view kBlackHoleArea = LinkedTemplates::LinkedBlackholePrefab;
constexpr std::string_view kLightning = LinkedTemplates::LinkedContagionLightningPrefab;
constexpr float kPullSeconds = 0.2f;
constexpr float kLightningSeconds = 0.25f;
// Shared by the core and the field of a black hole, so that the two drift at one speed and stay
// together.
constexpr float kBlackHoleDriftSpeed = 0.75f;
constexpr float kBlackHoleMakerSpin = 180;
constexpr Color kGoreStartColor{0.82f, 0.33f, 0.94f, 0.95f}, kGoreEndColor{0.31f, 0.07f, 0.46f, 0.82f};
// An acid pool holds an enemy down a little longer than it takes to tick again.
constexpr float kShortestGroundedSeconds = 0.2f, kGroundedOverlapSeconds = 0.05f;

// The object's place in the plane at the bullet's drawing depth, so that what is spawned there
// lies in the bullet's layer and not the object's.
Vector3 AtDepthOf(const BulletRuntime& bullet, const SceneObject& object) {
    return {object.Transform().Position().XY(), bullet.Visual.WorldZ};
}

// Draws links from the origin to all targets for a quarter of a second. Null when the template
// carries no LightningFx, so callers must check before they colour it.
LightningFx* MakeLightning(const SceneObject& objectTemplate, Vector3 origin,
                           std::span<const Vector3> targets) {
    auto* lightning = Instantiate(objectTemplate, origin).TryGet<LightningFx>();
    if (lightning) lightning->SetManualLinks(origin, targets, kLightningSeconds);
    return lightning;
}

}  // namespace

// The pull is applied here, once, to each enemy in the circle that has a movement controller. The
// black hole spawned afterwards has the same centre, size and duration as the pull.
void ProjectileHitRuntimeService::TriggerLinkedAttractImpulse(BulletRuntime& bullet,
                                                              const BulletHitContext& hit, BulletWorld& world,
                                                              const Rule& rule) {
    const Vector3 center = ResolveLinkedTargetCenteredPosition(bullet, hit);
    ForEachEnemyInCircle(world, center.XY(), rule.Magnitude, kEnemies, [&](EnemyBase& enemy) {
        if (auto* movement = enemy.MovementController())
            movement->ApplyAttract(center.XY(), rule.SecondaryMagnitude, kPullSeconds);
    });
    RuntimeAreaSpawn hole{.position = center, .scale = rule.Magnitude, .lifeSpan = kPullSeconds};
    SpawnArea({kBlackHoleArea, "未找到链接黑洞子弹资源", "链接聚集黑洞未能执行！"}, bullet, world, hole);
}

void ProjectileHitRuntimeService::TriggerDirectTowerExplosionKnockback(BulletRuntime& bullet,
                                                                       const BulletHitContext& hit,
                                                                       BulletWorld& world, const Rule& rule) {
    const Vector2 center = ResolveLinkedTargetCenteredPosition(bullet, hit).XY();
    // The knockback reaches as far as the radius that FinalRadius works out for the tower, which
    // need not be the rule's plain Magnitude.
    const float radius = FinalRadius(bullet, world, rule.SourceTower.Get(), rule.Magnitude);
    ForEachEnemyInCircle(world, center, radius, kEnemies, [&](EnemyBase& enemy) {
        // In the plane: with the depth, the enemy at the very centre would be pushed nowhere.
        Vector2 direction = (enemy.Transform().Position().XY() - center).Normalized();
        // An enemy at the centre has no direction away from it and goes where the bullet was
        // flying. If the bullet has no direction either, it goes up, so that a knockback always
        // has a direction.
        if (IsNearZero(direction)) direction = bullet.Motion.Direction;
        if (IsNearZero(direction)) direction = {0, 1};
        // The strength is worked out anew for each enemy, since the skills' change to it takes the
        // enemy into account.
        if (auto* movement = enemy.MovementController())
            movement->ApplyKnockback(
                direction, NewMetaSkillRuntime::ModifyKnockbackStrength(&enemy, rule.SecondaryMagnitude));
    });
}

// Poison leaves the enemy that was hit and may come back to it; wounds are copied to the others only. A
// Requirement lets wounds spread, a Count makes it the gory kind.
void ProjectileHitRuntimeService::TriggerDirectTowerContagion(BulletRuntime& bullet,
                                                              const BulletHitContext& hit, BulletWorld& world,
                                                              const Rule& rule) {
    const bool isGore = rule.Count != 0;
    EnemyBase* enemy = hit.TargetObject ? hit.TargetObject->TryGetAbove<EnemyBase>() : nullptr;
    SceneObject* fog = LoadTemplate(isGore ? LinkedTemplates::LinkedGoreContagionFogPrefab
                                           : LinkedTemplates::LinkedPoisonFogPrefab);
    // Checked before any stacks are taken, so that a missing fog template doesn't cost the enemy
    // its poison.
    if (!enemy || !fog) return;
    PoisonRuntimeService& poisons = *services_.PoisonRuntime();
    // The limit holds for poison and wounds separately. With a Value of 5, an enemy with 8 poison
    // and 3 wounds is asked for 5 poison and has its 3 wounds copied. A negative Value counts as
    // 0.
    const std::int32_t most = std::max(0, rule.Value);
    // The fog carries the number that the removal returns, not the number asked for.
    const std::int32_t poison =
        poisons.RemovePoisonStacks(enemy, std::min(poisons.GetPoisonStack(enemy), most));
    const std::int32_t wounds =
        rule.Requirement != 0 ? std::min(services_.Wounds()->GetWoundStack(enemy), most) : 0;
    if (poison < 1 && wounds < 1) return;

    TowerBase* tower = rule.SourceTower.Get();
    SceneObject* source = tower ? &tower->Object() : nullptr;
    const Vector3 position = AtDepthOf(bullet, enemy->Object());
    bool hasSpread = false;
    // Poison and wounds travel in two areas because they differ in whom they may touch: this one
    // may also hit the enemy that the poison came from.
    if (poison >= 1) {
        RuntimeAreaSpawn area{.objectTemplate = fog, .position = position, .scale = rule.Magnitude};
        if (rule.ProjectileStatuses)
            rule.ProjectileStatuses->TryAppendProjectilePoison(area.extraHitEffectSpecs, tower, source,
                                                               poison);
        hasSpread |= BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet, area);
    }
    if (wounds >= 1) {
        RuntimeAreaSpawn area{.objectTemplate = fog, .position = position, .scale = rule.Magnitude};
        // The source keeps its wounds, so it must be left out here or it would receive its own
        // wounds a second time.
        area.ignoreTargetObject = &enemy->Object();
        if (rule.ProjectileStatuses)
            rule.ProjectileStatuses->TryAppendProjectileWound(area.extraHitEffectSpecs, tower, source,
                                                              wounds);
        hasSpread |= BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet, area);
    }
    // One area that spawned is enough for the lightning; the warning is for when neither did.
    if (hasSpread)
        SpawnDirectTowerContagionLightning(world, *enemy, position, rule.Magnitude, isGore);
    else
        WarnUnlessGunIsGone(bullet, "毒层传播范围子弹未能执行！");
}

// Shows the spread and changes no stacks. The circle is the one that the fog was scaled by,
// searched again here.
void ProjectileHitRuntimeService::SpawnDirectTowerContagionLightning(BulletWorld& world,
                                                                     const EnemyBase& source,
                                                                     Vector3 position, float radius,
                                                                     bool isGore) {
    const SceneObject* objectTemplate =
        LoadTemplate(isGore ? LinkedTemplates::LinkedGoreContagionLightningPrefab : kLightning);
    if (!objectTemplate) return;
    const ScratchList<Vector3> targets;
    ForEachEnemyInCircle(world, position.XY(), radius, kEnemies, [&](EnemyBase& enemy) {
        // The lightning starts at the source, so a link to it would have no length.
        if (&enemy != &source) targets->push_back(enemy.Transform().Position());
    });
    // With no other enemy in reach there is nothing to link, and no effect is instantiated.
    if (targets->empty()) return;
    if (LightningFx* lightning = MakeLightning(*objectTemplate, position, *targets); lightning && isGore)
        lightning->SetColors(kGoreStartColor, kGoreEndColor);
}

void ProjectileHitRuntimeService::TriggerDirectTowerSeedActivation(BulletRuntime& bullet,
                                                                   const BulletHitContext& hit,
                                                                   const Rule& rule) {
    SeedManager* seeds = SeedManager::TryGetExisting();
    // Written as a negated comparison, so that a radius that is not a number is turned away as
    // well as zero and negative ones.
    if (!seeds || !(rule.Magnitude > 0)) return;
    TowerBase* tower = SourceTowerOf(bullet, rule);
    std::int32_t fruitMultiplier = 1;
    float fruitBonusPercent = 0;
    // Fills both bonuses in place. They are resolved once, so all seeds of this hit grow fruit
    // under the same bonuses.
    FruitDamageRuntimeUtility::ResolveFruitBonuses(tower, fruitMultiplier, fruitBonusPercent);

    const Vector3 center = ResolveLinkedFirstHitPosition(bullet, hit);
    const ScratchList<SeedHandle> near;
    const ScratchList<Vector3> activated;
    // Copies the handles out first, so that activating a seed can't disturb the list that is being
    // walked.
    seeds->QuerySeedsInRadiusNonAlloc(center.XY(), rule.Magnitude, *near);
    for (const SeedHandle handle : near) {
        SeedReadonlyData seed;
        // Each seed is read again, since a handle may no longer lead to one, and its distance is
        // tested exactly. Squares save the root: with radius 2, a seed at offset (1.5, 1) gives
        // 3.25 against 4 and counts, one at (2, 1) gives 5 and doesn't.
        if (!seeds->TryGetReadonly(handle, seed) ||
            (seed.Position - center.XY()).SquaredLength() > rule.Magnitude * rule.Magnitude)
            continue;
        // Only seeds whose activation succeeds get a link. The position comes from the copy read
        // before, so it holds whatever becomes of the seed.
        if (seeds->ActivateSeedFromStoredSource(handle, rule.Value != 0, fruitMultiplier,
                                                std::max(0, bullet.Combat.Damage), SourceIdOf(bullet, tower),
                                                tower, SourceEntityIdOf(tower), fruitBonusPercent))
            activated->push_back(seed.Position);
    }
    // One effect links all activated seeds, instead of one effect for each.
    if (!activated->empty()) SpawnDirectSeedActivationLightning(center, *activated);
}

void ProjectileHitRuntimeService::SpawnDirectSeedActivationLightning(Vector3 origin,
                                                                     std::span<const Vector3> targets) {
    if (const SceneObject* objectTemplate = RequireTemplate(kLightning, "未找到种子激活闪电特效资源"))
        MakeLightning(*objectTemplate, origin, targets);
}

void ProjectileHitRuntimeService::TriggerLinkedPlaceSeed(BulletRuntime& bullet, const BulletHitContext& hit,
                                                         const Rule& rule) {
    // A single roll decides for all seeds of the rule: with a Count of 3, either three are placed
    // or none.
    if (!Random::Shared().Chance(rule.Magnitude)) return;
    // A Count of 0 still means one seed.
    for (std::int32_t left = std::max(1, rule.Count); left > 0; --left)
        PlaceSeedFor(bullet, SourceTowerOf(bullet, rule), std::max(0, bullet.Combat.Damage),
                     ResolveLinkedFirstHitPosition(bullet, hit));
}

void ProjectileHitRuntimeService::TriggerDirectFinalSeedDrop(BulletRuntime& bullet, SceneObject* target,
                                                             Vector3 endPosition, const Rule& rule) {
    TowerBase* tower = SourceTowerOf(bullet, rule);
    // An end position near zero is taken as not given. The target's place is used then, or the
    // bullet's own when there is no target.
    if (IsNearZero(endPosition)) endPosition = target ? AtDepthOf(bullet, *target) : bullet.WorldPosition();
    // Here a Count of 0 places nothing, unlike in TriggerLinkedPlaceSeed, and no chance is rolled.
    for (std::int32_t left = rule.Count; left > 0; --left)
        PlaceSeedFor(bullet, tower, SeedDamageOf(bullet, tower), endPosition);
}

void ProjectileHitRuntimeService::TriggerDirectObliteratorBlackHole(BulletRuntime& bullet,
                                                                    const BulletHitContext& hit,
                                                                    BulletWorld& world, const Rule& rule) {
    // The blast borrows the void matter explosion: the same numbers, tower and source go into a
    // rule of that type, so the explosion code needs no case for this one. Its Count is fixed at
    // 1, whatever the rule says.
    SpawnLinkedExplosionArea(bullet, hit, world,
                             {.Type = RuleType::VoidMatterExplosionOnFirstHit,
                              .Magnitude = rule.Magnitude,
                              .Value = rule.Value,
                              .Count = 1,
                              .SourceTower = rule.SourceTower,
                              .Source = rule.Source,
                              .ProjectileStatuses = rule.ProjectileStatuses});
    // The pair takes its size, pull and times from the original rule and stands where the target
    // is centred.
    SpawnDirectBlackHolePair(bullet, world, ResolveLinkedTargetCenteredPosition(bullet, hit), rule,
                             {.path = LinkedTemplates::DirectObliteratorBlackHoleCorePrefab});
}

void ProjectileHitRuntimeService::TriggerDirectBlackHoleMaker(BulletRuntime& bullet, SceneObject* target,
                                                              Vector3 endPosition, BulletWorld& world,
                                                              const Rule& rule) {
    if (!(rule.Magnitude > 0)) return;
    // An enemy that is still active wins over the given end position. Otherwise that position
    // holds, unless it is near zero and so not given; the bullet's own place is the last resort.
    if (const EnemyBase* enemy = target ? target->TryGetAbove<EnemyBase>() : nullptr;
        enemy && enemy->Object().IsActive())
        endPosition = AtDepthOf(bullet, enemy->Object());
    else if (IsNearZero(endPosition))
        endPosition = bullet.WorldPosition();
    // The scale of the core is at least 1, while its pull and the field keep the true radius: a
    // Magnitude of 0.5 gives a core of scale 1 that pulls within 0.5.
    SpawnDirectBlackHolePair(bullet, world, endPosition, rule,
                             {.path = LinkedTemplates::DirectBlackHoleMakerCorePrefab,
                              .scale = std::max(1.0f, rule.Magnitude),
                              .damageType = bullet.Combat.DamageType,
                              .executeOnSpawn = true,
                              .fallbackRotateSpeed = kBlackHoleMakerSpin});
}

// The core pulls, the field around it hurts; both drift on in the bullet's direction.
void ProjectileHitRuntimeService::SpawnDirectBlackHolePair(BulletRuntime& bullet, BulletWorld& world,
                                                           Vector3 position, const Rule& rule,
                                                           const BlackHoleCore& core) {
    SceneObject* coreTemplate = LoadTemplate(core.path);
    SceneObject* fieldTemplate = LoadTemplate(kBlackHoleArea);
    // Both templates are needed before anything is rented or spawned, so a missing one leaves no
    // half of a pair behind.
    if (!coreTemplate || !fieldTemplate) {
        GameLog::WarnOnce(Format("[New GAS] 未找到黑洞核心或区域资源：{0}", core.path));
        return;
    }
    // The pull is an effect rented from a pool and handed to the core's area. Its strike uses the
    // bullet's damage, while the field's ticks below use the rule's Requirement.
    const auto pull = BlackHoleCoreRuntimeEffect::Rent(services_.LinkedProjectileState()->EffectPools(),
                                                       {.radius = rule.Magnitude,
                                                        .strength = rule.SecondaryMagnitude,
                                                        .driftSpeed = kBlackHoleDriftSpeed,
                                                        .fallbackRotateSpeed = core.fallbackRotateSpeed,
                                                        .enemyLayerMask = kEnemies,
                                                        .executeOnSpawn = core.executeOnSpawn,
                                                        .strikeDamage = std::max(0, bullet.Combat.Damage)});
    const bool hasCore =
        BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet,
                                                              {.objectTemplate = coreTemplate,
                                                               .position = position,
                                                               .scale = core.scale,
                                                               .lifeSpan = rule.Duration,
                                                               .damageType = core.damageType,
                                                               .extraRuntimeEffect = pull,
                                                               .directionOverride = bullet.Motion.Direction});
    // Without a core nobody has taken over the pull, so it goes back to the pool here. After a
    // successful spawn it must not be recycled here, as the core is using it.
    if (!hasCore) pull->Recycle();
    // Spawned even if the core failed. It has the core's position, life span and direction, so the
    // two stay on top of each other.
    const bool hasField =
        BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet,
                                                              {.objectTemplate = fieldTemplate,
                                                               .position = position,
                                                               .scale = rule.Magnitude,
                                                               .lifeSpan = rule.Duration,
                                                               .tickInterval = rule.TickInterval,
                                                               .damage = std::max(0, rule.Requirement),
                                                               .damageType = core.damageType,
                                                               .speed = kBlackHoleDriftSpeed,
                                                               .directionOverride = bullet.Motion.Direction});
    if (!hasCore || !hasField) WarnUnlessGunIsGone(bullet, "New GAS 黑洞效果未能完整生成。");
}

// Turns a linked gene's contribution into a pool rule and spawns its pools. Gilded ember gives
// lava; every other kind falls through to acid, so callers must pass only contributions that are
// meant for pools.
void ProjectileHitRuntimeService::SpawnCoinGroundPools(BulletRuntime& bullet, const BulletHitContext& hit,
                                                       BulletWorld& world,
                                                       const LinkedProjectileContribution& contribution,
                                                       TowerBase* tower) {
    StatusRuntimeService& statuses = *services_.StatusRuntime();
    const std::int32_t coins = VirtualCoinManager::EffectiveCoin();
    // What both kinds share is set here; the type and the part that grows with the coins follow in
    // each branch.
    Rule pool{.Magnitude = contribution.Magnitude,
              .Value = contribution.Value,
              .SourceTower = tower,
              .Source = statuses.ResolveStatusSource(tower, contribution.SourceObject.Get()),
              .ProjectileStatuses = tower ? tower->ProjectileStatuses() : nullptr,
              .Duration = contribution.Duration,
              .TickInterval = contribution.TickInterval};
    if (contribution.Kind == LinkedProjectileRuleKind::GildedEmber) {
        // For lava the Requirement is a threshold: with fewer coins there is no pool at all. The
        // coins are only read here, not spent.
        if (coins < contribution.Requirement) return;
        pool.Type = RuleType::LavaPoolOnFirstHit;
        // Each coin adds AuxiliaryValue to the damage: a Value of 10, an AuxiliaryValue of 2 and
        // 30 coins give 10 + 60 = 70.
        pool.Value = DamageIntMath::Add(
            contribution.Value,
            DamageIntMath::Multiply(coins, static_cast<float>(contribution.AuxiliaryValue)));
        for (std::int32_t left = std::max(1, contribution.Count); left > 0; --left)
            statuses.SpawnLavaPoolArea(bullet, hit, world, pool);
        return;
    }

    statuses.PreloadToxicAcidPoolRuntimeResource();
    pool.Type = RuleType::ToxicAcidPoolOnFirstHit;
    // For acid the Requirement is the price of one step, and only full steps count. With 120
    // coins, a Requirement of 50, an AuxiliaryMagnitude of 2 and an AuxiliaryValue of 3, that is 2
    // steps and 3 + 2 * 2 = 7. The lower limit of 1 prevents a division by zero.
    pool.Requirement = DamageIntMath::Add(contribution.AuxiliaryValue,
                                          MultiplySaturating(RoundToInt(contribution.AuxiliaryMagnitude),
                                                             coins / std::max(1, contribution.Requirement)));
    const Vector3 position{hit.HitPosition.XY(), bullet.Visual.WorldZ};
    // The bonus is a fraction of the size: 0.2 turns a Magnitude of 2 into 2.4. The pool rule
    // keeps the plain Magnitude, so the scale is passed beside it.
    const float scale = contribution.Magnitude * (1 + Skill_SpongePad::GlobalAcidAreaBonus);
    const float interval = NewMetaSkillRuntime::ModifyAcidDamageInterval(contribution.TickInterval);
    // The hold is measured from the interval after the skills have changed it, so it still
    // outlasts the gap between ticks: 0.5 seconds give 0.55, while 0.1 would give 0.15 and is
    // raised to 0.2.
    statuses.SpawnToxicAcidPoolArea(bullet, world, pool, position, scale, interval,
                                    std::max(kShortestGroundedSeconds, interval + kGroundedOverlapSeconds));
    // The first pool has just been spawned, so one fewer is handed to the queue, with the same
    // place, scale and interval: a Count of 3 leaves 2.
    services_.DynamicGenes()->AcidPools()->Enqueue(bullet, world, pool, position, scale, interval,
                                                   contribution.Count - 1);
}

}  // namespace game
