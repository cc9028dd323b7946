#include "mechanics/links/linked_projectile_expansion_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/content/rules/sheep_projectile_rules.h"
#include "combat/session/combat_host_services.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/bullets/projectile_rule_math.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "mechanics/genes/directional_gene_service.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/links/linked_projectile_runtime_state.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "seeds/seed_manager.h"

namespace game {

namespace {

using Contribution = LinkedProjectileContribution;
using Hit = ProjectileHitRuleType;
using Kind = LinkedProjectileRuleKind;
using Math = ProjectileRuleMath;

constexpr float kSmallestStep = 0.0001f;
constexpr float kGlacialFreezeSeconds = 0.75f;
constexpr float kManaGeneLifeStealChance = 15;
constexpr float kLargestBlastCrystalRadius = 10;

// The numbers of a hit rule.
struct Numbers {
    float magnitude = 0;
    std::int32_t value = 0, requirement = 0, count = 0;
    float duration = 0, tickInterval = 0, secondary = 0;
};

ProjectileHitRuleSpec MakeRule(Hit type, const Numbers& numbers, TowerBase* tower = nullptr,
                               const GameplaySource& source = {}) {
    ProjectileHitRuleSpec rule;
    rule.Type = type;
    rule.Magnitude = numbers.magnitude;
    rule.Value = numbers.value;
    rule.Requirement = numbers.requirement;
    rule.Count = numbers.count;
    rule.Duration = numbers.duration;
    rule.TickInterval = numbers.tickInterval;
    rule.SecondaryMagnitude = numbers.secondary;
    rule.SourceTower = tower;
    rule.Source = source;
    rule.ProjectileStatuses = tower ? tower->ProjectileStatuses() : nullptr;
    return rule;
}

std::int32_t Saturated(std::int64_t value) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

float Positive(float value) {
    return std::max(0.0f, value);
}

float StepsOf(float amount, float step) {
    return std::floor(amount / std::max(step, kSmallestStep));
}

float RollPercent() {
    return Random::Shared().Unit() * 100;
}

// A tower's tag effect may come from its tags or from its mechanic; the stronger counts.
float ResolveDirectTagMagnitude(float ofTags, float ofMechanic) {
    return std::max({0.0f, ofTags, ofMechanic});
}

std::int32_t ResolveDirectPoisonStackRate(std::int32_t baseStacks, float tag) {
    return std::max(0, Saturated(std::int64_t{baseStacks} + RoundToInt(tag)));
}

float ResolveDirectLifeStealChance(float baseChancePercent, float tag) {
    return tag > 0 ? 100 : Positive(baseChancePercent);
}

struct Preload {
    Kind kind;
    std::string_view path;
};

constexpr Preload kPreloads[] = {
    {Kind::PoisonFogOnFirstHit, LinkedTemplates::LinkedPoisonFogPrefab},
    {Kind::ExplosiveGunpowderExplosion, LinkedTemplates::LinkedExplosionPrefab},
    {Kind::PyroExplosionOnFirstHit, LinkedTemplates::LinkedExplosionPrefab},
    {Kind::ManafireExplosion, LinkedTemplates::LinkedExplosionPrefab},
    {Kind::BlastPiercerExplosionOnHit, LinkedTemplates::LinkedExplosionPrefab},
    {Kind::BurstfrostExplosion, LinkedTemplates::LinkedInvisibleExplosionPrefab},
    {Kind::SlowDownFog, LinkedTemplates::LinkedSlowDownFogPrefab},
    {Kind::ExplosionAndWound, LinkedTemplates::LinkedWoundExplosionPrefab},
    {Kind::BurstRedArrowExplosionOnHit, LinkedTemplates::LinkedWoundExplosionPrefab},
    {Kind::AttractImpulseOnFirstHit, LinkedTemplates::LinkedBlackholePrefab},
    {Kind::VoidMatterExplosionOnFirstHit, LinkedTemplates::LinkedVoidMatterExplosionPrefab},
    {Kind::FissionSplitOnFirstHit, LinkedTemplates::LinkedFissionBulletTemplate},
    {Kind::ContagionOnFirstHit, LinkedTemplates::LinkedPoisonFogPrefab},
    {Kind::ContagionOnFirstHit, LinkedTemplates::LinkedContagionLightningPrefab},
    {Kind::ExplosiveRocketSplitOnFirstHit, LinkedTemplates::ExplosiveRocketSmallBulletTemplate},
    {Kind::ActivateSeedsOnFirstHit, LinkedTemplates::DirectSeedActivationLightningPrefab},
    {Kind::BlastCrystalExplosionOnFirstHit, LinkedTemplates::BlastCrystalExplosionPrefab},
    {Kind::ObliteratorBlackHoleOnFirstHit, LinkedTemplates::LinkedVoidMatterExplosionPrefab},
    {Kind::ObliteratorBlackHoleOnFirstHit, LinkedTemplates::LinkedBlackholePrefab},
    {Kind::ObliteratorBlackHoleOnFirstHit, LinkedTemplates::DirectObliteratorBlackHoleCorePrefab},
    {Kind::BlackHoleMakerOnFinalHit, LinkedTemplates::LinkedBlackholePrefab},
    {Kind::BlackHoleMakerOnFinalHit, LinkedTemplates::DirectBlackHoleMakerCorePrefab},
};

}  // namespace

// One shot while it is being built.
class LinkedProjectileExpansionService::Shot {
public:
    Shot(LinkedProjectileExpansionService& owner, TowerBase& tower, ProjectileEffectSpecWriter*& effects,
         ProjectileHitRuleWriter& rules, ProjectileSpawnModifierWriter& modifiers)
        : owner_(owner),
          services_(owner.services_),
          statuses_(*services_.ProjectileStatuses()),
          tower_(&tower),
          effects_(effects),
          rules_(rules),
          modifiers_(modifiers) {}

    // A rule of the tower itself. Its tag effect strengthens it by `tag`, which is never negative.
    void AppendDirectTowerProjectileProvider(const Contribution& c, float tag);
    void AppendLinkedProvider(const Contribution& c);

private:
    // Rules that need no tower carry none.
    void AddPlain(Hit type, const Numbers& numbers) { rules_.Add(MakeRule(type, numbers)); }
    void Add(Hit type, const Numbers& numbers, const GameplaySource& source = {}) {
        rules_.Add(MakeRule(type, numbers, tower_, source));
    }
    GameplaySource TowerSource() const {
        return services_.StatusRuntime()->Session().SourceOf(tower_->CombatEntity());
    }
    GameplaySource StatusSource(SceneObject* provider) const {
        return services_.StatusRuntime()->ResolveStatusSource(tower_, provider);
    }
    std::int32_t PercentOfDamage(float percent) const {
        return Math::TruncatePositivePercent(modifiers_.Damage(), percent);
    }
    LinkedProjectileRuntimeState& State() const { return *services_.LinkedProjectileState(); }
    std::optional<std::int32_t> FindRule(Hit type) const;

    void Offer(const BulletEffectPtr& effect);
    bool MayBounce() const;
    void AddBounces(float damageBonusPercent, std::int32_t count);
    void AddExplosion(const Contribution& c) {
        owner_.AppendLinkedExplosionRule(rules_, tower_, modifiers_.Damage(), c);
    }
    void AddLavaPool(const Contribution& c, SceneObject* provider, std::int32_t damage, float seconds);
    void AddTravelSeeds(const Contribution& c, float tag);
    void AppendLinkedPoisonFogRule(float radius, std::int32_t stacks);
    void AppendLinkedSlowDownFogRule(const Contribution& c);
    void AppendLinkedToxicAcidPoolRule(const Contribution& c);
    void AppendManafireExplosionRule(const Contribution& c);
    void AppendIcePiercerDamageRule(const Contribution& c);

    LinkedProjectileExpansionService& owner_;
    const CombatHostServices& services_;
    ProjectileStatusService& statuses_;
    TowerBase* tower_;
    ProjectileEffectSpecWriter*& effects_;
    ProjectileHitRuleWriter& rules_;
    ProjectileSpawnModifierWriter& modifiers_;
};

using Expansion = LinkedProjectileExpansionService;

// ---- what linked genes add

void Expansion::Shot::AppendLinkedProvider(const Contribution& c) {
    SceneObject* gene = c.SourceObject.Get();
    const float magnitude = c.Magnitude, auxiliary = c.AuxiliaryMagnitude;
    const Numbers byWeight{.magnitude = magnitude,
                           .value = c.Value,
                           .requirement = c.Requirement,
                           .duration = c.Duration,
                           .secondary = auxiliary};
    switch (c.Kind) {
        case Kind::Poison:
            statuses_.TryAppendProjectilePoison(effects_, tower_, gene, c.Value, c.Duration);
            return;
        case Kind::SlowDown:
            statuses_.TryAppendProjectileSlowDown(effects_, tower_, gene, c.Value, c.Duration);
            return;
        case Kind::Wound: statuses_.TryAppendProjectileWound(effects_, tower_, gene, c.Value); return;
        case Kind::ColdVenom: statuses_.TryAppendProjectileColdVenom(effects_, tower_, gene, false); return;
        case Kind::FrozenByProjectileChance:
            if (magnitude > static_cast<float>(Random::Shared().Below(100)))
                statuses_.TryAppendProjectileFrozen(effects_, tower_, gene, c.Duration);
            return;
        case Kind::FrozenOnSlowDown:
            statuses_.TryAppendProjectileFrozenOnSlowDown(effects_, tower_, gene, magnitude, c.Duration);
            return;
        case Kind::FrozenOnCritical:
            statuses_.TryAppendProjectileFrozenOnCriticalHit(effects_, tower_, gene, magnitude, c.Duration);
            return;
        case Kind::ConditionalPoisonAfterWound:
            statuses_.TryAppendProjectilePoisonAfterWound(effects_, tower_, gene, c.Value, c.AuxiliaryValue,
                                                          c.Requirement, static_cast<float>(c.Count));
            return;
        case Kind::ManablightPoison: {
            const std::int32_t stacks =
                services_.ManaRuntime()->ManaGenes()->ResolveManablightProjectilePoisonStack(gene, c.Value);
            statuses_.TryAppendProjectilePoison(effects_, tower_, gene,
                                                Saturated(std::int64_t{stacks} * std::max(1, c.Count)));
            return;
        }
        case Kind::BloodIcePillar:
            statuses_.TryAppendProjectileWound(effects_, tower_, gene, c.Value);
            if (RollPercent() < magnitude)
                statuses_.TryAppendProjectileFrozen(effects_, tower_, gene, c.Duration);
            return AddPlain(Hit::FrozenWoundPercentBonus, {.magnitude = auxiliary});

        case Kind::PercentDamageOnPoison:
            return AddPlain(Hit::PercentDamageOnPoison,
                            {.magnitude = magnitude, .requirement = c.Requirement});
        case Kind::PercentDamageOnFrozen:
            return AddPlain(Hit::PercentDamageOnFrozen, {.magnitude = magnitude});
        case Kind::CriticalOnFrozen: return AddPlain(Hit::CriticalOnFrozen, {});
        case Kind::ArmorSourceOnCritical:
            return Add(Hit::ArmorSourceOnCritical, {.magnitude = magnitude, .value = c.Value});
        case Kind::HealSourceOnCritical: return Add(Hit::HealSourceOnCritical, {.value = c.Value});
        case Kind::RoundCriticalDamageGrowth:
            return Add(Hit::RoundCriticalDamageGrowth, {.magnitude = magnitude}, TowerSource());
        case Kind::LifeSteal:
            return Add(Hit::LifeSteal, {.magnitude = magnitude,
                                        .value = c.Value,
                                        .requirement = c.Requirement,
                                        .secondary = auxiliary});
        case Kind::ManaGeneLifeSteal:
            if (const std::int32_t stacks =
                    services_.DynamicGenes()->ResolveDynamicGeneProjectileStacks(gene, tower_);
                stacks >= 1)
                Add(Hit::LifeSteal, {.magnitude = kManaGeneLifeStealChance, .value = stacks});
            return;
        case Kind::PlaceSeedOnFirstHit: return Add(Hit::PlaceSeedOnFirstHit, {.magnitude = magnitude});
        case Kind::PoisonBySourceArmor:
            return Add(Hit::PoisonBySourceArmor, {.value = c.Value, .requirement = c.Requirement});
        case Kind::FrozenBySourceArmor:
            if (const float chance =
                    Math::ResolveArmorScaledChance(tower_->Armor(), c.Requirement, magnitude);
                chance > 0)
                Add(Hit::FrozenBySourceArmor, {.magnitude = chance, .duration = c.Duration});
            return;
        case Kind::GlacialStationaryFreeze:
            return Add(Hit::FrozenByHitChance,
                       {.magnitude = services_.DynamicGenes()->ResolveGlacialCupFreezeChance(tower_),
                        .duration = kGlacialFreezeSeconds});
        case Kind::FissionSplitOnFirstHit:
            return Add(Hit::FissionSplitOnFirstHit, {.magnitude = magnitude, .count = c.Count});
        case Kind::SheepTransform:
        case Kind::DamageOnSheep:
            return SheepProjectileRules::AppendOrMergeInto(
                rules_, MakeRule(c.Kind == Kind::DamageOnSheep ? Hit::DamageOnSheep : Hit::SheepTransform,
                                 {.magnitude = magnitude}, tower_));
        case Kind::FrozenDamageByWeight: return Add(Hit::FrozenDamageByWeight, byWeight);
        case Kind::PoisonDamageByWeight: return Add(Hit::PoisonDamageByWeight, byWeight);
        case Kind::PoisonStacksByWeight: return Add(Hit::PoisonStacksByWeight, byWeight);
        case Kind::IcePiercerGrowth: return AppendIcePiercerDamageRule(c);

        case Kind::ExplosiveGunpowderExplosion:
        case Kind::BurstfrostExplosion:
        case Kind::VoidMatterExplosionOnFirstHit:
        case Kind::PyroExplosionOnFirstHit: return AddExplosion(c);
        case Kind::ManafireExplosion: return AppendManafireExplosionRule(c);
        case Kind::ExplosionAndWound:
            return Add(Hit::ExplosionAndWoundOnFirstHit,
                       {.magnitude = magnitude, .value = c.Value, .secondary = auxiliary},
                       StatusSource(gene));
        case Kind::SanguineMistExplosion:
            return Add(Hit::SanguineMistExplosionOnFirstHit,
                       {.magnitude = magnitude,
                        .value = DamageIntMath::RoundToDamageInt(static_cast<double>(modifiers_.Damage()) *
                                                                 auxiliary / 100),
                        .requirement = c.Requirement,
                        .count = 1,
                        .secondary = static_cast<float>(c.Value)});
        case Kind::PoisonFogOnFirstHit: return AppendLinkedPoisonFogRule(magnitude, c.Value);
        case Kind::SlowDownFog: return AppendLinkedSlowDownFogRule(c);
        case Kind::ToxicAcidPool: return AppendLinkedToxicAcidPoolRule(c);
        case Kind::LavaPool:
            if (RollPercent() <= magnitude) AddLavaPool(c, gene, c.Value, c.Duration);
            return;
        case Kind::AttractImpulseOnFirstHit:
            return Add(Hit::AttractImpulseOnFirstHit, {.magnitude = magnitude, .secondary = auxiliary});
        case Kind::AttractRadiusByWeight: {
            const float steps = StepsOf(WeightManager::GetWeight(&tower_->Object()), c.Duration);
            return Add(Hit::AttractImpulseOnFirstHit,
                       {.magnitude = magnitude * (1 + std::min(auxiliary * steps, c.TertiaryMagnitude) / 100),
                        .secondary = static_cast<float>(c.Value)});
        }

        case Kind::UniformScalePercent: return modifiers_.AddUniformScalePercent(magnitude);
        case Kind::ImpulseStrength: return modifiers_.AddImpulseStrength(magnitude);
        case Kind::ImpulseByProviderWeight:
            return modifiers_.AddImpulseStrength(auxiliary *
                                                 StepsOf(WeightManager::GetWeight(gene), magnitude));
        case Kind::TargetChasing: return modifiers_.EnableTargetChasing();

        case Kind::PlaceSeedsByTravelDistance: return AddTravelSeeds(c, 0);
        case Kind::BoundaryBounce:
            if (MayBounce()) AddBounces(-magnitude, c.Value);
            return;
        case Kind::ManaGeneBounce:
            if (MayBounce())
                AddBounces(0, services_.DynamicGenes()->ResolveDynamicGeneProjectileStacks(gene, tower_));
            return;
        case Kind::BounceDamage:
        case Kind::BounceDamageByWeight:
        case Kind::BouncePoison:
        case Kind::BounceOnFrozenHit:
            if (!TowerSpecialRuleUtility::IsForceWaveSeriesTower(tower_))
                Offer(State().RentGeneBounceModifierEffect(c, tower_));
            return;
        case Kind::GildedEmber:
        case Kind::AuricToxicFluid:
            return Offer(State().RentCoinGroundPoolEffect(
                c, tower_, [runtime = services_.ProjectileRuntime()](auto&&... hit) {
                    runtime->SpawnCoinGroundPools(hit...);
                }));
        // The others are read when an explosion resolves, or only as a tower's own.
        default: return;
    }
}

// ---- what a tower's own rules add

void Expansion::Shot::AppendDirectTowerProjectileProvider(const Contribution& c, float tag) {
    SceneObject* self = &tower_->Object();
    const float magnitude = c.Magnitude, auxiliary = c.AuxiliaryMagnitude;
    const std::int32_t valueWithTag = Math::SaturatingAddPositive(c.Value, RoundToInt(tag));
    const std::int32_t stacksWithTag = ResolveDirectPoisonStackRate(c.Value, tag);
    const std::int32_t armor = std::max(0, tower_->Armor()), perStep = std::max(1, c.Requirement);
    switch (c.Kind) {
        case Kind::Poison: statuses_.TryAppendProjectilePoison(effects_, tower_, self, stacksWithTag); return;
        case Kind::SlowDown:
            statuses_.TryAppendProjectileSlowDown(effects_, tower_, self, c.Value, c.Duration);
            return;
        case Kind::Wound: statuses_.TryAppendProjectileWound(effects_, tower_, self, c.Value); return;
        case Kind::WoundWithTagBonus:
            statuses_.TryAppendProjectileWound(effects_, tower_, self, valueWithTag);
            return;
        case Kind::Frozen: statuses_.TryAppendProjectileFrozen(effects_, tower_, self, c.Duration); return;

        case Kind::PercentDamageOnFrozen:
            return AddPlain(Hit::PercentDamageOnFrozen, {.magnitude = magnitude + tag});
        case Kind::ExecuteOnCriticalByChance:
            return AddPlain(Hit::ExecuteOnCriticalByChance, {.magnitude = magnitude + tag});
        case Kind::FrozenWoundBonusDamage:
            return AddPlain(Hit::FrozenWoundBonusDamage, {.magnitude = magnitude + tag});
        case Kind::PercentDamageOnFrozenByPenetration:
            return AddPlain(Hit::PercentDamageOnFrozenByPenetration,
                            {.magnitude = magnitude, .requirement = c.Requirement});
        case Kind::PercentDamageOnFrozenBySourceArmor:
            return Add(Hit::PercentDamageOnFrozenBySourceArmor,
                       {.magnitude = magnitude, .requirement = c.Requirement});
        case Kind::PersistentCriticalDamageGrowth:
            return Add(Hit::PersistentCriticalDamageGrowth, {.magnitude = magnitude}, TowerSource());
        case Kind::ArmorSourceOnCritical:
        case Kind::AttractImpulseOnFirstHit: return AppendLinkedProvider(c);
        case Kind::LifeSteal:
            return Add(Hit::LifeSteal, {.magnitude = ResolveDirectLifeStealChance(magnitude, tag),
                                        .value = c.Value,
                                        .requirement = c.Requirement,
                                        .secondary = auxiliary});
        case Kind::PoisonBySourceArmor:
            return Add(Hit::PoisonBySourceArmor, {.value = stacksWithTag, .requirement = c.Requirement});
        case Kind::PoisonRemainingDamageOnHit:
            return Add(Hit::PoisonRemainingDamageOnHit, {.requirement = perStep});
        case Kind::ContagionOnFirstHit:
            return Add(Hit::ContagionOnFirstHit, {.magnitude = magnitude + tag,
                                                  .value = c.Value,
                                                  .requirement = c.Requirement,
                                                  .count = c.Count});
        case Kind::WeightBonusDamage: return Add(Hit::WeightBonusDamage, {.magnitude = magnitude});
        case Kind::SpikeSnapshotDamage:
            if (std::int32_t stacks = 0, damage = 0;
                SpikeHostQuery::TryGetState(self, stacks, damage) && damage > 0)
                Add(Hit::SpikeSnapshotDamage, {.value = damage});
            return;

        case Kind::BalloonSizeExplosion:
            modifiers_.AddUniformScalePercent(tag);
            return Offer(State().RentBalloonSizeEffect(c));
        case Kind::ExplosiveGunpowderExplosion: return AddExplosion(c);
        case Kind::ExplosionWithTagDamageBonus: {
            Contribution stronger = c;
            stronger.AuxiliaryMagnitude += tag;
            return AddExplosion(stronger);
        }
        // With its tag effect, the frost bomb leaves one freezing fog in place of its burst and its slowing
        // fog.
        case Kind::BurstfrostExplosion:
            if (tag <= 0) return AddExplosion(c);
            return Add(Hit::FrozenFogOnFirstHit,
                       {.magnitude = magnitude, .value = PercentOfDamage(auxiliary), .duration = tag});
        case Kind::SlowDownFog:
            if (tag <= 0) AppendLinkedSlowDownFogRule(c);
            return;
        case Kind::FrozenFogOnFirstHit:
            return Add(
                Hit::FrozenFogOnFirstHit,
                {.magnitude = magnitude + tag, .value = PercentOfDamage(auxiliary), .duration = c.Duration});
        case Kind::FrozenFogOnFinalHit:
            return Add(
                Hit::FrozenFogOnEnd,
                {.magnitude = magnitude, .value = PercentOfDamage(auxiliary), .duration = c.Duration + tag});
        case Kind::LavaPoolBySourceArmor: {
            const std::int64_t steps = (std::int64_t{armor} + perStep - 1) / perStep;
            return AddLavaPool(c, self, Saturated(c.Value + c.AuxiliaryValue * steps), c.Duration + tag);
        }
        case Kind::ExplosionKnockbackOnFirstHit:
            return Add(Hit::ExplosionKnockbackOnFirstHit,
                       {.magnitude = magnitude, .secondary = auxiliary + tag});
        case Kind::ExplosiveRocketSplitOnFirstHit:
            return Add(Hit::ExplosiveRocketSplitOnFirstHit,
                       {.magnitude = magnitude, .count = std::max(0, c.Count)});
        case Kind::BurstRedArrowExplosionOnHit:
            return Add(Hit::BurstRedArrowExplosionOnHit,
                       {.magnitude = magnitude, .value = valueWithTag, .secondary = auxiliary});
        case Kind::CoinExplosionOnFirstHit:
            return Add(
                Hit::CoinExplosionOnFirstHit,
                {.magnitude = magnitude, .duration = Positive(c.Duration + tag), .secondary = auxiliary});
        case Kind::BlastCrystalExplosionOnFirstHit: {
            const std::int32_t steps = armor / perStep, damage = PercentOfDamage(auxiliary);
            const float radius =
                std::min(kLargestBlastCrystalRadius,
                         Positive(magnitude) + Positive(c.Duration) * static_cast<float>(steps));
            if (radius > 0 && damage >= 1)
                Add(Hit::BlastCrystalExplosionOnFirstHit, {.magnitude = radius, .value = damage});
            return;
        }
        case Kind::BlastPiercerExplosionOnHit:
            return Add(Hit::BlastPiercerExplosionOnHit, {.magnitude = Positive(magnitude),
                                                         .duration = Positive(c.Duration),
                                                         .secondary = Positive(auxiliary)});
        case Kind::CrimsonDetonatorExplosionOnFirstHit: {
            const float bonus =
                services_.TowerMechanics()->GetCrimsonDetonatorExplosionRadiusBonusPct(tower_);
            return Add(
                Hit::CrimsonDetonatorExplosionOnFirstHit,
                {.magnitude = (1 + bonus / 100) * Positive(magnitude), .secondary = Positive(auxiliary)});
        }
        case Kind::ObliteratorBlackHoleOnFirstHit:
            return Add(Hit::ObliteratorBlackHoleOnFirstHit, {.magnitude = Positive(magnitude),
                                                             .value = PercentOfDamage(c.TertiaryMagnitude),
                                                             .requirement = PercentOfDamage(tag),
                                                             .duration = Positive(c.Duration),
                                                             .tickInterval = Positive(c.TickInterval),
                                                             .secondary = Positive(auxiliary)});
        case Kind::BlackHoleMakerOnFinalHit:
            return Add(Hit::BlackHoleMakerOnFinalHit, {.magnitude = Positive(magnitude + tag),
                                                       .duration = Positive(c.Duration),
                                                       .secondary = Positive(auxiliary)});

        case Kind::PlaceSeedOnFirstHit:
            return Add(Hit::PlaceSeedOnFirstHit, {.magnitude = magnitude, .count = c.Count});
        case Kind::PlaceSeedOnFinalHit:
            return Add(Hit::PlaceSeedOnFinalHit, {.magnitude = 100, .count = std::max(0, c.Count)});
        case Kind::ActivateSeedsOnFirstHit:
            return Add(Hit::ActivateSeedsOnFirstHit, {.magnitude = magnitude + tag, .value = c.Value});
        case Kind::FieldSeedFruitDamageOnHit:
            return Add(Hit::FieldSeedFruitDamageOnHit, {.magnitude = magnitude, .secondary = tag});
        case Kind::PlaceSeedsByTravelDistance: return AddTravelSeeds(c, tag);
        case Kind::CoinRicochetBounce:
            return AddBounces(
                magnitude + tag,
                Saturated(std::int64_t{std::max(0, VirtualCoinManager::EffectiveCoin()) / perStep} *
                          std::max(0, c.Value)));
        default: return;
    }
}

// ---- the longer ones

std::optional<std::int32_t> Expansion::Shot::FindRule(Hit type) const {
    for (std::int32_t i = 0; i < rules_.Count(); ++i)
        if (rules_.GetRule(i).Type == type) return i;
    return std::nullopt;
}

// An effect that the shot refuses goes back to its pool at once.
void Expansion::Shot::Offer(const BulletEffectPtr& effect) {
    if (modifiers_.AddRuntimeEffect(effect)) return;
    if (auto* pooled = dynamic_cast<PooledBulletEffect*>(effect.get())) pooled->Recycle();
}

// Waves don't bounce, and lasers do it in their own way.
bool Expansion::Shot::MayBounce() const {
    return !TowerSpecialRuleUtility::IsForceWaveSeriesTower(tower_) &&
           !services_.TowerMechanics()->LaserTowers()->HasActiveBinding(&tower_->Object());
}

void Expansion::Shot::AddBounces(float damageBonusPercent, std::int32_t count) {
    if (count >= 1) Offer(State().RentBoundaryBounceEffect(damageBonusPercent, count));
}

void Expansion::Shot::AddLavaPool(const Contribution& c, SceneObject* provider, std::int32_t damage,
                                  float seconds) {
    statuses_.AppendProjectileLavaPoolWeaponRule(rules_, StatusSource(provider), tower_,
                                                 {.scale = c.AuxiliaryMagnitude,
                                                  .tickInterval = c.TickInterval,
                                                  .damage = damage,
                                                  .baseDuration = seconds});
}

void Expansion::Shot::AddTravelSeeds(const Contribution& c, float tag) {
    const std::int32_t mostSeeds = Math::SaturatingAddPositive(c.Requirement, RoundToInt(tag));
    if (c.Magnitude > 0 && c.Value >= 1 && mostSeeds >= 1)
        Offer(State().RentTravelSeedEffect(c.Magnitude, c.Value, mostSeeds));
}

// A shot leaves one fog, however many genes ask for it.
void Expansion::Shot::AppendLinkedPoisonFogRule(float radius, std::int32_t stacks) {
    if (radius <= 0 || stacks < 1) return;
    const std::optional<std::int32_t> index = FindRule(Hit::PoisonFogOnFirstHit);
    if (!index) return Add(Hit::PoisonFogOnFirstHit, {.magnitude = radius, .value = stacks}, TowerSource());
    ProjectileHitRuleSpec fog = rules_.GetRule(*index);
    fog.Value = Math::SaturatingAddPositive(fog.Value, stacks);
    fog.Magnitude = std::max(fog.Magnitude, radius);
    rules_.Replace(*index, fog);
}

void Expansion::Shot::AppendLinkedSlowDownFogRule(const Contribution& c) {
    Add(Hit::SlowDownFogOnFirstHit, {.magnitude = c.Magnitude, .value = c.Value, .duration = c.Duration},
        StatusSource(c.SourceObject.Get()));
}

void Expansion::Shot::AppendLinkedToxicAcidPoolRule(const Contribution& c) {
    std::int32_t pools = 0;
    for (std::int32_t roll = 0; roll < std::max(1, c.Count); ++roll)
        if (RollPercent() <= c.Magnitude) ++pools;
    if (pools == 0) return;
    statuses_.AppendProjectileAcidPoolWeaponRule(rules_, StatusSource(c.SourceObject.Get()), tower_,
                                                 {.isToxic = true,
                                                  .scale = c.AuxiliaryMagnitude,
                                                  .tickInterval = c.TickInterval,
                                                  .damage = c.Value,
                                                  .baseDuration = c.Duration,
                                                  .poisonStacks = c.AuxiliaryValue,
                                                  .poolCount = pools});
}

void Expansion::Shot::AppendManafireExplosionRule(const Contribution& c) {
    const float growth =
        services_.ManaRuntime()->ManaGenes()->ResolveManafireTNTBonusDamagePercent(c.SourceObject.Get());
    const std::int32_t damage =
        Math::ResolveManafireExplosionDamage(modifiers_.Damage(), c.AuxiliaryMagnitude, growth, c.Count);
    if (damage >= 1 && c.Magnitude > 0)
        Add(Hit::ExplosiveGunpowderOnFirstHit, {.magnitude = c.Magnitude, .value = damage, .count = 1},
            StatusSource(c.SourceObject.Get()));
}

void Expansion::Shot::AppendIcePiercerDamageRule(const Contribution& c) {
    const auto* gene = c.SourceObject->TryGet<GeneBase>();
    const float bonus =
        gene && gene->UnitState() ? gene->UnitState()->IcePiercerFrozenDamageBonusPercent() : 0;
    if (bonus <= 0) return;
    constexpr Hit kType = Hit::PercentDamageOnPiercedFrozen;
    if (const std::optional<std::int32_t> index = FindRule(kType))
        rules_.Replace(*index, MakeRule(kType, {.magnitude = rules_.GetRule(*index).Magnitude + bonus}));
    else
        AddPlain(kType, {.magnitude = bonus});
}

// ---- the service

void Expansion::PreloadResources(const LinkedProjectileRuleSet& rules) {
    LinkedProjectileRuntimeState& state = *services_.LinkedProjectileState();
    for (std::int32_t i = 0; i < rules.count; ++i) {
        const LinkedProjectileRule& rule = rules.Get(i);
        for (const Preload& row : kPreloads)
            if (row.kind == rule.kind) state.EnsurePrefab(row.path);
        if (rule.kind == Kind::ContagionOnFirstHit && rule.count != 0) {
            state.EnsurePrefab(LinkedTemplates::LinkedGoreContagionFogPrefab);
            state.EnsurePrefab(LinkedTemplates::LinkedGoreContagionLightningPrefab);
        }
        if (rule.kind == Kind::ToxicAcidPool)
            services_.StatusRuntime()->PreloadToxicAcidPoolRuntimeResource();
        if (rule.kind == Kind::LavaPool || rule.kind == Kind::LavaPoolBySourceArmor)
            services_.StatusRuntime()->PreloadLavaPoolRuntimeResource();
    }
}

void Expansion::AppendProviders(EntityHandle target, ProjectileEffectSpecWriter*& effects,
                                ProjectileHitRuleWriter& rules, ProjectileSpawnModifierWriter& modifiers) {
    TowerBase* tower = entityMap_.TryGetTower(target);
    const auto* registration = services_.LinkedProjectiles()->FindTarget(tower ? &tower->Object() : nullptr);
    if (!registration || registration->Entity != target) return;
    Shot shot(*this, *tower, effects, rules, modifiers);
    if (const LinkedProjectileRuleSet& own = registration->DirectProviders; own.count > 0) {
        const float tag = ResolveDirectTagMagnitude(
            registration->DirectTagMagnitude,
            services_.TowerMechanics()->GetTowerMechanicProjectileTagMagnitude(tower));
        for (std::int32_t i = 0; i < own.count; ++i)
            shot.AppendDirectTowerProjectileProvider(Contribution::From(own.Get(i), nullptr), tag);
    }
    if (DirectionalGeneService* directional = services_.DynamicGenes()->DirectionalGenes)
        directional->AppendPoison(tower, effects);
    for (const Contribution& provider : registration->Providers)
        if (provider.SourceObject) shot.AppendLinkedProvider(provider);
}

void Expansion::AppendLinkedExplosionRule(ProjectileHitRuleWriter& rules, TowerBase* tower,
                                          std::int32_t projectileDamage, const Contribution& c) {
    Hit type = Hit::ExplosiveGunpowderOnFirstHit;
    if (c.Kind == Kind::BurstfrostExplosion) type = Hit::BurstfrostExplosionOnFirstHit;
    if (c.Kind == Kind::VoidMatterExplosionOnFirstHit) type = Hit::VoidMatterExplosionOnFirstHit;
    if (c.Kind == Kind::PyroExplosionOnFirstHit) type = Hit::PyroExplosionOnFirstHit;
    Numbers numbers{.magnitude = c.Magnitude,
                    .value = Math::TruncatePositivePercent(projectileDamage, c.AuxiliaryMagnitude),
                    .count = 1};
    if (c.Requirement > 0 && tower) {
        const std::int32_t extraBullets =
            std::max(1, ToInt32(tower->ReadPropertyValue(EUnitProperty::BulletNum))) - 1;
        numbers.secondary = Math::ResolveStepBonus(extraBullets, c.Requirement, c.TertiaryMagnitude);
    }
    rules.Add(MakeRule(type, numbers, tower,
                       services_.StatusRuntime()->ResolveStatusSource(tower, c.SourceObject.Get())));
}

std::span<const Contribution> Expansion::ProvidersOf(const TowerBase* tower) const {
    return services_.LinkedProjectiles()->ProvidersOf(tower ? &tower->Object() : nullptr);
}

void Expansion::AccumulateExplosionRadiusBonuses(TowerBase* tower, const BulletInfo* info, float& flatBonus,
                                                 float& percentBonus) {
    if (!info) return;
    for (const Contribution& c : ProvidersOf(tower)) {
        if (c.Kind == Kind::ExplosionRadiusPerSpeed)
            flatBonus += c.AuxiliaryMagnitude * StepsOf(Positive(info->speed), c.Magnitude);
        if (c.Kind == Kind::ExplosionPercentModifiers) percentBonus += c.AuxiliaryMagnitude / 100;
    }
}

void Expansion::AccumulateExplosionDamageBonuses(TowerBase* tower, float& percentBonus) {
    for (const Contribution& c : ProvidersOf(tower)) {
        if (c.Kind == Kind::ExplosionPercentModifiers) percentBonus += c.Magnitude / 100;
        if (c.Kind != Kind::ExplosionDamageByFruitCount) continue;
        const SeedManager* seeds = SeedManager::TryGetExisting();
        const std::int32_t steps = (seeds ? seeds->FruitCount() : 0) / std::max(1, c.Requirement);
        percentBonus += std::min(c.Magnitude * static_cast<float>(steps), c.AuxiliaryMagnitude) / 100;
    }
}

bool Expansion::TryRollExplosionCritical(TowerBase* tower, const BulletInfo* info,
                                         float& criticalMultiplier) {
    criticalMultiplier = 1;
    if (!info || info->CriHitRate <= 0 ||
        std::ranges::count(ProvidersOf(tower), Kind::ExplosionCritical, &Contribution::Kind) == 0 ||
        RollPercent() >= info->CriHitRate)
        return false;
    criticalMultiplier = std::max(1.0f, info->CriHitDamage);
    return true;
}

}  // namespace game
