/*
 * Runs the guided steps that are tied to the course of a run: the story before it, the first two
 * fights, and the first token chest. Level states or game events start a logic, entering a step
 * sets up what that step waits for, and NextStep moves on once it has happened. Waits can end in
 * more than one way, so flags are cleared by whichever comes first. The story hands over to the
 * run by starting its first round, and the last component only passes on the start of fights.
 */
#include "tutorials/first_run/field_tutorials.h"

#include "core/events/events_manager.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "run/hud/fight_button.h"
#include "run/loop/level_manager.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "skills/loot/skill_chest.h"
#include "skills/skill_ui_manager.h"
#include "tutorials/guide_system_toggle_resolver.h"
#include "tutorials/steps/tutorial_modules.h"

namespace game {

// Step names are data here, yet OnStepEnter and OnStepExit compare them with stepName. A name
// changed on one side only leaves its step without its special handling.
REGISTER_TYPE(PreviousEventTutorialLogic)
    .Base<TutorialLogicBase>()
    .Field("previousEventStepName", &PreviousEventTutorialLogic::previousEventStepName)
    .Field("guardianDragonStepName", &PreviousEventTutorialLogic::guardianDragonStepName);
REGISTER_TYPE(CombatTutorialLogic)
    .Field("breakObstacleStepName", &CombatTutorialLogic::breakObstacleStepName)
    .Field("delayBeforeStart", &CombatTutorialLogic::delayBeforeStart);
REGISTER_TYPE(MovePlayerTutorialLogic)
    .Base<CombatTutorialLogic>()
    .Field("movePlayerStepName", &MovePlayerTutorialLogic::movePlayerStepName)
    .Field("movePlayerStepAutoNextDelay", &MovePlayerTutorialLogic::movePlayerStepAutoNextDelay)
    .Field("joystickDirectionThreshold", &MovePlayerTutorialLogic::joystickDirectionThreshold);
REGISTER_TYPE(SecondCombatTutorialLogic).Base<CombatTutorialLogic>();
REGISTER_TYPE(TokenTutorialLogic).Field("tokenIntroStepName", &TokenTutorialLogic::tokenIntroStepName);
REGISTER_TYPE(Wave4CompletionTutorialLogic);

namespace {

// Rounds count from 0, so this is the third.
constexpr std::int32_t kFirstTokenRound = 2;
// Who comes from above or below passes a popup at either side.
constexpr float kStraight = 0.1f;
// In canvas units from the middle. At the left it leaves room for the column of skills.
constexpr float kPopupAtTheRight = 776;
// Whether this round's enemies come from the left half of the screen.
bool EnemiesComeFromTheLeft(engine::World& world) {
    const auto* waves = world.FindFirst<WaveManager>(true);
    const RoundRuntimeDataPtr round = waves ? waves->CurrentWaveData() : nullptr;
    if (!round) return false;
    float side = 0;
    // Opposite directions cancel out: 180 and 0 degrees sum to 0, which is not left, while 180 and
    // 90 sum to -1, which is.
    for (const DistributionData& direction : round->DistributionList())
        side += exact::Cos(waves->GetWaveProcessedPosition(direction) * kDegreesToRadians);
    return side < -kStraight;
}

}  // namespace

// ---- the story

void PreviousEventTutorialLogic::OnLevelState(LevelState state, std::int32_t round) {
    const SaveManager* saves = SaveManager::TryGetExisting();
    // Round -1 is the standby before the first fight, which is round 0. A scene that is being
    // reloaded from a save doesn't tell the story again.
    if (state == LevelState::Standby && round == -1 && !(saves && saves->IsReloadingScene())) StartTutorial();
}

void PreviousEventTutorialLogic::OnStepEnter(TutorialStep& step) {
    if (step.stepName == previousEventStepName) TakeFightButton();
}

void PreviousEventTutorialLogic::OnStepExit(TutorialStep& step) {
    if (step.stepName == guardianDragonStepName) StartRoutine(StartFirstRound());
}

void PreviousEventTutorialLogic::CutShort() {
    StopTutorial();
    StartRoutine(StartFirstRound());
}

Routine PreviousEventTutorialLogic::StartFirstRound() {
    // A quick reader is done before the board has dropped into place.
    do {
        // Waits one frame even if no intro is playing, so the round never starts from within the
        // step's exit.
        co_await NextFrame();
    } while (FightButton::IsIntroPlaying());
    // Read only after the wait: if the level has left standby meanwhile, another start would push
    // it a round too far.
    if (LevelManager::CurrentState() == LevelState::Standby)
        LevelManager::TryGetExisting()->NextRound_TutorialSystem();
}

// ---- in a fight

void CombatTutorialLogic::OnLevelState(LevelState state, std::int32_t round) {
    if (state == LevelState::Combat) {
        // The round is compared first, so fights of other rounds don't use up the one start.
        if (round == round_ && !std::exchange(hasStartedTutorial_, true))
            pendingStart_ = StartRoutine(StartLater());
        return;
    }
    pendingStart_.Stop();
    // Any state but combat ends the lesson. A player still asked for an obstacle is moved on from
    // that step, and otherwise the tutorial is stopped.
    isWaitingObstacleClick_ ? NextStep() : StopTutorial();
}

Routine CombatTutorialLogic::StartLater() {
    co_await Delay(delayBeforeStart);
    if (LevelManager::CurrentState() == LevelState::Combat) StartTutorial();
}

// Derived logics must call this for their own steps too, since it moves the popups as well as
// setting up the obstacle step. Only x is replaced, and only when enemies come from the left.
void CombatTutorialLogic::OnStepEnter(TutorialStep& step) {
    // The first enemies are what there is to see: a popup on their way would hide them.
    if (EnemiesComeFromTheLeft(World()))
        for (const auto& module : step.modules)
            if (auto* popup = dynamic_cast<PopupModule*>(module.get()))
                popup->manualPosition.x = kPopupAtTheRight;
    if (step.stepName != breakObstacleStepName) return;
    isWaitingObstacleClick_ = true;
    SetObstacleHighlight(true);
    EventsManager::AddEventListening<EventType::T0_OnObstacleClick>(this,
                                                                    &CombatTutorialLogic::OnObstacleClick);
}

void CombatTutorialLogic::StopWaitObstacleClick() {
    // Step exit and cleanup can both get here for the same step. The flag lets only the first of
    // them unsubscribe and put out the highlight.
    if (!std::exchange(isWaitingObstacleClick_, false)) return;
    EventsManager::RemoveEvent<EventType::T0_OnObstacleClick>(this, &CombatTutorialLogic::OnObstacleClick);
    SetObstacleHighlight(false);
}

void CombatTutorialLogic::SetObstacleHighlight(bool isOn) const {
    // Obstacles are looked up anew at every call, so none that was destroyed since the last one is
    // touched.
    for (ObstacleBase* obstacle : World().FindAll<ObstacleBase>()) obstacle->SetTutorialHighlight(isOn);
}

void CombatTutorialLogic::CleanupAllHandlers() {
    // Without this a start that is still waiting out its delay could open the tutorial after the
    // cleanup.
    pendingStart_.Stop();
    StopWaitObstacleClick();
}

void MovePlayerTutorialLogic::OnStepEnter(TutorialStep& step) {
    CombatTutorialLogic::OnStepEnter(step);
    if (step.stepName != movePlayerStepName) return;
    isWaitingMoveInput_ = true;
    hasPressedMoveUp_ = hasPressedMoveDown_ = hasPressedMoveLeft_ = hasPressedMoveRight_ = false;
    // The step ends after this delay or once all four directions were pressed, whichever is first.
    // Both ways go through AutoNextMovePlayerStep.
    AfterInStep(movePlayerStepAutoNextDelay, false, [this] { AutoNextMovePlayerStep(); });
}

void MovePlayerTutorialLogic::OnStepExit(TutorialStep& step) {
    // Cleared however the step ends, or OnUpdate could go on to skip the step after it.
    isWaitingMoveInput_ = false;
    CombatTutorialLogic::OnStepExit(step);
}

void MovePlayerTutorialLogic::OnUpdate() {
    const PlayerController* player = PlayerController::MainPlayer();
    if (!isWaitingMoveInput_ || !player) return;
    // The princess's own input, which is the stick's or the keys', whichever is used.
    const Vector2 input = player->GetMoveInput();
    // Directions add up over frames and needn't be held together. At a threshold of 0.35, an input
    // of (0.5, 0.5) counts as right and up at once, (0.2, 0.9) only as up.
    hasPressedMoveUp_ |= input.y >= joystickDirectionThreshold;
    hasPressedMoveDown_ |= input.y <= -joystickDirectionThreshold;
    hasPressedMoveLeft_ |= input.x <= -joystickDirectionThreshold;
    hasPressedMoveRight_ |= input.x >= joystickDirectionThreshold;
    if (hasPressedMoveUp_ && hasPressedMoveDown_ && hasPressedMoveLeft_ && hasPressedMoveRight_)
        AutoNextMovePlayerStep();
}

void MovePlayerTutorialLogic::AutoNextMovePlayerStep() {
    // The flag falls before NextStep, so the loser of the two ways out can't advance a second
    // time.
    if (std::exchange(isWaitingMoveInput_, false)) NextStep();
}

// ---- tokens

void TokenTutorialLogic::SubscribeGameEvents(SubscriptionBag& whileEnabled) {
    whileEnabled += SkillChest::OnTokenChestOpened.Subscribe([this] {
        const LevelManager* level = LevelManager::TryGetExisting();
        // The flag is tested last: a chest opened in round 1 leaves it unset, and one in round 2
        // or later still starts the tutorial.
        if (IsGuided() && level && level->Round() >= kFirstTokenRound && !std::exchange(hasTriggered_, true))
            StartTutorial();
    });
}

void TokenTutorialLogic::OnStepEnter(TutorialStep& step) {
    if (step.stepName != tokenIntroStepName) return;
    CompleteOnPopupButton(step);
    // Whoever has chosen needs no advice on it.
    DuringStep(SkillUIManager::OnSkillSelected, [this] { NextStep(); });
}

void Wave4CompletionTutorialLogic::OnEnable() {
    stateChange_ = LevelManager::OnSwitchLevelState.Subscribe([](LevelState state) {
        // Passes on the round of every fight without picking one out, whatever the class name
        // suggests.
        if (const LevelManager* level = LevelManager::TryGetExisting(); level && state == LevelState::Combat)
            GuideSystemToggleResolver::OnCombatStarted(level->Round());
    });
}

}  // namespace game
