// The world's calls about effects: run at once, or queued while the world is busy.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/diagnostics/rejection_history.h"
#include "combat/ability_system/world/effect_restoration.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/scratch_list.h"

namespace game {
namespace {

// The count may cover just the front of the span: with five specs, 0 to 5 pass, while -1 and 6
// throw.
void RequireCount(std::span<const GameplayEffectSpec> specs, std::int32_t count) {
    if (count < 0 || static_cast<std::size_t>(count) > specs.size()) engine::ThrowOutOfRange("count");
}

}  // namespace

EffectApplyResult GameplayAbilitySystemWorld::ApplyEffect(EntityHandle target,
                                                          const GameplayEffectSpec& spec) {
    // Only an open operation or a running flush defers the call. An attribute transaction alone
    // does not, so the effect is then applied at once and the result is the real one.
    if (CommandsAreDeferred()) {
        commandBuffer_.Enqueue(commands::ApplyEffect{target, spec});
        return EffectApplyResult::Queued();
    }
    return RunOperation([&] { return ApplyEffectImmediate(target, spec); });
}

EffectApplyResult GameplayAbilitySystemWorld::ApplyEffectImmediate(EntityHandle target,
                                                                   const GameplayEffectSpec& spec) {
    if (AbilitySystemComponent* component = TryGet(target)) return component->ApplyEffectInternal(spec);
    // With no component to refuse the spec, the world builds and records the rejection itself, so
    // a bad target still shows up in the history.
    const auto result = EffectApplyResult::Rejected(EffectRejectReason::InvalidTarget);
    rejections_->RecordEffect(clock_->Time(), target, spec, result);
    return result;
}

void GameplayAbilitySystemWorld::ApplyEffects(EntityHandle target, std::span<const GameplayEffectSpec> specs,
                                              std::int32_t count) {
    RequireCount(specs, count);
    // An empty list opens no operation and therefore can't set off a flush.
    if (count == 0) return;
    specs = specs.first(static_cast<std::size_t>(count));
    if (CommandsAreDeferred()) {
        // Each spec becomes a command of its own, in the caller's order. The results are not
        // reported back, here or below.
        for (const GameplayEffectSpec& spec : specs)
            commandBuffer_.Enqueue(commands::ApplyEffect{target, spec});
        return;
    }
    // Hooks may grow the list that the caller's span looks into.
    const engine::ScratchList<GameplayEffectSpec> copy;
    // Only the first count specs are copied, as the span was cut down above.
    copy->assign(specs.begin(), specs.end());
    // One operation spans the whole list, so commands queued by the first effect wait until the
    // last one has been applied.
    RunOperation([&] {
        for (const GameplayEffectSpec& spec : copy) ApplyEffectImmediate(target, spec);
    });
}

void GameplayAbilitySystemWorld::ApplyEffects(EntityHandle target, std::span<const GameplayEffectSpec> specs,
                                              std::int32_t count, IGameplayEffectSpecResolver* resolver) {
    // The empty braces pass a default context.
    ApplyEffects(target, specs, count, {}, resolver);
}

void GameplayAbilitySystemWorld::ApplyEffects(EntityHandle target, std::span<const GameplayEffectSpec> specs,
                                              std::int32_t count, GameplayEffectSpecResolveContext context,
                                              IGameplayEffectSpecResolver* resolver) {
    RequireCount(specs, count);
    // Checked before the count, so a null resolver throws even for an empty list.
    if (!resolver) engine::ThrowArgumentNull("resolver");
    if (count == 0) return;
    specs = specs.first(static_cast<std::size_t>(count));
    if (CommandsAreDeferred()) {
        // The command keeps the spec unresolved, so the resolver runs only when the queue gets
        // there and sees the state of that moment.
        for (const GameplayEffectSpec& spec : specs)
            commandBuffer_.Enqueue(commands::ResolveAndApplyEffect{target, spec, context, resolver});
        return;
    }
    const engine::ScratchList<GameplayEffectSpec> copy;
    copy->assign(specs.begin(), specs.end());
    RunOperation([&] {
        // Each spec is resolved just before it is applied, so the second is resolved against the
        // state that the first left behind.
        for (const GameplayEffectSpec& spec : copy) ResolveAndApplyEffect(target, spec, context, *resolver);
    });
}

void GameplayAbilitySystemWorld::ResolveAndApplyEffect(EntityHandle target, const GameplayEffectSpec& spec,
                                                       GameplayEffectSpecResolveContext context,
                                                       IGameplayEffectSpecResolver& resolver) {
    GameplayEffectSpec resolved;
    // When the resolver declines, nothing is applied and no rejection is recorded here.
    if (resolver.TryResolve(target, spec, context, resolved)) ApplyEffectImmediate(target, resolved);
}

// Returns nothing: the outcome is kept in the application, which the caller shares.
void GameplayAbilitySystemWorld::ApplyEffectApplication(
    const std::shared_ptr<GameplayEffectApplication>& application, const GameplayEffectSpec& spec) {
    ThrowIfDisposed();
    if (CommandsAreDeferred()) {
        commandBuffer_.Enqueue(commands::ApplyEffectApplication{application, spec});
        return;
    }
    RunOperation([&] { ExecuteEffectApplication(*application, spec); });
}

void GameplayAbilitySystemWorld::ExecuteEffectApplication(GameplayEffectApplication& application,
                                                          const GameplayEffectSpec& spec) {
    // The application may have been settled while its command waited; applying it again would put
    // a second effect on the target.
    if (!application.IsPending()) return;
    // The closing step is the first argument but runs last, as in RunOperation. If applying throws
    // before Complete is reached, the application is still abandoned and doesn't stay pending for
    // good.
    RunBracketed([&] { application.AbandonPending(); },
                 [&] { application.Complete(ApplyEffectImmediate(application.Target(), spec)); });
}

bool GameplayAbilitySystemWorld::RemoveEffect(EntityHandle target, EffectHandle effect,
                                              GameplayEffectRemovalReason reason) {
    if (CommandsAreDeferred()) {
        commandBuffer_.Enqueue(commands::RemoveEffect{target, effect, reason});
        // True means only that the removal was queued; neither the target nor the effect has been
        // looked up yet. Run at once, the call gives false when the target has no component or the
        // removal fails.
        return true;
    }
    return RunOperation([&] { return RemoveEffectImmediate(target, effect, reason); });
}

bool GameplayAbilitySystemWorld::RemoveEffectImmediate(EntityHandle target, EffectHandle effect,
                                                       GameplayEffectRemovalReason reason) {
    AbilitySystemComponent* component = TryGet(target);
    return component && component->Effects().Remove(effect, reason);
}

bool GameplayAbilitySystemWorld::SetEffectStackCount(EntityHandle target, EffectHandle effect,
                                                     std::int32_t count,
                                                     GameplayEffectRemovalReason reasonWhenZero) {
    if (CommandsAreDeferred()) {
        // The removal reason travels with the count, since whether it is needed shows only when
        // the command runs.
        commandBuffer_.Enqueue(commands::SetEffectStackCount{target, effect, count, reasonWhenZero});
        return true;
    }
    return RunOperation([&] { return SetEffectStackCountImmediate(target, effect, count, reasonWhenZero); });
}

bool GameplayAbilitySystemWorld::SetEffectStackCountImmediate(EntityHandle target, EffectHandle effect,
                                                              std::int32_t count,
                                                              GameplayEffectRemovalReason reasonWhenZero) {
    AbilitySystemComponent* component = TryGet(target);
    return component && component->Effects().SetStackCount(effect, count, reasonWhenZero);
}

bool GameplayAbilitySystemWorld::SetEffectMagnitude(EntityHandle target, EffectHandle effect,
                                                    float magnitude) {
    if (CommandsAreDeferred()) {
        commandBuffer_.Enqueue(commands::SetEffectMagnitude{target, effect, magnitude});
        // As with removal, true here promises no change: the unit or the effect may be gone when
        // the command runs.
        return true;
    }
    return RunOperation([&] { return SetEffectMagnitudeImmediate(target, effect, magnitude); });
}

bool GameplayAbilitySystemWorld::SetEffectMagnitudeImmediate(EntityHandle target, EffectHandle effect,
                                                             float magnitude) {
    AbilitySystemComponent* component = TryGet(target);
    return component && component->Effects().SetMagnitude(effect, magnitude);
}

bool GameplayAbilitySystemWorld::SetEffectApplicationMagnitude(
    const std::shared_ptr<GameplayEffectApplication>& application, float magnitude) {
    // A null or invalid application gives false even while the world is busy, so nothing is queued
    // for it.
    if (!application || !application->IsValid()) return false;
    if (CommandsAreDeferred()) {
        // The queue gets the application itself, not the target and effect handle read from it
        // now.
        commandBuffer_.Enqueue(commands::SetEffectApplicationMagnitude{application, magnitude});
        return true;
    }
    // Goes through the public call, which opens the operation.
    return SetEffectMagnitude(application->Target(), application->Result().handle, magnitude);
}

// An effect that falls due after its owner has gone is skipped. Otherwise it runs at once in an
// operation, with the time passed in by the caller and not a fresh reading of the clock.
void GameplayAbilitySystemWorld::ProcessScheduledEffect(EntityHandle owner, EffectHandle effect, double now) {
    if (AbilitySystemComponent* component = TryGet(owner))
        RunOperation([&] { component->Effects().ProcessScheduled(effect, now); });
}

void GameplayAbilitySystemWorld::RequestEffectReevaluation(EntityHandle target) {
    // A restoration holds re-evaluation back even at a safe point, when nothing else would defer
    // it.
    if (restoration_ || CommandsAreDeferred()) return QueueEffectReevaluation(target);
    RunOperation([&] { ReevaluateEffectsImmediate(target); });
}

// During a restoration the batch takes the request and the command queue stays untouched.
// Otherwise the world id is tested before the mark is set, so a handle from another world leaves
// no mark. Three requests for one unit queue one command: the first Add succeeds and the other two
// find the mark. The mark has to be cleared once the command is taken up, or later requests for
// that unit would be lost.
void GameplayAbilitySystemWorld::QueueEffectReevaluation(EntityHandle target) {
    if (restoration_) return restoration_->Record(target);
    // At most one waits for each unit.
    if (target.worldId == id_ && queuedReevaluations_.Add(target))
        commandBuffer_.Enqueue(commands::ReevaluateEffects{target});
}

// The unit is looked up only when the work is done, so one destroyed while its request waited is
// passed over.
void GameplayAbilitySystemWorld::ReevaluateEffectsImmediate(EntityHandle target) {
    if (AbilitySystemComponent* component = TryGet(target)) component->ReevaluateEffectsInternal();
}

}  // namespace game
