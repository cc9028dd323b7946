#pragma once

#include "camp/grounds/area_trigger.h"

namespace game {

class PlayerController;

// The way into a run. It opens the window in which the run is set up, unless the first run is still to come.
class Teleport : public Component, public TriggerEnteredHandler, public TriggerLeftHandler {
public:
    // Seconds from the departure to the change of scene.
    float delay = 1;

    bool IsBusy() const { return isTeleporting_ || isSelectingDifficulty_; }
    void StartTeleport();
    void BeginTeleport(PlayerController* player);

    void OnTriggerEntered(const BodyContact& contact) override;
    void OnTriggerLeft(const BodyContact& contact) override;

private:
    Ref<Collider> playerCollider_;
    bool isTeleporting_ = false, isSelectingDifficulty_ = false;
};

// The teleporter's prompt.
class TeleportHint : public InteractionSpot {
public:
    void OnInteract() { Interact(); }

private:
    bool CanInteract() override;
    void Interact() override;
};

}  // namespace game
