#include "combat/statuses/poison_runtime_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/towers/guard_phantom_registry.h"
#include "player/weapon_base.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/catalogue/skill_dice.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/night_market_piggy_bank.h"
#include "skills/night_market_piggy_growth.h"
#include "skills/services/next_attack_explosion_service.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

namespace game {
namespace {

using skill_kit::BondEffects;
using skill_kit::Bonds;

class SkillBonds : public PlayFixture {
protected:
    void Link(std::string_view bondId) {
        for (const std::string& id : SkillBondDataCatalog::GetSkillBondData(bondId)->SkillIDs)
            GrantSkill(*this, id);
    }
    void SetUp() override {
        PlayFixture::SetUp();
        StartOnOpenBoard(*this);
    }
    // Far from the dragon, and without the weapon that would spoil what is measured.
    void Fight() {
        StartEmptyFight(*this);
        Find<PlayerController>().TeleportTo({-7, 3});
        Find<WeaponBase>().Object().SetActive(false);
        Step(2);
    }
};

TEST_F(SkillBonds, EachFreeBondIsActiveExactlyWhileBothItsSkillsAreOwned) {
    Fight();
    for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas()) {
        SCOPED_TRACE(bond->ID);
        EXPECT_EQ(bond->GetDescription().find("<SkillBond"), std::string::npos);
        Link(bond->ID);
        EXPECT_EQ(Bonds::IsActive(bond->ID), bond->UnlockCost == 0);
        PressKey(key::kSpace);
        Step(3);
        for (const std::string& id : bond->SkillIDs) {
            SkillUIManager::Instance()->RemoveSkill(&SkillRecord(id));
            EXPECT_FALSE(Bonds::IsActive(bond->ID));
        }
    }
}

TEST_F(SkillBonds, ThornsCircleThePrincessAfterADashAndHurtWhatTheyMeet) {
    Fight();
    Link("B_ThornRush");
    PressKey(key::kSpace);
    Run(0.5);
    const Vector3 place = Find<PlayerController>().VisualCenterPosition();
    const EnemyBase& enemy = PutEnemy(*this, "Armor", place.XY() + Vector2{1.3f, 0});
    Run(0.5);
    SavePicture("bond_thorns");
    EXPECT_LT(enemy.Hp(), enemy.MaxHp());
}

TEST_F(SkillBonds, TheFanLeavesACloudThatPoisonsEachSecond) {
    Fight();
    Link("B_ToxicAir");
    EnemyBase& enemy = PutEnemy(*this, "Armor", {-7.6f, 3});
    PressKey(key::kSpace);
    Run(0.9);
    EXPECT_EQ(enemy.PoisonRuntime()->GetPoisonStack(&enemy), 0);
    Run(1.3);
    SavePicture("bond_cloud");
    EXPECT_GE(enemy.PoisonRuntime()->GetPoisonStack(&enemy), 3);
}

TEST_F(SkillBonds, ASkillThatWasKeptIsRolledAgain) {
    Link("B_FateChoice");
    StartFight(*this);
    const Skill& dice = *SkillManager::Instance()->FindSkillById("S_Dice");
    const SkillDataSO* rolled = dice.DisplayData();
    SkipToLoot(*this);
    SavePicture("bond_fate");
    Click(Find("Content/Keep"));
    PlayToNextShop(*this);
    StartFight(*this);
    EXPECT_EQ(dice.DisplayData(), rolled);
}

TEST_F(SkillBonds, ASkillThatWasKeptIsRolledAgainInAContinuedRun) {
    Link("B_FateChoice");
    const auto rolled = [] { return SkillManager::Instance()->FindSkillById("S_Dice")->DisplayData()->ID; };
    StartFight(*this);
    const std::string kept = rolled();
    SkipToLoot(*this);
    Click(Find("Content/Keep"));
    PlayToNextShop(*this);
    SaveAndContinueInShop(*this);
    LevelManager::Instance()->SwitchState(LevelState::Combat);
    EXPECT_EQ(rolled(), kept);
}

TEST_F(SkillBonds, AGunThatHadNothingToShootAtKeepsItsFireworksInAContinuedRun) {
    PutUnit(*this, "T_Pistol", {1, 1});
    Link("B_TwinFireworks");
    const auto isArmed = [](Vector2Int cell) {
        const TowerBase& gun = UnitOnCell(cell)->Get<TowerBase>();
        float radius = 0, percent = 0;
        return gun.NextAttackExplosions()->TryGet(&gun, radius, percent);
    };
    Fight();
    EXPECT_FALSE(isArmed({1, 1}));
    PressKey(key::kSpace);
    WinFight(*this);
    PlayToNextShop(*this);
    PutUnit(*this, "T_Pistol", {1, 3});
    const auto expectOnlyTheOldGunArmed = [&] {
        EXPECT_TRUE(isArmed({1, 1}));
        EXPECT_FALSE(isArmed({1, 3}));
    };
    expectOnlyTheOldGunArmed();
    SaveAndContinueInShop(*this);
    expectOnlyTheOldGunArmed();
    LevelManager::Instance()->SwitchState(LevelState::Combat);
    Step(2);
    expectOnlyTheOldGunArmed();
}

TEST_F(SkillBonds, TheNightMarketLeavesAPiggyBankThatGrowsWithEachRound) {
    Link("B_NightMarket");
    StartFight(*this);
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnWaveEndInNight);
    const GeneBase& piggy = Find<NightMarketPiggyGrowth>().Get<GeneBase>();
    EXPECT_EQ(piggy.Reward(), 0);
    EXPECT_EQ(DescribeBoardFaults(), "");
    WinFight(*this);
    PlayToNextShop(*this);
    EXPECT_EQ(piggy.Reward(), 2);
}

TEST_F(SkillBonds, WhatANightLeavesIsStillThereWhenTheRunGoesOnInTheLoot) {
    Link("B_NightMarket");
    const std::int32_t coins = CoinManager::Instance()->Coin();
    SkillStage(*this, {}).WinWave(true);
    Step(2);
    Start({.scene = "MainMenu", .seed = 99});
    SaveManager::Instance()->ContinueGame();
    ASSERT_TRUE(RunUntil([] {
        return LevelManager::CurrentState() == LevelState::Loot && !SaveManager::IsRunBeingRestored();
    }));
    EXPECT_EQ(World().FindAll<NightMarketPiggyGrowth>().size(), 1u);
    EXPECT_GT(CoinManager::Instance()->Coin(), coins) << "the lantern's";
}

TEST_F(SkillBonds, APiggyBankPropGrowsEveryOtherRoundAndComesBackAsAGene) {
    SceneObject& prop = World().Create("Piggy");
    prop.Add<GridCellsGroup>();
    auto& unit = prop.Add<NightMarketPiggyBankGridUnit>();
    auto& bank = prop.Add<NightMarketPiggyBank>();
    bank.gridUnit = unit;
    ASSERT_TRUE(bank.ConfigureNew(2, 3));
    GridUnitManager::Instance()->AlignUnitToGridTile(&unit, &Board().GetTileByGridPos({1, 2})->Transform());
    GridUnitManager::Instance()->RegisterUnitToGridTile(&unit);
    for (const float reward : {0, 3, 3}) {
        StartFight(*this);
        WinFight(*this);
        PlayToNextShop(*this);
        Run(1);
        EXPECT_EQ(bank.Reward(), reward);
    }
    SaveAndContinueInShop(*this);
    ASSERT_TRUE(UnitOnCell({1, 2}));
    const GeneBase& gene = UnitOnCell({1, 2})->Get<GeneBase>();
    EXPECT_EQ(gene.Reward(), 3);
    EXPECT_EQ(gene.UnitState()->NightMarketPendingRoundCount(), 1);
}

TEST_F(SkillBonds, APhantomOlderThanTheGravityPuppetBurstsWhereItIs) {
    TowerBase& guard = PutTower(*this, "T_StdSentry", {1, 1});
    Skill& pet = GrantSkill(*this, "S_ShadowPet");
    Fight();
    Run(1);
    pet.Execute();
    std::vector<GuardShadowPhantomSnapshot> phantoms;
    guard.GuardPhantoms()->AppendSnapshots(&guard, phantoms);
    ASSERT_FALSE(phantoms.empty());
    // As when a guard's phantom is left far behind.
    guard.Transform().SetPosition({20, 0, 0});
    Link("B_GravityPuppet");
    const EnemyBase& dummy = PutDummy(*this, phantoms[0].Position);
    std::int64_t before = dummy.Health();
    ASSERT_TRUE(RunUntil([&] {
        const bool isOver = guard.GuardPhantoms()->CountAllActivePhantoms() == 0;
        if (!isOver) before = dummy.Health();
        return isOver;
    }));
    EXPECT_LT(dummy.Health(), before);
}

TEST_F(SkillBonds, LavaThatLastsTheFightGrowsWithTheScorchedArmor) {
    Fight();
    Link("B_MoltenCollapse");
    GrantSkill(*this, "S_ScorcheArmor");
    BondEffects::OnGravityGrenadeExploded({4, 2, 0}, PlayerController::MainPlayer());
    Step(2);
    const BulletRuntime& lava = *BulletWorldDriver::Current()->ActiveBullets().back();
    const float radius = lava.Collision.Radius;
    Run(6);
    EXPECT_GT(lava.Collision.Radius, 1.5f * radius);
}

TEST_F(SkillBonds, TheirLooksEndWithThem) {
    Fight();
    // The shop's counter still leaves, with all that lies on it.
    Run(0.5);
    const auto show = [&](const std::string& bond, double seconds, bool walks) {
        Find<PlayerController>().TeleportTo({-4, 2});
        const std::size_t before = World().FindAll<SpriteRenderer>().size();
        Link(bond);
        if (walks) HoldKey(key::kRight);
        PressKey(key::kSpace);
        Run(seconds);
        SavePicture("bond_" + bond);
        EXPECT_GT(World().FindAll<SpriteRenderer>().size(), before) << bond;
        if (walks) ReleaseKey(key::kRight);
        for (const std::string& id : SkillBondDataCatalog::GetSkillBondData(bond)->SkillIDs)
            SkillUIManager::Instance()->RemoveSkill(&SkillRecord(id));
        Run(1.5);
        EXPECT_LE(World().FindAll<SpriteRenderer>().size(), before) << bond;
    };
    SaveManager::ActiveProgressInputs()->SetUnlockedItems(IdList{"B_ScorchTrack"});
    show("B_InvisibleWall", 0.4, true);
    show("B_FruitGust", 0.25, false);
    show("B_ScorchTrack", 1.2, true);
    show("B_ToxicAir", 1.5, false);
}

TEST_F(SkillBonds, ADashThatOutlastsTheFightBringsTheGunsNothing) {
    Link("B_WindCourier");
    const TowerBase& gun = PutTower(*this, "T_Pistol", {1, 1});
    const float plain = gun.ReadPropertyValue(EUnitProperty::Atk);
    Fight();
    const PlayerController& princess = Find<PlayerController>();
    const Vector2 start = princess.BodyPosition();
    PressKey(key::kSpace);
    ASSERT_TRUE(RunUntil([&] { return Distance(princess.BodyPosition(), start) > 2.6f; }, 1));
    EXPECT_TRUE(princess.IsDashing());
    LevelManager::Instance()->SwitchState(LevelState::Loot);
    Run(1);
    EXPECT_EQ(gun.ReadPropertyValue(EUnitProperty::Atk), plain);
}

TEST_F(SkillBonds, ACardShowsTheBondThatItWouldComplete) {
    Fight();
    GrantSkill(*this, "S_Feather");
    GrantSkill(*this, "S_PaperAirplane");
    SkipToLoot(*this);
    Find<SkillChest>().Initialize(
        {&SkillRecord("S_Thorns"), &SkillRecord("S_PaperAirplane"), &SkillRecord("S_MagicStaff")}, {}, false);
    OpenChest(*this);
    const SkillOptionUI& card = *OfferedCards(*this).at(0);
    MoveTo(*card.skillBondIndicator);
    Run(0.5);
    SavePicture("bond_card");
    EXPECT_TRUE(card.skillBondHintPanel->IsActive());
    EXPECT_FALSE(OfferedCards(*this).at(2)->skillBondIndicator->IsActive());
}

}  // namespace
}  // namespace game
