// When effects act, pause and expire.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/effects/active_effect_container.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <cmath>
#include <limits>

namespace game {
namespace {

constexpr double kNever = std::numeric_limits<double>::infinity();
constexpr double kTolerance = GameplayEffectScheduler::DueTimeEpsilon;

}  // namespace

// Never earlier than there is something to do: the scheduler calls again in the same tick for a time that has
// come, and would spend all its calls on this effect. So a period that is skipped for the end doesn't count,
// nor does an end (from a saved game, say) of an effect that has none.
double ActiveGameplayEffectContainer::DueTime(const ActiveGameplayEffect& effect) const {
    const bool expires = DefinitionOf(effect).DurationType() == GameplayEffectDurationType::Duration;
    const double end = expires ? effect.expirationTime : kNever;
    // An effect with neither a period nor an end compares infinity with infinity and yields
    // kNever, which RefreshSchedule takes as nothing to schedule.
    return effect.nextPeriodicTime >= end - kTolerance ? end : effect.nextPeriodicTime;
}

// Brings the scheduler in line with the effect's times, so it has to run after each change to
// them. A finite time moves the existing node or makes a new one; an infinite one takes the node
// away.
void ActiveGameplayEffectContainer::RefreshSchedule(ActiveGameplayEffect& effect) {
    GameplayEffectScheduler& scheduler = World().Scheduler();
    const double due = DueTime(effect);
    if (std::isfinite(due)) {
        // Update may refuse a handle that looks valid. The effect then gets a fresh node, and the
        // old handle is overwritten.
        if (!effect.scheduler.IsValid() || !scheduler.Update(effect.scheduler, due))
            effect.scheduler = scheduler.Schedule(owner_.Owner(), effect.handle, due);
    } else if (effect.scheduler.IsValid()) {
        // The handle is emptied as the node goes, so a later refresh schedules anew instead of
        // updating a removed node.
        scheduler.Remove(std::exchange(effect.scheduler, {}));
    }
}

// Does at most one thing per call: one period, or the end, or just a new schedule. A period before
// the end goes first even if both have come. With the next period at 9, the end at 10 and now at
// 10, this call executes the period and reschedules; DueTime then gives 10, and the next call
// expires the effect.
void ActiveGameplayEffectContainer::ProcessScheduled(EffectHandle handle, double now) {
    Slot* const slot = Find(handle);
    if (!slot) return;
    ActiveGameplayEffect& effect = slot->effect;
    const Definition& definition = DefinitionOf(effect);
    const bool expires = definition.DurationType() == GameplayEffectDurationType::Duration;
    const double due = now + kTolerance;
    const bool periodIsDue = effect.period > 0 && effect.nextPeriodicTime <= due;
    // A period that ends with the effect is not executed.
    if (periodIsDue && !(expires && effect.nextPeriodicTime >= effect.expirationTime - kTolerance))
        return ExecutePeriod(handle, now);
    // A call that finds neither a period nor the end due only puts the effect back on the
    // schedule.
    if (expires && due >= effect.expirationTime)
        Remove(handle, GameplayEffectRemovalReason::Expired);
    else
        RefreshSchedule(effect);
}

// The handle must belong to a live effect, because the result of Find is used unchecked. An
// inhibited effect still moves on to its next period, but without hook, cue or event.
void ActiveGameplayEffectContainer::ExecutePeriod(EffectHandle handle, double now) {
    ActiveGameplayEffect& effect = Find(handle)->effect;
    const Definition& definition = DefinitionOf(effect);
    const bool keepsPhase =
        definition.PeriodExecutionPolicy() == GameplayEffectPeriodExecutionPolicy::CatchUp;
    // Moved on before the hook runs, so a hook that throws doesn't get the same period again. With
    // a period of 2 that was due at 10 and is handled at 13, CatchUp gives 12, which is already
    // due and executes next; otherwise the next one is at 15.
    effect.nextPeriodicTime =
        (keepsPhase ? effect.nextPeriodicTime : now) + static_cast<double>(effect.period);
    FirstFailure failure;
    if (!effect.isInhibited)
        failure.Run([&] {
            definition.Logic().OnPeriodic(ContextOf(effect));
            // The hook may have removed its own effect, so it is looked up again by handle before
            // the cue and the event read it.
            if (const ActiveGameplayEffect* live = TryGet(handle)) {
                QueueCue(definition.Cues().periodic, GameplayCueEvent::Periodic, *live);
                QueueEvent(GameplayEventType::EffectPeriodic, *live, live->magnitude, live->stackCount);
            }
        });
    // Runs after a failed hook too: without it the effect would lose its place in the schedule.
    // The failure is only passed on afterwards.
    if (Slot* live = Find(handle)) RefreshSchedule(live->effect);
    failure.ThrowIfAny();
}

bool ActiveGameplayEffectContainer::RestoreTiming(EffectHandle handle, double remainingDuration,
                                                  double remainingPeriod) {
    // Infinity is refused as well, although it is what kNever holds: callers ask for no end with a
    // negative number.
    if (!std::isfinite(remainingDuration) || !std::isfinite(remainingPeriod))
        engine::ThrowArgument("恢复时序必须为有限数值，-1 表示无期限。");
    Slot* const slot = Find(handle);
    if (!slot) return false;
    const double now = Now();
    // Remaining times count from the present. With now at 100, 5 gives an end at 105 and 0 an end
    // that is due at once.
    slot->effect.expirationTime = remainingDuration < 0 ? kNever : now + remainingDuration;
    // A negative remaining period makes the period due now. For an effect without a period the
    // argument has no influence.
    slot->effect.nextPeriodicTime = slot->effect.period > 0 ? now + std::max(0.0, remainingPeriod) : kNever;
    RefreshSchedule(slot->effect);
    return true;
}

// Removal is judged before inhibition, so an effect that has to go isn't switched on or off first.
// The owner's tags are read anew for each slot, since a removal or a hook earlier in the pass may
// have changed them.
void ActiveGameplayEffectContainer::ReevaluateTagRequirements() {
    for (std::int32_t i = 0; i < slots_.SlotCount(); ++i) {
        if (!slots_.IsActive(i) || slots_[i].isEnding) continue;
        ActiveGameplayEffect& effect = slots_[i].effect;
        // Copied because RebuildModifiers may lead to the end of the effect; the lookup below then
        // finds nothing and the hook is left out.
        const EffectHandle handle = effect.handle;
        const Definition& definition = DefinitionOf(effect);
        if (!definition.RemovalRequirements().IsEmpty() &&
            definition.RemovalRequirements().Matches(owner_.Tags())) {
            Remove(handle, GameplayEffectRemovalReason::RemovalTagMatched);
            continue;
        }
        const bool isInhibited = !definition.OngoingRequirements().Matches(owner_.Tags());
        // Only a real change rebuilds modifiers and calls the hook, so repeated passes with the
        // same tags cost nothing more.
        if (isInhibited == effect.isInhibited) continue;
        effect.isInhibited = isInhibited;
        RebuildModifiers(handle);
        if (const ActiveGameplayEffect* live = TryGet(handle))
            definition.Logic().OnInhibitionChanged(ContextOf(*live), isInhibited);
    }
}

}  // namespace game
