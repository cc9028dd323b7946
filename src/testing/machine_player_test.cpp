#include "testing/machine_player.h"

#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

class MachinePlayers : public PlayFixture {};

TEST_F(MachinePlayers, WalkRoundAFullBoardToWhomTheyFight) {
    StartOnOpenBoard(*this);
    const Vector2Int size = Board().mapSize;
    for (int x = 0; x < size.x; ++x)
        for (int y = 0; y < size.y; ++y)
            if (!UnitOnCell({x, y})) PutUnit(*this, "P_Spring", {x, y});
    StartQuietFight(*this);
    const auto beside = [](int x) { return Board().CaptureCoordinateSpace().CellCenter({x, 4}); };
    PlayerController& princess = *PlayerController::MainPlayer();
    princess.TeleportTo(beside(-1));
    const EnemyBase& enemy = PutDummy(*this, beside(size.x + 1));
    MachinePlayer player(*this, 1, PlayerSkill::Good);
    float distance = 0;
    const Subscription watching = player.pausing.Subscribe([&](std::string_view moment) {
        if (moment != "fight") return;
        distance = Distance(princess.BodyPosition(), enemy.Transform().Position().XY());
        LevelManager::Instance()->CombatWaveClear();
    });
    player.Fight();
    EXPECT_LT(distance, 2);
    EXPECT_GT(distance, 0);
}

TEST_F(MachinePlayers, ShootWhatSpreadsOverTheBoardWhileNoEnemyIsNear) {
    for (const bool isEnemyNear : {false, true}) {
        StartOnOpenBoard(*this);
        const Ref<ObstacleBase> eggs = &PutObstacle(*this, "O_WormEggs", {2, 2}),
                                stone = &PutObstacle(*this, "O_Stone", {2, 4});
        StartQuietFight(*this, "Gun");
        if (isEnemyNear) PutDummy(*this, DragonUnit().GetPosition() + Vector2{2, 0});
        MachinePlayer player(*this, 1, PlayerSkill::Good);
        const Subscription watching = player.pausing.Subscribe([&](std::string_view moment) {
            if (moment != "fight") return;
            EXPECT_EQ(eggs && !eggs->IsDead(), isEnemyNear);
            EXPECT_TRUE(stone);
            LevelManager::Instance()->CombatWaveClear();
        });
        player.Fight();
    }
}

}  // namespace
}  // namespace game
