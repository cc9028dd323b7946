/*
 * Makes live bullets out of spawn requests. Spawn refuses a request that lacks a template, a
 * source or a direction, rents a bullet from the pool, lets Initialize fill it, activates it, and
 * then has Announce tell the effects, the visuals and the hit sink. A bullet that comes from
 * another bullet takes a longer way: TrySpawnDerivedBullet gathers its numbers in a capture, turns
 * that into a request, goes through the same Spawn and then sweeps the newborn once for hits. The
 * pool owns the bullets throughout, and a failure on the way gives the rented one back.
 */
#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/content/rules/projectile_status_specs.h"
#include "core/helpers/game_utils.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "field/bullets/bullet_runtime_pool.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/bullet_world_systems.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_queries.h"

namespace game {
namespace {

// Growth takes at least this long, so a request with a duration of zero or less still has a
// positive time to grow in.
constexpr float kShortestGrowthSeconds = 0.05f;
// A bullet that takes over its source's remaining life gets at least this much. With a life span
// of 2 and an age of 1.98 there is 0.02 left, and the new bullet lives 0.05.
constexpr float kShortestDerivedLifeSeconds = 0.05f;
constexpr float kImmediateDerivedHitMinSampleSpacing = 0.1f;
constexpr float kImmediateDerivedHitMaxSampleSpacing = 0.25f;
// Caps the cost of a fast bullet's sweep, at the price of wider gaps. A way of 2 with a spacing of
// 0.25 would want 9 samples; it gets 6, which lie 0.4 apart.
constexpr std::int32_t kImmediateDerivedHitMaxSamples = 6;

// Needs a source object or a tower, which Spawn has checked before anything here calls it. A given
// object goes before the tower's own.
SceneObject* SourceObjectOf(const BulletSpawnRequest& request) {
    return request.SourceObject ? request.SourceObject : &request.SourceTower->Object();
}

// Nothing for a projectile that has no way to go.
std::optional<Vector2> ResolveDirection(const BulletSpawnRequest& request) {
    // A zero direction passes as it is when the request insists on it; without that it counts as
    // "not given" and the cases below look for one.
    if (request.PreserveZeroDirection || !IsNearZero(request.Direction)) return request.Direction;
    // The aim runs from the source object to the target, so the request's spawn position has no
    // part in it.
    if (request.TargetObject)
        return GameUtils::GetA2BDir(SourceObjectOf(request), request.TargetObject, false);
    // An area can do without a target, so it gets a fixed direction where a projectile would be
    // refused.
    if (request.Template->kind == BulletKind::Area) return Vector2{1, 0};
    return std::nullopt;
}

// Flags are only added here, so whatever AdditionalFlags brings along stays set, even where the
// template says no.
BulletFlags FlagsOf(const BulletSpawnRequest& request, const BulletInfo& info) {
    const BulletTemplateAsset& kind = *request.Template;
    BulletFlags flags = request.AdditionalFlags;
    if (kind.chaseTarget || info.isChaseTarget) flags |= BulletFlags::ChaseTarget;
    if (kind.rotateToVelocity) flags |= BulletFlags::RotateToVelocity;
    // With the override the request's own value decides, also when it is false: a template that
    // damages each target once then leaves the flag unset.
    if (request.OverrideDamageEachTargetOnlyOnce ? request.DamageEachTargetOnlyOnce
                                                 : kind.damageEachTargetOnlyOnce)
        flags |= BulletFlags::DamageEachTargetOnlyOnce;
    if (request.TreatLifeExpiredAsFinalHit) flags |= BulletFlags::TreatLifeExpiredAsFinalHit;
    if (request.CountsAsDirectWeaponHit) flags |= BulletFlags::CountsAsDirectWeaponHit;
    if (request.TracksToxicAcidPool) flags |= BulletFlags::TracksToxicAcidPool;
    return flags;
}

// Zero or less in info.speed means the template's speed. With a target object the distance is
// measured from the spawn position, and the request's own DistanceToTarget is not read.
// PrevPosition starts out equal to Position, so the bullet has no way behind it at birth.
BulletMotion MotionOf(const BulletSpawnRequest& request, const BulletInfo& info, Vector2 direction) {
    const BulletTemplateAsset& kind = *request.Template;
    return {.Position = request.SpawnPosition,
            .PrevPosition = request.SpawnPosition,
            .Direction = direction,
            .SplitLensLastPassDirection = direction,
            .Speed = info.speed > 0 ? info.speed : kind.defaultSpeed,
            .Acceleration = kind.acceleration,
            .RotateSpeed = kind.rotateSpeed,
            .LifeSpan = request.OverrideLifeSpan ? request.LifeSpan : kind.defaultLifeSpan,
            .DistanceToTarget =
                request.TargetObject
                    ? Distance(request.TargetObject->Transform().Position().XY(), request.SpawnPosition)
                    : request.DistanceToTarget,
            .SearchRadius = kind.searchRadius,
            .ChaseTurnRate = kind.chaseTurnRate,
            .DelayBeforeRetarget = kind.delayBeforeRetarget};
}

// The fighting numbers come from the info, which towers and skills may have changed, and not from
// the template, which only says whether damage is applied at all.
BulletCombat CombatOf(const BulletSpawnRequest& request, const BulletInfo& info) {
    return {.Damage = info.damage,
            .CritRate = info.CriHitRate,
            .CritMultiplier = info.CriHitDamage,
            .DamageType = info.damageType,
            .ImpulseStrength = info.strenth,
            .PenetrationLimit = info.PenetrationNum,
            .NoDamageApply = request.Template->noDamageApply,
            .LifeStealRecoveryMultiplier =
                BulletWorld::ResolveLifeStealRecoveryMultiplier(info.lifeStealRecoveryMultiplier)};
}

// Sizes are scaled by the absolute root scale, so a mirrored bullet does not end up with a
// negative radius. A circle takes the larger axis: radius 0.5 at scale (-2, 1) becomes 1. A
// negative BulletLayer stands for the template's layer. The tick timer starts at 0 for a template
// that ticks at once, else at a full interval.
BulletCollisionState CollisionOf(const BulletSpawnRequest& request, Vector3 rootScale, LayerMask mask) {
    const BulletTemplateAsset& kind = *request.Template;
    const Vector2 scale{std::abs(rootScale.x), std::abs(rootScale.y)};
    const float tickInterval = request.OverrideTickInterval ? request.TickInterval : kind.tickInterval;
    return {.ShapeType = kind.collisionShape,
            .Radius = kind.radius * std::max(scale.x, scale.y),
            .Size = kind.collisionSize * scale,
            .Offset = kind.collisionOffset * scale,
            .Mask = mask,
            .Layer = request.BulletLayer < 0 ? kind.physicsLayer : request.BulletLayer,
            .LastHitFrame = -1,
            .TickInterval = tickInterval,
            .TickTimer = kind.tickImmediately ? 0 : tickInterval};
}

// A cloud or pool that is wider than this is so much paler, or it would hide the field.
constexpr float kFullAlphaRadius = 3;

// At a root scale of 6 an alpha of 0.8 becomes 0.8 * 3 / 6 = 0.4. Up to a scale of 3 the max gives
// back 3 and the alpha stays as it is, which also keeps a zero scale out of the division.
Color ColorOf(const BulletTemplateAsset& kind, Vector3 rootScale) {
    if (kind.kind != BulletKind::Area) return kind.tint;
    return kind.tint.WithAlpha(kind.tint.a * kFullAlphaRadius / std::max(kFullAlphaRadius, rootScale.x));
}

// Reads the finished motion for the rotation and the visual lifetime, so MotionOf must have run.
// An overriding sprite counts even when it is null; the bullet then has no sprite and the sprite
// id 0.
BulletVisual VisualOf(const BulletSpawnRequest& request, Vector3 rootScale, const BulletMotion& motion) {
    const BulletTemplateAsset& kind = *request.Template;
    Sprite* sprite = request.OverrideVisualSprite ? request.VisualSprite : kind.sprite.Get();
    return {.RenderKind = kind.renderKind,
            .MaterialId = kind.materialId,
            .SpriteId = sprite ? sprite->InstanceId() : 0,
            .Sprite = sprite,
            .Material = kind.material,
            .Color = ColorOf(kind, rootScale),
            .Size = kind.visualSize,
            .Rotation = kind.rotateToVelocity ? DirectionToDegrees(motion.Direction) : 0,
            .Width = kind.width,
            .LocalPosition = kind.visualLocalPosition,
            .LocalRotation = Quaternion::FromEuler(kind.visualLocalEulerAngles),
            .LocalScale = kind.visualLocalScale,
            .RootScale = rootScale,
            .WorldZ = kind.rootZ,
            .SortingLayerId = kind.sortingLayerId,
            .SortingOrder = kind.sortingOrder,
            .FadeDelay = kind.fadeDelay,
            .FadeDuration = kind.fadeDuration,
            .VisualLifetime = motion.LifeSpan,
            .SpawnScaleDuration = std::max(0.0f, request.SpawnScaleDuration),
            .ExplosionObjectTemplate = kind.explosionObjectTemplate,
            .HasBlackholeEffect = kind.hasBlackholeEffect,
            .BlackholeEffect = kind.blackholeEffect};
}

// The base measures are those of CollisionOf, with the root scale already in them, so whoever
// grows the bullet must not apply that scale again. A multiplier below 1 is raised to 1, so growth
// cannot turn into shrinking.
BulletScaleGrowthState GrowthOf(const BulletSpawnRequest& request, Vector3 rootScale,
                                const BulletCollisionState& shape) {
    if (!request.EnableScaleGrowth) return {};
    return {.Active = true,
            .Duration = std::max(kShortestGrowthSeconds, request.ScaleGrowthDuration),
            .MaxMultiplier = std::max(1.0f, request.ScaleGrowthMaxMultiplier),
            .BaseRootScale = rootScale,
            .BaseRadius = shape.Radius,
            .BaseSize = shape.Size,
            .BaseOffset = shape.Offset};
}

// In place, so that the id's text keeps its memory.
void FillRefs(BulletRefs& refs, const BulletSpawnRequest& request, const BulletInfo& info) {
    refs.SourceObject = SourceObjectOf(request);
    refs.SourceTower = request.SourceTower;
    refs.TargetObject = request.TargetObject;
    refs.SourceID = info.sourceID;
    refs.StandPoint = info.standPoint;
    // Both ids are read from the refs set above, so the objects have to be assigned first.
    refs.SourceEntityId = refs.SourceObject.Id();
    refs.TargetEntityId = refs.TargetObject.Id();
    // The request's lava service goes first, then the tower's. It stays null when the request has
    // none and there is no tower.
    refs.LavaSpawnEvents = request.LavaSpawnEvents || !request.SourceTower
                               ? request.LavaSpawnEvents
                               : request.SourceTower->LavaSpawns();
}

// The source's own specs take the place of those that building the shot has added anew.
void InheritHitEffectSpecs(const BulletRuntime& source, ProjectileEffectSpecs& specs) {
    // A reference to the slot itself, not a copy of the pointer: the slot may still be empty, and
    // the last check must see the writer that is in it after the appends.
    ProjectileEffectSpecWriter*& writer = specs.Slot();
    // Runs backwards, so a removal can only move entries that have been looked at. An empty slot
    // gives a count of 0 and skips the loop.
    for (std::int32_t i = writer ? writer->Count() : 0; i-- > 0;)
        if (HasAny(writer->Specs()[static_cast<std::size_t>(i)].flags,
                   GameplayEffectSpecFlags::FromProjectile))
            writer->RemoveCaptureSpecAt(i);
    // A spec that has an equivalent in the writer replaces it instead of joining it, so a hit does
    // not carry the same effect twice.
    for (const GameplayEffectSpec& spec : source.HitEffectSpecs.Specs()) {
        if (const std::int32_t same = ProjectileStatusSpecRules::FindEquivalent(writer, spec); same >= 0)
            writer->ReplaceCaptureSpec(same, spec);
        else
            ProjectileStatusSpecRules::AppendSpec(writer, spec);
    }
    // The removals may have left a writer with nothing in it. It is given back, so the slot does
    // not pass for one that holds specs.
    if (writer && writer->Count() == 0) specs.Release();
}

// Runs after the capture is built. The source's hit rules replace those that building put there,
// while its effects are added to them. An effect passes on only if it can make a derived one of
// itself; the others stay with the source.
void InheritEffects(BulletRuntime& source, const DerivedBulletRequest& derived,
                    BulletRuntimeSpawnCapture& capture) {
    capture.HitRules.assign(source.HitRules.begin(), source.HitRules.end());
    for (std::int32_t i = 0; i < source.Effects.Count(); ++i)
        if (auto* factory = source.Effects.As<IBulletRuntimeDerivedEffectFactory>(i))
            capture.RuntimeEffects.push_back(factory->CreateDerivedEffect(
                source, derived.direction, derived.spawnPosition, derived.damage, derived.targetObject));
    InheritHitEffectSpecs(source, capture.HitEffectSpecs);
}

// Overwrites the template's defaults in the request, so it must come after they are set. The life
// span is what the source has left, not its full span. A source without a tick interval leaves the
// template's in force.
void TakeLooksAndLifeFrom(const BulletRuntime& source, BulletSpawnRequest& request) {
    request.BulletLayer = source.Collision.Layer;
    request.RootScale = source.Visual.RootScale;
    request.OverrideLifeSpan = true;
    request.LifeSpan = std::max(source.Motion.LifeSpan - source.Motion.Age, kShortestDerivedLifeSeconds);
    request.OverrideTickInterval = source.Collision.TickInterval > 0;
    request.TickInterval = source.Collision.TickInterval;
    request.OverrideVisualSprite = true;
    request.VisualSprite = source.Visual.Sprite.Get();
}

}  // namespace

// Gives null for a request that cannot become a bullet, and throws on what an effect or a sink
// throws. The returned bullet belongs to the pool. The direction is settled before renting, so the
// early returns have nothing to give back.
BulletRuntime* BulletRuntimeSpawnSystem::Spawn(const BulletSpawnRequest& request) {
    if (!request.Template || (!request.SourceTower && !request.SourceObject)) return nullptr;
    const std::optional<Vector2> direction = ResolveDirection(request);
    if (!direction) return nullptr;

    BulletRuntime& bullet = pool.Rent();
    try {
        Initialize(bullet, request, direction->Normalized());
    } catch (...) {
        // The bullet is not among the active ones yet, so it goes back by its own way and not
        // through RecycleAt.
        pool.ReturnUnactivated(bullet);
        throw;
    }
    // Only a completely filled bullet may become active. It must also happen before Announce,
    // which counts the active bullets and lets effects act on this one.
    pool.Activate(bullet);
    try {
        Announce(bullet);
    } catch (...) {
        // By now the bullet is live and others may have seen it. It is marked as ended, then the
        // visuals let go of it, and only then is its place in the pool freed; the visuals would
        // otherwise be handed a recycled bullet.
        bullet.Motion.PendingEnd = true;
        bullet.Motion.PendingEndReason = BulletEndReason::ManualRecycle;
        visualSink.RecycleBullet(bullet);
        pool.RecycleAt(bullet.Identity.RuntimeIndex);
        throw;
    }
    return &bullet;
}

// Identity, motion, combat, collision, visual and growth are each replaced whole, so nothing in
// them survives from the record's former use. Hit rules and effects are added to the lists as they
// are, which counts on a rented bullet having none. The order matters: the visual needs the
// motion, and the growth needs the collision.
void BulletRuntimeSpawnSystem::Initialize(BulletRuntime& bullet, const BulletSpawnRequest& request,
                                          Vector2 direction) {
    static const BulletInfo kDefaultInfo;
    const BulletInfo& info = request.Info ? *request.Info : kDefaultInfo;
    // A root scale near zero means "not given" and leads to the template's default.
    const Vector3 rootScale =
        IsNearZero(request.RootScale) ? ScaleOrOne(request.Template->defaultRootScale) : request.RootScale;

    bullet.DirectHitReceiver = request.DirectHitReceiver;
    // The index stays -1 until the bullet is active; the recycling in Spawn needs a real one.
    bullet.Identity = {.InstanceId = pool.NextInstanceId(),
                       .RuntimeIndex = -1,
                       .Version = pool.NextVersion(),
                       .TemplateId = request.Template->templateId,
                       .Kind = request.Template->kind,
                       .Flags = FlagsOf(request, info)};
    bullet.Motion = MotionOf(request, info, direction);
    bullet.Combat = CombatOf(request, info);
    bullet.Collision = CollisionOf(request, rootScale, CollisionMaskFor(request, info.standPoint));
    bullet.Visual = VisualOf(request, rootScale, bullet.Motion);
    bullet.ScaleGrowth = GrowthOf(request, rootScale, bullet.Collision);
    FillRefs(bullet.Refs, request, info);
    bullet.Template = request.Template;
    bullet.Active = true;
    for (const ProjectileHitRuleSpec& rule : request.HitRules) bullet.HitRules.Add(rule);
    for (const BulletEffectPtr& effect : request.RuntimeEffects) bullet.Effects.Add(effect);
    // A shot with a direct receiver is given its collision mask by the request and takes no
    // ignored targets.
    if (!request.DirectHitReceiver) {
        targetResolver->AddIgnoreTarget(bullet, request.IgnoreTargetObject);
        for (SceneObject* ignored : request.IgnoreTargetObjects)
            targetResolver->AddIgnoreTarget(bullet, ignored);
    }
    if (request.HitEffectSpecs && *request.HitEffectSpecs) {
        // Moves the specs out of the capture that the request points to, although the request is
        // const. A second Spawn with the same request would find none.
        bullet.HitEffectSpecs = std::move(*request.HitEffectSpecs);
        bullet.HitEffectSpecs->TransferToProjectile();
    }
}

LayerMask BulletRuntimeSpawnSystem::CollisionMaskFor(const BulletSpawnRequest& request,
                                                     UnitStandPoint side) const {
    // The caller's mask is taken as it is here; neither the side nor the obstacle rule below
    // changes it.
    if (request.DirectHitReceiver) return request.DirectCollisionMask;
    LayerMask mask = targetResolver->ResolveCollisionMask(side);
    // An enemy's shots pass all obstacles, unless it shoots at one.
    if (side == UnitStandPoint::Monster && request.TargetObject &&
        request.TargetObject->TryGet<ObstacleBase>())
        mask.bits |= LayerBit(Layers::kObstacle);
    return mask;
}

// Effects go first, so the visuals register a bullet that OnSpawn may already have changed. The
// count is read anew on each turn, so an effect added during OnSpawn gets its call too. The area
// sink may be null; the other sinks must be there.
void BulletRuntimeSpawnSystem::Announce(BulletRuntime& bullet) {
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i) bullet.Effects.Item(i).OnSpawn(bullet, world);
    visualSink.RegisterBullet(bullet);
    if (!bullet.DirectHitReceiver) hitSink->OnBulletSpawned(pool.ActiveCount());
    if (areaTrackingSink && bullet.HasFlag(BulletFlags::TracksToxicAcidPool))
        areaTrackingSink->RegisterToxicAcidPool(bullet);
}

// Gives true once a bullet was spawned, even if the sweep at birth has ended it already.
bool BulletRuntimeSpawnSystem::TrySpawnDerivedBullet(BulletRuntime* sourceBullet,
                                                     const DerivedBulletRequest& derived) {
    if (!sourceBullet) return false;
    BulletRuntime& source = *sourceBullet;
    BulletTemplateAsset* kind = derived.templateOverride ? derived.templateOverride : source.Template.Get();
    // A bullet that inherits its life needs a source with some left. At a life span of 2 and an
    // age of 2 nothing is born, unless the template's defaults are asked for.
    if (!kind || (!derived.useTemplateDefaults && source.Motion.LifeSpan - source.Motion.Age <= 0))
        return false;

    // Declared before the capture and the request, which point to it, so it outlives both. It is
    // rented for this bullet, and that is why the builder below may change it in place.
    const BulletWorld::InfoSnapshot info = world.RentBulletInfoSnapshot(source);
    info->damage = std::max(derived.damage, 0);
    if (derived.useTemplateDefaults) {
        info->PenetrationNum = 0;
        info->isChaseTarget = false;
    }
    // Comes after the reset above, so a forced chase wins over the template defaults.
    if (derived.forceTargetChasing) info->isChaseTarget = true;

    BulletRuntimeSpawnCapture capture;
    // Tower and skills add to the shot only if it inherits the source's effects; otherwise the
    // building is skipped.
    BulletRuntimeSpawnCaptureBuilder::TryBuild(info.get(), source.Refs.SourceTower.Get(),
                                               source.SourceObjectOrTower(), kind, true, capture,
                                               !derived.inheritSourceProjectileEffects);
    capture.LavaSpawnEvents = source.Refs.LavaSpawnEvents;
    if (derived.inheritSourceProjectileEffects) InheritEffects(source, derived, capture);
    capture.RuntimeEffects.insert(capture.RuntimeEffects.end(), derived.extraRuntimeEffects.begin(),
                                  derived.extraRuntimeEffects.end());

    // The capture has to be complete here. The request reads its lists in place, and a later
    // insert could move them.
    BulletSpawnRequest request = capture.ToRequest(kind);
    request.SourceTower = source.Refs.SourceTower.Get();
    request.SourceObject = source.SourceObjectOrTower();
    request.TargetObject = derived.targetObject;
    request.SpawnPosition = derived.spawnPosition.XY();
    request.Direction = derived.direction;
    // Layer -1 and a zero scale both stand for the template's values. They are set first, because
    // TakeLooksAndLifeFrom may then put the source's in their place.
    request.BulletLayer = -1;
    request.RootScale = {};
    if (!derived.useTemplateDefaults) TakeLooksAndLifeFrom(source, request);
    // Something that an area source spawns without a direction stays without one, where it would
    // otherwise be turned towards its target.
    request.PreserveZeroDirection = source.Identity.Kind == BulletKind::Area && IsNearZero(derived.direction);
    // Of the source's flags only SplitLensDerived is passed on, so it marks every further
    // generation as well.
    request.AdditionalFlags =
        derived.additionalFlags | (source.Identity.Flags & BulletFlags::SplitLensDerived);

    BulletRuntime* bullet = Spawn(request);
    if (bullet) ResolveImmediateDerivedBulletHits(*bullet);
    return bullet != nullptr;
}

// A bullet born during hit resolution would first collide in the next tick, so it is swept once at birth.
void BulletRuntimeSpawnSystem::ResolveImmediateDerivedBulletHits(BulletRuntime& bullet) {
    // Outside a tick the world has no delta time of its own, so the clock's is used.
    const float deltaTime =
        world.CurrentTickDeltaTime() > 0 ? world.CurrentTickDeltaTime() : World::Current().Clock().Delta();
    const float travel = deltaTime * std::abs(bullet.Motion.Speed);
    // Written as not greater than zero, so that a NaN is turned away as well.
    if (!physicsQueries || !bullet.IsFlying() || !(travel > 0) || IsNearZero(bullet.Motion.Direction)) return;

    const float spacing = physicsQueries->ResolveSweepSampleSpacing(kImmediateDerivedHitMinSampleSpacing,
                                                                    kImmediateDerivedHitMaxSampleSpacing);
    // A way no longer than the spacing needs one sample. At speed 25 and 0.02 seconds the way is
    // 0.5; with a spacing of 0.25 that gives 2 + 1 = 3 samples, at 0, 0.25 and 0.5. The saturating
    // add keeps the extra one from overflowing on a huge way.
    std::int32_t sampleCount = 1;
    if (travel > spacing)
        sampleCount = std::isinf(travel) ? 2
                                         : Clamp(AddSaturating(CeilToInt(travel / spacing), 1), 2,
                                                 kImmediateDerivedHitMaxSamples);
    physicsQueries->BeginBatch();
    world.RunHitBatch(
        [&] { SweepAtBirth(bullet, bullet.Motion.Direction.Normalized() * travel, sampleCount); });

    // What it has hit now stays in its set through the next frame's sweep, which finds the same contacts.
    if (bullet.IsFlying() && bullet.Collision.LastHitFrame == CurrentFrame() &&
        bullet.HitTargetIdsThisFrame.Count() > 0)
        ++bullet.Collision.LastHitFrame;
}

// The lists are borrowed for the call, because a hit may give birth to further bullets.
void BulletRuntimeSpawnSystem::SweepAtBirth(BulletRuntime& bullet, Vector2 path, std::int32_t sampleCount) {
    const ScratchList<Ref<LightCollider2D>> touched;
    // Kept across all samples, so a collider that two neighbouring samples touch is hit once.
    const ScratchList<std::int32_t> processed;
    for (std::int32_t i = 0; i < sampleCount && bullet.IsFlying(); ++i) {
        // A single sample lies at the end of the way, which also avoids dividing by zero. Three
        // samples lie at 0, 0.5 and 1 of it.
        const float share =
            sampleCount == 1 ? 1 : static_cast<float>(i) / static_cast<float>(sampleCount - 1);
        const Vector2 sample = bullet.Motion.Position + path * share;
        QueryBulletOverlap(*physicsQueries, bullet, sample, *touched);
        for (const Ref<LightCollider2D>& collider : touched) {
            // An earlier hit in this loop may have destroyed a collider that is still in the list,
            // so each is checked just before its turn.
            if (!collider || std::ranges::find(*processed, collider.Id()) != processed.end()) continue;
            processed->push_back(collider.Id());
            world.ResolveHit({&bullet, collider, collider.Id(), {}, sample, true});
            // The hit may have ended the bullet, and an ended bullet must not strike the rest of
            // the list.
            if (!bullet.IsFlying()) return;
        }
    }
}

}  // namespace game
