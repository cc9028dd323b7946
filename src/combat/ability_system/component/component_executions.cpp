// The component's running abilities. An execution may end inside its own activation, inside its cancellation,
// or inside somebody else's: nothing here trusts what it read before it called out.

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/log.h"

namespace game {
namespace {

// Ends the execution when its coroutine is dropped in the midst of a wait, because nobody is left who could
// end that wait. Else the ability would count as running for good.
class EndWhenDropped {
public:
    EndWhenDropped(std::shared_ptr<AbilitySystemComponent> component, AbilityExecutionHandle execution)
        : component_(std::move(component)), execution_(execution) {}
    EndWhenDropped(const EndWhenDropped&) = delete;
    EndWhenDropped& operator=(const EndWhenDropped&) = delete;
    ~EndWhenDropped() {
        if (!execution_.IsValid()) return;
        try {
            End(AbilityEndReason::Cancelled);
        } catch (...) {
            engine::LogException(std::current_exception());
        }
    }
    void End(AbilityEndReason reason) {
        component_->World().CompleteAbilityExecution(component_.get(), std::exchange(execution_, {}), reason);
    }

private:
    std::shared_ptr<AbilitySystemComponent> component_;
    AbilityExecutionHandle execution_;
};

// Goes on after the unit, even the world, is gone: so it shares what it touches.
engine::Task<void> RunAbility(std::shared_ptr<AbilitySystemComponent> component,
                              std::shared_ptr<AbilityExecutionScope> scope) {
    const EntityHandle owner = component->Owner();
    const AbilityHandle ability = scope->Ability();
    const engine::CancellationToken token = scope->GetCancellationToken();
    EndWhenDropped execution(component, scope->Handle());
    std::exception_ptr failure;
    try {
        AbilityContext context{component, ability, scope->Spec(), scope};
        engine::Task<void> run = scope->Definition()->Logic().ActivateAsync(std::move(context), token);
        co_await run;
    } catch (...) {
        failure = std::current_exception();
    }
    AbilityEndReason reason = AbilityEndReason::Completed;
    if (failure && token.IsCancelled() && engine::ToError(failure).Kind() == engine::ErrorKind::Cancelled) {
        reason = AbilityEndReason::Cancelled;
    } else if (failure) {
        reason = AbilityEndReason::Failed;
        component->World().Services().log->ReportAbilityException(owner, ability, failure);
    }
    execution.End(scope->ResolveEndReason(reason));
}

}  // namespace

void AbilitySystemComponent::QueueAbilityEvent(GameplayEventType type, AbilityHandle ability,
                                               AbilityExecutionHandle execution) {
    GameplayEvent event;
    event.type = type;
    event.source = event.target = owner_;
    event.ability = ability;
    event.abilityExecution = execution;
    world_->EnqueueEvent(owner_, event);
}

void AbilitySystemComponent::AddExecutionTag(AbilityExecutionScope& scope, GameplayTagId tag) {
    // A tag whose listeners fail is counted all the same, so it must be taken back with the others.
    FirstFailure failure;
    const std::int32_t before = tags_.ReadDebugCounts(tag).explicitCount;
    failure.Run([&] { tags_.AddTag(tag); });
    if (failure.Any() && tags_.ReadDebugCounts(tag).explicitCount <= before) failure.ThrowIfAny();
    if (scope.IsActive())
        scope.TrackTemporaryTag(tag);
    else  // left over from an execution that has ended
        failure.Run([&] { tags_.RemoveTag(tag); });
    failure.ThrowIfAny();
}

AbilityActivationResult AbilitySystemComponent::ExecuteInstantAbility(
    const AbilityContext& context, const GameplayAbilityDefinition& definition) {
    const auto grantedTags = definition.ExecutionGrantedTags();
    std::size_t added = 0;
    auto status = AbilityActivationStatus::Completed;
    const auto execute = [&] {
        for (; added < grantedTags.size(); ++added) tags_.AddTag(grantedTags[added]);
        QueueAbilityEvent(GameplayEventType::AbilityActivated, context.ability, {});
        try {
            definition.Logic().Execute(context);
            QueueAbilityEvent(GameplayEventType::AbilityEnded, context.ability, {});
        } catch (...) {
            world_->Services().log->ReportAbilityException(owner_, context.ability, std::current_exception());
            QueueAbilityEvent(GameplayEventType::AbilityCancelled, context.ability, {});
            status = AbilityActivationStatus::ExecutionFailed;
        }
    };
    FirstFailure failure;
    failure.Run(execute);
    // A tag whose listeners failed was added all the same.
    if (failure.Any() && added < grantedTags.size()) ++added;
    for (const GameplayTagId tag : grantedTags.first(added)) failure.Run([&] { tags_.RemoveTag(tag); });
    failure.ThrowIfAny();
    return {status};
}

AbilityActivationResult AbilitySystemComponent::StartExecution(AbilityHandle ability,
                                                               const GameplayAbilitySpec& spec,
                                                               const GameplayAbilityDefinition& definition) {
    const std::int32_t index = executions_.Rent(world_->RentRuntimeHandleGeneration());
    const AbilityExecutionHandle execution(index, executions_.Generation(index));
    // A context that was left over keeps the old scope, and can do nothing to this execution.
    std::shared_ptr<AbilityExecutionScope>& reused = executions_[index].scope;
    if (!reused || reused.use_count() > 1) reused = std::make_shared<AbilityExecutionScope>();
    const auto scope = reused;
    scope->Initialize(*this, execution, ability, spec, definition);
    if (AbilitySlot* granted = abilities_.TryGet(ability)) ++granted->runningCount;

    FirstFailure failure;
    failure.Run([&] {
        for (const GameplayTagId tag : definition.ExecutionGrantedTags()) AddExecutionTag(*scope, tag);
    });
    if (failure.Any()) {
        failure.Run([&] { EndExecutionInternal(execution, AbilityEndReason::Failed); });
        failure.ThrowIfAny();
    }
    QueueAbilityEvent(GameplayEventType::AbilityActivated, ability, execution);
    RunAbility(shared_from_this(), scope).Detach();
    return {AbilityActivationStatus::Activated, execution};
}

void AbilitySystemComponent::EndExecutionInternal(AbilityExecutionHandle execution, AbilityEndReason reason) {
    const ExecutionSlot* const slot = executions_.TryGet(execution);
    if (!slot) return;
    const auto scope = slot->scope;
    const AbilityHandle ability = scope->Ability();
    const AbilityEndReason finalReason = scope->ResolveEndReason(reason);
    // A run that was slow to notice the end of its unit may find another one in the component by now.
    const bool lostItsUnit = finalReason >= AbilityEndReason::OwnerDisabled && !IsAbilityHandleValid(ability);
    if (isOperational_ && !lostItsUnit)
        QueueAbilityEvent(finalReason == AbilityEndReason::Completed ? GameplayEventType::AbilityEnded
                                                                     : GameplayEventType::AbilityCancelled,
                          ability, execution);
    FirstFailure failure;
    failure.Run([&] { scope->Cleanup(); });
    // Whatever failed: a slot that stays taken would leave a passive "already running" for good.
    if (executions_.TryGet(execution)) {
        executions_.Release(execution.index);
        if (AbilitySlot* granted = abilities_.TryGet(ability)) --granted->runningCount;
    }
    failure.ThrowIfAny();
}

bool AbilitySystemComponent::CancelExecution(AbilityExecutionHandle execution, AbilityEndReason reason) {
    return world_->CancelAbilityExecution(owner_, execution, reason);
}

bool AbilitySystemComponent::CancelExecutionInternal(AbilityExecutionHandle execution,
                                                     AbilityEndReason reason) {
    const ExecutionSlot* const slot = executions_.TryGet(execution);
    if (!slot) return false;
    const auto scope = slot->scope;
    scope->RequestCancellation(reason);
    return true;
}

void AbilitySystemComponent::CancelExecutionsForAbility(AbilityHandle ability, AbilityEndReason reason) {
    FirstFailure failure;
    for (std::int32_t i = 0; i < executions_.SlotCount(); ++i)
        if (executions_.IsActive(i) && executions_[i].scope->Ability() == ability)
            failure.Run([&] { CancelExecutionInternal(executions_[i].scope->Handle(), reason); });
    failure.ThrowIfAny();
}

void AbilitySystemComponent::CancelAllExecutions(AbilityEndReason reason) {
    FirstFailure failure;
    for (std::int32_t i = 0; i < executions_.SlotCount(); ++i)
        if (executions_.IsActive(i))
            failure.Run([&] { CancelExecutionInternal(executions_[i].scope->Handle(), reason); });
    failure.ThrowIfAny();
}

AbilityExecutionHandle AbilitySystemComponent::FindExecutionForToken(
    const engine::CancellationToken& token) const {
    if (!token.CanBeCancelled()) return {};
    for (std::int32_t i = 0; i < executions_.SlotCount(); ++i)
        if (executions_.IsActive(i) && executions_[i].scope->GetCancellationToken() == token)
            return executions_[i].scope->Handle();
    return {};
}

}  // namespace game
