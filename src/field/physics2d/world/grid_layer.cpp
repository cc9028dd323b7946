/*
 * Files the bounds of colliders into square cells and finds those that touch a given box. Placing
 * works out each collider's span of cells and keeps it in `placed_`; filing turns that list into
 * entries grouped by cell, row after row, by counting into a table or, where the area is too
 * thinly filled for one, by sorting. Both ways leave the same order, so searches give the same
 * result after either. Placing changes the cell size and the list at once but not the entries, so
 * filing has to come before the next search.
 */
#include "field/physics2d/world/grid_layer.h"

#include "engine/jobs/parallel_for.h"
#include "field/physics2d/world/growth.h"
#include "field/physics2d/world/sharing.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace game {
namespace {

// The table may have this many cells for each entry, or this many at all: a few colliders far apart must not
// make it larger than the list of entries is.
constexpr std::int64_t kTableCellsPerEntry = 8;
// With 100 entries a table may have 16384 cells, with 5000 entries 40000.
constexpr std::int64_t kSmallTable = 1 << 14;
constexpr std::size_t kFirstRoom = 256;
// Fewer are filed before other threads have woken up.
constexpr std::int64_t kMinSharedEntries = 16384;
// Each band costs a look at every collider.
constexpr int kMostBands = 4;

bool IsFinite(Vector2 v) {
    return std::isfinite(v.x) && std::isfinite(v.y);
}

// A default span stands for a refused collider: Place knows it by its cell count of zero,
// PlaceBySpans by its lack of columns.
LightGridCellSpan SpanOf(const LightColliderSnapshot& snapshot, float cellSize) {
    if (!IsFinite(snapshot.BoundsMin) || !IsFinite(snapshot.BoundsMax)) return {};
    Vector2Int min, max;
    LightPhysicsGridUtility::GetCellSpan(snapshot.BoundsMin, snapshot.BoundsMax, cellSize, min, max);
    // Widened before subtracting, since cells may reach from INT32_MIN to INT32_MAX and that
    // distance doesn't fit into 32 bits.
    const std::int64_t columns = std::int64_t{max.x} - min.x + 1, rows = std::int64_t{max.y} - min.y + 1;
    // Each side is tested before the product: two sides of 2^32 cells would overflow even 64 bits,
    // while two that pass give 2^36 at most.
    if (columns > GridLayer::kMaxCellsPerCollider || rows > GridLayer::kMaxCellsPerCollider ||
        columns * rows > GridLayer::kMaxCellsPerCollider)
        return {};
    return {min.x, max.x, min.y, max.y, static_cast<std::int32_t>(columns * rows)};
}

}  // namespace

void GridLayer::Place(std::span<LightColliderSnapshot> snapshots, std::span<const std::int32_t> indices,
                      float cellSize, std::vector<std::int32_t>& refused) {
    cellSize_ = LightPhysicsGridUtility::GetSafeCellSize(cellSize);
    isFiled_ = false;
    ReserveByDoubling(placed_, indices.size());
    placed_.resize(indices.size());
    // Threads share no data here as long as `indices` names no snapshot twice: each writes its own
    // places in `placed_` and the snapshots that belong to them. Refused colliders keep their
    // place for now, because removing them would shift the others.
    engine::ParallelFor(std::ssize(indices), kCollidersPerPiece, [&](std::int32_t begin, std::int32_t end) {
        for (auto at = static_cast<std::size_t>(begin); at < static_cast<std::size_t>(end); ++at) {
            LightColliderSnapshot& snapshot = snapshots[static_cast<std::size_t>(indices[at])];
            const LightGridCellSpan span = SpanOf(snapshot, cellSize_);
            snapshot.MinCellX = span.MinX;
            snapshot.MaxCellX = span.MaxX;
            snapshot.MinCellY = span.MinY;
            snapshot.MaxCellY = span.MaxY;
            placed_[at] = MakePlaced(snapshot, span, indices[at]);
        }
    });
    // Done by one thread, since it appends to `refused`. The rest keep their order, on which the
    // order of entries within a cell depends.
    std::erase_if(placed_, [&](const Placed& placed) {
        if (placed.span.CellCount == 0) refused.push_back(placed.index);
        return placed.span.CellCount == 0;
    });
}

// Skips the work of finding cells by trusting the spans in the snapshots, so `cellSize` must be
// the one that they were made with.
void GridLayer::PlaceBySpans(std::span<const LightColliderSnapshot> snapshots,
                             std::span<const std::int32_t> indices, float cellSize) {
    cellSize_ = LightPhysicsGridUtility::GetSafeCellSize(cellSize);
    isFiled_ = false;
    placed_.clear();
    ReserveByDoubling(placed_, indices.size());
    for (const std::int32_t index : indices) {
        const LightColliderSnapshot& snapshot = snapshots[static_cast<std::size_t>(index)];
        const std::int32_t columns = snapshot.MaxCellX - snapshot.MinCellX + 1,
                           rows = snapshot.MaxCellY - snapshot.MinCellY + 1;
        // The product fits into 32 bits for spans that Place let through, as these have at most
        // 2^18 cells.
        if (columns > 0)
            placed_.push_back(MakePlaced(
                snapshot,
                {snapshot.MinCellX, snapshot.MaxCellX, snapshot.MinCellY, snapshot.MaxCellY, columns * rows},
                index));
    }
}

// With the signs of the upper bounds turned, one kind of comparison does for all four sides. A box
// from (1, 2) to (3, 4) becomes 1, 2, -3, -4.
GridLayer::Placed GridLayer::MakePlaced(const LightColliderSnapshot& snapshot, const LightGridCellSpan& span,
                                        std::int32_t index) {
    return {span,
            index,
            {snapshot.BoundsMin.x, snapshot.BoundsMin.y, -snapshot.BoundsMax.x, -snapshot.BoundsMax.y}};
}

void GridLayer::File() {
    // The flag is set before the work, so a second call returns at once until something is placed
    // again.
    if (std::exchange(isFiled_, true)) return;
    cells_.clear();
    maxOccupancy_ = 0;
    // Comes before the return for an empty list, so that the entry count falls back to zero then.
    // The table of the last filing stays behind in that case, which is why searches ask first
    // whether anything is placed.
    FindArea();
    if (placed_.empty()) return;
    const std::int64_t height = std::int64_t{maxY_} - minY_ + 1,
                       largest = std::max(kSmallTable, kTableCellsPerEntry * entryTotal_);
    // Width and height are compared singly first, because their product could overflow for
    // colliders at opposite ends of the range.
    hasTable_ = width_ <= largest && height <= largest && width_ * height <= largest;
    // Grows to a power of two and never shrinks, so old entries may follow the valid ones. The
    // room must be there before filling, which writes by position and doesn't append.
    if (entries_.size() < static_cast<std::size_t>(entryTotal_))
        entries_.resize(std::bit_ceil(static_cast<std::size_t>(entryTotal_)));
    if (hasTable_)
        FillByTable();
    else
        FillBySorting();
    for (const Cell& cell : cells_) maxOccupancy_ = std::max(maxOccupancy_, cell.count);
}

// For an empty list the limits stay crossed over, lowest above highest. The sum of the cell counts
// is the exact number of entries, as a collider gets one in each of its cells.
void GridLayer::FindArea() {
    minX_ = minY_ = INT32_MAX;
    maxX_ = maxY_ = INT32_MIN;
    entryTotal_ = 0;
    for (const Placed& placed : placed_) {
        minX_ = std::min(minX_, placed.span.MinX);
        maxX_ = std::max(maxX_, placed.span.MaxX);
        minY_ = std::min(minY_, placed.span.MinY);
        maxY_ = std::max(maxY_, placed.span.MaxY);
        entryTotal_ += placed.span.CellCount;
    }
    width_ = std::int64_t{maxX_} - minX_ + 1;
}

// Each thread takes some rows and looks through all colliders for those that lie in them: so a cell's entries
// stay in order of their indices, whatever the number of threads.
template <class Visit>
void GridLayer::ForEachRowOfColliders(Visit visit) const {
    // No row belongs to two bands, so `visit` may change the data of its row's cells without
    // locks. Ten rows in four bands split into 0–1, 2–4, 5–6 and 7–9. With fewer rows than bands
    // some bands end before they begin and visit nothing.
    const std::int64_t height = std::int64_t{maxY_} - minY_ + 1;
    const int bands = entryTotal_ < kMinSharedEntries ? 1 : std::min(engine::WorkerCount(), kMostBands);
    engine::ParallelFor(bands, 1, [&](std::int32_t begin, std::int32_t end) {
        const auto first = static_cast<std::int32_t>(minY_ + height * begin / bands);
        const auto last = static_cast<std::int32_t>(minY_ + height * end / bands - 1);
        for (const Placed& placed : placed_)
            for (std::int32_t y = std::max(placed.span.MinY, first); y <= std::min(placed.span.MaxY, last);
                 ++y)
                visit(placed, y);
    });
}

void GridLayer::FillByTable() {
    const auto cellCount = static_cast<std::size_t>(width_ * (std::int64_t{maxY_} - minY_ + 1));
    // Counted two places further on: after the sums each cell's place holds its start, and filling moves that
    // to its end, which is the next cell's start.
    ReserveByDoubling(starts_, cellCount + 2);
    // Three cells with 2, 0 and 1 entries give 0 0 2 0 1 after counting, 0 0 2 2 3 after the sums
    // and 0 2 2 3 3 after filling. The last row puts cell 0 at entries 0 to 1, leaves cell 1 empty
    // and puts cell 2 at entry 2.
    starts_.assign(cellCount + 2, 0);
    ForEachRowOfColliders([this](const Placed& placed, std::int32_t y) {
        std::uint32_t* count = starts_.data() + TableIndex(placed.span.MinX, y) + 2;
        for (std::int32_t x = placed.span.MinX; x <= placed.span.MaxX; ++x) ++*count++;
    });
    ReserveByDoubling(cells_, cellCount + 1);
    cells_.resize(cellCount + 1);
    Cell* cell = cells_.data();
    std::uint32_t sum = 0;
    std::uint32_t* start = starts_.data() + 2;
    // The loops must run in the order of TableIndex, since `start` just moves on by one for each
    // cell.
    for (std::int32_t y = minY_; y <= maxY_; ++y)
        for (std::int32_t x = minX_; x <= maxX_; ++x, ++start) {
            // Read before the sum takes its place.
            const std::uint32_t count = *start;
            // Written in any case, kept when it is occupied: that can't be foreseen.
            *cell = {x, y, static_cast<std::int32_t>(sum), static_cast<std::int32_t>(count)};
            // Moves on only past an occupied cell, so the next one overwrites an empty one. The
            // rest of the list is cut off afterwards.
            cell += count > 0;
            sum += count;
            *start = sum;
        }
    cells_.resize(static_cast<std::size_t>(cell - cells_.data()));
    ForEachRowOfColliders([&](const Placed& placed, std::int32_t y) {
        // The collider's index sits above the two flags: index 5 gives 20, its first row adds 2
        // and its first column 1. So 30 bits are left for the index.
        const std::uint32_t tag =
            static_cast<std::uint32_t>(placed.index) << kIndexShift | (y == placed.span.MinY ? kFirstRow : 0);
        Entry entry{placed.corners, tag | kFirstColumn};
        std::uint32_t* next = starts_.data() + TableIndex(placed.span.MinX, y) + 1;
        for (std::int32_t x = placed.span.MinX; x <= placed.span.MaxX; ++x) {
            // Takes the cell's next free entry and moves its mark on, then steps to the mark of
            // the cell to the right.
            entries_[(*next++)++] = entry;
            // From the second column on the entry no longer carries the first-column flag.
            entry.tag = tag;
        }
    });
}

// Memory grows with the entries and not with the area. The sort goes by row, column and place in
// the list, which is the order that the table gives too.
void GridLayer::FillBySorting() {
    unsorted_.clear();
    for (std::size_t at = 0; at < placed_.size(); ++at) {
        const LightGridCellSpan& span = placed_[at].span;
        for (std::int32_t y = span.MinY; y <= span.MaxY; ++y)
            for (std::int32_t x = span.MinX; x <= span.MaxX; ++x) unsorted_.push_back({y, x, at});
    }
    std::sort(unsorted_.begin(), unsorted_.end());
    for (std::size_t at = 0; at < unsorted_.size(); ++at) {
        const Unsorted& item = unsorted_[at];
        const Placed& placed = placed_[item.placed];
        entries_[at] = {placed.corners, static_cast<std::uint32_t>(placed.index) << kIndexShift |
                                            (item.y == placed.span.MinY ? kFirstRow : 0) |
                                            (item.x == placed.span.MinX ? kFirstColumn : 0)};
        // Equal cells stand side by side after sorting, so a change of row or column starts a new
        // one.
        if (cells_.empty() || cells_.back().x != item.x || cells_.back().y != item.y)
            cells_.push_back({item.x, item.y, static_cast<std::int32_t>(at), 0});
        ++cells_.back().count;
    }
}

// Makes room for every entry that will be looked at, not just for those that touch, since Scan
// writes each before it knows. With 200 items held and 100 to come the buffer grows to 512. The
// pointer is good until the next call, which may move the items.
inline std::int32_t* GridLayer::MakeRoom(IndexBuffer& found, std::size_t count) {
    if (found.items_.size() < found.count_ + count)
        found.items_.resize(std::max(kFirstRoom, std::bit_ceil(found.count_ + count)));
    return found.items_.data() + found.count_;
}

// Reads the entries of cells side by side, of which those before `firstColumnEnd` lie in the search's first
// column. Without branches: which entries touch can't be foreseen, and a wrong guess costs more than all of
// this.
inline void GridLayer::Scan(std::uint32_t begin, std::uint32_t firstColumnEnd, std::uint32_t end,
                            std::uint32_t neededInRow, const Probe& probe, IndexBuffer& found) const {
    using Halves = long long __attribute__((vector_size(16)));
    // The sign bits of the two floats that share one 64-bit half.
    constexpr auto kSigns = static_cast<long long>(0x8000000080000000u);
    std::int32_t* next = MakeRoom(found, end - begin);
    const Entry *const columnEnd = entries_.data() + firstColumnEnd, *const last = entries_.data() + end;
    for (const Entry* entry = entries_.data() + begin; entry != last; ++entry) {
        Corners corners;
        // Copied because an entry is aligned for single floats and not for a vector of 16 bytes.
        std::memcpy(&corners, entry->corners.data(), sizeof corners);
        // A negative difference means a gap on that side. Bounds that just meet give zero and
        // count as touching.
        const auto room = reinterpret_cast<Halves>(probe.corners - corners);
        const bool isApart = ((room[0] | room[1]) & kSigns) != 0;
        const std::uint32_t needed = neededInRow | (entry >= columnEnd ? kFirstColumn : 0);
        *next = static_cast<std::int32_t>(entry->tag >> kIndexShift);
        // The index is written in any case and kept by moving on, else the next one overwrites it.
        // With `first` 5 the lowest tag is 20: index 4 has 19 at most and falls out whatever its
        // flags are.
        next += !isApart & ((needed & ~entry->tag) == 0) & (entry->tag >= probe.firstTag);
    }
    found.count_ = static_cast<std::size_t>(next - found.items_.data());
}

void GridLayer::CollectTouching(Vector2 boundsMin, Vector2 boundsMax, IndexBuffer& found, std::int32_t first,
                                float slack) const {
    if (placed_.empty()) return;
    Vector2Int from, to;
    LightPhysicsGridUtility::GetCellSpan(boundsMin, boundsMax, cellSize_, from, to);
    // Cutting the search down to the occupied area loses nothing, and keeps the table from being
    // read outside its rows and columns.
    const std::int32_t x0 = std::max(from.x, minX_), x1 = std::min(to.x, maxX_);
    const std::int32_t y0 = std::max(from.y, minY_), y1 = std::min(to.y, maxY_);
    if (x0 > x1 || y0 > y1) return;
    // The slack is added on all four sides, but the cells were chosen without it: it lets in only
    // colliders that have an entry in one of these cells.
    const Probe probe{{boundsMax.x + slack, boundsMax.y + slack, slack - boundsMin.x, slack - boundsMin.y},
                      static_cast<std::uint32_t>(first) << kIndexShift};
    // A collider that lies in several of the cells counts in the first one: past the first column only those
    // that begin in their column do, past the first row only those that begin in their row.
    if (hasTable_) {
        // The cells of a row follow each other in `entries_`, so one scan reads from the start of
        // column x0 to the end of column x1. `start[1]` ends the first column, after which the
        // column flag is needed.
        const std::uint32_t* start = starts_.data() + TableIndex(x0, y0);
        for (std::int32_t y = y0; y <= y1; ++y, start += width_) {
            const std::uint32_t row = y == y0 ? 0 : kFirstRow;
            Scan(start[0], start[1], start[x1 - x0 + 1], row, probe, found);
        }
        return;
    }
    // Without a table the search walks the occupied cells and jumps over those beside the searched
    // columns.
    auto cell = LowerBound(cells_.begin(), y0, x0);
    while (cell != cells_.end() && cell->y <= y1) {
        if (cell->x < x0) {
            cell = LowerBound(cell, cell->y, x0);
        } else if (cell->x > x1) {
            // Widened, as the row after INT32_MAX must still compare as higher.
            cell = LowerBound(cell, std::int64_t{cell->y} + 1, x0);
        } else {
            const auto begin = static_cast<std::uint32_t>(cell->start);
            const std::uint32_t end = begin + static_cast<std::uint32_t>(cell->count);
            // The third argument makes the whole cell count as first column, or none of it.
            Scan(begin, cell->x == x0 ? end : begin, end, cell->y == y0 ? 0 : kFirstRow, probe, found);
            ++cell;
        }
    }
}

// Finds the first occupied cell at or after (x, y) in row order. The comparison ignores the 0,
// which is there because the algorithm asks for a value.
std::vector<GridLayer::Cell>::const_iterator GridLayer::LowerBound(std::vector<Cell>::const_iterator from,
                                                                   std::int64_t y, std::int32_t x) const {
    return std::lower_bound(from, cells_.end(), 0, [y, x](const Cell& cell, int) {
        return cell.y < y || (cell.y == y && cell.x < x);
    });
}

std::int32_t GridLayer::CountAt(std::int32_t x, std::int32_t y) const {
    if (placed_.empty() || x < minX_ || x > maxX_ || y < minY_ || y > maxY_) return 0;
    if (hasTable_) {
        const std::size_t cell = TableIndex(x, y);
        return static_cast<std::int32_t>(starts_[cell + 1] - starts_[cell]);
    }
    const auto cell = LowerBound(cells_.begin(), y, x);
    return cell != cells_.end() && cell->x == x && cell->y == y ? cell->count : 0;
}

// A range first holds its cell's start in `entries_`, and gets its new one as its entries are
// copied. Within a cell they stay in order of index.
void GridLayer::CopyInMortonOrder(std::vector<LightGridCellEntry>& entries,
                                  std::vector<LightGridCellRange>& ranges) const {
    entries.clear();
    ranges.clear();
    for (const Cell& cell : cells_)
        ranges.push_back({LightPhysicsGridUtility::PackCellKey(cell.x, cell.y), cell.start, cell.count});
    std::sort(ranges.begin(), ranges.end(),
              [](const auto& a, const auto& b) { return a.CellKey < b.CellKey; });
    for (LightGridCellRange& range : ranges) {
        const auto from = static_cast<std::size_t>(range.StartIndex);
        range.StartIndex = static_cast<std::int32_t>(entries.size());
        for (std::size_t at = from; at < from + static_cast<std::size_t>(range.Count); ++at)
            entries.push_back({range.CellKey, static_cast<std::int32_t>(entries_[at].tag >> kIndexShift)});
    }
}

}  // namespace game
