/*
 * Runs the settings window and the question or notice it can raise. Opening and closing both go
 * through ToggleSettings, which decides whether the change may happen, records it in place_,
 * starts the animation, pauses or resumes time and then raises OnGamePaused. PlayOpen and
 * PlayClose are counterparts: the input lock, the clicks and the muffled sound that one takes, the
 * other gives back. OnUpdate hands Escape to whatever else is open before the window itself is
 * toggled. KeyForReturn turns the run's checkpoint into a text key, for the question here and for
 * the restart button.
 */
#include "ui/front_end/settings/setting_panel.h"

#include "core/language/localization_kit.h"
#include "engine/language/localized_text.h"
#include "engine/registry/register.h"
#include "engine/registry/values.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/widgets/dropdown.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_btn.h"
#include "field/grid/input/key_board_manager.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/widgets/motion/closing_window.h"

namespace game {

REGISTER_TYPE(EnsurePanel)
    .Field("content", &EnsurePanel::content)
    .Field("bg", &EnsurePanel::bg)
    .Field("titleText", &EnsurePanel::titleText)
    .Field("contentText", &EnsurePanel::contentText)
    .Field("button0", &EnsurePanel::button0)
    .Field("button1", &EnsurePanel::button1);
REGISTER_TYPE(SettingPanel)
    .Field("content", &SettingPanel::content)
    .Field("bg", &SettingPanel::bg)
    .Field("ContentCanvasGroup", &SettingPanel::ContentCanvasGroup)
    .Field("BgCanvasGroup", &SettingPanel::BgCanvasGroup)
    .Field("ensurePanel", &SettingPanel::ensurePanel)
    .Field("animationDuration", &SettingPanel::animationDuration)
    .Field("openEase", &SettingPanel::openEase)
    .Field("closeEase", &SettingPanel::closeEase)
    .Operation("Close", &SettingPanel::Close);

Event<bool> SettingPanel::OnGamePaused;

namespace {

constexpr const char* kMuffle = "snapshot:/UI_Open_Filter";

// The event is static and outlives the window of any one scene, so its listeners are dropped when
// the process is reset.
REGISTER_HOOK(ProcessStage::Reset, "SettingPanel", [] { SettingPanel::OnGamePaused.Clear(); });

}  // namespace

// ---- the question

void EnsurePanel::Open(EnsurePanelType type) {
    if (!content || !bg) return;
    // From here on the question counts as an open window of its own, which is how Escape closes it
    // before the settings beneath.
    place_.Enter();
    bg->SetActive(true);
    content->SetActive(true);
    ApplyType(type);
}

void EnsurePanel::Close() {
    if (!content || !bg) return;
    place_.Leave();
    bg->SetActive(false);
    content->SetActive(false);
}

void EnsurePanel::ApplyType(EnsurePanelType type) {
    const bool asks = type == EnsurePanelType::BackToMenu;
    LocalizationKit::SetLocalization(titleText.Get(), "UI_Setting",
                                     asks ? "EnsurePanel" : "ChangeLanguageTips");
    // Only a shop or a fight is undone when one leaves.
    const bool isInRun = LevelManager::TryGetExisting() != nullptr;
    // A question in the camp, where there is no LevelManager, gets "EnsureContentInCamp"; in a run
    // whose checkpoint is at the loot it gets "EnsureContentAtChest".
    LocalizationKit::SetLocalization(contentText.Get(), "UI_Setting",
                                     !asks      ? "ChangeLanguageContent"
                                     : !isInRun ? "EnsureContentInCamp"
                                                : SettingPanel::KeyForReturn("EnsureContent"));
    if (button0) button0->SetActive(true);
    // The notice has nothing to confirm, so only the button that leads back remains.
    if (button1) button1->SetActive(asks);
}

void SettingPanel::OpenEnsurePanel(EnsurePanelType type) {
    if (!ensurePanel) return;
    // Must come before Open: EnsureQuitButton reads the type in its OnEnable, which runs while the
    // panel is being shown, and with the former type it would hide or stay wrongly.
    currentEnsurePanelType_ = type;
    ensurePanel->Open(type);
}

void SettingPanel::CloseEnsurePanel() {
    if (ensurePanel) ensurePanel->Close();
}

// ---- the window

SettingPanel* SettingPanel::Find() {
    return engine::World::Current().FindFirst<SettingPanel>(true);
}

std::string SettingPanel::KeyForReturn(const std::string& key) {
    const RunCheckpointData* run = SaveManager::ActiveRunCheckpoint();
    // Without a checkpoint the phase stays Shop and the key comes back unchanged. "Restart"
    // becomes "RestartAtTiles" in OpenChunk, and a phase that isn't named below, such as Event,
    // gives "RestartAtThisMoment".
    LevelState phase = LevelState::Shop;
    if (run) TryParseEnum(run->CurrentLevelState(), phase);
    return key + (phase == LevelState::Shop        ? ""
                  : phase == LevelState::Loot      ? "AtChest"
                  : phase == LevelState::OpenChunk ? "AtTiles"
                                                   : "AtThisMoment");
}

void SettingPanel::ToggleSettings() {
    const LevelManager* level = LevelManager::TryGetExisting();
    TimeManager* time = TimeManager::TryGetExisting();
    // Only opening is refused; a window that is already open when the settlement begins can still
    // be closed.
    if (!IsOpen() && level && level->IsInSettlementPhase()) return;
    // A run that couldn't be restored stays paused, and this window is the only way out of it.
    const SaveManager* saves = SaveManager::TryGetExisting();
    const bool isRunHalted =
        level && saves && saves->IsGameplayRestoreBlocked() && !saves->IsReloadingScene();
    // While something else has paused the game the window doesn't open, because closing it would
    // resume time on the other's behalf.
    if (!IsOpen() && time && time->IsPaused() && !isRunHalted) return;
    // Enter answers true when the window wasn't open yet. Otherwise this call is the one that
    // closes it, and the place is given up.
    const bool opens = place_.Enter();
    if (!opens) place_.Leave();
    // An animation cut short must go first: a closing one left running would hide the window at
    // its end, even if it had been opened again meanwhile.
    scaleTween_.Kill();
    opens ? PlayOpen() : PlayClose();
    // A halted run is paused again on closing too, so opening and shutting the window can't set it
    // going.
    if (time) opens || isRunHalted ? time->PauseGame() : time->ResumeGame();
    OnGamePaused.Raise(opens);
}

void SettingPanel::ToggleSettingsFromBaseInfo() {
    if (OpenWindow::MayMakeWay()) OpenWindow::CloseAll();
    ToggleSettings();
}

void SettingPanel::Close() {
    // The test keeps a second call from opening the window again.
    if (IsOpen()) ToggleSettings();
}

void SettingPanel::PlayOpen() {
    GameplayInputGate::LockAll(this);
    // Shrunk to nothing before it is shown, or it would appear at its former size for a moment.
    content->Transform().SetLocalScale({});
    SetShown(true);
    closing_window::TakeClicks(*bg, *content);
    // On unscaled time, since the window pauses the game and would otherwise stop its own
    // animation.
    scaleTween_ = ScaleTo(content->Transform(), 1.0f, animationDuration).SetEase(openEase).SetUnscaled();
    // The controls answer only once the window has grown to full size; PlayClose takes that back
    // at its start, not at its end.
    scaleTween_.OnComplete([this] { SetUsable(true); });
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_BaseInfo_Setting_Open);
    Audio::AudioManager::Instance().StartSnapshot(kMuffle, 1);
}

void SettingPanel::PlayClose() {
    // An unfolded list lies above every window and would stay in view while this one shrinks.
    FoldLists();
    GameplayInputGate::UnlockAll(this);
    SetUsable(false);
    closing_window::LetClicksThrough(*bg, *content);
    scaleTween_ = ScaleTo(content->Transform(), 0.0f, animationDuration).SetEase(closeEase).SetUnscaled();
    // The objects stay active until the window has shrunk to nothing, or there would be no closing
    // animation to see.
    scaleTween_.OnComplete([this] { SetShown(false); });
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_BaseInfo_Setting_Close);
    Audio::AudioManager::Instance().StopSnapshot(kMuffle, true);
}

void SettingPanel::SetShown(bool isShown) {
    bg->SetActive(isShown);
    content->SetActive(isShown);
}

void SettingPanel::SetUsable(bool isUsable) {
    ContentCanvasGroup->SetInteractable(isUsable);
    BgCanvasGroup->SetInteractable(isUsable);
}

void SettingPanel::OnDestroy() {
    // A scene can be left while the window is open, and then PlayClose doesn't run. The lock is
    // held in this object's name, and the tween's callback points to it, so neither may outlive
    // it.
    GameplayInputGate::UnlockAll(this);
    scaleTween_.Kill();
}

// ---- Escape

void SettingPanel::OnUpdate() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    const TransitionManager* scenes = TransitionManager::TryGetExisting();
    if (!keys || (scenes && scenes->IsTransition())) return;
    // Not in the frame in which the same key has opened it.
    const bool keyClosesHandbook = wasHandbookOpenLastFrame_ && keys->GetKeyDown(EKeyBoardType::HandBook);
    if (keys->GetKeyDown(EKeyBoardType::Escape)) {
        // A list that is unfolded closes first, and a key that is being chosen can't be this one.
        if (!IsRebindingKey() && !FoldLists() && !OpenWindow::CloseLast()) ToggleSettings();
    } else if (keyClosesHandbook) {
        CloseHandbook();
    }
}

bool SettingPanel::FoldLists() {
    bool isAny = false;
    for (Dropdown* list : Object().GetAllBelow<Dropdown>()) {
        if (!list->IsExpanded()) continue;
        // Goes on after the first, so a single Escape folds every list that is open.
        list->Hide();
        isAny = true;
    }
    return isAny;
}

bool SettingPanel::IsRebindingKey() const {
    const std::vector<KeyBoardBtn*> buttons = Object().GetAllBelow<KeyBoardBtn>(true);
    return std::any_of(buttons.begin(), buttons.end(),
                       [](const KeyBoardBtn* it) { return it->IsListening(); });
}

bool SettingPanel::IsHandbookOpen() {
    // Searched for only while the reference is empty, then kept. OnLateUpdate asks in each frame,
    // so CloseHandbook can rely on the reference found here.
    if (!handBookPanel_) handBookPanel_ = World().FindFirst<HandBookPanel>();
    return handBookPanel_ && handBookPanel_->IsOpen();
}

void SettingPanel::CloseHandbook() {
    if (handBookPanel_) handBookPanel_->CloseByKey();
}

}  // namespace game
