/*
 * Steers enemies over a tile grid towards the base by spreading walking costs outwards from its
 * cells and pointing each cell they reach at its cheapest neighbour. MarkDirty merely drops the
 * old field; the next query that goes through EnsureField rebuilds it in a fixed order: masks,
 * base directions, costs, enclosure, directions, as later stages read what earlier ones wrote.
 * Queries turn world positions into cell coordinates, where whole numbers are cell centres, and
 * read the shared arrays. Where walking leads nowhere, they look for a way round the outside or
 * for a route through obstacles, whose own cost map is built on first use.
 */
#include "field/grid/enemy_flow_field.h"

#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <span>

namespace game {
namespace {

constexpr float CardinalMoveCost = 1.0f;
constexpr float DiagonalMoveCost = 1.4142135f;
// A heat counts as lower only by more than this, so that the first route found keeps its cell.
constexpr float HeatCompareEpsilon = 0.0001f;
// Compared with a squared length, so a vector no longer than 0.001 counts as having no direction.
constexpr float DirectionSqrMagnitudeEpsilon = 0.000001f;
// A line that crosses both axes within this goes through the corner.
constexpr float LineCrossEpsilon = 0.000001f;
// Infinity marks cells no route has reached, so any real cost compares as lower without a special
// case.
constexpr float kUnreachable = std::numeric_limits<float>::infinity();

// The four along the axes come first, and so win ties.
constexpr Vector2Int NeighborOffsets[] = {{-1, 0},  {0, -1}, {1, 0},  {0, 1},
                                          {-1, -1}, {-1, 1}, {1, -1}, {1, 1}};

bool IsDirection(Vector2 vector) {
    return vector.SquaredLength() > DirectionSqrMagnitudeEpsilon;
}

Vector2Int Nearest(Vector2 coordinate) {
    return {RoundToInt(coordinate.x), RoundToInt(coordinate.y)};
}

Vector2Int Floor(Vector2 coordinate) {
    return {FloorToInt(coordinate.x), FloorToInt(coordinate.y)};
}

// One axis of a walk along a line: how far along it the next cell border lies.
struct AxisWalk {
    AxisWalk(int cell, float start, float target) {
        const float way = target - start;
        // An axis without movement keeps step 0 and an infinite crossing, so the other axis goes
        // first.
        if (way == 0) return;
        step = way > 0 ? 1 : -1;
        spacing = 1 / std::abs(way);
        // Going up, the next border is the far side of the cell, going down its near side. From
        // 0.5 to 2.5 in cell 0 the first crossing is (1 - 0.5) / 2 = 0.25 and the spacing 0.5, so
        // the next one comes at 0.75.
        crossing = (static_cast<float>(way > 0 ? cell + 1 : cell) - start) / way;
    }
    int Advance() {
        crossing += spacing;
        return step;
    }

    int step = 0;
    float spacing = kUnreachable, crossing = kUnreachable;
};

// The next cell of the ring that lies round the field.
Vector2Int NextOutside(Vector2Int at, Vector2Int last, bool isClockwise) {
    // The ring runs from -1 to last on both axes, and the position given must already lie on it.
    // Clockwise goes up the left side, right along y = last.y, down the right side and back along
    // y = -1. The order of the tests settles which side a corner belongs to.
    const int x = at.x, y = at.y;
    if (isClockwise) {
        if (x == -1 && y < last.y) return {x, y + 1};
        if (y == last.y && x < last.x) return {x + 1, y};
        return x == last.x && y > -1 ? Vector2Int{x, y - 1} : Vector2Int{x - 1, y};
    }
    if (y == -1 && x < last.x) return {x + 1, y};
    if (x == last.x && y < last.y) return {x, y + 1};
    return y == last.y && x > -1 ? Vector2Int{x - 1, y} : Vector2Int{x, y - 1};
}

}  // namespace

EnemyFlowField::EnemyFlowField(GridMapManager* owner) : gridMapManager(owner) {}

void EnemyFlowField::MarkDirty() {
    isDirty = true;
    hasValidField_ = false;
}

// A failed rebuild also clears isDirty, so later calls return false cheaply until MarkDirty is
// called again.
bool EnemyFlowField::EnsureField() {
    return isDirty ? RebuildField() : hasValidField_;
}

bool EnemyFlowField::RebuildField() {
    isDirty = hasValidField_ = false;
    if (!gridMapManager || !gridMapManager->gridTilesMap) return false;
    const GridTilesMap& tiles = gridMapManager->gridTilesMap;
    fieldWidth = tiles.Width();
    fieldHeight = tiles.Height();
    const GridTile* corner = tiles.At(0, 0);
    // The tile at (0, 0) anchors all conversions between world and cell coordinates, so without it
    // there is no field.
    if (!corner) return false;
    cellSize = gridMapManager->cellSize();
    // Positions are divided by the cell size throughout, so zero or less has to stop here.
    if (cellSize <= 0) return false;
    worldOrigin = corner->Transform().Position().XY();

    BuildNavigationGrid();
    // Without a base there is nothing to spread costs from, and the centroid below would divide by
    // zero.
    if (baseCells_.empty()) return false;
    AssignBasementTargetDirections();
    BuildHeatMap(heatMap, false);
    // Has to follow the walking costs, as it asks whether they got as far as the edge of the
    // field.
    isBasementEnclosed = !HasReachableBoundary();
    BuildVectorField();
    return hasValidField_ = true;
}

// Sorts the cells into base, blocked and open ones. Any occupant other than the base or an
// obstacle leaves its cell walkable.
void EnemyFlowField::BuildNavigationGrid() {
    const auto count = static_cast<std::size_t>(fieldWidth * fieldHeight);
    blockedCells.assign(count, false);
    targetCells.assign(count, false);
    targetDirections.assign(count, {});
    obstacleCells.assign(count, nullptr);
    breachTargets.clear();
    breachNextCells.clear();
    // Empty costs tell TryGetBreachRoute to build the breach map anew. The two breach arrays above
    // are cleared with them, so that its resize fills them with fresh entries.
    breachCosts.clear();
    baseCells_.clear();
    hasBlockedCells = false;

    for (int x = 0; x < fieldWidth; ++x)
        for (int y = 0; y < fieldHeight; ++y) {
            const std::size_t index = Index({x, y});
            const GridTile* tile = gridMapManager->gridTilesMap.At(x, y);
            const GridUnitType kind = tile ? tile->OccupantType() : GridUnitType::None;
            if (kind == GridUnitType::Basement) {
                targetCells[index] = true;
                baseCells_.push_back({x, y});
            } else if (!tile || kind == GridUnitType::Obstacle) {
                blockedCells[index] = hasBlockedCells = true;
                // A cell without a tile is blocked but has no obstacle to break, so breach routes
                // cannot pass through it either.
                if (tile) obstacleCells[index] = tile->gridUnit->TryGet<ObstacleBase>();
            }
        }
}

// Base cells point at the middle of the base, so that whoever gets there keeps moving inwards. For
// a base of (4, 4) to (5, 5) the middle is (4.5, 4.5), and (4, 4) gets about (0.71, 0.71). A cell
// exactly in the middle, such as a base of one cell, keeps a zero direction.
void EnemyFlowField::AssignBasementTargetDirections() {
    Vector2 centroid;
    for (const Vector2Int cell : baseCells_) centroid += cell.ToFloat();
    centroid /= static_cast<float>(baseCells_.size());
    for (const Vector2Int cell : baseCells_)
        if (const Vector2 way = centroid - cell.ToFloat(); IsDirection(way))
            targetDirections[Index(cell)] = way.Normalized();
}

// Dijkstra's search from all base cells at once, so each cell ends with the cost of its cheapest
// route to any of them. With allowBreach it also passes through obstacles and records, for each
// cell reached, the next cell and the first obstacle on the way in.
void EnemyFlowField::BuildHeatMap(std::vector<float>& costs, bool allowBreach) {
    costs.assign(blockedCells.size(), kUnreachable);
    settled_.assign(blockedCells.size(), false);
    frontier_.clear();
    const auto comesLater = [](const FrontierEntry& a, const FrontierEntry& b) {
        // The heap functions keep the largest element in front, so the comparison is reversed to
        // bring up the lowest cost. Equal costs come up in order of arrival, which makes the
        // result repeatable.
        return a.cost != b.cost ? a.cost > b.cost : a.arrival > b.arrival;
    };
    std::int32_t arrivals = 0;
    const auto reach = [&](Vector2Int cell, float cost) {
        costs[Index(cell)] = cost;
        frontier_.push_back({cost, arrivals++, cell});
        std::ranges::push_heap(frontier_, comesLater);
    };
    for (const Vector2Int cell : baseCells_) reach(cell, 0);

    // Leaving an obstacle costs more than any walk, so a breach crosses as few of them as it can.
    const auto breachCost = static_cast<float>(fieldWidth * fieldHeight);
    const std::span offsets = std::span(NeighborOffsets).first(allowBreach ? 4 : 8);
    while (!frontier_.empty()) {
        std::ranges::pop_heap(frontier_, comesLater);
        const Vector2Int current = frontier_.back().cell;
        frontier_.pop_back();
        const std::size_t here = Index(current);
        // A cell is pushed again whenever a cheaper route to it turns up, and its older entries
        // stay in the heap. The cheapest comes up first; the others are dropped here.
        if (std::exchange(settled_[here], true)) continue;

        const bool isBreach = allowBreach && IsObstacleCell(current);
        for (const Vector2Int offset : offsets) {
            const Vector2Int next = current + offset;
            const bool isPassable =
                allowBreach ? IsWalkable(next) || IsObstacleCell(next) : CanTraverse(current, next);
            if (!isPassable || settled_[Index(next)]) continue;
            const float stepCost = offset.x != 0 && offset.y != 0 ? DiagonalMoveCost : CardinalMoveCost;
            // In a field of 10 by 10 a breach adds 100, while a shortest walk has at most 99 steps
            // of 1. An obstacle next to the base costs 1, and the cell behind it 1 + 100 + 1 =
            // 102.
            const float cost = stepCost + (isBreach ? breachCost : 0) + costs[here];
            if (costs[Index(next)] <= cost + HeatCompareEpsilon) continue;
            reach(next, cost);
            if (!allowBreach) continue;
            // The search runs outwards but enemies go inwards, so the cell it came from is the one
            // to go to next.
            breachNextCells[Index(next)] = current;
            // Coming out of an obstacle, that is the first one met on the way in; otherwise the
            // cell shares the one of its neighbour. It stays empty where the route crosses none.
            breachTargets[Index(next)] = isBreach ? obstacleCells[here] : breachTargets[here];
        }
    }
}

// The base counts as enclosed if no edge cell has a walking cost. A base cell on the edge has cost
// 0 and so keeps it open.
bool EnemyFlowField::HasReachableBoundary() const {
    const auto isReachable = [&](int x, int y) { return heatMap[Index({x, y})] < kUnreachable; };
    for (int x = 0; x < fieldWidth; ++x)
        if (isReachable(x, 0) || isReachable(x, fieldHeight - 1)) return true;
    for (int y = 0; y < fieldHeight; ++y)
        if (isReachable(0, y) || isReachable(fieldWidth - 1, y)) return true;
    return false;
}

void EnemyFlowField::BuildVectorField() {
    // Starting from the base directions gives base cells their final value and leaves cells that
    // cannot be reached at zero.
    vectorField = targetDirections;
    for (int x = 0; x < fieldWidth; ++x)
        for (int y = 0; y < fieldHeight; ++y) {
            const Vector2Int cell{x, y};
            float best = heatMap[Index(cell)];
            if (targetCells[Index(cell)] || best == kUnreachable) continue;
            Vector2Int way;
            for (const Vector2Int offset : NeighborOffsets) {
                // CanTraverse gives the same answer in both directions, so a cell that was reached
                // finds at least the neighbour it was reached from, which is cheaper.
                if (!CanTraverse(cell, cell + offset)) continue;
                // Compares the neighbour's cost alone, without the step to it. With the base at
                // (0, 0) and open ground, cell (2, 1) costs 2.41; (1, 1) at 1.41 is found first,
                // then (1, 0) at 1 replaces it, and the direction is diagonal.
                if (const float heat = heatMap[Index(cell + offset)]; heat + HeatCompareEpsilon < best) {
                    best = heat;
                    way = offset;
                }
            }
            vectorField[Index(cell)] = way.ToFloat().Normalized();
        }
}

bool EnemyFlowField::Contains(Vector2Int cell) const {
    return cell.x >= 0 && cell.y >= 0 && cell.x < fieldWidth && cell.y < fieldHeight;
}

bool EnemyFlowField::IsWalkable(Vector2Int cell) const {
    return Contains(cell) && !blockedCells[Index(cell)];
}

bool EnemyFlowField::IsObstacleCell(Vector2Int cell) const {
    return Contains(cell) && obstacleCells[Index(cell)];
}

bool EnemyFlowField::CanTraverse(Vector2Int current, Vector2Int next) const {
    if (!IsWalkable(current) || !IsWalkable(next)) return false;
    const bool isDiagonal = std::abs(next.x - current.x) == 1 && std::abs(next.y - current.y) == 1;
    // A diagonal step needs both cells beside it free, so that nobody cuts across the corner of a
    // stone. The distance is not checked: callers must pass the same cell or neighbouring ones.
    return !isDiagonal || (IsWalkable({next.x, current.y}) && IsWalkable({current.x, next.y}));
}

// Positions outside are clamped to the nearest edge cell, so the rounded result is a valid index.
// With 10 columns, 12.5 becomes 9.
Vector2 EnemyFlowField::FieldCoordinate(Vector2 worldPosition) const {
    const Vector2 coordinate = (worldPosition - worldOrigin) / cellSize;
    return {Clamp(coordinate.x, 0.0f, static_cast<float>(fieldWidth - 1)),
            Clamp(coordinate.y, 0.0f, static_cast<float>(fieldHeight - 1))};
}

bool EnemyFlowField::TryGetFieldCoordinate(Vector2 worldPosition, Vector2& fieldCoordinate) const {
    fieldCoordinate = FieldCoordinate(worldPosition);
    return true;
}

// Fails for blocked and cut-off cells, and also for a base cell in the very middle, whose
// direction is zero.
bool EnemyFlowField::TryGetCellDirection(Vector2Int cell, Vector2& direction) const {
    if (!IsWalkable(cell) || heatMap[Index(cell)] == kUnreachable) return false;
    direction = vectorField[Index(cell)];
    return IsDirection(direction);
}

Vector2 EnemyFlowField::GetInterpolationSample(Vector2Int sampleCell, Vector2Int referenceCell,
                                               Vector2 fallbackDirection) const {
    // A sample that cannot be entered directly from the enemy's own cell must not pull on it, or
    // the blend would lead it against a stone or round a blocked corner.
    const bool counts = CanTraverse(referenceCell, sampleCell) && heatMap[Index(sampleCell)] < kUnreachable;
    return counts ? vectorField[Index(sampleCell)] : fallbackDirection;
}

bool EnemyFlowField::TryGetInterpolatedDirection(Vector2 worldPosition, Vector2& direction) {
    direction = {};
    if (!EnsureField()) return false;
    const Vector2 at = FieldCoordinate(worldPosition);
    const Vector2Int reference = Nearest(at);
    Vector2 fallback;
    if (!TryGetCellDirection(reference, fallback)) {
        Vector2 waypoint;
        // A finite cost here means the middle of the base, where there is nowhere left to go. Only
        // a cell without a walking cost sends the enemy round the field.
        if (heatMap[Index(reference)] < kUnreachable || !TryGetWayAround(worldPosition, waypoint))
            return false;
        direction = (waypoint - worldPosition).Normalized();
        return true;
    }

    // From outside one comes before the middle of a gap between stones, and goes straight in. Two who still
    // aimed at its middle there would wedge.
    const Vector2 coordinate = (worldPosition - worldOrigin) / cellSize;
    const Vector2Int outside = Nearest(coordinate) - reference;
    // Applies straight before one side, not diagonally off a corner, and more than one cell away
    // from the centre of the edge cell.
    if ((outside.x == 0) != (outside.y == 0) && Distance(coordinate, reference.ToFloat()) > 1) {
        const Vector2Int along = outside.x == 0 ? Vector2Int{1, 0} : Vector2Int{0, 1};
        // Aims two cells further in than the edge cell. From (-2.2, 3.3) the edge cell is (0, 3)
        // and the aim (2, 3), so the way in is nearly straight.
        const Vector2 behind = reference.ToFloat() - outside.ToFloat().Normalized() * 2;
        for (const Vector2Int beside : {reference + along, reference - along})
            if (Contains(beside) && !IsWalkable(beside)) {
                direction = (behind - coordinate).Normalized();
                return true;
            }
    }

    const Vector2Int low = Floor(at);
    // On the last row or column the upper neighbour would lie outside, so the cell is blended with
    // itself.
    const Vector2Int high{std::min(low.x + 1, fieldWidth - 1), std::min(low.y + 1, fieldHeight - 1)};
    const Vector2 share = at - low.ToFloat();
    const auto blendRow = [&](int y) {
        // Weights the four cells around the position by closeness. At (2.3, 4) cell (2, 4) counts
        // for 0.7 and (3, 4) for 0.3, while the row above has no weight.
        return LerpUnclamped(GetInterpolationSample({low.x, y}, reference, fallback),
                             GetInterpolationSample({high.x, y}, reference, fallback), Clamp01(share.x));
    };
    const Vector2 blend = LerpUnclamped(blendRow(low.y), blendRow(high.y), Clamp01(share.y));
    // Opposite directions can cancel out, and the direction of the enemy's own cell then decides.
    direction = IsDirection(blend) ? blend.Normalized() : fallback;
    return true;
}

bool EnemyFlowField::HasClearLineOfSight(Vector2 startWorldPosition, Vector2 targetWorldPosition) {
    if (!EnsureField()) return false;
    // Shifted by a half, cell (x, y) reaches from x to x + 1.
    constexpr Vector2 kHalf{0.5f, 0.5f};
    const Vector2 start = FieldCoordinate(startWorldPosition) + kHalf;
    const Vector2 target = FieldCoordinate(targetWorldPosition) + kHalf;
    if (!IsWalkable(Floor(start)) || !IsWalkable(Floor(target))) return false;
    if (!hasBlockedCells) return true;
    if (!IsLineWalkable(Floor(start), Floor(target), start, target)) return false;
    // Whoever walks exactly along the border of two rows or columns needs both: it would meet the corner of a
    // stone in the other one head-on, and never get past.
    const auto runsAlongBorder = [](float from, float to) { return from == to && from == std::floor(from); };
    // Each axis that runs along a border becomes 1. From (3, 1.5) to (3, 6.5) this is (1, 0), so
    // column 2 is walked as well as column 3. Clamping and the half shift keep such a border at 1
    // or more, so the second line stays inside the field.
    const Vector2Int beside{runsAlongBorder(start.x, target.x), runsAlongBorder(start.y, target.y)};
    return beside == Vector2Int() || IsLineWalkable(Floor(start) - beside, Floor(target) - beside,
                                                    start - beside.ToFloat(), target - beside.ToFloat());
}

// Goes from cell to cell in the order in which the line crosses their borders, and stops at the
// first step CanTraverse refuses. The start cell itself is not tested, so the caller has to do
// that.
bool EnemyFlowField::IsLineWalkable(Vector2Int startCell, Vector2Int targetCell, Vector2 startCellCoordinate,
                                    Vector2 targetCellCoordinate) const {
    AxisWalk x(startCell.x, startCellCoordinate.x, targetCellCoordinate.x);
    AxisWalk y(startCell.y, startCellCoordinate.y, targetCellCoordinate.y);
    for (Vector2Int current = startCell; current != targetCell;) {
        // An axis that has arrived stays: the middle of a large base is a corner of four cells, and a line
        // that ends exactly there would step past its cell.
        if (current.x == targetCell.x) x.crossing = kUnreachable;
        if (current.y == targetCell.y) y.crossing = kUnreachable;
        // Crossing both borders together is a diagonal step, for which CanTraverse also wants both
        // side cells free. If both crossings are infinite the difference is not a number and this
        // is false.
        const bool isCorner = std::abs(x.crossing - y.crossing) <= LineCrossEpsilon;
        const bool isXFirst = x.crossing < y.crossing;
        Vector2Int next = current;
        if (isCorner || isXFirst) next.x += x.Advance();
        if (isCorner || !isXFirst) next.y += y.Advance();
        // An axis that has not arrived but has step 0 would leave the cell unchanged and the loop
        // running for ever.
        if (next == current || !CanTraverse(current, next)) return false;
        current = next;
    }
    return true;
}

// An enemy outside the field, before a cell that leads nowhere, walks round it to the open cell from which it
// reaches the base soonest. Whoever went straight on would be stuck as soon as it is level with the base.
bool EnemyFlowField::TryGetWayAround(Vector2 worldPosition, Vector2& waypoint) const {
    const Vector2Int last{fieldWidth, fieldHeight}, first{-1, -1};
    const Vector2Int nearest = Nearest((worldPosition - worldOrigin) / cellSize);
    // Brings far positions onto the ring one cell outside the field, while positions inside keep
    // their cell.
    Vector2Int start{std::clamp(nearest.x, first.x, last.x), std::clamp(nearest.y, first.y, last.y)};
    // Inside, at the edge, it is on a stone or before some, and first goes out again by the shortest way.
    Vector2Int out;
    if (Contains(start)) {
        const Vector2 within = (worldPosition - worldOrigin) / cellSize - start.ToFloat();
        float farthest = -kUnreachable;
        for (const Vector2Int side : std::span(NeighborOffsets).first(4))
            if (const float way = Dot(within, side.ToFloat()); !Contains(start + side) && way > farthest) {
                farthest = way;
                out = side;
            }
        // No side leads out, so the cell is not at the edge and there is no way round from it.
        if (out == Vector2Int()) return false;
        start += out;
    }
    float least = kUnreachable;
    for (const bool isClockwise : {true, false}) {
        std::optional<Vector2Int> corner;
        Vector2Int at = start;
        // The ring has 2 * (width + height + 2) cells, so this visits all but the start. The start
        // is left out because callers come here when the cell before it leads nowhere.
        for (int steps = 1; steps < 2 * (last.x + last.y + 2); ++steps) {
            at = NextOutside(at, last, isClockwise);
            const bool isCorner = (at.x == first.x || at.x == last.x) && (at.y == first.y || at.y == last.y);
            if (isCorner && !corner) corner = at;
            const Vector2Int beside{std::clamp(at.x, 0, last.x - 1), std::clamp(at.y, 0, last.y - 1)};
            // A corner touches the field only diagonally, so nobody can go in from there.
            if (isCorner || heatMap[Index(beside)] == kUnreachable) continue;
            // Each direction offers its first open cell, priced by the steps round the ring plus
            // the walk from there. At equal cost the clockwise way stays.
            if (const float cost = heatMap[Index(beside)] + static_cast<float>(steps); cost < least) {
                least = cost;
                // One cell further out, beyond those who are going in.
                const Vector2Int turn = corner.value_or(at);
                const Vector2Int beyond{(turn.x == last.x) - (turn.x == first.x),
                                        (turn.y == last.y) - (turn.y == first.y)};
                waypoint = worldOrigin + (turn + beyond).ToFloat() * cellSize;
            }
            break;
        }
    }
    // Close to the stones it would press from the side upon whoever is going in, and hold both up for ever.
    const Vector2 away = (worldPosition - worldOrigin) / cellSize - FieldCoordinate(worldPosition);
    // From (-0.9, 3) this gives (-1, 0), so the enemy first backs off to (-1.9, 3). The way round
    // follows once it is 1.5 cells clear.
    if (out == Vector2Int() && away.Length() < 1.5f) out = Nearest(away.Normalized());
    if (out != Vector2Int()) waypoint = worldPosition + out.ToFloat() * cellSize;
    // The waypoint may have been written even when this is false, so callers must look at the
    // result first.
    return least < kUnreachable;
}

bool EnemyFlowField::TryGetBreachRoute(Vector2 worldPosition, ObstacleBase*& obstacle,
                                       Vector2& approachPosition) {
    obstacle = nullptr;
    approachPosition = worldPosition;
    if (!EnsureField()) return false;
    const Vector2Int cell = Nearest(FieldCoordinate(worldPosition));
    const std::size_t here = Index(cell);
    // Whoever can walk to the base has no need to break anything.
    if (heatMap[here] < kUnreachable) return false;
    // Only who is shut in has to; whoever is on a stone is pushed off it.
    Vector2 waypoint;
    if (!isBasementEnclosed && (!IsWalkable(cell) || TryGetWayAround(worldPosition, waypoint))) return false;

    // The second search runs once per rebuild, and only when somebody needs it. The arrays need
    // their size first, as BuildHeatMap writes them by index.
    if (breachCosts.empty()) {
        breachTargets.resize(blockedCells.size());
        breachNextCells.resize(blockedCells.size());
        BuildHeatMap(breachCosts, true);
    }
    if (breachCosts[here] == kUnreachable) return false;
    // Whoever stands on an obstacle gets that one, otherwise the first one on the route inwards.
    ObstacleBase* first = obstacleCells[here] ? obstacleCells[here].Get() : breachTargets[here].Get();
    if (!first || first->IsDead()) return false;
    obstacle = first;
    // The next cell of the route, which need not be the obstacle: with open cells in between, the
    // enemy is led up to it one by one.
    approachPosition = worldOrigin + breachNextCells[here].ToFloat() * cellSize;
    return true;
}

bool EnemyFlowField::TryGetWayOutOfObstacles(Vector2 worldPosition, float radius, Vector2& place) {
    if (!EnsureField()) return false;
    const Vector2 at = (worldPosition - worldOrigin) / cellSize;
    if (!IsObstacleCell(Nearest(at))) return false;
    // How far from a cell's centre a body of this radius may stand and still fit inside, in cells.
    // Radius 0.6 with cell size 2 leaves 0.2; a body wider than the cell is put exactly in the
    // middle.
    const float room = std::max(0.0f, 0.5f - radius / cellSize);
    float least = kUnreachable;
    // Goes one cell beyond each edge, so that somebody on an edge stone can also be put outside
    // the field.
    for (int x = -1; x <= fieldWidth; ++x)
        for (int y = -1; y <= fieldHeight; ++y) {
            const GridTile* tile = gridMapManager->gridTilesMap.At(x, y);
            const GridUnitType kind = tile ? tile->OccupantType() : GridUnitType::None;
            // A place without a tile counts as free here, although the navigation grid treats it
            // as blocked. Base cells do not count.
            if (kind != GridUnitType::None && kind != GridUnitType::UnlockChunk) continue;
            const Vector2 middle = Vector2Int{x, y}.ToFloat();
            // The nearest point that leaves room for the body. From (3.4, 5) with room 0.2, free
            // cell (4, 5) offers (3.8, 5) at distance 0.4.
            const Vector2 nearest{std::clamp(at.x, middle.x - room, middle.x + room),
                                  std::clamp(at.y, middle.y - room, middle.y + room)};
            if (const float way = Distance(at, nearest); way < least) {
                least = way;
                place = worldOrigin + nearest * cellSize;
            }
        }
    return least < kUnreachable;
}

}  // namespace game
