#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/airwall_controller.h"
#include "field/grid/enemy_flow_field.h"
#include "field/grid/grid_map_intro_effect.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/obstacles/obstacle_spawner.h"
#include "player/weapon_base.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/spawn_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

#include <algorithm>
#include <random>

namespace game {
namespace {

class TheBoard : public PlayFixture {
protected:
    static Vector2 At(Vector2Int cell) { return Board().GridPosToWorldPos(cell); }

    // Whether somebody who follows the field from there reaches the dragon without entering an obstacle.
    static bool WalksToDragon(Vector2 position) {
        for (int step = 0; step < 1000; ++step) {
            Vector2Int cell;
            if (Board().TryWorldPosToGridPosNoClamp(position, cell) && UnitOnCell(cell))
                return UnitOnCell(cell) == &DragonUnit();
            Vector2 direction;
            if (!Board().EnemyFlowField()->TryGetInterpolatedDirection(position, direction)) return false;
            // A body that brushes the corner of an obstacle slides along it.
            for (const Vector2 way : {direction, Vector2{direction.x, 0}, Vector2{0, direction.y}}) {
                const Vector2 next = position + way * 0.05f;
                if (Board().TryWorldPosToGridPosNoClamp(next, cell) && Board().CheckHasObstacle(cell))
                    continue;
                position = next;
                break;
            }
        }
        return false;
    }
};

TEST_F(TheBoard, DropsIntoPlaceBeforeThePlayerMayAct) {
    Start();
    GridMapIntroEffect& intro = Find<GridMapIntroEffect>();
    ASSERT_TRUE(RunUntil([&] { return intro.IsPlaying(); }));
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    ASSERT_TRUE(RunUntil([&] { return Find<TransitionManager>().IsSceneRevealComplete(); }));
    Run(0.25);
    SavePicture("board_intro");
    ASSERT_TRUE(RunUntil([&] { return !intro.IsPlaying(); }));
    Run(2);
    SavePicture("board");

    EXPECT_FALSE(GameplayInputGate::IsLocked());
    EXPECT_EQ(DescribeBoardFaults(), "");
    EXPECT_EQ(At({0, 0}), Vector2(-5.5f, -3.5f));
    EXPECT_EQ(At({5, 2}), Vector2(-0.5f, -1.5f));
    EXPECT_TRUE(Board().CheckHasObstacle());
}

TEST_F(TheBoard, LeadsEnemiesRoundObstacles) {
    StartOnOpenBoard(*this);
    EnemyFlowField& field = *Board().EnemyFlowField();
    const Vector2 dragon = DragonUnit().GetPosition();
    EXPECT_TRUE(field.HasClearLineOfSight(At({0, 3}), dragon));

    for (int y = 1; y <= 6; ++y) PutObstacle(*this, "O_Stone", {3, y});
    EXPECT_FALSE(field.HasClearLineOfSight(At({0, 3}), dragon));
    for (const Vector2 start : {At({0, 3}), At({2, 4}), At({11, 7}), Vector2(-12, 0.3f), Vector2(3, -9)})
        EXPECT_TRUE(WalksToDragon(start)) << start.x << ", " << start.y;
    ObstacleBase* toBreak = nullptr;
    Vector2 approach;
    EXPECT_FALSE(field.TryGetBreachRoute(At({0, 3}), toBreak, approach));
}

TEST_F(TheBoard, OnAnyBoardEnemiesWalkOrBreakThrough) {
    const UnwatchedTime wait(*this);
    for (const int obstacles : {10, 20, 30, 45, 70}) {
        StartOnOpenBoard(*this, {.seed = static_cast<std::uint32_t>(obstacles)});
        Find<ObstacleSpawner>().RespawnObstaclesByRule(obstacles);
        for (ObstacleBase* obstacle : Find<ObstacleSpawner>().GetSpawnedObstacleEntities())
            obstacle->SetHp(1);
        LevelManager::Instance()->SwitchState(LevelState::Combat);
        // Her shots would throw the walkers back, or kill one outright.
        Find<WeaponBase>().Object().SetActive(false);
        std::vector<Ref<EnemyBase>> walkers;
        for (const Vector2 start : {Vector2(-9, 0.3f), Vector2(3, -7), Vector2(8, 6), Vector2(-2.2f, 7)})
            walkers.emplace_back(SpawnManager::Instance()->SpawnEnemy("Common", start))
                ->MultiplyHp(1000, true);

        auto& dragon = DragonUnit().Get<TowerBase>();
        const auto allHaveArrived = [&] {
            dragon.SetHp(dragon.MaxHp());
            std::erase_if(walkers, [](const auto& enemy) {
                return enemy->Transform().Position().XY().Length() < 2.6f;
            });
            return walkers.empty();
        };
        EXPECT_TRUE(RunUntil(allHaveArrived, 45))
            << obstacles << " obstacles: one is stuck at " << walkers.front()->Transform().Position().x
            << ", " << walkers.front()->Transform().Position().y;
    }
}

TEST_F(TheBoard, FromEveryFreeCellOfAnyBoardTheFieldLeadsToTheDragonOrNamesABreach) {
    StartOnOpenBoard(*this);
    // One stone stands for all: the field only asks who holds a tile.
    GridUnit* stone = PutObstacle(*this, "O_Stone", {0, 0}).gridUnit.Get();
    Board().PathFinder()->GenerateGridMapByGridTilesMap(Board().gridTilesMap);
    std::mt19937 random(3);
    int walks = 0, breaches = 0;
    for (unsigned board = 0; board < 120; ++board) {
        for (const Ref<GridTile>& tile : Board().gridTiles)
            if (tile->OccupantType() != GridUnitType::Basement)
                tile->SetGridUnit(random() % 100 < board / 2 ? stone : nullptr);
        // The cells that touch the dragon over free ones.
        std::vector<Vector2Int> joined = CellsHeldBy(DragonUnit());
        for (std::size_t next = 0; next < joined.size(); ++next)
            for (const Vector2Int cell : Board().PathFinder()->GetNeighbors(joined[next]))
                if (!UnitOnCell(cell) && std::ranges::count(joined, cell) == 0) joined.push_back(cell);

        // From the edge one can go round the board to where it is open.
        const auto isAtEdge = [size = Board().mapSize](Vector2Int cell) {
            return cell.x == 0 || cell.y == 0 || cell.x == size.x - 1 || cell.y == size.y - 1;
        };
        const bool isOpen = std::ranges::any_of(joined, isAtEdge);
        for (int index = 0; index < std::ssize(Board().gridTiles); ++index) {
            const Vector2Int cell = Board().IndexToGridPos(index);
            if (UnitOnCell(cell)) continue;
            SCOPED_TRACE(Format("board {0}, cell {1}, {2}", board, cell.x, cell.y));
            const bool canWalk = std::ranges::count(joined, cell) > 0 || (isOpen && isAtEdge(cell));
            ObstacleBase* toBreak = nullptr;
            Vector2 approach;
            ASSERT_EQ(WalksToDragon(At(cell)), canWalk);
            ASSERT_NE(Board().EnemyFlowField()->TryGetBreachRoute(At(cell), toBreak, approach), canWalk);
            ++(canWalk ? walks : breaches);
        }
    }
    EXPECT_GT(walks, 1000);
    EXPECT_GT(breaches, 100);
}

TEST_F(TheBoard, NamesAnObstacleToBreakWhileTheDragonIsWalledIn) {
    StartOnOpenBoard(*this);
    for (int x = 3; x <= 8; ++x)
        for (int y = 1; y <= 6; ++y)
            if (x == 3 || x == 8 || y == 1 || y == 6) PutObstacle(*this, "O_Stone", {x, y});
    EnemyFlowField& field = *Board().EnemyFlowField();
    ObstacleBase* toBreak = nullptr;
    Vector2 approach;
    ASSERT_TRUE(field.TryGetBreachRoute(At({0, 3}), toBreak, approach));
    EXPECT_EQ(toBreak->gridUnit, UnitOnCell({3, 3}));

    Find<ObstacleSpawner>().ClearSpawnedObstacle(toBreak);
    Step(2);
    EXPECT_FALSE(field.TryGetBreachRoute(At({0, 3}), toBreak, approach));
    EXPECT_TRUE(WalksToDragon(At({11, 4})));
}

TEST_F(TheBoard, EnemiesAttackADragonThatWasLiftedInTheFight) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    CeaseFire(*this);
    GridUnit& unit = DragonUnit();
    const auto& dragon = unit.Get<TowerBase>();
    PutEnemy(*this, "Common", {2.5f, 0});
    ASSERT_TRUE(RunUntil([&] { return dragon.Hp() < dragon.MaxHp(); }));
    unit.SetCollsDisable(0.2f);
    Run(0.3);
    const std::int32_t before = dragon.Hp();
    EXPECT_TRUE(RunUntil([&] { return dragon.Hp() < before; }));
}

TEST_F(TheBoard, NeighboursTouchAlongAnEdge) {
    StartOnOpenBoard(*this);
    GridUnit& middle = *PutObstacle(*this, "O_Stone", {1, 1}).gridUnit;
    GridUnit& right = PutUnit(*this, "T_Pistol", {2, 1});
    GridUnit& left = *PutObstacle(*this, "O_Stone", {0, 1}).gridUnit;
    PutObstacle(*this, "O_Stone", {0, 0});
    EXPECT_EQ(Board().PathFinder()->FindNeighborUnits(&middle), (std::vector{&left, &right}));
}

TEST_F(TheBoard, TheAirWallsWidenForCombat) {
    StartAtFirstShop(*this);
    AirwallController& walls = Find<AirwallController>();
    Bounds enemies;
    EXPECT_FALSE(walls.TryGetEnemyWorldBounds(enemies));
    const float shopWidth = walls.CurrentPlayerWorldBounds().Size().x;

    LevelManager::Instance()->SwitchState(LevelState::Combat);
    Run(2);
    EXPECT_TRUE(walls.TryGetEnemyWorldBounds(enemies));
    EXPECT_GT(walls.CurrentPlayerWorldBounds().Size().x, shopWidth + 1);
    EXPECT_GT(enemies.Size().x, walls.CurrentPlayerWorldBounds().Size().x);
}

}  // namespace
}  // namespace game
