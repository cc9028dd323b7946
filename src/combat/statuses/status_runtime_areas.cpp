#include <algorithm>

#include "catalog/damage/damage_int_math.h"
#include "combat/content/rules/projectile_status_specs.h"
#include "combat/statuses/area_parts.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/effects/status_parts.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/frozen_fog_runtime_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/explosion.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/new_meta_skill_runtime.h"

// The rules that a bullet runs once, at its first hit or at its end, and the areas that they leave.
namespace game {
namespace {

using area_parts::PickVariantSprite;
using area_parts::PositionUnderTarget;
using Rule = ProjectileHitRuleSpec;
using RuleType = ProjectileHitRuleType;
using Spawner = BulletRuntimeSpawnUtility;

struct AreaTemplate {
    std::string_view path;
    // What the log calls it.
    std::string_view name;

    // Null, and one warning, when it is missing: that only switches the area off.
    SceneObject* TryLoad() const {
        SceneObject* found = Load<SceneObject>(path).Get();
        if (!found) GameLog::WarnOnce(Format("[正式战斗] 未找到{0}子弹资源：{1}", name, path));
        return found;
    }
};

constexpr AreaTemplate kPlagueFog{"Prefabs/Bullet/Bullet_PoisonFog", "瘟疫雾"};
constexpr AreaTemplate kAcidPool{"Prefabs/Bullet/Bullet_PoisonArea", "酸池"};
constexpr AreaTemplate kToxicAcidPool{"Prefabs/Bullet/Bullet_ToxicPoisonArea", "毒酸池"};
constexpr AreaTemplate kLavaPool{"Prefabs/Bullet/Bullet_LavaArea", "熔岩池"};
constexpr AreaTemplate kFrozenFog{"Prefabs/Bullet/Bullet_SlowdownFog", "冰冻雾"};
constexpr std::string_view kCrimsonDetonatorExplosionResourcePath = "Prefabs/Bullet/Bullet_Explosion";

constexpr float kPlagueFogPoisonBonusPercent = 50;
// How far from the hit, on each axis, the toxic acid gun's pools may land.
constexpr float kToxicPoolScatter = 1;

Vector3 ScatterToxicAcidGunPoolPosition(Vector3 center) {
    const float x = Random::Shared().Range(-kToxicPoolScatter, kToxicPoolScatter);
    const float y = Random::Shared().Range(-kToxicPoolScatter, kToxicPoolScatter);
    return center + Vector3(x, y, 0);
}

// A little longer than the pool's tick, so that an enemy who stays in it never loses the status.
float GroundedDuration(float tickInterval) {
    return std::max(tickInterval + 0.05f, 0.2f);
}

float AcidPoolScale(const Rule& rule) {
    return rule.Magnitude * (1 + Skill_SpongePad::GlobalAcidAreaBonus);
}

Vector3 AtBulletDepth(const BulletRuntime& bullet, Vector3 position) {
    return {position.x, position.y, bullet.Visual.WorldZ};
}

// The origin stands for a position that nobody filled in.
Vector3 OrTargetPosition(Vector3 position, const BulletRuntime& bullet, const SceneObject* target) {
    if (IsNearZero(position) && target) position = AtBulletDepth(bullet, target->Transform().Position());
    return IsNearZero(position) ? bullet.WorldPosition() : position;
}

ProjectileEffectSpecs Only(const GameplayEffectSpec& spec) {
    ProjectileEffectSpecs specs;
    ProjectileStatusSpecRules::AppendSpec(specs.Slot(), spec);
    return specs;
}

// None for a rule that names no service.
ProjectileEffectSpecs AcidEffects(const Rule& rule, float groundedDuration, std::int32_t poisonStacks) {
    ProjectileEffectSpecs specs;
    if (rule.ProjectileStatuses)
        rule.ProjectileStatuses->AppendProjectileAcidEffects(specs, rule.Source, groundedDuration,
                                                             poisonStacks);
    return specs;
}

TowerBase* TowerOf(const Rule& rule, const BulletRuntime& bullet) {
    return rule.SourceTower ? rule.SourceTower.Get() : bullet.Refs.SourceTower.Get();
}

SceneObject* SourceOf(const BulletRuntime& bullet, TowerBase* tower) {
    if (bullet.Refs.SourceObject) return bullet.Refs.SourceObject.Get();
    return tower ? &tower->Object() : nullptr;
}

// ---- frozen fog: the area is only its picture; whom it freezes is decided here, at once

void SpawnFrozenFogVisual(SceneObject& fog, Vector3 position, const Explosion& blast, SceneObject* source,
                          BulletInfo info) {
    info.damage = 0;
    info.damageType = DamageType::Ice;
    info.standPoint = UnitStandPoint::Gun;
    info.speed = 0;
    if (!Spawner::SpawnAreaBullet({.objectTemplate = &fog,
                                   .info = &info,
                                   .sourceObject = source,
                                   .position = position,
                                   .scale = blast.radius,
                                   .useProvidedBulletInfoDirectly = true}))
        GameLog::LogWarning("FrozenFogOnLifecycle 未能生成冰冻雾表现。");
}

// Whether it killed.
bool DealFrozenFogDamage(EnemyBase& enemy, const Explosion& blast, SceneObject* source,
                         const std::string& sourceId) {
    DamageInfo hit;
    hit.damage = blast.damage;
    hit.damageType = DamageType::Ice;
    hit.sourceID = sourceId;
    hit.sourceObj = source;
    hit.sourceTower = blast.tower;
    hit.hitPosition = enemy.Object().Transform().Position();
    // The multiplier is in the damage already.
    hit.CriHitDamage = 1;
    hit.CriHitRate = blast.isCritical ? 100 : 0;
    hit.isCrit = blast.isCritical;
    hit.criticalRollResolved = true;
    return enemy.TakeCombatDamageWithResult(hit).Killed;
}

void ReleaseFrozenFog(Vector3 position, const FrozenFogKillWatcher& fog, const BulletInfo& info) {
    SceneObject* picture = kFrozenFog.TryLoad();
    if (!picture) return;
    SceneObject* source = fog.SourceObject.Get();
    const Explosion blast = Explosion::Make(fog.SourceTower.Get(), &info, fog.Radius, fog.Damage);
    SpawnFrozenFogVisual(*picture, position, blast, source, info);

    ScratchList<Ref<EnemyBase>> enemies;
    CombatRuntimeUtility::FindEnemiesInRadius(position, blast.radius, *enemies);
    std::int32_t kills = 0;
    for (const Ref<EnemyBase>& enemy : enemies) {
        // A kill in this fog may release the next one, which may kill those that are still to come.
        if (!enemy || enemy->IsDead()) continue;
        bool applied = false;
        if (FrozenEffectService* frozen = enemy->FrozenEffects())
            frozen->TryApply(enemy.Get(), fog.SourceTower.Get(), source, fog.Duration,
                             FrozenStatusContent::DefaultMassFactor, false, applied);
        if (blast.damage > 0 && !enemy->IsDead() && DealFrozenFogDamage(*enemy, blast, source, info.sourceID))
            Explosion::ReportKill(fog.SourceTower.Get(), enemy.Get(), ++kills);
    }
}

// Takes each rule that `isDue` accepts off the bullet, and then runs it. That may add rules or end the
// bullet.
template <class IsDue, class Run>
void ConsumeRules(BulletRuntime& bullet, IsDue isDue, Run run) {
    for (std::int32_t index = 0; index < bullet.HitRules.Count();) {
        if (!isDue(bullet.HitRules.Item(index).Type)) {
            ++index;
            continue;
        }
        const Rule rule = bullet.HitRules.Item(index);
        bullet.HitRules.RemoveAt(index);
        run(rule);
    }
}

}  // namespace

// Carries out the rules of one first hit.
class StatusRuntimeService::AreaSpawner {
public:
    using Step = void (AreaSpawner::*)(const Rule&) const;

    AreaSpawner(StatusRuntimeService& statuses, BulletRuntime& bullet, const BulletHitContext& hit,
                BulletWorld& world)
        : statuses_(statuses), bullet_(bullet), hit_(hit), world_(world) {}

    // Null for a rule that isn't one of the first hit.
    static Step StepFor(RuleType type);

private:
    using Shots = ProjectileRuntimeService;

    Shots& Projectiles() const { return *statuses_.session_.services.ProjectileRuntime(); }
    Vector3 HitPosition() const { return AtBulletDepth(bullet_, hit_.HitPosition); }
    bool Spawn(const RuntimeAreaSpawn& area) const {
        return Spawner::SpawnAreaBulletFromRuntime(&world_, &bullet_, area);
    }

    template <auto operation>
    void Delegate(const Rule& rule) const {
        if constexpr (requires { (Projectiles().*operation)(bullet_, hit_, rule); })
            (Projectiles().*operation)(bullet_, hit_, rule);
        else
            (Projectiles().*operation)(bullet_, hit_, world_, rule);
    }
    void SplitRocket(const Rule& rule) const {
        Projectiles().SpawnExplosiveRocketSplitProjectiles(bullet_, hit_.TargetObject, HitPosition(), world_,
                                                           rule);
    }
    void SpawnLavaPoolArea(const Rule& rule) const {
        statuses_.SpawnLavaPoolArea(bullet_, hit_, world_, rule);
    }
    void SpawnPlagueFogArea(const Rule& rule) const;
    void SpawnAcidPoolArea(const Rule& rule) const;
    void SpawnToxicAcidPoolAreas(const Rule& rule) const;
    void TriggerCrimsonDetonatorExplosion(const Rule& rule) const;

    StatusRuntimeService& statuses_;
    BulletRuntime& bullet_;
    const BulletHitContext& hit_;
    BulletWorld& world_;
};

StatusRuntimeService::AreaSpawner::Step StatusRuntimeService::AreaSpawner::StepFor(RuleType type) {
    using enum ProjectileHitRuleType;
    using Own = AreaSpawner;
    constexpr Step kExplosion = &Own::Delegate<&Shots::SpawnLinkedExplosionArea>;
    static constexpr std::pair<RuleType, Step> kSteps[] = {
        {PlagueFogOnFirstHit, &Own::SpawnPlagueFogArea},
        {AcidPoolOnFirstHit, &Own::SpawnAcidPoolArea},
        {ToxicAcidPoolOnFirstHit, &Own::SpawnToxicAcidPoolAreas},
        {LavaPoolOnFirstHit, &Own::SpawnLavaPoolArea},
        {CrimsonDetonatorExplosionOnFirstHit, &Own::TriggerCrimsonDetonatorExplosion},
        {ExplosiveRocketSplitOnFirstHit, &Own::SplitRocket},
        {ExplosiveGunpowderOnFirstHit, kExplosion},
        {BurstfrostExplosionOnFirstHit, kExplosion},
        {VoidMatterExplosionOnFirstHit, kExplosion},
        {PyroExplosionOnFirstHit, kExplosion},
        {SanguineMistExplosionOnFirstHit, kExplosion},
        {PoisonFogOnFirstHit, &Own::Delegate<&Shots::SpawnLinkedPoisonFogArea>},
        {SlowDownFogOnFirstHit, &Own::Delegate<&Shots::SpawnLinkedSlowDownFogArea>},
        {ExplosionAndWoundOnFirstHit, &Own::Delegate<&Shots::SpawnLinkedExplosionAndWoundArea>},
        {AttractImpulseOnFirstHit, &Own::Delegate<&Shots::TriggerLinkedAttractImpulse>},
        {FissionSplitOnFirstHit, &Own::Delegate<&Shots::SpawnLinkedFissionProjectiles>},
        {ExplosionKnockbackOnFirstHit, &Own::Delegate<&Shots::TriggerDirectTowerExplosionKnockback>},
        {ContagionOnFirstHit, &Own::Delegate<&Shots::TriggerDirectTowerContagion>},
        {CoinExplosionOnFirstHit, &Own::Delegate<&Shots::SpawnDirectCoinExplosionArea>},
        {BlastCrystalExplosionOnFirstHit, &Own::Delegate<&Shots::SpawnDirectBlastCrystalExplosionArea>},
        {ObliteratorBlackHoleOnFirstHit, &Own::Delegate<&Shots::TriggerDirectObliteratorBlackHole>},
        {ActivateSeedsOnFirstHit, &Own::Delegate<&Shots::TriggerDirectTowerSeedActivation>},
        {PlaceSeedOnFirstHit, &Own::Delegate<&Shots::TriggerLinkedPlaceSeed>},
        {FrozenFogOnFirstHit, &Own::Delegate<&Shots::SpawnDirectTowerFrozenFogArea>},
    };
    const auto row = std::ranges::find(kSteps, type, &std::pair<RuleType, Step>::first);
    return row != std::end(kSteps) ? row->second : nullptr;
}

void StatusRuntimeService::AreaSpawner::SpawnPlagueFogArea(const Rule& rule) const {
    SceneObject* fog = kPlagueFog.TryLoad();
    if (!fog) return;
    GameplayEffectSpec plagued =
        status_parts::MakeSpec(statuses_.definitions_.Plagued->Effect, rule.Source, rule.Duration,
                               kPlagueFogPoisonBonusPercent, GameplayEffectSpecFlags::FromProjectile);
    if (rule.Duration < 0) plagued.flags |= GameplayEffectSpecFlags::InfiniteDuration;
    if (!Spawn({.objectTemplate = fog,
                .position = PositionUnderTarget(bullet_, hit_),
                .scale = rule.Magnitude,
                .extraHitEffectSpecs = Only(plagued)}))
        GameLog::LogWarning("[正式战斗] 瘟疫雾区域生成失败。");
}

void StatusRuntimeService::AreaSpawner::SpawnAcidPoolArea(const Rule& rule) const {
    SceneObject* pool = kAcidPool.TryLoad();
    if (!pool) return;
    const float tick = NewMetaSkillRuntime::ModifyAcidDamageInterval(rule.TickInterval);
    if (!Spawn({.objectTemplate = pool,
                .position = PositionUnderTarget(bullet_, hit_),
                .scale = AcidPoolScale(rule),
                .lifeSpan = rule.Duration,
                .tickInterval = tick,
                .extraHitEffectSpecs = AcidEffects(rule, GroundedDuration(tick), 0),
                .damage = rule.Value,
                .visualSprite = PickVariantSprite(pool),
                .tracksToxicAcidPool = true}))
        GameLog::LogWarning("[正式战斗] 酸池未能生成。");
}

void StatusRuntimeService::AreaSpawner::SpawnToxicAcidPoolAreas(const Rule& rule) const {
    if (!kToxicAcidPool.TryLoad()) return;
    const Vector3 center = OrTargetPosition(HitPosition(), bullet_, hit_.TargetObject);
    const float scale = AcidPoolScale(rule);
    const float tick = NewMetaSkillRuntime::ModifyAcidDamageInterval(rule.TickInterval);
    const std::int32_t count = ProjectileRuleMath::ResolveToxicPoolCount(
        rule.Count, hit_.DamageInfo ? hit_.DamageInfo->poisonStacksBeforeHit : 0,
        rule.PoisonStacksPerExtraPool, rule.ExtraPoolsPerStep, rule.MaxExtraPools);
    const auto spawnAt = [&](Vector3 position) {
        if (!statuses_.SpawnToxicAcidPoolArea(bullet_, world_, rule, position, scale, tick,
                                              GroundedDuration(tick)))
            GameLog::LogWarning("[正式战斗] 毒酸池未能生成。");
    };
    if (!rule.SourceTower || rule.SourceTower->ContentId() != "T_ToxicAcidGun") {
        spawnAt(center);
        statuses_.session_.services.DynamicGenes()->AcidPools()->Enqueue(bullet_, world_, rule, center, scale,
                                                                         tick, count - 1);
        return;
    }
    for (std::int32_t pool = 0; pool < count; ++pool) spawnAt(ScatterToxicAcidGunPoolPosition(center));
}

// The rule's magnitude is the radius, its second one the percentage of the shot's damage.
void StatusRuntimeService::AreaSpawner::TriggerCrimsonDetonatorExplosion(const Rule& rule) const {
    SceneObject* explosion = Load<SceneObject>(kCrimsonDetonatorExplosionResourcePath).Get();
    if (!explosion || rule.Magnitude <= 0 || rule.SecondaryMagnitude <= 0) return;
    const auto info = world_.RentBulletInfoSnapshot(bullet_);
    TowerBase* tower = TowerOf(rule, bullet_);
    std::int32_t shotDamage = info->damage;
    if (shotDamage < 1 && tower && tower->UnitState())
        shotDamage = std::max(0, RoundToInt(tower->ReadPropertyValue(EUnitProperty::Atk)));
    const std::int32_t damage =
        std::max(1, RoundToInt(rule.SecondaryMagnitude * static_cast<float>(shotDamage) * 0.01f));
    RuntimeAreaSpawn area = Explosion::Make(tower, info.get(), rule.Magnitude, damage).ToArea();
    area.objectTemplate = explosion;
    area.position = OrTargetPosition(HitPosition(), bullet_, hit_.TargetObject);
    area.damageEachTargetOnlyOnce = true;
    if (!Spawn(area)) GameLog::LogWarning("正式战斗 血爆脉冲枪首次命中爆炸生成失败。");
}

void StatusRuntimeService::TriggerProjectileLifecycleHitRules(BulletRuntime& bullet,
                                                              const BulletHitContext& hit,
                                                              BulletWorld& bulletWorld, bool damageRejected) {
    if (!IsActive()) return;
    const AreaSpawner spawner(*this, bullet, hit, bulletWorld);
    // Contagion waits for a hit that does damage.
    const auto isDue = [&](RuleType type) {
        return AreaSpawner::StepFor(type) && !(damageRejected && type == RuleType::ContagionOnFirstHit);
    };
    ConsumeRules(bullet, isDue, [&](const Rule& rule) { (spawner.*AreaSpawner::StepFor(rule.Type))(rule); });
}

void StatusRuntimeService::TriggerProjectileLifecycleEndRules(BulletRuntime& bullet, BulletEndReason reason,
                                                              SceneObject* targetObject, Vector3 endPosition,
                                                              BulletWorld& bulletWorld) {
    if (!IsActive() || reason != BulletEndReason::FinalHit) return;
    ProjectileRuntimeService& projectiles = *session_.services.ProjectileRuntime();
    const auto isDue = [](RuleType type) {
        return type == RuleType::BlackHoleMakerOnFinalHit || type == RuleType::PlaceSeedOnFinalHit ||
               type == RuleType::FrozenFogOnEnd;
    };
    ConsumeRules(bullet, isDue, [&](const Rule& rule) {
        if (rule.Type == RuleType::BlackHoleMakerOnFinalHit)
            return projectiles.TriggerDirectBlackHoleMaker(bullet, targetObject, endPosition, bulletWorld,
                                                           rule);
        if (rule.Type == RuleType::PlaceSeedOnFinalHit)
            return projectiles.TriggerDirectFinalSeedDrop(bullet, targetObject, endPosition, rule);
        TowerBase* tower = TowerOf(rule, bullet);
        ReleaseFrozenFog(OrTargetPosition(endPosition, bullet, targetObject),
                         {SourceOf(bullet, tower), tower, rule.Magnitude, rule.Duration, rule.Value},
                         *bulletWorld.RentBulletInfoSnapshot(bullet));
    });
}

void StatusRuntimeService::TriggerFrozenFogKillWatchers(EnemyBase* enemy, SceneObject* killingSourceObject) {
    if (!enemy) return;
    const Vector3 position = enemy->Object().Transform().Position();
    frozenFog_->ConsumeForKill(enemy, killingSourceObject, [&](const FrozenFogKillWatcher& watcher) {
        BulletInfo info{.sourceID = "Unknown", .sourceObj = watcher.SourceObject};
        if (watcher.SourceTower) watcher.SourceTower->FillBulletInfo(info);
        ReleaseFrozenFog(position, watcher, info);
    });
}

void StatusRuntimeService::SpawnLavaPoolArea(BulletRuntime& bullet, const BulletHitContext& hit,
                                             BulletWorld& bulletWorld, const Rule& rule) {
    SceneObject* lava = IsActive() ? kLavaPool.TryLoad() : nullptr;
    if (!lava) return;
    RuntimeAreaSpawn area{.objectTemplate = lava,
                          .position = PositionUnderTarget(bullet, hit),
                          .scale = NewMetaSkillRuntime::ModifyLavaScale(rule.Magnitude),
                          .lifeSpan = NewMetaSkillRuntime::ModifyLavaDuration(rule.Duration),
                          .tickInterval = rule.TickInterval,
                          .damage = rule.Value,
                          .damageType = DamageType::Fire,
                          .visualSprite = PickVariantSprite(lava),
                          .damageEachTargetOnlyOnce = false};
    NewMetaSkillRuntime::TryGetLavaScaleGrowth(area.lifeSpan, area.scaleGrowthDuration,
                                               area.scaleGrowthMaxMultiplier);
    area.extraHitEffectSpecs = Only(status_parts::MakeSpec(
        definitions_.FireDamageTakenEffectId, rule.Source, DefaultAreaElementalDamageTakenDuration,
        DefaultAreaElementalDamageTakenBonusPercent, GameplayEffectSpecFlags::FromProjectile));
    if (!Spawner::SpawnAreaBulletFromRuntime(&bulletWorld, &bullet, area))
        GameLog::LogWarning("[正式战斗] 熔岩池未能生成。");
}

bool StatusRuntimeService::SpawnToxicAcidPoolArea(BulletRuntime& bullet, BulletWorld& bulletWorld,
                                                  const Rule& rule, Vector3 position, float finalScale,
                                                  float finalTickInterval, float groundedDuration) {
    SceneObject* pool = IsActive() ? kToxicAcidPool.TryLoad() : nullptr;
    return pool && Spawner::SpawnAreaBulletFromRuntime(
                       &bulletWorld, &bullet,
                       {.objectTemplate = pool,
                        .position = position,
                        .scale = finalScale,
                        .lifeSpan = rule.Duration,
                        .tickInterval = finalTickInterval,
                        .extraHitEffectSpecs = AcidEffects(rule, groundedDuration, rule.Requirement),
                        .damage = rule.Value,
                        .visualSprite = PickVariantSprite(pool),
                        .tracksToxicAcidPool = true});
}

void StatusRuntimeService::PreloadToxicAcidPoolRuntimeResource() {
    Load<SceneObject>(kToxicAcidPool.path);
}

void StatusRuntimeService::PreloadLavaPoolRuntimeResource() {
    Load<SceneObject>(kLavaPool.path);
}

}  // namespace game
