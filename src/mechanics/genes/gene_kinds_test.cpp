// Each dynamic, economy and mana gene, with numbers that are easy to follow.

#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/poison_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/genes/plunder_debt_service.h"
#include "mechanics/towers/guard_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "seeds/seed_manager.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

using enum EUnitProperty;

class GeneKinds : public MechanismFixture {
protected:
    static constexpr Vector2Int kBelow{1, 0};
    static constexpr Vector2 kFallow{4, 3};

    TowerBase& Gun(Vector2Int cell = kHere) { return Tower({.id = "T_TestGun"}, cell); }
    static DynamicGeneRuntimeService& Dynamic() { return *Services().DynamicGenes(); }
    static ManaGeneRuntimeService& ManaGenes() { return *Services().ManaRuntime()->ManaGenes(); }
    static std::int32_t VirtualCoins() { return VirtualCoinManager::TotalVirtualCoin(); }
    static std::int32_t Phantoms() { return Services().Guards()->CountAllActivePhantoms(); }
    // Activates all the seeds that the manager lists, not just the new ones. The handles are
    // gathered first, so that the loop does not walk a list that activation may change.
    static void Ripen(int count) {
        Sow(kFallow, count);
        std::vector<SeedHandle> seeds;
        SeedManager::Instance()->GetAllSeedsNonAlloc(seeds);
        for (const SeedHandle seed : seeds) SeedManager::Instance()->ActivateSeedFromStoredSource(seed);
    }
    // Leaves the enemy with 1 health and freezes it before time runs, so that the first hit kills
    // it while frozen. It waits for an empty field, so no other enemy may be there. A failed
    // ASSERT leaves just this helper, and the test goes on.
    void KillFrozen(const TowerBase& gun) {
        EnemyBase& enemy = DummyNear(gun, {-2, 0});
        enemy.FillHpTo(1);
        Freeze(enemy);
        ASSERT_TRUE(RunUntil([] { return EnemiesOnField().empty(); }, 3));
    }
};

// ---- dynamic genes

TEST_F(GeneKinds, LiveBonusesFollowWhatTheyMeasureAndEndWithTheirGene) {
    using Act = std::function<void(TowerBase&, GeneBase&)>;
    const Act weigh = [](TowerBase& gun, GeneBase&) { WeightManager::AddBonusWeight(&gun.Object(), 9); };
    // Each row is a gene, what happens to it or its gun, and the stat that must follow. The two
    // reactor rows sit on either side of a threshold: 31 health leaves the attack at 10, while 30
    // already raises it to 15. The two engine rows differ just in their last value, which holds
    // the range at 5 instead of 5.5.
    const struct {
        TestUnit gene;
        Act act;
        EUnitProperty property;
        float value;
    } rows[] = {
        {{"P_FruitBasket", "2,10"}, [](auto&, auto&) { Ripen(5); }, Atk, 12},
        {{"P_MartyrsGear", "20,10"}, [](auto&, GeneBase& gene) { gene.SetHp(35); }, Atk, 13},
        {{"P_OverheatedReactor", "30,50"}, [](TowerBase& gun, auto&) { gun.SetHp(31); }, Atk, 10},
        {{"P_OverheatedReactor", "30,50"}, [](TowerBase& gun, auto&) { gun.SetHp(30); }, Atk, 15},
        {{"P_SpaceEngine", "3,0.5,9"}, weigh, AttackRange, 5.5f},
        {{"P_SpaceEngine", "3,0.5,1"}, weigh, AttackRange, 5},
        {{"P_Guillotine", "4,10"}, weigh, Atk, 12},
        {{"P_Rangefinder", "2,10"},
         [](TowerBase& gun, auto&) {
             PlayerController::MainPlayer()->TeleportTo(gun.Transform().Position().XY() + Vector2{0, 5});
         },
         Atk,
         12},
        {{"P_IronBloodfang", "10,5"}, [](TowerBase& gun, auto&) { gun.AddArmor(25); }, AttackSpeed, 2.2f},
    };
    StartEmptyFight(*this);
    for (const auto& [unit, act, property, value] : rows) {
        SCOPED_TRACE(unit.id + " " + unit.values);
        TowerBase& gun = Gun();
        const float plain = Stat(gun, property);
        // The gene is placed before the act, so a bonus that is measured once on placement would
        // miss the change and fail.
        GeneBase& gene = Gene(unit);
        act(gun, gene);
        Step(3);
        EXPECT_FLOAT_EQ(Stat(gun, property), value);
        Remove(gene);
        EXPECT_FLOAT_EQ(Stat(gun, property), plain);
        // All rows share one fight, so the field must be emptied or the next gun would be measured
        // with leftovers beside it.
        ClearField();
    }
}

TEST_F(GeneKinds, AFightBeginsWithArmorAndManaAndEndsWithGrowth) {
    TowerBase& gun = Gun();
    const GeneBase& glass = Gene({"P_TemperedGlass", "50"});
    Gene({"P_CoinCoil", "10,4"}, kAbove);
    Gene({"P_GlassWateringCan", "8,1.5"}, kBelow);
    const auto& precious = PutUnit(*this, "T_FireGun", {7, 0}).Get<TowerBase>();
    const float price = precious.Reward();
    Gene({"P_ValuationCube", "3"}, {6, 0});
    const TowerBase& cheap = Gun({5, 0});
    CoinManager::Instance()->SetCoin(25);
    // Read before the fight, since the armor at its start is expected to be half of it. The cast
    // below cuts the fraction: a total of 7 would give 3.
    const float total = WeightManager::GetTotalWeight();
    Fight();
    EXPECT_EQ(gun.Armor(), static_cast<int>(total / 2));
    EXPECT_EQ(glass.Armor(), 0);
    EXPECT_EQ(Mana(gun), 8);
    // Replaces the armor from the start, which hangs on the weight of the field, by a known amount
    // before the growth at the end is checked.
    gun.SetArmor(20);
    EndFight();
    EXPECT_FLOAT_EQ(Stat(gun), 13);
    EXPECT_FLOAT_EQ(precious.Reward(), price + 3);
    EXPECT_FLOAT_EQ(cheap.Reward(), 3);
}

TEST_F(GeneKinds, FrozenKillsPayCoinsAndRageForOneFightAndDamageForGood) {
    const TowerBase& gun = Gun();
    Gene({"P_ColdVault", "4,3"});
    Gene({"P_BloodIcePick", "5,1"}, kAbove);
    Gene({"P_IcePiercer", "1,2,50"}, kBelow);
    EXPECT_EQ(VirtualCoins(), 4);
    Fight();
    KillFrozen(gun);
    KillFrozen(gun);
    // Two kills at 3 coins each on top of the 4 from before the fight: 4 + 2 * 3 = 10.
    EXPECT_EQ(VirtualCoins(), 10);
    EXPECT_FLOAT_EQ(Stat(gun), 11);
    EndFight();
    EXPECT_EQ(VirtualCoins(), 4);
    EXPECT_FLOAT_EQ(Stat(gun), 10);

    // The second fight shows what was kept. The attack is back at 10, yet the first hit on a
    // frozen enemy takes 15.
    Fight();
    EnemyBase& enemy = DummyNear(gun, {-2, 0});
    Freeze(enemy);
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }, 3));
    EXPECT_EQ(HealthLost(enemy), 15);
}

TEST_F(GeneKinds, EveryDeathArmorsTheUnitsAtASoulCage) {
    const TowerBase& wall = Plain(kHere);
    Gene({"P_SoulCage", "100,3"}, kAbove);
    Fight();
    // No gun is on the field, so the dummy is killed by a blow of its full health.
    HitEnemy(DummyNear(wall, {-3, 2}), kDummyHealth);
    Step(12);
    SavePicture("gene_soul_cage");
    EXPECT_TRUE(RunUntil([&] { return wall.Armor() == 3; }, 3));
}

TEST_F(GeneKinds, OverhealBecomesWeightAndCoinsUntilTheFightEnds) {
    GeneBase &ingot = Gene({"P_BloodleadIngot", "10,1.5"}),
             &fang = Gene({"P_MidasBloodfang", "10,1"}, kAbove);
    const auto overheal = [&](std::int32_t amount) {
        ingot.RecoverHp(amount);
        fang.RecoverHp(amount);
    };
    // Healing before the fight must not count. With these 50 the sum would be 75, and the fang
    // would give 7 coins instead of 2.
    overheal(50);
    Fight();
    // The heals add up: 7 + 18 = 25 holds two full tens. If the first 7 were dropped, 18 alone
    // would make just one.
    overheal(7);
    overheal(18);
    EXPECT_FLOAT_EQ(Weight(ingot), 5);
    EXPECT_EQ(VirtualCoins(), 2);
    EndFight();
    EXPECT_FLOAT_EQ(Weight(ingot), 2);
    EXPECT_EQ(VirtualCoins(), 0);
}

TEST_F(GeneKinds, ManaBecomesLifeStealAndBouncesForOneFight) {
    const TowerBase& gun = Gun();
    GeneBase &whip = Gene({"P_BloodWhip", "4,2"}), &paddle = Gene({"P_SagePaddle", "1,5,1,3"}, kAbove);
    const auto stacks = [&](const GeneBase& gene) {
        return Dynamic().ResolveDynamicGeneProjectileStacks(&gene.Object(), &gun);
    };
    Fight();
    GiveMana(paddle, 12);
    // The paddle's count outlasts a change of the links.
    Gun(kBelow);
    EXPECT_EQ(stacks(paddle), 2);
    // The first 12 mana made two stacks, one for each full 5. By that rule 62 would make twelve,
    // but the count stops at 3.
    GiveMana(paddle, 50);
    GiveMana(whip, 13);
    EXPECT_EQ(stacks(paddle), 3);
    EXPECT_EQ(stacks(whip), 6);
    EndFight();
    EXPECT_EQ(stacks(paddle) + stacks(whip), 0);
}

TEST_F(GeneKinds, PlantsFeedOnSeedsAndFeedTheFruit) {
    TowerBase& gun = Gun();
    Gene({"P_BouquetVase", "3,2,5"});
    Gene({"P_GrowthHormone", "60"}, kAbove);
    Gene({"P_RainforestCycler", "2,5,20"}, kBelow);
    Gene({"P_FrozenBloom", "1.5"}, {0, 1});
    const GeneBase& tree = Gene({"P_YggdrasilSeed", "50"}, {7, 0});
    EXPECT_FLOAT_EQ(Weight(tree), 0);
    Fight();
    Sow(kFallow, 7, &gun);
    Step(2);
    // Seven seeds hold two full groups of 3, each worth 2 attack: 10 + 2 * 2 = 14.
    EXPECT_FLOAT_EQ(Stat(gun), 14);
    EXPECT_FLOAT_EQ(Weight(tree), 3.5f);
    Sow(kFallow, 9, &gun);
    Step(2);
    // Now 16 seeds make five groups, which would be worth 10, but the gain stops at 5.
    EXPECT_FLOAT_EQ(Stat(gun), 15);

    // The armor adds to the 60 of the hormone: 5 armor holds two full pairs at 5 each, which makes
    // 70. With 55 armor the addition stops at 20, which makes 80.
    gun.AddArmor(5);
    EXPECT_FLOAT_EQ(Dynamic().ResolveGeneFruitDamageBonus(&gun), 70);
    gun.AddArmor(50);
    EXPECT_FLOAT_EQ(Dynamic().ResolveGeneFruitDamageBonus(&gun), 80);
    EXPECT_FLOAT_EQ(Dynamic().ResolveGeneFruitFreezeDuration(&gun), 1.5f);
}

TEST_F(GeneKinds, PhantomsAreWorthCoinsAndWeightAndGrowAttackWhenTheyEnd) {
    const TowerBase& gun = Gun();
    Gene({"P_GildedShadow", "4,2,1,100,1,3"});
    Gene({"P_PhantomRecycler", "2"}, kAbove);
    const GeneBase& weight = Gene({"P_PhantomWeight", "1,4,2,1.5"}, kBelow);
    Fight();
    ASSERT_TRUE(RunUntil([] { return Phantoms() > 0; }, 5));
    // The wait ends with the first phantom; two more steps let the second one appear before they
    // are counted.
    Step(2);
    EXPECT_EQ(Phantoms(), 2);
    EXPECT_EQ(VirtualCoins(), 6);
    EXPECT_FLOAT_EQ(Weight(weight), 10);
    ASSERT_TRUE(RunUntil([] { return Phantoms() == 0; }, 3));
    // Two phantoms have ended and left 2 attack each: 10 + 2 * 2 = 14.
    EXPECT_FLOAT_EQ(Stat(gun), 14);
    EXPECT_FLOAT_EQ(Weight(gun), 3.5f);

    // Waits for a fresh pair, so that the fight ends while both are alive. They bring 14 + 2 * 2 =
    // 18; counted twice, they would bring 22.
    ASSERT_TRUE(RunUntil([] { return Phantoms() == 2; }, 5));
    EndFight();
    EXPECT_FLOAT_EQ(Stat(gun), 18) << "Those that are left at the end count too, and once.";
    EXPECT_EQ(VirtualCoins(), 0);
}

TEST_F(GeneKinds, LizardTailsHealGenesToo) {
    GeneBase& hurt = Gene({"P_UniversalClay"}, kHere);
    Gene({"P_LizardTails", "1,2"});
    Fight();
    hurt.SetHp(50);
    // Slightly more than two seconds, so that the second healing does not hang on the exact frame:
    // 50 + 2 * 2 = 54.
    Run(2.05);
    EXPECT_EQ(hurt.Hp(), 54);
}

TEST_F(GeneKinds, APledgedGeneGivesNothingUntilItIsFree) {
    const TowerBase& gun = Gun();
    CoinManager::Instance()->SetCoin(20);
    Gene({"P_MidasStone", "10,5"});
    GeneBase& contract = Gene({"P_MortgageContract", "1,1,1,1,1"}, {3, 1});
    EXPECT_FLOAT_EQ(Stat(gun), 10);
    // The stone is not placed anew. Its bonus must return by itself once the contract no longer
    // holds it.
    Remove(contract);
    EXPECT_FLOAT_EQ(Stat(gun), 11);
}

// ---- economy genes

TEST_F(GeneKinds, AResonatorAnswersTheChargeAboveIt) {
    Gene({"P_Resonator", "5"}, kHere);
    Gene({"P_EnergyShield", "1,2"}, kAbove);
    Gene({"P_EnergyShield", "1,1"}, kBelow);
    const GeneBase& beside = Gene({"P_Charger", "1,100"});
    const auto remaining = [&] {
        return Services().EconomyCharge()->TryGetSnapshot(&beside)->chargeRemaining;
    };
    Fight();
    // Time alone would need three seconds to get below 97, so it is the jump that ends the wait.
    // After two seconds the shield above completes and takes 98 down to 93. If the shield below
    // counted too, the jump would come after one second and leave 94.
    ASSERT_TRUE(RunUntil([&] { return remaining() < 97; }, 3));
    EXPECT_NEAR(remaining(), 100 - 2 - 5, 0.05f);
}

TEST_F(GeneKinds, AnEnergyCellShortensAChargeByThreeFifthsAtMost) {
    const TowerBase& slow = Tower({.id = "T_TestSlow", .chargeSeconds = 3});
    const TowerBase& quick = Tower({.id = "T_TestQuick", .chargeSeconds = 0.5f}, {3, 1});
    GeneBase& cell = Gene({"P_EnergyCell", "20,1"});
    EXPECT_FLOAT_EQ(Stat(slow, LoadDuration), 2);
    // A full second off would leave less than nothing. Two fifths of the charge must remain: 0.5 *
    // 0.4 = 0.2.
    EXPECT_NEAR(Stat(quick, LoadDuration), 0.2f, 0.001f);
    Remove(cell);
    EXPECT_FLOAT_EQ(Stat(slow, LoadDuration), 3);
}

TEST_F(GeneKinds, ManyEnergyCellsBesideOneGunComeToRest) {
    const TowerBase& gun = PutTower(*this, "T_ChargeGun", {2, 2});
    const float alone = Stat(gun);
    int cells = 0;
    // Surrounds the gun with cells on each free side. UnitOnCell skips the gun's own cells and
    // those already filled, so no place is used twice.
    for (const Vector2Int cell : CellsHeldBy(*gun.gridUnit))
        for (const Vector2Int step : {Vector2Int{1, 0}, {-1, 0}, {0, 1}, {0, -1}})
            if (!UnitOnCell(cell + step)) {
                PutUnit(*this, "P_EnergyCell", cell + step);
                ++cells;
            }
    // A gun on a single cell has just four sides, so more than four cells prove that this one
    // covers several.
    EXPECT_GT(cells, 4);
    // The bonuses add up and do not compound: five cells would double the attack.
    EXPECT_NEAR(Stat(gun), alone * (1 + 0.2f * static_cast<float>(cells)), 0.01f);
    Fight();
    const EnemyBase& dummy = DummyNear(gun, {0, 2});
    EXPECT_TRUE(RunUntil([&] { return HealthLost(dummy) > 0; }, 3));
}

TEST_F(GeneKinds, DebtsOfPlunderersLastUntilTheFightEnds) {
    Fight();
    PlunderDebtService debts;
    // The debts add up to 8, and the 0 must do no harm: 20 - 8 = 12 coins are left to spend. The
    // service lives until the test ends, so it is the end of the fight that must clear them.
    for (const std::int32_t debt : {5, 0, 3}) debts.Register(debt);
    CoinManager::Instance()->SetCoin(20);
    EXPECT_EQ(VirtualCoinManager::EffectiveCoin(), 12);
    WinFight(*this);
    EXPECT_EQ(VirtualCoins(), 0);
}

TEST_F(GeneKinds, ADominionCrownCountsTheGuards) {
    const TowerBase& gun = Gun();
    Gene({"P_DominionCrown", "2"}, kAbove);
    EXPECT_FLOAT_EQ(Stat(gun, BulletNum), 1);
    PutUnit(*this, "T_StdSentry", {4, 0});
    GridUnit& second = PutUnit(*this, "T_StdSentry", {7, 0});
    // Two guards bring two bullets each on top of the gun's own: 1 + 2 * 2 = 5. No step is run in
    // between, so the count must follow at once.
    EXPECT_FLOAT_EQ(Stat(gun, BulletNum), 5);
    Remove(second.Get<TowerBase>());
    EXPECT_FLOAT_EQ(Stat(gun, BulletNum), 3);
}

// ---- mana genes

TEST_F(GeneKinds, BlightAndManafireGrowUpToTheirLimit) {
    const TowerBase& gun = Gun();
    GeneBase &blight = Gene({"P_Manablight", "1,10,2,3"}),
             &fire = Gene({"P_ManafireTNT", "1,25,5,3,10"}, {7, 0});
    GiveMana(blight, 25);
    GiveMana(fire, 12);
    EXPECT_FLOAT_EQ(ManaGenes().ResolveManafireTNTBonusDamagePercent(&fire.Object()), 6);
    // By the rule of 3 percent for each full 5 mana, 112 would give 66, but the bonus stops at 10.
    GiveMana(fire, 100);
    EXPECT_FLOAT_EQ(ManaGenes().ResolveManafireTNTBonusDamagePercent(&fire.Object()), 10);
    Fight();
    const EnemyBase& enemy = DummyNear(gun, {-2, 0});
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }, 3));
    // The 25 mana holds two full tens, each worth 2 stacks on top of the first one.
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(&enemy), 1 + 2 * 2);
}

TEST_F(GeneKinds, ManaFruitsShareOneAwardAtThePaceOfTheOldest) {
    const TowerBase& between = Gun();
    const GeneBase &first = Gene({"P_ManaFruit", "3,5"}), &second = Gene({"P_ManaFruit", "1,100"}, kAbove);
    const TowerBase& apart = Gun({7, 0});
    Fight();
    Ripen(2);
    EXPECT_EQ(Mana(first), 0);
    // The two seeds from before must still count: 2 + 5 = 7 holds two full threes, which pay 5
    // mana each. Five seeds alone would pay once. The second fruit's own 100 for a single seed
    // must not show up, as the first one sets the pace.
    Ripen(5);
    Step(2);
    for (const FieldItem* unit : std::initializer_list<const FieldItem*>{&first, &second, &between})
        EXPECT_EQ(Mana(*unit), 10);
    EXPECT_EQ(Mana(apart), 0);
}

TEST_F(GeneKinds, ANestKeepsItsGuardAtHomeAndStrengthensItForOneFight) {
    GeneBase& nest = Gene({"P_ManaNest", "20,10"}, kHere);
    const auto& guard = PutUnit(*this, "T_StdSentry", kBeside).Get<TowerBase>();
    const TowerBase& gun = Gun(kAbove);
    const float attack = Stat(guard);
    StartEmptyFight(*this);
    Run(1.5);
    EXPECT_LT(
        Distance(guard.BodyVisualRenderer()->Transform().Position().XY(), guard.Transform().Position().XY()),
        0.5f);
    // Two full twenties at 10 percent each raise the guard's attack to 1.2 times. The gun, which
    // is no guard, stays at 10.
    GiveMana(nest, 50);
    EXPECT_FLOAT_EQ(Stat(guard), attack * 1.2f);
    EXPECT_FLOAT_EQ(Stat(gun), 10);
    EndFight();
    EXPECT_FLOAT_EQ(Stat(guard), attack);
}

TEST_F(GeneKinds, TheLoudestShadowBellLetsPhantomsLastLonger) {
    Gun();
    Gene({"P_ShadowMaker", "8,1"});
    GiveMana(Gene({"P_ShadowBell", "10,0.5"}, kAbove), 25);
    GiveMana(Gene({"P_ShadowBell", "10,1"}, kBelow), 25);
    Fight();
    ASSERT_TRUE(RunUntil([] { return Phantoms() == 1; }));
    // The stronger bell adds 2 seconds to a life of 1, so the phantom is alive at 2.9 and gone at
    // 3.1. If the weaker bell's 1 second were added too, it would still be there.
    Run(2.9);
    EXPECT_EQ(Phantoms(), 1);
    Run(0.2);
    EXPECT_EQ(Phantoms(), 0);
}

TEST_F(GeneKinds, EachChargeOfABlightedOrbSettlesOneShotThatMeetsPoison) {
    TowerBase& gun = Gun();
    Gene({"P_BlightedManaOrb", "30,2"});
    Fight();
    GiveMana(gun, 20);
    // Neither gift fills the orb alone, but 20 + 15 passes the 30 it needs.
    GiveMana(gun, 15);
    // Lost, since the orb is charged.
    GiveMana(gun, 100);
    EnemyBase& enemy = DummyNear(gun, {-2, 0});
    Run(2);
    int settlements = 0;
    // Four rounds, more than the two that may settle, so that a surplus would show. The poison is
    // renewed each time, so that each shot meets some, and a loss above 2000 marks a settlement.
    for (int shot = 0; shot < 4; ++shot) {
        Services().PoisonRuntime()->TryApplyPoison(&enemy, &gun, &gun.Object(), 100, 100, 1);
        const std::int64_t before = HealthLost(enemy);
        Run(0.5);
        settlements += HealthLost(enemy) - before > 2000;
    }
    EXPECT_EQ(settlements, 2);
}

// ---- mana towers

TEST_F(GeneKinds, AnAstralAegisEarnsArmorThatAddsTracks) {
    TowerBase& aegis = Tower({"T_AstralAegis", "4,4,1,3"}, {2, 4});
    const TowerBase& neighbour = Plain({3, 4});
    const auto tracks = [&] { return Services().ManaRuntime()->ManaMechanics()->GetOrbitTrackCount(&aegis); };
    Fight();
    EXPECT_EQ(tracks(), 1);
    // With 1 health left the enemy dies at the first touch, and that kill must earn the armor.
    DummyNear(aegis, {-3.9f, 0}).FillHpTo(1);
    ASSERT_TRUE(RunUntil([&] { return aegis.Armor() > 0; }));
    Step(2);
    EXPECT_EQ(neighbour.Armor(), 4);
    EXPECT_EQ(Mana(neighbour), 4);
    EXPECT_EQ(tracks(), 2);
}

TEST_F(GeneKinds, CirclingBulletsFlyOffAlongTheTangentWhenTheirTowerDies) {
    TowerBase& gun = Tower({"T_MagFlowGun"}, {2, 4});
    const Vector2 center = gun.Transform().Position().XY();
    Fight();
    DummyNear(gun, {-2, 0});
    ASSERT_TRUE(RunUntil([] { return !Bullets().empty(); }, 3));
    Step(10);
    // A reference to the live bullet, so the position and direction are copied below before the
    // tower dies and the values move on.
    const BulletMotion& motion = Bullets().front()->Motion;
    EXPECT_NEAR(Distance(motion.Position, center), 4, 0.01f);
    const Vector2 from = motion.Position, tangent = motion.Direction;
    EXPECT_NEAR(Dot(from - center, tangent), 0, 0.05f);
    gun.Dead();
    Step(6);
    // Ten units a second for 6 frames of a sixtieth make 1 unit along the old tangent.
    EXPECT_LT(Distance(motion.Position, from + tangent * (10 * 6 / 60.f)), 0.2f);
}

TEST_F(GeneKinds, OneShotOfAHeavyGunAfterEachStepHitsWithItsWeight) {
    TowerBase& gun = Tower({"T_HeavyManaGun", "6,100,0,0,10,2,1,3"});
    Fight();
    GiveMana(gun, 10);
    EnemyBase& enemy = DummyNear(gun, {-2, 0});
    // Declared before the subscription, whose callback writes to it, so it is destroyed after it.
    // A list is needed since the total loss would not show which shot was the heavy one.
    std::vector<std::int32_t> blows;
    const Subscription watching =
        enemy.OnHPChanged.Subscribe([&](DamageInfo& hit) { blows.push_back(hit.damage); });
    ASSERT_TRUE(RunUntil([&] { return blows.size() == 2; }, 3));
    // One gift of mana strengthens one shot: the first takes 34, the next is back at 10.
    EXPECT_EQ(blows, (std::vector{10 + 8 * 3, 10}));
}

}  // namespace
}  // namespace game
