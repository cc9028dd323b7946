#pragma once

#include "tutorials/first_run/tutorial_logic_base.h"

// The tutorials outside the shop.
namespace game {

// Tells the story, presents the dragon, and then starts the first round.
class PreviousEventTutorialLogic : public TutorialLogicBase {
public:
    std::string previousEventStepName = "前景提要", guardianDragonStepName = "守护龙龙";

private:
    void OnLevelState(LevelState state, std::int32_t round) override;
    void OnStepEnter(TutorialStep& step) override;
    void OnStepExit(TutorialStep& step) override;
    void CutShort() override;
    Routine StartFirstRound();
    std::vector<ScriptedStep> ScriptedSteps() const override {
        return {{previousEventStepName}, {guardianDragonStepName}};
    }
};

// Begins a little into one fight, and may ask for an obstacle to be attacked.
class CombatTutorialLogic : public TutorialLogicBase {
public:
    std::string breakObstacleStepName = "清除障碍物";
    // Seconds of game time.
    float delayBeforeStart;

protected:
    CombatTutorialLogic(std::int32_t round, float delay) : delayBeforeStart(delay), round_(round) {}
    void OnStepEnter(TutorialStep& step) override;
    void OnStepExit(TutorialStep&) override { StopWaitObstacleClick(); }

private:
    std::vector<ScriptedStep> ScriptedSteps() const override { return {{breakObstacleStepName}}; }
    void OnLevelState(LevelState state, std::int32_t round) override;
    void OnTutorialStart() override { LogStart(); }
    void CleanupAllHandlers() override;
    void OnObstacleClick() { NextStep(); }
    void StopWaitObstacleClick();
    void SetObstacleHighlight(bool isOn) const;
    Routine StartLater();

    std::int32_t round_;
    bool hasStartedTutorial_ = false, isWaitingObstacleClick_ = false;
    RoutineHandle pendingStart_;
};

// The first fight: walking, then an obstacle.
class MovePlayerTutorialLogic : public CombatTutorialLogic {
public:
    std::string movePlayerStepName = "移动玩家";
    float movePlayerStepAutoNextDelay = 3.5f;
    float joystickDirectionThreshold = 0.35f;

    MovePlayerTutorialLogic() : CombatTutorialLogic(0, 2) {}
    void OnUpdate() override;

private:
    void OnStepEnter(TutorialStep& step) override;
    void OnStepExit(TutorialStep& step) override;
    std::vector<ScriptedStep> ScriptedSteps() const override {
        return {{movePlayerStepName}, {breakObstacleStepName}};
    }
    void AutoNextMovePlayerStep();

    bool isWaitingMoveInput_ = false;
    bool hasPressedMoveUp_ = false, hasPressedMoveDown_ = false, hasPressedMoveLeft_ = false,
         hasPressedMoveRight_ = false;
};

class SecondCombatTutorialLogic : public CombatTutorialLogic {
public:
    SecondCombatTutorialLogic() : CombatTutorialLogic(1, 0.5f) {}
};

// At the first chest of tokens from the third round on.
class TokenTutorialLogic : public TutorialLogicBase {
public:
    std::string tokenIntroStepName = "信物介绍";

private:
    void SubscribeGameEvents(SubscriptionBag& whileEnabled) override;
    void OnLevelState(LevelState, std::int32_t) override { StopTutorial(); }
    void OnStepEnter(TutorialStep& step) override;
    std::vector<ScriptedStep> ScriptedSteps() const override { return {{tokenIntroStepName, true}}; }

    bool hasTriggered_ = false;
};

// Tries once more to record the guide as done, should the level's own write have failed.
class Wave4CompletionTutorialLogic : public Component {
public:
    void OnEnable() override;
    void OnDisable() override { stateChange_ = {}; }

private:
    Subscription stateChange_;
};

}  // namespace game
