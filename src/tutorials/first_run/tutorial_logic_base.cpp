/*
 * Connects one tutorial's script to the runner on the same object. Channel events concern every
 * tutorial, so each is matched against the runner's own config before a hook is called. Listeners
 * and waits made for a step are dropped when it exits, and again when the tutorial ends.
 * Completion, stopping and disabling all pass through the same ending, which also gives back the
 * fight sign if it was taken. What the player has been shown is written to the preferences at the
 * start, and later decides whether a skip is offered or made at once.
 */
#include "tutorials/first_run/tutorial_logic_base.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "tutorials/first_run/tutorial_coordinator.h"
#include "tutorials/steps/tutorial_event_channel.h"
#include "tutorials/steps/tutorial_modules.h"
#include "tutorials/steps/tutorial_runner.h"
#include "tutorials/steps/tutorial_triggers.h"

namespace game {

using Logic = TutorialLogicBase;

REGISTER_TYPE(TutorialLogicBase)
    .Field("skipButton", &Logic::skipButton)
    .Operation("SkipTutorial", &Logic::SkipTutorial);

namespace {

// Whether any tutorial was shown on this machine; with a tutorial's name, that one.
constexpr std::string_view kWasGuided = "Guide.Seen";

// A tutorial named "Links" gets the key "Guide.Seen.Links", next to the general "Guide.Seen".
std::string KeyOf(const Logic& tutorial) {
    return Format("{0}.{1}", kWasGuided, tutorial.GetTutorialName());
}

}  // namespace

void Logic::OnCreate() {
    // Read once, at creation: marks written later, even by this tutorial's own start, do not
    // change whether its steps offer a skip.
    wasGuidedBefore_ = Preferences::Shared().GetInt(kWasGuided) != 0;
    tutorialRunner_ = TryGet<TutorialRunner>();
    if (!tutorialRunner_) GameLog::LogErrorFormat("[{0}] 未找到 TutorialRunner 组件！", Class().Name());
}

void Logic::OnEnable() {
    using Channel = TutorialEventChannel;
    const auto onOwn = [this](Event<TutorialConfig&>& event, std::function<void()> hook) {
        subscriptions_ += event.Subscribe([this, hook](TutorialConfig& config) {
            if (IsOwnTutorial(config)) hook();
        });
    };
    onOwn(Channel::OnTutorialStart, [this] {
        // Set before the hook, because step and phase entries are ignored until the tutorial
        // counts as running.
        isRunning_ = true;
        for (const std::string& key : {std::string(kWasGuided), KeyOf(*this)})
            Preferences::Shared().SetInt(key, 1);
        Preferences::Shared().Flush();
        OnTutorialStart();
    });
    onOwn(Channel::OnTutorialComplete, [this] {
        // Ending first means the hook finds the step released, the handlers cleaned up and the
        // sign given back.
        End();
        OnTutorialComplete();
    });
    onOwn(Channel::OnTutorialStopped, [this] { End(); });
    // Runs the hook only; the cleanup hangs on the completed and stopped events.
    onOwn(Channel::OnTutorialSkip, [this] { OnTutorialSkip(); });
    subscriptions_ += Channel::OnPhaseEnter.Subscribe([this](TutorialPhase& phase) {
        if (isRunning_ && IsOwnPhase(phase)) OnPhaseEnter(phase);
    });
    subscriptions_ += Channel::OnPhaseExit.Subscribe([this](TutorialPhase& phase) {
        // Unlike entry, exit does not ask whether the tutorial is running, so one that arrives
        // after the ending still reaches its hook.
        if (IsOwnPhase(phase)) OnPhaseExit(phase);
    });
    subscriptions_ += Channel::OnStepEnter.Subscribe([this](TutorialStep& step) {
        if (!isRunning_ || !IsOwnStep(step)) return;
        ShowSkipButton(OffersSkip(step));
        OnStepEnter(step);
    });
    subscriptions_ += Channel::OnStepExit.Subscribe([this](TutorialStep& step) {
        if (!IsOwnStep(step)) return;
        // Released before the hook, so that nothing the hook does can set off a listener of the
        // step that is over.
        ReleaseStep();
        ShowSkipButton(false);
        OnStepExit(step);
    });
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
        if (const LevelManager* level = LevelManager::TryGetExisting(); level && IsGuided())
            OnLevelState(state, level->Round());
    });
    SubscribeGameEvents(subscriptions_);
}

void Logic::OnStart() {
    if (const std::string fault = DescribeConfigFault(); !fault.empty())
        GameLog::LogErrorFormat("[{0}] {1}", Class().Name(), fault);
}

// Reports the first fault only. If two steps share a name, the last one found is the one checked
// for its popup.
std::string Logic::DescribeConfigFault() const {
    if (!tutorialRunner_ || !tutorialRunner_->config) return "";
    for (const auto& [name, needsPopup] : ScriptedSteps()) {
        const TutorialStep* found = nullptr;
        for (const TutorialPhase& phase : tutorialRunner_->config->phases)
            for (const TutorialStep& step : phase.steps)
                if (step.stepName == name) found = &step;
        if (!found) return Format("The tutorial has no step '{0}'.", name);
        const auto* popup = found->FindModule<PopupModule>();
        if (needsPopup && !(popup && popup->showButton))
            return Format("The step '{0}' needs a popup with a button.", name);
    }
    return "";
}

void Logic::OnDisable() {
    // Unsubscribed before the ending, which runs even if no tutorial ever started; cleanup
    // overrides must cope with that.
    subscriptions_.Clear();
    End();
}

void Logic::End() {
    isRunning_ = false;
    ReleaseStep();
    CleanupAllHandlers();
    RestoreFightButton();
}

void Logic::ShowSkipButton(bool isShown) const {
    if (skipButton) skipButton->SetActive(isShown);
}

bool Logic::IsGuided() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board && board->GuideSystemEnabled;
}

void Logic::LogStart() const {
    GameLog::LogInfo(Format("[{0}] 教程启动: {1}", Class().Name(), GetTutorialName()));
}

// ---- its own tutorial

void Logic::StartTutorial() {
    if (LevelManager::TryGetExisting() && SurvivorWeaponSlot::IsSurvivorMode()) return;
    if (!tutorialRunner_)
        return GameLog::LogErrorFormat("[{0}] TutorialRunner 为空，无法启动教程！", Class().Name());
    if (!DescribeConfigFault().empty()) return;
    const TutorialCoordinator* coordinator = TutorialCoordinator::TryGetExisting();
    // Must be read before the start, which sets this very key to 1. After a refusal, a tutorial
    // whose key is still 0 is played in full, and one whose key is 1 is cut short.
    const bool isUnwanted =
        coordinator && coordinator->isGuideRefused && Preferences::Shared().GetInt(KeyOf(*this)) != 0;
    tutorialRunner_->StartTutorial();
    // It is started all the same, so that cutting it short can hand over what it would have given.
    if (isUnwanted) CutShort();
}

void Logic::SkipTutorial() {
    if (!IsRunning()) return;
    if (TutorialCoordinator* coordinator = TutorialCoordinator::TryGetExisting())
        coordinator->isGuideRefused = true;
    CutShort();
}

void Logic::NextStep() {
    if (tutorialRunner_) tutorialRunner_->NextStep();
}

void Logic::StopTutorial() {
    if (tutorialRunner_) tutorialRunner_->StopTutorial();
}

std::string Logic::GetTutorialName() const {
    return tutorialRunner_ && tutorialRunner_->config ? tutorialRunner_->config->tutorialName : "";
}

bool Logic::IsOwnTutorial(const TutorialConfig& config) const {
    // Compares addresses, not names: an equal copy of the config would not count as its own.
    return tutorialRunner_ && tutorialRunner_->config.get() == &config;
}

bool Logic::IsOwnPhase(const TutorialPhase& phase) const {
    return tutorialRunner_ && tutorialRunner_->config &&
           std::ranges::any_of(tutorialRunner_->config->phases,
                               [&](const auto& own) { return &own == &phase; });
}

bool Logic::IsOwnStep(const TutorialStep& step) const {
    if (!tutorialRunner_ || !tutorialRunner_->config) return false;
    for (const TutorialPhase& phase : tutorialRunner_->config->phases)
        for (const TutorialStep& own : phase.steps)
            if (&own == &step) return true;
    return false;
}

// ---- within a step

RoutineHandle Logic::AfterInStep(float seconds, bool inRealTime, std::function<void()> action) {
    // The list keeps one handle to stop the wait with the step; the caller gets another to stop it
    // sooner.
    return stepWaits_.emplace_back(StartRoutine(After(seconds, inRealTime, std::move(action))));
}

// Static, with its parameters by value: the coroutine holds its own copy of the action across the
// wait.
Routine Logic::After(float seconds, bool inRealTime, std::function<void()> action) {
    if (inRealTime)
        co_await RealDelay(seconds);
    else
        co_await Delay(seconds);
    action();
}

void Logic::ReleaseStep() {
    stepSubscriptions_.Clear();
    // The list is emptied before the waits are stopped, so the loop runs over a list that nobody
    // else can change.
    for (RoutineHandle& wait : std::exchange(stepWaits_, {})) wait.Stop();
}

void Logic::CompleteStep(const TutorialStep& step) {
    // A missing trigger also gives null here, and the step is then ended through the runner.
    auto* manual = dynamic_cast<ManualTrigger*>(step.completeTrigger.get());
    manual ? manual->TriggerManually() : NextStep();
}

void Logic::CompleteOnPopupButton(const TutorialStep& step) {
    // The listener refers to the step itself, not a copy, so the step has to stay in place until
    // it is released.
    if (auto* popup = step.FindModule<PopupModule>())
        DuringStep(popup->OnButtonClicked, [this, &step] { CompleteStep(step); });
}

// ---- the fight sign

void Logic::TakeFightButton() {
    TutorialCoordinator* coordinator = TutorialCoordinator::TryGetExisting();
    if (!coordinator) return;
    holdsFightButton_ = true;
    // Freed first in case the sign is already held, as it would then ignore the retraction; locked
    // again only once that has been ordered.
    coordinator->SetFightButtonAllowMove(true);
    coordinator->RetractFightButtonWithFade();
    coordinator->SetFightButtonAllowMove(false);
}

void Logic::RestoreFightButton() {
    TutorialCoordinator* coordinator = TutorialCoordinator::TryGetExisting();
    // Clearing the flag as it is read makes a second ending, such as a stop followed by disabling,
    // harmless to the sign. A tutorial that never took it leaves it as it is.
    if (std::exchange(holdsFightButton_, false) && coordinator) coordinator->ResetAllUI();
}

}  // namespace game
