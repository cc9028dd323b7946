// The game from its title, as a player meets it: by pointer and keys, against its real waves.

#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/audio/sound_system.h"
#include "engine/ui/widgets/button.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "ui/settlement/settlement_panel.h"

namespace game {
namespace {

// Each step starts where the one before it stopped, so the order is SetOut, Shop, Fight, Loot,
// Lose. The units that Shop leaves on the board are those whose damage Fight looks up. The
// parameter sets the screen and the language.
class Walk : public PlayFixture, public ::testing::WithParamInterface<PlayOptions> {
protected:
    static std::int32_t Coins() { return CoinManager::Instance()->Coin(); }
    // Each cell that a unit covers gives that unit's id, which is how Shop finds out that a turned
    // item reaches from {7, 3} to {7, 4}.
    static std::string IdAt(Vector2Int cell) {
        return GridUnitPlaceHolder::GetGridUnitLinkedID(UnitOnCell(cell));
    }
    std::size_t LockedChunks() { return Find<UnlockChunkManager>().GetAllUnopenedChunk().size(); }
    // Width and language are part of the name, so that the screens don't overwrite each other's
    // pictures: "walk_shop_1024_zh-Hans".
    void Look(std::string_view what) {
        SavePicture(Format("walk_{0}_{1}_{2}", what, GetParam().width, GetParam().language));
    }
    void Buy(const std::string& id, Vector2Int cell) { BuyOnto(*this, id, Board().GridPosToWorldPos(cell)); }

    // Runs twice in the test. The second call, after the defeat, checks that a new run starts with
    // the same round, shop, coins and empty board as the first.
    void SetOut() {
        OpenTeleporter(*this);
        Click(Find("ConfirmButton"));
        WaitForState(*this, LevelState::Shop, 20);
        WaitForShop(*this);
        EXPECT_EQ(LevelManager::Instance()->Round(), 0);
        EXPECT_EQ(ShopController::Instance()->GetCurrentShopItemIdsExcept(nullptr).size(), 5u);
        EXPECT_EQ(Coins(), 10);
        EXPECT_EQ(World().FindAll<TowerBase>().size(), 1u) << "Only the dragon stands on a new board.";
    }

    // The dragon lies on the cells 5 and 6 of the rows 3 and 4.
    void Shop() {
        // The steps below use fixed cells and buy several things, so spawned obstacles go first
        // and the coins are set to a known amount.
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        CoinManager::Instance()->SetCoin(30);
        StockShop(*this, {"T_AK47"});
        // The item is held over the dragon's cells first, for a picture of the refusal, and is
        // turned and carried on within the same drag.
        BeginDrag(*ShopSlotAt(0).ShopItem());
        DragTo(AimAtCell({5, 3}));
        Look("refused");
        PressKey('r');
        // Upright, the item covers {7, 3} and {7, 4}, so the pointer aims a little above the lower
        // cell, towards the upper one.
        DragTo(Aim::InWorld(Board().GridPosToWorldPos({7, 3}) + Vector2{0, 0.5f}));
        Drop();
        Run(0.5);
        ASSERT_EQ(IdAt({7, 3}), "T_AK47");
        EXPECT_EQ(IdAt({7, 4}), "T_AK47") << "It was turned upright.";

        const auto range = [] {
            return UnitOnCell({7, 3})->Get<TowerBase>().ReadPropertyValue(EUnitProperty::AttackRange);
        };
        // Read before P_Spring arrives on the neighbouring cell {7, 2}. Only a rise is checked,
        // not its amount, so the content may change the numbers.
        const float plainRange = range();
        Buy("P_Spring", {7, 2});
        EXPECT_GT(range(), plainRange);

        // Both go onto the same cell: the second T_Pistol merges with the first, and one
        // T_DoublePistol remains.
        Buy("T_Pistol", {5, 5});
        Buy("T_Pistol", {5, 5});
        Run(1);
        EXPECT_EQ(IdAt({5, 5}), "T_DoublePistol");
        Trade();
        // The pointer rests on the unit for a while, so that the picture also has what hovering
        // brings up.
        MoveTo(AimAtCell({7, 3}));
        Run(0.6);
        Look("shop");
    }

    // Tries the tray, the sale and the kept shop item in turn. T_Revolver ends on {4, 4} and takes
    // part in the fight.
    void Trade() {
        const StorageBoxController& tray = *StorageBoxController::Instance();
        ShopController& shop = *ShopController::Instance();
        Buy("T_Revolver", {4, 3});
        Drag(AimAtCell({4, 3}), *tray.Slot());
        Run(1.5);
        // Fatal, because the next line takes the first item of the tray.
        ASSERT_EQ(tray.Items().size(), 1u);
        Drag(*tray.Items()[0], AimAtCell({4, 4}));
        Run(0.5);
        EXPECT_EQ(IdAt({4, 4}), "T_Revolver");

        Buy("P_Scope", {4, 2});
        // Read after P_Scope has been paid for, so that a rise can come only from the sale.
        const std::int32_t beforeSale = Coins();
        Drag(AimAtCell({4, 2}), *shop.SellSlot());
        Run(2.5);
        EXPECT_EQ(UnitOnCell({4, 2}), nullptr);
        EXPECT_GT(Coins(), beforeSale);

        Click(*shop.RefreshBtn());
        Run(0.3);
        // A Ref turns empty when its object is destroyed, so these two show which item the second
        // refresh replaced. Clicking the costButton of slot 1 in between keeps its item; slot 2
        // has no such protection.
        const Ref<ShopItem> kept = ShopSlotAt(1).ShopItem(), other = ShopSlotAt(2).ShopItem();
        Click(*ShopSlotAt(1).costButton);
        Click(*shop.RefreshBtn());
        Run(0.3);
        EXPECT_TRUE(kept);
        EXPECT_FALSE(other);
    }

    void Fight() {
        // The handler holds this counter by reference. The subscription is declared after it and
        // is therefore destroyed first.
        int numbers = 0;
        const Subscription reader = Find<FloatingTextManager>().textShown.Subscribe(
            [&](std::string_view, EFloatingTextType) { ++numbers; });
        StartFight(*this);
        const Vector2 start = PlayerController::MainPlayer()->BodyPosition();
        HoldKey('s');
        Run(0.4);
        ReleaseKey('s');
        EXPECT_LT(PlayerController::MainPlayer()->BodyPosition().y, start.y - 0.5f);

        // Eight floating texts show that the fight is well under way before sounds are counted and
        // the picture is taken.
        ASSERT_TRUE(RunUntil([&] { return numbers >= 8; }, 30));
        EXPECT_GT(SoundSystem::Shared().PlayingCount(), 1);
        Step(6);
        Look("combat");
        WaitForState(*this, LevelState::Loot, 90);
        // Held as a changeable object because operator[] adds an entry for a unit that has none.
        // The sum therefore needs damage from just one of the three weapons.
        auto dealt = Find<TowerStats>().GetAllTowerStat();
        EXPECT_GT(dealt["T_AK47"].Damage + dealt["T_DoublePistol"].Damage + dealt["T_Revolver"].Damage, 0);
        EXPECT_GT(dealt["Gun"].Damage, 0) << "The princess shoots too.";
    }

    void Loot() {
        // Counted before the chest opens, since the checks in the next shop compare with these
        // numbers.
        const std::size_t skills = SkillManager::Instance()->GetSkillIdAndLevel().size(),
                          locked = LockedChunks();
        const std::int32_t coins = Coins();
        OpenChest(*this);
        Look("loot");
        TakeCard(*this);
        PlayToNextShop(*this);
        WaitForShop(*this);
        EXPECT_EQ(SkillManager::Instance()->GetSkillIdAndLevel().size(), skills + 1);
        EXPECT_EQ(LockedChunks(), locked - 3);
        EXPECT_GE(Coins(), coins + 8);
    }

    void Lose() {
        StartFight(*this);
        Hurt(DragonUnit().Get<TowerBase>(), 100'000);
        // Time for the defeat to begin. The slowed clock is checked now, before the wait for the
        // settlement.
        Run(0.3);
        EXPECT_LT(World().Clock().TimeScale(), 1);
        WaitForState(*this, LevelState::Settlement);
        const SettlementPanel& settlement = Find<SettlementPanel>();
        Run(1);
        // The panel must have finished entering before its button is clicked.
        ASSERT_TRUE(RunUntil([&] { return !settlement.IsEntering(); }, 20));
        Look("settlement");
        Click(*settlement.returnButton);
        WaitForScene(*this, TransitionManager::Instance()->campIndex);
    }
};

// A failed ASSERT leaves only the helper in which it stands. The wrapping ends the whole test, so
// that no step goes on from a state that was never reached; the last SetOut has no step after it
// and needs none.
TEST_P(Walk, FromTheTitleThroughARoundToDefeatAndIntoANewRun) {
    StartInCamp(*this, GetParam());
    ASSERT_NO_FATAL_FAILURE(SetOut());
    ASSERT_NO_FATAL_FAILURE(Shop());
    ASSERT_NO_FATAL_FAILURE(Fight());
    ASSERT_NO_FATAL_FAILURE(Loot());
    ASSERT_NO_FATAL_FAILURE(Lose());
    SetOut();
}

// The tests are named by width alone, so another screen needs a width of its own: GoogleTest
// doesn't accept two equal names in a suite.
INSTANTIATE_TEST_SUITE_P(Screens, Walk,
                         ::testing::Values(PlayOptions{},
                                           PlayOptions{.width = 1024, .height = 768, .language = "zh-Hans"},
                                           PlayOptions{.width = 2520, .height = 1080}),
                         [](const auto& screen) { return std::to_string(screen.param.width); });

}  // namespace
}  // namespace game
