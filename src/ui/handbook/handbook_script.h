#pragma once

#include "core/scene/singleton.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "ui/handbook/handbook_catalog.h"

namespace engine {
class Label;
class ScrollView;
}  // namespace engine

namespace game {

class CanvasGridUnit;
class HandbookEntryView;
class HandbookFilterPanel;
class HandbookInfoPage;
class MenuTabGroup;

// The content of the handbook's window: tabs, the grid of entries, and which of them is in focus. It is
// active while the window shows.
class HandbookScript : public Singleton<HandbookScript> {
public:
    // Whether it is shown now, in a run.
    static Event<bool> OnArchiveStateChanged;

    std::int32_t columns = 12;
    float cellSize = 72;
    Ref<ScrollView> gridScrollRect;
    Ref<CanvasGridUnit> unitTemplate;
    // "Available" and "all"; the five tabs, the last three with a child "UnlockNotice".
    Ref<MenuTabGroup> tabGroup, tabGroup_Type;
    Ref<Label> leftTitleText, unlockedText;
    Ref<HandbookFilterPanel> filters;
    Ref<HandbookInfoPage> rightPage;
    Ref<SceneObject> lockTip;
    // A frame's work on the grid ends at whichever comes first.
    std::int32_t refreshUnitsPerFrame = 64;
    float refreshWorkBudgetMilliseconds = 2;
    float unitAppearStartScale = 0.72f, unitAppearDuration = 0.18f, tabTextAppearDuration = 0.22f;

    // ---- tabs
    HandbookTabType CurrentTab() const { return currentTab_; }
    // Enemies, traits and obstacles come once the book spirit has introduced itself in the camp.
    static bool IsBookSpiritFeatureUnlocked();
    void ChangeTab(HandbookTabType tab);
    void ShowAvailableItems() { ShowOnlyAvailable(true); }
    void ShowAllItems() { ShowOnlyAvailable(false); }
    // For when what is unlocked changes while it shows.
    void InvalidateCache();
    bool IsRefreshing() const { return refresh_.IsRunning(); }

    // ---- entries
    std::span<const Ref<CanvasGridUnit>> PlacedUnits() const { return {units_.data(), placedCount_}; }
    bool HasPlacedUnit(std::string_view id) const { return FindPlaced(id) != nullptr; }
    CanvasGridUnit* HighlightObj() const;
    void UpdateFocus(std::string_view id, bool scrollToItem);
    void ShowInfo(const CanvasGridUnitData* entry);
    void ShowLockTip(const HandbookEntryView& entry);
    void CloseLockTip();

    // ---- as another window's pick list; that window keeps the picks
    struct Selection {
        HandbookCatalog::Ids candidates;
        std::function<bool(const std::string&)> isSelected;
        std::function<void(const std::string&)> toggle;
    };
    // Both while it is inactive.
    void BeginLoadoutSelection(Selection selection);
    void EndLoadoutSelection() { selection_.reset(); }
    bool IsSelectionMode() const { return selection_.has_value(); }
    bool IsLoadoutSelected(const std::string& id) const { return selection_ && selection_->isSelected(id); }
    void ToggleLoadoutItem(std::string id);
    void RefreshLoadoutHighlights();

    void OnEnable() override;
    void OnDisable() override;

private:
    void ShowOnlyAvailable(bool isOnly);
    void RefreshBookSpiritFeatureState();
    void ShowPage();
    void ShowTitles();
    void RequestAsyncRefresh();
    Routine RefreshAllRoutine();
    HandbookPacker MakePacker() const;
    CanvasGridUnit& GetUnitFromPool();
    CanvasGridUnit* FindPlaced(std::string_view id) const;
    void FocusFirstItem();
    void ScrollTo(const CanvasGridUnit& unit);

    HandbookTabType currentTab_ = HandbookTabType::Item;
    bool showOnlyAvailable_ = false, isInRun_ = false;
    std::optional<Selection> selection_;
    std::optional<HandbookCatalog> catalog_;
    // What the grid shows once `isLaidOut_`.
    HandbookCatalog::Listing listing_;
    bool isLaidOut_ = false;
    // The first `placedCount_` lie on the grid; the others wait for their next use.
    std::vector<Ref<CanvasGridUnit>> units_;
    std::size_t placedCount_ = 0;
    Ref<CanvasGridUnit> highlightObj_;
    RoutineHandle refresh_;
    Tween gridScrollTween_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
