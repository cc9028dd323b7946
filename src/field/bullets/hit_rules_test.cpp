/*
 * Fires real shots at dummies and checks what each type of hit rule does to the enemy that is hit,
 * to its neighbours and to the tower. Two tables carry most of the cases: staged rows change the
 * hit itself, spawning rows act on the surroundings. Rules that need more than one shot, moving
 * bodies or special enemies have tests of their own. The last test compares the tables and a list
 * kept by hand with the enum, so a new type of rule fails until it is entered in one of them.
 */
#include "field/bullets/hit_rules.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/session/combat_session.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/enumerators.h"
#include "engine/base/log.h"
#include "field/bullets/shooting_range_fixture.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "meta/achievement_events.h"
#include "run/loop/level_manager.h"

#include <set>

namespace game {
namespace {

using enum ProjectileHitRuleType;
using Rule = ProjectileHitRuleSpec;

class HitRules : public ShootingRange {
protected:
    using Action = std::function<void(EnemyBase&)>;
    using Outcome = std::function<bool(EnemyBase&)>;

    // What a rule does to a shot of 100 damage. With `condition`, the same shot is first fired without it,
    // and the rule must then do nothing.
    struct StagedRow {
        Rule rule;
        // The exact health that the hit enemy must lose. The default is that of a plain shot, for
        // rules that add no damage or must do nothing.
        std::int32_t lost = kDamage;
        // Set up just before the shot. It may act on the tower instead of the enemy, as some rules
        // look at their source.
        Action condition = {};
        // Checked after the hit, beside the loss of health; an empty one passes.
        Outcome shows = {};
        BulletInfo shot = {};
        // How the enemy is in any case.
        Action before = {};
    };
    // What a rule does around the enemy that is hit: to one beside it, and never to one further off.
    struct SpawningRow {
        Rule rule;
        std::int32_t neighbourLost = 0;
        // Gets the neighbour, whereas `prepare` gets the enemy that will be hit.
        Outcome neighbourShows = {};
        Action prepare = {};
        BulletInfo shot = {};
    };

    std::vector<StagedRow> StagedRows();
    std::vector<SpawningRow> SpawningRows();
    EnemyBase& FireAtNewDummy(const StagedRow& row, bool meetsCondition);

    void SetUp() override {
        ShootingRange::SetUp();
        // A fresh dummy may already carry effects. The field is still 0 here, so EffectsOn gives
        // the plain count, and from then on an untouched dummy counts as 0.
        effectsOfAnyEnemy = EffectsOn(Dummy());
        ClearRange();
    }
    std::int32_t EffectsOn(EnemyBase& enemy) const {
        return LevelManager::CurrentSession()
                   ->EnsureSessionAbilitySystem(&enemy.Object())
                   ->ActiveEffectCount() -
               effectsOfAnyEnemy;
    }
    // The one enemy on the field, if it has become a sheep.
    EnemyBase* WaitForSheep() {
        // The enemy is looked up anew after the wait, so no reference from before the change is
        // needed. An empty field makes at() throw.
        Run(1);
        EnemyBase* enemy = EnemiesOnField().at(0);
        return Services().SheepRuntime()->IsSheep(enemy) ? enemy : nullptr;
    }

    std::int32_t effectsOfAnyEnemy = 0;
};

// Builds the rows anew at each call. The weight and the starting critical damage are read from the
// tower at that moment, so the tower must stand already.
std::vector<HitRules::StagedRow> HitRules::StagedRows() {
    // A frozen enemy turns the CriticalOnFrozen shot critical: with a CriHitDamage of 3 it loses
    // 300, though the shot has no critical rate of its own.
    const Action frozen = [](EnemyBase& enemy) { Freeze(enemy); };
    // Three stacks. At 7 per stack the damage is replaced by 21; at 10 percent per stack it grows
    // to 130. With a Requirement of 3 the three stacks count once, giving 110, and with 4 not at
    // all, giving 100.
    const Action poisoned = [this](EnemyBase& enemy) { Poison(enemy, 3); };
    // The armor goes to the tower, not to the enemy. 25 armor holds the Requirement of 10 twice,
    // the rest being dropped: 15 percent becomes 30, and 2 stacks of poison become 4.
    const Action armored = [this](EnemyBase&) { tower->AddArmor(25); };
    const Action frozenAndArmored = [=](EnemyBase& enemy) { frozen(enemy), armored(enemy); };
    // Two wounds cost 5 each by themselves. A Factor of 4 adds 8 more, so 118 in all, while a
    // bonus of 100 percent doubles the wounds' 10, so 120.
    const Action frozenAndWounded = [=, this](EnemyBase& enemy) { frozen(enemy), Wound(enemy, 2); };
    // Life steal heals only every so often.
    const Action towerHurt = [this](EnemyBase&) { tower->SetHp(50), Run(0.5); };
    // The same wait and health as above, so that only the enemy's trait can explain why the tower
    // stays at 50. Without it the life steal of 3, doubled by the shot's multiplier, brings 56.
    const Action towerHurtByStone = [=](EnemyBase& enemy) {
        towerHurt(enemy), GiveTrait(enemy, "GE_ET_StoneSkin");
    };
    // Passed as `before`, not as `condition`: wounds hurt on any hit, so a shot without them would
    // not show the rule doing nothing.
    const Action wounded = [this](EnemyBase& enemy) { Wound(enemy, 2); };
    const Action sown = [](EnemyBase&) { Sow({5, -3}, 4); };
    const auto poisonIs = [](std::int32_t stacks) {
        return Outcome([=](EnemyBase& enemy) { return PoisonOf(enemy) == stacks; });
    };
    const auto towerHas = [this](std::int32_t health) {
        return Outcome([=, this](EnemyBase&) { return tower->Hp() == health; });
    };
    const Outcome isFrozen = [](EnemyBase& enemy) { return enemy.HasFrozenStatus(); };
    // Compares the stat with its value at the previous call, not with a fixed one. Copies of this
    // outcome share `last` through the pointer, so the second row that uses it must see growth
    // beyond what the first one left.
    const auto criticalsGrew =
        [this, last = std::make_shared<float>(Stat(*tower, EUnitProperty::CriHitDamage))](EnemyBase&) {
            const float now = Stat(*tower, EUnitProperty::CriHitDamage);
            return now > std::exchange(*last, now);
        };
    // A sure critical of factor 2 makes 200 of 100. A PenetrationNum of 4 holds the Requirement of
    // 2 twice, so 20 percent per step gives 140.
    const BulletInfo critical{.CriHitRate = 100, .CriHitDamage = 2}, piercing{.PenetrationNum = 4};
    // Half of this as WeightStep makes two steps whatever the tower weighs. So 25 percent becomes
    // 50 and 3 stacks become 6, while 40 percent would become 80 and is held to 50 by MostPercent.
    const float weight = Weight(*tower);
    const std::int32_t perWound = 5;
    // The order matters for the two rows of critical growth, which share one remembered value.
    // Rows that come in pairs show the rule working and then idle, for instance with a chance of 0
    // or without a critical hit. SpikeSnapshotDamage gives 209, as its 9 is not doubled by the
    // critical, and FinalDamageRange gives 10 in spite of a critical and old wounds.
    return {
        {{.Type = CriticalOnFrozen}, 300, frozen, {}, {.CriHitDamage = 3}},
        {{.Type = ReplaceDamagePerPoisonStack, .Damage = 7}, 21, poisoned},
        {{.Type = PercentDamageOnPoison, .Percent = 10}, 130, poisoned},
        {{.Type = PercentDamageOnPoison, .Percent = 10, .Requirement = 3}, 110, poisoned},
        {{.Type = PercentDamageOnPoison, .Percent = 10, .Requirement = 4}, 100, poisoned},
        {{.Type = PercentDamageOnFrozen, .Percent = 25}, 125, frozen},
        {{.Type = PercentDamageOnPiercedFrozen, .Percent = 25}, 125, frozen, {}, piercing},
        {{.Type = PercentDamageOnPiercedFrozen, .Percent = 25}, 100, frozen},
        {{.Type = PercentDamageOnFrozenBySourceArmor, .Percent = 15, .Requirement = 10},
         130,
         frozenAndArmored},
        {{.Type = PercentDamageOnFrozenByPenetration, .Percent = 20, .Requirement = 2},
         140,
         frozen,
         {},
         piercing},
        {{.Type = ExecuteByChance, .Chance = 100}, kHealth},
        {{.Type = ExecuteByChance, .Chance = 0}},
        {{.Type = ExecuteOnCriticalByChance, .Chance = 100}, kHealth, {}, {}, critical},
        {{.Type = ExecuteOnCriticalByChance, .Chance = 100}},
        {{.Type = ExecuteOnFrozenByChance, .Chance = 100}, kHealth, frozen},
        {{.Type = LuckyBallExecuteByChance, .Chance = 100}, kHealth},
        {{.Type = HealSourceOnCritical, .Amount = 7}, 200, towerHurt, towerHas(57), critical},
        {{.Type = HealSourceOnCritical, .Amount = 7}, 100, towerHurt, towerHas(50)},
        {{.Type = ArmorSourceOnCritical, .Chance = 100, .Amount = 4},
         200,
         {},
         [this](EnemyBase&) { return tower->Armor() == 4; },
         critical},
        {{.Type = ArmorSourceOnCritical, .Chance = 100, .Amount = 4},
         100,
         {},
         [this](EnemyBase&) { return tower->Armor() == 0; }},
        {{.Type = PersistentCriticalDamageGrowth, .Percent = 5}, 200, {}, criticalsGrew, critical},
        {{.Type = RoundCriticalDamageGrowth, .Percent = 5}, 200, {}, criticalsGrew, critical},
        {{.Type = LifeSteal, .Chance = 100, .Amount = 3},
         100,
         towerHurt,
         towerHas(56),
         {.lifeStealRecoveryMultiplier = 2}},
        {{.Type = LifeSteal, .Chance = 100, .Amount = 3}, 100, towerHurtByStone, towerHas(50)},
        {{.Type = WeightBonusDamage, .Factor = 6}, 100 + RoundToInt(6 * weight)},
        {{.Type = FrozenDamageByWeight, .Percent = 25, .MostPercent = 99, .WeightStep = weight / 2},
         150,
         frozen},
        {{.Type = PoisonDamageByWeight,
          .Percent = 40,
          .MostPercent = 50,
          .Requirement = 3,
          .WeightStep = weight / 2},
         150,
         poisoned},
        {{.Type = PoisonStacksByWeight, .Stacks = 3, .WeightStep = weight / 2}, 100, {}, poisonIs(6)},
        {{.Type = PoisonBySourceArmor, .Stacks = 2, .Requirement = 10}, 100, armored, poisonIs(4)},
        {{.Type = FrozenBySourceArmor, .Chance = 100, .Duration = 1}, 100, {}, isFrozen},
        {{.Type = FrozenByHitChance, .Chance = 100, .Duration = 1}, 100, {}, isFrozen},
        {{.Type = FrozenByHitChance, .Duration = 1}, 100, {}, std::not_fn(isFrozen)},
        {{.Type = VeskBeamFreezeAndGrowDamage, .Percent = 50, .Duration = 1}, 150, {}, isFrozen},
        {{.Type = WoundOnHit, .Stacks = 2},
         100 + 2 * perWound,
         {},
         [](EnemyBase& enemy) { return WoundsOf(enemy) == 2; }},
        // Each wound hurts once, whether it is new or old.
        {{.Type = WoundOnHit, .Stacks = 2}, 100 + 4 * perWound, {}, {}, {}, wounded},
        {{.Type = FrozenWoundBonusDamage, .Factor = 4}, 108 + 2 * perWound, frozenAndWounded},
        {{.Type = FrozenWoundPercentBonus, .Percent = 100}, 100 + 4 * perWound, frozenAndWounded},
        {{.Type = PoisonRemainingDamageOnHit, .Factor = 4}, 112, poisoned},
        {{.Type = FieldSeedFruitDamageOnHit, .Percent = 50, .Factor = 2}, 112, sown},
        {{.Type = CurrentHealthPercentDamage, .Percent = 5}, 150},
        {{.Type = SpikeSnapshotDamage, .Damage = 9}, 209, {}, {}, critical},
        {{.Type = FinalDamageRange, .Damage = 10, .MostDamage = 10}, 10, {}, {}, critical, wounded},
    };
}

// Clears the range first, so nothing of an earlier shot reaches this one. The enemy returned is to
// be read before the next call, which clears the range again.
EnemyBase& HitRules::FireAtNewDummy(const StagedRow& row, bool meetsCondition) {
    ClearRange();
    EnemyBase& enemy = Dummy();
    if (row.before) row.before(enemy);
    if (row.condition && meetsCondition) row.condition(enemy);
    WaitForHit(ShootWith(row.rule, row.shot));
    return enemy;
}

TEST_F(HitRules, EachStagedRuleChangesItsHit) {
    for (const StagedRow& row : StagedRows()) {
        SCOPED_TRACE(EnumeratorName(row.rule.Type));
        if (row.condition) {
            // The shot without its condition must do plain damage, which is 200 for the rows whose
            // shot is critical by itself.
            EXPECT_EQ(Lost(FireAtNewDummy(row, false)), row.shot.CriHitRate > 0 ? 2 * kDamage : kDamage);
        }
        EnemyBase& enemy = FireAtNewDummy(row, true);
        EXPECT_EQ(Lost(enemy), row.lost);
        EXPECT_TRUE(!row.shows || row.shows(enemy));
    }
}

std::vector<HitRules::SpawningRow> HitRules::SpawningRows() {
    const Outcome isFrozen = [](EnemyBase& enemy) { return enemy.HasFrozenStatus(); };
    const Outcome hasStatus = [this](EnemyBase& enemy) { return EffectsOn(enemy) > 0; };
    const Outcome hasTwoPoison = [](EnemyBase& enemy) { return PoisonOf(enemy) == 2; };
    const Outcome hasTwoWounds = [](EnemyBase& enemy) { return WoundsOf(enemy) == 2; };
    const Outcome hasStatusButNoPoison = [=](EnemyBase& enemy) {
        return hasStatus(enemy) && PoisonOf(enemy) == 0;
    };
    // Counts the seeds on the whole field and ignores the enemy it is given.
    const auto seedsAre = [](std::int32_t count) {
        return Outcome([=](EnemyBase&) { return Seeds() == count; });
    };
    // A flat 30, so the neighbour's loss doesn't depend on the damage of the shot.
    const auto blast = [](ProjectileHitRuleType type) {
        return Rule{.Type = type, .Radius = 1.5f, .Damage = 30};
    };
    // One tick costs 8. The neighbour is checked for exactly one, although the pool lasts for two
    // intervals.
    const auto pool = [](ProjectileHitRuleType type) {
        return Rule{.Type = type, .Radius = 1.5f, .Damage = 8, .Stacks = 2, .Duration = 2, .TickInterval = 1};
    };
    const auto frost = [](ProjectileHitRuleType type) {
        return Rule{.Type = type, .Radius = 1.5f, .Damage = 12, .Duration = 2};
    };
    // Losses follow from the shot's 100 damage. The coin row first brings the purse to 10,
    // whatever it held: 50 percent gives 50, and 10 coins at a Factor of 2 give 20, so 70. The
    // ObliteratorBlackHole row takes 30 at once and one tick of 4, so 34. Rows with PenetrationNum
    // tell a first hit from a final one: BlastPiercer needs it to explode, while
    // PlaceSeedOnFinalHit sows nothing as long as the shot can still go on. FrozenFogOnKill needs
    // a shot of kHealth, as 100 doesn't kill.
    return {
        {blast(PyroExplosionOnFirstHit), 30},
        {blast(BurstfrostExplosionOnFirstHit), 30},
        {blast(VoidMatterExplosionOnFirstHit), 30},
        {blast(BlastCrystalExplosionOnFirstHit), 30},
        {{.Type = ExplosiveGunpowderOnFirstHit, .Radius = 1.5f, .Percent = 50, .Damage = 30, .Count = 2}, 90},
        {{.Type = SanguineMistExplosionOnFirstHit, .Radius = 1.5f, .Damage = 30, .Amount = 4},
         30,
         [this](EnemyBase&) { return tower->Hp() == 54; },
         [this](EnemyBase& hit) { Wound(hit, 1), tower->SetHp(50); }},
        {{.Type = CoinExplosionOnFirstHit, .Radius = 1.5f, .Percent = 50, .Factor = 2},
         70,
         {},
         [](EnemyBase&) { VirtualCoinManager::Register(1, 10 - VirtualCoinManager::EffectiveCoin()); }},
        {{.Type = CrimsonDetonatorExplosionOnFirstHit, .Radius = 1.5f, .Percent = 40}, 40},
        {{.Type = ExplosionAndWoundOnFirstHit, .Radius = 1.5f, .Percent = 50, .Stacks = 2}, 50, hasTwoWounds},
        {{.Type = BurstRedArrowExplosionOnHit, .Radius = 1.5f, .Percent = 50, .Stacks = 2}, 50, hasTwoWounds},
        {{.Type = BlastPiercerExplosionOnHit, .Radius = 1.5f, .Percent = 60},
         60,
         {},
         {},
         {.PenetrationNum = 1}},
        {{.Type = BlastPiercerExplosionOnHit, .Radius = 1.5f, .Percent = 60}, 0},
        {{.Type = PoisonFogOnFirstHit, .Radius = 1.5f, .Stacks = 2}, 0, hasTwoPoison},
        {{.Type = SlowDownFogOnFirstHit, .Radius = 1.5f, .Stacks = 2, .Duration = 2}, 0, hasStatus},
        {{.Type = PlagueFogOnFirstHit, .Radius = 1.5f, .Duration = 2}, 0, hasStatus},
        {frost(FrozenFogOnFirstHit), 12, isFrozen},
        {frost(FrozenFogOnEnd), 12, isFrozen},
        {frost(FrozenFogOnKill), 12, isFrozen, {}, {.damage = kHealth}},
        {frost(FrozenFogOnKill), 0, std::not_fn(isFrozen)},
        {pool(AcidPoolOnFirstHit), 8, hasStatusButNoPoison},
        {pool(ToxicAcidPoolOnFirstHit), 8, hasTwoPoison},
        // The lava weakens against its own fire.
        {pool(LavaPoolOnFirstHit), 12, hasStatus},
        {{.Type = ContagionOnFirstHit, .Radius = 1.5f, .Stacks = 2},
         0,
         hasTwoPoison,
         [this](EnemyBase& hit) { Poison(hit, 5); }},
        {{.Type = ContagionOnFirstHit, .Radius = 1.5f, .Stacks = 2, .IsGreater = true},
         0,
         // The one that was hit keeps its own, and no more.
         [](EnemyBase& enemy) { return WoundsOf(enemy) == 2 && WoundsOf(*EnemiesOnField()[0]) == 5; },
         [this](EnemyBase& hit) { Wound(hit, 5); }},
        {{.Type = ObliteratorBlackHoleOnFirstHit,
          .Radius = 1.5f,
          .Damage = 30,
          .TickDamage = 4,
          .Duration = 1,
          .TickInterval = 1},
         34},
        {{.Type = BlackHoleMakerOnFinalHit, .Radius = 1.5f, .Duration = 1, .TickInterval = 1}, kHealth},
        {{.Type = PlaceSeedOnFirstHit, .Chance = 100, .Count = 2}, 0, seedsAre(2)},
        {{.Type = PlaceSeedOnFinalHit, .Count = 3}, 0, seedsAre(3)},
        {{.Type = PlaceSeedOnFinalHit, .Count = 3}, 0, seedsAre(0), {}, {.PenetrationNum = 1}},
        {{.Type = ActivateSeedsOnFirstHit, .Radius = 3},
         0,
         seedsAre(1),
         [](EnemyBase&) {
             // The sowing two below the mark lies within the Radius of 3 and is used up; the other
             // is out of reach, so one seed is left.
             Sow(kMark + Vector2{0, -2}, 2), Sow({6, -3}, 1);
         }},
    };
}

TEST_F(HitRules, EachSpawningRuleReachesTheNeighbourAndNobodyElse) {
    // Catches the log over all rows and is checked once, after the loop.
    const LogCapture log;
    for (const SpawningRow& row : SpawningRows()) {
        SCOPED_TRACE(EnumeratorName(row.rule.Type));
        ClearRange();
        // The neighbour stands 1 from the enemy that is hit, inside the usual radius of 1.5. The
        // far one is about 4.1 away, beyond even the widest radius in the table, 3.
        EnemyBase &hit = Dummy(), &neighbour = Dummy({0, 1}), &far = Dummy({4, 1});
        if (row.prepare) row.prepare(hit);
        WaitForHit(ShootWith(row.rule, row.shot));
        // Gives the area time to strike. It must stay short: a second tick of a pool would double
        // the expected loss.
        Step(6);
        EXPECT_EQ(Lost(neighbour), row.neighbourLost);
        EXPECT_TRUE(!row.neighbourShows || row.neighbourShows(neighbour));
        // One sum for both, so the far enemy may neither lose health nor gain an effect.
        EXPECT_EQ(Lost(far) + EffectsOn(far), 0);
    }
    // An area that can't be made is only a warning in the game.
    for (const LogEntry& entry : log.Entries()) EXPECT_EQ(entry.type, LogType::Log) << entry.message;
}

// The first enemy's protection swallows the shot, which then goes on to the poisoned one thanks to
// its PenetrationNum. The neighbour is 1 away from the second enemy but about 1.8 from the first,
// beyond the radius of 1.4, so its poison shows that the rule was still on the bullet at the
// second hit.
TEST_F(HitRules, AWardThatSwallowsAShotLeavesItsContagionToTheNext) {
    GiveTrait(Dummy(), "GE_ET_MagicProtection");
    Poison(Dummy({1.5f, 0}), 5);
    const EnemyBase& neighbour = Dummy({1.5f, 1});
    ShootWith({.Type = ContagionOnFirstHit, .Radius = 1.4f, .Stacks = 2}, {.PenetrationNum = 1});
    WaitForQuiet();
    EXPECT_EQ(PoisonOf(neighbour), 2);
}

TEST_F(HitRules, TheLastEnemyThatAPiercingShotHitsCountsAsPiercedToo) {
    for (const float x : {0.0f, 1.5f}) Freeze(Dummy({x, 0}));
    // With a PenetrationNum of 1 the second enemy is the last that the shot can hit, and it must
    // still lose 125.
    ShootWith({.Type = PercentDamageOnPiercedFrozen, .Percent = 25}, {.PenetrationNum = 1});
    WaitForQuiet();
    for (const EnemyBase* enemy : EnemiesOnField()) EXPECT_EQ(Lost(*enemy), 125);
}

TEST_F(HitRules, AShotThatOutlivesItsGunHitsWithoutAnExplosionOrAWarning) {
    const LogCapture log;
    const EnemyBase &hit = Dummy(), &neighbour = Dummy({0, 1});
    const Rule rules[] = {{.Type = ExplosiveGunpowderOnFirstHit, .Radius = 1.5f, .Damage = 30},
                          {.Type = AttractImpulseOnFirstHit, .Radius = 1.5f, .Strength = 1},
                          {.Type = BlackHoleMakerOnFinalHit, .Radius = 0.2f, .Duration = 0.1f}};
    for (const Rule& rule : rules) ShootWith(rule, {.speed = 5, .damage = 10});
    // The shots are slow and already under way, so they arrive when their tower is dead.
    tower->Dead();
    WaitForQuiet();
    // Three shots of 10, and nothing from their rules.
    EXPECT_EQ(Lost(hit), 30);
    EXPECT_EQ(Lost(neighbour), 0);
    EXPECT_EQ(log.Count(LogType::Warning), 0);
}

TEST_F(HitRules, ChildrenLeaveInTheirFanWithTheirShareOfTheDamage) {
    // Children are 30 degrees apart for the fission and 120 for the rocket. A single child takes
    // the lowest angle, -30, not the middle. A multiset, because the order of the bullets doesn't
    // matter but two at the same angle would.
    const std::pair<Rule, std::multiset<std::int32_t>> rows[] = {
        {{.Type = FissionSplitOnFirstHit, .Percent = 45, .Count = 3}, {-30, 0, 30}},
        {{.Type = FissionSplitOnFirstHit, .Percent = 45, .Count = 1}, {-30}},
        {{.Type = ExplosiveRocketSplitOnFirstHit, .Percent = 45, .Count = 3}, {-120, 0, 120}}};
    for (const auto& [rule, wanted] : rows) {
        ClearRange();
        // It dies of the shot, so it takes none of the children.
        Dummy().SetHp(1);
        WaitForHit(ShootWith(rule));
        std::multiset<std::int32_t> degrees;
        for (const BulletRuntime* child : Bullets()) {
            // 45 percent of the shot's 100.
            EXPECT_EQ(child->Combat.Damage, 45);
            EXPECT_EQ(child->HasFlag(BulletFlags::ChaseTarget), rule.Type == ExplosiveRocketSplitOnFirstHit);
            degrees.insert(RoundToInt(std::atan2(child->Motion.Direction.y, child->Motion.Direction.x) *
                                      kRadiansToDegrees));
        }
        EXPECT_EQ(degrees, wanted);
    }
}

// Left alone, the neighbour would walk down toward the dragon.
TEST_F(HitRules, APullDrawsTheNeighbourInAndABlastThrowsItOff) {
    // The pulled neighbour starts below the mark and the thrown one above it, so both have to move
    // up, against their own way down.
    for (const auto& [type, side] :
         {std::pair(AttractImpulseOnFirstHit, -1.3f), {ExplosionKnockbackOnFirstHit, 1.3f}}) {
        ClearRange();
        Dummy();
        EnemyBase& neighbour = Dummy({0, side});
        WaitForHit(ShootWith({.Type = type, .Radius = 2, .Strength = 6}));
        // Done only after the hit, so the distance is measured from the place where it was put.
        // The eight steps must then carry it up by more than 0.1.
        neighbour.Rb()->SetBodyType(LightBodyType::Dynamic);
        Step(8);
        EXPECT_GT(neighbour.Transform().Position().y, kMark.y + side + 0.1f) << side;
    }
}

TEST_F(HitRules, SheepAreMadeAndThenSufferMore) {
    for (const ProjectileHitRuleType type : {BombSheepTransform, SheepTransform}) {
        ClearRange();
        const EnemyBase& enemy = Dummy();
        // Before the change the enemy is no sheep, so the Factor must do nothing.
        WaitForHit(ShootWith({.Type = DamageOnSheep, .Factor = 3}));
        EXPECT_EQ(Lost(enemy), kDamage);
        WaitForHit(ShootWith({.Type = type, .Chance = 100}));
        EnemyBase* sheep = WaitForSheep();
        ASSERT_TRUE(sheep);
        // The sheep is held still on the mark for the next shot, and filled to kHealth so that it
        // survives 300 damage and Lost has its usual starting point.
        sheep->Rb()->SetBodyType(LightBodyType::Static);
        sheep->Transform().SetPosition(kMark);
        sheep->FillHpTo(kHealth);
        Step(2);
        WaitForHit(ShootWith({.Type = DamageOnSheep, .Factor = 3}));
        EXPECT_EQ(Lost(*sheep), 3 * kDamage);
    }
}

TEST_F(HitRules, AManaWeaponGainsManaOnlyFromSheep) {
    // Replaces the fixture's tower, so Shoot fires from this one. Its own attack is switched off
    // below, lest other shots add mana.
    tower = &Tower({"T_ArcaneFissionBlaster", "7,100,1,1"}, kAbove);
    tower->attackSolver->SetEnabled(false);
    Dummy();
    WaitForHit(Shoot());
    EXPECT_EQ(Mana(*tower), 0);
    ClearRange();
    PutEnemy(*this, "Sheep", kMark);
    Step();
    WaitForHit(Shoot());
    EXPECT_EQ(Mana(*tower), 7);
}

TEST_F(HitRules, TheKillsOfAnExplosionReachTheGrenadeBesideItsTower) {
    Gene({"P_FragGrenade", "2"});
    // Read after the gene is placed, so a rise can only come from what happens later.
    const float attack = Stat(*tower);
    Dummy();
    // With 1 health it dies of the explosion, while the enemy that is hit survives, so exactly one
    // kill adds the 2.
    Dummy({0, 1}).SetHp(1);
    ShootWith({.Type = PyroExplosionOnFirstHit, .Radius = 1.5f, .Damage = 30});
    WaitForQuiet();
    EXPECT_EQ(Stat(*tower), attack + 2);
}

TEST_F(HitRules, AWaveSetsOffTheRulesOfTheFirstHitOnce) {
    for (const float y : {0.0f, 0.5f, 1.0f}) Dummy({0, y});
    BulletRuntime& wave = ShootWith({.Type = PyroExplosionOnFirstHit, .Radius = 1.5f, .Damage = 30});
    // The shot is made into a wave after it is fired: its radius of 3 covers all three dummies,
    // and the flags let it hurt each of them once as a direct hit.
    wave.Identity.Kind = BulletKind::Area;
    wave.Identity.Flags |= BulletFlags::CountsAsDirectWeaponHit | BulletFlags::DamageEachTargetOnlyOnce;
    wave.Collision.Radius = 3;
    Run(0.5);
    // All three stand within 1.5 of one another, so one explosion reaches them all and each loses
    // 130. One explosion per enemy would cost 190.
    for (const EnemyBase* enemy : EnemiesOnField()) EXPECT_EQ(Lost(*enemy), kDamage + 30);
}

TEST_F(HitRules, AWaveHasOneLuckyHit) {
    for (const float y : {0.0f, 0.5f, 1.0f}) Dummy({0, y});
    BulletRuntime& wave = ShootWith({.Type = LuckyBallExecuteByChance, .Chance = 100});
    wave.Identity.Kind = BulletKind::Area;
    wave.Identity.Flags |= BulletFlags::CountsAsDirectWeaponHit | BulletFlags::DamageEachTargetOnlyOnce;
    wave.Collision.Radius = 3;
    Run(0.5);
    // One of the three is executed although the chance is 100 for any hit; the other two take
    // plain damage.
    ASSERT_EQ(EnemiesOnField().size(), 2u);
    for (const EnemyBase* enemy : EnemiesOnField()) EXPECT_EQ(Lost(*enemy), kDamage);
}

TEST_F(HitRules, ABlackHoleStrikesWhomItCannotExecute) {
    Dummy();
    EnemyBase& hero = PutEnemy(*this, "B_SwordHero", kMark + Vector2{0, 1});
    hero.Rb()->SetBodyType(LightBodyType::Static);
    hero.FillHpTo(kHealth);
    // The loss is measured from the hero's own health after filling, not with Lost.
    const std::int32_t health = hero.Hp();
    WaitForHit(
        ShootWith({.Type = BlackHoleMakerOnFinalHit, .Radius = 1.5f, .Duration = 1, .TickInterval = 1}));
    // The dummy is swallowed and the hero stays, losing as much as a plain shot would take.
    EXPECT_EQ(EnemiesOnField(), std::vector{&hero});
    EXPECT_EQ(health - hero.Hp(), kDamage);
}

TEST_F(HitRules, ABlackHoleCountsWhomItSwallows) {
    std::int32_t most = 0;
    // Keeps the highest count reported, since the event may come more than once for one bullet.
    // The four include the enemy that was hit itself.
    const Subscription listener = AchievementEvents::OnBulletKillCount.Subscribe(
        [&](std::int32_t kills) { most = std::max(most, kills); });
    for (const float y : {0.0f, 0.3f, 0.6f, 0.9f}) Dummy({0, y});
    WaitForHit(
        ShootWith({.Type = BlackHoleMakerOnFinalHit, .Radius = 1.5f, .Duration = 1, .TickInterval = 1}));
    Run(3);
    EXPECT_TRUE(EnemiesOnField().empty());
    EXPECT_EQ(most, 4);
}

TEST_F(HitRules, AWaveOfSpikesIsAsCriticalAsItsOwnersSpikes) {
    Gene({"P_CrystalSpike", "1,100"});
    const EnemyBase& enemy = Dummy();
    WaitForHit(ShootWith({.Type = SkillBondSpikeWave}));
    // Makes sure that the critical factor is above 1; otherwise the next check would hold for a
    // plain hit too.
    EXPECT_GT(Lost(enemy), kDamage);
    EXPECT_EQ(Lost(enemy), RoundToInt(kDamage * Stat(*tower, EUnitProperty::CriHitDamage)));
}

TEST_F(HitRules, AnExecutionEndsTheStagesAndLifeStealHealsOnceForAll) {
    Dummy();
    tower->SetHp(50);
    // The tower is named in the rule itself, as most of these are added straight to the bullet.
    const auto steal = [this](std::int32_t amount, float chance) {
        return Rule{.Type = LifeSteal, .Chance = chance, .Amount = amount, .SourceTower = tower};
    };
    BulletRuntime& both = ShootWith(steal(2, 0));
    both.HitRules.Add(steal(2, 100));
    both.HitRules.Add(steal(1, 0));
    WaitForHit(both);
    // One success pays for all three rules: 2 + 2 + 1 = 5, although two of them have a chance of
    // 0.
    EXPECT_EQ(tower->Hp(), 55);
    // Life steal must be ready again, or the missing heal below would prove nothing about the
    // execution.
    Run(0.5);
    BulletRuntime& deadly = ShootWith({.Type = ExecuteByChance, .Chance = 100});
    deadly.HitRules.Add(steal(3, 100));
    WaitForHit(deadly);
    EXPECT_TRUE(EnemiesOnField().empty());
    EXPECT_EQ(tower->Hp(), 55);
}

TEST_F(HitRules, NoKindIsLeftOutOfTheTables) {
    // These names are taken on trust: an entry here stops the check for its type, so its test has
    // to exist.
    std::set<ProjectileHitRuleType> tried{
        // Above, each in a test of its own.
        FissionSplitOnFirstHit, ExplosiveRocketSplitOnFirstHit, AttractImpulseOnFirstHit,
        ExplosionKnockbackOnFirstHit, SheepTransform, BombSheepTransform, DamageOnSheep, GainManaOnSheepHit,
        SkillBondSpikeWave,
        // Tested with its gene, whose charges it spends.
        BlightedManaSettlement};
    for (const StagedRow& row : StagedRows()) tried.insert(row.rule.Type);
    for (const SpawningRow& row : SpawningRows()) tried.insert(row.rule.Type);
    // Count is the end mark of the enum and no rule, so it needs no row.
    for (const ProjectileHitRuleType type : kEvery<ProjectileHitRuleType>)
        EXPECT_TRUE(type == Count || tried.contains(type))
            << EnumeratorName(type) << " has no row in this file";
}

}  // namespace
}  // namespace game
