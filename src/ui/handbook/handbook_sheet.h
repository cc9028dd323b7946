#pragma once

#include "core/pools/item_pool.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "ui/handbook/handbook_refresh.h"

namespace game {

class CanvasGridTile;
class CanvasGridUnit;
class NoDragScrollRect;

// The handbook's scrolled grid: its tiles, the units on them and their pool. It sits on the scroll view's
// content. Its routines are steps of a refresh; they also run while the window is closed, and any of them may
// be stopped at any wait.
class HandbookSheet : public Component {
public:
    // Columns and rows. What finds no room isn't shown, so there are plenty.
    Vector2Int mapSize{12, 20};
    // Its size is that of a cell.
    Ref<CanvasGridTile> gridCellTemplate;
    Ref<CanvasGridUnit> unitTemplate;
    Ref<NoDragScrollRect> gridScrollRect;
    HandbookPackingRules packing;
    // For fingers: items, skills and obstacles get a card each, in rows that are two of these cells wide.
    bool useMobileCompactLayout;
    Vector2 mobileCellSize{100, 100}, tileSpacing{8, 8};
    std::int32_t poolDefaultCapacity = 50, poolMaxSize = 320;
    std::int32_t refreshTilesPerFrame = 50;
    float gridTopologyFadeDuration = 0.12f;

    HandbookSheet();

    Vector2 GridSize() const;
    // In the order of their placing.
    const std::vector<Ref<CanvasGridUnit>>& PlacedUnits() const { return placedUnits_; }
    CanvasGridUnit* FindPlaced(std::string_view id) const;

    // ---- the steps of a refresh
    Routine BuildTilesAsync(HandbookRefresh& refresh);
    struct Clearing {
        // The grid can't be seen, and all is done in one frame.
        bool immediateTopologyChange = false;
        // When set, so many units go back to the pool at once, and the rest after the refresh.
        std::optional<std::size_t> immediatelyReusableUnitCount;
        bool suppressTileBackgrounds = false;
    };
    Routine ResetLayoutAsync(HandbookRefresh& refresh, Clearing clearing);
    void RestoreMobileTileLayout();
    using Entries = std::vector<CanvasGridUnitData>;
    using OnPlaced = std::function<void(CanvasGridUnit&)>;
    // In the layout that suits the tab.
    Routine PlaceAsync(HandbookRefresh& refresh, HandbookTabType tab, const Entries& entries,
                       OnPlaced onPlaced);
    void RefreshGridContentHeight(bool forceScrollbarSync);

    // ---- between layouts of different kinds the grid fades, in real time
    Routine FadeGridAsync(float targetAlpha);
    void BeginGridFadeIn();
    void CancelGridTransition();
    bool IsGridTopologyTransitionInProgress() const { return gridTopologyTransitionInProgress_; }

    // ---- scrolling
    void ResetGridScrollPositionImmediately();
    void ScrollTo(const CanvasGridUnit& unit);

    // ---- the pool
    bool HasDeferredPoolReleases() const { return !deferredPoolReleaseUnits_.empty(); }
    void FlushDeferredPoolReleases();
    const UnitPoolCounts& PoolCounts() const { return poolCounts_; }
    std::size_t IdleUnitCount() const { return unitPool_ ? unitPool_->CountKept() : 0; }

    // As large as it is preferred, and as leaves a margin on the card.
    static float GetMobileCardCellEdge(const HandbookShape& offsets, Vector2 cardSize, float preferred);

    void OnDestroy() override;

private:
    CanvasGridTile* TileAt(Vector2Int cell) const;
    void GiveTileGeometry(CanvasGridTile& tile) const;
    Routine SetAllTileBackgroundsSuppressedAsync(HandbookRefresh& refresh, bool isSuppressed,
                                                 bool isImmediate);
    Routine PlacePackedAsync(HandbookRefresh& refresh, HandbookPacker::Layout layout, const Entries& entries,
                             OnPlaced onPlaced);
    Routine PlaceMobileCompactAsync(HandbookRefresh& refresh, const Entries& entries, OnPlaced onPlaced);
    Routine EndPlacementSlice(HandbookRefresh& refresh);
    // Null when the tiles refuse it.
    CanvasGridUnit* PlaceOnGrid(const CanvasGridUnitData& entry, Vector2Int origin);
    CanvasGridUnit* PlaceOnCard(const CanvasGridUnitData& entry, CanvasGridTile& card, float preferredEdge);
    CanvasGridUnit* Commit(CanvasGridUnit& unit, bool isPlaced);
    void InitPool();
    void PrepareUnitForPoolRelease(CanvasGridUnit& unit);
    CanvasGridUnit& GetUnitFromPool();
    void ReleaseUnitToPool(CanvasGridUnit& unit);
    void DeferUnitPoolRelease(CanvasGridUnit& unit);
    float GetItemCenterDistanceFromTop(const CanvasGridUnit& unit) const;

    // Row by row.
    std::vector<Ref<CanvasGridTile>> tiles_;
    std::vector<Ref<CanvasGridUnit>> placedUnits_, deferredPoolReleaseUnits_;
    std::optional<ItemPool<CanvasGridUnit>> unitPool_;
    UnitPoolCounts poolCounts_;
    float contentHeight_ = 0;
    bool mobileCompactLayoutActive_ = false;
    bool allTileBackgroundsSuppressed_ = false, tileBackgroundUpdateInProgress_ = false;
    bool gridTopologyTransitionInProgress_ = false;
    Tween gridTransitionTween_, gridScrollTween_;
};

}  // namespace game
