/*
 * Checks what the player sees while placing units and collecting money: the lines to partners, the
 * effect of a dragged gene, the groups of a recipe, and the pickups and counters. The tests on
 * placing build a small board, act through the pointer or the recipe manager, let some time pass
 * and then look at the result. Where a look matters more than a number they save a picture, which
 * no assertion compares.
 */
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_displays.h"
#include "economy/combination_manager.h"
#include "economy/currency_manager.h"
#include "economy/pickups.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/wallet_counters.h"
#include "engine/render/line_renderer.h"
#include "engine/ui/text/label.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_ids.h"
#include "run/waves/spawn_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

namespace game {
namespace {

class PlacementHelp : public PlayFixture {
protected:
    // The shop must be open before a test stocks it or drags from its slots.
    void SetUp() override {
        StartOnOpenBoard(*this);
        WaitForShop(*this);
        CoinManager::Instance()->SetCoin(40);
    }
    std::size_t Lines() { return Find<CombinationDisplayer>().HoverLineCount(); }
};

TEST_F(PlacementHelp, LinesLeadFromAHoveredOrDraggedUnitToItsPartners) {
    GridUnit& pistol = PutUnit(*this, "T_Pistol", {3, 5});
    PutUnit(*this, "T_AK47", {7, 2});
    DropIntoTray(*this, "T_Pistol");
    StockShop(*this, {"T_Pistol", "P_HandGrenade", "P_HandGrenade", "P_HandGrenade", "T_Pistol"});
    MoveTo(pistol);
    Run(0.3);
    // The AK47, the pistol in the tray and the two in the shop. The grenades get no line, as the
    // next test shows with a shop full of them.
    EXPECT_EQ(Lines(), 4u);
    MoveTo(AimAtCell({9, 6}));
    Step(2);
    // The pointer is over an empty cell, so the lines have to go within two steps.
    EXPECT_EQ(Lines(), 0u);

    BeginDrag(*ShopSlotAt(0).ShopItem());
    DragTo(AimAtCell({8, 5}));
    Run(0.4);
    // Four again, now from the dragged pistol: to the one on the board, the AK47, the one in the
    // tray and the one left in the shop.
    EXPECT_EQ(Lines(), 4u);
    EXPECT_TRUE(pistol.Get<CombinableUnit>().HoverTip());
    SavePicture("placement_lines");
    DragTo(pistol);
    Run(0.6);
    SavePicture("placement_result");
    Drop();
    Run(0.3);
    SavePicture("placement_combined");
}

// The two pistols are each other's only partners, because the shop is filled with grenades. One
// held pistol must therefore take the line from both.
TEST_F(PlacementHelp, NoLineLeadsToOrFromAUnitThatIsHeldInPlace) {
    GridUnit& held = PutUnit(*this, "T_Pistol", {3, 6});
    GridUnit& free = PutUnit(*this, "T_Pistol", {9, 1});
    const Ref<ObstacleBase> tentacle = &PutObstacle(*this, ObstacleIds::kAncientTentacle, {2, 6});
    StockShop(*this, {"P_HandGrenade", "P_HandGrenade", "P_HandGrenade", "P_HandGrenade", "P_HandGrenade"});
    // Goes to an empty cell first, so that lines of the last hover are gone and the next one
    // starts anew.
    const auto linesFrom = [&](const GridUnit& unit) {
        MoveTo(AimAtCell({6, 7}));
        Step(2);
        MoveTo(unit);
        Run(0.3);
        return Lines();
    };
    EXPECT_EQ(linesFrom(held), 0u);
    EXPECT_EQ(linesFrom(free), 0u);
    World().Destroy(tentacle->Object());
    Step(2);
    // The same pair gets its line once the tentacle is gone, which shows that nothing else had
    // kept it away.
    EXPECT_EQ(linesFrom(free), 1u);
}

// Lines to all of them would hide the board.
TEST_F(PlacementHelp, OfManyEqualPartnersOnlyTheNearestHaveAWholeLine) {
    const GridUnit& hovered = PutUnit(*this, "T_Pistol", {1, 1});
    // Fills columns 2 to 7 of rows 5 and 6: 0 gives {2, 5} and 7 gives {3, 6}.
    for (int i = 0; i < 12; ++i) PutUnit(*this, "T_Pistol", {2 + i % 6, 5 + i / 6});
    PutUnit(*this, "T_AK47", {8, 1});
    StockShop(*this, {"P_HandGrenade", "P_HandGrenade", "P_HandGrenade", "P_HandGrenade", "P_HandGrenade"});
    MoveTo(hovered);
    Run(0.3);
    int whole = 0;
    for (const CombinationHoverLine* line : World().FindAll<CombinationHoverLine>()) {
        const auto& beads = line->Object().Get<LineRenderer>();
        // Each line ends at its partner, whether whole or not. Only a whole one also begins at the
        // hovered unit, and that is what the count below goes by.
        EXPECT_EQ(beads.Point(1).XY(), line->Targets()[1]->Transform().Position().XY());
        whole += beads.Point(0).XY() == hovered.Transform().Position().XY();
    }
    // Twelve pistols and the AK47. All keep a line, but only four of them a whole one.
    EXPECT_EQ(Lines(), 13u);
    EXPECT_EQ(whole, 4);
    SavePicture("placement_many_partners");
}

TEST_F(PlacementHelp, ADraggedGeneMarksWhomItWillHelp) {
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {3, 5});
    PutUnit(*this, "T_Revolver", {4, 6});
    StockShop(*this, {"P_Spring"});
    // Read before the drag, as the value to compare with both during it and after the drop.
    const float range = pistol.ReadPropertyValue(EUnitProperty::AttackRange);
    BeginDrag(*ShopSlotAt(0).ShopItem());
    DragTo(AimAtCell({4, 5}));
    Run(0.4);
    // The marks are only a preview: the range may not change until the gene is dropped.
    EXPECT_EQ(pistol.ReadPropertyValue(EUnitProperty::AttackRange), range);
    SavePicture("placement_marks");
    Drop();
    Run(0.35);
    EXPECT_GT(pistol.ReadPropertyValue(EUnitProperty::AttackRange), range);
    SavePicture("placement_texts");
}

TEST_F(PlacementHelp, NeighboursOfOneRecipeFormAGroupAndCombineOnceItIsWhole) {
    CombinationManager& recipes = *CombinationManager::Instance();
    // All three ids are needed, so the first two units form a group that still lacks P_Scope.
    recipes.LoadRecipes({{{"T_Pistol", "P_Spring", "P_Scope"}, "T_Revolver"}});
    auto& main = PutUnit(*this, "T_Pistol", {2, 2}).Get<CombinableUnit>();
    PutUnit(*this, "P_Spring", {3, 2});
    // The test asks for the check itself after placing units, naming the pistol as the unit to
    // start from.
    recipes.CheckCombinationWhenPlace(&main);
    const CombinationPlaceGroup* group = recipes.GetCombinationGroupWithUnit(&main);
    // Stops here without a group, because the next line reads from it.
    ASSERT_NE(group, nullptr);
    EXPECT_EQ(group->GetRequiredIds(), std::vector<std::string>{"P_Scope"});

    PutUnit(*this, "P_Scope", {2, 3});
    recipes.CheckCombinationWhenPlace(&main);
    Step(4);
    // The result stands on the pistol's cell, the one the check began with.
    ASSERT_NE(UnitOnCell({2, 2}), nullptr);
    EXPECT_EQ(UnitOnCell({2, 2})->Get<TowerBase>().ContentId(), "T_Revolver");
    // Spring and scope are used up, so no gene may stay listed.
    EXPECT_TRUE(SpawnManager::Instance()->GeneList().empty());
    EXPECT_EQ(DescribeBoardFaults(), "");
}

using Crystal = PlayFixture;

TEST_F(Crystal, OfAKilledEnemyFliesToTheCounter) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    CurrencyManager& wallet = *CurrencyManager::Instance();
    // Makes the drop certain, so that the test does not hang on chance.
    wallet.dropChance = 1;
    HitEnemy(PutEnemy(*this, "Common", {4, 2}), 1'000'000);
    Run(0.3);
    // The crystal is still on its way: by default its rest and flight alone take a second. The
    // wallet may gain only on arrival, for which the next line allows four seconds.
    EXPECT_EQ(wallet.Currency(), 0);
    EXPECT_TRUE(RunUntil([&] { return wallet.Currency() == wallet.dropAmount; }, 4));
    EXPECT_EQ(Find<CurrencyUI>().currencyLabel->Text(), ToText(wallet.dropAmount));
}

using Purse = PlayFixture;

TEST_F(Purse, StaysReadableWithABalanceInBrackets) {
    StartOnOpenBoard(*this);
    CoinManager::Instance()->SetCoin(28);
    Label& number = *Find<CoinUI>().coinLabel;
    const float height = number.DrawnSize().y;
    PutUnit(*this, "P_GoldRing", {1, 1});
    Run(0.5);
    EXPECT_EQ(number.Text(), "28(30)");
    // The longer text may make the number smaller, but it must keep more than 0.6 of the height it
    // had as plain 28.
    EXPECT_GT(number.DrawnSize().y, 0.6f * height);
}

using CoinFlight = PlayFixture;

TEST_F(CoinFlight, EndsAtTheCounterWhereverThePrincessWalks) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    for (const char key : {'w', 'a', 's', 'd'}) {
        CoinManager::Instance()->GetCoinWithAnimation(ECoinSpawnPos::Player, 1);
        HoldKey(key);
        float distance = 0;
        // Runs until the coin is destroyed on arrival, so distance keeps the value of the last
        // step in which it was still there. The counter is read anew each time because it moves
        // with the camera.
        while (const Coin* coin = World().FindFirst<Coin>()) {
            const Vector3 counter = CoinGenerator::Instance()->GetUIWorldPosition();
            distance = Distance(coin->Transform().Position().XY(), counter.XY());
            Step();
        }
        ReleaseKey(key);
        EXPECT_LT(distance, 0.5) << key;
    }
}

TEST_F(Crystal, TheCampKeepsAllThatWereSaved) {
    StartInFullCamp(*this, true, 12'345);
    EXPECT_EQ(CurrencyManager::Instance()->Currency(), 12'345);
}

}  // namespace
}  // namespace game
