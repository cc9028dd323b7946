/*
 * Keeps a record of the tutorial now running and passes orders on to the fight sign. The record is
 * fed by the tutorial channel while the component is enabled: a start sets it, and a completion,
 * skip or stop clears it. The sign is looked up afresh for each order, and an order given while
 * there is none does nothing beyond its trace line.
 */
#include "tutorials/first_run/tutorial_coordinator.h"

#include "engine/registry/register.h"
#include "run/hud/fight_button.h"
#include "tutorials/steps/tutorial_event_channel.h"

namespace game {

REGISTER_TYPE(TutorialCoordinator).Field("debugMode", &TutorialCoordinator::debugMode);

void TutorialCoordinator::OnEnable() {
    using Channel = TutorialEventChannel;
    subscriptions_ += Channel::OnTutorialStart.Subscribe([this](TutorialConfig& config) {
        Trace("教程启动: " + config.tutorialName);
        running_ = &config;
    });
    const auto forgetOn = [this](Event<TutorialConfig&>& ending, std::string text) {
        // The text is captured by value because the listener outlives this call; an empty one, as
        // for a stop, ends silently.
        subscriptions_ += ending.Subscribe([this, text](TutorialConfig& config) {
            if (!text.empty()) Trace(text + config.tutorialName);
            // An ending that arrives after another tutorial has started must not wipe out the
            // newer one.
            if (running_ == &config) running_ = nullptr;
        });
    };
    forgetOn(Channel::OnTutorialComplete, "教程完成: ");
    forgetOn(Channel::OnTutorialSkip, "教程跳过: ");
    forgetOn(Channel::OnTutorialStopped, "");
}

void TutorialCoordinator::Trace(const std::string& text) const {
    if (debugMode) GameLog::LogInfo("[TutorialCoordinator] " + text);
}

FightButton* TutorialCoordinator::GetFightButton() const {
    return World().FindFirst<FightButton>();
}

void TutorialCoordinator::RetractFightButton() {
    Trace("收起战斗按钮");
    if (FightButton* sign = GetFightButton()) sign->RetractSign();
}

void TutorialCoordinator::RetractFightButtonWithFade() {
    Trace("收起战斗按钮（淡出）");
    if (FightButton* sign = GetFightButton()) sign->RetractSignWithFade();
}

void TutorialCoordinator::ShowFightButton() {
    Trace("显示战斗按钮");
    if (FightButton* sign = GetFightButton()) sign->DropSign();
}

void TutorialCoordinator::SetFightButtonAllowMove(bool allow) {
    Trace(Format("设置战斗按钮移动: {0}", allow));
    if (FightButton* sign = GetFightButton()) sign->AllowMove = allow;
}

void TutorialCoordinator::ResetAllUI() {
    Trace("重置所有 UI");
    // Movement comes first, since a sign that may not move would ignore the order to drop.
    SetFightButtonAllowMove(true);
    ShowFightButton();
}

}  // namespace game
