#include "tutorials/steps/tutorial_event_channel.h"

#include "engine/scene/process_hooks.h"

namespace game {

using Channel = TutorialEventChannel;

Event<TutorialConfig&> Channel::OnTutorialStart, Channel::OnTutorialComplete, Channel::OnTutorialSkip,
    Channel::OnTutorialStopped;
Event<TutorialPhase&> Channel::OnPhaseEnter, Channel::OnPhaseComplete, Channel::OnPhaseExit;
Event<TutorialStep&> Channel::OnStepEnter, Channel::OnStepComplete, Channel::OnStepExit;
std::map<std::string, Event<>> GameEventBus::events;

namespace {

REGISTER_HOOK(ProcessStage::Reset, "GameEventBus", GameEventBus::Clear);

}  // namespace

void GameEventBus::Publish(const std::string& name) {
    if (const auto found = events.find(name); found != events.end()) found->second.Raise();
}

// The events themselves stay: one of them may be in the middle of being raised.
void GameEventBus::Clear() {
    for (auto& [name, event] : events) event.Clear();
}

}  // namespace game
