/*
 * Carries out the hit rules that act on the space around a bullet: it pulls or pushes enemies,
 * spreads poison and wounds, ripens or plants seeds and sets up black holes. The table at the
 * bottom ties a rule type and a stage to one function, which gets the run (bullet, hit, world,
 * services) and the rule's numbers. What should last on the field goes out through Spawn as an
 * area bullet, while pulls, knockback and seed changes are applied at once. Templates are looked
 * up by path and may be missing, so the functions check them before use.
 */
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "core/logging/game_log.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/content/instantiate.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_sources.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/explosion.h"
#include "field/bullets/hit_rules.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/tower_base.h"
#include "mechanics/links/linked_projectile_runtime_state.h"
#include "presentation/effects/lightning_fx.h"
#include "seeds/fruit_damage_runtime_utility.h"
#include "seeds/seed_manager.h"
#include "skills/new_meta_skill_runtime.h"

// The rules that reach out over the field: pulls, knockback, contagion, seeds and black holes.

namespace game {
namespace {

using Run = HitRuleRun;
using Rule = ProjectileHitRuleSpec;
using Type = ProjectileHitRuleType;
using When = ProjectileHitRuleStage;

constexpr LayerMask kEnemies{Layers::kEnemy};
// Serves twice: as the short-lived area of the attract impulse and as the hurting field of a black
// hole pair.
constexpr std::string_view kBlackHoleArea = LinkedTemplates::LinkedBlackholePrefab;
constexpr std::string_view kLightning = LinkedTemplates::LinkedContagionLightningPrefab;
// Both the length of the pull and the life of the area that goes with it, so the two end together.
constexpr float kPullSeconds = 0.2f;
constexpr float kLightningSeconds = 0.25f;
// Given to the core through its effect and to the field as its speed. The two must stay equal, or
// the pair comes apart: over a duration of 4 seconds both cover 3 units.
constexpr float kBlackHoleDriftSpeed = 0.75f;
constexpr float kBlackHoleMakerSpin = 180;
constexpr Color kGoreStartColor{0.82f, 0.33f, 0.94f, 0.95f}, kGoreEndColor{0.31f, 0.07f, 0.46f, 0.82f};

// May return null. The projectile state service is used unchecked, so these rules need it to be
// there.
SceneObject* TemplateOf(const Run& run, std::string_view path) {
    return run.services.LinkedProjectileState()->EnsurePrefab(path);
}

// A shot that outlives its gun leaves nothing behind where it hits. That is no failure.
void WarnUnlessGunIsGone(const Run& run, std::string_view warning) {
    if (run.bullet.SourceObjectOrTower()) GameLog::Warn(warning);
}

// False means that no area came to be. A caller that handed over a rented effect has to take it
// back then.
bool Spawn(const Run& run, const RuntimeAreaSpawn& area) {
    return BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&run.world, &run.bullet, area);
}

// Null without targets.
LightningFx* MakeLightning(const SceneObject* objectTemplate, Vector3 origin,
                           std::span<const Vector3> targets) {
    // Tested before anything is instantiated, so a call without targets leaves no object in the
    // scene.
    if (!objectTemplate || targets.empty()) return nullptr;
    auto* lightning = Instantiate(*objectTemplate, origin).TryGet<LightningFx>();
    if (lightning) lightning->SetManualLinks(origin, targets, kLightningSeconds);
    return lightning;
}

// ---- pushes and pulls

void TriggerLinkedAttractImpulse(Run& run, const Rule& rule) {
    const Vector3 center = run.TargetCenter();
    // The pull is applied before the area is even looked up: a missing template or a failed spawn
    // costs the area, not the pull.
    ForEachEnemyInCircle(run.world, center.XY(), rule.Radius, kEnemies, [&](EnemyBase& enemy) {
        if (auto* movement = enemy.MovementController())
            movement->ApplyAttract(center.XY(), rule.Strength, kPullSeconds);
    });
    SceneObject* hole = TemplateOf(run, kBlackHoleArea);
    if (!hole)
        GameLog::WarnOnce(Format("[New GAS] 未找到链接黑洞子弹资源：{0}", kBlackHoleArea));
    else if (!Spawn(run, {.objectTemplate = hole,
                          .position = center,
                          .scale = rule.Radius,
                          .lifeSpan = kPullSeconds}))
        WarnUnlessGunIsGone(run, "链接聚集黑洞未能执行！");
}

void TriggerDirectTowerExplosionKnockback(Run& run, const Rule& rule) {
    const Vector2 center = run.TargetCenter().XY();
    // The rule's radius is only the base here; tower and bullet can change it. The rented snapshot
    // is a temporary that lives until the end of this statement, so its raw pointer must not be
    // kept.
    const float radius = Explosion::ResolveFinalRadius(
        rule.SourceTower.Get(), run.world.RentBulletInfoSnapshot(run.bullet).get(), rule.Radius);
    ForEachEnemyInCircle(run.world, center, radius, kEnemies, [&](EnemyBase& enemy) {
        // In the plane: with the depth, the enemy at the very centre would be pushed nowhere.
        Vector2 direction = (enemy.Transform().Position().XY() - center).Normalized();
        // An enemy at (3, 4) from the centre is pushed along (0.6, 0.8). One at the centre itself
        // has no direction of its own and takes the bullet's, and if the bullet has none either,
        // it goes straight up, so the strength is never spent on a zero vector.
        if (IsNearZero(direction)) direction = run.bullet.Motion.Direction;
        if (IsNearZero(direction)) direction = {0, 1};
        if (auto* movement = enemy.MovementController())
            movement->ApplyKnockback(direction,
                                     NewMetaSkillRuntime::ModifyKnockbackStrength(&enemy, rule.Strength));
    });
}

// ---- contagion

void SpawnDirectTowerContagionLightning(const Run& run, const EnemyBase& source, Vector3 position,
                                        const Rule& rule) {
    // Const holds for the handle only; the list behind it is filled through the arrow.
    const ScratchList<Vector3> targets;
    ForEachEnemyInCircle(run.world, position.XY(), rule.Radius, kEnemies, [&](EnemyBase& enemy) {
        // The lightning starts at the source, so a link to itself would have no length. If the
        // source stands alone, the list stays empty and no lightning is made.
        if (&enemy != &source) targets->push_back(enemy.Transform().Position());
    });
    LightningFx* lightning = MakeLightning(
        TemplateOf(run, rule.IsGreater ? LinkedTemplates::LinkedGoreContagionLightningPrefab : kLightning),
        position, *targets);
    if (lightning && rule.IsGreater) lightning->SetColors(kGoreStartColor, kGoreEndColor);
}

// Poison leaves the enemy that was hit and may come back to it. The greater kind also copies the wounds to
// the others.
void TriggerDirectTowerContagion(Run& run, const Rule& rule) {
    // The enemy may sit above the object that was hit, so the search goes upward from there.
    EnemyBase* enemy = run.hit.TargetObject ? run.hit.TargetObject->TryGetAbove<EnemyBase>() : nullptr;
    SceneObject* fog = TemplateOf(run, rule.IsGreater ? LinkedTemplates::LinkedGoreContagionFogPrefab
                                                      : LinkedTemplates::LinkedPoisonFogPrefab);
    // Must come before the stacks are removed: otherwise a missing fog template would cost the
    // enemy its poison with nothing to carry it on.
    if (!enemy || !fog) return;
    PoisonRuntimeService& poisons = *run.services.PoisonRuntime();
    // A negative number of stacks becomes 0, and then nothing is moved or copied.
    const std::int32_t most = std::max(0, rule.Stacks);
    // With a limit of 5, an enemy with 8 stacks is asked for 5 and one with 3 for 3. What spreads
    // is the number the removal returns, not the number asked for.
    const std::int32_t poison =
        poisons.RemovePoisonStacks(enemy, std::min(poisons.GetPoisonStack(enemy), most));
    // Wounds are only read, so the enemy keeps them. Their service is touched for the greater kind
    // alone.
    const std::int32_t wounds =
        rule.IsGreater ? std::min(run.services.Wounds()->GetWoundStack(enemy), most) : 0;
    if (poison < 1 && wounds < 1) return;

    TowerBase* tower = rule.SourceTower.Get();
    SceneObject* source = tower ? &tower->Object() : nullptr;
    const Vector3 position = run.TargetCenter();
    bool hasSpread = false;
    if (poison >= 1) {
        // No target is ignored here: the poison was taken off the enemy, so it may catch it again.
        RuntimeAreaSpawn area{.objectTemplate = fog, .position = position, .scale = rule.Radius};
        if (rule.ProjectileStatuses)
            rule.ProjectileStatuses->TryAppendProjectilePoison(area.extraHitEffectSpecs, tower, source,
                                                               poison);
        hasSpread |= Spawn(run, area);
    }
    // A separate area, since it has to pass over the enemy that was hit. That one still has its
    // wounds and would otherwise get them a second time.
    if (wounds >= 1) {
        RuntimeAreaSpawn area{.objectTemplate = fog,
                              .position = position,
                              .scale = rule.Radius,
                              .ignoreTargetObject = &enemy->Object()};
        if (rule.ProjectileStatuses)
            rule.ProjectileStatuses->TryAppendProjectileWound(area.extraHitEffectSpecs, tower, source,
                                                              wounds);
        hasSpread |= Spawn(run, area);
    }
    // One of the two areas is enough for the lightning. Both spawns are tried whatever the first
    // returns, because the call stands on the right of |= and is not skipped.
    if (hasSpread)
        SpawnDirectTowerContagionLightning(run, *enemy, position, rule);
    else
        WarnUnlessGunIsGone(run, "毒层传播范围子弹未能执行！");
}

// ---- seeds

void TriggerDirectTowerSeedActivation(Run& run, const Rule& rule) {
    SeedManager* seeds = SeedManager::TryGetExisting();
    // Written as a negation so that a radius that is not a number is turned away as well as zero
    // and below.
    if (!seeds || !(rule.Radius > 0)) return;
    TowerBase* tower = run.TowerOf(rule);
    // Neutral starting values, one fold and no extra percent, which the call below may replace.
    std::int32_t fruitMultiplier = 1;
    float fruitBonusPercent = 0;
    FruitDamageRuntimeUtility::ResolveFruitBonuses(tower, fruitMultiplier, fruitBonusPercent);

    const Vector3 center = run.Position();
    const ScratchList<SeedHandle> near;
    const ScratchList<Vector3> ripened;
    // The handles are gathered into a list of their own first, so activating seeds doesn't disturb
    // the walk over them.
    seeds->QuerySeedsInRadiusNonAlloc(center.XY(), rule.Radius, *near);
    for (const SeedHandle handle : near) {
        SeedReadonlyData seed;
        // The order matters: the position is read first, the distance is tested next, and the
        // activation, which changes the seed, comes last. With a radius of 2, a seed at distance 2
        // counts (4 <= 4) and one at 2.1 doesn't (4.41 > 4). The position kept for the lightning
        // is the one read before the activation.
        if (seeds->TryGetReadonly(handle, seed) &&
            (seed.Position - center.XY()).SquaredLength() <= rule.Radius * rule.Radius &&
            seeds->ActivateSeedFromStoredSource(
                handle, rule.IsGreater, fruitMultiplier, std::max(0, run.bullet.Combat.Damage),
                SourceIdOf(run.bullet, tower), tower, SourceEntityIdOf(tower), fruitBonusPercent))
            ripened->push_back(seed.Position);
    }
    // Only for show. The seeds are already active, so a missing template merely leaves out the
    // lightning.
    const SceneObject* lightning = TemplateOf(run, kLightning);
    if (!lightning) GameLog::WarnOnce(Format("[New GAS] 未找到种子激活闪电特效资源：{0}", kLightning));
    MakeLightning(lightning, center, *ripened);
}

void PlaceSeeds(const Run& run, const Rule& rule, std::int32_t count, std::int32_t damage) {
    // A count of zero or below places nothing.
    for (; count > 0; --count) PlaceSeedFor(run.bullet, run.TowerOf(rule), damage, run.Position());
}

void TriggerLinkedPlaceSeed(Run& run, const Rule& rule) {
    // One roll decides for the whole group, not one per seed. After a success at least one seed is
    // placed, even with a count of 0, and it takes the bullet's present damage, not below 0.
    if (Random::Shared().Chance(rule.Chance))
        PlaceSeeds(run, rule, std::max(1, rule.Count), std::max(0, run.bullet.Combat.Damage));
}

void TriggerDirectFinalSeedDrop(Run& run, const Rule& rule) {
    // Without a roll and without a minimum: a count of 0 drops nothing. The damage comes from
    // SeedDamageOf, not straight from the bullet as in the rule above.
    PlaceSeeds(run, rule, rule.Count, SeedDamageOf(run.bullet, run.TowerOf(rule)));
}

// ---- black holes

struct BlackHoleCore {
    // The fields of this struct are what sets the two kinds of black hole apart; radius, strength
    // and duration come from the rule.
    std::string_view path;
    float scale = 1;
    // Used for the core and for the field, so both hurt in the same way.
    DamageType damageType = DamageType::Normal;
    bool executeOnSpawn = false;
    float fallbackRotateSpeed = 0;
};

// The core pulls, the field around it hurts; both drift on in the bullet's direction.
void SpawnDirectBlackHolePair(const Run& run, const Rule& rule, const BlackHoleCore& core) {
    SceneObject* coreTemplate = TemplateOf(run, core.path);
    SceneObject* fieldTemplate = TemplateOf(run, kBlackHoleArea);
    // Checked before the effect is rented, so this early way out has nothing to give back.
    if (!coreTemplate || !fieldTemplate) {
        GameLog::WarnOnce(Format("[New GAS] 未找到黑洞核心或区域资源：{0}", core.path));
        return;
    }
    // One copy for both spawns, so that core and field leave in the same direction.
    const Vector2 direction = run.bullet.Motion.Direction;
    const auto pull =
        BlackHoleCoreRuntimeEffect::Rent(run.services.LinkedProjectileState()->EffectPools(),
                                         {.radius = rule.Radius,
                                          .strength = rule.Strength,
                                          .driftSpeed = kBlackHoleDriftSpeed,
                                          .fallbackRotateSpeed = core.fallbackRotateSpeed,
                                          .enemyLayerMask = kEnemies,
                                          .executeOnSpawn = core.executeOnSpawn,
                                          .mostHealth = rule.Requirement,
                                          .strikeDamage = std::max(0, run.bullet.Combat.Damage)});
    const Vector3 position = run.TargetCenter();
    // The core's area is given no speed, since the attached effect has the drift speed. With a
    // speed as well it would be moved from two sides.
    const bool hasCore = Spawn(run, {.objectTemplate = coreTemplate,
                                     .position = position,
                                     .scale = core.scale,
                                     .lifeSpan = rule.Duration,
                                     .damageType = core.damageType,
                                     .extraRuntimeEffect = pull,
                                     .directionOverride = direction});
    // Without a core nobody has taken over the effect, so it goes back to its pool here. After a
    // successful spawn it must not be recycled from this place, as the core is using it.
    if (!hasCore) pull->Recycle();
    // Tried even if the core failed; the one doesn't wait for the other.
    const bool hasField = Spawn(run, {.objectTemplate = fieldTemplate,
                                      .position = position,
                                      .scale = rule.Radius,
                                      .lifeSpan = rule.Duration,
                                      .tickInterval = rule.TickInterval,
                                      .damage = std::max(0, rule.TickDamage),
                                      .damageType = core.damageType,
                                      .speed = kBlackHoleDriftSpeed,
                                      .directionOverride = direction});
    if (!hasCore || !hasField) WarnUnlessGunIsGone(run, "New GAS 黑洞效果未能完整生成。");
}

void TriggerDirectObliteratorBlackHole(Run& run, const Rule& rule) {
    // The explosion runs first, through its own row and with this same rule, so both parts draw on
    // one set of numbers. Changing the rule's radius for the hole may change the blast too.
    HitRule::Of(Type::VoidMatterExplosionOnFirstHit).run(run, rule);
    SpawnDirectBlackHolePair(run, rule, {.path = LinkedTemplates::DirectObliteratorBlackHoleCorePrefab});
}

// The core is never smaller than scale 1, while the field keeps the true radius: 0.5 gives a core
// of 1 and a field of 0.5, and 3 gives 3 for both.
void TriggerDirectBlackHoleMaker(Run& run, const Rule& rule) {
    if (rule.Radius > 0)
        SpawnDirectBlackHolePair(run, rule,
                                 {.path = LinkedTemplates::DirectBlackHoleMakerCorePrefab,
                                  .scale = std::max(1.0f, rule.Radius),
                                  .damageType = run.bullet.Combat.DamageType,
                                  .executeOnSpawn = true,
                                  .fallbackRotateSpeed = kBlackHoleMakerSpin});
}

// ---- the rows

constexpr HitRule kRules[] = {
    {Type::AttractImpulseOnFirstHit, When::FirstHit, &TriggerLinkedAttractImpulse},
    {Type::ExplosionKnockbackOnFirstHit, When::FirstHit, &TriggerDirectTowerExplosionKnockback},
    {Type::ContagionOnFirstHit, When::FirstHarm, &TriggerDirectTowerContagion},
    {Type::ActivateSeedsOnFirstHit, When::FirstHit, &TriggerDirectTowerSeedActivation},
    {Type::PlaceSeedOnFirstHit, When::FirstHit, &TriggerLinkedPlaceSeed},
    {Type::PlaceSeedOnFinalHit, When::End, &TriggerDirectFinalSeedDrop},
    {Type::ObliteratorBlackHoleOnFirstHit, When::FirstHit, &TriggerDirectObliteratorBlackHole},
    {Type::BlackHoleMakerOnFinalHit, When::End, &TriggerDirectBlackHoleMaker},
};

}  // namespace

// The span looks into a constant table with static storage, so callers may keep it. A new rule of
// this kind takes effect only with a row there, and its stage decides when it runs.
std::span<const HitRule> HitRule::OfField() {
    return kRules;
}

}  // namespace game
