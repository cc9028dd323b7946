/*
 * Runs the handbook's window: which tab and view are shown, which entry is focused on the right
 * page, and the pick list that another window can open in it. A change of tab or view sets the
 * state first, then rewrites the texts and asks for a new layout of the grid. FocusFirstItem then
 * chooses what the page shows. Page and grid are tied by the highlighted unit, the last focused
 * item and a flag for a page whose entry isn't in the grid, which the focus methods must keep in
 * step.
 */
#include "ui/handbook/handbook_script.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "core/language/localization_kit.h"
#include "engine/language/language.h"
#include "engine/platform/platform.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/virtual_camera.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "meta/enemy_handbook_progress.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/handbook/handbook_filter_panel.h"
#include "ui/handbook/handbook_info_page.h"
#include "ui/handbook/handbook_lock_tip.h"
#include "ui/handbook/handbook_sheet.h"
#include "ui/handbook/handbook_texts.h"
#include "ui/widgets/tabs/menu_tab.h"

namespace game {

using Script = HandbookScript;
using Tab = HandbookTabType;
using Discoveries = EnemyHandbookProgress;

REGISTER_TYPE(HandbookScript)
    .Field("window", &Script::window)
    .Field("sheet", &Script::sheet)
    .Field("tabGroup", &Script::tabGroup)
    .Field("tabGroup_Type", &Script::tabGroup_Type)
    .Field("leftTitleText", &Script::leftTitleText)
    .Field("titleInfoText", &Script::titleInfoText)
    .Field("unlockedText", &Script::unlockedText)
    .Field("filters", &Script::filters)
    .Field("rightPageContent", &Script::rightPageContent)
    .Field("lockTip", &Script::lockTip)
    .Field("emptyNote", &Script::emptyNote)
    .Field("familiesNote", &Script::familiesNote)
    .Field("refreshUnitsPerFrame", &Script::refreshUnitsPerFrame)
    .Field("refreshWorkBudgetMilliseconds", &Script::refreshWorkBudgetMilliseconds)
    .Field("logsRefreshPerformance", &Script::logsRefreshPerformance)
    .Field("unitAppearStartScale", &Script::unitAppearStartScale)
    .Field("unitAppearDuration", &Script::unitAppearDuration)
    .Field("tabTextAppearDuration", &Script::tabTextAppearDuration)
    .Operation("ChangeTabItem", &Script::ChangeTabItem)
    .Operation("ChangeTabLoot", &Script::ChangeTabLoot)
    .Operation("ChangeTabEnemy", &Script::ChangeTabEnemy)
    .Operation("ChangeTabEnemyTag", &Script::ChangeTabEnemyTag)
    .Operation("ChangeTabObstacle", &Script::ChangeTabObstacle)
    .Operation("ShowAvailableItems", &Script::ShowAvailableItems)
    .Operation("ShowAllItems", &Script::ShowAllItems);

// Raised with true when the handbook opens in a run and with false when it closes there. It is
// static and outlives a window, so a reset hook clears its listeners.
Event<bool> Script::OnArchiveStateChanged;

namespace {

constexpr const char* kBookSpirit = "BookSpirit";

// By HandbookTabType. Only the tabs of discoveries are ever new to the player.
struct TabInfo {
    std::string_view titleKey, infoTitleKey;
    // Both are null for the other tabs. Only hasSeen is asked before markSeen is called, so set
    // them together.
    bool (*hasSeen)() = nullptr;
    void (*markSeen)() = nullptr;

    bool IsDiscovery() const { return hasSeen != nullptr; }
};
// The order must match HandbookTabType and the buttons of tabGroup_Type, as one index is used for
// all three.
constexpr TabInfo kTabs[] = {
    {"Item_Title", "Item_Info_Title"},
    {"Loot_Title", "Skill_Info_Title"},
    {"Enemy_Title", "Enemy_Info_Title", Discoveries::HasSeenEnemyTab, Discoveries::MarkEnemyTabSeen},
    {"EnemyTag_Title", "EnemyTag_Info_Title", Discoveries::HasSeenEnemyTagTab,
     Discoveries::MarkEnemyTagTabSeen},
    {"Obstacle_Title", "Obstacle_Info_Title", Discoveries::HasSeenObstacleTab,
     Discoveries::MarkObstacleTabSeen},
};

REGISTER_HOOK(ProcessStage::Reset, "HandbookScript", [] { Script::OnArchiveStateChanged.Clear(); });

const TabInfo& InfoOf(Tab tab) {
    return kTabs[static_cast<std::size_t>(tab)];
}

}  // namespace

// ---- showing and hiding

Script::HandbookScript() : logsRefreshPerformance(Platform::IsDevelopmentBuild()) {}

bool Script::IsPanelOpen() const {
    return window && window->IsOpen();
}

void Script::ApplyDefaultOpenViewState() {
    isInRun_ = LevelManager::TryGetExisting() != nullptr;
    // In a run it opens with only the available items, except for a pick list, which uses the full
    // view.
    const bool onlyAvailable = isInRun_ && !selection_;
    if (currentTab_ != Tab::Item || showOnlyAvailable_ != onlyAvailable) {
        // One that is under way is for another view.
        CancelActiveRefresh();
        cacheDirty_ = true;
    }
    currentTab_ = Tab::Item;
    showOnlyAvailable_ = onlyAvailable;
    ShowPage();
}

void Script::OnEnable() {
    // Clears the last visit's page, which TryKeepPage could otherwise keep.
    ForgetPage();
    ApplyDefaultOpenViewState();
    // Index 0 is the view of available items. Where that view isn't in use, outside a run or in a
    // pick list, ShowPage has already hidden this group.
    tabGroup->SelectTabByIndex(0);
    tabGroup_Type->SelectTabByIndex(0);
    subscriptions_ += filters->Changed.Subscribe([this] { RequestAsyncRefresh(true); });
    for (Event<>* changed :
         {&InRunEventPersistence::PermanentStateChanged, &Discoveries::DiscoveryStateChanged})
        subscriptions_ += changed->Subscribe([this] { RefreshBookSpiritFeatureState(); });
    subscriptions_ += InRunEventPersistence::CampIntroductionCompleted.Subscribe(
        [this](const std::string& npcId) { OnCampIntroductionCompleted(npcId); });
    subscriptions_ +=
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { OnLocaleChanged(); });
    RefreshBookSpiritFeatureState();

    if (isInRun_) {
        // The camera's brain is switched off while the book is open in a run. There may be no main
        // camera, or it may have no brain; brain_ remembers it for OnDisable.
        const Camera* camera = World().Module<Cameras>().Main();
        brain_ = camera ? camera->TryGet<CameraBrain>() : nullptr;
        if (brain_) brain_->SetEnabled(false);
        OnArchiveStateChanged.Raise(true);
    }
    // Replaces what ApplyDefaultOpenViewState may have set, so from here IsLayoutStale alone
    // decides.
    cacheDirty_ = IsLayoutStale();
    if (!RefreshCacheIfNeeded()) FocusFirstItem();
}

void Script::OnDisable() {
    // OnEnable subscribes anew each time, so without this a reopened book would react twice.
    subscriptions_.Clear();
    if (lockTip) lockTip->CloseLockTip();
    tabTextTransition_.Reset();
    if (const Ref<CameraBrain> brain = std::exchange(brain_, nullptr)) brain->SetEnabled(true);
    if (isInRun_) OnArchiveStateChanged.Raise(false);
}

void Script::OnDestroy() {
    // OnDisable doesn't stop these two, so they have to end here.
    refreshRoutine_.Stop();
    deferredPoolReleaseRoutine_.Stop();
}

void Script::OnLocaleChanged() {
    ShowPage();
    // Without this, TryKeepPage could keep the page with its text in the old language, as it moves
    // only the highlight.
    ForgetPage();
    if (IsRefreshing())
        focusAfterRefresh_ = true;
    else
        FocusFirstItem();
}

// ---- tabs

bool Script::IsBookSpiritFeatureUnlocked() {
    return InRunEventPersistence::IsCampIntroductionCompleted(kBookSpirit);
}

void Script::OnCampIntroductionCompleted(const std::string& npcId) {
    if (npcId == kBookSpirit) RefreshBookSpiritFeatureState();
}

void Script::RefreshBookSpiritFeatureState() {
    const bool isUnlocked = IsBookSpiritFeatureUnlocked();
    // Stops at the shorter list, as the group may have fewer buttons than there are tabs.
    for (std::size_t i = 0; i < std::min(std::size(kTabs), tabGroup_Type->tabs.size()); ++i) {
        if (!kTabs[i].IsDiscovery()) continue;
        SceneObject& button = tabGroup_Type->tabs[i]->Object();
        button.SetActive(isUnlocked);
        if (SceneObject* notice = button.FindChild("UnlockNotice"))
            notice->SetActive(isUnlocked && !kTabs[i].hasSeen());
    }
    // A discovery tab can't stay open while the feature is locked. The item tab is no discovery,
    // so ChangeTab doesn't come back here.
    if (!isUnlocked && InfoOf(currentTab_).IsDiscovery()) ChangeTab(Tab::Item);
}

void Script::ChangeTab(Tab tab) {
    if (InfoOf(tab).IsDiscovery()) {
        if (!IsBookSpiritFeatureUnlocked()) return;
        // Marked even when the tab is already open, so that its notice goes away.
        InfoOf(tab).markSeen();
        RefreshBookSpiritFeatureState();
    }
    // currentTab_ is set before the tab group hears of it, so a call back for the same tab would
    // end here instead of turning the page twice.
    if (std::exchange(currentTab_, tab) == tab) return;
    isPageBeyondGrid_ = false;
    tabGroup_Type->SelectTabByIndex(static_cast<std::int32_t>(tab));
    TurnPage();
}

void Script::ShowOnlyAvailable(bool isOnly) {
    if (std::exchange(showOnlyAvailable_, isOnly) == isOnly) return;
    tabGroup->SelectTabByIndex(isOnly ? 0 : 1);
    TurnPage();
}

void Script::TurnPage() {
    // The old transition is dropped before the texts change, and the new one is prepared once they
    // are in place. The grid is asked for last, when tab and view are settled.
    tabTextTransition_.Reset();
    ShowPage();
    PrepareTabTextTransition();
    sheet->ResetGridScrollPositionImmediately();
    RequestAsyncRefresh(IsPanelOpen());
}

void Script::PrepareTabTextTransition() {
    if (IsPanelOpen())
        tabTextTransition_.Prepare({&leftTitleText->Object(), &rightPageContent->Object()},
                                   {rightPageContent->CombList.Get(), rightPageContent->lootDesList.Get()});
}

void Script::ShowPage() {
    const TabInfo& tab = InfoOf(currentTab_);
    leftTitleText->SetText(HandbookTexts::Word(tab.titleKey));
    titleInfoText->SetText(HandbookTexts::Word(tab.infoTitleKey));
    // A pick list hides this group, so it is shown again first.
    tabGroup_Type->Object().SetActive(true);
    tab.IsDiscovery() ? SetDiscoveryTabUIState() : SetItemTabUIState(currentTab_ == Tab::Item);
    // Comes after the tab's own settings, since it overrides the title and hides parts that they
    // show.
    ApplySelectionPresentation();
    UpdateProgressLine();
}

void Script::SetItemTabUIState(bool isItemTab) {
    tabGroup->Object().SetActive(isInRun_);
    filters->SetSharedFilterUIVisible(true);
    filters->ShowFor(isItemTab, IsSelectionMode());
    // What a run can offer has no locks to count.
    unlockedText->Object().SetActive(!isItemTab || !showOnlyAvailable_);
}

// Enemies, traits and obstacles are never filtered.
void Script::SetDiscoveryTabUIState() {
    tabGroup->Object().SetActive(false);
    filters->SetSharedFilterUIVisible(false);
    unlockedText->Object().SetActive(true);
}

void Script::ApplySelectionPresentation() {
    if (!selection_) return;
    leftTitleText->SetText(LocalizationKit::GetLocalizedText("UI_Teleport", "PureSelectTitle"));
    for (SceneObject* part : {&tabGroup->Object(), &tabGroup_Type->Object(), &unlockedText->Object()})
        part->SetActive(false);
}

// The skills count what the filters let through; the other tabs what is unlocked.
void Script::UpdateProgressLine() {
    // The listing may still be that of another tab, whose numbers don't belong here, so the line
    // stays empty until they match.
    if (listing_.tab != currentTab_) return unlockedText->SetText("");
    const bool isLoot = currentTab_ == Tab::Loot;
    const std::string count =
        Format("{0}/{1}", isLoot ? std::ssize(listing_.entries) : listing_.unlocked, listing_.total);
    unlockedText->SetText(HandbookTexts::Word(isLoot ? "Loot_Count_Title" : "Unlocked_Title", {count}));
}

// Entries must belong to no other family than the chosen ones.
void Script::UpdateFamilyNotes() {
    const bool isEmpty = listing_.entries.empty();
    // The two notes exclude each other: this one needs an empty listing and a chosen family, the
    // other needs entries left and some hidden.
    emptyNote->SetActive(isEmpty && !filters->Filter().FilterTags.empty());
    LocalizationKit::SetLocalization(familiesNote.Get(), "UI_Handbook", "MoreInFamilies",
                                     {listing_.hiddenForOtherTags});
    familiesNote->Object().SetActive(!isEmpty && listing_.hiddenForOtherTags > 0);
}

// ---- the focus

const std::vector<Ref<CanvasGridUnit>>& Script::PlacedUnits() const {
    return sheet->PlacedUnits();
}

bool Script::HasPlacedUnit(std::string_view id) const {
    return sheet->FindPlaced(id) != nullptr;
}

CanvasGridUnit* Script::HighlightObj() const {
    return highlightObj_.Get();
}

void Script::ClearHighlight() {
    // highlightObj_ is emptied first, so that the mask is applied to a unit that no longer has the
    // highlight. A unit that is gone is skipped.
    if (const Ref<CanvasGridUnit> before = std::exchange(highlightObj_, nullptr))
        before->GetMouseHandler().ApplyCurrentMask();
}

// Moves only the highlight; SetHighlight also fills the page. The focused entry is in the grid
// now, so the flag for a page beyond it falls.
void Script::MoveHighlight(CanvasGridUnit& unit) {
    ClearHighlight();
    highlightObj_ = unit;
    isPageBeyondGrid_ = false;
    unit.GetMouseHandler().ApplyCurrentMask();
}

void Script::SetHighlight(CanvasGridUnit& unit) {
    MoveHighlight(unit);
    ShowInfo(unit.UnitData());
}

void Script::UpdateFocus(std::string id, bool showTooltip, bool scrollToItem) {
    CanvasGridUnit* unit = sheet->FindPlaced(id);
    // An ID that isn't placed, or is locked, changes nothing.
    if (!unit || unit->UnitData().IsLocked) return;
    if (showTooltip && !selection_)
        unit->GetMouseHandler().OnTilePointerClick(nullptr);
    else
        SetHighlight(*unit);
    if (scrollToItem) sheet->ScrollTo(*unit);
}

void Script::TurnToItem(std::string id, bool showTooltip) {
    if (HasPlacedUnit(id)) return UpdateFocus(std::move(id), showTooltip, true);
    // The item isn't in the grid, so the page is filled without a unit and nothing is highlighted.
    // On a tab other than the items, the page is cleared instead. The flag lets TryKeepPage keep
    // this page until a unit is highlighted, the tab changes or the page is forgotten.
    lastFocusedItemID_ = std::move(id);
    TryRestoreOrClearRightPanel();
    isPageBeyondGrid_ = true;
}

void Script::ShowInfo(const CanvasGridUnitData& entry) {
    if (currentTab_ == Tab::Item) lastFocusedItemID_ = entry.ID;
    rightPageContent->Show(entry, *catalog_);
}

bool Script::HoldsPage() const {
    // True when a unit is highlighted, or when the page shows an entry that the grid lacks.
    const std::string& id = rightPageContent->ShownID();
    return highlightObj_ || (!id.empty() && !HasPlacedUnit(id));
}

void Script::ForgetPage() {
    rightPageContent->Clear();
    isPageBeyondGrid_ = false;
}

bool Script::TryKeepPage() {
    // Looks the shown entry up by its ID, as a refresh may have given it another unit. Without an
    // unlocked unit the page is kept only while isPageBeyondGrid_ is set.
    CanvasGridUnit* unit = sheet->FindPlaced(rightPageContent->ShownID());
    if (!unit || unit->UnitData().IsLocked) return isPageBeyondGrid_;
    MoveHighlight(*unit);
    return true;
}

bool Script::TryFocusFirstPlacedItem() {
    for (const Ref<CanvasGridUnit>& unit : PlacedUnits()) {
        if (unit->UnitData().IsLocked) continue;
        SetHighlight(*unit);
        return true;
    }
    return false;
}

void Script::FocusFirstItem() {
    focusAfterRefresh_ = false;
    RefreshLoadoutHighlights();
    tabTextTransition_.RestoreForLayout();
    // Tries the page that is there, then the first unlocked unit, then, on the item tab, the last
    // focused item; failing all, the page is cleared. The transition is restored before this and
    // played after it.
    if (!TryKeepPage() && !TryFocusFirstPlacedItem()) TryRestoreOrClearRightPanel();
    tabTextTransition_.Play(tabTextAppearDuration);
}

void Script::TryRestoreOrClearRightPanel() {
    ClearHighlight();
    const auto item = currentTab_ == Tab::Item ? HandbookItem::Find(lastFocusedItemID_) : std::nullopt;
    item ? rightPageContent->RestoreItemInfo(*item, *catalog_) : rightPageContent->Clear();
}

// ---- the pick list

void Script::BeginLoadoutSelection(Selection selection) {
    // Ends an earlier selection first, which also cancels a refresh made for the view before.
    EndLoadoutSelection();
    selection_ = std::move(selection);
    filters->ResetSelectionChoices();
}

void Script::EndLoadoutSelection() {
    CancelActiveRefresh();
    // Reset before the highlight is cleared, so that the unit's mask is applied with no selection
    // left.
    selection_.reset();
    ClearHighlight();
    cacheDirty_ = true;
}

void Script::ToggleLoadoutItem(std::string id) {
    if (!selection_ || !selection_->candidates.contains(id)) return;
    const bool wasSelected = IsLoadoutSelected(id);
    // A copy: the other window may end the selection from inside it.
    const auto toggle = selection_->toggle;
    toggle(id);
    // The sound plays only if the toggle changed something, and tells the new state.
    if (IsLoadoutSelected(id) != wasSelected) Audio::AudioManager::Instance().PlayCheckBoxSFX(!wasSelected);
    RefreshLoadoutHighlights();
}

void Script::RefreshLoadoutHighlights() {
    for (const Ref<CanvasGridUnit>& unit : PlacedUnits()) unit->GetMouseHandler().ApplyCurrentMask();
}

}  // namespace game
