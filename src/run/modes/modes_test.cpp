#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/player_controller.h"
#include "player/weapon_base.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/modes/game_mode_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"

namespace game {
namespace {

class Modes : public MechanismFixture {
protected:
    void SetUp() override {}
    void StartRun(EGameMode mode, std::int32_t difficulty = 0) {
        StartInCamp(*this);
        GameBlackBoard::Instance()->SetGameMode(mode);
        GameBlackBoard::Instance()->SetDifficulty(difficulty);
        ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
        WaitForShop(*this);
    }
    static PlayerController& Princess() { return *PlayerController::MainPlayer(); }
    static SurvivorWeaponSlot& Slot() { return *Ref(SurvivorWeaponSlot::Current()); }
    static std::string HeldId() { return Slot().HeldTower() ? Slot().HeldTower()->ContentId() : ""; }
    std::size_t StoredCount() const { return Find<StorageBoxController>().Items().size(); }
    void HandOver(const std::string& id) {
        Find<CoinManager>().SetCoin(50);
        BuyOnto(*this, id, Slot().HintPosition().XY());
        Run(0.5);
    }
};

TEST_F(Modes, TheTiersOfDifficultyAddUpAndSurviveTheirExport) {
    StartRun(EGameMode::Standard, 7);
    DifficultyManager& difficulty = Find<DifficultyManager>();
    EXPECT_TRUE(difficulty.HasModifier("Enemy_Allpower_Add"));
    EXPECT_FALSE(difficulty.HasModifier("Obstacle_Num_Add"));
    const float repair = difficulty.GetItemRepairMultiplier();
    EXPECT_LT(repair, 1);

    const RunDifficultyState saved = difficulty.ExportRunState();
    GameBlackBoard::Instance()->SetDifficulty(0);
    difficulty.RestoreRunState(&saved);
    EXPECT_EQ(difficulty.GetItemRepairMultiplier(), repair);

    Fight();
    EnemyBase& enemy = PutEnemy(*this, "Strong", {7, 0});
    EXPECT_NEAR(enemy.MaxHp(), static_cast<double>(enemy.Data()->Hp) * 1.2, 1);
    EXPECT_EQ(HitEnemy(enemy, 10), 8);
}

TEST_F(Modes, WithoutConnectorsNothingThatIsMadeOfThemIsOffered) {
    StartRun(EGameMode::NoConnector);
    const auto excluded = NoConnectorModeRules::BuildExcludedItemIds();
    EXPECT_TRUE(excluded.Contains("P_Connector1"));
    EXPECT_FALSE(excluded.Contains("T_Pistol"));
}

TEST_F(Modes, ASurvivorCarriesTheGunThatIsDroppedOnHer) {
    StartRun(EGameMode::Survivor);
    EXPECT_EQ(Princess().Object().TryGetBelow<WeaponBase>(true), nullptr);
    EXPECT_FALSE(Slot().CanEquip("T_SapphireWall"));
    HandOver("T_Pistol");
    ASSERT_EQ(HeldId(), "T_Pistol");
    HandOver("T_DoublePistol");
    EXPECT_EQ(HeldId(), "T_DoublePistol");
    EXPECT_EQ(StoredCount(), 1u);
    EXPECT_EQ(DescribeBoardFaults(), "");

    StartEmptyFight(*this);
    Princess().TeleportTo({-7, 0});
    EnemyBase &close = DummyNear(Princess(), {0, -2}), &chosen = DummyNear(Princess(), {-2, 2});
    ASSERT_TRUE(RunUntil([&] { return HealthLost(close) + HealthLost(chosen) > 0; }));
    Slot().SetTarget(&chosen.Object());
    Run(1);
    const std::int64_t before = HealthLost(close);
    Run(1.5);
    SavePicture("survivor");
    EXPECT_EQ(HealthLost(close), before);
    EXPECT_GT(HealthLost(chosen), 0);

    close.Recycle();
    chosen.Recycle();
    Princess().TeleportTo({0, -2});
    EndFight();
    StartAtTitle(*this);
    Click(Find("Entries/Continue"));
    WaitForScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    ASSERT_EQ(HeldId(), "T_DoublePistol");

    Drag(Slot().HeldTower()->BaseVisualRenderer()->Object(), Aim::InWorld({FreeSpot(2).x, FreeSpot(2).y, 0}));
    Run(0.5);
    EXPECT_EQ(HeldId(), "");
}

}  // namespace
}  // namespace game
