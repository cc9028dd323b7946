// Each upgrade is measured twice in a real run, without it and with it.

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/meta_progress_data.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "mechanics/links/connector_runtime_service.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_base.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "save/save_manager.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// By upgrade; each must be higher with it.
using Measures = std::map<std::string, double>;

// Far more than a chance of one in six needs.
constexpr int kTries = 60;

// Measures upgrades in two ways. Compare swaps the owned upgrades inside a run that is already
// going, while PlayFirstNight plays from the profile to the opened land and gathers one number for
// each upgrade on the way.
class UpgradeEffects : public MechanismFixture {
protected:
    // The measure runs twice in the same run, so it has to restore whatever its second pass
    // depends on.
    struct Trial {
        const char* id;
        std::function<double()> measure;
    };

    // The empty override keeps the fixture's own SetUp from running, since each test picks its own
    // start.
    void SetUp() override {}

    // Reads the records through the blackboard without a null check, so each id must have a record
    // there.
    static std::vector<MetaProgressLevelSaveEntry> HighestLevelsOf(const IdList& ids) {
        std::vector<MetaProgressLevelSaveEntry> levels;
        for (const std::string& id : ids)
            levels.push_back({id, GameBlackBoard::Instance()->GetMetaProgressData(id)->GetMaxLevel()});
        return levels;
    }
    // Replaces the levels first and reloads afterwards, so that the reload already finds the new
    // ones. An empty list takes all upgrades away.
    static void OwnOnly(const IdList& ids) {
        SaveManager::ActiveProgressInputs()->SetMetaProgressLevels(HighestLevelsOf(ids));
        MetaProgressRuntime::Instance()->ReloadUnlockedIds();
    }
    // The bare measurement comes first, and the upgrade of the last trial is still owned when this
    // returns. A yes-or-no measure becomes 0 or 1, so it passes only with no before and yes after.
    void Compare(std::initializer_list<Trial> trials) {
        for (const Trial& trial : trials) {
            OwnOnly({});
            const double without = trial.measure();
            OwnOnly({trial.id});
            EXPECT_GT(trial.measure(), without) << trial.id;
        }
    }

    static TowerBase& Dragon() { return DragonUnit().Get<TowerBase>(); }
    static std::int32_t Coins() { return CoinManager::Instance()->Coin(); }
    static double StoredItems() {
        return static_cast<double>(StorageBoxController::Instance()->Items().size());
    }
    // Stops at the first success. With a chance of one in six, all sixty tries fail about twice in
    // 100,000 runs, so a false result practically means that it can't happen.
    static bool Happens(FunctionRef<bool()> attempt) {
        for (int tries = 0; tries < kTries; ++tries)
            if (attempt()) return true;
        return false;
    }

    // Starts from a cleared field so that it can be called over and over within Happens. It relies
    // on the recipe loaded here and hands back whatever stands on the first cell afterwards.
    TowerBase& Combine() {
        ClearField();
        CombinationManager& recipes = *CombinationManager::Instance();
        recipes.LoadRecipes({{{"T_Pistol", "P_Spring"}, "T_Revolver"}});
        auto& main = PutUnit(*this, "T_Pistol", kHere).Get<CombinableUnit>();
        CombinableUnit* const spring = &PutUnit(*this, "P_Spring", kBeside).Get<CombinableUnit>();
        recipes.Combine(&main, {&spring, 1});
        Step(4);
        // Looked up on the cell again, as the result needn't be the pistol that was put there.
        return Ref(UnitOnCell(kHere))->Get<TowerBase>();
    }

    // From the profile to the land that is opened after a night.
    Measures PlayFirstNight() {
        // The keys are the ids of upgrades, and the test takes its shopping list from them. Where
        // less is better the number is negated or taken as a change in coins, so that higher is
        // better throughout.
        Measures seen;
        StartAtFirstShop(*this);
        WaitForShop(*this);
        seen["ExtraAllowance"] = Coins();
        seen["RoyalExpress"] = StoredItems();
        // Fewer closed chunks means more land: 17 left gives -17, which is higher than -20.
        seen["BorderPioneer"] = -static_cast<double>(Find<UnlockChunkManager>().GetAllUnopenedChunk().size());

        ShopController& shop = *ShopController::Instance();
        // Set before the reroll, because the discounted slots are counted after it.
        shop.discountProbability = 1;
        const std::int32_t beforeReroll = Coins();
        Click(*shop.RefreshBtn());
        Run(0.5);
        // What the reroll costs shows as a loss: a price of 5 gives -5 and a price of 3 gives -3,
        // the higher number.
        seen["FirstRollDiscount"] = Coins() - beforeReroll;
        seen["ClearanceSale"] = static_cast<double>(std::ranges::count_if(
            shop.Slots(), [](const Ref<ShopSlot>& slot) { return slot->HasDiscount(); }));
        EXPECT_NE(BuyOnto(*this, "T_Pistol", FreeSpot()), nullptr);
        // Read after the purchase, so 1 means that the first slot holds an item again.
        seen["AutoRestock"] = ShopSlotAt(0).ShopItem() != nullptr;

        // Goes on to the first night round, because the steps below expect loot and then land to
        // open.
        LevelManager& level = *LevelManager::Instance();
        while (!level.CurrentRoundData()->Night()) level.SetRound(level.Round() + 1);
        SkipToLoot(*this);
        OpenChest(*this);
        Run(1);
        seen["RoyalSelection"] = TryFind("Content/Reroll") != nullptr;
        TakeCard(*this);
        PlayToState(*this, LevelState::OpenChunk);
        Run(1.5);
        seen["MoonlightCall"] = Find<UnlockChunkManager>().RequiredChunksToOpen();
        seen["LineExtension"] = static_cast<double>(
            std::ranges::count_if(World().FindAll<UnlockChunkUnit>(), &UnlockChunkUnit::IsInteractable));
        const std::int32_t beforeSkip = Coins();
        // Without the button nothing is clicked and the difference stays 0, so the upgrade passes
        // only if skipping brings in coins.
        if (const SceneObject* skip = TryFind("SkipOpenChunkButton")) Click(*skip);
        Run(0.5);
        seen["LandSlimming"] = Coins() - beforeSkip;
        return seen;
    }
};

// Plays the same stretch twice from the title, the second time with every measured upgrade saved
// in the profile. A measure added to PlayFirstNight is bought and checked here without further
// changes.
TEST_F(UpgradeEffects, ThoseOfShopLootAndLandActFromTheProfile) {
    const Measures without = PlayFirstNight();
    IdList ids;
    for (const auto& [id, measure] : without) ids.push_back(id);
    // The run is left before the profile is written, so that the second one starts from what was
    // saved.
    StartAtTitle(*this);
    MainProgressData bought;
    bought.Inputs.SetMetaProgressLevels(HighestLevelsOf(ids));
    // Both the ids and their levels are set, and both fields are named in the save below.
    bought.Inputs.SetUnlockedMetaProgress(ids);
    ASSERT_TRUE(SaveManager::Instance()->SaveMainProgressFrom(
        bought, {MainProgressField::UnlockedMetaProgress, MainProgressField::MetaProgressLevels}));

    const Measures with = PlayFirstNight();
    for (const auto& [id, measure] : with) EXPECT_GT(measure, without.at(id)) << id;

    // No level may promise more land than the board has to give. A stone may lie on one of the tiles.
    const MetaProgressDataSO& pioneer = *GameBlackBoard::Instance()->GetMetaProgressData("BorderPioneer");
    const std::vector<float> promised =
        MetaProgressDataSO::ParseAttributeValues(pioneer.GetMechParamsForLevel(pioneer.GetMaxLevel()));
    // Both numbers are negated counts, so their difference is the land gained: -17 less -20 is 3
    // tiles.
    EXPECT_NEAR(with.at(pioneer.ID) - without.at(pioneer.ID), promised.at(0), 1);
}

// The token is unlocked and only the mode differs between the two checks. The second one proves
// that connectors can come at all; without it the first would also pass if the upgrade did
// nothing.
TEST_F(UpgradeEffects, ARunWithoutConnectorsIsSentNone) {
    StartOnOpenBoard(*this);
    OwnOnly({"RoyalExpress"});
    SaveManager::ActiveProgressInputs()->SetUnlockedTokens({"S_ConnectToken"});
    const auto bringsConnector = [] {
        MetaProgressRuntime::Instance()->OnNewRunStarted();
        return std::ranges::any_of(StorageBoxController::Instance()->Items(), [](const StorageBoxItem* item) {
            return ConnectorRules::IsConnectorGeneId(item->ID());
        });
    };
    // This mode goes first because nothing here empties the box between tries, and a connector
    // left from the standard mode would spoil the check.
    GameBlackBoard::Instance()->SetGameMode(EGameMode::NoConnector);
    EXPECT_FALSE(Happens(bringsConnector));
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Standard);
    EXPECT_TRUE(Happens(bringsConnector));
}

TEST_F(UpgradeEffects, ThoseOfCraftingActOnWhatIsCombined) {
    StartOnOpenBoard(*this);
    Compare({
        {"AdvancedForge", [&] { return Happens([&] { return Combine(), StoredItems() > 0; }); }},
        {"PerfectFusion", [&] { return Happens([&] { return Combine().HasTag(EItemTag::AllPowerful); }); }},
        {"MasterworkCraft",
         [&] {
             // The worth of the unit is taken as the coins gained by selling it, with two seconds
             // for them to arrive.
             GridUnit* made = Combine().gridUnit.Get();
             const std::int32_t before = Coins();
             ShopController::Instance()->Sell(made);
             Run(2);
             return Coins() - before;
         }},
        {"CriticalShield",
         [&] {
             const Ref<TowerBase> made = Combine();
             Fight();
             EnemyBase& enemy = DummyNear(*made);
             // Brings a fresh unit to the brink in two blows: with 50 health, 48 leaves 2 and the
             // next leaves 1. The upgrade has to leave more than that.
             Strike(*made, enemy, made->MaxHp() - 2);
             Strike(*made, enemy, 1);
             const std::int32_t health = made->Hp();
             // The enemy and the fight are cleared away, as the next pass combines anew on the
             // same board.
             enemy.Recycle();
             EndFight();
             return health;
         }},
    });
}

TEST_F(UpgradeEffects, ThoseOfDragonAndStonesActInAFight) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Gun");
    PlayerController& princess = *PlayerController::MainPlayer();
    // Whatever still stands on the cell after clearing is destroyed at once, so the new stone
    // finds it free.
    const auto newStone = [&]() -> ObstacleBase& {
        ClearField();
        if (GridUnit* old = UnitOnCell(kBeside)) World().DestroyNow(old->Object());
        return PutObstacle(*this, "O_Stone", kBeside);
    };
    // Fills the health and deals one point; full health afterwards means that the blow did
    // nothing. It can be repeated because each call fills up first.
    const auto spares = [](FieldItem& item) {
        item.SetHp(item.MaxHp());
        Hurt(item, 1);
        return item.Hp() == item.MaxHp();
    };
    Compare({
        {"SidebySide",
         [&] {
             Step(2);
             return PrincessWeapon().CurrentDamage();
         }},
        {"HealingHand",
         [&] {
             // Starts ten points short so that healing has room to show.
             Dragon().SetHp(Dragon().MaxHp() - 10);
             Run(1.2);
             return Dragon().Hp();
         }},
    });
    GivePrincess(*this, "");
    Compare({
        {"ThickSkin", [&] { return Happens([&] { return spares(Dragon()); }); }},
        {"WingCyclone",
         [&] {
             const EnemyBase& enemy = DummyNear(Dragon(), {-4, 0});
             Dragon().SetHp(Dragon().MaxHp());
             // Half the health and one more takes the dragon from full to below half: of 100, 51
             // goes and 49 is left.
             Hurt(Dragon(), Dragon().MaxHp() / 2 + 1);
             return HealthLost(enemy);
         }},
        {"EternalFire",
         [&] {
             // The blow leaves 1 if it lands in full, so the upgrade must leave more. The health
             // is then filled again for the trials that follow.
             Hurt(Dragon(), Dragon().Hp() - 1);
             const std::int32_t left = Dragon().Hp();
             Dragon().SetHp(Dragon().MaxHp());
             return left;
         }},
        {"PrecisionSalvage",
         [&] {
             // A blow of one point from the princess takes one from the stone, and with the
             // upgrade it must take more.
             ObstacleBase& stone = newStone();
             const std::int32_t before = stone.Hp();
             DamageInfo blow;
             blow.damage = 1;
             blow.sourceObj = princess.Object();
             stone.TakeDamage(blow);
             return before - stone.Hp();
         }},
        {"StressConduit",
         [&] {
             const ObstacleBase& stone = newStone();
             TowerBase& gun = Tower({"T_TestGun"});
             // Both halves are needed: the gun is spared a blow and the stone has lost health. The
             // stone is read last, since the tries are what may wear it down.
             return Happens([&] { return spares(gun); }) && stone.Hp() < stone.MaxHp();
         }},
        {"ShrapnelImpact",
         [&] {
             ObstacleBase& stone = newStone();
             const EnemyBase& enemy = DummyNear(stone);
             stone.Dead();
             return HealthLost(enemy);
         }},
        {"MineralAssay",
         [&] {
             // Waits before the first count and again after the last stone, so that coins still on
             // their way aren't counted in the wrong pass.
             Run(2);
             const std::int32_t before = Coins();
             for (int stone = 0; stone < 16; ++stone) newStone().Dead();
             Run(3);
             return Coins() - before;
         }},
    });
    // The last trial has to win a fight of its own, so this one ends first.
    EndFight();
    Compare({{"DragonBlessing", [&] {
                  ClearField();
                  TowerBase& wall = Plain({1, 3});
                  Fight();
                  Hurt(wall, 60);
                  WinFight(*this);
                  // Read right after the victory, before the way to the next shop can change it.
                  // Reaching that shop lets the second pass start a new fight.
                  const std::int32_t health = wall.Hp();
                  PlayToNextShop(*this);
                  return health;
              }}});
}

// A point more for each blow would save a hammer none.
TEST_F(UpgradeEffects, EachLevelOfPreciseBlowsSavesOneWithEveryWeapon) {
    for (const std::string& weapon : SomeOf(MembersOf(Family::Weapons), 2, {"SledgeHammer"})) {
        // Starts a new board for each level, so neither damage nor weapon carries over from the
        // count before.
        const auto blowsForAStone = [&](std::int32_t level) {
            StartOnOpenBoard(*this);
            SaveManager::ActiveProgressInputs()->SetMetaProgressLevels({{"PrecisionSalvage", level}});
            MetaProgressRuntime::Instance()->ReloadUnlockedIds();
            // Held as a Ref because the stone is destroyed while it is still being watched.
            const Ref<ObstacleBase> stone = &PutObstacle(*this, "O_Stone", {2, 3});
            StartQuietFight(*this, weapon);
            PlayerController::MainPlayer()->TeleportTo(stone->Transform().Position().XY() - Vector2{1, 0});
            Run(0.3);
            Click(AimAtCell({2, 3}));
            int blows = 0;
            // Each pass waits for one change in health and counts it as a blow; a stone that is
            // gone counts as zero. A failed wait ends the loop, which could otherwise go on
            // forever.
            for (std::int32_t health = stone->Hp(); health > 0 && !HasFailure(); ++blows)
                EXPECT_TRUE(RunUntil([&] {
                    return std::exchange(health, stone ? stone->Hp() : 0) != health;
                })) << weapon;
            return blows;
        };
        const int withOneLevel = blowsForAStone(1);
        EXPECT_LT(withOneLevel, blowsForAStone(0)) << weapon;
        // With one level the hammer needs only two.
        if (weapon != "SledgeHammer") EXPECT_LT(blowsForAStone(2), withOneLevel) << weapon;
    }
}

}  // namespace
}  // namespace game
