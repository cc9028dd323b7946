/*
 * Plays fights, shops and whole runs through the real scenes and then asks the save which
 * achievements were earned. The cases cover thresholds, the time of saving, victories, spending
 * over several runs and the achievement window. A last one buys a skin and looks for it in the
 * next run. The tests move time on by themselves, so a check that depends on an event or an
 * animation follows a step or a run.
 */
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "engine/content/assets.h"
#include "engine/render/sprite.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/achievement_events.h"
#include "meta/achievement_panel.h"
#include "meta/achievements/achievement_manager.h"
#include "meta/skin_selection_owner_applier.h"
#include "meta/skin_selection_panel.h"
#include "meta/skin_selection_save_service.h"
#include "run/loop/level_manager.h"
#include "save/achievement_save_manager.h"
#include "save/format/save_file_store.h"
#include "testing/play_camp.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using enum AchievementKey;
using testing::UnorderedElementsAre;

class Achievements : public MechanismFixture {
protected:
    // Asks the save and not the manager's entries, so it also holds after a new scene has been
    // started.
    static bool Has(AchievementKey key) { return AchievementManager::IsAchievementCompleted(key); }
    std::string TextOf(std::string_view path) const { return std::string(Find(path).Get<Label>().Text()); }
    // Sets the enemies in rows of six, 0.3 apart, starting at (5, 0). Thirty of them make five
    // rows that end at (6.5, 1.2), close enough for one blast.
    void Crowd(int count, std::vector<EnemyBase*>& crowd) {
        for (int i = 0; i < count; ++i)
            crowd.push_back(&PutEnemy(
                *this, "Common", {5 + 0.3f * static_cast<float>(i % 6), 0.3f * static_cast<float>(i / 6)}));
    }
};

// Goes right up to the bounds first, with 999 armor and 200 poison, and expects nothing. One more
// of each must then be enough.
TEST_F(Achievements, DeedsInAFightCountFromTheirNumberOn) {
    TowerBase& wall = Plain();
    Fight();
    EnemyBase& enemy = DummyNear(wall, {-3, 0});
    wall.AddArmor(999);
    Services().PoisonRuntime()->TryApplyPoison(&enemy, nullptr, nullptr, 200);
    Step();
    EXPECT_THAT(AchievementSaveManager::GetCompletedAchievements(), testing::IsEmpty());
    wall.AddArmor(1);
    Services().PoisonRuntime()->TryApplyPoison(&enemy, nullptr, nullptr, 1);

    std::vector<EnemyBase*> crowd;
    Crowd(30, crowd);
    bool applied = false;
    // Each enemy is frozen by a call of its own, yet the thirty must be told as one batch to earn
    // FreezeMany30.
    for (EnemyBase* one : crowd)
        Services().FrozenEffects()->TryApply(one, &wall, &wall.Object(), 3, 2, false, applied);
    // 1500 lies between the two damage bounds, so the hit must earn HighDamage1000 and not
    // HighDamage3000.
    BulletInfo blast{
        .standPoint = UnitStandPoint::Gun, .damage = 1500, .sourceObj = &wall.Object(), .PenetrationNum = -1};
    BulletRuntimeSpawnUtility::SpawnAreaBullet(
        {.objectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_Explosion").Get(),
         .info = &blast,
         .sourceObject = &wall.Object(),
         .position = {5.7f, 0.6f, 0},
         .scale = 3,
         .isExplosion = true});
    Run(1.5);
    // The match is exact, so an achievement earned by mistake fails the test as well. The one
    // blast has to count both as an explosion and as a bullet.
    EXPECT_THAT(AchievementSaveManager::GetCompletedAchievements(),
                UnorderedElementsAre("HighArmor999", "HighPoison200", "FreezeMany30", "ExplosionKills15",
                                     "OneShotTenKills", "HighDamage1000"));
    EXPECT_EQ(AchievementSaveManager::GetTotalKillCount(), 30);
}

TEST_F(Achievements, WhatAFightCountsIsSavedWhenItIsOver) {
    Fight();
    int writes = 0;
    // Other files may be written meanwhile; only writes to the achievements' path are counted.
    const Subscription counting = SaveFileStore::Written.Subscribe(
        [&](const FilePath& path) { writes += path == AchievementSaveManager::GetSavePath(); });
    HitEnemy(PutEnemy(*this, "Common", {5, 0}), 100000);
    // Longer than the autosave interval of 30, so a save is due and only combat holds it back. The
    // kill is already in the total while nothing has been written.
    Run(40);
    EXPECT_EQ(AchievementSaveManager::GetTotalKillCount(), 1);
    EXPECT_EQ(writes, 0);
    WinFight(*this);
    Run(1);
    // The overdue save comes once the fight is over. The timer then starts from 0, so the rest of
    // this second brings no other.
    EXPECT_EQ(writes, 1);
}

TEST_F(Achievements, AVictoryIsJudgedByTheWholeRun) {
    Tower({"T_TestGun"});
    // Told before the first fight, so the flag has to last through every round to deny
    // NoRerollVictory at the end.
    AchievementEvents::TriggerShopRefreshed();
    const LevelManager& level = Find<LevelManager>();
    for (bool isLast = false; !isLast;) {
        // Read before the fight, while the round is still the one about to be played. After the
        // last fight there is no next shop to wait for.
        isLast = level.Round() + 1 == level.MaxRound();
        StartFight(*this);
        WinFight(*this);
        if (!isLast) PlayToNextShop(*this);
    }
    ASSERT_TRUE(RunUntil([] { return Has(FirstVictory); }, 20));
    for (const AchievementKey key : {NoDamageVictory, SingleWeaponLastWave, CommonOnlyVictory})
        EXPECT_TRUE(Has(key)) << EnumName(key);
    // One gun leaves tiles empty and no items were lost by the dozen, so these must stay locked
    // although the run was won.
    for (const AchievementKey key : {NoRerollVictory, NoEmptySpace, BrokenItemsClear, SwordVictory})
        EXPECT_FALSE(Has(key)) << EnumName(key);
}

TEST_F(Achievements, WhatIsSpentInShopsAddsUpOverRuns) {
    // Goes straight to the file, past the running entry. The 4 spent next make 997, and the entry
    // made after Start must begin there, leaving exactly 3 to spend.
    AchievementSaveManager::AddGoldSpent(993);
    Find<CoinManager>().ConsumeCoin(4);
    EXPECT_EQ(AchievementSaveManager::GetTotalGoldSpent(), 997);
    Start();
    WaitForState(*this, LevelState::Shop);
    EXPECT_EQ(Find<AchievementManager>().TryGetProgress(Spend1000Gold)->Current, 997);
    Find<CoinManager>().ConsumeCoin(3);
    EXPECT_TRUE(Has(Spend1000Gold));
}

TEST_F(Achievements, CoinsThatStillFlyCountWhenTheyAreSpent) {
    WaitForShop(*this);
    auto& coins = Find<CoinManager>();
    const ShopRefreshBtn& reroll = *ShopController::Instance()->RefreshBtn();
    coins.SetCoin(0);
    // Taken after the balance was set to 0, so that whatever this fall added to the total is left
    // out of the difference.
    const std::int32_t spentBefore = AchievementSaveManager::GetTotalGoldSpent();
    // With an empty purse, these coins are all that can pay for the refresh. It must work while
    // they fly and leave 2, and the total must grow by the price alone.
    coins.GetSaleCoinWithAnimation({}, reroll.Cost() + 2);
    Click(reroll);
    EXPECT_EQ(coins.Coin(), 2);
    EXPECT_EQ(AchievementSaveManager::GetTotalGoldSpent() - spentBefore, reroll.Cost());
}

TEST_F(Achievements, TheWindowListsThemAndGivesTheGameBack) {
    for (const AchievementKey key : {FirstPassNight, FirstVictory, HighPoison200})
        Find<AchievementManager>().DebugCompleteAchievement(key);
    // Moves the entry only, not the file's kill total, which is enough for the window to show 1800
    // of 5000.
    Find<AchievementManager>().AddProgress(Kill5000Enemies, 1800);
    AchievementPanel::FindOrCreate()->Open();
    Run(0.5);
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    Click(Find("Achievement_Kill5000Enemies"));
    EXPECT_EQ(TextOf("Detail/Progress/Text"), "1800/5000");
    EXPECT_EQ(TextOf("Content/Count"), "Earned 3/29");
    // One that is only pointed at doesn't look chosen.
    MoveTo(Find("Achievement_FirstVictory"));
    // The frame's opacity tells a chosen tile from one that is pointed at: the second must have
    // less than half of the first.
    const auto frameOf = [&](const char* tile) {
        return Find(tile).Get<AchievementEntryView>().highlight->Get<Image>().Color().a;
    };
    EXPECT_LT(frameOf("Achievement_FirstVictory"), frameOf("Achievement_Kill5000Enemies") / 2);
    SavePicture("achievements");
    Click(Find("OnlyLocked"));
    // The filter takes earned tiles out of the scene, so the search finds nothing.
    EXPECT_EQ(TryFind("Achievement_FirstVictory"), nullptr);
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_FALSE(Find<AchievementPanel>().IsOpen());
    // The lock checked after opening must be gone again, or the game would stay deaf to the
    // player.
    EXPECT_FALSE(GameplayInputGate::IsLocked());
}

// The empty SetUp keeps the inherited one from running, because the test below chooses its own
// start in the camp.
class Wardrobe : public Achievements {
    void SetUp() override {}
};

TEST_F(Wardrobe, ASkinThatIsBoughtIsWornInTheNextRun) {
    StartInCamp(*this);
    PressKey(key::kF1);
    EXPECT_TRUE(AchievementPanel::CloseAllOpenPanels());
    Run(0.5);
    SkinSelectionPanel& wardrobe = Find<SkinSelectionPanel>();
    wardrobe.Open();
    Run(0.5);
    Click(Find("DragonTab"));
    Click(Find("Previous"));
    Run(0.5);
    EXPECT_EQ(TextOf("Action/Text"), "Not earned");
    SavePicture("skins_locked");
    // One step back led to a skin that isn't earned. Three steps on from there end two past the
    // first one shown, at a skin that is for sale but too dear.
    for (int i = 0; i < 3; ++i) Click(Find("Next"));
    EXPECT_EQ(TextOf("Action/Text"), "Too few crystals");
    Find<CurrencyManager>().GetCurrency(500);
    Click(Find("Action"));
    Run(0.7);
    SavePicture("skins_bought");
    wardrobe.Close();
    // Buying must also select the skin and save the choice, since the next run reads it from
    // there.
    EXPECT_EQ(SkinSelectionSaveService::GetSelectedSkinId(SkinSelectionOwner::Dragon), "Dragon_Smith");

    StartOnOpenBoard(*this);
    const auto& look = DragonUnit().Get<SkinSelectionOwnerApplier>();
    EXPECT_EQ(look.AppliedSkinId(), "Dragon_Smith");
    // The id alone could be right while the old picture is still drawn, so the renderer's sprite
    // is compared too.
    EXPECT_EQ(look.targetRenderer->Sprite(), Load<Sprite>("Sprites/Skins/Dragon_Smith").Get());
}

}  // namespace
}  // namespace game
