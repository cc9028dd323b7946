/*
 * Plays out sheep transforms on a board: how an enemy becomes a sheep, who is spared, and what the
 * deaths of sheep earn or set off. The helpers go straight to the services of the Dragon's
 * runtime, so the tests need no shots, except the one with a sheep gun. A transform is asked for
 * in one frame and carried out in a later one, which is why the tests step the game before they
 * look at the field.
 */
#include "field/bullets/projectile_hit_rule.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/towers/lanolin_vial_service.h"
#include "mechanics/towers/sheep_identity.h"
#include "mechanics/towers/sheep_runtime_integration_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "run/loop/level_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

namespace game {
namespace {

class Sheep : public PlayFixture {
protected:
    void SetUp() override {
        StartOnOpenBoard(*this);
        StartEmptyFight(*this);
        CeaseFire(*this);
    }

    static TowerBase& Dragon() { return DragonUnit().Get<TowerBase>(); }
    static SheepRuntimeService& Services() { return *Dragon().SheepRuntime(); }
    static bool Transform(EnemyBase& enemy) {
        // Bypasses the hit service and its chance, so a refusal comes from the enemy or from a
        // request already made.
        return Services().SheepTransformRequests()->Begin(&enemy, &Dragon(), "");
    }

    static void HitWithBomb(EnemyBase& enemy, float infectionChance) {
        ProjectileHitRuleSpec rule;
        // In percent, so the roll in CanHit can't spoil the test.
        rule.Chance = 100;
        rule.Damage = 40;
        rule.Radius = 2;
        rule.InfectChance = infectionChance;
        rule.SourceTower = Dragon();
        Services().SheepTransformHits()->ApplyBombSheep(&enemy, rule);
    }
};

TEST_F(Sheep, AnEnemyCountsAsASheepAtOnceAndIsReplacedAFrameLater) {
    EnemyBase& knight = PutEnemy(*this, "Knight", {10, 2});
    ASSERT_TRUE(Transform(knight));
    // The first request is still pending, which makes CanStart refuse a second.
    EXPECT_FALSE(Transform(knight));
    EXPECT_TRUE(SheepGameplayRuntime::IsSheep(&knight));
    EXPECT_TRUE(EnemiesOnField("Sheep").empty());
    // The request is due one frame on, and two steps get past it.
    Step(2);
    ASSERT_EQ(EnemiesOnField().size(), 1u);
    EnemyBase& sheep = *EnemiesOnField()[0];
    EXPECT_TRUE(SheepIdentity::IsActualSheep(&sheep));
    EXPECT_NEAR(sheep.Transform().Position().x, 10, 0.1f);
    // The knight didn't count for the wave, so its sheep must not end it.
    sheep.Dead();
    Step(2);
    EXPECT_EQ(Find<WaveManager>().KilledCount(), 0);
    EXPECT_EQ(LevelManager::CurrentState(), LevelState::Combat);
}

TEST_F(Sheep, ASheepGunsHitMakesASheepAndVialsEarnFromItsDeath) {
    const Vector2 gun = PutUnit(*this, "T_SheepGun", {1, 3}).GetPosition();
    PutEnemy(*this, "Knight", gun + Vector2{-3, 0});
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField("Sheep").size() == 1; }));
    EXPECT_TRUE(EnemiesOnField("Knight").empty());

    const SceneObject& vial = PutUnit(*this, "P_LanolinVial", {1, 6}).Object();
    const auto armor = [&] { return Services().LanolinVial()->ResolveCombatStartArmor(&vial, -1); };
    const std::int32_t before = armor();
    // Four deaths earn one point of armor. The value before was read first, so only these four are
    // measured.
    for (int i = 0; i < 4; ++i) PutEnemy(*this, "Sheep", {10, 0}).Dead();
    Step();
    EXPECT_EQ(armor(), before + 1);
}

TEST_F(Sheep, NoSheepComesOfTheImmuneTheCleansedOrTheDead) {
    EnemyBase& immune = PutEnemy(*this, "Knight", {10, 2});
    GiveTrait(immune, "GE_ET_AntiMagic");
    EXPECT_FALSE(Transform(immune));
    EXPECT_FALSE(Transform(PutEnemy(*this, "B_ShieldHero", {10, 4})));

    EnemyBase &cleansed = PutEnemy(*this, "Knight", {10, 0}), &killed = PutEnemy(*this, "Knight", {10, -2});
    ASSERT_TRUE(Transform(cleansed) && Transform(killed));
    // Both are queued by now, so what stops them must be noticed when the request comes due, not
    // when it is made.
    GiveTrait(cleansed, "GE_ET_MagicProtection");
    killed.Dead();
    // A newcomer on the dead knight's spot must not take over its request.
    EXPECT_FALSE(SheepGameplayRuntime::IsSheep(&PutEnemy(*this, "Knight", {10, -2})));
    Step(3);
    // The immune one, the cleansed one and the newcomer make three.
    EXPECT_EQ(EnemiesOnField("Knight").size(), 3u);
    EXPECT_EQ(Services().PendingSheepTransforms()->Count(), 0);
}

TEST_F(Sheep, ABombSheepHurtsItsNeighboursOrInfectsThem) {
    for (const float infectionChance : {0.0f, 100.0f}) {
        HitWithBomb(PutEnemy(*this, "Common", {10, 0}), infectionChance);
        // One unit away lies within the blast's radius of 2, four units away doesn't. A near
        // knight that isn't infected ends at 180 - 40 = 140.
        const EnemyLife near(&PutEnemy(*this, "Knight", {10, 1})), far(&PutEnemy(*this, "Knight", {10, 4}));
        Step(3);
        EnemiesOnField("BombSheep").at(0)->Dead();
        Run(0.5);
        EXPECT_EQ(far.Get()->Health(), 180);
        if (infectionChance > 0) {
            ASSERT_EQ(EnemiesOnField("BombSheep").size(), 1u);
            EXPECT_EQ(EnemiesOnField("BombSheep")[0]->GetHpRatio(), 1);
        } else {
            EXPECT_EQ(near.Get()->Health(), 140);
        }
        // Empties the board, so the second pass finds only its own bomb sheep.
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
    }
}

TEST_F(Sheep, TowersGrowFromRealSheepAndHurtPendingOnesMore) {
    const float attack = Dragon().ReadPropertyValue(EUnitProperty::Atk);
    Services().SheepKillGrowth()->Set(&Dragon(), 2, false);
    // This adds to the call above: 2 + 1 = 3 attack for each sheep.
    Services().SheepKillGrowth()->Set(&Dragon(), 1, true);
    EnemyBase& knight = PutEnemy(*this, "Knight", {10, 0});
    DamageInfo hit;
    hit.damage = 10;
    Services().SheepDamage()->Apply(&knight, hit, nullptr, 2.5f);
    ASSERT_TRUE(Transform(knight));
    Services().SheepDamage()->Apply(&knight, hit, nullptr, 2.5f);
    EXPECT_EQ(knight.Health(), 165);
    // It is still only pending, so its death gives no growth: two sheep make 2 * 3 = 6, where
    // three would make 9.
    knight.Dead();
    for (int i = 0; i < 2; ++i) PutEnemy(*this, "Sheep", {10, 0}).Dead();
    Step();
    EXPECT_FLOAT_EQ(Dragon().ReadPropertyValue(EUnitProperty::Atk), attack + 6);
}

}  // namespace
}  // namespace game
