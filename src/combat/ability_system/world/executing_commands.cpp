// What each queued command does when its turn comes. The working through of the queue makes every call from
// inside wait its own turn, so no command needs an operation around it.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/damage/combat_pipeline.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"

namespace game {

// The visitor has one overload for each kind of command, so a kind added to the variant without
// one does not compile. Commands are passed by reference and stay with WorkThroughQueue, which
// gives back what they hold afterwards, whether or not they failed.
void GameplayAbilitySystemWorld::Execute(GameplayCommand& command) {
    struct Run {
        GameplayAbilitySystemWorld& world;

        void operator()(std::monostate) const {}
        void operator()(commands::ApplyEffect& c) const { world.ApplyEffectImmediate(c.target, c.spec); }
        void operator()(commands::ApplyEffectApplication& c) const {
            world.ExecuteEffectApplication(*c.application, c.spec);
        }
        void operator()(commands::ResolveAndApplyEffect& c) const {
            world.ResolveAndApplyEffect(c.target, c.spec, c.context, *c.resolver);
        }
        void operator()(commands::RemoveEffect& c) const {
            world.RemoveEffectImmediate(c.target, c.effect, c.reason);
        }
        void operator()(commands::SetEffectStackCount& c) const {
            world.SetEffectStackCountImmediate(c.target, c.effect, c.count, c.reasonWhenZero);
        }
        void operator()(commands::SetEffectMagnitude& c) const {
            world.SetEffectMagnitudeImmediate(c.target, c.effect, c.magnitude);
        }
        void operator()(commands::SetEffectApplicationMagnitude& c) const {
            // Asked now and not at queueing, because commands ahead of this one may have changed
            // what became of the application. Its target and handle are read at this moment for
            // the same reason.
            if (c.application->IsValid())
                world.SetEffectMagnitudeImmediate(c.application->Target(), c.application->Result().handle,
                                                  c.magnitude);
        }
        void operator()(commands::Damage& c) const { world.combat_->SubmitDamage(c.request); }
        void operator()(commands::Healing& c) const {
            world.combat_->SubmitHealing(c.source, c.target, c.amount);
        }
        void operator()(commands::Event& c) const { world.DispatchTo(c.target, c.event); }
        void operator()(commands::Cue& c) const { world.ExecuteCueImmediate(c.target, c.request); }
        void operator()(commands::SpawnProjectile& c) const { world.SpawnProjectileImmediate(c.request); }
        void operator()(commands::ReevaluateEffects& c) const {
            // The mark goes before the work starts, so that a change made during the re-evaluation
            // can queue another one instead of being taken for the one already running.
            world.queuedReevaluations_.Remove(c.target);
            world.ReevaluateEffectsImmediate(c.target);
        }
        // Death and disabling take the same path and differ only in the reason that ended
        // abilities are given.
        void operator()(commands::MarkOwnerDead& c) const {
            world.DeactivateOwner(c.target, AbilityEndReason::OwnerDied);
        }
        void operator()(commands::DisableOwner& c) const {
            world.DeactivateOwner(c.target, AbilityEndReason::OwnerDisabled);
        }
        void operator()(commands::DestroyAbilitySystem& c) const { world.DestroyImmediate(c.target); }
        void operator()(commands::CommitState& c) const { world.CommitState(*c.command); }
    };
    std::visit(Run{*this}, command);
}

// --- State commands ---

void GameplayAbilitySystemWorld::SubmitStateCommand(GameplayStateCommandPtr command) {
    ThrowIfDisposed();
    // Refused here, where the caller can still be told; CommitState dereferences the pointer later
    // without asking.
    if (!command) engine::ThrowArgumentNull("command");
    commandBuffer_.Enqueue(commands::CommitState{std::move(command)});
    // In an idle world the command runs before this call returns. Inside an operation or a flush
    // it stays queued until its turn.
    FlushAtTransactionBoundary();
}

void GameplayAbilitySystemWorld::CommitState(IGameplayStateCommand& command) {
    // Each commit gets a number of its own, and the context carries it. A context kept from commit
    // 4 no longer matches once commit 5 is running, and between commits the flag below is down.
    stateCommandGeneration_ = engine::AddChecked(stateCommandGeneration_, 1);
    executingStateCommand_ = true;
    RunBracketed([&] { executingStateCommand_ = false; },
                 [&] { command.Execute(GameplayStateCommandContext(this, stateCommandGeneration_)); });
}

// A depth of zero means that the state command itself is at work, not an operation it has opened.
// A disposal that is merely requested already forbids committing.
bool GameplayAbilitySystemWorld::CanCommitStateCommand(std::int64_t generation) const {
    return !disposed_ && !disposing_ && !disposeRequested_ && executingStateCommand_ &&
           generation == stateCommandGeneration_ && operationDepth_ == 0;
}

// --- A guard for the one who plays with two retaliating units ---

void GameplayAbilitySystemWorld::ReportEndlessFlush() const {
    // The error is built and logged but not thrown, so the flush goes on and no queued command is
    // lost to the warning.
    services_->log->ReportAbilityException(
        {}, {},
        std::make_exception_ptr(engine::Error(
            engine::ErrorKind::InvalidOperation,
            "One flush keeps adding commands to itself. The latest damage belongs to root cause " +
                std::to_string(latestDamageRoot_) + ".")));
}

}  // namespace game
