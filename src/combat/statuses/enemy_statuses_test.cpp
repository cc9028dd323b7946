// The numbers of the statuses that enemies carry.

#include "combat/statuses/cold_resistance_service.h"
#include "combat/statuses/freezing_service.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "combat/statuses/status_test_fixture.h"
#include "combat/statuses/water_puddle_service.h"
#include "core/events/events_manager.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "field/physics2d/light_body.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/services/player_rule_service.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Three towers stand ready as sources, so that tests can tell whose poison is whose. The credits
// stay empty unless a test calls ListenToCredits.
class EnemyStatuses : public StatusFixture, public Receiver {
protected:
    void SetUp() override {
        StatusFixture::SetUp();
        a = &Wall("A", {0, 0});
        b = &Wall("B", {2, 0});
        c = &Wall("C", {4, 0});
        Fight();
        // Counts renewed and water-borne freezes as well as new ones, since the event is raised
        // for each of these.
        frozen_ = Services().Freezing()->EnemyFrozen.Subscribe([this](EnemyBase*, bool) { ++freezes; });
    }
    // Runs until the health moves, for at most 3 seconds, and returns the loss; healing therefore
    // comes back negative, as -20 for 20 points gained.
    std::int64_t NextTick(EnemyBase& enemy) {
        const std::int64_t before = enemy.Health();
        EXPECT_TRUE(RunUntil([&] { return enemy.Health() != before; }, 3));
        return before - enemy.Health();
    }
    static float Speed(const EnemyBase& enemy) { return enemy.ReadPropertyValue(EUnitProperty::MoveSpeed); }
    static bool Slow(EnemyBase& enemy, TowerBase& source, std::int32_t stacks, float seconds = 2,
                     float strength = 1) {
        return Apply(enemy, Catalog().Slow->CreateSpec(SourceOf(source), stacks, seconds, strength));
    }
    void ColdVenom(EnemyBase& enemy, bool greater) {
        Apply(enemy, Catalog().ColdVenom->CreateSpec(SourceOf(*c), greater));
    }
    static std::int64_t DirectHit(EnemyBase& enemy, bool isOverTime = false) {
        DamageInfo hit;
        hit.damage = 10;
        hit.isDirectWeaponHit = true;
        hit.isDotDamage = isOverTime;
        enemy.BeforeCombatDamage(hit);
        return HitEnemy(enemy, hit);
    }
    void ListenToCredits() {
        EventsManager::AddEventListening<EventType::T2_OnPoisonDamage>(this, &EnemyStatuses::Credit);
    }
    void Credit(const std::string& id, std::int32_t damage, std::int32_t) {
        credits += Format("{0}{1} ", id, damage);
    }

    TowerBase *a = nullptr, *b = nullptr, *c = nullptr;
    std::int32_t freezes = 0;
    std::string credits;

private:
    Subscription frozen_;
};

TEST_F(EnemyStatuses, PoisonRemembersItsSourcesAndLosesTheLatestFirst) {
    EnemyBase& enemy = Dummy();
    Poison(enemy, 3, a);
    Poison(enemy, 2, b);
    Poison(enemy, 1, a);
    // A's later stack moves its whole share to the end: 3 and 1 make A:4 behind B:2.
    EXPECT_EQ(PoisonShares(enemy), "B:2 A:4");
    Poison(enemy, -5);
    // Five come off from the end: all 4 of A, then 1 of B's 2.
    EXPECT_EQ(PoisonShares(enemy), "B:1");
    Poison(enemy, 4, c);
    Remove(*b);
    EXPECT_EQ(PoisonShares(enemy), "C:4");
    EXPECT_EQ(NextTick(enemy), 4);

    Poison(enemy, 1, c, 5);
    Run(1);
    Poison(enemy, 1, c, 2);
    // One second has passed and the new poison lasts only 2, yet 5 remain: the longer duration is
    // kept and starts over.
    EXPECT_NEAR(SecondsLeft(enemy, kPoison), 5, 1e-3);
    Poison(enemy, INT32_MAX, a);
    Poison(enemy, 5, c);
    EXPECT_EQ(Stacks(enemy, kPoison), INT32_MAX);
    // INT32_MIN has no positive counterpart in 32 bits, so a removal that simply negated it would
    // overflow.
    Poison(enemy, INT32_MIN);
    EXPECT_FALSE(Carried(enemy, kPoison));
}

TEST_F(EnemyStatuses, APoisonTickIsRoundedAndSharedOut) {
    ListenToCredits();
    // 7 stacks at 1.5 make 10.5, which counts as 10, while 3 stacks with a 50 percent plague make
    // 4.5, which counts as 5. Of two plagues just the stronger adds, whichever came first: 4
    // stacks and 50 percent give 6. The shares add up to the tick, so one stack each at 3.4 pays
    // 3, 3 and 4 of 10; at 0.7 the tick is 2 and the third source gets no credit.
    const struct {
        std::array<std::int32_t, 3> stacks;
        float perStack;
        std::vector<float> plagues;
        std::int64_t damage;
        std::string credits;
    } kCases[] = {
        {{7}, 1.5f, {}, 10, "A10 "},
        {{3}, 1, {50}, 5, "A5 "},
        {{3}, 1, {0}, 3, "A3 "},
        {{4}, 1, {30, 50}, 6, "A6 "},
        {{4}, 1, {50, 30}, 6, "A6 "},
        {{1, 1, 1}, 3.4f, {}, 10, "A3 B3 C4 "},
        {{1, 1, 1}, 0.7f, {}, 2, "A1 B1 "},
    };
    for (const auto& row : kCases) {
        EnemyBase& enemy = Dummy();
        for (const float percent : row.plagues)
            Apply(enemy, Catalog().Plagued->CreateSpec(SourceOf(*a), 2, percent));
        // Rows with fewer than three numbers leave the rest at zero, so those towers are passed
        // with 0 stacks and must earn no credit.
        for (std::size_t i = 0; TowerBase * source : {a, b, c})
            Poison(enemy, row.stacks[i++], source, 2, row.perStack);
        credits.clear();
        EXPECT_EQ(NextTick(enemy), row.damage) << row.credits;
        EXPECT_EQ(credits, row.credits);
        // Credits don't say which enemy was hurt, so one that went on ticking could write into the
        // next row's text.
        enemy.Recycle();
    }
}

TEST_F(EnemyStatuses, WhoLosesTheLastHealthToPoisonDiesOfThatTick) {
    // Two seconds are nine ticks. After the last one nobody else hits the enemy.
    for (std::int64_t health = 1; health <= 9; ++health) {
        SCOPED_TRACE(health);
        EnemyBase& enemy = Dummy();
        enemy.FillHpTo(health);
        const EnemyLife life(&enemy);
        Poison(enemy, 1, a);
        // Stops at death or at zero health, and the check after it tells them apart: an enemy left
        // standing at zero fails.
        ASSERT_TRUE(RunUntil([&] { return !life.IsCurrent() || enemy.Health() < 1; }, 3));
        EXPECT_FALSE(life.IsCurrent());
    }
}

TEST_F(EnemyStatuses, SettlingDealsTheRestAtOnceAndPaysArmor) {
    PoisonRuntimeService& poison = *Services().PoisonRuntime();
    // Armor goes by stacks, not damage: 7 stacks hold two whole threes, worth 2 each, so 4; 2
    // stacks hold none. With 0 in place of the three, 7 stacks give 7.
    for (const auto& [stacks, perArmor, armor] : {std::tuple{7, 3, 4}, {2, 3, 0}, {7, 0, 7}}) {
        EnemyBase& enemy = Dummy();
        a->SetArmor(0);
        // From the next tick to the end it is 0.55 seconds: three ticks.
        Poison(enemy, stacks, a, 0.75f);
        EXPECT_EQ(poison.GetRemainingDamageMultiplier(&enemy), 3);
        poison.SettlePoisonAndGrantArmor(enemy.CombatEntity(), a->CombatEntity(), perArmor, 2);
        EXPECT_EQ(HealthLost(enemy), 3 * stacks);
        EXPECT_EQ(a->Armor(), armor);
        EXPECT_EQ(Stacks(enemy, kPoison), stacks);
    }
}

TEST_F(EnemyStatuses, SkillsMakePoisonSlowGrowAndCrit) {
    Skill_MoldyBread::GlobalPoisonSlowPerStack = 0.02f;
    Skill_BioSample::GlobalExtraPoisonStackChance = 1;
    Skill_VileSpore::GlobalPoisonCritChance = 1;
    Skill_VileSpore::GlobalPoisonCritMultiplier = 3;
    EnemyBase& enemy = Dummy();
    const float speed = Speed(enemy);
    Poison(enemy, 4);
    // The certain extra stack makes 4 into 5, which slow by 5 times 0.02, a tenth, and tick for 5
    // times 3.
    EXPECT_EQ(Stacks(enemy, kPoison), 5);
    EXPECT_FLOAT_EQ(Speed(enemy), 0.9f * speed);
    EXPECT_EQ(NextTick(enemy), 15);
    Poison(enemy, 200);
    EXPECT_FLOAT_EQ(Speed(enemy), 0.3f * speed) << "Percentages take no more than this.";
    Run(2.1);
    EXPECT_FLOAT_EQ(Speed(enemy), speed);
}

TEST_F(EnemyStatuses, ResistanceShedsAShareOfThePoisonRoundedUp) {
    // A quarter of 10 is 2.5, rounded up to 3, which leaves 7; a quarter of 1 still takes that
    // one.
    for (const auto& [stacks, percent, left] :
         {std::tuple{10, 25.f, 7}, {1, 25.f, 0}, {10, 0.f, 10}, {10, 100.f, 0}}) {
        EnemyBase& enemy = Dummy();
        Services().EnemyTraits()->ApplyPoisonResistance(&enemy, 0.5f, percent);
        Poison(enemy, stacks);
        Run(0.6);
        EXPECT_EQ(Stacks(enemy, kPoison), left) << percent;
    }
}

TEST_F(EnemyStatuses, ColdVenomFreezesForEverySixStacks) {
    EnemyBase& enemy = Dummy();
    ColdVenom(enemy, false);
    // What counts is each multiple of six that the running total reaches: 4, 5, 6 give one freeze
    // at 6, and going from 10 to 18 meets 12 and 18. The million would meet 166,667 of them, so
    // the expected 1000 is a cap.
    for (const auto& [added, expected] :
         {std::pair{4, 0}, {1, 0}, {1, 1}, {4, 0}, {8, 2}, {5, 0}, {1'000'000, 1000}}) {
        freezes = 0;
        Poison(enemy, added);
        EXPECT_EQ(freezes, expected) << added;
    }
    EXPECT_NEAR(SecondsLeft(enemy, kFrozen), 0.75, 1e-3);
}

TEST_F(EnemyStatuses, GreaterColdVenomAnswersEachFreezeOnce) {
    EnemyBase& enemy = Dummy();
    ColdVenom(enemy, true);
    Freeze(enemy, 0.1f);
    Run(0.3);
    Freeze(enemy, 0.1f);
    EXPECT_EQ(PoisonShares(enemy), "C:2") << "Two freezes that are apart have the same number.";
    Freeze(enemy, 0.1f);
    Poison(enemy, 2, c);
    ASSERT_EQ(Stacks(enemy, kPoison), 5);
    // Its stack is the sixth; the freeze which that brings is not answered again.
    freezes = 0;
    Freeze(enemy, 0.1f);
    EXPECT_EQ(freezes, 2);
    EXPECT_EQ(Stacks(enemy, kPoison), 6);
}

TEST_F(EnemyStatuses, ACrowdWithGreaterColdVenomInOnePuddleComesToRest) {
    std::vector<EnemyBase*> crowd;
    for (int i = 0; i < 16; ++i) ColdVenom(*crowd.emplace_back(&Dummy()), true);
    Services().WaterPuddles()->Register({12, 0}, 15, 100);
    for (int frame = 0; frame < 8; ++frame, Step()) Freeze(*crowd[0], 1);
    // Freezes spread in the puddle and each answer may freeze again, so the chain has to stop by
    // itself. The bound is 8 frames times 2 times 16 by 16 enemies, 4096 in all.
    EXPECT_LT(freezes, 8 * 2 * 16 * 16);
    for (const EnemyBase* enemy : crowd) EXPECT_GE(Stacks(*enemy, kPoison), 8);
}

TEST_F(EnemyStatuses, WaterCarriesAFreezeOnlyBetweenThoseWhoStandInIt) {
    WaterPuddleService& water = *Services().WaterPuddles();
    for (const float x : {10.f, 11.5f, 15.f}) water.Register({x, 0}, 1, 3);
    // The puddles at 10 and 11.5 overlap at radius 1, and the one at 15 touches neither. The first
    // two enemies stand in the linked pair, the third in the lone one, the fourth outside, and the
    // last is over the second puddle but flies.
    const auto at = [&](float x, float y = 0) -> EnemyBase& { return PutDummy(*this, {x, y}); };
    EnemyBase &first = at(10.2f), &joined = at(12), &apart = at(15), &dry = at(10, 3), &flier = at(11, 0.5f);
    GiveTrait(flier, "GE_ET_Fly");
    Freeze(dry, 1);
    Freeze(flier, 0.05f);
    // Just the two themselves: neither freeze has spread.
    EXPECT_EQ(freezes, 2);
    // Outlasts the flier's 0.05 seconds, so a flier found frozen below would have caught it from
    // the water.
    Run(0.2);
    ASSERT_TRUE(Freeze(first, -1));
    EXPECT_TRUE(std::isinf(SecondsLeft(first, kFrozen)) && std::isinf(SecondsLeft(joined, kFrozen)));
    EXPECT_FALSE(apart.HasFrozenStatus() || flier.HasFrozenStatus());
    EXPECT_EQ(freezes, 4);
    Run(3);
    EXPECT_EQ(water.PuddleCount(), 0);
}

TEST_F(EnemyStatuses, AFurtherFreezeSetsOrAddsTimeAndKeepsTheFirstMass) {
    EnemyBase& enemy = Dummy();
    const float mass = enemy.Rb()->Mass();
    Freeze(enemy, 2);
    Run(0.5);
    Freeze(enemy, 2, 3, true);
    EXPECT_NEAR(SecondsLeft(enemy, kFrozen), 3.5, 0.02);
    Freeze(enemy, 1, 3);
    // Without the flag the time is set, even to less: 3.5 becomes 1.
    EXPECT_NEAR(SecondsLeft(enemy, kFrozen), 1, 1e-3);
    EXPECT_FLOAT_EQ(enemy.Rb()->Mass(), 2 * mass);
    Run(1.1);
    EXPECT_FLOAT_EQ(enemy.Rb()->Mass(), mass);
}

TEST_F(EnemyStatuses, ColdResistanceScalesAFreezeBeforeTheSkillAddsToIt) {
    const auto secondsOf = [&](float reduction, float seconds) {
        EnemyBase& enemy = Dummy();
        Services().ColdResistance()->Apply(&enemy, 0, reduction);
        Freeze(enemy, seconds);
        return SecondsLeft(enemy, kFrozen);
    };
    EXPECT_NEAR(secondsOf(0.4f, 2), 1.2, 1e-3);
    GrantSkill(*this, "S_FrostEye");
    const double extra = Services().PlayerRules()->FrozenExtension();
    ASSERT_GT(extra, 0);
    // 2 is halved to 1 before the extra is added; the other order would give 1 plus half the
    // extra.
    EXPECT_NEAR(secondsOf(0.5f, 2), 1 + extra, 1e-3);
    // Full resistance leaves nothing to extend, so the skill's time isn't added either, while an
    // endless freeze ignores resistance.
    EXPECT_EQ(secondsOf(1, 2), 0);
    EXPECT_TRUE(std::isinf(secondsOf(1, -1)));
    EXPECT_EQ(Services().PlayerRules()->SlowStrength(), 0.5f);
}

TEST_F(EnemyStatuses, AHeroCannotBeFrozenTwiceWithinThreeSeconds) {
    EnemyBase& hero = PutEnemy(*this, "B_ShieldHero", {30, 0});
    Step();
    EXPECT_TRUE(Freeze(hero, 0.5f));
    Run(2.9);
    EXPECT_FALSE(Freeze(hero, 0.5f));
    Run(0.2);
    EXPECT_TRUE(Freeze(hero, 0.5f));

    // The next hero gets the same object out of the pool.
    hero.Dead();
    Step(2);
    EnemyBase& next = PutEnemy(*this, "B_ShieldHero", {30, 0});
    // The test means something only if the pool returns the same object. Its last freeze was
    // moments ago, so a lock kept from the former life would refuse the next one.
    ASSERT_EQ(&next, &hero);
    EXPECT_TRUE(Freeze(next, 0.5f));
}

TEST_F(EnemyStatuses, SlowHasFourStacksAtTheLatestStrength) {
    EnemyBase& enemy = Dummy();
    const float speed = Speed(enemy);
    for (const auto& [source, stacks] : {std::pair{a, 2}, {b, 4}, {c, 4}}) {
        Slow(enemy, *source, 2, 5);
        EXPECT_EQ(Stacks(enemy, kSlow), stacks);
    }
    // Each stack takes 0.15 of the speed, so four take 0.6.
    EXPECT_NEAR(Speed(enemy), 0.4f * speed, 1e-5f);
    Run(2);
    Slow(enemy, *a, 1, 2, 0.5f);
    // One new application at half strength sets the strength for all four stacks: 4 times 0.15
    // times 0.5 is 0.3.
    EXPECT_NEAR(Speed(enemy), 0.7f * speed, 1e-5f);
    EXPECT_NEAR(SecondsLeft(enemy, kSlow), 5, 1e-3);

    ColdResistanceService& resistance = *Services().ColdResistance();
    EnemyBase &warm = Dummy(), &nearlyWarm = Dummy();
    const ColdResistanceHandle coat = resistance.Apply(&warm, 1.5f, -0.2f);
    resistance.Apply(&nearlyWarm, 0.99f, 0);
    EXPECT_FALSE(Slow(warm, *a, 1));
    EXPECT_TRUE(Slow(nearlyWarm, *a, 1));
    resistance.Remove(coat);
    EXPECT_TRUE(Slow(warm, *a, 1));
}

TEST_F(EnemyStatuses, AWarmBloodedEnemyIsNeverSlowedAndThawsInHalfTheTime) {
    EnemyBase& warm = Dummy();
    GiveTrait(warm, "GE_ET_AntiCold");
    EXPECT_FALSE(Slow(warm, *a, 1));
    Freeze(warm, 2);
    EXPECT_NEAR(SecondsLeft(warm, kFrozen), 1, 1e-3);
}

TEST_F(EnemyStatuses, WoundsPassStoneSkinAddToDirectHitsAndOutlastDeath) {
    EnemyBase& enemy = Dummy();
    Services().EnemyTraits()->ApplyStoneSkin(&enemy, 3);
    // The immunity of 3 swallows these 2, so no wound appears; the next 2 lose one to what is left
    // of it.
    EXPECT_FALSE(Wound(enemy, 2));
    EXPECT_TRUE(Wound(enemy, 2));
    EXPECT_EQ(Stacks(enemy, kWound), 1);
    Wound(enemy, 3);
    EXPECT_EQ(DirectHit(enemy), 30);
    EXPECT_EQ(DirectHit(enemy, true), 10);
    EXPECT_TRUE(Wound(enemy, -5));
    EXPECT_EQ(DirectHit(enemy), 10);

    GrantSkill(*this, "S_MineralSalts", 3);
    const std::int32_t bonus = Services().PlayerRules()->WoundDamageBonus();
    ASSERT_GT(bonus, 0);
    Wound(enemy, 4);
    EXPECT_EQ(DirectHit(enemy), 10 + 4 * (5 + bonus));
    std::int32_t atDeath = 0;
    // Read inside the death event, where the 4 wounds must still be there for those who listen.
    const Subscription death =
        enemy.OnUnitDead.Subscribe([&] { atDeath = Services().Wounds()->GetWoundStack(&enemy); });
    enemy.Dead();
    EXPECT_EQ(atDeath, 4);
}

TEST_F(EnemyStatuses, DebridementHealsAndClosesWounds) {
    EnemyBase& enemy = Dummy();
    enemy.SetHp(std::int64_t{500}, std::int64_t{1000});
    Services().EnemyTraits()->ApplyDebridement(&enemy, 1, 0.02f, 3);
    Wound(enemy, 7);
    // 7 wounds close by 3 at a time, and the last turn finds just 1. Each turn heals 2 percent of
    // 1000.
    for (const std::int32_t left : {4, 1, 0}) {
        EXPECT_EQ(NextTick(enemy), -20);
        EXPECT_EQ(Stacks(enemy, kWound), left);
    }
}

TEST_F(EnemyStatuses, CorrosionHealsInAcidAndTakesNoHarmFromIt) {
    EnemyBase& enemy = Dummy();
    enemy.SetHp(std::int64_t{10}, std::int64_t{90});
    Services().EnemyTraits()->ApplyCorrosion(&enemy, 5);
    Run(2.7);
    Apply(enemy, Catalog().EnemyStatuses->CreateAcidGroundedSpec(SourceOf(*a), 2.5f));
    Run(0.9);
    // Had the trait's clock run from the start, its third second would have healed by now. It
    // counts from when the acid begins, so nothing comes within 0.9 seconds, and two heals of 5
    // fit into the 2.5.
    EXPECT_EQ(enemy.Health(), 10);
    Run(4);
    EXPECT_EQ(enemy.Health(), 20);

    TowerBase& gun = Tower({"T_AcidGun", "1,0.25,3,4,1"}, {1, 4});
    EnemyBase& bather = DummyNear(gun, {-2.5f, 0});
    Services().EnemyTraits()->ApplyCorrosion(&bather, 0);
    ASSERT_TRUE(RunUntil([&] { return Carried(bather, "GE_ES_AcidGrounded") != nullptr; }));
    Run(2);
    EXPECT_EQ(HealthLost(bather) % 10, 0) << "Only the shots hurt.";
    EXPECT_FALSE(Carried(bather, kPoison));
}

TEST_F(EnemyStatuses, ImmunityAndAWardCleanseEveryDebuffAndKeepItAway) {
    const auto afflict = [&](EnemyBase& enemy) {
        Poison(enemy, 3, a);
        Wound(enemy, 3);
        Freeze(enemy, 9);
        Slow(enemy, *a, 1);
        ColdVenom(enemy, false);
        ColdVenom(enemy, true);
        Apply(enemy, Catalog().Plagued->CreateSpec(SourceOf(*a), 9, 50));
        Apply(enemy, Catalog().EnemyStatuses->CreateAcidGroundedSpec(SourceOf(*a), 9));
        return std::ssize(EffectsOf(enemy));
    };
    EnemyBase &blessed = Dummy(), &warded = Dummy();
    for (EnemyBase* enemy : {&blessed, &warded}) ASSERT_EQ(afflict(*enemy), 8);
    Services().StatusRuntime()->ApplyEnemyAuraDebuffImmunity(&blessed, &warded, 1);
    Services().EnemyTraits()->ApplyMagicProtection(&warded, 2);
    for (EnemyBase* enemy : {&blessed, &warded}) {
        EXPECT_FALSE(enemy->MovementController()->IsFrozen());
        // What is left is the protection itself; none of the eight came back.
        EXPECT_EQ(afflict(*enemy), 1);
    }
    Run(1.1);
    // The ward is counted in hits, not seconds: it still stands after 1.1, swallows two and lets
    // the third through.
    for (const float lost : {0.f, 0.f, 10.f})
        EXPECT_EQ(SystemOf(warded)
                      .SubmitDamage(
                          {.source = a->CombatEntity(), .target = warded.CombatEntity(), .baseDamage = 10})
                      .appliedDamage,
                  lost);
    for (EnemyBase* enemy : {&blessed, &warded}) EXPECT_EQ(afflict(*enemy), 8);
}

TEST_F(EnemyStatuses, AurasRoundUpReplaceAndOverlap) {
    StatusRuntimeService& statuses = *Services().StatusRuntime();
    EnemyBase &enemy = Dummy(), &giver = Dummy();
    enemy.SetHp(std::int64_t{10}, std::int64_t{90});
    statuses.ApplyEnemyAuraRegeneration(&enemy, &giver, 5, EPropertyBonusType::Percent);
    statuses.ApplyEnemyAuraRegeneration(&enemy, &giver, 0.2f, EPropertyBonusType::AddValue);
    // 5 percent of 90 is 4.5, rounded up to 5, and 0.2 counts as 1: 10 + 5 + 1.
    EXPECT_EQ(enemy.Health(), 16);

    const float attack = Attack(enemy);
    using enum EPropertyBonusType;
    // Each buff from the same giver replaces the one before; if they piled up, the second would
    // show more than attack + 30.
    for (const auto& [kind, expected] :
         {std::pair{Percent, 1.3f * attack}, {AddValue, attack + 30}, {BaseValue, attack + 30}}) {
        statuses.ApplyEnemyAuraAttackBuff(&enemy, &giver, 30, kind, 1);
        EXPECT_FLOAT_EQ(Attack(enemy), expected);
    }

    statuses.ApplyEnemyAuraKnockbackImmunity(&enemy, &giver, 1);
    Run(0.6);
    statuses.ApplyEnemyAuraKnockbackImmunity(&enemy, &enemy, 1);
    Run(0.6);
    // At 1.2 seconds the first giver's immunity is over, but the one begun at 0.6 lasts until 1.6.
    EXPECT_TRUE(enemy.MovementController()->IsKnockbackImmune());
    Run(0.6);
    EXPECT_FALSE(enemy.MovementController()->IsKnockbackImmune());
}

}  // namespace
}  // namespace game
