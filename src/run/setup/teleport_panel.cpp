/*
 * Runs the setup window from opening to result. Show stores the two callbacks, restores the
 * choices and locks the gameplay input; a confirmation then checks the selection, takes the fee
 * and plays the closing, after which DeliverConfirmation hands the result over. Closing without a
 * result goes through Cancel instead. Both empty the callback fields before calling out, so one
 * opening is answered at most once and a callback may open the window again. isOpen_ turns false
 * as soon as closing begins, while confirmedResult_ holds a result that is still to be delivered.
 */
#include "run/setup/teleport_panel.h"

#include "catalog/black_board/game_black_board.h"
#include "economy/currency_manager.h"
#include "engine/base/scope_exit.h"
#include "engine/input/input.h"
#include "engine/language/language.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/render/sprite.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/pointer/press_times.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/modes/game_mode_manager.h"
#include "run/setup/custom_difficulty_selection_panel.h"
#include "run/setup/pure_mode_selection_view.h"
#include "run/setup/teleport_ui_localization.h"
#include "save/save_manager.h"

namespace game {
namespace {

constexpr const char* kTemplate = "Prefabs/UI/Teleport/TeleportPanel";
// The fee of a paid mode when its profile or its entry there is missing.
constexpr std::int32_t kDefaultEntryCost = 150;

Ref<TeleportPanel> instance;

void ShowPrice(Button* button, std::int32_t cost) {
    SceneObject* price = button ? button->Object().FindChild("Price") : nullptr;
    if (!price) return;
    // A free mode hides its price instead of showing 0.
    price->SetActive(cost > 0);
    if (auto* number = price->TryGetBelow<Label>(true)) number->SetText(ToText(cost));
}

}  // namespace

REGISTER_TYPE(TeleportSceneCardHover);
REGISTER_TYPE(TeleportPanel)
    .Field("customDifficultySelectionPanel", &TeleportPanel::customDifficultySelectionPanel)
    .Field("modeUnlockNoticeTemplate", &TeleportPanel::modeUnlockNoticeTemplate)
    .Field("scenePageDotNormalSprite", &TeleportPanel::scenePageDotNormalSprite)
    .Field("scenePageDotSelectedSprite", &TeleportPanel::scenePageDotSelectedSprite)
    .Field("modeSelectedSprite", &TeleportPanel::modeSelectedSprite);
MAY_STAY_EMPTY(TeleportPanel, "scenePageDotNormalSprite", "scenePageDotSelectedSprite");

void TeleportSceneCardHover::Bind(SceneObject* highlightFrame) {
    highlightFrame_ = highlightFrame;
    // Applies the current state to the new frame, so Bind and SetSelected may come in either
    // order.
    SetSelected(selected_);
}

void TeleportSceneCardHover::Set(bool& flag, bool value) {
    flag = value;
    // Both flags are kept apart, so a chosen card stays framed when the pointer leaves it.
    if (highlightFrame_) highlightFrame_->SetActive(selected_ || hovered_);
}

// ---- life

TeleportPanel* TeleportPanel::Instance() {
    // The search takes in inactive windows as well, so a closed one in the scene is used before a
    // new one is made.
    if (!instance) instance = World::Current().FindFirst<TeleportPanel>(true);
    if (instance) return instance.Get();
    const Ref<SceneObject> window = Load<SceneObject>(kTemplate);
    if (!window)
        GameLog::LogError(Format("[TeleportPanel] There is no template {0}.", kTemplate));
    else if (!window->TryGet<TeleportPanel>())
        GameLog::LogError(
            Format("[TeleportPanel] The template {0} carries no TeleportPanel component.", kTemplate));
    else
        instance = &Instantiate(*window).Get<TeleportPanel>();
    return instance.Get();
}

void TeleportPanel::OnCreate() {
    // A second window destroys itself before it binds anything; the first one stays the shared
    // instance.
    if (instance && instance != this) return World().Destroy(Object());
    instance = this;
    EnsureInitialized();
}

void TeleportPanel::OnEnable() {
    BindButtonEvents();
    subscriptions_.Add(Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) {
        // A closed window needs no refresh here, because Show refreshes everything anyway.
        if (isOpen_) RefreshAll();
    }));
}

// Being switched off counts as closing. A result that is still waiting is delivered before Cancel,
// which would drop its callback; delivery also clears cancelCallback_, so Cancel then has nobody
// left to tell. Without a result, Cancel reports the cancellation.
void TeleportPanel::OnDisable() {
    subscriptions_.Clear();
    isOpen_ = false;
    StopAnimations();
    CloseCustomPanelSilently();
    ClosePureModeSelection(false);
    ApplyClosedLook();
    DeliverConfirmation();
    Cancel();
}

void TeleportPanel::OnUpdate() {
    if (!isOpen_) return;
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    // The balance can change while the window is open, and with it whether the fee can be paid.
    // Without a wallet it counts as -1. lastEntryBalance_ starts empty, which differs from any
    // number, so the first update refreshes too.
    if (const std::int32_t balance = wallet ? wallet->Currency() : -1;
        std::exchange(lastEntryBalance_, balance) != balance)
        RefreshConfirmState();
    const Input& input = Input::Shared();
    if (!input.WentDown(key::kReturn) && !input.WentDown(key::kKeypadEnter)) return;
    // The sheet of picks takes the key while it is open, even if its button can't be used;
    // otherwise the same press would reach the confirm button beneath.
    if (pureModeView_) {
        if (pureModeView_->ConfirmButton->CanBeUsed()) pureModeView_->ConfirmButton->Click();
        return;
    }
    if (!IsCustomPanelOpen() && confirmButton_ && confirmButton_->CanBeUsed() &&
        (!mainPanelCanvasGroup_ || mainPanelCanvasGroup_->IsInteractable()))
        confirmButton_->Click();
}

// ---- opening

TeleportPanel* TeleportPanel::ShowPanel(Profile profile, Confirmed onConfirm,
                                        std::function<void()> onCancel) {
    TeleportPanel* window = Instance();
    if (window) window->Show(std::move(profile), std::move(onConfirm), std::move(onCancel));
    return window;
}

// The order matters. A result from the previous closing goes to its own callback before the new
// ones replace it. Options are prepared before the saved choices are looked up among them, and all
// is refreshed before the window becomes active.
void TeleportPanel::Show(Profile profile, Confirmed onConfirm, std::function<void()> onCancel) {
    EnsureInitialized();
    DeliverConfirmation();
    currentDifficultyProfile_ = profile ? std::move(profile) : DifficultyProfile::LoadRuntimeProfile();
    confirmCallback_ = std::move(onConfirm);
    cancelCallback_ = std::move(onCancel);
    modeUnlockProgress_ = GameModeUnlockProgress::Load();
    // The reminder about custom rules comes once per opening.
    hasSeenCustomRules_ = false;
    PrepareOptions();
    LoadCustomDifficulty();
    RestoreChoices();
    RefreshAll();
    isOpen_ = true;
    Object().SetActive(true);
    GameplayInputGate::LockAll(this);
    PlayOpen();
    place_.Enter();
}

void TeleportPanel::RefreshUnlocksForDebug() {
    if (!instance || !instance->isOpen_) return;
    if (!instance->confirmedResult_) instance->ClosePureModeSelection(true);
    instance->RebuildDifficultyOptions();
    instance->RefreshAll();
}

void TeleportPanel::RefreshAll() {
    modeUnlockProgress_ = GameModeUnlockProgress::Load();
    RefreshScene();
    RefreshDifficulty();
    RefreshMode();
    RefreshConfirmState();
}

void TeleportPanel::SaveDifficultyPreference(std::int32_t mode, std::int32_t tierIndex) {
    Preferences& preferences = Preferences::Shared();
    preferences.SetInt(DifficultyModePreferenceKey, mode);
    preferences.SetInt(DifficultyTierPreferenceKey, tierIndex);
    preferences.Flush();
}

// ---- the fee

std::int32_t TeleportPanel::GetModeEntryCost(EGameMode mode) {
    // Only these two modes can cost anything. A negative cost in the profile counts as 0.
    if (mode != EGameMode::Pure && mode != EGameMode::Survivor) return 0;
    const Ref<GameModeProfile> modes = Load<GameModeProfile>(GameModeProfile::ResourcePath);
    const GameModeData* data = modes ? modes->Get(mode) : nullptr;
    return data ? std::max(0, data->EntryBloodCrystalCost) : kDefaultEntryCost;
}

bool TeleportPanel::CanAffordEntry(EGameMode mode) {
    const std::int32_t cost = GetModeEntryCost(mode);
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    // A free mode needs no wallet; a paid one without a wallet is refused.
    return cost < 1 || (wallet && wallet->CheckCurrency(cost));
}

bool TeleportPanel::TryPayEntry(EGameMode mode) {
    const std::int32_t cost = GetModeEntryCost(mode);
    SaveManager* saves = SaveManager::TryGetExisting();
    // Unlike CanAffordEntry, this takes the money, so it must run once per run, directly before
    // the confirmation. A failed payment refreshes the button and the hint, and the window stays
    // open.
    if (cost < 1 || (saves && saves->TryPayRunEntry(cost))) return true;
    RefreshConfirmState();
    return false;
}

// ---- confirming

bool TeleportPanel::CanConfirmCurrentSelection() const {
    // An empty list doesn't stand in the way; BuildResult then leaves the defaults for that
    // choice.
    return !IsChosenSceneLocked() &&
           (difficultyOptions_.empty() || difficultyOptions_[currentDifficultyIndex_].IsUnlocked) &&
           (modeOptions_.empty() || IsUnlocked(modeOptions_[currentModeIndex_])) &&
           CanAffordEntry(ChosenMode());
}

void TeleportPanel::RefreshConfirmState() {
    if (confirmButton_) confirmButton_->SetInteractable(CanConfirmCurrentSelection());
    const std::int32_t cost = GetModeEntryCost(ChosenMode());
    // The first reason that applies is told: a locked land comes before the price, and a free mode
    // has no hint at all.
    const char* key = IsChosenSceneLocked()          ? "SceneLockedHint"
                      : cost < 1                     ? nullptr
                      : CanAffordEntry(ChosenMode()) ? "ModeEntryCostHint"
                                                     : "ModeEntryInsufficientHint";
    entryCostHint_ = key ? TeleportUILocalization::Get(key, key, {cost}) : "";
    ShowPrice(confirmButton_.Get(), cost);
    RefreshPureModeSelectionState();
}

TeleportPanel::TeleportSelectionResult TeleportPanel::BuildResult() const {
    TeleportSelectionResult result{.SceneIndex = currentSceneIndex_, .GameMode = ChosenMode()};
    if (!sceneOptions_.empty()) {
        result.SceneId = sceneOptions_[currentSceneIndex_].Id;
        result.TargetSceneIndex = sceneOptions_[currentSceneIndex_].TargetSceneIndex;
    }
    if (difficultyOptions_.empty()) return result;
    // The custom difficulty passes on its whole state; the others pass only their tier, with a
    // negative one raised to 0.
    if (const TeleportDifficultyOption& difficulty = difficultyOptions_[currentDifficultyIndex_];
        difficulty.IsCustom)
        result.DifficultySelectionState = customDifficultySelectionState_;
    else
        result.DifficultySelectionState.SelectedLinearTierIndex = std::max(0, difficulty.TierIndex);
    return result;
}

void TeleportPanel::OnConfirmClicked() {
    // The key and the button can both arrive within one frame. The frame number lets only the
    // first through, so the fee isn't taken twice.
    if (!isOpen_ || lastConfirmationFrame_ == Clock().Frame() || !CanConfirmCurrentSelection()) return;
    lastConfirmationFrame_ = Clock().Frame();
    // The first confirmation without custom rules opens their panel and ends here; the next goes
    // on even if none was chosen. The flag is set only when rules are lacking, because the
    // exchange isn't reached otherwise.
    if (LacksCustomRules() && !std::exchange(hasSeenCustomRules_, true)) return AskForCustomRules();
    TeleportSelectionResult result = BuildResult();
    // A pure run goes to its picks first, and nothing is paid here.
    if (result.GameMode == EGameMode::Pure) return OpenPureModeSelection(result);
    if (TryPayEntry(result.GameMode)) ConfirmSelectionResult(std::move(result));
}

// Whoever has chosen none may not know where they are.
void TeleportPanel::AskForCustomRules() {
    OnCustomDifficultyClicked();
    // If the panel didn't open, there are no buttons to hold back. The next confirmation goes
    // through.
    if (!IsCustomPanelOpen()) return;
    // Both that close them come to lie under the pointer.
    const CustomDifficultySelectionPanel& rules = *customDifficultySelectionPanel;
    for (const Ref<Button>& button : {rules.confirmButton, rules.maskCloseButton})
        button->TakeNoPressFor(kSecondsToRead);
}

void TeleportPanel::ConfirmSelectionResult(TeleportSelectionResult result) {
    if (GameBlackBoard* board = GameBlackBoard::TryGetExisting()) {
        board->SetGameplayMapId(result.SceneId);
        // Picks left from an earlier pure run must not carry over into another mode.
        if (result.GameMode != EGameMode::Pure) board->ClearPureModeSelectedItemIds();
    }
    isOpen_ = false;
    PlayClose([this] { DeliverConfirmation(); });
    confirmedResult_ = std::move(result);
    // The closing may be cut short, for instance when the window is disabled. Its end and its kill
    // both lead to DeliverConfirmation, and whichever comes second finds the result already taken.
    // The Ref tells whether the window still exists by then.
    closeSequence_.OnKill([self = Ref(this)] {
        if (!self) return;
        self->ApplyClosedLook();
        self->DeliverConfirmation();
    });
}

void TeleportPanel::DeliverConfirmation() {
    // Taken out before the callback runs, so a Show from inside it finds nothing to deliver again
    // and its new callbacks aren't overwritten.
    const std::optional<TeleportSelectionResult> result = std::exchange(confirmedResult_, std::nullopt);
    if (!result) return;
    const Confirmed confirmed = std::exchange(confirmCallback_, nullptr);
    cancelCallback_ = nullptr;
    // A callback that opens the window again keeps the lock.
    const ScopeExit unlock([self = Ref(this), locker = Locker(this)] {
        if (!self || !self->isOpen_) GameplayInputGate::UnlockAll(locker);
    });
    if (confirmed) confirmed(*result);
    OnConfirmed.Raise(*result);
}

// ---- closing

void TeleportPanel::OnPointerClick(PointerEvent* event) {
    if (!event || event->button != PointerButton::Left) return;
    // Whoever lets go on the window has thought better of closing it.
    if (event->hit.object != event->pressHit.object) return;
    // Until the window has opened, whoever clicks where a land or mode will be hits what lies behind.
    if (openSequence_.IsActive()) return;
    // A second click on "Set out", which the sheet of picks has covered by now, means the button.
    if (const RectTransform& button = confirmButton_->Transform().MakeRect();
        pureModeView_ && ContainsScreenPoint(button, event->position, CameraOf(confirmButton_->Transform())))
        return;
    // Only a click on the bare background or on the sheet's own surface closes; one on a part
    // inside them has another object under it.
    if ((bgImage_ && event->pressHit.object == &bgImage_->Object()) ||
        (pureModeView_ && event->pressHit.object == &pureModeView_->Object()))
        OnCloseClicked();
}

bool TeleportPanel::TryCloseActivePanel() {
    if (!instance || !instance->IsActiveAndEnabled()) return false;
    // While the closing plays, the request counts as handled, but it starts nothing new.
    if (!instance->isOpen_) return instance->closeSequence_.IsActive();
    instance->OnCloseClicked();
    return true;
}

// Closes one layer at a time, from the top: the picks, then the custom rules, then the window.
// Input is unlocked at once here, whereas a confirmed run keeps the lock until delivery; the
// cancel callback waits for the end of the animation.
void TeleportPanel::OnCloseClicked() {
    if (!isOpen_) return;
    if (pureModeView_) return AnimateClosePureModeSelection(true);
    if (IsCustomPanelOpen())
        return customDifficultySelectionPanel->CloseAnimated([this] { SetMainPanelInput(true); });
    isOpen_ = false;
    GameplayInputGate::UnlockAll(this);
    PlayClose([this] { Cancel(); });
}

void TeleportPanel::CloseSilently() {
    EnsureInitialized();
    // A window that is already closing is left alone, so a confirmed result still reaches its
    // callback.
    if (!std::exchange(isOpen_, false)) return;
    DeliverConfirmation();
    // Cleared before Cancel, which then only unlocks the input and drops confirmCallback_: the
    // caller hears nothing.
    cancelCallback_ = nullptr;
    CloseCustomPanelSilently();
    ClosePureModeSelection(false);
    Cancel();
    PlayClose({});
}

// The lock goes before the callback runs. If that callback opens the window again, the new lock
// and the new callbacks stay.
void TeleportPanel::Cancel() {
    GameplayInputGate::UnlockAll(this);
    confirmCallback_ = nullptr;
    if (const auto cancelled = std::exchange(cancelCallback_, nullptr)) cancelled();
}

bool TeleportPanel::IsCustomPanelOpen() const {
    return customDifficultySelectionPanel && customDifficultySelectionPanel->IsOpen();
}

void TeleportPanel::CloseCustomPanelSilently() {
    if (!IsCustomPanelOpen()) return;
    customDifficultySelectionPanel->CloseSilently();
    // The animated closing gives the main panel its input back through a callback; here it has to
    // be done directly.
    SetMainPanelInput(true);
}

}  // namespace game
