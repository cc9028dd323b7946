#include "ui/handbook/handbook_packing.h"

#include "engine/registry/type_info.h"

#include <algorithm>

namespace game {
namespace {

constexpr float kWeightFullRow = 120, kWeightDensity = 8, kWeightCompact = 6, kWeightAdjacency = 12,
                kWeightHolesPenalty = 40;
constexpr std::size_t kBeamWidth = 4, kBeamDepth = 3;
constexpr Vector2Int kSides[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};

bool Holds(const HandbookShape& shape, Vector2Int cell) {
    return std::ranges::find(shape, cell) != shape.end();
}

template <class T>
void KeepBest(std::vector<T>& all) {
    std::ranges::stable_sort(all, std::ranges::greater(), &T::score);
    if (all.size() > kBeamWidth) all.erase(all.begin() + kBeamWidth, all.end());
}

}  // namespace

// The name spells the shape as its picture shows it: "s3x2_011110", a digit for each cell from the top row
// on.
HandbookShape EnumToShape(GridCellsShape shape) {
    const std::string name = EnumName(shape);
    if (!name.starts_with('s')) return {{0, 0}};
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

// ---- the grid

bool HandbookGrid::IsOccupied(Vector2Int cell) const {
    return cell.x >= 0 && cell.x < columns_ && cell.y >= 0 && cell.y < UsedRows() &&
           cells_[static_cast<std::size_t>(cell.y * columns_ + cell.x)];
}

bool HandbookGrid::CanFit(Vector2Int origin, const HandbookShape& shape) const {
    return std::ranges::all_of(
        shape, [&](Vector2Int at) { return origin.x + at.x < columns_ && !IsOccupied(origin + at); });
}

void HandbookGrid::Occupy(Vector2Int origin, const HandbookShape& shape) {
    cells_.resize(static_cast<std::size_t>(std::max(UsedRows(), origin.y + ShapeSize(shape).y) * columns_));
    for (const Vector2Int at : shape)
        cells_[static_cast<std::size_t>((origin.y + at.y) * columns_ + origin.x + at.x)] = true;
}

float HandbookGrid::EvaluatePlacementScore(Vector2Int origin, const HandbookShape& shape) const {
    const auto isFilled = [&](Vector2Int cell) { return IsOccupied(cell) || Holds(shape, cell - origin); };
    const auto neighbours = [&](Vector2Int cell) {
        return static_cast<float>(
            std::ranges::count_if(kSides, [&](Vector2Int side) { return IsOccupied(cell + side); }));
    };
    const Vector2Int size = ShapeSize(shape);
    float fullRows = 0, filled = 0, adjacency = 0, holes = 0;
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
    for (const Vector2Int at : shape) adjacency += neighbours(origin + at);
    const auto area = static_cast<float>(size.x * size.y);
    return kWeightFullRow * fullRows + kWeightDensity * filled / area + kWeightCompact / area +
           kWeightAdjacency * adjacency - kWeightHolesPenalty * holes;
}

// ---- the packer

HandbookPacker::HandbookPacker(std::vector<Piece> pieces, std::int32_t columns, Layout layout)
    : pieces_(std::move(pieces)), layout_(layout), grid_(columns) {
    for (std::size_t i = 0; i < pieces_.size(); ++i)
        if (ShapeSize(pieces_[i].shape).x <= columns) waiting_.push_back(i);
    std::ranges::stable_sort(waiting_, {}, [this](std::size_t i) { return pieces_[i].group; });
}

std::optional<HandbookPacker::Placement> HandbookPacker::Next() {
    if (planned_.empty() && allowed_.empty()) {
        if (waiting_.empty()) return std::nullopt;
        if (layout_ == Layout::Shelves) return NextOnShelf();
        BeginGroup();
    }
    if (planned_.empty()) return PlaceGreedily();
    const Placement placement = planned_.front();
    planned_.pop_front();
    return Commit(placement);
}

HandbookPacker::Placement HandbookPacker::Commit(Placement placement) {
    grid_.Occupy(placement.origin, pieces_[placement.piece].shape);
    std::erase(allowed_, placement.piece);
    return placement;
}

HandbookPacker::Placement HandbookPacker::NextOnShelf() {
    const std::size_t piece = waiting_.front();
    waiting_.pop_front();
    const std::int32_t width = ShapeSize(pieces_[piece].shape).x;
    if (cursor_.x + width > grid_.Columns()) cursor_ = {0, grid_.UsedRows()};
    return Commit({piece, std::exchange(cursor_, cursor_ + Vector2Int{width, 0})});
}

void HandbookPacker::BeginGroup() {
    const std::int32_t group = pieces_[waiting_.front()].group;
    for (; !waiting_.empty() && pieces_[waiting_.front()].group == group; waiting_.pop_front())
        allowed_.push_back(waiting_.front());
    cursor_ = {0, grid_.UsedRows()};
    PlaceWithBeamSearch();
}

void HandbookPacker::Advance(Vector2Int& cell) const {
    cell = cell.x + 1 < grid_.Columns() ? Vector2Int{cell.x + 1, cell.y} : Vector2Int{0, cell.y + 1};
}

// Chooses a group's first few pieces together. It plans nothing when they can't be chained.
void HandbookPacker::PlaceWithBeamSearch() {
    struct BeamNode {
        HandbookGrid grid;
        std::deque<Placement> placements;
        float score;
    };
    struct Candidate {
        std::size_t piece;
        float score;
    };
    std::vector<BeamNode> beam{{grid_, {}, 0}};
    for (std::size_t depth = 0; depth < kBeamDepth; ++depth) {
        std::vector<BeamNode> children;
        for (const BeamNode& node : beam) {
            Vector2Int cell = cursor_;
            while (node.grid.IsOccupied(cell)) Advance(cell);
            std::vector<Candidate> candidates;
            for (const std::size_t piece : allowed_)
                if (std::ranges::count(node.placements, piece, &Placement::piece) == 0 &&
                    node.grid.CanFit(cell, pieces_[piece].shape))
                    candidates.push_back(
                        {piece, node.grid.EvaluatePlacementScore(cell, pieces_[piece].shape)});
            KeepBest(candidates);
            for (const Candidate& candidate : candidates) {
                BeamNode& child = children.emplace_back(node);
                child.grid.Occupy(cell, pieces_[candidate.piece].shape);
                child.placements.push_back({candidate.piece, cell});
                child.score += child.grid.EvaluatePlacementScore(cell, pieces_[candidate.piece].shape);
            }
        }
        KeepBest(children);
        beam = std::move(children);
    }
    if (!beam.empty()) planned_ = beam.front().placements;
}

// The best piece for the next cell that takes any. An empty row takes every piece, so this ends.
HandbookPacker::Placement HandbookPacker::PlaceGreedily() {
    for (;; Advance(cursor_)) {
        if (grid_.IsOccupied(cursor_)) continue;
        std::optional<std::size_t> best;
        float bestScore = 0;
        for (const std::size_t piece : allowed_) {
            if (!grid_.CanFit(cursor_, pieces_[piece].shape)) continue;
            const float score = grid_.EvaluatePlacementScore(cursor_, pieces_[piece].shape);
            if (best && score <= bestScore) continue;
            best = piece;
            bestScore = score;
        }
        if (best) return Commit({*best, cursor_});
    }
}

}  // namespace game
