#include "field/bullets/staged_hit_rules.h"

#include "catalog/damage/damage_int_math.h"
#include "catalog/records/enemy_data.h"
#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/life_steal_recovery_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/wound_runtime_service.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/bullets/gameplay_bullet_hit_sink.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/enemies/enemy_boss.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "seeds/seed_manager.h"
#include "skills/bonds/skill_bond_combat_effects.h"

namespace game {
namespace {

using Stage = ProjectileHitRuleStage;
using enum ProjectileHitRuleType;

constexpr std::int32_t kMaxCurrentHealthPercentDamage = 1000000;
constexpr float kBossShareOfHealthPercent = 0.1f;
// What a bullet without a limit counts as, where a bonus grows with penetration.
constexpr std::int32_t kUnlimitedPenetration = 99;
constexpr float kFrozenMassFactor = 2;

bool Rolls(float chancePercent) {
    return Random::Shared().Chance(chancePercent);
}

bool CanPierce(const BulletCombat& combat) {
    return combat.PenetrationLimit < 0 || (combat.PenetrationLimit > 0 && combat.PenetrationUsed >= 0 &&
                                           combat.PenetrationUsed <= combat.PenetrationLimit);
}

bool HasBossData(const EnemyBase& enemy) {
    return enemy.Data() && enemy.Data()->IsBoss;
}

std::int32_t ArmorSteps(const TowerBase& tower, std::int32_t armorPerStep) {
    return std::max(0, tower.Armor()) / std::max(1, armorPerStep);
}

// The count is read anew after each rule, which may add others.
template <class Step>
void ForEachRule(const BulletRuntime& bullet, Stage stage, Step&& step) {
    const auto rules = bullet.HitRules.GetStage(stage);
    for (std::int32_t i = 0; i < rules.Count(); ++i) step(rules.Item(i));
}

void ForbidCritical(DamageInfo& hit) {
    hit.CriHitDamage = 1;
    hit.CriHitRate = 0;
}

}  // namespace

std::int32_t StagedHitRules::PoisonStacks() const {
    return services_.PoisonRuntime()->GetPoisonStack(&enemy_);
}

std::int32_t StagedHitRules::WoundStacks() const {
    return services_.Wounds()->GetWoundStack(&enemy_);
}

void StagedHitRules::NoteStacksBeforeHit() {
    if (std::ranges::any_of(bullet_.HitRules,
                            [](const Rule& rule) { return rule.PoisonStacksPerExtraPool > 0; }))
        hit_.poisonStacksBeforeHit = PoisonStacks();
    if (std::ranges::any_of(bullet_.HitRules,
                            [](const Rule& rule) { return rule.Type == FrozenWoundBonusDamage; }))
        hit_.woundStacksBeforeHit = WoundStacks();
}

void StagedHitRules::ApplyPreCriticalHitRules() {
    ForEachRule(bullet_, Stage::PreCritical, [&](const Rule& rule) {
        if (rule.Type == GainManaOnSheepHit) {
            services_.ManaRuntime()->ManaWeapons()->ApplyManaOnSheepHit(&enemy_, rule.SourceTower.Get(),
                                                                        rule.Value);
        } else if (rule.Type == CriticalOnFrozen && enemy_.HasFrozenStatus()) {
            hit_.CriHitRate = 100;
            hit_.isCrit = hit_.criticalRollResolved = true;
        }
    });
}

void StagedHitRules::ApplyPostCriticalHitRules() {
    const std::pair<Stage, Step> stages[] = {
        {Stage::PostCritical, &StagedHitRules::ApplyPostCriticalRule},
        {Stage::DynamicStatus, &StagedHitRules::ApplyDynamicStatusRule},
        {Stage::Wound, &StagedHitRules::ApplyWoundRule},
        {Stage::BlightedMana, &StagedHitRules::ApplyBlightedManaRule},
        {Stage::FinalDamage, &StagedHitRules::ApplyFinalDamageRule},
    };
    for (const auto& [stage, step] : stages)
        if (!RunWhileAlive(stage, step)) return;
}

bool StagedHitRules::RunWhileAlive(Stage stage, Step step) {
    const auto rules = bullet_.HitRules.GetStage(stage);
    for (std::int32_t i = 0; i < rules.Count() && !enemy_.IsDead(); ++i) (this->*step)(rules.Item(i));
    return !enemy_.IsDead();
}

void StagedHitRules::ApplyPostCriticalRule(const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    ProjectileRuntimeService& projectiles = *services_.ProjectileRuntime();
    switch (rule.Type) {
        case ReplaceDamagePerPoisonStack:
            if (const std::int64_t stacks = PoisonStacks(); stacks > 0)
                hit_.damage = DamageIntMath::ClampToDamageInt(stacks * rule.Value);
            return;
        case PercentDamageOnPoison:
            // With a threshold the bonus counts once, without one for each stack.
            if (const std::int32_t stacks = PoisonStacks(); stacks > 0 && stacks >= rule.Requirement)
                AddPercent(rule.Requirement != 0 ? rule.Magnitude
                                                 : rule.Magnitude * static_cast<float>(stacks));
            return;
        case WeightBonusDamage:
            if (tower && rule.Magnitude > 0)
                AddWoundBonus(DamageIntMath::RoundToDamageInt(WeightManager::GetWeight(&tower->Object()) *
                                                              rule.Magnitude));
            return;
        case SkillBondSpikeWave:
            if (tower) SpikeDamageRuntimeUtility::ApplyModifiers(hit_, tower);
            return SkillBondCombatEffects::ApplySaltedSpinesDamageBonus(&enemy_, hit_);
        case LifeSteal:
            if (!std::exchange(hasStolenLife_, true)) ApplyLifeStealRules();
            return;

        case ExecuteByChance: return TryExecute(rule.Magnitude, "GE_ExecuteByChance");
        case LuckyBallExecuteByChance: return TryLuckyBallExecute(rule.Magnitude);

        case ExecuteOnCriticalByChance:
        case HealSourceOnCritical:
        case ArmorSourceOnCritical:
        case PersistentCriticalDamageGrowth:
            if (hit_.isCrit) ApplyCriticalReward(rule);
            return;
        case PercentDamageOnFrozen:
        case PercentDamageOnPiercedFrozen:
        case PercentDamageOnFrozenBySourceArmor:
        case PercentDamageOnFrozenByPenetration:
        case FrozenWoundBonusDamage:
        case FrozenWoundPercentBonus:
        case ExecuteOnFrozenByChance:
            if (enemy_.HasFrozenStatus()) ApplyFrozenBonus(rule);
            return;

        case PoisonRemainingDamageOnHit: return DealPoisonRemainingDamage(rule);
        case FieldSeedFruitDamageOnHit: return DealFieldSeedFruitDamage(rule);
        case CurrentHealthPercentDamage: return DealCurrentHealthPercentDamage(rule);
        case SpikeSnapshotDamage: return DealSpikeSnapshotDamage(rule);

        case SheepTransform:
            return services_.SheepRuntime()->SheepTransformHits()->ApplySheep(&enemy_, tower, rule.Magnitude);
        case BombSheepTransform:
            return services_.SheepRuntime()->SheepTransformHits()->ApplyBombSheep(&enemy_, rule);
        case DamageOnSheep:
            return services_.SheepRuntime()->SheepDamage()->Apply(&enemy_, hit_, tower, rule.Magnitude);
        case FrozenFogOnKill: return projectiles.RegisterFrozenFogOnKill(&enemy_, rule);
        case BurstRedArrowExplosionOnHit:
            return projectiles.QueueBurstRedArrowExplosion(bullet_, enemy_, hit_, rule);
        case BlastPiercerExplosionOnHit:
            return projectiles.SpawnBlastPiercerExplosion(bullet_, enemy_, hit_, rule);
        case FrozenDamageByWeight:
        case PoisonDamageByWeight: return projectiles.ApplyWeightGeneHitRule(&enemy_, &hit_, rule);
        case VeskBeamFreezeAndGrowDamage:
            return services_.TowerMechanics()->ApplyVeskBeamFreezeAndGrowDamage(bullet_, &enemy_, hit_, rule);

        // The others belong to other stages.
        default: return;
    }
}

void StagedHitRules::ApplyCriticalReward(const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    if (rule.Type == ExecuteOnCriticalByChance)
        TryExecute(rule.Magnitude, "GE_ExecuteOnCrit");
    else if (rule.Type == HealSourceOnCritical && tower)
        tower->RecoverHp(rule.Value);
    else if (rule.Type == ArmorSourceOnCritical && Rolls(rule.Magnitude) && tower)
        services_.ProjectileRuntime()->AddArmorToSource(tower, rule.Value);
    else if (rule.Type == PersistentCriticalDamageGrowth && tower)
        services_.AttributeRuntime()->ApplyPersistentCriticalDamageGrowth(tower, rule.Source.entity, &hit_,
                                                                          rule.Magnitude);
}

void StagedHitRules::ApplyFrozenBonus(const Rule& rule) {
    const BulletCombat& combat = bullet_.Combat;
    switch (rule.Type) {
        case PercentDamageOnFrozen: return AddPercent(rule.Magnitude);
        case PercentDamageOnPiercedFrozen:
            if (CanPierce(combat)) AddPercent(rule.Magnitude);
            return;
        case PercentDamageOnFrozenBySourceArmor:
            if (rule.SourceTower)
                AddPercent(ProjectileRuleMath::ResolveStepBonus(rule.SourceTower->Armor(), rule.Requirement,
                                                                rule.Magnitude));
            return;
        case PercentDamageOnFrozenByPenetration:
            return AddPercent(ProjectileRuleMath::ResolveStepBonus(
                combat.PenetrationLimit < 0 ? kUnlimitedPenetration : combat.PenetrationLimit,
                rule.Requirement, rule.Magnitude));
        case FrozenWoundBonusDamage:
            return AddWoundBonus(ProjectileRuleMath::RoundToAmount(
                rule.Magnitude * static_cast<float>(hit_.woundStacksBeforeHit)));
        case FrozenWoundPercentBonus:
            return AddWoundBonus(DamageIntMath::Multiply(hit_.woundBonusDamage, rule.Magnitude * 0.01f));
        case ExecuteOnFrozenByChance:
            if (Rolls(rule.Magnitude)) Execute();
            return;
        default: return;
    }
}

void StagedHitRules::ApplyDynamicStatusRule(const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    if (!tower) return;
    if (rule.Type == PoisonStacksByWeight) {
        services_.ProjectileRuntime()->ApplyWeightGeneHitRule(&enemy_, nullptr, rule);
    } else if (rule.Type == PoisonBySourceArmor) {
        const std::int32_t stacks =
            DamageIntMath::ClampToDamageInt(std::int64_t{ArmorSteps(*tower, rule.Requirement)} * rule.Value);
        if (stacks > 0) services_.PoisonRuntime()->TryApplyPoison(&enemy_, tower, &tower->Object(), stacks);
    } else if (Rolls(rule.Magnitude) && enemy_.FrozenEffects()) {
        bool isApplied = false;
        enemy_.FrozenEffects()->TryApply(&enemy_, tower, &tower->Object(), rule.Duration, kFrozenMassFactor,
                                         false, isApplied);
    }
}

// The wounds that this hit opens count for it already.
void StagedHitRules::ApplyWoundRule(const Rule& rule) {
    TowerBase* tower = rule.SourceTower.Get();
    const std::int32_t before = WoundStacks();
    bool isApplied = false;
    services_.Wounds()->TryApplyWound(
        &enemy_, tower, tower ? &tower->Object() : bullet_.Refs.SourceObject.Get(), rule.Value, isApplied);
    AddWoundBonus(WoundDamageRules::BonusDamage(enemy_, std::max(0, WoundStacks() - before)));
}

void StagedHitRules::ApplyBlightedManaRule(const Rule& rule) {
    services_.ManaRuntime()->ManaGenes()->TryConsumeBlightedManaSettlement(rule.SourceTower.Get(), rule.Value,
                                                                           rule.Requirement, &enemy_);
}

void StagedHitRules::ApplyFinalDamageRule(const Rule& rule) {
    hit_.damage = Random::Shared().RangeInclusive(rule.Value, rule.Requirement);
    hit_.isCrit = false;
    hit_.woundBonusDamage = 0;
    ForbidCritical(hit_);
}

// All rules of life steal heal together, with the best chance among them.
void StagedHitRules::ApplyLifeStealRules() {
    if (services_.Wounds()->HasStoneSkin(&enemy_)) return;
    const std::int32_t wounds = WoundStacks();
    TowerBase* unit = nullptr;
    std::int32_t amount = 0;
    float chance = 0, chanceMultiplier = 1;
    ForEachRule(bullet_, Stage::LifeSteal, [&](const Rule& rule) {
        amount = LifestealStackLimit::Clamp(std::int64_t{amount} + rule.Value);
        if (!unit) unit = rule.SourceTower.Get();
        if (rule.Requirement >= 1 && wounds >= rule.Requirement)
            chanceMultiplier = std::max(chanceMultiplier, rule.SecondaryMagnitude);
        chance = std::max(chance, rule.Magnitude);
    });
    if (!unit || amount < 1 || !Rolls(chanceMultiplier * chance)) return;
    const float multiplier = hit_.lifeStealRecoveryMultiplier > 0 ? hit_.lifeStealRecoveryMultiplier : 1;
    services_.LifeStealRecovery()->TryRecover(
        unit, ProjectileRuleMath::RoundToAmount(static_cast<float>(amount) * multiplier));
}

void StagedHitRules::ApplyAfterDamageRules() {
    ForEachRule(bullet_, Stage::AfterDamage, [&](const Rule& rule) {
        TowerBase* tower = rule.SourceTower.Get();
        if (rule.Type == RoundCriticalDamageGrowth && hit_.isCrit && tower)
            services_.AttributeRuntime()->ApplyRoundCriticalDamageGrowth(tower, rule.Source.entity,
                                                                         rule.Magnitude);
    });
}

void StagedHitRules::AddPercent(float percent) {
    const std::int64_t bonus = ToInt32(static_cast<double>(hit_.damage) * percent / 100);
    hit_.damage = DamageIntMath::ClampToDamageInt(hit_.damage + bonus);
}

void StagedHitRules::AddWoundBonus(std::int32_t bonus) {
    hit_.woundBonusDamage = DamageIntMath::Add(hit_.woundBonusDamage, bonus);
}

void StagedHitRules::TryExecute(float chancePercent, std::string_view bossImmunity) {
    const auto* boss = enemy_.TryGet<EnemyBoss>();
    if (!(boss && boss->IsImmuneToGameplayEffect(bossImmunity)) && Rolls(chancePercent)) Execute();
}

void StagedHitRules::TryLuckyBallExecute(float chancePercent) {
    if (enemy_.TryGet<EnemyBoss>() || HasBossData(enemy_) || !Rolls(chancePercent)) return;
    Execute();
    if (enemy_.IsDead()) SkillBondCombatEffects::OnLuckyBallExecutionSucceeded();
}

void StagedHitRules::Execute() {
    hit_.damage = 0;
    enemy_.Executed(hit_);
}

// Secondary damage names no sink, so it never runs the bullet's stages again.
DamageInfo& StagedHitRules::RentSecondaryDamage(const Rule& rule, std::int32_t damage) {
    TowerBase* tower = rule.SourceTower ? rule.SourceTower.Get() : bullet_.Refs.SourceTower.Get();
    DamageInfo& secondary = sink_.RentDamageInfo();
    secondary.damage = damage;
    secondary.sourceTower = tower;
    secondary.sourceObj = tower ? &tower->Object() : bullet_.Refs.SourceObject.Get();
    secondary.sourceID = tower && tower->Data() ? tower->Data()->ID : bullet_.Refs.SourceID;
    return secondary;
}

void StagedHitRules::DealPoisonRemainingDamage(const Rule& rule) {
    const std::int32_t stacks = PoisonStacks();
    if (stacks < std::max(1, rule.Requirement)) return;
    const float perStack = rule.Magnitude > 0
                               ? rule.Magnitude
                               : services_.PoisonRuntime()->GetRemainingDamageMultiplier(&enemy_);
    const double amount = static_cast<double>(stacks) * perStack;
    if (!std::isfinite(amount) || amount <= 0) return;
    DamageInfo& secondary = RentSecondaryDamage(rule, DamageIntMath::TruncateToDamageInt(amount));
    secondary.damageType = DamageType::Poison;
    enemy_.TakeCombatDamage(secondary);
}

void StagedHitRules::DealFieldSeedFruitDamage(const Rule& rule) {
    const SeedManager* seeds = SeedManager::TryGetExisting();
    if (!seeds || !(rule.Magnitude > 0)) return;
    const auto count = static_cast<float>(
        ProjectileRuleMath::SaturatingAddPositive(seeds->SeedCount(), seeds->FruitCount()));
    const std::int32_t amount = ProjectileRuleMath::RoundToAmount(
        rule.Magnitude * count * (1 + std::max(0.0f, rule.SecondaryMagnitude) / 100));
    if (amount < 1) return;
    DamageInfo& secondary = RentSecondaryDamage(rule, amount);
    ForbidCritical(secondary);
    secondary.isDotDamage = true;
    enemy_.TakeCombatDamage(secondary);
}

void StagedHitRules::DealCurrentHealthPercentDamage(const Rule& rule) {
    if (enemy_.Health() <= 0 || !(rule.Magnitude > 0)) return;
    const float percent = HasBossData(enemy_) ? rule.Magnitude * kBossShareOfHealthPercent : rule.Magnitude;
    const double amount = std::ceil(percent * static_cast<double>(enemy_.Health()) / 100);
    DamageInfo& secondary =
        RentSecondaryDamage(rule, Clamp(ToInt32(amount), 1, kMaxCurrentHealthPercentDamage));
    secondary.sourceID = bullet_.Refs.SourceID;
    secondary.sourceObj = bullet_.Refs.SourceObject;
    secondary.criticalRollResolved = true;
    ForbidCritical(secondary);
    enemy_.TakeCombatDamage(secondary);
}

void StagedHitRules::DealSpikeSnapshotDamage(const Rule& rule) {
    if (rule.Value <= 0) return;
    DamageInfo& secondary = RentSecondaryDamage(rule, rule.Value);
    ForbidCritical(secondary);
    secondary.criticalRollResolved = true;
    secondary.sourceKind = DamageSourceKind::Bullet;
    secondary.sourceRuntimeBullet = &bullet_;
    secondary.sourceRuntimeWorld = hit_.sourceRuntimeWorld;
    secondary.targetObj = enemy_.Object();
    secondary.dir = hit_.dir;
    secondary.hitPosition = hit_.hitPosition;
    secondary.sourceBulletIsGrounded = hit_.sourceBulletIsGrounded;
    secondary.sourceBulletAtGround = hit_.sourceBulletAtGround;
    secondary.sourceBulletFinalHit = hit_.sourceBulletFinalHit;
    secondary.sourceBulletPenetrationUsed = hit_.sourceBulletPenetrationUsed;
    secondary.sourceBulletPenetrationLimit = hit_.sourceBulletPenetrationLimit;
    enemy_.TakeCombatDamage(secondary);
}

}  // namespace game
