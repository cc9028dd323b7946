#pragma once

#include "engine/input/key_codes.h"
#include "tutorials/steps/tutorial_config.h"

namespace engine {
class Button;
}

namespace game {
inline namespace TutorialSystem {

// All waits of triggers count game time.
class TutorialTriggerBase : public ITutorialTrigger {
public:
    // Before it takes input, and from the input until it fires.
    float activationDelay = 0, delayTime = 0;

    bool IsTriggered() const override { return isTriggered_; }
    bool IsActivated() const { return isActivated_; }
    void Initialize(const TutorialContext&) override { Reset(); }
    void Enable() override;
    void Disable() override {}
    void Reset() override;
    void Update() override;

protected:
    // Takes an input.
    void Trigger();
    void CompleteTrigger();

private:
    bool isTriggered_ = false, isActivated_ = false, isWaitingForDelay_ = false;
    float activationElapsedTime_ = 0, delayElapsedTime_ = 0;
};

class ButtonClickTrigger : public TutorialTriggerBase {
public:
    Ref<Button> targetButton;

    void SetTargetButton(Ref<Button> button) { targetButton = std::move(button); }
    std::string_view TriggerName() const override { return "按钮点击触发"; }
    void Enable() override;
    void Disable() override { click_ = {}; }

private:
    Subscription click_;
};

// The left mouse button stands for a tap too, and doesn't count on a button.
class KeyPressTrigger : public TutorialTriggerBase {
public:
    bool anyKey = false;
    std::int32_t triggerKey = key::kSpace;

    bool WaitsForClick() const { return !anyKey && triggerKey == key::kMouse0; }
    std::string_view TriggerName() const override { return "按键触发"; }
    void Update() override;
};

class ManualTrigger : public TutorialTriggerBase {
public:
    void TriggerManually() { Trigger(); }
    std::string_view TriggerName() const override { return "手动触发"; }
};

class TimerTrigger : public TutorialTriggerBase {
public:
    float delay = 1;

    void SetDelay(float seconds) { delay = seconds; }
    std::string_view TriggerName() const override { return "计时器触发"; }
    void Reset() override;
    void Update() override;

private:
    float elapsedTime_ = 0;
};

}  // namespace TutorialSystem
}  // namespace game
