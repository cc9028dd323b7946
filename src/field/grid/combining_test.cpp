#include "catalog/black_board/game_black_board.h"
#include "core/helpers/game_utils.h"
#include "economy/coin_manager.h"
#include "economy/combination_manager.h"
#include "economy/item_record.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/test_mode.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/key_board_manager.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "save/save_manager.h"
#include "testing/family_trial.h"
#include "testing/finger_fixture.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "ui/recipe_help/quick_combine_preview.h"

#include <algorithm>
#include <map>
#include <random>

namespace game {
namespace {

using Cells = std::vector<Vector2Int>;
// Of two that combine, the one in the hand and the one that it is dropped on.
using Pair = std::pair<std::string, std::string>;

std::string Describe(const Cells& cells) {
    std::string text;
    for (const Vector2Int cell : cells) text += Format("({0}, {1})", cell.x, cell.y);
    return text.empty() ? "no tile" : text;
}

bool CanBeTurned(const std::string& id) {
    return !RotationLockedGridUnitHelper::IsRotationLockedUnitId(id);
}

// The product must come to stand where the green tiles have promised it, whatever the recipe and the board.
class Combining : public PlayFixture {
protected:
    static GridUnitPlaceHolder& Hand() { return *GridUnitPlaceHolder::Instance(); }

    // Everything is unlocked.
    void StartWithAllRecipes() {
        StartOnOpenBoard(*this);
        IdList items;
        for (const auto& [id, record] : GameBlackBoard::TowersSO) items.push_back(id);
        for (const auto& [id, record] : GameBlackBoard::GenesSO) items.push_back(id);
        SaveManager::ActiveProgressInputs()->SetUnlockedItems(std::move(items));
        CombinationManager::Instance()->LoadRecipes(GameBlackBoard::ComboData->data);
    }

    // By what a trial calls them.
    static std::map<std::string, Pair> FindPairs() {
        std::map<std::string, Pair> pairs;
        for (const CombinableData& recipe : GameBlackBoard::ComboData->data)
            for (const int held : {0, 1}) {
                const Pair pair{recipe.sourceIDs.at(held), recipe.sourceIDs.at(1 - held)};
                pairs[pair.first + " on " + pair.second] = pair;
            }
        return pairs;
    }

    // Without the dragon, and without what is in the hand.
    static std::map<Ref<GridUnit>, Cells> FindStanding() {
        std::map<Ref<GridUnit>, Cells> units;
        for (const Ref<GridTile>& tile : Board().gridTiles)
            if (const Ref<GridUnit>& unit = tile->gridUnit; unit && unit->TryGet<EntityWithData>())
                units[unit].push_back(Board().WorldPosToGridPos(tile->Transform().Position().XY()));
        units.erase(Ref(DragonUnit()));
        return units;
    }

    static Cells FindGreenTiles() {
        Cells cells;
        for (const Ref<GridTile>& tile : Board().gridTiles)
            if (tile->placeMark->IsEnabled() && tile->placeMark->Sprite() == tile->canPlaceSprite.Get())
                cells.push_back(Board().WorldPosToGridPos(tile->Transform().Position().XY()));
        return cells;
    }

    static void Remove(GridUnit& unit) {
        GridUnitManager::Instance()->UnregisterUnitFromGridTile(&unit);
        unit.Destroy();
    }

    void EmptyHandAndTray() {
        const Ref<GridUnit> held = Hand().SelectedUnit();
        Hand().ResetDragState();
        if (held) held->Destroy();
        for (const StorageBoxItem* item : StorageBoxController::Instance()->Items())
            if (item->GridUnit() != held.Get()) item->GridUnit()->Destroy();
        Run(0.4);
    }

    // Lets go, and compares what was seen with what has come of it. Empty when all is well.
    std::string DropAndCompare(const std::string& heldId) {
        const QuickCombinePreviewPanel& preview = *QuickCombinePreviewManager::Instance()->previewPanel;
        const std::string promised = preview.IsShowing() ? preview.TargetID() : "";
        const Cells green = FindGreenTiles();
        const std::map<Ref<GridUnit>, Cells> before = FindStanding();
        std::map<Ref<GridUnit>, std::string> ids;
        for (const auto& [unit, cells] : before) ids[unit] = GridUnitManager::GetUnitID(unit.Get());
        ReleaseKey(key::kMouse0);
        Step(4);
        if (promised.empty()) return "";

        std::string used;
        std::map<Ref<GridUnit>, Cells> now = FindStanding();
        for (const auto& [unit, cells] : before)
            if (!now.contains(unit))
                used += ids[unit];
            else if (now[unit] != cells)
                return ids[unit] + " had to move. ";
        const CombinableData* recipe = CombinationManager::Instance()->FindRecipe(heldId, used);
        if (!recipe || recipe->targetID != promised)
            return Format("It promised {0} and used up {1}. ", promised, used);
        ++combined_;
        if (green.empty()) {
            ++withoutRoom_;
            const auto stored = StorageBoxController::Instance()->Items();
            const bool isKept = std::ranges::count(stored, promised, &StorageBoxItem::ID) == 1;
            return isKept && now.size() == before.size() - 1
                       ? ""
                       : "It is lost, or stands on tiles that weren't green. ";
        }
        const Ref<GridUnit> product = UnitOnCell(green.front());
        if (GridUnitManager::GetUnitID(product.Get()) != promised || now[product] != green)
            return Format("{0} was green, and {1} stands on {2}. ", Describe(green),
                          GridUnitManager::GetUnitID(product.Get()), Describe(now[product]));
        return DescribeBoardFaults();
    }

    int combined_ = 0, withoutRoom_ = 0;
};

TEST_F(Combining, AProductCoversItsPartnersTilesAndIsTurnedAsThatWasIfTheyAreAlike) {
    StartWithAllRecipes();
    const std::map<std::string, Pair> pairs = FindPairs();
    std::vector<std::string> names;
    for (const auto& [name, pair] : pairs) names.push_back(name);
    const auto play = [&](const std::string& name) {
        const auto& [heldId, partnerId] = pairs.at(name);
        std::string faults;
        // All turns, in even and odd columns and rows.
        for (int place = 0; place < 8; ++place) {
            const int turns = place % 4;
            if (turns > 0 && !CanBeTurned(partnerId)) continue;
            for (const auto& [unit, cells] : FindStanding()) Remove(*unit);
            GridUnit& partner =
                PutUnit(*this, partnerId, Vector2Int{1, 2} + Vector2Int{1, 1} * (place / 4), turns);
            const Cells old = CellsHeldBy(partner);
            GridUnit& held = PutUnit(*this, heldId, {8, 4}, CanBeTurned(heldId) ? place / 2 : 0);
            Run(0.3);
            BeginDrag(AimAtCell(CellsHeldBy(held).back()));
            DragTo(AimAtCell(place % 2 == 0 ? old.front() : old.back()));
            Run(0.3);
            faults += DropAndCompare(heldId);

            const std::map<Ref<GridUnit>, Cells> standing = FindStanding();
            if (standing.size() != 1) return Format("{0} units stand there. ", standing.size());
            const auto& [product, cells] = *standing.begin();
            const std::string productId = GridUnitManager::GetUnitID(product.Get());
            const auto isCovered = [&](Vector2Int cell) { return std::ranges::count(cells, cell) > 0; };
            if (std::ranges::count_if(old, isCovered) < std::min(std::ssize(old), std::ssize(cells)))
                faults += Format("It left {0} for {1}. ", Describe(old), Describe(cells));
            if (ItemRecord::TryFind(productId)->shape == ItemRecord::TryFind(partnerId)->shape &&
                CanBeTurned(productId) && product->GetRotationTimes() != turns)
                faults += Format("It was turned from {0} to {1}. ", turns, product->GetRotationTimes());
        }
        return faults;
    };
    const FamilyException square[] = {
        {"T_CoinGunJackpot on T_RocketLauncher", "No square covers a bar of three."}};
    EXPECT_EQ(FaultsAmong(SomeOf(names, 12), play, square), "");
    EXPECT_GT(combined_, 0);
}

// Outside of long runs the trial above plays few recipes, and hardly one of two guns.
TEST_F(Combining, AProductStandsWhereThePartnerStoodAndIsTurnedAsThatWas) {
    StartOnOpenBoard(*this);
    const std::pair<Vector2Int, int> places[] = {{{0, 0}, 0}, {{3, 0}, 2}, {{0, 2}, 1}, {{3, 3}, 3}};
    for (const auto& [corner, turns] : places) {
        SCOPED_TRACE(Format("column {0}, row {1}", corner.x, corner.y));
        const Cells cells = CellsHeldBy(PutUnit(*this, "T_AK47", corner, turns));
        Drag(PutUnit(*this, "T_Pistol", {9, 6}), AimAtCell(cells.back()));
        Run(0.4);
        const GridUnit* product = UnitOnCell(cells.front());
        ASSERT_EQ(GridUnitManager::GetUnitID(product), "T_BurstRifle");
        EXPECT_EQ(CellsHeldBy(*product), cells);
        EXPECT_EQ(product->GetRotationTimes(), turns);
    }
}

TEST_F(Combining, AProductLargerThanThePartnerGrowsWhereTheMarksWere) {
    for (const int stoneRow : {2, 4}) {
        SCOPED_TRACE(stoneRow);
        StartOnOpenBoard(*this);
        PutUnit(*this, "T_BurstRifle", {1, 3});
        PutObstacle(*this, "O_Stone", {2, stoneRow});
        BeginDrag(PutUnit(*this, "T_DoublePistol", {9, 6}));
        DragTo(AimAtCell({1, 3}));
        Run(0.3);
        const Cells green = FindGreenTiles();
        ReleaseKey(key::kMouse0);
        Run(0.4);
        const GridUnit* product = UnitOnCell({2, 3});
        ASSERT_EQ(GridUnitManager::GetUnitID(product), "T_Gatling");
        EXPECT_EQ(UnitOnCell({1, 3}), product);
        EXPECT_EQ(CellsHeldBy(*product), green);
    }
}

TEST_F(Combining, AGuardWithoutRoomWaitsInTheHandHoweverTheCharmWasTurned) {
    for (int turns = 0; turns < 4; ++turns) {
        StartWithAllRecipes();
        PutUnit(*this, "T_Commander", {1, 1});
        for (const Vector2Int cell : {Vector2Int{0, 1}, {2, 1}}) PutObstacle(*this, "O_Stone", cell);
        Drag(PutUnit(*this, "P_GlassBottle", {8, 6}, turns), AimAtCell({1, 1}));
        Run(0.4);
        EXPECT_EQ(GridUnitManager::GetUnitID(Hand().SelectedUnit()), "T_BastionMarshal");
    }
}

TEST_F(Combining, ALongGunHeldRightOverItsPartnerCombinesThoughItsOtherEndLiesOnAStone) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {3, 3});
    PutObstacle(*this, "O_Stone", {4, 3});
    PutUnit(*this, "T_AK47", {8, 6});
    Drag(AimAtCell({8, 6}), AimAtCell({3, 3}));
    Run(0.4);
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({3, 3})), "T_BurstRifle");
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Combining, ABystanderKeepsItsTileAndTheProductWaitsInTheHand) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_AK47", {1, 1});
    PutUnit(*this, "T_Pistol", {8, 2});
    const GridUnit& bystander = PutUnit(*this, "P_Spring", {9, 2});
    for (const Vector2Int cell : {Vector2Int{7, 2}, {8, 1}, {8, 3}}) PutObstacle(*this, "O_Stone", cell);
    Drag(AimAtCell({1, 1}), AimAtCell({8, 2}));
    Run(0.4);
    EXPECT_EQ(UnitOnCell({9, 2}), &bystander);
    ASSERT_EQ(GridUnitManager::GetUnitID(Hand().SelectedUnit()), "T_BurstRifle");
    Click(AimAtCell({8, 6}));
    Run(0.4);
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({8, 6})), "T_BurstRifle");
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Combining, NoKeyReachesTheProductOnItsWay) {
    for (const EKeyBoardType action :
         {EKeyBoardType::Sell, EKeyBoardType::RotateItemClockwise, EKeyBoardType::Start})
        for (int frame = 0; frame < 3; ++frame) {
            SCOPED_TRACE(Format("action {0}, frame {1}", static_cast<int>(action), frame));
            StartOnOpenBoard(*this);
            KeyBoardManager::Instance()->SetKeyBinding(action, EKeySlot::Primary, 'x', true);
            PutUnit(*this, "T_Pistol", {2, 4});
            BeginDrag(PutUnit(*this, "T_Pistol", {9, 1}));
            DragTo(AimAtCell({2, 4}));
            ReleaseKey(key::kMouse0);
            Step(frame);
            PressKey('x');
            Run(0.5);
            EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({2, 4})), "T_DoublePistol");
        }
}

// From the board, the tray and the shop, turned on the way, anywhere on the partner.
class CrowdedBoard : public Combining {
protected:
    int Below(std::size_t count) { return static_cast<int>(random_() % count); }
    template <class T>
    const T& AnyOf(const std::vector<T>& all) {
        return all[random_() % all.size()];
    }
    Vector2Int AnyCell() { return {Below(12), Below(8)}; }
    Pair AnyPair() { return AnyOf(pairs_); }

    // With stones and locked tiles.
    void StartAnew() {
        StartWithAllRecipes();
        pairs_.clear();
        for (const auto& [name, pair] : FindPairs()) pairs_.push_back(pair);
        for (int thing = 0; thing < 12; ++thing) {
            const Vector2Int cell = AnyCell();
            if (UnitOnCell(cell)) continue;
            if (thing % 2 == 0)
                PutObstacle(*this, "O_Stone", cell);
            else
                Find<UnlockChunkManager>().CreateChunk(Board().GridPosToWorldPos(cell));
            Step();
        }
    }

    // Null where no room was found.
    GridUnit* TryPut(const std::string& id) {
        const int turns = CanBeTurned(id) ? Below(4) : 0;
        IntMatrix shape = GridCellsGroup::MatrixOf(ItemRecord::TryFind(id)->shape);
        for (int turn = 0; turn < turns; ++turn) shape = GameUtils::Rotate90Clockwise(shape);
        for (int attempt = 0; attempt < 30; ++attempt) {
            const Vector2Int corner = AnyCell();
            bool isFree = true;
            for (int x = 0; x < shape.Rows(); ++x)
                for (int y = 0; y < shape.Columns(); ++y) {
                    const GridTile* tile = Board().GetTileByGridPos(corner + Vector2Int{x, y});
                    isFree &= shape.At(x, y) == 0 || (tile && !tile->gridUnit);
                }
            if (isFree) return &PutUnit(*this, id, corner, turns);
        }
        return nullptr;
    }

    // Others take the places of some that stand there.
    void Mingle() {
        for (const auto& [unit, cells] : FindStanding())
            if (!unit->TryGet<ObstacleBase>() && Below(5) == 0) Remove(*unit);
        for (int attempt = 0; attempt < 12 && FindStanding().size() < 20; ++attempt) TryPut(AnyPair().second);
    }

    std::optional<Aim> FindHeld(const std::string& id) {
        const int source = Below(3);
        if (source == 0) return Aim(DropIntoTray(*this, id));
        if (source == 1) {
            StockShop(*this, {id});
            return Aim(*ShopSlotAt(0).ShopItem());
        }
        const GridUnit* unit = TryPut(id);
        return unit ? std::optional(AimAtCell(AnyOf(CellsHeldBy(*unit)))) : std::nullopt;
    }

private:
    std::mt19937 random_{3};
    std::vector<Pair> pairs_;
};

TEST_F(CrowdedBoard, AProductStandsOnTheGreenTilesAndNobodyMoves) {
    for (int drop = 0; drop < (LongTests() ? 400 : 60); ++drop) {
        if (drop % 20 == 0) StartAnew();
        CoinManager::Instance()->SetCoin(90);
        Mingle();
        const auto [heldId, partnerId] = AnyPair();
        const GridUnit* partner = TryPut(partnerId);
        const std::optional<Aim> held = partner ? FindHeld(heldId) : std::nullopt;
        if (!held) continue;
        Run(0.4);
        const auto aside = [&] { return static_cast<float>(Below(9)) / 10 - 0.4f; };
        const Vector2 goal =
            Board().GridPosToWorldPos(AnyOf(CellsHeldBy(*partner))) + Vector2{aside(), aside()};
        BeginDrag(*held);
        DragTo(Aim::InWorld(goal));
        for (int turns = Below(4); turns > 0; --turns) PressKey('r');
        // The preview of what the turn has undone slides out.
        Run(0.5);
        EXPECT_EQ(DropAndCompare(heldId), "") << Format("Drop {0}: {1} on {2}", drop, heldId, partnerId);
        EmptyHandAndTray();
    }
    EXPECT_GT(combined_, 40);
    EXPECT_GT(withoutRoom_, 0);
}

ALSO_BY_FINGER(CrowdedBoard, AProductStandsOnTheGreenTilesAndNobodyMoves);

}  // namespace
}  // namespace game
