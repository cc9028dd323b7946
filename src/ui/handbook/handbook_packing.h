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
// A quarter turn takes the cell to the right of another to the one above it.
HandbookShape RotateOffsets(HandbookShape offsets, std::int32_t quarterTurns);

struct HandbookPackingRules {
    // What a placement scores for each full row and column, for how much of its box is filled, for a small
    // box and for each neighbour; and what each hole costs.
    float weightFullRow = 120, weightFullCol = 100, weightDensity = 8, weightCompact = 6,
          weightAdjacency = 12, weightHolesPenalty = 40;
    // The search keeps so many branches, and looks so many pieces ahead.
    std::int32_t beamWidth = 4, beamDepth = 3;

    bool operator==(const HandbookPackingRules&) const = default;
};

// Which cells of a grid are taken.
class HandbookGrid {
public:
    explicit HandbookGrid(Vector2Int mapSize) : columns_(mapSize.x), rows_(mapSize.y) {}

    std::int32_t Columns() const { return columns_; }
    std::int32_t Rows() const { return rows_; }
    std::int32_t UsedRows() const { return static_cast<std::int32_t>(cells_.size()) / columns_; }
    // False outside.
    bool IsOccupiedSafe(Vector2Int cell) const;
    bool CanFit(Vector2Int origin, const HandbookShape& shape) const;
    void Occupy(Vector2Int origin, const HandbookShape& shape);
    // Higher for full rows, many neighbours and few holes.
    float EvaluatePlacementScoreEnhanced(Vector2Int origin, const HandbookShape& shape,
                                         const HandbookPackingRules& rules = {}) const;

private:
    std::int32_t columns_, rows_;
    // Of the used rows alone, since the search copies them often.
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

        bool operator==(const Piece&) const = default;
    };
    struct Placement {
        std::size_t piece;
        Vector2Int origin;
    };

    // Groups follow each other by their number. Pieces that find no room are left out.
    HandbookPacker(std::vector<Piece> pieces, Vector2Int mapSize, Layout layout,
                   HandbookPackingRules rules = {});

    // None once all are placed.
    std::optional<Placement> Next();
    // The next call begins a group, which takes longer than a single piece.
    bool IsAboutToSearch() const;
    std::int32_t UsedRows() const { return grid_.UsedRows(); }

private:
    // One call of Next.
    struct Turn {
        bool wasSearch;
        std::optional<Placement> placement;
    };
    struct Known;
    struct BeamNode;
    struct Candidate {
        Placement placement;
        float score;
    };

    std::vector<Candidate> EnumerateBestCandidatesRestricted(const BeamNode& node) const;
    static std::deque<Known>& AllKnown();
    std::optional<Placement> Find();
    std::optional<Placement> NextOnShelf();
    void BeginGroup();
    void PlaceWithBeamSearchForUnits();
    std::optional<Placement> PlaceGreedyWithTetrisScoringForUnits();
    std::optional<std::size_t> TryPlaceBestCandidateAtForUnits(Vector2Int origin) const;
    void Advance(Vector2Int& cell) const;
    Placement Commit(Placement placement);

    std::vector<Piece> pieces_;
    Layout layout_;
    HandbookPackingRules rules_;
    HandbookGrid grid_;
    std::deque<std::size_t> waiting_;
    // What is left of the current group, and what the search has laid out ahead.
    std::vector<std::size_t> allowed_;
    std::deque<Placement> planned_;
    Vector2Int cursor_;
    // All turns when the same pieces were laid out before, else those so far.
    std::vector<Turn> turns_;
    bool isKnown_ = false;
    std::size_t turn_ = 0;
};

}  // namespace game
