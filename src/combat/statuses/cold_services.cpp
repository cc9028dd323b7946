/*
 * Freezes enemies, weakens or lengthens that freeze, remembers which towers' fog waits for an
 * enemy's death and tells the enemy's view when a freeze cue arrives. A new freeze goes through
 * FrozenEffectService, which has FreezingService settle the duration and then applies an effect to
 * the enemy's ability system; a refresh skips the first step. Cold resistance is a pair of effects
 * that are applied and taken back together. Applying or removing an effect and raising an event
 * can lead back into these services, so they check their state again afterwards and take entries
 * out of their lists before acting on them.
 */
#include <algorithm>

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/definition_catalogs.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/cold_resistance_service.h"
#include "combat/statuses/freezing_service.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/frozen_fog_runtime_service.h"
#include "combat/statuses/gameplay_cue_service.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "engine/base/cleanup_batch.h"
#include "engine/scene/world.h"
#include "field/bullets/projectile_hit_rule.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/entities/tower_base.h"
#include "meta/achievement_events.h"

namespace game {
namespace {

// Also used for a half-filled handle, so an effect that was never applied is skipped. The owner is
// tested anew before each removal, since the first may shut it down or change its entity. The
// batch lets the second removal run even if the first one fails, and reports the failure at the
// end.
void RemoveEffects(const ColdResistanceHandle& handle) {
    CombatCleanupBatch batch;
    for (const EffectHandle effect : {handle.SlowReduction, handle.FrozenDurationReduction})
        if (effect.IsValid() && handle.Owner->IsOperational() && handle.Owner->Owner() == handle.Entity)
            batch.Run(
                [&] { handle.Owner->RemoveEffect(effect, GameplayEffectRemovalReason::SourceRemoved); });
    batch.ThrowIfFailed();
}

}  // namespace

// ---- FreezingService

FreezingService::FreezingService(std::function<float(EnemyBase*)> coldDurationScale,
                                 std::function<float()> frozenExtension)
    : coldDurationScale_(std::move(coldDurationScale)), frozenExtension_(std::move(frozenExtension)) {}

void FreezingService::Dispose() {
    disposed_ = true;
    EnemyFrozen.Clear();
    EnemyFrozenBySource.Clear();
}

// A negative duration passes through unchanged, with neither resistance nor extension. Otherwise
// the extension is added after the scaling: 2 at a scale of 0.5 with an extension of 1 gives 2. A
// fully resisted freeze stays 0, so the extension alone cannot freeze anybody.
float FreezingService::ResolveIncomingFrozenDuration(EnemyBase* target, float duration) const {
    if (disposed_) ThrowDisposed("FreezingService");
    if (duration < 0) return duration;
    const float resisted = coldDurationScale_(target) * duration;
    return ApproximatelyZero(resisted) ? 0 : resisted + frozenExtension_();
}

void FreezingService::NotifyEnemyFrozen(EnemyBase* enemy, SceneObject* source,
                                        bool fromWaterPuddlePropagation) {
    // The flag is read before each event, as a listener of the first may dispose the service.
    if (!disposed_) EnemyFrozen.Raise(enemy, fromWaterPuddlePropagation);
    if (!disposed_) EnemyFrozenBySource.Raise(enemy, source);
    if (disposed_ || !AchievementEvents::OnBatchFreeze.HasListeners()) return;
    const std::int32_t frame = engine::World::Current().Clock().Frame();
    // A batch is the enemies frozen by one source in one frame. A change of either starts again,
    // even if the earlier source comes back within the same frame.
    if (frame != batchFrame_ || source != batchSource_) batch_.clear();
    batchFrame_ = frame;
    batchSource_ = source;
    batch_.insert(enemy);
    // Raised for each enemy with the size so far, so three enemies frozen together report 1, 2 and
    // 3.
    AchievementEvents::TriggerBatchFreeze(static_cast<std::int32_t>(batch_.size()));
}

// ---- FrozenEffectService

FrozenEffectService::FrozenEffectService(const StatusSession& session,
                                         std::shared_ptr<const FrozenStatusContent> content,
                                         const GameplayStatusHostService& statusHost)
    : session_(session), content_(std::move(content)), statusHost_(statusHost) {}

// The result tells whether the request was dealt with, and applied whether the enemy was really
// frozen. Only here are resistance and extension worked in.
bool FrozenEffectService::TryApply(EnemyBase* target, TowerBase* sourceTower, SceneObject* sourceObject,
                                   float duration, float massFactor, bool accumulateDuration, bool& applied,
                                   GameplayEffectSpecFlags flags) {
    applied = false;
    if (disposed_ || !target || !session_.isActive()) return false;
    const float resolved = session_.services.Freezing()->ResolveIncomingFrozenDuration(target, duration);
    return TryApplyResolved(target, sourceTower, sourceObject, resolved, massFactor, accumulateDuration,
                            applied, flags);
}

bool FrozenEffectService::TryApplyResolved(EnemyBase* target, TowerBase* sourceTower,
                                           SceneObject* sourceObject, float duration, float massFactor,
                                           bool accumulateDuration, bool& applied,
                                           GameplayEffectSpecFlags flags) {
    applied = false;
    if (disposed_ || !target) return false;
    // A freeze that was resisted down to nothing is dealt with, so this is true with applied left
    // false. The same holds below for an enemy that gets no system.
    if (ApproximatelyZero(duration)) return true;
    AbilitySystemComponent* system = session_.EnsureEnemy(target);
    // Tested again because creating the system may have disposed this service.
    if (disposed_) return false;
    if (!system) return true;

    const EntityHandle entity = system->Owner();
    const GameplaySource source =
        session_.services.StatusRuntime()->ResolveStatusSource(sourceTower, sourceObject);
    const EffectApplyResult result =
        system->ApplyEffect(content_->CreateSpec(source, duration, massFactor, accumulateDuration, flags));
    // Success of the effect is not enough: the enemy must still be the same entity once the
    // application has returned.
    applied = result.Succeeded() && !disposed_ && session_.IsCurrent(&target->Object(), entity);
    return true;
}

bool FrozenEffectService::TryRefresh(EnemyBase* target, TowerBase* sourceTower, SceneObject* sourceObject,
                                     float duration, float massFactor, bool& applied) {
    // Takes the duration as already settled, so resistance and extension are not counted a second
    // time, and does not let it accumulate.
    return TryApplyResolved(target, sourceTower, sourceObject, duration, massFactor, false, applied);
}

bool FrozenEffectService::TryGetSnapshot(const EnemyBase* target, FrozenStatusSnapshot& snapshot) const {
    // Cleared first, so that a caller who ignores the result sees no values from an earlier call.
    snapshot = {};
    EffectHandle effect;
    return !disposed_ && target &&
           statusHost_.TryGetFrozen(session_.entityMap.GetRegisteredEntity(&target->Object()), effect,
                                    snapshot);
}

// ---- ColdResistanceService

bool ColdResistanceHandle::IsValid() const {
    // Asks about the present state, so a handle that was good turns invalid when its component
    // shuts down or passes to another entity. Both effects are required.
    return Owner && Owner->IsOperational() && Owner->Owner() == Entity && SlowReduction.IsValid() &&
           FrozenDurationReduction.IsValid();
}

ColdResistanceService::ColdResistanceService(const StatusSession& session,
                                             std::shared_ptr<const ColdResistanceStatusContent> definitions)
    : session_(session), definitions_(std::move(definitions)) {}

void ColdResistanceService::Dispose() {
    disposed_ = true;
    CombatCleanupBatch batch;
    // The list is emptied before the first removal. A Remove called from inside then finds
    // nothing, and the loop runs over a vector nobody else can change. One failure does not keep
    // the other handles from being cleaned up.
    for (const ColdResistanceHandle& handle : std::exchange(contributions_, {}))
        batch.Run([&] { RemoveEffects(handle); });
    batch.ThrowIfFailed();
}

// Either both effects are applied and recorded, or what was applied is taken back and the handle
// returned is empty.
ColdResistanceHandle ColdResistanceService::Apply(EnemyBase* enemy, float slowReduction,
                                                  float frozenDurationReduction) {
    AbilitySystemComponent* owner = enemy && !disposed_ ? session_.Ensure(&enemy->Object()) : nullptr;
    if (!owner) return {};
    ColdResistanceHandle handle{owner->shared_from_this(), owner->Owner()};
    const GameplaySource source = session_.SourceOf(handle.Entity);
    // Checked before each effect and once more after the last, because an application may dispose
    // the service or replace the enemy's entity.
    const auto isCurrent = [&] { return !disposed_ && session_.IsCurrent(&enemy->Object(), handle.Entity); };
    const auto apply = [&](const GameplayEffectSpec& spec, EffectHandle& effect) {
        if (!isCurrent()) return false;
        const EffectApplyResult result = owner->ApplyEffect(spec);
        // Stored before success is judged, so that the cleanup below can find it.
        effect = result.handle;
        return result.Succeeded();
    };

    CombatCleanupBatch failures;
    bool succeeded = false;
    // Run in the batch so that an exception from the first or second effect still reaches the
    // cleanup. Reductions are clamped on the way: 1.4 is applied as 1.
    failures.Run([&] {
        succeeded =
            apply(definitions_->CreateSlowReductionSpec(source, Clamp01(slowReduction)),
                  handle.SlowReduction) &&
            apply(definitions_->CreateFrozenDurationReductionSpec(source, Clamp01(frozenDurationReduction)),
                  handle.FrozenDurationReduction) &&
            isCurrent();
    });
    if (succeeded) return contributions_.emplace_back(handle);
    // Dispose cannot do this, since the handle has not been added to contributions_ yet. An
    // exception caught above is passed on only after the effects are off.
    failures.Run([&] { RemoveEffects(handle); });
    failures.ThrowIfFailed();
    return {};
}

// Looks the handle up by value, so a second call with it does nothing. The entry is erased before
// its effects go, since removing them may change the list.
void ColdResistanceService::Remove(const ColdResistanceHandle& handle) {
    const auto found = std::ranges::find(contributions_, handle);
    if (found == contributions_.end()) return;
    const ColdResistanceHandle taken = std::move(*found);
    contributions_.erase(found);
    RemoveEffects(taken);
}

// Without a system nothing shortens the freeze, hence 1.
float ColdResistanceService::GetFrozenDurationScale(const EnemyBase* enemy) const {
    const AbilitySystemComponent* owner = disposed_ ? nullptr : session_.Find(enemy);
    return owner ? definitions_->GetFrozenDurationScale(*owner) : 1;
}

// ---- FrozenFogRuntimeService

void FrozenFogRuntimeService::Dispose() {
    disposed_ = true;
    killTargets_.clear();
}

bool FrozenFogRuntimeService::IsActive() const {
    return !disposed_ && session_.isActive();
}

void FrozenFogRuntimeService::Register(EnemyBase* enemy, const ProjectileHitRuleSpec& rule) {
    if (!IsActive() || !enemy || !rule.SourceTower) return;
    auto& watchers = killTargets_[enemy->Object().InstanceId()];
    // One watcher for each tower on an enemy. A further hit by the same tower keeps the radius,
    // duration and damage of the first.
    if (std::ranges::any_of(watchers,
                            [&](const auto& known) { return known.SourceTower == rule.SourceTower; }))
        return;
    watchers.push_back(
        {&rule.SourceTower->Object(), rule.SourceTower, rule.Radius, rule.Duration, rule.Damage});
}

void FrozenFogRuntimeService::ConsumeForKill(const EnemyBase* enemy, const SceneObject* killingSourceObject,
                                             FunctionRef<void(const FrozenFogKillWatcher&)> spawn) {
    if (!IsActive() || !enemy) return;
    // Takes the whole entry out before spawning, so the enemy's death is used up once, and spawn
    // may register or release others without disturbing the loop.
    const auto registration = killTargets_.extract(enemy->Object().InstanceId());
    if (!registration) return;
    const bool isKillerKnown = killingSourceObject && !killingSourceObject->IsDestroyed();
    // If tower A and tower B both wait and A kills, only A's fog spawns and B's is dropped with
    // the entry. Both spawn if the killer is unknown or already destroyed. A watcher whose own
    // source is gone spawns whoever killed.
    for (const FrozenFogKillWatcher& watcher : registration.mapped())
        if (!isKillerKnown || !watcher.SourceObject || watcher.SourceObject.Get() == killingSourceObject)
            spawn(watcher);
}

// The id may be that of an enemy or of a source, so it is removed in both roles. Enemies left
// without watchers lose their entry, and the iterator that erase returns keeps the loop valid.
void FrozenFogRuntimeService::ReleaseEntity(std::int32_t objectId) {
    killTargets_.erase(objectId);
    for (auto target = killTargets_.begin(); target != killTargets_.end();) {
        std::erase_if(target->second,
                      [&](const auto& watcher) { return watcher.SourceObject.Id() == objectId; });
        target = target->second.empty() ? killTargets_.erase(target) : std::next(target);
    }
}

// Counts watchers, not enemies: two enemies with 2 and 1 give 3.
std::int32_t FrozenFogRuntimeService::PendingWatcherCount() const {
    std::size_t count = 0;
    for (const auto& target : killTargets_) count += target.second.size();
    return static_cast<std::int32_t>(count);
}

// ---- GameplayCueService

GameplayCueService::GameplayCueService(const GameplayCueCatalog& cues)
    : frozenAdded_(cues.Resolve("Cue.Frozen.Added")) {}

// Only the cue for an added freeze has an effect. It is ignored as long as there is no entity map,
// and for a target without an enemy or a view.
void GameplayCueService::Execute(const GameplayCueRequest& request) {
    if (request.cueId != frozenAdded_ || !entityMap_) return;
    const EnemyBase* enemy = entityMap_->TryGetEnemy(request.target);
    if (enemy && enemy->ViewController()) enemy->ViewController()->HandleFrozenStatusApplied();
}

std::int32_t GameplayCueService::Start(const GameplayCueRequest& request) {
    // Handles are indexes into activeCues_, and the one freed last is used first. With 0 and 1
    // live, stopping 0 makes the next start return 0 again and the one after it 2.
    if (freeHandles_.empty()) {
        freeHandles_.push_back(static_cast<std::int32_t>(activeCues_.size()));
        activeCues_.emplace_back();
    }
    const std::int32_t handle = freeHandles_.back();
    freeHandles_.pop_back();
    // The slot is taken and filled before the cue is executed, so the handle is already live by
    // then.
    activeCues_[static_cast<std::size_t>(handle)] = request;
    Execute(request);
    return handle;
}

// Replaces the stored request without executing it. As numbers are reused, a caller must forget
// its handle after Stop, or it would reach another cue.
void GameplayCueService::Update(std::int32_t serviceHandle, const GameplayCueRequest& request) {
    if (IsLive(serviceHandle)) activeCues_[static_cast<std::size_t>(serviceHandle)] = request;
}

void GameplayCueService::Stop(std::int32_t serviceHandle, const GameplayCueRequest&) {
    // Keeps a second Stop from putting the same handle on the free list twice, which would give
    // one slot to two cues.
    if (!IsLive(serviceHandle)) return;
    activeCues_[static_cast<std::size_t>(serviceHandle)].reset();
    freeHandles_.push_back(serviceHandle);
}

bool GameplayCueService::IsLive(std::int32_t handle) const {
    return handle >= 0 && handle < std::ssize(activeCues_) && activeCues_[static_cast<std::size_t>(handle)];
}

}  // namespace game
