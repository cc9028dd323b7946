#include "testing/board_planner.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "economy/combination_manager.h"
#include "engine/base/holds.h"
#include "field/entities/field_item.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "run/modes/survivor_weapon_slot.h"
#include "testing/play_grid.h"

namespace game {
namespace {

constexpr int kFree = -1, kBlocked = -2;
// By rank, from docs/balance.md. A gene's share is discounted, since many act only on a condition.
constexpr float kWorthPerCoin[] = {4, 4.8f, 5.7f, 7, 8.5f, 8.5f};
constexpr float kGeneBoost[] = {0.13f, 0.24f, 0.36f, 0.5f, 0.7f, 0.7f};
constexpr float kCoatingBoost = 0.3f, kUnarmedShare = 0.3f, kLossPerTile = 0.07f;
// On a gene's share: beside a gun of its own family, beside a stranger, and when it is no weapon's part at
// all.
constexpr float kKinFactor = 1.2f, kStrangerFactor = 0.7f, kSupportFactor = 0.3f;
constexpr float kFavouriteFactor = 1.6f, kDyingShare = 0.6f;
// The cheapest genes give a little range or speed, and are worth less than their rank.
constexpr int kTrinketPrice = 2;
constexpr float kTrinketFactor = 0.6f;
constexpr int kComfortableFreeTiles = 10;

float PromisedWorth(const TowerDataSO& tower) {
    return static_cast<float>(tower.BuyCost) * kWorthPerCoin[static_cast<int>(tower.RankLevel)];
}

std::vector<Vector2Int> TurnedClockwise(std::vector<Vector2Int> cells) {
    int right = 0;
    for (const Vector2Int cell : cells) right = std::max(right, cell.x);
    for (Vector2Int& cell : cells) cell = {cell.y, right - cell.x};
    return cells;
}

}  // namespace

BoardPlanner::BoardPlanner(const Habits& habits, Random& random)
    : habits_(habits), random_(random), dragon_(DragonUnit().GetPosition()) {
    for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index) {
        const Vector2Int cell = Board().IndexToGridPos(index);
        GridUnit* unit = UnitOnCell(cell);
        if (!unit || unit == &DragonUnit() || !unit->TryGet<FieldItem>()) {
            tiles_.push_back(unit ? kBlocked : kFree);
            continue;
        }
        auto piece = std::ranges::find(pieces_, unit, [](const Piece& known) { return known.unit.Get(); });
        if (piece == pieces_.end()) {
            const std::string id = GridUnitPlaceHolder::GetGridUnitLinkedID(unit);
            piece = pieces_.insert(piece, {unit, id, Judge(id), {}});
        }
        piece->cells.push_back(cell);
        tiles_.push_back(static_cast<int>(piece - pieces_.begin()));
    }
    const auto lacking = kComfortableFreeTiles - std::ranges::count(tiles_, kFree);
    tileWorth_ = std::max(0.0f, static_cast<float>(lacking));
}

std::optional<float> BoardPlanner::WorthOfGun(const TowerDataSO& tower) {
    if (!tower.IsGun()) return std::nullopt;
    return PromisedWorth(tower);
}

BoardPlanner::Kind BoardPlanner::Judge(const std::string& id) const {
    const auto tilesOf = [](GridCellsShape shape) {
        const IntMatrix cells = GridCellsGroup::MatrixOf(shape);
        int count = 0;
        for (int x = 0; x < cells.Rows(); ++x)
            for (int y = 0; y < cells.Columns(); ++y) count += cells.At(x, y);
        return count;
    };
    const auto liking = [&](const auto& tags) {
        return Holds(tags, habits_.favourite) ? kFavouriteFactor : 1;
    };
    const GameBlackBoard& records = *GameBlackBoard::Instance();
    if (const Ref<TowerDataSO> tower = records.GetTowerData(id)) {
        const bool isGun = WorthOfGun(*tower).has_value();
        const float worth = PromisedWorth(*tower) * liking(tower->Tags);
        return {.worth = isGun ? worth : worth * kUnarmedShare,
                .isGun = isGun,
                .tiles = tilesOf(tower->Shape),
                .tags = tower->Tags};
    }
    const Ref<GeneDataSO> gene = records.GetGeneData(id);
    if (!gene) return {};
    const auto reaches = [&](LinkEffectTargetMask whom) {
        return (static_cast<int>(gene->LinkEffectTargetMask) & static_cast<int>(whom)) != 0;
    };
    using enum LinkEffectTargetMask;
    const bool helpsGuns = std::ranges::any_of(
        std::array{WeaponTower, ShootingTower, RangedTower, GuardTower, BulletTower, FreeBulletTower},
        reaches);
    float boost = helpsGuns ? kGeneBoost[std::clamp(gene->RankLevel, 0, 5)] : 0;
    if (habits_.matchesGenes && (reaches(LinkEffectTargetMask::WallTower) || gene->MechParams.empty()))
        boost *= kSupportFactor;
    if (habits_.matchesGenes && gene->BuyCost <= kTrinketPrice) boost *= kTrinketFactor;
    return {.worth = static_cast<float>(gene->BuyCost) * kUnarmedShare,
            .boost = boost * liking(gene->Tags),
            .tiles = tilesOf(gene->Shape),
            .tags = gene->Tags};
}

float BoardPlanner::BoostOn(const Kind& gun, const Kind& gene) const {
    if (!habits_.matchesGenes || Holds(gene.tags, EItemTag::Normal)) return gene.boost;
    const bool isKin = std::ranges::find_first_of(gene.tags, gun.tags) != gene.tags.end();
    return gene.boost * (isKin ? kKinFactor : kStrangerFactor);
}

bool BoardPlanner::KnowsRecipeOf(std::string_view result) const {
    std::uint64_t seed = habits_.schooling;
    for (const char letter : result) seed = seed * 131 + static_cast<unsigned char>(letter);
    return Random(seed).Unit() < habits_.recipesKnown;
}

std::string BoardPlanner::ResultOf(const std::string& first, const std::string& second) const {
    const CombinationManager& recipes = *CombinationManager::Instance();
    const std::string pair[] = {first, second};
    for (const CombinableData* recipe : recipes.GetRelatedRecipes(first))
        if (CombinationManager::IsFormulaExactMatch(recipe, pair) &&
            recipes.IsItemUnlocked(recipe->targetID) && KnowsRecipeOf(recipe->targetID))
            return recipe->targetID;
    return {};
}

// ---- what a place is worth

float BoardPlanner::PlaceFactor(const Cells& cells) const {
    Vector2 sum;
    for (const Vector2Int cell : cells) sum += Board().GridPosToWorldPos(cell);
    return 1.1f - kLossPerTile * (sum / static_cast<float>(cells.size()) - dragon_).Length();
}

float BoardPlanner::Contribution(const Kind& kind, const Cells& cells, const Pieces& absent) const {
    const float own = kind.worth * PlaceFactor(cells);
    // Whoever doesn't mind links sees no difference between places, but that near the dragon is safer.
    if (!habits_.heedsLinks) return own;
    Pieces neighbours;
    for (const Vector2Int cell : cells)
        for (const Vector2Int step : {Vector2Int{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
            if (!Board().gridTilesMap.Contains(cell + step)) continue;
            const int piece = tiles_[Board().GridPosToIndex(cell + step)];
            if (piece >= 0 && !Holds(absent, piece) && !Holds(neighbours, piece)) neighbours.push_back(piece);
        }
    float gain = own;
    for (const int index : neighbours) {
        const Piece& other = pieces_[index];
        if (kind.isGun) gain += own * BoostOn(kind, other.kind);
        if (other.kind.isGun) gain += other.kind.worth * PlaceFactor(other.cells) * BoostOn(other.kind, kind);
    }
    return gain;
}

float BoardPlanner::ContributionOf(int piece) const {
    const float whole = Contribution(pieces_[piece].kind, pieces_[piece].cells, {piece});
    if (!habits_.heedsWounds) return whole;
    const FieldItem& item = pieces_[piece].unit->Get<FieldItem>();
    const float health = static_cast<float>(item.Hp()) / static_cast<float>(std::max(1, item.MaxHp()));
    return whole * Lerp(kDyingShare, 1.0f, health);
}

float BoardPlanner::Misjudge(float gain) const {
    return gain * (1 + habits_.error * random_.Range(-1.0f, 1.0f));
}

std::vector<BoardPlanner::Spot> BoardPlanner::SpotsFor(const GridUnit& unit) const {
    std::vector<Spot> spots;
    const bool mayTurn =
        habits_.turns && unit.CellsGroup()->CellsCount() > 1 &&
        !RotationLockedGridUnitHelper::IsRotationLockedUnitId(unit.GetEntityID().value_or(""));
    Cells shape = unit.CellsGroup()->GetAllValidGridPos();
    // In Survivor she would take a gun that is dropped on her, and the one that she held would be next.
    const SurvivorWeaponSlot* hands = SurvivorWeaponSlot::Current();
    if (hands && !hands->CanEquip(GridUnitPlaceHolder::GetGridUnitLinkedID(&unit))) hands = nullptr;
    for (int turns = 0; turns < (mayTurn ? 4 : 1); ++turns, shape = TurnedClockwise(shape)) {
        Vector2Int far;
        for (const Vector2Int cell : shape) far = {std::max(far.x, cell.x), std::max(far.y, cell.y)};
        for (int index = 0; index < std::ssize(tiles_); ++index) {
            const Vector2Int corner = Board().IndexToGridPos(index);
            if (!Board().gridTilesMap.Contains(corner + far)) continue;
            Spot spot{.middle = Board().GridPosToWorldPos(corner) + far.ToFloat() * 0.5f, .turns = turns};
            if (hands && hands->IsOverPlayer(spot.middle)) continue;
            for (const Vector2Int cell : shape) {
                spot.cells.push_back(corner + cell);
                const int piece = tiles_[Board().GridPosToIndex(corner + cell)];
                const bool isItself = piece >= 0 && pieces_[piece].unit.Get() == &unit;
                if (piece != kFree && !isItself && !Holds(spot.covered, piece)) spot.covered.push_back(piece);
            }
            if (!Holds(spot.covered, kBlocked)) spots.push_back(std::move(spot));
        }
    }
    return spots;
}

// ---- moves

std::optional<float> BoardPlanner::GainOfCombining(const std::string& id, int partner) const {
    const Piece& piece = pieces_[partner];
    const std::string result = ResultOf(id, piece.id);
    if (result.empty()) return std::nullopt;
    const Kind made = Judge(result);
    return Contribution(made, piece.cells, {partner}) - ContributionOf(partner) -
           tileWorth_ * static_cast<float>(made.tiles - piece.kind.tiles);
}

std::optional<BoardPlanner::Move> BoardPlanner::BestTargetOfConsumable(GridUnit& unit,
                                                                       const std::string& id) const {
    std::optional<Move> best;
    const auto consider = [&](Vector2Int cell, float gain) {
        if (!best || gain > best->gain) best = Move{&unit, id, Board().GridPosToWorldPos(cell), 0, {}, gain};
    };
    if (id == GameBlackBoard::OBSTACLE_CLEANER_ID) {
        for (int index = 0; index < std::ssize(tiles_); ++index)
            if (const Vector2Int cell = Board().IndexToGridPos(index); Board().CheckHasObstacle(cell))
                consider(cell, tileWorth_ * PlaceFactor({cell}));
        return best;
    }
    for (const Piece& piece : pieces_)
        if (piece.kind.isGun &&
            piece.unit->Get<FieldItem>().Coatings()->GetExistingCoatingID(&piece.unit->Object()).empty())
            consider(piece.cells.front(), piece.kind.worth * kCoatingBoost);
    return best;
}

std::optional<BoardPlanner::Move> BoardPlanner::BestMoveFor(GridUnit& unit) const {
    const std::string id = unit.GetEntityID().value_or("");
    if (id == GameBlackBoard::OBSTACLE_CLEANER_ID || GridUnitPlaceHolder::CheckIsCoating(&unit))
        return BestTargetOfConsumable(unit, id);

    const Kind kind = Judge(id);
    std::optional<Move> best;
    const auto consider = [&](const Spot& spot, float gain, const Pieces& replaced) {
        if (gain <= (best ? best->gain : 0)) return;
        best = Move{&unit, id, spot.middle, spot.turns, {}, gain};
        for (const int piece : replaced) best->replaced.push_back(pieces_[piece].unit);
    };
    for (const Spot& spot : SpotsFor(unit)) {
        if (spot.covered.size() == 1)
            if (const auto gain = GainOfCombining(id, spot.covered.front())) consider(spot, *gain, {});
        if (std::ssize(spot.covered) > habits_.mostReplaced) continue;
        float gain = Contribution(kind, spot.cells, spot.covered);
        int tilesTaken = kind.tiles;
        for (const int piece : spot.covered) {
            gain -= ContributionOf(piece);
            tilesTaken -= pieces_[piece].kind.tiles;
        }
        if (habits_.heedsLinks) gain -= tileWorth_ * static_cast<float>(tilesTaken) / 2;
        consider(spot, gain, spot.covered);
    }
    if (best) best->gain = Misjudge(best->gain);
    return best;
}

std::optional<BoardPlanner::Move> BoardPlanner::BestMerge() const {
    std::optional<Move> best;
    for (int index = 0; index < std::ssize(pieces_); ++index) {
        const Piece& piece = pieces_[index];
        const auto isPartner = [&](const Piece& other) {
            return &other != &piece && !ResultOf(piece.id, other.id).empty();
        };
        if (std::ranges::none_of(pieces_, isPartner)) continue;
        const float loss = ContributionOf(index) - tileWorth_ * static_cast<float>(piece.kind.tiles);
        for (const Spot& spot : SpotsFor(*piece.unit)) {
            const auto gain =
                spot.covered.size() == 1 ? GainOfCombining(piece.id, spot.covered.front()) : std::nullopt;
            if (gain && *gain - loss > (best ? best->gain : 0))
                best = Move{piece.unit, piece.id, spot.middle, spot.turns, {}, *gain - loss};
        }
    }
    return best;
}

}  // namespace game
