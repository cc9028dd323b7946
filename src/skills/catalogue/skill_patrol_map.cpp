#include "skills/catalogue/skill_patrol_map.h"

#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "skills/catalogue/skill_kit.h"

namespace game {

using namespace skill_kit;

REGISTER_SKILL(Skill_PatrolMap);

namespace {

// Between two corners, in doubled coordinates: those of cell (x, y) are (2x ± 1, 2y ± 1).
struct BoundaryEdge {
    Vector2Int Start, End;
};

// The newest cast is the last, and the guards walk by it. There are two when the Dice have become what the
// player owns.
std::vector<const Skill_PatrolMap*> patrols;
const GlobalSkillEffect reset([] { patrols.clear(); });

std::vector<BoundaryEdge> EdgesOf(const std::vector<Vector2Int>& cells) {
    constexpr Vector2Int kOutwards[] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
    std::vector<BoundaryEdge> edges;
    for (const Vector2Int cell : cells)
        for (const Vector2Int out : kOutwards) {
            if (std::ranges::count(cells, cell + out) > 0) continue;
            const Vector2Int middle = cell + cell + out, along{-out.y, out.x};
            edges.push_back({middle - along, middle + along});
        }
    return edges;
}

// Where two cells meet at a corner the way turns left, and so stays with its own cell.
std::int32_t Preference(const BoundaryEdge& previous, const BoundaryEdge& next) {
    if (next.Start != previous.End) return 0;
    const Vector2Int a = previous.End - previous.Start, b = next.End - next.Start;
    return a.x * b.y - a.y * b.x > 0 ? 3 : a.x * b.x + a.y * b.y > 0 ? 2 : 1;
}

std::vector<Vector2Int> FindLargestBoundaryLoop(std::vector<BoundaryEdge> edges) {
    std::vector<Vector2Int> largest;
    while (!edges.empty()) {
        std::vector<Vector2Int> loop;
        for (auto next = edges.begin();;) {
            const BoundaryEdge edge = *next;
            edges.erase(next);
            loop.push_back(edge.Start);
            if (edge.End == loop.front() || edges.empty()) break;
            next = std::ranges::max_element(
                edges, {}, [&](const BoundaryEdge& other) { return Preference(edge, other); });
        }
        if (loop.size() > largest.size()) largest = std::move(loop);
    }
    return largest;
}

PatrolRoute BuildPatrolPath() {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map || !map->gridTilesMap) return {};
    std::vector<Vector2Int> open;
    for (int x = 0; x < map->gridTilesMap.Width(); ++x)
        for (int y = 0; y < map->gridTilesMap.Height(); ++y)
            if (const GridTile* tile = map->GetTileByGridPos({x, y}); tile && tile->IsUnlocked())
                open.push_back({x, y});
    if (open.empty()) return {};
    const Vector2 first{static_cast<float>(open[0].x), static_cast<float>(open[0].y)};
    return PatrolRoute::Around(
        open, map->GetTileByGridPos(open[0])->Transform().Position().XY() - first * map->cellSize(),
        map->cellSize());
}

}  // namespace

PatrolRoute PatrolRoute::Around(const std::vector<Vector2Int>& cells, Vector2 origin, float cellSize) {
    PatrolRoute route;
    for (const Vector2Int corner : FindLargestBoundaryLoop(EdgesOf(cells)))
        route.patrolPath.push_back(
            origin + Vector2{static_cast<float>(corner.x), static_cast<float>(corner.y)} * cellSize / 2);
    route.patrolLength = cellSize * static_cast<float>(route.patrolPath.size());
    return route;
}

Vector2 PatrolRoute::SamplePath(float distance) const {
    if (patrolLength <= 0) return {};
    const std::size_t count = patrolPath.size();
    const float laps = distance / patrolLength, place = (laps - std::floor(laps)) * static_cast<float>(count);
    const auto index = static_cast<std::size_t>(place);
    const Vector2 from = patrolPath[index % count];
    return from + (patrolPath[(index + 1) % count] - from) * (place - std::floor(place));
}

float PatrolRoute::FindClosestPathDistance(Vector2 position) const {
    float nearest = std::numeric_limits<float>::max(), distance = 0;
    for (std::size_t i = 0; i < patrolPath.size(); ++i) {
        const Vector2 way = position - patrolPath[i],
                      stretch = patrolPath[(i + 1) % patrolPath.size()] - patrolPath[i];
        const float share = Clamp01((way.x * stretch.x + way.y * stretch.y) / stretch.SquaredLength());
        if (const float gap = (way - stretch * share).SquaredLength(); gap < nearest) {
            nearest = gap;
            distance = (static_cast<float>(i) + share) * stretch.Length();
        }
    }
    return distance;
}

Skill_PatrolMap::Skill_PatrolMap(SkillDataSO& data) : ActiveSkill(data) {
    levelState = LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
        if (state != LevelState::Combat) Run(0);
    });
}

Skill_PatrolMap::~Skill_PatrolMap() {
    std::erase(patrols, this);
}

void Skill_PatrolMap::Execute() {
    if (!CheckCanExecute()) return;
    route = BuildPatrolPath();
    if (route.Length() <= 0) return;
    ActiveSkill::Execute();
    const PlayerController* player = Helpers::MainPlayer();
    startDistance = player ? route.FindClosestPathDistance(player->BodyPosition()) : 0;
    activationTime = Helpers::Now();
    std::erase(patrols, this);
    patrols.push_back(this);
    Run(remainingDuration + Value(0, 8));
}

void Skill_PatrolMap::LogicUpdate() {
    ActiveSkill::LogicUpdate();
    Run(remainingDuration - FrameSeconds());
}

void Skill_PatrolMap::Cleanup() {
    levelState.Disconnect();
    Run(0);
}

bool Skill_PatrolMap::IsActive() {
    return !patrols.empty();
}

void Skill_PatrolMap::Run(float seconds) {
    remainingDuration = std::max(0.0f, seconds);
    if (seconds <= 0) std::erase(patrols, this);
}

std::optional<Skill_PatrolMap::PatrolTarget> Skill_PatrolMap::TryResolvePatrolTarget(std::int32_t slotIndex,
                                                                                     std::int32_t activeCount,
                                                                                     float playerMoveSpeed) {
    const Skill_PatrolMap* patrol = IsActive() ? patrols.back() : nullptr;
    if (!patrol || patrol->route.Length() <= 0) return {};
    const std::int32_t guards = std::max(activeCount, 1);
    const float share = static_cast<float>(Clamp(slotIndex, 0, guards - 1)) / static_cast<float>(guards);
    const float speed = std::max(playerMoveSpeed, 0.0f),
                walked = speed * (Helpers::Now() - patrol->activationTime);
    return PatrolTarget{
        patrol->route.SamplePath(patrol->route.Length() * share + patrol->startDistance + walked), speed};
}

}  // namespace game
