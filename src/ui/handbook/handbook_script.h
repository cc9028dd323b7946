#pragma once

#include "core/scene/singleton.h"
#include "ui/handbook/handbook_records.h"
#include "ui/handbook/handbook_tab_text_transition.h"

namespace engine {
class CameraBrain;
class Label;
}  // namespace engine

namespace game {

class CanvasGridUnit;
class HandBookPanel;
class HandbookFilterPanel;
class HandbookInfoPage;
class HandbookLockTip;
class HandbookSheet;
class MenuTabGroup;

// The content of the handbook's window: which tab is shown, when its grid is made anew, and which entry is in
// focus. It is active while the window shows; its grid is prepared while it doesn't.
class HandbookScript : public Singleton<HandbookScript> {
public:
    using HandbookTabType = game::HandbookTabType;

    // Whether it is shown now, in a run.
    static Event<bool> OnArchiveStateChanged;

    // Carries the refreshes, since it is always active.
    Ref<HandBookPanel> window;
    Ref<HandbookSheet> sheet;
    // "Available" and "all"; the five tabs, the last three with a child "UnlockNotice".
    Ref<MenuTabGroup> tabGroup, tabGroup_Type;
    Ref<Label> leftTitleText, titleInfoText, unlockedText;
    Ref<HandbookFilterPanel> filters;
    Ref<HandbookInfoPage> rightPageContent;
    Ref<HandbookLockTip> lockTip;
    // Shown in place of entries when the chosen families have none of their own.
    Ref<SceneObject> emptyNote;
    // Says below the entries how many more belong to a chosen family and to others too.
    Ref<Label> familiesNote;
    // A frame's work on the grid ends at whichever comes first.
    std::int32_t refreshUnitsPerFrame = 64;
    float refreshWorkBudgetMilliseconds = 2;
    // Writes what each refresh has cost to the log.
    bool logsRefreshPerformance;
    float unitAppearStartScale = 0.72f, unitAppearDuration = 0.18f, tabTextAppearDuration = 0.22f;

    HandbookScript();

    // ---- tabs (handbook_script.cpp)
    // Enemies, traits and obstacles come once the book spirit has introduced itself in the camp.
    static bool IsBookSpiritFeatureUnlocked();
    void ChangeTab(HandbookTabType tab);
    // For the buttons of the two strips.
    void ChangeTabItem() { ChangeTab(HandbookTabType::Item); }
    void ChangeTabLoot() { ChangeTab(HandbookTabType::Loot); }
    void ChangeTabEnemy() { ChangeTab(HandbookTabType::Enemy); }
    void ChangeTabEnemyTag() { ChangeTab(HandbookTabType::EnemyTag); }
    void ChangeTabObstacle() { ChangeTab(HandbookTabType::Obstacle); }
    void ShowAvailableItems() { ShowOnlyAvailable(true); }
    void ShowAllItems() { ShowOnlyAvailable(false); }

    // ---- entries
    const std::vector<Ref<CanvasGridUnit>>& PlacedUnits() const;
    bool HasPlacedUnit(std::string_view id) const;
    // The unit in focus.
    CanvasGridUnit* HighlightObj() const;
    void SetHighlight(CanvasGridUnit& unit);
    // With `showTooltip`, as if the unit had been tapped.
    void UpdateFocus(std::string id, bool showTooltip, bool scrollToItem);
    // As `UpdateFocus` where the item is on the grid. What the filters hide is shown on the right page alone.
    void TurnToItem(std::string id, bool showTooltip);
    void ShowInfo(const CanvasGridUnitData& entry);
    // Whether the right page shows what the player has chosen, and so doesn't follow the pointer.
    bool HoldsPage() const;

    // ---- as another window's pick list; that window keeps the picks
    struct Selection {
        HandbookCatalog::Ids candidates;
        std::function<bool(const std::string&)> isSelected;
        std::function<void(const std::string&)> toggle;
    };
    // Both while it is inactive.
    void BeginLoadoutSelection(Selection selection);
    void EndLoadoutSelection();
    bool IsSelectionMode() const { return selection_.has_value(); }
    bool IsLoadoutSelected(const std::string& id) const { return selection_ && selection_->isSelected(id); }
    void ToggleLoadoutItem(std::string id);
    void RefreshLoadoutHighlights();

    // ---- the layout, which is kept until something makes it stale (handbook_script_refresh.cpp)
    // Lays out what the window will open with.
    void PrewarmCache();
    // For when what is unlocked has changed. Unless at once, the refresh comes a little later.
    void InvalidateCache(bool refreshImmediately);
    bool IsRefreshing() const { return refreshRoutine_.IsRunning(); }
    // Of the last refresh that came to its end.
    const HandbookRefreshPerformanceSample& LastRefreshPerformance() const { return lastRefreshPerformance_; }

    void OnEnable() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    bool IsPanelOpen() const;
    void ApplyDefaultOpenViewState();
    void ShowOnlyAvailable(bool isOnly);
    void RefreshBookSpiritFeatureState();
    void ShowPage();
    void SetItemTabUIState(bool isItemTab);
    void SetDiscoveryTabUIState();
    void ApplySelectionPresentation();
    void UpdateProgressLine();
    void UpdateFamilyNotes();
    void OnCampIntroductionCompleted(const std::string& npcId);
    void TurnPage();
    void PrepareTabTextTransition();
    void OnLocaleChanged();

    // Unless the page that is being read can stay.
    void FocusFirstItem();
    bool TryKeepPage();
    void ForgetPage();
    bool TryFocusFirstPlacedItem();
    void TryRestoreOrClearRightPanel();
    void ClearHighlight();
    void MoveHighlight(CanvasGridUnit& unit);

    void RefreshUnlockedItems();
    HandbookCatalog::Listing LoadCurrentTab() const;
    bool IsLayoutStale();
    // False when the layout is as it should be.
    bool RefreshCacheIfNeeded();
    void RequestAsyncRefresh(bool focusAfterRefresh);
    void CancelActiveRefresh();
    Routine RefreshAllRoutine(bool useTopologyTransition);
    Routine WaitForRecords(HandbookRefresh& refresh);
    HandbookRefreshPerformanceSample BeginRefreshPerformance() const;
    void CompleteRefreshPerformance(HandbookRefreshPerformanceSample& sample);
    void AnimateUnitAppearance(CanvasGridUnit& unit) const;
    void TryFocusFirstItemDuringRefresh(CanvasGridUnit& unit);
    bool ShouldDeferItemPoolRelease(std::size_t targetUnitCount) const;
    void FinishRefresh();
    Routine ScheduleDeferredPoolReleases();

    // The tab that is chosen, and the one whose layout the grid has.
    HandbookTabType currentTab_ = HandbookTabType::Item, renderedTab_ = HandbookTabType::Item;
    bool showOnlyAvailable_ = false, isInRun_ = false;
    std::optional<Selection> selection_;
    HandbookRecords records_;
    std::optional<HandbookCatalog> catalog_;
    // What the grid shows, or is being filled with.
    HandbookCatalog::Listing listing_;
    bool cacheDirty_ = true, focusAfterRefresh_ = false, refreshRequestedAfterCurrent_ = false;
    RoutineHandle refreshRoutine_, deferredPoolReleaseRoutine_;
    HandbookRefreshPerformanceSample lastRefreshPerformance_;

    Ref<CanvasGridUnit> highlightObj_;
    // The right page keeps it when the filters leave nothing on the grid.
    std::string lastFocusedItemID_;
    // A recipe led to an item that the grid didn't list.
    bool isPageBeyondGrid_ = false;
    HandbookTabTextTransition tabTextTransition_;
    Ref<CameraBrain> brain_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
