/*
 * Joins the bullet world to the ability system, so that abilities can spawn projectiles, wait for
 * them and end them by handle. Spawn creates a bullet with this service as its runtime effect and
 * ties it to a slot. The bullet world then calls back: a hit becomes events, damage and effects
 * and completes the hit waiter, while an end frees the slot and completes the end waiter. A handle
 * is a slot index with a generation, and goes stale as soon as the slot is invalidated. Bullets
 * are matched by instance id and version.
 */
#include "combat/adapters/projectile_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/ability_system/damage/damage_records.h"
#include "combat/ability_system/events/gameplay_event.h"
#include "combat/ability_system/first_failure.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_combat_service.h"
#include "combat/session/gameplay_entity_map.h"
#include "engine/base/scope_exit.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_spawn_request.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/bullet_world_driver.h"

#include <limits>

namespace game {

REGISTER_TYPE(ProjectileCatalogEntry)
    .Field("ProjectileId", &ProjectileCatalogEntry::ProjectileId)
    .Field("Template", &ProjectileCatalogEntry::Template)
    .Field("StandPoint", &ProjectileCatalogEntry::StandPoint)
    .Field("BulletLayer", &ProjectileCatalogEntry::BulletLayer)
    .Field("SourceAssetId", &ProjectileCatalogEntry::SourceAssetId);
REGISTER_TYPE(ProjectileCatalogAsset).Field("entries", &ProjectileCatalogAsset::entries);

namespace {

constexpr const char* kStaleHandle = "ProjectileHandle 已失效。";

}  // namespace

// Replaces whatever the destination held. If an entry is refused, the entries before it stay in
// the destination, so a caller that catches the exception must not use it as a full catalog.
void ProjectileCatalogAsset::BuildRuntimeCatalog(Catalog& destination) const {
    destination.clear();
    for (std::size_t index = 0; index < entries.size(); ++index) {
        const ProjectileCatalogEntry& entry = entries[index];
        // Ids start at 1, so a request with id 0 finds nothing.
        if (entry.ProjectileId < 1 || !entry.Template || IsBlank(entry.SourceAssetId))
            ThrowInvalidOperation(Format("Projectile Catalog 第 {0} 项配置无效。", index));
        if (!destination.emplace(entry.ProjectileId, entry).second)
            ThrowInvalidOperation(Format("重复的 ProjectileId：{0}", entry.ProjectileId));
    }
}

ProjectileService::ProjectileService(GameplayAbilitySystemWorld& gasWorld, const GameplayEntityMap& entityMap,
                                     const ProjectileCatalogAsset& catalogAsset)
    : gasWorld_(gasWorld), entityMap_(entityMap) {
    catalogAsset.BuildRuntimeCatalog(projectileCatalog_);
}

DamageType ProjectileService::ResolveDamageType(std::int32_t damageTypeId) {
    return GameplayCombatService::ResolveDamageType(damageTypeId);
}

// ---- slots

ProjectileService::ProjectileSlot* ProjectileService::Find(ProjectileHandle projectile) {
    if (projectile.index < 0 || projectile.index >= std::ssize(slots_)) return nullptr;
    ProjectileSlot& slot = slots_[static_cast<std::size_t>(projectile.index)];
    return slot.Active && slot.Generation == projectile.generation ? &slot : nullptr;
}

// The way back from a bullet to its handle. The version must match too, because the same instance
// id can stand for a later use of the bullet; a mismatch gives a default handle.
ProjectileHandle ProjectileService::HandleOf(const BulletRuntime& bullet) const {
    const auto found = slotByBulletInstanceId_.find(bullet.Identity.InstanceId);
    if (found == slotByBulletInstanceId_.end()) return {};
    const ProjectileSlot& slot = slots_[static_cast<std::size_t>(found->second)];
    return slot.BulletVersion == bullet.Identity.Version ? ProjectileHandle(found->second, slot.Generation)
                                                         : ProjectileHandle();
}

ProjectileHandle ProjectileService::RentSlot() {
    // Grows by one slot only when none is free. The new index goes through the free list, so both
    // cases share the code below.
    if (freeSlots_.empty()) {
        freeSlots_.push_back(static_cast<std::int32_t>(slots_.size()));
        slots_.emplace_back();
    }
    const std::int32_t index = freeSlots_.back();
    freeSlots_.pop_back();
    ProjectileSlot& slot = slots_[static_cast<std::size_t>(index)];
    slot.Active = true;
    return {index, slot.Generation};
}

// The handle must be live, since the result of Find is used untested.
void ProjectileService::Invalidate(ProjectileHandle projectile) {
    ProjectileSlot& slot = *Find(projectile);
    slot.Active = false;
    slotByBulletInstanceId_.erase(slot.BulletInstanceId);
    // Raising the generation is what makes old handles stale. After slot 3 with generation 5 is
    // freed it has 6, so Find no longer accepts (3, 5). At the maximum it goes back to 1 instead
    // of overflowing.
    slot.Generation = slot.Generation == std::numeric_limits<std::int32_t>::max() ? 1 : slot.Generation + 1;
    (runtimeCallbackDepth_ > 0 ? deferredFreeSlots_ : freeSlots_).push_back(projectile.index);
}

// ---- for abilities

ProjectileHandle ProjectileService::Spawn(const GameplayProjectileSpawnRequest& request) {
    const auto found = projectileCatalog_.find(request.projectileId.value);
    // A refused spawn returns a default handle, as does one without a source object or a bullet;
    // nothing is thrown for these.
    if (disposed_ || found == projectileCatalog_.end() || !gasWorld_.Entities().IsValid(request.source))
        return {};
    SceneObject* source = entityMap_.TryGetObject(request.source);
    if (!source) return {};
    const ProjectileCatalogEntry& entry = found->second;
    // One info object serves all spawns and keeps its values between them, so a field that depends
    // on the request must be set here each time.
    spawnInfo_.standPoint = entry.StandPoint;
    spawnInfo_.speed = request.speed;
    spawnInfo_.damage = DamageIntMath::RoundToDamageInt(request.baseDamage);
    spawnInfo_.sourceID = entry.SourceAssetId;
    spawnInfo_.sourceObj = source;
    spawnInfo_.CriHitRate = request.criticalChance;
    // A multiplier of zero or less becomes 1, so a critical hit does not wipe out the damage.
    spawnInfo_.CriHitDamage = request.criticalMultiplier > 0 ? request.criticalMultiplier : 1;
    spawnInfo_.damageType = ResolveDamageType(request.damageTypeId);
    spawnInfo_.PenetrationNum = request.penetration;
    spawnInfo_.isChaseTarget = request.target.IsValid();
    // The service must be owned by a shared pointer, or this throws.
    const BulletEffectPtr self = shared_from_this();
    BulletRuntime* bullet = BulletWorldDriver::Spawn({.Template = entry.Template.Get(),
                                                      .Info = &spawnInfo_,
                                                      .RuntimeEffects = {&self, 1},
                                                      .SourceTower = entityMap_.TryGetTower(request.source),
                                                      .SourceObject = source,
                                                      .TargetObject = entityMap_.TryGetObject(request.target),
                                                      .SpawnPosition = request.position,
                                                      .Direction = request.direction,
                                                      .BulletLayer = entry.BulletLayer,
                                                      .RootScale = Vector3::One(),
                                                      .CountsAsDirectWeaponHit = true});
    if (!bullet) return {};

    // Rented only once the bullet exists, so a failed spawn uses up no slot.
    const ProjectileHandle projectile = RentSlot();
    ProjectileSlot& slot = *Find(projectile);
    slot.Bullet = bullet;
    slot.BulletInstanceId = bullet->Identity.InstanceId;
    slot.BulletVersion = bullet->Identity.Version;
    slot.Source = request.source;
    slot.SourceId = InternedText(entry.SourceAssetId);
    // Decided at spawn and kept, so that a hit can still be classed after the source is gone.
    slot.IsFromEnemy = entityMap_.TryGetEnemy(request.source) != nullptr;
    // Copied because the hit comes long after the request.
    slot.HitEffects.assign(request.hitEffects.Used().begin(), request.hitEffects.Used().end());
    // Must be entered before the event goes out, so that a listener that ends the projectile gets
    // through to OnEnd. In that case the handle returned below is already stale.
    slotByBulletInstanceId_[slot.BulletInstanceId] = projectile.index;
    gasWorld_.SendEvent(request.source, {.type = GameplayEventType::ProjectileSpawned,
                                         .source = request.source,
                                         .target = request.target,
                                         .projectile = projectile});
    return projectile;
}

Task<GameplayProjectileHit> ProjectileService::WaitHitAsync(ProjectileHandle projectile,
                                                            CancellationToken token) {
    token.ThrowIfCancelled();
    // A wait on a projectile that has already ended throws at once, as no callback would come to
    // finish it.
    if (!Find(projectile)) ThrowInvalidOperation(kStaleHandle);
    if (hitWaiters_.Has(projectile)) ThrowInvalidOperation("同一子弹只允许一个命中等待者。");
    // Ends in one of three ways: a committed hit completes it, while the projectile's end or
    // Dispose cancels it.
    co_return co_await hitWaiters_.Add(projectile, token);
}

Task<> ProjectileService::WaitEndAsync(ProjectileHandle projectile, CancellationToken token) {
    token.ThrowIfCancelled();
    if (!Find(projectile)) ThrowInvalidOperation(kStaleHandle);
    if (endWaiters_.Has(projectile)) ThrowInvalidOperation("同一子弹只允许一个结束等待者。");
    // Completed by OnEnd for whatever reason the bullet ended; only Dispose or the token cancels
    // it.
    co_await endWaiters_.Add(projectile, token);
}

bool ProjectileService::End(ProjectileHandle projectile) {
    // Only asks the bullet world for the end; the slot is freed in OnEnd. The version guards
    // against ending a later shot that reuses the same bullet object.
    const ProjectileSlot* slot = Find(projectile);
    return slot && slot->Bullet && slot->Bullet->Identity.Version == slot->BulletVersion &&
           BulletWorldDriver::RequestEnd(slot->Bullet.Get());
}

void ProjectileService::Dispose() {
    // Set before anything else, so a Spawn from a callback during the shutdown is refused.
    if (std::exchange(disposed_, true)) return;
    // The bullet world reports an end at once, which would complete the waits in place of cancelling them.
    slotByBulletInstanceId_.clear();
    for (std::size_t index = 0; index < slots_.size(); ++index) {
        // Built from the slot's present generation, so it is live exactly if the slot is active.
        // For a free slot both steps below do nothing.
        const ProjectileHandle projectile(static_cast<std::int32_t>(index), slots_[index].Generation);
        End(projectile);
        // OnEnd cannot find the slot through the cleared map, so it is invalidated here.
        if (Find(projectile)) Invalidate(projectile);
    }
    hitWaiters_.CancelAll();
    endWaiters_.CancelAll();
}

// ---- for the bullet world

bool ProjectileService::ResolveValidatedHit(BulletRuntime& bullet, const BulletHitContext& hit,
                                            BulletWorld&) {
    // False means that the hit did not count: the bullet has no live slot, the object hit is no
    // entity, or the damage was not committed. Listeners run inside several of the calls below and
    // may end the projectile, hence the repeated checks.
    const ProjectileHandle projectile = HandleOf(bullet);
    const ProjectileSlot* slot = Find(projectile);
    const EntityHandle target = slot ? entityMap_.GetEntity(hit.TargetObject) : EntityHandle();
    if (!target.IsValid()) return false;
    // While the depth is above 0, freed slots wait in the deferred list. So a projectile spawned
    // by a listener cannot take over the slot that this method still reads.
    ++runtimeCallbackDepth_;
    const ScopeExit leave([this] {
        // A nested hit brings the depth from 2 to 1 and leaves the list alone; the outermost
        // brings it to 0 and releases the slots.
        if (--runtimeCallbackDepth_ > 0) return;
        freeSlots_.insert(freeSlots_.end(), deferredFreeSlots_.begin(), deferredFreeSlots_.end());
        deferredFreeSlots_.clear();
    });
    // A bullet may be marked to end while its slot is still live, so both are checked.
    const auto hasEnded = [&] { return !Find(projectile) || bullet.Motion.PendingEnd; };

    const GameplayEvent validated{.type = GameplayEventType::HitValidated,
                                  .source = slot->Source,
                                  .target = target,
                                  .projectile = projectile};
    gasWorld_.SendEvent(slot->Source, validated);
    // Source and target may be the same entity, which then gets the event once.
    if (!hasEnded() && target != slot->Source) gasWorld_.SendEvent(target, validated);
    // The hit was handled though no damage followed, so the answer is true.
    if (hasEnded()) return true;

    // The bullet's values are read after the events, so changes made by listeners count. A bullet
    // that applies no damage still submits a hit with base 0, so effects and waiters can follow.
    const GameplayDamageResult result = gasWorld_.SubmitDamage(
        {.source = slot->Source,
         .target = target,
         .projectile = projectile,
         .baseDamage = bullet.Combat.NoDamageApply ? 0 : static_cast<float>(bullet.Combat.Damage),
         .criticalChance = bullet.Combat.CritRate,
         .criticalMultiplier = bullet.Combat.CritMultiplier,
         .damageTypeId = static_cast<std::int32_t>(bullet.Combat.DamageType),
         .sourceId = slot->SourceId,
         .sourceType =
             slot->IsFromEnemy ? GameplayDamageSourceType::EnemyAttack : GameplayDamageSourceType::Projectile,
         .direction = hit.BulletDirection,
         .hitPosition = hit.HitPosition});
    if (!result.committed) return false;
    if (result.killed) ++bullet.Combat.KillCount;
    // The damage may have ended the projectile or removed the target, so both are checked again.
    if (!hasEnded() && !slot->HitEffects.empty() && gasWorld_.Entities().IsValid(target))
        gasWorld_.ApplyEffects(target, slot->HitEffects, static_cast<std::int32_t>(slot->HitEffects.size()));
    // Comes last, so the waiting ability resumes after damage and effects are applied. If the
    // projectile has ended, its waiter is not completed with this hit.
    if (!hasEnded())
        hitWaiters_.Complete(projectile, GameplayProjectileHit{projectile, target, hit.HitPosition.XY()});
    return true;
}

void ProjectileService::OnEnd(BulletRuntime& bullet, const BulletEndContext& end, BulletWorld&) {
    const ProjectileHandle projectile = HandleOf(bullet);
    const ProjectileSlot* slot = Find(projectile);
    // Bullets without a live slot are ignored, which includes those that Dispose ends after
    // clearing the map.
    if (!slot) return;
    // Takes what it needs from the slot before the slot is given up.
    const GameplayEvent ended{.type = GameplayEventType::ProjectileEnded,
                              .source = slot->Source,
                              .target = slot->Source,
                              .projectile = projectile,
                              .intValue = static_cast<std::int32_t>(end.Reason)};
    // Done before the event, so listeners already find the handle stale and cannot start a new
    // wait on it.
    Invalidate(projectile);
    // A listener's exception is held back until both waiters are released, then thrown; otherwise
    // the waiting abilities would hang.
    FirstFailure failure;
    failure.Run([&] { gasWorld_.SendEvent(ended.source, ended); });
    // No hit can come any more, so this wait is cancelled, whereas the wait for the end has got
    // what it asked for.
    hitWaiters_.Cancel(projectile);
    endWaiters_.Complete(projectile);
    failure.ThrowIfAny();
}

}  // namespace game
