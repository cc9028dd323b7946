/*
 * Plays the enemy traits in a running fight. A typical test puts an enemy on an open board, gives
 * it a trait, lets hits, attacks, death or time act on it, and compares health, attributes or
 * position with worked numbers. Where a chance or a count matters, the trait is registered with
 * its own configuration, so that the outcome is certain. Enemies come from a pool and tests reuse
 * them, so many recycle theirs before going on. The last test checks the contact geometry of
 * refraction without a fight.
 */
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "economy/virtual_coin_manager.h"
#include "engine/content/assets.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime_effects.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/enemies/traits/enemy_trait_refraction.h"
#include "field/enemies/traits/enemy_trait_state.h"
#include "field/enemies/traits/trait_visuals.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/towers/guard_commander_mark_service.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/waves/wave_manager.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world_driver.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Names without the GE_ET_ prefix, which the helpers put in front. The picture test expects
// exactly 32 traits and lays them out in rows of eight, so a new name changes it too.
constexpr const char* kTraits[] = {"Angry",
                                   "AntiCold",
                                   "AntiMagic",
                                   "BounceSink",
                                   "Burden",
                                   "CoatingPeel",
                                   "Corrosion",
                                   "Crippling",
                                   "Debridement",
                                   "DevilBlade",
                                   "DiffuseReflection",
                                   "Flash",
                                   "Fly",
                                   "FrenzyMark",
                                   "Giant",
                                   "GoldPlating",
                                   "Grit",
                                   "HeatPower",
                                   "IceArmor",
                                   "IronCutting",
                                   "MagicProtection",
                                   "ManaDevour",
                                   "Pests",
                                   "Plunder",
                                   "PoisonResist",
                                   "RattanArmor",
                                   "Refraction",
                                   "ShadowPurge",
                                   "Shield",
                                   "Shockwave",
                                   "StoneSkin",
                                   "Wilt"};

class EnemyTraits : public PlayFixture {
protected:
    void SetUp() override {
        StartOnOpenBoard(*this);
        StartEmptyFight(*this);
        CeaseFire(*this);
    }

    // A knight has 180 health, 8 attack and a speed of 0.55.
    EnemyBase& KnightWith(const std::string& trait, Vector2 position = {10, 1}) {
        // The default place is well to the right of the dragon, so a knight doesn't reach it
        // during the short tests.
        EnemyBase& knight = PutEnemy(*this, "Knight", position);
        GiveTrait(knight, "GE_ET_" + trait);
        return knight;
    }

    static bool Holds(const EnemyBase& enemy, const std::string& trait) {
        return EnemyTraitQueries::HasTrait(&enemy, "GE_ET_" + trait);
    }

    static void Freeze(EnemyBase& enemy, float seconds) {
        bool isApplied = false;
        enemy.FrozenEffects()->TryApply(&enemy, nullptr, nullptr, seconds, 1, false, isApplied);
    }

    // Some traits answer only to bullets, so the source kind must be set. The other fields keep
    // their defaults.
    static DamageInfo Bullet(std::int32_t damage) {
        DamageInfo hit;
        hit.damage = damage;
        hit.sourceKind = DamageSourceKind::Bullet;
        return hit;
    }

    static float Attack(const EnemyBase& enemy) {
        return enemy.AttackController()->GetFinalAttackValue(EnemyAttackType::Melee);
    }

    static float AttackRate(const EnemyBase& enemy) {
        return enemy.AttackController()->GetFinalAttackSpeed(EnemyAttackType::Melee);
    }

    // All that a trait may change about the object.
    static std::string Describe(const EnemyBase& enemy) {
        // One string lets a single comparison cover all the values, and a failure shows each of
        // them. The size is rounded to three places to hide float noise, and the count of sprite
        // renderers reveals a visual that was left behind.
        return Format("health {0} attack {1} speed {2} rate {3} mass {4} size {5:F3} trigger {6} parts {7}",
                      enemy.MaximumHealth(), Attack(enemy), enemy.ReadPropertyValue(EUnitProperty::MoveSpeed),
                      AttackRate(enemy), enemy.Rb()->Mass(), enemy.BodyRoot()->LocalScale().y,
                      enemy.Rb()->AttachedCollider()->IsTrigger(),
                      enemy.Object().GetAllBelow<engine::SpriteRenderer>().size());
    }
};

TEST_F(EnemyTraits, AMarkIsAboveTheHeadAndNotOnTheFace) {
    for (const char* id :
         {"Common", "Strong", "B_ShieldHero", "B_SwordHero", "B_BowHero", "B_SummonerHero"}) {
        EnemyBase& enemy = PutEnemy(*this, id, {8, 1});
        GiveTrait(enemy, "GE_ET_GoldPlating");
        // at(0) throws when the mark is missing, so the test can't pass on an enemy without one.
        const float mark = enemy.Object().GetAllBelow<EnemyTagPulseVisual>().at(0)->Transform().Position().y;
        const Bounds body = enemy.Sr()->Bounds();
        // The mark must be above nine tenths of the upper half of the body: with the centre at 1
        // and a half height of 0.5, above 1.45.
        EXPECT_GT(mark, body.center.y + 0.9f * body.extents.y) << id;
        enemy.Recycle();
    }
}

TEST_F(EnemyTraits, EachIsUndoneBeforeTheObjectsNextLife) {
    EnemyBase& plain = PutEnemy(*this, "Knight", {10, 1});
    // Taken from a knight that never had a trait, then recycled so that the same object comes back
    // for each round.
    const std::string fresh = Describe(plain);
    plain.Recycle();
    for (const std::string trait : kTraits)
        for (const bool isKilled : {true, false}) {
            // Death and recycling reach the release by different paths, so each trait is tried
            // with both.
            SCOPED_TRACE(trait + (isKilled ? " killed" : " recycled"));
            EnemyBase& knight = KnightWith(trait);
            EXPECT_TRUE(Holds(knight, trait));
            Step(5);
            isKilled ? knight.Dead() : knight.Recycle();
            EnemyBase& next = PutEnemy(*this, "Knight", {10, 1});
            // Without the same object the comparison would say nothing about what was undone, so
            // the test stops here if the pool hands out another.
            ASSERT_EQ(&next, &knight);
            EXPECT_EQ(Describe(next), fresh);
            EXPECT_EQ(next.EnemyTraits()->TraitCount(), 0);
            // A hook that was left subscribed could soften or swallow this hit, which Describe
            // would not show.
            EXPECT_EQ(HitEnemy(next, Bullet(10)), 10);
            // Also clears what a death put on the field, such as the corpse that Grit leaves,
            // before the next trait.
            for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        }
}

TEST_F(EnemyTraits, ASecondTraitIsAcceptedButNotGiven) {
    EnemyBase& knight = KnightWith("AntiMagic");
    // Register answers true because the knight has a trait afterwards, although it is still the
    // first one.
    EXPECT_TRUE(knight.EnemyTraits()->Register(&knight, "GE_ET_Fly", {}));
    EXPECT_FALSE(Holds(knight, "Fly"));
    EXPECT_TRUE(EnemyTraitQueries::IsShapeShiftImmune(&knight));
    // The unknown id is refused before the trait that the knight already has is considered.
    EXPECT_FALSE(knight.EnemyTraits()->Register(&knight, "GE_ET_Nothing", {}));
}

TEST_F(EnemyTraits, AttributesFollowTheTable) {
    // The expected speeds are 0.55 * 1.4 = 0.77 for Angry and 0.55 * 1.2 = 0.66 for CoatingPeel.
    EXPECT_NEAR(KnightWith("Angry").ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f * 1.4f, 0.001f);
    EXPECT_NEAR(KnightWith("CoatingPeel").ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f * 1.2f, 0.001f);
    EXPECT_NEAR(AttackRate(KnightWith("DevilBlade")), 0.6f * 1.5f, 0.001f);
    EXPECT_FLOAT_EQ(Attack(KnightWith("IronCutting")), 10);
    const EnemyBase& giant = KnightWith("Giant");
    // Half as much again as the knight's 180.
    EXPECT_EQ(giant.Health(), 270);
    EXPECT_FLOAT_EQ(giant.Rb()->Mass(), 9);

    // Blows are whole numbers, and the weakest must grow too.
    EnemyBase& common = PutEnemy(*this, "Common", {10, 1});
    // Compared after rounding, because a rise from 2.1 to 2.4 would still be the same blow of 2.
    const std::int32_t blow = RoundToInt(Attack(common));
    GiveTrait(common, "GE_ET_Angry");
    EXPECT_GT(RoundToInt(Attack(common)), blow);

    const EnemyBase& burdened = KnightWith("Burden");
    // Read with the trait already working, so the starting weight is part of it and only the added
    // weight counts below.
    const float before = Attack(burdened);
    WeightManager::AddBonusWeight(&DragonUnit().Object(), 100);
    // New weight takes effect only when the service flushes its weight consumers, so a few steps
    // must pass. 100 more weight at 0.05 attack each makes 5.
    Step(2);
    EXPECT_NEAR(Attack(burdened), before + 5, 0.001f);
}

TEST_F(EnemyTraits, ArmorsSoftenOnlyTheirOwnKindOfHit) {
    // A plain hit of 10 costs 7, while fire goes through the wicker in full.
    EnemyBase& wicker = KnightWith("RattanArmor");
    EXPECT_EQ(HitEnemy(wicker, 10), 7);
    EXPECT_EQ(HitEnemy(wicker, 10, DamageType::Fire), 10);

    EnemyBase& iced = KnightWith("IceArmor");
    // The ice helps only while the enemy is frozen, so the full hit is checked before the freeze.
    // Later 5 halves to 2.5 and becomes 2, and 7 halves to 3.5 and becomes 4.
    EXPECT_EQ(HitEnemy(iced, 5), 5);
    Freeze(iced, 5);
    // Halves go to the even number.
    EXPECT_EQ(HitEnemy(iced, 5), 2);
    EXPECT_EQ(HitEnemy(iced, 7), 4);

    EXPECT_EQ(HitEnemy(KnightWith("DiffuseReflection"), Bullet(10)), 7);
    // This bullet has no bounce left to take, so the sink doesn't reduce it.
    EXPECT_EQ(HitEnemy(KnightWith("BounceSink"), Bullet(10)), 10);

    EnemyBase& shielded = KnightWith("Shield");
    DamageInfo piercing = Bullet(11);
    // With 1 of 1 piercings used the bullet does its full 11. Raising the limit to 2 leaves one
    // unused, and the same bullet then costs only 7.
    piercing.sourceBulletPenetrationUsed = piercing.sourceBulletPenetrationLimit = 1;
    EXPECT_EQ(HitEnemy(shielded, piercing), 11);
    piercing.sourceBulletPenetrationLimit = 2;
    EXPECT_EQ(HitEnemy(shielded, piercing), 7);

    EnemyBase& winged = KnightWith("Fly");
    DamageInfo puddle = Bullet(10);
    // A flying enemy isn't touched by what lies on the ground, so this does nothing, while the
    // ordinary bullet after it does its full 10.
    puddle.sourceBulletIsGrounded = puddle.sourceBulletAtGround = true;
    EXPECT_EQ(HitEnemy(winged, puddle), 0);
    EXPECT_EQ(HitEnemy(winged, Bullet(10)), 10);

    // The coins are registered before the gilded enemy is struck. With them a hit of 100 costs 60.
    VirtualCoinManager::Register(1, 100000);
    EXPECT_EQ(HitEnemy(KnightWith("GoldPlating"), 100), 60);
}

TEST_F(EnemyTraits, AWardSwallowsItsChargesAndIsGone) {
    EnemyBase& knight = KnightWith("MagicProtection");
    // A hit without damage uses no charge. The two hits of 10 after it then use up both, and the
    // next one gets through.
    EXPECT_EQ(HitEnemy(knight, 0), 0);
    EXPECT_EQ(HitEnemy(knight, 10), 0);
    EXPECT_TRUE(Holds(knight, "MagicProtection"));
    EXPECT_EQ(HitEnemy(knight, 10), 0);
    EXPECT_FALSE(Holds(knight, "MagicProtection"));
    EXPECT_EQ(HitEnemy(knight, 10), 10);
    // The trait stops being held at once, but its state is counted until a Tick releases it.
    Step(2);
    EXPECT_EQ(knight.EnemyTraits()->TraitCount(), 0);
}

TEST_F(EnemyTraits, AFlashHappensOnceAndLandsOnNothingSolid) {
    // From 8 the knight lands 2 nearer, at 6. From 2.5 the same distance would put it at 0.5,
    // inside the dragon, so it stops at 1.35.
    for (const auto& [start, landing] : {std::pair{8.0f, 6.0f}, std::pair{2.5f, 1.35f}}) {
        EnemyBase& knight = KnightWith("Flash", {start, 0});
        Step(2);
        HitEnemy(knight, 1);
        // The second hit must not move it again, or the landing would be off by far more than the
        // tolerance of 0.12.
        HitEnemy(knight, 1);
        EXPECT_NEAR(knight.Rb()->Position().x, landing, 0.12f);
        EXPECT_FALSE(Holds(knight, "Flash"));
        // The used-up trait stays for a short delay before it is released, so the count is checked
        // only after that.
        Run(0.4);
        EXPECT_EQ(knight.EnemyTraits()->TraitCount(), 0);
    }
}

TEST_F(EnemyTraits, StatusesActOverTime) {
    EnemyBase &medic = KnightWith("Debridement"), &warm = KnightWith("AntiCold", {10, 3});
    EnemyBase &hot = KnightWith("HeatPower", {-10, 0}), &stone = KnightWith("StoneSkin", {10, -3});
    // Leaves 130 of 180. The later bound of 139 asks for at least 9 healed in 2.2 seconds.
    HitEnemy(medic, 50);
    // The freeze is meant to last 3 seconds, so being free after 2.2 shows that the trait
    // shortened it.
    Freeze(warm, 3);
    EXPECT_TRUE(stone.Wounds()->HasStoneSkin(&stone));
    // A plain hit must not start the boost. Only the fire that follows may.
    HitEnemy(hot, 1);
    EXPECT_FALSE(hot.EnemyTraits()->HasHeatPowerBoost(&hot));
    HitEnemy(hot, 1, DamageType::Fire);
    EXPECT_TRUE(hot.EnemyTraits()->HasHeatPowerBoost(&hot));
    Run(2.2);
    EXPECT_GE(medic.Health(), 139);
    EXPECT_FALSE(warm.HasFrozenStatus());
    // Its own walk, and the one tile of the dash.
    EXPECT_NEAR(hot.Transform().Position().x, -10 + 2.2f * 0.55f + 1, 0.25f);
}

TEST_F(EnemyTraits, AMarkMakesADefiantEnemyFasterUntilItIsTakenOff) {
    EnemyBase& knight = KnightWith("FrenzyMark");
    knight.GuardCommanderMarks()->Apply(&knight);
    // The same 1.4 as a ratio of 0.4: 0.55 becomes 0.77. Removing the mark must bring back exactly
    // 0.55.
    EXPECT_NEAR(knight.ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f * 1.4f, 0.001f);
    Run(0.5);
    knight.GuardCommanderMarks()->Remove(&knight.Object());
    EXPECT_NEAR(knight.ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f, 0.001f);
}

TEST_F(EnemyTraits, AttacksCutArmorAndWeight) {
    auto& dragon = DragonUnit().Get<TowerBase>();
    const float weight = WeightManager::GetWeight(&dragon.Object());
    dragon.SetArmor(50);
    EnemyBase& blade = KnightWith("DevilBlade", {1.4f, 0});
    // The blow of 8 alone would leave 42, so waiting for less than 42 ends only when the blade's
    // extra point of armor has gone as well.
    ASSERT_TRUE(RunUntil([&] { return dragon.Armor() < 42; }));
    EXPECT_EQ(dragon.Armor(), 50 - 1 - 8);
    blade.Recycle();
    dragon.SetArmor(0);
    KnightWith("IronCutting", {1.4f, 0});
    // Waits for the first loss of weight and then checks that a single hit took exactly 1.
    ASSERT_TRUE(RunUntil([&] { return WeightManager::GetWeight(&dragon.Object()) < weight; }));
    EXPECT_FLOAT_EQ(WeightManager::GetWeight(&dragon.Object()), weight - 1);
}

TEST_F(EnemyTraits, DeathsLeaveACorpseADebtAndBrokenArmor) {
    KnightWith("Grit").Dead();
    ASSERT_EQ(EnemiesOnField("EnemyBody").size(), 1u);
    // The corpse must not hold up the end of the wave, since nobody has to kill it.
    EXPECT_TRUE(EnemiesOnField("EnemyBody")[0]->IgnoreWaveClearRequirementKill());

    auto& dragon = DragonUnit().Get<TowerBase>();
    dragon.SetArmor(11);
    // At 1.6 the shockwave doesn't reach the dragon and its armor stays at 11. At 1.5 it does, and
    // takes 4.
    KnightWith("Shockwave", {1.6f, 0}).Dead();
    EXPECT_EQ(dragon.Armor(), 11);
    GeneBase& charm = PutGene(*this, "P_Spring", {7, 5});
    charm.SetArmor(10);
    KnightWith("Shockwave", {1.5f, 0}).Dead();
    EXPECT_EQ(dragon.Armor(), 7);
    // The charm loses 3 of its 10 to the same wave, so the loss depends on how much armor there
    // is.
    EXPECT_EQ(charm.Armor(), 7);

    KnightWith("Plunder").Dead();
    // The death takes 3 coins as a debt, with the total going below zero, and winning the fight
    // pays them back.
    EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), -3);
    Run(WaveManager::CombatStartDelay + 0.1);
    WinFight(*this);
    EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), 0);
    for (const EnemyBase* left : EnemiesOnField())
        ADD_FAILURE() << left->Data()->ID << " is left on the field.";
}

TEST_F(EnemyTraits, AHeroLeavesACorpseOfHisOwnSize) {
    for (const auto& [id, isLarge] : {std::pair{"B_ShieldHero", true}, std::pair{"Knight", false}}) {
        EnemyBase& fallen = PutEnemy(*this, id, {7, 1});
        GiveTrait(fallen, "GE_ET_Grit");
        Step(5);
        // Measured while the enemy lives, because its object goes back to the pool on death.
        const Vector2 size = fallen.Rb()->AttachedCollider()->WorldBounds().Extents();
        fallen.Dead();
        Run(0.5);
        SavePicture(Format("corpse_of_{0}", id));
        ASSERT_EQ(EnemiesOnField("EnemyBody").size(), 1u);
        EnemyBase& corpse = *EnemiesOnField("EnemyBody")[0];
        EXPECT_NEAR(corpse.Rb()->AttachedCollider()->WorldBounds().Extents().x, size.x, 0.01f);
        // Only the hero's corpse is scaled up, so the hero's size isn't simply given to all.
        EXPECT_EQ(corpse.Transform().LocalScale().x > 1.5f, isLarge);
        // Taken away so that the next round again finds exactly one corpse.
        corpse.Recycle();
    }
}

TEST_F(EnemyTraits, ADeathByPoisonLeavesItsCorpseToo) {
    EnemyBase& knight = KnightWith("Grit");
    // With 1 health left the poison's first damage kills, so the death comes from a status and not
    // from a hit.
    knight.FillHpTo(1);
    knight.PoisonRuntime()->TryApplyPoison(&knight, nullptr, nullptr, 20, 10, 0.1f);
    EXPECT_TRUE(RunUntil([] { return EnemiesOnField("EnemyBody").size() == 1; }, 3));
}

TEST_F(EnemyTraits, HitsPeelCoatingsSpoilHealingAndLockMana) {
    TowerBase& wall = PutTower(*this, "T_Pistol", {8, 3});
    // The wall mustn't shoot, or it could kill the knight before the knight has struck.
    wall.attackSolver->SetEnabled(false);
    // Gives a fresh knight the trait, puts it next to the wall and waits for its first damage. The
    // health is reset each time, so that a drop below 1000 is always from this knight.
    const auto suffer = [&](const char* trait, const EnemyTraitConfiguration& values) {
        wall.SetMaxHp(1000);
        wall.SetHp(1000);
        EnemyBase& knight = PutEnemy(*this, "Knight", wall.Transform().Position().XY() + Vector2{1, 0});
        ASSERT_TRUE(knight.EnemyTraits()->Register(&knight, trait, values));
        ASSERT_TRUE(RunUntil([&] { return wall.Hp() < 1000; }));
        knight.Recycle();
    };
    ASSERT_TRUE(wall.Coatings()->ApplyCoating(wall.gridUnit.Get(), "P_LaserCoating", false).Success);
    // Counts only this one text, so other floating numbers don't matter.
    int timesTold = 0;
    const Subscription telling = FloatingTextManager::Instance()->textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType) { timesTold += text == "Coating stripped"; });
    // A chance of 0 must leave the coating alone and a chance of 1 must strip it, which makes both
    // outcomes certain.
    suffer("GE_ET_CoatingPeel", {.coatingRemovalChance = 0});
    EXPECT_EQ(wall.Coatings()->GetExistingCoatingID(&wall.Object()), "P_LaserCoating");
    EXPECT_EQ(timesTold, 0);
    suffer("GE_ET_CoatingPeel", {.coatingRemovalChance = 1});
    EXPECT_EQ(wall.Coatings()->GetExistingCoatingID(&wall.Object()), "");
    // The wall has no coating now, so this hit must not announce a stripping. The count stays at
    // 1.
    suffer("GE_ET_CoatingPeel", {.coatingRemovalChance = 1});
    Step(2);
    EXPECT_EQ(timesTold, 1);

    ManaResourceService& mana = *wall.ManaResources();
    suffer("GE_ET_ManaDevour", {.manaLockDuration = 2});
    mana.AddMana(&wall.Object(), 5);
    // Mana given during the lock of 2 seconds is lost and not stored: after 2.1 seconds the next 5
    // make 5, not 10.
    EXPECT_EQ(mana.GetMana(&wall.Object()), 0);
    Run(2.1);
    mana.AddMana(&wall.Object(), 5);
    EXPECT_EQ(mana.GetMana(&wall.Object()), 5);

    suffer("GE_ET_Crippling", {.armorBlockChance = 1});
    const std::int32_t hurt = wall.Hp();
    wall.RecoverHp(3);
    wall.AddArmor(3);
    // Neither the healing nor the armor may arrive. The sum covers both at once.
    EXPECT_EQ(wall.Hp() + wall.Armor(), hurt);
}

TEST_F(EnemyTraits, SomeFeedOnManaShedPoisonOrShrugOffCriticalHits) {
    EnemyBase& devourer = PutEnemy(*this, "Knight", {10, 0});
    devourer.EnemyTraits()->Register(&devourer, "GE_ET_ManaDevour", {.healingPerTenMana = 4});
    // Makes room for the healing, which at full health would not show.
    HitEnemy(devourer, 50);
    const std::int64_t left = devourer.Health();
    // The mana goes to the dragon, and the devourer feeds on it from afar. The gains add up to 27,
    // which is two full tens and so 8 health, though no single gain reaches ten. The other 7 wait
    // for more.
    for (const std::int32_t gain : {9, 9, 9}) devourer.ManaResources()->AddMana(&DragonUnit().Object(), gain);
    EXPECT_EQ(devourer.Health(), left + 8);

    EnemyBase &hardy = KnightWith("PoisonResist", {10, 2}), &plain = PutEnemy(*this, "Knight", {10, -2});
    PoisonRuntimeService& poison = *plain.PoisonRuntime();
    for (EnemyBase* enemy : {&hardy, &plain}) poison.TryApplyPoison(enemy, nullptr, nullptr, 20, 10, 0.1f);
    Run(2.2);
    // The plain knight keeps all 20 stacks, so the loss on the other one is due to its trait and
    // not to time.
    EXPECT_EQ(poison.GetPoisonStack(&plain), 20);
    EXPECT_LT(poison.GetPoisonStack(&hardy), 20);

    // With a chance of 1 the roll can't fail. The other knight shows that the same hit stays
    // critical without the trait.
    plain.EnemyTraits()->Register(&plain, "GE_ET_RattanArmor", {.criticalImmunityChance = 1});
    for (EnemyBase* enemy : {&hardy, &plain}) {
        bool wasCritical = false;
        const Subscription watching =
            enemy->OnHPChanged.Subscribe([&](DamageInfo& hit) { wasCritical = hit.isCrit; });
        DamageInfo hit = Bullet(10);
        hit.isCrit = true;
        HitEnemy(*enemy, hit);
        EXPECT_EQ(wasCritical, enemy == &hardy);
    }
}

TEST_F(EnemyTraits, AcidHealsTheCorrodedAndGuardsHurtTheDefiantLess) {
    TowerBase& spitter = PutTower(*this, "T_AcidGun", {1, 3});
    // Placed within the tower's reach, so that the real acid and not a made-up hit does the
    // healing.
    const Vector2 place = spitter.Transform().Position().XY() + Vector2{-2, 0};
    EnemyBase& corroded = PutDummy(*this, place, 10000);
    GiveTrait(corroded, "GE_ET_Corrosion");
    // Half health leaves room to rise.
    corroded.SetHp(5000);
    EXPECT_TRUE(RunUntil([&] { return corroded.Health() > 5000; }));
    EXPECT_EQ(corroded.PoisonRuntime()->GetPoisonStack(&corroded), 0);

    EnemyBase& defiant = KnightWith("FrenzyMark");
    DamageInfo hit = Bullet(10);
    hit.sourceTower = spitter;
    // The acid tower is no guard, so its hit counts in full. The same hit from the sentry costs 7.
    EXPECT_EQ(HitEnemy(defiant, hit), 10);
    hit.sourceTower = PutTower(*this, "T_StdSentry", {1, 6});
    EXPECT_EQ(HitEnemy(defiant, hit), 7);
}

TEST_F(EnemyTraits, FruitHurtsTheWiltedLessAndPestsEatIt) {
    SeedManager& seeds = Find<SeedManager>();
    const auto growFruit = [&](Vector2 place) {
        const SeedHandle seed = seeds.PlaceSeed({place, 0});
        Run(0.8);
        // The seed has 0.8 seconds to come to rest and is then put exactly where the test needs
        // it.
        SeedWorldDriver::TryUpdatePosition(seed, place);
        ASSERT_TRUE(seeds.ActivateSeed(seed, 20, 0, {}));
    };
    EnemyBase& wilted = PutDummy(*this, {4, 2}, 1000);
    GiveTrait(wilted, "GE_ET_Wilt");
    growFruit({4, 2});
    Run(0.7);
    // The fruit was activated with 20 and costs the wilted dummy 10, half of that.
    EXPECT_EQ(wilted.Health(), 990);

    growFruit({-4, 2});
    growFruit({-4, -2});
    // Dies 1.2 from the first fruit and more than 4 from the second. Only the near one is eaten.
    KnightWith("Pests", {-5.2f, 2}).Dead();
    EXPECT_EQ(seeds.FruitCount(), 1);
}

TEST_F(EnemyTraits, BouncingBulletsAreTurnedByAMirrorAndSwallowedByASink) {
    // Declared first so that it outlives the bullets, which return their effects to it. The wait
    // at the end of the test serves the same purpose.
    BulletEffectPools pools;
    // From the dragon's side, straight at the enemy. Answers what it lost.
    const auto shoot = [&](EnemyBase& enemy, std::int32_t bounces, std::int32_t piercing = 0) {
        const std::int64_t before = enemy.Health();
        BulletInfo info;
        info.PenetrationNum = piercing;
        info.standPoint = UnitStandPoint::Gun;
        info.damage = 10;
        info.speed = 8;
        BulletRuntimeSpawnOptions options;
        options.BulletObjectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet").Get();
        options.BulletInfo = &info;
        options.SourceTower = &DragonUnit().Get<TowerBase>();
        options.SpawnPosition = {2, 0.1f, 0};
        options.Direction = {1, 0};
        // Without bounces no effect is attached, which gives the plain bullet that the others are
        // compared with.
        if (bounces > 0)
            options.ExtraRuntimeEffect = ProjectileBoundaryBounceRuntimeEffect::Rent(pools, 0, bounces);
        EXPECT_TRUE(BulletRuntimeSpawnUtility::Spawn(options));
        // At speed 8 the bullet flies 6.4 in 0.8 seconds, enough for the 4 to the enemy. One that
        // pierces needs 3 seconds to reach the edge and come back.
        Run(piercing > 0 ? 3 : 0.8);
        return before - enemy.Health();
    };
    EnemyBase& mirror = PutDummy(*this, {6, 0});
    mirror.EnemyTraits()->Register(&mirror, "GE_ET_Refraction", {.refractionCharges = 2});
    Run(1);
    // A bullet that can't bounce hits in full and uses no charge. The two that can are turned away
    // and use up both, so the fourth shot hits again.
    EXPECT_EQ(shoot(mirror, 0), 10);
    EXPECT_EQ(shoot(mirror, 1), 0);
    EXPECT_EQ(shoot(mirror, 1), 0);
    EXPECT_FALSE(Holds(mirror, "Refraction"));
    EXPECT_EQ(shoot(mirror, 1), 10);
    mirror.Recycle();

    EnemyBase& sink = PutDummy(*this, {6, 0});
    sink.EnemyTraits()->Register(&sink, "GE_ET_BounceSink", {.consumedBounces = 1, .flatDamageReduction = 4});
    EXPECT_EQ(shoot(sink, 0), 10);
    // The sink takes the bounce and with it 4 of the damage, 10 - 4 = 6.
    EXPECT_EQ(shoot(sink, 1), 6);
    sink.Recycle();

    // A shot that pierces comes back from the edge, unless its bounce is taken.
    EnemyBase& plain = PutDummy(*this, {6, 0});
    // One piercing and one bounce strike twice, 10 on the way out and 10 on the way back.
    EXPECT_EQ(shoot(plain, 1, 1), 20);
    GiveTrait(plain, "GE_ET_DiffuseReflection");
    // A single softened hit of 7. Had the bounce been left, the bullet would have struck a second
    // time.
    EXPECT_EQ(shoot(plain, 1, 1), 7);
    // The bullets give their effects back to the pools.
    ASSERT_TRUE(RunUntil([&] { return Find<BulletWorldDriver>().ActiveCount() == 0; }, 20));
}

TEST_F(EnemyTraits, EachChangesHowItsBearerLooks) {
    const auto look = [](const EnemyBase& enemy) {
        // The scale catches a trait that only makes the body bigger, which the names of the
        // renderers wouldn't show.
        std::string shown = enemy.BodyRoot()->LocalScale().y > 1.15f ? "large" : "";
        for (const auto* renderer : enemy.Object().GetAllBelow<engine::Renderer>())
            if (renderer->IsActiveAndEnabled()) shown += ' ' + renderer->Name();
        return shown;
    };
    const std::string plain = look(PutEnemy(*this, "Knight", {10, 4}));
    for (const std::string trait : kTraits) {
        // These two show in what they do.
        if (trait == "Grit" || trait == "BounceSink") continue;
        EnemyBase& knight = KnightWith(trait);
        // Tried for half a second, because some visuals need a moment or come and go.
        EXPECT_TRUE(RunUntil([&] { return look(knight) != plain; }, 0.5)) << trait;
        knight.Recycle();
    }
}

TEST_F(EnemyTraits, AllCanBeSeenTogether) {
    int place = 0;
    for (const std::string trait : kTraits) {
        // Eight columns from x = -7 to 7. The rows lie at 3.6 and 2.1, then at -2.2 and -3.7,
        // which leaves the middle of the board free.
        const Vector2 position{static_cast<float>(place % 8) * 2 - 7,
                               place < 16 ? 3.6f - 1.5f * static_cast<float>(place / 8)
                                          : 0.8f - 1.5f * static_cast<float>(place / 8)};
        GiveTrait(PutEnemy(*this, "Common", position), "GE_ET_" + trait);
        ++place;
    }
    Run(0.7);
    SavePicture("enemy_traits");
    // The enemies share one service, so the count from the first is that of the whole field.
    EXPECT_EQ(EnemiesOnField().at(0)->EnemyTraits()->TraitCount(), 32);
}

TEST(RefractionContact, FindsWhereASegmentEntersTheTurnedBox) {
    using Contact = EnemyTraitService::RefractionContact;
    // The first half size runs along up and the second across it, so the box reaches from 1.5 to
    // 2.5 in y and from -1 to 1 in x. The ray from above therefore enters at y = 2.5.
    const Contact::Box box{{0, 2}, {0.5f, 1}};
    const Vector2 up{0, 1};
    EXPECT_EQ(Contact::TryGetSegmentOrientedBoxContact({0.75f, 3.5f}, {0.75f, -0.5f}, box, up),
              Vector2(0.75f, 2.5f));
    // A segment that starts inside answers its own start, wherever it leads.
    EXPECT_EQ(Contact::TryGetSegmentOrientedBoxContact({0.5f, 2}, {9, 9}, box, up), Vector2(0.5f, 2));
    EXPECT_FALSE(Contact::TryGetSegmentOrientedBoxContact({1.1f, 4}, {1.1f, 0}, box, up));
    // Ends at 2.6, just short of the top edge at 2.5, although its line would go on through the
    // box.
    EXPECT_FALSE(Contact::TryGetSegmentOrientedBoxContact({0, 4}, {0, 2.6f}, box, up));
}

}  // namespace
}  // namespace game
