// Runs that are quit and continued in a new start of the game, and what may go wrong on the way.

#include "camp/in_run_event_manager.h"
#include "combat/session/combat_session.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/json.h"
#include "engine/base/log.h"
#include "engine/base/test_mode.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/obstacles/obstacle_save_data.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "run/loop/game_time_tracker.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "save/checkpoint_stage.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "skills/skill_interfaces.h"
#include "skills/skill_manager.h"
#include "testing/family_trial.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "ui/widgets/messages/message_pip_panel.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using ::testing::HasSubstr;

// Cells that Build fills and that other tests use again on an open board. Several tests put a gene
// at kGun.x - 1, so the gun must not stand in the first column.
constexpr Vector2Int kGun{1, 1}, kWall{8, 5}, kGrownGene{8, 1};

// Most tests here build a run, describe it, start the game anew from the title, continue, and
// compare the two descriptions. The helpers look up managers and towers at each call, because a
// new start replaces them. A reference to a unit taken before QuitAndContinue must not be used
// after it; ask TowerOn for the cell again.
class Checkpoint : public PlayFixture {
protected:
    static SaveManager& Saves() { return *Ref(SaveManager::TryGetExisting()); }
    static LevelManager& Level() { return *Ref(LevelManager::TryGetExisting()); }
    static FilePath RunFile() { return SaveFilePolicy::GetPath("autosave"); }
    static TowerBase& TowerOn(Vector2Int cell) { return Ref(UnitOnCell(cell))->Get<TowerBase>(); }

    // A turned and coated gun beside a gene, a hurt wall, a grown gene, two units in the tray, skills of
    // which one counts, an obstacle and a curse. A cook waits to be rescued, obstacles owe two gifts, and ten
    // minutes are over. Only the last column is locked.
    void Build() {
        StartAtFirstShop(*this);
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        std::vector<Vector2> locked = Find<UnlockChunkManager>().GetAllUnopenedChunk();
        // Takes the open columns out of the list and leaves the last one. On a map ten cells wide
        // only places with x = 9 stay locked, and the wall at x = 8 stands on open ground.
        std::erase_if(
            locked, [](Vector2 place) { return Board().WorldPosToGridPos(place).x < Board().mapSize.x - 1; });
        Find<UnlockChunkManager>().SyncChunk(locked);
        Run(0.5);
        TowerBase& gun = PutTower(*this, "T_AK47", kGun, 1);
        PutUnit(*this, "P_Spring", {0, 1});
        ASSERT_TRUE(gun.Coatings()->ApplyCoating(UnitOnCell(kGun), "P_AlloyCoating", false).Success);
        gun.UnitState()->AddPersistentCriticalDamageGrowth(15);
        Hurt(PutTower(*this, "T_SapphireWall", kWall), 3);
        PutGene(*this, "P_Manablight", kGrownGene)
            .UnitState()
            ->AddManaGeneGrowth(UnitProgressKind::ManablightAccumulatedMana, 25, 10, 1, 100);
        for (const char* id : {"T_Pistol", "P_Spring"}) StorageBoxController::Instance()->StoreNew(id);
        GrantSkill(*this, "S_Dumbbell");
        dynamic_cast<ICheckpointSkillProgress&>(GrantSkill(*this, "S_WoodenAbacus")).SetCheckpointProgress(2);
        PutObstacle(*this, "O_WineBucket", {3, 5});
        Curses().QueueCurse(3, 1.5f);
        // Tests that set the coins to 90 later look for 37 again, to tell the saved run from the
        // running one.
        CoinManager::Instance()->SetCoin(37);
        Run(1);
        std::string message;
        ASSERT_TRUE(Find<InRunEventManager>().DebugForceSchedule("RescueCook", 9, message));
        LevelManager::CurrentSession()->Obstacles()->RestorePendingShopRewards(2);
        // In seconds. The clock runs on afterwards, so tests ask for at least 600 and not for
        // exactly that.
        Find<GameTimeTracker>().SetTotalGameTime(600);
    }
    static CursedVaultCurseService& Curses() { return *LevelManager::CurrentSession()->CursedVaultCurses(); }

    // ContinueGame only sets the reload going, so this waits for both the reload and the
    // transition to end. A failed ASSERT leaves just this helper, which is why callers wrap it in
    // ASSERT_NO_FATAL_FAILURE.
    void Continue() {
        ASSERT_TRUE(Saves().CheckCanContinue());
        Saves().ContinueGame();
        ASSERT_TRUE(RunUntil(
            [] { return !Saves().IsReloadingScene() && !TransitionManager::Instance()->IsTransition(); }));
    }

    void QuitAndContinue() {
        // Another seed, so that nothing comes back by luck.
        const Vector2 place = PlayerController::MainPlayer()->BodyPosition();
        Start({.scene = "MainMenu", .seed = 99});
        // Kept in a local so that it is still in force while Continue loads the run. The place
        // itself had to be read before the new start, which does away with the old player.
        const Subscription placing = PutPrincessBackAt(place);
        ASSERT_NO_FATAL_FAILURE(Continue());
        Run(2);
    }

    static void ExpectRunToBe(const RunDescription& before) {
        RunDescription after = SaveAndDescribeRun();
        // The loop below visits only the keys of the earlier description, so an entry that has
        // been added shows up in the size alone.
        EXPECT_EQ(after.size(), before.size());
        for (const auto& [key, value] : before) EXPECT_EQ(after[key], value) << key;
        EXPECT_EQ(DescribeBoardFaults(), "");
    }

    void ExpectTheSameAfterContinuing() {
        const LevelState state = Level().State();
        // This also writes the run file from which the game is then continued. Afterwards the test
        // stands in the continued run and can play on from there.
        const RunDescription before = SaveAndDescribeRun();
        ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
        ASSERT_EQ(Level().State(), state);
        ExpectRunToBe(before);
    }

    void WinTheFight(bool withDragonSkill = false) {
        Level().SwitchState(LevelState::Combat);
        Run(1);
        // Has to come while the fight is still on, before WinFight ends it.
        if (withDragonSkill) PressKey('q');
        WinFight(*this);
        WaitForState(*this, LevelState::Loot);
        Run(3);
    }

    // What the notice above all scenes says now.
    std::string Notice() const {
        const SceneObject* notice = TryFind("SaveTroubleNotice/Message");
        const MessagePipPanel* pip = notice ? &notice->Get<MessagePipPanel>() : nullptr;
        // Empty as well when there is no notice, or when it has finished playing.
        return pip && pip->IsPlaying() ? pip->messageText->Text() : "";
    }

    static Subscription FailAfter(std::string_view stage) {
        // StageEnded is raised when the stage's work is done, so the failure comes with its
        // effects already in place. The stage fails as long as the caller holds the subscription.
        // The lambda keeps only a view of the name, whose text must live as long; the tests pass
        // literals.
        return CheckpointStageRunner::StageEnded.Subscribe([stage](std::string_view ended) {
            if (ended == stage) ThrowInvalidOperation("planted");
        });
    }

    // Rewrites the run file with its entries' values changed, past the checks of a proper write.
    static void WriteChanged(const std::string& file,
                             FunctionRef<void(std::string_view, JsonValue&)> change) {
        JsonValue root = ParseJson(file);
        for (JsonValue& entry : root.Find("entries")->Items()) {
            // An entry's value is JSON kept as text inside the JSON file, with the content under
            // "v". So it is parsed a second time, changed in place and written back as text. For
            // an entry with the key "Skills_List", change gets the list of skills itself. Entries
            // without "v" pass through with their content as it was.
            JsonValue value = ParseJson(entry.Find("value")->AsText());
            if (JsonValue* content = value.Find("v")) change(entry.Find("key")->AsText(), *content);
            entry.Set("value", WriteJson(value));
        }
        WriteFile(RunFile(), WriteJson(root));
    }
};

TEST_F(Checkpoint, APhantomRecyclerKeepsWhatItGrewSinceTheLastSave) {
    Build();
    GeneBase& recycler = PutGene(*this, "P_PhantomRecycler", {5, 1});
    SaveAndDescribeRun();
    // Comes after the last full save, and nothing saves again before the game is quit. The 7 can
    // then only come from what this call put into the file.
    Saves().PersistPhantomRecyclerStateToAutoSave(&recycler, 7);
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    EXPECT_EQ(Ref(UnitOnCell({5, 1}))->Get<GeneBase>().UnitState()->PhantomRecyclerAttackGrowthBonus(), 7);
}

TEST_F(Checkpoint, ARichRunComesBackAsItWasInEachPhase) {
    Build();
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    // Equal descriptions alone would also pass if something had been missing on both sides. So the
    // things that Build put in are looked for one by one.
    EXPECT_EQ(CoinManager::Instance()->Coin(), 37);
    EXPECT_EQ(TowerOn(kGun).Coatings()->GetExistingCoatingID(&TowerOn(kGun).Object()), "P_AlloyCoating");
    EXPECT_LT(TowerOn(kWall).Hp(), TowerOn(kWall).MaxHp());
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 2u);
    EXPECT_EQ(Curses().PendingCount(), 1);
    RunDescription run = SaveAndDescribeRun();
    EXPECT_THAT(run["SkillRuntimeStates"], HasSubstr("S_WoodenAbacus"));
    EXPECT_THAT(run["Genes"], HasSubstr(R"("Value":)"));
    EXPECT_THAT(run["ObstacleSaveData"], HasSubstr("O_WineBucket"));
    EXPECT_THAT(run["InRunEventRunState"], HasSubstr("RescueCook"));
    EXPECT_THAT(run["ObstaclePendingShopRewards"], HasSubstr("2"));
    EXPECT_GE(Find<GameTimeTracker>().TotalGameTime(), 600);

    // The same again among the loot, with a dragon skill used in the fight, whose state must be in
    // the checkpoint too.
    ASSERT_NO_FATAL_FAILURE(WinTheFight(true));
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    EXPECT_THAT(SaveAndDescribeRun()["DragonSkill.RunState"], HasSubstr("DS_Stonewall"));
    // Counted after continuing, so that the growth below shows that the restored loot can still be
    // taken.
    const std::size_t skills = SkillManager::Instance()->GetSkillIdAndLevel().size();
    TakeAllLoot(*this);
    EXPECT_GT(SkillManager::Instance()->GetSkillIdAndLevel().size(), skills);

    PlayToState(*this, LevelState::OpenChunk);
    Run(2);
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    ASSERT_EQ(Level().State(), LevelState::OpenChunk);
    // The choice of a chunk was restored as well, and must still open something: fewer may be
    // closed by the next shop.
    const std::size_t closed = Saves().CurrentRun()->UnopenedChunks()->size();
    PlayToNextShop(*this);
    EXPECT_LT(Saves().CurrentRun()->UnopenedChunks()->size(), closed);
}

TEST_F(Checkpoint, WhatAShopPaysIsPaidOnceHoweverSoonItIsLeft) {
    Build();
    PutUnit(*this, "P_PiggyBank", {8, 3});
    PutObstacle(*this, "O_MineShaft", {1, 5});
    ASSERT_NO_FATAL_FAILURE(WinTheFight());
    TakeAllLoot(*this);
    // Nothing writes it again while the shop is open.
    PlayToNextShop(*this);
    // The file as it is on entering, before the shop has paid. Put back further down, it stands
    // for a player who leaves at once.
    const std::string fileOnEntering = ReadTextFile(RunFile());
    WaitForShop(*this);
    Run(2);
    ASSERT_GT(CoinManager::Instance()->Coin(), 37);
    const RunDescription stayed = SaveAndDescribeRun();

    WriteFile(RunFile(), fileOnEntering);
    // The first time continues from the file written on entering, and the payment has to be made
    // up for. ExpectRunToBe then saves, so the second time continues from a run already paid,
    // which must not be paid again.
    for (int times = 1; times <= 2; ++times) {
        SCOPED_TRACE(times);
        ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
        ExpectRunToBe(stayed);
    }
}

TEST_F(Checkpoint, AGunCountsTheWeightBehindAConnectorAtOnceAsItDoesAfterContinuing) {
    for (const char* id : {"T_StoneBreaker", "T_HeavyManaGun"}) {
        SCOPED_TRACE(id);
        StartOnOpenBoard(*this);
        const TowerBase& gun = PutTower(*this, id, {1, 3});
        PutGene(*this, "P_Connector1", {1, 2});
        // Read with the connector in place and nothing behind it, so that the rise below is due to
        // the tower at {1, 1} alone. The comparison after continuing then shows whether the
        // running game had counted the same as a restored one does.
        const float attack = gun.ReadPropertyValue(EUnitProperty::Atk);
        PutTower(*this, "T_AK47", {1, 1});
        EXPECT_GT(gun.ReadPropertyValue(EUnitProperty::Atk), attack);
        ExpectTheSameAfterContinuing();
    }
}

TEST_F(Checkpoint, AttackFromTheArmorOfAWonFightComesBackAmongTheChests) {
    StartOnOpenBoard(*this);
    GrantSkill(*this, "S_UnbreakableMirror");
    const TowerBase& gun = PutTower(*this, "T_Pistol", kGun);
    ASSERT_TRUE(gun.Coatings()->ApplyCoating(gun.gridUnit.Get(), "P_GlassCoating", false).Success);
    // Read after the coating and before the fight, so that the rise is what the won fight has
    // added. Equal descriptions then mean that it was neither lost nor added twice.
    const float attack = gun.ReadPropertyValue(EUnitProperty::Atk);
    ASSERT_NO_FATAL_FAILURE(WinTheFight());
    EXPECT_GT(gun.ReadPropertyValue(EUnitProperty::Atk), attack);
    ExpectTheSameAfterContinuing();
}

TEST_F(Checkpoint, TheDragonKeepsNoLinkThatContinuingWouldLose) {
    StartOnOpenBoard(*this);
    const Vector2Int dragon = CellsHeldBy(DragonUnit()).front();
    GeneBase& connector = PutGene(*this, "P_Connector1", {dragon.x - 1, dragon.y});
    PutGene(*this, "P_LuckyClip", {dragon.x - 2, dragon.y});
    // Without a link to begin with, the rest would prove nothing.
    ASSERT_GT(DragonUnit().Get<TowerBase>().links.Count(), 0);
    // Far more than the connector can take. The second that follows lets the game deal with its
    // end before the run is described.
    Hurt(connector, 1000);
    Run(1);
    ExpectTheSameAfterContinuing();
}

// The way out of a run leads through a window, in which nothing can be dropped.
TEST_F(Checkpoint, WhatWasInTheHandIsWhereItWasPicked) {
    // The save is made while the unit is still held, which is the case in question. The assertion
    // before it makes sure that the click did pick something up.
    const auto leaveWithInHand = [this](const Aim& unit) {
        Click(unit);
        ASSERT_TRUE(GridUnitPlaceHolder::Instance()->IsHoldingUnit());
        SaveAndDescribeRun();
        QuitAndContinue();
    };
    StartOnOpenBoard(*this);
    ASSERT_NO_FATAL_FAILURE(leaveWithInHand(PutUnit(*this, "T_Pistol", kGun)));
    EXPECT_EQ(TowerOn(kGun).ContentId(), "T_Pistol");

    StartOnOpenBoard(*this);
    StorageBoxController::Instance()->StoreNew("P_Spring");
    Run(1);
    ASSERT_NO_FATAL_FAILURE(leaveWithInHand(*StorageBoxController::Instance()->Items().front()));
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
}

TEST_F(Checkpoint, EachThingInTheTrayLiesWhereItLay) {
    const auto places = [] {
        std::vector<Vector3> places;
        for (const StorageBoxItem* item : StorageBoxController::Instance()->Items())
            places.push_back(item->Transform().LocalPosition());
        return places;
    };
    StartOnOpenBoard(*this);
    for (const char* id : {"T_AK47", "P_Spring", "T_Pistol", "P_LuckyClip", "P_Scope", "T_SapphireWall"})
        DropIntoTray(*this, id);
    const std::vector<Vector3> before = places();
    SaveAndDescribeRun();
    const std::string file = ReadTextFile(RunFile());
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    const std::vector<Vector3> after = places();
    ASSERT_EQ(after.size(), before.size());
    // The things needn't lie exactly where they were, only less than this far from it. The order
    // of the items must be the same, as they are compared by index.
    constexpr float kSettling = 3;
    for (std::size_t i = 0; i < before.size(); ++i)
        EXPECT_LT((after[i] - before[i]).Length(), kSettling) << i;

    // A file from before this was kept, and one with a place outside: all of it falls into the tray.
    for (const bool isOld : {true, false}) {
        SCOPED_TRACE(isOld);
        // Both variants start from the text kept in file, not from what the last round has left on
        // the disk. The first takes away the three members that make up the place, the second
        // moves x to 5000.
        WriteChanged(file, [&](std::string_view key, JsonValue& value) {
            if (key != "StorageItems") return;
            for (JsonValue& item : value.Items())
                if (isOld)
                    for (const char* pose : {"hasPlace", "place", "angle"}) item.Remove(pose);
                else
                    item.Find("place")->Set("x", 5000);
        });
        ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
        const std::vector<Vector3> fallen = places();
        EXPECT_EQ(fallen.size(), before.size());
        // Far below the 5000 written above, so a thing that was really put there would be noticed.
        for (const Vector3 place : fallen) EXPECT_LT(std::abs(place.x), 200);
    }
}

TEST_F(Checkpoint, AGunThatGoesByItsArmorHasItsAttackBack) {
    StartOnOpenBoard(*this);
    TowerBase& gun = PutTower(*this, "T_CrystalCannon", kGun);
    ASSERT_NO_FATAL_FAILURE(WinTheFight());
    const float attack = gun.ReadPropertyValue(EUnitProperty::Atk);
    // Given after the fight, so that the attack to be restored differs from the one that the gun
    // had on coming out of it.
    gun.AddArmor(10);
    Step(2);
    ASSERT_GT(gun.ReadPropertyValue(EUnitProperty::Atk), attack);
    ExpectTheSameAfterContinuing();
}

TEST_F(Checkpoint, AVolleyThatManaHasDoubledIsForgottenButNotTheCrownsBullets) {
    for (const char* id : {"T_RamsHornMagicGun", "T_ShepherdsWhisper"}) {
        SCOPED_TRACE(id);
        StartOnOpenBoard(*this);
        const Vector2Int top = CellsHeldBy(PutUnit(*this, id, kGun)).back();
        PutGene(*this, "P_CrownofGuns", {top.x, top.y + 1});
        Run(1);
        // Finds the gun by its cell each time, since continuing replaces it.
        const auto shots = [&] { return TowerOn(top).ReadPropertyValue(EUnitProperty::BulletNum); };
        ASSERT_EQ(shots(), 4);
        TowerOn(top).ManaResources()->AddMana(&TowerOn(top).Object(), 6);
        // Raises the shots from 4 to 5. After continuing there are 4 again and yet the
        // descriptions must agree, so the additional shot may not be part of what is saved.
        ASSERT_EQ(shots(), 5);
        ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
        EXPECT_EQ(shots(), 4);
    }
}

TEST_F(Checkpoint, ATrapKeepsWhatItHasGrownByDestructions) {
    StartOnOpenBoard(*this);
    TowerBase& spikes = PutTower(*this, "T_FracturedSpike", kGun);
    const float attack = spikes.ReadPropertyValue(EUnitProperty::Atk);
    Hurt(PutTower(*this, "T_Pistol", kWall), 1000);
    // The trap's own wear, next to the destroyed pistol. It is what might be counted again after
    // continuing.
    Hurt(spikes, spikes.MaxHp() / 2);
    Run(1);
    ASSERT_GT(spikes.ReadPropertyValue(EUnitProperty::Atk), attack);
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    // Its old wear doesn't count a second time.
    const float grown = TowerOn(kGun).ReadPropertyValue(EUnitProperty::Atk);
    // With 100 health, 50 would be gone before and 1 now. Were the wear counted from full health
    // again, these 51 would raise the attack, but a single point must not.
    Hurt(TowerOn(kGun), 1);
    Step(2);
    EXPECT_EQ(TowerOn(kGun).ReadPropertyValue(EUnitProperty::Atk), grown);
}

TEST_F(Checkpoint, WhatAManaCanEarnsInAShopWaitsForTheNextOne) {
    StartOnOpenBoard(*this);
    const float attack = PutTower(*this, "T_Pistol", kGun).ReadPropertyValue(EUnitProperty::Atk);
    // Sets the pending layers directly instead of earning them in a shop. The run is then
    // continued while they still wait, and they have to show in the gun's attack after the fight
    // and the skipped round.
    PutGene(*this, "P_ManaWateringCan", {kGun.x - 1, kGun.y})
        .UnitState()
        ->SetMechanismValue(NoteKey("Gene.ManaWateringCan.PendingLayers"), 3);
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    ASSERT_NO_FATAL_FAILURE(WinTheFight());
    Level().SkipRound(1);
    Run(1);
    EXPECT_GT(TowerOn(kGun).ReadPropertyValue(EUnitProperty::Atk), attack);
}

TEST_F(Checkpoint, ACoinGunFollowsThePricesOfItsNeighbours) {
    StartOnOpenBoard(*this);
    const TowerBase& gun = PutTower(*this, "T_CoinGunJackpot", kGun);
    FieldItem* const neighbours[] = {&PutGene(*this, "P_PiggyBank", {kGun.x - 1, kGun.y}),
                                     &PutTower(*this, "T_CoinGunJackpot", {kGun.x + 1, kGun.y})};
    for (FieldItem* neighbour : neighbours) {
        // Read anew for each neighbour, so that the second one's share isn't mixed with the first
        // one's. Two more in the reward must give exactly two more attack.
        const float attack = gun.ReadPropertyValue(EUnitProperty::Atk);
        neighbour->SetReward(neighbour->Reward() + 2);
        Step();
        EXPECT_EQ(gun.ReadPropertyValue(EUnitProperty::Atk), attack + 2) << neighbour->ContentId();
    }
    ExpectTheSameAfterContinuing();
}

TEST_F(Checkpoint, APhantomBoxEarnsManaOnlyInTheFight) {
    StartOnOpenBoard(*this);
    PutTower(*this, "T_Pistol", kGun);
    const UnitState& box = *PutGene(*this, "P_PhantomManaBox", {kGun.x + 1, kGun.y}).UnitState();
    Level().SwitchState(LevelState::Combat);
    ASSERT_TRUE(RunUntil([&] { return box.ReadMana() > 0; }, 15));
    WinFight(*this);
    WaitForState(*this, LevelState::Loot);
    const std::int64_t earned = box.ReadMana();
    // The same span in which the box had to earn something during the fight. Here the wait has to
    // run out with the mana unchanged.
    EXPECT_FALSE(RunUntil([&] { return box.ReadMana() != earned; }, 15));
}

TEST_F(Checkpoint, StatisticsOutliveTheirTowersAndNoNewUnitInheritsThem) {
    StartOnOpenBoard(*this);
    // A number that belongs to no unit on the board, as that of a sold tower would. If the pistol
    // has 12, the statistics go to 5012, and a unit placed after continuing must get a number
    // above that, or it would take them over.
    const std::int32_t sold = PutTower(*this, "T_Pistol", kGun).Persistence()->EntityID() + 5000;
    UnitPersistenceBinding::RegisterEntityContentId(sold, "T_Pistol");
    Find<TowerStats>().OnEnemyTakeDamageIndividual(sold, 9);
    Find<TowerStats>().OnEnemyTakeDamage("T_SwordAndShield", 40);
    ASSERT_NO_FATAL_FAILURE(ExpectTheSameAfterContinuing());
    EXPECT_EQ(Find<TowerStats>().GetTowerDamage("T_SwordAndShield"), 40);
    EXPECT_GT(PutTower(*this, "T_Pistol", kWall).Persistence()->EntityID(), sold);
}

TEST_F(Checkpoint, AFightThatIsQuitBeginsAgainFromItsShop) {
    Build();
    ASSERT_TRUE(Saves().SaveLevel());
    Level().SwitchState(LevelState::Combat);
    Run(2);
    ASSERT_EQ(Level().State(), LevelState::Combat);
    // Changed in the middle of the fight, to show that the saves below succeed and still leave the
    // shop's checkpoint with its 37 coins in force.
    CoinManager::Instance()->SetCoin(90);
    EXPECT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());

    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    EXPECT_EQ(Level().State(), LevelState::Shop);
    EXPECT_EQ(CoinManager::Instance()->Coin(), 37);
    EXPECT_NE(UnitOnCell({1, 1}), nullptr);
}

TEST_F(Checkpoint, ARunThatIsGivenUpForANewGamePaysItsCrystalsOnce) {
    StartAtFirstShop(*this);
    CurrencyManager::Instance()->SetCurrency(23);
    SaveAndDescribeRun();
    const std::string file = ReadTextFile(RunFile());
    Start({.scene = "MainMenu"});
    // The second time is as after a crash between crediting and deleting.
    for (int times = 0; times < 2; ++times) {
        // Puts the run back as if it hadn't been deleted. The balance has to be 23 after the
        // second round as well, and not 46.
        WriteFile(RunFile(), file);
        ASSERT_TRUE(Saves().TryPrepareNewGame());
        EXPECT_EQ(Saves().MainProgress().CurrencyBalance(), 23);
        EXPECT_FALSE(FileExists(RunFile()));
    }
}

// In memory one bad entry fails a checkpoint, for the game itself has made it. A file only loses that entry,
// unless the run as a whole is damaged.
TEST_F(Checkpoint, ABrokenCheckpointIsRefusedBeforeTheRunningGameIsTouched) {
    Build();
    ASSERT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
    // A copy, as the current run is replaced by a broken one in each round.
    const RunCheckpointData good = *Saves().CurrentRun();
    const std::string file = ReadTextFile(RunFile());

    using Run = RunCheckpointData;
    // One way to break a run. The towers and the tray are handed over as lists of their own and
    // set into the run afterwards, so a change to them has to be made in the lists: one made
    // through run would be overwritten.
    struct Break {
        const char* name;
        void (*damage)(Run& run, std::vector<TowerSaveData>& towers, std::vector<StorageItemSaveData>& tray);
        // True where a file with this fault is refused altogether. Otherwise the reader drops what
        // is bad and still returns a run.
        bool isOfTheWhole = false;
    };
    // Each breaks one rule and leaves the rest whole, so that a refusal can be put down to that
    // rule. The rows need at least two towers and one thing in the tray, which Build provides.
    // Turns count from 0, which makes 4 the fifth.
    const Break kBreaks[] = {
        {"overlap", [](Run&, auto& towers, auto&) { towers[1].gridPos = towers[0].gridPos; }},
        {"one identity twice",
         [](Run&, auto& towers, auto&) {
             towers[1].persistentSnapshot.UnitId = towers[0].persistentSnapshot.UnitId;
         }},
        {"one number twice", [](Run&, auto& towers, auto&) { towers[1].entityID = towers[0].entityID; }},
        {"another's state",
         [](Run&, auto& towers, auto&) {
             std::swap(towers[0].persistentSnapshot, towers[1].persistentSnapshot);
         }},
        {"a fifth turn", [](Run&, auto& towers, auto&) { towers[0].rotateTimes = 4; }},
        {"a fifth turn in the tray", [](Run&, auto&, auto& tray) { tray[0].rotateTimes = 4; }},
        {"a tray's unit on the board",
         [](Run&, auto& towers, auto&) { towers[0].persistentSnapshot.Context = UnitContext::Stored; }},
        {"no state", [](Run&, auto&, auto& tray) { tray[0].towerPersistence = {}; }},
        {"an unknown skill",
         [](Run& run, auto&, auto&) {
             run.SetSkills({{"S_Dumbbell", 1}, {"S_Removed", 1}});
         }},
        {"one skill twice",
         [](Run& run, auto&, auto&) {
             run.SetSkills({{"S_Dumbbell", 1}, {"S_Dumbbell", 1}});
         }},
        {"progress of no skill",
         [](Run& run, auto&, auto&) {
             run.SetSkillRuntimeStates({{"S_WoodenAbacus", -1}});
         }},
        {"a gun in her hand", [](Run&, auto& towers, auto&) { towers[0].heldByPrincess = true; }, true},
        {"an unknown mode", [](Run& run, auto&, auto&) { run.SetGameMode(99); }, true},
        {"an unknown land", [](Run& run, auto&, auto&) { run.SetGameplayMapId("Moon"); }, true},
        {"no revision", [](Run& run, auto&, auto&) { run.SetCheckpointRevision(0); }, true},
        {"no map", [](Run& run, auto&, auto&) { run.ClearUnopenedChunks(); }, true},
        {"no dragon", [](Run& run, auto&, auto&) { run.ClearBasement(); }, true},
    };
    for (const Break& one : kBreaks) {
        SCOPED_TRACE(one.name);
        std::vector<TowerSaveData> towers = *good.Towers();
        std::vector<StorageItemSaveData> tray = *good.StorageItems();
        RunCheckpointData broken = good;
        one.damage(broken, towers, tray);
        broken.SetTowers(std::move(towers));
        broken.SetStorageItems(std::move(tray));
        // Written out before broken is moved from below. This goes around the checks of a save,
        // which would not let such a run through.
        const std::string brokenFile = SaveFormat::SerializeFileFields(broken.ToFields());
        Saves().SetCurrentRun(std::move(broken));
        LogCapture log;
        // Refused without the restore being blocked: the check comes before anything on the board
        // has changed, so the running game can go on.
        EXPECT_FALSE(Saves().LoadLevel());
        EXPECT_FALSE(Saves().IsGameplayRestoreBlocked());
        EXPECT_EQ(ReadTextFile(RunFile()), file);

        WriteFile(RunFile(), brokenFile);
        // The two must differ: a file damaged as a whole gives no run, one with a single bad entry
        // does.
        EXPECT_NE(Saves().TryReadRunCheckpoint().has_value(), one.isOfTheWhole);
        WriteFile(RunFile(), file);
    }
}

TEST_F(Checkpoint, AFailureInAnyStageOfACaptureKeepsTheLastOne) {
    Build();
    ASSERT_TRUE(Saves().SaveLevel());
    const std::int64_t revision = Saves().CurrentRun()->CheckpointRevision();
    // A draft may already have taken in the 90 when its stage fails. The 37 found below shows that
    // it was given up whole.
    CoinManager::Instance()->SetCoin(90);
    for (const char* stage : {"CaptureRunState", "CaptureTowers", "CaptureLevelState"}) {
        SCOPED_TRACE(stage);
        const Subscription failing = FailAfter(stage);
        LogCapture log;
        EXPECT_FALSE(Saves().SaveLevel());
        // The capture's own prefix comes first, then the stage's name from
        // CheckpointStageRunner::Run, and then the listener's words.
        EXPECT_TRUE(log.Has(LogType::Error,
                            Format("检查点采集失败，保留上次提交：检查点阶段 [{0}] 失败：planted", stage)));
        EXPECT_EQ(Saves().CurrentRun()->CheckpointRevision(), revision);
        EXPECT_EQ(Saves().CurrentRun()->Coin(), 37);
    }
}

TEST_F(Checkpoint, AFailureInAnyStageOfARestoreLeavesTheFileAndAWayToTheTitle) {
    Build();
    const RunDescription before = SaveAndDescribeRun();
    const std::string file = ReadTextFile(RunFile());
    const auto press = [&](std::string_view path) {
        Run(0.5);
        Click(Find(path));
    };
    StartAtTitle(*this);
    // One after another in the same game: each round begins at the title to which the one before
    // has returned, with the same file.
    for (const char* stage :
         {"RestoreRoundAndEconomy", "RestoreMapTheme", "RestoreMapAndBasement", "RestoreSkills",
          "RestoreTowers", "RestoreGenes", "RestoreLinksAndCoatings", "RestoreStorageAndRuntimeState",
          "RestoreProgressAndUI", "RestoreLevelState", "PublishResourcesAndNotifications"}) {
        SCOPED_TRACE(stage);
        {
            // Lasts for this block only, so the failure is planted for the restore and not for the
            // way back to the title.
            const Subscription failing = FailAfter(stage);
            LogCapture log;
            ASSERT_NO_FATAL_FAILURE(Continue());
            EXPECT_TRUE(log.Has(LogType::Error,
                                "检查点恢复未完成，已暂停并禁止保存部分状态；原检查点保留，可重新加载。"));
        }
        Run(0.5);
        EXPECT_TRUE(Saves().IsGameplayRestoreBlocked());
        EXPECT_TRUE(TimeManager::Instance()->IsPaused());
        EXPECT_FALSE(Saves().SaveLevel());
        EXPECT_THAT(Notice(), HasSubstr("cannot go on"));
        if (stage == std::string_view("RestoreTowers")) {
            SavePicture("save_restore_failed");
            // The first press opens the settings and the second closes them, which must not end
            // the pause.
            for (int presses = 0; presses < 2; ++presses, Run(0.5)) PressKey(key::kEscape);
            EXPECT_TRUE(TimeManager::Instance()->IsPaused()) << "Closing the settings sets nothing going.";
        }

        PressKey(key::kEscape);
        press("Content/Buttons/Quit");
        press("Question/Buttons/Confirm");
        WaitForMenu(*this);
        // Neither the failed restore nor quitting may have written anything.
        ASSERT_EQ(ReadTextFile(RunFile()), file);
    }
    // With no failure planted, the same file must still give the whole run, however many restores
    // have broken off before.
    ContinueFromTitle(*this);
    Run(2);
    ExpectRunToBe(before);
}

TEST_F(Checkpoint, AHaltedRunGoesOnWhenItsRoundIsRestarted) {
    Build();
    const RunDescription before = SaveAndDescribeRun();
    {
        LogCapture log;
        // Halts the run from within a game that was going well, without any restore.
        Saves().RejectIncompleteUnitTransition(std::make_exception_ptr(std::runtime_error("planted")));
    }
    // Not in the checkpoint. If the restart kept anything of the halted run, the comparison with
    // the earlier description would find it here.
    CoinManager::Instance()->SetCoin(90);
    EXPECT_FALSE(Saves().SaveLevel());
    Click(Find("SettingsButton"));
    Run(0.5);
    Click(Find("Content/Buttons/Restart"));
    ASSERT_TRUE(RunUntil([] { return !Saves().IsGameplayRestoreBlocked(); }));
    WaitForShop(*this);
    ExpectRunToBe(before);
    // The run must be playable again, and not just look the same.
    StartFight(*this);
}

TEST_F(Checkpoint, AResetInTheMiddleOfARestoreForgetsItsDragon) {
    StartAtFirstShop(*this);
    Saves().ContinueGame();
    // One step only, so that the restore has begun but isn't over. The next assertion makes sure
    // of that.
    Step();
    ASSERT_TRUE(BaseRegister::RestoringTowerId);
    Saves().ResetMainSave();
    EXPECT_FALSE(BaseRegister::RestoringTowerId);
    ASSERT_TRUE(RunUntil([] { return !Saves().IsGameplayRestoreBlocked(); }, 20));
    EXPECT_FALSE(Saves().CheckCanContinue());
}

TEST_F(Checkpoint, ADamagedFileLosesOnlyItsBadEntries) {
    Build();
    const RunDescription before = SaveAndDescribeRun();
    // Each list gets a bad entry in front of its good ones.
    WriteChanged(ReadTextFile(RunFile()), [](std::string_view key, JsonValue& list) {
        // For each list the member that is spoilt and its new value. Build has put at least one
        // entry into each of these lists, as at(0) below needs.
        const std::map<std::string_view, JsonMember> faults{
            {"Towers", {"id", "T_Removed"}},           {"Genes", {"rotateTimes", 7}},
            {"StorageItems", {"id", "P_Removed"}},     {"Skills_List", {"key", "S_Removed"}},
            {"ObstacleSaveData", {"id", "O_Removed"}}, {"CursedVaultPendingCurses", {"RemainingCombats", 0}}};
        const auto fault = faults.find(key);
        if (fault == faults.end()) return;
        // A copy of a good entry with one member spoilt, so that nothing else can be the reason
        // for dropping it. Towers A and B become A with an unknown id, a bare text, A and B, and
        // the last two have to come back. Being in front, the bad ones also shift the good ones,
        // which would show if anything went by index.
        JsonValue bad = list.Items().at(0);
        bad.Set(fault->second.name, fault->second.value);
        list.Items().insert(list.Items().begin(), {bad, "no record"});
    });
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    ExpectRunToBe(before);
}

// Its card has words and numbers for no level beyond.
TEST_F(Checkpoint, ASkillThatOnceHadMoreLevelsComesBackWithItsHighest) {
    StartAtFirstShop(*this);
    GrantSkill(*this, "S_Recoverer", SkillRecord("S_Recoverer").MaxStack);
    const RunDescription before = SaveAndDescribeRun();
    WriteChanged(ReadTextFile(RunFile()), [](std::string_view key, JsonValue& list) {
        if (key != "Skills_List") return;
        // One level above MaxStack, at which the skill was granted. The comparison expects it to
        // come back at MaxStack.
        for (JsonValue& skill : list.Items()) skill.Set("value", skill.Find("value")->AsInt32() + 1);
    });
    ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
    ExpectRunToBe(before);
}

TEST_F(Checkpoint, SpecialTilesThatTheFileHasWrongAreDealtAnew) {
    // Adds up the lists of all three lands, so that it serves whichever one is applied.
    const auto countTiles = [] {
        const RunCheckpointData& run = *Saves().CurrentRun();
        return run.CrystalConduitPositions()->size() + run.SnowAmplifierPositions()->size() +
               run.DesertMiragePositions()->size();
    };
    for (const char* land : {"Crystal", "Snow", "Desert"}) {
        SCOPED_TRACE(land);
        StartAtFirstShop(*this);
        ASSERT_TRUE(GameplayMapThemeController::Instance()->ApplyMap(land));
        ASSERT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
        const std::size_t tiles = countTiles();
        WriteChanged(ReadTextFile(RunFile()), [](std::string_view key, JsonValue& list) {
            // Makes the second tile a copy of the first: A, B, C become A, A, C. Their number in
            // the file stays right, and only the doubled place is wrong.
            if (key.ends_with("Positions") && !list.Items().empty()) list.Items()[1] = list.Items()[0];
        });
        ASSERT_NO_FATAL_FAILURE(QuitAndContinue());
        EXPECT_FALSE(Saves().IsGameplayRestoreBlocked());
        EXPECT_EQ(GameplayMapThemeController::Instance()->CurrentMapId(), land);
        ASSERT_TRUE(Saves().SaveLevel());
        // Only the number is compared, as the new tiles may lie elsewhere.
        EXPECT_EQ(countTiles(), tiles);
    }
}

// Lists the value itself and then all below it, so that a whole array may be picked as well as a
// number deep inside. The pointers lead into the tree and hold only until it is changed, which is
// why Mutate picks first and changes once.
void CollectValues(JsonValue& value, std::vector<JsonValue*>& all) {
    all.push_back(&value);
    if (value.IsArray())
        for (JsonValue& item : value.Items()) CollectValues(item, all);
    if (value.IsObject())
        for (JsonMember& member : value.Members()) CollectValues(member.value, all);
}

// Changes one value somewhere inside, mostly to another of its kind, which the reader then lets through.
std::string Mutate(JsonValue& root, Random& random) {
    std::vector<JsonValue*> all;
    CollectValues(root, all);
    const auto oneOf = [&](const auto& list) { return list[random.Range(0, static_cast<int>(list.size()))]; };
    JsonValue& value = *oneOf(all);
    // Taken before the change, for the value is overwritten in place. Both texts are cut to 60
    // characters, since a whole list may have been picked.
    const std::string before = WriteJson(value).substr(0, 60);
    using Values = std::vector<JsonValue>;
    // Integers are asked for first, because they count as numbers too and would otherwise get
    // fractions. An array that isn't empty may get one of its own items a second time. Whatever is
    // left, such as an object, becomes null, an empty array or an empty object.
    if (value.IsInteger())
        value =
            oneOf(Values{0, -1, 1, 2, 3, 11, 12, 100'000, 2'147'483'646, 2'147'483'647, -2'147'483'647 - 1});
    else if (value.IsNumber())
        value = oneOf(Values{0.0f, -1.0f, 0.5f, 1e-30f, 1e9f, 3e38f, -3e38f});
    else if (value.IsBool())
        value = !value.AsBool();
    else if (value.IsText())
        value = oneOf(Values{"", "T_1000", "T_Pistol", "P_Spring", "S_Dice", "O_CursedVault", "Loot",
                             "OpenChunk", "EnemyEnhance", "Event", "Snow", "Common"});
    else if (value.IsArray() && !value.Items().empty() && random.Range(0, 2) == 0)
        value.Items().push_back(oneOf(value.Items()));
    else
        value = oneOf(Values{nullptr, JsonValue::NewArray(), JsonValue::NewObject()});
    return before + " became " + WriteJson(value).substr(0, 60);
}

TEST_F(Checkpoint, MutatedFilesNeitherCrashNorHangTheRestore) {
    Build();
    SaveAndDescribeRun();
    const std::string shop = ReadTextFile(RunFile());
    ASSERT_NO_FATAL_FAILURE(WinTheFight());
    SaveAndDescribeRun();
    const std::string loot = ReadTextFile(RunFile());

    int restored = 0;
    for (int run = 0; run < (LongTests() ? 1000 : 16); ++run) {
        // Seeded with the run's number, which is also in the trace, so a failing run can be
        // repeated by itself.
        Random random(static_cast<std::uint64_t>(run));
        const std::string& file = run % 2 == 0 ? shop : loot;
        std::string changes = Format("run {0}", run);
        // One in eight has its raw text damaged instead of its values, and may not even be JSON
        // any more. Of the 16 short runs these are 7 and 15, both made from the loot file.
        if (run % 8 == 7)
            WriteFile(RunFile(),
                      Damage(file, std::vector<std::string_view>{"null", "-1", "\\\"", "1e99"}, random));
        else
            WriteChanged(file, [&](std::string_view key, JsonValue& value) {
                // About one in 14 of the lists and objects is changed, but only one in 60 of the
                // plain values. Most of a file stays good in this way, and some files get as far
                // as the restore.
                if (random.Range(0, value.IsArray() || value.IsObject() ? 14 : 60) == 0)
                    changes += Format("\n{0}: {1}", key, Mutate(value, random));
            });
        SCOPED_TRACE(changes);
        LogCapture log;
        // Refusing a file is a good outcome too. The next one is then tried out of the game as it
        // stands, with no new start in between.
        if (!Saves().CheckCanContinue()) continue;
        ASSERT_NO_FATAL_FAILURE(Continue());
        Run(0.5);
        // A restore that was halted has also ended properly, but it doesn't count towards the
        // proof below.
        restored += !Saves().IsGameplayRestoreBlocked();
    }
    EXPECT_GT(restored, 0) << "No file got as far as the game: the test proves nothing.";
}

// Each number by its kind: "Towers/reward" for the rewards of all towers.
void VisitNumbers(JsonValue& value, const std::string& kind,
                  FunctionRef<void(const std::string&, JsonValue&)> visit) {
    // Items of an array take over its kind without an index, and members add their name. So the
    // rewards of all towers come under one kind and are changed together.
    if (value.IsNumber()) visit(kind, value);
    if (value.IsArray())
        for (JsonValue& item : value.Items()) VisitNumbers(item, kind, visit);
    if (value.IsObject())
        for (JsonMember& member : value.Members())
            VisitNumbers(member.value, kind + "/" + member.name, visit);
}

// Some numbers say how often something is done, and the largest one would keep the game busy for ever.
TEST_F(Checkpoint, WithTheLargestNumberAnywhereTheRunGoesOnOrIsRefused) {
    Build();
    SaveAndDescribeRun();
    const std::string good = ReadTextFile(RunFile());
    std::set<std::string> kinds;
    // Starts from the good file each time, so that one kind at a time is damaged.
    const auto change = [&](FunctionRef<void(const std::string&, JsonValue&)> visit) {
        WriteChanged(good, [&](std::string_view key, JsonValue& value) {
            VisitNumbers(value, std::string(key), visit);
        });
    };
    // Changes nothing and only collects the kinds that this run's file has.
    change([&](const std::string& kind, JsonValue&) { kinds.insert(kind); });
    int played = 0;
    for (const std::string& damaged :
         SomeOf({kinds.begin(), kinds.end()}, 4,
                {"ObstaclePendingShopRewards", "CurrentRoundRuntimeData/Points/Count"})) {
        SCOPED_TRACE(damaged);
        change([&](const std::string& kind, JsonValue& number) {
            // Integers get the largest 32-bit value, and all others 1e9.
            if (kind == damaged) number = number.IsInteger() ? JsonValue(2'147'483'647) : JsonValue(1e9f);
        });
        LogCapture log;
        // Refused when read, halted while restoring, or lost at the end of the fight: all three
        // are allowed. What isn't allowed is to hang or crash, or to reach the next shop and be
        // unable to save there.
        if (!Saves().CheckCanContinue()) continue;
        ASSERT_NO_FATAL_FAILURE(Continue());
        Run(0.5);
        if (Saves().IsGameplayRestoreBlocked()) continue;
        StartFight(*this);
        Run(1);
        WinFight(*this);
        Run(1);
        if (Level().State() == LevelState::Settlement) continue;
        PlayToNextShop(*this);
        EXPECT_TRUE(Saves().SaveLevel() && Saves().SaveAutoSave());
        // Counts only runs that have come to the next shop, since otherwise the test could pass
        // with each file refused.
        ++played;
    }
    EXPECT_GT(played, 0);
}

}  // namespace
}  // namespace game
