#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/input/input.h"
#include "engine/window/screen.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/hud/fight_button.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/finger.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "ui/hud/base_info_panel.h"
#include "ui/hud/hover_info_bubble_panel.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/tooltips/tooltip_displayer.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/tooltips/tooltip_trigger.h"

namespace game {
namespace {

// A machine with a touch screen and a mouse, whose player uses both.
class ChangingHands : public PlayFixture {
protected:
    ~ChangingHands() override { PlayByFinger(false); }

    static GridUnitPlaceHolder& Hand() { return *GridUnitPlaceHolder::Instance(); }
    static Aim SellSlot() { return *ShopController::Instance()->SellSlot(); }
    static Aim Tray() { return *StorageBoxController::Instance()->Slot(); }
    static std::int32_t Coins() { return CoinManager::Instance()->Coin(); }
    static std::string IdOn(Vector2Int cell) { return GridUnitManager::GetUnitID(UnitOnCell(cell)); }
    static std::string Stored() {
        std::string ids;
        for (const StorageBoxItem* item : StorageBoxController::Instance()->Items()) ids += item->ID() + " ";
        return ids;
    }
    static bool IsTooltipShown() { return TooltipManager::Instance()->towerTooltipDisplayer->IsShown(); }
    bool IsHintShown() const {
        const auto* hint = World().FindFirst<HoverInfoBubblePanel>(true);
        return hint && hint->body->IsActive();
    }
    void LeaveMouseAt(const Aim& aim) {
        PlayByFinger(false);
        MoveTo(aim);
        PlayByFinger(true);
    }
};

TEST_F(ChangingHands, WhatAFingerPushesOutOfItsPlaceGoesToTheTrayWhereverTheMouseIs) {
    const struct {
        const char *from, *dropped, *pushed;
        Vector2Int at;
        const char* stored;
    } cases[] = {
        {"board", "T_Pistol", "T_ShotGun", {8, 2}, "T_ShotGun "},
        {"tray", "T_Pistol", "T_ShotGun", {8, 2}, "T_ShotGun "},
        {"shop", "T_Pistol", "T_ShotGun", {8, 2}, "T_ShotGun "},
        {"board", "P_Spring", "T_SapphireWall", {8, 2}, "T_SapphireWall "},
        // The rifle that they combine into finds no room between the stones.
        {"board", "T_AK47", "T_Pistol", {8, 2}, "T_BurstRifle "},
    };
    for (const bool isOnSellSlot : {true, false}) {
        for (const auto& [from, dropped, pushed, at, stored] : cases) {
            SCOPED_TRACE(Format("{0} from the {1}, the mouse {2}", dropped, from,
                                isOnSellSlot ? "on the sell slot" : "in a corner"));
            StartOnOpenBoard(*this);
            CoinManager::Instance()->SetCoin(50);
            PutUnit(*this, pushed, at);
            if (stored == std::string("T_BurstRifle ")) {
                PutUnit(*this, "P_Spring", {9, 2});
                for (const Vector2Int cell : {Vector2Int{7, 2}, Vector2Int{8, 1}, Vector2Int{8, 3}})
                    PutObstacle(*this, "O_Stone", cell);
            }
            std::optional<Aim> grip;
            if (from == std::string("board"))
                grip = Aim::InWorld(PutUnit(*this, dropped, {1, 5}).CellsGroup()->GetValidWorldPos());
            else if (from == std::string("tray"))
                grip = DropIntoTray(*this, dropped);
            else
                StockShop(*this, {dropped}), grip = *ShopSlotAt(0).ShopItem();
            Run(0.5);
            LeaveMouseAt(isOnSellSlot ? SellSlot() : Aim::OnScreen({2, 2}));
            Drag(*grip, AimAtCell(at));
            Run(1.5);
            EXPECT_FALSE(Hand().IsHoldingUnit());
            EXPECT_EQ(Stored(), stored);
            EXPECT_TRUE(Find<FightButton>().CanStartCombat());
            EXPECT_EQ(DescribeBoardFaults(), "");
            const std::int32_t coins = Coins();
            for (const Aim& place : {AimAtCell({4, 6}), Tray(), Aim::OnScreen({230, 300})}) {
                Click(place);
                Run(0.5);
            }
            EXPECT_EQ(Coins(), coins);
            EXPECT_EQ(Stored(), stored);
            Click(*ShopController::Instance()->RefreshBtn());
            Run(0.5);
            EXPECT_LT(Coins(), coins) << "the shop isn't rerolled";
        }
    }
}

TEST_F(ChangingHands, AUnitLetGoWithTheFingerOnTheSellSlotIsSoldOnEveryScreen) {
    const struct {
        int width, height;
        float dotsPerInch;
    } screens[] = {{1280, 720, 0}, {960, 720, 0}, {1280, 800, 216}, {2400, 1080, 400}, {2160, 1620, 264}};
    for (const auto& [width, height, dotsPerInch] : screens) {
        SCOPED_TRACE(Format("{0} x {1}, {2} dpi", width, height, dotsPerInch));
        StartOnOpenBoard(*this, {.width = width, .height = height});
        World().Module<Screen>().SetDotsPerInch(dotsPerInch);
        const Ref<GridUnit> unit = PutUnit(*this, "T_Pistol", {1, 1});
        Run(0.5);
        PlayByFinger(true);
        BeginDrag(*unit);
        MoveTo(SellSlot());
        Run(0.7);
        Drop();
        Run(0.5);
        EXPECT_FALSE(unit);
        EXPECT_EQ(Stored(), "");
        PlayByFinger(false);
    }
}

// The lifted finger is the window's by then.
TEST_F(ChangingHands, AUnitWhoseFingerAWindowTookGoesBack) {
    StartOnOpenBoard(*this);
    const Ref<GridUnit> unit = PutUnit(*this, "T_Pistol", {1, 1});
    StockShop(*this, {"T_ShotGun"});
    DropIntoTray(*this, "P_Spring");
    const std::int32_t coins = Coins();
    LeaveMouseAt(SellSlot());
    for (const Aim& grip : {Aim(*unit), Aim(*ShopSlotAt(0).ShopItem()),
                            Aim(*StorageBoxController::Instance()->Items().front())}) {
        BeginDrag(grip);
        ASSERT_TRUE(Hand().IsHoldingUnit());
        MoveTo(SellSlot());
        PressKey(key::kEscape);
        Run(0.6);
        ASSERT_TRUE(GameplayInputGate::IsLocked());
        Drop();
        PressKey(key::kEscape);
        Run(0.6);
        ASSERT_FALSE(GameplayInputGate::IsLocked());
        EXPECT_FALSE(Hand().IsHoldingUnit());
        Click(AimAtCell({4, 6}));
        Run(0.5);
    }
    EXPECT_EQ(UnitOnCell({1, 1}), unit.Get());
    EXPECT_EQ(Stored(), "P_Spring ");
    EXPECT_EQ(Coins(), coins);
    EXPECT_EQ(DescribeBoardFaults(), "");
    // None of them is stuck.
    Drag(*unit, AimAtCell({8, 6}));
    Run(0.5);
    EXPECT_EQ(UnitOnCell({8, 6}), unit.Get());
}

// Minimised, or left for another window by a key, while the button is down.
TEST_F(ChangingHands, ADragInWhichTheWindowLosesTheFocusChangesNothing) {
    StartOnOpenBoard(*this);
    CoinManager::Instance()->SetCoin(50);
    const Ref<GridUnit> gun = PutUnit(*this, "T_Pistol", {1, 1});
    PutUnit(*this, "T_ShotGun", {8, 2});
    DropIntoTray(*this, "P_Spring");
    StockShop(*this, {"T_AK47"});
    Run(0.5);
    const auto loseFocus = [] {
        Input::Shared().Push(FocusInput{false});
        Input::Shared().Push(FocusInput{true});
    };
    for (const bool isByFinger : {false, true})
        for (const char* from : {"board", "tray", "shop"})
            for (const Aim& to : {AimAtCell({4, 6}), AimAtCell({8, 2}), SellSlot(), Tray()}) {
                PlayByFinger(isByFinger);
                BeginDrag(from == std::string("board")  ? Aim(*gun)
                          : from == std::string("tray") ? Aim(*StorageBoxController::Instance()->Items()[0])
                                                        : Aim(*ShopSlotAt(0).ShopItem()));
                ASSERT_TRUE(Hand().IsHoldingUnit());
                DragTo(to);
                loseFocus();
                Step(2);
                EXPECT_FALSE(Hand().IsHoldingUnit());
                PlayByFinger(false);
                Run(1);
                ASSERT_EQ(Coins(), 50) << from;
                ASSERT_EQ(Stored(), "P_Spring ") << from;
                ASSERT_EQ(IdOn({1, 1}) + IdOn({8, 2}) + IdOn({4, 6}), "T_PistolT_ShotGun") << from;
                ASSERT_TRUE(ShopSlotAt(0).ShopItem());
                ASSERT_EQ(DescribeBoardFaults(), "");
            }
    // What follows the mouse without a button stays in the hand.
    Click(*gun);
    ASSERT_TRUE(Hand().IsHoldingUnit());
    loseFocus();
    Run(0.5);
    MoveTo(AimAtCell({4, 6}));
    Run(0.5);
    EXPECT_TRUE(Hand().IsHoldingUnit());
    Click(AimAtCell({4, 6}));
    Run(0.5);
    EXPECT_EQ(UnitOnCell({4, 6}), gun.Get());
}

TEST_F(ChangingHands, AFingerSetsDownWhereItTapsWhatTheMouseHasCarriedOverTheSellSlot) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_ShotGun", {8, 2});
    Drag(PutUnit(*this, "T_Pistol", {1, 1}), AimAtCell({8, 2}));
    ASSERT_TRUE(Hand().IsHoldingUnit());
    MoveTo(SellSlot());
    Run(0.5);
    const std::int32_t coins = Coins();
    Tap(AimAtCell({4, 6}));
    Run(0.5);
    EXPECT_FALSE(Hand().IsHoldingUnit());
    EXPECT_EQ(IdOn({4, 6}), "T_ShotGun");
    EXPECT_EQ(Coins(), coins);
}

TEST_F(ChangingHands, InEachPhaseTheMouseTakesDownWhatAFingerHasOpened) {
    StartAtFirstShop(*this);
    const Ref<GridUnit> gun = BuyOnto(*this, "T_Pistol", FreeSpot());
    const auto change = [&](LevelState state) {
        SCOPED_TRACE(static_cast<int>(state));
        ASSERT_EQ(LevelManager::CurrentState(), state);
        // What comes up with the phase takes the pointer while it moves.
        Run(1.5);
        int opened = 0;
        for (const Component* thing : std::initializer_list<const Component*>{
                 &gun->Get<TowerTooltipTrigger>(), &Find<EnemyEnhanceProgressFlag>()}) {
            Tap(*thing);
            Run(0.3);
            opened += MobileTooltipInteraction::IsPinned(thing);
            MoveTo(Aim::OnScreen({640.0f + static_cast<float>(opened), 2}));
            Run(0.3);
            EXPECT_FALSE(MobileTooltipInteraction::IsPinned(thing)) << thing->Name();
            EXPECT_FALSE(IsTooltipShown()) << thing->Name();
        }
        // The enemies' card covers both.
        EXPECT_TRUE(opened > 0 || state == LevelState::EnemyEnhance);
        MoveTo(Find<RankingButton>());
        EXPECT_TRUE(RunUntil([&] { return IsHintShown(); }, 2));
    };
    change(LevelState::Shop);
    StartFight(*this);
    change(LevelState::Combat);
    WinFight(*this);
    for (const LevelState state : {LevelState::Loot, LevelState::OpenChunk, LevelState::EnemyEnhance}) {
        PlayToState(*this, state);
        change(state);
    }
}

TEST_F(ChangingHands, TheMouseGetsItsHintsInASceneThatAFingerEntered) {
    StartAtTitle(*this);
    Tap(Aim::OnScreen({2, 2}));
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    ASSERT_TRUE(InputHelper::IsTouchInUse());
    WaitForShop(*this);
    MoveTo(Find<RankingButton>());
    EXPECT_TRUE(RunUntil([&] { return IsHintShown(); }, 2));
}

TEST_F(ChangingHands, AFingerThatTravelsFartherThanATapMayOpensNoTooltip) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {1, 1});
    const auto opens = [&](float pixels) {
        const Vector2 place = AimAtCell({1, 1}).Pixel(World()) - Vector2{pixels / 2, 0};
        const auto touch = [&](TouchInput::Kind kind, float travelled) {
            Input::Shared().Push(TouchInput{1, kind, place + Vector2{travelled, 0}});
            Step(2);
        };
        touch(TouchInput::Kind::Begin, 0);
        touch(TouchInput::Kind::Move, pixels);
        touch(TouchInput::Kind::End, pixels);
        Run(0.5);
        const bool isOpen = IsTooltipShown();
        Tap(AimAtCell({4, 6}));
        Run(0.5);
        return isOpen;
    };
    EXPECT_TRUE(opens(0));
    EXPECT_TRUE(opens(17));
    for (const float pixels : {19.0f, 21.0f, 24.0f}) EXPECT_FALSE(opens(pixels)) << pixels;
    EXPECT_TRUE(opens(0));
}

TEST_F(ChangingHands, ATooltipThatAFingerOpenedGoesWithItsPhase) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {1, 1});
    KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Start, EKeySlot::Primary, 'f', false);
    const auto open = [&] {
        Tap(AimAtCell({1, 1}));
        Run(0.6);
        EXPECT_TRUE(IsTooltipShown());
    };
    open();
    PressKey('f');
    ASSERT_TRUE(RunUntil([] { return LevelManager::CurrentState() == LevelState::Combat; }));
    Step(2);
    EXPECT_FALSE(IsTooltipShown());
    open();
    WinFight(*this);
    Step(2);
    EXPECT_FALSE(IsTooltipShown());
}

}  // namespace
}  // namespace game
