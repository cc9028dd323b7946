#pragma once

#include "core/scene/singleton.h"
#include "tutorials/steps/tutorial_config.h"

namespace game {
inline namespace TutorialSystem {

// Runs one tutorial at a time, and announces its course on the TutorialEventChannel. Navigation does nothing
// while none runs.
class TutorialManager : public Singleton<TutorialManager> {
public:
    Ref<SceneObject> arrowTemplate, popupTemplate, spriteTemplate, uiContainer;
    Ref<Canvas> targetCanvas;
    bool useLocalization = true, debugMode = false;

    // Still true for those who hear of the completion.
    bool IsRunning() const { return context_.Config != nullptr; }
    const TutorialContext* CurrentContext() const { return IsRunning() ? &context_ : nullptr; }
    TutorialConfig* CurrentConfig() const { return context_.Config.get(); }
    TutorialPhase* CurrentPhase() const { return context_.CurrentPhase; }
    TutorialStep* CurrentStep() const { return context_.CurrentStep; }
    std::int32_t CurrentPhaseIndex() const { return context_.PhaseIndex; }
    std::int32_t CurrentStepIndex() const { return context_.StepIndex; }
    float Progress() const { return context_.Progress(); }

    // A running one is stopped first.
    void StartTutorial(std::shared_ptr<TutorialConfig> config);
    // Its guides vanish at once.
    void StopTutorial();
    // Only where the tutorial allows it.
    void SkipTutorial();
    void NextStep();
    // Never into the phase before.
    void PrevStep();
    void NextPhase();
    void JumpToPhase(std::int32_t phaseIndex);
    void JumpToStep(std::int32_t phaseIndex, std::int32_t stepIndex);

    void OnCreate() override;
    void OnUpdate() override;
    void OnDestroy() override;

private:
    class Move;

    void EnterPhase(const Move& move, std::int32_t index);
    void EnterStep(const Move& move, std::int32_t index);
    void GoToStep(std::int32_t index);
    void ExitCurrentStep();
    void ExitCurrentPhase();
    void OnStepTriggerActivated();
    void CompleteTutorial();
    void RestoreGameSpeed();
    // A window that has paused the game covers what the guides speak of, unless they came with it.
    bool IsBehindWindow();
    void End();
    void Trace(const std::string& text) const;

    TutorialContext context_;
    Subscription trigger_;
    std::vector<std::shared_ptr<ITutorialModule>> deactivatingModules_;
    std::uint32_t moveCount_ = 0;
    bool hasStoppedTime_ = false, cameWithWindow_ = false;
    // A step or phase is left only once, whatever those who hear of it do.
    const TutorialStep* exitingStep_ = nullptr;
    const TutorialPhase* exitingPhase_ = nullptr;
};

}  // namespace TutorialSystem
}  // namespace game
