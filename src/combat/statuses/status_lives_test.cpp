// Each status from the hand of a real tower, gene, skill or enemy, through to each of its ends.

#include "combat/statuses/status_test_fixture.h"
#include "engine/base/scope_exit.h"
#include "engine/content/assets.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_body_view.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/physics2d/light_body.h"
#include "mechanics/links/link_manager.h"
#include "presentation/effects/status_marks.h"
#include "skills/skill.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// The helpers wait in simulated play, so the tests name an outcome and a time limit and no frame
// count. Marks are read off the badges on screen, while effects and stacks are read from the
// ability system, so a test can catch the two drifting apart.
class StatusLives : public StatusFixture {
protected:
    // Badges carry no link to their unit here, so one is matched by its sprite and by lying within
    // 1.2 units of the unit, depth left out. Two units closer together than that would pass for
    // each other.
    bool IsMarked(const Component& unit, const std::string& mark) {
        const Ref<Sprite> picture = Load<Sprite>("Sprites/Statuses/" + mark);
        return std::ranges::any_of(Find<StatusMarks>().Shown(), [&](const SpriteRenderer* badge) {
            const Vector2 offset = (badge->Transform().Position() - unit.Transform().Position()).XY();
            return badge->Sprite() == picture.Get() && offset.Length() < 1.2f;
        });
    }
    // Returns as soon as the unit has at least this many stacks, and false if the seconds run out
    // first. More stacks than asked for also pass.
    bool Gains(const Component& unit, std::string_view effect, std::int32_t stacks = 1, double seconds = 10) {
        return RunUntil([&] { return Stacks(unit, effect) >= stacks; }, seconds);
    }
    // A false answer costs the full wait and proves that the status outlasted it, which the first
    // test relies on for statuses that time does not end.
    bool Loses(const Component& unit, std::string_view effect, double seconds = 12) {
        return RunUntil([&] { return !Carried(unit, effect); }, seconds);
    }
    // All that a status may change about an enemy.
    static std::string Describe(EnemyBase& enemy) {
        const EnemyMovementController& movement = *enemy.MovementController();
        // The snapshot is plain text, so two of them compare with one check, and a failure shows
        // which labelled value stayed behind.
        return Format(
            "effects {0} mass {1} speed {2} frozen {3} {4} fire {5} ice {6} wounds {7} rooted {8} ward {9}",
            EffectsOf(enemy).size(), enemy.Rb()->Mass(), enemy.ReadPropertyValue(EUnitProperty::MoveSpeed),
            movement.IsFrozen(), enemy.ViewController()->BodyView()->IsFrozen(),
            enemy.RuntimeFireDamageTakenBonusPercent(), enemy.RuntimeIceDamageTakenBonusPercent(),
            Services().Wounds()->GetWoundStack(&enemy), movement.IsKnockbackImmune(),
            enemy.HasDebuffImmunity());
    }
    // The same object, out of the pool.
    EnemyBase& Reincarnate(EnemyBase& enemy, Vector2 place) {
        // Dying, not just leaving the field, is what must clear the statuses. The steps let the
        // death run its course before the object is asked for again.
        enemy.Dead();
        Step(2);
        // The pool chooses which object it hands out. Any other enemy that comes is recycled and
        // the next one tried, until this very object is alive again. After 1000 tries it is
        // returned still dead, so a caller that depends on the rebirth has to check IsDead.
        for (int tries = 0; tries < 1000 && enemy.IsDead(); ++tries)
            if (EnemyBase& next = PutEnemy(*this, "Common", place); &next != &enemy) next.Recycle();
        // An enemy fresh from the pool has ordinary health and can move. The large health and the
        // static body make a lasting, still target of it again.
        enemy.FillHpTo(kDummyHealth);
        enemy.Rb()->SetBodyType(LightBodyType::Static);
        Step();
        return enemy;
    }
};

TEST_F(StatusLives, WhatShotsBringStacksShowsAndEnds) {
    // Flags for what ends a status: Time | Source means that either does, and 0 that it outlasts
    // both the wait and the removal of its tower.
    enum End { Time = 1, Source = 2 };
    // An empty mark means that the frozen body is looked at in place of a badge, and an empty gene
    // that the tower brings the status alone. The stacks are the number to be reached by shooting,
    // not an upper limit.
    const struct {
        std::string_view effect;
        std::string mark, tower, gene;
        std::int32_t stacks;
        int ends;
    } kCases[] = {
        {kPoison, "Poison", "T_PoisonGun", "", 3, Time | Source},
        {kPoison, "Poison", "T_AcidGun", "", 2, Time | Source},
        {kSlow, "Slow", "T_IceShooter", "", 4, Time},
        {kFrozen, "", "T_SnowballCannon", "", 1, Time},
        {kWound, "Wound", "T_PierceArrow", "", 3, 0},
        {kWound, "Wound", "T_Pistol", "P_RotPotion", 3, 0},
        {"GameplayEffect.Debuff.Plagued", "Plague", "T_PlagueGun", "", 1, Time},
        {"GameplayEffect.Debuff.ColdVenom", "ColdVenom", "T_Pistol", "P_ToxicIcicle", 1, 0},
        {"GameplayEffect.Debuff.GreaterColdVenom", "ColdVenom", "T_FrostVenomInjector", "", 1, 0},
        {"GE_ES_AcidGrounded", "Acid", "T_AcidGun", "", 1, Time},
        {"GameplayEffect.Debuff.FireDamageTaken", "Scorched", "T_LavaGun", "", 1, Time},
        {"GameplayEffect.Debuff.IceDamageTaken", "Chilled", "T_EternalFrostfire", "", 1, Time},
    };
    Fight();
    for (const auto& row : kCases) {
        SCOPED_TRACE(std::string(row.effect) + " of " + row.tower);
        const Vector2 place =
            Board().GetTileByGridPos({0, 2})->Transform().Position().XY() + Vector2(-1.5f, 0);
        EnemyBase& enemy = PutDummy(*this, place);
        // Taken before the tower exists, so no shot can have changed the enemy yet.
        const std::string untouched = Describe(enemy);
        TowerBase& tower = PutTower(*this, row.tower, {1, 2});
        GeneBase* gene = row.gene.empty() ? nullptr : &PutGene(*this, row.gene, {1, 1});
        // Joins the gene to its tower now, so that the shots which follow already carry what it
        // adds.
        LinkManager::Instance()->UpdateLinks();
        const auto isSeen = [&] {
            return row.mark.empty() ? enemy.ViewController()->BodyView()->IsFrozen()
                                    : IsMarked(enemy, row.mark);
        };

        ASSERT_TRUE(Gains(enemy, row.effect, row.stacks));
        // The tower must be named as the source even where a gene brings the status.
        EXPECT_EQ(Carried(enemy, row.effect)->source.entity, tower.CombatEntity());
        Step();
        EXPECT_TRUE(isSeen());

        // With the tower still firing, each hit could renew the status and it would never be seen
        // to end. The second that follows leaves time for shots already in the air.
        tower.attackSolver->SuppressAutomaticAttacks();
        Run(1);
        // Rows with Time must lose the status within 12 seconds. For the others, Loses has to run
        // out of time with the status still there.
        EXPECT_EQ(Loses(enemy, row.effect), (row.ends & Time) != 0) << "by time";
        Step();
        // The picture has to agree with the state: gone where time ended the status, still shown
        // where it did not.
        EXPECT_EQ(isSeen(), (row.ends & Time) == 0);
        tower.attackSolver->RestoreAutomaticAttacks();

        // The status is brought back first, so that the enemy dies while carrying it. The next
        // life begins at another spot, away from the place the tower was shooting at.
        ASSERT_TRUE(Gains(enemy, row.effect));
        ASSERT_FALSE(Reincarnate(enemy, {20, 0}).IsDead());
        EXPECT_EQ(Describe(enemy), untouched) << "in its next life";
        EXPECT_TRUE(Find<StatusMarks>().Shown().empty());
        // A blow of 10 must cost exactly 10. A damage bonus left over from the former life would
        // raise it.
        EXPECT_EQ(HitEnemy(enemy, {.damage = 10, .isDirectWeaponHit = true}), 10);

        // Back in front of the tower, the same object must be able to catch the status again.
        Reincarnate(enemy, place);
        ASSERT_TRUE(Gains(enemy, row.effect));
        Remove(tower);
        // Looked at right after the removal, with no step between, so a status that ends with its
        // source has to go at once. Only the two poison rows expect that.
        EXPECT_EQ(Carried(enemy, row.effect) == nullptr, (row.ends & Source) != 0) << "with its source";

        // Each row must leave the field empty, or its gene and enemies would take part in the next
        // one.
        if (gene) Remove(*gene);
        for (EnemyBase* left : EnemiesOnField()) left->Recycle();
        // Its pools dry up.
        Run(5);
    }
}

TEST_F(StatusLives, AWizardsHexSilencesAGunForItsTime) {
    TowerBase& gun = Tower({"T_TestGun"});
    Fight();
    EnemyBase& wizard = PutEnemy(*this, "Wizard", gun.Transform().Position().XY() + Vector2(-3, 0));
    wizard.FillHpTo(kDummyHealth);
    // Read from the enemy's own data, so the test keeps working when the duration is tuned.
    const float seconds = wizard.Data()->DisableProjectileDuration;
    ASSERT_TRUE(Gains(gun, "GE_EnemyDisabledItem", 1, 20));
    // A living wizard could cast again and prolong the silence that is being timed.
    wizard.Dead();
    // The shots that are on their way fly past.
    Run(0.7);
    // Placed only after the stray shots have passed, so any health it loses comes from a gun that
    // fires during the hex.
    EnemyBase& target = DummyNear(gun, {-2, 0});
    // The 0.7 seconds before and these make the duration less 0.3 since the hex landed, and the
    // 1.5 below carry it to 1.2 past the end. For a hex of 5 seconds the looks fall at 4.7 and
    // 6.2.
    Run(seconds - 1);
    EXPECT_TRUE(gun.IsTemporarilyDisabled());
    EXPECT_TRUE(IsMarked(gun, "Disabled"));
    EXPECT_EQ(HealthLost(target), 0);
    Run(1.5);
    EXPECT_FALSE(IsMarked(gun, "Disabled"));
    EXPECT_GT(HealthLost(target), 0);
}

TEST_F(StatusLives, TheBlowsOfTraitsLockManaForATimeAndCrippleUntilTheFightEnds) {
    TowerBase& wall = Wall("T_TestWall", kHere);
    // ApplyCrippling asks for a running combat phase, so before the fight even a chance of 1 must
    // leave nothing.
    Services().StatusRuntime()->ApplyCrippling(&wall.Object(), 1);
    EXPECT_FALSE(Carried(wall, "GE_CripplingDebuff")) << "in the shop";
    Fight();
    for (const auto& [trait, effect] :
         {std::pair{"GE_ET_Crippling", "GE_CripplingDebuff"}, {"GE_ET_ManaDevour", "GE_EnemyManaGainLock"}}) {
        EnemyBase& enemy =
            PutEnemy(*this, "Common", wall.Transform().Position().XY() + Vector2(-1.6f, -0.5f));
        GiveTrait(enemy, trait);
        ASSERT_TRUE(Gains(wall, effect)) << trait;
        // Each enemy goes once its blow has landed, so that it can't renew its effect while the
        // end is awaited.
        enemy.Dead();
    }
    Step();
    EXPECT_TRUE(IsMarked(wall, "Crippled") && IsMarked(wall, "ManaLocked"));
    EXPECT_TRUE(Catalog().ItemDisruption->BlocksManaGain(&SystemOf(wall)));
    EXPECT_TRUE(Loses(wall, "GE_EnemyManaGainLock"));

    // Armor and health are set to known values first. With nothing blocked the result is 7 + 7 =
    // 14, with both gains blocked it is 0.
    const auto gains = [&] {
        wall.SetArmor(0);
        wall.SetHp(50);
        wall.AddArmor(7);
        wall.RecoverHp(7);
        return wall.Armor() + wall.Hp() - 50;
    };
    // The chance is clamped to 0..1: 1.7 acts as 1 and blocks everything, -0.2 acts as 0 and
    // blocks nothing. The middle row also shows that a new chance replaces the old one. The last
    // row leaves the wall fully blocked, so that only the end of the fight can free it.
    for (const auto& [chance, gained] : {std::pair{1.7f, 0}, {-0.2f, 14}, {1.f, 0}}) {
        Services().StatusRuntime()->ApplyCrippling(&wall.Object(), chance);
        EXPECT_EQ(gains(), gained) << chance;
    }
    EndFight();
    EXPECT_FALSE(IsMarked(wall, "Crippled"));
    EXPECT_EQ(gains(), 14);
    // No record of a disrupted item may stay behind in the status host.
    EXPECT_EQ(Services().StatusRuntime()->ItemDisruptionProjectionCount(), 0);
}

TEST_F(StatusLives, AurasReachAlliesAndFadeWithTheirGiver) {
    Fight();
    // The ally stands on the side where the priests appear and the stranger as far off on the
    // other, to show that an aura has a limited reach.
    EnemyBase &ally = DummyNear(DragonUnit(), {12, 0}), &stranger = DummyNear(DragonUnit(), {-12, 0});
    const std::string untouched = Describe(ally);
    const float attack = Attack(ally);
    // One priest sings each in turn, so that nothing else differs.
    EnemyDataSO& priest = *PutEnemy(*this, "Priest", {30, 0}).Data();
    // It was put on the field only to get at its data, which the priests that come later share.
    EnemiesOnField("Priest").front()->Recycle();
    // The row loop writes into that shared data. The own value is captured here, before any
    // change, and put back even when an assertion leaves the test early.
    const ScopeExit restore([&, own = priest.AuraEffectType] { priest.AuraEffectType = own; });
    // The amount is in percent: 20 gives a share of 0.2 and an expected attack of 1.2 times the
    // old one.
    const float share = priest.AuraAmount / 100;
    using enum EnemyAuraEffectType;
    const struct {
        EnemyAuraEffectType aura;
        std::string mark;
        std::function<bool(EnemyBase&)> holds;
    } kCases[] = {
        {AttackBuff, "Empowered",
         [&](EnemyBase& enemy) { return Approximately(Attack(enemy), attack * (1 + share)); }},
        {DebuffImmune, "Immune", [](EnemyBase& enemy) { return enemy.HasDebuffImmunity(); }},
        {KnockbackImmune, "Anchored",
         [](EnemyBase& enemy) { return enemy.MovementController()->IsKnockbackImmune(); }},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.mark);
        priest.AuraEffectType = row.aura;
        EnemyBase& giver = PutEnemy(*this, "Priest", {13.5f, 1.5f});
        giver.Rb()->SetBodyType(LightBodyType::Static);
        ASSERT_TRUE(RunUntil([&] { return row.holds(ally); }));
        // An aura is held up by being renewed. One frame without it among the 300 would mean that
        // it lapsed between two renewals.
        int framesWithout = 0;
        for (int frame = 0; frame < 300; ++frame, Step()) framesWithout += !row.holds(ally);
        EXPECT_EQ(framesWithout, 0);
        EXPECT_TRUE(RunUntil([&] { return IsMarked(ally, row.mark); }, 0.2));
        EXPECT_FALSE(row.holds(stranger));
        giver.Dead();
        // The last renewal may be as late as the giver's death, so the full duration has to pass,
        // with a little to spare.
        Run(priest.AuraDuration + 0.3);
        EXPECT_EQ(Describe(ally), untouched);
        EXPECT_FALSE(row.holds(ally));
    }

    // Regeneration comes in pulses and leaves no state to hold, so it is measured by the health it
    // gives.
    priest.AuraEffectType = Regen;
    ally.SetHp(std::int64_t{10}, std::int64_t{1000});
    PutEnemy(*this, "Priest", {13, 1});
    ASSERT_TRUE(RunUntil([&] { return ally.Health() > 10; }));
    // The wait stops at the first gain, so this is a single pulse, a share of the maximum health:
    // a share of 0.05 would give 50 of 1000.
    EXPECT_NEAR(static_cast<float>(ally.Health() - 10), 1000 * share, 1);
}

TEST_F(StatusLives, NothingTakesHoldBesideAMage) {
    Fight();
    EnemyBase& ally = DummyNear(DragonUnit(), {12, 0});
    // Given before the mage comes, so the test covers both the lifting of old debuffs and the
    // refusal of new ones.
    Poison(ally, 3, nullptr, 60);
    EnemyBase& mage = PutEnemy(*this, "Mage", {13, 1});
    EXPECT_TRUE(RunUntil([&] { return Stacks(ally, kPoison) == 0; }));
    // Both must be refused for this to hold: if either took, the expression would be true.
    EXPECT_FALSE(Freeze(ally, 1) || Wound(ally, 1));
    mage.Dead();
    // The protection is not cut off at the mage's death but runs out shortly after, hence the
    // wait.
    Run(1.2);
    EXPECT_TRUE(Freeze(ally, 1));
}

TEST_F(StatusLives, ARiderShakesOffItsDebuffsForItsCharge) {
    const TowerBase& wall = Wall("T_TestWall", {8, 3});
    Fight();
    EnemyBase& rider = PutEnemy(*this, "Rider", wall.Transform().Position().XY() + Vector2(4, 0));
    rider.FillHpTo(kDummyHealth);
    // The wound is there before the charge, so its absence below shows that the charge removed it.
    Wound(rider, 3);
    ASSERT_TRUE(Gains(rider, "GE_ES_DebuffImmune_RiderCharge", 1, 20));
    EXPECT_FALSE(Carried(rider, kWound));
    EXPECT_FALSE(Freeze(rider, 1));
    EXPECT_TRUE(rider.MovementController()->IsForcedMovementImmune());
    ASSERT_TRUE(Loses(rider, "GE_ES_DebuffImmune_RiderCharge"));
    EXPECT_FALSE(rider.MovementController()->IsForcedMovementImmune());
    EXPECT_TRUE(Freeze(rider, 1));
}

TEST_F(StatusLives, WhatSkillsGiveEndsWithTheFight) {
    TowerBase& gun = Tower({"T_TestGun"});
    // Two spikes of its own let the test see that skills add to them and that the end of a skill
    // leaves them alone.
    SpikeHostCommands::Apply(&gun.Object(), 2);
    const auto describe = [&] {
        return Format("attack {0} rate {1} spikes {2} effects {3}", Stat(gun),
                      Stat(gun, EUnitProperty::AttackSpeed), SpikesOf(gun), EffectsOf(gun).size());
    };
    const std::string before = describe();
    const struct {
        std::string skill, effect, mark;
    } kCases[] = {{"S_Coal", "GameplayEffect.Skill.Coal.Attack", "Empowered"},
                  {"S_Radar", "GameplayEffect.Skill.RadarTracking", "Tracking"},
                  {"S_PuffSpikes", "GE_PuffSpikes", "Puffed"}};
    Fight();
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.skill);
        Skill& skill = GrantSkill(*this, row.skill);
        skill.Execute();
        Step();
        EXPECT_TRUE(IsMarked(gun, row.mark));
        // Without this check a skill that changed nothing would pass the comparison with the
        // former state below.
        EXPECT_NE(describe(), before);
        EXPECT_TRUE(Loses(gun, row.effect, 20));
        Step();
        EXPECT_EQ(describe(), before);
    }

    const TimedSkillStatusContent& timed = *Catalog().TimedSkills;
    const GameplaySource self = SourceOf(gun);
    // With 10000 seconds to run, none of these can end by time within the test, which leaves the
    // end of the fight as the only cause.
    const GameplayEffectSpec endless[] = {
        timed.CreateCoalAttackSpec(self, 1e4f, 25),  timed.CreateCoalAttackSpeedSpec(self, 1e4f, 25),
        timed.CreateGildedFireSpec(self, 1e4f, 25),  timed.CreateEdibleOilSpec(self, 1e4f, 25),
        timed.CreateRadarDamageSpec(self, 1e4f, 50), timed.CreateRadarTrackingSpec(self, 1e4f),
        timed.CreatePuffSpikesSpec(self, 1e4f, 3)};
    for (const GameplayEffectSpec& spec : endless) EXPECT_TRUE(Apply(gun, spec));
    // The 2 spikes of before and the 3 of the puff make 5, and the seven specs stand as seven
    // separate effects.
    EXPECT_EQ(describe(), "attack 20 rate 3 spikes 5 effects 7");
    WinFight(*this);
    Step(2);
    EXPECT_EQ(describe(), before);
    // The same specs that took hold in the fight must be refused after it.
    for (const GameplayEffectSpec& spec : endless) EXPECT_FALSE(Apply(gun, spec));
}

TEST_F(StatusLives, LinkedGenesHealInFightsOnlyAndTakeTheirShareAlong) {
    TowerBase& gun = Tower({"T_TestGun"});
    GeneBase &lily = Gene({"P_WhiteLily", "2,4"}, kBeside), &tails = Gene({"P_LizardTails", "1,6"}, kAbove);
    // Health goes down to 10 first, to leave room for healing, and the result is what was gained
    // above that.
    const auto healedIn = [&](double seconds) {
        gun.SetHp(10);
        Run(seconds);
        return gun.Hp() - 10;
    };
    EXPECT_EQ(Stacks(gun, "GE_Heal"), 2);
    EXPECT_EQ(healedIn(5), 0);
    Fight();
    // Only whole periods heal, so the cast drops the rest: a period of 1.5 seconds would give 2 in
    // 4 seconds, and 20 health.
    const auto periods = static_cast<std::int32_t>(4 / Carried(gun, "GE_Heal")->period);
    EXPECT_EQ(healedIn(4), periods * 10);
    Remove(lily);
    EXPECT_EQ(Stacks(gun, "GE_Heal"), 1);
    // The period is read anew, because the effect may have another one with a single gene left.
    const auto periodsAlone = static_cast<std::int32_t>(4 / Carried(gun, "GE_Heal")->period);
    // Each period gave 10 with both genes and gives 6 without the lily, so the lily took its 4
    // along.
    EXPECT_EQ(healedIn(4), periodsAlone * 6);
    Remove(tails);
    EXPECT_FALSE(Carried(gun, "GE_Heal"));
}

TEST_F(StatusLives, AllCanBeSeenTogether) {
    const std::pair<const char*, Vector2Int> kGuns[] = {
        {"T_PoisonGun", {0, 6}},          {"T_IceShooter", {1, 5}}, {"T_PierceArrow", {0, 4}},
        {"T_PlagueGun", {0, 0}},          {"T_AcidGun", {2, 0}},    {"T_EternalFrostfire", {8, 5}},
        {"T_FrostVenomInjector", {8, 0}}, {"T_HydroCannon", {5, 6}}};
    std::vector<TowerBase*> guns;
    for (const auto& [id, cell] : kGuns) guns.push_back(&PutTower(*this, id, cell));
    TowerBase &cursed = PutTower(*this, "T_Pistol", {7, 3}),
              &shielded = PutTower(*this, "T_SapphireWall", {2, 3});
    Fight();
    for (const Vector2 place : {Vector2(-7, 2.8f), {-7, -2.5f}, {7, 2.5f}, {7, -2.5f}, {0.5f, 4.3f}})
        PutDummy(*this, place);
    StatusRuntimeService& statuses = *Services().StatusRuntime();
    EnemyBase& blessed = PutDummy(*this, {7, 0});
    // The enemy serves as its own giver, so no priest is needed. All the durations of 20 outlast
    // the 5 seconds that are run.
    statuses.ApplyEnemyAuraAttackBuff(&blessed, &blessed, 20, EPropertyBonusType::Percent, 20);
    statuses.ApplyEnemyAuraDebuffImmunity(&blessed, &blessed, 20);
    statuses.ApplyEnemyAuraKnockbackImmunity(&blessed, &blessed, 20);
    statuses.ApplyDisabledItem(&cursed.Object(), 20);
    statuses.ApplyManaGainLock(&cursed.Object(), 20);
    // Crippling needs the fight to be running, which it is by now. The index follows the order of
    // kGuns, so this is T_PierceArrow.
    statuses.ApplyCrippling(&guns[2]->Object(), 0.5f);
    statuses.ApplyInvincible(&shielded.Object(), 20, Load<Material>("Materials/Invincible").Get());
    Run(5);
    // A lower bound, since the guns decide how many of their statuses show at this moment.
    EXPECT_GE(Find<StatusMarks>().Shown().size(), 14u);
    SavePicture("statuses_together");
}

}  // namespace
}  // namespace game
