#include "meta/unlocks/meta_progress_panel.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/item_unlocker_panel.h"
#include "meta/meta_progress_area_opener.h"
#include "meta/meta_progress_runtime.h"
#include "presentation/audio/audio_manager.h"
#include "save/save_manager.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {

REGISTER_TYPE(MetaProgressPanel)
    .Base<UnlockWindow>()
    .Field("selectedCaptionText", &MetaProgressPanel::selectedCaptionText)
    .Field("selectedEffectTitleText", &MetaProgressPanel::selectedEffectTitleText)
    .Field("selectedUpgradeDescriptionText", &MetaProgressPanel::selectedUpgradeDescriptionText)
    .Field("pageTitleText", &MetaProgressPanel::pageTitleText)
    .Field("leftArrowButton", &MetaProgressPanel::leftArrowButton)
    .Field("rightArrowButton", &MetaProgressPanel::rightArrowButton)
    .Field("pageIndexGroup", &MetaProgressPanel::pageIndexGroup)
    .Field("pagePointNormalSprite", &MetaProgressPanel::pagePointNormalSprite)
    .Field("pagePointSelectedSprite", &MetaProgressPanel::pagePointSelectedSprite)
    .Field("pageTitles", &MetaProgressPanel::pageTitles)
    .Field("pageTurn", &MetaProgressPanel::pageTurn);
MAY_STAY_EMPTY(MetaProgressPanel, "selectedDescriptionText");

REGISTER_TYPE(MetaProgressAreaOpener)
    .Base<InteractionSpot>()
    .Field("panel", &MetaProgressAreaOpener::panel)
    .Field("allowDirectInteraction", &MetaProgressAreaOpener::allowDirectInteraction)
    .Operation("OpenPanel", &MetaProgressAreaOpener::OpenPanel);

namespace {

std::vector<MainProgressField> ProgressFields() {
    return {MainProgressField::UnlockedMetaProgress, MainProgressField::MetaProgressLevels,
            MainProgressField::DisabledMetaProgress};
}

std::string TextOf(const MetaProgressDataSO& data, const char* suffix, const std::string& fallback) {
    return LocalizationKit::GetLocalizedTextOrFallback("MetaProgress", data.ID + suffix, fallback);
}

std::string DescriptionOf(const MetaProgressDataSO& data, std::int32_t level) {
    return data.GetDescriptionForLevel(std::max(1, level), TextOf(data, "_Desc", data.Description));
}

}  // namespace

MainProgressData MetaProgressPanel::Progress::ToPatch() const {
    IdList unlocked;
    std::vector<MetaProgressLevelSaveEntry> entries;
    for (const auto& [id, level] : levels) {
        unlocked.push_back(id);
        entries.push_back({id, level});
    }
    MainProgressData patch;
    patch.Inputs.SetUnlockedMetaProgress(std::move(unlocked));
    patch.Inputs.SetMetaProgressLevels(std::move(entries));
    patch.Inputs.SetDisabledMetaProgress(IdList(disabledIds.begin(), disabledIds.end()));
    return patch;
}

void MetaProgressPanel::Initialize() {
    allData_ = LoadAll<MetaProgressDataSO>("SO/MetaProgress");
    std::ranges::sort(allData_, {},
                      [](const Ref<MetaProgressDataSO>& data) { return std::tie(data->TabIdx, data->ID); });
    pageCount_ = std::max(
        {1, static_cast<std::int32_t>(pageTitles.size()), allData_.empty() ? 1 : allData_.back()->TabIdx});
    while (pageIndexGroup->ChildCount() < pageCount_) Instantiate(pageIndexGroup->Child(0), *pageIndexGroup);
    BuildCards();
}

void MetaProgressPanel::OnEnable() {
    UnlockWindow::OnEnable();
    subscriptions_ += leftArrowButton->clicked.listeners.Subscribe([this] { MovePage(-1); });
    subscriptions_ += rightArrowButton->clicked.listeners.Subscribe([this] { MovePage(1); });
}

void MetaProgressPanel::OnUpdate() {
    if (std::int32_t direction = 0;
        (!Host() || IsOpen()) && VerticalListKeyboardNavigation::TryGetHorizontalDirection(direction))
        MovePage(direction);
    UnlockWindow::OnUpdate();
}

// ---- what is owned

const MetaProgressDataSO* MetaProgressPanel::FindData(std::string_view id) const {
    const auto found = std::ranges::find_if(allData_, [&](const auto& data) { return data->ID == id; });
    return found != allData_.end() ? found->Get() : nullptr;
}

void MetaProgressPanel::LoadState() {
    progress_ = {};
    const MainProgressData* saved = SaveManager::ActiveMainProgress();
    if (!saved) return;
    const auto* levels = saved->Inputs.MetaProgressLevels();
    for (const MetaProgressLevelSaveEntry& entry :
         levels ? *levels : std::vector<MetaProgressLevelSaveEntry>()) {
        const MetaProgressDataSO* data = FindData(entry.ID);
        if (!entry.ID.empty() && entry.Level > 0)
            progress_.levels[entry.ID] = data ? std::min(entry.Level, data->GetMaxLevel()) : entry.Level;
    }
    for (const std::string& id : CopyOf(saved->Inputs.UnlockedMetaProgress()))
        if (!id.empty()) progress_.levels.try_emplace(id, 1);
    for (const std::string& id : CopyOf(saved->Inputs.DisabledMetaProgress()))
        if (IsUnlocked(id)) progress_.disabledIds.insert(id);
}

std::int32_t MetaProgressPanel::GetSavedLevel(const std::string& id) const {
    const auto found = progress_.levels.find(id);
    return found != progress_.levels.end() ? found->second : 0;
}

std::int32_t MetaProgressPanel::GetNextLevelCost(const MetaProgressDataSO* data) const {
    if (!data) return 0;
    const std::int32_t base = data->GetBaseCostForNextLevel(GetSavedLevel(data->ID));
    if (data->DiscountPercent <= 0 || base < 1) return base;
    const float discount = data->DiscountPercent > 1 ? data->DiscountPercent * 0.01f : data->DiscountPercent;
    return CeilToInt(Clamp01(1 - discount) * static_cast<float>(base));
}

void MetaProgressPanel::ToggleData(const std::string& id) {
    if (id != SelectedId()) UnlockWindow::OnCardClicked(id);
}

void MetaProgressPanel::UnlockSelected() {
    const MetaProgressDataSO* data = FindData(SelectedId());
    if (!data || GetSavedLevel(data->ID) >= data->GetMaxLevel()) return;
    Progress bought = progress_;
    ++bought.levels[data->ID];
    bought.disabledIds.erase(data->ID);
    if (TryPurchase(GetNextLevelCost(data), bought.ToPatch(), ProgressFields())) {
        CelebratePurchase();
        // Nothing but the card tells what the next level costs.
        unlockButton->TakeNoPressFor(FindCard(data->ID)->SecondsToNextPrice());
    }
    OnProgressCommitted();
}

void MetaProgressPanel::SetMetaProgressEnabled(const std::string& id, bool isEnabled) {
    if (!IsUnlocked(id)) return;
    Progress switched = progress_;
    if (isEnabled)
        switched.disabledIds.erase(id);
    else
        switched.disabledIds.insert(id);
    TryPurchase(0, switched.ToPatch(), ProgressFields());
    OnProgressCommitted();
}

void MetaProgressPanel::OnProgressCommitted() {
    RefreshUnlockStatesFromSave();
    if (auto* runtime = World().FindFirst<MetaProgressRuntime>(true)) runtime->ReloadUnlockedIds();
}

// ---- pages

void MetaProgressPanel::SelectTab(std::int32_t page, bool animate) {
    selectedTabIdx_ = Clamp(page, 1, pageCount_);
    BuildCards();
    Select("");
    ScrollToTop();
    if (animate) PlayPageTurn();
}

void MetaProgressPanel::MovePage(std::int32_t direction) {
    if (direction == 0 || pageCount_ < 2) return;
    SelectTab((selectedTabIdx_ - 1 + direction + pageCount_) % pageCount_ + 1, true);
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Setting_TurnPage);
}

void MetaProgressPanel::BuildCards() {
    ClearCards();
    for (const Ref<MetaProgressDataSO>& data : allData_)
        if (data->TabIdx == selectedTabIdx_)
            AddCard(data->ID).EnableSwitch->Bind(
                [this, id = data->ID](bool isOn) { SetMetaProgressEnabled(id, isOn); });
}

void MetaProgressPanel::RefreshPageVisuals() {
    const auto index = static_cast<std::size_t>(selectedTabIdx_ - 1);
    pageTitleText->SetText(
        GetUiText("MetaProgress_Page_" + ToText(selectedTabIdx_),
                  index < pageTitles.size() ? pageTitles[index] : Format("第{0}页", selectedTabIdx_)));
    for (std::int32_t point = 0; point < pageIndexGroup->ChildCount(); ++point)
        pageIndexGroup->Child(point).Get<Image>().SetSprite(
            point + 1 == selectedTabIdx_ ? pagePointSelectedSprite : pagePointNormalSprite);
    leftArrowButton->SetInteractable(pageCount_ > 1);
    rightArrowButton->SetInteractable(pageCount_ > 1);
}

void MetaProgressPanel::PlayPageTurn() {
    for (const Ref<UnlockCard>& card : cards_) pageTurn.ZoomIn(card->Transform());
    pageTurn.ZoomIn(pageTitleText->Transform());
    pageTurn.Pulse(pageIndexGroup->Child(selectedTabIdx_ - 1).Transform());
    for (const Ref<Label>& text : {selectedUpgradeDescriptionText, selectedCaptionText})
        pageTurn.Punch(text->Transform());
}

// ---- what is shown

void MetaProgressPanel::RefreshCard(UnlockCard& card) {
    const MetaProgressDataSO& data = *FindData(card.Id);
    const std::int32_t level = GetSavedLevel(data.ID);
    card.Icon->SetSprite(data.Icon);
    card.NameText->SetText(TextOf(data, "_Name", data.Name));
    card.DescriptionText->SetText(ForDarkGround(DescriptionOf(data, level)));
    card.RefreshLevelVisual(level, data.GetMaxLevel());
    card.EnableSwitch->Object().SetActive(level > 0);
    card.EnableSwitch->SetState(!progress_.disabledIds.contains(data.ID), false, false);
    card.ShowState(level == 0, level < data.GetMaxLevel() ? ToText(GetNextLevelCost(&data)) : "");
}

void MetaProgressPanel::RefreshDetails() {
    RefreshPageVisuals();
    const MetaProgressDataSO* data = FindData(SelectedId());
    selectedIcon->SetEnabled(data != nullptr);
    if (!data) {
        selectedNameText->SetText(GetUiText("MetaProgress_Empty", "暂无局外进程"));
        for (const Ref<Label>& text :
             {selectedCaptionText, selectedEffectTitleText, selectedUpgradeDescriptionText})
            text->SetText("");
        return HideUnlockButton();
    }

    const std::int32_t level = GetSavedLevel(data->ID);
    const bool isMaximal = level >= data->GetMaxLevel();
    selectedIcon->SetSprite(data->Icon);
    selectedNameText->SetText(TextOf(*data, "_Name", data->Name));
    selectedCaptionText->SetText(TextOf(*data, "_Caption", data->Caption));
    selectedEffectTitleText->SetText(EffectTitle(level, data->GetMaxLevel()));
    selectedUpgradeDescriptionText->SetText(ForDarkGround(
        level > 0 && !isMaximal ? data->GetUpgradeDescriptionForLevels(
                                      level, level + 1, TextOf(*data, "_Desc", data->Description))
                                : DescriptionOf(*data, level)));
    if (isMaximal) return HideUnlockButton();
    OfferFor(GetNextLevelCost(data), level);
}

// ---- the opener

ItemUnlockerPanel* MetaProgressAreaOpener::FindPanel() {
    if (!panel)
        if (const auto* window = World().FindFirst<MetaProgressPanel>(true))
            panel = window->Object().TryGetAbove<ItemUnlockerPanel>();
    if (!std::exchange(missingPanelLogged_, !panel) && !panel)
        GameLog::LogWarning(
            "[MetaProgressAreaOpener] MetaProgressUI/ItemUnlockerPanel not found in Camp scene.");
    return panel.Get();
}

bool MetaProgressAreaOpener::IsMetaProgressTrigger() const {
    const auto* area = TryGet<AreaTrigger>();
    return area && EqualsIgnoringCase(area->TriggerID(), MetaProgressTriggerId);
}

bool MetaProgressAreaOpener::CanOpen() {
    return IsMetaProgressTrigger() && IsPlayerInRange() && !GameplayInputGate::IsLocked() && FindPanel() &&
           !panel->IsOpen();
}

void MetaProgressAreaOpener::OpenPanel() {
    if (CanOpen()) panel->Open();
}

bool MetaProgressAreaOpener::TryOpenPanel() {
    if (GameplayInputGate::IsLocked() || !InRunEventPersistence::IsAssistantRobotAvailable() || !FindPanel())
        return false;
    panel->Open();
    return panel->IsOpen();
}

}  // namespace game
