#pragma once

#include "engine/scene/routine.h"
#include "tutorials/dialogue/dialogue_trigger_base.h"

#include <set>

namespace game {

class CampVCController;
class PlayerController;

// Shows the camp's three places, each once for a profile, when the princess first walks up to them: she
// stands still, the camera turns, and she says what the place is for. The areas are "weapon", "item" and
// "teleport".
class CampDialogueTrigger : public DialogueTriggerBase {
public:
    // Both with the area.
    static Event<const std::string&> OnAreaTriggered, OnAreaReset;

    // The ship is used only after its guide was heard to the end.
    static bool IsItemUnlockInteractionReady();
    static bool HasTriggeredArea(std::string_view areaKey);
    static DialogueData CreateTutorialDialogue(std::string_view areaKey);

    // For the developer's tools. The message says what was done, or why not.
    static bool TryResetArea(std::string_view areaKey, std::string& message);
    static bool TryResetAllAreas(std::string& message);
    static bool ResetArea(std::string_view areaKey);
    static bool ResetAllAreas();
    bool TryRestartTutorialForDebug(std::string_view areaKey, std::string& message);

    void OnCreate() override;
    void OnStart() override;
    void OnDisable() override;

private:
    static bool TryResetAreas(const std::vector<std::string>& areaKeys, std::string& message);
    Routine RestoreTriggeredAreas();
    void RestoreWeaponArea();
    void RestoreItemArea();
    void RequestPresentation(const std::string& areaKey, PlayerController* player);
    Routine Present(std::string areaKey, Ref<PlayerController> player);
    bool MustWait() const;
    void TakeControl(PlayerController& player);
    void ReleaseTutorial();
    void MarkAreaTriggered(const std::string& areaKey);
    static Routine SaveWhenPossible(std::string areaKey);

    std::set<std::string> triggeredAreas_, pendingAreas_;
    Ref<PlayerController> playerController_;
    Ref<CampVCController> tutorialCamera_;
    bool tutorialActive_ = false;
    SubscriptionBag entrances_;
};

}  // namespace game
