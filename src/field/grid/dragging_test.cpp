#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_sell_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_spawner.h"
#include "run/loop/level_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

#include <algorithm>
#include <random>

namespace game {
namespace {

class Dragging : public PlayFixture {
protected:
    static GridUnitPlaceHolder& Hand() { return *GridUnitPlaceHolder::Instance(); }
    static Aim Handle(const GridUnit& unit) { return Aim::InWorld(unit.CellsGroup()->GetValidWorldPos()); }
    static Aim SellSlot() { return *ShopController::Instance()->SellSlot(); }
    static Aim Tray() { return *StorageBoxController::Instance()->Slot(); }
    // Units ignore the pointer for a moment after every drop.
    void Settle() { Run(0.4); }
};

TEST_F(Dragging, EveryShapeLandsOnTheCellsThatItsCopyShowedInEveryTurn) {
    StartOnOpenBoard(*this);
    GridUnitManager& units = *GridUnitManager::Instance();
    GridUnit& unit = PutUnit(*this, "P_Spring", {1, 1});
    GridCellsGroup& cells = *unit.CellsGroup();
    // The status bar has no layout for U and S shapes, which no unit has.
    if (SceneObject* bar = unit.Object().FindPath("ItemStatusBar")) World().Destroy(*bar);
    for (int number = 0; number <= static_cast<int>(GridCellsShape::s3x2_111111); ++number) {
        const auto shape = static_cast<GridCellsShape>(number);
        for (int turns = 0; turns < 4; ++turns) {
            SCOPED_TRACE(Format("{0}, {1} turns", EnumName(shape), turns));
            units.UnregisterUnitFromGridTile(&unit);
            cells.ClearRotation();
            cells.SetCellsShape(shape);
            cells.Init(GridCellsGroup::MatrixOf(shape));
            unit.SetPosition(Board().GridPosToWorldPos({0, 2}) - cells.BottomLeftOffset());
            units.RegisterUnitToGridTile(&unit);
            Settle();

            BeginDrag(unit);
            DragTo(Aim::InWorld({3.6f, 0.3f, 0}));
            for (int turn = 0; turn < turns; ++turn) PressKey('r');
            std::vector<Vector2Int> shown;
            ASSERT_TRUE(Hand().TryGetCurrentPreviewFootprintGridPositions(shown));
            Drop();

            ASSERT_TRUE(std::ranges::is_permutation(CellsHeldBy(unit), shown));
            ASSERT_EQ(unit.GetRotationTimes(), turns);
            ASSERT_LT((unit.GetPosition() - Vector2{3.6f, 0.3f}).Length(), 0.71f);
            ASSERT_EQ(DescribeBoardFaults(), "");
        }
    }
}

TEST_F(Dragging, ARefusedDropLeavesTheUnitAsItStood) {
    StartAtFirstShop(*this);
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    Step();
    PutObstacle(*this, "O_Stone", {8, 3});
    GridUnit& unit = PutUnit(*this, "T_Pistol", {3, 3});
    const auto before = CellsHeldBy(unit);
    const Vector2Int stone{8, 3}, locked{0, 0}, beyond{5, 8};
    for (const Vector2Int target : {stone, locked, beyond, CellsHeldBy(DragonUnit()).front()}) {
        Settle();
        BeginDrag(Handle(unit));
        DragTo(AimAtCell(target));
        PressKey('r');
        ASSERT_TRUE(Hand().IsHoldingUnit());
        if (target == stone) {
            Settle();
            SavePicture("drag_refused");
        }
        Drop();
        EXPECT_EQ(CellsHeldBy(unit), before);
        EXPECT_EQ(unit.GetRotationTimes(), 0);
        EXPECT_EQ(DescribeBoardFaults(), "");
    }
}

TEST_F(Dragging, AClickPicksAndTheNextOneSetsDown) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "P_Spring", {1, 1});
    Settle();
    Click(Handle(unit));
    MoveTo(AimAtCell({9, 5}));
    Settle();
    ASSERT_EQ(Hand().SelectedUnit(), &unit);
    Click(AimAtCell({9, 5}));
    Step(2);
    EXPECT_FALSE(Hand().IsHoldingUnit());
    EXPECT_EQ(UnitOnCell({9, 5}), &unit);
}

TEST_F(Dragging, AFingerMovesAUnitToo) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "P_Spring", {1, 1});
    Settle();
    Swipe(Handle(unit), AimAtCell({9, 4}));
    Step(2);
    EXPECT_EQ(CellsHeldBy(unit).front().x, 9);
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, SellsStoresAndTakesBack) {
    StartOnOpenBoard(*this);
    const Ref<GridUnit> sold = PutUnit(*this, "T_Pistol", {1, 1});
    const Ref<GridUnit> stored = PutUnit(*this, "T_ShotGun", {1, 5});
    const std::int32_t coins = CoinManager::Instance()->Coin();
    Settle();
    Drag(Handle(*sold), SellSlot());
    Run(2);
    EXPECT_FALSE(sold);
    EXPECT_GT(CoinManager::Instance()->Coin(), coins);

    Drag(Handle(*stored), Tray());
    Run(2);
    EXPECT_FALSE(stored);
    ASSERT_EQ(StorageBoxController::Instance()->Items().size(), 1u);

    Drag(Handle(StorageBoxController::Instance()->Items().front()->Get<GridUnit>()), AimAtCell({8, 6}));
    Settle();
    EXPECT_TRUE(StorageBoxController::Instance()->Items().empty());
    EXPECT_EQ(World().FindAll<TowerBase>().size(), 2u);
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, TheDragonAndObstaclesMoveOnlyWhenASkillAllowsIt) {
    StartOnOpenBoard(*this);
    GridUnit& stone = *PutObstacle(*this, "O_Stone", {2, 2}).gridUnit;
    Settle();
    Drag(Handle(stone), AimAtCell({2, 5}));
    EXPECT_EQ(UnitOnCell({2, 2}), &stone);

    LevelManager::Instance()->SetMoveGrant(this, true);
    Settle();
    Drag(Handle(stone), AimAtCell({2, 5}));
    EXPECT_EQ(UnitOnCell({2, 5}), &stone);

    GridUnit& dragon = DragonUnit();
    for (const Aim& target : {SellSlot(), Tray()}) {
        Settle();
        Drag(Handle(dragon), target);
        Step(2);
        EXPECT_EQ(&DragonUnit(), &dragon);
    }
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, TheHandEmptiesWhenItsUnitIsDestroyed) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "T_Pistol", {1, 1});
    Settle();
    BeginDrag(Handle(unit));
    DragTo(AimAtCell({8, 2}));
    unit.Destroy();
    Step(2);
    EXPECT_FALSE(Hand().IsHoldingUnit());
    Drop();
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, NoUnitIsLostOrDoubledHoweverItIsDragged) {
    StartOnOpenBoard(*this);
    int column = 0;
    for (const char* id : {"T_SniperGun", "T_Gatling", "T_SapphireWall", "T_LaserGun"}) {
        PutUnit(*this, id, {column, 0});
        column += 3;
    }
    const auto owned = [&] {
        std::vector<GridUnit*> units;
        for (const TowerBase* tower : World().FindAll<TowerBase>())
            if (&tower->Get<GridUnit>() != &DragonUnit()) units.push_back(&tower->Get<GridUnit>());
        for (const StorageBoxItem* item : StorageBoxController::Instance()->Items())
            units.push_back(&item->Get<GridUnit>());
        return units;
    };
    std::mt19937 random(7);
    const auto below = [&](unsigned count) { return static_cast<int>(random() % count); };
    for (int move = 0; move < 120; ++move) {
        // Some moves begin while the units still ignore the pointer.
        Step(below(30));
        BeginDrag(Handle(*owned()[static_cast<std::size_t>(below(4))]));
        const int x = below(14) - 1, y = below(10) - 1;
        DragTo(below(5) == 0 ? Tray() : AimAtCell({x, y}));
        for (int turns = below(3); turns > 0; --turns) PressKey(key::kMouse1);
        if (Hand().IsHoldingUnit() && Hand().CheckCanSell()) DragTo(Tray());
        Drop();
        Step(3);
        // A unit that had to give way is in the hand now, and follows the pointer until a click.
        if (Hand().IsHoldingUnit()) {
            MoveTo(Tray());
            Settle();
            Click(Tray());
            Step(3);
        }
        ASSERT_EQ(owned().size(), 4u) << "move " << move;
        ASSERT_EQ(DescribeBoardFaults(), "") << "move " << move;
    }
}

}  // namespace
}  // namespace game
