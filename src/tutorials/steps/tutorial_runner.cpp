/*
 * Ties one tutorial config to the shared manager. It starts the config there, and passes on
 * commands and announcements only while the manager is running that same config, so a runner
 * doesn't steer or report another's tutorial. Starting is the exception, as it takes the place of
 * whatever runs. A start can also wait for a time or a condition, in a routine.
 */
#include "tutorials/steps/tutorial_runner.h"

#include "engine/registry/register.h"
#include "tutorials/steps/tutorial_event_channel.h"
#include "tutorials/steps/tutorial_manager.h"

namespace game {

using Runner = TutorialRunner;

REGISTER_TYPE(TutorialRunner)
    .Field("config", &Runner::config)
    .Field("autoStartOnEnable", &Runner::autoStartOnEnable)
    .Operation("NextStep", &Runner::NextStep)
    .Operation("SkipTutorial", &Runner::SkipTutorial);

void Runner::OnEnable() {
    using Channel = TutorialEventChannel;
    const auto relayOwn = [this](Event<TutorialConfig&>& from, Event<>& to) {
        // `to` is an event of the runner itself, so the handler may refer to it after this call
        // has returned.
        subscriptions_ += from.Subscribe([this, &to](TutorialConfig& which) {
            if (&which == config.get()) to.Raise();
        });
    };
    relayOwn(Channel::OnTutorialStart, OnTutorialStarted);
    relayOwn(Channel::OnTutorialComplete, OnTutorialCompleted);
    relayOwn(Channel::OnTutorialSkip, OnTutorialSkipped);
    // A phase or step doesn't tell which tutorial it belongs to, so the manager is asked instead.
    subscriptions_ += Channel::OnPhaseEnter.Subscribe([this](TutorialPhase& phase) {
        if (IsRunning()) OnPhaseChanged.Raise(phase);
    });
    subscriptions_ += Channel::OnStepEnter.Subscribe([this](TutorialStep& step) {
        if (IsRunning()) OnStepChanged.Raise(step);
    });
}

void Runner::OnStart() {
    // Starts here rather than in OnEnable, despite the flag's name.
    if (autoStartOnEnable) StartTutorial();
}

TutorialManager* Runner::Manager() const {
    TutorialManager* manager = TutorialManager::TryGetExisting();
    // Compares addresses, so an equal copy counts as another tutorial. Without the test of
    // `config`, a runner that has none would match an idle manager, null against null.
    return manager && config && manager->CurrentConfig() == config.get() ? manager : nullptr;
}

void Runner::StartTutorial() {
    // A config without phases is turned away like a missing one.
    if (!config || config->phases.empty()) return GameLog::LogWarning("[TutorialRunner] No config!");
    if (TutorialManager* manager = TutorialManager::Instance()) manager->StartTutorial(config);
}

void Runner::StartTutorial(std::shared_ptr<TutorialConfig> newConfig) {
    config = std::move(newConfig);
    StartTutorial();
}

RoutineHandle Runner::StartTutorialDelayed(float seconds) {
    // The condition is false on the first call and true on the second, which makes exactly one
    // wait of `seconds`.
    return StartTutorialWhen([hasWaited = false]() mutable { return std::exchange(hasWaited, true); },
                             seconds);
}

RoutineHandle Runner::StartTutorialWhen(std::function<bool()> condition, float checkInterval) {
    return StartRoutine(StartWhen(std::move(condition), checkInterval));
}

// Takes the condition by value, since the routine outlives the call that started it. The first
// check comes before any wait.
Routine Runner::StartWhen(std::function<bool()> condition, float checkInterval) {
    while (!condition()) co_await Delay(checkInterval);
    // Uses the config that is set when the wait ends, not the one from when it began.
    StartTutorial();
}

void Runner::StopTutorial() {
    if (IsRunning()) Manager()->StopTutorial();
}

void Runner::SkipTutorial() {
    if (IsRunning()) Manager()->SkipTutorial();
}

void Runner::NextStep() {
    if (IsRunning()) Manager()->NextStep();
}

void Runner::PrevStep() {
    if (IsRunning()) Manager()->PrevStep();
}

void Runner::NextPhase() {
    if (IsRunning()) Manager()->NextPhase();
}

void Runner::JumpToPhase(std::int32_t phaseIndex) {
    if (IsRunning()) Manager()->JumpToPhase(phaseIndex);
}

void Runner::JumpToStep(std::int32_t phaseIndex, std::int32_t stepIndex) {
    if (IsRunning()) Manager()->JumpToStep(phaseIndex, stepIndex);
}

}  // namespace game
