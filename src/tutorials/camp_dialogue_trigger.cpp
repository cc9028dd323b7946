/*
 * Plays a guide dialogue when the player enters one of the camp's teaching areas, and remembers in
 * the save which were played. An entrance leads to RequestPresentation, which drops repeats, and
 * from there to the routine Present, which waits its turn, takes control from the player, moves
 * the camera, plays the lines and records the outcome. Each trigger keeps the areas that are done
 * and those that are waiting or running, while the state of the item guide is shared by the whole
 * process. On arrival the done areas are restored from the save; the reset functions clear both.
 */
#include "tutorials/camp_dialogue_trigger.h"

#include "camp/grounds/area_trigger.h"
#include "camp/grounds/camp_vc_controller.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "engine/base/scope_exit.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game {

using Guide = CampDialogueTrigger;
using Field = MainProgressField;

REGISTER_TYPE(CampDialogueTrigger);

Event<const std::string&> Guide::OnAreaTriggered, Guide::OnAreaReset;

namespace {

constexpr const char *kWeapon = "weapon", *kItem = "item", *kTeleport = "teleport";

// Ties an area's key, used in the save calls and events, to the id of its AreaTrigger, its
// progress flag and its lines. The lines are firstLine and the values that follow it in
// DialogueType.
struct Area {
    std::string_view key, triggerId;
    Field field;
    DialogueType firstLine;
    int lineCount = 1;
};
constexpr Area kAreas[] = {
    {kWeapon, "WeaponGuide", Field::WeaponDialogueTriggered, DialogueType::Camp_WeaponGuide},
    {kItem, "ItemUnlock", Field::ItemDialogueTriggered, DialogueType::Camp_ItemUnlock_01, 4},
    {kTeleport, "TeleportGuide", Field::TeleportDialogueTriggered, DialogueType::Camp_TeleportGuide},
};

// These outlive any single trigger, so they are cleared when one is created as well as at the
// process reset.
bool isItemUnlockInteractionReady = false, isItemUnlockDialogueInProgress = false;

void ForgetItemGuide() {
    isItemUnlockInteractionReady = isItemUnlockDialogueInProgress = false;
}

REGISTER_HOOK(ProcessStage::Reset, "CampDialogueTrigger", [] {
    ForgetItemGuide();
    Guide::OnAreaTriggered.Clear();
    Guide::OnAreaReset.Clear();
});

const Area* TryGetArea(std::string_view key) {
    const Area* found = std::ranges::find(kAreas, key, &Area::key);
    return found != std::end(kAreas) ? found : nullptr;
}

const Area& GetArea(std::string_view key) {
    if (const Area* area = TryGetArea(key)) return *area;
    ThrowOutOfRange("areaKey", "未知营地教学区域");
}

Field GetAreaProgressField(std::string_view key) {
    return GetArea(key).field;
}

// The flags in force are made to match the file before anybody reads or changes them. Null when it can't be
// read.
SaveManager* TryLoadMainSave() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // Only the listed fields are read again. An area added to kAreas needs its field here too, or
    // its flag may differ from the file.
    return saves &&
                   saves->ReloadMainProgress({Field::WeaponDialogueTriggered, Field::ItemDialogueTriggered,
                                              Field::TeleportDialogueTriggered, Field::ItemDialogueCompleted})
               ? saves
               : nullptr;
}

bool TrySaveTriggered(std::string_view areaKey, bool isTriggered) {
    SaveManager* saves = TryLoadMainSave();
    if (!saves) return false;
    saves->MainProgress().SetCampDialogue(areaKey, isTriggered);
    saves->SaveMainProgress({GetAreaProgressField(areaKey)});
    return true;
}

void SaveItemCompleted(bool isCompleted) {
    SaveManager* saves = TryLoadMainSave();
    if (!saves) return;
    saves->MainProgress().SetItemDialogueCompleted(isCompleted);
    saves->SaveMainProgress({Field::ItemDialogueCompleted});
}

bool Refuse(std::string& message, const char* why) {
    message = why;
    return false;
}

}  // namespace

bool Guide::IsItemUnlockInteractionReady() {
    return isItemUnlockInteractionReady;
}

bool Guide::HasTriggeredArea(std::string_view areaKey) {
    // Asks the save and not the areas of this visit, so an unreadable save gives false.
    SaveManager* saves = TryLoadMainSave();
    return saves && saves->MainProgress().GetCampDialogue(areaKey);
}

DialogueData Guide::CreateTutorialDialogue(std::string_view areaKey) {
    const Area& area = GetArea(areaKey);
    std::vector<DialogueLine> lines;
    // For the item area this takes four lines, at offsets 0 to 3 from Camp_ItemUnlock_01, so those
    // enum values must stay consecutive.
    for (int i = 0; i < area.lineCount; ++i)
        lines.push_back(DialogueLine::FromType(
            static_cast<DialogueType>(static_cast<int>(area.firstLine) + i), DialogueSpeaker::Player));
    return {DialoguePlayMode::Queue, lines};
}

// ---- arriving in the camp

void Guide::OnCreate() {
    DialogueTriggerBase::OnCreate();
    ForgetItemGuide();
}

void Guide::OnStart() {
    for (AreaTrigger* trigger : World().FindAll<AreaTrigger>()) {
        const Area* area = std::ranges::find(kAreas, trigger->TriggerID(), &Area::triggerId);
        if (area == std::end(kAreas)) continue;
        entrances_ += trigger->SubscribeOnEnter([this, key = std::string(area->key)](Collider* visitor) {
            // A visitor that belongs to no PlayerController passes null, and Present then ends
            // without playing anything.
            RequestPresentation(key, visitor->Object().TryGetAbove<PlayerController>());
        });
    }
    StartRoutine(RestoreTriggeredAreas());
}

void Guide::OnDisable() {
    // The routines end before the state is cleared. Emptying the pending areas lets them be
    // requested again after the trigger is enabled, and the release gives back whatever a cut-off
    // presentation still held.
    StopRoutines();
    pendingAreas_.clear();
    ReleaseTutorial();
}

Routine Guide::RestoreTriggeredAreas() {
    while (!SaveManager::TryGetExisting()) co_await NextFrame();
    // If the save can't be read, no area is restored as done, and the guides can play on this
    // visit.
    if (!TryLoadMainSave()) co_return;
    RestoreWeaponArea();
    RestoreItemArea();
    if (SaveManager::ActiveMainProgress()->TeleportDialogueTriggered()) triggeredAreas_.insert(kTeleport);
}

// The smith can only be rescued after this guide, so a flag that the rescues know nothing of doesn't count.
void Guide::RestoreWeaponArea() {
    if (!SaveManager::ActiveMainProgress()->WeaponDialogueTriggered()) return;
    if (InRunEventPersistence::LoadPermanentState().CampWeaponGuideCompleted ||
        InRunEventPersistence::IsNpcRescued("BlackSmith"))
        triggeredAreas_.insert(kWeapon);
    else
        TrySaveTriggered(kWeapon, false);
}

// Triggered and completed together make the item area done and its interaction ready. Triggered
// without completed means that the guide was cut short: the flag is withdrawn and the guide can
// play again, unless it is running right now. An older save with only the triggered flag counts as
// completed, and that answer is written down.
void Guide::RestoreItemArea() {
    const MainProgressData& saved = *SaveManager::ActiveMainProgress();
    const bool isTriggered = saved.ItemDialogueTriggered();
    // Older saves don't tell whether it was heard to the end.
    const bool isCompleted = saved.HasItemDialogueCompleted() ? saved.ItemDialogueCompleted() : isTriggered;
    if (!saved.HasItemDialogueCompleted()) SaveItemCompleted(isCompleted);
    isItemUnlockInteractionReady = isTriggered && isCompleted;
    if (!isTriggered) return;
    if (isCompleted || isItemUnlockDialogueInProgress)
        triggeredAreas_.insert(kItem);
    else
        TrySaveTriggered(kItem, false);
}

// ---- a presentation

void Guide::RequestPresentation(const std::string& areaKey, PlayerController* player) {
    // The insert comes last, so an area becomes pending only when a routine really starts.
    // Entering again while it waits or plays finds it in the set and does nothing.
    if (IsActiveAndEnabled() && !triggeredAreas_.contains(areaKey) && pendingAreas_.insert(areaKey).second)
        StartRoutine(Present(areaKey, player));
}

bool Guide::MustWait() const {
    const TransitionManager* scenes = TransitionManager::TryGetExisting();
    // Without a dialogue manager there is nothing to wait for: this gives false, and Present
    // leaves by its own check. An active tutorial counts as a reason to wait, so two areas entered
    // shortly after each other play in turn.
    return Manager() && (tutorialActive_ || GameplayInputGate::IsLocked() || Manager()->IsDialoguePlaying() ||
                         (scenes && (scenes->IsTransition() || !scenes->IsSceneRevealComplete())));
}

// The key and the player are taken by value because the routine lives on after the caller's
// arguments are gone.
Routine Guide::Present(std::string areaKey, Ref<PlayerController> player) {
    bool hasControl = false;
    // Runs at each way out, also when the routine is destroyed halfway, and does nothing if the
    // trigger is gone by then. Control is released only by the routine that took it; one that was
    // merely waiting must not end another's presentation.
    const ScopeExit end([&, self = Ref(this)] {
        if (!self) return;
        self->pendingAreas_.erase(areaKey);
        if (hasControl) self->ReleaseTutorial();
    });
    while (MustWait()) co_await NextFrame();
    // Asked again after the wait, during which the player or the manager may have gone, or the
    // area may have been marked as done.
    if (!Manager() || !player || triggeredAreas_.contains(areaKey)) co_return;

    hasControl = true;
    TakeControl(*player);
    if (areaKey == kItem) {
        isItemUnlockInteractionReady = false;
        isItemUnlockDialogueInProgress = true;
        // Written before the area is marked as triggered. If the game ends in the middle of the
        // dialogue, the save says triggered but not completed, which RestoreItemArea turns back
        // into a guide still to be played.
        SaveItemCompleted(false);
    }
    // The weapon area is marked only once it was heard to the end, so a cancelled weapon guide can
    // start again at the next entrance.
    if (areaKey != kWeapon) MarkAreaTriggered(areaKey);
    if (CampVCController* cameras = CampVCController::TryGetExisting();
        cameras && player && cameras->BeginTutorialFocus(areaKey, &player->Transform())) {
        tutorialCamera_ = cameras;
        co_await cameras->WaitForCameraBlend();
    }

    // The manager may have gone while the camera was moving.
    if (!Manager()) co_return;
    const DialoguePlayback playback = Manager()->Play(CreateTutorialDialogue(areaKey));
    co_await DialogueManager::HearOut(playback);
    if (playback.IsCancelled()) {
        // The ship would stay shut for the rest of the visit.
        if (areaKey == kItem) triggeredAreas_.erase(areaKey);
        co_return;
    }
    // The member is emptied before the focus ends, so ReleaseTutorial doesn't end it a second
    // time. Control returns to the player only after the camera has blended back.
    if (const Ref<CampVCController> cameras = std::exchange(tutorialCamera_, nullptr)) {
        cameras->EndTutorialFocus();
        co_await cameras->WaitForCameraBlend();
    }

    if (areaKey == kWeapon && Manager()) {
        InRunEventPersistence::MarkCampWeaponGuideCompleted();
        MarkAreaTriggered(areaKey);
    } else if (areaKey == kItem) {
        SaveItemCompleted(true);
        isItemUnlockInteractionReady = true;
    }
}

void Guide::TakeControl(PlayerController& player) {
    playerController_ = player;
    tutorialActive_ = true;
    player.SetMovementEnabled(false);
    GameplayInputGate::LockAll(this);
}

// May run twice for one presentation, from OnDisable and from the end of Present. The exchanges
// leave null behind, so camera and player are given back once.
void Guide::ReleaseTutorial() {
    if (const Ref<CampVCController> cameras = std::exchange(tutorialCamera_, nullptr))
        cameras->EndTutorialFocus();
    if (const Ref<PlayerController> player = std::exchange(playerController_, nullptr))
        player->SetMovementEnabled(true);
    GameplayInputGate::UnlockAll(this);
    tutorialActive_ = isItemUnlockDialogueInProgress = false;
}

void Guide::MarkAreaTriggered(const std::string& areaKey) {
    triggeredAreas_.insert(areaKey);
    // The area counts as done for this visit and the event is raised even if the save couldn't be
    // loaded; the writing is then left to a routine.
    if (!TrySaveTriggered(areaKey, true)) StartRoutine(SaveWhenPossible(areaKey));
    OnAreaTriggered.Raise(areaKey);
}

Routine Guide::SaveWhenPossible(std::string areaKey) {
    while (!SaveManager::TryGetExisting()) co_await NextFrame();
    TrySaveTriggered(areaKey, true);
}

// ---- for the developer's tools

bool Guide::TryResetAreas(const std::vector<std::string>& areaKeys, std::string& message) {
    if (!std::ranges::all_of(areaKeys, TryGetArea)) return Refuse(message, "未知营地教学区域。");
    const auto guides = World::Current().FindAll<Guide>(true);
    for (const Guide* guide : guides)
        if (guide->tutorialActive_ || !guide->pendingAreas_.empty() ||
            (guide->Manager() && guide->Manager()->IsDialoguePlaying()))
            return Refuse(message, "请等待当前对话或教学结束后再重置。");
    SaveManager* saves = TryLoadMainSave();
    if (!saves) return Refuse(message, "无法读取当前主存档，未重置教学。");

    MainProgressData patch;
    SaveManager::Fields fields;
    for (const std::string& key : areaKeys) {
        patch.SetCampDialogue(key, false);
        // The list decides which of the patch's values are written. The others in the patch are
        // mere defaults and must not be listed.
        fields.push_back(GetAreaProgressField(key));
        if (key != kItem) continue;
        patch.SetItemDialogueCompleted(false);
        fields.push_back(Field::ItemDialogueCompleted);
    }
    if (!saves->SaveMainProgressFrom(patch, fields))
        return Refuse(message, "教学状态保存失败，未修改当前场景。");

    for (const std::string& key : areaKeys) {
        // Each trigger has its own set of done areas, so the key is taken out of all of them.
        for (Guide* guide : World::Current().FindAll<Guide>(true)) guide->triggeredAreas_.erase(key);
        if (key == kItem) ForgetItemGuide();
        OnAreaReset.Raise(key);
    }
    message = "已重置教学；离开对应区域再走入即可触发，无需重新进入营地。";
    return true;
}

bool Guide::TryResetArea(std::string_view areaKey, std::string& message) {
    return TryResetAreas({std::string(areaKey)}, message);
}

bool Guide::TryResetAllAreas(std::string& message) {
    return TryResetAreas({kWeapon, kItem, kTeleport}, message);
}

bool Guide::ResetArea(std::string_view areaKey) {
    // For callers that need only the result; the reason for a refusal is dropped.
    std::string message;
    return TryResetArea(areaKey, message);
}

bool Guide::ResetAllAreas() {
    std::string message;
    return TryResetAllAreas(message);
}

bool Guide::TryRestartTutorialForDebug(std::string_view areaKey, std::string& message) {
    if (!IsActiveAndEnabled() || !Manager() || !Manager()->IsActiveAndEnabled() ||
        !PlayerController::MainPlayer())
        return Refuse(message, "请先进入营地并等待角色与对话系统就绪。");
    // Checked before the reset, so a refusal here leaves the saved progress alone.
    if (GameplayInputGate::IsLocked()) return Refuse(message, "请先关闭其他交互面板或等待当前演出结束。");
    if (!TryResetArea(areaKey, message)) return false;
    // The reset has just removed the area from the done ones and made sure that none is pending,
    // so this request isn't dropped as a repeat. The message below reports the start, not the end,
    // of the presentation.
    RequestPresentation(std::string(areaKey), PlayerController::MainPlayer());
    message = "已开始完整教学演出，完成后会重新记录为已触发。";
    return true;
}

}  // namespace game
