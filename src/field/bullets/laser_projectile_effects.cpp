/*
 * Runs a laser bullet's behaviour from spawn to end: a trail follows it, it turns at view edges,
 * plates or enemies, and it can leave explosions, lava and seeds behind. Rent fills an effect from
 * its pool, OnSpawn attaches the trail, and OnEnd or Reset lets the trail go. A bounce first
 * settles the budget in beam_ and then goes through the virtual ApplyBounce, where the tower's
 * beam adds explosion, damage growth and poison before the base moves the bullet.
 * CreateDerivedEffect gives a split bullet its own effect with the bounces still left.
 */
#include "field/bullets/laser_projectile_effects.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/session/session_screen_bounds_cache.h"
#include "combat/statuses/projectile_status_service.h"
#include "core/hooks/laser_performance_profiler.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_sources.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/explosion.h"
#include "field/bullets/projectile_bounce_runtime_utility.h"
#include "field/entities/tower_base.h"
#include "presentation/effects/area_sprite_variant_utility.h"
#include "seeds/seed_manager.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {
namespace {

constexpr float kPathEpsilon = 0.0001f;
constexpr float kLavaWeaknessSeconds = 1, kLavaWeaknessPercent = 50;

// The draw is scaled to 0..100, so a percent of 25 passes when the draw is 0.2 and fails at 0.3.
// Zero or less fails without using up a random number.
bool RollPercent(float percent) {
    return percent > 0 && Random::Shared().Unit() * 100 < percent;
}

// Works on one axis. From 2 with direction 0.5 and a max of 10 the distance is 16. A direction
// nearly parallel to the edges gives infinity, so that the other axis wins the std::min in the
// caller. An origin already past the edge gives a negative distance.
float DistanceToEdge(float origin, float direction, float min, float max) {
    if (std::abs(direction) <= kPathEpsilon) return std::numeric_limits<float>::infinity();
    return ((direction > 0 ? max : min) - origin) / direction;
}

ProjectileStatusService* StatusesOf(const Ref<TowerBase>& tower) {
    return tower ? tower->ProjectileStatuses() : nullptr;
}

}  // namespace

// The nearer of the two axis crossings is where the ray leaves the view. From (0, 0) along (3, 4),
// with edges at 6 and 4, x is reached after 10 and y after 5, so the distance is 5. An origin on
// or beyond the edge it faces is refused; distance then still holds the refused value, so callers
// must look at the result first.
bool BeamProjectileEffect::TryResolveDistanceToScreenEdge(SessionScreenBoundsCache& cache, Vector2 origin,
                                                          Vector2 direction, float& distance) {
    distance = 0;
    Vector2 min, max;
    if (!bounce::IsUsable(direction) || !cache.TryGet(min, max)) return false;
    direction = direction.Normalized();
    distance = std::min(DistanceToEdge(origin.x, direction.x, min.x, max.x),
                        DistanceToEdge(origin.y, direction.y, min.y, max.y));
    return std::isfinite(distance) && distance > kPathEpsilon;
}

void BeamProjectileEffect::OnSpawn(BulletRuntime& bullet, BulletWorld&) {
    if (!IsRented()) return;
    bullet.Visual.RenderKind = BulletRenderKind::None;
    LaserPerformanceProfiler::RecordLaserTrailVisualRequest();
    // Look() is virtual, so a derived beam's colours are in the trail from the start. The sync
    // right after puts the trail on the bullet before the first tick.
    trailVisual_ = BulletTrailVisualProxy::Attach(beam_.trailTemplate.Get(), Look());
    SyncTrail(bullet);
}

BulletTrailLook BeamProjectileEffect::Look() const {
    return {.showSpriteRenderers = true, .keepSpriteRenderersUnscaled = true};
}

void BeamProjectileEffect::SyncTrail(const BulletRuntime& bullet) const {
    if (trailVisual_) trailVisual_->SyncToBullet(bullet);
}

void BeamProjectileEffect::OnEnd(BulletRuntime& bullet, const BulletEndContext&, BulletWorld&) {
    // The last sync brings the trail to the bullet's final position; once released, it is no
    // longer moved from here.
    SyncTrail(bullet);
    ReleaseTrail();
}

void BeamProjectileEffect::ReleaseTrail() {
    // The member is emptied before the release, so OnEnd followed by Reset releases the trail and
    // records it once.
    const Ref<BulletTrailVisualProxy> trail = std::exchange(trailVisual_, nullptr);
    if (!trail) return;
    trail->BeginRelease();
    LaserPerformanceProfiler::RecordLaserTrailVisualReleased();
}

void BeamProjectileEffect::Reset() {
    beam_ = {};
    // Covers an effect that goes back to the pool without OnEnd, such as one whose bullet failed
    // to spawn.
    ReleaseTrail();
}

bool BeamProjectileEffect::TryHandleBoundaryBounce(BulletRuntime& bullet) {
    // With no bounces left the edge isn't even tested. A free bounce therefore still needs at
    // least one in the budget.
    const auto course = beam_.remainingBounces > 0
                            ? bounce::TryReflectAtViewEdge(bullet, beam_.boundsCache.get())
                            : std::nullopt;
    if (!course) return false;
    // A free bounce leaves the count as it was, so a beam with 2 left can turn more than twice.
    if (!bounce::IsFreeForLasers(beam_.preserveBounceChancePercent)) --beam_.remainingBounces;
    ApplyBounce(bullet, course->position, course->direction);
    return true;
}

// Takes one bounce from the budget every time; the chance of a free one applies to the view's edge
// alone.
bool BeamProjectileEffect::TryHandleExternalBounce(BulletRuntime& bullet, Vector2 hitPosition,
                                                   Vector2 reflectedDirection) {
    if (!bounce::CanBounceOff(bullet, beam_.remainingBounces, reflectedDirection)) return false;
    --beam_.remainingBounces;
    ApplyBounce(bullet, hitPosition, reflectedDirection.Normalized());
    return true;
}

std::int32_t BeamProjectileEffect::ConsumeBounceBudget(std::int32_t requestedCount) {
    return bounce::TakeFromBudget(beam_.remainingBounces, requestedCount);
}

// Both bounce handlers end here, after they have settled the budget, so an override must not take
// a bounce again. The trail is synced after the move, which gives it a point at the place of the
// turn.
void BeamProjectileEffect::ApplyBounce(BulletRuntime& bullet, Vector2 position, Vector2 direction) {
    ProjectileBounceRuntimeUtility::ApplyRuntimeBounceEffects(bullet);
    bounce::PlaceOffSurface(bullet, position, direction);
    SyncTrail(bullet);
}

std::shared_ptr<LaserProjectileEffect> LaserProjectileEffect::Rent(Pool& pool, Beam beam, Extras extras) {
    auto effect = pool.Rent();
    // Kept so that a split beam can be rented from the same pool, which has to outlive the effect.
    // Reset leaves it set, and the next Rent overwrites it.
    effect->pool_ = &pool;
    effect->beam_ = std::move(beam);
    effect->extras_ = std::move(extras);
    return effect;
}

void LaserProjectileEffect::Reset() {
    extras_ = {};
    bulletWorld_ = nullptr;
    BeamProjectileEffect::Reset();
}

BulletEffectPtr LaserProjectileEffect::CreateDerivedEffect(BulletRuntime&, Vector2, Vector3, std::int32_t,
                                                           SceneObject*) {
    // The copy takes the state as it is now: bounces left, seeds placed and the explosion damage
    // if already fixed. From then on the two count separately. With a maximum of 3 seeds and 1
    // placed, both the beam and its copy may place 2 more.
    const auto copy = Rent(*pool_, beam_, extras_);
    // The derived bullet inherits the poison itself.
    copy->extras_.initialPoisonStack = 0;
    return copy;
}

std::optional<float> LaserProjectileEffect::TryResolveScreenPathLength(SessionScreenBoundsCache& cache,
                                                                       Vector2 origin, Vector2 direction,
                                                                       std::int32_t bounceCount,
                                                                       float distanceToTarget) {
    float toEdge = 0;
    if (!TryResolveDistanceToScreenEdge(cache, origin, direction, toEdge)) return std::nullopt;
    // The view's diagonal is the longest straight way across it, so one for each bounce is enough.
    // With 5 to the edge, 8 to the target, 2 bounces and a view of 6 by 8, the length is 8 + 2 *
    // 10 = 28. The cache's bounds are read after the call above has got them successfully.
    return std::max(toEdge, distanceToTarget) +
           static_cast<float>(std::max(0, bounceCount)) * (cache.Max - cache.Min).Length();
}

BulletTrailLook LaserProjectileEffect::Look() const {
    BulletTrailLook look = BeamProjectileEffect::Look();
    look.startColor = extras_.config.beamStartColor;
    look.endColor = extras_.config.beamEndColor;
    return look;
}

void LaserProjectileEffect::OnSpawn(BulletRuntime& bullet, BulletWorld& world) {
    if (!IsRented()) return;
    // ApplyBounce isn't given a world, so the one for its explosions is remembered here.
    bulletWorld_ = &world;
    if (ProjectileStatusService* statuses = StatusesOf(extras_.sourceTower);
        statuses && extras_.initialPoisonStack > 0)
        statuses->TryAppendRuntimeProjectilePoison(&bullet, extras_.sourceTower.Get(),
                                                   extras_.initialPoisonStack);
    BeamProjectileEffect::OnSpawn(bullet, world);
}

bool LaserProjectileEffect::TryHandleBoundaryBounce(BulletRuntime& bullet) {
    // When switched off, the edge costs no bounce and has no effect, while plates can still turn
    // the beam.
    return extras_.config.boundaryBounceEnabled && BeamProjectileEffect::TryHandleBoundaryBounce(bullet);
}

// The explosion comes before the damage bonus, so the first one is based on the damage the beam
// arrived with. The base comes last and moves the bullet. A poison multiplier of 1 or less is left
// out.
void LaserProjectileEffect::ApplyBounce(BulletRuntime& bullet, Vector2 position, Vector2 direction) {
    SpawnBounceExplosion(bullet, position);
    const LaserTowerConfiguration& config = extras_.config;
    if (config.bounceDamageBonusPercent > 0) bounce::RaiseDamage(bullet, config.bounceDamageBonusPercent);
    if (ProjectileStatusService* statuses = StatusesOf(extras_.sourceTower);
        statuses && config.poisonBounceMultiplier > 1)
        statuses->MultiplyRuntimeProjectilePoisonStacks(&bullet, config.poisonBounceMultiplier);
    BeamProjectileEffect::ApplyBounce(bullet, position, direction);
}

void LaserProjectileEffect::SpawnBounceExplosion(BulletRuntime& bullet, Vector2 position) {
    const LaserTowerConfiguration& config = extras_.config;
    if (!bulletWorld_ || !extras_.assets->Explosion || config.bounceExplosionRadius <= 0 ||
        config.bounceExplosionDamagePercent < 1)
        return;
    // Fixed once, and copied into beams split off later. A value below 1 is kept too, so such a
    // beam makes no explosions even if its damage grows.
    if (!extras_.bounceExplosionSourceDamage) extras_.bounceExplosionSourceDamage = bullet.Combat.Damage;
    const std::int32_t source = *extras_.bounceExplosionSourceDamage;
    if (source < 1) return;
    // With a source of 100, 50 percent gives 50, and a bonus of 25 percent makes 62.5, rounded up
    // to 63. The inner minimum keeps a small share alive: 1 percent of 10 would round to 0 but
    // counts as 1.
    const std::int32_t damage = DamageIntMath::CeilMultiply(
        std::max(1, DamageIntMath::RoundToDamageInt(0.01 * source * config.bounceExplosionDamagePercent)),
        1 + extras_.bounceExplosionDamageBonusPercent * 0.01f);

    const BulletWorld::InfoSnapshot info = bulletWorld_->RentBulletInfoSnapshot(bullet);
    // The snapshot gets the fixed damage, so the explosion's info doesn't carry the growth from
    // earlier bounces.
    info->damage = source;
    RuntimeAreaSpawn explosion =
        Explosion::Make(extras_.sourceTower.Get(), info.get(), config.bounceExplosionRadius, damage).ToArea();
    explosion.objectTemplate = extras_.assets->Explosion.Get();
    explosion.position = {position, bullet.Visual.WorldZ};
    explosion.damageEachTargetOnlyOnce = true;
    BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(bulletWorld_, &bullet, explosion);
}

void LaserProjectileEffect::OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld& world) {
    if (!IsRented()) return;
    // Spawning lava can end this beam and let the pool rent the effect out again. The seed would
    // then be charged to another beam's extras_, so the version is compared before going on.
    const std::uint64_t rental = RentalVersion();
    TrySpawnLava(bullet, hit, world);
    if (RentalVersion() == rental) TryPlaceSeed(bullet, hit);
}

// The roll stands last, so a hit that couldn't make lava anyway uses no random number. The area
// lies at the target's position rather than at the point of the hit, and may damage a target again
// on later ticks.
void LaserProjectileEffect::TrySpawnLava(BulletRuntime& bullet, const BulletHitContext& hit,
                                         BulletWorld& world) const {
    const LaserTowerConfiguration& config = extras_.config;
    if (!extras_.assets->LavaArea || !hit.TargetObject || config.lavaScale <= 0 || config.lavaDuration <= 0 ||
        config.lavaTickInterval <= 0 || config.lavaDamage < 1 || !RollPercent(extras_.lavaSpawnChancePercent))
        return;
    RuntimeAreaSpawn lava{
        .objectTemplate = extras_.assets->LavaArea.Get(),
        .position = {hit.TargetObject->Transform().Position().XY(), bullet.Visual.WorldZ},
        .scale = NewMetaSkillRuntime::ModifyLavaScale(config.lavaScale),
        .lifeSpan = NewMetaSkillRuntime::ModifyLavaDuration(config.lavaDuration),
        .tickInterval = config.lavaTickInterval,
        .damage = config.lavaDamage,
        .damageType = DamageType::Fire,
        .visualSprite = AreaSpriteVariantUtility::SelectRandomSprite(extras_.assets->LavaVariants),
        .damageEachTargetOnlyOnce = false};
    // Has to follow the initializer, because the growth is worked out from the lifetime as already
    // modified.
    NewMetaSkillRuntime::TryGetLavaScaleGrowth(lava.lifeSpan, lava.scaleGrowthDuration,
                                               lava.scaleGrowthMaxMultiplier);
    // The weakness is credited to the bullet's source object, or to the tower's source if that is
    // gone. Having statuses implies that the tower exists, so the fallback can use it.
    if (ProjectileStatusService* statuses = StatusesOf(extras_.sourceTower))
        statuses->TryAppendProjectileFireDamageTaken(
            lava.extraHitEffectSpecs, extras_.sourceTower.Get(),
            bullet.Refs.SourceObject ? bullet.Refs.SourceObject.Get() : extras_.sourceTower->GetSource(),
            kLavaWeaknessSeconds, kLavaWeaknessPercent);
    // A beam that outlives its gun leaves nothing behind. That is no failure.
    if (!BulletRuntimeSpawnUtility::SpawnAreaBulletFromRuntime(&world, &bullet, lava) &&
        bullet.SourceObjectOrTower())
        GameLog::LogWarning("正式战斗 太阳耀斑熔岩生成失败。");
}

void LaserProjectileEffect::TryPlaceSeed(const BulletRuntime& bullet, const BulletHitContext& hit) {
    if (extras_.placedSeedCount >= extras_.config.maximumSeedCount || !SeedManager::TryGetExisting()) return;
    // Counted before the placing and whatever comes of it, so the maximum limits attempts. A
    // maximum of 0 turns seeds off.
    ++extras_.placedSeedCount;
    // A target that this hit has made inactive no longer gives the position; the point of the hit
    // does.
    const bool hasTarget = hit.TargetObject && hit.TargetObject->IsActive();
    PlaceSeedFor(bullet, extras_.sourceTower.Get(), std::max(0, bullet.Combat.Damage),
                 hasTarget ? hit.TargetObject->Transform().Position() : hit.HitPosition);
}

std::shared_ptr<BloodLaserProjectileEffect> BloodLaserProjectileEffect::Rent(
    Pool& pool, std::shared_ptr<SessionScreenBoundsCache> boundsCache, SceneObject* trailTemplate,
    std::int32_t bounceCount, float preserveChancePercent) {
    auto effect = pool.Rent();
    effect->pool_ = &pool;
    // A negative count becomes 0, which the bounce checks read as nothing left.
    effect->beam_ = {std::move(boundsCache), trailTemplate, std::max(0, bounceCount), preserveChancePercent};
    return effect;
}

// Other beams make a trail of any template; this one's has to be one already.
void BloodLaserProjectileEffect::OnSpawn(BulletRuntime& bullet, BulletWorld& world) {
    if (beam_.trailTemplate && !beam_.trailTemplate->TryGet<BulletTrailVisualProxy>()) {
        GameLog::WarnOnce("[正式战斗] 血色激光预制体缺少 BulletTrailVisualProxy。");
        // Cleared in beam_ itself, so beams split from this one get no template either and pass
        // the check above.
        beam_.trailTemplate = nullptr;
    }
    BeamProjectileEffect::OnSpawn(bullet, world);
}

BulletEffectPtr BloodLaserProjectileEffect::CreateDerivedEffect(BulletRuntime&, Vector2, Vector3,
                                                                std::int32_t, SceneObject*) {
    return Rent(*pool_, beam_.boundsCache, beam_.trailTemplate.Get(), beam_.remainingBounces,
                beam_.preserveBounceChancePercent);
}

// Spends from the same budget as the edges and plates, without a chance of a free bounce. A final
// hit is left alone, as the bullet has no further flight to turn.
void BloodLaserProjectileEffect::OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld&) {
    if (beam_.remainingBounces < 1 || !hit.TargetObject || hit.IsFinalHit) return;
    const Vector2 direction = bounce::DirectionOrRight(
        bounce::IsUsable(bullet.Motion.Direction) ? bullet.Motion.Direction : hit.BulletDirection);
    const Vector2 outward = (hit.HitPosition - hit.TargetObject->Transform().Position()).XY();
    --beam_.remainingBounces;
    // The surface normal runs from the target's position to the hit. A beam going (0.6, -0.8) that
    // hits straight above the target leaves along (0.6, 0.8). A hit right at the target's position
    // has no such normal, so the reversed direction is used and the beam goes back the way it
    // came.
    ApplyBounce(bullet, hit.HitPosition.XY(),
                bounce::Reflect(direction, bounce::IsUsable(outward) ? outward.Normalized() : -direction));
}

}  // namespace game
