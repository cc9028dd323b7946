#include "meta/unlocks/unlock_window.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "core/language/localization_kit.h"
#include "economy/currency_manager.h"
#include "engine/base/format.h"
#include "engine/base/text.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "meta/item_unlocker_panel.h"
#include "meta/token_unlock_state.h"
#include "presentation/audio/audio_manager.h"
#include "save/save_manager.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {

REGISTER_TYPE(UnlockWindow)
    .Field("scrollRect", &UnlockWindow::scrollRect)
    .Field("cardTemplate", &UnlockWindow::cardTemplate)
    .Field("selectedIcon", &UnlockWindow::selectedIcon)
    .Field("selectedNameText", &UnlockWindow::selectedNameText)
    .Field("selectedDescriptionText", &UnlockWindow::selectedDescriptionText)
    .Field("unlockButtonText", &UnlockWindow::unlockButtonText)
    .Field("balanceText", &UnlockWindow::balanceText)
    .Field("unlockButton", &UnlockWindow::unlockButton)
    .Field("closeButton", &UnlockWindow::closeButton)
    .Field("unlockText", &UnlockWindow::unlockText)
    .Field("upgradeText", &UnlockWindow::upgradeText)
    .Field("noCurrencyText", &UnlockWindow::noCurrencyText)
    .Field("lockedTextColor", &UnlockWindow::lockedTextColor)
    .Field("disabledTextColor", &UnlockWindow::disabledTextColor);

namespace {

using Keys = VerticalListKeyboardNavigation;

void Celebrate(UnlockCard* card) {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_ItemUnlocker_UnlockItem);
    if (card) card->PlayUnlockFeedback();
}

}  // namespace

ItemUnlockerPanel* UnlockWindow::Host() const {
    return Object().TryGetAbove<ItemUnlockerPanel>();
}

SceneObject* UnlockWindow::FindWindowCanvas() {
    const auto* neighbour = World::Current().FindFirst<ItemUnlockerPanel>(true);
    const Canvas* canvas = neighbour ? neighbour->Object().TryGetAbove<Canvas>() : nullptr;
    if (!canvas) canvas = World::Current().FindFirst<Canvas>(true);
    SceneObject* root = canvas ? &canvas->Object() : nullptr;
    for (SceneObject* above = root; above; above = above->Parent())
        if (above->TryGet<Canvas>()) root = above;
    return root;
}

bool UnlockWindow::IsOpen() const {
    return Host() && Host()->IsOpen();
}

void UnlockWindow::ClosePanel() {
    if (Host()) Host()->Close();
}

void UnlockWindow::OnEnable() {
    subscriptions_ += unlockButton->clicked.listeners.Subscribe([this] { ConfirmPurchase(); });
    subscriptions_ += closeButton->clicked.listeners.Subscribe([this] { ClosePanel(); });
    subscriptions_ += CurrencyManager::OnUpdateCurrency.Subscribe([this](std::int32_t) { RefreshAll(); });
    subscriptions_ +=
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { RefreshAll(); });
    RefreshUnlockStatesFromSave();
    ScrollToTop();
    // The key that has opened it buys nothing when it is pressed twice: it may be Enter.
    unlockButton->TakeNoPressFor();
}

void UnlockWindow::ConfirmPurchase() {
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    const std::int32_t before = wallet ? wallet->Currency() : 0;
    UnlockSelected();
    // It now offers the next level or item, whose price nobody has read yet.
    if (wallet && wallet->Currency() < before) unlockButton->TakeNoPressFor();
}

void UnlockWindow::RefreshUnlockStatesFromSave() {
    if (!std::exchange(initialized_, true)) {
        Keys::DisableAutomaticButtonNavigation(Object());
        Initialize();
    }
    LoadState();
    RefreshAll();
}

void UnlockWindow::OnUpdate() {
    if (Host() && !IsOpen()) return;
    if (std::int32_t direction = 0; Keys::TryGetDirection(direction)) NavigateSelection(direction);
    if (Keys::TryConfirm(unlockButton.Get())) ConfirmPurchase();
}

// ---- the list

UnlockCard& UnlockWindow::AddCard(const std::string& id) {
    auto& card = Instantiate(cardTemplate->Object(), *scrollRect->Content()).Get<UnlockCard>();
    card.Object().SetName(id);
    card.Id = id;
    card.Clicked.Add(this, [this, id] { OnCardClicked(id); });
    cards_.emplace_back(&card);
    return card;
}

void UnlockWindow::ClearCards() {
    for (const Ref<UnlockCard>& card : std::exchange(cards_, {})) {
        card->Object().SetActive(false);
        World().Destroy(card->Object());
    }
}

UnlockCard* UnlockWindow::FindCard(std::string_view id) const {
    const auto found =
        std::ranges::find_if(cards_, [&](const Ref<UnlockCard>& card) { return card->Id == id; });
    return found != cards_.end() ? found->Get() : nullptr;
}

void UnlockWindow::Select(std::string id) {
    selectedId_ = std::move(id);
    unlockButton->TakeNoPressFor(0);
    RefreshAll();
}

void UnlockWindow::OnCardClicked(const std::string& id) {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
    if (id != selectedId_) Select(id);
}

void UnlockWindow::OnScroll(PointerEvent* event) {
    scrollRect->OnScroll(event);
}

void UnlockWindow::SetOnlyLocked(bool showsOnlyLocked) {
    if (std::exchange(showOnlyLocked_, showsOnlyLocked) != showsOnlyLocked) ApplyFilters();
}

void UnlockWindow::ApplyFilters() {
    RefreshAll();
    ScrollToTop();
}

void UnlockWindow::RefreshCards() {
    for (const Ref<UnlockCard>& card : cards_) RefreshCard(*card);
}

void UnlockWindow::EnsureValidSelection() {
    const auto isShown = [](const Ref<UnlockCard>& card) { return card && card->Object().IsActiveSelf(); };
    if (!isShown(FindCard(selectedId_))) {
        const auto first = std::ranges::find_if(cards_, isShown);
        selectedId_ = first != cards_.end() ? (*first)->Id : "";
    }
    for (const Ref<UnlockCard>& card : cards_) card->SetSelectedState(card->Id == selectedId_);
}

void UnlockWindow::RefreshAll() {
    RefreshCards();
    EnsureValidSelection();
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    balanceText->SetText(ToText(wallet ? wallet->Currency() : 0));
    RefreshDetails();
}

void UnlockWindow::NavigateSelection(std::int32_t direction) {
    std::vector<UnlockCard*> shown;
    for (const Ref<UnlockCard>& card : cards_)
        if (card->Object().IsActiveSelf()) shown.push_back(card.Get());
    if (shown.empty()) return;
    const auto current = std::ranges::find(shown, selectedId_, &UnlockCard::Id) - shown.begin();
    const UnlockCard& next = *shown[static_cast<std::size_t>(Keys::GetNextIndex(
        static_cast<std::int32_t>(current), static_cast<std::int32_t>(shown.size()), direction))];
    Select(next.Id);
    Keys::ScrollIntoView(scrollRect.Get(), &next.Object());
}

void UnlockWindow::ScrollToTop() const {
    scrollRect->StopMovement();
    scrollRect->Content()->Transform().MakeRect().SetAnchoredPosition({});
    Layouts::RebuildNow(*scrollRect->Content());
}

// ---- what is shown

void UnlockWindow::ShowPicture(Image& image, const Ref<Sprite>& picture) {
    image.SetSprite(picture);
    image.SetEnabled(picture.Get() != nullptr);
}

std::string UnlockWindow::ForDarkGround(std::string_view description) {
    constexpr std::string_view gold = "<color=#FFD98A>";
    return ReplaceAll(ReplaceAll(description, "<color=#E30000>", gold), "<color=red>", gold);
}

std::string UnlockWindow::MissingTokenNote(std::span<const EItemTag> families, std::string_view key,
                                           std::string_view fallback) {
    std::string names;
    for (const std::string& id : TokenUnlockState::MissingTokensOf(families)) {
        const std::string name = LocalizationKit::GetLocalizedTextOrFallback("Skill", id + "_Name", id);
        names = names.empty() ? name : Format(GetUiText("EitherToken", "{0}或{1}"), names, name);
    }
    return names.empty() ? "" : LockedTokenNote(names, key, fallback);
}

std::string UnlockWindow::LockedTokenNote(const std::string& names, std::string_view key,
                                          std::string_view fallback) {
    const std::string note = Format(GetUiText(key, fallback), names);
    if (InRunEventPersistence::IsNpcRescued(InRunEventCatalog::AntiquarianNpcId)) return note;
    return note + "\n" + GetUiText("Token_MeetAntiquarian", "古董商可以解锁信物，在对局中也许会遇到他。");
}

std::string UnlockWindow::NothingLeftText() {
    return GetUiText("ItemUnlocker_NothingLeft", "这里没有未解锁的内容。");
}

std::string UnlockWindow::EffectTitle(std::int32_t level, std::int32_t maximum) {
    if (level == 0) return GetUiText("MetaProgress_UnlockEffect", "解锁效果");
    return level >= maximum ? GetUiText("MetaProgress_Effect", "效果")
                            : GetUiText("MetaProgress_UpgradeEffect", "升级效果");
}

void UnlockWindow::ShowProgress(Label& text, std::int64_t owned, std::int64_t all) {
    text.SetText(Format(GetUiText("ItemUnlocker_Progress", "解锁进度 {0}"), Format("{0}/{1}", owned, all)));
}

// ---- the purchase

std::string UnlockWindow::GetUiText(std::string_view key, std::string_view fallback) {
    return LocalizationKit::GetLocalizedTextOrFallback(UiLocalizationTable, key, fallback);
}

bool UnlockWindow::CanAfford(std::int32_t price) {
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    return price <= 0 || (wallet && wallet->CheckCurrency(price));
}

void UnlockWindow::ShowUnlockButton(const std::string& text, bool canPress, bool isWarning) const {
    unlockButton->Object().SetActive(true);
    unlockButton->SetInteractable(canPress);
    unlockButtonText->SetText(text);
    unlockButtonText->SetColor(isWarning ? disabledTextColor : lockedTextColor);
}

void UnlockWindow::OfferFor(std::int32_t price, std::int32_t ownedLevel) const {
    if (!CanAfford(price))
        return ShowUnlockButton(GetUiText("ItemUnlocker_LowFunds", noCurrencyText), false, true);
    ShowUnlockButton(ownedLevel == 0 ? GetUiText("ItemUnlocker_Unlock", unlockText)
                                     : GetUiText("MetaProgress_Upgrade", upgradeText),
                     true);
}

void UnlockWindow::HideUnlockButton() const {
    unlockButton->SetInteractable(false);
    unlockButton->Object().SetActive(false);
}

bool UnlockWindow::TryPurchase(std::int32_t price, MainProgressData patch,
                               std::vector<MainProgressField> fields, UnlockCard* celebrated) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves || !CanAfford(price)) return false;
    CurrencyManager* wallet = price > 0 ? CurrencyManager::TryGetExisting() : nullptr;
    if (wallet) {
        patch.SetCurrencyBalance(wallet->Currency() - price);
        fields.push_back(MainProgressField::CurrencyBalance);
    }
    if (!saves->CanSubmitMainFields(fields) || !saves->SaveMainProgressFrom(patch, fields)) return false;
    if (celebrated) Celebrate(celebrated);
    if (wallet) wallet->ConsumeCurrency(price);
    return true;
}

// The new balance redraws the list, so the card must have begun to unlock by then.
bool UnlockWindow::TryPurchaseItem(const std::string& id, std::int32_t price) {
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    if (!inputs) return false;
    IdList owned = CopyOf(inputs->UnlockedItems());
    owned.push_back(id);
    MainProgressData patch;
    patch.Inputs.SetUnlockedItems(std::move(owned));
    if (!TryPurchase(price, patch, {MainProgressField::UnlockedItems}, FindCard(id))) return false;
    RefreshUnlockStatesFromSave();
    if (showOnlyLocked_) ScrollToTop();
    return true;
}

void UnlockWindow::CelebratePurchase() const {
    Celebrate(FindCard(selectedId_));
}

}  // namespace game
