/*
 * Declares the component for one of the camp's people, whose flags mirror the save and decide what
 * the next talk brings. Initialize fills them, the two refresh methods bring them up to date after
 * the save changes, and OnLateUpdate turns them into the exclamation mark every frame. A talk runs
 * as one routine held in interactionDialogueRoutine_, which is also what makes the person busy.
 */
#pragma once

#include "camp/grounds/area_trigger.h"
#include "camp/npcs/camp_npc_function_unlock_catalog.h"
#include "camp/npcs/camp_npc_prefab_root.h"
#include "camp/npcs/npc_presentation_view.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "tutorials/dialogue/dialogue_data.h"

namespace game {

// One of the camp's people. Spoken to, they introduce themselves, ask for their facility, or open their
// window.
class CampNpcController : public InteractionSpot {
public:
    // All but the entry may be null.
    void Initialize(const InRunEventDefinition* eventDefinition, const NpcPresentationEntry& entry,
                    NpcPresentationView* view, CampNpcPrefabRoot* campPrefabRoot, bool hasPendingCampDialogue,
                    std::int32_t assistantRobotDialogueStage);
    void RefreshPersistentState(const RescuedNpcRecord* rescueRecord);
    void RefreshFunctionFacilityState();

    // Null for somebody who isn't in the camp.
    static CampNpcController* Find(std::string_view npcId);
    const std::string& NpcId() const { return npcId_; }
    CampNpcPrefabRoot* PrefabRoot() const { return prefabRoot_.Get(); }
    // Prefers the prefab root, then the view, and ends at the person's own object, so there is an
    // anchor even when Initialize got neither.
    SceneObject& DialogueAnchor() const;
    SceneObject& InteractAnchor() const {
        return prefabRoot_ ? prefabRoot_->InteractAnchor() : DialogueAnchor();
    }
    // True through the whole flow, camera and reveal included. The unlock panel isn't awaited, so
    // it doesn't count while it is open.
    bool IsBusy() const { return interactionDialogueRoutine_.IsRunning(); }
    bool ShouldShowExclamation() const;
    void SetExclamationVisible(bool isVisible) const;

    DialogueData CreateCampIntroductionDialogue() const;
    DialogueData CreateCampInteractionDialogue() const;
    DialogueData CreateAssistantRobotDialogue(std::int32_t dialogueStage) const;
    DialogueData CreateFunctionRequestDialogue(const CampNpcFunctionUnlockDefinition& function) const {
        return Say({{function.GetRequestDialogue(), ""}});
    }
    DialogueData CreateFunctionThankYouDialogue(const CampNpcFunctionUnlockDefinition& function) const {
        return Say({{function.GetThankYouDialogue(), ""}});
    }
    DialogueData CreateCookFoodDialogue(bool isIntroduction, bool hasEaten) const;

    void NotifyPendingFunctionUnlock();

    void OnLateUpdate() override { SetExclamationVisible(ShouldShowExclamation()); }
    void OnDisable() override;

private:
    // Refusing while busy keeps a second flow from replacing the handle of the first.
    bool CanInteract() override { return isInteractable_ && !IsBusy(); }
    void Interact() override;
    bool TryOpenWindow();
    DialogueData Say(const InRunEventDefinition::DialogueGroups& groups) const;

    void StartFlow(Routine flow) { interactionDialogueRoutine_ = StartRoutine(RunFlow(std::move(flow))); }
    Routine RunFlow(Routine flow);
    void ReleaseGame();
    Routine PlayCampDialogueSequence(DialogueData dialogue);
    bool CanTurn() const { return prefabRoot_ && NpcPresentationView::UsesDirectionalVisual(npcId_); }
    Routine ReturnDirectionalNpcToDefaultFacing();
    Routine PlayCampInteractionDialogueRoutine();
    Routine PlayAssistantRobotDialogueRoutine(std::int32_t stage);
    Routine PlayFunctionUnlockDialogueRoutine(const CampNpcFunctionUnlockDefinition* function,
                                              bool showUnlockPanel);
    void OnUnlockPanelClosed(const CampNpcFunctionUnlockDefinition* function,
                             CampNpcFunctionUnlockResult result);
    Routine PlayFunctionUnlockPresentationRoutine(const CampNpcFunctionUnlockDefinition* function);
    Routine PlayCookFoodDialogueRoutine();
    void TrySpawnCookFood() const;
    void CompleteCampIntroductionImmediately();

    std::string npcId_;
    // Not owned; null when the person has no definition, and then there are no introduction lines.
    const InRunEventDefinition* definition_ = nullptr;
    Ref<NpcPresentationView> presentationView_;
    Ref<CampNpcPrefabRoot> prefabRoot_;
    RoutineHandle interactionDialogueRoutine_;
    // 0 when the robot has nothing new to say.
    std::int32_t pendingAssistantRobotDialogueStage_ = 0;
    bool isInteractable_ = false, hasPendingCampDialogue_ = false;
    // Kept from the last refresh, because the answer comes from the save.
    bool awaitsPayment_ = false;
    // Tells about the latest PlayCampDialogueSequence only, so it has to be read before another
    // one starts.
    bool lastDialogueCompleted_ = false;
    // The first is set while this person holds the camera focus, the second from a successful
    // unlock until the notification goes out. ReleaseGame settles both.
    bool functionPresentationCameraFocused_ = false, pendingFunctionUnlockNotification_ = false;
};

}  // namespace game
