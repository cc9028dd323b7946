// How a container takes in an application: refuse, execute at once, add, or merge.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/effects/active_effect_container.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace game {
namespace {

using Operation = AttributeModifierOperation;
// Infinity serves as the time of something that does not come: it compares later than every finite
// time, and adding to it changes nothing, so no separate flag is needed.
constexpr double kNever = std::numeric_limits<double>::infinity();

// A delta of zero or less still counts as one stack, so an application contributes at least one.
std::int32_t IncomingStacks(const GameplayEffectSpec& spec) {
    return std::max(1, spec.stackDelta);
}

// The flag beats both numbers. Otherwise a positive duration in the spec wins, and zero, a
// negative number or NaN falls back to the definition: with 8 defined, a spec of 3 gives 3 and a
// spec of 0 gives 8.
float ResolveDuration(const GameplayEffectSpec& spec, const GameplayEffectDefinition& definition) {
    if (HasAny(spec.flags, GameplayEffectSpecFlags::InfiniteDuration))
        return std::numeric_limits<float>::infinity();
    return spec.duration > 0 ? spec.duration : definition.Duration();
}

// The result is not yet limited to the maximum, because the caller has to see by how much was
// asked to recognise an overflow. With 4 stacks and 3 incoming, Add gives 7, Replace 3, Maximum 4
// and Minimum 3.
std::int32_t CombineStacks(GameplayEffectStackMagnitudePolicy policy, std::int32_t previous,
                           std::int32_t incoming) {
    switch (policy) {
        // Saturation keeps a huge sum at the top of the range; a wrapped, negative sum would slip
        // past the overflow test in MergeCore.
        case GameplayEffectStackMagnitudePolicy::Add: return engine::AddSaturating(previous, incoming);
        case GameplayEffectStackMagnitudePolicy::Replace: return incoming;
        case GameplayEffectStackMagnitudePolicy::Maximum: return std::max(previous, incoming);
        case GameplayEffectStackMagnitudePolicy::Minimum: return std::min(previous, incoming);
        case GameplayEffectStackMagnitudePolicy::Custom: break;  // the logic's own business
    }
    return previous;
}

// What an instant effect makes of one attribute's base value. Single precision, in this very order.
float ChangedBaseValue(float baseValue, GameplayAttributeId attribute,
                       const GameplayEffectDefinition& definition, float magnitude) {
    // The operation's numeric value is the index, so an operation that adds must have a value
    // below nine, or the array must grow with the enumeration.
    std::array<float, 9> sums{};  // by operation, of those that add
    const auto sum = [&](Operation operation) -> float& { return sums[static_cast<std::size_t>(operation)]; };
    float factor = 1;
    float least = -std::numeric_limits<float>::infinity();
    float most = std::numeric_limits<float>::infinity();
    const AttributeModifierDefinition* winner = nullptr;
    for (const AttributeModifierDefinition& modifier : definition.Modifiers()) {
        if (modifier.attribute != attribute) continue;
        // Each modifier is scaled by the application's magnitude first, multipliers and clamps
        // included: a Multiply of 1.5 at magnitude 2 contributes a factor of 3.
        const float value = modifier.magnitude * magnitude;
        if (modifier.operation == Operation::Multiply)
            factor *= value;
        else if (modifier.operation == Operation::ClampMinimum)
            least = std::max(least, value);
        else if (modifier.operation == Operation::ClampMaximum)
            most = std::min(most, value);
        else if (modifier.operation != Operation::Override)
            sum(modifier.operation) += value;
        else if (!winner || modifier.priority >= winner->priority)
            winner = &modifier;
    }
    // An override replaces the whole calculation, the clamps too. Among several the highest
    // priority wins, and on a tie the one listed last.
    if (winner) return winner->magnitude * magnitude;
    const float base = baseValue + sum(Operation::BaseValueAdd);
    // The percentages are summed, not compounded. With base 100, FlatAdd 20, BasePercentAdd 0.1,
    // PercentAdd 0.5 and Multiply 2 at magnitude 1, percent is 1.5, flat is 120 + 10 = 130, and
    // the result is 2 * 195 = 390.
    const float percent = sum(Operation::TotalPercentAdd) + (sum(Operation::PercentAdd) + 1);
    const float flat = (sum(Operation::FlatAdd) + base) + sum(Operation::BasePercentAdd) * base;
    // The upper limit is applied last, so it wins if the two limits cross: least 50 and most 30
    // give 30.
    return std::min(std::max(factor * (percent * flat), least), most);
}

}  // namespace

// Exactly -1 inherits the defined period; other negative numbers, infinities and NaN throw,
// wherever they came from. Zero passes and means that the effect has no periodic execution.
float ActiveGameplayEffectContainer::ResolvePeriod(const GameplayEffectSpec& spec,
                                                   const Definition& definition) {
    const float period = spec.period == -1 ? definition.Period() : spec.period;
    if (!std::isfinite(period) || period < 0)
        engine::ThrowArgument("效果运行期周期必须为有限非负数，Spec 的 -1 表示继承定义值。");
    return period;
}

// The first reason found is the one reported, so the order of the tests decides what the caller
// learns. It also protects the later ones: the id must be within 1 to Count before the catalog is
// asked, and the custom rule runs only when all the general rules have passed.
EffectRejectReason ActiveGameplayEffectContainer::FindRefusal(const GameplayEffectSpec& spec) const {
    if (!owner_.IsOperational()) return EffectRejectReason::InvalidTarget;
    if (!World().Entities().IsValid(spec.source.entity)) return EffectRejectReason::InvalidSource;
    const GameplayEffectCatalog& effects = World().Catalogs().effects;
    if (spec.effectRuntimeId.value < 1 || spec.effectRuntimeId.value > effects.Count())
        return EffectRejectReason::InvalidDefinition;
    const Definition& definition = effects.Get(spec.effectRuntimeId);
    const GameplayTagContainer& tags = owner_.Tags();
    if (!definition.ApplicationRequirements().Matches(tags)) return EffectRejectReason::ApplicationTags;
    // The emptiness test keeps a definition without blocking tags from being refused here,
    // whatever Matches answers for an empty requirement.
    if (!definition.BlockedByTags().IsEmpty() && definition.BlockedByTags().Matches(tags))
        return EffectRejectReason::BlockedTags;
    if (owner_.ImmunityTags().CoversAny(definition.EffectTags())) return EffectRejectReason::Immunity;
    // The context carries an empty handle and no state, because at this point the application has
    // no active effect of its own.
    if (!definition.Logic().CanApply(Context{&owner_, {}, &definition, nullptr}, spec))
        return EffectRejectReason::CustomRule;
    return EffectRejectReason::None;
}

// The definition is looked up only after FindRefusal has checked its id. An instant effect takes
// no slot and is not matched by key; any other merges into the live effect with the same stack
// key, or becomes a new one.
EffectApplyResult ActiveGameplayEffectContainer::Apply(const GameplayEffectSpec& spec) {
    if (const EffectRejectReason refusal = FindRefusal(spec); refusal != EffectRejectReason::None) {
        // A refused application has no effect to report, so a blank record carries just its
        // source, and the reason travels as the event's number.
        ActiveGameplayEffect nothing;
        nothing.source = spec.source;
        QueueEvent(GameplayEventType::EffectRejected, nothing, 0, static_cast<std::int32_t>(refusal));
        return EffectApplyResult::Rejected(refusal);
    }
    const Definition& definition = World().Catalogs().effects.Get(spec.effectRuntimeId);
    if (definition.DurationType() == GameplayEffectDurationType::Instant)
        return ExecuteInstant(spec, definition);
    const EffectStackKey key = MakeStackKey(spec, definition);
    // The handle is passed on instead of the pointer, since hooks during the merge may end the
    // effect.
    if (const ActiveGameplayEffect* live = FindByKey(key)) return Merge(live->handle, spec, definition);
    return Add(spec, definition, key, nullptr);
}

// --- At once ---

EffectApplyResult ActiveGameplayEffectContainer::ExecuteInstant(const GameplayEffectSpec& spec,
                                                                const Definition& definition) {
    AttributeSet& attributes = owner_.Attributes();
    // All base values change within one transaction, and it is finished before OnInstant runs, so
    // that hook works with the attributes as changed.
    if (const auto modifiers = definition.Modifiers(); !modifiers.empty())
        attributes.RunTransaction([&] {
            for (std::size_t i = 0; i < modifiers.size(); ++i) {
                const GameplayAttributeId attribute = modifiers[i].attribute;
                const auto before = modifiers.first(i);
                // ChangedBaseValue folds in all modifiers of an attribute at once, so an attribute
                // is handled only at its first appearance. With two additions of 10 on a base of
                // 100, the first turn gives 120; without this test the second would make it 140.
                if (std::any_of(before.begin(), before.end(),
                                [&](const auto& m) { return m.attribute == attribute; }))
                    continue;
                attributes.SetBaseValue(attribute, ChangedBaseValue(attributes.GetBaseValue(attribute),
                                                                    attribute, definition, spec.magnitude));
            }
        });
    definition.Logic().OnInstant(Context{&owner_, {}, &definition, nullptr}, spec);
    // This record exists only for the cue and the event. No slot is taken, so its handle stays
    // empty and the result returns none.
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
    // A custom rule is asked with 0 previous stacks. A restored effect skips it, because its spec
    // already tells the stack count and a second calculation could alter it.
    if (!restored && stacking.magnitudePolicy == GameplayEffectStackMagnitudePolicy::Custom)
        requested = std::max(1, definition.Logic().CalculateCustomStack(before, spec, 0));
    const bool overflows = requested > stacking.maximumStacks;
    // These two policies both refuse a new effect, as there is nothing yet to remove. The hook
    // gets the context without a handle. Other policies go on with the maximum: 7 requested of at
    // most 5 gives 5 stacks and the status Overflowed.
    if (overflows && (stacking.overflowPolicy == GameplayEffectOverflowPolicy::Reject ||
                      stacking.overflowPolicy == GameplayEffectOverflowPolicy::RemoveEffect)) {
        definition.Logic().OnOverflow(before, spec);
        return {.status = EffectApplyStatus::Overflowed, .rejectReason = EffectRejectReason::Overflow};
    }

    // Nothing has changed so far; from here on a failure takes back what was done.
    const std::int32_t stacks = std::min(requested, stacking.maximumStacks);
    ICustomEffectStateFactory* const factory = definition.CustomStateFactory();
    ICustomEffectState* state = factory ? factory->Rent() : nullptr;
    EffectHandle handle;
    bool hookHasRun = false;
    try {
        // The saved data goes into the rented state before a slot is taken. A factory without
        // persistence makes this cast throw, which ends in the catch block below.
        if (state && restored)
            dynamic_cast<ICustomEffectStatePersistence&>(*factory).Restore(*state, restored->saved->data,
                                                                           *restored->entities);
        // Resolved before Occupy, so that an invalid period is found while there is no slot or
        // grant to take back.
        const float period = ResolvePeriod(spec, definition);
        handle = Occupy(key, std::exchange(state, nullptr), restored != nullptr);
        Fill(*Find(handle), spec, definition, stacks, period);
        RecordSource(*Find(handle), spec.source.entity);
        GrantTagsAndModifiers(handle, definition);
        // Listeners to the granted tags and modifiers may already have ended the effect. Then
        // nothing is scheduled or announced, and the handle returned below is stale, so callers
        // must not take it for a live one.
        if (Slot* live = Find(handle)) {
            // This has to come after Fill, which sets the times of a fresh effect, and before
            // RefreshSchedule, which must see the restored ones.
            if (restored) SetRemainingTimes(live->effect, *restored);
            RefreshSchedule(live->effect);
            // Set before the call, because a hook that throws halfway has run all the same, and
            // Rollback must know.
            hookHasRun = true;
            AnnounceAdded(handle, spec, definition, requested, restored);
        }
    } catch (...) {
        const std::exception_ptr first = std::current_exception();
        FirstFailure ignored;  // the failure that led here tells more
        // The state is still held here only if the failure came before it was passed to Occupy.
        if (state) ReturnCustomState(*factory, state, ignored);
        ignored.Run([&] { Rollback(handle, hookHasRun); });
        std::rethrow_exception(first);
    }
    return {.status = overflows ? EffectApplyStatus::Overflowed : EffectApplyStatus::Added,
            .handle = handle,
            .currentStackCount = stacks};
}

// The handle joins the slot's index with its generation, which comes from the world, so a handle
// to an earlier user of the same slot can be told apart. The full key is kept in the effect, its
// hash beside the handle in keys_.
EffectHandle ActiveGameplayEffectContainer::Occupy(const EffectStackKey& key, ICustomEffectState* state,
                                                   bool isRestored) {
    const std::int32_t index = slots_.Rent(World().RentRuntimeHandleGeneration());
    const EffectHandle handle(index, slots_.Generation(index));
    Slot& slot = slots_[index];
    slot.isRestored = isRestored;
    slot.effect.handle = handle;
    slot.effect.stackKey = key;
    slot.effect.customState = state;
    keys_.push_back({key.GetHashCode(), handle});
    return handle;
}

// Saved times are remainders, turned here into points on the present clock. A negative remainder
// means never and zero means due now: at time 100, 2.5 gives 102.5 and -1 gives infinity.
void ActiveGameplayEffectContainer::SetRemainingTimes(ActiveGameplayEffect& effect,
                                                      const RestoredState& restored) const {
    const double now = Now();
    const auto after = [now](double seconds) { return seconds < 0 ? kNever : now + seconds; };
    effect.expirationTime = after(restored.remainingDuration);
    effect.nextPeriodicTime = after(restored.remainingPeriod);
}

// Writes plain values only and calls no hook. Tags, modifiers and the schedule follow in Add, once
// the record is complete.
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
    // The definition's type decides, not the number: an effect that is not of type Duration does
    // not expire even if its duration is finite. With the infinite flag the sum itself becomes
    // infinite.
    effect.expirationTime = definition.DurationType() == GameplayEffectDurationType::Duration
                                ? now + static_cast<double>(effect.duration)
                                : kNever;
    effect.period = period;
    // At time 10 with a period of 2, the first execution is due at 10 if the definition wants one
    // on application, otherwise at 12.
    effect.nextPeriodicTime = period == 0                                 ? kNever
                              : definition.ExecutePeriodicOnApplication() ? now
                                                                          : now + static_cast<double>(period);
    // Judged before the effect's own tags are granted, so those do not count here.
    effect.isInhibited = !definition.OngoingRequirements().Matches(owner_.Tags());
}

void ActiveGameplayEffectContainer::GrantTagsAndModifiers(EffectHandle handle, const Definition& definition) {
    // Each is counted before it is given, because its listeners may fail or end the effect.
    const auto grant = [&](std::span<const GameplayTagId> tags, std::int32_t Slot::*count,
                           GameplayTagContainer& container) {
        for (const GameplayTagId tag : tags) {
            // Looked up anew for each tag, since a listener to the previous one may have ended the
            // effect; the remaining tags are then left out.
            Slot* slot = Find(handle);
            if (!slot) return;
            ++(slot->*count);
            container.AddTag(tag);
        }
    };
    if (definition.GrantedTags().empty() && definition.ImmunityTags().empty() &&
        definition.Modifiers().empty())
        return;
    // One transaction spans tags, immunities and modifiers, so the attributes take the whole grant
    // as a single change.
    owner_.Attributes().RunTransaction([&] {
        grant(definition.GrantedTags(), &Slot::grantedTagCount, owner_.Tags());
        grant(definition.ImmunityTags(), &Slot::immunityTagCount, owner_.ImmunityTags());
        AddModifiers(handle);
    });
}

// The handle must be live on entry. Each hook may end the effect, so it is checked or looked up
// again before later steps that need it.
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
    // A restored effect was already announced in its former life: it shows its added cue again
    // only if that cue persists, and it queues no EffectAdded event.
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
    const GameplayEffectStackingPolicy& stacking = definition.Stacking();
    GameplayEffectLogic& logic = definition.Logic();
    const Context context = ContextOf(*TryGet(handle));
    const std::int32_t previous = TryGet(handle)->stackCount;
    // The custom rule sees the present count, unlike in Add, where it sees 0. Its answer may be
    // below 1 and is raised by the clamp further down.
    const std::int32_t combined =
        stacking.magnitudePolicy == GameplayEffectStackMagnitudePolicy::Custom
            ? logic.CalculateCustomStack(context, spec, previous)
            : CombineStacks(stacking.magnitudePolicy, previous, IncomingStacks(spec));
    const bool overflows = combined > stacking.maximumStacks;
    if (overflows)
        if (const auto refusal = HandleOverflow(context, spec, previous)) return *refusal;

    // With 4 stacks, 3 added and a maximum of 5, combined is 7 and current 5: the result says
    // Overflowed, from 4 to 5. At 5 already, the count stays and NotifyStackChange is not called.
    const std::int32_t current = engine::Clamp(combined, 1, stacking.maximumStacks);
    TakeOver(handle, spec, definition, current);
    // When a hook or listener ended the effect in the midst of this, the application is used up with it.
    if (!Find(handle)) return {.status = EffectApplyStatus::Merged, .previousStackCount = previous};
    logic.OnMerged(context, spec, previous, current);
    // OnMerged may have ended the effect, in which case there is no record left to report.
    if (const ActiveGameplayEffect* live = TryGet(handle))
        QueueEvent(GameplayEventType::EffectMerged, *live, live->magnitude, current);
    if (current != previous) NotifyStackChange(handle, previous);
    return {overflows ? EffectApplyStatus::Overflowed : EffectApplyStatus::Merged, handle,
            EffectRejectReason::None, previous, current};
}

// Nothing when the merge goes on, with as many stacks as there may be.
std::optional<EffectApplyResult> ActiveGameplayEffectContainer::HandleOverflow(const Context& context,
                                                                               const GameplayEffectSpec& spec,
                                                                               std::int32_t previousStacks) {
    const EffectHandle handle = context.effect;
    const GameplayEffectStackingPolicy& stacking = context.definition->Stacking();
    context.definition->Logic().OnOverflow(context, spec);
    Slot* const slot = Find(handle);
    // This happens before the policy is looked at, so even an application that is then rejected
    // can renew the duration. The slot is fetched after the hook, which may have ended the effect.
    if (slot && stacking.refreshDurationOnOverflow) {
        RefreshDuration(slot->effect, spec, *context.definition);
        RefreshSchedule(slot->effect);
    }
    if (stacking.overflowPolicy == GameplayEffectOverflowPolicy::Reject)
        return EffectApplyResult{EffectApplyStatus::Overflowed, handle, EffectRejectReason::Overflow,
                                 previousStacks, previousStacks};
    if (stacking.overflowPolicy != GameplayEffectOverflowPolicy::RemoveEffect) return {};
    Remove(handle, GameplayEffectRemovalReason::Overflow);
    return EffectApplyResult{.status = EffectApplyStatus::Overflowed, .previousStackCount = previousStacks};
}

// The effect goes on as the latest application wants it. Its own source stays.
void ActiveGameplayEffectContainer::TakeOver(EffectHandle handle, const GameplayEffectSpec& spec,
                                             const Definition& definition, std::int32_t stacks) {
    using Refresh = GameplayEffectDurationRefreshPolicy;
    Slot* slot = Find(handle);
    if (!slot) return;
    ActiveGameplayEffect& effect = slot->effect;
    // Both comparisons need the old values, so they must stand before the assignments.
    const bool stacksChange = stacks != effect.stackCount;
    const bool modifiersChange =
        stacksChange || effect.level != spec.level || effect.magnitude != spec.magnitude;
    effect.stackCount = stacks;
    effect.level = spec.level;
    effect.magnitude = spec.magnitude;
    RecordSource(*slot, spec.source.entity);
    const Refresh refresh = definition.Stacking().durationRefreshPolicy;
    // OnStackChanged renews only when the count really moved, so another application at the
    // maximum leaves the time alone. Every other policy except Never renews on each merge.
    if (refresh == Refresh::OnStackChanged ? stacksChange : refresh != Refresh::Never)
        RefreshDuration(effect, spec, definition);
    if (definition.Stacking().periodRefreshPolicy == GameplayEffectPeriodRefreshPolicy::Reset)
        RestartPeriod(effect, spec, definition);
    // Rebuilding may set off listeners that end the effect, so the slot is fetched again and the
    // earlier reference is not used after this.
    if (modifiersChange) RebuildModifiers(handle);
    slot = Find(handle);
    if (slot) RefreshSchedule(slot->effect);
}

void ActiveGameplayEffectContainer::RefreshDuration(ActiveGameplayEffect& effect,
                                                    const GameplayEffectSpec& spec,
                                                    const Definition& definition) {
    if (definition.DurationType() != GameplayEffectDurationType::Duration) return;
    const double now = Now();
    // With 3 seconds left and 5 incoming at time 100, accumulation gives 8 and expiry at 108; time
    // already overdue counts as 0. Without the flag, PreserveLongest compares full lengths, not
    // what is left: a stored 10 against 5 restarts at 10.
    float duration = ResolveDuration(spec, definition);
    if (HasAny(spec.flags, GameplayEffectSpecFlags::AccumulateDurationOnRefresh))
        duration += static_cast<float>(std::max(0.0, effect.expirationTime - now));
    else if (definition.Stacking().durationRefreshPolicy ==
             GameplayEffectDurationRefreshPolicy::OnSuccessfulApplicationPreserveLongest)
        duration = std::max(effect.duration, duration);
    effect.duration = duration;
    effect.expirationTime = now + static_cast<double>(duration);
}

// The next execution is a full period away, even for effects that execute on application, because
// that rule is read only in Fill. An invalid period throws.
void ActiveGameplayEffectContainer::RestartPeriod(ActiveGameplayEffect& effect,
                                                  const GameplayEffectSpec& spec,
                                                  const Definition& definition) {
    effect.period = ResolvePeriod(spec, definition);
    effect.nextPeriodicTime = effect.period == 0 ? kNever : Now() + static_cast<double>(effect.period);
}

}  // namespace game
