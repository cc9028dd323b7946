#include "field/obstacles/unlock_chunk_manager.h"

#include "economy/coin_manager.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "mechanics/links/link_manager.h"
#include "meta/meta_progress_runtime.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(UnlockChunkManager)
    .Field("requiredChunksToOpen", &UnlockChunkManager::requiredChunksToOpen)
    .Field("maxSelectedChunks", &UnlockChunkManager::maxSelectedChunks)
    .Field("openPhaseDelay", &UnlockChunkManager::openPhaseDelay)
    .Field("endOpenPhaseDelay", &UnlockChunkManager::endOpenPhaseDelay);

Event<> UnlockChunkManager::OnAllRequiredChunksOpened;
Event<std::int32_t, std::int32_t> UnlockChunkManager::OnChunkProgressUpdated;

namespace {

using Cells = UnlockChunkManager::Cells;

constexpr std::string_view kChunkTemplate = "Prefabs/Obstacles/UnlockChunkBase";
constexpr Vector2Int Directions[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
constexpr Vector2Int kDiagonals[] = {{1, 1}, {1, -1}, {-1, -1}, {-1, 1}};
// An upgrade opens these before the first round, in this order.
constexpr Vector2Int kBonusCells[] = {{3, 6}, {3, 1}, {8, 1}, {8, 6}};
// Scores this close count as equal.
constexpr float kTie = 0.0001f;

// Null while there is no board with tiles.
GridMapManager* TryGetReadyBoard() {
    GridMapManager* board = GridMapManager::TryGetExisting();
    if (!board || board->mapSize.x <= 0 || board->mapSize.y <= 0 || board->gridTiles.empty()) return nullptr;
    if (Vector2Int{board->gridTilesMap.Width(), board->gridTilesMap.Height()} != board->mapSize)
        board->InitGridTilesMap();
    return board;
}

// One cell on a board of odd sides, up to four on an even one.
Cells CenterSeeds(Vector2Int size) {
    Cells seeds;
    for (const int y : {(size.y - 1) / 2, size.y / 2})
        for (const int x : {(size.x - 1) / 2, size.x / 2}) seeds.Add({x, y});
    return seeds;
}

bool IsLocked(const GridMapManager& board, Vector2Int cell) {
    const GridTile* tile = board.GetTileByGridPos(cell);
    return tile && !tile->IsUnlocked();
}

UnlockChunkUnit* ChunkAt(const GridMapManager& board, Vector2Int cell) {
    return IsLocked(board, cell) ? board.GetTileByGridPos(cell)->gridUnit->TryGet<UnlockChunkUnit>()
                                 : nullptr;
}

float CountOpenAround(Vector2Int cell, const Cells& open, std::span<const Vector2Int> steps) {
    return static_cast<float>(
        std::ranges::count_if(steps, [&](Vector2Int step) { return open.Contains(cell + step); }));
}

float CalculateConnectivityScore(Vector2Int cell, const Cells& open) {
    return 0.25f * CountOpenAround(cell, open, Directions);
}

// Prefers cells that lengthen a straight run of open ones.
float CalculateDirectionalContinuity(Vector2Int cell, const Cells& open) {
    float continuity = 0;
    for (const Vector2Int step : Directions)
        if (open.Contains(cell + step)) continuity += open.Contains(cell + step * 2) ? 0.5f : 0.25f;
    return Clamp01(continuity);
}

// 1 in the middle of the board, 0 in its corners.
float CalculateDistanceFromCenter(Vector2Int cell, Vector2Int mapSize) {
    const Vector2 middle = (mapSize - Vector2Int{1, 1}).ToFloat() / 2;
    return 1 - Distance(cell.ToFloat(), middle) / middle.Length();
}

float CalculateEdgeSmoothness(Vector2Int cell, const Cells& open) {
    return 0.125f * (CountOpenAround(cell, open, Directions) + CountOpenAround(cell, open, kDiagonals));
}

float CalculateShapeRegularityScore(Vector2Int cell, const Cells& open, Vector2Int mapSize) {
    return (CalculateDirectionalContinuity(cell, open) + CalculateDistanceFromCenter(cell, mapSize) +
            CalculateEdgeSmoothness(cell, open)) /
           3;
}

void PersistSkippedOpenPhase() {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves || saves->IsReloadingScene()) return;
    try {
        if (saves->SaveLevel()) saves->SaveAutoSave(false);
    } catch (const std::exception& failure) {
        GameLog::LogError(
            std::string("UnlockChunkManager.PersistSkippedOpenPhase: 保存跳过开地块状态失败 -> ") +
            failure.what());
    }
}

}  // namespace

void UnlockChunkManager::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, &UnlockChunkManager::HandleLevelState);
}

void UnlockChunkManager::OnDisable() {
    LevelManager::OnSwitchLevelState.Remove(this, &UnlockChunkManager::HandleLevelState);
}

void UnlockChunkManager::HandleLevelState(LevelState state) {
    if (state == LevelState::Standby) OpenInitialChunks();
    if (state != LevelState::OpenChunk) return EndOpenPhase();
    PrepareOpenPhasePreview();
    StartOpenPhaseWithDelay(openPhaseDelay);
}

void UnlockChunkManager::RegisterChunk(UnlockChunkUnit* chunk) {
    if (!chunk || std::ranges::find(emptyChunks, Ref(chunk)) != emptyChunks.end()) return;
    emptyChunks.emplace_back(chunk);
    chunk->OnChunkOpened.Add(this, &UnlockChunkManager::HandleChunkOpened);
}

void UnlockChunkManager::UnregisterChunk(UnlockChunkUnit* chunk) {
    if (!chunk) return;
    chunk->OnChunkOpened.Remove(this, &UnlockChunkManager::HandleChunkOpened);
    std::erase(emptyChunks, Ref(chunk));
}

UnlockChunkUnit* UnlockChunkManager::CreateChunk(Vector2 position) {
    SceneObject& object = Instantiate(*Load<SceneObject>(kChunkTemplate), position, {}, &Object());
    object.SetName("UnlockChunkBase");
    auto* unit = object.TryGet<GridUnit>();
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (unit && board)
        for (const Vector2Int cell : unit->CellsGroup()->GetAllValidGridPos())
            if (GridTile* tile = board->GetTileByWorldPos(unit->CellsGroup()->GridPosToWorldPos(cell)))
                tile->SetGridUnit(unit);
    return object.TryGet<UnlockChunkUnit>();
}

void UnlockChunkManager::RefreshCenterConnectedOpenPositions() {
    centerConnectedOpenPositions.clear();
    const GridMapManager* board = TryGetReadyBoard();
    if (!board) return;
    for (const Vector2Int seed : CenterSeeds(board->mapSize)) {
        std::vector<Vector2Int> queue{seed};
        for (std::size_t next = 0; next < queue.size(); ++next) {
            const Vector2Int cell = queue[next];
            const GridTile* tile = board->GetTileByGridPos(cell);
            if (!tile || !tile->IsUnlocked() || !centerConnectedOpenPositions.Add(cell)) continue;
            for (const Vector2Int step : Directions) queue.push_back(cell + step);
        }
    }
}

Cells UnlockChunkManager::SelectOptimalEdgePositions(const Cells& frontier, const Cells& open,
                                                     Vector2Int mapSize, std::int32_t count) {
    const auto wanted = static_cast<std::size_t>(std::max(count, 0));
    if (wanted >= frontier.size()) return frontier;
    struct Scored {
        Vector2Int cell;
        float score;
    };
    std::vector<Scored> scored;
    for (const Vector2Int cell : frontier)
        scored.push_back({cell, 0.6f * CalculateConnectivityScore(cell, open) +
                                    0.4f * CalculateShapeRegularityScore(cell, open, mapSize)});
    std::ranges::stable_sort(scored, std::greater(), &Scored::score);

    Cells offer;
    for (auto first = scored.begin(); offer.size() < wanted;) {
        const auto last =
            std::find_if(first, scored.end(), [&](const Scored& s) { return first->score - s.score > kTie; });
        std::span group(first, last);
        Random::Shared().Shuffle(group);
        for (const Scored& entry : group)
            if (offer.size() < wanted) offer.Add(entry.cell);
        first = last;
    }
    return offer;
}

void UnlockChunkManager::RebuildSelectableChunks() {
    currentInnerRing.clear();
    selectedInnerRing.clear();
    if (const GridMapManager* board = TryGetReadyBoard()) {
        for (const Vector2Int cell : centerConnectedOpenPositions)
            for (const Vector2Int step : Directions)
                if (IsLocked(*board, cell + step)) currentInnerRing.Add(cell + step);
        if (centerConnectedOpenPositions.empty())
            for (const Vector2Int seed : CenterSeeds(board->mapSize))
                if (IsLocked(*board, seed)) currentInnerRing.Add(seed);
        const MetaProgressRuntime* upgrades = MetaProgressRuntime::TryGetExisting();
        const std::int32_t count =
            upgrades ? upgrades->ResolveMaxSelectedChunks(maxSelectedChunks) : maxSelectedChunks;
        selectedInnerRing =
            SelectOptimalEdgePositions(currentInnerRing, centerConnectedOpenPositions, board->mapSize, count);
    }
    ApplyChunkInteractability(isInOpenPhase);
}

bool UnlockChunkManager::CanChunkBeOpened(const UnlockChunkUnit& chunk) const {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!board || chunk.IsOpened() || !chunk.GetGridUnit()) return false;
    const GridCellsGroup& cells = *chunk.GetGridUnit()->CellsGroup();
    return std::ranges::any_of(cells.GetAllValidGridPos(), [&](Vector2Int cell) {
        return selectedInnerRing.Contains(board->WorldPosToGridPos(cells.GridPosToWorldPos(cell)));
    });
}

void UnlockChunkManager::ApplyChunkInteractability(bool isEnabled) {
    for (const Ref<UnlockChunkUnit>& chunk : emptyChunks)
        if (chunk) chunk->SetInteractable(isEnabled && CanChunkBeOpened(*chunk));
}

void UnlockChunkManager::PrepareOpenPhase(bool enableInteraction) {
    isInOpenPhase = enableInteraction;
    openedChunksCount = 0;
    OpenInitialChunks();
    RefreshCenterConnectedOpenPositions();
    RebuildSelectableChunks();
    const MetaProgressRuntime* upgrades = MetaProgressRuntime::TryGetExisting();
    const std::int32_t required =
        upgrades ? upgrades->ResolveRequiredChunksToOpen(requiredChunksToOpen) : requiredChunksToOpen;
    currentRequiredChunksToOpen = std::min(required, static_cast<std::int32_t>(selectedInnerRing.size()));
    OnChunkProgressUpdated.Raise(0, currentRequiredChunksToOpen);
}

void UnlockChunkManager::StartOpenPhase() {
    PrepareOpenPhase(true);
    CheckAndEndPhase();
}

void UnlockChunkManager::StartOpenPhaseWithDelay(float seconds) {
    StartRoutine(OpenPhaseAfter(seconds));
}

Routine UnlockChunkManager::OpenPhaseAfter(float seconds) {
    if (auto* camera = CameraController::TryGetExisting()) camera->SwitchToOpenChunkCamera();
    co_await Delay(seconds);
    // The run may have moved on meanwhile, and would then be moved on a second time.
    const LevelManager* level = LevelManager::TryGetExisting();
    if (!level || level->State() == LevelState::OpenChunk) StartOpenPhase();
}

// A chunk of several cells uses up more than one offered cell, so the count alone may never be reached.
void UnlockChunkManager::CheckAndEndPhase() {
    const auto isOffered = [](const Ref<UnlockChunkUnit>& chunk) { return chunk && chunk->IsInteractable(); };
    if (openedChunksCount >= currentRequiredChunksToOpen || std::ranges::none_of(emptyChunks, isOffered))
        EndOpenPhaseWithDelay(endOpenPhaseDelay);
}

void UnlockChunkManager::HandleChunkOpened(UnlockChunkUnit*) {
    if (!isInOpenPhase) return;
    OnChunkProgressUpdated.Raise(++openedChunksCount, currentRequiredChunksToOpen);
    CheckAndEndPhase();
}

void UnlockChunkManager::EndOpenPhase() {
    isInOpenPhase = false;
    ApplyChunkInteractability(false);
}

void UnlockChunkManager::EndOpenPhaseWithDelay(float seconds) {
    StartRoutine(ClosePhaseAfter(seconds));
}

Routine UnlockChunkManager::ClosePhaseAfter(float seconds) {
    EndOpenPhase();
    co_await Delay(seconds);
    // The run may have moved on meanwhile, and would then be moved on a second time.
    const Ref<LevelManager> level = LevelManager::TryGetExisting();
    if (!level || level->State() == LevelState::OpenChunk) OnAllRequiredChunksOpened.Raise();
    if (!std::exchange(saveAfterSkippedOpenPhase, false)) co_return;
    // Saved in this phase, the run would offer the coins again when it is continued.
    while (level && level->State() == LevelState::OpenChunk) co_await NextFrame();
    if (level) PersistSkippedOpenPhase();
}

bool UnlockChunkManager::CanSkipOpenPhaseForCoin() const {
    const MetaProgressRuntime* upgrades = MetaProgressRuntime::TryGetExisting();
    return isInOpenPhase && upgrades && upgrades->CanSkipOpenPhaseForCoin() &&
           openedChunksCount < currentRequiredChunksToOpen;
}

std::int32_t UnlockChunkManager::GetSkipChunkCoinReward() const {
    const MetaProgressRuntime* upgrades = MetaProgressRuntime::TryGetExisting();
    if (!upgrades) return 0;
    return upgrades->ResolveSkipChunkCoinReward(std::max(0, currentRequiredChunksToOpen - openedChunksCount));
}

void UnlockChunkManager::SkipOpenPhaseForCoin() {
    if (!CanSkipOpenPhaseForCoin()) return;
    const std::int32_t reward = GetSkipChunkCoinReward();
    if (auto* coins = CoinManager::TryGetExisting(); coins && reward > 0)
        coins->GetCoinImmediatelyWithAnimation(ECoinSpawnPos::Base, reward);
    openedChunksCount = currentRequiredChunksToOpen;
    OnChunkProgressUpdated.Raise(openedChunksCount, currentRequiredChunksToOpen);
    saveAfterSkippedOpenPhase = true;
    EndOpenPhaseWithDelay(endOpenPhaseDelay);
}

void UnlockChunkManager::OpenInitialChunks() {
    MetaProgressRuntime* upgrades = MetaProgressRuntime::TryGetExisting();
    const GridMapManager* board = upgrades ? TryGetReadyBoard() : nullptr;
    if (!board) return;
    std::vector<UnlockChunkUnit*> candidates;
    for (const Vector2Int cell : kBonusCells)
        if (auto* chunk = ChunkAt(*board, cell);
            chunk && std::ranges::find(candidates, chunk) == candidates.end())
            candidates.push_back(chunk);
    if (candidates.empty()) return;
    std::int32_t bonus = upgrades->ConsumeInitialChunkBonusCount();
    for (UnlockChunkUnit* chunk : candidates)
        if (bonus-- > 0) chunk->Open(false, false);
}

bool UnlockChunkManager::TryOpenChunkAtGridPos(Vector2Int cell, bool playFeedback) {
    const GridMapManager* board = TryGetReadyBoard();
    UnlockChunkUnit* chunk = board ? ChunkAt(*board, cell) : nullptr;
    if (!chunk) return false;
    chunk->Open(playFeedback, false);
    // Whoever counts the empty tiles hears of the board by its links.
    LinkManager::UpdateBoardLinks();
    if (isInOpenPhase) {
        RebuildSelectableChunks();
        CheckAndEndPhase();
    }
    return true;
}

bool UnlockChunkManager::TryOpenChunkBelowWorldPosition(Vector3 position, bool playFeedback) {
    const GridMapManager* board = TryGetReadyBoard();
    Vector2Int cell;
    return board && board->TryWorldPosToGridPosNoClamp(position.XY(), cell) &&
           TryOpenChunkAtGridPos({cell.x, cell.y - 1}, playFeedback);
}

void UnlockChunkManager::OpenAllChunks() {
    for (const Ref<UnlockChunkUnit>& chunk : std::vector(emptyChunks))
        if (chunk) chunk->Open(true, true);
}

std::vector<Vector2> UnlockChunkManager::GetAllUnopenedChunk() const {
    std::vector<Vector2> positions;
    for (int i = 0; i < Object().ChildCount(); ++i) {
        const SceneObject& child = Object().Child(i);
        const auto* chunk = child.TryGet<UnlockChunkUnit>();
        // A chunk that an obstacle has replaced is still a child until the end of the frame.
        if (chunk && !chunk->IsOpened() && !child.IsDoomed())
            positions.push_back(child.Transform().Position().XY());
    }
    return positions;
}

void UnlockChunkManager::SyncChunk(std::span<const Vector2> positions) {
    if (!TryGetReadyBoard()) return;
    std::vector<Vector2> missing(positions.begin(), positions.end());
    for (int i = Object().ChildCount() - 1; i >= 0; --i) {
        SceneObject& child = Object().Child(i);
        auto* chunk = child.TryGet<UnlockChunkUnit>();
        if (!chunk || chunk->IsOpened() || child.IsDoomed()) continue;
        if (const auto kept = std::ranges::find(missing, child.Transform().Position().XY());
            kept != missing.end())
            missing.erase(kept);
        else
            chunk->Open(false, false);
    }
    for (const Vector2 position : missing) {
        GameLog::LogFormat("同步未开启地块位置: ({0:F2}, {1:F2})", position.x, position.y);
        CreateChunk(position);
    }
    RefreshCenterConnectedOpenPositions();
}

}  // namespace game
