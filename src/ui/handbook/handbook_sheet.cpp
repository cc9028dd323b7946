/*
 * Builds a fixed grid of tiles, empties it and fills it with pooled units, either packed across
 * many tiles or, in the compact layout, one to a card. A refresh builds the tiles, may fade the
 * sheet out, resets the layout, restores tiles that served as cards, places the entries and
 * finally syncs the height. The long steps are routines that share the refresh's budget and go on
 * in the next frame when it is spent, so any of them may be stopped between frames. State that
 * must survive such a stop is therefore kept in members, and the next refresh picks it up from
 * there. Placement keeps the content height current, from which the scroll area and its scrollbar
 * follow.
 */
#include "ui/handbook/handbook_sheet.h"

#include "engine/content/instantiate.h"
#include "engine/platform/platform.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "field/entities/tower_stat_limits.h"
#include "ui/handbook/canvas_grid_tile.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/widgets/lists/scrolling.h"

#include <numeric>

namespace game {

using Sheet = HandbookSheet;
using Tab = HandbookTabType;
using Layout = HandbookPacker::Layout;

REGISTER_TYPE(HandbookPackingRules)
    .Field("weightFullRow", &HandbookPackingRules::weightFullRow)
    .Field("weightFullCol", &HandbookPackingRules::weightFullCol)
    .Field("weightDensity", &HandbookPackingRules::weightDensity)
    .Field("weightCompact", &HandbookPackingRules::weightCompact)
    .Field("weightAdjacency", &HandbookPackingRules::weightAdjacency)
    .Field("weightHolesPenalty", &HandbookPackingRules::weightHolesPenalty)
    .Field("beamWidth", &HandbookPackingRules::beamWidth)
    .Field("beamDepth", &HandbookPackingRules::beamDepth);
REGISTER_TYPE(HandbookSheet)
    .Field("mapSize", &Sheet::mapSize)
    .Field("gridCellTemplate", &Sheet::gridCellTemplate)
    .Field("unitTemplate", &Sheet::unitTemplate)
    .Field("gridScrollRect", &Sheet::gridScrollRect)
    .Field("packing", &Sheet::packing)
    .Field("useMobileCompactLayout", &Sheet::useMobileCompactLayout)
    .Field("mobileCellSize", &Sheet::mobileCellSize)
    .Field("tileSpacing", &Sheet::tileSpacing)
    .Field("poolDefaultCapacity", &Sheet::poolDefaultCapacity)
    .Field("poolMaxSize", &Sheet::poolMaxSize)
    .Field("refreshTilesPerFrame", &Sheet::refreshTilesPerFrame)
    .Field("gridTopologyFadeDuration", &Sheet::gridTopologyFadeDuration);

namespace {

constexpr double kScrollSeconds = 0.35;
// Of a card's width and height, a unit takes this much at most.
constexpr float kCardFill = 0.8f;

// Close packing keeps the tags outside the display order apart, by their value; rows don't.
std::int32_t GroupOf(const CanvasGridUnitData& entry, Layout layout) {
    // If five tags were listed and an unlisted one got index 5, a tag of value 12 would fall into
    // group 17 under close packing, behind the listed ones, and into group 5 in rows.
    const std::int32_t index = ItemTagDisplayOrder::GetIndex(entry.GetSortTag());
    const bool isUnlisted = index >= std::ssize(ItemTagDisplayOrder::Tags);
    return layout == Layout::TagGroups && isUnlisted ? index + static_cast<std::int32_t>(entry.GetSortTag())
                                                     : index;
}

// The budget has to begin anew after the wait. Otherwise the last frame's count and start time
// would still stand, and the next check would yield again at once.
Routine NextSlice(HandbookRefresh& refresh) {
    co_await NextFrame();
    refresh.budget.BeginFrame();
}

}  // namespace

Sheet::HandbookSheet() : useMobileCompactLayout(Platform::IsMobile()) {}

void Sheet::OnDestroy() {
    // Both tweens call back into this sheet, so neither may outlive it.
    gridTransitionTween_.Kill();
    gridScrollTween_.Kill();
}

Vector2 Sheet::GridSize() const {
    // The template is the one source of the cell size: tile places, unit metrics and the packed
    // height all derive from it.
    return gridCellTemplate->RT().Size();
}

CanvasGridUnit* Sheet::FindPlaced(std::string_view id) const {
    for (const Ref<CanvasGridUnit>& unit : placedUnits_)
        if (unit->UnitData().ID == id) return unit.Get();
    return nullptr;
}

// ---- tiles

CanvasGridTile* Sheet::TileAt(Vector2Int cell) const {
    // The column needs its own check, since the index alone would wrap: on a map 10 wide, cell
    // (10, 0) gives index 10, which is tile (0, 1). A row off the map shows in the index itself,
    // as negative or past the end. Tiles not yet built count as missing too.
    const std::int32_t index = cell.y * mapSize.x + cell.x;
    const bool exists = cell.x >= 0 && cell.x < mapSize.x && index >= 0 && index < std::ssize(tiles_);
    return exists ? tiles_[static_cast<std::size_t>(index)].Get() : nullptr;
}

void Sheet::GiveTileGeometry(CanvasGridTile& tile) const {
    // Rows count downwards while the rect's y grows upwards, hence the minus. With cells of 100 by
    // 100, cell (2, 3) lies at (200, -300) from the top left corner.
    const Vector2 place = tile.Coord().ToFloat() * GridSize();
    tile.RT().SetAll({0, 1}, {0, 1}, {0, 1}, {place.x, -place.y}, GridSize());
}

Routine Sheet::BuildTilesAsync(HandbookRefresh& refresh) {
    // Goes on from the tiles there are, so a build that was stopped resumes where it ended, and a
    // finished one costs nothing. On a map 10 wide, index 23 becomes cell (3, 2).
    for (std::int32_t created = 1; std::ssize(tiles_) < mapSize.x * mapSize.y; ++created) {
        const auto index = static_cast<std::int32_t>(tiles_.size());
        CanvasGridTile& tile = Instantiate(*gridCellTemplate, {.parent = &Object()});
        tile.SetCoord({index % mapSize.x, index / mapSize.x});
        GiveTileGeometry(tile);
        tiles_.emplace_back(tile);
        if (created % std::max(refreshTilesPerFrame, 1) == 0) co_await NextSlice(refresh);
    }
}

// An update that is cut short stays marked, and the next reset does it again.
Routine Sheet::SetAllTileBackgroundsSuppressedAsync(HandbookRefresh& refresh, bool isSuppressed,
                                                    bool isImmediate) {
    tileBackgroundUpdateInProgress_ = true;
    for (std::int32_t done = 1; const Ref<CanvasGridTile>& tile : tiles_) {
        tile->SetBackgroundSuppressed(isSuppressed);
        // When immediate, it never suspends, so all the tiles change within one frame.
        if (!isImmediate && done++ % std::max(refreshTilesPerFrame, 1) == 0) co_await NextSlice(refresh);
    }
    // The two members speak for all the tiles together, so they change only after the last one.
    tileBackgroundUpdateInProgress_ = false;
    allTileBackgroundsSuppressed_ = isSuppressed;
}

void Sheet::RestoreMobileTileLayout() {
    // Must run once the old units are gone and before new ones are placed, because packed units
    // need the tiles back at their cells. Without cards in use it does nothing.
    if (!std::exchange(mobileCompactLayoutActive_, false)) return;
    for (const Ref<CanvasGridTile>& tile : tiles_) {
        GiveTileGeometry(*tile);
        // Placing cards leaves this member alone, so it still holds what the last reset settled
        // on.
        tile->SetBackgroundSuppressed(allTileBackgroundsSuppressed_);
        tile->SetInteractionEnabled(true);
    }
}

// ---- the pool

void Sheet::InitPool() {
    // The pool is made when the first unit is needed. The callbacks keep `this`, and the counters
    // here only grow, so a refresh can be measured by their difference.
    ItemPool<CanvasGridUnit>::Callbacks callbacks;
    callbacks.create = [this]() -> CanvasGridUnit& {
        ++poolCounts_.created;
        return Instantiate(*unitTemplate, {.parent = &Object()});
    };
    callbacks.get = [this](CanvasGridUnit& unit) {
        ++poolCounts_.taken;
        unit.Object().SetActive(true);
    };
    callbacks.release = [this](CanvasGridUnit& unit) {
        ++poolCounts_.released;
        PrepareUnitForPoolRelease(unit);
    };
    callbacks.destroy = [this](CanvasGridUnit& unit) {
        ++poolCounts_.destroyed;
        World().Destroy(unit.Object());
    };
    unitPool_.emplace(std::move(callbacks), poolDefaultCapacity, poolMaxSize);
}

// One that lay on a card comes back under the sheet.
void Sheet::PrepareUnitForPoolRelease(CanvasGridUnit& unit) {
    unit.Object().SetActive(false);
    // Placing on the grid doesn't set a parent. A unit left on a card would next be laid out
    // relative to that card.
    if (unit.Object().Parent() != &Object()) unit.Object().SetParent(&Object(), false);
    unit.ResetUnit();
}

CanvasGridUnit& Sheet::GetUnitFromPool() {
    if (!unitPool_) InitPool();
    return unitPool_->Get();
}

void Sheet::ReleaseUnitToPool(CanvasGridUnit& unit) {
    // Needs no check for the pool, as a unit to release has come from `GetUnitFromPool`, which
    // makes it.
    unitPool_->Release(unit);
}

void Sheet::DeferUnitPoolRelease(CanvasGridUnit& unit) {
    // What the new layout depends on happens now: the tiles are freed and the unit is hidden. The
    // reset and the return to the pool wait for the flush.
    unit.RemoveFromTiles();
    unit.Object().SetActive(false);
    deferredPoolReleaseUnits_.emplace_back(unit);
}

void Sheet::FlushDeferredPoolReleases() {
    // A unit that was destroyed while it waited is skipped.
    for (; !deferredPoolReleaseUnits_.empty(); deferredPoolReleaseUnits_.pop_back())
        if (CanvasGridUnit* unit = deferredPoolReleaseUnits_.back().Get()) ReleaseUnitToPool(*unit);
}

// ---- emptying the grid

Routine Sheet::ResetLayoutAsync(HandbookRefresh& refresh, Clearing clearing) {
    RefreshBatchBudget& budget = refresh.budget;
    if (budget.ShouldYieldRefreshSlice()) co_await NextSlice(refresh);
    // Taken before the loop, which leaves the list empty.
    const bool releasedAny = !placedUnits_.empty();
    // In the other two cases the loop never suspends, and the grid is emptied within one frame.
    const bool isSliced = !clearing.immediateTopologyChange && !clearing.immediatelyReusableUnitCount;
    // Without a count, every unit goes straight back to the pool. With 100 units placed and 30
    // wanted, the first 30 taken off are released for the coming placement and the other 70 are
    // deferred.
    std::size_t reusable = clearing.immediatelyReusableUnitCount.value_or(placedUnits_.size());
    std::int32_t releasedInSlice = 0;
    while (!placedUnits_.empty()) {
        CanvasGridUnit& unit = *placedUnits_.back();
        placedUnits_.pop_back();
        ++releasedInSlice;
        if (reusable > 0) {
            --reusable;
            ReleaseUnitToPool(unit);
        } else {
            ++refresh.sample.DeferredPoolReleaseUnitCount;
            DeferUnitPoolRelease(unit);
        }
        if (!isSliced) continue;
        ++budget.ProcessedThisFrame;
        if (!budget.ShouldYieldRefreshSlice()) continue;
        // The count restarts with each slice, so the record after the loop covers just the units
        // since the last wait.
        refresh.sample.RecordReleaseSlice(budget.StartedAt, std::exchange(releasedInSlice, 0));
        co_await NextSlice(refresh);
    }
    refresh.sample.RecordReleaseSlice(budget.StartedAt, releasedInSlice);
    // The rect keeps its old height until `RefreshGridContentHeight` is next called.
    contentHeight_ = 0;

    // A unit that leaves its tiles shows them again.
    const bool suppress = clearing.suppressTileBackgrounds;
    // The walk over all tiles is skipped unless the state differs, released units have uncovered
    // tiles that should stay hidden, or an earlier walk was cut short and left them mixed.
    if (suppress != allTileBackgroundsSuppressed_ || (suppress && releasedAny) ||
        tileBackgroundUpdateInProgress_)
        co_await SetAllTileBackgroundsSuppressedAsync(refresh, suppress, clearing.immediateTopologyChange);
}

// ---- filling it

Routine Sheet::PlaceAsync(HandbookRefresh& refresh, Tab tab, const Entries& entries, OnPlaced onPlaced) {
    // Loot has no groups for close packing but still goes on cards in the compact layout. Enemies
    // and traits are laid in shelves in either case.
    const bool hasGroups = tab == Tab::Item || tab == Tab::Obstacle;
    const Layout layout = hasGroups ? Layout::TagGroups : Layout::Shelves;
    if (refresh.budget.ShouldYieldRefreshSlice()) co_await NextSlice(refresh);
    if (useMobileCompactLayout && (hasGroups || tab == Tab::Loot))
        co_await PlaceMobileCompactAsync(refresh, entries, std::move(onPlaced));
    else
        co_await PlacePackedAsync(refresh, layout, entries, std::move(onPlaced));
    // Records the last slice, which no wait has closed.
    refresh.sample.RecordPlacementSlice(refresh.budget.StartedAt, refresh.budget.ProcessedThisFrame);
}

Routine Sheet::EndPlacementSlice(HandbookRefresh& refresh) {
    // Every tile follows the height. In a closed window it is enough to have the last one.
    if (Object().IsActive()) RefreshGridContentHeight(false);
    // Has to come before the wait, which restarts the budget and with it these two numbers.
    refresh.sample.RecordPlacementSlice(refresh.budget.StartedAt, refresh.budget.ProcessedThisFrame);
    co_await NextSlice(refresh);
}

Routine Sheet::PlacePackedAsync(HandbookRefresh& refresh, Layout layout, const Entries& entries,
                                OnPlaced onPlaced) {
    // Pieces keep the order of the entries, since a placement names its piece by index.
    std::vector<HandbookPacker::Piece> pieces;
    for (const CanvasGridUnitData& entry : entries) pieces.push_back({entry.Shape, GroupOf(entry, layout)});
    HandbookPacker packer(std::move(pieces), mapSize, layout, packing);
    RefreshBatchBudget& budget = refresh.budget;
    for (;;) {
        // The search can't be divided, so it isn't begun at the end of a frame's budget.
        const bool searches = packer.IsAboutToSearch();
        // A frame that has done nothing yet searches in any case, as another wait would gain it
        // nothing.
        if (searches && budget.ProcessedThisFrame > 0 && budget.ShouldYieldRefreshSlice(packing.beamDepth))
            co_await EndPlacementSlice(refresh);
        const double start = searches ? GetTimestamp() : 0;
        const std::optional<HandbookPacker::Placement> placement = packer.Next();
        if (!placement) co_return;
        const CanvasGridUnitData& entry = entries[placement->piece];
        if (searches) refresh.sample.RecordBeamSearch(start, entry.GetSortTag());
        // Set before any wait, so the slice's end already sees the new height. Seven used rows of
        // 100 give 700.
        contentHeight_ = GridSize().y * static_cast<float>(packer.UsedRows());
        if (CanvasGridUnit* unit = PlaceOnGrid(entry, placement->origin)) onPlaced(*unit);
        // An entry that couldn't be placed counts too, since its work was done.
        ++budget.ProcessedThisFrame;
        if (budget.ShouldYieldRefreshSlice()) co_await EndPlacementSlice(refresh);
    }
}

CanvasGridUnit* Sheet::PlaceOnGrid(const CanvasGridUnitData& entry, Vector2Int origin) {
    CanvasGridUnit& unit = GetUnitFromPool();
    unit.SetUnitData(entry);
    unit.SetCellMetrics(GridSize());
    unit.SetShape(entry.Shape);
    return Commit(unit, unit.TryPlace([this](Vector2Int cell) { return TileAt(cell); }, origin));
}

CanvasGridUnit* Sheet::Commit(CanvasGridUnit& unit, bool isPlaced) {
    // A unit taken from the pool ends up either in the list of placed ones or back in the pool, so
    // none is lost. Callers must take null as "not shown".
    if (!isPlaced) {
        ReleaseUnitToPool(unit);
        return nullptr;
    }
    placedUnits_.emplace_back(unit);
    unit.GetMouseHandler().ApplyCurrentMask();
    return &unit;
}

// ---- cards

float Sheet::GetMobileCardCellEdge(const HandbookShape& offsets, Vector2 cardSize, float preferred) {
    // The tightest of three limits wins, but never less than 1. On a card of 100 by 80 the room is
    // 80 by 64: with 40 preferred, a shape of 2 by 1 gets 40, and one of 3 by 2 gets 80 / 3, about
    // 26.7.
    const Vector2 cells = ShapeSize(offsets).ToFloat(), room = cardSize * kCardFill;
    return std::max(1.0f, std::min({preferred, room.x / cells.x, room.y / cells.y}));
}

// Each entry gets one tile as its card. The others stay hidden.
Routine Sheet::PlaceMobileCompactAsync(HandbookRefresh& refresh, const Entries& entries, OnPlaced onPlaced) {
    // Set before the first tile is touched, so that `RestoreMobileTileLayout` also undoes a
    // placement that was stopped halfway.
    mobileCompactLayoutActive_ = true;
    for (const Ref<CanvasGridTile>& tile : tiles_) {
        tile->SetBackgroundSuppressed(true);
        tile->SetInteractionEnabled(false);
    }
    std::vector<std::size_t> order(entries.size());
    std::iota(order.begin(), order.end(), 0);
    // Sorts indices, as the entries themselves are const. Being stable, it keeps the listed order
    // within a group: groups 2, 0, 2, 1 give the order 1, 3, 0, 2.
    std::ranges::stable_sort(order, {}, [&](std::size_t i) { return GroupOf(entries[i], Layout::Shelves); });

    // Four half cards and the three gaps between them fill a row. With a cell width of 200 and a
    // spacing of 20, the row is 400, a half card 85 and a wide one 190, so two wide ones with
    // their gap fill it as well.
    const float rowWidth = 2 * mobileCellSize.x, half = std::max(1.0f, (rowWidth - 3 * tileSpacing.x) / 4);
    const float rowStep = mobileCellSize.y + tileSpacing.y;
    Vector2 place;
    for (std::size_t index = 0; index < std::min(order.size(), tiles_.size()); ++index) {
        const CanvasGridUnitData& entry = entries[order[index]];
        const bool isWide = !entry.IsDiscovery() && ShapeSize(entry.Shape).x > 1;
        const float width = isWide ? 2 * half + tileSpacing.x : half;
        // The small tolerance keeps rounding from breaking a row that is exactly full. In the
        // example above, the second wide card ends at 210 + 190 = 400 and stays, while a third
        // would start at 420 and wraps.
        if (place.x + width > rowWidth + 0.01f) place = {0, place.y - rowStep};
        CanvasGridTile& card = *tiles_[index];
        card.RT().SetAll({0, 1}, {0, 1}, {0, 1}, place, {width, mobileCellSize.y});
        place.x += width + tileSpacing.x;
        // `place.y` is zero or negative, so this counts the rows begun, each with its gap: with a
        // step of 120, the third row lies at -240 and gives 360.
        contentHeight_ = rowStep - place.y;
        if (CanvasGridUnit* unit = PlaceOnCard(entry, card, std::min(half, mobileCellSize.y) / 2))
            onPlaced(*unit);
        ++refresh.budget.ProcessedThisFrame;
        if (refresh.budget.ShouldYieldRefreshSlice()) co_await EndPlacementSlice(refresh);
    }
}

CanvasGridUnit* Sheet::PlaceOnCard(const CanvasGridUnitData& entry, CanvasGridTile& card,
                                   float preferredEdge) {
    CanvasGridUnit& unit = GetUnitFromPool();
    unit.SetGridTileTemplate(gridCellTemplate.Get());
    unit.SetUnitData(entry);
    unit.SetCellMetrics(Vector2::One() * GetMobileCardCellEdge(entry.Shape, card.RT().Size(), preferredEdge));
    unit.SetShape(entry.Shape);
    // Every cell of the shape is answered with the same card, so the unit occupies that one tile
    // whatever its shape.
    if (!Commit(unit, unit.TryPlace([&](Vector2Int) { return &card; }, {}))) return nullptr;
    unit.SetDirectRaycastEnabled(false);
    // Comes after the commit, so a card whose unit couldn't be placed stays hidden and inert.
    card.SetBackgroundSuppressed(false);
    card.SetInteractionEnabled(true);
    unit.Object().SetParent(&card.Object(), false);
    // Stretches the unit over the whole card, centred, instead of the place it had under the
    // sheet.
    unit.Transform().MakeRect().SetAll({0, 0}, {1, 1}, {0.5f, 0.5f}, {}, {});
    return &unit;
}

void Sheet::RefreshGridContentHeight(bool forceScrollbarSync) {
    RectTransform& rect = Transform().MakeRect();
    const bool differs = !Approximately(rect.Size().y, contentHeight_);
    if (differs) rect.SetHeight(contentHeight_);
    // The end of a refresh forces the sync, because the scrollbar may be out of date even when the
    // height is unchanged. While the sheet is inactive, only the height is set.
    if ((differs || forceScrollbarSync) && Object().IsActive()) gridScrollRect->RefreshScrollbarImmediately();
}

// ---- fading

Routine Sheet::FadeGridAsync(float targetAlpha) {
    CanvasGroup& group = Get<CanvasGroup>();
    // Stays set until `CancelGridTransition`. A refresh that interrupts the fade reads it before
    // cancelling and so makes a transition of its own.
    gridTopologyTransitionInProgress_ = true;
    gridTransitionTween_.Kill();
    group.SetBlocksPointer(false);
    if (gridTopologyFadeDuration > 0) {
        gridTransitionTween_ =
            FadeTo(group, targetAlpha, gridTopologyFadeDuration).SetEase(Ease::OutQuad).SetUnscaled();
        co_await gridTransitionTween_;
    }
    // Without a duration no tween has run, and this alone sets the alpha.
    group.SetAlpha(targetAlpha);
}

void Sheet::BeginGridFadeIn() {
    if (gridTopologyFadeDuration <= 0) return CancelGridTransition();
    gridTransitionTween_.Kill();
    gridTransitionTween_ = FadeTo(Get<CanvasGroup>(), 1, gridTopologyFadeDuration)
                               .SetEase(Ease::OutQuad)
                               .SetUnscaled()
                               .OnComplete([this] { CancelGridTransition(); });
}

void Sheet::CancelGridTransition() {
    // Serves both as the normal end of a fade in and as the way out of an interrupted one. Since
    // every new refresh passes through here, a stopped fade can't leave the sheet invisible or
    // deaf to the pointer.
    std::exchange(gridTransitionTween_, {}).Kill();
    gridTopologyTransitionInProgress_ = false;
    Get<CanvasGroup>().SetAlpha(1);
    Get<CanvasGroup>().SetBlocksPointer(true);
}

// ---- scrolling

void Sheet::ResetGridScrollPositionImmediately() {
    // A running scroll would otherwise move the sheet away again in the next frame.
    gridScrollTween_.Kill();
    gridScrollRect->StopMovement();
    Transform().MakeRect().SetAnchoredPosition({});
}

float Sheet::GetItemCenterDistanceFromTop(const CanvasGridUnit& unit) const {
    const RectTransform& sheet = Transform().MakeRect();
    // Measured in the sheet's own space, so it holds for a unit on a card as well as for one
    // directly under the sheet.
    return sheet.LocalRect().YMax() - BoundsIn(sheet, unit.Transform().MakeRect()).Center().y;
}

void Sheet::ScrollTo(const CanvasGridUnit& unit) {
    const float view = gridScrollRect->ViewRect().Size().y,
                scrollable = Transform().MakeRect().Size().y - view;
    // Content that fits the view has nowhere to scroll, and the division below needs a positive
    // number.
    if (scrollable <= 0) return;
    // Position 1 is the top and 0 the bottom. With a view of 600 and a sheet of 1600, 1000 can be
    // scrolled: a unit centred at 800 gives (800 - 300) / 1000, so 0.5, and one at 200 clamps to
    // the top.
    const float from = gridScrollRect->VerticalPosition(),
                to = 1 - Clamp01((GetItemCenterDistanceFromTop(unit) - view / 2) / scrollable);
    gridScrollTween_.Kill();
    gridScrollTween_ =
        Progress(kScrollSeconds,
                 [=, this](float t) { gridScrollRect->SetVerticalPosition(Lerp(from, to, t)); })
            .SetEase(Ease::OutCubic)
            .SetUnscaled();
}

}  // namespace game
