/*
 * Opens the item window from a spot in the camp. The ship's way goes through CanInteractWithShip,
 * which weighs tutorial, dialogue and input lock, while OnInteract checks only the panel and the
 * lock.
 */
#include "meta/unlocks/open_item_unlocker.h"

#include "engine/registry/register.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/item_unlocker_panel.h"
#include "tutorials/camp_dialogue_trigger.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game {

REGISTER_TYPE(OpenItemUnlocker)
    .Base<InteractionSpot>()
    .Field("panel", &OpenItemUnlocker::panel)
    .Operation("OnInteract", &OpenItemUnlocker::OnInteract);

bool OpenItemUnlocker::CanInteractWithShip() const {
    const DialogueManager* dialogue = DialogueManager::TryGetExisting();
    // Without a dialogue manager nobody can be speaking, so a null one doesn't block the spot.
    return panel && !GameplayInputGate::IsLocked() && CampDialogueTrigger::IsItemUnlockInteractionReady() &&
           !(dialogue && dialogue->IsDialoguePlaying());
}

bool OpenItemUnlocker::CanInteract() {
    return CanInteractWithShip() && !panel->IsOpen();
}

bool OpenItemUnlocker::TryOpenPanel() {
    if (!CanInteractWithShip()) return false;
    panel->Open();
    // Asks the panel itself, so one that stays closed gives false.
    return panel->IsOpen();
}

void OpenItemUnlocker::OnInteract() {
    if (panel && !GameplayInputGate::IsLocked()) panel->Open();
}

}  // namespace game
