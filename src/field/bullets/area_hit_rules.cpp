/*
 * Turns hit rules into things spawned in the bullet world. Most functions here read a rule and the
 * hit, settle place, size and damage in a RuntimeAreaSpawn, add status effects to it, and hand it
 * to SpawnArea, which looks up the template and spawns. Further bullets go through SpawnChildren
 * instead, which works out a direction for each child. The table at the end binds a rule type and
 * a stage to its function. SpawnCoinGroundPools stands outside the table: it builds a rule from a
 * link's contribution and calls the pool functions directly.
 */
#include "catalog/damage/damage_int_math.h"
#include "combat/content/rules/projectile_status_specs.h"
#include "combat/statuses/area_parts.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/effects/status_parts.h"
#include "combat/statuses/frozen_fog_runtime_service.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "core/logging/game_log.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/explosion.h"
#include "field/bullets/hit_rules.h"
#include "field/bullets/projectile_bounce_runtime_utility.h"
#include "field/bullets/projectile_hit_runtime_service.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/links/linked_projectile_runtime_state.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/new_meta_skill_runtime.h"

// The rules by which a hit gives birth to something: explosions, fogs, pools and further projectiles. A
// missing template or a failed spawn is logged, and the hit goes on.

namespace game {
namespace {

using Run = HitRuleRun;
using Rule = ProjectileHitRuleSpec;
using Card = GameplayTooltipSnapshot;
using Type = ProjectileHitRuleType;
using When = ProjectileHitRuleStage;

// The whole spread from the first child to the last, with half of it on either side of the chosen
// direction.
constexpr float kFissionFanDegrees = 60;
// The strength handed to the Plagued effect. The rule sets that effect's source and duration, but
// its own Percent is not read for it.
constexpr float kPlagueFogPoisonBonusPercent = 50;
// How far from the hit, on each axis, the toxic acid gun's pools may land.
constexpr float kToxicPoolScatter = 1;
// The overlap is added to the tick interval. The floor takes over once that interval drops below
// 0.15 seconds.
constexpr float kShortestGroundedSeconds = 0.2f, kGroundedOverlapSeconds = 0.05f;

// An area by its template's path, with what to say when that is missing or the spawn fails.
struct AreaKind {
    // These are views and own no text, so what they point at must outlive the kind. The constants
    // below use literals and other constants.
    std::string_view path, missingWarning, failureWarning;
};

// Shared by several kinds. RequireTemplate adds the path to the first text, which is how their
// missing templates can be told apart in the log.
constexpr std::string_view kNoExplosion = "[New GAS] 未找到链接爆炸子弹资源",
                           kFailedExplosion = "链接爆炸未能执行！";
constexpr AreaKind kExplosion{LinkedTemplates::LinkedExplosionPrefab, kNoExplosion, kFailedExplosion};
constexpr AreaKind kFrostExplosion{LinkedTemplates::LinkedInvisibleExplosionPrefab, kNoExplosion,
                                   kFailedExplosion};
constexpr AreaKind kVoidExplosion{LinkedTemplates::LinkedVoidMatterExplosionPrefab, kNoExplosion,
                                  kFailedExplosion};
constexpr AreaKind kCrystalExplosion{LinkedTemplates::BlastCrystalExplosionPrefab,
                                     "[New GAS] 未找到爆能晶枪爆炸子弹资源", "爆能晶枪爆炸未能执行！"};
constexpr AreaKind kWoundExplosion{LinkedTemplates::LinkedWoundExplosionPrefab,
                                   "[New GAS] 未找到伤口爆炸子弹资源", "伤口爆炸未能执行！"};
// Same template as kExplosion, as with the crimson kind below. What differs is the text of the
// warnings.
constexpr AreaKind kPiercerExplosion{LinkedTemplates::LinkedExplosionPrefab,
                                     "[New GAS] 未找到贯爆步枪爆炸子弹资源", "贯爆步枪爆炸未能执行！"};
constexpr AreaKind kCrimsonExplosion{LinkedTemplates::LinkedExplosionPrefab, kNoExplosion,
                                     "正式战斗 血爆脉冲枪首次命中爆炸生成失败。"};
constexpr AreaKind kPoisonFog{LinkedTemplates::LinkedPoisonFogPrefab, "[New GAS] 未找到链接毒雾子弹资源",
                              "链接毒雾未能执行！"};
constexpr AreaKind kSlowDownFog{LinkedTemplates::LinkedSlowDownFogPrefab,
                                "[New GAS] 未找到链接迟缓雾子弹资源", "链接迟缓雾未能执行！"};
// Shares the template of the slow-down fog. The freezing comes from the effect that
// SpawnDirectTowerFrozenFogArea appends, not from the template named here.
constexpr AreaKind kFrozenFog{LinkedTemplates::LinkedSlowDownFogPrefab, "[New GAS] 未找到极地涡旋冰冻雾资源",
                              "极地涡旋冰冻雾未能执行！"};
constexpr AreaKind kPlagueFog{LinkedTemplates::LinkedPoisonFogPrefab, "[正式战斗] 未找到瘟疫雾子弹资源",
                              "[正式战斗] 瘟疫雾区域生成失败。"};
constexpr AreaKind kAcidPool{"Prefabs/Bullet/Bullet_PoisonArea", "[正式战斗] 未找到酸池子弹资源",
                             "[正式战斗] 酸池未能生成。"};
constexpr AreaKind kToxicAcidPool{"Prefabs/Bullet/Bullet_ToxicPoisonArea", "[正式战斗] 未找到毒酸池子弹资源",
                                  "[正式战斗] 毒酸池未能生成。"};
constexpr AreaKind kLavaPool{"Prefabs/Bullet/Bullet_LavaArea", "[正式战斗] 未找到熔岩池子弹资源",
                             "[正式战斗] 熔岩池未能生成。"};
constexpr AreaKind kFission{LinkedTemplates::LinkedFissionBulletTemplate, "[New GAS] 未找到裂变核心子弹模板",
                            "[New GAS] 裂变核心派生子弹生成失败。"};
constexpr AreaKind kSmallRocket{LinkedTemplates::ExplosiveRocketSmallBulletTemplate,
                                "[New GAS] 未找到爆破火箭小型子弹模板",
                                "[New GAS] 爆破火箭派生子弹生成失败。"};

// May give null, and callers go on with that null. The missing template is already reported here,
// so they need not report it again.
SceneObject* RequireTemplate(const Run& run, const AreaKind& kind) {
    SceneObject* found = run.services.LinkedProjectileState()->EnsurePrefab(kind.path);
    if (!found) GameLog::WarnOnce(Format("{0}：{1}", kind.missingWarning, kind.path));
    return found;
}

// A shot that outlives its gun leaves nothing behind where it hits. That is no failure.
void SpawnArea(const Run& run, const AreaKind& kind, RuntimeAreaSpawn& area) {
    // Writes the template into the caller's area, which can then be passed in again to spawn a
    // further copy.
    area.objectTemplate = RequireTemplate(run, kind);
    // The spawn is tried even without a template. The warning then stays away, since
    // RequireTemplate has already spoken. It also stays away when neither source object nor tower
    // is left.
    if (!BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&run.world, &run.bullet, area) &&
        area.objectTemplate && run.bullet.SourceObjectOrTower())
        GameLog::Warn(kind.failureWarning);
}

// ---- explosions

RuntimeAreaSpawn ExplosionOf(const Run& run, const Rule& rule, std::int32_t baseDamage) {
    // Position is not set here, so each caller must fill it in. The final radius is the area's
    // scale, which need not equal rule.Radius. Make gets a bare pointer into a temporary snapshot
    // handle; that handle lasts to the end of the full expression, so the snapshot is still there
    // while ToArea runs.
    return Explosion::Make(run.TowerOf(rule), run.world.RentBulletInfoSnapshot(run.bullet).get(), rule.Radius,
                           baseDamage)
        .ToArea();
}

// Gives its radius.
float SpawnLinkedExplosionArea(const Run& run, const Rule& rule, const AreaKind& kind, Vector3 position,
                               DamageType type = DamageType::Fire) {
    RuntimeAreaSpawn explosion = ExplosionOf(run, rule, rule.Damage);
    explosion.position = position;
    explosion.damageType = type;
    // Here Percent is a bonus on top of the damage: with 50, a damage of 40 becomes 60. Zero or
    // less leaves the damage as it is.
    if (rule.Percent > 0)
        explosion.damage = DamageIntMath::Multiply(explosion.damage, 1 + rule.Percent / 100);
    // A Count of zero still gives one explosion. Further copies land on the same spot with the
    // same damage.
    for (std::int32_t left = std::max(1, rule.Count); left > 0; --left) SpawnArea(run, kind, explosion);
    return explosion.scale;
}

void SpawnDirectBlastCrystalExplosionArea(Run& run, const Rule& rule) {
    SpawnLinkedExplosionArea(run, rule, kCrystalExplosion, run.Position());
}

void ExplodeAtHit(Run& run, const Rule& rule) {
    SpawnLinkedExplosionArea(run, rule, kExplosion, run.Position());
}

// The gun heals for the wounded in the blast.
void ExplodeSanguineMist(Run& run, const Rule& rule) {
    // The radius comes back from the spawn, so the wounded are counted within the blast's final
    // size and not within rule.Radius.
    const float radius = SpawnLinkedExplosionArea(run, rule, kExplosion, run.Position());
    TowerBase* tower = run.TowerOf(rule);
    if (!tower) return;
    // Whole groups count: 7 wounded with a Requirement of 3 make 2 groups, and an Amount of 5 then
    // heals 10. The max keeps a Requirement of zero from dividing by zero.
    const std::int32_t groups =
        CombatRuntimeUtility::CountEnemiesInRadius(run.Position(), radius, CombatRuntimeUtility::HasWound) /
        std::max(1, rule.Requirement);
    if (const std::int32_t healing = MultiplySaturating(groups, rule.Amount); healing > 0)
        tower->RecoverHp(healing);
}

void SpawnDirectCoinExplosionArea(Run& run, const Rule& rule) {
    // Percent and Factor feed the coin formula here. The copy clears Percent, because
    // SpawnLinkedExplosionArea would otherwise add it to the damage a second time as a bonus.
    Rule explosion = rule;
    explosion.Percent = 0;
    explosion.Damage = ProjectileRuleMath::ResolveDirectCoinExplosionDamage(
        run.bullet.Combat.Damage, VirtualCoinManager::EffectiveCoin(), rule.Percent, rule.Factor);
    // Without damage or radius there is no explosion at all, not even an empty one.
    if (explosion.Damage > 0 && rule.Radius > 0) ExplodeAtHit(run, explosion);
}

void SpawnLinkedExplosionAndWoundArea(Run& run, const Rule& rule) {
    // Here Percent is a share of the shot's damage and not a bonus: 50 percent of a shot of 80
    // gives 40. The rule's own Damage is not read.
    RuntimeAreaSpawn explosion =
        ExplosionOf(run, rule, DamageIntMath::Multiply(run.bullet.Combat.Damage, rule.Percent / 100));
    explosion.position = run.Position();
    // Without a status service the explosion still comes, but it brings no wound.
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectileWound(explosion.extraHitEffectSpecs, run.TowerOf(rule),
                                                          run.SourceOf(rule), rule.Stacks);
    SpawnArea(run, kWoundExplosion, explosion);
}

void TriggerCrimsonDetonatorExplosion(Run& run, const Rule& rule) {
    const TowerBase* tower = run.TowerOf(rule);
    if (rule.Radius <= 0 || rule.Percent <= 0) return;
    std::int32_t shotDamage = run.bullet.Combat.Damage;
    // A shot that carries no damage of its own borrows the tower's attack value, rounded and not
    // below zero. Without a tower or its unit state the shot's damage stays as it was.
    if (shotDamage < 1 && tower && tower->UnitState())
        shotDamage = std::max(0, RoundToInt(tower->ReadPropertyValue(EUnitProperty::Atk)));
    // A Percent of 30 on a shot of 50 gives 15. The floor of 1 means that even a shot of zero
    // damage still sets off an explosion.
    RuntimeAreaSpawn explosion = ExplosionOf(
        run, rule, std::max(1, RoundToInt(rule.Percent * static_cast<float>(shotDamage) * 0.01f)));
    explosion.position = run.Position();
    explosion.damageEachTargetOnlyOnce = true;
    SpawnArea(run, kCrimsonExplosion, explosion);
}

// Wherever it pierces, and harder each time.
void SpawnDirectBlastPiercerExplosionArea(Run& run, const Rule& rule) {
    // The hit must carry its damage record, which is read without a check. The damage used is that
    // of this hit, not the bullet's own.
    const DamageInfo& hit = *run.hit.DamageInfo;
    // The last hit is left out. Written as !(x > 0), the tests also turn away a NaN, which x <= 0
    // would let through.
    if (run.hit.IsFinalHit || hit.damage < 1 || !(rule.Radius > 0) || !(rule.Percent > 0)) return;
    const auto pierced = static_cast<float>(std::max(0, hit.sourceBulletPenetrationUsed));
    // Factor is a further percentage for each penetration used. With a Percent of 40, a Factor of
    // 25 and a hit of 100, the first hit gives 40, and after two penetrations it is 40 * 1.5 = 60.
    const std::int32_t damage = RoundToInt(rule.Percent * (rule.Factor * pierced * 0.01f + 1) *
                                           static_cast<float>(hit.damage) * 0.01f);
    // A result that rounds to zero ends here, while the crimson explosion lifts it to 1.
    if (damage < 1) return;
    RuntimeAreaSpawn explosion = ExplosionOf(run, rule, damage);
    explosion.position = run.Position();
    explosion.damageEachTargetOnlyOnce = true;
    SpawnArea(run, kPiercerExplosion, explosion);
}

// ---- fogs

RuntimeAreaSpawn CloudOf(const Run& run, const Rule& rule, Vector3 position) {
    // Sets place and size and nothing else. What such a fog does to enemies comes from the effects
    // its caller appends.
    return {.position = position,
            .scale = Explosion::ResolveFinalRadius(
                rule.SourceTower.Get(), run.world.RentBulletInfoSnapshot(run.bullet).get(), rule.Radius)};
}

// Lies at the target's center, while the slow-down fog lies at the point of the hit. The rule's
// Duration is not read here.
void SpawnLinkedPoisonFogArea(Run& run, const Rule& rule) {
    RuntimeAreaSpawn fog = CloudOf(run, rule, run.TargetCenter());
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectilePoison(fog.extraHitEffectSpecs, rule.SourceTower.Get(),
                                                           nullptr, rule.Stacks);
    SpawnArea(run, kPoisonFog, fog);
}

void SpawnLinkedSlowDownFogArea(Run& run, const Rule& rule) {
    RuntimeAreaSpawn fog = CloudOf(run, rule, run.Position());
    // Duration goes to the slow-down effect. The fog's own life span is left at its default.
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectileSlowDown(fog.extraHitEffectSpecs, rule.SourceTower.Get(),
                                                             run.SourceOf(rule), rule.Stacks, rule.Duration);
    SpawnArea(run, kSlowDownFog, fog);
}

void SpawnDirectTowerFrozenFogArea(Run& run, const Rule& rule) {
    // Built as an explosion and not by CloudOf, so unlike the other fogs it carries the rule's
    // damage, dealt as ice. Duration again belongs to the effect and not to the fog.
    RuntimeAreaSpawn fog = ExplosionOf(run, rule, rule.Damage);
    fog.position = run.Position();
    fog.damageType = DamageType::Ice;
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->TryAppendProjectileFrozen(fog.extraHitEffectSpecs, run.TowerOf(rule),
                                                           run.SourceOf(rule), rule.Duration);
    SpawnArea(run, kFrozenFog, fog);
}

void SpawnPlagueFogArea(Run& run, const Rule& rule) {
    GameplayEffectSpec plagued = status_parts::MakeSpec(
        run.services.StatusRuntime()->Definitions().Plagued->Effect, rule.Source, rule.Duration,
        kPlagueFogPoisonBonusPercent, GameplayEffectSpecFlags::FromProjectile);
    // A negative Duration stands for an effect without end, which the flag has to say. The
    // negative number itself is still in the spec.
    if (rule.Duration < 0) plagued.flags |= GameplayEffectSpecFlags::InfiniteDuration;
    // The radius is the rule's own, without the ResolveFinalRadius step that CloudOf goes through.
    RuntimeAreaSpawn fog{.position = run.TargetCenter(), .scale = rule.Radius};
    ProjectileStatusSpecRules::AppendSpec(fog.extraHitEffectSpecs.Slot(), plagued);
    SpawnArea(run, kPlagueFog, fog);
}

// ---- pools

// A pool of acid after all that skills change about it. It holds an enemy down a little longer than it takes
// to tick again, so that who stays in it never gets free.
struct AcidNumbers {
    float radius, tickInterval, groundedSeconds;

    // Members are initialized in the order of their declaration, so tickInterval must stay
    // declared before groundedSeconds, which reads it. A tick of 0.5 seconds holds an enemy for
    // 0.55; a tick of 0.1 would give 0.15 and is lifted to 0.2.
    explicit AcidNumbers(const Rule& rule)
        : radius(rule.Radius * (1 + Skill_SpongePad::GlobalAcidAreaBonus)),
          tickInterval(NewMetaSkillRuntime::ModifyAcidDamageInterval(rule.TickInterval)),
          groundedSeconds(std::max(kShortestGroundedSeconds, tickInterval + kGroundedOverlapSeconds)) {}
};

void SpawnAcid(const Run& run, const Rule& rule, const AreaKind& kind, Vector3 position) {
    const AcidNumbers numbers(rule);
    // Plain and toxic pools both come through here, so both carry tracksToxicAcidPool. The kind
    // changes the template, the sprite and the warnings.
    RuntimeAreaSpawn pool{.position = position,
                          .scale = numbers.radius,
                          .lifeSpan = rule.Duration,
                          .tickInterval = numbers.tickInterval,
                          .damage = rule.Damage,
                          .visualSprite = area_parts::PickVariantSprite(RequireTemplate(run, kind)),
                          .tracksToxicAcidPool = true};
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->AppendProjectileAcidEffects(pool.extraHitEffectSpecs, rule.Source,
                                                             numbers.groundedSeconds, rule.Stacks);
    SpawnArea(run, kind, pool);
}

void SpawnAcidPoolArea(Run& run, const Rule& rule) {
    // A copy with no stacks goes through the same effects call as a toxic pool, whatever stacks
    // the rule itself names.
    Rule plain = rule;
    plain.Stacks = 0;
    SpawnAcid(run, plain, kAcidPool, run.TargetCenter());
}

// The others come one after the other.
void SpawnToxicAcidSeries(const Run& run, const Rule& rule, std::int32_t count) {
    // Worked out again beside SpawnAcid, because the queue takes the finished radius and interval
    // and not just the rule.
    const AcidNumbers numbers(rule);
    // The first pool lands at once, whatever the count. With a count of 3, two more are left for
    // the queue below.
    SpawnAcid(run, rule, kToxicAcidPool, run.Position());
    run.services.DynamicGenes()->AcidPools()->Enqueue(run.bullet, run.world, rule, run.Position(),
                                                      numbers.radius, numbers.tickInterval, count - 1);
}

void SpawnToxicAcidPoolAreas(Run& run, const Rule& rule) {
    // A hit without a damage record counts as having met no poison stacks.
    const std::int32_t count = ProjectileRuleMath::ResolveToxicPoolCount(
        rule.Count, run.hit.DamageInfo ? run.hit.DamageInfo->poisonStacksBeforeHit : 0,
        rule.PoisonStacksPerExtraPool, rule.ExtraPoolsPerStep, rule.MaxExtraPools);
    // Only this gun drops its pools all at once and scattered. Another source, or none, gets them
    // as a series at the point of the hit.
    if (!rule.SourceTower || rule.SourceTower->ContentId() != "T_ToxicAcidGun")
        return SpawnToxicAcidSeries(run, rule, count);
    const auto scatter = [] { return Random::Shared().Range(-kToxicPoolScatter, kToxicPoolScatter); };
    for (std::int32_t pool = 0; pool < count; ++pool) {
        // Two declarators run in order, so x takes the first random number and y the second. Drawn
        // inside the Vector3 call, their order would be unspecified.
        const float x = scatter(), y = scatter();
        SpawnAcid(run, rule, kToxicAcidPool, run.Position() + Vector3(x, y, 0));
    }
}

void SpawnLavaPoolArea(Run& run, const Rule& rule) {
    RuntimeAreaSpawn lava{.position = run.TargetCenter(),
                          .scale = NewMetaSkillRuntime::ModifyLavaScale(rule.Radius),
                          .lifeSpan = NewMetaSkillRuntime::ModifyLavaDuration(rule.Duration),
                          .tickInterval = rule.TickInterval,
                          .damage = rule.Damage,
                          .damageType = DamageType::Fire,
                          .visualSprite = area_parts::PickVariantSprite(RequireTemplate(run, kLavaPool)),
                          .damageEachTargetOnlyOnce = false};
    // Takes the life span that ModifyLavaDuration has already changed, not the rule's Duration, so
    // it must come after the area is filled in.
    NewMetaSkillRuntime::TryGetLavaScaleGrowth(lava.lifeSpan, lava.scaleGrowthDuration,
                                               lava.scaleGrowthMaxMultiplier);
    // Needs no status service from the rule, so lava brings this effect even when the rule has
    // none. Its length and strength are the shared defaults, not values of the rule.
    ProjectileStatusSpecRules::AppendSpec(
        lava.extraHitEffectSpecs.Slot(),
        status_parts::MakeSpec(run.services.StatusRuntime()->Definitions().FireDamageTakenEffectId,
                               rule.Source, StatusRuntimeService::DefaultAreaElementalDamageTakenDuration,
                               StatusRuntimeService::DefaultAreaElementalDamageTakenBonusPercent,
                               GameplayEffectSpecFlags::FromProjectile));
    SpawnArea(run, kLavaPool, lava);
}

// ---- further projectiles

// Toward the tower's first locked target, else toward what was hit, else as the tower faces.
std::optional<Vector2> TryResolveLinkedFissionAttackDirection(const Run& run, Vector2 origin) {
    // An unscaled offset. IsUsable is asked before each Normalized, since a target right at the
    // origin gives no direction.
    const auto toward = [&](const SceneObject& target) {
        return target.Transform().Position().XY() - origin;
    };
    const TowerBase* tower = run.bullet.Refs.SourceTower.Get();
    // Empty references, inactive targets and targets with no usable offset are passed over, and
    // the next locked one is tried.
    if (tower && tower->attackSolver)
        for (const Ref<SceneObject>& target : tower->attackSolver->lockedTargets)
            if (target && target->IsActive() && bounce::IsUsable(toward(*target)))
                return toward(*target).Normalized();
    if (run.hit.TargetObject && bounce::IsUsable(toward(*run.hit.TargetObject)))
        return toward(*run.hit.TargetObject).Normalized();
    if (tower && bounce::IsUsable(tower->Transform().Right().XY()))
        return tower->Transform().Right().XY().Normalized();
    // The caller then falls back on the bullet's own direction.
    return std::nullopt;
}

// The direction of an area, or of a bullet that stands still, says nothing of the attack.
Vector2 ResolveLinkedFissionDirection(const Run& run, Vector2 origin) {
    const BulletRuntime& bullet = run.bullet;
    // A bullet without speed counts as standing only when the hit has no target. If it did strike
    // something, its direction is still believed.
    const bool isStanding = bullet.Identity.Kind == BulletKind::Area ||
                            (ApproximatelyZero(bullet.Motion.Speed) && !run.hit.TargetObject);
    if (isStanding || !bounce::IsUsable(bullet.Motion.Direction))
        if (const auto attack = TryResolveLinkedFissionAttackDirection(run, origin)) return *attack;
    // Also reached by a standing bullet or an area for which no attack direction was found.
    return bounce::DirectionOrRight(bullet.Motion.Direction);
}

// Each with its share of the shot's damage.
void SpawnChildren(const Run& run, const Rule& rule, const AreaKind& child, Vector2 direction,
                   float firstDegrees, float stepDegrees, bool isHunting) {
    // The template is not even asked for without a tower or with a Count of zero, so those cases
    // end without a warning.
    BulletTemplateAsset* kind = rule.SourceTower && rule.Count > 0
                                    ? BulletRuntimeTemplateRegistry::TryResolve(RequireTemplate(run, child))
                                    : nullptr;
    if (!kind) return;
    // Percent applies to every child in full and is not divided by Count: more children mean more
    // damage overall.
    const std::int32_t damage =
        ProjectileRuleMath::TruncatePositivePercent(run.bullet.Combat.Damage, rule.Percent);
    for (std::int32_t i = 0; i < rule.Count; ++i) {
        const Vector2 turned =
            BulletWorld::RotateOffset(direction, firstDegrees + stepDegrees * static_cast<float>(i));
        // Hunting children are given the hit's target, which may be null; the others get none. A
        // child that fails does not stop the rest.
        if (!run.world.TrySpawnDerivedBulletWithTemplate(&run.bullet, turned, run.Position(), damage,
                                                         isHunting ? run.hit.TargetObject : nullptr, kind,
                                                         isHunting, isHunting))
            GameLog::WarnOnce(child.failureWarning);
    }
}

// The fan begins at its right edge, so a single child leaves 30 degrees off.
void SpawnLinkedFissionProjectiles(Run& run, const Rule& rule) {
    // Divides by the gaps between children, not by the children: 4 of them stand 20 degrees apart,
    // at -30, -10, 10 and 30. A single child has no gap, and the test avoids dividing by zero.
    const float step = rule.Count > 1 ? kFissionFanDegrees / static_cast<float>(rule.Count - 1) : 0;
    SpawnChildren(run, rule, kFission, ResolveLinkedFissionDirection(run, run.Position().XY()),
                  -kFissionFanDegrees / 2, step, false);
}

void SpawnExplosiveRocketSplitProjectiles(Run& run, const Rule& rule) {
    // A full circle is divided by Count itself, since a child at 360 degrees would fly along with
    // the one at 0. Three children leave at 0, 120 and 240.
    SpawnChildren(run, rule, kSmallRocket, run.bullet.Motion.Direction, 0,
                  360 / static_cast<float>(std::max(1, rule.Count)), true);
}

// ---- the rows

constexpr HitRule kRules[] = {
    {Type::ExplosiveGunpowderOnFirstHit, When::FirstHit, &ExplodeAtHit},
    {Type::PyroExplosionOnFirstHit, When::FirstHit, &ExplodeAtHit},
    {Type::BurstfrostExplosionOnFirstHit, When::FirstHit,
     [](Run& run, const Rule& rule) {
         SpawnLinkedExplosionArea(run, rule, kFrostExplosion, run.Position(), DamageType::Ice);
     }},
    {Type::VoidMatterExplosionOnFirstHit, When::FirstHit,
     [](Run& run, const Rule& rule) {
         // Placed at the target's center, unlike the other explosions, which sit at the point of
         // the hit.
         SpawnLinkedExplosionArea(run, rule, kVoidExplosion, run.TargetCenter());
     }},
    {Type::BlastCrystalExplosionOnFirstHit, When::FirstHit, &SpawnDirectBlastCrystalExplosionArea},
    {Type::SanguineMistExplosionOnFirstHit, When::FirstHit, &ExplodeSanguineMist},
    {Type::CoinExplosionOnFirstHit, When::FirstHit, &SpawnDirectCoinExplosionArea},
    {Type::ExplosionAndWoundOnFirstHit, When::FirstHit, &SpawnLinkedExplosionAndWoundArea,
     [](Card& card, const Rule& rule) { card.Wound = DamageIntMath::Add(card.Wound, rule.Stacks); }},
    {Type::CrimsonDetonatorExplosionOnFirstHit, When::FirstHit, &TriggerCrimsonDetonatorExplosion},
    {Type::BlastPiercerExplosionOnHit, When::PostCritical, &SpawnDirectBlastPiercerExplosionArea},
    {Type::BurstRedArrowExplosionOnHit, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // Queued with the hit service and not spawned here. Without that service the rule does
         // nothing.
         if (auto* later = run.services.ProjectileRuntime()->Hits())
             later->QueueBurstRedArrowExplosion(run, rule);
     },
     [](Card& card, const Rule& rule) {
         // The card shows poison doubled, and wounds doubled before the rule's stacks are added: 3
         // poison becomes 6, and 4 wounds with 2 stacks become 10.
         card.Poison = DamageIntMath::Add(card.Poison, card.Poison);
         card.Wound = DamageIntMath::Add(DamageIntMath::Add(card.Wound, card.Wound), rule.Stacks);
     },
     true},

    {Type::PoisonFogOnFirstHit, When::FirstHit, &SpawnLinkedPoisonFogArea},
    {Type::SlowDownFogOnFirstHit, When::FirstHit, &SpawnLinkedSlowDownFogArea},
    {Type::PlagueFogOnFirstHit, When::FirstHit, &SpawnPlagueFogArea},
    {Type::FrozenFogOnFirstHit, When::FirstHit, &SpawnDirectTowerFrozenFogArea},
    {Type::FrozenFogOnEnd, When::End,
     [](Run& run, const Rule& rule) {
         // Goes through ReleaseFrozenFog and not SpawnArea, so this file's warnings do not apply.
         // The snapshot is a temporary and is good for the length of this call.
         ReleaseFrozenFog(run.Position(),
                          {run.SourceOf(rule), run.TowerOf(rule), rule.Radius, rule.Duration, rule.Damage},
                          *run.world.RentBulletInfoSnapshot(run.bullet));
     }},

    {Type::AcidPoolOnFirstHit, When::FirstHit, &SpawnAcidPoolArea},
    {Type::ToxicAcidPoolOnFirstHit, When::FirstHit, &SpawnToxicAcidPoolAreas},
    {Type::LavaPoolOnFirstHit, When::FirstHit, &SpawnLavaPoolArea},

    {Type::FissionSplitOnFirstHit, When::FirstHit, &SpawnLinkedFissionProjectiles},
    {Type::ExplosiveRocketSplitOnFirstHit, When::FirstHit, &SpawnExplosiveRocketSplitProjectiles},
};

}  // namespace

// A view of a table with static storage, so it stays valid for the whole run of the program.
std::span<const HitRule> HitRule::OfAreas() {
    return kRules;
}

void ProjectileHitRuntimeService::SpawnCoinGroundPools(BulletRuntime& bullet, const BulletHitContext& hit,
                                                       BulletWorld& world,
                                                       const LinkedProjectileContribution& contribution,
                                                       TowerBase* tower) {
    HitRuleRun run{services_, bullet, world, hit};
    // Read once, so both branches reckon with the same number. The coins are counted here, not
    // spent.
    const std::int32_t coins = VirtualCoinManager::EffectiveCoin();
    // Magnitude serves as the radius and Value as the damage. Without a tower there is no status
    // service, so acid pools bring no effects, though the pools themselves still come.
    Rule pool{
        .Radius = contribution.Magnitude,
        .Damage = contribution.Value,
        .SourceTower = tower,
        .Source = services_.StatusRuntime()->ResolveStatusSource(tower, contribution.SourceObject.Get()),
        .ProjectileStatuses = tower ? tower->ProjectileStatuses() : nullptr,
        .Duration = contribution.Duration,
        .TickInterval = contribution.TickInterval};
    if (contribution.Kind == LinkedProjectileRuleKind::GildedEmber) {
        // Lava needs the full Requirement or does not come at all. For acid, too few coins merely
        // mean no extra stacks.
        if (coins < contribution.Requirement) return;
        // Every coin adds to the damage: a Value of 10 with an AuxiliaryValue of 2 and 30 coins
        // gives 70.
        pool.Damage = DamageIntMath::Add(
            pool.Damage, DamageIntMath::Multiply(coins, static_cast<float>(contribution.AuxiliaryValue)));
        for (std::int32_t left = std::max(1, contribution.Count); left > 0; --left)
            SpawnLavaPoolArea(run, pool);
        return;
    }
    // Every kind but GildedEmber ends up here. Whole multiples of the Requirement count: with an
    // AuxiliaryValue of 2, an AuxiliaryMagnitude of 3, a Requirement of 100 and 250 coins, the
    // pool gets 2 + 3 * 2 = 8 stacks.
    pool.Stacks = DamageIntMath::Add(contribution.AuxiliaryValue,
                                     MultiplySaturating(RoundToInt(contribution.AuxiliaryMagnitude),
                                                        coins / std::max(1, contribution.Requirement)));
    // Calls the series directly, so these pools are not scattered even when the tower is the toxic
    // acid gun, and poison on the target adds none.
    SpawnToxicAcidSeries(run, pool, contribution.Count);
}

}  // namespace game
