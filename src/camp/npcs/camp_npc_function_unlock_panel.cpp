#include "camp/npcs/camp_npc_function_unlock_panel.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "economy/currency_manager.h"
#include "engine/registry/register.h"
#include "engine/scene/routine.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/setup/teleport_hints.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {

REGISTER_TYPE(CampNpcFunctionUnlockPanel)
    .Base<ModalWindow>()
    .Field("titleLabel", &CampNpcFunctionUnlockPanel::titleLabel)
    .Field("descriptionLabel", &CampNpcFunctionUnlockPanel::descriptionLabel)
    .Field("confirmLabel", &CampNpcFunctionUnlockPanel::confirmLabel)
    .Field("statusLabel", &CampNpcFunctionUnlockPanel::statusLabel)
    .Field("confirmButton", &CampNpcFunctionUnlockPanel::confirmButton);

namespace {

using Result = CampNpcFunctionUnlockResult;
using Texts = InRunEventLocalization;

// The hint opens beside the button, where it leaves the line above it readable.
constexpr float kHintBelowStatus = -78;
constexpr Color kHintColor{1, 0.67f, 0.35f, 1}, kFailureColor{1, 0.48f, 0.42f, 1};

}  // namespace

CampNpcFunctionUnlockPanel::CampNpcFunctionUnlockPanel() : ModalWindow({.pausesGame = false}) {}

void CampNpcFunctionUnlockPanel::Show(const CampNpcFunctionUnlockDefinition* definition,
                                      ClosedHandler onClosed) {
    if (!definition) return onClosed(Result::Cancelled);
    auto* window = FindOrCreateFrom<CampNpcFunctionUnlockPanel>(
        PrefabPath, "[CampNpcFunctionUnlock] Missing prefab: Prefabs/UI/NpcFunctionUnlock/NpcFunctionUnlock");
    if (!window || !window->IsActiveAndEnabled() || window->activeDefinition_)
        return onClosed(Result::Cancelled);
    window->activeDefinition_ = definition;
    window->onClosed_ = std::move(onClosed);
    window->result_ = Result::Cancelled;
    window->Open();
}

void CampNpcFunctionUnlockPanel::OnCreate() {
    ModalWindow::OnCreate();
    confirmButton->clicked.listeners.Add(this, &CampNpcFunctionUnlockPanel::Confirm);
    confirmButton->Object().GetOrAdd<TeleportEntryCostBubble>().Initialize(
        [this] { return IsOpen() ? prerequisiteHint_ : std::string(); }, 0, kHintBelowStatus);
    subscriptions_ += CurrencyManager::OnUpdateCurrency.Subscribe([this](std::int32_t) { RefreshState(); });
    subscriptions_ += InRunEventPersistence::PermanentStateChanged.Subscribe([this] { RefreshState(); });
}

void CampNpcFunctionUnlockPanel::OnUpdate() {
    if (!isAnswerable_ && confirmButton->TakesPress()) {
        isAnswerable_ = true;
        RefreshState();
    }
    if (IsOpen() && VerticalListKeyboardNavigation::TryConfirm(confirmButton.Get())) Confirm();
}

void CampNpcFunctionUnlockPanel::OnDisable() {
    ModalWindow::OnDisable();
    Report();
}

void CampNpcFunctionUnlockPanel::RefreshLocalizedText() {
    if (!activeDefinition_) return;
    const std::string feature = "<b>" + activeDefinition_->GetFeatureName() + "</b>";
    titleLabel->SetText(Texts::Get("UI_CampFunctionUnlockTitle"));
    std::string description =
        Texts::Get("UI_CampFunctionUnlockCostWithIcon", {activeDefinition_->Cost, feature}) + "\n" +
        Texts::Get("UI_CampFunctionUnlockReady");
    // The forge alone arms nobody, which one should know before it is paid for.
    if (activeDefinition_->NpcId == InRunEventCatalog::BlacksmithNpcId &&
        !InRunEventPersistence::IsNpcRescued(InRunEventCatalog::AntiquarianNpcId))
        description += "\n<size=80%>" + Texts::Get("UI_CampFunctionUnlockNeedsTokens") + "</size>";
    descriptionLabel->SetText(description);
    confirmLabel->SetText(Texts::Get("UI_CampFunctionUnlockConfirm"));
    RefreshState();
}

void CampNpcFunctionUnlockPanel::RefreshState() {
    if (!IsOpen()) return;
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    const std::int32_t shortfall = activeDefinition_->Cost - (wallet ? wallet->Currency() : 0);
    const std::string_view prerequisite = activeDefinition_->PrerequisiteNpcId;
    const bool isAllowed = prerequisite.empty() || InRunEventPersistence::IsNpcFunctionUnlocked(prerequisite);
    const bool isAffordable = wallet && shortfall <= 0;
    confirmButton->SetInteractable(isAllowed && isAffordable && isAnswerable_);
    prerequisiteHint_ = isAllowed ? "" : Texts::Get("UI_CampFunctionUnlockNeedBlacksmith");
    statusLabel->SetColor(isAllowed ? kFailureColor : kHintColor);
    statusLabel->SetText(!isAllowed || isAffordable
                             ? prerequisiteHint_
                             : Texts::Get("UI_CampFunctionUnlockInsufficient", {std::max(shortfall, 0)}));
}

void CampNpcFunctionUnlockPanel::OnOpened() {
    // It opens by itself at the end of a speech, and whoever hurries that along hasn't read the price yet.
    confirmButton->TakeNoPressFor(kSecondsToRead);
    isAnswerable_ = false;
    RefreshLocalizedText();
}

void CampNpcFunctionUnlockPanel::Confirm() {
    if (!IsOpen() || !isAnswerable_) return;
    const Result result = InRunEventPersistence::TryUnlockNpcFunction(activeDefinition_->NpcId);
    if (result == Result::Success || result == Result::AlreadyUnlocked) {
        result_ = result;
        // Paying has just made the price look out of reach.
        statusLabel->SetText("");
        return Close();
    }
    RefreshState();
    if (result != Result::SaveUnavailable) return;
    statusLabel->SetColor(kFailureColor);
    statusLabel->SetText(Texts::Get("UI_CampFunctionUnlockSaveFailed"));
}

// The princess is held until the caller has heard the result.
void CampNpcFunctionUnlockPanel::OnClosing() {
    GameplayInputGate::LockAll(&onClosed_);
    if (IsActiveAndEnabled()) StartRoutine(ReportWhenGone());
}

Routine CampNpcFunctionUnlockPanel::ReportWhenGone() {
    co_await RealDelay(animationDuration);
    Report();
}

void CampNpcFunctionUnlockPanel::Report() {
    activeDefinition_ = nullptr;
    GameplayInputGate::UnlockAll(&onClosed_);
    if (const ClosedHandler onClosed = std::exchange(onClosed_, nullptr)) onClosed(result_);
}

}  // namespace game
