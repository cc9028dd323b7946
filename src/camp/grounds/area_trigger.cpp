/*
 * Turns trigger contacts into events and prompts, and keeps the depth of sprites in line with
 * their height. An area passes the princess's coming and going on to its subscribers, while a spot
 * remembers whether she is in range and weighs that anew at each update. Both go by the tag of the
 * other body, so nothing else sets them off.
 */
#include "camp/grounds/area_trigger.h"

#include "engine/base/text.h"
#include "engine/bodies/collider.h"
#include "engine/registry/may_stay_empty.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/meta_progress_area_opener.h"
#include "run/loop/time_manager.h"
#include "ui/widgets/prompt/interact_btn_manager.h"

namespace game {

REGISTER_TYPE(AreaTrigger).Field("triggerID", &AreaTrigger::triggerID);
REGISTER_TYPE(InteractionSpot).Field("hintPosition", &InteractionSpot::hintPosition);
MAY_STAY_EMPTY(InteractionSpot, "hintPosition");
REGISTER_TYPE(DepthFromHeight).Field("footOffset", &DepthFromHeight::footOffset);

void AreaTrigger::OnCreate() {
    if (Collider* area = TryGet<Collider>()) area->SetTrigger(true);
    // The id is compared without regard to case, and an opener that is already on the object is
    // kept.
    if (EqualsIgnoringCase(triggerID, "MetaProgress")) Object().GetOrAdd<MetaProgressAreaOpener>();
}

void AreaTrigger::OnTriggerEntered(const BodyContact& contact) {
    if (contact.otherTag == "Player") entered_.Raise(contact.other.Get());
}

void AreaTrigger::OnTriggerLeft(const BodyContact& contact) {
    if (contact.otherTag == "Player") left_.Raise(contact.other.Get());
}

bool IsCampInteractionBlocked() {
    const TimeManager* time = TimeManager::TryGetExisting();
    return GameplayInputGate::IsLocked() || (time && time->IsPaused());
}

void InteractionSpot::OnUpdate() {
    // CanInteract comes last, so a spot is not asked while she is away or the camp is blocked.
    const bool isUsable = isPlayerInRange_ && !IsCampInteractionBlocked() && CanInteract();
    SetPromptVisible(isUsable);
    if (isUsable && InteractBtnManager::GetInteractionDown(this)) Interact();
}

void InteractionSpot::OnDisable() {
    // Once enabled again, the spot waits for a new entry before it can be used.
    isPlayerInRange_ = false;
    SetPromptVisible(false);
}

void InteractionSpot::OnTriggerEntered(const BodyContact& contact) {
    if (contact.otherTag == "Player") isPlayerInRange_ = true;
}

void InteractionSpot::OnTriggerLeft(const BodyContact& contact) {
    if (contact.otherTag == "Player") isPlayerInRange_ = false;
}

void InteractionSpot::SetPromptVisible(bool isVisible) {
    InteractBtnManager* prompt = InteractBtnManager::TryGetExisting();
    // Without a manager the flag stays as it was, so the next update tries again. With one, only a
    // change gets through.
    if (!prompt || std::exchange(promptVisible_, isVisible) == isVisible) return;
    if (!isVisible) return prompt->PopDown(this);
    if (!hintPosition) hintPosition = Object().FindChild("HintPosition");
    prompt->PopUp(this, (hintPosition ? *hintPosition : Object()).Transform().Position());
}

void DepthFromHeight::OnLateUpdate() {
    const Vector3 at = Transform().Position();
    // With y at 3 and a foot offset of -0.5 the depth is 0.025. The small tolerance spares a write
    // when nothing has moved.
    if (const float depth = (at.y + footOffset) * kDepthPerUnit; std::abs(depth - at.z) > 1e-5f) {
        const Vector3 local = Transform().LocalPosition();
        Transform().SetLocalPosition({local.x, local.y, local.z + depth - at.z});
    }
}

}  // namespace game
