/*
 * Plays the upgrades and the camp's dishes through real scenes and checks what they do to health,
 * damage, coins, range and saves. A test usually starts a scene, writes the owned ids into the
 * save through Own, and then hurts units or lets time run before it looks at the result. Expected
 * numbers come from the catalog's records, so a change of balance there can break a test while the
 * code is unchanged. The last tests leave the upgrades aside and follow a dish from the cook's
 * offer into a run and through a saved game.
 */
#include "camp/camp_food_run_effect_controller.h"
#include "camp/food/camp_food_pickup.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/meta_progress_data.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_spawner.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_base.h"
#include "player/weapon_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"

namespace game {
namespace {

class Upgrades : public PlayFixture {
protected:
    static MetaProgressRuntime& Meta() { return *MetaProgressRuntime::Instance(); }
    static TowerBase& Dragon() { return DragonUnit().Get<TowerBase>(); }

    // Replaces the plain list of owned ids but leaves the list with levels alone. The reload is
    // needed because the runtime answers from its own copy.
    static void Own(const IdList& ids) {
        SaveManager::ActiveProgressInputs()->SetUnlockedMetaProgress(ids);
        Meta().ReloadUnlockedIds();
    }
};

TEST_F(Upgrades, LevelsAreClampedAndWhatIsSwitchedOffDoesNothing) {
    StartAtFirstShop(*this);
    const std::int32_t most =
        GameBlackBoard::Instance()->GetMetaProgressData("ExtraAllowance")->GetMaxLevel();
    // One entry for each case of clamping: a level above the record's maximum, a weapon skill that
    // has its own maximum, and a level of 0 that must not count as owned.
    SaveManager::ActiveProgressInputs()->SetMetaProgressLevels(
        {{"ExtraAllowance", 99}, {"WS_Copier", 7}, {"ThickSkin", 0}});
    // The reload inside Own is also what brings in the levels set above, so it has to come after
    // them.
    Own({"ClearanceSale"});
    EXPECT_EQ(Meta().GetLevel("ExtraAllowance"), most);
    EXPECT_FALSE(Meta().IsUnlocked("ThickSkin"));
    // Holds as long as the upgrade's parameter at its highest level equals that level.
    EXPECT_EQ(Meta().ResolveWaveCoins(10), 10 + most);
    // At level 1 the limit is raised to 5. The next line checks that a higher base isn't lowered
    // to it.
    EXPECT_EQ(Meta().ResolveShopDiscountLimit(2), 5);
    EXPECT_EQ(Meta().ResolveShopDiscountLimit(7), 7);
    WeaponManager::Instance()->RefreshWeaponSkillLevel();
    EXPECT_EQ(WeaponManager::Instance()->ActiveWeaponSkillId(), "WS_Copier");

    // Both stay owned with their levels, so what follows tests the switch and not the loss of the
    // upgrade.
    SaveManager::ActiveProgressInputs()->SetDisabledMetaProgress({"ExtraAllowance", "WS_Copier"});
    Meta().ReloadUnlockedIds();
    EXPECT_EQ(Meta().ResolveWaveCoins(10), 10);
    EXPECT_EQ(Meta().GetUnlockedLevel("WS_Copier"), 0);
}

// "A 10% chance" may be 18% at the next level, and that wants "an".
TEST_F(Upgrades, TheirTextsReadWellAtEachLevel) {
    StartAtFirstShop(*this);
    for (const Ref<MetaProgressDataSO>& upgrade : GameBlackBoard::Instance()->GetAllMetaProgress()) {
        const std::string words =
            LocalizationKit::GetLocalizedTextOrFallback("MetaProgress", upgrade->ID + "_Desc", "");
        for (std::int32_t level = 1; level <= upgrade->GetMaxLevel(); ++level) {
            const std::string text = PlainText(upgrade->GetDescriptionForLevel(level, words));
            // The search finds beginnings of numbers too, so " a 8" also catches 80 and 85.
            for (const char* slip : {" a 8", " a 11", " a 18"})
                EXPECT_EQ(text.find(slip), std::string::npos) << text;
        }
    }
}

TEST_F(Upgrades, TheDragonBlowsEnemiesAwayAtHalfHealthAndSurvivesOneLethalHit) {
    StartOnOpenBoard(*this);
    Own({"WingCyclone", "EternalFire"});
    StartQuietFight(*this);
    EnemyBase& enemy = PutEnemy(*this, "Strong", {3, 0});
    Step();
    // Half the maximum brings the dragon to the point that sets off the cyclone, without killing
    // it.
    Hurt(Dragon(), Dragon().MaxHp() / 2);
    Run(0.15);
    SavePicture("meta_wing_cyclone");
    Run(0.3);
    EXPECT_LE(enemy.Health(), enemy.MaximumHealth() / 2);
    // The enemy was put at 3, so passing 7 shows that it was pushed and not only hurt.
    EXPECT_GT(enemy.Transform().Position().x, 7);

    Hurt(Dragon(), 10'000);
    // The lethal hit leaves 1 plus a quarter of the maximum, rounded down: 26 if the maximum were
    // 100.
    EXPECT_EQ(Dragon().Hp(), 1 + Dragon().MaxHp() / 4);
    Hurt(Dragon(), 10'000);
    EXPECT_FALSE(Dragon().IsDead());
    // The second hit fell within the protection. This wait outlasts it, and since the rescue works
    // once in a run, the third hit ends the run.
    Run(5.5);
    Hurt(Dragon(), 10'000);
    WaitForState(*this, LevelState::Settlement);
}

TEST_F(Upgrades, BesideTheDragonThePrincessHealsItAndHitsHarder) {
    StartOnOpenBoard(*this);
    Own({"HealingHand", "SidebySide"});
    StartQuietFight(*this, "Gun");
    const std::int32_t plain = PrincessWeapon().damage;
    Hurt(Dragon(), 10);
    Run(2.5);
    // Of the 10 points lost, 2 have come back within the two and a half seconds.
    EXPECT_EQ(Dragon().Hp(), Dragon().MaxHp() - 8);
    // Multiplied before it is divided, so rounding happens once: 5 gives 7, where halving first
    // would give 6.
    EXPECT_EQ(PrincessWeapon().CurrentDamage(), plain * 3 / 2);
    // Far enough away to end the bonus. The short run after it gives the update time to notice.
    PlayerController::MainPlayer()->TeleportTo({-5, 0});
    Run(0.2);
    EXPECT_EQ(PrincessWeapon().CurrentDamage(), plain);
}

TEST_F(Upgrades, ACraftedUnitIsShieldedOnceAndABrokenStoneBursts) {
    StartOnOpenBoard(*this);
    Own({"CriticalShield", "MasterworkCraft", "ShrapnelImpact"});
    TowerBase& wall = PutTower(*this, "T_SapphireWall", {0, 0});
    // Read before the gifts are given, because they change the wall's reward.
    const float reward = wall.Reward();
    Meta().ApplyCombinationResult(wall.gridUnit.Get());
    EXPECT_EQ(wall.Reward(), reward + 1);
    ObstacleBase& stone = PutObstacle(*this, "O_Stone", {9, 6});
    StartQuietFight(*this);
    // With a maximum of 100 this goes from 100 to 50, still above the threshold of about 30. The
    // next hit goes from 50 to 25, which crosses it without breaking the wall.
    Hurt(wall, wall.MaxHp() / 2);
    EXPECT_FALSE(wall.UnitState()->MetaCriticalShieldUsed());
    Hurt(wall, wall.MaxHp() / 4);
    EXPECT_TRUE(wall.UnitState()->MetaCriticalShieldUsed());

    // The dummy stands two units beside the stone, within reach of its splinters.
    const EnemyBase& enemy = PutDummy(*this, stone.Transform().Position().XY() + Vector2{2, 0});
    stone.Dead();
    EXPECT_EQ(enemy.MaximumHealth() - enemy.Health(), 50);
}

TEST_F(Upgrades, ARunWithAllOfThemPlaysARound) {
    StartAtFirstShop(*this);
    IdList all;
    for (const auto& record : GameBlackBoard::Instance()->GetAllMetaProgress()) all.push_back(record->ID);
    // A new upgrade record makes this fail until the number is raised.
    ASSERT_EQ(all.size(), 24u);
    Own(all);
    // The run had already started without upgrades, so it is announced again. That clears the flag
    // of the gift and puts one item into the box.
    Meta().OnNewRunStarted();
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
    StartFight(*this);
    Run(12);
    WinFight(*this);
    PlayToNextShop(*this);
    // The fight lies between two shops, so this flag was set by entering the second one.
    EXPECT_TRUE(Meta().firstShopRefreshFreeAvailable);
}

TEST_F(Upgrades, AnEatenDishWorksForThreeCombats) {
    StartOnOpenBoard(*this);
    auto& food = Find<CampFoodRunEffectController>();
    EXPECT_FALSE(food.IsActive());
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {3, 5});
    const float plain = pistol.ReadPropertyValue(EUnitProperty::AttackRange);
    std::string message;
    ASSERT_TRUE(food.DebugSetActiveFood(CampFoodType::HeartySkewer, message));
    Run(0.5);
    SavePicture("meta_dish");
    for (int round = 0; round < 3; ++round) {
        EXPECT_FLOAT_EQ(pistol.ReadPropertyValue(EUnitProperty::AttackRange), plain * 1.3f);
        // The count goes down with each finished combat: 3, 2 and 1 at the top of the loop, and
        // after the third the dish is gone.
        EXPECT_EQ(SaveManager::ActiveRunCheckpoint()->CampFood()->RemainingRounds, 3 - round);
        StartFight(*this);
        WinFight(*this);
        PlayToNextShop(*this);
    }
    EXPECT_FALSE(food.IsActive());
    // Compared exactly, unlike the raised range above, because the plain value must return without
    // a trace of the factor.
    EXPECT_EQ(pistol.ReadPropertyValue(EUnitProperty::AttackRange), plain);
}

TEST_F(Upgrades, TheDishOfTheCampAndACoatingAreStillThereAfterContinuing) {
    StartAtTitle(*this);
    SaveManager& saves = *SaveManager::Instance();
    ASSERT_TRUE(saves.TryPrepareNewGame());
    CampFoodRunState::EnsureCampOfferSession();
    // An offer is reserved, then picked up, and only then is the run prepared, so the dish is
    // there when the scene loads.
    ASSERT_TRUE(CampFoodRunState::TryReserveOffer(CampFoodType::HeartySkewer));
    ASSERT_TRUE(CampFoodRunState::TryPickUp(CampFoodType::HeartySkewer));
    saves.PrepareRun();
    World().LoadScene("Gameplay");
    WaitForState(*this, LevelState::Shop);
    Run(1);
    // Clears the board so that no spawned obstacle stands where the pistol goes.
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    TowerBase& pistol = PutTower(*this, "T_Pistol", {7, 4});
    ASSERT_TRUE(pistol.Coatings()->ApplyCoating(pistol.gridUnit.Get(), "P_DiamondCoating", false).Success);
    // Leaves the pistol below its maximum, so a load that simply filled its health would be
    // noticed.
    Hurt(pistol, 4);
    const std::int32_t health = pistol.Hp(), most = pistol.MaxHp();
    ASSERT_TRUE(saves.SaveLevel() && saves.SaveAutoSave());

    Start({.scene = "MainMenu"});
    SaveManager::Instance()->ContinueGame();
    ASSERT_TRUE(RunUntil([] { return !SaveManager::Instance()->IsReloadingScene(); }));
    Run(1);
    const TowerBase& restored = Ref(UnitOnCell({7, 4}))->Get<TowerBase>();
    EXPECT_EQ(Find<CampFoodRunEffectController>().Dish().RemainingRounds, 3);
    // Measured against the record and not a value read earlier, so a bonus applied twice on
    // loading would show.
    EXPECT_FLOAT_EQ(restored.ReadPropertyValue(EUnitProperty::AttackRange),
                    restored.Data()->AttackRange * 1.3f);
    EXPECT_EQ(restored.Hp(), health);
    EXPECT_EQ(restored.MaxHp(), most);
}

TEST_F(Upgrades, TheCookOffersOneDishForEachStay) {
    StartAtFirstShop(*this);
    CampFoodRunState::EnsureCampOfferSession();
    CampFoodType dish{}, second{};
    ASSERT_TRUE(CampFoodRunState::TryReserveRandomOffer(dish));
    // The first offer still holds for this stay, so a second one is refused.
    EXPECT_FALSE(CampFoodRunState::TryReserveRandomOffer(second));
    const CampFoodPickup* thrown = CampFoodPickup::Spawn(dish, {0, 2, 0}, {-3, 2, 0});
    Run(1);
    EXPECT_TRUE(thrown->pickupCollider->IsEnabled());
    EXPECT_TRUE(CampFoodRunState::TryPickUp(dish));
    EXPECT_FALSE(CampFoodRunState::TryPickUp(dish));
    EXPECT_EQ(CampFoodRunState::BeginGameplayRun().Food, dish);
    // The call before this one has already handed the dish over, so a second run finds no rounds
    // left.
    EXPECT_EQ(CampFoodRunState::BeginGameplayRun().RemainingRounds, 0);
}

}  // namespace
}  // namespace game
