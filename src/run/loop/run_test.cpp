#include "camp/in_run_event_manager.h"
#include "economy/coin_manager.h"
#include "engine/ui/widgets/button.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_manager.h"
#include "run/hud/enemy_enhance_selection.h"
#include "run/hud/fight_button.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "save/achievement_save_manager.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_units.h"
#include "tutorials/guide_system_toggle_resolver.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/hud/base_info_panel.h"
#include "ui/settlement/settlement_panel.h"

namespace game {
namespace {

using enum LevelState;

class WholeRun : public PlayFixture {
protected:
    static LevelManager& Level() { return *LevelManager::Instance(); }
    static TransitionManager& Scenes() { return *TransitionManager::Instance(); }

    void WaitForSettlement() {
        WaitForState(*this, Settlement);
        Run(1);
        ASSERT_TRUE(RunUntil([&] { return !Find<SettlementPanel>().IsEntering(); }, 20));
        Run(0.5);
    }
    void WinLastRound() {
        Level().SkipRound(Level().MaxRound() - 1);
        StartFight(*this);
        Run(1);
        WinFight(*this);
        WaitForSettlement();
    }
};

TEST_F(WholeRun, ARoundPassesThroughItsStatesInOrder) {
    StartAtFirstShop(*this);
    std::vector<LevelState> states;
    const Subscription heard =
        LevelManager::OnSwitchLevelState.Subscribe([&](LevelState s) { states.push_back(s); });
    const std::int32_t coins = CoinManager::Instance()->Coin();
    EXPECT_GT(coins, 0);
    SavePicture("run_shop");

    StartFight(*this);
    ASSERT_TRUE(RunUntil([] { return !SpawnManager::Instance()->EnemyList().empty(); }));
    Run(4);
    SavePicture("run_fight");
    WinFight(*this);
    PlayToNextShop(*this);
    Run(2);

    EXPECT_EQ(states, (std::vector{Combat, Loot, OpenChunk, EnemyEnhance, Shop}));
    EXPECT_EQ(Level().Round(), 1);
    EXPECT_GT(CoinManager::Instance()->Coin(), coins);
}

TEST_F(WholeRun, TwelveRoundsWinAndTheRunGoesOnWithoutEnd) {
    StartAtFirstShop(*this);
    int cards = 0;
    const Subscription heard =
        LevelManager::OnSwitchLevelState.Subscribe([&](LevelState state) { cards += state == EnemyEnhance; });
    for (int round = 0; round < 12; ++round) {
        SCOPED_TRACE(round);
        ASSERT_EQ(Level().Round(), round);
        StartFight(*this);
        Run(0.5);
        WinFight(*this);
        if (round < 11) PlayToNextShop(*this);
    }
    WaitForSettlement();
    EXPECT_TRUE(Level().IsVictorySettlementPhase());
    EXPECT_EQ(cards, 11);
    SavePicture("run_victory");

    Click(*Find<SettlementPanel>().continueEndlessButton);
    PlayToNextShop(*this);
    EXPECT_TRUE(Level().IsEndlessMode());
    EXPECT_EQ(Level().Round(), 12);
    EXPECT_EQ(TimeManager::Instance()->TimeScale(), 1);
}

TEST_F(WholeRun, HoldingTheSignEndsAnEndlessRunAndAClickStillFights) {
    StartAtFirstShop(*this);
    WinLastRound();
    Click(*Find<SettlementPanel>().continueEndlessButton);
    PlayToNextShop(*this);
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);
    Run(2);

    // Who plays with fingers can't rest one on the sign to learn of it.
    const Aim sky = Aim::OnScreen({640, 710});
    EXPECT_FALSE(TryFind("EndlessVictoryHoverTip"));
    Tap(sky);
    SavePicture("run_hold_hint");
    EXPECT_TRUE(TryFind("EndlessVictoryHoverTip"));
    Tap(sky);
    EXPECT_FALSE(TryFind("EndlessVictoryHoverTip"));

    // Let go early: neither a fight nor the end.
    MoveTo(Find("FightSign/Fight"));
    HoldKey(key::kMouse0);
    Run(2);
    SavePicture("run_hold");
    ReleaseKey(key::kMouse0);
    Run(1);
    EXPECT_EQ(Level().State(), Shop);

    HoldKey(key::kMouse0);
    Run(4.2);
    ReleaseKey(key::kMouse0);
    WaitForSettlement();
    EXPECT_TRUE(Level().IsVictorySettlementPhase());
}

TEST_F(WholeRun, ThePrincessKeepsTheSkillOfHerWeaponInEndlessPlay) {
    StartAtFirstShop(*this);
    SaveManager::ActiveProgressInputs()->SetMetaProgressLevels({{"WS_Copier", 1}});
    MetaProgressRuntime::Instance()->ReloadUnlockedIds();
    WeaponManager& weapons = *WeaponManager::Instance();
    weapons.RefreshWeaponSkillLevel();
    ASSERT_EQ(weapons.ActiveWeaponSkillId(), "WS_Copier");
    WinLastRound();
    Click(*Find<SettlementPanel>().continueEndlessButton);
    PlayToNextShop(*this);
    EXPECT_EQ(weapons.ActiveWeaponSkillId(), "WS_Copier");
}

TEST_F(WholeRun, ADefeatInTheFrameOfTheLastKillIsADefeat) {
    StartAtFirstShop(*this);
    Level().SkipRound(Level().MaxRound() - 1);
    StartFight(*this);
    Level().CombatWaveClear();
    Level().Defeat();
    WaitForSettlement();
    EXPECT_FALSE(Level().IsVictorySettlementPhase());
    EXPECT_FALSE(Level().CanContinueToEndlessMode());
}

TEST_F(WholeRun, WhoClosesTheGameBeforeTheVictoryIsShownHasWonAllTheSame) {
    StartAtFirstShop(*this);
    Level().SkipRound(Level().MaxRound() - 1);
    StartFight(*this);
    Level().CombatWaveClear();
    Run(1);
    ASSERT_EQ(Level().State(), Combat);
    Quit();
    StartAtTitle(*this);
    EXPECT_TRUE(AchievementSaveManager::IsAchievementCompleted("FirstVictory"));
    ContinueFromTitle(*this);
    EXPECT_TRUE(Level().IsEndlessMode());
}

// The fight goes on until the settlement stands. What is saved in it, the attack that a phantom leaves behind
// and an item's second life, must not bring the run's file back.
TEST_F(WholeRun, ADefeatLeavesNoRunToContinue) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_StdSentry", {1, 1});
    PutUnit(*this, "P_ShadowMaker", {1, 2});
    PutUnit(*this, "P_PhantomRecycler", {2, 1});
    FieldItem& gun = PutTower(*this, "T_Pistol", {9, 1});
    PutUnit(*this, "P_PhoenixAsh", {9, 2});
    const auto hasRun = [] { return SaveManager::Instance()->TryReadRunCheckpoint().has_value(); };
    StartEmptyFight(*this);
    PutDummy(*this, {-6, 0});
    Run(8);
    ASSERT_TRUE(hasRun());

    Hurt(DragonUnit().Get<FieldItem>(), 1'000'000);
    Step(3);
    Hurt(gun, 1'000'000);
    EXPECT_GT(gun.Hp(), 0);
    EXPECT_FALSE(hasRun());
    WaitForSettlement();
    EXPECT_FALSE(hasRun());
}

TEST_F(WholeRun, ASecondRunBeginsLikeTheFirst) {
    StartAtFirstShop(*this);
    ASSERT_TRUE(GuideSystemToggleResolver::MarkTutorialCompletedAndSave());
    const std::int32_t coins = CoinManager::Instance()->Coin();
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);
    StartFight(*this);
    TimeManager::Instance()->SetTimeScaleTo(2);
    Run(2);
    Level().Defeat();
    WaitForSettlement();
    SavePicture("run_defeat");
    Click(*Find<SettlementPanel>().returnButton);
    WaitForScene(*this, Scenes().campIndex);

    ChangeScene(*this, Scenes().gameplayIndex);
    WaitForState(*this, Shop);
    Run(2);
    EXPECT_EQ(Level().Round(), 0);
    EXPECT_EQ(CoinManager::Instance()->Coin(), coins);
    EXPECT_EQ(TimeManager::Instance()->TimeScale(), 1);
    EXPECT_TRUE(SpawnManager::Instance()->EnemyList().empty());
    StartFight(*this);
    ASSERT_TRUE(RunUntil([] { return !SpawnManager::Instance()->EnemyList().empty(); }));
    WinFight(*this);
    PlayToNextShop(*this);
}

TEST_F(WholeRun, FastForwardLastsThroughEveryStateAndAPauseStopsEachOfThem) {
    StartAtFirstShop(*this);
    Click(Find<SwitchSpeedButton>());
    const auto gameSecondsIn = [&](double realSeconds) {
        const double start = World().Clock().Time();
        Run(realSeconds);
        return World().Clock().Time() - start;
    };
    const auto speed = [&] { return gameSecondsIn(0.2) / 0.2; };
    std::string refusal;
    ASSERT_TRUE(Find<InRunEventManager>().DebugForceSchedule("RescueBlackSmith", 2, refusal)) << refusal;
    for (const LevelState state : {Shop, Combat, Loot, OpenChunk, EnemyEnhance, LevelState::Event, Shop}) {
        SCOPED_TRACE(static_cast<int>(state));
        if (state == Combat) StartFight(*this);
        if (state == Loot) WinFight(*this);
        PlayToState(*this, state);
        ASSERT_EQ(Level().State(), state);
        Run(0.5);
        EXPECT_NEAR(speed(), SwitchSpeedButton::kFastSpeed, 0.05);
        PressKey(key::kEscape);
        ASSERT_TRUE(Find<SettingPanel>().IsOpen());
        // Longer than an event lasts, which must wait too.
        EXPECT_EQ(gameSecondsIn(state == LevelState::Event ? 20 : 2), 0);
        // The window covers the speed button, which would set the game going.
        Click(Find<SwitchSpeedButton>());
        if (Find<SettingPanel>().IsOpen()) {
            EXPECT_EQ(gameSecondsIn(0.5), 0);
            PressKey(key::kEscape);
        }
        Run(0.5);
        EXPECT_EQ(Level().State(), state);
        EXPECT_NEAR(speed(), SwitchSpeedButton::kFastSpeed, 0.05);
    }
    // Neither can disturb the end of a run.
    StartFight(*this);
    Level().Defeat();
    Step(2);
    Click(Find<SwitchSpeedButton>());
    PressKey(key::kEscape);
    EXPECT_FALSE(Find<SettingPanel>().IsOpen());
    WaitForSettlement();
    EXPECT_EQ(gameSecondsIn(0.5), 0);
}

TEST_F(WholeRun, FortyEndlessRoundsBringEverStrongerEnemies) {
    StartAtFirstShop(*this);
    WinLastRound();
    Click(*Find<SettlementPanel>().continueEndlessButton);
    PlayToNextShop(*this);
    // Every thirteenth is fought.
    std::int64_t lastHealth = 0;
    for (std::int32_t round = 12; round < 52; round += 13) {
        SCOPED_TRACE(round);
        if (Level().Round() < round) Level().SkipRound(round);
        ASSERT_EQ(Level().Round(), round);
        StartFight(*this);
        ASSERT_TRUE(RunUntil([] { return !EnemiesOnField().empty(); }));
        EnemyBase& common = PutEnemy(*this, "Common", {10, 0});
        EXPECT_GT(common.Health(), std::exchange(lastHealth, common.MaximumHealth()));
        EXPECT_EQ(HitEnemy(common, 10), 10);
        EXPECT_GT(common.AttackController()->GetFinalAttackValue(EnemyAttackType::Melee), 0);
        EXPECT_GT(Level().WaveManager()->TotalCount(), 0);
        WinFight(*this);
        PlayToNextShop(*this);
    }
    EXPECT_EQ(Level().Round(), 52);
}

TEST_F(WholeRun, APauseEndsAtThePlayersSpeed) {
    StartAtFirstShop(*this);
    TimeManager& time = *TimeManager::Instance();
    time.SetTimeScaleTo(2);
    time.SetTemporaryTimeScaleTo(0.2f);
    time.PauseGame();
    time.PauseGame();
    EXPECT_EQ(time.TimeScale(), 0);
    time.ResumeGame();
    EXPECT_FALSE(time.IsPaused());
    EXPECT_EQ(time.TimeScale(), 2);
}

}  // namespace
}  // namespace game
