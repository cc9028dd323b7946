// When and how the handbook's grid is made anew. One refresh runs at a time: a new request stops the one
// before, wherever it waits.

#include "ui/handbook/handbook_script.h"

#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/handbook/handbook_filter_panel.h"
#include "ui/handbook/handbook_info_page.h"
#include "ui/handbook/handbook_sheet.h"

namespace game {
namespace {

using Script = HandbookScript;
using Sample = HandbookRefreshPerformanceSample;
using Tab = HandbookTabType;

// A long list of items appears as quickly as this many do.
constexpr float ItemAppearDurationReferenceCount = 25;
constexpr double kRetrySeconds = 0.5;

// Tells how long each phase took, from the end of the one before.
class PhaseTimer {
public:
    double Lap() { return GetElapsedMilliseconds(std::exchange(start_, GetTimestamp())); }

private:
    double start_ = GetTimestamp();
};

}  // namespace

// ---- requests

void Script::PrewarmCache() {
    if (!IsPanelOpen()) ApplyDefaultOpenViewState();
    if (!RefreshCacheIfNeeded() && IsPanelOpen()) FocusFirstItem();
}

void Script::InvalidateCache(bool refreshImmediately) {
    cacheDirty_ = true;
    // Its recipes show what was locked.
    ForgetPage();
    if (refreshImmediately) {
        if (!IsPanelOpen()) ApplyDefaultOpenViewState();
        RequestAsyncRefresh(IsPanelOpen());
    } else if (IsRefreshing()) {
        refreshRequestedAfterCurrent_ = true;
    } else if (window) {
        window->RequestCachePrewarm();
    }
}

// Purchases, bonds, bushes and more decide what is listed and locked, and none of them tells. So the list is
// drawn up again, which costs little beside the laying out.
bool Script::IsLayoutStale() {
    if (cacheDirty_ && !IsRefreshing()) return true;
    if (IsRefreshing() && listing_.tab != currentTab_) return true;
    RefreshUnlockedItems();
    if (LoadCurrentTab() == listing_) return cacheDirty_;
    CancelActiveRefresh();
    return true;
}

bool Script::RefreshCacheIfNeeded() {
    if (!cacheDirty_) return false;
    if (IsRefreshing())
        focusAfterRefresh_ = focusAfterRefresh_ || IsPanelOpen();
    else
        RequestAsyncRefresh(IsPanelOpen());
    return true;
}

void Script::RequestAsyncRefresh(bool focusAfterRefresh) {
    if (!sheet->gridCellTemplate || !sheet->unitTemplate)
        return GameLog::LogWarning("请设置 gridPrefab 与 unitPrefab。");
    deferredPoolReleaseRoutine_.Stop();
    sheet->FlushDeferredPoolReleases();
    // The enemies' page is the one without tiles.
    const bool useTopologyTransition =
        IsPanelOpen() && (sheet->IsGridTopologyTransitionInProgress() ||
                          (renderedTab_ == Tab::Enemy) != (currentTab_ == Tab::Enemy));
    CancelActiveRefresh();
    cacheDirty_ = true;
    focusAfterRefresh_ = focusAfterRefresh;
    Component& host = window ? static_cast<Component&>(*window) : *this;
    refreshRoutine_ = host.StartRoutine(RefreshAllRoutine(useTopologyTransition));
}

void Script::CancelActiveRefresh() {
    std::exchange(refreshRoutine_, {}).Stop();
    refreshRequestedAfterCurrent_ = false;
    sheet->CancelGridTransition();
}

// ---- the refresh

void Script::RefreshUnlockedItems() {
    catalog_.emplace(records_, showOnlyAvailable_,
                     selection_ ? std::optional(selection_->candidates) : std::nullopt);
}

HandbookCatalog::Listing Script::LoadCurrentTab() const {
    return catalog_->List(currentTab_, filters->Filter());
}

Routine Script::WaitForRecords(HandbookRefresh& refresh) {
    if (records_.HasResourceCacheForTab(currentTab_)) co_return;
    PhaseTimer timer;
    co_await records_.EnsureResourceCachesAsync(refresh.sample);
    refresh.sample.EnsureResourceCachesMilliseconds = timer.Lap();
    while (!records_.HasResourceCacheForTab(currentTab_) && IsPanelOpen()) {
        co_await RealDelay(kRetrySeconds);
        records_.TryLoadResourceCacheForTab(currentTab_);
    }
    refresh.sample.WaitResourceMilliseconds = timer.Lap();
    refresh.budget.BeginFrame();
}

Routine Script::RefreshAllRoutine(bool useTopologyTransition) {
    HandbookRefresh refresh{{refreshUnitsPerFrame, refreshWorkBudgetMilliseconds}, BeginRefreshPerformance()};
    Sample& sample = refresh.sample;
    PhaseTimer timer;
    listing_.tab.reset();
    co_await sheet->BuildTilesAsync(refresh);
    sample.BuildTilesMilliseconds = timer.Lap();
    co_await WaitForRecords(refresh);
    // It stays stale, and the next opening tries again.
    if (!records_.HasResourceCacheForTab(currentTab_)) co_return tabTextTransition_.Reset();
    timer.Lap();
    if (useTopologyTransition) {
        co_await sheet->FadeGridAsync(0);
        refresh.budget.BeginFrame();
    }
    sample.FadeOutMilliseconds = timer.Lap();

    RefreshUnlockedItems();
    sample.RefreshUnlockedMilliseconds = timer.Lap();
    listing_ = LoadCurrentTab();
    UpdateProgressLine();
    UpdateFamilyNotes();
    sample.LoadDataMilliseconds = timer.Lap();

    ClearHighlight();
    HandbookSheet::Clearing clearing{.immediateTopologyChange = useTopologyTransition,
                                     .suppressTileBackgrounds = currentTab_ == Tab::Enemy};
    if (ShouldDeferItemPoolRelease(listing_.entries.size()))
        clearing.immediatelyReusableUnitCount = listing_.entries.size();
    co_await sheet->ResetLayoutAsync(refresh, clearing);
    // The player may have clicked a unit that was still to go.
    ClearHighlight();
    renderedTab_ = currentTab_;
    sample.ResetLayoutMilliseconds = timer.Lap();
    if (useTopologyTransition) sheet->BeginGridFadeIn();
    sheet->RestoreMobileTileLayout();

    // The page that is being read waits for its own entry.
    const bool isPageListed =
        std::ranges::count(listing_.entries, rightPageContent->ShownID(), &CanvasGridUnitData::ID) > 0;
    const HandbookSheet::OnPlaced onPlaced = [this, isPageListed](CanvasGridUnit& unit) {
        AnimateUnitAppearance(unit);
        if (!isPageListed || unit.UnitData().ID == rightPageContent->ShownID())
            TryFocusFirstItemDuringRefresh(unit);
    };
    co_await sheet->PlaceAsync(refresh, currentTab_, listing_.entries, onPlaced);
    sample.PlacementMilliseconds = timer.Lap();
    sheet->RefreshGridContentHeight(true);
    sample.FinalizeLayoutMilliseconds = timer.Lap();
    CompleteRefreshPerformance(sample);
    FinishRefresh();
}

// A list of items that only gets shorter leaves the grid within one frame.
bool Script::ShouldDeferItemPoolRelease(std::size_t targetUnitCount) const {
    return renderedTab_ == Tab::Item && currentTab_ == Tab::Item && targetUnitCount < PlacedUnits().size();
}

void Script::AnimateUnitAppearance(CanvasGridUnit& unit) const {
    if (!IsPanelOpen()) return;
    const float count = currentTab_ == Tab::Item ? static_cast<float>(listing_.entries.size()) : 0;
    unit.PlayAppearAnimation(unitAppearStartScale, unitAppearDuration * ItemAppearDurationReferenceCount /
                                                       std::max(count, ItemAppearDurationReferenceCount));
}

void Script::TryFocusFirstItemDuringRefresh(CanvasGridUnit& unit) {
    if (!focusAfterRefresh_ || !IsPanelOpen() || unit.UnitData().IsLocked) return;
    // The window may have opened halfway through, so this one needn't be the first.
    FocusFirstItem();
}

void Script::FinishRefresh() {
    cacheDirty_ = false;
    refreshRoutine_ = {};
    if (sheet->HasDeferredPoolReleases() && window)
        deferredPoolReleaseRoutine_ = window->StartRoutine(ScheduleDeferredPoolReleases());
    if (refreshRequestedAfterCurrent_)
        RequestAsyncRefresh(focusAfterRefresh_ || IsPanelOpen());
    else if (focusAfterRefresh_ && IsPanelOpen())
        FocusFirstItem();
}

Routine Script::ScheduleDeferredPoolReleases() {
    co_await NextFrame();
    sheet->FlushDeferredPoolReleases();
}

// ---- what it has cost

Sample Script::BeginRefreshPerformance() const {
    Sample sample;
    sample.Tab = currentTab_;
    sample.ShowOnlyAvailable = showOnlyAvailable_;
    sample.StartTimestamp = GetTimestamp();
    sample.StartFrame = Clock().Frame();
    sample.PoolCountsAtStart = sheet->PoolCounts();
    return sample;
}

void Script::CompleteRefreshPerformance(Sample& sample) {
    const auto count = [](const auto& all) { return static_cast<std::int32_t>(all.size()); };
    sample.TowerDataCount = count(records_.cachedTowerData);
    sample.GeneDataCount = count(records_.cachedGeneData);
    sample.SourceDataCount = listing_.recordCount;
    sample.ValidDataCount = listing_.total;
    sample.CandidateUnitCount = count(listing_.entries);
    sample.PlacedUnitCount = count(PlacedUnits());
    sample.TokenSnapshotCount = showOnlyAvailable_;
    sample.TokenSnapshotMilliseconds = catalog_->SnapshotMilliseconds();
    lastRefreshPerformance_ = sample;
    if (logsRefreshPerformance)
        GameLog::LogInfo(sample.Describe(Clock().Frame(), sheet->PoolCounts(), sheet->IdleUnitCount()));
}

}  // namespace game
