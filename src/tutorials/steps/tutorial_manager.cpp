/*
 * Runs one tutorial at a time through its phases and steps, with context_ marking the place.
 * Starting enters phase 0 and its step 0; a step's trigger then leads through
 * OnStepTriggerActivated to NextStep, which goes on to the next step, the next phase or the
 * completion. Event handlers run in the middle of these changes and may call back into the
 * manager, so each change holds a Move and checks it before going on. OnUpdate drives the current
 * trigger and modules, and also the modules of steps already left until their exit is over.
 */
#include "tutorials/steps/tutorial_manager.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/ui/canvas/canvas.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/time_manager.h"
#include "tutorials/steps/tutorial_event_channel.h"
#include "tutorials/steps/tutorial_views.h"

namespace game {

using Manager = TutorialManager;
using Channel = TutorialEventChannel;

REGISTER_TYPE(TutorialManager)
    .Field("arrowTemplate", &Manager::arrowTemplate)
    .Field("popupTemplate", &Manager::popupTemplate)
    .Field("spriteTemplate", &Manager::spriteTemplate)
    .Field("uiContainer", &Manager::uiContainer)
    .Field("targetCanvas", &Manager::targetCanvas)
    .Field("useLocalization", &Manager::useLocalization)
    .Field("debugMode", &Manager::debugMode);
MAY_STAY_EMPTY(TutorialManager, "spriteTemplate");

// One change of where the tutorial stands. A listener that begins another takes over, and this one leaves
// off.
class Manager::Move {
public:
    // Each move takes the next number. If move 5 raises an event and a listener calls GoToStep,
    // that makes move 6, and move 5 finds itself overtaken when control returns.
    explicit Move(Manager& manager)
        : config(manager.context_.Config), manager_(manager), number_(++manager.moveCount_) {}
    bool IsOvertaken() const { return manager_.moveCount_ != number_; }

    // Kept alive to the end of the move.
    const std::shared_ptr<TutorialConfig> config;

private:
    const Manager& manager_;
    std::uint32_t number_;
};

void Manager::OnCreate() {
    Singleton::OnCreate();
    // The pool is shared, so a second instance must neither set it up again nor, in OnDestroy,
    // clear it for the first.
    if (TryGetExisting() != this) return;
    TutorialUIPool::Initialize(arrowTemplate, popupTemplate, spriteTemplate, uiContainer);
    TutorialUIPool::PrewarmPool(2, 1, 2);
}

void Manager::OnDestroy() {
    if (TryGetExisting() == this) TutorialUIPool::Clear();
}

void Manager::Trace(const std::string& text) const {
    if (debugMode) GameLog::LogInfo("[TutorialManager] " + text);
}

// Tells whether a pause has begun since the step was entered. A step entered during a pause stays
// visible until that pause ends; the flag then drops, and the next pause hides the step. Because
// it updates the flag, it has to be called while the game is unpaused too.
bool Manager::IsBehindWindow() {
    const TimeManager* time = TimeManager::TryGetExisting();
    const bool isPaused = time && time->IsPaused();
    cameWithWindow_ = cameWithWindow_ && isPaused;
    return CurrentStep() && isPaused && !cameWithWindow_;
}

void Manager::OnUpdate() {
    // Leaving modules are updated even behind a window, so that their exit can finish.
    for (const auto& module : deactivatingModules_) module->UpdateModule();
    std::erase_if(deactivatingModules_, [](const auto& module) { return !module->IsDeactivating(); });
    const bool isHidden = IsBehindWindow();
    if (uiContainer) uiContainer->SetActive(!isHidden);
    if (isHidden) return;
    // The copy keeps the trigger alive should its own Update end the tutorial and release the
    // config.
    if (const auto trigger = CurrentStep() ? CurrentStep()->completeTrigger : nullptr) trigger->Update();
    // Asked again, because the trigger may just have ended the tutorial or moved it to another
    // step.
    if (!CurrentStep()) return;
    for (const auto& module : CurrentStep()->modules)
        if (module) module->UpdateModule();
}

// ---- beginning and ends

void Manager::StartTutorial(std::shared_ptr<TutorialConfig> config) {
    if (!config) return GameLog::LogError("[TutorialManager] Config is null!");
    StopTutorial();
    Trace("Starting tutorial: " + config->tutorialName);
    // Filled in before the Move is made, since that takes its config from here.
    context_ = {.Config = config, .TargetCanvas = targetCanvas};
    const Move move(*this);
    config->events.onStart.Run();
    Channel::RaiseTutorialStart(*config);
    if (move.IsOvertaken()) return;
    if (!config->phases.empty()) return EnterPhase(move, 0);
    GameLog::LogWarning("[TutorialManager] No phases found!");
    CompleteTutorial();
}

void Manager::CompleteTutorial() {
    const Move move(*this);
    // Remembered now, because ExitCurrentPhase clears it from the context and the phase is
    // announced as complete only after its exit. It is null for a tutorial without phases.
    TutorialPhase* phase = CurrentPhase();
    ExitCurrentStep();
    if (move.IsOvertaken()) return;
    ExitCurrentPhase();
    if (move.IsOvertaken()) return;
    Trace("Tutorial completed");
    if (phase) {
        phase->events.onComplete.Run();
        Channel::RaisePhaseComplete(*phase);
    }
    move.config->events.onComplete.Run();
    Channel::RaiseTutorialComplete(*move.config);
    // A listener may have started another tutorial, whose context End would wipe.
    if (!move.IsOvertaken()) End();
}

void Manager::StopTutorial() {
    if (!IsRunning()) return;
    Trace("Stopping tutorial");
    const Move move(*this);
    ExitCurrentStep();
    ExitCurrentPhase();
    // Compares the config and not the move number, so a listener that only moves within this
    // tutorial does not call off the stop. If a listener has already stopped it, the config is
    // gone and nothing is announced twice.
    if (context_.Config != move.config) return;
    for (const auto& module : std::exchange(deactivatingModules_, {})) module->ForceDeactivateImmediate();
    // Comes before the raise, so that a tutorial started by a listener keeps its context.
    End();
    Channel::RaiseTutorialStopped(*move.config);
}

void Manager::SkipTutorial() {
    // A copy, as StopTutorial empties the context before the skip is announced.
    const auto config = context_.Config;
    if (!config) return;
    if (!config->canSkip) return GameLog::LogWarning("[TutorialManager] Cannot skip!");
    Trace("Skipping tutorial");
    StopTutorial();
    config->events.onSkip.Run();
    Channel::RaiseTutorialSkip(*config);
}

void Manager::End() {
    context_ = {};
    // The step that was to let the game go on may never have come.
    if (hasStoppedTime_) RestoreGameSpeed();
}

void Manager::RestoreGameSpeed() {
    // Dropped even while a window holds the pause, since this manager then has nothing left to
    // restore.
    hasStoppedTime_ = false;
    // A window that has paused the game restores the speed itself when it closes.
    if (TimeManager* time = TimeManager::TryGetExisting(); time && !time->IsPaused())
        time->RestoreGameSpeed();
}

// ---- navigation

void Manager::NextStep() {
    if (!CurrentPhase()) return;
    // In a phase of 3 steps, index 2 has no successor, so the answer is -1 and the next phase
    // follows.
    const std::int32_t next = CurrentPhase()->GetNextStepIndex(context_.StepIndex);
    next < 0 ? NextPhase() : GoToStep(next);
}

void Manager::PrevStep() {
    if (context_.StepIndex > 0) GoToStep(context_.StepIndex - 1);
}

void Manager::NextPhase() {
    if (!CurrentPhase()) return;
    const std::int32_t next = context_.Config->GetNextPhaseIndex(context_.PhaseIndex);
    next < 0 ? CompleteTutorial() : JumpToPhase(next);
}

void Manager::JumpToPhase(std::int32_t phaseIndex) {
    // Checked before anything is left, so a bad index changes nothing. The current phase is
    // allowed and starts over from step 0.
    if (!IsRunning() || phaseIndex < 0 || phaseIndex >= std::ssize(context_.Config->phases)) return;
    const Move move(*this);
    ExitCurrentStep();
    if (!move.IsOvertaken()) ExitCurrentPhase();
    if (!move.IsOvertaken()) EnterPhase(move, phaseIndex);
}

void Manager::JumpToStep(std::int32_t phaseIndex, std::int32_t stepIndex) {
    // Going from phase 0 to step 2 of phase 1 first enters step 0 there, with its events, and then
    // leaves it for step 2.
    if (phaseIndex != context_.PhaseIndex) JumpToPhase(phaseIndex);
    // The phase is compared again, because the jump may have been refused or a listener may have
    // gone elsewhere.
    if (CurrentPhase() && phaseIndex == context_.PhaseIndex && stepIndex != context_.StepIndex)
        GoToStep(stepIndex);
}

void Manager::GoToStep(std::int32_t index) {
    const Move move(*this);
    ExitCurrentStep();
    if (!move.IsOvertaken()) EnterStep(move, index);
}

// ---- entering and leaving

void Manager::EnterPhase(const Move& move, std::int32_t index) {
    // Works under the caller's move; a Move made here would overtake the caller's own.
    TutorialPhase& phase = move.config->phases[static_cast<std::size_t>(index)];
    context_.CurrentPhase = &phase;
    context_.PhaseIndex = index;
    Trace("Entering phase: " + phase.phaseName);
    phase.events.onEnter.Run();
    Channel::RaisePhaseEnter(phase);
    if (!move.IsOvertaken()) phase.steps.empty() ? NextPhase() : EnterStep(move, 0);
}

void Manager::EnterStep(const Move& move, std::int32_t index) {
    if (index < 0 || index >= std::ssize(CurrentPhase()->steps)) return;
    TutorialStep& step = CurrentPhase()->steps[static_cast<std::size_t>(index)];
    context_.CurrentStep = &step;
    context_.StepIndex = index;
    Trace("Entering step: " + step.stepName);
    TimeManager* time = TimeManager::TryGetExisting();
    // Noted before the step stops time itself, so that only an earlier pause counts.
    cameWithWindow_ = time && time->IsPaused();
    if (uiContainer) uiContainer->SetActive(true);
    if (time && step.pauseOnEnter) {
        hasStoppedTime_ = true;
        time->SetTemporaryTimeScaleTo(0);
    }
    // Reset comes before the announcement, because a listener may fire the trigger there and a
    // later reset would lose that.
    if (step.completeTrigger) step.completeTrigger->Reset();
    step.events.onEnter.Run();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_TutorialChange);
    Channel::RaiseStepEnter(step);
    // The context may belong to another step by now, and this one's trigger and modules must not
    // start on top of it.
    if (move.IsOvertaken()) return;

    if (const auto& trigger = step.completeTrigger) {
        // A listener has found that there is nothing left to do.
        if (trigger->IsTriggered()) return OnStepTriggerActivated();
        trigger->Initialize(context_);
        trigger_ = trigger->OnTriggered.Subscribe([this] { OnStepTriggerActivated(); });
        trigger->Enable();
    }
    for (const auto& module : step.modules) {
        if (!module) continue;
        // A step can be entered again while its module is still leaving. Kept in the list, the
        // module would be updated as a leaving one as well as a current one.
        std::erase(deactivatingModules_, module);
        module->Initialize(context_);
        module->Activate();
    }
}

void Manager::OnStepTriggerActivated() {
    TutorialStep* step = CurrentStep();
    if (!step) return;
    const Move move(*this);
    step->events.onComplete.Run();
    Channel::RaiseStepComplete(*step);
    if (!move.IsOvertaken()) NextStep();
}

void Manager::ExitCurrentStep() {
    TutorialStep* step = CurrentStep();
    // When an exit handler moves the tutorial on, this method runs again for the same step. The
    // second call skips the body, so the exit events run once, and only clears the context for the
    // new step.
    if (step && std::exchange(exitingStep_, step) != step) {
        Trace("Exiting step: " + step->stepName);
        // Dropped before Disable, so a trigger that fires while shutting down no longer completes
        // the step.
        trigger_ = {};
        if (step->completeTrigger) step->completeTrigger->Disable();
        for (const auto& module : step->modules) {
            if (!module) continue;
            // Also reaches modules that were not activated, as when the trigger had already fired
            // on entry, so Deactivate must cope with that.
            module->Deactivate();
            if (module->IsDeactivating()) deactivatingModules_.push_back(module);
        }
        if (step->resumeOnExit) RestoreGameSpeed();
        step->events.onExit.Run();
        Channel::RaiseStepExit(*step);
        exitingStep_ = nullptr;
    }
    // A handler has already entered another step, whose place in the context must stay.
    if (CurrentStep() != step) return;
    context_.CurrentStep = nullptr;
    context_.StepIndex = -1;
}

void Manager::ExitCurrentPhase() {
    TutorialPhase* phase = CurrentPhase();
    // Guarded like the step's exit, so a handler that changes phase does not run these events
    // twice.
    if (phase && std::exchange(exitingPhase_, phase) != phase) {
        Trace("Exiting phase: " + phase->phaseName);
        phase->events.onExit.Run();
        Channel::RaisePhaseExit(*phase);
        exitingPhase_ = nullptr;
    }
    // Reset leaves the config in place, by which StopTutorial then tells whether this tutorial is
    // still the one in the context.
    if (CurrentPhase() == phase) context_.Reset();
}

}  // namespace game
