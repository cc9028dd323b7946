/*
 * Changes the damage of a bullet's hit on an enemy and adds effects such as poison, wounds,
 * freezing, execution and healing. A table binds each rule type to its stage and function, and in
 * some rows to a function that adds to a tooltip card. StagedHitRules looks up the bullet's rules
 * there and runs them stage by stage. They share one DamageInfo, so a rule sees what earlier ones
 * did to it. Stacks have to be noted before the hit's rules run, and the pre-critical,
 * post-critical and after-damage calls follow in that order.
 */
#include "field/bullets/staged_hit_rules.h"

#include "catalog/damage/damage_int_math.h"
#include "catalog/records/enemy_data.h"
#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/frozen_fog_runtime_service.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/life_steal_recovery_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/bullets/gameplay_bullet_hit_sink.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/enemies/enemy_boss.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "seeds/seed_manager.h"
#include "skills/bonds/skill_bond_combat_effects.h"

// The rules that change a hit on an enemy.

namespace game {
namespace {

using Run = HitRuleRun;
using Rule = ProjectileHitRuleSpec;
using Card = GameplayTooltipSnapshot;
using When = ProjectileHitRuleStage;
using Type = ProjectileHitRuleType;

constexpr std::int32_t kMaxCurrentHealthPercentDamage = 1000000;
// A rule of 5 percent takes 0.5 percent from a boss.
constexpr float kBossShareOfHealthPercent = 0.1f;
// What a bullet without a limit counts as, where a bonus grows with penetration.
constexpr std::int32_t kUnlimitedPenetration = 99;
constexpr float kFrozenMassFactor = 2;
constexpr float kSmallestStep = 1e-4f;

void Add(std::int32_t& sum, std::int32_t amount) {
    sum = DamageIntMath::Add(sum, amount);
}

// ---- what rules ask

DamageInfo& HitOf(const Run& run) {
    // The record is shared by the whole hit: what a rule writes here is what the next rule reads.
    return *run.hit.DamageInfo;
}

bool Rolls(float chancePercent) {
    return Random::Shared().Chance(chancePercent);
}

std::int32_t PoisonOn(const Run& run) {
    return run.services.PoisonRuntime()->GetPoisonStack(run.enemy);
}

std::int32_t WoundsOn(const Run& run) {
    return run.services.Wounds()->GetWoundStack(run.enemy);
}

bool HasBossData(const EnemyBase& enemy) {
    return enemy.Data() && enemy.Data()->IsBoss;
}

// A negative limit means no limit, and 0 means that the bullet doesn't pierce. The limit itself
// still counts: with a limit of 2 this holds for 0, 1 and 2 used and fails at 3.
bool CanPierce(const BulletCombat& combat) {
    return combat.PenetrationLimit < 0 || (combat.PenetrationLimit > 0 && combat.PenetrationUsed >= 0 &&
                                           combat.PenetrationUsed <= combat.PenetrationLimit);
}

float WeightOf(const TowerBase& tower) {
    return std::max(0.0f, WeightManager::GetWeight(&tower.Object()));
}

// Counts full steps only: a weight of 7 with a step of 2 gives 3. The lower bound on the step
// keeps a rule with a step of 0 from dividing by zero, but its count of steps then gets very
// large.
float WeightSteps(const TowerBase& tower, const Rule& rule) {
    return std::floor(WeightOf(tower) / std::max(kSmallestStep, rule.WeightStep));
}

// ---- what rules do

void ForbidCritical(DamageInfo& hit) {
    // Leaves isCrit alone, so a hit that is already critical needs that flag cleared separately,
    // as FinalDamageRange does.
    hit.CriHitDamage = 1;
    hit.CriHitRate = 0;
}

// Takes the percentage of the damage as it stands now, so several such rules compound: 100 with 50
// percent twice becomes 150, then 225. The sum is made in 64 bits and clamped afterwards, so it
// can't overflow on the way.
void AddPercent(const Run& run, float percent) {
    DamageInfo& hit = HitOf(run);
    const std::int64_t bonus = ToInt32(static_cast<double>(hit.damage) * percent / 100);
    hit.damage = DamageIntMath::ClampToDamageInt(hit.damage + bonus);
}

// The cap applies to the whole bonus, not to one step. With 3 steps of 10 percent and a
// MostPercent of 25, the bonus is 25 percent. A MostPercent of 0 leaves no bonus at all.
void AddPercentByWeight(const Run& run, const TowerBase& tower, const Rule& rule) {
    DamageInfo& hit = HitOf(run);
    const float percent = std::min(WeightSteps(tower, rule) * rule.Percent, rule.MostPercent);
    hit.damage = DamageIntMath::Add(hit.damage, DamageIntMath::Multiply(hit.damage, percent * 0.01f));
}

// Wound bonus is kept apart from the damage, so AddPercent doesn't raise it.
void AddWoundBonus(const Run& run, std::int32_t bonus) {
    DamageInfo& hit = HitOf(run);
    hit.woundBonusDamage = DamageIntMath::Add(hit.woundBonusDamage, bonus);
}

// The hit's own damage goes to 0 first, and the same record is then handed to Executed. Don't take
// death for granted afterwards: TryLuckyBallExecute asks for it before it counts a success.
void Execute(const Run& run) {
    HitOf(run).damage = 0;
    run.enemy->Executed(HitOf(run));
}

// Only an enemy with an EnemyBoss component can be immune here. Immunity is asked first, so an
// immune boss doesn't use up a random roll.
void TryExecute(const Run& run, float chancePercent, std::string_view bossImmunity) {
    const auto* boss = run.enemy->TryGet<EnemyBoss>();
    if (!(boss && boss->IsImmuneToGameplayEffect(bossImmunity)) && Rolls(chancePercent)) Execute(run);
}

// An enemy counts as a boss by its component or by its data, and either one rules out the
// execution before any roll.
void TryLuckyBallExecute(Run& run, const Rule& rule) {
    if (run.enemy->TryGet<EnemyBoss>() || HasBossData(*run.enemy) || !Rolls(rule.Chance)) return;
    Execute(run);
    if (!run.enemy->IsDead()) return;
    SkillBondCombatEffects::OnLuckyBallExecutionSucceeded();
    // Other kinds of bullet keep their rules. The loop below runs from the back, so a removal
    // doesn't shift entries still to be visited. It can read rule.Type throughout because the rule
    // passed in is the caller's copy, not the entry being removed.
    if (run.bullet.Identity.Kind != BulletKind::Area) return;
    // A wave strikes everybody round its gun, but has one lucky hit like other shots.
    for (std::int32_t i = run.bullet.HitRules.Count(); i-- > 0;)
        if (run.bullet.HitRules.Item(i).Type == rule.Type) run.bullet.HitRules.RemoveAt(i);
}

void TryFreeze(Run& run, const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    // Without a source tower there is neither a roll nor a freeze, and the enemy's effects are
    // fetched only after the roll succeeds.
    FrozenEffectService* frozen = tower && Rolls(rule.Chance) ? run.enemy->FrozenEffects() : nullptr;
    bool isApplied = false;
    if (frozen)
        frozen->TryApply(run.enemy, tower, &tower->Object(), rule.Duration, kFrozenMassFactor, false,
                         isApplied);
}

// Needs a source tower as soon as stacks is above 0. PoisonByArmor and PoisonByWeight keep to this
// by returning 0 when the tower is gone; a new caller has to do the same.
void Poison(const Run& run, const Rule& rule, std::int32_t stacks) {
    TowerBase* tower = rule.SourceTower.Get();
    if (stacks > 0) run.services.PoisonRuntime()->TryApplyPoison(run.enemy, tower, &tower->Object(), stacks);
}

// Only full steps of armor count: armor 7 with a Requirement of 3 and 2 Stacks gives 2 steps and 4
// poison. Negative armor counts as 0, and a Requirement below 1 as 1. The tooltip card uses this
// function too, so it shows the amount that the hit asks for.
std::int32_t PoisonByArmor(const Rule& rule) {
    const TowerBase* tower = rule.SourceTower.Get();
    if (!tower) return 0;
    const std::int64_t steps = std::max(0, tower->Armor()) / std::max(1, rule.Requirement);
    return DamageIntMath::ClampToDamageInt(steps * rule.Stacks);
}

std::int32_t PoisonByWeight(const Rule& rule) {
    const TowerBase* tower = rule.SourceTower.Get();
    if (!tower) return 0;
    return DamageIntMath::RoundToDamageInt(WeightSteps(*tower, rule) * static_cast<float>(rule.Stacks));
}

// The wounds that this hit opens count for it already.
void OpenWounds(Run& run, const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    // The bonus is for the growth of the stack, not for rule.Stacks. If 3 are asked for and the
    // enemy goes from 4 to 5, only 1 counts.
    const std::int32_t before = WoundsOn(run);
    bool isApplied = false;
    // Without a tower the wound is still applied, in the name of the bullet's source object.
    run.services.Wounds()->TryApplyWound(run.enemy, tower,
                                         tower ? &tower->Object() : run.bullet.Refs.SourceObject.Get(),
                                         rule.Stacks, isApplied);
    AddWoundBonus(run, WoundDamageRules::BonusDamage(*run.enemy, std::max(0, WoundsOn(run) - before)));
}

// All rules of life steal heal together, at the place of the first, with the best chance among them.
void StealLife(Run& run, const Rule&) {
    // The flag is set before anything can fail, so a missed roll or stone skin uses up the hit's
    // one try, and further life steal rows do nothing.
    if (std::exchange(run.hasStolenLife, true) || run.services.Wounds()->HasStoneSkin(run.enemy)) return;
    const std::int32_t wounds = WoundsOn(run);
    TowerBase* unit = nullptr;
    std::int32_t amount = 0;
    float chance = 0, chanceFactor = 1;
    const auto rules = run.bullet.HitRules.GetStage(When::LifeSteal);
    for (std::int32_t i = 0; i < rules.Count(); ++i) {
        const Rule rule = rules.Item(i);
        // Amounts add up, while chance and factor are each the best found, even from different
        // rules. Amounts 2 and 3 with chances 20 and 50 make one roll at 50 for 5, if the limit
        // allows it. The sum is made in 64 bits and clamped at each step.
        amount = LifestealStackLimit::Clamp(std::int64_t{amount} + rule.Amount);
        if (!unit) unit = rule.SourceTower.Get();
        // A Requirement below 1 gives no factor. As the factor starts at 1, a rule can raise the
        // chance but not lower it.
        if (rule.Requirement >= 1 && wounds >= rule.Requirement)
            chanceFactor = std::max(chanceFactor, rule.Factor);
        chance = std::max(chance, rule.Chance);
    }
    if (!unit || amount < 1 || !Rolls(chanceFactor * chance)) return;
    // A multiplier of 0 or less counts as 1, so it doesn't cancel the healing.
    const float recovery = HitOf(run).lifeStealRecoveryMultiplier;
    run.services.LifeStealRecovery()->TryRecover(
        unit, ProjectileRuleMath::RoundToAmount(static_cast<float>(amount) * (recovery > 0 ? recovery : 1)));
}

// ---- damage of its own; it names no sink, so it never runs the bullet's stages again

DamageInfo& RentSecondaryDamage(const Run& run, const Rule& rule, std::int32_t damage) {
    // Sets only the amount and the source; each caller adds the flags it needs before dealing the
    // damage. If the tower or its data is gone, the bullet's source ID stands in.
    TowerBase* tower = run.TowerOf(rule);
    DamageInfo& secondary = run.sink->RentDamageInfo();
    secondary.damage = damage;
    secondary.sourceTower = tower;
    secondary.sourceObj = run.SourceOf(rule);
    secondary.sourceID = tower && tower->Data() ? tower->Data()->ID : run.bullet.Refs.SourceID;
    return secondary;
}

void DealPoisonRemainingDamage(Run& run, const Rule& rule) {
    const std::int32_t stacks = PoisonOn(run);
    if (stacks < std::max(1, rule.Requirement)) return;
    // A positive Factor in the rule replaces the multiplier from the poison service. With 3 stacks
    // and 2.5 for each, 7.5 is cut to 7. The stacks are only read here, not used up.
    const float perStack =
        rule.Factor > 0 ? rule.Factor : run.services.PoisonRuntime()->GetRemainingDamageMultiplier(run.enemy);
    const double amount = static_cast<double>(stacks) * perStack;
    if (!std::isfinite(amount) || amount <= 0) return;
    DamageInfo& secondary = RentSecondaryDamage(run, rule, DamageIntMath::TruncateToDamageInt(amount));
    secondary.damageType = DamageType::Poison;
    run.enemy->TakeCombatDamage(secondary);
}

void DealFieldSeedFruitDamage(Run& run, const Rule& rule) {
    const SeedManager* seeds = SeedManager::TryGetExisting();
    // Looks only for a seed manager that exists already. The negated comparison also turns away a
    // factor that is not a number.
    if (!seeds || !(rule.Factor > 0)) return;
    const auto count = static_cast<float>(
        ProjectileRuleMath::SaturatingAddPositive(seeds->SeedCount(), seeds->FruitCount()));
    // A Factor of 2 with 3 seeds, 2 fruits and 50 Percent gives 2 * 5 * 1.5 = 15. A negative
    // Percent counts as 0.
    const std::int32_t amount =
        ProjectileRuleMath::RoundToAmount(rule.Factor * count * (1 + std::max(0.0f, rule.Percent) / 100));
    if (amount < 1) return;
    DamageInfo& secondary = RentSecondaryDamage(run, rule, amount);
    ForbidCritical(secondary);
    secondary.isDotDamage = true;
    run.enemy->TakeCombatDamage(secondary);
}

void DealCurrentHealthPercentDamage(Run& run, const Rule& rule) {
    if (run.enemy->Health() <= 0 || !(rule.Percent > 0)) return;
    const float percent = HasBossData(*run.enemy) ? rule.Percent * kBossShareOfHealthPercent : rule.Percent;
    // Rounds up, so a living enemy loses at least 1: 5 percent of 30 health is 1.5 and becomes 2,
    // and for a boss 0.15 becomes 1. Health is read when the rule runs, so damage dealt by earlier
    // rules makes the amount smaller.
    const double amount = std::ceil(percent * static_cast<double>(run.enemy->Health()) / 100);
    DamageInfo& secondary =
        RentSecondaryDamage(run, rule, Clamp(ToInt32(amount), 1, kMaxCurrentHealthPercentDamage));
    // Replaces the source taken from the rule's tower with the bullet's own.
    secondary.sourceID = run.bullet.Refs.SourceID;
    secondary.sourceObj = run.bullet.Refs.SourceObject;
    secondary.criticalRollResolved = true;
    ForbidCritical(secondary);
    run.enemy->TakeCombatDamage(secondary);
}

void DealSpikeSnapshotDamage(Run& run, const Rule& rule) {
    if (rule.Damage <= 0) return;
    const DamageInfo& hit = HitOf(run);
    DamageInfo& secondary = RentSecondaryDamage(run, rule, rule.Damage);
    ForbidCritical(secondary);
    secondary.criticalRollResolved = true;
    // Unlike the other secondary damage here, this one carries the bullet, its world, direction,
    // place and penetration over from the hit, so whatever receives it can tell which shot it came
    // from.
    secondary.sourceKind = DamageSourceKind::Bullet;
    secondary.sourceRuntimeBullet = &run.bullet;
    secondary.sourceRuntimeWorld = hit.sourceRuntimeWorld;
    secondary.targetObj = run.enemy->Object();
    secondary.dir = hit.dir;
    secondary.hitPosition = hit.hitPosition;
    secondary.sourceBulletIsGrounded = hit.sourceBulletIsGrounded;
    secondary.sourceBulletAtGround = hit.sourceBulletAtGround;
    secondary.sourceBulletFinalHit = hit.sourceBulletFinalHit;
    secondary.sourceBulletPenetrationUsed = hit.sourceBulletPenetrationUsed;
    secondary.sourceBulletPenetrationLimit = hit.sourceBulletPenetrationLimit;
    run.enemy->TakeCombatDamage(secondary);
}

// ---- the rows

constexpr HitRule kRules[] = {
    {Type::CriticalOnFrozen, When::PreCritical,
     [](Run& run, const Rule&) {
         // Settles the critical roll before it takes place: isCrit is already true and the roll is
         // marked as resolved.
         if (!run.enemy->HasFrozenStatus()) return;
         HitOf(run).CriHitRate = 100;
         HitOf(run).isCrit = HitOf(run).criticalRollResolved = true;
     }},
    {Type::GainManaOnSheepHit, When::PreCritical,
     [](Run& run, const Rule& rule) {
         run.services.ManaRuntime()->ManaWeapons()->ApplyManaOnSheepHit(run.enemy, rule.SourceTower.Get(),
                                                                        rule.Amount);
     }},

    {Type::ReplaceDamagePerPoisonStack, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // Replaces the damage instead of adding to it: 4 stacks at 30 make 120, whatever the hit
         // had before. Bonuses from earlier rules are lost, and later ones build on the new value.
         // Without poison the damage stays.
         if (const std::int64_t stacks = PoisonOn(run); stacks > 0)
             HitOf(run).damage = DamageIntMath::ClampToDamageInt(stacks * rule.Damage);
     }},
    // With a threshold the bonus counts once, without one for each stack.
    {Type::PercentDamageOnPoison, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // With 5 stacks and 10 Percent, a Requirement of 0 gives 50 percent, and a Requirement of
         // 3 gives 10.
         const std::int32_t stacks = PoisonOn(run);
         if (stacks > 0 && stacks >= rule.Requirement)
             AddPercent(run, rule.Percent * static_cast<float>(rule.Requirement != 0 ? 1 : stacks));
     }},
    {Type::PercentDamageOnFrozen, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (run.enemy->HasFrozenStatus()) AddPercent(run, rule.Percent);
     }},
    {Type::PercentDamageOnPiercedFrozen, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (run.enemy->HasFrozenStatus() && CanPierce(run.bullet.Combat)) AddPercent(run, rule.Percent);
     }},
    {Type::PercentDamageOnFrozenBySourceArmor, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (run.enemy->HasFrozenStatus() && rule.SourceTower)
             AddPercent(run, ProjectileRuleMath::ResolveStepBonus(rule.SourceTower->Armor(), rule.Requirement,
                                                                  rule.Percent));
     }},
    {Type::PercentDamageOnFrozenByPenetration, When::PostCritical,
     [](Run& run, const Rule& rule) {
         const std::int32_t limit = run.bullet.Combat.PenetrationLimit;
         if (run.enemy->HasFrozenStatus())
             AddPercent(run, ProjectileRuleMath::ResolveStepBonus(limit < 0 ? kUnlimitedPenetration : limit,
                                                                  rule.Requirement, rule.Percent));
     }},
    {Type::FrozenDamageByWeight, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (rule.SourceTower && run.enemy->HasFrozenStatus())
             AddPercentByWeight(run, *rule.SourceTower, rule);
     }},
    {Type::PoisonDamageByWeight, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // A Requirement of 0 lets this through even when the enemy has no poison.
         if (rule.SourceTower && PoisonOn(run) >= rule.Requirement)
             AddPercentByWeight(run, *rule.SourceTower, rule);
     }},
    {Type::WeightBonusDamage, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (rule.SourceTower && rule.Factor > 0)
             AddWoundBonus(run, DamageIntMath::RoundToDamageInt(WeightOf(*rule.SourceTower) * rule.Factor));
     }},
    {Type::FrozenWoundBonusDamage, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // Uses the count that NoteStacksBeforeHit took, so that call must come before this stage.
         if (run.enemy->HasFrozenStatus())
             AddWoundBonus(run, ProjectileRuleMath::RoundToAmount(
                                    rule.Factor * static_cast<float>(HitOf(run).woundStacksBeforeHit)));
     }},
    {Type::FrozenWoundPercentBonus, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // Raises the wound bonus gathered so far: 40 with 50 Percent becomes 60. Bonuses from
         // later rules, among them the wounds of the later Wound stage, are not raised.
         if (run.enemy->HasFrozenStatus())
             AddWoundBonus(run, DamageIntMath::Multiply(HitOf(run).woundBonusDamage, rule.Percent * 0.01f));
     }},
    {Type::SkillBondSpikeWave, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // The tower's spike modifiers come first, so the bond's bonus works on the hit they have
         // changed. The bonus applies without a tower too.
         if (rule.SourceTower) SpikeDamageRuntimeUtility::ApplyModifiers(HitOf(run), rule.SourceTower.Get());
         SkillBondCombatEffects::ApplySaltedSpinesDamageBonus(run.enemy, HitOf(run));
     }},
    {Type::VeskBeamFreezeAndGrowDamage, When::PostCritical,
     [](Run& run, const Rule& rule) {
         run.services.TowerMechanics()->ApplyVeskBeamFreezeAndGrowDamage(run.bullet, run.enemy, HitOf(run),
                                                                         rule);
     }},
    {Type::PoisonRemainingDamageOnHit, When::PostCritical, &DealPoisonRemainingDamage},
    {Type::FieldSeedFruitDamageOnHit, When::PostCritical, &DealFieldSeedFruitDamage},
    {Type::CurrentHealthPercentDamage, When::PostCritical, &DealCurrentHealthPercentDamage},
    {Type::SpikeSnapshotDamage, When::PostCritical, &DealSpikeSnapshotDamage},

    {Type::ExecuteByChance, When::PostCritical,
     [](Run& run, const Rule& rule) { TryExecute(run, rule.Chance, "GE_ExecuteByChance"); }},
    {Type::ExecuteOnCriticalByChance, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // Asks for the critical first, so an ordinary hit makes no roll.
         if (HitOf(run).isCrit) TryExecute(run, rule.Chance, "GE_ExecuteOnCrit");
     }},
    {Type::ExecuteOnFrozenByChance, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (run.enemy->HasFrozenStatus() && Rolls(rule.Chance)) Execute(run);
     }},
    {Type::LuckyBallExecuteByChance, When::PostCritical, &TryLuckyBallExecute},

    {Type::LifeSteal, When::PostCritical, &StealLife,
     [](Card& card, const Rule& rule) { Add(card.Lifesteal, rule.Amount); }},
    {Type::HealSourceOnCritical, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (HitOf(run).isCrit && rule.SourceTower) rule.SourceTower->RecoverHp(rule.Amount);
     }},
    {Type::ArmorSourceOnCritical, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (HitOf(run).isCrit && Rolls(rule.Chance) && rule.SourceTower && rule.Amount > 0)
             rule.SourceTower->AddArmorFromAttack(rule.Amount);
     }},
    {Type::PersistentCriticalDamageGrowth, When::PostCritical,
     [](Run& run, const Rule& rule) {
         if (HitOf(run).isCrit && rule.SourceTower)
             run.services.AttributeRuntime()->ApplyPersistentCriticalDamageGrowth(
                 rule.SourceTower.Get(), rule.Source.entity, &HitOf(run), rule.Percent);
     }},
    {Type::RoundCriticalDamageGrowth, When::AfterDamage,
     [](Run& run, const Rule& rule) {
         // Runs after the damage, so this growth comes too late for the hit that earned it. The
         // persistent growth above runs earlier and is handed the hit itself.
         if (HitOf(run).isCrit && rule.SourceTower)
             run.services.AttributeRuntime()->ApplyRoundCriticalDamageGrowth(
                 rule.SourceTower.Get(), rule.Source.entity, rule.Percent);
     }},

    {Type::SheepTransform, When::PostCritical,
     [](Run& run, const Rule& rule) {
         run.services.SheepRuntime()->SheepTransformHits()->ApplySheep(run.enemy, rule.SourceTower.Get(),
                                                                       rule.Chance);
     }},
    {Type::BombSheepTransform, When::PostCritical,
     [](Run& run, const Rule& rule) {
         run.services.SheepRuntime()->SheepTransformHits()->ApplyBombSheep(run.enemy, rule);
     }},
    {Type::DamageOnSheep, When::PostCritical,
     [](Run& run, const Rule& rule) {
         run.services.SheepRuntime()->SheepDamage()->Apply(run.enemy, HitOf(run), rule.SourceTower.Get(),
                                                           rule.Factor);
     }},
    {Type::FrozenFogOnKill, When::PostCritical,
     [](Run& run, const Rule& rule) {
         // The enemy is still alive at this point: the rule only registers it and doesn't look for
         // a kill itself.
         if (FrozenFogRuntimeService* fog = run.services.StatusRuntime()->FrozenFogRuntime())
             fog->Register(run.enemy, rule);
     }},

    {Type::PoisonBySourceArmor, When::DynamicStatus,
     [](Run& run, const Rule& rule) { Poison(run, rule, PoisonByArmor(rule)); },
     [](Card& card, const Rule& rule) { Add(card.Poison, PoisonByArmor(rule)); }},
    {Type::PoisonStacksByWeight, When::DynamicStatus,
     [](Run& run, const Rule& rule) { Poison(run, rule, PoisonByWeight(rule)); },
     [](Card& card, const Rule& rule) { Add(card.Poison, PoisonByWeight(rule)); }},
    {Type::FrozenBySourceArmor, When::DynamicStatus, &TryFreeze},
    {Type::FrozenByHitChance, When::DynamicStatus, &TryFreeze},
    {Type::WoundOnHit, When::Wound, &OpenWounds,
     [](Card& card, const Rule& rule) { Add(card.Wound, rule.Stacks); }},
    {Type::BlightedManaSettlement, When::BlightedMana,
     [](Run& run, const Rule& rule) {
         run.services.ManaRuntime()->ManaGenes()->TryConsumeBlightedManaSettlement(
             rule.SourceTower.Get(), rule.GeneObjectId, rule.AttackSerial, run.enemy);
     }},
    {Type::FinalDamageRange, When::FinalDamage,
     [](Run& run, const Rule& rule) {
         // Overwrites what earlier rules made of the hit, with both ends of the range possible.
         // The critical and the wound bonus are cleared too, so nothing gathered before adds to
         // the rolled number. Secondary damage that was already dealt stays dealt.
         DamageInfo& hit = HitOf(run);
         hit.damage = Random::Shared().RangeInclusive(rule.Damage, rule.MostDamage);
         hit.isCrit = false;
         hit.woundBonusDamage = 0;
         ForbidCritical(hit);
     }},
};

}  // namespace

// The table is constant and lives as long as the program, so the span stays valid.
std::span<const HitRule> HitRule::OfDamage() {
    return kRules;
}

// The damage must name its world, which is dereferenced here, and must outlive this object, since
// hit_ keeps a pointer to it. As run_ is built from hit_, hit_ has to stay declared before it.
StagedHitRules::StagedHitRules(const CombatHostServices& services, GameplayBulletHitSink& sink,
                               BulletRuntime& bullet, EnemyBase& enemy, DamageInfo& damage)
    : hit_{.TargetObject = &enemy.Object(),
           .HitPosition = damage.hitPosition,
           .BulletDirection = damage.dir,
           .IsFinalHit = damage.sourceBulletFinalHit,
           .DamageInfo = &damage},
      run_{services, bullet, *damage.sourceRuntimeWorld, hit_, &enemy, &sink} {}

void StagedHitRules::NoteStacksBeforeHit() {
    DamageInfo& damage = *hit_.DamageInfo;
    // Each count is taken only if one of the bullet's rules needs it; otherwise the field keeps
    // what it held.
    if (std::ranges::any_of(run_.bullet.HitRules,
                            [](const Rule& rule) { return rule.PoisonStacksPerExtraPool > 0; }))
        damage.poisonStacksBeforeHit = PoisonOn(run_);
    if (std::ranges::any_of(run_.bullet.HitRules,
                            [](const Rule& rule) { return rule.Type == Type::FrozenWoundBonusDamage; }))
        damage.woundStacksBeforeHit = WoundsOn(run_);
}

void StagedHitRules::ApplyPostCriticalHitRules() {
    // The order decides what counts for this hit. Poison from DynamicStatus comes after the damage
    // rules, so PercentDamageOnPoison sees only earlier stacks. FinalDamage must be last, or other
    // rules would change the number it rolls.
    for (const When stage :
         {When::PostCritical, When::DynamicStatus, When::Wound, When::BlightedMana, When::FinalDamage}) {
        // The count is read anew after each rule, which may add others.
        const auto rules = run_.bullet.HitRules.GetStage(stage);
        for (std::int32_t i = 0; i < rules.Count(); ++i) {
            // Checked before each rule, because an execution or secondary damage may have killed
            // the enemy. The return leaves out the later stages as well.
            if (run_.enemy->IsDead()) return;
            // Works on a copy, since a rule may change the bullet's list while it runs.
            const Rule rule = rules.Item(i);
            HitRule::Of(rule.Type).run(run_, rule);
        }
        if (run_.enemy->IsDead()) return;
    }
}

// Doesn't stop when the enemy dies, unlike the loop above, so growth from a critical hit still
// counts when that hit was the killing one.
void StagedHitRules::RunStage(When stage) {
    const auto rules = run_.bullet.HitRules.GetStage(stage);
    for (std::int32_t i = 0; i < rules.Count(); ++i) {
        const Rule rule = rules.Item(i);
        HitRule::Of(rule.Type).run(run_, rule);
    }
}

}  // namespace game
