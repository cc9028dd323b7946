/*
 * Owns a scene's live bullets and takes them through a tick in two halves. BeginTick moves them,
 * applies area damage and lets the registered processors change or end them. The caller then fills
 * CollisionHitEvents, calls CompleteCollisionQuery and lets FinishTick resolve the hits, recycle
 * and render. MarkPendingEnd only marks a bullet and runs its end rules, while RecycleAt gives it
 * back to the pool, so code that is still working on a bullet doesn't lose it. The spawn, motion,
 * area and hit systems share the pool and sinks through one BulletWorldParts.
 */
#include "field/bullets/bullet_world.h"

#include "catalog/damage/damage_info.h"
#include "core/logging/game_log.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "field/bullets/bullet_runtime_pool.h"
#include "field/bullets/bullet_world_systems.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_physics_queries.h"

namespace game {
namespace {

// Shared by all worlds and not owned: a processor has to unregister before it is destroyed. They
// run in the order of registration.
std::vector<IBulletRuntimePreCollisionProcessor*> processors;
REGISTER_HOOK(ProcessStage::Reset, "BulletPreCollisionProcessors", [] { processors.clear(); });

// The damage record lies below the bullets and can't name their world.
REGISTER_HOOK(ProcessStage::Reset, "BulletExplodeRequests", [] {
    DamageInfo::explodeBullet = [](BulletWorld&, BulletRuntime& bullet, SceneObject*, bool ifFinalBoom) {
        BulletWorld::RequestBulletExplode(&bullet, ifFinalBoom);
    };
});

// A single black hole fades out after its end, and is kept for that long.
bool StaysAliveAfterEnd(const BulletRuntime& bullet) {
    // The fade is measured from the mark, where MarkPendingEnd sets the elapsed time to 0. With a
    // VanishDuration of 0.5 the bullet is kept at 0.3 and let go at 0.5.
    const BulletBlackholeEffectConfig& hole = bullet.Visual.BlackholeEffect;
    return bullet.Visual.HasBlackholeEffect && hole.Kind == BulletBlackholeEffectKind::SingleBlackhole &&
           bullet.Motion.PendingEndElapsed < hole.VanishDuration;
}

// Takes x and y from the target but keeps the bullet's own depth, so an end moved onto a target
// stays in the bullet's layer of the picture.
Vector3 AtDepthOf(const BulletRuntime& bullet, const SceneObject& target) {
    return {target.Transform().Position().XY(), bullet.Visual.WorldZ};
}

}  // namespace

void BulletRuntimePreCollisionProcessorRegistry::Register(IBulletRuntimePreCollisionProcessor* processor) {
    // Null and repeated registrations are ignored, so a processor runs once in a pass however
    // often it registers.
    if (processor && std::ranges::find(processors, processor) == processors.end())
        processors.push_back(processor);
}

void BulletRuntimePreCollisionProcessorRegistry::Unregister(IBulletRuntimePreCollisionProcessor* processor) {
    std::erase(processors, processor);
}

std::int32_t BulletRuntimePreCollisionProcessorRegistry::Count() {
    return static_cast<std::int32_t>(processors.size());
}

IBulletRuntimePreCollisionProcessor* BulletRuntimePreCollisionProcessorRegistry::Get(std::int32_t index) {
    // Null outside the range, which lets a pass go on with an old count after a processor has
    // unregistered.
    return index >= 0 && index < Count() ? processors[static_cast<std::size_t>(index)] : nullptr;
}

std::int32_t CurrentFrame() {
    return World::Current().Clock().Frame();
}

float DirectionToDegrees(Vector2 direction) {
    // Counter-clockwise from the x axis, between -180 and 180: (0, 1) gives 90 and (0, -1) gives
    // -90.
    return exact::Atan2(direction.y, direction.x) * kRadiansToDegrees;
}

void QueryBulletOverlap(LightPhysicsQueries& queries, const BulletRuntime& bullet, Vector2 position,
                        std::vector<Ref<LightCollider2D>>& results) {
    const BulletCollisionState& shape = bullet.Collision;
    // The shape's offset is given in the bullet's own frame, so it turns with the bullet before it
    // is added to the position.
    const Vector2 center = position + BulletWorld::RotateOffset(shape.Offset, bullet.Visual.Rotation);
    if (shape.ShapeType == LightColliderShapeType::Box)
        queries.OverlapBox(center, shape.Size, bullet.Visual.Rotation, shape.Mask, results);
    else
        queries.OverlapCircle(center, shape.Radius, shape.Mask, results);
}

BulletWorld::BulletWorld(IBulletTargetResolver* targetResolver, IBulletHitSink* hitSink,
                         IBulletVisualSink& visualSink, LightPhysicsQueries* physicsQueries)
    : targetResolver_(targetResolver),
      hitSink_(hitSink),
      areaTrackingSink_(dynamic_cast<IBulletAreaTrackingSink*>(hitSink)),
      visualSink_(visualSink),
      physicsQueries_(physicsQueries),
      runtimePool_(std::make_unique<BulletRuntimePool>()) {
    // The parts refer to the pool and to this world, so the pool must exist before the systems are
    // made. It is also declared before them in the class, so it is destroyed after them.
    const BulletWorldParts parts{*this,      *runtimePool_, targetResolver, hitSink, areaTrackingSink_,
                                 visualSink, physicsQueries};
    spawnSystem_ = std::make_unique<BulletRuntimeSpawnSystem>(parts);
    motionSystem_ = std::make_unique<BulletRuntimeMotionSystem>(parts);
    areaDamageSystem_ = std::make_unique<BulletAreaDamageSystem>(parts);
    hitResolver_ = std::make_unique<BulletRuntimeHitResolver>(parts);
}

BulletWorld::BulletWorld(IBulletVisualSink& visualSink, LightPhysicsQueries* physicsQueries)
    : BulletWorld(nullptr, nullptr, visualSink, physicsQueries) {}

// Defined here because the unique_ptr members need the complete types of the pool and the systems.
// It doesn't recycle bullets or tell the sinks; that takes Dispose.
BulletWorld::~BulletWorld() = default;

void BulletWorld::Dispose() {
    CombatCleanupBatch cleanup;
    // Bullets go first, because RecycleAt still calls the sinks that are disposed below. It walks
    // backwards as recycling shrinks and reorders the active list.
    for (std::int32_t index = ActiveCount(); index-- > 0;) cleanup.Run([&] { RecycleAt(index); });
    bulletInfoPool_.clear();
    cleanup.Dispose(targetResolver_);
    cleanup.Dispose(hitSink_);
    cleanup.Dispose(&visualSink_);
    cleanup.ThrowIfFailed();
}

BulletRuntime* BulletWorld::Spawn(const BulletSpawnRequest& request) {
    // A world built without a resolver and a hit sink has nobody to answer for an ordinary
    // bullet's hits, so it throws instead of declining.
    if (!targetResolver_ || !hitSink_) ThrowInvalidOperation("此 BulletWorld 只接受 SpawnDirect 请求。");
    return spawnSystem_->Spawn(request);
}

BulletRuntime* BulletWorld::SpawnDirect(const BulletDirectSpawnRequest& request) {
    // Written as a negated comparison, the life span test turns away NaN as well as zero and
    // negative values.
    if (!request.Template || request.Template->kind != BulletKind::Projectile ||
        request.Template->chaseTarget || !request.Source || !request.Receiver || !(request.LifeSpan > 0) ||
        IsNearZero(request.Direction))
        ThrowArgument("直接投射物需要有效来源、接收器和无追踪的 Projectile 模板。");
    // Lives on the stack and is handed over by address, so it is valid only until this call
    // returns.
    const BulletInfo info{.speed = request.Speed, .PenetrationNum = request.Penetration};
    return spawnSystem_->Spawn({.DirectHitReceiver = request.Receiver,
                                .DirectCollisionMask = request.CollisionMask,
                                .Template = request.Template,
                                .Info = &info,
                                .SourceObject = request.Source,
                                .SpawnPosition = request.Position,
                                .Direction = request.Direction,
                                .BulletLayer = request.Layer,
                                .RootScale = Vector3::One(),
                                .OverrideLifeSpan = true,
                                .LifeSpan = request.LifeSpan});
}

bool BulletWorld::TrySpawnDerivedBullet(BulletRuntime* sourceBullet, const DerivedBulletRequest& request) {
    return spawnSystem_->TrySpawnDerivedBullet(sourceBullet, request);
}

bool BulletWorld::TrySpawnDerivedBullet(BulletRuntime* sourceBullet, Vector2 direction, Vector3 spawnPosition,
                                        std::int32_t damage, SceneObject* targetObject,
                                        const BulletEffectPtr& extraRuntimeEffect) {
    // The one extra effect is passed as a range of length 1 over the caller's argument. With the
    // default argument that range holds one null pointer, and isn't empty.
    return TrySpawnDerivedBullet(sourceBullet,
                                 {direction, spawnPosition, damage, targetObject, {&extraRuntimeEffect, 1}});
}

bool BulletWorld::TrySpawnDerivedBulletWithTemplate(BulletRuntime* sourceBullet, Vector2 direction,
                                                    Vector3 spawnPosition, std::int32_t damage,
                                                    SceneObject* targetObject,
                                                    BulletTemplateAsset* bulletTemplate,
                                                    bool forceTargetChasing,
                                                    bool inheritSourceProjectileEffects) {
    return TrySpawnDerivedBullet(sourceBullet,
                                 {.direction = direction,
                                  .spawnPosition = spawnPosition,
                                  .damage = damage,
                                  .targetObject = targetObject,
                                  .templateOverride = bulletTemplate,
                                  .useTemplateDefaults = true,
                                  .forceTargetChasing = forceTargetChasing,
                                  .inheritSourceProjectileEffects = inheritSourceProjectileEffects});
}

bool BulletWorld::RequestEnd(BulletRuntime* bullet) {
    // A bullet that is active but no longer flying also gives true, though MarkPendingEnd then
    // leaves it as it is.
    if (!bullet || !bullet->Active) return false;
    MarkPendingEnd(*bullet, BulletEndReason::ManualRecycle, nullptr, nullptr, bullet->WorldPosition());
    return true;
}

void BulletWorld::RequestBulletExplode(BulletRuntime* bullet, bool ifFinalBoom) {
    // Only sets a flag on a flying projectile; the bullet isn't ended here. With ifFinalBoom false
    // the call changes nothing.
    if (bullet && bullet->IsFlying() && bullet->Identity.Kind == BulletKind::Projectile && ifFinalBoom)
        bullet->Combat.FinalBoomTriggered = true;
}

void BulletWorld::MarkPendingEnd(BulletRuntime& bullet, BulletEndReason reason, SceneObject* targetObject,
                                 SceneObject* rawTargetObject, Vector3 endPosition) {
    if (!bullet.IsFlying()) return;
    // Such a bullet ends as if it had struck its target. With no target given it takes the one it
    // refers to, and the end moves onto that target. If there is none either, the end position
    // stays, but the reason still becomes FinalHit.
    if (reason == BulletEndReason::LifeExpired && bullet.HasFlag(BulletFlags::TreatLifeExpiredAsFinalHit)) {
        if (!targetObject) targetObject = bullet.Refs.TargetObject.Get();
        if (targetObject) endPosition = AtDepthOf(bullet, *targetObject);
        if (!rawTargetObject) rawTargetObject = targetObject;
        reason = BulletEndReason::FinalHit;
    }
    // The sink hears of the end before the bullet is marked, and with the reason as changed above.
    // Direct bullets skip it, since their world may have no hit sink.
    if (!bullet.DirectHitReceiver)
        hitSink_->OnBulletEnding(bullet, reason, targetObject, rawTargetObject, endPosition);
    // The mark is complete before the receiver, the lifecycle rules and the effects run, so they
    // see a bullet that has already ended and a further request from them finds it marked.
    bullet.Motion.PendingEndReason = reason;
    bullet.Motion.PendingEndElapsed = 0;
    bullet.Motion.PendingEnd = true;
    ++CurrentStatistics().endRequests;
    // A direct bullet's end concerns its receiver alone: no lifecycle rules and no end effects.
    // RecycleAt sees the mark and doesn't tell the receiver again.
    if (bullet.DirectHitReceiver) {
        bullet.DirectHitReceiver->OnEnded(bullet, reason);
        return;
    }
    // Taken off the list at the end, not at recycling, which may come later. RecycleAt makes the
    // same call for bullets recycled without an end.
    if (areaTrackingSink_ && bullet.HasFlag(BulletFlags::TracksToxicAcidPool))
        areaTrackingSink_->UnregisterToxicAcidPool(bullet);
    hitSink_->ApplyProjectileEndLifecycle(bullet, reason, targetObject, endPosition, *this);
    if (bullet.Effects.Count() > 0)
        RunEndEffects(bullet, {reason, targetObject, rawTargetObject, endPosition});
}

void BulletWorld::RunEndEffects(BulletRuntime& bullet, BulletEndContext context) {
    CurrentStatistics().endEffects += bullet.Effects.Count();
    // Only a final hit gets a snapshot; for other reasons BulletInfo is null, and effects must
    // expect that. All effects of the bullet share the one snapshot, which returns to the pool
    // when this method leaves, so none may keep the pointer.
    const InfoSnapshot info = context.Reason == BulletEndReason::FinalHit ? RentBulletInfoSnapshot(bullet)
                                                                          : InfoSnapshot(nullptr, {this});
    context.BulletPosition = bullet.WorldPosition();
    context.BulletDirection = bullet.Motion.Direction;
    context.BulletInfo = info.get();
    context.SourceObject = bullet.SourceObjectOrTower();
    context.SourceTower = bullet.Refs.SourceTower.Get();
    // The count is read at each step, so an effect added by an earlier one runs too, though the
    // statistics above count only those present at the start.
    for (std::int32_t i = 0; i < bullet.Effects.Count(); ++i)
        bullet.Effects.Item(i).OnEnd(bullet, context, *this);
}

bool BulletWorld::BeginTick(float deltaTime) {
    // A negative step counts as a pause: -0.02 becomes 0.
    currentTickDeltaTime_ = std::max(0.0f, deltaTime);
    // Called for its side effect: it starts the numbers afresh when the frame has changed, even if
    // there is no bullet to move.
    CurrentStatistics();
    // Hits are resolved only if CompleteCollisionQuery is called after this, so events left from
    // an earlier tick aren't played again.
    hasPendingCollisionResults_ = false;
    if (ActiveCount() == 0) return false;
    if (physicsQueries_) physicsQueries_->BeginBatch();
    if (currentTickDeltaTime_ <= 0) KeepFirstHitsForNextSweep();

    // The count is read anew: what is spawned meanwhile moves in this tick too.
    for (std::int32_t index = 0; index < runtimePool_->ActiveCount(); ++index) {
        BulletRuntime& bullet = runtimePool_->ActiveAt(index);
        // Area damage follows in the same step only if the motion system returns true. A failure
        // here is kept for FinishTick, and the bullet's picture is still synced below.
        Isolate([&] {
            if (motionSystem_->UpdateBullet(bullet, currentTickDeltaTime_) &&
                bullet.Identity.Kind == BulletKind::Area)
                areaDamageSystem_->TickAreaDamage(bullet, currentTickDeltaTime_);
        });
        visualSink_.SyncBullet(bullet);
    }
    // Bullets that ended while moving go before the processors and the sweep. A black hole that is
    // still fading stays, and so can make the result true.
    RecycleEnded();
    // Processors pass over direct bullets, so with 5 active and 5 of them direct the whole pass is
    // left out.
    if (ActiveCount() > runtimePool_->DirectActiveCount()) RunPreCollisionProcessors(currentTickDeltaTime_);
    return ActiveCount() > 0;
}

// What a derived bullet hits at its birth is dated one frame ahead, for the sweep that finds it again. While
// time stands still nothing is swept, so the date moves on.
void BulletWorld::KeepFirstHitsForNextSweep() {
    const std::int32_t frame = CurrentFrame();
    // For example, a bullet born in frame 10 carries the date 11. If no time passes in frame 11,
    // the date becomes 12 and still fits the next sweep.
    for (BulletRuntime* bullet : runtimePool_->ActiveBullets())
        if (bullet->Collision.LastHitFrame == frame) ++bullet->Collision.LastHitFrame;
}

void BulletWorld::RunPreCollisionProcessors(float deltaTime) {
    using Registry = BulletRuntimePreCollisionProcessorRegistry;
    // The number is fixed for the pass, so a processor registered during it first runs in the next
    // tick.
    const std::int32_t count = Registry::Count();
    for (std::int32_t place = 0; place < count; ++place) {
        IBulletRuntimePreCollisionProcessor* processor = Registry::Get(place);
        bool isWanted = false;
        // If the question itself throws, isWanted stays false and the processor is passed over for
        // this tick.
        if (processor) Isolate([&] { isWanted = processor->ShouldProcess(deltaTime); });
        if (!isWanted) continue;
        auto* modifier = dynamic_cast<IBulletRuntimePreCollisionModifier*>(processor);
        // Walking down from the end leaves out what this processor spawns, as new bullets are
        // appended. The next processor reads the count again and does meet them. RequestEnd only
        // marks, so it doesn't disturb the walk.
        for (std::int32_t index = ActiveCount(); index-- > 0;) {
            BulletRuntime& bullet = runtimePool_->ActiveAt(index);
            if (!bullet.IsFlying() || bullet.DirectHitReceiver) continue;
            Isolate([&] {
                if (modifier) {
                    modifier->Process(bullet);
                    visualSink_.SyncBullet(bullet);
                }
                // Asked again because Process may just have ended the bullet.
                if (bullet.IsFlying() && processor->ShouldRecycle(bullet)) RequestEnd(&bullet);
            });
        }
    }
}

void BulletWorld::CompleteCollisionQuery() {
    hasPendingCollisionResults_ = true;
    CurrentStatistics().queuedHits = static_cast<std::int32_t>(hitEvents_.size());
}

void BulletWorld::FinishTick() {
    // The flag is cleared as it is read, so a second call without a new query resolves nothing.
    if (std::exchange(hasPendingCollisionResults_, false)) {
        RunHitBatch([&] {
            // Each event is copied and the size is read anew, because resolving a hit could append
            // to the vector and move its storage. Appended events are resolved in this same loop.
            for (std::size_t i = 0; i < hitEvents_.size(); ++i)
                Isolate([&] { ResolveHit(BulletHitEvent(hitEvents_[i])); });
        });
    }
    RecycleEnded();
    visualSink_.Render();
    // Thrown only after recycling and rendering, and cleared in the same step, so the next tick
    // doesn't report it again.
    if (tickFailure_) std::rethrow_exception(std::exchange(tickFailure_, nullptr));
}

// The first failure of a tick is the tick's own. The others would be lost, so each text is logged once.
void BulletWorld::KeepFailure(std::exception_ptr failure) {
    if (!tickFailure_)
        tickFailure_ = std::move(failure);
    else
        GameLog::ErrorOnce(DescribeFailure(failure));
}

void BulletWorld::RecycleEnded() {
    // Backwards, because recycling takes a bullet out of the list and may put another in its
    // place; that one has then been looked at already.
    for (std::int32_t index = ActiveCount(); index-- > 0;) {
        const BulletRuntime& bullet = runtimePool_->ActiveAt(index);
        if (bullet.Motion.PendingEnd && !StaysAliveAfterEnd(bullet)) Isolate([&] { RecycleAt(index); });
    }
}

void BulletWorld::RecycleAt(std::int32_t index) {
    if (index < 0 || index >= ActiveCount()) return;
    BulletRuntime& bullet = runtimePool_->ActiveAt(index);
    // Kill count and receiver are read now, since the bullet must not be read once the pool has it
    // back.
    const std::int32_t killCount = bullet.Combat.KillCount;
    IBulletDirectHitReceiver* receiver = bullet.DirectHitReceiver;
    // Only a bullet recycled without an end, as in Dispose, reports here; the others did so in
    // MarkPendingEnd.
    if (receiver && !bullet.Motion.PendingEnd) receiver->OnEnded(bullet, BulletEndReason::ManualRecycle);
    if (areaTrackingSink_ && bullet.HasFlag(BulletFlags::TracksToxicAcidPool))
        areaTrackingSink_->UnregisterToxicAcidPool(bullet);
    visualSink_.RecycleBullet(bullet);
    // Uses the index the bullet carries, not the parameter, which was checked before the callbacks
    // above ran.
    runtimePool_->RecycleAt(bullet.Identity.RuntimeIndex);
    // The active count passed here no longer includes this bullet.
    if (!receiver) hitSink_->OnBulletRecycled(killCount, ActiveCount());
}

void BulletWorld::ResolveHit(const BulletHitEvent& hitEvent) {
    // Counted before the resolver decides, while RecordResolvedHit counts separately, so attempted
    // hits can exceed resolved ones.
    ++CurrentStatistics().attemptedHits;
    hitResolver_->ResolveHit(hitEvent);
}

void BulletWorld::OnBulletPenetrated(BulletRuntime& bullet, bool targetKilled) {
    // Matters only to a chasing bullet that flies on: after a kill it looks for a new target at
    // once, and if the target lives the chase is put off.
    if (!bullet.IsFlying() || !bullet.HasFlag(BulletFlags::ChaseTarget)) return;
    if (targetKilled)
        motionSystem_->RetargetImmediately(bullet);
    else
        BulletRuntimeMotionSystem::DelayChaseAfterPenetration(bullet.Motion);
}

void BulletWorld::BeginResolveHitsBatch() {
    if (targetResolver_) targetResolver_->BeginBatch();
    if (hitSink_) hitSink_->BeginBatch();
    // Raised only once both batches have begun. Batches may nest, and the depth tells how many are
    // open.
    ++resolveHitsDepth_;
}

void BulletWorld::EndResolveHitsBatch() {
    // Lowered first, so the depth is right even if closing a batch throws.
    --resolveHitsDepth_;
    CombatCleanupBatch cleanup;
    if (targetResolver_) cleanup.Run([&] { targetResolver_->EndBatch(); });
    if (hitSink_) cleanup.Run([&] { hitSink_->EndBatch(); });
    cleanup.ThrowIfFailed();
}

void BulletWorld::RecordResolvedHit(std::int32_t hitRuleCount, std::int32_t runtimeEffectCount,
                                    bool isFinalHit) {
    BulletFrameStatistics& statistics = CurrentStatistics();
    ++statistics.resolvedHits;
    statistics.hitRules += hitRuleCount;
    statistics.runtimeEffects += runtimeEffectCount;
    if (isFinalHit) ++statistics.finalHits;
}

BulletFrameStatistics& BulletWorld::CurrentStatistics() {
    // The first use in a new frame replaces the whole record: only the frame is given, and the
    // other numbers fall back to 0.
    if (const std::int32_t frame = CurrentFrame(); statistics_.frame != frame) statistics_ = {frame};
    return statistics_;
}

// Empties the info before it goes back, so the next renter finds no values or object references of
// an earlier bullet. The world must outlive its snapshots, because the pool is reached through
// this pointer.
void BulletWorld::SnapshotReturn::operator()(BulletInfo* info) const {
    *info = {};
    world->bulletInfoPool_.emplace_back(info);
}

BulletWorld::InfoSnapshot BulletWorld::RentBulletInfoSnapshot(const BulletRuntime& bullet) {
    // The pool grows only when it is empty, so snapshots rented at the same time are separate
    // objects. Ownership passes to the snapshot before the emptied slot is removed.
    if (bulletInfoPool_.empty()) bulletInfoPool_.push_back(std::make_unique<BulletInfo>());
    InfoSnapshot info(bulletInfoPool_.back().release(), {this});
    bulletInfoPool_.pop_back();
    FillBulletInfoSnapshot(bullet, *info);
    return info;
}

BulletInfo BulletWorld::BuildBulletInfoSnapshot(const BulletRuntime& bullet) {
    BulletInfo info;
    FillBulletInfoSnapshot(bullet, info);
    return info;
}

void BulletWorld::FillBulletInfoSnapshot(const BulletRuntime& bullet, BulletInfo& info) {
    info.standPoint = bullet.Refs.StandPoint;
    info.speed = bullet.Motion.Speed;
    info.damage = bullet.Combat.Damage;
    info.sourceID = bullet.Refs.SourceID;
    info.sourceObj = bullet.SourceObjectOrTower();
    info.CriHitRate = bullet.Combat.CritRate;
    info.CriHitDamage = bullet.Combat.CritMultiplier;
    info.damageType = bullet.Combat.DamageType;
    info.strenth = bullet.Combat.ImpulseStrength;
    info.PenetrationNum = bullet.Combat.PenetrationLimit;
    info.isChaseTarget = bullet.HasFlag(BulletFlags::ChaseTarget);
    // A multiplier that is zero or negative counts as unset and becomes 1, while 0.5 stays 0.5.
    info.lifeStealRecoveryMultiplier =
        ResolveLifeStealRecoveryMultiplier(bullet.Combat.LifeStealRecoveryMultiplier);
}

void BulletWorld::Prewarm(std::int32_t count) {
    runtimePool_->Prewarm(count);
}

void BulletWorld::PrepareReserve(std::int32_t minimumTotal, std::int32_t spareCount, std::int32_t budget) {
    runtimePool_->PrepareReserve(minimumTotal, spareCount, budget);
}

std::int32_t BulletWorld::ActiveCount() const {
    return runtimePool_->ActiveCount();
}

std::int32_t BulletWorld::PoolCount() const {
    return runtimePool_->PoolCount();
}

const std::vector<BulletRuntime*>& BulletWorld::ActiveBullets() const {
    return runtimePool_->ActiveBullets();
}

BulletRuntime* BulletWorld::ActiveBulletByInstanceId(std::int32_t instanceId) const {
    return runtimePool_->InstanceIdToBullet(instanceId);
}

bool BulletWorld::OverlapCircle(Vector2 center, float radius, LayerMask layerMask,
                                std::vector<Ref<LightCollider2D>>& results) {
    // Without physics the caller's list is left untouched, so it may still hold older results; go
    // by the return value.
    if (!physicsQueries_) return false;
    physicsQueries_->BeginBatch().OverlapCircle(center, radius, layerMask, results);
    return !results.empty();
}

Vector2 BulletWorld::RotateOffset(Vector2 offset, float degrees) {
    // Leaves the offset exactly as it is when there is nothing to turn, and spares the sine and
    // cosine. Otherwise (1, 0) turned by 90 degrees becomes about (0, 1).
    if (IsNearZero(offset) || ApproximatelyZero(degrees)) return offset;
    const float cosine = exact::Cos(degrees * kDegreesToRadians),
                sine = exact::Sin(degrees * kDegreesToRadians);
    return {offset.x * cosine - offset.y * sine, offset.x * sine + offset.y * cosine};
}

}  // namespace game
