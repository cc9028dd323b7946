#pragma once

#include "core/prelude.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "engine/base/vector.h"

#include <deque>
#include <optional>
#include <vector>

namespace game {

// Cells from the upper left corner of a shape's box; y grows downwards.
using HandbookShape = std::vector<Vector2Int>;

HandbookShape EnumToShape(GridCellsShape shape);
HandbookShape CreateRectangleShape(std::int32_t width, std::int32_t height);
Vector2Int ShapeSize(const HandbookShape& shape);

// Which cells of a grid are taken. It has as many rows as are needed.
class HandbookGrid {
public:
    explicit HandbookGrid(std::int32_t columns) : columns_(columns) {}

    std::int32_t Columns() const { return columns_; }
    std::int32_t UsedRows() const { return static_cast<std::int32_t>(cells_.size()) / columns_; }
    // False outside.
    bool IsOccupied(Vector2Int cell) const;
    bool CanFit(Vector2Int origin, const HandbookShape& shape) const;
    void Occupy(Vector2Int origin, const HandbookShape& shape);
    // Higher for full rows, many neighbours and few holes.
    float EvaluatePlacementScore(Vector2Int origin, const HandbookShape& shape) const;

private:
    std::int32_t columns_;
    std::vector<bool> cells_;
};

// Lays entries on a grid, one for each call, so that the work can be spread over frames.
class HandbookPacker {
public:
    enum class Layout {
        // Each group is packed closely, and begins below the one before.
        TagGroups,
        // In their order, from left to right.
        Shelves,
    };
    struct Piece {
        HandbookShape shape;
        std::int32_t group = 0;
    };
    struct Placement {
        std::size_t piece;
        Vector2Int origin;
    };

    // Groups follow each other by their number. Pieces wider than the grid are left out.
    HandbookPacker(std::vector<Piece> pieces, std::int32_t columns, Layout layout);

    // None once all are placed.
    std::optional<Placement> Next();
    std::int32_t UsedRows() const { return grid_.UsedRows(); }

private:
    Placement NextOnShelf();
    void BeginGroup();
    void PlaceWithBeamSearch();
    Placement PlaceGreedily();
    void Advance(Vector2Int& cell) const;
    Placement Commit(Placement placement);

    std::vector<Piece> pieces_;
    Layout layout_;
    HandbookGrid grid_;
    std::deque<std::size_t> waiting_;
    // What is left of the current group, and what the search has laid out ahead.
    std::vector<std::size_t> allowed_;
    std::deque<Placement> planned_;
    Vector2Int cursor_;
};

}  // namespace game
