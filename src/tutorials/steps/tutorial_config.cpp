/*
 * Makes the tutorial data known to the engine's registry, field by field, and works out progress
 * from it. A config is a tree of phases and steps. A context marks one place in that tree by
 * pointers and matching indices, which have to be changed together.
 */
#include "tutorials/steps/tutorial_config.h"

#include "engine/registry/register.h"
#include "engine/ui/canvas/canvas.h"

namespace game {

REGISTER_TYPE(ITutorialModule);
REGISTER_TYPE(ITutorialTrigger);
// TutorialPhaseEvents is an alias of this type, so this registration serves phases as well.
REGISTER_TYPE(TutorialStepEvents)
    .Field("onEnter", &TutorialStepEvents::onEnter)
    .Field("onComplete", &TutorialStepEvents::onComplete)
    .Field("onExit", &TutorialStepEvents::onExit);
REGISTER_TYPE(TutorialConfigEvents)
    .Field("onStart", &TutorialConfigEvents::onStart)
    .Field("onComplete", &TutorialConfigEvents::onComplete)
    .Field("onSkip", &TutorialConfigEvents::onSkip);
REGISTER_TYPE(TutorialStep)
    .Field("stepName", &TutorialStep::stepName)
    .Field("completeTrigger", &TutorialStep::completeTrigger)
    .Field("modules", &TutorialStep::modules)
    .Field("events", &TutorialStep::events)
    .Field("pauseOnEnter", &TutorialStep::pauseOnEnter)
    .Field("resumeOnExit", &TutorialStep::resumeOnExit);
REGISTER_TYPE(TutorialPhase)
    .Field("phaseName", &TutorialPhase::phaseName)
    .Field("steps", &TutorialPhase::steps)
    .Field("events", &TutorialPhase::events);
REGISTER_TYPE(TutorialConfig)
    .Field("tutorialName", &TutorialConfig::tutorialName)
    .Field("localizationTableName", &TutorialConfig::localizationTableName)
    .Field("phases", &TutorialConfig::phases)
    .Field("events", &TutorialConfig::events)
    .Field("canSkip", &TutorialConfig::canSkip);

std::int32_t TutorialConfig::GetTotalStepCount() const {
    std::size_t count = 0;
    for (const TutorialPhase& phase : phases) count += phase.steps.size();
    return static_cast<std::int32_t>(count);
}

float TutorialContext::Progress() const {
    const std::int32_t total = Config ? Config->GetTotalStepCount() : 0;
    if (total == 0) return 0;
    // Between steps StepIndex is -1, which counts as no step passed.
    auto passed = static_cast<std::size_t>(std::max(StepIndex, 0));
    // With phases of 2 and 3 steps, phase 1 and step 1 give (2 + 1) / 5 = 0.6. The very last step
    // gives 0.8, as the current step is not counted.
    for (std::int32_t i = 0; i < PhaseIndex; ++i)
        passed += Config->phases[static_cast<std::size_t>(i)].steps.size();
    return static_cast<float>(passed) / static_cast<float>(total);
}

// Config and TargetCanvas stay, since the manager calls this between two phases of the same
// tutorial.
void TutorialContext::Reset() {
    CurrentPhase = nullptr;
    CurrentStep = nullptr;
    PhaseIndex = StepIndex = -1;
}

}  // namespace game
