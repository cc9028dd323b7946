#pragma once

#include "tutorials/steps/tutorial_config.h"

#include <map>

namespace game {
inline namespace TutorialSystem {

// What the manager announces. Listeners know their own tutorial, phases and steps by their address.
struct TutorialEventChannel {
    // A skip is a stop first.
    static Event<TutorialConfig&> OnTutorialStart, OnTutorialComplete, OnTutorialSkip, OnTutorialStopped;
    // Only a tutorial's last phase is announced as complete.
    static Event<TutorialPhase&> OnPhaseEnter, OnPhaseComplete, OnPhaseExit;
    // A step is announced before its trigger and modules start, so that listeners can still change them.
    static Event<TutorialStep&> OnStepEnter, OnStepComplete, OnStepExit;

private:
    // Nobody else announces.
    friend class TutorialManager;
    static void RaiseTutorialStart(TutorialConfig& config) { OnTutorialStart.Raise(config); }
    static void RaiseTutorialComplete(TutorialConfig& config) { OnTutorialComplete.Raise(config); }
    static void RaiseTutorialSkip(TutorialConfig& config) { OnTutorialSkip.Raise(config); }
    static void RaiseTutorialStopped(TutorialConfig& config) { OnTutorialStopped.Raise(config); }
    static void RaisePhaseEnter(TutorialPhase& phase) { OnPhaseEnter.Raise(phase); }
    static void RaisePhaseComplete(TutorialPhase& phase) { OnPhaseComplete.Raise(phase); }
    static void RaisePhaseExit(TutorialPhase& phase) { OnPhaseExit.Raise(phase); }
    static void RaiseStepEnter(TutorialStep& step) { OnStepEnter.Raise(step); }
    static void RaiseStepComplete(TutorialStep& step) { OnStepComplete.Raise(step); }
    static void RaiseStepExit(TutorialStep& step) { OnStepExit.Raise(step); }
};

// Events by name, for the logic of tutorials. Empty names are ignored.
class GameEventBus {
public:
    template <class T>
    static void Subscribe(const std::string& name, T* receiver, void (T::*handler)()) {
        if (!name.empty()) events[name].Add(receiver, handler);
    }
    template <class T>
    static void Unsubscribe(const std::string& name, T* receiver, void (T::*handler)()) {
        if (const auto found = events.find(name); found != events.end())
            found->second.Remove(receiver, handler);
    }
    static void Publish(const std::string& name);
    static void Clear();

private:
    static std::map<std::string, Event<>> events;
};

}  // namespace TutorialSystem
}  // namespace game
