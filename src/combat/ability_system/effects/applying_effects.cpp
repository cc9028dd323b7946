// How a container takes in an application: refuse, execute at once, add, or merge.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/effects/active_effect_container.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

#include <cmath>
#include <limits>

namespace game {
namespace {

using Operation = AttributeModifierOperation;
constexpr double kNever = std::numeric_limits<double>::infinity();

std::int32_t IncomingStacks(const GameplayEffectSpec& spec) {
    return std::max(1, spec.stackDelta);
}

float ResolveDuration(const GameplayEffectSpec& spec, const GameplayEffectDefinition& definition) {
    if (HasAny(spec.flags, GameplayEffectSpecFlags::InfiniteDuration))
        return std::numeric_limits<float>::infinity();
    return spec.duration > 0 ? spec.duration : definition.Duration();
}

std::int32_t CombineStacks(GameplayEffectStackMagnitudePolicy policy, std::int32_t previous,
                           std::int32_t incoming) {
    switch (policy) {
        case GameplayEffectStackMagnitudePolicy::Add:
            return engine::AddSaturating(previous, incoming);
        case GameplayEffectStackMagnitudePolicy::Replace:
            return incoming;
        case GameplayEffectStackMagnitudePolicy::Maximum:
            return std::max(previous, incoming);
        case GameplayEffectStackMagnitudePolicy::Minimum:
            return std::min(previous, incoming);
        case GameplayEffectStackMagnitudePolicy::Custom:
            break;  // the logic's own business
    }
    return previous;
}

// What an instant effect makes of one attribute's base value. Single precision, in this very order.
float ChangedBaseValue(float baseValue, GameplayAttributeId attribute,
                       const GameplayEffectDefinition& definition, float magnitude) {
    float flat = 0, percent = 0, baseAdd = 0, basePercent = 0, totalPercent = 0, factor = 1;
    float least = -std::numeric_limits<float>::infinity(), most = std::numeric_limits<float>::infinity();
    const AttributeModifierDefinition* override = nullptr;
    for (const AttributeModifierDefinition& modifier : definition.Modifiers()) {
        if (modifier.attribute != attribute) continue;
        const float value = modifier.magnitude * magnitude;
        switch (modifier.operation) {
            case Operation::FlatAdd:
                flat += value;
                break;
            case Operation::PercentAdd:
                percent += value;
                break;
            case Operation::Multiply:
                factor *= value;
                break;
            case Operation::ClampMinimum:
                least = std::max(least, value);
                break;
            case Operation::ClampMaximum:
                most = std::min(most, value);
                break;
            case Operation::Override:
                if (!override || modifier.priority >= override->priority) override = &modifier;
                break;
            case Operation::BaseValueAdd:
                baseAdd += value;
                break;
            case Operation::BasePercentAdd:
                basePercent += value;
                break;
            case Operation::TotalPercentAdd:
                totalPercent += value;
                break;
        }
    }
    if (override) return override->magnitude * magnitude;
    const float base = baseValue + baseAdd;
    const float result = factor * ((totalPercent + (percent + 1)) * ((flat + base) + basePercent * base));
    return std::min(std::max(result, least), most);
}

}  // namespace

float ActiveGameplayEffectContainer::ResolvePeriod(const GameplayEffectSpec& spec,
                                                   const Definition& definition) {
    const float period = spec.period == -1 ? definition.Period() : spec.period;
    if (!std::isfinite(period) || period < 0)
        engine::ThrowArgument("效果运行期周期必须为有限非负数，Spec 的 -1 表示继承定义值。");
    return period;
}

EffectRejectReason ActiveGameplayEffectContainer::FindRefusal(const GameplayEffectSpec& spec) const {
    if (!owner_.IsOperational()) return EffectRejectReason::InvalidTarget;
    if (!World().Entities().IsValid(spec.source.entity)) return EffectRejectReason::InvalidSource;
    const GameplayEffectCatalog& effects = World().Catalogs().effects;
    if (spec.effectRuntimeId.value < 1 || spec.effectRuntimeId.value > effects.Count())
        return EffectRejectReason::InvalidDefinition;
    const Definition& definition = effects.Get(spec.effectRuntimeId);
    const GameplayTagContainer& tags = owner_.Tags();
    if (!definition.ApplicationRequirements().Matches(tags)) return EffectRejectReason::ApplicationTags;
    if (!definition.BlockedByTags().IsEmpty() && definition.BlockedByTags().Matches(tags))
        return EffectRejectReason::BlockedTags;
    if (owner_.ImmunityTags().CoversAny(definition.EffectTags())) return EffectRejectReason::Immunity;
    if (!definition.Logic().CanApply(Context{&owner_, {}, &definition, nullptr}, spec))
        return EffectRejectReason::CustomRule;
    return EffectRejectReason::None;
}

EffectApplyResult ActiveGameplayEffectContainer::Apply(const GameplayEffectSpec& spec) {
    if (const EffectRejectReason refusal = FindRefusal(spec); refusal != EffectRejectReason::None) {
        ActiveGameplayEffect nothing;
        nothing.source = spec.source;
        QueueEvent(GameplayEventType::EffectRejected, nothing, 0, static_cast<std::int32_t>(refusal));
        return EffectApplyResult::Rejected(refusal);
    }
    const Definition& definition = World().Catalogs().effects.Get(spec.effectRuntimeId);
    if (definition.DurationType() == GameplayEffectDurationType::Instant)
        return ExecuteInstant(spec, definition);
    const EffectStackKey key = MakeStackKey(spec, definition);
    if (const ActiveGameplayEffect* live = FindByKey(key)) return Merge(live->handle, spec, definition);
    return Add(spec, definition, key, nullptr);
}

// --- At once ---

EffectApplyResult ActiveGameplayEffectContainer::ExecuteInstant(const GameplayEffectSpec& spec,
                                                                const Definition& definition) {
    AttributeSet& attributes = owner_.Attributes();
    if (const auto modifiers = definition.Modifiers(); !modifiers.empty())
        attributes.RunTransaction([&] {
            for (std::size_t i = 0; i < modifiers.size(); ++i) {
                const GameplayAttributeId attribute = modifiers[i].attribute;
                const auto before = modifiers.first(i);
                if (std::any_of(before.begin(), before.end(),
                                [&](const auto& m) { return m.attribute == attribute; }))
                    continue;
                attributes.SetBaseValue(attribute, ChangedBaseValue(attributes.GetBaseValue(attribute),
                                                                    attribute, definition, spec.magnitude));
            }
        });
    definition.Logic().OnInstant(Context{&owner_, {}, &definition, nullptr}, spec);
    ActiveGameplayEffect record;
    record.source = spec.source;
    record.stackCount = IncomingStacks(spec);
    QueueCue(definition.Cues().added, GameplayCueEvent::Execute, record);
    QueueEvent(GameplayEventType::EffectAdded, record, spec.magnitude, record.stackCount);
    return {.status = EffectApplyStatus::Executed};
}

// --- A new effect ---

EffectApplyResult ActiveGameplayEffectContainer::Add(const GameplayEffectSpec& spec,
                                                     const Definition& definition, const EffectStackKey& key,
                                                     const RestoredState* restored) {
    const GameplayEffectStackingPolicy& stacking = definition.Stacking();
    const Context before{&owner_, {}, &definition, nullptr};
    std::int32_t requested = IncomingStacks(spec);
    if (!restored && stacking.magnitudePolicy == GameplayEffectStackMagnitudePolicy::Custom)
        requested = std::max(1, definition.Logic().CalculateCustomStack(before, spec, 0));
    const bool overflows = requested > stacking.maximumStacks;
    if (overflows && (stacking.overflowPolicy == GameplayEffectOverflowPolicy::Reject ||
                      stacking.overflowPolicy == GameplayEffectOverflowPolicy::RemoveEffect)) {
        definition.Logic().OnOverflow(before, spec);
        return {.status = EffectApplyStatus::Overflowed, .rejectReason = EffectRejectReason::Overflow};
    }

    // Nothing has changed so far; from here on a failure takes back what was done.
    ICustomEffectStateFactory* const factory = definition.CustomStateFactory();
    ICustomEffectState* state = factory ? factory->Rent() : nullptr;
    EffectHandle handle;
    bool hookHasRun = false;
    try {
        if (state && restored && restored->saved)
            dynamic_cast<ICustomEffectStatePersistence&>(*factory).Restore(*state, restored->saved->data,
                                                                           *restored->entities);
        const float period = ResolvePeriod(spec, definition);
        const std::int32_t index = slots_.Rent(World().RentRuntimeHandleGeneration());
        handle = EffectHandle(index, slots_.Generation(index));
        Slot& slot = slots_[index];
        slot.isRestored = restored != nullptr;
        slot.effect.handle = handle;
        slot.effect.stackKey = key;
        slot.effect.customState = std::exchange(state, nullptr);
        Fill(slot, spec, definition, std::min(requested, stacking.maximumStacks), period);
        keys_.push_back({key.GetHashCode(), handle});
        RecordSource(slot, spec.source.entity);
        GrantTagsAndModifiers(handle, definition);
        if (Slot* live = Find(handle)) {
            if (restored) {
                const double now = Now();
                const auto after = [now](double seconds) { return seconds < 0 ? kNever : now + seconds; };
                live->effect.expirationTime = after(restored->remainingDuration);
                live->effect.nextPeriodicTime = after(restored->remainingPeriod);
            }
            RefreshSchedule(live->effect);
            hookHasRun = true;
            AnnounceAdded(handle, spec, definition, requested, restored);
        }
    } catch (...) {
        const std::exception_ptr first = std::current_exception();
        FirstFailure ignored;  // the failure that led here tells more
        if (state) ReturnCustomState(*factory, state, ignored);
        ignored.Run([&] { Rollback(handle, hookHasRun); });
        std::rethrow_exception(first);
    }
    return {.status = overflows ? EffectApplyStatus::Overflowed : EffectApplyStatus::Added,
            .handle = handle,
            .currentStackCount = std::min(requested, stacking.maximumStacks)};
}

void ActiveGameplayEffectContainer::Fill(Slot& slot, const GameplayEffectSpec& spec,
                                         const Definition& definition, std::int32_t stacks,
                                         float period) const {
    const double now = Now();
    ActiveGameplayEffect& effect = slot.effect;
    effect.effectRuntimeId = spec.effectRuntimeId;
    effect.effectConfigHandle = spec.effectConfigHandle;
    effect.source = spec.source;
    effect.stackCount = stacks;
    effect.level = spec.level;
    effect.magnitude = spec.magnitude;
    effect.startTime = now;
    effect.duration = ResolveDuration(spec, definition);
    effect.expirationTime = definition.DurationType() == GameplayEffectDurationType::Duration
                                ? now + static_cast<double>(effect.duration)
                                : kNever;
    effect.period = period;
    effect.nextPeriodicTime = period == 0                                 ? kNever
                              : definition.ExecutePeriodicOnApplication() ? now
                                                                          : now + static_cast<double>(period);
    effect.isInhibited = !definition.OngoingRequirements().Matches(owner_.Tags());
}

void ActiveGameplayEffectContainer::GrantTagsAndModifiers(EffectHandle handle, const Definition& definition) {
    // Each is counted before it is given, because its listeners may fail or end the effect.
    const auto grant = [&](std::span<const GameplayTagId> tags, std::int32_t Slot::*count,
                           GameplayTagContainer& container) {
        for (const GameplayTagId tag : tags) {
            Slot* slot = Find(handle);
            if (!slot) return;
            ++(slot->*count);
            container.AddTag(tag);
        }
    };
    if (definition.GrantedTags().empty() && definition.ImmunityTags().empty() &&
        definition.Modifiers().empty())
        return;
    owner_.Attributes().RunTransaction([&] {
        grant(definition.GrantedTags(), &Slot::grantedTagCount, owner_.Tags());
        grant(definition.ImmunityTags(), &Slot::immunityTagCount, owner_.ImmunityTags());
        AddModifiers(handle);
    });
}

void ActiveGameplayEffectContainer::AnnounceAdded(EffectHandle handle, const GameplayEffectSpec& spec,
                                                  const Definition& definition, std::int32_t requestedStacks,
                                                  const RestoredState* restored) {
    const ActiveGameplayEffect* effect = TryGet(handle);
    const Context context = ContextOf(*effect);
    if (restored)
        definition.Logic().OnRestored(context, spec);
    else
        definition.Logic().OnAdded(context, spec);
    if (requestedStacks > definition.Stacking().maximumStacks && IsValid(handle))
        definition.Logic().OnOverflow(context, spec);
    if (!restored || definition.Cues().addedIsPersistent) StartAddedCue(handle);
    effect = TryGet(handle);
    if (effect && !restored)
        QueueEvent(GameplayEventType::EffectAdded, *effect, effect->magnitude, effect->stackCount);
}

// --- One more of the same ---

EffectApplyResult ActiveGameplayEffectContainer::Merge(EffectHandle handle, const GameplayEffectSpec& spec,
                                                       const Definition& definition) {
    return RemoveOnFailure(handle, [&] { return MergeCore(handle, spec, definition); });
}

EffectApplyResult ActiveGameplayEffectContainer::MergeCore(EffectHandle handle,
                                                           const GameplayEffectSpec& spec,
                                                           const Definition& definition) {
    using Refresh = GameplayEffectDurationRefreshPolicy;
    const GameplayEffectStackingPolicy& stacking = definition.Stacking();
    GameplayEffectLogic& logic = definition.Logic();
    Slot* slot = Find(handle);
    const Context context = ContextOf(slot->effect);
    const std::int32_t previous = slot->effect.stackCount;
    // When a hook ends the effect in the midst of this, the application is used up with it.
    const EffectApplyResult ended{.status = EffectApplyStatus::Merged, .previousStackCount = previous};

    const std::int32_t combined =
        stacking.magnitudePolicy == GameplayEffectStackMagnitudePolicy::Custom
            ? logic.CalculateCustomStack(context, spec, previous)
            : CombineStacks(stacking.magnitudePolicy, previous, IncomingStacks(spec));
    const bool overflows = combined > stacking.maximumStacks;
    if (overflows) {
        logic.OnOverflow(context, spec);
        slot = Find(handle);
        if (!slot) return ended;
        if (stacking.refreshDurationOnOverflow) {
            RefreshDuration(slot->effect, spec, definition);
            RefreshSchedule(slot->effect);
        }
        if (stacking.overflowPolicy == GameplayEffectOverflowPolicy::Reject)
            return {EffectApplyStatus::Overflowed, handle, EffectRejectReason::Overflow, previous, previous};
        if (stacking.overflowPolicy == GameplayEffectOverflowPolicy::RemoveEffect) {
            Remove(handle, GameplayEffectRemovalReason::Overflow);
            return {.status = EffectApplyStatus::Overflowed, .previousStackCount = previous};
        }
    }
    slot = Find(handle);
    if (!slot) return ended;

    ActiveGameplayEffect& effect = slot->effect;
    const std::int32_t current = engine::Clamp(combined, 1, stacking.maximumStacks);
    const bool modifiersChange =
        current != previous || effect.level != spec.level || effect.magnitude != spec.magnitude;
    effect.stackCount = current;
    effect.level = spec.level;
    effect.magnitude = spec.magnitude;
    RecordSource(*slot, spec.source.entity);
    const Refresh refresh = stacking.durationRefreshPolicy;
    if (refresh == Refresh::OnSuccessfulApplication || refresh == Refresh::Always ||
        refresh == Refresh::OnSuccessfulApplicationPreserveLongest ||
        (refresh == Refresh::OnStackChanged && current != previous))
        RefreshDuration(effect, spec, definition);
    if (stacking.periodRefreshPolicy == GameplayEffectPeriodRefreshPolicy::Reset)
        RestartPeriod(effect, spec, definition);
    if (modifiersChange) RebuildModifiers(handle);

    slot = Find(handle);
    if (!slot) return ended;
    RefreshSchedule(slot->effect);
    logic.OnMerged(context, spec, previous, current);
    if (const ActiveGameplayEffect* live = TryGet(handle))
        QueueEvent(GameplayEventType::EffectMerged, *live, live->magnitude, current);
    if (current != previous) NotifyStackChange(handle, previous);
    return {overflows ? EffectApplyStatus::Overflowed : EffectApplyStatus::Merged, handle,
            EffectRejectReason::None, previous, current};
}

void ActiveGameplayEffectContainer::RefreshDuration(ActiveGameplayEffect& effect,
                                                    const GameplayEffectSpec& spec,
                                                    const Definition& definition) {
    if (definition.DurationType() != GameplayEffectDurationType::Duration) return;
    const double now = Now();
    float duration = ResolveDuration(spec, definition);
    if (HasAny(spec.flags, GameplayEffectSpecFlags::AccumulateDurationOnRefresh))
        duration += static_cast<float>(std::max(0.0, effect.expirationTime - now));
    else if (definition.Stacking().durationRefreshPolicy ==
             GameplayEffectDurationRefreshPolicy::OnSuccessfulApplicationPreserveLongest)
        duration = std::max(effect.duration, duration);
    effect.duration = duration;
    effect.expirationTime = now + static_cast<double>(duration);
}

void ActiveGameplayEffectContainer::RestartPeriod(ActiveGameplayEffect& effect,
                                                  const GameplayEffectSpec& spec,
                                                  const Definition& definition) {
    effect.period = ResolvePeriod(spec, definition);
    effect.nextPeriodicTime = effect.period == 0 ? kNever : Now() + static_cast<double>(effect.period);
}

}  // namespace game
