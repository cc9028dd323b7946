#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/toggle.h"
#include "field/entities/tower_stats.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_shop.h"
#include "ui/hud/item_status_bar_damage_display_settings.h"
#include "ui/settlement/ranking_panel.h"
#include "ui/settlement/settlement_panel.h"

namespace game {
namespace {

class Settlement : public PlayFixture {
protected:
    void BeginRun(const PlayOptions& options = {}) {
        Start(options);
        WaitForShop(*this);
    }
    void Deal(const std::string& sourceId, std::int32_t damage, int kills) {
        Find<TowerStats>().OnEnemyTakeDamage(sourceId, damage);
        while (kills-- > 0) Find<TowerStats>().OnEnemyKilled(nullptr, sourceId);
    }
    void WatchEntrance() {
        ASSERT_TRUE(RunUntil([&] { return Panel().IsEntering(); }));
        ASSERT_TRUE(RunUntil([&] { return !Panel().IsEntering(); }, 20));
    }
    SettlementPanel& Panel() { return Find<SettlementPanel>(); }
    std::string TextOf(std::string_view path) { return Find(path).Get<Label>().Text(); }
};

TEST_F(Settlement, AVictoryNamesTheBestThreeAndLeadsIntoEndlessPlay) {
    BeginRun();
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
    EXPECT_TRUE(GameplayInputGate::IsLocked());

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

TEST_F(Settlement, ADefeatOffersOnlyTheWayBack) {
    BeginRun({.width = 1024, .height = 768, .language = "zh-Hans"});
    Deal("T_Princess", 300, 4);
    LevelManager::Instance()->Defeat();
    WatchEntrance();
    SavePicture("settlement_defeat");
    EXPECT_EQ(TryFind("Podium/Silver"), nullptr);
    EXPECT_FALSE(Panel().continueEndlessButton->Object().IsActive());

    const Ref<LevelManager> level = LevelManager::Instance();
    Click(*Panel().returnButton);
    EXPECT_TRUE(RunUntil([&] { return !level && !TransitionManager::Instance()->IsTransition(); }));
}

TEST_F(Settlement, TheRankingPausesTheRunAndSwitchesTheFiguresOnUnits) {
    BeginRun();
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
    EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    EXPECT_FALSE(ranking.bgRect->IsActive());
}

}  // namespace
}  // namespace game
