// The world's calls about abilities, damage, events, cues, tags and projectiles.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/damage/combat_pipeline.h"
#include "combat/ability_system/diagnostics/rejection_history.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

namespace game {

// --- Abilities ---

AbilityActivationResult GameplayAbilitySystemWorld::ActivateAbility(
    EntityHandle owner, AbilityHandle ability, const GameplayAbilityTargetData& targetData) {
    AbilitySystemComponent* component = TryGet(owner);
    // Without a component nobody else can note the refusal, so the world records it here before
    // answering.
    if (!component) {
        const AbilityActivationResult result{AbilityActivationStatus::OwnerInactive};
        rejections_->RecordAbility(clock_->Time(), owner, ability, result);
        return result;
    }
    // Activation is never queued, even while the world is busy, so the caller gets the real
    // result. What the ability asks of the world through queueing calls meanwhile waits, because
    // the operation is open.
    return RunOperation([&] { return component->ActivateAbilityInternal(ability, targetData); });
}

bool GameplayAbilitySystemWorld::RemoveAbility(EntityHandle owner, AbilityHandle ability) {
    AbilitySystemComponent* component = TryGet(owner);
    // A missing owner gives false without opening an operation, so such a call can't set off a
    // flush.
    return component && RunOperation([&] { return component->RemoveAbilityInternal(ability); });
}

bool GameplayAbilitySystemWorld::CancelAbilityExecution(EntityHandle owner, AbilityExecutionHandle execution,
                                                        AbilityEndReason reason) {
    AbilitySystemComponent* component = TryGet(owner);
    return component && RunOperation([&] { return component->CancelExecutionInternal(execution, reason); });
}

// Takes the component itself instead of a handle, so ending a run needs no lookup in the registry.
void GameplayAbilitySystemWorld::CompleteAbilityExecution(AbilitySystemComponent* component,
                                                          AbilityExecutionHandle execution,
                                                          AbilityEndReason reason) {
    if (!component) return;
    // On a disposed world the run ends without an operation, whose end could work through the
    // queue.
    if (disposed_) return component->EndExecutionInternal(execution, reason);
    RunOperation([&] { component->EndExecutionInternal(execution, reason); });
}

// --- Damage and healing ---

GameplayDamageRequest GameplayAbilitySystemWorld::PrepareDamageCause(GameplayDamageRequest request) {
    // Zero means that no id was given yet; a request that has one keeps all three ids. Example:
    // with lastDamageCause_ at 4 and no active hit, a request gets cause 5, parent 0 and root 5. A
    // hit submitted while that one is active gets cause 6, parent 5, root 5, and one caused by hit
    // 6 gets 7, 6, 5. The root thus stays the same along the whole chain.
    if (request.causeId != 0) return request;
    lastDamageCause_ = engine::AddChecked(lastDamageCause_, 1);
    request.causeId = lastDamageCause_;
    request.parentCauseId = activeDamage.cause;
    request.rootCauseId = activeDamage.root != 0 ? activeDamage.root : request.causeId;
    latestDamageRoot_ = request.rootCauseId;
    return request;
}

GameplayDamageResult GameplayAbilitySystemWorld::SubmitDamage(const GameplayDamageRequest& request) {
    if (CommandsAreDeferred()) {
        // The ids are given now, while activeDamage still names the hit that caused this one; by
        // the time the queue runs it may name another or none. The empty result returned says
        // nothing about the damage.
        commandBuffer_.Enqueue(commands::Damage{PrepareDamageCause(request)});
        return {};
    }
    return RunOperation([&] { return combat_->SubmitDamage(request); });
}

GameplayHealingResult GameplayAbilitySystemWorld::SubmitHealing(EntityHandle source, EntityHandle target,
                                                                float amount) {
    if (CommandsAreDeferred()) {
        // Healing carries no cause ids, so the three arguments are all that the queue needs.
        commandBuffer_.Enqueue(commands::Healing{source, target, amount});
        return {};
    }
    return RunOperation([&] { return combat_->SubmitHealing(source, target, amount); });
}

// --- Events ---

void GameplayAbilitySystemWorld::DispatchTo(EntityHandle target, GameplayEvent& event) {
    // An event for a unit that can't be found is dropped silently.
    if (AbilitySystemComponent* component = TryGet(target)) component->Events().Dispatch(event);
}

void GameplayAbilitySystemWorld::SendEvent(EntityHandle target, const GameplayEvent& event) {
    if (CommandsAreDeferred()) return EnqueueEvent(target, event);
    RunOperation([&] {
        // Listeners may change the event they get, so they work on a copy and the caller's stays
        // as it was.
        GameplayEvent copy = event;
        DispatchTo(target, copy);
    });
}

// Runs at once even while the world is busy: the caller reads the listeners' changes from its own
// event after the call, which a queued copy could not give.
void GameplayAbilitySystemWorld::DispatchMutableEvent(EntityHandle target, GameplayEvent& event) {
    ThrowIfDisposed();
    RunOperation([&] { DispatchTo(target, event); });
}

// Queues even at a safe point and starts no flush itself, so the event waits for the next time the
// queue is worked through.
void GameplayAbilitySystemWorld::EnqueueEvent(EntityHandle target, const GameplayEvent& event) {
    commandBuffer_.Enqueue(commands::Event{target, event});
}

void GameplayAbilitySystemWorld::DispatchCombatEvent(GameplayEvent& event) {
    // Both handles are read before the first dispatch, because the source's listeners may change
    // the event, its target included.
    const EntityHandle source = event.source;
    const EntityHandle target = event.target;
    DispatchTo(source, event);
    // A unit that hits itself sees the event once.
    if (target != source) DispatchTo(target, event);
}

void GameplayAbilitySystemWorld::DispatchCombatNotification(const GameplayEvent& event) {
    // Holds back a failure on the source's side until the target has been told as well. Only then
    // does it reach the caller.
    FirstFailure failure;
    const auto tell = [&](EntityHandle side) {
        GameplayEvent copy = event;
        DispatchTo(side, copy);
    };
    failure.Run([&] { tell(event.source); });
    if (event.target != event.source) failure.Run([&] { tell(event.target); });
    failure.ThrowIfAny();
}

// --- Cues and projectiles ---

void GameplayAbilitySystemWorld::ExecuteCue(EntityHandle target, const GameplayCueRequest& request) {
    if (CommandsAreDeferred()) return EnqueueCue(target, request);
    RunOperation([&] { ExecuteCueImmediate(target, request); });
}

// Like EnqueueEvent, this queues whatever the state of the world; ExecuteCue is the call that
// chooses.
void GameplayAbilitySystemWorld::EnqueueCue(EntityHandle target, const GameplayCueRequest& request) {
    commandBuffer_.Enqueue(commands::Cue{target, request});
}

void GameplayAbilitySystemWorld::ExecuteCueImmediate(EntityHandle target, const GameplayCueRequest& request) {
    if (AbilitySystemComponent* component = TryGet(target)) component->Cues().Execute(request);
}

void GameplayAbilitySystemWorld::RequestProjectileSpawn(const GameplayProjectileSpawnRequest& request) {
    if (CommandsAreDeferred()) return commandBuffer_.EnqueueProjectile(request);
    RunOperation([&] { SpawnProjectileImmediate(request); });
}

void GameplayAbilitySystemWorld::SpawnProjectileImmediate(const GameplayProjectileSpawnRequest& request) {
    const auto projectiles = services_->projectiles;
    // A missing service is an error, not a silent skip. For a queued request it shows up when the
    // queue is worked through, not in the call that asked for the projectile.
    if (!projectiles) engine::ThrowInvalidOperation("当前 GAS World 未配置 IProjectileService。");
    projectiles->Spawn(request);
}

// --- Tags ---

void GameplayAbilitySystemWorld::AddLooseTag(AbilitySystemComponent& component, GameplayTagId tag) {
    // Tags change inside the call even while the world is busy. The operation holds back the queue
    // until the change is complete, and a component that is out of play is left alone.
    RunOperation([&] {
        if (component.IsOperational()) component.AddLooseTagInternal(tag);
    });
}

bool GameplayAbilitySystemWorld::RemoveLooseTag(AbilitySystemComponent& component, GameplayTagId tag) {
    // False means either that the component is out of play or that it reported no removal.
    return RunOperation([&] { return component.IsOperational() && component.RemoveLooseTagInternal(tag); });
}

}  // namespace game
