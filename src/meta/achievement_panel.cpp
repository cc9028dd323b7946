/*
 * Fills the achievement window, keeps it up to date while it is open, and moves the choice by
 * click or key. Opening loads the records, listens to the manager if there is one, and builds the
 * tiles. A refresh runs down a chain: RefreshEntries rebuilds the tiles and calls Select, which
 * marks one and calls RefreshTexts, which ends in RefreshSelectedDetails. A change should enter
 * that chain at the highest step it affects. Whether a record is completed is asked of IsCompleted
 * alone, so tiles, filter, count and progress agree.
 */
#include "meta/achievement_panel.h"

#include <algorithm>

#include "core/language/localization_kit.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/layout/grid_layout.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "meta/achievements/achievement_database.h"
#include "meta/achievements/achievement_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "save/achievement_save_manager.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {
namespace {

using Navigation = VerticalListKeyboardNavigation;

constexpr std::string_view AchievementUiTable = "UI_Unlock";

// "UnlockProgress" is looked up as "Achievement_UnlockProgress", with the arguments for its
// placeholders.
std::string WindowText(const std::string& name, const TextArguments& arguments = {}) {
    return LocalizationKit::GetLocalizedText(AchievementUiTable, "Achievement_" + name, arguments);
}

}  // namespace

REGISTER_TYPE(AchievementEntryView)
    .Field("icon", &AchievementEntryView::icon)
    .Field("highlight", &AchievementEntryView::highlight);
REGISTER_TYPE(AchievementPanel)
    .Base<ModalWindow>()
    .Field("tileTemplate", &AchievementPanel::tileTemplate)
    .Field("scrollRect", &AchievementPanel::scrollRect)
    .Field("onlyLockedToggle", &AchievementPanel::onlyLockedToggle)
    .Field("unlockProgressText", &AchievementPanel::unlockProgressText)
    .Field("achievementNameText", &AchievementPanel::achievementNameText)
    .Field("achievementDescriptionText", &AchievementPanel::achievementDescriptionText)
    .Field("achievementIcon", &AchievementPanel::achievementIcon)
    .Field("progressBar", &AchievementPanel::progressBar)
    .Field("hiddenAchievementIcon", &AchievementPanel::hiddenAchievementIcon);
REGISTER_TYPE(AchievementOnlyLockedSwitch).Base<SlidingKnob>();
REGISTER_TYPE(CampAchievementShortcut).Field("shortcutKey", &CampAchievementShortcut::shortcutKey);

void AchievementOnlyLockedSwitch::OnEnable() {
    Toggle& toggle = Get<Toggle>();
    changes_ = toggle.valueChanged.listeners.Subscribe([this](bool isOn) {
        Audio::AudioManager::Instance().PlayCheckBoxSFX(isOn);
        ApplyVisualState(isOn, true);
    });
    // The toggle may have changed while this was disabled and not listening, so its present state
    // is applied here, without the sound.
    ApplyVisualState(toggle.IsOn(), false);
}

void AchievementOnlyLockedSwitch::OnDisable() {
    changes_ = {};
    SlidingKnob::OnDisable();
}

void AchievementEntryView::SetSelected(bool isSelected) {
    // Has to be set before the frame is shown, since ShowFrame reads it for the opacity.
    selected_ = isSelected;
    ShowFrame(isSelected);
}

void AchievementEntryView::ShowFrame(bool isShown) {
    highlight->SetActive(isShown);
    highlight->Get<Image>().SetColor({1, 1, 1, selected_ ? 1 : 0.4f});
}

void AchievementPanel::OnCreate() {
    ModalWindow::OnCreate();
    subscriptions_ += onlyLockedToggle->valueChanged.listeners.Subscribe([this](bool) {
        // A closed window needs no rebuild, because opening it builds the tiles with the filter as
        // it then stands.
        if (IsOpen()) RefreshEntries();
    });
}

void AchievementPanel::OnOpened() {
    allAchievements_ = LoadAll<AchievementDataSO>("SO/Achievements");
    const auto ruleOf = [](const Ref<AchievementDataSO>& record) {
        return AchievementHandlerRegistry::Find(record->Key);
    };
    // Records without a rule have to go before anything else happens: the sort, IsCompleted and
    // RefreshProgress all dereference the result of Find without a check.
    std::erase_if(allAchievements_, [&](const auto& record) { return !ruleOf(record); });
    std::ranges::stable_sort(allAchievements_, {}, [&](const auto& record) { return ruleOf(record)->key; });

    // Looked up at each opening and possibly null; progress then comes from the stored values
    // alone.
    achievementManager_ = World().FindFirst<AchievementManager>(true);
    if (achievementManager_) {
        // Progress alters only the details of the chosen record, whereas a completion can change
        // icons and what the filter lets through, so that one rebuilds the tiles.
        managerEvents_ += achievementManager_->OnProgressChanged.Subscribe(
            [this](const auto&...) { RefreshSelectedDetails(); });
        managerEvents_ += achievementManager_->OnAchievementCompleted.Subscribe([this](AchievementKey key) {
            // Recorded before the refresh, which asks IsCompleted about this very key.
            completedThisSession_.insert(key);
            RefreshEntries();
        });
    }
    RefreshEntries();
}

void AchievementPanel::RefreshFromSave() {
    // Without this, an achievement cleared from outside would go on counting as completed;
    // afterwards the save alone decides.
    completedThisSession_.clear();
    if (IsOpen()) RefreshEntries();
}

// The manager tells of a completion before the file has it.
bool AchievementPanel::IsCompleted(const AchievementDataSO& record) const {
    return completedThisSession_.contains(AchievementHandlerRegistry::Find(record.Key)->key) ||
           AchievementSaveManager::IsAchievementCompleted(record.Key);
}

// A completed record shows its icon, an open one its locked icon, and a hidden open one the
// placeholder, which also stands in for a missing sprite. RefreshSelectedDetails recognises the
// placeholder and then withholds name, description and progress.
Sprite* AchievementPanel::DisplayIcon(const AchievementDataSO& record) const {
    const bool isCompleted = IsCompleted(record);
    Sprite* icon = isCompleted                   ? record.Icon.Get()
                   : record.HiddenUntilCompleted ? nullptr
                                                 : record.LockedIcon.Get();
    return icon ? icon : hiddenAchievementIcon.Get();
}

void AchievementPanel::RefreshEntries() {
    // The list is emptied before the loop, so nothing that runs meanwhile finds the old tiles in
    // it. Each is switched off first, which takes it out of sight whenever its destruction takes
    // effect.
    for (const Ref<AchievementEntryView>& entry : std::exchange(entries_, {})) {
        entry->Object().SetActive(false);
        World().Destroy(entry->Object());
    }
    AchievementDataSO* selection = nullptr;
    for (const Ref<AchievementDataSO>& record : allAchievements_) {
        if (onlyLockedToggle->IsOn() && IsCompleted(*record)) continue;
        SceneObject& tile = Instantiate(*tileTemplate, *scrollRect->Content());
        tile.SetName("Achievement_" + record->Key);
        auto& entry = tile.Get<AchievementEntryView>();
        entry.Data = record;
        entry.icon->SetSprite(DisplayIcon(*record));
        tile.Get<Button>().clicked.listeners.Add(this, [this, record] { Select(record.Get()); });
        entries_.emplace_back(&entry);
        // Keeps the earlier choice if its tile is still there, and otherwise takes the first. With
        // tiles A, B, C and B chosen, A is taken and then replaced by B; if the filter hides B, A
        // stays. Without tiles it remains null.
        if (!selection || record == selectedAchievement_) selection = record.Get();
    }
    // OnUpdate moves the choice itself, and the buttons' own navigation would answer the same
    // keys.
    Navigation::DisableAutomaticButtonNavigation(*scrollRect->Content());
    Select(selection);
    // Any movement left over would carry the list away from the position set next.
    scrollRect->StopMovement();
    scrollRect->SetVerticalPosition(1);
}

void AchievementPanel::Select(AchievementDataSO* record) {
    selectedAchievement_ = record;
    for (const Ref<AchievementEntryView>& entry : entries_)
        entry->SetSelected(entry->Data == selectedAchievement_);
    RefreshTexts();
}

void AchievementPanel::RefreshTexts() {
    // Counts all records rather than the tiles, so the filter doesn't change the numbers.
    const auto completed = static_cast<std::int32_t>(
        std::ranges::count_if(allAchievements_, [this](const auto& record) { return IsCompleted(*record); }));
    unlockProgressText->SetText(
        WindowText("UnlockProgress", {completed, static_cast<std::int32_t>(allAchievements_.size())}));
    RefreshSelectedDetails();
}

void AchievementPanel::RefreshSelectedDetails() {
    const AchievementDataSO* record = selectedAchievement_.Get();
    achievementIcon->SetEnabled(record != nullptr);
    // Off until RefreshProgress turns it on, so no bar of an earlier record remains when there is
    // no choice, a hidden one or a target below 2.
    progressBar->Object().SetActive(false);
    if (!record) {
        achievementNameText->SetText("");
        return achievementDescriptionText->SetText(WindowText("NoAchievement"));
    }
    Sprite* icon = DisplayIcon(*record);
    const bool isHidden = icon == hiddenAchievementIcon.Get();
    achievementIcon->SetSprite(icon);
    achievementNameText->SetText(isHidden ? WindowText("HiddenAchievement")
                                          : AchievementTexts::Name(*record));
    achievementDescriptionText->SetText(isHidden ? WindowText("HiddenDescription")
                                                 : AchievementTexts::Description(*record));
    if (!isHidden) RefreshProgress(*record);
}

void AchievementPanel::RefreshProgress(const AchievementDataSO& record) {
    const AchievementRule& rule = *AchievementHandlerRegistry::Find(record.Key);
    const std::int32_t target = rule.ResolveTarget(record);
    // A single step needs no bar. This also keeps zero and negative targets away from the clamp
    // and the division below.
    if (target < 2) return;
    const auto live = achievementManager_ ? achievementManager_->TryGetProgress(rule.key) : std::nullopt;
    const std::int32_t current = live ? live->Current : rule.storedProgress ? rule.storedProgress() : 0;
    // With a target of 50, a count of 12 shows 12/50 and fills 0.24, and 70 is cut to 50/50. A
    // completed record shows 50/50 whatever the count, even if that was lost or started again.
    const std::int32_t shown = IsCompleted(record) ? target : std::clamp(current, 0, target);
    progressBar->Object().SetActive(true);
    progressBar->SetFill(static_cast<float>(shown) / static_cast<float>(target));
    progressBar->SetValueText(Format("{0}/{1}", shown, target));
}

void AchievementPanel::OnUpdate() {
    std::int32_t vertical = 0, horizontal = 0;
    // Horizontal keys are asked only when no vertical one answers.
    if (!IsOpen() || entries_.empty() ||
        !(Navigation::TryGetDirection(vertical) || Navigation::TryGetHorizontalDirection(horizontal)))
        return;
    // This finds a tile, because RefreshEntries leaves one chosen whenever there are any, and
    // clicks choose only among them.
    const auto selected = std::ranges::find_if(
        entries_, [&](const auto& entry) { return entry->Data == selectedAchievement_; });
    const std::int32_t next = Navigation::GetGridNextIndex(
        static_cast<std::int32_t>(selected - entries_.begin()), static_cast<std::int32_t>(entries_.size()),
        scrollRect->Content()->Get<GridLayout>().ConstraintCount(), horizontal, vertical);
    // A negative index means there is no tile to go to, so the choice stays.
    if (next < 0) return;
    const AchievementEntryView& entry = *entries_[static_cast<std::size_t>(next)];
    Select(entry.Data.Get());
    Navigation::ScrollIntoView(scrollRect.Get(), &entry.Object());
}

void CampAchievementShortcut::OnUpdate() {
    if (!KeyBoardManager::IsUnboundKeyDown(shortcutKey) || GameplayInputGate::IsLocked()) return;
    // Asked for without creating one; where there is no such manager, it doesn't stand in the way.
    const TransitionManager* transitions = TransitionManager::TryGetExisting();
    if (transitions && transitions->IsTransition()) return;
    // A purchase window would go on hearing the keys beneath.
    if (const TimeManager* time = TimeManager::TryGetExisting(); time && time->IsPaused()) return;
    if (AchievementPanel* panel = AchievementPanel::FindOrCreate()) panel->Open();
}

}  // namespace game
