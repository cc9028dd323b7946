// Each kind of tower mechanism and each trap, with numbers that are easy to follow.

#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/wound_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/physics2d/light_body.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/towers/tower_tag_runtime_service.h"
#include "presentation/effects/force_wave_effect.h"
#include "seeds/seed_manager.h"
#include "skills/missing_skill_runtime.h"
#include "testing/play_mechanisms.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <set>

namespace game {
namespace {

using enum EUnitProperty;

// What the tests share: idle neighbours, blows and wounds dealt by hand, and readings of what came
// of them. The towers get short values of the test's own, so that an expected number can be worked
// out from its row.
class TowerKinds : public MechanismFixture {
protected:
    static constexpr Vector2Int kMiddle{2, 4};

    static TowerMechanicRuntimeService& Mechanics() { return *Services().TowerMechanics(); }
    static Vector2 PlaceOf(const Component& unit) { return unit.Transform().Position().XY(); }
    TowerBase& Wall(const std::string& id, const std::string& values, Vector2Int cell = kMiddle) {
        return Tower({.id = id, .values = values, .isWall = true}, cell);
    }
    // It never shoots.
    TowerBase& Idle(Vector2Int cell = kBeside, std::vector<EItemTag> tags = {}) {
        TowerBase& gun = Tower({.id = "T_TestGun", .tags = std::move(tags)}, cell);
        // It still counts as a neighbour and can be healed or armored, but takes no part in the
        // killing.
        gun.attackSolver->SuppressAutomaticAttacks();
        return gun;
    }
    // Walls turn some attacks away.
    static void Hurt(TowerBase& wall, EnemyBase& enemy) {
        // Armor and health are summed because a blow may be paid from either. The loop ends only
        // when a blow changes the sum, so the enemy must be able to hurt the wall.
        for (const std::int32_t before = wall.Hp() + wall.Armor(); wall.Hp() + wall.Armor() == before;)
            Strike(wall, enemy);
    }
    static void Wound(EnemyBase& enemy, TowerBase& by, std::int32_t stacks) {
        bool applied = false;
        // What comes back in applied is dropped; the tests look at what the wounds lead to.
        Services().Wounds()->TryApplyWound(&enemy, &by, &by.Object(), stacks, applied);
    }
    void LetKill(EnemyBase& enemy) {
        // With one health left the next hit kills. The field must hold no other enemy that
        // outlives the wait, or the assertion fails.
        enemy.FillHpTo(1);
        ASSERT_TRUE(RunUntil([] { return EnemiesOnField().empty(); }, 3));
        // Leaves time for what the kill pays to arrive.
        Run(1.5);
    }
    // Normal rage comes first and greater rage second, as in the expected pairs below.
    static std::pair<int, int> Rage(const TowerBase& tower) {
        std::int32_t normal = 0, greater = 0;
        Mechanics().Modifiers()->GetTemporaryRageStacks(&tower, normal, greater);
        return {normal, greater};
    }
};

// Each row puts a tower among neighbours that share one tag and compares one stat with that of a
// plain gun. Rows that differ in one number show a limit: two bullet neighbours give
// T_BlastPiercer nothing, three give 2. A third value of 1 instead of 9 holds T_RollingStoneGun at
// 1 instead of 1.5.
TEST_F(TowerKinds, StatsFollowCoinsWeightAndNeighbours) {
    const struct {
        TestUnit unit;
        // Each weighs 2, and sells for nothing.
        int neighbours;
        EItemTag tag;
        EUnitProperty property;
        float gain;
    } rows[] = {
        {{"T_CoinStrikeCannon", "10,20,0,1,0"}, 0, EItemTag::Normal, Atk, 6},
        {{"T_CoinRicochet", "2,10,1,10,1,10"}, 0, EItemTag::Normal, Atk, 7},
        {{"T_CoinRicochet", "2,10,1,10,1,10"}, 0, EItemTag::Normal, BulletPenetrationNum, 3},
        {{"T_CoinRain", "5,1,2", "1.5"}, 1, EItemTag::Wealth, BulletNum, 4},
        {{"T_Earthshaker", "12,5,3"}, 2, EItemTag::Normal, Atk, 9},
        {{"T_EarthseedCannon", "2,2,3", "0.5"}, 2, EItemTag::Heavy, Atk, 9},
        {{"T_RollingStoneGun", "2,0.5,9,2"}, 3, EItemTag::Normal, BulletImpulseStrenth, 1.5f},
        {{"T_RollingStoneGun", "2,0.5,1,2"}, 3, EItemTag::Normal, BulletImpulseStrenth, 1},
        {{"T_BlastPiercer", "0,1,40,20", "2"}, 2, EItemTag::Bullet, BulletPenetrationNum, 0},
        {{"T_BlastPiercer", "0,1,40,20", "2"}, 3, EItemTag::Bullet, BulletPenetrationNum, 2},
        {{"T_FrozenForcewave", "1,5,0.5,9", "4"}, 2, EItemTag::Heavy, AttackRange, 1},
        {{"T_RustySpikes", "1,3"}, 0, EItemTag::Normal, Atk, 3},
        {{"T_ChainTerminator", "5,3,3", "10"}, 4, EItemTag::Laser, AttackRange, 1.6f},
    };
    // Not a multiple of ten, so the gain of 3 in the penetration row shows that a part of ten
    // coins earns nothing there.
    CoinManager::Instance()->SetCoin(35);
    for (const auto& [unit, neighbours, tag, property, gain] : rows) {
        SCOPED_TRACE(unit.id + " " + unit.values);
        // Measured before the tower and its neighbours are put down, so they can't have raised it.
        const float plain = Stat(Tower({"T_TestGun"}, {1, 5}), property);
        const TowerBase& tower = Tower(unit);
        Surround(neighbours, tag);
        EXPECT_NEAR(Stat(tower, property) - plain, gain, 0.001f);
        // Without this the neighbours of one row would count for the next.
        ClearField();
    }
}

TEST_F(TowerKinds, AJackpotGunCountsWhatItsNeighboursSellFor) {
    const TowerBase& gun = Tower({"T_CoinGunJackpot"});
    // The 8 in the sum below comes from this price; the other neighbour keeps the one it has.
    Idle().SetReward(8);
    Idle(kAbove);
    EXPECT_FLOAT_EQ(Stat(gun), 10 + 3 + 8);
}

// The first two rows differ only in their first value, 100 against 0, which decides between 3
// armor and none. In the last two the neighbour gets as much as the tower.
TEST_F(TowerKinds, KillsPayArmor) {
    const struct {
        TestUnit unit;
        int own, neighbours;
    } rows[] = {
        {{"T_CrystalGun", "100,3"}, 3, 0},
        {{"T_CrystalGun", "0,3"}, 0, 0},
        {{"T_BlastCrystal", "100,3,1,0,10,0", "2"}, 5, 0},
        {{"T_FrostCrystalGun", "3,5,0", "2"}, 5, 5},
        {{"T_SoulHarvester", "100,3", "1"}, 4, 4},
    };
    Fight();
    for (const auto& [unit, own, neighbours] : rows) {
        SCOPED_TRACE(unit.id + " " + unit.values);
        const TowerBase& tower = Tower(unit);
        // It doesn't shoot, so the kill is the tower's own.
        const TowerBase& neighbour = Idle(kBeside, {EItemTag::Defend});
        LetKill(DummyNear(tower, {-2.5f, 0}));
        EXPECT_EQ(tower.Armor(), own);
        EXPECT_EQ(neighbour.Armor(), neighbours);
        ClearField();
    }
}

TEST_F(TowerKinds, OnlyADeeplyWoundedKillTeachesLifeStealAndOnlyToBloodTowers) {
    TowerBase& hand = Tower({"T_BloodlettingHand", "1,5,2,1"});
    const TowerBase &blood = Idle(kBeside, {EItemTag::Blood}), &other = Idle(kAbove);
    const auto stacks = [](const TowerBase& tower) {
        return Mechanics().Modifiers()->GetTemporaryLifeStealStack(&tower);
    };
    Fight();
    // This one has no wounds, so its death teaches nothing.
    LetKill(DummyNear(hand, {-2.5f, 0}));
    EXPECT_EQ(stacks(hand), 0);
    EnemyBase& wounded = DummyNear(hand, {-2.5f, 0});
    // Five stacks are enough: 2 for the hand and for its Blood neighbour, none for the untagged
    // one.
    Wound(wounded, hand, 5);
    LetKill(wounded);
    EXPECT_EQ(stacks(hand), 2);
    EXPECT_EQ(stacks(blood), 2);
    EXPECT_EQ(stacks(other), 0);
    // The stacks are temporary and go with the fight.
    EndFight();
    EXPECT_EQ(stacks(blood), 0);
}

TEST_F(TowerKinds, OverhealBecomesRage) {
    const struct {
        TestUnit unit;
        int bloodNeighbours;
        std::pair<int, int> rage;
        float radiusPercent;
        int bounces;
    } rows[] = {
        {{"T_CrimsonStorm", "1,10,2,1", "50"}, 0, {0, 6}, 0, 0},
        {{"T_CrimsonStorm", "1,10,2,1", "50"}, 2, {0, 9}, 0, 0},
        {{"T_CrimsonDetonator", "1,1,50,10,2,5,1"}, 2, {6, 0}, 15, 0},
        {{"T_CrimsonDetonator", "1,1,50,10,2,5,1"}, 3, {0, 6}, 15, 0},
        {{"T_BloodLaserRifle", "1,10,4,1,5,1,3", "1"}, 0, {12, 0}, 0, 2},
        {{"T_BloodLaserRifle", "1,10,4,1,5,1,3", "1"}, 2, {12, 0}, 0, 3},
    };
    Fight();
    for (const auto& [unit, bloodNeighbours, rage, radiusPercent, bounces] : rows) {
        SCOPED_TRACE(unit.id + " beside " + std::to_string(bloodNeighbours));
        TowerBase& tower = Tower(unit);
        Surround(bloodNeighbours, EItemTag::Blood);
        // The tower is unhurt, so the whole 35 overflows.
        tower.RecoverHp(35);
        EXPECT_EQ(Rage(tower), rage);
        // Both kinds of rage raise attack by 0.1 a stack, and greater rage also raises range by
        // 0.04. Nine greater stacks give 10.9 and 4.36; twelve normal ones give 11.2 and 4.
        EXPECT_FLOAT_EQ(Stat(tower), 10 + 0.1f * static_cast<float>(rage.first + rage.second));
        EXPECT_FLOAT_EQ(Stat(tower, AttackRange), 4 + 0.04f * static_cast<float>(rage.second));
        EXPECT_FLOAT_EQ(Mechanics().GetCrimsonDetonatorExplosionRadiusBonusPct(&tower), radiusPercent);
        EXPECT_EQ(Mechanics().GetBloodLaserRageBounceBonus(&tower), bounces);
        ClearField();
    }
}

TEST_F(TowerKinds, OverhealBecomesArmorOrHealingNextDoor) {
    TowerBase& glass = Tower({"T_GlassBloodSaw", "1,1,10,3"});
    TowerBase& reaper = Tower({"T_BloodyReaper", "1,1,1,10,4,1"}, {3, 1});
    TowerBase& between = Idle();
    // It needs room to be healed, or the reaper's share wouldn't show in its health.
    between.SetHp(50);
    // Each 25 holds two whole tens. The saw makes 2 * 3 = 6 armor of them, for itself and its
    // neighbour, and the reaper 2 * 4 = 8 healing.
    glass.RecoverHp(25);
    reaper.RecoverHp(25);
    EXPECT_EQ(glass.Armor(), 6);
    EXPECT_EQ(between.Armor(), 6);
    EXPECT_EQ(between.Hp(), 58);
}

// The saw makes armor of what overflows, and the cage makes healing of the armor.
TEST_F(TowerKinds, ASawAndACageDontHealEachOtherForEver) {
    TowerBase& glass = Tower({"T_GlassBloodSaw", "1,1,1,2"});
    Gene({"P_IronbloodCage", "1,1"});
    std::vector<int> overflowed;
    // Records the overflows in order, so the length of the chain can be checked as well as its
    // growth.
    const Subscription counting =
        glass.OnOverheal.Subscribe([&](std::int32_t amount) { overflowed.push_back(amount); });
    // A point of overflow makes two of armor, which heal as much again: 5, 10, 20, 40. After the
    // fourth the chain is cut, and no armor is left over.
    glass.RecoverHp(5);
    Step(2);
    EXPECT_EQ(overflowed, (std::vector{5, 10, 20, 40}));
    EXPECT_EQ(glass.Armor(), 0);
    // The next healing begins a chain of its own.
    glass.RecoverHp(1);
    // Four more entries, so the limit holds for a chain and not for the life of the unit.
    EXPECT_EQ(overflowed.size(), 8u);
}

TEST_F(TowerKinds, AWeaponRetainsAsMuchRageAsTheSkillAllows) {
    TowerBase& pistol = Tower({"T_BloodPistol", "1,1,1,1"});
    MissingSkillRuntime::BerserkRetentionCap = 5;
    Fight();
    // Meant to give more rage than the cap allows, so that the 5 left after the fight is the cap's
    // doing.
    pistol.RecoverHp(20);
    EndFight();
    EXPECT_EQ(Rage(pistol), std::pair(5, 0));
    EXPECT_EQ(pistol.UnitState()->RetainedRageStacks(), 5);
}

TEST_F(TowerKinds, ShieldsKeepArmorThroughTheEndOfAFight) {
    const struct {
        TestUnit unit;
        EItemTag tag;
        int kept;
    } rows[] = {
        {{"T_AegisBulwark", "50,3,60,20", "10"}, EItemTag::Defend, 70},
        {{"T_FrostAegis", "1,30,2,20"}, EItemTag::Normal, 30},
        {{"T_FrostAegis", "1,30,2,20"}, EItemTag::Freeze, 60},
        {{"T_HeavyAegisGun", "40,20,10,1.5"}, EItemTag::Normal, 40},
    };
    std::vector<TowerBase*> shielded;
    for (const auto& row : rows) {
        // Every second row of the board, so that a shield has its own neighbour beside it and not
        // the next shield's.
        const int y = 2 * static_cast<int>(shielded.size());
        Tower(row.unit, {0, y});
        shielded.push_back(&Idle({1, y}, {row.tag}));
        EXPECT_FLOAT_EQ(DamageNegationRules::GetDamageNegateChance(&shielded.back()->Object()), 20)
            << row.unit.id;
    }
    const TowerBase& carapace = Tower({"T_CarapacePoisonGun", "15,8,1"}, {3, 0});
    Fight();
    EXPECT_EQ(carapace.Armor(), 15);
    // The shield of the fourth row, at y = 2 * 3 = 6.
    auto& heavy = UnitOnCell({0, 6})->Get<TowerBase>();
    // Of the 25 armor two whole tens count, at 1.5 each, which lifts the weight from 2 to 5.
    heavy.AddArmor(25);
    EXPECT_FLOAT_EQ(Weight(heavy), 2 + 2 * 1.5f);
    // More than a shield lets a tower keep, so what remains is the shield's limit. For
    // T_FrostAegis the Freeze tag doubles it, from 30 to 60.
    for (TowerBase* tower : shielded) tower->AddArmor(100);
    EndFight();
    for (std::size_t i = 0; i < shielded.size(); ++i) EXPECT_EQ(shielded[i]->Armor(), rows[i].kept) << i;
}

// ---- walls

TEST_F(TowerKinds, ALavaWallRingsItsAttackerWithPoolsAndHardens) {
    TowerBase& wall = Wall("T_LavaWall", "3,2,0.5,7,3,1,3,2");
    Fight();
    EnemyBase& enemy = DummyNear(wall, {-2, 0});
    Hurt(wall, enemy);
    Step();
    ASSERT_EQ(Bullets(true).size(), 3u);
    Vector2 sum;
    for (const BulletRuntime* pool : Bullets(true)) {
        EXPECT_NEAR(Distance(pool->Motion.Position, PlaceOf(enemy)), 1.23f, 0.18f);
        sum += pool->Motion.Position - PlaceOf(enemy);
    }
    // On one side of the enemy the three offsets would add up to about 3 * 1.23 = 3.7, while
    // evenly spread they cancel out.
    EXPECT_LT(sum.Length(), 1) << "They lie all round.";
    EXPECT_EQ(wall.Armor(), 2);
    // A second blow within the cooldown must not add to the three pools.
    Hurt(wall, enemy);
    Run(0.6);
    EXPECT_EQ(Bullets(true).size(), 3u) << "The wall is cooling down.";
    EXPECT_GE(HealthLost(enemy), 7);
    SavePicture("mechanism_lava_ring");
}

TEST_F(TowerKinds, ArmorStrengthensTheAnswerOfAWall) {
    Fight();
    TowerBase& poison = Wall("T_PoisonWall", "2,3,1,5,2");
    // The blow takes a little of the 12, but two whole fives remain, so the poison is 3 + 2 * 2 =
    // 7.
    poison.AddArmor(12);
    EnemyBase* enemy = &DummyNear(poison, {-1.7f, 0});
    Hurt(poison, *enemy);
    Run(0.15);
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(enemy), 3 + 2 * 2);
    ClearField();

    TowerBase& carver = Wall("T_IceCarver", "2,1,1,10,4");
    carver.AddArmor(8);
    // ClearField took the first enemy away, so the pointer needs a new one before it is used
    // again.
    enemy = &DummyNear(carver, {-1.7f, 0});
    while (!enemy->HasFrozenStatus()) Strike(carver, *enemy);
    // At 10 for a point of armor the answer is 80, or 70 if the blow took a point first. Expecting
    // 75 with a margin of 5 admits both.
    Run(0.15);
    // It may have lost one to the blow.
    EXPECT_NEAR(static_cast<double>(HealthLost(*enemy)), 75, 5);
    // One point is lost to the blow and four are gained from the freeze.
    EXPECT_EQ(carver.Armor(), 8 - 1 + 4);
}

TEST_F(TowerKinds, AnIceWallHardensOnlyFromFreezesNextDoor) {
    const TowerBase& wall = Wall("T_IceWall", "2,2,1,4", kHere);
    TowerBase &near = Idle(kAbove), &far = Idle({1, 5});
    Fight();
    // The far freeze comes first, so that 0 is checked before the near one adds 4.
    Freeze(DummyNear(far), &far);
    EXPECT_EQ(wall.Armor(), 0);
    Freeze(DummyNear(near), &near);
    EXPECT_EQ(wall.Armor(), 4);
}

TEST_F(TowerKinds, ABloodWallHealsOnItsClockAndPassesOnWhatIsLeft) {
    TowerBase& wall = Wall("T_CrimsonBarrier", "1,6,3,2,1,1", kHere);
    TowerBase& neighbour = Idle(kAbove);
    // Six short of full is one healing of this wall. The first fills it and leaves nothing, and
    // the second overflows whole: its two threes give the neighbour 2 * 2 = 4.
    wall.SetHp(94);
    neighbour.SetHp(50);
    Run(2);
    // Two seconds without a fight bring no healing.
    EXPECT_EQ(wall.Hp(), 94);
    Fight();
    ASSERT_TRUE(RunUntil([&] { return wall.Hp() == 100; }, 1.1));
    EXPECT_EQ(neighbour.Hp(), 50);
    Run(1.1);
    EXPECT_EQ(neighbour.Hp(), 54);
    wall.RecoverHp(30);
    EXPECT_EQ(neighbour.Hp(), 54) << "Only its own healing is passed on.";

    EnemyBase& enemy = DummyNear(wall, {-3, 3});
    Wound(enemy, wall, 4);
    // Twice a dummy's health, so the blow kills. The four wounds on the enemy then bring the wall
    // 4 armor.
    HitEnemy(enemy, 2 * kDummyHealth);
    EXPECT_EQ(wall.Armor(), 4);
}

TEST_F(TowerKinds, AGoldenWallDropsCoinsWhenItIsHit) {
    TowerBase& wall = Wall("T_GoldenWall", "100,3,10,0");
    Fight();
    CoinManager::Instance()->SetCoin(0);
    Hurt(wall, DummyNear(wall, {-1.7f, 0}));
    // The dropped coins are still flying; this counts them without a wait.
    CoinManager::Instance()->CreditPickupsInFlight();
    EXPECT_EQ(CoinManager::Instance()->Coin(), 3);
}

static std::int32_t SpikesOn(const FieldItem& unit) {
    std::int32_t stacks = 0, damage = 0;
    // A unit without spikes leaves stacks at 0, so the return value isn't needed.
    SpikeHostQuery::TryGetState(&unit.Object(), stacks, damage);
    return stacks;
}

// It went into the fight without those of the neighbor that had been set down last.
TEST_F(TowerKinds, ABrambleDrinkerTakesOnTheSpikesThatASkillGivesItsNeighbors) {
    GrantSkill(*this, "S_Barricade");
    const TowerBase& drinker = PutTower(*this, "T_ThornSiphoner", {1, 2});
    Run(0.2);
    // Read while the drinker has no such neighbor yet, so the later rise can be compared with the
    // neighbor's own spikes.
    const std::int32_t alone = SpikesOn(drinker);
    const GeneBase& neighbor = PutGene(*this, "P_Scope", {0, 2});
    Run(0.2);
    ASSERT_GT(SpikesOn(neighbor), 0);
    EXPECT_EQ(SpikesOn(drinker), alone + SpikesOn(neighbor));
}

TEST_F(TowerKinds, SpikesGrowFromArmorTagsAndOtherSpikes) {
    TowerBase& thorns = Tower({"T_ThornsWall", "3,10,1"}, kBeside);
    Tower({"T_ThornRevolve", "4"}, kAbove);
    const TowerBase& siphoner = Tower({"T_ThornSiphoner", "2"});
    // This second siphoner doesn't appear in the sum of 9 below, so two of them don't feed each
    // other.
    Tower({"T_ThornSiphoner", "2"}, {1, 0});
    EXPECT_EQ(SpikesOn(siphoner), 2 + 3 + 4);
    thorns.AddArmor(25);
    // Two whole tens of the 25 armor add a spike each to the first 3.
    EXPECT_EQ(SpikesOn(thorns), 5);
    ClearField();

    TowerBase& havoc = Wall("T_ThornHavoc", "2,2.5,1,0,0,0,0");
    Fight();
    EnemyBase &attacker = DummyNear(havoc, {-1.7f, 0}), &bystander = DummyNear(havoc, {0, 1.5f});
    Hurt(havoc, attacker);
    Run(0.3);
    // It didn't strike the wall and is hurt all the same, so the answer reaches beyond the
    // attacker.
    EXPECT_EQ(HealthLost(bystander), 10);
    ClearField();

    // Its spikes give it armor, and its armor spikes, but not without end.
    TowerBase& armored = Wall("T_ThornHavoc", "50,2.5,1,8,1,10,5");
    // Starts just under the limit, so the exchange would soon pass it if nothing held it. After
    // four blows the armor has grown, but not beyond MaxHp.
    armored.AddArmor(armored.MaxHp() - 5);
    EnemyBase& striker = DummyNear(armored, {-1.7f, 0});
    for (int strikes = 0; strikes < 4; ++strikes) {
        Hurt(armored, striker);
        Run(1.2);
    }
    EXPECT_GT(armored.Armor(), armored.MaxHp() - 5);
    EXPECT_LE(armored.Armor(), armored.MaxHp());
}

TEST_F(TowerKinds, FissionWallsSplitTheShotsThatPassThem) {
    const struct {
        const char *id, *values;
        std::size_t bullets;
        int damage, armor;
    } rows[] = {
        {"T_FissionWall", "40,3,100", 3, 6, 1},
        {"T_MyriadMirrors", "40,2,0", 2, 14, 0},
    };
    // From a plain shot of 10 the first wall makes three of 6, which is 18 in all, and the second
    // makes two of 14, which is 28.
    Fight();
    for (const auto& [id, values, bullets, damage, armor] : rows) {
        SCOPED_TRACE(id);
        TowerBase& gun = Tower({"T_TestGun"}, {3, 4});
        TowerBase& wall = Wall(id, values, {1, 4});
        DummyNear(gun, {-3.8f, 0});
        // The gun has one shot in the air at a time, so a second bullet means a split.
        ASSERT_TRUE(RunUntil([] { return Bullets().size() > 1; }, 3));
        EXPECT_EQ(Bullets().size(), bullets);
        for (const BulletRuntime* bullet : Bullets()) EXPECT_EQ(bullet->Combat.Damage, damage);
        EXPECT_EQ(wall.Armor(), armor);
        // The shot goes through without hurting the wall.
        EXPECT_EQ(wall.Hp(), 100);
        Step(12);
        SavePicture(std::string("mechanism_") + id);
        // The counter-check: with the wall gone and its bullets spent, the same gun shows no more
        // than one bullet at a time.
        Remove(wall);
        ASSERT_TRUE(RunUntil([] { return Bullets().empty(); }));
        EXPECT_FALSE(RunUntil([] { return Bullets().size() > 1; }, 1.5));
        ClearField();
    }
}

// ---- seeds

TEST_F(TowerKinds, AGoldConeGunRipensSeedsThatCountAsCoinsWhileTheyLast) {
    const TowerBase& gun = Tower({"T_GoldConeGun", "2"}, kMiddle);
    Fight();
    EnemyBase& enemy = DummyNear(gun, {-3, 0});
    // Three seeds lie 1.5 from the target and one lies 3 away. The three ripen and count as a coin
    // each, and the last stays a seed.
    Sow(PlaceOf(enemy) + Vector2{0, 1.5f}, 3);
    Sow(PlaceOf(enemy) + Vector2{0, -3}, 1);
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }, 3));
    // Without a target no further shot ripens the seed that is left.
    enemy.Recycle();
    Run(0.5);
    SavePicture("mechanism_gold_cones");
    EXPECT_EQ(SeedManager::Instance()->SeedCount(), 1);
    EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), 3);
    SeedManager::Instance()->ClearAll();
    // The coins may take a moment to go after the fruits have, so a little over a second is
    // allowed.
    Run(1.1);
    EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), 0);
}

TEST_F(TowerKinds, SeedsAndFruitsBecomeArmor) {
    const TowerBase& grove = Tower({"T_BastionGrove", "2,4,5"}, kMiddle);
    const TowerBase& neighbour = Idle(kMiddle + Vector2Int{1, 0});
    const TowerBase& elder = Wall("T_ElderwoodAegis", "3,2", {8, 0});
    Fight();
    const EnemyBase& enemy = DummyNear(grove, {-3, 0});
    Sow(PlaceOf(enemy) + Vector2{0, 1.5f}, 10);
    ASSERT_TRUE(RunUntil([&] { return grove.Armor() > 0; }, 3));
    EXPECT_EQ(grove.Armor(), 2 * 5);
    EXPECT_EQ(neighbour.Armor(), 2 * 5);
    // This wall stands far from the grove and hardens too, so its gain doesn't depend on being a
    // neighbour.
    EXPECT_EQ(elder.Armor(), 3 * 2);
}

TEST_F(TowerKinds, AGaleRipensTheSeedsInItsRangeAndGrowsHeavier) {
    TowerBase& gale = Tower({"T_RevivingGale", "50,1"}, kMiddle);
    Fight();
    Sow(PlaceOf(gale) + Vector2{0, 2}, 2, &gale);
    // Six units to the side is out of the gale's range, so this one is the seed still counted
    // below.
    Sow(PlaceOf(gale) + Vector2{6, 2}, 1);
    DummyNear(gale, {-3, 0});
    ASSERT_TRUE(RunUntil([] { return SeedManager::Instance()->FruitCount() > 0; }, 3));
    const auto* wave = World().FindFirst<ForceWaveEffect>();
    ASSERT_TRUE(wave);
    const Color tint = wave->RuntimeRippleTint();
    EXPECT_GT(tint.g, 1.5f * std::max(tint.r, tint.b)) << "Only its waves are green.";
    EXPECT_EQ(SeedManager::Instance()->SeedCount(), 1);
    // One more than the plain weight of 2.
    EXPECT_FLOAT_EQ(Weight(gale), 3);
    std::vector<SeedHandle> fruits;
    SeedManager::Instance()->GetAllSeedFruitsNonAlloc(fruits);
    // The list can hold seeds as well as fruits, so what hasn't ripened is passed over.
    for (const SeedHandle handle : fruits)
        if (SeedReadonlyData fruit; SeedManager::Instance()->TryGetReadonly(handle, fruit) && fruit.IsFruit) {
            EXPECT_FLOAT_EQ(fruit.FruitDamageBonusPercent, 2 * 50);
        }
    Step(12);
    SavePicture("mechanism_gale");
}

// ---- attacks

TEST_F(TowerKinds, AttacksAndFreezesAddWeight) {
    TowerBase& shotgun = Tower({"T_HeavyShotgun", "10,1.5,0"});
    TowerBase& wave = Tower({"T_FrozenForcewave", "3,5,0,0"}, {1, 5});
    Fight();
    // Called by hand, so the number of attacks is exact: 10 + 3 * 1.5 = 14.5.
    for (int attack = 0; attack < 3; ++attack) shotgun.CallOnTowerAttack();
    EXPECT_FLOAT_EQ(Weight(shotgun), 14.5f);
    const EnemyBase& enemy = DummyNear(wave, {0, 2});
    ASSERT_TRUE(RunUntil([&] { return enemy.HasFrozenStatus(); }, 3));
    // The freeze adds 3 to a plain weight of 2.
    EXPECT_FLOAT_EQ(Weight(wave), 5);
}

TEST_F(TowerKinds, AnEchoGunHurriesItsNeighboursAndMayReloadAtOnce) {
    // Twenty seconds is longer than the waits in this test, so the towers don't finish loading by
    // themselves.
    TowerBase& echo = Tower({.id = "T_EchoGun", .values = "2,0", .chargeSeconds = 20});
    TowerBase& neighbour = Tower({.id = "T_TestCharger", .chargeSeconds = 20}, kBeside);
    const GeneBase& charger = Gene({"P_Charger", "1,50"}, kAbove);
    Fight();
    DummyNear(echo, {-2.5f, 0});
    // Only a load in progress can be shortened, so both towers must have fired first.
    ASSERT_TRUE(
        RunUntil([&] { return echo.attackSolver->IsLoading() && neighbour.attackSolver->IsLoading(); }, 3));
    const auto charge = [&] { return Services().EconomyCharge()->TryGetSnapshot(&charger)->chargeRemaining; };
    const float load = neighbour.attackSolver->RemainingLoadDuration(), before = charge();
    // One attack takes two seconds off the neighbour's load and off the gene's charge alike.
    echo.CallOnTowerAttack();
    EXPECT_NEAR(neighbour.attackSolver->RemainingLoadDuration(), load - 2, 0.001f);
    EXPECT_NEAR(charge(), before - 2, 0.001f);
    ClearField();

    const EnemyBase& enemy =
        DummyNear(Tower({.id = "T_EchoGun", .values = "0,100", .chargeSeconds = 20}), {-2.5f, 0});
    // A loss of 30 takes more than one plain shot of 10, and with a load of 20 seconds only an
    // immediate reload fits that into two seconds.
    EXPECT_TRUE(RunUntil([&] { return HealthLost(enemy) >= 30; }, 2));
}

TEST_F(TowerKinds, AChargingTowerTurnsAttackSpeedIntoAttack) {
    TowerBase& tower = Tower({.id = "T_TestCharger", .chargeSeconds = 3});
    // At 0.1 a stack, 30 rage alone would lift an attack of 10 to 13. The other 3 is attack speed
    // turned into attack.
    Mechanics().Modifiers()->AddTemporaryRage(&tower, &tower.Object(), 30, 1, true);
    Step(2);
    EXPECT_FLOAT_EQ(Stat(tower), 16);
}

TEST_F(TowerKinds, EveryThirdShotOfAnIceColumnIsAnotherBullet) {
    TowerBase& gun = Tower({"T_CrystalCannon", "0,2"}, kMiddle);
    // Gives the first mechanism something to work with, so that an attack of 10 below shows it was
    // replaced and not merely joined by the new one.
    gun.AddArmor(4);
    Mechanics().SetTowerMechanicPassiveConfig(gun.CombatEntity(),
                                              {.kind = TowerMechanicKind::IceColumnGun, .attackInterval = 2});
    EXPECT_FLOAT_EQ(Stat(gun), 10) << "The mechanism that it had before is gone.";
    Fight();
    std::vector<std::int32_t> shots;
    // The bullet just fired is the last in the list, so its sprite tells which kind this attack
    // was.
    const Subscription watching =
        gun.OnTowerAttack.Subscribe([&] { shots.push_back(Bullets().back()->Visual.SpriteId); });
    DummyNear(gun, {-3, 0});
    ASSERT_TRUE(RunUntil([&] { return shots.size() == 6; }));
    EXPECT_NE(shots[2], shots[0]);
    // An interval of 2 means two plain shots and then the other kind, twice over.
    EXPECT_EQ(shots, (std::vector{shots[0], shots[0], shots[2], shots[0], shots[0], shots[2]}));
}

TEST_F(TowerKinds, SteannRollsItsTiersAndTheSprayerItsLooks) {
    Fight();
    const TowerBase& steann = Tower({"T_Steann", "25,40"}, kMiddle);
    EnemyBase& enemy = DummyNear(steann, {-2, 0});
    std::set<std::int64_t> percents;
    // The tier is rolled for each shot, so it takes a number of them to meet all three. The set
    // keeps each percentage once.
    for (int shot = 0; shot < 16; ++shot) {
        ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }, 3));
        percents.insert(HealthLost(enemy) * 100 / kDummyHealth);
        // Back to full, so that the next loss is that of a single shot.
        enemy.FillHpTo(kDummyHealth);
    }
    EXPECT_EQ(percents, (std::set<std::int64_t>{20, 30, 40}));
    ClearField();

    DummyNear(Tower({"T_VenomSprayer", "1"}, kMiddle), {-3, 0});
    std::set<std::int32_t> looks;
    EXPECT_TRUE(RunUntil([&] {
        for (const BulletRuntime* bullet : Bullets()) looks.insert(bullet->Visual.SpriteId);
        return looks.size() > 1;
    }));
}

// The pictures of these shots stand on their heads, as the shots turn where they fly.
TEST_F(TowerKinds, ADiscountCanBeReadWhicheverWayItFlies) {
    Fight();
    const TowerBase& steann = Tower({"T_Steann", "25,40"}, kMiddle);
    for (const float side : {-2.0f, 2.0f}) {
        EnemyBase& enemy = DummyNear(steann, {side, -2});
        const BulletRuntime* shot = nullptr;
        ASSERT_TRUE(RunUntil([&] {
            // A direction and a side of the same sign multiply to more than 0, which picks a shot
            // flying toward this enemy.
            for (const BulletRuntime* flying : Bullets())
                if (flying->Motion.Direction.x * side > 0) shot = flying;
            return shot != nullptr;
        }));
        // A picture mirrored in x counts as turned by half a circle. A cosine below -0.5 then
        // means an angle between 120 and 240 degrees, so the picture is head down.
        const float degrees = shot->Visual.Rotation + (shot->Visual.RootScale.x < 0 ? 180 : 0);
        EXPECT_LT(std::cos(degrees * kDegreesToRadians), -0.5f) << side;
        // Lets the shots at this enemy go before the other side is tried.
        enemy.Recycle();
        Run(1);
    }
}

TEST_F(TowerKinds, ABloodLaserComesBackFromTheEdgeOfTheScreenOnlyWithRage) {
    TowerBase& rifle = Tower({"T_BloodLaserRifle", "1,1,1,1,5,1,3"}, kMiddle);
    Fight();
    DummyNear(rifle, {-3, 0.5f});
    // The target stands to the left, so a laser moving right has turned back.
    const auto fliesBack = [] {
        return std::ranges::any_of(Bullets(),
                                   [](const BulletRuntime* laser) { return laser->Motion.Direction.x > 0; });
    };
    EXPECT_FALSE(RunUntil(fliesBack, 2.5));
    // The rifle is unhurt, so this healing overflows and becomes the rage that was lacking before.
    rifle.RecoverHp(10);
    EXPECT_TRUE(RunUntil(fliesBack, 2.5));
    Run(0.7);
    SavePicture("mechanism_blood_laser");
}

// ---- traps

TEST_F(TowerKinds, AWornBerserkMineStrikesHarderAndOnceMoreWhenItDies) {
    TowerBase& mine = Tower({"T_BerserkMine", "25,2,3,10,50,3"}, kMiddle);
    Fight();
    // It stands two units off the mine, so it feels the blasts without setting them off. The
    // second dummy, almost on top of the mine, does that.
    EnemyBase& enemy = DummyNear(mine, {0, 2});
    std::vector<std::int32_t> blows;
    const Subscription watching =
        enemy.OnHPChanged.Subscribe([&](DamageInfo& hit) { blows.push_back(hit.damage); });
    // Held as a Ref, because the mine may be gone by the time the condition is asked.
    const Ref<TowerBase> worn = &mine;
    DummyNear(mine, {0.1f, 0});
    ASSERT_TRUE(RunUntil([&] { return !worn || worn->IsDead(); }, 4));
    // Two blows of 20, then 60 once the mine is worn, three times as much. The last is the one it
    // deals as it dies.
    EXPECT_EQ(blows, (std::vector{20, 20, 60, 60, 60}));
}

TEST_F(TowerKinds, MartyrSpikesGrowFromLossesAndFasterAmongMachines) {
    const TowerBase& spikes = Tower({"T_MartyrSpikes", "1,3", "2"});
    const TowerBase& neighbour = Idle({0, 1});
    // Two that become one are no loss.
    Drag(PutUnit(*this, "T_Pistol", {6, 5}), PutUnit(*this, "T_Pistol", {8, 5}));
    Run(1);
    // Confirms that the two did merge; otherwise the unchanged attack below would prove nothing.
    ASSERT_EQ(Ref(UnitOnCell({8, 5}))->Get<TowerBase>().ContentId(), "T_DoublePistol");
    EXPECT_FLOAT_EQ(Stat(neighbour), 10);
    // A real loss, which gives the neighbour 10 + 3 = 13.
    Remove(Idle({8, 0}));
    EXPECT_FLOAT_EQ(Stat(neighbour), 13);
    EXPECT_EQ(Services().TowerTags()->GetEffectState(&UnitOnCell(kHere)->Get<TowerBase>(), 0), -1);
    // Three machines around the spikes raise the bonus by 2 more, from 13 to 15, and the effect's
    // state goes from -1 to 0.
    Surround(3, EItemTag::Energy);
    EXPECT_FLOAT_EQ(Stat(spikes), 15);
    EXPECT_FLOAT_EQ(Stat(neighbour), 15);
    EXPECT_EQ(Services().TowerTags()->GetEffectState(&UnitOnCell(kHere)->Get<TowerBase>(), 0), 0);
}

TEST_F(TowerKinds, MachinesWidenTheBlastOfAChainTerminator) {
    const auto& mine = PutUnit(*this, "T_ChainTerminator", kHere).Get<TowerBase>();
    // Taken before the machines arrive, since both the comparison and the distance of the far
    // dummy are built on it.
    const float plain = Stat(mine, AttackRange);
    for (const Vector2Int cell : {Vector2Int{1, 0}, {2, 0}, {1, 2}})
        Gene({.id = "P_UniversalClay", .tags = {EItemTag::Energy}}, cell);
    EXPECT_GT(Stat(mine, AttackRange), plain * 1.15f);
    Fight();
    // It stands 0.6 beyond the plain range, so only the widened blast can reach it. The dummy
    // placed next sets the mine off.
    const EnemyBase& far = DummyNear(mine, {-plain - 0.6f, 0});
    DummyNear(mine, {0.1f, 0});
    EXPECT_TRUE(RunUntil([&] { return HealthLost(far) > 0; }, 2));
}

TEST_F(TowerKinds, SpikesStrikeWhoeverStepsOnTheirEndBesideACharmForRange) {
    const auto& spikes = PutUnit(*this, "T_MartyrSpikes", {1, 3}).Get<TowerBase>();
    Gene({"P_SpaceEngine", "1,0.4,0.4"}, {1, 4});
    Fight();
    EXPECT_EQ(Stat(spikes, AttackRange), 0) << "it would be narrower than they are";
    // At 1.3 from the centre it would be missed if the range of 0 were taken as the spikes' reach.
    const EnemyBase& enemy = DummyNear(spikes, {1.3f, 0});
    EXPECT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }, 2));
}

TEST_F(TowerKinds, EnemiesWalkOverEveryTrapOfTheCatalogueAndSufferForIt) {
    Fight();
    for (const char* id : {"T_BasicMine", "T_BerserkMine", "T_ChainTerminator", "T_RustySpikes",
                           "T_FracturedSpike", "T_MartyrSpikes"}) {
        SCOPED_TRACE(id);
        const auto& trap = PutUnit(*this, id, {1, 3}).Get<TowerBase>();
        EnemyBase& archer = PutEnemy(*this, "Archer", PlaceOf(trap) + Vector2{-3, 0});
        // A static body keeps him from walking onto the trap, so what is tried here is a shot
        // passing over it.
        archer.Rb()->SetBodyType(LightBodyType::Static);
        Run(1);
        EXPECT_EQ(archer.Hp(), archer.MaxHp()) << "he only shoots across it";
        EXPECT_EQ(trap.Hp(), trap.MaxHp());
        archer.Recycle();

        EnemyBase& walker = PutEnemy(*this, "Common", PlaceOf(trap) + Vector2{-2.5f, 0});
        // Gives the walker a dummy's health, which lets it survive the trap and is what HealthLost
        // is measured from.
        walker.FillHpTo(kDummyHealth);
        ASSERT_TRUE(RunUntil([&] { return HealthLost(walker) > 0; }));
        EXPECT_LT(trap.Hp(), trap.MaxHp());
        Step(8);
        SavePicture(std::string("trap_") + id);
        // The walker must get past: a trap hurts, but doesn't block the way.
        EXPECT_TRUE(RunUntil([&] { return PlaceOf(walker).x > PlaceOf(trap).x; }));
        ClearField();
    }
}

}  // namespace
}  // namespace game
