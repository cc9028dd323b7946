/*
 * Works out the numbers that the card of a tower or gene shows. For a tower, ReadGameplayTooltip
 * reads its properties, then captures what its shot would carry and adds what the effects, hit
 * rules and laser services tell; for other objects it adds up attribute bonuses and linked
 * projectile rules. Everything gathers in one snapshot, where some steps assign and others add, so
 * their order matters, and lifesteal is clamped last. The two special readers stand apart: they
 * pick a single number by a kind string and give 0 when nothing fits.
 */
#include "combat/statuses/gameplay_tooltip_service.h"

#include <algorithm>
#include <cmath>

#include "catalog/damage/damage_int_math.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/content/genes/gene_rules.h"
#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/hit_rules.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/linked_projectile_contribution.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/loop/level_manager.h"
#include "seeds/seed_manager.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/services/camp_food_service.h"

namespace game {
namespace {

using RuleKind = LinkedProjectileRuleKind;

// Lower bound for a weight step, so that a step of zero or less cannot lead to a division by zero
// or a negative count.
constexpr float kSmallestWeightStep = 1e-4f;

// Goes through DamageIntMath instead of a plain +=, so that the handling of large sums stays in
// one place.
void Add(std::int32_t& sum, std::int32_t amount) {
    sum = DamageIntMath::Add(sum, amount);
}

// Halves go to the even neighbour: 2.5 becomes 2 and 3.5 becomes 4. The truncation afterwards has
// no fraction left to cut and just brings the value into the integer type.
std::int32_t Rounded(float value) {
    return DamageIntMath::TruncateToDamageInt(RoundHalfToEven(static_cast<double>(value)));
}

// Counts whole steps only: a weight of 7.5 with a step of 2 gives 3.
float WeightSteps(const SceneObject* unit, float step) {
    return std::floor(WeightManager::GetWeight(unit) / std::max(step, kSmallestWeightStep));
}

// Lets a gene's stored rule go through the same switch as a contribution. The applyOncePerSource
// flag is not carried over, so the caller has to look at it before converting.
LinkedProjectileContribution ContributionOf(const LinkedProjectileRule& rule) {
    return {.Kind = rule.kind,
            .Magnitude = rule.magnitude,
            .Duration = rule.duration,
            .Value = rule.value,
            .AuxiliaryValue = rule.auxiliaryValue,
            .Requirement = rule.requirement,
            .AuxiliaryMagnitude = rule.auxiliaryMagnitude};
}

// The first match wins, and a null set counts as empty. The result points into the set, so it must
// not be kept longer than the set lives.
const LinkedProjectileRule* FindRule(const LinkedProjectileRuleSet* rules, RuleKind kind) {
    for (std::int32_t i = 0; rules && i < rules->count; ++i)
        if (rules->Get(i).kind == kind) return &rules->Get(i);
    return nullptr;
}

void AddBonusNumbers(GameplayTooltipSnapshot& snapshot, const AttributeContributionSet& bonuses) {
    for (std::int32_t i = 0; i < bonuses.count; ++i) {
        const AttributeContributionSpec& bonus = bonuses.Get(i);
        // Just the two flat bonus types pass, because the magnitude is added directly as a number
        // of targets or bullets.
        if (bonus.bonusType != EPropertyBonusType::BaseValue &&
            bonus.bonusType != EPropertyBonusType::AddValue)
            continue;
        // Each bonus is rounded by itself before it is added, so two bonuses of 0.5 give 0 and not
        // 1.
        if (bonus.property == EUnitProperty::TargetNumToAttack)
            Add(snapshot.TargetCount, Rounded(bonus.magnitude));
        if (bonus.property == EUnitProperty::BulletNum) Add(snapshot.ExtraBullet, Rounded(bonus.magnitude));
    }
}

float ReadDynamicGeneNumber(const GeneDefinition& definition, const SceneObject& gene,
                            std::string_view kind) {
    // A gene without these settings is reckoned with a default configuration instead of being left
    // out.
    const auto lens = definition.lens.value_or(LensGeneConfiguration());
    const auto attributes = definition.dynamicAttributes.value_or(DynamicAttributeGeneConfiguration());
    const std::int32_t coins = VirtualCoinManager::EffectiveCoin();
    if (kind == "KiloweightLens")
        return std::max(0.f, LensDamageRules::FromWeight(lens, WeightManager::GetWeight(&gene)));
    if (kind == "GildLens") return std::max(0.f, LensDamageRules::FromCoins(lens, coins));
    if (kind == "MidasStone") return DynamicAttributeContributionRules::FromCoins(attributes, coins);
    // Without a seed manager the condition fails, no later kind matches, and the fruit number ends
    // up as 0.
    if (const SeedManager* seeds = SeedManager::TryGetExisting(); seeds && kind == "FruitBasket")
        return DynamicAttributeContributionRules::FromFruits(attributes, seeds->FruitCount());
    // Weight is turned into armor by a percentage, raised by the skill bonus and rounded down. A
    // weight of 210 at 5 percent gives 10.5; a bonus of 0.2 makes it 12.6, and the card shows 12.
    if (kind == "TemperedGlass" && definition.roundRewards)
        // Between fights the board of the last one is of no interest: the card tells what the next will
        // bring.
        return std::floor((LevelManager::IsInCombat() ? WeightManager::GetCombatStartTotalWeightSnapshot()
                                                      : WeightManager::GetTotalWeight()) *
                          definition.roundRewards->weightToArmorPercent * 0.01f *
                          (1 + Skill_BulletproofChip::GlobalTemperedGlassArmorBonus));
    return 0;
}

}  // namespace

GameplayTooltipSnapshot GameplayTooltipService::ReadGameplayTooltip(SceneObject* owner) const {
    GameplayTooltipSnapshot snapshot;
    // An inactive session or a null owner gives a snapshot with its default values, not an error.
    if (!session_.isActive() || !owner) return snapshot;
    // A tower that has no unit state yet is read like a gene, since the tower path needs that
    // state.
    if (auto* tower = owner->TryGet<TowerBase>(); tower && tower->UnitState()) {
        AddTowerNumbers(snapshot, *tower);
        AddNextShot(snapshot, *tower);
    } else {
        AddGeneNumbers(snapshot, *owner);
    }
    // Must stay behind all additions: several sources may each keep within the limit and still
    // exceed it together.
    snapshot.Lifesteal = LifestealStackLimit::Clamp(snapshot.Lifesteal);
    return snapshot;
}

// Assigns both fields, so it has to run before AddNextShot, whose rules may add to them. The base
// input is taken off to leave the extra bullets: a value of 5.5 over a base of 3 leaves 2.5, shown
// as 2.
void GameplayTooltipService::AddTowerNumbers(GameplayTooltipSnapshot& snapshot, TowerBase& tower) const {
    // No gun fires half a bullet.
    snapshot.ExtraBullet = DamageIntMath::TruncateToDamageInt(
        tower.ReadPropertyValue(EUnitProperty::BulletNum) -
        tower.ReadAttributeInput(EUnitProperty::BulletNum, EPropertyBonusType::BaseValue));
    snapshot.TargetCount = Rounded(tower.ReadPropertyValue(EUnitProperty::TargetNumToAttack));
}

void GameplayTooltipService::AddNextShot(GameplayTooltipSnapshot& snapshot, TowerBase& tower) const {
    BulletRuntimeSpawnCapture shot;
    BulletRuntimeSpawnCaptureBuilder::Ask(tower, shot);
    // The effects of the hit are told before any rule, because a blast may repeat what is in the
    // snapshot by then.
    session_.services.ProjectileStatuses()->Tell(snapshot, shot.HitEffectSpecs.Specs());
    // A blast that is built like a shot repeats what the hit itself has brought.
    const auto orderOf = [](const HitRule& rule) {
        // Group 2 holds rules from the first-hit stage on, even those marked as another shot;
        // group 1 holds the earlier ones so marked, and group 0 the rest.
        return rule.when >= ProjectileHitRuleStage::FirstHit ? 2 : rule.isAnotherShot ? 1 : 0;
    };
    // Three passes sort the rules without moving them and keep their order within a group. Rules
    // of groups 0, 2 and 1 are told as first, third, second. Each falls into exactly one group, so
    // none is told twice.
    for (const int order : {0, 1, 2})
        for (const ProjectileHitRuleSpec& spec : shot.HitRules)
            if (const HitRule& rule = HitRule::Of(spec.Type); rule.tell && orderOf(rule) == order)
                rule.tell(snapshot, spec);
    // Impulse and damage are assigned after the rules have spoken, so the shot's own values
    // replace anything a rule wrote there.
    snapshot.Impulse = std::max(0.f, shot.Info->strenth);
    snapshot.Damage = shot.Info->damage;
    // Effects without a bounce budget are skipped by the cast. Asking for the largest integer
    // keeps the request from limiting the answer.
    for (const BulletEffectPtr& effect : shot.RuntimeEffects)
        if (auto* bounces = dynamic_cast<IBulletBounceBudget*>(effect.get()))
            Add(snapshot.Bounce, bounces->ConsumeBounceBudget(std::numeric_limits<std::int32_t>::max()));
    AddOwnWayOfShooting(snapshot, tower);
}

// Lasers bounce in their own way, and have their poison from the moment at which they leave.
void GameplayTooltipService::AddOwnWayOfShooting(GameplayTooltipSnapshot& snapshot, TowerBase& tower) const {
    const CombatHostServices& services = session_.services;
    TowerMechanicRuntimeService& mechanics = *services.TowerMechanics();
    const LaserTowerRuntimeService& lasers = *mechanics.LaserTowers();
    // This poison and the rage bounces below are added for any tower, before the check for an
    // active laser binding.
    Add(snapshot.Poison, lasers.GetPoisonStack(&tower.Object()));
    Add(snapshot.Bounce, mechanics.GetBloodLaserRageBounceBonus(&tower));
    // Without a binding the remaining sources are left out; such a tower keeps the bounces that
    // AddNextShot has read from its effects.
    if (!lasers.HasActiveBinding(&tower.Object())) return;
    for (const std::int32_t bounces : {lasers.GetBounceCount(&tower.Object()),
                                       services.ProjectileRuntime()->GetGeneProjectileBounceCount(&tower),
                                       services.CampFood()->GetBounceCount(&tower)})
        Add(snapshot.Bounce, bounces);
}

void GameplayTooltipService::AddGeneNumbers(GameplayTooltipSnapshot& snapshot, SceneObject& gene) const {
    const auto& providers = session_.services.AttributeRuntime()->AttributeProviders();
    // Looked up once for all passes of the loop; a gene without a provider still has its rules
    // counted.
    const auto provider = providers.find(gene.InstanceId());
    const LinkedProjectileRuleSet* rules = session_.services.LinkedProjectiles()->SourceRulesOf(&gene);
    // On a frost rune it gives nearly everything twice.
    for (std::int32_t time = 0; time < SnowAmplifierTiles::GetMultiplier(&gene); ++time) {
        // With a multiplier of 2, a bonus of 1 target adds 2 and a rule with 3 poison adds 6,
        // while a rule marked applyOncePerSource adds its 3 in the first pass alone. No tower is
        // passed on, so rules that depend on one add nothing.
        if (provider != providers.end()) AddBonusNumbers(snapshot, provider->second.Provider);
        for (std::int32_t i = 0; rules && i < rules->count; ++i)
            if (const LinkedProjectileRule& rule = rules->Get(i); time == 0 || !rule.applyOncePerSource)
                AddTooltipProvider(snapshot, ContributionOf(rule), &gene, nullptr, 0);
    }
}

// Needs no session and no source object, so it covers just those kinds whose number can be read
// from the contribution itself.
void GameplayTooltipService::AddTooltipProviderPreview(GameplayTooltipSnapshot& snapshot,
                                                       const LinkedProjectileContribution& contribution,
                                                       float tagMagnitude) {
    const std::int32_t value = std::max(0, contribution.Value);
    // The tag bonus is rounded before it is added: a value of 2 with a tag of 1.5 gives 4.
    // Lifesteal below leaves the tag out.
    const std::int32_t withTag = DamageIntMath::Add(value, Rounded(tagMagnitude));
    if (contribution.Kind == RuleKind::Poison) Add(snapshot.Poison, withTag);
    if (contribution.Kind == RuleKind::LifeSteal) Add(snapshot.Lifesteal, value);
    if (contribution.Kind == RuleKind::WoundWithTagBonus ||
        contribution.Kind == RuleKind::BurstRedArrowExplosionOnHit)
        Add(snapshot.Wound, withTag);
}

void GameplayTooltipService::AddTooltipProvider(GameplayTooltipSnapshot& snapshot,
                                                const LinkedProjectileContribution& contribution,
                                                SceneObject* source, TowerBase* tower,
                                                float tagMagnitude) const {
    const CombatHostServices& services = session_.services;
    const std::int32_t value = std::max(0, contribution.Value);
    // Stacks are resolved for a pair of gene and tower, so the card of a gene by itself shows 0
    // here.
    const auto dynamicStacks = [&] {
        return tower ? services.DynamicGenes()->ResolveDynamicGeneProjectileStacks(source, tower) : 0;
    };
    switch (contribution.Kind) {
        case RuleKind::Wound:
        case RuleKind::ExplosionAndWound:
        case RuleKind::BloodIcePillar: return Add(snapshot.Wound, value);
        case RuleKind::ConditionalPoisonAfterWound:
            Add(snapshot.Poison, value);
            return Add(snapshot.Wound, std::max(0, contribution.AuxiliaryValue));
        case RuleKind::ImpulseStrength:
        case RuleKind::ExplosionKnockbackOnFirstHit:
            snapshot.Impulse += std::max(0.f, contribution.Magnitude);
            return;
        // Magnitude is the weight step and AuxiliaryMagnitude the gain for each step. A source of
        // weight 25 with a step of 10 and a gain of 3 adds 6.
        case RuleKind::ImpulseByProviderWeight:
            snapshot.Impulse += contribution.AuxiliaryMagnitude * WeightSteps(source, contribution.Magnitude);
            return;
        case RuleKind::PoisonBySourceArmor:
            // The requirement is a divisor, so values below 1 must leave here. Armor counts in
            // full steps: 25 armor at a requirement of 10 makes 2, and a value of 2 with a tag of
            // 1 then gives 6 poison. The product is formed in 64 bits and clamped afterwards.
            if (!tower || contribution.Requirement < 1) return;
            return Add(snapshot.Poison, DamageIntMath::ClampToDamageInt(
                                            (std::int64_t{value} + Rounded(tagMagnitude)) *
                                            (std::max(0, tower->Armor()) / contribution.Requirement)));
        // The weight is that of the tower, not of the gene, and Duration serves as the step. A
        // tower of weight 9 with a step of 4 and a value of 3 adds 6.
        case RuleKind::PoisonStacksByWeight:
            if (!tower) return;
            return Add(snapshot.Poison,
                       DamageIntMath::Multiply(value, WeightSteps(&tower->Object(), contribution.Duration)));
        case RuleKind::ManablightPoison:
            return Add(
                snapshot.Poison,
                services.ManaRuntime()->ManaGenes()->ResolveManablightProjectilePoisonStack(source, value));
        case RuleKind::BoundaryBounce: return Add(snapshot.Bounce, value);
        case RuleKind::ManaGeneLifeSteal: return Add(snapshot.Lifesteal, dynamicStacks());
        case RuleKind::ManaGeneBounce: return Add(snapshot.Bounce, dynamicStacks());
        // A kind known neither here nor in the preview adds nothing, so a new kind stays off the
        // card until one of them handles it.
        default: return AddTooltipProviderPreview(snapshot, contribution, tagMagnitude);
    }
}

float GameplayTooltipService::ReadGeneSpecialTooltip(GeneBase* gene, std::string_view kind) const {
    if (!session_.isActive() || !gene) return 0;
    const CombatHostServices& services = session_.services;
    const SceneObject& object = gene->Object();
    if (const auto charge = services.EconomyCharge()->TryGetSnapshot(gene); charge && kind == "MoneyTree")
        return charge->attackPercent;
    // The count takes no gene, so every gene asked for this kind shows the same number.
    if (kind == "GildedShadow") return static_cast<float>(services.GuardCombat()->CountActivePhantoms());
    if (kind == "SagePaddle" || kind == "BloodWhip")
        return static_cast<float>(services.DynamicGenes()->GetLargestRuntimeStacks(object.InstanceId()));
    // Finding a definition ends the search, even if the kind is unknown to it and gives 0; the
    // linked rules below are for genes without one.
    if (const GeneDefinition* definition =
            services.DynamicGenes()->TryGetSourceDefinition(object.InstanceId()))
        return ReadDynamicGeneNumber(*definition, object, kind);
    const LinkedProjectileRuleSet* rules = services.LinkedProjectiles()->SourceRulesOf(&object);
    // Reads the first rule without looking at its kind, so for this gene the weight rule has to
    // come first in the set.
    if (kind != "HeavyKettlebell" || !rules || rules->count < 1) return 0;
    return WeightSteps(&object, rules->first.magnitude) * rules->first.auxiliaryMagnitude;
}

float GameplayTooltipService::ReadTowerSpecialTooltip(TowerBase* tower, std::string_view kind) const {
    if (!session_.isActive() || !tower || !tower->UnitState()) return 0;
    TowerMechanicRuntimeService& mechanics = *session_.services.TowerMechanics();
    if (kind == "TemporaryWeight")
        return mechanics.Modifiers()->GetTemporaryWeightContribution(tower) +
               mechanics.GetTowerTemporaryCombatWeight(tower);

    const LinkedProjectileRuleSet* rules =
        session_.services.LinkedProjectiles()->DirectProvidersOf(&tower->Object());
    // The stored sum is a fraction and the card wants percent: 0.25 becomes 25. The rule must be
    // among the tower's direct providers, otherwise the search goes on and ends at 0.
    if (kind == "FateJudger" && FindRule(rules, RuleKind::PersistentCriticalDamageGrowth))
        return 100 * tower->UnitState()->SumPersistentAttributeSources("Growth.CriticalDamage", std::nullopt,
                                                                       EUnitProperty::CriHitDamage,
                                                                       EPropertyBonusType::BaseValue);
    // Started steps count in full here: 21 armor at a requirement of 10 makes 3, and an auxiliary
    // value of 4 gives 12. Both sides are cast to float first, since an integer division would
    // drop the remainder before the ceiling could see it.
    const LinkedProjectileRule* lava = FindRule(rules, RuleKind::LavaPoolBySourceArmor);
    if (kind == "ImmortalFurnace" && lava && lava->requirement > 0)
        return std::ceil(static_cast<float>(std::max(0, tower->Armor())) /
                         static_cast<float>(lava->requirement)) *
               static_cast<float>(lava->auxiliaryValue);

    const TowerMechanicConfiguration* mechanism = mechanics.TryGetConfiguration(tower);
    if (!mechanism) return 0;
    // Unlike the lava pool above, this rounds down: 21 armor with a step of 10 counts as 2. A step
    // of zero or less means no bonus and also keeps the division valid.
    const auto byArmor = [&](std::int32_t step, std::int32_t perStep) {
        return step > 0 ? static_cast<float>(tower->Armor() / step) * static_cast<float>(perStep) : 0;
    };
    const WallMechanicConfiguration& wall = mechanism->wallMechanic;
    if (kind == "PoisonWall") return byArmor(wall.armorPerExtraStack, wall.extraStackPerArmor);
    return kind == "LavaFalls" ? byArmor(wall.armorUnitForDamage, wall.damagePerArmorUnit) : 0;
}

}  // namespace game
