/*
 * Turns a talk with one of the camp's people into a single running flow: Interact picks a routine,
 * StartFlow wraps it in RunFlow, and until that ends the person takes no other talk. The routines
 * play their lines through PlayCampDialogueSequence and then record progress in the save. Input
 * lock, camera focus and a withheld unlock notification are shared by the flows and given back in
 * ReleaseGame, whether a flow ends, throws or is cut off by OnDisable. Initialize has to run
 * first, since the stored id decides most branches.
 */
#include "camp/npcs/camp_npc_controller.h"

#include "camp/food/camp_food_pickup.h"
#include "camp/grounds/camp_vc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "core/logging/game_log.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/achievement_panel.h"
#include "meta/meta_progress_area_opener.h"
#include "meta/open_skin_selection.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "meta/unlocks/scene_unlocker_panel.h"
#include "meta/unlocks/skill_bond_unlocker_item_list.h"
#include "presentation/audio/audio_manager.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game {

REGISTER_TYPE(CampNpcController).Base<InteractionSpot>();

namespace {

using People = InRunEventCatalog;
using Saved = InRunEventPersistence;
using Function = CampNpcFunctionUnlockDefinition;

constexpr double kCameraBlendSeconds = 0.65, kRevealHoldSeconds = 0.3;
constexpr int kMostRobotExchanges = 9;

template <class Window>
bool TryOpen(Window* window) {
    if (window) window->Open();
    return window != nullptr;
}

// False both without an opener in the world and when the opener declines, so either way Interact
// falls back to talk.
template <class Opener>
bool TryOpenThrough() {
    auto* opener = engine::World::Current().FindFirst<Opener>(true);
    return opener && opener->TryOpenPanel();
}

}  // namespace

void CampNpcController::Initialize(const InRunEventDefinition* eventDefinition,
                                   const NpcPresentationEntry& entry, NpcPresentationView* view,
                                   CampNpcPrefabRoot* campPrefabRoot, bool hasPendingCampDialogue,
                                   std::int32_t assistantRobotDialogueStage) {
    definition_ = eventDefinition;
    npcId_ = entry.NpcId;
    isInteractable_ = entry.CampInteractable;
    presentationView_ = view;
    prefabRoot_ = campPrefabRoot;
    hasPendingCampDialogue_ = hasPendingCampDialogue;
    pendingAssistantRobotDialogueStage_ = assistantRobotDialogueStage;
    // InteractAnchor reads the prefab root and the view, so both have to be stored before this.
    hintPosition = InteractAnchor();
    RefreshFunctionFacilityState();
}

void CampNpcController::RefreshPersistentState(const RescuedNpcRecord* rescueRecord) {
    hasPendingCampDialogue_ = Saved::NeedsCampIntroduction(rescueRecord);
    if (npcId_ == People::AssistantRobotNpcId)
        pendingAssistantRobotDialogueStage_ = Saved::GetPendingAssistantRobotDialogueStage();
    RefreshFunctionFacilityState();
}

void CampNpcController::RefreshFunctionFacilityState() {
    // People who need no payment leave here, so awaitsPayment_ keeps its initial false and their
    // facilities are not touched.
    if (!CampNpcFunctionUnlockCatalog::RequiresPayment(npcId_)) return;
    awaitsPayment_ = !Saved::IsNpcFunctionUnlocked(npcId_);
    if (prefabRoot_) prefabRoot_->SetFunctionFacilityUnlocked(!awaitsPayment_);
    if (auto* anchor = CampNpcSceneFacilityAnchor::Find(npcId_)) anchor->SetUnlocked(!awaitsPayment_);
}

CampNpcController* CampNpcController::Find(std::string_view npcId) {
    for (auto* npc : engine::World::Current().FindAll<CampNpcController>())
        if (npc->NpcId() == npcId) return npc;
    return nullptr;
}

SceneObject& CampNpcController::DialogueAnchor() const {
    return prefabRoot_         ? prefabRoot_->DialogueAnchor()
           : presentationView_ ? presentationView_->DialogueAnchor()
                               : Object();
}

bool CampNpcController::ShouldShowExclamation() const {
    if (!isInteractable_) return false;
    return npcId_ == People::AssistantRobotNpcId ? pendingAssistantRobotDialogueStage_ > 0
                                                 : hasPendingCampDialogue_ || awaitsPayment_;
}

void CampNpcController::SetExclamationVisible(bool isVisible) const {
    // A running flow hides the mark; OnLateUpdate asks again each frame, so it comes back by
    // itself when something is still pending afterwards.
    isVisible = isVisible && IsActiveAndEnabled() && !IsBusy();
    if (prefabRoot_) prefabRoot_->SetExclamationVisible(isVisible);
    if (presentationView_) presentationView_->SetExclamationVisible(isVisible);
}

void CampNpcController::OnDisable() {
    InteractionSpot::OnDisable();
    // Stopping the routine keeps RunFlow from reaching its own release, so ReleaseGame has to be
    // called below.
    interactionDialogueRoutine_.Stop();
    SetExclamationVisible(false);
    ReleaseGame();
}

// ---- what is said

DialogueData CampNpcController::Say(const InRunEventDefinition::DialogueGroups& groups) const {
    const PlayerController* princess = PlayerController::MainPlayer();
    std::vector<DialogueLine> lines;
    for (const InRunEventDialogueGroup& group : groups) {
        // Blank halves are skipped, so a group with only NpcText gives one line, and groups that
        // are blank throughout give a dialogue without lines, which PlayCampDialogueSequence
        // doesn't play.
        if (!IsBlank(group.NpcText)) lines.push_back(DialogueLine::Over(&DialogueAnchor(), group.NpcText));
        if (!IsBlank(group.PlayerText))
            lines.push_back(DialogueLine::Over(princess ? &princess->Object() : nullptr, group.PlayerText));
    }
    return {DialoguePlayMode::Interrupt, lines};
}

DialogueData CampNpcController::CreateCampIntroductionDialogue() const {
    return Say(definition_ ? definition_->GetCampDialogueGroups() : InRunEventDefinition::DialogueGroups());
}

DialogueData CampNpcController::CreateCampInteractionDialogue() const {
    return Say({{definition_ ? definition_->CampInteractDialogue() : "", ""}});
}

DialogueData CampNpcController::CreateAssistantRobotDialogue(std::int32_t dialogueStage) const {
    const char* topic = dialogueStage == 1 ? "AssistantRobot_Introduction" : "AssistantRobot_BoxReveal";
    InRunEventDefinition::DialogueGroups groups;
    for (int number = 1; number <= kMostRobotExchanges; ++number) {
        // For stage 1 the first pair of keys is AssistantRobot_Introduction_Npc01 and
        // AssistantRobot_Introduction_Player01; every other stage uses the BoxReveal topic.
        const auto robot = InRunEventLocalization::TryGet(Format("{0}_Npc{1:00}", topic, number));
        const auto princess = InRunEventLocalization::TryGet(Format("{0}_Player{1:00}", topic, number));
        // One of the two is enough to go on. The first number with neither ends the talk, so with
        // 01, 02 and 04 present, 04 is not reached.
        if (!robot && !princess) break;
        groups.push_back({robot.value_or(""), princess.value_or("")});
    }
    return Say(groups);
}

// A meal already eaten outranks the introduction. Whatever text is picked, a blank one is replaced
// at the end, so the cook always has a line to say.
DialogueData CampNpcController::CreateCookFoodDialogue(bool isIntroduction, bool hasEaten) const {
    std::string text;
    if (hasEaten)
        text = Function::TryLocalize("ProtectCook_CampAfterMeal", "吃饱了吗？吃饱了才有力气战斗。");
    else if (definition_)
        text = isIntroduction ? definition_->CampDialogue() : definition_->CampInteractDialogue();
    return Say({{IsBlank(text) ? "给你准备了些吃的，带上再出发吧。" : text, ""}});
}

// ---- what speaking to them does

void CampNpcController::Interact() {
    // The order below is the priority: robot stage, then payment or a function's introduction,
    // then the cook's meal, then a window, and plain talk last.
    if (pendingAssistantRobotDialogueStage_ > 0)
        return StartFlow(PlayAssistantRobotDialogueRoutine(pendingAssistantRobotDialogueStage_));
    if (const Function* function = CampNpcFunctionUnlockCatalog::TryGet(npcId_)) {
        // A free or already paid function shows no panel, but its owner still comes through the
        // same routine while the introduction is pending.
        const bool showUnlockPanel = function->Cost > 0 && !Saved::IsNpcFunctionUnlocked(npcId_);
        if (showUnlockPanel || hasPendingCampDialogue_)
            return StartFlow(PlayFunctionUnlockDialogueRoutine(function, showUnlockPanel));
    }
    if (npcId_ == People::CookNpcId) return StartFlow(PlayCookFoodDialogueRoutine());
    // Someone without an entry in the function catalog introduces themselves before their window
    // opens. The robot is exempt, as its lines go by stage.
    const bool introducesFirst = hasPendingCampDialogue_ && npcId_ != People::AssistantRobotNpcId;
    if (!introducesFirst && TryOpenWindow()) return;
    if (definition_ && DialogueManager::TryGetExisting()) StartFlow(PlayCampInteractionDialogueRoutine());
}

bool CampNpcController::TryOpenWindow() {
    using Mode = CollectionUnlockPanel::CollectionMode;
    if (npcId_ == People::BookSpiritNpcId) return TryOpen(AchievementPanel::FindOrCreate());
    if (npcId_ == People::AntiquarianNpcId) return TryOpen(CollectionUnlockPanel::FindOrCreate(Mode::Token));
    if (npcId_ == People::BlacksmithNpcId)
        return TryOpen(CollectionUnlockPanel::FindOrCreate(Mode::CharacterWeapon));
    if (npcId_ == People::MagicianNpcId) return TryOpenThrough<OpenSkillBondUnlocker>();
    if (npcId_ == People::IllusionistNpcId) return TryOpenThrough<OpenSkinSelection>();
    if (npcId_ == People::AssistantRobotNpcId) return TryOpenThrough<MetaProgressAreaOpener>();
    if (npcId_ != People::AltarRestorerNpcId) return false;
    // He has nothing to say in place of his window.
    SceneUnlockerPanel::Show("Forest", [] {});
    return true;
}

// Taking the flow by value keeps it alive in this routine's own frame while it is awaited. An
// exception releases input and camera before it travels on; otherwise the player would stay
// locked.
Routine CampNpcController::RunFlow(Routine flow) {
    try {
        co_await std::move(flow);
    } catch (...) {
        ReleaseGame();
        throw;
    }
    ReleaseGame();
}

void CampNpcController::ReleaseGame() {
    auto* cameras = CampVCController::TryGetExisting();
    // The focus is ended only if this person took it. The flag is cleared even when the camera
    // controller is already gone, and a second call finds nothing left to end.
    if (std::exchange(functionPresentationCameraFocused_, false) && cameras) cameras->EndTemporaryFocus();
    GameplayInputGate::UnlockAll(this);
    NotifyPendingFunctionUnlock();
}

// Everybody's facility follows the save when this is raised, which also ends an interrupted reveal.
void CampNpcController::NotifyPendingFunctionUnlock() {
    if (std::exchange(pendingFunctionUnlockNotification_, false)) Saved::NotifyPermanentStateChanged();
}

Routine CampNpcController::PlayCampDialogueSequence(DialogueData dialogue) {
    // Cleared first, so that a talk which can't be played doesn't count as heard to the end.
    lastDialogueCompleted_ = false;
    if (!DialogueManager::TryGetExisting() || dialogue.Lines.empty()) co_return;
    GameplayInputGate::LockAll(this);
    if (PlayerController* princess = PlayerController::MainPlayer()) {
        princess->StopMovement();
        if (CanTurn()) co_await prefabRoot_->PlayFacingTurn(princess->Transform().Position());
    }
    const DialoguePlayback playback = DialogueManager::Instance()->Play(dialogue);
    co_await DialogueManager::HearOut(playback);
    // A cancelled talk leaves this false, and callers use it to keep an introduction or robot
    // stage pending.
    lastDialogueCompleted_ = !playback.IsCancelled();
    // During an unlock presentation the thank-you is followed by a turn and a refresh, so the lock
    // stays on until ReleaseGame.
    if (!pendingFunctionUnlockNotification_) GameplayInputGate::UnlockAll(this);
}

Routine CampNpcController::ReturnDirectionalNpcToDefaultFacing() {
    if (CanTurn()) co_await prefabRoot_->PlayDefaultFacingTurn();
}

void CampNpcController::CompleteCampIntroductionImmediately() {
    if (std::exchange(hasPendingCampDialogue_, false)) Saved::MarkCampIntroductionCompleted(npcId_);
}

Routine CampNpcController::PlayCampInteractionDialogueRoutine() {
    const DialogueData talk =
        hasPendingCampDialogue_ ? CreateCampIntroductionDialogue() : CreateCampInteractionDialogue();
    co_await PlayCampDialogueSequence(talk);
    co_await ReturnDirectionalNpcToDefaultFacing();
    // An introduction broken off stays pending and is played again at the next talk. After
    // ordinary talk the call changes nothing.
    if (lastDialogueCompleted_) CompleteCampIntroductionImmediately();
}

Routine CampNpcController::PlayAssistantRobotDialogueRoutine(std::int32_t stage) {
    co_await PlayCampDialogueSequence(CreateAssistantRobotDialogue(stage));
    co_await ReturnDirectionalNpcToDefaultFacing();
    if (lastDialogueCompleted_) Saved::MarkAssistantRobotDialogueCompleted(stage);
    // Read back from the save in either case: finishing one stage may uncover another, while a
    // cancelled one is offered again.
    pendingAssistantRobotDialogueStage_ = Saved::GetPendingAssistantRobotDialogueStage();
}

// An introduction takes the place of the request, so the window comes with the next talk.
Routine CampNpcController::PlayFunctionUnlockDialogueRoutine(const Function* function, bool showUnlockPanel) {
    // An introduction without lines counts as none, so that person goes straight to the request,
    // and a panel still due follows in the same talk.
    const bool playsIntroduction = hasPendingCampDialogue_ && !CreateCampIntroductionDialogue().Lines.empty();
    const DialogueData talk =
        playsIntroduction ? CreateCampIntroductionDialogue() : CreateFunctionRequestDialogue(*function);
    co_await PlayCampDialogueSequence(talk);
    // For the illusionist this also hands out gift skins that are still owed.
    if (std::exchange(hasPendingCampDialogue_, false) || npcId_ == People::IllusionistNpcId)
        Saved::MarkCampIntroductionCompleted(npcId_);
    co_await NextFrame();
    if (!showUnlockPanel || playsIntroduction) co_return;
    // The panel may answer after this routine is over and after the person is gone, hence the Ref
    // and its check.
    CampNpcFunctionUnlockPanel::Show(function,
                                     [self = Ref(this), function](CampNpcFunctionUnlockResult result) {
                                         if (self) self->OnUnlockPanelClosed(function, result);
                                     });
}

void CampNpcController::OnUnlockPanelClosed(const Function* function, CampNpcFunctionUnlockResult result) {
    if (result == CampNpcFunctionUnlockResult::AlreadyUnlocked) Saved::NotifyPermanentStateChanged();
    if (result != CampNpcFunctionUnlockResult::Success) return;
    if (!IsActiveAndEnabled()) return Saved::NotifyPermanentStateChanged();
    // Set before the flow starts: it keeps the input locked through the thank-you and makes
    // ReleaseGame send the notification even if the reveal is cut short.
    pendingFunctionUnlockNotification_ = true;
    StartFlow(PlayFunctionUnlockPresentationRoutine(function));
}

Routine CampNpcController::PlayFunctionUnlockPresentationRoutine(const Function* function) {
    GameplayInputGate::LockAll(this);
    const Ref<CampNpcSceneFacilityAnchor> anchor = CampNpcSceneFacilityAnchor::Find(npcId_);
    const bool revealsOwn = prefabRoot_ && prefabRoot_->PrepareFunctionFacilityReveal();
    const bool revealsScene = anchor && anchor->PrepareReveal();
    // A facility in the scene is preferred over the person's own one; without either, the camera
    // looks at the speaker.
    engine::Transform& focus = revealsScene ? anchor->FocusTarget()
                               : revealsOwn ? prefabRoot_->FunctionFacilityFocusTarget()
                                            : DialogueAnchor().Transform();
    auto* cameras = CampVCController::TryGetExisting();
    functionPresentationCameraFocused_ = cameras && cameras->BeginTemporaryFocus(&focus);
    if (functionPresentationCameraFocused_) co_await RealDelay(kCameraBlendSeconds);

    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_ItemUnlocker_UnlockItem);
    const Tween own = revealsOwn ? prefabRoot_->PlayFunctionFacilityReveal() : Tween();
    // The two reveals run side by side; the loop waits for the longer one, and a missing one
    // counts as inactive.
    const Tween inScene = revealsScene && anchor ? anchor->PlayReveal() : Tween();
    while (own.IsActive() || inScene.IsActive()) co_await NextFrame();
    co_await RealDelay(kRevealHoldSeconds);
    co_await PlayCampDialogueSequence(CreateFunctionThankYouDialogue(*function));
    co_await ReturnDirectionalNpcToDefaultFacing();
    RefreshFunctionFacilityState();
}

Routine CampNpcController::PlayCookFoodDialogueRoutine() {
    co_await PlayCampDialogueSequence(
        CreateCookFoodDialogue(hasPendingCampDialogue_, CampFoodRunState::HasEatenThisVisit()));
    // Neither this nor the food depends on lastDialogueCompleted_, so a cancelled talk still
    // counts and can still bring the meal.
    CompleteCampIntroductionImmediately();
    TrySpawnCookFood();
}

void CampNpcController::TrySpawnCookFood() const {
    if (!Saved::IsNpcFunctionUnlocked(People::CookNpcId)) return;
    CampFoodRunState::EnsureCampOfferSession();
    CampFoodType food = CampFoodType::None;
    if (!CampFoodRunState::TryReserveRandomOffer(food)) return;
    const Vector3 start = DialogueAnchor().Transform().Position() + Vector3{0, 0.25f, 0};
    // It lands 1.35 to one side: with the cook at x = 2, at 0.65 or 3.35.
    const Vector3 landing =
        Transform().Position() + Vector3{Random::Shared().Chance(50) ? -1.35f : 1.35f, -0.1f, 0};
    if (CampFoodPickup::Spawn(food, start, landing)) return;
    // Without this the food would stay reserved though nobody can pick it up.
    CampFoodRunState::ReleaseReservedOffer(food);
    GameLog::LogError(Format("[CampFood] Failed to spawn {0}; the offer reservation was released for retry.",
                             EnumName(food)));
}

}  // namespace game
