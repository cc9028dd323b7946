#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/registry/operations.h"

#include <memory>

namespace engine {
class Canvas;
}

namespace game {
inline namespace TutorialSystem {

struct TutorialContext;

// Something that a step shows.
class ITutorialModule {
public:
    virtual ~ITutorialModule() = default;
    virtual std::string_view ModuleName() const = 0;
    // Also while it is leaving.
    virtual bool IsActive() const = 0;
    virtual bool IsDeactivating() const = 0;
    // Before every activation.
    virtual void Initialize(const TutorialContext& context) = 0;
    virtual void Activate() = 0;
    virtual void Deactivate() = 0;
    virtual void UpdateModule() = 0;
    virtual void ForceDeactivateImmediate() = 0;
};

// What ends a step.
class ITutorialTrigger {
public:
    Event<> OnTriggered;

    virtual ~ITutorialTrigger() = default;
    virtual std::string_view TriggerName() const = 0;
    virtual bool IsTriggered() const = 0;
    virtual void Initialize(const TutorialContext& context) = 0;
    virtual void Enable() = 0;
    virtual void Disable() = 0;
    virtual void Reset() = 0;
    virtual void Update() = 0;
};

struct TutorialStepEvents {
    OperationList onEnter, onComplete, onExit;
};
using TutorialPhaseEvents = TutorialStepEvents;

struct TutorialConfigEvents {
    OperationList onStart, onComplete, onSkip;
};

struct TutorialStep {
    std::string stepName;
    // Without one the step lasts until somebody advances the tutorial.
    std::shared_ptr<ITutorialTrigger> completeTrigger;
    std::vector<std::shared_ptr<ITutorialModule>> modules;
    TutorialStepEvents events;
    // One step may stop the game, and a later one let it go on.
    bool pauseOnEnter = false, resumeOnExit = false;

    // The first of its kind; null when there is none.
    template <class Module>
    Module* FindModule() const {
        for (const auto& module : modules)
            if (auto* found = dynamic_cast<Module*>(module.get())) return found;
        return nullptr;
    }
};

// The indices of these two answer −1 where there is none.
struct TutorialPhase {
    std::string phaseName;
    std::vector<TutorialStep> steps;
    TutorialPhaseEvents events;

    std::int32_t GetFirstStepIndex() const { return GetNextStepIndex(-1); }
    std::int32_t GetNextStepIndex(std::int32_t index) const {
        return index + 1 < std::ssize(steps) ? index + 1 : -1;
    }
    std::int32_t GetPrevStepIndex(std::int32_t index) const { return std::max(index - 1, -1); }
};

struct TutorialConfig {
    std::string tutorialName;
    std::string localizationTableName = "Tutorial";
    std::vector<TutorialPhase> phases;
    TutorialConfigEvents events;
    bool canSkip = false;

    std::int32_t GetFirstPhaseIndex() const { return GetNextPhaseIndex(-1); }
    std::int32_t GetNextPhaseIndex(std::int32_t index) const {
        return index + 1 < std::ssize(phases) ? index + 1 : -1;
    }
    std::int32_t GetPrevPhaseIndex(std::int32_t index) const { return std::max(index - 1, -1); }
    std::int32_t GetTotalStepCount() const;
};

// Where a running tutorial stands.
struct TutorialContext {
    std::shared_ptr<TutorialConfig> Config;
    TutorialPhase* CurrentPhase = nullptr;
    TutorialStep* CurrentStep = nullptr;
    std::int32_t PhaseIndex = -1, StepIndex = -1;
    // For modules without a canvas of their own.
    Ref<Canvas> TargetCanvas;

    // The share of the steps that lie before the current one.
    float Progress() const;
    void Reset();
};

}  // namespace TutorialSystem
}  // namespace game
