/*
 * Plays short fights on a test board and checks how towers, genes and the dragon behave: rate of
 * fire, range, armor, healing, death and the end of the run. A test brings up a board or the first
 * shop, sets units down, starts a quiet fight and lets game time pass with `Run` or `RunUntil`
 * before it looks at the outcome. That order matters, because shots, deaths and freed tiles show
 * only after time has passed. One test also carries the run over a scene change to swap the
 * dragon.
 */
#include "catalog/black_board/game_black_board.h"
#include "engine/base/test_mode.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_spawner.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

namespace game {
namespace {

using FieldUnits = PlayFixture;

TEST_F(FieldUnits, AGunFiresAsOftenAsItsSpeedClipAndLoadSay) {
    StartOnOpenBoard(*this);
    TowerBase& pistol = PutTower(*this, "T_Pistol", {8, 4});
    StartQuietFight(*this);
    int shots = 0;
    const Subscription counter = pistol.OnTowerAttack.Subscribe(&pistol, [&] { ++shots; });
    const EnemyBase& dummy = PutDummy(*this, pistol.Transform().Position().XY() + Vector2{2.5f, 0});
    Run(59.2);
    SavePicture("units_pistol_fires");
    Run(0.8);

    const TowerDataSO& record = *pistol.Data();
    // A clip lasts as long as its shots plus one load. With 6 shots at 3 a second and a load of 1
    // that is 3 seconds, so a minute holds 20 clips or 120 shots. The margin of 3 allows for a
    // clip cut off at the end.
    const float clipSeconds = record.ClipCapacity / record.AttackSpeed + record.LoadDuration;
    EXPECT_NEAR(shots, 60 / clipSeconds * record.ClipCapacity, 3);
    const std::int64_t dealt = dummy.MaximumHealth() - dummy.Health();
    // The last bullet may still be in the air when time is up, so the damage of one shot may be
    // missing.
    EXPECT_GE(dealt, (shots - 1) * record.Atk);
    EXPECT_EQ(Find<TowerStats>().GetTowerDamage("T_Pistol"), dealt);
}

TEST_F(FieldUnits, AGunLeavesAloneWhatIsOutOfItsRange) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {6, 6});
    StartQuietFight(*this);
    const EnemyBase& dummy =
        PutDummy(*this, pistol.Transform().Position().XY() + Vector2{pistol.Data()->AttackRange + 1, 0});
    Run(3);
    EXPECT_EQ(dummy.Health(), dummy.MaximumHealth());
}

TEST_F(FieldUnits, ArmorGoesFirstHealingStopsAtFullAndTheDeadLeaveTheirTiles) {
    StartOnOpenBoard(*this);
    // A tower and a gene go through the same steps, since both are field items. The Refs let the
    // test see below that an item is gone.
    const Ref<FieldItem> items[] = {PutTower(*this, "T_Pistol", {2, 2}), PutGene(*this, "P_Spring", {9, 2})};
    StartQuietFight(*this);
    for (const Ref<FieldItem>& item : items) {
        const std::int32_t full = item->MaxHp();
        item->AddArmor(5);
        // Armor takes 5 of the 8, and the other 3 come off the health.
        Hurt(*item, 8);
        EXPECT_EQ(item->Armor(), 0);
        EXPECT_EQ(item->Hp(), full - 3);
        // With the largest possible amount, adding it to the current health without care would
        // overflow.
        item->RecoverHp(std::numeric_limits<std::int32_t>::max());
        EXPECT_EQ(item->Hp(), full);
        Hurt(*item, full);
        Run(1);
        EXPECT_FALSE(item);
    }
    EXPECT_EQ(UnitOnCell({2, 2}), nullptr);
    EXPECT_EQ(UnitOnCell({9, 2}), nullptr);
}

TEST_F(FieldUnits, TheRunEndsWithTheDragon) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    Hurt(DragonUnit().Get<TowerBase>(), 1'000'000);
    EXPECT_TRUE(RunUntil([] { return LevelManager::CurrentState() == LevelState::Settlement; }));
}

TEST_F(FieldUnits, TheSmallDragonTakesOneOfTheLargeOnesTilesAndItsPlaceInTheRun) {
    StartAtFirstShop(*this);
    // Read before the scene changes, because the large dragon and its hold on the tiles end with
    // the old scene.
    const Vector2Int upperLeft = CellsHeldBy(DragonUnit())[2];
    // Has to be set before the scene loads, since the new dragon is made from this id.
    BaseRegister::RestoringTowerId = BaseRegister::MiniTowerId;
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    const auto& dragon = DragonUnit().Get<TowerBase>();
    EXPECT_EQ(dragon.ContentId(), BaseRegister::MiniTowerId);
    EXPECT_EQ(CellsHeldBy(DragonUnit()), std::vector{upperLeft});
    EXPECT_EQ(World().FindAll<BaseRegister>(true).size(), 1u);

    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    StartQuietFight(*this);
    PutEnemy(*this, "Common", {2.5f, 0});
    EXPECT_TRUE(RunUntil([&] { return dragon.Hp() < dragon.MaxHp(); }));
}

TEST_F(FieldUnits, EveryRecordMakesAUnitOfItsShapeThatCanFight) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    PutDummy(*this, {-1.5f, -2.5f});
    const GameBlackBoard& board = *GameBlackBoard::Instance();
    std::vector<std::string> ids = board.GetAllTowersID();
    std::ranges::copy(board.GetAllGenesID(), std::back_inserter(ids));
    // A normal run takes every eighth id and a long one takes each of them. Ids that are skipped
    // below still count as steps.
    for (std::size_t i = 0; i < ids.size(); i += LongTests() ? 1 : 8) {
        const std::string& id = ids[i];
        // Neither dragons nor what the princess holds can be set down.
        if (BaseRegister::IsDragonTowerId(id) || id == GameBlackBoard::PLAYER_ID || id == "Gun") continue;
        SCOPED_TRACE(id);
        const Ref<FieldItem> item = PutUnit(*this, id, {0, 0}).Get<FieldItem>();
        EXPECT_EQ(item->ContentId(), id);
        EXPECT_EQ(DescribeBoardFaults(), "");
        Run(0.3);
        // The unit may already be gone after 0.3 seconds, so the Ref is asked first. Its death
        // frees the cell for the next record.
        if (item) item->Dead();
        Run(0.2);
    }
}

}  // namespace
}  // namespace game
