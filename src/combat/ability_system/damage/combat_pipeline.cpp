/*
 * Takes a hit from request to result, with the combat service doing the arithmetic. SubmitDamage
 * settles the cause ids and marks the hit as the active one, then Process runs the stages inside
 * one world operation. AskListeners folds the listeners' changes into the service's calculation,
 * and Announce reports what was committed. Once a calculation exists, each way out must hand it
 * back to the service through CommitDamage or CancelDamage.
 */
#include "combat/ability_system/damage/combat_pipeline.h"

#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {
namespace {

// Copies what all events of a hit have in common. `value` differs by stage: base damage,
// calculated damage, applied damage, or 0 for a rejection.
GameplayEvent BuildEvent(GameplayEventType type, const GameplayDamageRequest& request, float value) {
    GameplayEvent event;
    event.type = type;
    event.source = request.source;
    event.target = request.target;
    event.ability = request.ability;
    event.effect = request.effect;
    event.projectile = request.projectile;
    event.value = value;
    event.intValue = request.payloadToken;
    event.flags = request.flags;
    event.causeId = request.causeId;
    event.parentCauseId = request.parentCauseId;
    event.rootCauseId = request.rootCauseId;
    event.damageTypeId = request.damageTypeId;
    event.damageSourceType = static_cast<std::int32_t>(request.sourceType);
    event.contentId = request.sourceId;
    return event;
}

// Only adds the flag. When `isSet` is false, a flag that came with the request stays.
void SetFlag(GameplayEvent& event, GameplayEventFlags flag, bool isSet) {
    if (isSet) event.flags |= flag;
}

}  // namespace

IGameplayCombatService& GameplayCombatPipeline::RequireService() const {
    if (IGameplayCombatService* service = world_.Services().combat.get()) return *service;
    engine::ThrowInvalidOperation("当前 GAS World 未配置 IGameplayCombatService。");
}

GameplayDamageResult GameplayCombatPipeline::SubmitDamage(const GameplayDamageRequest& request) {
    const GameplayDamageRequest prepared = world_.PrepareDamageCause(request);
    // While this hit is processed, the world names it as the cause of further hits. The former
    // pair is kept so that it can be put back.
    const auto outer = std::exchange(world_.activeDamage, {prepared.causeId, prepared.rootCauseId});
    world_.BeginOperation();
    return RunBracketed(
        [&] {
            // This first function closes the bracket and runs after Process, even when that
            // throws. The cause is put back before EndOperation, so nothing set off there sees
            // this hit as active.
            world_.activeDamage = outer;
            world_.EndOperation();
        },
        [&] { return Process(prepared); });
}

GameplayDamageResult GameplayCombatPipeline::Process(const GameplayDamageRequest& request) {
    // Comes before RequireService, so a hit on an invalid target yields the default result without
    // events, even in a world without a combat service.
    if (!world_.Entities().IsValid(request.target)) return {};
    IGameplayCombatService& service = RequireService();
    GameplayEvent preparing = BuildEvent(GameplayEventType::DamagePreparing, request, request.baseDamage);
    world_.DispatchCombatEvent(preparing);
    // A veto here costs nothing: no calculation has been made, so there is no context to give
    // back.
    if (HasAny(preparing.flags, GameplayEventFlags::Rejected)) {
        NotifyDamageRejected(request);
        return {};
    }

    // Outside the try, since there is nothing to cancel if this call itself throws. It takes the
    // value from the event, which listeners may have changed, not the request's base damage.
    const GameplayDamageCalculation calculation = service.CalculateDamage(request, preparing.value);
    GameplayDamageCalculation final;
    GameplayDamageResult result;
    try {
        final = AskListeners(request, calculation);
        // Called for a refused hit as well: CommitDamage is also what gives the context back. The
        // refusal is looked at only afterwards.
        result = service.CommitDamage(request, final);
    } catch (...) {
        // Gives the service's context back; harmless when it has done so itself.
        const std::exception_ptr first = std::current_exception();
        // Cancels the service's own calculation, because `final` may still be unset if a listener
        // threw. A failure of the cancelling is dropped so that the first one reaches the caller.
        FirstFailure ignored;
        ignored.Run([&] { service.CancelDamage(calculation); });
        std::rethrow_exception(first);
    }
    if (final.rejected || !result.committed) {
        NotifyDamageRejected(request);
        return {};
    }
    // The target dies even when a listener fails.
    RunBracketed(
        [&] {
            if (result.killed) world_.MarkOwnerDead(request.target);
        },
        [&] { Announce(request, final, result); });
    return result;
}

GameplayDamageCalculation GameplayCombatPipeline::AskListeners(const GameplayDamageRequest& request,
                                                               const GameplayDamageCalculation& calculation) {
    GameplayEvent event = BuildEvent(GameplayEventType::DamageCalculated, request, calculation.damage);
    event.bypassArmorDamage = calculation.bypassArmorDamage;
    SetFlag(event, GameplayEventFlags::Critical, calculation.isCritical);
    SetFlag(event, GameplayEventFlags::Rejected, calculation.rejected);
    world_.DispatchCombatEvent(event);
    // Starts from the service's calculation to keep its context index and generation, which the
    // event doesn't carry.
    GameplayDamageCalculation final = calculation;
    // A listener can bring a hit down to nothing but not below: -3 becomes 0.
    final.damage = std::max(0.0f, event.value);
    final.bypassArmorDamage = event.bypassArmorDamage;
    final.isCritical = HasAny(event.flags, GameplayEventFlags::Critical);
    // Nobody lifts a refusal of the service.
    final.rejected = calculation.rejected || HasAny(event.flags, GameplayEventFlags::Rejected);
    return final;
}

void GameplayCombatPipeline::Announce(const GameplayDamageRequest& request,
                                      const GameplayDamageCalculation& calculation,
                                      const GameplayDamageResult& result) {
    // Collects failures so that each later step still runs; the first one is thrown at the end.
    FirstFailure failure;
    if (const auto sink = world_.Services().combatResults)
        failure.Run([&] { sink->OnDamageCommitted(request, result); });
    // Carries what was really taken: a hit of 100 on 70 health without armor is told as 70, with
    // 30 as overkill.
    GameplayEvent event = BuildEvent(GameplayEventType::HealthCommitted, request, result.appliedDamage);
    event.bypassArmorDamage = calculation.bypassArmorDamage;
    event.hasIntegerResourceAmounts = result.hasIntegerResourceAmounts;
    event.healthLost = result.healthLost;
    event.armorAbsorbed = result.armorAbsorbed;
    event.overkill = result.overkill;
    SetFlag(event, GameplayEventFlags::Critical, calculation.isCritical);
    SetFlag(event, GameplayEventFlags::Killed, result.killed);
    const auto tell = [&](GameplayEventType type) {
        event.type = type;
        failure.Run([&] { world_.DispatchCombatNotification(event); });
    };
    tell(GameplayEventType::HealthCommitted);
    tell(GameplayEventType::DamageCommitted);
    // The target is not yet marked dead at this point; Process does that once Announce is over.
    if (result.killed) tell(GameplayEventType::KillConfirmed);
    failure.ThrowIfAny();
}

void GameplayCombatPipeline::NotifyDamageRejected(const GameplayDamageRequest& request) {
    GameplayEvent event = BuildEvent(GameplayEventType::DamageRejected, request, 0);
    event.flags |= GameplayEventFlags::Rejected;
    world_.DispatchCombatNotification(event);
}

GameplayHealingResult GameplayCombatPipeline::SubmitHealing(EntityHandle source, EntityHandle target,
                                                            float amount) {
    // Written so that an amount that is no number heals nothing either.
    if (!(amount > 0) || !world_.Entities().IsValid(target)) return {};
    // The service is needed only from here on, so an amount of 0 or an invalid target passes
    // without one.
    return RequireService().CommitHealing(source, target, amount);
}

}  // namespace game
