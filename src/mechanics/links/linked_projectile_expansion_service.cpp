/*
 * Builds what a shot carries from the rules on its tower. AppendProviders wraps the shot's writers
 * in a Shot and sends each rule through one of two switches: first the tower's own rules, with the
 * tag effect, then, after the directional poison, those of linked genes. A rule becomes a status
 * effect, a hit rule, a spawn modifier or a runtime effect, and some merge into a rule already
 * written. The explosion bonuses and critical rolls are asked for separately and read kinds that
 * both switches pass over.
 */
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
#include "field/bullets/projectile_hit_runtime_service.h"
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
#include "skills/new_meta_skill_runtime.h"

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

// Narrows to 32 bits and stops at the limits instead of wrapping: 3000000000 becomes 2147483647.
// This only helps if the caller has done the arithmetic in 64 bits, so one operand has to be
// widened beforehand.
std::int32_t Saturated(std::int64_t value) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

float Positive(float value) {
    return std::max(0.0f, value);
}

// Counts the whole steps in an amount: 7.9 with a step of 2.5 gives 3. A step of zero or less is
// taken as 0.0001, which avoids the division by zero but makes the count very large, so rules need
// a real step.
float StepsOf(float amount, float step) {
    return std::floor(amount / std::max(step, kSmallestStep));
}

// Scales the roll to percent, so that it can be compared directly with the chances in the rules.
float RollPercent() {
    return Random::Shared().Unit() * 100;
}

// A tower's tag effect may come from its tags or from its mechanic; the stronger counts.
float ResolveDirectTagMagnitude(float ofTags, float ofMechanic) {
    // The zero is a floor, so the tag never weakens a rule: -5 and -2 give 0. The two sources
    // don't add up: 3 and 8 give 8.
    return std::max({0.0f, ofTags, ofMechanic});
}

// The tag is rounded before it is added, so 2 stacks with a tag of 1.6 become 4. A negative sum
// becomes 0.
std::int32_t ResolveDirectPoisonStackRate(std::int32_t baseStacks, float tag) {
    return std::max(0, Saturated(std::int64_t{baseStacks} + RoundToInt(tag)));
}

// Any tag above zero makes the life steal certain, however small it is. The chance of the rule
// counts only without a tag.
float ResolveDirectLifeStealChance(float baseChancePercent, float tag) {
    return tag > 0 ? 100 : Positive(baseChancePercent);
}

// Ties a kind to one prefab. A kind that needs several has several rows, so a search must go
// through the whole table instead of stopping at the first match.
struct Preload {
    Kind kind;
    std::string_view path;
};

// A kind that needs a prefab of its own gets a row here. Acid and lava pools are missing because
// the status runtime loads their resources; PreloadResources asks it for them.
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
    // Keeps references to the caller's writers, so a Shot must not outlive the call that made it.
    // For the effects it is a reference to the caller's pointer: if the pointer is changed, the
    // caller sees the change.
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
    void AddPlain(const ProjectileHitRuleSpec& rule) { rules_.Add(rule); }
    // Sets the tower and the source after the rule has been filled in, overwriting what the rule
    // had there. A source therefore has to be passed as the second argument.
    void Add(ProjectileHitRuleSpec rule, const GameplaySource& source = {}) {
        rule.SourceTower = tower_;
        rule.Source = source;
        rules_.Add(rule);
    }
    // Names the tower's own entity as the source. StatusSource below leaves it to the status
    // runtime to resolve one from the tower and the providing object.
    GameplaySource TowerSource() const {
        return services_.StatusRuntime()->Session().SourceOf(tower_->CombatEntity());
    }
    GameplaySource StatusSource(SceneObject* provider) const {
        return services_.StatusRuntime()->ResolveStatusSource(tower_, provider);
    }
    // Works from the damage that the modifiers hold at the moment of the call, so the result is
    // fixed while the shot is being built.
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
            // The roll is made once, while the shot is being built, so the shot either carries the
            // freeze or doesn't. The comparison is strict: a magnitude of 25 passes on a 24 but
            // not on a 25.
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
            // A count of zero is taken as one, so the stacks are still given once. The product is
            // made in 64 bits: 100000 stacks times 100000 stops at the largest 32-bit number
            // instead of wrapping.
            statuses_.TryAppendProjectilePoison(effects_, tower_, gene,
                                                Saturated(std::int64_t{stacks} * std::max(1, c.Count)));
            return;
        }
        // Gives three things. The wound is offered each time and the freeze depends on one roll,
        // while the bonus against frozen, wounded enemies is added whether or not that roll
        // succeeds.
        case Kind::BloodIcePillar:
            statuses_.TryAppendProjectileWound(effects_, tower_, gene, c.Value);
            if (RollPercent() < magnitude)
                statuses_.TryAppendProjectileFrozen(effects_, tower_, gene, c.Duration);
            return AddPlain({.Type = Hit::FrozenWoundPercentBonus, .Percent = auxiliary});

        case Kind::PercentDamageOnPoison:
            return AddPlain(
                {.Type = Hit::PercentDamageOnPoison, .Percent = magnitude, .Requirement = c.Requirement});
        case Kind::PercentDamageOnFrozen:
            return AddPlain({.Type = Hit::PercentDamageOnFrozen, .Percent = magnitude});
        case Kind::CriticalOnFrozen: return AddPlain({.Type = Hit::CriticalOnFrozen});
        case Kind::ArmorSourceOnCritical:
            return Add({.Type = Hit::ArmorSourceOnCritical, .Chance = magnitude, .Amount = c.Value});
        case Kind::HealSourceOnCritical: return Add({.Type = Hit::HealSourceOnCritical, .Amount = c.Value});
        case Kind::RoundCriticalDamageGrowth:
            return Add({.Type = Hit::RoundCriticalDamageGrowth, .Percent = magnitude}, TowerSource());
        case Kind::LifeSteal:
            return Add({.Type = Hit::LifeSteal,
                        .Chance = magnitude,
                        .Factor = auxiliary,
                        .Amount = c.Value,
                        .Requirement = c.Requirement});
        // Becomes an ordinary life steal rule with a fixed chance. Only the amount depends on the
        // gene and the tower, and below one stack no rule is added.
        case Kind::ManaGeneLifeSteal:
            if (const std::int32_t stacks =
                    services_.DynamicGenes()->ResolveDynamicGeneProjectileStacks(gene, tower_);
                stacks >= 1)
                Add({.Type = Hit::LifeSteal, .Chance = kManaGeneLifeStealChance, .Amount = stacks});
            return;
        case Kind::PlaceSeedOnFirstHit: return Add({.Type = Hit::PlaceSeedOnFirstHit, .Chance = magnitude});
        case Kind::PoisonBySourceArmor:
            return Add({.Type = Hit::PoisonBySourceArmor, .Stacks = c.Value, .Requirement = c.Requirement});
        case Kind::FrozenBySourceArmor:
            // The tower's armor is turned into a chance now, so armor gained later doesn't change
            // this shot. PoisonBySourceArmor above passes its requirement on instead.
            if (const float chance =
                    Math::ResolveArmorScaledChance(tower_->Armor(), c.Requirement, magnitude);
                chance > 0)
                Add({.Type = Hit::FrozenBySourceArmor, .Chance = chance, .Duration = c.Duration});
            return;
        // The chance comes from the tower's present state and the duration from a constant; the
        // numbers of the contribution itself aren't read.
        case Kind::GlacialStationaryFreeze:
            return Add({.Type = Hit::FrozenByHitChance,
                        .Chance = services_.DynamicGenes()->ResolveGlacialCupFreezeChance(tower_),
                        .Duration = kGlacialFreezeSeconds});
        case Kind::FissionSplitOnFirstHit:
            return Add({.Type = Hit::FissionSplitOnFirstHit, .Percent = magnitude, .Count = c.Count});
        // The two sheep rules don't go through Add, which is why they set SourceTower themselves.
        case Kind::SheepTransform:
            return SheepProjectileRules::AppendOrMergeInto(
                rules_, ProjectileHitRuleSpec{
                            .Type = Hit::SheepTransform, .Chance = magnitude, .SourceTower = tower_});
        case Kind::DamageOnSheep:
            return SheepProjectileRules::AppendOrMergeInto(
                rules_, ProjectileHitRuleSpec{
                            .Type = Hit::DamageOnSheep, .Factor = magnitude, .SourceTower = tower_});
        // The weight rules have no duration: c.Duration carries the weight step. Where there is an
        // upper limit, it comes from AuxiliaryMagnitude.
        case Kind::FrozenDamageByWeight:
            return Add({.Type = Hit::FrozenDamageByWeight,
                        .Percent = magnitude,
                        .MostPercent = auxiliary,
                        .WeightStep = c.Duration});
        case Kind::PoisonDamageByWeight:
            return Add({.Type = Hit::PoisonDamageByWeight,
                        .Percent = magnitude,
                        .MostPercent = auxiliary,
                        .Requirement = c.Requirement,
                        .WeightStep = c.Duration});
        case Kind::PoisonStacksByWeight:
            return Add({.Type = Hit::PoisonStacksByWeight, .Stacks = c.Value, .WeightStep = c.Duration});
        case Kind::IcePiercerGrowth: return AppendIcePiercerDamageRule(c);

        case Kind::ExplosiveGunpowderExplosion:
        case Kind::BurstfrostExplosion:
        case Kind::VoidMatterExplosionOnFirstHit:
        case Kind::PyroExplosionOnFirstHit: return AddExplosion(c);
        case Kind::ManafireExplosion: return AppendManafireExplosionRule(c);
        case Kind::ExplosionAndWound:
            return Add({.Type = Hit::ExplosionAndWoundOnFirstHit,
                        .Radius = magnitude,
                        .Percent = auxiliary,
                        .Stacks = c.Value},
                       StatusSource(gene));
        // The damage is worked out now from that of the shot: 150 with an auxiliary of 40 gives
        // 60. The product is made in double because a float holds whole numbers exactly only up to
        // 16777216.
        case Kind::SanguineMistExplosion:
            return Add({.Type = Hit::SanguineMistExplosionOnFirstHit,
                        .Radius = magnitude,
                        .Damage = DamageIntMath::RoundToDamageInt(static_cast<double>(modifiers_.Damage()) *
                                                                  auxiliary / 100),
                        .Amount = c.Value,
                        .Requirement = c.Requirement,
                        .Count = 1});
        case Kind::PoisonFogOnFirstHit: return AppendLinkedPoisonFogRule(magnitude, c.Value);
        case Kind::SlowDownFog: return AppendLinkedSlowDownFogRule(c);
        case Kind::ToxicAcidPool: return AppendLinkedToxicAcidPoolRule(c);
        case Kind::LavaPool:
            // The magnitude is the chance here. The size of the pool comes from
            // AuxiliaryMagnitude, which AddLavaPool reads.
            if (RollPercent() <= magnitude) AddLavaPool(c, gene, c.Value, c.Duration);
            return;
        case Kind::AttractImpulseOnFirstHit:
            return Add({.Type = Hit::AttractImpulseOnFirstHit, .Radius = magnitude, .Strength = auxiliary});
        // Ends as the same pull as the case above, with a radius that grows with the tower's
        // weight. Duration is the weight step and TertiaryMagnitude the largest bonus in percent.
        // With a radius of 2, 5 percent per step, a limit of 30, a weight of 100 and a step of 10,
        // ten steps would give 50 percent; the limit makes it 30, so the radius is 2.6.
        case Kind::AttractRadiusByWeight: {
            const float steps = StepsOf(WeightManager::GetWeight(&tower_->Object()), c.Duration);
            return Add({.Type = Hit::AttractImpulseOnFirstHit,
                        .Radius = magnitude * (1 + std::min(auxiliary * steps, c.TertiaryMagnitude) / 100),
                        .Strength = static_cast<float>(c.Value)});
        }

        case Kind::UniformScalePercent: return modifiers_.AddUniformScalePercent(magnitude);
        case Kind::ImpulseStrength: return modifiers_.AddImpulseStrength(magnitude);
        // Uses the weight of the gene, not that of the tower. The magnitude is the weight step and
        // the auxiliary the strength per step: a weight of 25 with a step of 10 and 3 per step
        // gives 6.
        case Kind::ImpulseByProviderWeight:
            return modifiers_.AddImpulseStrength(auxiliary *
                                                 StepsOf(WeightManager::GetWeight(gene), magnitude));
        case Kind::TargetChasing: return modifiers_.EnableTargetChasing();

        case Kind::PlaceSeedsByTravelDistance: return AddTravelSeeds(c, 0);
        case Kind::BoundaryBounce:
            // The rule states the loss as a positive number while AddBounces takes a bonus, hence
            // the sign: 20 is passed on as -20 percent.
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
            // Only the force wave towers are left out. A tower with a laser binding, to which
            // MayBounce refuses the bounces themselves, still gets these modifiers.
            if (!TowerSpecialRuleUtility::IsForceWaveSeriesTower(tower_))
                Offer(State().RentGeneBounceModifierEffect(c, tower_));
            return;
        case Kind::GildedEmber:
        case Kind::AuricToxicFluid:
            // The callback keeps the pointer to the projectile runtime and uses it at the time of
            // a hit, so that service has to live as long as the effect can be called.
            return Offer(State().RentCoinGroundPoolEffect(
                c, tower_, [runtime = services_.ProjectileRuntime()](auto&&... hit) {
                    // Asked for at each hit and not when the shot is built; while there is no hit
                    // service, no pool appears.
                    if (auto* hits = runtime->Hits()) hits->SpawnCoinGroundPools(hit...);
                }));
        // Read when an explosion resolves, or only as a tower's own.
        // clang-format off
        case Kind::ExecuteOnCriticalByChance: case Kind::PersistentCriticalDamageGrowth:
        case Kind::BalloonSizeExplosion: case Kind::ExplosionWithTagDamageBonus:
        case Kind::ExplosionRadiusPerSpeed: case Kind::ExplosionPercentModifiers:
        case Kind::ExplosionCritical: case Kind::LavaPoolBySourceArmor:
        case Kind::ExplosionKnockbackOnFirstHit: case Kind::ContagionOnFirstHit: case Kind::Frozen:
        case Kind::FrozenFogOnFirstHit: case Kind::FrozenFogOnFinalHit:
        case Kind::ExplosiveRocketSplitOnFirstHit: case Kind::PoisonRemainingDamageOnHit:
        case Kind::BurstRedArrowExplosionOnHit: case Kind::ActivateSeedsOnFirstHit:
        case Kind::FieldSeedFruitDamageOnHit: case Kind::CoinExplosionOnFirstHit:
        case Kind::FrozenWoundBonusDamage: case Kind::WeightBonusDamage: case Kind::SpikeSnapshotDamage:
        case Kind::PercentDamageOnFrozenBySourceArmor: case Kind::BlastCrystalExplosionOnFirstHit:
        case Kind::PlaceSeedOnFinalHit: case Kind::BlastPiercerExplosionOnHit: case Kind::CoinRicochetBounce:
        case Kind::WoundWithTagBonus: case Kind::CrimsonDetonatorExplosionOnFirstHit:
        case Kind::ObliteratorBlackHoleOnFirstHit: case Kind::BlackHoleMakerOnFinalHit:
        case Kind::ExplosionDamageByFruitCount: case Kind::ExplosionFlatDamageByWeight:
        case Kind::PercentDamageOnFrozenByPenetration:
            // There is no default, so a kind added to the enum has to be entered in both switches,
            // either with its own case or in the group that adds nothing.
            return;
            // clang-format on
    }
}

// ---- what a tower's own rules add

void Expansion::Shot::AppendDirectTowerProjectileProvider(const Contribution& c, float tag) {
    // A contribution made from an own rule has no source object, so the tower takes the place of
    // the gene as the provider.
    SceneObject* self = &tower_->Object();
    const float magnitude = c.Magnitude, auxiliary = c.AuxiliaryMagnitude;
    const std::int32_t valueWithTag = Math::SaturatingAddPositive(c.Value, RoundToInt(tag));
    const std::int32_t stacksWithTag = ResolveDirectPoisonStackRate(c.Value, tag);
    // Negative armor counts as none, and a step is at least 1, so that the divisions by perStep
    // below are defined even for a rule without a requirement.
    const std::int32_t armor = std::max(0, tower_->Armor()), perStep = std::max(1, c.Requirement);
    switch (c.Kind) {
        // Unlike the poison of a linked gene, this passes no duration; c.Duration has no effect
        // here.
        case Kind::Poison: statuses_.TryAppendProjectilePoison(effects_, tower_, self, stacksWithTag); return;
        case Kind::SlowDown:
            statuses_.TryAppendProjectileSlowDown(effects_, tower_, self, c.Value, c.Duration);
            return;
        // Leaves the tag out of account; WoundWithTagBonus is the kind that adds it.
        case Kind::Wound: statuses_.TryAppendProjectileWound(effects_, tower_, self, c.Value); return;
        case Kind::WoundWithTagBonus:
            statuses_.TryAppendProjectileWound(effects_, tower_, self, valueWithTag);
            return;
        case Kind::Frozen: statuses_.TryAppendProjectileFrozen(effects_, tower_, self, c.Duration); return;

        // The tag is added as percentage points: 30 with a tag of 15 gives 45, not 34.5. The next
        // two kinds add it to their chance and factor in the same way.
        case Kind::PercentDamageOnFrozen:
            return AddPlain({.Type = Hit::PercentDamageOnFrozen, .Percent = magnitude + tag});
        case Kind::ExecuteOnCriticalByChance:
            return AddPlain({.Type = Hit::ExecuteOnCriticalByChance, .Chance = magnitude + tag});
        case Kind::FrozenWoundBonusDamage:
            return AddPlain({.Type = Hit::FrozenWoundBonusDamage, .Factor = magnitude + tag});
        case Kind::PercentDamageOnFrozenByPenetration:
            return AddPlain({.Type = Hit::PercentDamageOnFrozenByPenetration,
                             .Percent = magnitude,
                             .Requirement = c.Requirement});
        case Kind::PercentDamageOnFrozenBySourceArmor:
            return Add({.Type = Hit::PercentDamageOnFrozenBySourceArmor,
                        .Percent = magnitude,
                        .Requirement = c.Requirement});
        case Kind::PersistentCriticalDamageGrowth:
            return Add({.Type = Hit::PersistentCriticalDamageGrowth, .Percent = magnitude}, TowerSource());
        // These two work as they do for a gene, and the tag plays no part. The contribution has no
        // source object here, so only cases that don't use the gene may be passed on like this.
        case Kind::ArmorSourceOnCritical:
        case Kind::AttractImpulseOnFirstHit: return AppendLinkedProvider(c);
        case Kind::LifeSteal:
            return Add({.Type = Hit::LifeSteal,
                        .Chance = ResolveDirectLifeStealChance(magnitude, tag),
                        .Factor = auxiliary,
                        .Amount = c.Value,
                        .Requirement = c.Requirement});
        case Kind::PoisonBySourceArmor:
            return Add(
                {.Type = Hit::PoisonBySourceArmor, .Stacks = stacksWithTag, .Requirement = c.Requirement});
        case Kind::PoisonRemainingDamageOnHit:
            // Passes perStep in place of c.Requirement, so the rule never carries a step below 1.
            return Add({.Type = Hit::PoisonRemainingDamageOnHit, .Requirement = perStep});
        case Kind::ContagionOnFirstHit:
            return Add({.Type = Hit::ContagionOnFirstHit,
                        .Radius = magnitude + tag,
                        .Stacks = c.Value,
                        .IsGreater = c.Requirement != 0});
        case Kind::WeightBonusDamage: return Add({.Type = Hit::WeightBonusDamage, .Factor = magnitude});
        case Kind::SpikeSnapshotDamage:
            // The damage of the spikes is read now and stays with the shot, whatever happens to
            // them later. Without a spike state, or with no damage, no rule is added. The stacks
            // are only there because the query returns them.
            if (std::int32_t stacks = 0, damage = 0;
                SpikeHostQuery::TryGetState(self, stacks, damage) && damage > 0)
                Add({.Type = Hit::SpikeSnapshotDamage, .Damage = damage});
            return;

        case Kind::BalloonSizeExplosion:
            // The tag enlarges the shot itself; the effect is rented with the contribution alone
            // and doesn't get the tag.
            modifiers_.AddUniformScalePercent(tag);
            return Offer(State().RentBalloonSizeEffect(c));
        case Kind::ExplosiveGunpowderExplosion: return AddExplosion(c);
        case Kind::ExplosionWithTagDamageBonus: {
            // Works on a copy because the contribution is the caller's and constant. The tag
            // raises the percentage of the shot's damage: 80 with a tag of 20 becomes 100. The
            // kind stays as it is, and AppendLinkedExplosionRule gives it the gunpowder type.
            Contribution stronger = c;
            stronger.AuxiliaryMagnitude += tag;
            return AddExplosion(stronger);
        }
        // With its tag effect, the frost bomb leaves one freezing fog in place of its burst and its slowing
        // fog.
        case Kind::BurstfrostExplosion:
            if (tag <= 0) return AddExplosion(c);
            // The tag isn't a bonus here but the whole duration of the fog: a tag of 2 gives a
            // duration of 2.
            return Add({.Type = Hit::FrozenFogOnFirstHit,
                        .Radius = magnitude,
                        .Damage = PercentOfDamage(auxiliary),
                        .Duration = tag});
        case Kind::SlowDownFog:
            if (tag <= 0) AppendLinkedSlowDownFogRule(c);
            return;
        // Here the tag widens the fog, while for FrozenFogOnFinalHit it makes the fog last longer.
        case Kind::FrozenFogOnFirstHit:
            return Add({.Type = Hit::FrozenFogOnFirstHit,
                        .Radius = magnitude + tag,
                        .Damage = PercentOfDamage(auxiliary),
                        .Duration = c.Duration});
        case Kind::FrozenFogOnFinalHit:
            return Add({.Type = Hit::FrozenFogOnEnd,
                        .Radius = magnitude,
                        .Damage = PercentOfDamage(auxiliary),
                        .Duration = c.Duration + tag});
        case Kind::LavaPoolBySourceArmor: {
            // Rounds up, so the first point of armor already gives a step: 21 armor with 10 per
            // step gives 3, and no armor gives 0. The sum is made in 64 bits because armor plus
            // the step could pass the 32-bit range.
            const std::int64_t steps = (std::int64_t{armor} + perStep - 1) / perStep;
            // The product with the steps is 64 bits wide as well and is narrowed only at the end.
            // A value of 10 with 4 more for each of 3 steps gives 22 damage.
            return AddLavaPool(c, self, Saturated(c.Value + c.AuxiliaryValue * steps), c.Duration + tag);
        }
        case Kind::ExplosionKnockbackOnFirstHit:
            return Add({.Type = Hit::ExplosionKnockbackOnFirstHit,
                        .Radius = magnitude,
                        .Strength = auxiliary + tag});
        case Kind::ExplosiveRocketSplitOnFirstHit:
            return Add({.Type = Hit::ExplosiveRocketSplitOnFirstHit,
                        .Percent = magnitude,
                        .Count = std::max(0, c.Count)});
        case Kind::BurstRedArrowExplosionOnHit:
            return Add({.Type = Hit::BurstRedArrowExplosionOnHit,
                        .Radius = magnitude,
                        .Percent = auxiliary,
                        .Stacks = valueWithTag});
        // Duration holds no time for this kind: together with the tag it becomes the factor, which
        // can't fall below zero.
        case Kind::CoinExplosionOnFirstHit:
            return Add({.Type = Hit::CoinExplosionOnFirstHit,
                        .Radius = magnitude,
                        .Percent = auxiliary,
                        .Factor = Positive(c.Duration + tag)});
        case Kind::BlastCrystalExplosionOnFirstHit: {
            // Rounds down, unlike the armor steps of the lava pool: 25 armor with 10 per step
            // gives 2.
            const std::int32_t steps = armor / perStep, damage = PercentOfDamage(auxiliary);
            // Duration is the growth of the radius per armor step. A magnitude of 1.5 with 0.5 for
            // each of 2 steps gives 2.5; however much armor the tower has, the radius stops at 10.
            const float radius =
                std::min(kLargestBlastCrystalRadius,
                         Positive(magnitude) + Positive(c.Duration) * static_cast<float>(steps));
            // When the percentage of a weak shot comes to less than 1 damage, the explosion is
            // left out altogether and not added with zero damage.
            if (radius > 0 && damage >= 1)
                Add({.Type = Hit::BlastCrystalExplosionOnFirstHit, .Radius = radius, .Damage = damage});
            return;
        }
        // Duration is a percentage here, not a time. Negative numbers are raised to zero before
        // they reach the rule.
        case Kind::BlastPiercerExplosionOnHit:
            return Add({.Type = Hit::BlastPiercerExplosionOnHit,
                        .Radius = Positive(magnitude),
                        .Percent = Positive(c.Duration),
                        .Factor = Positive(auxiliary)});
        case Kind::CrimsonDetonatorExplosionOnFirstHit: {
            // The bonus is in percent and is asked for anew with each shot: 50 turns a radius of 2
            // into 3.
            const float bonus =
                services_.TowerMechanics()->GetCrimsonDetonatorExplosionRadiusBonusPct(tower_);
            return Add({.Type = Hit::CrimsonDetonatorExplosionOnFirstHit,
                        .Radius = (1 + bonus / 100) * Positive(magnitude),
                        .Percent = Positive(auxiliary)});
        }
        // The two kinds of damage have separate origins: TertiaryMagnitude gives the percentage
        // for Damage, and the tag is itself the percentage for each tick. Without a tag the ticks
        // therefore do no damage, while the pull remains.
        case Kind::ObliteratorBlackHoleOnFirstHit:
            return Add({.Type = Hit::ObliteratorBlackHoleOnFirstHit,
                        .Radius = Positive(magnitude),
                        .Strength = Positive(auxiliary),
                        .Damage = PercentOfDamage(c.TertiaryMagnitude),
                        .TickDamage = PercentOfDamage(tag),
                        .Duration = Positive(c.Duration),
                        .TickInterval = Positive(c.TickInterval)});
        case Kind::BlackHoleMakerOnFinalHit:
            return Add({.Type = Hit::BlackHoleMakerOnFinalHit,
                        .Radius = Positive(magnitude + tag),
                        .Strength = Positive(auxiliary),
                        .Requirement = c.Requirement,
                        .Duration = Positive(c.Duration)});

        case Kind::PlaceSeedOnFirstHit:
            return Add({.Type = Hit::PlaceSeedOnFirstHit, .Chance = magnitude, .Count = c.Count});
        // The chance is fixed, so the magnitude of the rule isn't read; a negative count becomes
        // zero.
        case Kind::PlaceSeedOnFinalHit:
            return Add({.Type = Hit::PlaceSeedOnFinalHit, .Chance = 100, .Count = std::max(0, c.Count)});
        case Kind::ActivateSeedsOnFirstHit:
            return Add(
                {.Type = Hit::ActivateSeedsOnFirstHit, .Radius = magnitude + tag, .IsGreater = c.Value != 0});
        // The percentage comes from the tag alone and the magnitude goes in as the factor, so the
        // two aren't added together as in most neighbouring cases.
        case Kind::FieldSeedFruitDamageOnHit:
            return Add({.Type = Hit::FieldSeedFruitDamageOnHit, .Percent = tag, .Factor = magnitude});
        case Kind::PlaceSeedsByTravelDistance: return AddTravelSeeds(c, tag);
        // The one laser that doesn't fly as a beam.
        case Kind::CoinRicochetBounce:
            // Whole steps of coins buy bounces: 250 coins with 100 per step and 3 bounces for each
            // give 6, to which the skill's bounces are added. MayBounce isn't asked, since it
            // would refuse a tower with a laser binding.
            return AddBounces(
                magnitude + tag,
                Saturated(std::int64_t{std::max(0, VirtualCoinManager::EffectiveCoin()) / perStep} *
                              std::max(0, c.Value) +
                          NewMetaSkillRuntime::SkilletBonusBounceCount()));
        // Only charms give these.
        // clang-format off
        case Kind::FrozenByProjectileChance: case Kind::FrozenOnSlowDown:
        case Kind::ConditionalPoisonAfterWound: case Kind::PercentDamageOnPoison:
        case Kind::HealSourceOnCritical: case Kind::RoundCriticalDamageGrowth: case Kind::ColdVenom:
        case Kind::CriticalOnFrozen: case Kind::FrozenOnCritical: case Kind::PoisonFogOnFirstHit:
        case Kind::UniformScalePercent: case Kind::ImpulseStrength: case Kind::ToxicAcidPool:
        case Kind::LavaPool: case Kind::ExplosionAndWound: case Kind::TargetChasing:
        case Kind::ExplosionRadiusPerSpeed: case Kind::VoidMatterExplosionOnFirstHit:
        case Kind::PyroExplosionOnFirstHit: case Kind::ExplosionPercentModifiers:
        case Kind::ExplosionCritical: case Kind::FrozenBySourceArmor: case Kind::FissionSplitOnFirstHit:
        case Kind::SheepTransform: case Kind::DamageOnSheep: case Kind::ManablightPoison:
        case Kind::ManafireExplosion: case Kind::FrozenDamageByWeight: case Kind::PoisonDamageByWeight:
        case Kind::PoisonStacksByWeight: case Kind::ExplosionDamageByFruitCount:
        case Kind::ExplosionFlatDamageByWeight: case Kind::ImpulseByProviderWeight:
        case Kind::AttractRadiusByWeight: case Kind::BoundaryBounce: case Kind::BounceDamage:
        case Kind::BounceDamageByWeight: case Kind::BouncePoison: case Kind::BounceOnFrozenHit:
        case Kind::GlacialStationaryFreeze: case Kind::ManaGeneLifeSteal: case Kind::ManaGeneBounce:
        case Kind::BloodIcePillar: case Kind::SanguineMistExplosion: case Kind::IcePiercerGrowth:
        case Kind::GildedEmber: case Kind::AuricToxicFluid:
            return;
            // clang-format on
    }
}

// ---- the longer ones

std::optional<std::int32_t> Expansion::Shot::FindRule(Hit type) const {
    // Gives the position of the first rule of this type, to be used with GetRule and Replace. The
    // writer belongs to the caller, so a rule that was there before this Shot was made is found as
    // well.
    for (std::int32_t i = 0; i < rules_.Count(); ++i)
        if (rules_.GetRule(i).Type == type) return i;
    return std::nullopt;
}

// An effect that the shot refuses goes back to its pool at once.
void Expansion::Shot::Offer(const BulletEffectPtr& effect) {
    if (modifiers_.AddRuntimeEffect(effect)) return;
    // The cast gives null for an effect that doesn't come from a pool, and then there is nothing
    // to hand back.
    if (auto* pooled = dynamic_cast<PooledBulletEffect*>(effect.get())) pooled->Recycle();
}

// The first three guns with waves don't bounce, and lasers do it in their own way.
bool Expansion::Shot::MayBounce() const {
    return !TowerSpecialRuleUtility::IsForceWaveSeriesTower(tower_) &&
           !services_.TowerMechanics()->LaserTowers()->HasActiveBinding(&tower_->Object());
}

// The bonus may be negative, as it is for BoundaryBounce. With a count below one, no effect is
// taken from the pool at all.
void Expansion::Shot::AddBounces(float damageBonusPercent, std::int32_t count) {
    if (count >= 1) Offer(State().RentBoundaryBounceEffect(damageBonusPercent, count));
}

// Damage and time are separate arguments because the callers get them in different ways: a linked
// gene takes them straight from the rule, a tower's own rule works them out from armor and tag.
// Scale and tick interval come from the contribution in both cases.
void Expansion::Shot::AddLavaPool(const Contribution& c, SceneObject* provider, std::int32_t damage,
                                  float seconds) {
    statuses_.AppendProjectileLavaPoolWeaponRule(rules_, StatusSource(provider), tower_,
                                                 {.scale = c.AuxiliaryMagnitude,
                                                  .tickInterval = c.TickInterval,
                                                  .damage = damage,
                                                  .baseDuration = seconds});
}

void Expansion::Shot::AddTravelSeeds(const Contribution& c, float tag) {
    // The requirement is the largest number of seeds, and the tag raises it: 3 with a tag of 2
    // gives 5. Linked genes pass a tag of 0.
    const std::int32_t mostSeeds = Math::SaturatingAddPositive(c.Requirement, RoundToInt(tag));
    // If the magnitude, the value or the limit isn't positive, no effect is rented.
    if (c.Magnitude > 0 && c.Value >= 1 && mostSeeds >= 1)
        Offer(State().RentTravelSeedEffect(c.Magnitude, c.Value, mostSeeds));
}

// A shot leaves one fog, however many genes ask for it.
void Expansion::Shot::AppendLinkedPoisonFogRule(float radius, std::int32_t stacks) {
    // Leaves early, so that an empty request neither adds a fog nor touches one that is already
    // there.
    if (radius <= 0 || stacks < 1) return;
    const std::optional<std::int32_t> index = FindRule(Hit::PoisonFogOnFirstHit);
    if (!index)
        return Add({.Type = Hit::PoisonFogOnFirstHit, .Radius = radius, .Stacks = stacks}, TowerSource());
    // Changes a copy and writes it back. The stacks add up but only the larger radius counts:
    // radius 2 with 3 stacks and radius 3 with 4 stacks become radius 3 with 7 stacks. The source
    // stays that of the first rule.
    ProjectileHitRuleSpec fog = rules_.GetRule(*index);
    fog.Stacks = Math::SaturatingAddPositive(fog.Stacks, stacks);
    fog.Radius = std::max(fog.Radius, radius);
    rules_.Replace(*index, fog);
}

// Slowing fogs aren't merged as the poison fogs are: each contribution adds a rule with the source
// of its own gene.
void Expansion::Shot::AppendLinkedSlowDownFogRule(const Contribution& c) {
    Add({.Type = Hit::SlowDownFogOnFirstHit,
         .Radius = c.Magnitude,
         .Stacks = c.Value,
         .Duration = c.Duration},
        StatusSource(c.SourceObject.Get()));
}

void Expansion::Shot::AppendLinkedToxicAcidPoolRule(const Contribution& c) {
    std::int32_t pools = 0;
    // Each count is a roll of its own, and a count of zero still gives one roll. A count of 4 can
    // thus end in anything from no pool to 4 pools, which then go into one rule as its pool count.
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
    // The growth is kept with the gene and not in the rule, so it is asked for each time a shot is
    // built.
    const float growth =
        services_.ManaRuntime()->ManaGenes()->ResolveManafireTNTBonusDamagePercent(c.SourceObject.Get());
    const std::int32_t damage =
        Math::ResolveManafireExplosionDamage(modifiers_.Damage(), c.AuxiliaryMagnitude, growth, c.Count);
    // Without damage or radius no rule is added. The count of the contribution has already gone
    // into the damage, so the rule itself gets a count of 1.
    if (damage >= 1 && c.Magnitude > 0)
        Add({.Type = Hit::ExplosiveGunpowderOnFirstHit, .Radius = c.Magnitude, .Damage = damage, .Count = 1},
            StatusSource(c.SourceObject.Get()));
}

void Expansion::Shot::AppendIcePiercerDamageRule(const Contribution& c) {
    // Uses the source object without a test: AppendProviders passes on only linked contributions
    // whose gene still exists, and the own rules of a tower never get here.
    const auto* gene = c.SourceObject->TryGet<GeneBase>();
    // The bonus is read from the gene's unit state, so the numbers of the rule itself play no
    // part. Without a state the bonus is 0 and nothing is added.
    const float bonus =
        gene && gene->UnitState() ? gene->UnitState()->IcePiercerFrozenDamageBonusPercent() : 0;
    if (bonus <= 0) return;
    const std::optional<std::int32_t> index = FindRule(Hit::PercentDamageOnPiercedFrozen);
    if (!index) return AddPlain({.Type = Hit::PercentDamageOnPiercedFrozen, .Percent = bonus});
    ProjectileHitRuleSpec rule = rules_.GetRule(*index);
    // Several genes share one rule, and their bonuses add up: 10 and 15 give 25 percent.
    rule.Percent += bonus;
    rules_.Replace(*index, rule);
}

// ---- the service

void Expansion::PreloadResources(const LinkedProjectileRuleSet& rules) {
    LinkedProjectileRuntimeState& state = *services_.LinkedProjectileState();
    for (std::int32_t i = 0; i < rules.count; ++i) {
        const LinkedProjectileRule& rule = rules.Get(i);
        // Goes on after a match because a kind may have several rows;
        // ObliteratorBlackHoleOnFirstHit has three.
        for (const Preload& row : kPreloads)
            if (row.kind == rule.kind) state.EnsurePrefab(row.path);
        if (rule.kind == Kind::ContagionOnFirstHit && rule.count != 0) {
            state.EnsurePrefab(LinkedTemplates::LinkedGoreContagionFogPrefab);
            state.EnsurePrefab(LinkedTemplates::LinkedGoreContagionLightningPrefab);
        }
        if (rule.kind == Kind::ToxicAcidPool)
            services_.StatusRuntime()->PreloadToxicAcidPoolRuntimeResource();
        // Both kinds end in AddLavaPool, so both need the resource, whether the rule comes from a
        // gene or from the tower.
        if (rule.kind == Kind::LavaPool || rule.kind == Kind::LavaPoolBySourceArmor)
            services_.StatusRuntime()->PreloadLavaPoolRuntimeResource();
    }
}

void Expansion::AppendProviders(EntityHandle target, ProjectileEffectSpecWriter*& effects,
                                ProjectileHitRuleWriter& rules, ProjectileSpawnModifierWriter& modifiers) {
    TowerBase* tower = entityMap_.TryGetTower(target);
    const auto* registration = services_.LinkedProjectiles()->FindTarget(tower ? &tower->Object() : nullptr);
    // The registration is found by the tower's object, so the entity has to be compared too. Rules
    // that were stored for an earlier entity of the same object must not go onto this shot.
    if (!registration || registration->Entity != target) return;
    Shot shot(*this, *tower, effects, rules, modifiers);
    if (const LinkedProjectileRuleSet& own = registration->DirectProviders; own.count > 0) {
        // The tag is the same for all own rules of a shot, so it is worked out once, and only if
        // there are such rules.
        const float tag = ResolveDirectTagMagnitude(
            registration->DirectTagMagnitude,
            services_.TowerMechanics()->GetTowerMechanicProjectileTagMagnitude(tower));
        for (std::int32_t i = 0; i < own.count; ++i)
            shot.AppendDirectTowerProjectileProvider(Contribution::From(own.Get(i), nullptr), tag);
    }
    // Needs a registration but no rule in it: a tower that has neither own nor linked rules still
    // gets this poison. It comes after the own rules and before the linked ones.
    if (DirectionalGeneService* directional = services_.DynamicGenes()->DirectionalGenes)
        directional->AppendPoison(tower, effects);
    // A contribution may outlast its gene. Those whose source object is gone are skipped, which
    // the linked cases rely on when they use the gene.
    for (const Contribution& provider : registration->Providers)
        if (provider.SourceObject) shot.AppendLinkedProvider(provider);
}

// Turns a contribution into an explosion rule whose damage is fixed now as a percentage of the
// shot's damage: 200 with an auxiliary of 35 gives 70. The damage is a parameter because this
// method belongs to the service and doesn't know the shot's modifiers.
void Expansion::AppendLinkedExplosionRule(ProjectileHitRuleWriter& rules, TowerBase* tower,
                                          std::int32_t projectileDamage, const Contribution& c) {
    // This type stays for ExplosiveGunpowderExplosion and ExplosionWithTagDamageBonus. A new kind
    // of explosion that isn't tested for below would become a gunpowder explosion too.
    Hit type = Hit::ExplosiveGunpowderOnFirstHit;
    if (c.Kind == Kind::BurstfrostExplosion) type = Hit::BurstfrostExplosionOnFirstHit;
    if (c.Kind == Kind::VoidMatterExplosionOnFirstHit) type = Hit::VoidMatterExplosionOnFirstHit;
    if (c.Kind == Kind::PyroExplosionOnFirstHit) type = Hit::PyroExplosionOnFirstHit;
    ProjectileHitRuleSpec explosion{
        .Type = type,
        .Radius = c.Magnitude,
        .Damage = Math::TruncatePositivePercent(projectileDamage, c.AuxiliaryMagnitude),
        .Count = 1,
        .SourceTower = tower,
        .Source = services_.StatusRuntime()->ResolveStatusSource(tower, c.SourceObject.Get())};
    if (c.Requirement > 0 && tower) {
        // Only bullets beyond the first count: a tower with 5 has 4 extra, and one with 1 or less
        // has none. The bonus goes into Percent and leaves the damage worked out above as it is.
        const std::int32_t extraBullets =
            std::max(1, ToInt32(tower->ReadPropertyValue(EUnitProperty::BulletNum))) - 1;
        explosion.Percent = Math::ResolveStepBonus(extraBullets, c.Requirement, c.TertiaryMagnitude);
    }
    rules.Add(explosion);
}

// The span doesn't own the contributions, so the tower's providers must not be changed while a
// caller walks through it.
std::span<const Contribution> Expansion::ProvidersOf(const TowerBase* tower) const {
    return services_.LinkedProjectiles()->ProvidersOf(tower ? &tower->Object() : nullptr);
}

// Adds to both totals and doesn't reset them, so the caller has to give them their starting
// values. Without bullet info both stay as they were.
void Expansion::AccumulateExplosionRadiusBonuses(TowerBase* tower, const BulletInfo* info, float& flatBonus,
                                                 float& percentBonus) {
    if (!info) return;
    for (const Contribution& c : ProvidersOf(tower)) {
        // Here the magnitude is the step in speed and the auxiliary the radius for each step: a
        // speed of 12 with a step of 5 and 0.3 per step adds 0.6. A negative speed counts as zero.
        if (c.Kind == Kind::ExplosionRadiusPerSpeed)
            flatBonus += c.AuxiliaryMagnitude * StepsOf(Positive(info->speed), c.Magnitude);
        // The bonus is kept as a fraction, so a rule with 25 percent adds 0.25.
        if (c.Kind == Kind::ExplosionPercentModifiers) percentBonus += c.AuxiliaryMagnitude / 100;
    }
}

void Expansion::AccumulateExplosionDamageBonuses(TowerBase* tower, float& percentBonus) {
    for (const Contribution& c : ProvidersOf(tower)) {
        if (c.Kind == Kind::ExplosionPercentModifiers) percentBonus += c.Magnitude / 100;
        if (c.Kind != Kind::ExplosionDamageByFruitCount) continue;
        const SeedManager* seeds = SeedManager::TryGetExisting();
        // Only full steps count: 23 fruits with a requirement of 5 give 4. If there is no seed
        // manager, there are no fruits, and a requirement below 1 is taken as 1.
        const std::int32_t steps = (seeds ? seeds->FruitCount() : 0) / std::max(1, c.Requirement);
        // The limit holds for each contribution and not for the sum. With 4 steps of 3 percent and
        // a limit of 10, one rule adds 0.1, and a second rule like it adds another 0.1.
        percentBonus += std::min(c.Magnitude * static_cast<float>(steps), c.AuxiliaryMagnitude) / 100;
    }
}

bool Expansion::TryRollExplosionCritical(TowerBase* tower, const BulletInfo* info,
                                         float& criticalMultiplier) {
    // Set before the tests, so the caller gets a multiplier it can use even when there is no
    // critical.
    criticalMultiplier = 1;
    // The roll comes last, so a random number is drawn only if the bullet has a critical rate and
    // a provider lets explosions be critical. More than one such provider doesn't raise the
    // chance.
    if (!info || info->CriHitRate <= 0 ||
        std::ranges::count(ProvidersOf(tower), Kind::ExplosionCritical, &Contribution::Kind) == 0 ||
        RollPercent() >= info->CriHitRate)
        return false;
    // A critical damage below 1 is raised to 1, so a critical explosion is never weaker than an
    // ordinary one.
    criticalMultiplier = std::max(1.0f, info->CriHitDamage);
    return true;
}

}  // namespace game
