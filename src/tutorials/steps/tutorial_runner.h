#pragma once

#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "tutorials/steps/tutorial_config.h"

namespace game {
inline namespace TutorialSystem {

class TutorialManager;

// Holds one tutorial and stands for it: its navigation acts, and its events are raised, only while that one
// runs.
class TutorialRunner : public Component {
public:
    std::shared_ptr<TutorialConfig> config = std::make_shared<TutorialConfig>();
    bool autoStartOnEnable = false;

    Event<> OnTutorialStarted, OnTutorialCompleted, OnTutorialSkipped;
    Event<TutorialPhase&> OnPhaseChanged;
    Event<TutorialStep&> OnStepChanged;

    bool IsRunning() const { return Manager() != nullptr; }
    void StartTutorial();
    void StartTutorial(std::shared_ptr<TutorialConfig> newConfig);
    // Both wait in game time.
    RoutineHandle StartTutorialDelayed(float seconds);
    RoutineHandle StartTutorialWhen(std::function<bool()> condition, float checkInterval);

    void StopTutorial();
    void SkipTutorial();
    void NextStep();
    void PrevStep();
    void NextPhase();
    void JumpToPhase(std::int32_t phaseIndex);
    void JumpToStep(std::int32_t phaseIndex, std::int32_t stepIndex);

    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    // Null unless it runs this tutorial.
    TutorialManager* Manager() const;
    Routine StartWhen(std::function<bool()> condition, float checkInterval);

    SubscriptionBag subscriptions_;
};

}  // namespace TutorialSystem
}  // namespace game
