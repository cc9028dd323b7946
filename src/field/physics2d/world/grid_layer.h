#pragma once

#include "field/physics2d/world/grid_utility.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

namespace game {

struct LightGridCellEntry {
    std::uint64_t CellKey = 0;
    std::int32_t ColliderIndex = 0;
    auto operator<=>(const LightGridCellEntry&) const = default;
};

struct LightGridCellRange {
    std::uint64_t CellKey = 0;
    std::int32_t StartIndex = 0;
    std::int32_t Count = 0;
    bool operator==(const LightGridCellRange&) const = default;
};

// Room for indices that a search writes without looking whether they fit one by one.
class IndexBuffer {
public:
    void Clear() { count_ = 0; }
    std::span<std::int32_t> Items() { return {items_.data(), count_}; }

private:
    friend class GridLayer;
    std::vector<std::int32_t> items_;
    std::size_t count_ = 0;
};

// Says which colliders lie in which cells, for the static or the dynamic ones.
//
// Cells are kept row by row and the entries of a row stand side by side, so that a search reads each row in
// one go. While the occupied area isn't too thin, a table leads straight to a cell; else a binary search
// does. (Keys in Morton order with a binary search for each cell were tried first: most of the time went into
// the searches.)
class GridLayer {
public:
    struct Cell {
        std::int32_t x, y;
        std::int32_t start, count;
    };
    // More cells than this for one collider are a mistake in its size, not a wall.
    static constexpr std::int64_t kMaxCellsPerCollider = std::int64_t{1} << 18;

    // Takes the snapshots named by `indices` (ascending) and writes their cell spans. Those whose bounds are
    // broken or huge are left out and added to `refused`. Searches see them once they are filed.
    void Place(std::span<LightColliderSnapshot> snapshots, std::span<const std::int32_t> indices,
               float cellSize, std::vector<std::int32_t>& refused);
    // Takes snapshots that lie in the cells that were written to them; those that were refused stay out.
    void PlaceBySpans(std::span<const LightColliderSnapshot> snapshots, std::span<const std::int32_t> indices,
                      float cellSize);
    // Does nothing when that has been done already.
    void File();

    // Appends, once each, the colliders whose cells and bounds touch the given bounds, from index `first` up:
    // rows from the lowest up, in a row from the left, in a cell by index. With some `slack`, bounds that end
    // just short count too.
    void CollectTouching(Vector2 boundsMin, Vector2 boundsMax, IndexBuffer& found, std::int32_t first = 0,
                         float slack = 0) const;

    bool IsFiled() const { return isFiled_; }
    bool IsEmpty() const { return placed_.empty(); }
    float CellSize() const { return cellSize_; }
    std::int32_t EntryCount() const { return static_cast<std::int32_t>(entryTotal_); }
    // The occupied cells, row by row.
    std::span<const Cell> Cells() const { return cells_; }
    std::int32_t MaxOccupancy() const { return maxOccupancy_; }
    std::int32_t CountAt(std::int32_t x, std::int32_t y) const;
    // The same in Morton order, for drawing and for tools.
    void CopyInMortonOrder(std::vector<LightGridCellEntry>& entries,
                           std::vector<LightGridCellRange>& ranges) const;

private:
    // Whether the cell is the first of its collider in its row, and whether the row is its first.
    static constexpr std::uint32_t kFirstColumn = 1, kFirstRow = 2;
    static constexpr int kIndexShift = 2;
    // The bounds as four numbers that must all lie under those of a search: min, and max with its sign
    // turned.
    using Corners = float __attribute__((vector_size(16)));
    struct Entry {
        std::array<float, 4> corners;
        std::uint32_t tag;
    };
    struct Placed {
        LightGridCellSpan span;
        std::int32_t index;
        std::array<float, 4> corners;
    };
    static Placed MakePlaced(const LightColliderSnapshot& snapshot, const LightGridCellSpan& span,
                             std::int32_t index);
    struct Probe {
        Corners corners;
        std::uint32_t firstTag;
    };

    void FindArea();
    template <class Visit>
    void ForEachRowOfColliders(Visit visit) const;
    void FillByTable();
    void FillBySorting();
    std::size_t TableIndex(std::int32_t x, std::int32_t y) const {
        return static_cast<std::size_t>(static_cast<std::int64_t>(y - minY_) * width_ + (x - minX_));
    }
    void Scan(std::uint32_t begin, std::uint32_t firstColumnEnd, std::uint32_t end, std::uint32_t neededInRow,
              const Probe& probe, IndexBuffer& found) const;
    static std::int32_t* MakeRoom(IndexBuffer& found, std::size_t count);
    std::vector<Cell>::const_iterator LowerBound(std::vector<Cell>::const_iterator from, std::int64_t y,
                                                 std::int32_t x) const;

    float cellSize_ = 1;
    std::int32_t minX_ = 0, minY_ = 0, maxX_ = -1, maxY_ = -1;
    std::int64_t width_ = 0, entryTotal_ = 0;
    std::int32_t maxOccupancy_ = 0;
    bool isFiled_ = true, hasTable_ = false;
    std::vector<Placed> placed_;
    // Only the first `entryTotal_` count.
    std::vector<Entry> entries_;
    std::vector<Cell> cells_;
    // Entries of table cell c are starts_[c] … starts_[c + 1] − 1.
    std::vector<std::uint32_t> starts_;
    struct Unsorted {
        std::int32_t y, x;
        std::size_t placed;
        auto operator<=>(const Unsorted&) const = default;
    };
    std::vector<Unsorted> unsorted_;
};

}  // namespace game
