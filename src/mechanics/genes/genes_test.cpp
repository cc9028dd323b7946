/*
 * Plays genes and traps on a real board and checks what they do to attack, armor, health, weight,
 * coins and mana. A test puts units on cells, mostly with their numbers in a string after the id,
 * then moves time on with steps, runs and fights. The test gun has an attack of 10, from which
 * most expected values follow. Many tests also take the gene away again, because a bonus that
 * outlives its gene is as wrong as one that never comes. Waits that end on a condition have a time
 * limit, so a missing effect fails the test rather than hanging it.
 */
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/virtual_coin_manager.h"
#include "engine/time/frame_clock.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/mana_change_event_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/genes/mortgage_runtime_service.h"
#include "mechanics/links/link_displayer.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_grid.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"

namespace game {
namespace {

class Genes : public MechanismFixture {
protected:
    // The lens test puts its gun on the far side, so that a shot to the left has to cross the
    // gene.
    static constexpr Vector2Int kBelow{1, 0}, kFarSide{3, 1};

    TowerBase& Gun(Vector2Int cell = kHere) { return Tower({.id = "T_TestGun"}, cell); }
    static void SetCoins(std::int32_t coins) { CoinManager::Instance()->SetCoin(coins); }
    static std::int32_t VirtualCoins() { return VirtualCoinManager::TotalVirtualCoin(); }
};

// ---- dynamic genes

TEST_F(Genes, AMidasStoneFollowsTheCoinsAndTakesItsBonusAlong) {
    TowerBase& gun = Gun();
    GeneBase& stone = Gene({"P_MidasStone", "10,5"});
    // Every full 10 coins are worth 5 percent: 9 coins give nothing, 29 give two steps and 11
    // attack, 40 give four steps and 12.
    for (const auto& [coins, attack] : {std::pair{9, 10.0f}, {29, 11.0f}, {40, 12.0f}}) {
        SetCoins(coins);
        Step(2);
        EXPECT_FLOAT_EQ(Stat(gun), attack) << coins;
    }
    Remove(stone);
    EXPECT_FLOAT_EQ(Stat(gun), 10);
    // The link has to go too, not just its bonus.
    EXPECT_TRUE(Services().DynamicGenes()->DynamicGeneLinks().empty());
}

TEST_F(Genes, ArmorIsHardenedOrTurnedIntoHealing) {
    TowerBase& gun = Gun();
    GeneBase& harden = Gene({"P_Harden", "1.5"});
    Gene({"P_Harden", "1.5"}, kAbove);
    gun.AddArmor(5);
    // 5 times 1.5 is 7.5, cut to 7. A second Harden adds nothing; multiplied again it would be 11.
    EXPECT_EQ(gun.Armor(), 7);
    Remove(harden);
    Remove(UnitOnCell(kAbove)->Get<GeneBase>());

    Gene({"P_IronbloodCage", "3,2"});
    gun.SetHp(50);
    // The cage turns the new armor into health: 7 holds two full threes, worth 2 each, so health
    // goes from 50 to 54 and armor stays at 7.
    gun.AddArmor(7);
    EXPECT_EQ(gun.Armor(), 7);
    EXPECT_EQ(gun.Hp(), 54);
}

TEST_F(Genes, ALilyHealsUntilItIsGone) {
    TowerBase& gun = Gun();
    GeneBase& lily = Gene({"P_WhiteLily", "1,1"});
    Fight();
    gun.SetHp(50);
    // One point a second; the extra tenth makes sure that the third one has come.
    Run(3.1);
    EXPECT_EQ(gun.Hp(), 53);
    Remove(lily);
    Run(2);
    EXPECT_EQ(gun.Hp(), 53);
}

// All healers of an item keep the pace of the first, so those that are sold have to agree on it.
TEST_F(Genes, ATailAndALilyHealTogetherWhatTheyHealAlone) {
    TowerBase &first = Gun({1, 1}), &second = Gun({1, 6}), &both = Gun({8, 6});
    PutUnit(*this, "P_LizardTails", {2, 1});
    PutUnit(*this, "P_WhiteLily", {2, 6});
    PutUnit(*this, "P_LizardTails", {9, 6});
    PutUnit(*this, "P_WhiteLily", {8, 7});
    Fight();
    // Starting at 1 leaves room to heal, as healing lost at full health would spoil the sum.
    for (TowerBase* gun : {&first, &second, &both}) gun->SetHp(1);
    Run(24);
    // Without this check the sum below could also hold if the lily healed nothing.
    EXPECT_GT(second.Hp(), 1);
    EXPECT_EQ(both.Hp() - 1, first.Hp() - 1 + second.Hp() - 1);
}

TEST_F(Genes, ATentacleThatStopsAllHealingGivesItBack) {
    TowerBase& gun = Gun();
    GeneBase& tentacle = Gene({"P_EternalTentacle", "20,-1"});
    // 1 and -1 add up to a multiplier of 0. It has to return to 1 afterwards, which no division
    // could bring back from 0.
    EXPECT_EQ(gun.HealMultiplier(), 0);
    EXPECT_FLOAT_EQ(Stat(gun), 8);
    Remove(tentacle);
    EXPECT_EQ(gun.HealMultiplier(), 1);
}

TEST_F(Genes, ABloodPactEarnsFromGainedArmorAndNotFromLostArmor) {
    TowerBase& gun = Gun();
    Gene({"P_IronBloodfang", "10,1"});
    Gene({"P_BloodPact", "1,2"}, kAbove);
    Fight();
    // 50 armor makes five steps of 10, and the pact pays 2 coins for each, so 10 in all. The gun's
    // attack stays at 10.
    gun.AddArmor(50);
    Step(3);
    EXPECT_EQ(VirtualCoins(), 10);
    // Losing 20 armor must neither pay again nor take coins back.
    gun.SetArmor(30);
    Step(3);
    EXPECT_EQ(VirtualCoins(), 10);
    EXPECT_FLOAT_EQ(Stat(gun), 10);
}

TEST_F(Genes, ABloodPactIsPaidOnceForTheSameArmorInAFight) {
    TowerBase& gun = Gun();
    Gene({"P_IronBloodfang", "10,1"});
    Gene({"P_BloodPact", "1,2"}, kAbove);
    // These two stand far from the gun and are there to be removed, which changes the board's
    // links during the fight.
    GeneBase &first = Gene({"P_UniversalClay"}, {9, 6}), &second = Gene({"P_UniversalClay"}, {9, 4});
    Fight();
    gun.AddArmor(50);
    Step(3);
    EXPECT_EQ(VirtualCoins(), 10);
    Remove(first);
    EXPECT_EQ(VirtualCoins(), 10) << "after a death elsewhere";
    // The gun sleeps for 0.3 seconds. The second clay goes after 0.1, while it is still asleep,
    // and the next run lasts well past its waking.
    gun.StatusRuntime()->ApplyDisabledItem(&gun.Object(), 0.3f);
    Run(0.1);
    Remove(second);
    Run(0.5);
    EXPECT_EQ(VirtualCoins(), 10) << "after its own sleep, in which the links changed";
    // One more step of 10 armor pays 2 coins. This shows that the pact still works and has not
    // merely stopped paying.
    gun.AddArmor(10);
    Step(3);
    EXPECT_EQ(VirtualCoins(), 12);
    EXPECT_FLOAT_EQ(Stat(gun), 10);
}

TEST_F(Genes, AGunWakesWithAllThatItHadGathered) {
    const TowerBase& gun = Gun();
    GeneBase& whip = Gene({"P_BloodWhip", "4,2"});
    GeneBase& elsewhere = Gene({"P_UniversalClay"}, {9, 6});
    const auto stacks = [&] {
        return Services().DynamicGenes()->ResolveDynamicGeneProjectileStacks(&whip.Object(), &gun);
    };
    Fight();
    // 13 mana holds three full fours, worth 2 stacks each, so 6.
    GiveMana(whip, 13);
    ASSERT_EQ(stacks(), 6);
    gun.StatusRuntime()->ApplyDisabledItem(&gun.Object(), 0.3f);
    Step(2);
    // The links change while the gun sleeps. Its stacks read 0 then, but what was gathered has to
    // survive until it wakes.
    Remove(elsewhere);
    EXPECT_EQ(stacks(), 0);
    Run(0.5);
    EXPECT_EQ(stacks(), 6);
}

TEST_F(Genes, RoundsPayArmorAttackAndPrice) {
    TowerBase& gun = Tower({.id = "T_TestGun", .tags = {EItemTag::Nature}});
    Gene({"P_CoinAmulet", "10,3,5"});
    Gene({"P_WateringCan", "2"}, kAbove);
    SetCoins(25);
    Fight();
    // The armor is there once the fight has begun, while the attack is checked after its end.
    EXPECT_EQ(gun.Armor(), 5);
    EndFight();
    EXPECT_FLOAT_EQ(Stat(gun), 14);
}

TEST_F(Genes, BothAnchorsMultiplyOnceAndComeToRest) {
    TowerBase& gun = Gun();
    GeneBase& gravity = Gene({"P_GravityAnchor", "2"});
    GeneBase& astral = Gene({"P_AstralAnchor", "2,30,3"}, kAbove);
    Gene({"P_Guillotine", "4,10"}, kBelow);
    // Weight feeds the guillotine's bonus, so many frames pass to show that the anchors don't
    // multiply their own result again and again.
    Step(200);
    // The gun weighs 2, doubled by both anchors to 8. The guillotine gives 10 percent for every 4
    // of weight, so 20 percent and 12 attack.
    EXPECT_FLOAT_EQ(Weight(gun), 8);
    EXPECT_FLOAT_EQ(Stat(gun), 12);
    Fight();
    GiveMana(astral, 30);
    // 30 mana lifts the astral factor from 2 to 3 for this fight: 2 times 2 times 3 is 12. Without
    // the gravity anchor it is 6, and after the fight 4.
    EXPECT_FLOAT_EQ(Weight(gun), 12);
    Remove(gravity);
    EXPECT_FLOAT_EQ(Weight(gun), 6);
    EndFight();
    EXPECT_FLOAT_EQ(Weight(gun), 4);
}

TEST_F(Genes, ABlackHoleDriverGrowsWithEveryLoss) {
    GeneBase& driver = Gene({"P_BlackHoleDriver", "3"});
    const float weight = Weight(driver);
    // Two that become one are no loss.
    Drag(PutUnit(*this, "T_Pistol", {6, 5}), PutUnit(*this, "T_Pistol", {8, 5}));
    Run(1);
    // If the two pistols had not merged, the unchanged weight below would prove nothing.
    ASSERT_EQ(Ref(UnitOnCell({8, 5}))->Get<TowerBase>().ContentId(), "T_DoublePistol");
    EXPECT_FLOAT_EQ(Weight(driver), weight);
    Remove(Gun());
    EXPECT_FLOAT_EQ(Weight(driver), 5);
}

// ---- economy genes

TEST_F(Genes, ChargesRunOnlyInCombat) {
    TowerBase& gun = Gun();
    Gene({"P_Charger", "3,2"});
    Gene({"P_EnergyShield", "4,1"}, kAbove);
    // Three seconds would be enough for a first charge, so an attack of 10 shows that nothing
    // charges outside a fight.
    Run(3);
    EXPECT_FLOAT_EQ(Stat(gun), 10);
    Fight();
    // The charger adds 3 every 2 seconds: 13 after two and 16 after four.
    ASSERT_TRUE(RunUntil([&] { return Stat(gun) > 13; }, 4.1));
    Step(2);
    EXPECT_FLOAT_EQ(Stat(gun), 16);
    // The shield is due after 4 seconds as well and gives one armor per point of attack. 16 means
    // that it counted the charger's second gain.
    EXPECT_EQ(gun.Armor(), 16);
}

TEST_F(Genes, AnHourglassHurriesOnlyWhatIsAboveOrBelowIt) {
    const GeneBase& above = Gene({"P_Charger", "1,50"}, kAbove);
    const GeneBase& beside = Gene({"P_Charger", "1,50"}, kBeside);
    Gene({"P_AccelHourglass", "2"}, kHere);
    Fight();
    const auto remaining = [](const GeneBase& gene) {
        return Services().EconomyCharge()->TryGetSnapshot(&gene)->chargeRemaining;
    };
    // A charge of 50 seconds is nearly done after 2, which only the hourglass can explain. The
    // charger beside it has merely lost the time that passed.
    EXPECT_TRUE(RunUntil([&] { return remaining(above) <= 0.11f; }, 2.1));
    EXPECT_GT(remaining(beside), 47);
}

TEST_F(Genes, StackedHourglassesDontKeepEachOtherGoing) {
    const TowerBase& gun = Gun();
    Gene({"P_Charger", "1,50"}, kBeside);
    Gene({"P_AccelHourglass", "2"}, kBeside + Vector2Int{0, 1});
    Gene({"P_AccelHourglass", "2"}, kBeside + Vector2Int{0, 2});
    Fight();
    // Nine seconds hold four beats of 2 seconds, and each completes a charge worth 1 attack, so
    // 14. Hourglasses that hurried each other would give more.
    Run(9);
    EXPECT_FLOAT_EQ(Stat(gun), 14);
}

TEST_F(Genes, AMortgageSilencesAUnitAndCountsAsCoins) {
    TowerBase& gun = Gun();
    GeneBase& contract = Gene({"P_MortgageContract", "11,22,33,44,55"});
    Gene({"P_MortgageContract", "11,22,33,44,55"}, kAbove);
    EXPECT_TRUE(gun.IsMortgaged());
    // Two contracts on one gun count once: 11, not 22.
    EXPECT_EQ(VirtualCoins(), 11);
    Remove(contract);
    // The other contract carries the mortgage on. The coins go when the gun itself is gone.
    EXPECT_EQ(VirtualCoins(), 11);
    Remove(gun);
    EXPECT_EQ(VirtualCoins(), 0);
    EXPECT_EQ(Services().Mortgages()->RelationCount(), 0);
}

TEST_F(Genes, WealthFeedsTheMoneyTree) {
    TowerBase& gun = Gun();
    SetCoins(5);
    Gene({"P_MoneyTree", "10,10,2,100"});
    Gene({"P_GoldRing", "10"}, {5, 0});
    GeneBase& weight = Gene({"P_GoldenWeight", "7.5,2,3"}, {7, 0});
    // The ring is worth 10. The golden weight holds three full twos in its 7.5, worth 3 each, so 9
    // more.
    EXPECT_EQ(VirtualCoins(), 19);
    // 5 coins and 19 virtual ones make 24, which is two full tens and 2 attack.
    EXPECT_FLOAT_EQ(Stat(gun), 12);
    // All items grow heavier.
    WeightManager::SetGlobalPerUnitBonusWeight(2.5f);
    Step();
    // At a weight of 10 there are five twos worth 15, and with the ring 25.
    EXPECT_EQ(VirtualCoins(), 25);
    Remove(weight);
    // 5 coins and the ring's 10 leave one full ten.
    EXPECT_FLOAT_EQ(Stat(gun), 11);
}

TEST_F(Genes, ThePrincessShakesCoinsFromTheTreesThatSheWalksAcross) {
    const UnwatchedTime wait(*this);
    // A row without gaps, so that she earns sooner.
    for (const std::int32_t column : {1, 3, 5, 7, 9}) PutUnit(*this, "P_MoneyTree", {column, 1});
    const float first = UnitOnCell({1, 1})->GetPosition().x, last = UnitOnCell({9, 1})->GetPosition().x;
    StartEmptyFight(*this);
    // Set after the fight has begun, so that the final count holds what the walk earned and
    // nothing else.
    SetCoins(0);
    const PlayerController& princess = *PlayerController::MainPlayer();
    Find<PlayerController>().TeleportTo(UnitOnCell({1, 1})->GetPosition() - Vector2{2, 0});
    const auto walk = [&](char key, float to) {
        HoldKey(key);
        // Walking right ends beyond the mark and walking left ends before it. The key is released
        // even when the time runs out.
        const bool isThere = RunUntil([&] { return (princess.BodyPosition().x > to) == (key == 'd'); }, 10);
        ReleaseKey(key);
        return isThere;
    };
    // 200 crossings of five trees, each two tiles wide, make the 2000 tiles; 20 coins are to be
    // expected.
    for (int turn = 0; turn < 100; ++turn) {
        ASSERT_TRUE(walk('d', last + 1.5f));
        ASSERT_TRUE(walk('a', first - 1.5f));
    }
    // Coins still flying to the purse would be missing from the count.
    CoinManager::Instance()->CreditPickupsInFlight();
    // One for each hundred of 2000 tiles. Luck alone leaves these bounds once in a thousand times.
    EXPECT_GE(CoinManager::Instance()->Coin(), 8);
    EXPECT_LE(CoinManager::Instance()->Coin(), 36);
}

TEST_F(Genes, ALuckyKeyOpensASafeTwiceWhenTheShopOpens) {
    // All the odds lie on the second prize, and the key below works at 100 percent, so luck plays
    // no part.
    GeneBase& safe = Gene({"P_Safe", "0,100,0,0,0"}, kHere);
    Gene({"P_LuckyKey", "100"});
    Gene({"P_SafeKey"}, kAbove);
    Fight();
    EndFight();
    Run(1);
    const auto items = StorageBoxController::Instance()->Items();
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items[0]->ID(), "P_GoldRing");
    // Both openings are used up, so opening it by hand is refused.
    EXPECT_FALSE(Services().EconomyCharge()->OpenSafe(&safe.Object()));
}

// ---- genes that work across the board

TEST_F(Genes, OnlyOneCrownOfAKindArmsTheTowerThatItFaces) {
    TowerBase& gun = Gun();
    // Read from the gun, so that the test doesn't depend on its usual number of bullets.
    const float bullets = Stat(gun, EUnitProperty::BulletNum);
    Gene({"P_CrownofGuns", "2"}, kBeside);
    // The crown beside the gun doesn't face it and adds nothing; the one above it does.
    EXPECT_FLOAT_EQ(Stat(gun, EUnitProperty::BulletNum), bullets);
    GeneBase& crown = Gene({"P_CrownofGuns", "2"}, kAbove);
    EXPECT_FLOAT_EQ(Stat(gun, EUnitProperty::BulletNum), bullets + 2);
    Remove(crown);
    EXPECT_FLOAT_EQ(Stat(gun, EUnitProperty::BulletNum), bullets);
}

TEST_F(Genes, AHubHurtsWhoeverStandsAgainstTheLaserBetweenItsGuns) {
    for (const char* id : {"Common", "B_SwordHero"}) {
        SCOPED_TRACE(id);
        StartOnOpenBoard(*this);
        // A column at the right edge, to which he comes from outside.
        for (const Vector2Int cell : {Vector2Int{11, 2}, {11, 4}})
            Gun(cell).attackSolver->SuppressAutomaticAttacks();
        GeneBase& hub = Gene({"P_IRLaser", "50,0.25"}, {11, 3});
        // A hub with ordinary health might fall before the second of measuring is over.
        hub.SetMaxHp(kDummyHealth);
        hub.SetHp(kDummyHealth);
        Fight();
        EnemyBase& attacker = PutEnemy(*this, id, hub.Transform().Position().XY() + Vector2{2, 0});
        attacker.FillHpTo(kDummyHealth);
        const EnemyBase& far = DummyNear(hub, {1.6f, 1.5f});
        // Damage to the hub tells that the attacker has arrived and stands against it.
        ASSERT_TRUE(RunUntil([&] { return hub.Hp() < kDummyHealth; }, 8));
        const std::int64_t before = HealthLost(attacker);
        Run(1);
        SavePicture("laser_hub");
        // Half of an attack of 10, four times a second, is 20. The tolerance allows for one beat
        // more or less.
        EXPECT_NEAR(static_cast<double>(HealthLost(attacker) - before), 20, 5);
        // This dummy stands near the hub but off the line between the guns.
        EXPECT_EQ(HealthLost(far), 0);
    }
}

TEST_F(Genes, AShotThroughALensHitsHarder) {
    TowerBase& gun = Gun(kFarSide);
    GeneBase& lens = Gene({"P_FocusLens", "50"});
    Fight();
    const EnemyBase& dummy = DummyNear(gun, {-3, 0});
    ASSERT_TRUE(RunUntil([&] { return HealthLost(dummy) > 0; }, 3));
    // 10 and half as much again. The next shot, without the lens, adds a plain 10 and makes 25.
    EXPECT_EQ(HealthLost(dummy), 15);
    Remove(lens);
    ASSERT_TRUE(RunUntil([&] { return HealthLost(dummy) > 15; }, 3));
    EXPECT_EQ(HealthLost(dummy), 25);
}

// ---- mana

TEST_F(Genes, ManaTellsWhatWasReallySpentAndARestoreIsNoGain) {
    TowerBase& gun = Gun();
    std::vector<std::int32_t> deltas;
    const Subscription listening = Services().ManaChanges()->SubscribeDelta(
        [&](SceneObject*, std::int32_t delta, std::int32_t) { deltas.push_back(delta); });
    for (const std::int32_t amount : {3, 0, -5, -1}) GiveMana(gun, amount);
    Services().ManaResources()->Restore(&gun.Object(), 9);
    // Of the -5 only 3 could be spent. The 0 and the -1 on empty mana are not reported, and
    // neither is the restore to 9.
    EXPECT_EQ(deltas, (std::vector{3, -3}));
    EXPECT_EQ(Mana(gun), 9);
}

TEST_F(Genes, ManaBecomesCoinsWeightAndAttack) {
    TowerBase& gun = Gun();
    GeneBase& can = Gene({"P_ManaWateringCan", "20,3"});
    GeneBase& gold = Gene({"P_ManaGoldOrb", "10,2,15"}, {5, 0});
    GeneBase& lead = Gene({"P_LeadManaOrb", "2,10,1.5"}, {7, 0});
    // Given before the fight, this mana must not count: together with the 70 below it would make
    // 24 attack instead of 9.
    GiveMana(can, 100);
    GiveMana(gold, 47);
    // 47 mana holds four full tens, worth 2 coins each.
    EXPECT_EQ(VirtualCoins(), 8);
    const float weight = Weight(lead);

    Fight();
    GiveMana(can, 70);
    GiveMana(lead, 25);
    // 25 mana holds two full tens, worth 1.5 of weight each. That weight is gone after the fight.
    EXPECT_FLOAT_EQ(Weight(lead), weight + 3);
    // 70 mana holds three full twenties, worth 3 each. They stay pending until the fight ends and
    // then turn 10 attack into 19.
    EXPECT_EQ(Services().ManaRuntime()->ManaGenes()->TryGetManaWateringCanPendingAttack(&can.Object()), 9);
    EndFight();
    EXPECT_FLOAT_EQ(Stat(gun), 19);
    EXPECT_FLOAT_EQ(Weight(lead), weight);
}

TEST_F(Genes, AnAlchemicPotPaysAHugeGainAtOnce) {
    GeneBase& pot = Gene({"P_GoldenAlchemicPot", "10,1"});
    SetCoins(0);
    // One coin for 10 mana makes 200 million, so the purse has to stop at its upper bound.
    GiveMana(pot, 2'000'000'005);
    CoinManager::Instance()->CreditPickupsInFlight();
    EXPECT_EQ(CoinManager::Instance()->Coin(), CoinManager::Instance()->coinRange.y);
}

TEST_F(Genes, ABlightedOrbSettlesThePoisonOfACrown) {
    TowerBase& gun = Gun();
    Gene({"P_BlightCrown", "5"}, kAbove);
    const GeneBase& orb = Gene({"P_BlightedManaOrb", "30,1"});
    Fight();
    EnemyBase& dummy = DummyNear(gun);
    // A settlement needs poison on the target, which the crown brings through the gun's shots.
    ASSERT_TRUE(RunUntil([&] { return Services().PoisonRuntime()->GetPoisonStack(&dummy) > 0; }, 3));
    // 35 mana pays for one charge of 30, so the second attack finds none left.
    Services().ManaResources()->AddMana(&gun.Object(), 35);
    const ManaGeneRuntimeService& genes = *Services().ManaRuntime()->ManaGenes();
    const std::int64_t before = HealthLost(dummy);
    EXPECT_TRUE(genes.TryConsumeBlightedManaSettlement(&gun, orb.Object().InstanceId(), 1, &dummy));
    EXPECT_GT(HealthLost(dummy), before);
    EXPECT_FALSE(genes.TryConsumeBlightedManaSettlement(&gun, orb.Object().InstanceId(), 2, &dummy));
}

TEST_F(Genes, ABlightedOrbKeepsItsChargesForTheNextFight) {
    TowerBase& gun = Gun();
    const GeneBase& orb = Gene({"P_BlightedManaOrb", "30,2"});
    Fight();
    // 30 mana gives two charges here, earned in the first fight and spent in the second.
    GiveMana(gun, 30);
    EndFight();
    Fight();
    EnemyBase& dummy = DummyNear(gun);
    const ManaGeneRuntimeService& genes = *Services().ManaRuntime()->ManaGenes();
    int settlements = 0;
    for (int attack = 1; attack <= 3; ++attack) {
        // Fresh poison before every attack, so that the third fails for want of a charge and not
        // of poison.
        Services().PoisonRuntime()->TryApplyPoison(&dummy, &gun, &gun.Object(), 100, 100, 1);
        settlements +=
            genes.TryConsumeBlightedManaSettlement(&gun, orb.Object().InstanceId(), attack, &dummy);
    }
    EXPECT_EQ(settlements, 2);
}

TEST_F(Genes, PhantomsThatLastEarnManaForTheBoxAndItsGun) {
    TowerBase& gun = Gun();
    GeneBase& box = Gene({"P_PhantomManaBox", "6,3,5,2,1"});
    Fight();
    ASSERT_TRUE(RunUntil([] { return Services().Guards()->CountAllActivePhantoms() == 3; }, 7));
    Run(4.5);
    EXPECT_EQ(Mana(box), 6);
    EXPECT_EQ(Mana(gun), 6);
    Remove(box);
    // Taking the box away dismisses the phantoms that are still there.
    EXPECT_EQ(Services().Guards()->CountAllActivePhantoms(), 0);
}

TEST_F(Genes, AShadowBellKeepsTheManaThatMadeNoWholeStep) {
    GeneBase& bell = Gene({"P_ShadowBell", "12,0.5"});
    Fight();
    GiveMana(bell, 30);
    // 30 mana makes two full steps of 12, worth 0.5 each, and 6 are left over. Another 6 complete
    // the third step.
    EXPECT_FLOAT_EQ(bell.UnitState()->ShadowBellDurationGrowthBonus(), 1);
    GiveMana(bell, 6);
    EXPECT_FLOAT_EQ(bell.UnitState()->ShadowBellDurationGrowthBonus(), 1.5f);
}

TEST_F(Genes, AnEnergyCellArmsItsNeighbourUntilItIsGone) {
    TowerBase& gun = Gun();
    GeneBase& cell = Gene({"P_EnergyCell", "20,0.5"});
    // 20 percent on an attack of 10.
    EXPECT_FLOAT_EQ(Stat(gun), 12);
    Remove(cell);
    EXPECT_FLOAT_EQ(Stat(gun), 10);
}

TEST_F(Genes, TheWaysOfALinkAreShownForAMoment) {
    Gun();
    Gene({"P_MidasStone", "10,5"});
    const SceneObject& lines = Find<LinkDisplayer>().Object();
    // The path is entered by hand, so the drawing doesn't depend on how links are found.
    LinkManager::Instance()->AllLinksP2P[kBeside] = {kHere};
    LinkManager::Instance()->DrawUnitPath(UnitOnCell(kBeside));
    LinkManager::Instance()->ShowUnitOutline(UnitOnCell(kBeside));
    Step(2);
    EXPECT_EQ(lines.ChildCount(), 1);
    SavePicture("link_paths");
    // Long enough for the line to fade without being told to.
    Run(3.2);
    EXPECT_EQ(lines.ChildCount(), 0);
}

// ---- traps

TEST_F(Genes, AMineStrikesAllAroundWhenOneStepsOnItAndWearsOut) {
    TowerBase& mine = Tower({"T_BasicMine", "5,3,3"});
    Fight();
    EnemyBase& near = DummyNear(mine, {0, 2.5f});
    Run(1);
    // The dummy is within reach of the blast but not on the mine, so nothing may happen yet.
    EXPECT_EQ(HealthLost(near), 0);
    Strike(mine, near, 40);
    // A blow from an enemy doesn't wear the mine down; going off does, by 5.
    EXPECT_EQ(mine.Hp(), 100);

    // This one steps on the mine, yet the damage is checked on the one standing further off. It
    // takes three times the attack of 10.
    DummyNear(mine, {0.1f, 0});
    ASSERT_TRUE(RunUntil([&] { return HealthLost(near) > 0; }, 1));
    EXPECT_EQ(HealthLost(near), 30);
    EXPECT_EQ(mine.Hp(), 95);
}

TEST_F(Genes, ADyingTerminatorSetsOffEveryMineAndSpikesGrowFromIt) {
    TowerBase& terminator = Tower({"T_ChainTerminator", "5,3,3"});
    Tower({"T_BasicMine", "5,2,3"}, kBeside);
    const TowerBase& spike = Tower({"T_FracturedSpike", "1,4"}, kAbove);
    Fight();
    // Stands where both blasts reach it.
    const EnemyBase& dummy = DummyNear(terminator, {2.5f, 1.5f});
    Remove(terminator);
    // The terminator strikes for three times 10 and the mine beside it for twice 10.
    EXPECT_EQ(HealthLost(dummy), 50);
    EXPECT_FLOAT_EQ(Stat(spike), 14);
}

}  // namespace
}  // namespace game
