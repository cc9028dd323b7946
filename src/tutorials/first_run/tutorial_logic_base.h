#pragma once

#include "core/vocabulary/level_state.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "tutorials/steps/tutorial_config.h"

namespace game {

inline namespace TutorialSystem {
class TutorialRunner;
}

// The script of the tutorial that the runner on its object holds. Its hooks hear of that one alone.
class TutorialLogicBase : public Component {
public:
    // Shared by all of them; it is there while the player may cut this one short.
    Ref<SceneObject> skipButton;

    // Not in a run of the survivor mode, and not one that would hold the player for ever.
    void StartTutorial();
    void NextStep();
    void StopTutorial();
    // By its button. For the rest of this run, it also skips whatever this player has been shown before.
    void SkipTutorial();
    bool IsRunning() const { return isRunning_; }
    std::string GetTutorialName() const;
    bool IsOwnTutorial(const TutorialConfig& config) const;
    bool IsOwnPhase(const TutorialPhase& phase) const;
    bool IsOwnStep(const TutorialStep& step) const;

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

protected:
    // A step that the script knows by name.
    struct ScriptedStep {
        std::string_view name;
        // Only the button of a popup ends it.
        bool needsPopup = false;
    };
    virtual std::vector<ScriptedStep> ScriptedSteps() const = 0;
    // What is added to `whileEnabled` here ends when the component is disabled.
    virtual void SubscribeGameEvents(SubscriptionBag& /*whileEnabled*/) {}
    // Only in a guided run. The round counts from 0.
    virtual void OnLevelState(LevelState /*state*/, std::int32_t /*round*/) {}
    virtual void OnTutorialStart() {}
    virtual void OnTutorialComplete() {}
    virtual void OnTutorialSkip() {}
    virtual void OnStepEnter(TutorialStep& /*step*/) {}
    virtual void OnStepExit(TutorialStep& /*step*/) {}
    virtual void OnPhaseEnter(TutorialPhase& /*phase*/) {}
    virtual void OnPhaseExit(TutorialPhase& /*phase*/) {}
    // Whoever has been guided before, in another run or before leaving this one, needn't read it all again.
    virtual bool OffersSkip(const TutorialStep& /*step*/) const { return wasGuidedBefore_; }
    // Ends it with all that it would have given.
    virtual void CutShort() { StopTutorial(); }
    // After every ending, and when the component is disabled.
    virtual void CleanupAllHandlers() {}

    static bool IsGuided();
    void LogStart() const;
    // The listener and the wait end with the current step.
    template <class... Args, class Listener>
    void DuringStep(Event<Args...>& event, Listener listener) {
        stepSubscriptions_ += event.Subscribe(std::move(listener));
    }
    RoutineHandle AfterInStep(float seconds, bool inRealTime, std::function<void()> action);
    // Through its manual trigger, if it has one.
    void CompleteStep(const TutorialStep& step);
    void CompleteOnPopupButton(const TutorialStep& step);
    // Hides the fight sign and holds it so, until the tutorial ends in whatever way.
    void TakeFightButton();
    void RestoreFightButton();

private:
    static Routine After(float seconds, bool inRealTime, std::function<void()> action);
    // Empty when the tutorial has all that its script relies on.
    std::string DescribeConfigFault() const;
    void ReleaseStep();
    void ShowSkipButton(bool isShown) const;
    void End();

    Ref<TutorialRunner> tutorialRunner_;
    bool isRunning_ = false, holdsFightButton_ = false, wasGuidedBefore_ = false;
    SubscriptionBag subscriptions_, stepSubscriptions_;
    std::vector<RoutineHandle> stepWaits_;
};

}  // namespace game
