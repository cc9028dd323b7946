// The component's abilities: granted, checked, paid for, removed.

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/diagnostics/rejection_history.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <algorithm>
#include <cmath>

namespace game {

// Grants abilities, decides whether one may start, takes its price and removes it again. An
// activation runs through the checks that change nothing, then cancels earlier executions if the
// policy asks for it, then pays costs and cooldown, and only then hands over to the instant or the
// lasting execution. Payment happens inside transactions of both attribute sets, with the old
// values kept in snapshot members so that a failed cooldown can be undone. Cancelling and paying
// can run listeners that change this very component, so handles are looked up again afterwards.
AbilityHandle AbilitySystemComponent::GrantAbility(const GameplayAbilitySpec& spec) {
    if (!isOperational_) return {};
    const std::int32_t id = spec.abilityRuntimeId.value;
    // Definition ids run from 1 to Count inclusive, so a zero id throws here, while a unit out of
    // action merely gets the invalid handle.
    if (id < 1 || id > world_->Catalogs().abilities.Count())
        engine::ThrowOutOfRange("spec", "GameplayAbilitySpec 引用了无效 Definition。");
    if (!world_->Entities().IsValid(spec.source.entity))
        engine::ThrowArgument("GameplayAbilitySpec 的来源 EntityHandle 无效。", "spec");
    const std::int32_t index = abilities_.Rent(world_->RentRuntimeHandleGeneration());
    abilities_[index] = {.runningCount = 0, .spec = spec};
    return {index, abilities_.Generation(index)};
}

bool AbilitySystemComponent::RemoveAbility(AbilityHandle ability) {
    return world_->RemoveAbility(owner_, ability);
}

// False for a handle that is already stale. A failure while cancelling is held back until the
// listeners and the slot are gone, so the ability is removed even when this throws.
bool AbilitySystemComponent::RemoveAbilityInternal(AbilityHandle ability) {
    if (!IsAbilityHandleValid(ability)) return false;
    FirstFailure failure;
    failure.Run([&] { CancelExecutionsForAbility(ability, AbilityEndReason::AbilityRemoved); });
    events_.RemoveOwnedBy(ability);
    // Listeners that ran meanwhile may have removed it too.
    if (IsAbilityHandleValid(ability)) abilities_.Release(ability.index);
    failure.ThrowIfAny();
    return true;
}

std::int32_t AbilitySystemComponent::GetRunningCount(AbilityHandle ability) const {
    const AbilitySlot* slot = abilities_.TryGet(ability);
    return slot ? slot->runningCount : 0;
}

AbilityActivationResult AbilitySystemComponent::ActivateAbility(AbilityHandle ability,
                                                                const GameplayAbilityTargetData& targetData) {
    return world_->ActivateAbility(owner_, ability, targetData);
}

// Refusals and successes alike are handed to the history while it is enabled; an activation that
// throws leaves before that.
AbilityActivationResult AbilitySystemComponent::ActivateAbilityInternal(
    AbilityHandle ability, const GameplayAbilityTargetData& targetData) {
    const AbilityActivationResult result = ActivateAbilityCore(ability, targetData);
    if (world_->Rejections().IsEnabled())
        world_->Rejections().RecordAbility(world_->Clock().Time(), owner_, ability, result);
    return result;
}

AbilityActivationResult AbilitySystemComponent::ActivateAbilityCore(
    AbilityHandle ability, const GameplayAbilityTargetData& targetData) {
    using Status = AbilityActivationStatus;
    if (!isOperational_) return {Status::OwnerInactive};
    const AbilitySlot* const slot = abilities_.TryGet(ability);
    if (!slot) return {Status::InvalidHandle};
    const GameplayAbilityDefinition& definition =
        world_->Catalogs().abilities.Get(slot->spec.abilityRuntimeId);
    if (!definition.RequiredTags().Matches(tags_)) return {Status::MissingRequiredTags};
    // An ability without blocking tags skips the match, so its outcome doesn't depend on what an
    // empty query would answer.
    if (!definition.BlockedByTags().IsEmpty() && definition.BlockedByTags().Matches(tags_))
        return {Status::BlockedByTags};
    // Refuses every ability of this component, not just the one being paid for: a nested commit
    // would overwrite the snapshots that the outer one needs for its refund.
    if (committingAbility_) return {Status::AlreadyRunning};
    // A passive runs once whatever its reactivation policy says. Instant abilities never raise the
    // running count, so this can't refuse them.
    const bool runsOnce =
        definition.ExecutionPolicy() == GameplayAbilityExecutionPolicy::Passive ||
        definition.ReactivationPolicy() == GameplayAbilityReactivationPolicy::RejectWhileRunning;
    if (slot->runningCount > 0 && runsOnce) return {Status::AlreadyRunning};

    // The context holds its own copy of the spec, and the target data go into that copy alone; the
    // granted spec stays as it was. From here on the copy is used, because the calls below may
    // release the slot. The scope is null since no execution exists yet.
    AbilityContext context{shared_from_this(), ability, slot->spec, nullptr};
    context.spec.targetData = targetData;
    GameplayAbility& logic = definition.Logic();
    if (!logic.CanActivate(context)) return {Status::CustomRuleFailed};
    float cooldownSeconds = definition.CooldownDuration();
    // The ability's logic may change the duration. NaN, infinity, zero and negative values are
    // refused here, before anything has been cancelled or paid.
    if (definition.CooldownEffect().IsValid()) {
        cooldownSeconds = logic.ResolveCooldownDuration(context, cooldownSeconds);
        if (!std::isfinite(cooldownSeconds) || cooldownSeconds <= 0) return {Status::CooldownFailed};
    }
    // Also when the price turns out too high afterwards.
    if (definition.ReactivationPolicy() == GameplayAbilityReactivationPolicy::CancelPrevious)
        CancelExecutionsForAbility(ability, AbilityEndReason::Cancelled);
    if (const auto refusal = CommitAbility(definition, context.spec, cooldownSeconds)) return {*refusal};
    // A listener of the cost may have taken the ability away, or its owner.
    if (!isOperational_) return {Status::OwnerInactive};
    if (!abilities_.TryGet(ability)) return {Status::InvalidHandle};
    if (definition.ExecutionPolicy() == GameplayAbilityExecutionPolicy::Instant)
        return ExecuteInstantAbility(context, definition);
    return StartExecution(ability, context.spec, definition);
}

// --- Price and cooldown ---

bool AbilitySystemComponent::CanPayCosts(const GameplayAbilityDefinition& definition) const {
    // Compares with the base value, which is what PayCosts lowers. An exact balance is enough: 50
    // against a cost of 50 passes and leaves 0.
    const auto costs = definition.Costs();
    return std::all_of(costs.begin(), costs.end(), [&](const GameplayAbilityCost& cost) {
        return cost.IsInteger() ? integerAttributes_.Get(cost.integerAttribute) >= cost.integerAmount
                                : attributes_.GetBaseValue(cost.attribute) >= cost.amount;
    });
}

// Needs the integer snapshots that CommitAbility has just taken: a snapshot of 100 and a cost of
// 30 store 70.
void AbilitySystemComponent::PayCosts(const GameplayAbilityDefinition& definition) {
    const auto costs = definition.Costs();
    for (std::size_t i = 0; i < costs.size(); ++i) {
        const GameplayAbilityCost& cost = costs[i];
        if (cost.IsInteger())
            integerAttributes_.Set(cost.integerAttribute, integerCostSnapshots_[i] - cost.integerAmount);
        else
            attributes_.SetBaseValue(cost.attribute, attributes_.GetBaseValue(cost.attribute) - cost.amount);
    }
}

// Writes the old values back instead of adding the costs again. So it also fits a payment that
// broke off halfway: a cost not yet taken is set to the value it had.
void AbilitySystemComponent::RefundCosts(const GameplayAbilityDefinition& definition) {
    const auto costs = definition.Costs();
    for (std::size_t i = 0; i < costs.size(); ++i) {
        if (costs[i].IsInteger())
            integerAttributes_.Set(costs[i].integerAttribute, integerCostSnapshots_[i]);
        else
            attributes_.SetBaseValue(costs[i].attribute, costSnapshots_[i]);
    }
}

bool AbilitySystemComponent::ApplyCooldown(const GameplayAbilityDefinition& definition,
                                           const GameplayAbilitySpec& spec, float seconds) {
    // No cooldown effect counts as success, otherwise CommitAbility would refund the costs.
    if (!definition.CooldownEffect().IsValid()) return true;
    GameplayEffectSpec cooldown;
    cooldown.effectRuntimeId = definition.CooldownEffect();
    cooldown.source = GameplaySource(owner_, 0, 0);
    cooldown.stackDelta = 1;
    cooldown.level = spec.level;
    cooldown.duration = seconds;
    cooldown.magnitude = 1;
    // Applied straight to the container, because ApplyEffect may only queue the change and the
    // commit needs a definite answer now.
    return effects_.Apply(cooldown).Succeeded();
}

std::optional<AbilityActivationStatus> AbilitySystemComponent::CommitAbility(
    const GameplayAbilityDefinition& definition, const GameplayAbilitySpec& spec, float cooldownSeconds) {
    if (!CanPayCosts(definition)) return AbilityActivationStatus::CostFailed;
    const auto costs = definition.Costs();
    if (costs.empty() && !definition.CooldownEffect().IsValid()) return {};
    // Both arrays are indexed by cost, and each cost uses its entry in just one of them. They only
    // grow: after an ability with 5 costs, one with 3 leaves the size at 5.
    costSnapshots_.resize(std::max(costSnapshots_.size(), costs.size()));
    integerCostSnapshots_.resize(std::max(integerCostSnapshots_.size(), costs.size()));
    for (std::size_t i = 0; i < costs.size(); ++i) {
        if (costs[i].IsInteger())
            integerCostSnapshots_[i] = integerAttributes_.Get(costs[i].integerAttribute);
        else
            costSnapshots_[i] = attributes_.GetBaseValue(costs[i].attribute);
    }

    committingAbility_ = true;
    bool isOnCooldown = false;
    // The cooldown flag stays false if paying throws, if applying the effect throws or if the
    // effect is refused, so one test covers all three. The refund runs on its own, and the failure
    // is rethrown only after it.
    const auto payAll = [&] {
        FirstFailure failure;
        failure.Run([&] {
            PayCosts(definition);
            isOnCooldown = ApplyCooldown(definition, spec, cooldownSeconds);
        });
        if (!isOnCooldown) failure.Run([&] { RefundCosts(definition); });
        failure.ThrowIfAny();
    };
    // Payment and refund share the same transactions. The flag falls only once both have closed,
    // so listeners that run at their end still can't activate anything.
    RunBracketed([&] { committingAbility_ = false; },
                 [&] { integerAttributes_.RunTransaction([&] { attributes_.RunTransaction(payAll); }); });
    // Reached when the cooldown was refused without an exception; the costs are back by then.
    if (!isOnCooldown) return AbilityActivationStatus::CooldownFailed;
    return {};
}

// --- Saving ---

void AbilitySystemComponent::ValidateAbilitySaveState(AbilityHandle ability, bool rebuildPassive) const {
    const auto refuse = [](std::string message) {
        throw engine::Error(engine::ErrorKind::NotSupported, std::move(message));
    };
    const AbilitySlot* const slot = abilities_.TryGet(ability);
    if (!slot) return refuse("授予能力已失效，无法按定义重建。");
    const GameplayAbilityDefinition& definition =
        world_->Catalogs().abilities.Get(slot->spec.abilityRuntimeId);
    // An ability that won't be rebuilt must be idle. One that will be must be a passive whose
    // logic agrees, with exactly one execution: a passive running once passes with the flag and is
    // refused without it.
    if (!rebuildPassive) {
        if (slot->runningCount > 0) refuse("活动能力执行尚无保存协议：" + definition.AssetId());
    } else if (definition.ExecutionPolicy() != GameplayAbilityExecutionPolicy::Passive ||
               !definition.Logic().CanRebuildPassiveFromSave() || slot->runningCount != 1) {
        refuse("自动授予能力不是可重建的活动无状态被动：" + definition.AssetId());
    }
}

}  // namespace game
