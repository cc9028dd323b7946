#include "tutorials/steps/tutorial_triggers.h"

#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/input_helper.h"

namespace game {

REGISTER_TYPE(TutorialTriggerBase)
    .Base<ITutorialTrigger>()
    .Field("activationDelay", &TutorialTriggerBase::activationDelay)
    .Field("delayTime", &TutorialTriggerBase::delayTime);
REGISTER_TYPE(ButtonClickTrigger)
    .Base<TutorialTriggerBase>()
    .Field("targetButton", &ButtonClickTrigger::targetButton);
REGISTER_TYPE(KeyPressTrigger)
    .Base<TutorialTriggerBase>()
    .Field("anyKey", &KeyPressTrigger::anyKey)
    .Field("triggerKey", &KeyPressTrigger::triggerKey);
REGISTER_TYPE(ManualTrigger).Base<TutorialTriggerBase>();
REGISTER_TYPE(TimerTrigger).Base<TutorialTriggerBase>().Field("delay", &TimerTrigger::delay);

namespace {

float FrameSeconds() {
    return World::Current().Clock().Delta();
}

bool IsPointerOverButton() {
    std::vector<PointerHit> hits;
    World::Current().Module<PointerEvents>().CollectHits(InputHelper::InputPosition().XY(), hits);
    return std::any_of(hits.begin(), hits.end(),
                       [](const PointerHit& hit) { return hit.object->TryGetAbove<Button>(); });
}

}  // namespace

void TutorialTriggerBase::Reset() {
    isTriggered_ = isActivated_ = isWaitingForDelay_ = false;
    activationElapsedTime_ = delayElapsedTime_ = 0;
}

void TutorialTriggerBase::Enable() {
    Reset();
    isActivated_ = activationDelay <= 0;
}

void TutorialTriggerBase::Update() {
    if (!isActivated_)
        isActivated_ = (activationElapsedTime_ += FrameSeconds()) >= activationDelay;
    else if (isWaitingForDelay_ && (delayElapsedTime_ += FrameSeconds()) >= delayTime)
        CompleteTrigger();
}

void TutorialTriggerBase::Trigger() {
    if (isTriggered_ || isWaitingForDelay_) return;
    isWaitingForDelay_ = true;
    if (delayTime <= 0) CompleteTrigger();
}

void TutorialTriggerBase::CompleteTrigger() {
    isWaitingForDelay_ = false;
    isTriggered_ = true;
    OnTriggered.Raise();
}

void ButtonClickTrigger::Enable() {
    TutorialTriggerBase::Enable();
    if (!targetButton) return;
    click_ = targetButton->clicked.listeners.Subscribe([this] {
        if (IsActivated()) Trigger();
    });
}

void KeyPressTrigger::Update() {
    TutorialTriggerBase::Update();
    if (!IsActivated() || IsTriggered()) return;
    const Input& input = Input::Shared();
    const bool wentDown = anyKey ? input.AnyWentDown() : input.WentDown(triggerKey);
    if (!wentDown && !((anyKey || WaitsForClick()) && InputHelper::GetInputDown())) return;
    if (!WaitsForClick() || !IsPointerOverButton()) Trigger();
}

void TimerTrigger::Reset() {
    TutorialTriggerBase::Reset();
    elapsedTime_ = 0;
}

void TimerTrigger::Update() {
    if (!IsTriggered() && (elapsedTime_ += FrameSeconds()) >= delay) CompleteTrigger();
}

}  // namespace game
