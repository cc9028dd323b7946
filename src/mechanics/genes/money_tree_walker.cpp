/*
 * Pays coins for walking over a tree. Each tick joins the player's last position to the new one,
 * works out what share of that step lies on the tree's cells, and adds its length to a running
 * distance. Every full stretch of that distance buys a roll for coins. The tick has to refresh the
 * list of cells first, because both the measuring and the test for leaving the tree read it.
 */
#include "mechanics/genes/money_tree_walker.h"

#include "economy/coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_manager.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/economy_charge_source.h"
#include "mechanics/genes/gene_runtime_utility.h"

namespace game {

namespace {

constexpr float kStandingStill = 0.0001f;

float CellSize() {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    return map ? std::max(0.01f, map->cellSize()) : 1;
}

// Narrows the interval to the part of the step that lies between the two bounds of one axis.
bool ClipAxis(float origin, float direction, float least, float most, std::pair<float, float>& interval) {
    // A step that doesn't move along this axis would divide by almost zero. It lies between the
    // bounds either throughout or not at all.
    if (std::abs(direction) <= kStandingStill) return least <= origin && origin <= most;
    // For bounds 2 and 3, an origin of 1 and a direction of 4, the shares are 0.25 and 0.5.
    // Walking the other way swaps them, hence the min and max below.
    const float first = (least - origin) / direction, second = (most - origin) / direction;
    interval.first = std::max(interval.first, std::min(first, second));
    interval.second = std::min(interval.second, std::max(first, second));
    return interval.second >= interval.first;
}

}  // namespace

MoneyTreeWalker::MoneyTreeWalker(GeneBase& gene, float cellsPerCoinRoll, float coinDropChance)
    : gene_(&gene),
      moveCellsPerCoinRoll_(std::max(0.01f, cellsPerCoinRoll)),
      coinDropChance_(Clamp(coinDropChance, 0.0f, 100.0f)) {}

void MoneyTreeWalker::ResetPlayerTracking() {
    lastPlayerPosition_.reset();
    walkDistance_ = 0;
}

float MoneyTreeWalker::ResolveCoinRollDistance() const {
    return CellSize() * moveCellsPerCoinRoll_;
}

void MoneyTreeWalker::Tick() {
    const PlayerController* princess = PlayerController::MainPlayer();
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!EconomyChargeSource::IsAvailable(gene_.Get()) || !GeneRuntimeUtility::IsCombatActive() ||
        !princess || !map)
        return ResetPlayerTracking();
    if (coinDropChance_ <= 0 || !CoinManager::TryGetExisting()) return;

    const Vector2 position = princess->Transform().Position().XY();
    const std::optional<Vector2> from = std::exchange(lastPlayerPosition_, position);
    // The first tick after a reset has no step to measure and only notes the position.
    if (!from) return;
    RefreshOccupiedCells(*map);
    RollCoins(TravelDistance(*map, *from, position));
    // Leaving the tree loses the unfinished stretch, but only after the part of this step up to
    // the edge has been counted.
    if (!IsOnTree(*map, position)) walkDistance_ = 0;
}

void MoneyTreeWalker::RollCoins(float distance) {
    const float stretch = ResolveCoinRollDistance();
    // With a stretch of 2, 1.5 carried over and 3 walked, it rolls twice and keeps 0.5. The gene
    // is tested anew for each stretch.
    for (walkDistance_ += distance; walkDistance_ >= stretch && gene_; walkDistance_ -= stretch) {
        const Vector3 tree = gene_->Transform().Position();
        // The multiplier gives more rolls, each with its own chance, not bigger coins.
        for (std::int32_t rolls = SnowAmplifierTiles::GetMultiplier(&gene_->Object()); rolls > 0; --rolls)
            if (Random::Shared().Chance(coinDropChance_))
                CoinManager::Instance()->GetCoinWithAnimation(tree, 1);
    }
}

float MoneyTreeWalker::TravelDistance(const GridMapManager& map, Vector2 from, Vector2 to) {
    const Vector2 step = to - from;
    if (step.Length() <= kStandingStill) return 0;
    const float half = CellSize() / 2;
    overlapIntervals_.clear();
    for (const Vector2Int cell : occupiedGridPositions_) {
        const GridTile* tile = map.GetTileByGridPos(cell);
        if (!tile) continue;
        const Vector3 middle = tile->Transform().Position();
        std::pair<float, float> interval{0, 1};
        if (ClipAxis(from.x, step.x, middle.x - half, middle.x + half, interval) &&
            ClipAxis(from.y, step.y, middle.y - half, middle.y + half, interval))
            overlapIntervals_.push_back(interval);
    }

    // A step along the line between two cells lies in both, and counts once.
    std::ranges::sort(overlapIntervals_);
    float covered = 0, reached = 0;
    for (const auto& [enter, exit] : overlapIntervals_) {
        // Only what lies beyond the furthest exit so far is new: 0 to 0.5 and 0.3 to 0.8 cover 0.8
        // of the step, which needs the intervals sorted.
        covered += std::max(0.0f, exit - std::max(enter, reached));
        reached = std::max(reached, exit);
    }
    return step.Length() * covered;
}

bool MoneyTreeWalker::IsOnTree(const GridMapManager& map, Vector2 position) const {
    Vector2Int cell;
    // Without clamping, a position off the map isn't taken for the nearest cell at its edge.
    return map.TryWorldPosToGridPosNoClamp(position, cell) &&
           std::ranges::count(occupiedGridPositions_, cell) > 0;
}

void MoneyTreeWalker::RefreshOccupiedCells(const GridMapManager& map) {
    const Vector2 position = gene_->Transform().Position().XY();
    if (!occupiedGridPositions_.empty() && (position - lastOwnerPosition_).Length() < 0.01f) return;
    lastOwnerPosition_ = position;
    GridUnitManager::GetMapGridPosList(gene_->gridUnit.Get(), occupiedGridPositions_);
    // If no cells are listed, the tree counts as standing on the one cell under it.
    if (Vector2Int cell; occupiedGridPositions_.empty() && map.TryWorldPosToGridPosNoClamp(position, cell))
        occupiedGridPositions_.push_back(cell);
}

}  // namespace game
