/*
 * Plays the running game with simulated mouse, touch, keys and frames, and checks the tooltip
 * cards: what they say, where they stand and when they come and go. A typical test opens a board,
 * puts a unit on a cell, rests the pointer there through Hover, and then reads the card from the
 * TooltipManager singleton. Obstacles are shown on the gene card, so the same accessor serves both
 * kinds. Placement is compared in screen pixels, which lets cards, badges, bars and board cells be
 * set against each other. Tests over the whole catalog mostly skip the pointer and hand records to
 * the manager, or read the records alone.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/unit_texts.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/base/enumerators.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "engine/registry/type_info.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/window/screen.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/input_helper.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/maps/special_terrain_tiles.h"
#include "skills/hud/skill_inventory_system.h"
#include "testing/family_trial.h"
#include "testing/play_difficulty.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"
#include "ui/recipe_help/recipe_help_parts.h"
#include "ui/tooltips/item_tooltip_displayers.h"
#include "ui/tooltips/mechanism_explanations.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/tooltips/tooltip_special_buff_rules.h"

#include <regex>

namespace game {
namespace {

// The panel accessors ask the singleton on each call and keep nothing, since some tests start the
// game several times and a stored panel would belong to an earlier start.
class Tooltips : public PlayFixture {
protected:
    // Two cells of one row, six columns apart, so that a unit can stand on one while the other
    // stays free, and a card can be tried at both sides of the board.
    static constexpr Vector2Int kLeft{2, 3}, kRight{8, 3};

    static TooltipManager& Manager() { return *TooltipManager::Instance(); }
    static TowerTooltipDisplayer& TowerPanel() {
        return *Manager().towerTooltipDisplayer.As<TowerTooltipDisplayer>();
    }
    static TooltipDisplayer& GenePanel() { return *Manager().geneTooltipDisplayer; }

    // A hidden panel gives an empty string, so a search for a phrase fails both when the words are
    // missing and when the card is not up. Each label ends with a line break, which keeps the
    // words of neighbouring labels apart.
    static std::string TextOf(const TooltipDisplayer& panel) {
        std::string all;
        if (panel.IsShown())
            for (const Label* label : panel.UIPanel->GetAllBelow<Label>()) all += label->Text() + "\n";
        return all;
    }
    static Rect ScreenBounds(const TooltipDisplayer& panel) { return ScreenBounds(*panel.PanelRect()); }
    // Corners 0 and 2 lie diagonally opposite and serve as minimum and maximum. They go through
    // the camera of the rectangle's owner, so the result is in the same pixels as the pointer and
    // the aims at cells.
    static Rect ScreenBounds(const RectTransform& rect) {
        const auto corners = rect.WorldCorners();
        Camera* camera = CameraOf(rect.Owner());
        return Rect::FromMinMax(WorldToScreen(camera, corners[0]), WorldToScreen(camera, corners[2]));
    }
    // With its badges.
    void ExpectWholeAndOnScreen(const TooltipDisplayer& panel) {
        // A failed assertion here leaves only this helper; the calling test goes on with its next
        // line.
        ASSERT_TRUE(panel.IsShown());
        EXPECT_EQ(DescribeTextFaults(*panel.UIPanel), "");
        const Vector2 screen = World().Module<Screen>().Size();
        const Rect bounds = ScreenBounds(panel);
        EXPECT_TRUE(bounds.x >= 0 && bounds.y >= 0 && bounds.XMax() <= screen.x && bounds.YMax() <= screen.y);
        // The labels are checked one by one because the panel's rectangle says nothing about a
        // label that sticks out of it.
        for (Label* label : panel.UIPanel->GetAllBelow<Label>()) {
            // What the label's box has left over once its text is drawn. An overrun of up to 2 is
            // let pass: a box 100 wide with text 101.5 wide leaves -1.5 and passes, while text 103
            // wide leaves -3 and fails. The tighter of the two directions decides.
            const Vector2 spare = label->Rect().Size() - label->DrawnSize();
            EXPECT_GE(std::min(spare.x, spare.y), -2) << label->Text();
            const Rect own = ScreenBounds(label->Rect());
            EXPECT_TRUE(own.x >= 0 && own.y >= 0 && own.XMax() <= screen.x && own.YMax() <= screen.y)
                << label->Text();
        }
    }
    // Time must pass after the move, or a test would read the card before it has come up.
    void Hover(const Aim& aim) {
        MoveTo(aim);
        Run(0.3);
    }
};

TEST_F(Tooltips, ATowerShowsTheFiguresItFightsWith) {
    StartOnOpenBoard(*this);
    auto& gun = PutUnit(*this, "T_Pistol", kLeft).Get<TowerBase>();
    Hover(AimAtCell(kLeft));
    ASSERT_TRUE(TowerPanel().IsShown());
    const std::string plainRange = TowerPanel().AttackRangeText->Text();
    EXPECT_EQ(TowerPanel().BuffBadgeRoot(), nullptr);

    // The pointer stays where it is, so the new range and the badge have to reach a card that is
    // already open.
    PutUnit(*this, "P_Scope", kLeft + Vector2Int{0, 1});
    SpikeHostCommands::Apply(&gun.Object(), 3);
    Run(0.3);
    // The range must first differ from the one noted before the charm came; otherwise the
    // comparison below could also hold for a gun that gained nothing.
    EXPECT_NE(TowerPanel().AttackRangeText->Text(), plainRange);
    EXPECT_EQ(TowerPanel().AttackRangeText->Text(),
              FormatNumber(gun.ReadPropertyValue(EUnitProperty::AttackRange), "F1"));
    EXPECT_TRUE(TryFind("Tooltips/Panel_Tooltip_Tower/Panel/BuffBadgeRoot/BuffBadge_SpikeStack"));
    EXPECT_NE(TextOf(TowerPanel()).find("Spikes: ×3"), std::string::npos);
    EXPECT_NE(TextOf(TowerPanel()).find("recipes"), std::string::npos);
    SavePicture("tooltip-tower");

    // Passing straight from one unit to the next must swap the cards, and an empty cell must leave
    // none.
    Hover(AimAtCell(kLeft + Vector2Int{0, 1}));
    EXPECT_FALSE(TowerPanel().IsShown());
    EXPECT_TRUE(GenePanel().IsShown());
    SavePicture("tooltip-gene");
    Hover(AimAtCell(kRight));
    EXPECT_FALSE(GenePanel().IsShown());
}

TEST_F(Tooltips, ThatOfAGunInTheTopRowLeavesTheCoinsAndTheRoundInSight) {
    StartOnOpenBoard(*this);
    // Row 7 is the top row. The three columns bring the card to different places along it, and
    // guns placed earlier stay standing.
    for (const Vector2Int cell : {Vector2Int{0, 7}, {4, 7}, {8, 7}}) {
        PutUnit(*this, "T_Pistol", cell);
        Hover(AimAtCell(cell));
        ASSERT_TRUE(TowerPanel().IsShown());
        for (const char* bar : {"Wallet/Coins", "Flags/Number"})
            EXPECT_FALSE(ScreenBounds(TowerPanel()).Overlaps(ScreenBounds(*Find(bar).Transform().TryRect())))
                << bar << " at column " << cell.x;
    }
}

TEST_F(Tooltips, TheHideKeyAndADragTakeItAwayForTheirTime) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", kLeft);
    Hover(AimAtCell(kLeft));
    HoldKey(key::kLeftControl);
    Step(2);
    EXPECT_FALSE(TowerPanel().IsShown());
    // The mouse has not moved since the key went down, so the card must come back from the release
    // alone.
    ReleaseKey(key::kLeftControl);
    Step(2);
    EXPECT_TRUE(TowerPanel().IsShown());

    BeginDrag(AimAtCell(kLeft));
    DragTo(AimAtCell(kRight));
    EXPECT_FALSE(TowerPanel().IsShown());
    // The gun now lies under the resting pointer at its new cell, and its card returns without
    // another move.
    Drop();
    Run(0.6);
    EXPECT_TRUE(TowerPanel().IsShown());
}

// The mouse has taken a skill's card, say, and nobody has pointed at what lies beneath yet.
TEST_F(Tooltips, OfWhatAWindowUncoversComesWhenTheMouseMoves) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", kLeft);
    // Noted while the board is in view, so that the pointer can later be put over the gun by
    // screen position with a window lying in between.
    const Vector2 pixel = AimAtCell(kLeft).Pixel(World());
    PressKey(key::kTab);
    Run(1);
    // The move happens while the window is open. When the window closes, the gun is under the
    // mouse without the mouse having moved over it.
    MoveTo(Aim::OnScreen(pixel));
    PressKey(key::kEscape);
    Run(1);
    EXPECT_FALSE(TowerPanel().IsShown());
    // The next window may come and go over a mouse that still rests.
    PressKey(key::kTab);
    Run(1);
    PressKey(key::kEscape);
    Run(1);
    EXPECT_FALSE(TowerPanel().IsShown());
    // Five pixels are enough to count as a move, and the gun is still beneath.
    Hover(Aim::OnScreen(pixel + Vector2{5, 0}));
    EXPECT_TRUE(TowerPanel().IsShown());
}

TEST_F(Tooltips, OffersStoredItemsAndObstaclesHaveOneToo) {
    // The phrases sought below are Chinese, so the test depends on this language.
    StartOnOpenBoard(*this, {.language = "zh-Hans"});
    WaitForShop(*this);
    StockShop(*this, {"T_ChargeGun"});
    Hover(Find<ShopItem>());
    EXPECT_NE(TextOf(TowerPanel()).find("充能时间"), std::string::npos);
    SavePicture("tooltip-offer");

    Hover(DropIntoTray(*this, "P_Scope"));
    ExpectWholeAndOnScreen(GenePanel());
    // The right edge of the card must end left of the pointer, which rests on the stored item.
    EXPECT_LT(ScreenBounds(GenePanel()).XMax(), InputHelper::InputPosition().x) << "It covers its item.";
    Hover(PutObstacle(*this, GameBlackBoard::Instance()->GetAllObstaclesID().front(), kRight));
    EXPECT_NE(TextOf(GenePanel()).find("障碍物"), std::string::npos);
}

TEST_F(Tooltips, ATapPinsItUntilTheNextTouch) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", kLeft);
    PutUnit(*this, "P_Scope", kRight);
    // Gives whether the tower card and the gene card are shown, in that order, once the tap has
    // had time to take effect.
    const auto tap = [&](Vector2Int cell) {
        Tap(AimAtCell(cell));
        Run(0.6);
        return std::pair(TowerPanel().IsShown(), GenePanel().IsShown());
    };
    EXPECT_EQ(tap(kLeft), std::pair(true, false));
    EXPECT_EQ(tap(kRight), std::pair(false, true));
    // A second tap on the unit whose card is pinned only takes the card away. The tap after it
    // pins a card again, and one on an empty cell closes it.
    EXPECT_EQ(tap(kRight), std::pair(false, false));
    EXPECT_EQ(tap(kLeft), std::pair(true, false));
    EXPECT_EQ(tap({2, 0}), std::pair(false, false));
}

TEST_F(Tooltips, ASpecialTileGetsItsOwnPanelBesideTheUnits) {
    StartOnOpenBoard(*this);
    GameplayMapThemeController::Instance()->ApplyMap("Snow");
    // Both cells under test are among these positions, so a unit put there stands on a special
    // tile and two cards are due at once.
    Find<SnowAmplifierTiles>().RestorePositions(
        std::vector<Vector2>{kLeft.ToFloat(), kRight.ToFloat(), {0, 0}, {0, 1}, {0, 2}, {0, 4}});
    // Declared outside the loops because the last check, with the pointer on a plain cell, needs
    // the panel once more.
    const TooltipDisplayer* terrain = nullptr;
    for (const Vector2Int cell : {kLeft, kRight})
        for (const char* id : {"T_Pistol", "P_Scope", "O_SnowBall"}) {
            SCOPED_TRACE(Format("{0} at column {1}", id, cell.x));
            // The first letter of the id picks the way a unit is placed, read and removed: O for
            // an obstacle, T for the tower card, and anything else for the gene card. Obstacles
            // are read from the gene card as well.
            const bool isObstacle = *id == 'O';
            GridUnit& unit = isObstacle ? *PutObstacle(*this, id, cell).gridUnit : PutUnit(*this, id, cell);
            Hover(AimAtCell(cell));
            terrain = Manager().TerrainTooltipDisplayer();
            const TooltipDisplayer& own = *id == 'T' ? TowerPanel() : GenePanel();
            ASSERT_TRUE(terrain && terrain->IsShown() && own.IsShown());
            EXPECT_FALSE(ScreenBounds(*terrain).Overlaps(ScreenBounds(own)));
            // The tile's card must also leave the pointed cell itself in view, not just the unit's
            // card.
            EXPECT_FALSE(ScreenBounds(*terrain).Contains(AimAtCell(cell).Pixel(World())));
            SavePicture(Format("tooltip-terrain-{0}-{1}", id, cell.x));
            isObstacle ? unit.Get<ObstacleBase>().Dead() : unit.Get<FieldItem>().Dead();
            // The cell has to be free again before the next unit is put on it.
            Step(3);
        }
    Hover(AimAtCell({2, 0}));
    EXPECT_FALSE(terrain->IsShown());
}

// One with much to say was as narrow as half of another, and its letters as small.
TEST_F(Tooltips, TheLongestTextKeepsItsCardAsWideAsOthers) {
    StartOnOpenBoard(*this);
    // The first tower sets the measure and is compared with itself. The others may differ by a
    // twentieth: with a first card 400 pixels wide, 380 to 420 pass.
    float usual = 0;
    for (const char* id : {"T_Pistol", "T_BloodboundSentry", "T_GroveWarden", "T_BlastRefractor"}) {
        SCOPED_TRACE(id);
        TowerBase& tower = PutTower(*this, id, kLeft);
        // A tower may hold several cells, so the pointer goes to one it really holds instead of
        // the cell it was asked to stand on.
        Hover(AimAtCell(CellsHeldBy(*tower.gridUnit).front()));
        ExpectWholeAndOnScreen(TowerPanel());
        const float width = ScreenBounds(TowerPanel()).width;
        if (usual == 0) usual = width;
        EXPECT_NEAR(width, usual, usual / 20);
        tower.Dead();
        Step(2);
    }
}

// Beside a gene, so that the figures are not simply those of the record.
TEST_F(Tooltips, EveryTowerOnTheFieldShowsItsOwnFigures) {
    StartOnOpenBoard(*this, {.width = 1024, .height = 768});
    Run(1);
    constexpr Vector2Int kCorner{1, 1};
    PutUnit(*this, "P_Scope", kCorner - Vector2Int{1, 0});
    for (const std::string& id : GameBlackBoard::Instance()->GetAllTowersID()) {
        // Neither dragons nor what the princess holds can be set down.
        if (BaseRegister::IsDragonTowerId(id) || id == GameBlackBoard::PLAYER_ID || id == "Gun") continue;
        SCOPED_TRACE(id);
        TowerBase& tower = PutTower(*this, id, kCorner);
        // Raises the live attack by 7 above what the tower had. A card that copied the record
        // would then show the wrong number.
        tower.AttributeContributions()->Add(&tower.Object(), EUnitProperty::Atk, EPropertyBonusType::AddValue,
                                            7);
        Hover(AimAtCell(CellsHeldBy(*tower.gridUnit).front()));
        ExpectWholeAndOnScreen(TowerPanel());
        // Formats the live value as the card should: one decimal by default, or none with "F0", as
        // for the crit chance, where the percent sign is added by the caller.
        const auto figure = [&](EUnitProperty property, const char* format = "F1") {
            return FormatNumber(tower.ReadPropertyValue(property), format);
        };
        const TowerTooltipDisplayer& panel = TowerPanel();
        EXPECT_EQ(panel.HpText->Text(), ToText(tower.Hp()));
        // A wall has its attack figure switched off. The texts are still compared below, whether
        // or not the label is active.
        EXPECT_EQ(panel.AttackText->Object().IsActive(), tower.Data()->IsWall <= 0);
        // A charging tower shows its load duration in the place where others show their attack
        // speed.
        const bool charges =
            TowerTooltipCombatUtility::IsChargingTower(tower.Data()->MechanismExplanationTypes);
        EXPECT_EQ(panel.AttackText->Text(), figure(EUnitProperty::Atk));
        EXPECT_EQ(panel.AttackSpeedText->Text(),
                  figure(charges ? EUnitProperty::LoadDuration : EUnitProperty::AttackSpeed));
        EXPECT_EQ(panel.AttackRangeText->Text(), figure(EUnitProperty::AttackRange));
        EXPECT_EQ(panel.CriticText->Text(), figure(EUnitProperty::CriHitRate, "F0") + "%");
        // The pointer does not leave the cell, so the card has to go because its tower is gone.
        tower.Dead();
        Step(2);
        EXPECT_FALSE(panel.IsShown());
    }
}

// An offer, a stored item, what a combination would make, and the same item on the board.
TEST_F(Tooltips, AnItemHasTheSameHealthAndRangeWhereverItIsShown) {
    StartOnOpenBoard(*this);
    // Under a changed difficulty the four places agree only if they all reckon with it in the same
    // way.
    ImposeDifficulty(*this, {{"Item_Durability_Sub", "45"}, {"Weapon_Range_Sub", "30"}});
    // Health and range for a tower, health alone for a gene, and an empty string when neither card
    // is up.
    const auto shown = [&]() -> std::string {
        if (TowerPanel().IsShown())
            return TowerPanel().HpText->Text() + " health, range " + TowerPanel().AttackRangeText->Text();
        return GenePanel().IsShown() ? dynamic_cast<GeneTooltipDisplayer&>(GenePanel()).hpText->Text() : "";
    };
    // Rests the pointer on a cell where nothing was put, so that the card of the last place is
    // gone and cannot be read as that of the next.
    const auto lookAway = [&] {
        MoveTo(AimAtCell({0, 0}));
        Run(0.1);
    };
    const auto read = [&](const Aim& aim) {
        lookAway();
        Hover(aim);
        return shown();
    };
    // Reads one item in four places, one after the other, and returns an empty string if they
    // agree or else all four readings. The unit on the board dies before the shop is stocked, and
    // the stored one is destroyed at the end, so that the next id starts without leftovers.
    const auto trial = [&](const std::string& id) {
        const Ref<FieldItem> item = &PutUnit(*this, id, kRight).Get<FieldItem>();
        const std::string onBoard = read(AimAtCell(kRight));
        item->Dead();
        StockShop(*this, {id});
        const std::string offered = read(*ShopSlotAt(0).ShopItem());
        // The card of the hovered offer must be gone first, because shown() cannot tell it from
        // the one that the recipe help opens next.
        lookAway();
        recipe_help::ShowItemTooltip(id, ShopSlotAt(0).Object());
        const std::string made = shown();
        recipe_help::HideItemTooltip();
        const Ref<StorageBoxItem> stored = &DropIntoTray(*this, id);
        const std::string kept = read(*stored);
        World().Destroy(stored->Object());
        Run(0.2);
        // Four empty readings would be equal too, so a missing card on the board counts as a
        // fault.
        if (!onBoard.empty() && offered == onBoard && made == onBoard && kept == onBoard)
            return std::string();
        return Format("on the board {0}, offered {1}, made {2}, kept {3}", onBoard, offered, made, kept);
    };
    const char* kOwnWeight = "Its own weight makes it reach farther on the board.";
    // For these ids the board is expected to show another range than the other places, with the
    // reason beside each.
    const FamilyException exceptions[] = {{"T_FortressArrayCannon", kOwnWeight},
                                          {"T_FrozenForcewave", kOwnWeight},
                                          {"T_ImpactGenerator", kOwnWeight}};
    std::vector<std::string> items;
    // Only what can be sold is tried, since the trial puts each item into the shop.
    for (const auto& [id, tower] : GameBlackBoard::TowersSO)
        if (tower->CanSell) items.push_back(id);
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (gene->CanSell) items.push_back(id);
    EXPECT_EQ(FaultsAmong(SomeOf(items, 10, {"T_AcidGun"}), trial, exceptions), "");
}

TEST_F(Tooltips, AnItemHasTheSameHealthInTheTrayAsOnTheBoard) {
    const auto read = [&](const Aim& aim) {
        MoveTo(AimAtCell({0, 0}));
        Run(0.1);
        Hover(aim);
        return TowerPanel().HpText->Text();
    };
    // Twelve cases, each on a fresh board: two difficulties, with and without the coating, and
    // three losses of health.
    for (const bool isHard : {false, true})
        for (const bool isCoated : {false, true})
            for (const std::int32_t loss : {0, 3, 80}) {
                SCOPED_TRACE(Format("hard {0}, coated {1}, hurt by {2}", isHard, isCoated, loss));
                StartOnOpenBoard(*this);
                if (isHard) ImposeDifficulty(*this, {{"Item_Durability_Sub", "30"}});
                TowerBase& wall = PutTower(*this, "T_SapphireWall", kLeft);
                Step(2);
                if (isCoated) BuyOnto(*this, "P_DiamondCoating", Board().GridPosToWorldPos(kLeft));
                // The loss is taken off after the coating is on, so it counts from the health the
                // coated wall has by then.
                wall.SetHp(wall.Hp() - loss);
                const std::string onBoard = read(AimAtCell(kLeft));
                Drag(AimAtCell(kLeft), *StorageBoxController::Instance()->Slot());
                // The item needs time to arrive in the tray before it can be looked up there as
                // its first item.
                Run(1.5);
                EXPECT_EQ(read(*StorageBoxController::Instance()->Items().at(0)), onBoard);
            }
}

TEST_F(Tooltips, ManyBadgesStayOnTheScreenAndOffTheirGun) {
    StartOnOpenBoard(*this);
    // Each gives its gun another badge.
    const std::pair<const char*, Vector2Int> charms[] = {{"P_TTPaddle", {0, -1}},
                                                         {"P_HeavyKettlebell", {1, -1}},
                                                         {"P_RotPotion", {2, -1}},
                                                         {"P_PoisonPowder", {0, 2}},
                                                         {"P_VampireFang", {1, 2}}};
    // With these columns and row 5 the charms stay on the board: for column 8 they stand in
    // columns 8 to 10 of rows 4 and 7.
    for (const std::int32_t x : {1, 2, 8}) {
        SCOPED_TRACE(x);
        const Vector2Int place{x, 5};
        TowerBase& gun = PutTower(*this, "T_IceAge", place);
        std::vector<Ref<GridUnit>> units{gun.gridUnit};
        for (const auto& [id, offset] : charms) units.emplace_back(PutUnit(*this, id, place + offset));
        // Adds the spike badge to those that come from the charms.
        SpikeHostCommands::Apply(&gun.Object(), 3);
        Run(0.3);
        Hover(AimAtCell(place));
        // Taken before the checks, so that a place that fails them still leaves its picture.
        SavePicture(Format("tooltip-badges-{0}", x));
        ExpectWholeAndOnScreen(TowerPanel());
        const SceneObject* badges = TowerPanel().BuffBadgeRoot();
        ASSERT_TRUE(badges);
        const Rect taken = ScreenBounds(*badges->Transform().TryRect());
        for (const Vector2Int cell : CellsHeldBy(*gun.gridUnit))
            EXPECT_FALSE(taken.Contains(AimAtCell(cell).Pixel(World())));
        // The list holds the gun as well as its charms, so the whole group goes before the next
        // column is tried.
        for (const Ref<GridUnit>& unit : units) unit->Get<FieldItem>().Dead();
        Step(3);
    }
}

// Its side follows from its own badges, and not from those of the last item.
TEST_F(Tooltips, ACardStandsWhereItWillStayFromItsFirstFrameOn) {
    StartOnOpenBoard(*this);
    constexpr const char* kIds[] = {"T_Pistol",        "P_TTPaddle", "P_HeavyKettlebell",
                                    "P_RotPotion",     "T_IceAge",   "P_PoisonPowder",
                                    "T_ThornSiphoner", "P_Scope",    "P_Spring"};
    std::vector<Vector2Int> places;
    // The fixed seed gives the same units and the same order of looks in each run.
    Random dice(5);
    // Every fourth cell, counted along the rows of 12, gives columns 0, 4 and 8 of all eight rows.
    // Cell 20, for one, is column 8 of row 1.
    for (int cell = 0; cell < 96; cell += 4) {
        const Vector2Int place{cell % 12, cell / 12};
        // A larger unit put down earlier may already reach over this cell.
        if (UnitOnCell(place)) continue;
        PutUnitNear(*this, dice.Pick(kIds), Board().GridPosToWorldPos(place));
        places.push_back(place);
    }
    Run(1);
    // Without a card this gives 0. One that comes up late, with its left edge at 500, therefore
    // counts as a jump from 0 to 500.
    const auto left = [&] {
        return TowerPanel().IsShown()  ? ScreenBounds(TowerPanel()).x
               : GenePanel().IsShown() ? ScreenBounds(GenePanel()).x
                                       : 0;
    };
    for (int look = 0; look < 80; ++look) {
        const Vector2Int place = dice.Pick(places);
        MoveTo(AimAtCell(place));
        // The position is read after two frames and again once the card has had time to settle.
        // Both readings must agree within 2 pixels.
        Step(2);
        const float first = left();
        Run(0.6);
        EXPECT_NEAR(left(), first, 2) << place.x << ", " << place.y;
    }
}

// The panel of a gun near the lower edge is pushed up, and its badges with it.
TEST_F(Tooltips, ABadgeNeverLiesOnItsGun) {
    // Half the side, in pixels, of the square around a cell's middle that must stay clear. A
    // middle at (300, 200) keeps 280 to 320 and 180 to 220 free.
    constexpr float kHalfPicture = 20;
    StartOnOpenBoard(*this);
    for (const std::int32_t x : {0, 3, 7, 10})
        for (std::int32_t y = 0; y < 8; ++y) {
            SCOPED_TRACE(Format("column {0}, row {1}", x, y));
            TowerBase& gun = PutTower(*this, "T_ForceWaveGun", {x, y});
            Hover(AimAtCell({x, y}));
            const SceneObject* badges = TowerPanel().BuffBadgeRoot();
            // Nothing stands beside the gun, so it must bring a badge of its own; without one
            // there would be nothing to measure.
            ASSERT_TRUE(badges);
            const Rect taken = ScreenBounds(*badges->Transform().TryRect());
            for (const Vector2Int cell : CellsHeldBy(*gun.gridUnit)) {
                const Vector2 middle = AimAtCell(cell).Pixel(World());
                EXPECT_FALSE(taken.Overlaps(
                    {middle.x - kHalfPicture, middle.y - kHalfPicture, 2 * kHalfPicture, 2 * kHalfPicture}));
            }
            gun.Dead();
            Step(3);
        }
}

TEST_F(Tooltips, InAFightItStandsInTheCornerAndFollowsTheUnitsHealth) {
    StartOnOpenBoard(*this);
    TowerBase& wall = PutTower(*this, "T_SapphireWall", kRight);
    StartQuietFight(*this);
    Run(2);
    Hover(AimAtCell(kRight));
    // The wall is hurt only after its card is open, so the card has to follow the change.
    Hurt(wall, 9);
    Run(0.3);
    SavePicture("tooltip-fight");
    ExpectWholeAndOnScreen(TowerPanel());
    // Makes sure the hit told. An unhurt tower shows a single number, whereas a hurt one shows
    // what is left and the maximum, as in the next check.
    EXPECT_LT(wall.Hp(), wall.MaxHp());
    EXPECT_EQ(TowerPanel().HpText->Text(), Format("{0}/{1}", wall.Hp(), wall.MaxHp()));
    // A left edge beyond pixel 900 puts the card at the right side of the screen, away from where
    // it would stand beside the unit.
    EXPECT_GT(ScreenBounds(TowerPanel()).x, 900);
    EXPECT_NE(TextOf(TowerPanel()).find("Ignores hits: 20%"), std::string::npos);
}

TEST_F(Tooltips, InAFightItStaysAboveASecondRowOfSkillButtons) {
    StartOnOpenBoard(*this);
    PutTower(*this, "T_Pistol", kRight);
    for (const char* id : {"S_Radar", "S_Coal"}) GrantSkill(*this, id);
    StartQuietFight(*this);
    Run(2);
    Hover(AimAtCell(kRight));
    ExpectWholeAndOnScreen(TowerPanel());
    const SceneObject& buttons = *Find<SkillInventorySystem>().activeSkillPanel;
    // With fewer than three buttons the panel would not be as full as this test needs it.
    ASSERT_GE(buttons.ChildCount(), 3);
    for (int i = 0; i < buttons.ChildCount(); ++i)
        EXPECT_GE(ScreenBounds(TowerPanel()).y, ScreenBounds(*buttons.Child(i).Transform().TryRect()).YMax());
}

TEST_F(Tooltips, AGenesOwnFigureGetsABadgeOfTwoLines) {
    StartOnOpenBoard(*this);
    GeneBase& vial = PutGene(*this, "P_LanolinVial", kLeft);
    Hover(AimAtCell(kLeft));
    EXPECT_EQ(GenePanel().BuffBadgeRoot(), nullptr);
    // Set on the gene's state while the pointer rests on it, so the badge must appear on the open
    // card.
    vial.UnitState()->SetLanolinVialBonusArmor(12);
    Run(0.3);
    EXPECT_NE(TextOf(GenePanel()).find("This charm\nBonus armor: +12"), std::string::npos)
        << TextOf(GenePanel());
    ExpectWholeAndOnScreen(GenePanel());
}

TEST_F(Tooltips, EverySpecialBadgeHasItsUnitAndEveryExplanationItsText) {
    using Explanations = MechanismExplanationTypeExtensions;
    for (const char* language : {"en", "zh-Hans"}) {
        // The game is started anew for each language, and the texts are fetched only afterwards,
        // so that they belong to that language.
        Start({.language = language});
        const Language& texts = Language::Shared();
        // A rule names its item and its two texts by strings, so a mistyped one would show only
        // when looked up, as here.
        for (const TooltipSpecialBuffRule& rule : TooltipSpecialBuffItemRules::Rules()) {
            EXPECT_TRUE(GameBlackBoard::Instance()->GetEntityData(std::string(rule.TargetItemId)))
                << rule.RuleId;
            EXPECT_TRUE(texts.Find(TooltipTableName, rule.PropertyLocalizationKey)) << rule.RuleId;
            EXPECT_TRUE(texts.Find(TooltipTableName, rule.GetEffectSourceLocalizationKey())) << rule.RuleId;
        }
        for (const MechanismExplanationType type : kEvery<MechanismExplanationType>)
            EXPECT_TRUE(texts.Find(Explanations::TableName, Explanations::GetLocalizationKey(type)))
                << EnumName(type);
    }
}

// Who reads "3 armor" or "1 more poison" must find there what that is.
TEST_F(Tooltips, WhatACardCountsItExplains) {
    using enum MechanismExplanationType;
    constexpr std::pair<const char*, MechanismExplanationType> kCounted[] = {
        {"armor", Shield}, {"poison", Poisoned}, {"wound", Wound}, {"spike", Spike},
        {"slow", Slow},    {"mana", Mana},       {"rage", Rage},   {"weight", Weight}};
    Start();
    // Looks for a digit, a space, perhaps "more ", and then the word, so "3 armor" and "1 more
    // poison" match but "gains armor" does not. It works one way only: an explanation whose word
    // is never counted in the text is no fault.
    const auto check = [&](const auto& item) {
        const std::string text = PlainText(UnitTexts::Description(item->ID));
        for (const auto& [word, type] : kCounted)
            if (std::regex_search(text, std::regex(Format("[0-9] (more )?{0}", word))))
                EXPECT_GT(std::ranges::count(item->MechanismExplanationTypes, type), 0)
                    << item->ID << ": " << text;
    };
    const GameBlackBoard& content = *GameBlackBoard::Instance();
    for (const std::string& id : content.GetAllTowersID()) check(content.GetTowerData(id));
    for (const std::string& id : content.GetAllGenesID()) check(content.GetGeneData(id));
}

TEST_F(Tooltips, EveryTagOfAnItemHasItsPicture) {
    Start();
    const auto pictures = Load<TooltipTagConfigSO>("SO/Tooltip/TooltipTagConfigSO");
    // Takes towers and genes alike, since it needs only the Tags and ID that both records have.
    const auto check = [&](const auto& item) {
        for (const EItemTag tag : item->Tags) EXPECT_TRUE(pictures->GetTagSprite(tag)) << item->ID;
    };
    const GameBlackBoard& content = *GameBlackBoard::Instance();
    for (const std::string& id : content.GetAllTowersID()) check(content.GetTowerData(id));
    for (const std::string& id : content.GetAllGenesID()) check(content.GetGeneData(id));
}

TEST_F(Tooltips, NoIconOfATooltipMeansTwoThings) {
    StartAtFirstShop(*this);
    const GameBlackBoard& content = *GameBlackBoard::Instance();
    for (const std::string& id : content.GetAllTowersID()) {
        Manager().ShowByTowerDataSO(content.GetTowerData(id).Get(), &DragonUnit().Object());
        Step();
        // Made anew for each tower: an icon may return on another tower's card but not twice on
        // the same one.
        std::set<const Sprite*> icons;
        for (const Image* image : TowerPanel().UIPanel->GetAllBelow<Image>())
            if (const std::string& name = image->Name(); name == "Icon" || name.starts_with("Tag"))
                if (const Sprite* icon = image->Sprite())
                    EXPECT_TRUE(icons.insert(icon).second) << id << ": " << icon->Name();
        // If the images were renamed, the loop above would find none and pass unnoticed; this
        // check prevents that.
        EXPECT_FALSE(icons.empty()) << id;
    }
}

// Runs its test once for each set of screen size and language listed at the end.
class EveryTooltip : public Tooltips, public testing::WithParamInterface<PlayOptions> {};

TEST_P(EveryTooltip, IsWholeAndOnTheScreen) {
    StartAtFirstShop(*this, GetParam());
    const auto check = [&](const std::string& id, const TooltipDisplayer& panel) {
        SCOPED_TRACE(id);
        // A frame must pass after the manager was told to show a record, so that the card is laid
        // out before it is measured.
        Step();
        ExpectWholeAndOnScreen(panel);
    };
    const GameBlackBoard& content = *GameBlackBoard::Instance();
    const SceneObject* beside = &DragonUnit().Object();
    for (const std::string& id : content.GetAllTowersID()) {
        Manager().ShowByTowerDataSO(content.GetTowerData(id).Get(), beside);
        check(id, TowerPanel());
        // A figure of nothing tells nothing. Any gun may win a chance to crit.
        for (const Label* figure : {TowerPanel().AttackText.Get(), TowerPanel().DpsText.Get(),
                                    TowerPanel().AttackSpeedText.Get(), TowerPanel().AttackRangeText.Get()})
            EXPECT_FALSE(figure->Object().IsActive() && figure->Text() == "0.0") << id;
    }
    for (const std::string& id : content.GetAllGenesID()) {
        Manager().ShowByGeneDataSO(content.GetGeneData(id).Get(), beside);
        check(id, GenePanel());
    }
    // Obstacles go through their own call but come up on the gene card.
    for (const std::string& id : content.GetAllObstaclesID()) {
        Manager().ShowByObstacleDataSO(content.GetObstacleData(id).Get(), beside);
        check(id, GenePanel());
    }
}

// Three screen shapes, each with the default language and with Chinese, since both the room and
// the length of the texts decide whether a card fits.
INSTANTIATE_TEST_SUITE_P(Screens, EveryTooltip,
                         testing::Values(PlayOptions{.width = 1024, .height = 768}, PlayOptions{},
                                         PlayOptions{.width = 1680, .height = 720},
                                         PlayOptions{.width = 1024, .height = 768, .language = "zh-Hans"},
                                         PlayOptions{.language = "zh-Hans"},
                                         PlayOptions{.width = 1680, .height = 720, .language = "zh-Hans"}));

}  // namespace
}  // namespace game
