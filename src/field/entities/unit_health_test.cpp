/*
 * Plays hits, heals, deaths and round ends on real units of a test board and checks health, armor,
 * coins and damage tallies. The UnitHealth tests mostly run the same steps on a tower and a gene,
 * so that both kinds keep the same rules. Hits go through Commit, the combat path, except where a
 * test needs TakeDamage to show that the two ask different listeners. The UnitLedgers tests check
 * that coins and statistics come out right over rounds, restored checkpoints and an export.
 */
#include "combat/statuses/armor_retention_service.h"
#include "economy/coin_manager.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "field/entities/coin_storage_tower.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_hp_ui.h"
#include "field/entities/tower_stats.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

namespace game {
namespace {

class UnitHealth : public MechanismFixture {
protected:
    // A tower and a gene, with 100 health each.
    std::vector<FieldItem*> BothKinds() {
        return {&Tower({.id = "T_TestGun"}), &Gene({.id = "P_TransparentCrystal", .values = "0"}, {9, 1})};
    }
    static HostDamageResult Commit(ICombatDamageHost& target, std::int32_t damage, bool ignoreArmor = false) {
        DamageInfo hit;
        hit.damage = damage;
        hit.ignoreArmor = ignoreArmor;
        return target.TakeCombatDamageWithResult(hit);
    }
};

// Armor of 15 against a hit of 10 leaves 5 and costs no health, while 9 lets 1 through. A hit that
// ignores armor takes all 10 from health and leaves the 15 standing.
TEST_F(UnitHealth, ArmorTakesWhatItCanAndTheResultTellsTheRest) {
    const struct {
        std::int32_t armor;
        bool isIgnored;
        std::int32_t armorLeft, lost;
    } rows[] = {{15, false, 5, 0}, {10, false, 0, 0}, {9, false, 0, 1}, {15, true, 15, 10}};
    for (FieldItem* item : BothKinds()) {
        for (const auto& row : rows) {
            SCOPED_TRACE(Format("{0} with {1} armor", item->ContentId(), row.armor));
            item->SetHp(100);
            item->SetArmor(row.armor);
            EXPECT_EQ(Commit(*item, 10, row.isIgnored),
                      (HostDamageResult{row.lost, row.lost, false, row.lost > 0}));
            EXPECT_EQ(item->Armor(), row.armorLeft);
            EXPECT_EQ(item->Hp(), 100 - row.lost);
        }
        // The last row left 15 armor, so the killing hit has to ignore it. The result tells both
        // the 12 that was dealt and the 5 that health could lose. A further hit on the dead unit
        // reports nothing.
        item->SetHp(5);
        EXPECT_EQ(Commit(*item, 12, true), (HostDamageResult{12, 5, true, true}));
        EXPECT_EQ(Commit(*item, 12), HostDamageResult());
    }
}

// The veto is subscribed first, and the consent after it must not overrule it. Here false stops
// the hit, whereas in OnUnitDeadBefore true stops the death.
TEST_F(UnitHealth, TheFirstVetoStopsAHitOnEveryKind) {
    const std::vector<FieldItem*> items = BothKinds();
    for (IDamageable* unit :
         std::vector<IDamageable*>{items[0], items[1], &PutObstacle(*this, "O_Stone", {9, 6})}) {
        const Subscription veto = unit->OnUnitHitBefore.Subscribe([](DamageInfo&) { return false; });
        const Subscription consent = unit->OnUnitHitBefore.Subscribe([](DamageInfo&) { return true; });
        DamageInfo hit;
        hit.damage = 3;
        unit->TakeDamage(hit);
        EXPECT_EQ(unit->Hp(), unit->MaxHp());
        // A combat hit asks the other list.
        EXPECT_EQ(Commit(dynamic_cast<ICombatDamageHost&>(*unit), 3).AppliedDamage, 3);
    }
}

// The items are held as Ref, so the last check can see that the unit is gone.
TEST_F(UnitHealth, ADeathCanBeVetoedAndAFailingListenerDoesNotKeepTheDeadOnTheBoard) {
    for (const Ref<FieldItem> item : BothKinds()) {
        Subscription veto = item->OnUnitDeadBefore.Subscribe([] { return true; });
        EXPECT_FALSE(Commit(*item, 500).Killed);
        // With the veto lifted a hit of 1 is enough, so the vetoed 500 did take the health down.
        veto.Disconnect();
        int heard = 0;
        const Subscription failing = item->OnUnitDead.Subscribe([] { ThrowInvalidOperation("Test"); });
        const Subscription later = item->OnUnitDead.Subscribe([&] { ++heard; });
        // The error reaches the caller, yet the listener subscribed after the failing one is still
        // heard, once.
        EXPECT_THROW(Commit(*item, 1), Error);
        Step(2);
        EXPECT_EQ(heard, 1);
        EXPECT_FALSE(item);
    }
}

// The listener reloads the unit while the hit is being resolved. The 500 was meant for the unit as
// it stood before, so it must not touch the fresh 100 health.
TEST_F(UnitHealth, AHitEndsWhenAListenerReloadsItsTarget) {
    for (FieldItem* item : BothKinds()) {
        const Subscription reload = item->OnCombatDamageResolving.Subscribe(
            [&](DamageInfo&) { item->LoadData(item->GetEntityData()); });
        Commit(*item, 500);
        EXPECT_EQ(item->Hp(), 100);
    }
}

// The multiplier comes before the filter: 7 doubled is 14, plus 1 is 15, where the other order
// would give 16. From 90 health 10 fit and 5 spill over.
TEST_F(UnitHealth, AHealIsMultipliedAndFilteredAndTellsWhatDidNotFit) {
    for (FieldItem* item : BothKinds()) {
        std::int32_t spilt = 0;
        const Subscription overheal =
            item->OnOverheal.Subscribe([&](std::int32_t amount) { spilt = amount; });
        const Subscription bonus =
            item->OnRecovering.Subscribe([](std::int32_t amount) { return amount + 1; });
        item->SetHp(90);
        item->SetHealMultiplier(2);
        const UnitHealingResult result = item->RecoverHpWithResult(7);
        EXPECT_EQ(result.RequestedHealing, 15);
        EXPECT_EQ(result.AppliedHealing, 10);
        EXPECT_EQ(spilt, 5);
        item->SetHp(90);
        // A multiplier of 0 heals nothing at all, not even the 1 that the filter would add.
        item->SetHealMultiplier(0);
        item->RecoverHp(7);
        EXPECT_EQ(item->Hp(), 90);
    }
}

// A quarter of 10 is 2.5 and a quarter of 14 is 3.5. It takes both to tell the rounding: always up
// would give 3 and 4, always down 2 and 3.
TEST_F(UnitHealth, AfterAFightOnlyTheKeptShareOfArmorStays) {
    const std::vector<FieldItem*> items = BothKinds();
    Services().ArmorRetention()->SetGlobalKeepArmorPercent("Test", 25);
    Fight();
    items[0]->AddArmor(10);
    items[1]->AddArmor(14);
    EndFight();
    // Halves go to the even number.
    EXPECT_EQ(items[0]->Armor(), 2);
    EXPECT_EQ(items[1]->Armor(), 4);
}

TEST_F(UnitHealth, AnObstacleCracksAtHalfItsHealthAndKeepsItsShareOfANewMaximum) {
    const Ref<ObstacleBase> stone = PutObstacle(*this, "O_Stone", kHere);
    const auto isCracked = [&] { return stone->sr->Sprite() == stone->Data()->Sprite_Damaged; };
    // With 11 health the hit of 5 leaves 6, just over half, and the next 1 leaves 5, just under.
    // The heal of 9 then fills the missing 6 and has 3 to spare.
    stone->ApplyDifficultyMaximumHealth(11);
    Commit(*stone, 5);
    EXPECT_FALSE(isCracked());
    Commit(*stone, 1);
    EXPECT_TRUE(isCracked());
    EXPECT_EQ(stone->RecoverHpWithResult(9).Overhealing, 3);
    EXPECT_FALSE(isCracked());

    // Each row starts from a maximum of 10. 7 of 10 becomes 14 of 20, and 5 of 10 becomes 2 of 5,
    // the half going to the even number. 1 of 10 would be 0.3 of 3 but stays at 1, so rescaling
    // does not kill. The last row leaves 2 health, which the hit below needs.
    for (const auto [hp, maximum, scaled] : {std::array{7, 20, 14}, {1, 3, 1}, {5, 5, 2}}) {
        stone->ApplyDifficultyMaximumHealth(10);
        stone->SetHp(hp);
        stone->ApplyDifficultyMaximumHealth(maximum);
        EXPECT_EQ(stone->Hp(), scaled);
    }
    EXPECT_TRUE(Commit(*stone, 2).Killed);
    Step(2);
    EXPECT_EQ(UnitOnCell(kHere), nullptr);
}

TEST_F(UnitHealth, TheDragonsBarShowsAfterAHitAndFades) {
    TowerBase& wall = PutTower(*this, "T_CoinStorage", {8, 4});
    Fight();
    auto& dragon = DragonUnit().Get<TowerBase>();
    const TowerHPUI& bar = *Ref(dragon.Object().TryGetBelow<TowerHPUI>());
    EXPECT_EQ(bar.canvasGroup->Alpha(), 0);
    Hurt(dragon, dragon.MaxHp() * 3 / 4);
    Hurt(wall, wall.MaxHp() / 2);
    Run(0.9);
    SavePicture("dragon_hurt");
    EXPECT_EQ(bar.canvasGroup->Alpha(), 1);
    // Three quarters of the health are gone, so a quarter of the bar is left.
    EXPECT_NEAR(bar.hpBar->FillAmount(), 0.25, 0.02);
    // 0.9 seconds of the delay have passed already. Waiting out the rest and half of a fade leaves
    // the bar half visible, and a full fade time more is enough to hide it.
    Run(bar.hideDelay - 0.9 + 0.5 / bar.fadeSpeed);
    EXPECT_NEAR(bar.canvasGroup->Alpha(), 0.5, 0.05);
    Run(1 / bar.fadeSpeed);
    EXPECT_EQ(bar.canvasGroup->Alpha(), 0);
}

using UnitLedgers = MechanismFixture;

TEST_F(UnitLedgers, ATollWallPaysEachRoundAlsoAfterItWasSwitchedOff) {
    auto& wall = dynamic_cast<CoinStorageTower&>(PutTower(*this, "T_CoinStorage", kHere));
    // Sets the coins to 0 right before the fight, so that only what this round brings is counted.
    const auto earned = [&] {
        Run(3);
        Find<CoinManager>().SetCoin(0);
        Fight();
        EndFight();
        Run(3);
        return Find<CoinManager>().Coin();
    };
    wall.SetEnabled(false);
    wall.SetEnabled(true);
    // The toll is copied before the board is started anew. The second round, without the wall,
    // gives the coins a round brings anyway, and the difference must be one toll.
    const std::int32_t toll = wall.coinEachRoundSpawn, with = earned();
    StartOnOpenBoard(*this);
    EXPECT_EQ(with, earned() + toll);
}

TEST_F(UnitLedgers, ATollWallPaysOnceHoweverOftenTheRunIsContinued) {
    PutTower(*this, "T_CoinStorage", kHere);
    Fight();
    EndFight();
    Run(3);
    const std::int32_t coins = Find<CoinManager>().Coin();
    SaveManager& saves = *SaveManager::Instance();
    // A shop has a checkpoint from before its coins, and one from after.
    const std::vector<RunCheckpointData> history = saves.CheckpointHistory();
    // Both checkpoints must end at the same coins: the earlier one still has the payment to come,
    // and the later one must not pay again.
    for (const RunCheckpointData& checkpoint : std::span(history).last(2)) {
        ASSERT_EQ(checkpoint.CurrentLevelState(), "Shop");
        saves.RestoreCheckpointHistory(checkpoint);
        ASSERT_TRUE(saves.LoadLevel());
        // The restore goes on after LoadLevel returns, so the coins are read only once the block
        // is lifted.
        ASSERT_TRUE(RunUntil([&] { return !saves.IsGameplayRestoreBlocked(); }));
        Run(3);
        EXPECT_EQ(Find<CoinManager>().Coin(), coins) << checkpoint.ShopRewardSettledRound();
    }
}

TEST_F(UnitLedgers, DamageIsTalliedBySourceAndTowerAndSurvivesItsExport) {
    // T_Base and T_1000 are one source here, as are Princess and Gun, so 5 and 7 meet in one entry
    // of 12. The debug hit of 100 is left out.
    TowerStats& stats = Find<TowerStats>();
    stats.OnEnemyTakeDamage("T_Base", 5);
    stats.OnPoisonDamage("T_1000", 7, 3);
    stats.OnEnemyTakeDamage(std::string(TowerStats::DebugDummyKillSourceID), 100);
    stats.OnEnemyKilled(nullptr, "Princess");
    stats.OnEnemyTakeDamageIndividual(42, 9);
    const TowerStatsSaveData saved = stats.ExportToSaveData();
    // Counted after the export, so the load must wipe it. A load that added to the old tallies
    // would end at 25 in total.
    stats.OnEnemyTakeDamage("T_Pistol", 1);
    stats.LoadFromSaveData(&saved);

    EXPECT_EQ(stats.GetTowerDamage("T_1000"), 12);
    EXPECT_EQ(stats.GetTowerPoisonStats("T_Base").MaxStacks, 3);
    EXPECT_EQ(stats.GetTowerKillCount("Gun"), 1);
    EXPECT_EQ(stats.GetTowerRoundDamage(42, LevelManager::Instance()->Round()), 9);
    // The 9 of entity 42 is not in this total, which sums the sources only.
    EXPECT_TRUE(stats.CaptureDamageStatistics().TotalDamage == 12);
}

}  // namespace
}  // namespace game
