/*
 * Turns spawn options into bullets for those who fire shots or lay areas. The two area calls first
 * translate their own requests into options, and then all entry points meet in TrySpawnRuntime,
 * which counts the attempt around TrySpawnRuntimeOwned. That one finds the template, lets the
 * capture gather what towers and skills contribute, adds the caller's extras and hands the
 * finished request to the world driver. The blast sound and the lava notice follow only after a
 * bullet was really spawned.
 */
#include "field/bullets/bullet_runtime_spawn_utility.h"

#include "combat/content/rules/projectile_status_specs.h"
#include "combat/statuses/lava_spawn_event_service.h"
#include "core/hooks/laser_performance_profiler.h"
#include "engine/audio/sound_system.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/entities/tower_base.h"
#include "player/princess_shots.h"
#include "skills/bonds/skill_bond_combat_effects.h"

namespace game {
namespace {

// The given object wins and the tower's source stands in for it. Without either the result is
// null.
SceneObject* ResolveSourceObject(SceneObject* sourceObject, const TowerBase* sourceTower) {
    return sourceObject || !sourceTower ? sourceObject : sourceTower->GetSource();
}

// Leaves out empty entries, so callers may pass an unset effect and the bullet's list still holds
// real ones.
void AppendExtraRuntimeEffects(std::vector<BulletEffectPtr>& effects,
                               std::span<const BulletEffectPtr> extra) {
    for (const BulletEffectPtr& effect : extra)
        if (effect) effects.push_back(effect);
}

// Runs on a request that the capture has already filled, and leaves its info, hit rules, effects,
// specs and lava service alone. Values that have an Override flag are copied along with it, and
// the flag decides later whether they count.
void ApplyOptions(const BulletRuntimeSpawnOptions& options, BulletSpawnRequest& request) {
    request.SourceTower = options.SourceTower;
    request.TargetObject = options.TargetObject;
    request.DistanceToTarget = options.DistanceToTarget;
    request.IgnoreTargetObject = options.IgnoreTargetObject;
    request.IgnoreTargetObjects = options.IgnoreTargetObjects;
    request.SpawnPosition = options.SpawnPosition.XY();
    request.Direction = options.Direction;
    // The layer is that of the object template, also when TemplateOverride supplies the rest.
    request.BulletLayer = options.BulletObjectTemplate->Layer();
    // Without the override the capture's root scale stays, with whatever building the shot has
    // done to it.
    if (options.OverrideRootScale) request.RootScale = options.RootScale;
    request.OverrideLifeSpan = options.OverrideLifeSpan;
    request.LifeSpan = options.LifeSpan;
    request.OverrideTickInterval = options.OverrideTickInterval;
    request.TickInterval = options.TickInterval;
    request.OverrideVisualSprite = options.OverrideVisualSprite;
    request.VisualSprite = options.VisualSprite;
    request.OverrideDamageEachTargetOnlyOnce = options.OverrideDamageEachTargetOnlyOnce;
    request.DamageEachTargetOnlyOnce = options.DamageEachTargetOnlyOnce;
    request.TreatLifeExpiredAsFinalHit = options.TreatLifeExpiredAsFinalHit;
    request.CountsAsDirectWeaponHit = options.CountsAsDirectWeaponHit;
    request.TracksToxicAcidPool = options.TracksToxicAcidPool;
    request.EnableScaleGrowth = options.EnableScaleGrowth;
    request.ScaleGrowthDuration = options.ScaleGrowthDuration;
    request.ScaleGrowthMaxMultiplier = options.ScaleGrowthMaxMultiplier;
    request.SpawnScaleDuration = options.SpawnScaleDuration;
    request.PreserveZeroDirection = options.PreserveZeroDirection;
    request.AdditionalFlags = options.AdditionalFlags;
}

// Apart from the shot, which is heard where it was fired, perhaps a second ago.
void PlayBlast() {
    // The id is looked up once, at the first blast.
    static const SoundEventId blast = SoundEventId::OfPath("event:/Fight/Blast");
    SoundSystem::Shared().PlayOnce(blast);
}

// The capture lives until the end of this call, so the request may point into it during the spawn.
// All additions to it must come before ToRequest.
bool TrySpawnRuntimeOwned(const BulletRuntimeSpawnOptions& options, const ProjectileEffectSpecs& extraSpecs) {
    if (!options.BulletObjectTemplate) return false;
    std::string whyNot;
    // An override spares the registry lookup, and an object template is still required beside it.
    BulletTemplateAsset* kind = options.TemplateOverride ? options.TemplateOverride
                                                         : BulletRuntimeTemplateRegistry::TryResolve(
                                                               options.BulletObjectTemplate, &whyNot);
    if (!kind) {
        // A template that cannot be resolved would fail at every shot, so the reason is logged
        // once only.
        GameLog::ErrorOnce(whyNot);
        return false;
    }
    SceneObject* sourceObject = ResolveSourceObject(options.SourceObject, options.SourceTower);

    BulletRuntimeSpawnCapture capture;
    // From here on capture.Info is the record to read. Unless the caller's record is used
    // directly, the contributors change a copy, and options.BulletInfo knows nothing of it.
    BulletRuntimeSpawnCaptureBuilder::TryBuild(options.BulletInfo, options.SourceTower, sourceObject, kind,
                                               options.UseProvidedBulletInfoDirectly, capture,
                                               options.SkipProjectileBuilding);
    // The caller's service takes the place of the one the builder found; null leaves that in
    // force.
    if (options.LavaSpawnEvents) capture.LavaSpawnEvents = options.LavaSpawnEvents;
    for (const GameplayEffectSpec& spec : extraSpecs.Specs())
        ProjectileStatusSpecRules::AppendSpec(capture.HitEffectSpecs.Slot(), spec);
    AppendExtraRuntimeEffects(capture.RuntimeEffects, options.ExtraRuntimeEffects);
    AppendExtraRuntimeEffects(capture.RuntimeEffects, {&options.ExtraRuntimeEffect, 1});
    PrincessShots::AppendEffects(sourceObject, capture);
    // Meant for projectiles that are not a monster's. It changes capture.Info, so with a directly
    // used record the caller sees the bonus too.
    if (kind->kind == BulletKind::Projectile && capture.Info->standPoint != UnitStandPoint::Monster)
        SkillBondCombatEffects::ApplySonicLockPenetrationBonus(*capture.Info, kind->chaseTarget);
    if (options.HasExtraHitRule) capture.HitRules.push_back(options.ExtraHitRule);
    // Stands behind the last addition, so the recorded counts are those the bullet gets.
    LaserPerformanceProfiler::RecordBulletRuntimeSpawnEffects(
        static_cast<int>(capture.HitRules.size()), static_cast<int>(capture.RuntimeEffects.size()));

    BulletSpawnRequest request = capture.ToRequest(kind);
    request.SourceObject = sourceObject;
    // Must follow ToRequest, which would otherwise put the capture's root scale over the caller's.
    ApplyOptions(options, request);
    if (!BulletWorldDriver::Spawn(request)) return false;
    if ((options.AdditionalFlags & BulletFlags::Explosion) != BulletFlags::None) PlayBlast();
    if (capture.LavaSpawnEvents)
        capture.LavaSpawnEvents->NotifyIfLavaAreaSpawned(options.BulletObjectTemplate, kind, sourceObject,
                                                         options.SourceTower, options.SpawnPosition);
    return true;
}

// The request is counted before the attempt and the result after it, so an attempt that throws
// leaves a request without a result.
bool TrySpawnRuntime(const BulletRuntimeSpawnOptions& options, const ProjectileEffectSpecs& extraSpecs) {
    LaserPerformanceProfiler::RecordBulletRuntimeSpawnRequest();
    const bool isSpawned = TrySpawnRuntimeOwned(options, extraSpecs);
    LaserPerformanceProfiler::RecordBulletRuntimeSpawnResult(isSpawned);
    return isSpawned;
}

// What both kinds of area request have in common.
template <class Area>
void ApplyArea(const Area& area, BulletRuntimeSpawnOptions& options) {
    // Added to the flags that are there, since the options may carry others. This flag is also
    // what makes the blast heard.
    if (area.isExplosion) options.AdditionalFlags |= BulletFlags::Explosion;
    options.IgnoreTargetObject = area.ignoreTargetObject;
    // The optional becomes a flag and a value: empty leaves the choice to the template, while a
    // plain false switches it off.
    options.OverrideDamageEachTargetOnlyOnce = area.damageEachTargetOnlyOnce.has_value();
    options.DamageEachTargetOnlyOnce = area.damageEachTargetOnlyOnce.value_or(false);
    if (area.directionOverride) {
        options.Direction = *area.directionOverride;
        // A zero direction given on purpose means standing still. Unless it is marked so, the
        // spawn would look for another one. Without an override the (1, 0) of BuildAreaOptions
        // stays.
        options.PreserveZeroDirection = IsNearZero(options.Direction);
    }
    options.VisualSprite = area.visualSprite;
    options.OverrideVisualSprite = area.visualSprite != nullptr;
    options.TracksToxicAcidPool = area.tracksToxicAcidPool;
    options.SpawnScaleDuration = area.spawnScaleDuration;
    options.ScaleGrowthDuration = area.scaleGrowthDuration;
    options.ScaleGrowthMaxMultiplier = area.scaleGrowthMaxMultiplier;
    // Growth needs both a multiplier above 1 and some time. 1.5 over 2 seconds grows; 1.5 over 0
    // seconds, or 1 over 2, does not.
    options.EnableScaleGrowth = area.scaleGrowthMaxMultiplier > 1 && area.scaleGrowthDuration > 0;
}

}  // namespace

bool BulletRuntimeSpawnUtility::Spawn(const BulletRuntimeSpawnOptions& options) {
    return TrySpawnRuntime(options, options.ExtraHitEffectSpecs);
}

// Zero or less for life span or tick interval means the template's value: a life span of 5
// overrides it, 0 does not. A scale of 0 likewise ends in the template's default, as the spawn
// takes a root scale near zero for one not given.
BulletRuntimeSpawnOptions BulletRuntimeSpawnUtility::BuildAreaOptions(
    SceneObject* objectTemplate, BulletInfo* info, SceneObject* sourceObject, TowerBase* sourceTower,
    Vector3 position, float scale, float lifeSpan, float tickInterval) {
    return {.BulletObjectTemplate = objectTemplate,
            .BulletInfo = info,
            .SourceObject = sourceObject,
            .SourceTower = sourceTower,
            .SpawnPosition = position,
            .Direction = {1, 0},
            .RootScale = {scale, scale, scale},
            .OverrideRootScale = true,
            .LifeSpan = lifeSpan,
            .OverrideLifeSpan = lifeSpan > 0,
            .TickInterval = tickInterval,
            .OverrideTickInterval = tickInterval > 0};
}

bool BulletRuntimeSpawnUtility::SpawnAreaBullet(const AreaBulletSpawn& area) {
    if (!area.objectTemplate) return false;
    SceneObject* sourceObject = ResolveSourceObject(area.sourceObject, area.sourceTower);
    // Lives on this stack until the spawn is done, because the options point to it. Without an
    // info from the caller it serves with its default values.
    BulletInfo copy;
    if (area.info && !area.useProvidedBulletInfoDirectly) copy = *area.info;
    BulletInfo& info = area.info && area.useProvidedBulletInfoDirectly ? *area.info : copy;
    // Fills a gap only, and with a directly used record it writes into the caller's own.
    if (!info.sourceObj) info.sourceObj = sourceObject;

    BulletRuntimeSpawnOptions options =
        BuildAreaOptions(area.objectTemplate, &info, sourceObject, area.sourceTower, area.position,
                         area.scale, area.lifeSpan, area.tickInterval);
    ApplyArea(area, options);
    options.ExtraRuntimeEffects = area.extraRuntimeEffects;
    options.IgnoreTargetObjects = area.ignoreTargetObjects;
    options.TargetObject = area.targetObject;
    options.TreatLifeExpiredAsFinalHit = area.treatLifeExpiredAsFinalHit;
    options.CountsAsDirectWeaponHit = area.countsAsDirectWeaponHit;
    // Any copying has been done above, so the builder may work on this record and need not copy it
    // again.
    options.UseProvidedBulletInfoDirectly = true;
    options.SkipProjectileBuilding = area.skipProjectileBuilding;
    return TrySpawnRuntime(options, area.extraHitEffectSpecs);
}

bool BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(BulletWorld* world, BulletRuntime* sourceBullet,
                                                           const RuntimeAreaSpawn& area) {
    if (!world || !sourceBullet || !area.objectTemplate) return false;
    // Starts from the source bullet's numbers, and the lines below replace those that must not
    // carry over to the area. It has to stay rented until the spawn returns, since the options
    // point to it.
    const BulletWorld::InfoSnapshot info = world->RentBulletInfoSnapshot(*sourceBullet);
    // Fixed, whatever side the source bullet was on. The collision mask is resolved from this.
    info->standPoint = UnitStandPoint::Gun;
    info->speed = std::max(area.speed, 0.0f);
    info->damage = area.damage;
    info->damageType = area.damageType;
    // Whether the hit is critical was settled before, so the source's own rate is replaced by 100
    // or 0.
    info->CriHitRate = area.isCritical ? 100 : 0;
    info->CriHitDamage = area.isCritical ? 1 : 0;
    // Knockback, penetration and chasing belong to the source shot, and the area does not take
    // them over.
    info->strenth = 0;
    info->PenetrationNum = 0;
    info->isChaseTarget = false;
    info->lifeStealRecoveryMultiplier = 1;

    BulletRuntimeSpawnOptions options = BuildAreaOptions(
        area.objectTemplate, info.get(), sourceBullet->SourceObjectOrTower(),
        sourceBullet->Refs.SourceTower.Get(), area.position, area.scale, area.lifeSpan, area.tickInterval);
    ApplyArea(area, options);
    options.ExtraRuntimeEffect = area.extraRuntimeEffect;
    options.UseProvidedBulletInfoDirectly = true;
    // The caller's numbers are meant to be final, so tower and skills do not get to build on them
    // once more.
    options.SkipProjectileBuilding = true;
    // Hands on the source bullet's lava service, so areas born from it report to the same one.
    options.LavaSpawnEvents = sourceBullet->Refs.LavaSpawnEvents;
    return TrySpawnRuntime(options, area.extraHitEffectSpecs);
}

}  // namespace game
