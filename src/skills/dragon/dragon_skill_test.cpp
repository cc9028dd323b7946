#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/ui/text/label.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "run/waves/endless_level_manager.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/skill_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

constexpr const char* kGun = "T_Revolver";

class DragonSkills : public PlayFixture {
protected:
    void StartWith(std::string_view skillId) {
        StartOnOpenBoard(*this);
        Dragon().SetDebugSkill(skillId);
        ASSERT_EQ(Dragon().CurrentSkill()->id, skillId);
    }
    void Use() {
        PressKey('q');
        Run(1.5);
    }
    DragonSkillRuntime& Dragon() { return Find<DragonSkillRuntime>(); }
    static std::vector<StorageBoxItem*> Stored() { return StorageBoxController::Instance()->Items(); }
    static CoinManager& Wallet() { return *CoinManager::Instance(); }
};

TEST_F(DragonSkills, TheWheelMultipliesTheWageOfOneShop) {
    StartWith("DS_GambleWheel");
    Dragon().CurrentSkill()->gambleJackpotChance = 1;
    StartQuietFight(*this);
    Use();
    const std::int32_t first = DragonSkillRuntime::ConsumeNextShopCoinMultiplier();
    Dragon().CurrentSkill()->gambleJackpotChance = DragonSkillDataSO().gambleJackpotChance;
    EXPECT_EQ(first, 3);
    EXPECT_EQ(DragonSkillRuntime::ConsumeNextShopCoinMultiplier(), 1);
}

TEST_F(DragonSkills, TheForgeMeltsTheChosenTokenAndLetsTheRunGoOn) {
    StartWith("DS_Dragonforge");
    GrantSkill(*this, "S_BloodToken");
    const std::int32_t owned = SkillManager::Instance()->GetSkillCount();
    Use();
    Run(1.5);
    Click(*OfferedCards(*this).at(0));
    Run(0.5);
    SavePicture("dragon_forge");
    // Nobody must think that the token is a gift.
    const Label& button = *Find("Content/Confirm").TryGetBelow<Label>();
    EXPECT_NE(Find<SkillSelectionSystem>().selectionTitle->Text().find("melt"), std::string::npos);
    EXPECT_NE(button.Text().find("Melt"), std::string::npos);
    TakeCard(*this);
    EXPECT_EQ(SkillManager::Instance()->GetSkillCount(), owned - 1);
    StartFight(*this);
    SkipToLoot(*this);
    OpenChest(*this);
    Click(*OfferedCards(*this).at(0));
    Run(0.5);
    EXPECT_EQ(button.Text(), "Take it");
}

// Q lies beside W, and the first shop's only token may be the weapon's own.
TEST_F(DragonSkills, TheForgeCanBeLeftWithoutACost) {
    StartWith("DS_Dragonforge");
    GrantSkill(*this, "S_BloodToken");
    const std::int32_t owned = SkillManager::Instance()->GetSkillCount();
    const std::int32_t coins = CoinManager::Instance()->Coin();
    for (int slip = 0; slip < 3; ++slip) {
        Use();
        Run(1.5);
        SavePicture("dragon_forge_left");
        Click(Find("Content/Skip"));
        Run(1);
        ASSERT_TRUE(OfferedCards(*this).empty()) << slip;
    }
    EXPECT_EQ(SkillManager::Instance()->GetSkillCount(), owned);
    EXPECT_EQ(CoinManager::Instance()->Coin(), coins);
    Use();
    Run(1.5);
    TakeCard(*this);
    EXPECT_EQ(SkillManager::Instance()->GetSkillCount(), owned - 1);
}

TEST_F(DragonSkills, TheForgesHiddenChoiceComesBackBeforeAFight) {
    StartWith("DS_Dragonforge");
    GrantSkill(*this, "S_BloodToken");
    Use();
    Click(Find("HideButton/OpenEye"));
    Run(1);
    EXPECT_TRUE(OfferedCards(*this).empty());
    Click(Find("FightSign/Fight"));
    Run(1);
    EXPECT_EQ(LevelManager::CurrentState(), LevelState::Shop);
    ASSERT_FALSE(OfferedCards(*this).empty());
    TakeCard(*this);
    StartFight(*this);
}

// The flags have announced it.
TEST_F(DragonSkills, ARoundsTraitComesAlthoughTheForgeHasMeltedItsToken) {
    constexpr const char* kTrait = "GE_ET_Shield";
    const auto hasItsToken = [] {
        return GameBlackBoard::Instance()->IsEnemyTagAvailableByCurrentTokenRules(kTrait);
    };
    StartWith("DS_Dragonforge");
    ASSERT_TRUE(hasItsToken());
    auto& rounds = Find<EndlessLevelManager>();
    for (std::int32_t seed = 1; rounds.GetWaveTagData(2, seed).at(0).TagID != kTrait; ++seed)
        rounds.InvalidateRoundRuntimeCache(true);
    LevelManager::Instance()->SkipRound(2);
    Use();
    TakeCard(*this);
    ASSERT_FALSE(hasItsToken());
    StartFight(*this);
    const auto isTraited = [](const EnemyBase* enemy) { return EnemyTraitQueries::HasTrait(enemy, kTrait); };
    EXPECT_TRUE(RunUntil([&] { return std::ranges::any_of(EnemiesOnField(), isTraited); }, 40));
}

TEST_F(DragonSkills, TheForgeWaitsUntilTheHandIsEmpty) {
    StartWith("DS_Dragonforge");
    GrantSkill(*this, "S_BloodToken");
    PutTower(*this, kGun, {1, 1});
    BeginDrag(AimAtCell({1, 1}));
    Use();
    EXPECT_TRUE(OfferedCards(*this).empty());
    DragTo(AimAtCell({2, 1}));
    Drop();
    Run(1.5);
    EXPECT_FALSE(OfferedCards(*this).empty());
}

TEST_F(DragonSkills, TheHandCopiesAnItemFromTheThirdRoundOn) {
    StartWith("DS_HandOfCreation");
    PutTower(*this, kGun, {1, 1});
    Use();
    EXPECT_TRUE(Stored().empty());
    LevelManager::Instance()->SetRound(2);
    Use();
    ASSERT_EQ(Stored().size(), 1u);
    EXPECT_EQ(Stored()[0]->ID(), kGun);
}

TEST_F(DragonSkills, InTheShopAFingersFirstTapReadsAndItsSecondCasts) {
    StartWith("DS_HandOfCreation");
    PutTower(*this, kGun, {1, 1});
    LevelManager::Instance()->SetRound(2);
    for (const std::size_t copies : {0u, 1u, 1u, 2u}) {
        Tap(*Find<SkillInventorySystem>().DragonSkillItem());
        Run(1.5);
        EXPECT_EQ(Stored().size(), copies);
    }
}

TEST_F(DragonSkills, ADestroyedWeaponComesBackOnceAndIsPaidOnce) {
    StartWith("DS_Chronoreverse");
    TowerBase& gun = PutTower(*this, kGun, {1, 1});
    StartQuietFight(*this);
    Hurt(gun, 1'000'000);
    Run(1);
    WinFight(*this);
    PlayToNextShop(*this);
    Run(3);
    Wallet().SetCoin(10);
    const std::size_t before = Stored().size();
    Use();
    Use();
    ASSERT_EQ(Stored().size(), before + 1);
    EXPECT_EQ(Stored().back()->ID(), kGun);
    EXPECT_EQ(Wallet().Coin(), 7);
}

TEST_F(DragonSkills, WhatThePortalHasCaughtIsNotBroughtBack) {
    StartWith("DS_Chronoreverse");
    TowerBase& wall = PutTower(*this, "T_SapphireWall", {3, 1});
    TowerBase& gun = PutTower(*this, kGun, {1, 1});
    StartQuietFight(*this);
    Hurt(wall, 1'000'000);
    GrantSkill(*this, "S_WarpPortal");
    Hurt(gun, 1'000'000);
    Run(1);
    ASSERT_EQ(Stored().size(), 1u);
    Wallet().SetCoin(10);
    Use();
    ASSERT_EQ(Stored().size(), 2u);
    EXPECT_EQ(Stored().back()->ID(), "T_SapphireWall");
}

TEST_F(DragonSkills, WhenTheDragonHasFallenNoWallRises) {
    StartWith("DS_Stonewall");
    StartQuietFight(*this);
    Hurt(DragonUnit().Get<TowerBase>(), 1'000'000);
    Step(2);
    Use();
    EXPECT_TRUE(World().FindAll<ObstacleBase>().empty());
}

}  // namespace
}  // namespace game
