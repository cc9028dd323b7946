/*
 * Finds places for the handbook's entries on a grid of cells, one at a time. Shapes are lists of
 * cells; the grid tells whether one fits and scores how well it would sit. The packer either sets
 * pieces on shelves in their order, or goes group by group: a beam search plans a group's first
 * pieces and a greedy scan places the rest. Next records each step as a turn, and a finished
 * layout is stored so that a later packer with equal input replays it.
 */
#include "ui/handbook/handbook_packing.h"

#include "engine/registry/type_info.h"

#include <algorithm>

namespace game {
namespace {

constexpr Vector2Int kSides[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

bool Holds(const HandbookShape& shape, Vector2Int cell) {
    return std::ranges::find(shape, cell) != shape.end();
}

// Leaves the highest scores first. The sort is stable, so of equal scores the one added earlier
// stays ahead and survives the cut.
template <class T>
void KeepBest(std::vector<T>& all, std::int32_t count) {
    std::ranges::stable_sort(all, std::ranges::greater(), &T::score);
    if (std::ssize(all) > count) all.erase(all.begin() + count, all.end());
}

}  // namespace

// The name spells the shape as its picture shows it: "s3x2_011110", a digit for each cell from the top row
// on.
HandbookShape EnumToShape(GridCellsShape shape) {
    const std::string name = EnumName(shape);
    if (!name.starts_with('s')) return {{0, 0}};
    // Width and height are one digit each, and the mask begins at index 5. "s3x2_011110" has the
    // rows 011 and 110, which leaves (1,0), (2,0), (0,1) and (1,1); a name without a mask, such as
    // "s2x2", keeps its whole rectangle.
    const std::int32_t width = name[1] - '0';
    HandbookShape cells = CreateRectangleShape(width, name[3] - '0');
    if (name.size() > 4)
        std::erase_if(cells, [&](Vector2Int at) {
            return name[static_cast<std::size_t>(5 + at.y * width + at.x)] == '0';
        });
    return cells;
}

HandbookShape CreateRectangleShape(std::int32_t width, std::int32_t height) {
    HandbookShape cells;
    for (std::int32_t i = 0; i < width * height; ++i) cells.push_back({i % width, i / width});
    return cells;
}

Vector2Int ShapeSize(const HandbookShape& shape) {
    Vector2Int size{1, 1};
    for (const Vector2Int cell : shape) size = {std::max(size.x, cell.x + 1), std::max(size.y, cell.y + 1)};
    return size;
}

HandbookShape RotateOffsets(HandbookShape offsets, std::int32_t quarterTurns) {
    for (std::int32_t turn = 0; turn < (quarterTurns % 4 + 4) % 4; ++turn) {
        // Measured anew for each turn, as the sides swap, and before a cell is changed. In a row
        // of three, (0,0) goes to (0,2) and (2,0) to (0,0).
        const std::int32_t width = ShapeSize(offsets).x;
        for (Vector2Int& cell : offsets) cell = {cell.y, width - 1 - cell.x};
    }
    return offsets;
}

// ---- the grid

bool HandbookGrid::IsOccupiedSafe(Vector2Int cell) const {
    // Rows below the used ones have no cells stored yet and read as free.
    return cell.x >= 0 && cell.x < columns_ && cell.y >= 0 && cell.y < UsedRows() &&
           cells_[static_cast<std::size_t>(cell.y * columns_ + cell.x)];
}

bool HandbookGrid::CanFit(Vector2Int origin, const HandbookShape& shape) const {
    return std::ranges::all_of(shape, [&](Vector2Int at) {
        return origin.x + at.x < columns_ && origin.y + at.y < rows_ && !IsOccupiedSafe(origin + at);
    });
}

void HandbookGrid::Occupy(Vector2Int origin, const HandbookShape& shape) {
    // Grows by whole rows and never shrinks, which UsedRows relies on when it divides by the
    // columns. New cells start out free.
    cells_.resize(static_cast<std::size_t>(std::max(UsedRows(), origin.y + ShapeSize(shape).y) * columns_));
    for (const Vector2Int at : shape)
        cells_[static_cast<std::size_t>((origin.y + at.y) * columns_ + origin.x + at.x)] = true;
}

// Scores the piece as if it lay at the origin, without changing the grid. With the default rules,
// a 2x1 piece on an empty grid of 2 columns and 5 rows gets 120 for the full row, 8 for density
// and 6 / 2 = 3 for compactness: 131.
float HandbookGrid::EvaluatePlacementScoreEnhanced(Vector2Int origin, const HandbookShape& shape,
                                                   const HandbookPackingRules& rules) const {
    const auto isFilled = [&](Vector2Int cell) {
        return IsOccupiedSafe(cell) || Holds(shape, cell - origin);
    };
    const auto neighbours = [&](Vector2Int cell) {
        return static_cast<float>(
            std::ranges::count_if(kSides, [&](Vector2Int side) { return IsOccupiedSafe(cell + side); }));
    };
    const Vector2Int size = ShapeSize(shape);
    float fullRows = 0, fullColumns = 0, filled = 0, adjacency = 0, holes = 0;
    for (std::int32_t y = origin.y; y < origin.y + size.y; ++y) {
        std::int32_t column = 0;
        while (column < columns_ && isFilled({column, y})) ++column;
        fullRows += column == columns_ ? 1.0f : 0.0f;
        for (std::int32_t x = origin.x; x < origin.x + size.x; ++x) {
            if (isFilled({x, y}))
                ++filled;
            else if (neighbours({x, y}) >= 3)
                ++holes;
        }
    }
    // A column can be full only once something reaches the last row, so until then the loop ends
    // at once.
    for (std::int32_t x = origin.x; x < origin.x + size.x && std::max(UsedRows(), origin.y + size.y) >= rows_;
         ++x) {
        std::int32_t row = 0;
        while (row < rows_ && isFilled({x, row})) ++row;
        fullColumns += row == rows_ ? 1.0f : 0.0f;
    }
    for (const Vector2Int at : shape) adjacency += neighbours(origin + at);
    const auto area = static_cast<float>(size.x * size.y);
    return rules.weightFullRow * fullRows + rules.weightFullCol * fullColumns +
           rules.weightDensity * filled / area + rules.weightCompact / area +
           rules.weightAdjacency * adjacency - rules.weightHolesPenalty * holes;
}

// ---- the packer

// What was laid out last. The handbook is made anew whenever its list may have changed, which mostly it
// hasn't, and the same pieces always come to the same places.
struct HandbookPacker::Known {
    std::vector<Piece> pieces;
    Vector2Int mapSize;
    Layout layout;
    HandbookPackingRules rules;
    std::vector<Turn> turns;
};

std::deque<HandbookPacker::Known>& HandbookPacker::AllKnown() {
    static std::deque<Known> known;
    return known;
}

HandbookPacker::HandbookPacker(std::vector<Piece> pieces, Vector2Int mapSize, Layout layout,
                               HandbookPackingRules rules)
    : pieces_(std::move(pieces)), layout_(layout), rules_(rules), grid_(mapSize) {
    for (const Known& known : AllKnown())
        if (known.pieces == pieces_ && known.mapSize == mapSize && known.layout == layout &&
            known.rules == rules) {
            turns_ = known.turns;
            isKnown_ = true;
            return;
        }
    // A piece wider than the grid fits nowhere, and on shelves the first misfit ends the layout,
    // so it is left out beforehand.
    for (std::size_t i = 0; i < pieces_.size(); ++i)
        if (ShapeSize(pieces_[i].shape).x <= mapSize.x) waiting_.push_back(i);
    // Puts each group in one run, which BeginGroup takes from the front. Stable, so a group keeps
    // the caller's order.
    std::ranges::stable_sort(waiting_, {}, [this](std::size_t i) { return pieces_[i].group; });
}

bool HandbookPacker::IsAboutToSearch() const {
    if (isKnown_) return turn_ < turns_.size() && turns_[turn_].wasSearch;
    return layout_ == Layout::TagGroups && allowed_.empty() && !waiting_.empty();
}

std::optional<HandbookPacker::Placement> HandbookPacker::Next() {
    if (isKnown_) {
        if (turn_ == turns_.size()) return std::nullopt;
        const std::optional<Placement> placement = turns_[turn_++].placement;
        // Occupied in a replay too, so that UsedRows grows just as it did the first time.
        if (placement) grid_.Occupy(placement->origin, pieces_[placement->piece].shape);
        return placement;
    }
    const bool isSearch = IsAboutToSearch();
    turns_.push_back({isSearch, Find()});
    if (turns_.back().placement) return turns_.back().placement;
    constexpr std::size_t kMostKnown = 8;
    // Reached only when nothing is left to place, so a layout given up halfway is never stored.
    // The newest goes in front, and the ninth pushes out the one stored longest ago.
    std::deque<Known>& all = AllKnown();
    all.push_front({pieces_, {grid_.Columns(), grid_.Rows()}, layout_, rules_, turns_});
    if (all.size() > kMostKnown) all.pop_back();
    return std::nullopt;
}

std::optional<HandbookPacker::Placement> HandbookPacker::Find() {
    if (layout_ == Layout::Shelves) return NextOnShelf();
    // Goes round again when the rest of a group finds no room, and begins the next group in the
    // same call. Planned pieces are still in allowed_, so a plan is used up before another group
    // begins.
    while (!allowed_.empty() || !waiting_.empty()) {
        if (allowed_.empty()) BeginGroup();
        if (!planned_.empty()) {
            const Placement placement = planned_.front();
            planned_.pop_front();
            return Commit(placement);
        }
        if (const std::optional<Placement> placement = PlaceGreedyWithTetrisScoringForUnits())
            return placement;
    }
    return std::nullopt;
}

HandbookPacker::Placement HandbookPacker::Commit(Placement placement) {
    grid_.Occupy(placement.origin, pieces_[placement.piece].shape);
    std::erase(allowed_, placement.piece);
    return placement;
}

std::optional<HandbookPacker::Placement> HandbookPacker::NextOnShelf() {
    if (waiting_.empty()) return std::nullopt;
    const std::size_t piece = waiting_.front();
    waiting_.pop_front();
    const std::int32_t width = ShapeSize(pieces_[piece].shape).x;
    // The next shelf begins below everything so far, so the tallest piece sets a shelf's height.
    // With 5 columns and pieces of 2x2, the third would need 4 + 2 = 6 columns and goes to (0,2).
    if (cursor_.x + width > grid_.Columns()) cursor_ = {0, grid_.UsedRows()};
    if (!grid_.CanFit(cursor_, pieces_[piece].shape)) {
        // The first piece without room ends the layout, even if a later one would fit.
        waiting_.clear();
        return std::nullopt;
    }
    return Commit({piece, std::exchange(cursor_, cursor_ + Vector2Int{width, 0})});
}

void HandbookPacker::BeginGroup() {
    const std::int32_t group = pieces_[waiting_.front()].group;
    for (; !waiting_.empty() && pieces_[waiting_.front()].group == group; waiting_.pop_front())
        allowed_.push_back(waiting_.front());
    cursor_ = {0, grid_.UsedRows()};
    PlaceWithBeamSearchForUnits();
}

void HandbookPacker::Advance(Vector2Int& cell) const {
    cell = cell.x + 1 < grid_.Columns() ? Vector2Int{cell.x + 1, cell.y} : Vector2Int{0, cell.y + 1};
}

struct HandbookPacker::BeamNode {
    HandbookGrid grid;
    std::deque<Placement> placements;
    float score;
};

// The few best pieces for the branch's first free cell.
std::vector<HandbookPacker::Candidate> HandbookPacker::EnumerateBestCandidatesRestricted(
    const BeamNode& node) const {
    // Each branch walks from the group's first cell, since cursor_ doesn't move during the search.
    // The walk ends because cells below the used rows are free. A shape without its corner cell
    // leaves this cell free, so the next step tries it again.
    Vector2Int cell = cursor_;
    while (node.grid.IsOccupiedSafe(cell)) Advance(cell);
    std::vector<Candidate> candidates;
    for (const std::size_t piece : allowed_) {
        const HandbookShape& shape = pieces_[piece].shape;
        if (std::ranges::count(node.placements, piece, &Placement::piece) == 0 &&
            node.grid.CanFit(cell, shape))
            candidates.push_back(
                {{piece, cell}, node.grid.EvaluatePlacementScoreEnhanced(cell, shape, rules_)});
    }
    KeepBest(candidates, rules_.beamWidth);
    return candidates;
}

// Chooses a group's first few pieces together. It plans nothing when they can't be chained.
void HandbookPacker::PlaceWithBeamSearchForUnits() {
    std::vector<BeamNode> beam{{grid_, {}, 0}};
    // Each step makes at most 4 x 4 = 16 children with the default width and keeps the best 4. A
    // step without children empties the beam: with a depth of 3, a group of two pieces gets no
    // plan and is left to the greedy scan.
    for (std::int32_t depth = 0; depth < rules_.beamDepth; ++depth) {
        std::vector<BeamNode> children;
        for (const BeamNode& node : beam)
            for (const auto& [placement, score] : EnumerateBestCandidatesRestricted(node)) {
                const HandbookShape& shape = pieces_[placement.piece].shape;
                BeamNode& child = children.emplace_back(node);
                child.grid.Occupy(placement.origin, shape);
                child.placements.push_back(placement);
                // Added up over the branch. The piece is in the grid by now, so its cells also
                // count as each other's neighbours, unlike in the ranking of candidates.
                child.score += child.grid.EvaluatePlacementScoreEnhanced(placement.origin, shape, rules_);
            }
        KeepBest(children, rules_.beamWidth);
        beam = std::move(children);
    }
    if (!beam.empty()) planned_ = beam.front().placements;
}

// Of equal scores the earlier piece wins.
std::optional<std::size_t> HandbookPacker::TryPlaceBestCandidateAtForUnits(Vector2Int origin) const {
    std::optional<std::size_t> best;
    float bestScore = 0;
    for (const std::size_t piece : allowed_) {
        if (!grid_.CanFit(origin, pieces_[piece].shape)) continue;
        const float score = grid_.EvaluatePlacementScoreEnhanced(origin, pieces_[piece].shape, rules_);
        // bestScore counts only once there is a best, so the first piece that fits is taken
        // whatever its score.
        if (best && score <= bestScore) continue;
        best = piece;
        bestScore = score;
    }
    return best;
}

// The best piece for the next cell that takes any. It never comes back to a cell.
std::optional<HandbookPacker::Placement> HandbookPacker::PlaceGreedyWithTetrisScoringForUnits() {
    while (cursor_.y < grid_.Rows()) {
        const Vector2Int cell = cursor_;
        // Moved on before the test, so a cell that no piece fits is passed for good.
        Advance(cursor_);
        if (grid_.IsOccupiedSafe(cell)) continue;
        if (const std::optional<std::size_t> best = TryPlaceBestCandidateAtForUnits(cell))
            return Commit({*best, cell});
    }
    // Drops what found no room; Find would otherwise loop forever on the same group.
    allowed_.clear();
    return std::nullopt;
}

}  // namespace game
