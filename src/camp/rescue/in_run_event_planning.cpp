/*
 * Plans a rescue in separate steps that keep no state between calls. The schedule draws a wave for
 * each eligible event from a seeded random source. The placement search then tries every position
 * of the footprint on the board, ranks those where the occupants may be moved, and settles ties by
 * a hash of event, cell, turn and seed. From the chosen placement come the points of the
 * newcomer's entrance. Apart from these, the bounds of the basement tower are measured, and a
 * shortest path around such a rectangle is found over its corners.
 */
#include "camp/rescue/in_run_event_planning.h"

#include "camp/event_objective_grid_unit.h"
#include "catalog/black_board/game_black_board.h"
#include "engine/base/random.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_map_manager.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "field/physics2d/light_composite_collider.h"

#include <algorithm>
#include <array>

namespace game {
namespace {

using Planning = InRunEventPlanning;

// The clearance widens the avoided box on each side. The inset shrinks a box during crossing
// tests, so that paths may touch its edges and corners.
constexpr float BasementAvoidanceClearance = 0.45f, PathVisibilityInset = 0.01f;
// From the board's edge to where the newcomer stops to speak, and from there to where it appears.
constexpr float kEdgeGap = 0.3f, kEntryDistance = 5;

// Draws a wave not yet in the schedule, preferring one without a taken neighbour. With wave 5
// taken and a range of 4 to 7, the free waves are 4, 6 and 7, and 7 is chosen whatever the shuffle
// gives, as 4 and 6 both touch 5.
std::int32_t AllocateTriggerWave(const InRunEventDefinition& definition,
                                 const std::vector<ScheduledInRunEventState>& schedule, Random& random) {
    const auto isUsedWithin = [&](std::int32_t wave, std::int32_t distance) {
        return std::ranges::any_of(
            schedule, [&](const auto& entry) { return std::abs(entry.TriggerWave - wave) <= distance; });
    };
    // Waves count from 1, and a maximum below the minimum still leaves the minimum as a one-wave
    // range.
    const std::int32_t low = std::max(1, definition.MinimumWave);
    std::vector<std::int32_t> free;
    for (std::int32_t wave = low; wave <= std::max(low, definition.MaximumWave); ++wave)
        if (!isUsedWithin(wave, 0)) free.push_back(wave);
    // A full range doesn't drop the event: it shares the lowest wave with another one.
    if (free.empty()) return low;
    random.Shuffle(free);
    // The shuffle has already made the order random, so the first match is a fair draw among the
    // waves that stand apart.
    const auto apart = std::ranges::find_if(free, [&](std::int32_t wave) { return !isUsedWithin(wave, 1); });
    return apart == free.end() ? free.front() : *apart;
}

// An odd number of turns swaps the sides: 3 by 2 becomes 2 by 3.
Vector2Int SizeOf(const InRunEventDefinition& definition, std::int32_t rotationTimes) {
    return rotationTimes % 2 == 0 ? Vector2Int{definition.ObjectiveWidth, definition.ObjectiveHeight}
                                  : Vector2Int{definition.ObjectiveHeight, definition.ObjectiveWidth};
}

// Narrows the part of a segment, from 0 to 1, to where it lies between `low` and `high` on one axis.
bool ClipSegmentAxis(float start, float delta, float low, float high, float& entry, float& exit) {
    // Without movement on this axis a division would blow up; the segment is within the bounds
    // along its whole length or not at all.
    if (std::abs(delta) <= 1e-5f) return start >= low && start <= high;
    const float first = (low - start) / delta, second = (high - start) / delta;
    // A segment running towards lower values meets `high` first, hence the min and max. The range
    // is only ever narrowed, so both axes must work on the same `entry` and `exit`, starting from
    // 0 and 1.
    entry = std::max(entry, std::min(first, second));
    exit = std::min(exit, std::max(first, second));
    return entry <= exit;
}

}  // namespace

// 32-bit FNV-1a, written out because std::hash may differ between platforms. The cast to unsigned
// char keeps bytes above 127 from being sign-extended where char is signed. Changing it would
// change the sides and tie-breaks already given for known seeds.
std::uint32_t Planning::StableHash(std::string_view text) {
    std::uint32_t hash = 2166136261u;
    for (const char c : text) hash = (hash ^ static_cast<unsigned char>(c)) * 16777619u;
    return hash;
}

std::vector<ScheduledInRunEventState> Planning::BuildGuaranteedSchedule(
    const InRunEventPermanentState& progress, const InRunEventRunState& run, std::int32_t seed) {
    // One random source serves all events in catalog order, and each draw sees the waves given
    // before it. Reordering the catalog, or adding an eligible event, can therefore shift the
    // waves of later events for the same seed.
    Random random(static_cast<std::uint32_t>(seed));
    std::vector<ScheduledInRunEventState> schedule;
    for (const InRunEventDefinition& definition : InRunEventCatalog::All())
        if (definition.IsEligibleForRun(&progress, run.BattleOrdinal, run.Difficulty))
            schedule.push_back({definition.EventId, AllocateTriggerWave(definition, schedule, random)});
    // Stable, so events that share a wave keep their catalog order.
    std::ranges::stable_sort(schedule, {}, &ScheduledInRunEventState::TriggerWave);
    return schedule;
}

// ---- where

std::optional<std::vector<GridUnit*>> Planning::TryCollectOccupants(const InRunEventDefinition& definition,
                                                                    Placement placement) {
    // No value means that the placement is impossible, while an empty list means that nothing has
    // to move. Callers must keep the two apart.
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map) return {};
    const Vector2Int size = SizeOf(definition, placement.RotationTimes);
    std::vector<GridUnit*> occupants;
    // Walks the footprint row by row: in one 2 wide, i = 3 is the cell at offset (1, 1).
    for (std::int32_t i = 0; i < size.x * size.y; ++i) {
        const GridTile* tile =
            map->GetTileByGridPos(placement.BasePosition + Vector2Int{i % size.x, i / size.x});
        if (!tile) return {};
        GridUnit* unit = tile->gridUnit.Get();
        if (!unit) continue;
        if (EventObjectiveGridUnit::Is(unit) || ObstaclePlacementRules::IsMovementBlocked(unit) ||
            (unit->UnitType() != GridUnitType::Tower && unit->UnitType() != GridUnitType::Prop))
            return {};
        // A unit covering several cells turns up once for each, but must count as one unit to move
        // in the ranking.
        if (std::ranges::find(occupants, unit) == occupants.end()) occupants.push_back(unit);
    }
    return occupants;
}

std::optional<Planning::Placement> Planning::TryFindProtectedPlacement(const InRunEventDefinition& definition,
                                                                       std::int32_t seed) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map) return {};
    std::optional<Placement> best;
    // The lowest wins: units to move, shallowness, distance from the middle, and a lot.
    std::tuple<std::size_t, std::int32_t, float, std::uint32_t> bestRank;
    // Turning a square footprint changes nothing, so a second pass would only repeat the same
    // cells.
    const std::int32_t orientations = definition.ObjectiveWidth == definition.ObjectiveHeight ? 1 : 2;
    for (std::int32_t turns = 0; turns < orientations; ++turns) {
        // The last base cell that still fits. A footprint larger than the board gives a negative
        // value, and the loops then don't run.
        const Vector2Int room = map->mapSize - SizeOf(definition, turns);
        for (std::int32_t x = 0; x <= room.x; ++x)
            for (std::int32_t y = 0; y <= room.y; ++y) {
                const Placement placement{{x, y}, turns};
                const auto occupants = TryCollectOccupants(definition, placement);
                if (!occupants) continue;
                // Depth is negated because lower ranks win. With room (6, 5), base (3, 2) has
                // depth 2 and squared distance 0.25, and so has (3, 3); if both need equally many
                // units moved, the hash decides.
                const std::tuple rank{
                    occupants->size(), -std::min({x, y, room.x - x, room.y - y}),
                    (placement.BasePosition.ToFloat() - room.ToFloat() / 2).SquaredLength(),
                    StableHash(Format("{0}:{1}:{2}:{3}:{4}", definition.EventId, x, y, turns, seed))};
                if (best && rank >= bestRank) continue;
                best = placement;
                bestRank = rank;
            }
    }
    return best;
}

// Nobody comes from the top.
std::optional<Planning::Entrance> Planning::TryResolvePresentationPositions(
    const InRunEventDefinition& definition, Placement placement) {
    constexpr Vector2 kSides[] = {{-1, 0}, {1, 0}, {0, -1}};
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map || !map->GetTileByGridPos(placement.BasePosition)) return {};
    const Vector2Int cell = placement.BasePosition;
    // The seed plays no part here, so the side can be worked out again from the event and its
    // placement alone.
    const Vector2 side = kSides[StableHash(Format("{0}:({1}, {2}):{3}", definition.EventId, cell.x, cell.y,
                                                  placement.RotationTimes)) %
                                std::size(kSides)];
    const Vector2 first = map->GridPosToWorldPos({0, 0}),
                  last = map->GridPosToWorldPos(map->mapSize - Vector2Int{1, 1});
    // Corner positions are cell centres, so half a unit is added to reach the outer edge. Eight
    // columns one unit apart give 7 / 2 + 0.5 = 4; the stop is then 4.3 from the middle and the
    // entry 9.3.
    const float halfExtent = std::abs(Dot(last - first, side)) / 2 + 0.5f;
    const Vector2 edge = (first + last) / 2 + side * (halfExtent + kEdgeGap);
    const Vector2Int farCell = cell + SizeOf(definition, placement.RotationTimes) - Vector2Int{1, 1};
    return Entrance{edge + side * kEntryDistance, edge,
                    (map->GridPosToWorldPos(cell) + map->GridPosToWorldPos(farCell)) / 2};
}

// ---- around the dragon

std::optional<Rect> Planning::TryGetBasementAvoidanceBounds() {
    GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const SceneObject* dragon =
        board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr;
    if (!dragon) return {};
    std::optional<std::pair<Vector2, Vector2>> corners;
    const auto include = [&](Vector2 center, Vector2 extents) {
        // Flat shapes would drag the bounds towards a place where nothing stands in the way.
        if (std::min(extents.x, extents.y) * 2 <= 0.001f) return;
        const Vector2 low = center - extents, high = center + extents;
        auto& [lowest, highest] = corners ? *corners : corners.emplace(low, high);
        lowest = {std::min(lowest.x, low.x), std::min(lowest.y, low.y)};
        highest = {std::max(highest.x, high.x), std::max(highest.y, high.y)};
    };
    for (LightCompositeCollider2D* collider : dragon->GetAllBelow<LightCompositeCollider2D>(true)) {
        if (collider->IsTrigger()) continue;
        // The shapes are brought up to date before their world bounds are read.
        collider->EnsureRuntimeColliders();
        collider->RefreshRuntimeColliders();
        include(collider->WorldBounds().Center(), collider->WorldBounds().Extents());
    }
    const auto* unit = dragon->TryGet<GridUnit>();
    // The cells' sprite is a fallback for when no solid collider gave any bounds.
    if (const SpriteRenderer* outline =
            !corners && unit && unit->CellsGroup() ? unit->CellsGroup()->SR() : nullptr)
        include(outline->Bounds().center.XY(), outline->Bounds().extents.XY());
    if (!corners) return {};
    const Vector2 margin = Vector2::One() * BasementAvoidanceClearance;
    const Vector2 low = corners->first - margin, size = corners->second + margin - low;
    return Rect{low.x, low.y, size.x, size.y};
}

// A way along an edge, or over a corner, doesn't cross.
bool Planning::SegmentCrossesRectInterior(Vector2 start, Vector2 end, const Rect& rect) {
    // A rectangle too thin for the inset on both sides is tested at full size, as shrinking would
    // turn it inside out.
    const float inset = std::min(rect.width, rect.height) > 2 * PathVisibilityInset ? PathVisibilityInset : 0;
    float entry = 0, exit = 1;
    return ClipSegmentAxis(start.x, end.x - start.x, rect.x + inset, rect.XMax() - inset, entry, exit) &&
           ClipSegmentAxis(start.y, end.y - start.y, rect.y + inset, rect.YMax() - inset, entry, exit);
}

// Dijkstra's algorithm over start, target and the four corners. For a box from (0, 0) to (2, 2),
// going from (-1, 1) to (3, 1) is blocked directly, so the path is (0, 2), (2, 2), (3, 1).
std::vector<Vector2> Planning::TryBuildAvoidancePath(Vector2 start, Vector2 target, const Rect& avoided) {
    struct Node {
        Vector2 position;
        float distance = std::numeric_limits<float>::infinity();
        const Node* previous = nullptr;
        bool isVisited = false;
    };
    std::array<Node, 6> nodes{{{start, 0},
                               {target},
                               {{avoided.x, avoided.y}},
                               {{avoided.x, avoided.YMax()}},
                               {{avoided.XMax(), avoided.YMax()}},
                               {{avoided.XMax(), avoided.y}}}};
    const Node& goal = nodes[1];
    for (;;) {
        // Unvisited nodes sort first because false is less than true. The goal is never marked
        // visited, so there is one to pick until the loop ends.
        Node& nearest = *std::ranges::min_element(nodes, {}, [](const Node& node) {
            return std::pair{node.isVisited, node.distance};
        });
        // Reaching the goal fixes its shortest distance; an infinite one means that nothing left
        // can be reached.
        if (&nearest == &goal || !std::isfinite(nearest.distance)) break;
        nearest.isVisited = true;
        for (Node& node : nodes) {
            const float distance = nearest.distance + Distance(nearest.position, node.position);
            // The small tolerance keeps the way found first when two are equally long but for
            // rounding.
            if (node.isVisited || node.distance <= distance + 0.0001f ||
                SegmentCrossesRectInterior(nearest.position, node.position, avoided))
                continue;
            node.distance = distance;
            node.previous = &nearest;
        }
    }
    std::vector<Vector2> path;
    // Walks back from the goal and stops at the start, which has no previous node and so stays out
    // of the path. An unreached goal has none either, which leaves the path empty.
    for (const Node* node = &goal; node->previous; node = node->previous)
        path.insert(path.begin(), node->position);
    return path;
}

}  // namespace game
