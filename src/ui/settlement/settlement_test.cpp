/*
 * Plays runs to their end and checks the settlement panel that follows: who stands on the podium
 * and with which figures, how a click cuts the entrance short, and where the buttons lead. Where
 * no real fight is needed, a case books damage and kills straight into TowerStats under a source
 * id, ends the run through LevelManager and then reads the panel. Figures have to be booked before
 * the run ends, and the panel has to have begun its entrance before a wait for the end of it means
 * something. The ranking panel is checked here as well.
 */
#include "core/content/entity_data.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/toggle.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "meta/skin_selection_catalog.h"
#include "meta/skin_selection_save_service.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/hud/item_status_bar_damage_display_settings.h"
#include "ui/settlement/ranking_panel.h"
#include "ui/settlement/settlement_item_hint.h"
#include "ui/settlement/settlement_panel.h"
#include "ui/settlement/settlement_rank_display.h"

namespace game {
namespace {

class Settlement : public PlayFixture {
protected:
    // Waits for the shop, so that a case doesn't book figures or end the run while it is still
    // starting. Some tests call this several times, and each call begins another run.
    void BeginRun(const PlayOptions& options = {}) {
        Start(options);
        WaitForShop(*this);
    }
    // Feeds the statistics directly, so neither a tower nor an enemy has to stand on the field.
    // The damage goes in as one hit, while each kill is a call of its own and names no enemy.
    void Deal(const std::string& sourceId, std::int32_t damage, int kills) {
        Find<TowerStats>().OnEnemyTakeDamage(sourceId, damage);
        while (kills-- > 0) Find<TowerStats>().OnEnemyKilled(nullptr, sourceId);
    }
    // Both waits are needed: before the entrance begins the panel isn't entering either, so the
    // second wait alone would be over at once. A failed assertion here ends only this helper, and
    // the test that called it goes on.
    void WatchEntrance() {
        ASSERT_TRUE(RunUntil([&] { return Panel().IsEntering(); }));
        ASSERT_TRUE(RunUntil([&] { return !Panel().IsEntering(); }, 20));
    }
    SettlementPanel& Panel() { return Find<SettlementPanel>(); }
    std::string TextOf(std::string_view path) { return Find(path).Get<Label>().Text(); }
};

TEST_F(Settlement, AVictoryNamesTheBestThreeAndLeadsIntoEndlessPlay) {
    BeginRun();
    // The order of booking isn't that of the places: 48200, 21700 and 14900 take gold, silver and
    // bronze, and the pistol's 90 finds no room. The fire gun's 131 kills beat the sniper's 96 and
    // still bring it only bronze, so damage decides.
    Deal("T_FireGun", 14900, 131);
    Deal("T_Gatling", 48200, 312);
    Deal("T_Pistol", 90, 2);
    Deal("T_SniperGun", 21700, 96);
    LevelManager::Instance()->SetRound(LevelManager::Instance()->MaxRound() - 1);
    LevelManager::Instance()->DebugVictory();
    WatchEntrance();
    SavePicture("settlement_victory");
    EXPECT_EQ(TextOf("Gold/Figures/Damage/Number"), "48200");
    EXPECT_EQ(TextOf("Silver/Figures/Damage/Number"), "21700");
    EXPECT_EQ(TextOf("Bronze/Figures/Kills/Number"), "131");
    // Compares the two texts with each other instead of a fixed number, so the check holds
    // whatever the last round is.
    EXPECT_EQ(TextOf("Podium/Round/Number"), Find("Flags/Number").Get<Label>().Text());
    EXPECT_TRUE(GameplayInputGate::IsLocked());

    // The open button puts the main panel out of the way, and the close button has to bring it
    // back, or the click on endless play below would find nothing to hit.
    Click(*Panel().openButton);
    Run(1);
    EXPECT_FALSE(Panel().mainPanelRect->IsActive());
    Click(*Panel().closeButton);
    Run(1);
    MoveTo(*Panel().continueEndlessButton);
    Run(0.2);
    SavePicture("settlement_endless_hint");
    Click(*Panel().continueEndlessButton);
    Run(0.5);
    EXPECT_TRUE(LevelManager::Instance()->IsEndlessMode());
    EXPECT_FALSE(Panel().contentRect->IsActive());
}

// Whoever has seen it fifty times needn't watch it, and loses nothing by that.
TEST_F(Settlement, AClickBringsWhatIsStillToComeIn) {
    // Only three sources dealt damage, so even the pistol's 90 stands on the podium here.
    BeginRun();
    Deal("T_FireGun", 14900, 131);
    Deal("T_Gatling", 48200, 312);
    Deal("T_Pistol", 90, 2);
    LevelManager::Instance()->Defeat();
    ASSERT_TRUE(RunUntil([&] { return Panel().IsEntering(); }));
    Run(1);
    // One second in, the entrance is still under way. The click must not lose the figures that
    // were yet to count up, which is why the final numbers are read below.
    Click(Aim::OnScreen({640, 360}));
    Run(3);
    EXPECT_FALSE(Panel().IsEntering());
    for (const auto& [place, damage] : {std::pair("Gold", "48200"), {"Silver", "14900"}, {"Bronze", "90"}})
        EXPECT_EQ(TextOf(Format("{0}/Figures/Damage/Number", place)), damage);
}

// He would be back in the camp without having seen how it went, or that he may play on.
TEST_F(Settlement, WhoClicksOnImpatientlyStillSeesIt) {
    // A defeat and a victory both have to withstand the clicks, since the victory brings in one
    // more button. Each pass needs a run of its own because the one before it ends by leaving.
    for (const bool isWon : {false, true}) {
        SCOPED_TRACE(isWon);
        BeginRun();
        Deal("T_FireGun", 14900, 131);
        LevelManager::Instance()->SetRound(LevelManager::Instance()->MaxRound() - 1);
        isWon ? LevelManager::Instance()->DebugVictory() : LevelManager::Instance()->Defeat();
        ASSERT_TRUE(RunUntil([&] { return Panel().IsEntering(); }));
        const Aim buttonToBe = *Panel().returnButton;
        Click(buttonToBe);
        // After the first click come five more, at 0.2, 0.4, 0.6, 0.8 and 1 second, and none of
        // them may start the way out. The time is added to the message so that a failure tells
        // which click went through.
        for (double seconds = 0.2; seconds <= 1; seconds += 0.2) {
            Run(0.2 - 2 * kFrameSeconds);
            Click(buttonToBe);
            ASSERT_FALSE(TransitionManager::Instance()->IsTransition()) << seconds;
        }
        // By now the clicks have brought the buttons in completely, though they were not allowed
        // to press one.
        EXPECT_EQ(Panel().returnButton->Get<CanvasGroup>().Alpha(), 1);
        EXPECT_EQ(Panel().continueEndlessButton->Object().IsActive(), isWon);
        if (isWon) EXPECT_EQ(Panel().continueEndlessButton->Get<CanvasGroup>().Alpha(), 1);
        Run(0.2);
        // This click has to count, which shows that the earlier ones were held back and that the
        // button isn't simply dead.
        Click(buttonToBe);
        EXPECT_TRUE(TransitionManager::Instance()->IsTransition());
        // The next pass begins a new run, so the transition has to be over first.
        ASSERT_TRUE(RunUntil([&] { return !TransitionManager::Instance()->IsTransition(); }));
    }
}

TEST_F(Settlement, ADefeatOffersOnlyTheWayBack) {
    BeginRun({.width = 1024, .height = 768, .language = "zh-Hans"});
    Deal("T_Princess", 300, 4);
    Deal("S_CoinBomb", 200, 2);
    // Twenty are granted at once and five through the animated call, and no frame runs before the
    // defeat. The panel therefore has to show 20 + 5 = 25 and not just what has arrived.
    CurrencyManager::Instance()->GetCurrency(20);
    CurrencyManager::Instance()->GetCurrencyWithAnimation({}, 5);
    LevelManager::Instance()->Defeat();
    WatchEntrance();
    SavePicture("settlement_defeat");
    EXPECT_EQ(TextOf("Time/Crystals/Number"), "+25") << "Five were still on their way.";
    EXPECT_EQ(TryFind("Podium/Bronze"), nullptr);
    EXPECT_EQ(TryFind("Podium/Nobody"), nullptr);
    // Some skills deal damage in their own name.
    EXPECT_NE(Find("Podium/Silver").Get<SettlementRankDisplay>().weaponIcon->Sprite(), nullptr);
    EXPECT_FALSE(Panel().continueEndlessButton->Object().IsActive());

    // Nothing assigns this handle again, so it can turn null only when the level manager itself is
    // gone. That proves the run was left, where the end of a transition alone would not.
    const Ref<LevelManager> level = LevelManager::Instance();
    Click(*Panel().returnButton);
    EXPECT_TRUE(RunUntil([&] { return !level && !TransitionManager::Instance()->IsTransition(); }));
}

TEST_F(Settlement, TheBadgeTouchesNoOtherUnitHoweverWideTheyAre) {
    BeginRun();
    // Three sources are needed to get a bronze card at all. Which units they are doesn't matter,
    // since their sizes are replaced below.
    Deal("T_FireGun", 14900, 131);
    Deal("T_Pistol", 7290, 42);
    Deal("T_AK47", 3200, 20);
    LevelManager::Instance()->Defeat();
    WatchEntrance();
    // Looks at every corner, because on a tilted image the outermost one needn't be the same each
    // time.
    const auto extentOf = [](const Image& image) {
        const auto corners = image.Rect().WorldCorners();
        const auto [left, right] =
            std::ranges::minmax(corners, {}, [](const Vector3& corner) { return corner.x; });
        return std::pair(left.x, right.x);
    };
    auto &gold = Find("Podium/Gold").Get<SettlementRankDisplay>(),
         &bronze = Find("Podium/Bronze").Get<SettlementRankDisplay>();
    // Six sizes for gold against three for bronze make 18 pairs. Each card keeps its sprite and is
    // only set up anew with other cells, so one run serves for all of them.
    for (const Vector2Int cells : {Vector2Int{1, 1}, {2, 1}, {2, 2}, {3, 1}, {3, 2}, {4, 1}}) {
        gold.SetupDisplay(gold.weaponIcon->Sprite(), cells);
        for (const Vector2Int others : {Vector2Int{1, 1}, {3, 1}, {4, 1}}) {
            bronze.SetupDisplay(bronze.weaponIcon->Sprite(), others);
            Run(1.3);
            // Bronze stands to the right of gold, so the right edge of gold's badge has to end
            // before the left edge of bronze's unit begins.
            EXPECT_LT(extentOf(*gold.msvpIcon).second, extentOf(*bronze.weaponIcon).first)
                << cells.x << " beside " << others.x;
        }
        SavePicture(Format("settlement_badge_{0}x{1}", cells.x, cells.y));
    }
}

TEST_F(Settlement, TheBetterPlaceStandsHigherHoweverFlatItsUnitIs) {
    std::vector<std::string> ids{"T_Gatling", "T_Pistol", "T_SniperGun"};
    // next_permutation reports the end when it comes back to sorted order, so only a sorted start
    // takes it through all 3! = 6 orders.
    std::ranges::sort(ids);
    do {
        SCOPED_TRACE(ids[0] + ", " + ids[1] + ", " + ids[2]);
        BeginRun();
        // The places get 300, 299 and 298 damage, so the order of the ids alone settles who stands
        // where and each unit gets its turn on each place.
        for (int place = 0; place < 3; ++place) Deal(ids[place], 300 - place, 1);
        LevelManager::Instance()->Defeat();
        ASSERT_TRUE(RunUntil([&] { return Panel().IsEntering(); }));
        Click(Aim::OnScreen({640, 360}));
        Run(3);
        const auto cornersOf = [&](const char* part) {
            return Find(part).Transform().MakeRect().WorldCorners();
        };
        const auto gold = cornersOf("Gold/Stand/Cup"), silver = cornersOf("Silver/Stand/Cup"),
                   bronze = cornersOf("Bronze/Stand/Cup");
        // Corner 0 gives the lower edge and corner 1 the upper one. The cups must descend from
        // gold to bronze, and gold's card must reach higher than silver's, yet the top of the gold
        // cup must stay under the ribbon.
        EXPECT_GT(gold[0].y, silver[0].y);
        EXPECT_GT(silver[0].y, bronze[0].y);
        EXPECT_GT(cornersOf("Podium/Gold")[1].y, cornersOf("Podium/Silver")[1].y);
        EXPECT_LT(gold[1].y, cornersOf("Content/Ribbon")[0].y);
    } while (std::ranges::next_permutation(ids).found);
}

TEST_F(Settlement, AnEmptyPodiumSaysWhy) {
    // No damage is booked, so there is nobody to place and the notice has to appear. The defeat
    // with two sources above checks that it stays away otherwise.
    BeginRun();
    LevelManager::Instance()->Defeat();
    WatchEntrance();
    SavePicture("settlement_nobody");
    EXPECT_NE(TryFind("Podium/Nobody"), nullptr);
}

TEST_F(Settlement, ClosesAWindowThatWasOpenAndKeepsItsSlowMotion) {
    BeginRun();
    PressKey(key::kEscape);
    Run(0.5);
    ASSERT_TRUE(SettingPanel::Find()->IsOpen());
    // Escape would only fold it.
    Click(Find("FrameRate/Dropdown"));
    Run(0.2);
    LevelManager::Instance()->Defeat();
    Run(0.5);
    EXPECT_FALSE(SettingPanel::Find()->IsOpen());
    // Closing the settings window must not set the clock back to full speed, as the defeat has
    // slowed it by then.
    EXPECT_LT(World().Clock().TimeScale(), 0.5f);
}

TEST_F(Settlement, TakesNoCoinForARerollBehindIt) {
    BeginRun();
    LevelManager::Instance()->Defeat();
    WatchEntrance();
    // Puts the main panel aside, so that the shop's reroll button behind it comes into reach of a
    // click.
    Click(*Panel().openButton);
    Run(1);
    const std::int32_t coins = CoinManager::Instance()->Coin();
    // With an empty purse the reroll could cost nothing anyway, and the comparison below would
    // prove nothing.
    ASSERT_GT(coins, 0);
    Click(*ShopController::Instance()->RefreshBtn());
    EXPECT_EQ(CoinManager::Instance()->Coin(), coins);
}

TEST_F(Settlement, ThoseThatFoughtStandOnThePodiumAndTheWayLeadsToTheCamp) {
    StartInCamp(*this);
    SetOut(*this, {});
    // Obstacles and locked chunks could otherwise take the cells on which the towers are put.
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    Find<UnlockChunkManager>().OpenAllChunks();
    Run(0.5);
    const TowerBase* guns[] = {&PutTower(*this, "T_AK47", {9, 6}), &PutTower(*this, "T_Pistol", {1, 1})};
    // It stands where nobody comes.
    PutTower(*this, "T_ShotGun", {9, 0});
    StartEmptyFight(*this);
    CeaseFire(*this);
    // So much health that neither target dies within these seconds. What a target has lost is then
    // the whole damage of the gun beside it, measured without the statistics.
    constexpr std::int32_t kHealth = 1'000'000;
    // One target stands up and to the right of its gun, the other down and to the left, which
    // keeps them apart so that each gun has its own.
    const EnemyBase* targets[] = {
        &PutDummy(*this, guns[0]->Transform().Position().XY() + Vector2{1.5f, 1}, kHealth),
        &PutDummy(*this, guns[1]->Transform().Position().XY() - Vector2{1.5f, 1}, kHealth)};
    Run(6);
    // The last bullets arrive before the count.
    for (const TowerBase* gun : guns) gun->Object().TryGetBelow<TowerAttackSolverBase>()->SetEnabled(false);
    Run(1);
    LevelManager::Instance()->Defeat();
    // Read before another frame runs, so that the losses belong to the same moment as the defeat.
    const std::int64_t lost[] = {kHealth - targets[0]->Health(), kHealth - targets[1]->Health()};
    WatchEntrance();
    SavePicture("settlement_fought");

    const auto idOf = [&](const char* place) {
        return Find(place).Get<SettlementRankDisplay>().GetEntityData()->ID;
    };
    // The places below are named for a fixed order, so that order has to be certain first.
    ASSERT_GT(lost[0], lost[1]);
    EXPECT_EQ(idOf("Podium/Gold"), "T_AK47");
    EXPECT_EQ(idOf("Podium/Silver"), "T_Pistol");
    // The shotgun was on the field but hit nothing, and that earns no place.
    EXPECT_EQ(TryFind("Podium/Bronze"), nullptr);
    EXPECT_EQ(TextOf("Gold/Figures/Damage/Number"), ToText(lost[0]));
    EXPECT_EQ(TextOf("Silver/Figures/Damage/Number"), ToText(lost[1]));
    Click(*Panel().returnButton);
    WaitForScene(*this, TransitionManager::Instance()->campIndex);
    // The panel locked the input and the defeat slowed the clock. Neither may follow the player
    // into the camp.
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    EXPECT_EQ(World().Clock().TimeScale(), 1);
}

TEST_F(Settlement, TheReturnButtonShowsWhereItLeads) {
    for (const bool isGuided : {true, false}) {
        BeginRun();
        // Has to be set before the defeat, as it decides where the button leads: to the title
        // while the tutorial is unfinished, to the camp afterwards.
        SaveManager::Instance()->TrySetTutorialCompleted(!isGuided);
        LevelManager::Instance()->Defeat();
        WatchEntrance();
        SavePicture(isGuided ? "settlement_to_title" : "settlement_to_camp");
        EXPECT_EQ(TryFind("Return/TitleIcon") != nullptr, isGuided);
        EXPECT_EQ(TryFind("Return/Icon") != nullptr, !isGuided);
        Click(*Panel().returnButton);
        const TransitionManager& scenes = *TransitionManager::Instance();
        WaitForScene(*this, isGuided ? scenes.menuIndex : scenes.campIndex);
    }
}

TEST_F(Settlement, ALongBuildIsTurnedPageByPage) {
    BeginRun();
    for (const char* id : {"S_BloodToken", "S_CoatingToken", "S_DefendToken", "S_FreezeToken", "S_GuardToken",
                           "S_Amber", "S_Beetle"})
        GrantSkill(*this, id);
    LevelManager::Instance()->Defeat();
    WatchEntrance();
    SavePicture("settlement_build");
    ASSERT_EQ(Panel().WTSPageCount(), 2);

    // Each item says what it is.
    std::set<std::string> told;
    for (SettlementItemHint* item : Panel().Object().GetAllBelow<SettlementItemHint>()) {
        MoveTo(*item);
        Step(2);
        ASSERT_TRUE(item->Card()) << item->Name();
        const Label& text = *item->Card()->TryGetBelow<Label>();
        EXPECT_EQ(DescribeTextFaults(*item->Card()), "");
        // The insertion fails on a text that is already there, so two items with the same words
        // are caught as well as an item without a card.
        EXPECT_TRUE(told.insert(text.Text()).second) << text.Text();
    }
    EXPECT_GT(told.size(), 4u);
    SavePicture("settlement_build_tooltip");
    // With the pointer elsewhere each card has to be gone again, not only the last one.
    MoveTo(*Panel().returnButton);
    Step(2);
    for (const SettlementItemHint* item : Panel().Object().GetAllBelow<SettlementItemHint>())
        EXPECT_FALSE(item->Card());

    // Turning right from the last of the two pages leads back to the first, so two clicks show
    // page 1 and then page 0.
    for (const int page : {1, 0}) {
        Click(*Panel().wtsRightPageButton);
        Run(0.4);
        EXPECT_EQ(Panel().CurrentWTSPageIndex(), page);
    }

    // A finger reads it with a tap, until it touches again.
    SettlementItemHint& weapon = *Panel().Object().TryGetBelow<SettlementItemHint>();
    for (const bool isTold : {true, false}) {
        Tap(weapon);
        Run(0.5);
        EXPECT_EQ(weapon.Card() != nullptr, isTold);
    }
}

TEST_F(Settlement, EveryWindowShowsWhatThePrincessAndTheDragonWear) {
    BeginRun();
    const SkinSelectionCatalog& wardrobe = *SkinSelectionCatalog::Load();
    // The order matters: the princess gets 200 damage and the dragon 100, so the index here is
    // also the row in the ranking.
    const std::string worn[] = {"Princess_Witch", "Dragon_Smith"};
    for (const std::string& skin : worn)
        ASSERT_TRUE(SkinSelectionSaveService::UnlockAndSelectForDebug(wardrobe.FindSkin(skin)));
    Deal("T_Princess", 200, 2);
    Deal("T_1000", 100, 1);

    MoveTo(DragonUnit());
    Run(0.5);
    EXPECT_EQ(Find("Panel_Tooltip_Tower/Panel/Header/Picture").Get<Image>().Sprite()->Name(), worn[1]);
    EXPECT_EQ(TextOf("Panel_Tooltip_Tower/Panel/Header/Titles/Name"), "Forge Dragon");

    RankingPanel& ranking = Find<RankingPanel>();
    ASSERT_EQ(ranking.ShowRanking(true), 2);
    for (std::size_t row = 0; row < 2; ++row)
        EXPECT_EQ(ranking.rankContents[row]->weaponIcon->Sprite()->Name(), worn[row]);
    ranking.HideAll();

    LevelManager::Instance()->Defeat();
    WatchEntrance();
    // Compared as a set, since only the pictures count here and not the places. A card without a
    // sprite is passed over.
    std::set<std::string> shown;
    for (const SettlementRankDisplay* card : Panel().Object().GetAllBelow<SettlementRankDisplay>())
        if (card->weaponIcon->Sprite()) shown.insert(card->weaponIcon->Sprite()->Name());
    EXPECT_EQ(shown, std::set<std::string>(std::begin(worn), std::end(worn)));
}

TEST_F(Settlement, WithoutStatisticsTheWindowsStillShowAndTheRunCanBeLeft) {
    BeginRun();
    World().Destroy(Find<TowerStats>());
    // Gives the destruction a frame to take effect before the windows look for the statistics.
    Step();
    const LogCapture log;
    EXPECT_EQ(Find<RankingPanel>().ShowRanking(true), 0);
    EXPECT_TRUE(Find<RankingPanel>().NoInformationText->IsActive());
    Find<RankingPanel>().HideAll();
    const Ref<LevelManager> level = LevelManager::Instance();
    level->Defeat();
    WatchEntrance();
    // The panel has to report the absence of TowerStats as an error and still finish its entrance.
    EXPECT_TRUE(log.Has(LogType::Error, "[Settlement] 未找到TowerStats实例"));
    Click(*Panel().returnButton);
    EXPECT_TRUE(RunUntil([&] { return !level && !TransitionManager::Instance()->IsTransition(); }));
}

TEST_F(Settlement, TheRankingPausesTheRunAndSwitchesTheFiguresOnUnits) {
    BeginRun();
    // The figures come from the letters of the id: T_AK47 gets 'A' = 65 times 30, so 1950 damage,
    // and 'K' = 75 modulo 9, so 3 kills. Each source ends up with some damage and therefore a row.
    for (const char* id : {"T_Pistol", "T_AK47", "T_Princess", "T_LaserGun"}) Deal(id, id[2] * 30, id[3] % 9);
    auto& ranking = Find<RankingPanel>();
    EXPECT_EQ(ranking.ShowRanking(true), 4);
    Run(1);
    EXPECT_TRUE(TimeManager::Instance()->IsPaused());
    Click(*ranking.TotalDamageToggle);
    EXPECT_TRUE(ItemStatusBarDamageDisplaySettings::ShowTotalDamage());
    Run(0.3);
    SavePicture("ranking");
    Click(*ranking.CloseButton);
    Run(1);
    // Closing has to undo all that opening did: the pause, the input lock and the background.
    EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    EXPECT_FALSE(ranking.bgRect->IsActive());
}

}  // namespace
}  // namespace game
