/*
 * Fills a new board with random obstacles, puts saved ones back, and adds or removes single ones
 * later. When the grid is ready, SpawnObstacles reads the difficulty, and Scatter splits the total
 * between open and locked tiles, then draws an obstacle and a tile for each in turn. Every way
 * onto the board ends in SpawnObstacleOnTile, which checks the place, creates the unit and claims
 * its tiles. The children of this object are the record of what stands; spawnedPositions serves
 * only for spacing, and is rebuilt before distances are read from it.
 */
#include "field/obstacles/obstacle_spawner.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/holds.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "field/entities/base_register.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/obstacle_emergence_presentation.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/obstacle_ids.h"
#include "mechanics/links/link_manager.h"
#include "player/gameplay_player_spawn_utility.h"
#include "run/difficulty/difficulty_parameters.h"
#include "run/modes/difficulty_manager.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"

#include <algorithm>
#include <limits>

namespace game {

REGISTER_TYPE(ObstacleSpawner)
    .Field("requireAdjacentOpenedTileObstacleIds", &ObstacleSpawner::requireAdjacentOpenedTileObstacleIds)
    .Field("nullSpawnCount", &ObstacleSpawner::nullSpawnCount)
    .Field("unlockChunkSpawnCount", &ObstacleSpawner::unlockChunkSpawnCount)
    .Field("clusteringFactor", &ObstacleSpawner::clusteringFactor)
    .Field("minDistanceBetweenObstacles", &ObstacleSpawner::minDistanceBetweenObstacles);
// A further saved value needs an entry here, a line in GetAllObstacleSaveData and one in
// SyncObstacles, or it is lost when a run continues.
REGISTER_TYPE(ObstacleSaveData)
    .Field("id", &ObstacleSaveData::id)
    .Field("position", &ObstacleSaveData::position)
    .Field("hp", &ObstacleSaveData::hp)
    .Field("growthRounds", &ObstacleSaveData::growthRounds)
    .Field("lastGrowthRound", &ObstacleSaveData::lastGrowthRound)
    .Field("lastShopEffectRound", &ObstacleSaveData::lastShopEffectRound)
    .Field("skipNextShopEffect", &ObstacleSaveData::skipNextShopEffect);
REGISTER_SAVE_FIELDS({SaveField::Of<std::vector<ObstacleSaveData>>("ObstacleSaveData", {.run = 28},
                                                                   RunOnlyKeys)});

namespace {

using namespace ObstacleIds;

// The obstacles that belong to a map. No difficulty brings them to another.
struct NativeObstacle {
    // ResolvePool compares mapId with the current map's id, so an entry whose spelling differs
    // never enters a pool.
    std::string_view mapId, obstacleId;
    // A first run in the forest meets only the simple ones.
    bool needsClearedForest = false;
};
constexpr NativeObstacle kNativeObstacles[] = {
    {"Forest", kStone},          {"Forest", kGoldMine},          {"Forest", kRedFruitBush, true},
    {"Forest", kBush, true},     {"Forest", kVineThicket, true}, {"Crystal", kMirrorCrystal},
    {"Crystal", kSeekerCrystal}, {"Crystal", kMagneticVein},     {"Snow", kSnowman},
    {"Snow", kFrostfiendStone},  {"Desert", kRemains},           {"Desert", kUniversalClay},
    {"Desert", kWorm},
};
// At most one living obstacle of each of these ids may stand at a time; CanSpawnAnother enforces
// it.
constexpr std::string_view UniqueMechanismObstacleIds[] = {kAncientTentacle, kSilencePillar, kCursedVault,
                                                           kLegacyBox, kUtopia};
// Tomb stones keep out of a square of this many cells, which begins so many before the dragon's first one.
constexpr int TombStoneExcludedSquareSize = 6, TombStoneExcludedSquarePadding = 2;

const ObstacleDataSO* TryGetRecord(std::string_view id) {
    const GameBlackBoard* records = GameBlackBoard::TryGetExisting();
    return records ? records->GetObstacleData(id).Get() : nullptr;
}

// For code that runs only while there is a board. Functions that may run without one, such as
// TilesHolding and OriginOf, ask TryGetExisting first.
const GridMapManager& Board() {
    return *Ref(GridMapManager::Instance());
}

Vector2 PositionOf(const GridTile& tile) {
    return tile.Transform().Position().XY();
}

Vector2Int CellOf(const GridTile& tile) {
    return Board().WorldPosToGridPos(PositionOf(tile));
}

// With None the empty tiles, with UnlockChunk the locked ones.
std::vector<GridTile*> TilesHolding(GridUnitType kind) {
    std::vector<GridTile*> tiles;
    if (const GridMapManager* board = GridMapManager::TryGetExisting())
        for (const Ref<GridTile>& tile : board->gridTiles)
            if (tile && tile->OccupantType() == kind) tiles.push_back(tile.Get());
    return tiles;
}

// A null tile, as beyond the edge of the board, is never free. A locked tile is occupied by its
// chunk, so it counts as free only when the caller allows locked chunks.
bool IsFree(const GridTile* tile, bool allowLockedChunks) {
    return tile && (!tile->gridUnit || (allowLockedChunks && !tile->IsUnlocked()));
}

// The matrix is laid with its cell (0, 0) on the origin and grows toward higher x and y. From cell
// (4, 7), a shape of 2 by 1 tests (4, 7) and (5, 7). Cells the shape leaves out aren't tested.
bool FootprintFits(const GridTile& origin, GridCellsShape shape, bool allowLockedChunks) {
    const IntMatrix cells = GridCellsGroup::MatrixOf(shape);
    for (int x = 0; x < cells.Rows(); ++x)
        for (int y = 0; y < cells.Columns(); ++y)
            if (cells.At(x, y) &&
                !IsFree(Board().GetTileByGridPos(CellOf(origin) + Vector2Int{x, y}), allowLockedChunks))
                return false;
    return true;
}

// The origin is tested by itself first. That rules out null before it is dereferenced, and demands
// a free origin even for a shape that leaves out its own corner.
bool CanPlaceObstacleAtTile(const GridTile* origin, GridCellsShape shape, bool allowLockedChunks) {
    return IsFree(origin, allowLockedChunks) && FootprintFits(*origin, shape, allowLockedChunks);
}

bool IsNearDragon(const GridTile& tile) {
    for (const TowerBase* tower : tile.World().FindAll<TowerBase>()) {
        if (!BaseRegister::IsDragonTowerId(tower->ContentId()) || !tower->gridUnit) continue;
        const Vector2Int first = Board().WorldPosToGridPos(tower->gridUnit->CellsGroup()->Pivot());
        // Shifted so that the square starts at 0. With the dragon's first cell at (10, 10), a tile
        // at (8, 13) becomes (0, 5) and is inside, while one at (14, 10) becomes (6, 2) and is
        // outside.
        const Vector2Int at = CellOf(tile) - first + Vector2Int{1, 1} * TombStoneExcludedSquarePadding;
        // The first dragon tower that stands on the board decides; later ones aren't looked at.
        return at.x >= 0 && at.y >= 0 && at.x < TombStoneExcludedSquareSize &&
               at.y < TombStoneExcludedSquareSize;
    }
    return false;
}

// None when no weight is above 0.
std::optional<std::size_t> DrawByWeight(std::span<const float> weights) {
    float sum = 0;
    for (const float weight : weights) sum += weight;
    if (sum <= 0) return std::nullopt;
    // Walks along the weights until the drawn number is used up. With weights 0, 2 and 3, a draw
    // of 1.5 ends at index 1 and a draw of 2.5 at index 2. Since chosen moves only to weights
    // above 0, a draw of exactly the sum still lands on an entry that may be chosen.
    float rest = Random::Shared().Range(0.0f, sum);
    std::size_t chosen = 0;
    for (std::size_t i = 0; i < weights.size() && rest >= 0; ++i) {
        if (weights[i] > 0) chosen = i;
        rest -= weights[i];
    }
    return chosen;
}

Vector2 OriginOf(const ObstacleBase& obstacle) {
    if (!obstacle.gridUnit || !obstacle.gridUnit->CellsGroup() || !GridMapManager::TryGetExisting())
        return obstacle.Transform().Position().XY();
    // Going through the grid and back snaps the pivot to its cell, so SyncObstacles finds the same
    // tile again from the saved position.
    return Board().GridPosToWorldPos(Board().WorldPosToGridPos(obstacle.gridUnit->CellsGroup()->Pivot()));
}

}  // namespace

// OnDisable has to take back exactly this handler, or the event would go on calling a disabled
// spawner.
void ObstacleSpawner::OnEnable() {
    GridMapManager::OnGridMapInitialized.Add(this, &ObstacleSpawner::SpawnObstacles);
}

void ObstacleSpawner::OnDisable() {
    GridMapManager::OnGridMapInitialized.Remove(this, &ObstacleSpawner::SpawnObstacles);
}

std::string ObstacleSpawner::CurrentMapId() const {
    const GameplayMapThemeController* themes = GameplayMapThemeController::TryGetExisting();
    // Until the theme controller has applied its first selection its map id can't be relied on, so
    // the id selected on the black board is used.
    if (themes && themes->InitialSelectionApplied()) return themes->CurrentMapId();
    return Ref(GameBlackBoard::Instance())->SelectedGameplayMapId();
}

void ObstacleSpawner::SetRuntimeAdditionalObstacleCount(std::int32_t additionalCount) {
    runtimeAdditionalObstacleCount = std::max(0, additionalCount);
}

// Starts from nothing each time, so calling it again doesn't pile up changes. Without a difficulty
// manager, the pool stays the map's own and no obstacles are added.
void ObstacleSpawner::RefreshDifficulty() {
    runtimeDifficultyObstacleConfigs.clear();
    runtimeDifficultyRemovedObstacleIds.clear();
    runtimeAdditionalObstacleCount = 0;
    DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    if (!difficulty) return;
    for (const auto& modifier : difficulty->GetActiveModifiersInCurrentSelectionById("New_Obstacle"))
        if (std::string change;
            DifficultyParameterUtility::TryGetStringParam(modifier.ParamValues, 0, change))
            ApplyPoolChange(change);
    SetRuntimeAdditionalObstacleCount(
        RoundToInt(difficulty->GetResolvedValueInCurrentSelection("Obstacle_Num_Add")));
}

// Reads entries split by "|", where a leading minus removes. "A|-B" adds A and removes B. An id is
// kept in only one of the two sets, so the last entry that names it wins, across modifiers too.
// Blank entries and a lone minus are skipped.
void ObstacleSpawner::ApplyPoolChange(std::string_view text) {
    for (const std::string& part : Split(text, "|")) {
        const std::string_view entry = Trim(part);
        const bool removes = entry.starts_with('-');
        const std::string id(removes ? Trim(entry.substr(1)) : entry);
        if (id.empty()) continue;
        (removes ? runtimeDifficultyObstacleConfigs : runtimeDifficultyRemovedObstacleIds).Remove(id);
        (removes ? runtimeDifficultyRemovedObstacleIds : runtimeDifficultyObstacleConfigs).Add(id);
    }
}

std::vector<std::string> ObstacleSpawner::ResolvePool(std::string_view mapId, bool hasClearedForest) const {
    std::vector<std::string> pool;
    for (const NativeObstacle& native : kNativeObstacles)
        if (native.mapId == mapId && (hasClearedForest || !native.needsClearedForest))
            pool.emplace_back(native.obstacleId);
    for (const std::string& id : runtimeDifficultyObstacleConfigs) {
        // Looks at the natives of all maps, not just this one. So an id native to this map isn't
        // added a second time, and a forest obstacle still held back by needsClearedForest doesn't
        // slip in through the difficulty.
        const bool isNative = std::ranges::count(kNativeObstacles, id, &NativeObstacle::obstacleId) > 0;
        // Snowballs and eggs are made only by other obstacles.
        if (!isNative && id != kSnowBall && id != kWormEggs) pool.push_back(id);
    }
    // Comes last, so a removal also takes out the map's own obstacles.
    std::erase_if(pool,
                  [&](const std::string& id) { return runtimeDifficultyRemovedObstacleIds.Contains(id); });
    return pool;
}

// Shares the total by the two configured counts, then moves what doesn't fit. With counts 6 and 4,
// a total of 10, 3 open and 20 locked tiles, the open share is 6 but only 3 fit, so the locked
// tiles get 7. When both kinds are full, the two results add up to less than the total.
std::pair<std::int32_t, std::int32_t> ObstacleSpawner::SplitSpawnCount(std::int32_t total, std::int32_t open,
                                                                       std::int32_t locked) const {
    const auto openWeight = static_cast<float>(std::max(0, nullSpawnCount));
    const float weights = openWeight + static_cast<float>(std::max(0, unlockChunkSpawnCount));
    // With both counts at 0 there is no ratio, so the whole total starts out on the open tiles.
    const std::int32_t share =
        weights > 0 ? RoundToInt(openWeight / weights * static_cast<float>(total)) : total;
    // What doesn't fit on the one kind of tile goes to the other.
    const std::int32_t onOpen = std::min(open, total - std::min(total - share, locked));
    return {onOpen, std::min(locked, total - onOpen)};
}

void ObstacleSpawner::SpawnObstacles() {
    // A continued run gets its obstacles from the save, and a board that already has some must not
    // be filled twice.
    if (SaveManager::IsRunBeingRestored() || !GetSpawnedObstacleEntities().empty()) return;
    RefreshDifficulty();
    Scatter(nullSpawnCount + unlockChunkSpawnCount + runtimeAdditionalObstacleCount);
    GameplayPlayerSpawnUtility::EnsureMainPlayerSpawnPosition();
}

// The total is taken as it is: the difficulty's additional count isn't put on top, though its pool
// changes do apply. The result is what really stands afterwards, which may be less than asked for.
std::int32_t ObstacleSpawner::RespawnObstaclesByRule(std::int32_t totalCount) {
    ClearAllSpawnedObstacles();
    RefreshDifficulty();
    Scatter(totalCount);
    return static_cast<std::int32_t>(GetSpawnedObstacleEntities().size());
}

void ObstacleSpawner::Scatter(std::int32_t total) {
    spawnedPositions.clear();
    // Both lists are taken before anything spawns. Tiles used up since then drop out later,
    // because GetValidTiles tests them anew for each obstacle.
    const Tiles open = TilesHolding(GridUnitType::None), locked = TilesHolding(GridUnitType::UnlockChunk);
    const auto [onOpen, onLocked] = SplitSpawnCount(
        std::max(0, total), static_cast<std::int32_t>(open.size()), static_cast<std::int32_t>(locked.size()));
    SpawnObstaclesWithDistribution(open, onOpen);
    SpawnObstaclesWithDistribution(locked, onLocked);
}

void ObstacleSpawner::SpawnObstaclesWithDistribution(const Tiles& tiles, std::int32_t count) {
    SaveManager* saves = SaveManager::TryGetExisting();
    const std::vector<std::string> pool = ResolvePool(CurrentMapId(), saves && saves->HasClearedForest());
    for (; count > 0; --count) {
        const ObstacleDataSO* record = ChooseObstacle(pool, tiles);
        GridTile* tile = record ? ChooseTile(GetValidTiles(*record, tiles)) : nullptr;
        // When no obstacle of the pool finds a tile, trying again would change nothing, so the
        // rest of the count is dropped.
        if (!tile) return;
        // A spawn that fails still uses up one of the count, which keeps the loop finite, but
        // leaves no position behind.
        if (SpawnObstacleOnTile(tile, record->ID)) spawnedPositions.push_back(PositionOf(*tile));
    }
}

const ObstacleDataSO* ObstacleSpawner::ChooseObstacle(std::span<const std::string> pool,
                                                      const Tiles& tiles) const {
    std::vector<float> weights;
    for (const std::string& id : pool) {
        const ObstacleDataSO* record = TryGetRecord(id);
        const bool isPossible = record && CanSpawnAnother(id) && !GetValidTiles(*record, tiles).empty();
        // An obstacle that can't be placed gets weight 0 instead of being left out, because the
        // drawn index must match the pool's.
        weights.push_back(isPossible ? std::max(0.0f, record->SpawnWeight) : 0);
    }
    const std::optional<std::size_t> drawn = DrawByWeight(weights);
    return drawn ? TryGetRecord(pool[*drawn]) : nullptr;
}

ObstacleSpawner::Tiles ObstacleSpawner::GetValidTiles(const ObstacleDataSO& record,
                                                      const Tiles& tiles) const {
    Tiles valid;
    std::ranges::copy_if(tiles, std::back_inserter(valid), [&](const GridTile* tile) {
        // Locked chunks are allowed here even for a list of open tiles, so a large obstacle that
        // starts on open ground may reach over locked cells.
        return CanPlaceObstacleAtTile(tile, record.Shape, true) &&
               DistanceToNearestObstacle(*tile) >= minDistanceBetweenObstacles &&
               !(record.ID == kTombStone && IsNearDragon(*tile)) && MeetsTileRequirement(record, *tile);
    });
    return valid;
}

// With nothing spawned yet the result is the largest float, so any minimum distance is met.
float ObstacleSpawner::DistanceToNearestObstacle(const GridTile& tile) const {
    float nearest = std::numeric_limits<float>::max();
    for (const Vector2 position : spawnedPositions)
        nearest = std::min(nearest, Distance(position, PositionOf(tile)));
    return nearest;
}

// A clustering factor of 0 or less, or a board without earlier positions, gives each tile the same
// chance. Up to 0.5 the weight is the distance, which spreads obstacles out; above 0.5 it is the
// nearness, which gathers them. The factor only picks between these and doesn't scale them.
GridTile* ObstacleSpawner::ChooseTile(const Tiles& tiles) const {
    if (tiles.empty()) return nullptr;
    if (clusteringFactor <= 0 || spawnedPositions.empty()) return Random::Shared().Pick(tiles);
    std::vector<float> weights;
    for (const GridTile* tile : tiles) {
        const float distance = DistanceToNearestObstacle(*tile);
        // With a minimum distance of 2, a tile 2 away weighs 1 / 2.1, about 0.48, one 4 away about
        // 0.24, and any beyond 6 a flat 0.1, so far tiles remain possible. The added 0.1 avoids a
        // division by 0.
        const float nearness = distance <= 3 * minDistanceBetweenObstacles ? 1 / (distance + 0.1f) : 0.1f;
        weights.push_back((clusteringFactor > 0.5f ? nearness : distance) *
                          Random::Shared().Range(0.8f, 1.2f));
    }
    const std::optional<std::size_t> drawn = DrawByWeight(weights);
    return drawn ? tiles[*drawn] : nullptr;
}

bool ObstacleSpawner::MeetsTileRequirement(const ObstacleDataSO& record, const GridTile& tile) const {
    // This one may not cover locked chunks with any cell of its shape, although GetValidTiles lets
    // others do so.
    if (record.ID == kAncientTentacle && !CanPlaceObstacleAtTile(&tile, record.Shape, false)) return false;
    // Obstacles outside the configured list pass at once. Those in it need an unlocked tile
    // directly beside the origin; diagonal tiles don't count.
    return !Holds(requireAdjacentOpenedTileObstacleIds, record.ID) ||
           std::ranges::any_of(CardinalNeighborOffsets, [&](Vector2Int step) {
               const GridTile* neighbor = Board().GetTileByGridPos(CellOf(tile) + step);
               return neighbor && neighbor->IsUnlocked();
           });
}

// Counts only what GetSpawnedObstacleEntities reports, so once a unique obstacle is broken or
// removed, another may come.
bool ObstacleSpawner::CanSpawnAnother(std::string_view obstacleId) const {
    return !Holds(UniqueMechanismObstacleIds, obstacleId) ||
           std::ranges::none_of(GetSpawnedObstacleEntities(), [&](const ObstacleBase* obstacle) {
               return obstacle->Data() && obstacle->Data()->ID == obstacleId;
           });
}

// For a tile chosen by the caller. The footprint and the tile requirement must hold, but neither
// the minimum distance nor the tomb stones' distance from the dragon is checked.
bool ObstacleSpawner::TrySpawnObstacleOnTile(GridTile* targetTile, std::string_view obstacleId) {
    const ObstacleDataSO* record = TryGetRecord(obstacleId);
    if (!record || !CanPlaceObstacleAtTile(targetTile, record->Shape, true)) return false;
    const GridUnit* unit =
        MeetsTileRequirement(*record, *targetTile) ? SpawnObstacleOnTile(targetTile, obstacleId) : nullptr;
    if (!unit) return false;
    if (std::ranges::count(spawnedPositions, PositionOf(*targetTile)) == 0)
        spawnedPositions.push_back(PositionOf(*targetTile));
    // The presentation is told its obstacle before it is enabled and played. Obstacles scattered
    // over a new board or restored from a save don't get this animation.
    auto& motion = unit->Object().GetOrAdd<ObstacleEmergencePresentation>();
    motion.Configure(unit->TryGet<ObstacleBase>());
    motion.SetEnabled(true);
    motion.PlaySpawn();
    return true;
}

bool ObstacleSpawner::SpawnSpecificObstacle(std::string_view obstacleId) {
    const ObstacleDataSO* record = TryGetRecord(obstacleId);
    if (!record) return false;
    // Rebuilt from the living obstacles, because positions of broken ones may still be in the list
    // and would keep tiles blocked.
    spawnedPositions = GetAllObstacles();
    Tiles candidates = TilesHolding(GridUnitType::None);
    std::ranges::copy(TilesHolding(GridUnitType::UnlockChunk), std::back_inserter(candidates));
    const Tiles valid = GetValidTiles(*record, candidates);
    if (valid.empty()) return false;
    GridTile* tile = ChooseTile(valid);
    // ChooseTile gives nothing when every weight is 0. The tiles are valid all the same, so one is
    // picked evenly.
    if (!tile) tile = Random::Shared().Pick(valid);
    if (!SpawnObstacleOnTile(tile, obstacleId)) return false;
    spawnedPositions.push_back(PositionOf(*tile));
    return true;
}

// Claims no tile and skips the checks for room and uniqueness. The unit is still a child of the
// spawner, so it counts as spawned and is saved with the others.
GridUnit* ObstacleSpawner::SpawnObstacleForDebugPickup(std::string_view obstacleId, Vector3 position) {
    GridUnit* unit = CreateObstacleUnit(obstacleId);
    if (unit) unit->Transform().SetPosition(position);
    return unit;
}

// Nothing on the board is touched before the obstacle is known to exist and to fit: a damaged save must not
// delete what stands there.
GridUnit* ObstacleSpawner::SpawnObstacleOnTile(GridTile* tile, std::string_view obstacleId) {
    if (!tile || obstacleId.empty()) {
        GameLog::LogWarning(tile ? "[ObstacleSpawner] 障碍物ID为空" : "[ObstacleSpawner] 目标地块为空");
        return nullptr;
    }
    const ObstacleDataSO* record = TryGetRecord(obstacleId);
    // An id without a record passes this test on purpose of the message: CreateObstacleUnit then
    // logs what is missing and returns null before anything is touched.
    if (!CanSpawnAnother(obstacleId) || (record && !FootprintFits(*tile, record->Shape, true)))
        return nullptr;
    GridUnit* unit = CreateObstacleUnit(obstacleId);
    if (!unit) return nullptr;

    const GridCellsGroup& cells = *unit->CellsGroup();
    // The tile is where the bottom left cell belongs, so the offset from there to the unit's own
    // position is taken off. The depth stays as it was.
    unit->Transform().SetPosition(
        {PositionOf(*tile) - cells.BottomLeftOffset(), unit->Transform().Position().z});
    for (const Vector2Int cell : cells.GetAllValidGridPos()) {
        GridTile* covered = Board().GetTileByGridPos(CellOf(*tile) + cell);
        if (!covered) continue;
        // The chunk must go while the tile still points to it; after SetGridUnit it could no
        // longer be reached from here.
        if (!covered->IsUnlocked()) covered->gridUnit->Destroy();
        covered->SetGridUnit(unit);
        covered->gridUnitProperty = unit;
    }
    // Has to follow the loop: the obstacle's neighbours can be found only once its tiles hold it,
    // and this update also refreshes the adjacency effects.
    LinkManager::UpdateBoardLinks();
    return unit;
}

GridUnit* ObstacleSpawner::CreateObstacleUnit(std::string_view obstacleId) {
    const auto fail = [&](const char* reason) -> GridUnit* {
        GameLog::LogError(Format("[ObstacleSpawner] {0}: {1}", reason, obstacleId));
        return nullptr;
    };
    // The record, its template and both components are checked before Instantiate, so a failure
    // leaves no half-built object in the scene.
    const Ref<ObstacleDataSO> record = Ref(GameBlackBoard::Instance())->GetObstacleData(obstacleId);
    if (!record) return fail("找不到障碍物数据");
    const Ref<SceneObject> model = record->ObstacleTemplate;
    if (!model) return fail("障碍物预制体为空");
    if (!model->TryGet<ObstacleBase>()) return fail("预制体缺少 ObstacleBase 组件");
    if (!model->TryGet<GridUnit>()) return fail("障碍物缺少 GridUnit 组件");

    // Made a child of the spawner, which is how GetSpawnedObstacleEntities finds it later.
    SceneObject& object = Instantiate(*model, Transform().Position(), {}, &Object());
    object.SetName(record->ID);
    object.Get<ObstacleBase>().LoadData(record.Get());
    GridUnit& unit = object.Get<GridUnit>();
    unit.Init();
    unit.SetCollsEnable(true);
    return &unit;
}

std::vector<ObstacleBase*> ObstacleSpawner::GetSpawnedObstacleEntities() const {
    std::vector<ObstacleBase*> obstacles;
    for (int i = 0; i < Object().ChildCount(); ++i) {
        // One that was removed or broken is still a child until the end of the frame.
        auto* obstacle = Object().Child(i).TryGet<ObstacleBase>();
        if (obstacle && !obstacle->Object().IsDoomed() && !obstacle->IsDead()) obstacles.push_back(obstacle);
    }
    return obstacles;
}

std::vector<Vector2> ObstacleSpawner::GetAllObstacles() const {
    std::vector<Vector2> positions;
    for (const ObstacleBase* obstacle : GetSpawnedObstacleEntities())
        positions.push_back(OriginOf(*obstacle));
    return positions;
}

// The tiles are given up before the object is destroyed. The object lasts until the end of the
// frame, while RespawnObstaclesByRule and SyncObstacles fill the board again right after clearing
// it.
void ObstacleSpawner::Remove(ObstacleBase& obstacle) {
    if (auto* units = GridUnitManager::TryGetExisting())
        units->UnregisterUnitFromGridTile(obstacle.gridUnit.Get());
    World().Destroy(obstacle.Object());
}

std::int32_t ObstacleSpawner::ClearAllSpawnedObstacles() {
    // A list of its own, so removing obstacles can't disturb a walk over the children.
    const std::vector<ObstacleBase*> obstacles = GetSpawnedObstacleEntities();
    for (ObstacleBase* obstacle : obstacles) Remove(*obstacle);
    return static_cast<std::int32_t>(obstacles.size());
}

bool ObstacleSpawner::ClearSpawnedObstacle(ObstacleBase* obstacle) {
    // Refuses an obstacle that isn't a direct child of this spawner, so one from elsewhere is
    // never destroyed here.
    if (!obstacle || obstacle->Object().Parent() != &Object()) return false;
    Remove(*obstacle);
    spawnedPositions = GetAllObstacles();
    return true;
}

std::vector<ObstacleSaveData> ObstacleSpawner::GetAllObstacleSaveData() const {
    std::vector<ObstacleSaveData> saved;
    // Obstacles without a record are left out, since there would be no id to restore them by.
    for (const ObstacleBase* obstacle : GetSpawnedObstacleEntities())
        if (obstacle->Data())
            saved.push_back({.id = obstacle->Data()->ID,
                             .position = OriginOf(*obstacle),
                             .hp = obstacle->Hp(),
                             .growthRounds = obstacle->GrowthRounds,
                             .lastGrowthRound = obstacle->LastGrowthRound,
                             .lastShopEffectRound = obstacle->LastShopEffectRound,
                             .skipNextShopEffect = obstacle->SkipNextShopEffect});
    return saved;
}

// Replaces all that stands with the saved obstacles, in their saved order. An entry whose position
// has no tile, or that can't be spawned there, is skipped and the rest go on, so a second entry of
// a unique obstacle is dropped as well.
void ObstacleSpawner::SyncObstacles(std::span<const ObstacleSaveData> obstacles) {
    ClearAllSpawnedObstacles();
    for (const ObstacleSaveData& saved : obstacles) {
        GridTile* tile = Board().GetTileByWorldPos(saved.position);
        if (!tile) continue;
        GameLog::LogFormat("[ObstacleSpawner] 同步生成障碍物: {0} 到位置: ({1:F2}, {2:F2})", saved.id,
                           saved.position.x, saved.position.y);
        const GridUnit* unit = SpawnObstacleOnTile(tile, saved.id);
        if (!unit) continue;
        auto& obstacle = unit->Get<ObstacleBase>();
        // Written after the spawn, so the saved health and round counters replace what loading the
        // record set up.
        obstacle.SetHpAndRefreshVisual(saved.hp);
        obstacle.GrowthRounds = saved.growthRounds;
        obstacle.LastGrowthRound = saved.lastGrowthRound;
        obstacle.LastShopEffectRound = saved.lastShopEffectRound;
        obstacle.SkipNextShopEffect = saved.skipNextShopEffect;
    }
    // Runs after the last obstacle is placed, because the player's position has to suit the
    // finished board.
    GameplayPlayerSpawnUtility::EnsureMainPlayerSpawnPosition();
}

}  // namespace game
