/*
 * Tests what the rules of links do to the shots of a gun. A rule reaches the gun in one of two
 * ways: a gene beside it provides the rule through the links, or the gun is given the rule
 * directly, with or without a tag effect. The table tests then build a shot without firing it,
 * turn what it carries into lines of text and compare these with the expected lines. Effects whose
 * numbers show during flight are tested with real shots at dummies. The last test needs no gun: it
 * checks how two contributions of one kind are merged.
 */
#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/session/combat_host_services.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/gameplay_status_catalog.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "engine/base/enumerators.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/bullets/enemy_projectile_bounce_rules.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/links/linked_projectile_binding_service.h"
#include "mechanics/links/linked_projectile_registry.h"
#include "mechanics/links/linked_projectile_runtime_state.h"
#include "mechanics/weight/weight_manager.h"
#include "seeds/seed_manager.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

#include <set>

namespace game {
namespace {

using Kind = LinkedProjectileRuleKind;
using Hit = ProjectileHitRuleType;
// All that a shot carries, one line for each thing.
using Carried = std::vector<std::string>;

// The numbers of every rule here. They differ, so that a rule which reads the wrong one shows it, and the
// magnitude makes every chance certain.
constexpr LinkedProjectileRule RuleOf(Kind kind) {
    // The expected rows repeat these numbers as literals, so a change here has to be carried into
    // LinkedRows() and OwnRows() by hand.
    return {.kind = kind,
            .magnitude = 100,
            .duration = 2.5f,
            .value = 3,
            .auxiliaryValue = 4,
            .requirement = 5,
            .count = 2,
            .tickInterval = 0.5f,
            .auxiliaryMagnitude = 30,
            .tertiaryMagnitude = 70,
            .areaBonusPercent = 10};
}
// The rows are worked out from these numbers. 30 percent of 205 damage is 61.5, so the rows also
// show which rules drop the half (61) and which round it up (62). Likewise 11 coins are two whole
// steps of 5, with one left over.
constexpr std::int32_t kDamage = 205, kArmor = 12, kCoins = 11;
// The tag effect has a fraction on purpose of the rows: added to a whole number it shows rounding,
// as when 3 poison stacks become 4.5 and the shot carries 5.
constexpr float kTowerWeight = 6, kGeneWeight = 250, kTag = 1.5f;

// All numbers that aren't 0, in the order of the record.
std::string Rule(const ProjectileHitRuleSpec& rule, bool hasTower = true) {
    using R = ProjectileHitRuleSpec;
    // The type goes in as its number, so two rules with the same numbers but different types still
    // give different lines.
    std::string text = Format("rule {0}:", static_cast<int>(rule.Type));
    // Leaving out zeros works both ways in a comparison: a number that a rule should not have adds
    // a word to the line, and a number that it has lost takes one away.
    const auto add = [&](const char* name, auto value) {
        if (value != 0) text += Format(" {0} {1:0.##}", name, value);
    };
    // The numbers of a rule reach the text through this table and the next. A new field of
    // ProjectileHitRuleSpec has to be entered in one of them, or the comparisons will not notice
    // its value.
    constexpr std::pair<const char*, float R::*> kNumbers[] = {
        {"radius", &R::Radius},     {"chance", &R::Chance},     {"percent", &R::Percent},
        {"most", &R::MostPercent},  {"factor", &R::Factor},     {"strength", &R::Strength},
        {"duration", &R::Duration}, {"tick", &R::TickInterval}, {"weight", &R::WeightStep}};
    constexpr std::pair<const char*, std::int32_t R::*> kCounts[] = {
        {"damage", &R::Damage}, {"tick damage", &R::TickDamage},  {"stacks", &R::Stacks},
        {"amount", &R::Amount}, {"requirement", &R::Requirement}, {"count", &R::Count}};
    for (const auto& [name, number] : kNumbers) add(name, rule.*number);
    for (const auto& [name, count] : kCounts) add(name, static_cast<float>(rule.*count));
    if (rule.IsGreater) text += " greater";
    return text + (hasTower ? "" : ", no tower");
}

// For rows whose rule is expected without the gun as its source tower. Shot() finds that out by
// comparing SourceTower with the gun.
std::string TowerlessRule(const ProjectileHitRuleSpec& rule) {
    return Rule(rule, false);
}

// Recognises a status by comparing its id with those of the catalog passed in, so the caller has
// to hand over the definitions of the running session.
std::string DescribeStatus(const GameplayEffectSpec& spec, const GameplayStatusCatalog& known) {
    const auto is = [&](EffectRuntimeId id) { return spec.effectRuntimeId == id; };
    if (is(known.Slow->Effect)) return Format("slow {0} for {1}", spec.stackDelta, spec.duration);
    if (is(known.Frozen->Effect)) return Format("frozen for {0}", spec.duration);
    if (is(known.Wound->Application)) return Format("wound {0}", spec.stackDelta);
    if (is(known.ColdVenom->Effect)) return "cold venom";
    if (is(known.FrozenOnSlowDownEffectId))
        return Format("{0}% frozen for {1} if slowed", spec.magnitude, spec.duration);
    if (is(known.FrozenOnCriticalHitEffectId))
        return Format("{0}% frozen for {1} if critical", spec.magnitude, spec.duration);
    // The general fields of the spec have special roles here: magnitude is the factor and level
    // the number of wounds needed. The row of ConditionalPoisonAfterWound thus reads "poison 3,
    // times 2 from 5 wounds".
    if (is(known.ConditionalPoisonEffectId))
        return Format("poison {0}, times {1} from {2} wounds", spec.stackDelta, spec.magnitude, spec.level);
    // Tested after the ids, so that an effect with an id of its own keeps its own description even
    // if it carries this flag too.
    if (HasAny(spec.flags, GameplayEffectSpecFlags::PeriodicDamage))
        return Format("poison {0} for {1}", spec.stackDelta, spec.duration);
    // No row expects this text, so a status that is not recognised fails the comparison instead of
    // passing unseen.
    return "an unknown status";
}

std::string DescribeEffect(IBulletRuntimeEffect& effect) {
    // Counts the bounces by taking them out of the effect, and asks for 1000 so that the request
    // does not limit the answer. Since this may use the budget up, an effect should be described
    // once; Shot() builds a new capture for each call.
    if (auto* bounces = dynamic_cast<IBulletBounceBudget*>(&effect))
        return Format("{0} bounces", bounces->ConsumeBounceBudget(1000));
    if (dynamic_cast<GeneBounceModifierRuntimeEffect*>(&effect)) return "acts at bounces";
    if (dynamic_cast<CoinGroundPoolRuntimeEffect*>(&effect)) return "coin pool";
    if (dynamic_cast<DirectTowerTravelSeedRuntimeEffect*>(&effect)) return "sows on its way";
    return dynamic_cast<BalloonSizeRuntimeEffect*>(&effect) ? "balloon" : "an unknown effect";
}

// What a shot of the gun carries while a gene with RuleOf(kind) is linked to it.
struct LinkedRow {
    Kind kind;
    Carried shot;
};

// The lines of a row have to stand in the order in which Shot() collects them: statuses, hit
// rules, runtime effects, size, impulse, chasing, explosions. BloodIcePillar, for example, lists
// its wound and its freeze before its hit rule.
std::vector<LinkedRow> LinkedRows() {
    // The radius is the rule's magnitude of 100, and 61 is 30 percent of the shot's 205 damage,
    // 61.5, without its fraction.
    const auto explosion = [](Hit type) {
        return Rule({.Type = type, .Radius = 100, .Damage = 61, .Count = 1});
    };
    // Two damages differ from the usual 61: ManafireExplosion has 123, which is 61.5 doubled
    // before the fraction is dropped, and SanguineMistExplosion has 62, which is 61.5 rounded up.
    return {
        {Kind::Poison, {"poison 3 for 2.5"}},
        {Kind::SlowDown, {"slow 3 for 2.5"}},
        {Kind::FrozenByProjectileChance, {"frozen for 2.5"}},
        {Kind::FrozenOnSlowDown, {"100% frozen for 2.5 if slowed"}},
        {Kind::FrozenOnCritical, {"100% frozen for 2.5 if critical"}},
        {Kind::Wound, {"wound 3"}},
        {Kind::ConditionalPoisonAfterWound, {"wound 4", "poison 3, times 2 from 5 wounds"}},
        {Kind::ColdVenom, {"cold venom"}},
        {Kind::ManablightPoison, {"poison 6 for 2"}},
        {Kind::BloodIcePillar,
         {"wound 3", "frozen for 2.5", TowerlessRule({.Type = Hit::FrozenWoundPercentBonus, .Percent = 30})}},
        {Kind::PercentDamageOnPoison,
         {TowerlessRule({.Type = Hit::PercentDamageOnPoison, .Percent = 100, .Requirement = 5})}},
        {Kind::PercentDamageOnFrozen, {TowerlessRule({.Type = Hit::PercentDamageOnFrozen, .Percent = 100})}},
        {Kind::CriticalOnFrozen, {TowerlessRule({.Type = Hit::CriticalOnFrozen})}},
        {Kind::IcePiercerGrowth, {TowerlessRule({.Type = Hit::PercentDamageOnPiercedFrozen, .Percent = 9})}},
        {Kind::ArmorSourceOnCritical,
         {Rule({.Type = Hit::ArmorSourceOnCritical, .Chance = 100, .Amount = 3})}},
        {Kind::HealSourceOnCritical, {Rule({.Type = Hit::HealSourceOnCritical, .Amount = 3})}},
        {Kind::RoundCriticalDamageGrowth, {Rule({.Type = Hit::RoundCriticalDamageGrowth, .Percent = 100})}},
        {Kind::LifeSteal,
         {Rule({.Type = Hit::LifeSteal, .Chance = 100, .Factor = 30, .Amount = 3, .Requirement = 5})}},
        {Kind::PoisonFogOnFirstHit, {Rule({.Type = Hit::PoisonFogOnFirstHit, .Radius = 100, .Stacks = 3})}},
        {Kind::SlowDownFog,
         {Rule({.Type = Hit::SlowDownFogOnFirstHit, .Radius = 100, .Stacks = 3, .Duration = 2.5f})}},
        {Kind::ExplosiveGunpowderExplosion, {explosion(Hit::ExplosiveGunpowderOnFirstHit)}},
        {Kind::BurstfrostExplosion, {explosion(Hit::BurstfrostExplosionOnFirstHit)}},
        {Kind::VoidMatterExplosionOnFirstHit, {explosion(Hit::VoidMatterExplosionOnFirstHit)}},
        {Kind::PyroExplosionOnFirstHit, {explosion(Hit::PyroExplosionOnFirstHit)}},
        {Kind::ManafireExplosion,
         {Rule({.Type = Hit::ExplosiveGunpowderOnFirstHit, .Radius = 100, .Damage = 123, .Count = 1})}},
        {Kind::ExplosionAndWound,
         {Rule({.Type = Hit::ExplosionAndWoundOnFirstHit, .Radius = 100, .Percent = 30, .Stacks = 3})}},
        {Kind::SanguineMistExplosion,
         {Rule({.Type = Hit::SanguineMistExplosionOnFirstHit,
                .Radius = 100,
                .Damage = 62,
                .Amount = 3,
                .Requirement = 5,
                .Count = 1})}},
        {Kind::ToxicAcidPool,
         {Rule({.Type = Hit::ToxicAcidPoolOnFirstHit,
                .Radius = 30,
                .Damage = 3,
                .Stacks = 4,
                .Count = 2,
                .Duration = 2.5f,
                .TickInterval = 0.5f})}},
        {Kind::LavaPool,
         {Rule({.Type = Hit::LavaPoolOnFirstHit,
                .Radius = 30,
                .Damage = 3,
                .Duration = 2.5f,
                .TickInterval = 0.5f})}},
        {Kind::AttractImpulseOnFirstHit,
         {Rule({.Type = Hit::AttractImpulseOnFirstHit, .Radius = 100, .Strength = 30})}},
        {Kind::AttractRadiusByWeight,
         {Rule({.Type = Hit::AttractImpulseOnFirstHit, .Radius = 160, .Strength = 3})}},
        {Kind::PlaceSeedOnFirstHit, {Rule({.Type = Hit::PlaceSeedOnFirstHit, .Chance = 100})}},
        {Kind::PoisonBySourceArmor,
         {Rule({.Type = Hit::PoisonBySourceArmor, .Stacks = 3, .Requirement = 5})}},
        {Kind::FrozenBySourceArmor,
         {Rule({.Type = Hit::FrozenBySourceArmor, .Chance = 100, .Duration = 2.5f})}},
        {Kind::GlacialStationaryFreeze, {Rule({.Type = Hit::FrozenByHitChance, .Duration = 0.75f})}},
        {Kind::FissionSplitOnFirstHit,
         {Rule({.Type = Hit::FissionSplitOnFirstHit, .Percent = 100, .Count = 2})}},
        {Kind::SheepTransform, {Rule({.Type = Hit::SheepTransform, .Chance = 100})}},
        {Kind::DamageOnSheep, {Rule({.Type = Hit::DamageOnSheep, .Factor = 100})}},
        {Kind::FrozenDamageByWeight,
         {Rule({.Type = Hit::FrozenDamageByWeight, .Percent = 100, .MostPercent = 30, .WeightStep = 2.5f})}},
        {Kind::PoisonDamageByWeight,
         {Rule({.Type = Hit::PoisonDamageByWeight,
                .Percent = 100,
                .MostPercent = 30,
                .Requirement = 5,
                .WeightStep = 2.5f})}},
        {Kind::PoisonStacksByWeight,
         {Rule({.Type = Hit::PoisonStacksByWeight, .Stacks = 3, .WeightStep = 2.5f})}},
        {Kind::UniformScalePercent, {"size 2"}},
        {Kind::ImpulseStrength, {"impulse 100"}},
        {Kind::ImpulseByProviderWeight, {"impulse 60"}},
        {Kind::TargetChasing, {"chases"}},
        {Kind::BoundaryBounce, {"3 bounces"}},
        {Kind::BounceDamage, {"acts at bounces"}},
        {Kind::BounceDamageByWeight, {"acts at bounces"}},
        {Kind::BouncePoison, {"acts at bounces"}},
        {Kind::BounceOnFrozenHit, {"acts at bounces"}},
        {Kind::GildedEmber, {"coin pool"}},
        {Kind::AuricToxicFluid, {"coin pool"}},
        {Kind::PlaceSeedsByTravelDistance, {"sows on its way"}},
        {Kind::ExplosionRadiusPerSpeed, {"explosions: radius +60 +0%, damage +0 +0%"}},
        {Kind::ExplosionPercentModifiers, {"explosions: radius +0 +30%, damage +0 +100%"}},
        {Kind::ExplosionDamageByFruitCount, {"explosions: radius +0 +0%, damage +0 +30%"}},
        {Kind::ExplosionFlatDamageByWeight, {"explosions: radius +0 +0%, damage +600 +0%"}},
        {Kind::ExplosionCritical, {"critical explosions, times 2"}},
    };
}

// A tower's own rule, without its tag effect and with it. An empty second shot is the same as the first.
struct OwnRow {
    Kind kind;
    // As an empty second shot stands for the first, a row cannot say that the tag effect leaves
    // the shot with nothing. SlowDownFog is such a case and is checked after the loop over the
    // rows.
    Carried plain, tagged = {};
};

std::vector<OwnRow> OwnRows() {
    // The damage is a parameter because the tag effect can change it: for
    // ExplosionWithTagDamageBonus the 30 percent become 31.5, and 31.5 percent of 205 is 64.575,
    // which gives 64.
    const auto explosion = [](Hit type, std::int32_t damage) {
        return Rule({.Type = type, .Radius = 100, .Damage = damage, .Count = 1});
    };
    // For rules in which the tag effect is added to one number.
    using Spec = ProjectileHitRuleSpec;
    // The plain text has to be made before the field is raised, since both texts come from the
    // same copy of the rule. A percent of 100 gives "percent 100" for the first shot and "percent
    // 101.5" for the second.
    const auto raised = [](Kind kind, Spec rule, float Spec::*field, bool hasTower = true) {
        const std::string plain = Rule(rule, hasTower);
        rule.*field += kTag;
        return OwnRow{kind, {plain}, {Rule(rule, hasTower)}};
    };
    // The damage is 70 percent of 205, which is 143.5, without its fraction.
    const Spec blackHole{.Type = Hit::ObliteratorBlackHoleOnFirstHit,
                         .Radius = 100,
                         .Strength = 30,
                         .Damage = 143,
                         .Duration = 2.5f,
                         .TickInterval = 0.5f};
    Spec taggedBlackHole = blackHole;
    // Without the tag effect the black hole has no tick damage, so the word is missing from the
    // plain line. With it, 1.5 percent of 205 is 3.075, which gives 3.
    taggedBlackHole.TickDamage = 3;
    // The tag effect does more than raise a number in some rows. BurstfrostExplosion turns into a
    // frozen fog that lasts 1.5, the balloon grows by 1.5 percent to a size of 1.015, and
    // FieldSeedFruitDamageOnHit gains a percent beside its unchanged factor.
    return {
        {Kind::Poison, {"poison 3 for 2"}, {"poison 5 for 2"}},
        {Kind::SlowDown, {"slow 3 for 2.5"}},
        {Kind::Wound, {"wound 3"}},
        {Kind::WoundWithTagBonus, {"wound 3"}, {"wound 5"}},
        {Kind::Frozen, {"frozen for 2.5"}},
        raised(Kind::PercentDamageOnFrozen, {.Type = Hit::PercentDamageOnFrozen, .Percent = 100},
               &Spec::Percent, false),
        raised(Kind::ExecuteOnCriticalByChance, {.Type = Hit::ExecuteOnCriticalByChance, .Chance = 100},
               &Spec::Chance, false),
        raised(Kind::FrozenWoundBonusDamage, {.Type = Hit::FrozenWoundBonusDamage, .Factor = 100},
               &Spec::Factor, false),
        {Kind::PercentDamageOnFrozenByPenetration,
         {TowerlessRule(
             {.Type = Hit::PercentDamageOnFrozenByPenetration, .Percent = 100, .Requirement = 5})}},
        {Kind::PercentDamageOnFrozenBySourceArmor,
         {Rule({.Type = Hit::PercentDamageOnFrozenBySourceArmor, .Percent = 100, .Requirement = 5})}},
        {Kind::PersistentCriticalDamageGrowth,
         {Rule({.Type = Hit::PersistentCriticalDamageGrowth, .Percent = 100})}},
        {Kind::ArmorSourceOnCritical,
         {Rule({.Type = Hit::ArmorSourceOnCritical, .Chance = 100, .Amount = 3})}},
        {Kind::LifeSteal,
         {Rule({.Type = Hit::LifeSteal, .Chance = 100, .Factor = 30, .Amount = 3, .Requirement = 5})}},
        {Kind::BalloonSizeExplosion, {"balloon"}, {"balloon", "size 1.015"}},
        {Kind::ExplosiveGunpowderExplosion, {explosion(Hit::ExplosiveGunpowderOnFirstHit, 61)}},
        {Kind::ExplosionWithTagDamageBonus,
         {explosion(Hit::ExplosiveGunpowderOnFirstHit, 61)},
         {explosion(Hit::ExplosiveGunpowderOnFirstHit, 64)}},
        {Kind::BurstfrostExplosion,
         {explosion(Hit::BurstfrostExplosionOnFirstHit, 61)},
         {Rule({.Type = Hit::FrozenFogOnFirstHit, .Radius = 100, .Damage = 61, .Duration = kTag})}},
        {Kind::AttractImpulseOnFirstHit,
         {Rule({.Type = Hit::AttractImpulseOnFirstHit, .Radius = 100, .Strength = 30})}},
        {Kind::PlaceSeedOnFirstHit, {Rule({.Type = Hit::PlaceSeedOnFirstHit, .Chance = 100, .Count = 2})}},
        {Kind::PlaceSeedOnFinalHit, {Rule({.Type = Hit::PlaceSeedOnFinalHit, .Chance = 100, .Count = 2})}},
        {Kind::PoisonBySourceArmor,
         {Rule({.Type = Hit::PoisonBySourceArmor, .Stacks = 3, .Requirement = 5})},
         {Rule({.Type = Hit::PoisonBySourceArmor, .Stacks = 5, .Requirement = 5})}},
        raised(Kind::LavaPoolBySourceArmor,
               {.Type = Hit::LavaPoolOnFirstHit,
                .Radius = 30,
                .Damage = 15,
                .Duration = 2.5f,
                .TickInterval = 0.5f},
               &Spec::Duration),
        raised(Kind::ExplosionKnockbackOnFirstHit,
               {.Type = Hit::ExplosionKnockbackOnFirstHit, .Radius = 100, .Strength = 30}, &Spec::Strength),
        raised(Kind::ContagionOnFirstHit,
               {.Type = Hit::ContagionOnFirstHit, .Radius = 100, .Stacks = 3, .IsGreater = true},
               &Spec::Radius),
        raised(Kind::FrozenFogOnFirstHit,
               {.Type = Hit::FrozenFogOnFirstHit, .Radius = 100, .Damage = 61, .Duration = 2.5f},
               &Spec::Radius),
        raised(Kind::FrozenFogOnFinalHit,
               {.Type = Hit::FrozenFogOnEnd, .Radius = 100, .Damage = 61, .Duration = 2.5f}, &Spec::Duration),
        {Kind::ExplosiveRocketSplitOnFirstHit,
         {Rule({.Type = Hit::ExplosiveRocketSplitOnFirstHit, .Percent = 100, .Count = 2})}},
        {Kind::PoisonRemainingDamageOnHit,
         {Rule({.Type = Hit::PoisonRemainingDamageOnHit, .Requirement = 5})}},
        {Kind::BurstRedArrowExplosionOnHit,
         {Rule({.Type = Hit::BurstRedArrowExplosionOnHit, .Radius = 100, .Percent = 30, .Stacks = 3})},
         {Rule({.Type = Hit::BurstRedArrowExplosionOnHit, .Radius = 100, .Percent = 30, .Stacks = 5})}},
        raised(Kind::ActivateSeedsOnFirstHit,
               {.Type = Hit::ActivateSeedsOnFirstHit, .Radius = 100, .IsGreater = true}, &Spec::Radius),
        {Kind::PlaceSeedsByTravelDistance, {"sows on its way"}},
        raised(Kind::FieldSeedFruitDamageOnHit, {.Type = Hit::FieldSeedFruitDamageOnHit, .Factor = 100},
               &Spec::Percent),
        raised(Kind::CoinExplosionOnFirstHit,
               {.Type = Hit::CoinExplosionOnFirstHit, .Radius = 100, .Percent = 30, .Factor = 2.5f},
               &Spec::Factor),
        {Kind::WeightBonusDamage, {Rule({.Type = Hit::WeightBonusDamage, .Factor = 100})}},
        {Kind::SpikeSnapshotDamage, {Rule({.Type = Hit::SpikeSnapshotDamage, .Damage = 10})}},
        {Kind::BlastCrystalExplosionOnFirstHit,
         {Rule({.Type = Hit::BlastCrystalExplosionOnFirstHit, .Radius = 10, .Damage = 61})}},
        {Kind::BlastPiercerExplosionOnHit,
         {Rule({.Type = Hit::BlastPiercerExplosionOnHit, .Radius = 100, .Percent = 2.5f, .Factor = 30})}},
        {Kind::CoinRicochetBounce, {"6 bounces"}},
        {Kind::CrimsonDetonatorExplosionOnFirstHit,
         {Rule({.Type = Hit::CrimsonDetonatorExplosionOnFirstHit, .Radius = 100, .Percent = 30})}},
        {Kind::ObliteratorBlackHoleOnFirstHit, {Rule(blackHole)}, {Rule(taggedBlackHole)}},
        raised(Kind::BlackHoleMakerOnFinalHit,
               {.Type = Hit::BlackHoleMakerOnFinalHit,
                .Radius = 100,
                .Strength = 30,
                .Requirement = 5,
                .Duration = 2.5f},
               &Spec::Radius),
    };
}

// Holds one gun with known armor, weight and coins, and the helpers that give it rules and read
// its shot. A test gives a rule with Provide() and SetDown(), or with GiveOwnRule(), and then
// compares Shot().
class LinkedShots : public MechanismFixture {
protected:
    void SetUp() override {
        MechanismFixture::SetUp();
        gun = Tower({.id = "T_TestGun"});
        // Set to fixed values because rules count them. LavaPoolBySourceArmor, for example, deals
        // 12 damage for 12 armor when each point of armor counts as one step.
        gun->SetArmor(kArmor);
        WeightManager::SetFixedWeight(&gun->Object(), kTowerWeight);
        CoinManager::Instance()->SetCoin(kCoins);
    }

    static LinkedProjectileBindingService& Bindings() { return *Services().LinkedProjectileBindings(); }
    // Registers the rule under the gene's object. The tests call this again and again for one gene
    // and expect the newest rule alone, so a second call replaces the first. The links have to be
    // updated afterwards, which SetDown() does.
    static void Provide(GeneBase& gene, const LinkedProjectileRule& rule) {
        Bindings().RegisterSource(&gene.Object(), gene.CombatEntity(), {.first = rule, .count = 1});
    }
    // Takes the unit off the grid but keeps it alive, so that the same gene can be set down again
    // with another rule. The update of the links has to follow the change of the grid, because it
    // is what takes the rule from the gun.
    static void Lift(FieldItem& unit) {
        GridUnitManager::Instance()->UnregisterUnitFromGridTile(unit.gridUnit.Get());
        LinkManager::Instance()->UpdateLinks();
    }
    // Also serves a unit that already stands on the grid, as after PutGene(): the call then brings
    // a newly provided rule to the gun.
    static void SetDown(FieldItem& unit) {
        GridUnitManager::Instance()->RegisterUnitToGridTile(unit.gridUnit.Get());
        LinkManager::Instance()->UpdateLinks();
    }
    // Gives the gun a rule without any gene or link. Ensure() supplies the ability system of the
    // gun that the providers are bound to.
    void GiveOwnRule(const LinkedProjectileRule& rule, float tag = 0) {
        Bindings().SetDirectProviders(gun.Get(), Bindings().Session().Ensure(&gun->Object()),
                                      {.first = rule, .count = 1});
        // Set on every call, even when it is 0, so that the tag effect of an earlier call does not
        // stay on the gun.
        Bindings().SetDirectTagMagnitude(&gun->Object(), tag);
    }

    // Builds what a shot would carry at its spawn, without putting a bullet on the field, and
    // returns it as text. The result depends on the links at the moment of the call, so the same
    // gun can be asked before and after a change.
    Carried Shot() {
        // A critical rate of 100 leaves no critical hit to luck, which the row of critical
        // explosions needs.
        BulletInfo info{.speed = 250, .damage = kDamage, .CriHitRate = 100, .CriHitDamage = 2};
        BulletRuntimeSpawnCapture shot;
        // Fills the capture and also writes to info: the impulse and the chasing are read from
        // info below, after this call.
        BulletRuntimeSpawnCaptureBuilder::TryBuild(&info, gun.Get(), nullptr, nullptr, true, shot);
        Carried carried;
        for (const GameplayEffectSpec& spec : shot.HitEffectSpecs.Specs())
            carried.push_back(DescribeStatus(spec, Services().StatusRuntime()->Definitions()));
        // A rule counts as having a tower if its source is this gun; any other source, or none,
        // adds "no tower" to the line.
        for (const ProjectileHitRuleSpec& r : shot.HitRules) carried.push_back(Rule(r, r.SourceTower == gun));
        for (const BulletEffectPtr& effect : shot.RuntimeEffects) carried.push_back(DescribeEffect(*effect));
        // Size, impulse and chasing get a line when they differ from those of a plain shot.
        // Without this, a shot that has no rule could not equal an empty list.
        if (shot.RootScale.x != 1) carried.push_back(Format("size {0:0.###}", shot.RootScale.x));
        if (info.strenth != 0) carried.push_back(Format("impulse {0}", info.strenth));
        if (info.isChaseTarget) carried.push_back("chases");
        DescribeExplosions(info, carried);
        return carried;
    }

    // Made anew for each test in SetUp().
    Ref<TowerBase> gun;

private:
    // Explosion bonuses are not part of the capture. They are asked from the projectile service
    // for the gun, in the same way for a shot with a rule and for one without.
    void DescribeExplosions(const BulletInfo& info, Carried& carried) {
        ProjectileRuntimeService& shots = *Services().ProjectileRuntime();
        // The two calls below add to what they are given, so the sums start at 0, while the
        // critical factor starts at 1, which changes nothing.
        float radius = 0, radiusShare = 0, damageShare = 0, critical = 1;
        shots.AccumulateExplosionRadiusBonuses(gun.Get(), &info, radius, radiusShare);
        shots.AccumulateExplosionDamageBonuses(gun.Get(), damageShare);
        const std::int32_t damage = shots.ResolveExplosionFlatDamage(gun.Get());
        // The shares are fractions and are shown as percents: ExplosionPercentModifiers gives 0.3
        // and 1, which read "+30%" and "+100%".
        if (radius + radiusShare + damageShare != 0 || damage != 0)
            carried.push_back(Format("explosions: radius +{0} +{1:0.##}%, damage +{2} +{3:0.##}%", radius,
                                     radiusShare * 100, damage, damageShare * 100));
        // The shot's critical rate of 100 is not enough for this line. The rows without
        // ExplosionCritical expect no such text, so the roll has to fail for a gun that lacks the
        // rule.
        if (shots.TryRollExplosionCritical(gun.Get(), &info, critical))
            carried.push_back(Format("critical explosions, times {0}", critical));
    }
};

TEST_F(LinkedShots, EachRuleOfAGeneIsOnTheShotUntilTheGeneIsLifted) {
    GeneBase& gene = PutGene(*this, "P_Spring", kBeside);
    // Far from the weight of the gun, so that a rule which takes the weight of the wrong one gives
    // another number.
    WeightManager::SetFixedWeight(&gene.Object(), kGeneWeight);
    // IcePiercerGrowth takes its 9 percent from this state of the gene, not from the numbers of
    // the rule.
    gene.UnitState()->SetIcePiercerFrozenDamageBonusPercent(9);
    // At least five fruits are needed for ExplosionDamageByFruitCount: with a requirement of 5
    // they make one step, worth 30 percent.
    SeedManager& seeds = *SeedManager::Instance();
    for (const float x : {-2.0f, -1.0f, 1.0f, 2.0f, 3.0f})
        seeds.ActivateSeed(seeds.PlaceSeed({x, 3, 0}), 1, 1, {}, false, 1);
    ASSERT_GE(seeds.FruitCount(), 5);

    // One gene serves all rows. The check for an empty shot at the end of each pass also proves
    // that nothing is left over for the next row.
    for (const auto& [kind, shot] : LinkedRows()) {
        SCOPED_TRACE(EnumeratorName(kind));
        Provide(gene, RuleOf(kind));
        // Comes after Provide(), so that the update of the links already finds the new rule.
        SetDown(gene);
        EXPECT_EQ(Shot(), shot);
        Lift(gene);
        EXPECT_EQ(Shot(), Carried());
    }
}

TEST_F(LinkedShots, EachRuleOfATowerIsOnItsShotAndGrowsWithItsTagEffect) {
    SpikeHostCommands::Apply(&gun->Object(), 2);
    // Each row is tried on a gun without providers: first plain, then with the tag effect, then
    // cleared again. The last check keeps one row from leaking into the next.
    for (const auto& [kind, plain, tagged] : OwnRows()) {
        SCOPED_TRACE(EnumeratorName(kind));
        GiveOwnRule(RuleOf(kind));
        EXPECT_EQ(Shot(), plain);
        GiveOwnRule(RuleOf(kind), kTag);
        EXPECT_EQ(Shot(), tagged.empty() ? plain : tagged);
        Bindings().ClearDirectProviders(&gun->Object());
        EXPECT_EQ(Shot(), Carried());
    }
    // The fog is on the shot without a tag effect and gone with one. OwnRows() cannot hold this,
    // because there an empty second shot means that nothing changes.
    GiveOwnRule(RuleOf(Kind::SlowDownFog));
    EXPECT_EQ(Shot().size(), 1u);
    GiveOwnRule(RuleOf(Kind::SlowDownFog), kTag);
    EXPECT_EQ(Shot(), Carried());
    // A chance of 30 percent ends at exactly 100 with the tag effect. The row in OwnRows() cannot
    // show it, as its chance is 100 to begin with.
    GiveOwnRule({.kind = Kind::LifeSteal, .magnitude = 30}, kTag);
    EXPECT_EQ(Shot(), Carried{Rule({.Type = Hit::LifeSteal, .Chance = 100})});
    // A step of no armor counts as a step of 1.
    GiveOwnRule({.kind = Kind::LavaPoolBySourceArmor, .auxiliaryValue = 1});
    // 12 steps of armor at an auxiliary value of 1 give 12 damage. Radius, duration and tick are 0
    // in this rule and so are missing from the line.
    EXPECT_EQ(Shot(), Carried{Rule({.Type = Hit::LavaPoolOnFirstHit, .Damage = kArmor})});
}

// Uses real genes with values of their own instead of a provided rule, and covers the two kinds
// that have no row in the tables.
TEST_F(LinkedShots, TwoGenesTurnManaIntoLifeStealAndBounces) {
    GeneBase& whip = Gene({.id = "P_BloodWhip", .values = "4,1"});
    GeneBase& paddle = Gene({.id = "P_SagePaddle", .values = "1,6,1,3"}, kAbove);
    Fight();
    EXPECT_EQ(Shot(), Carried{"1 bounces"});
    // 12 mana is 3 times the whip's 4 and 2 times the paddle's 6, which matches the amount of 3
    // and the second budget of 2 bounces below.
    for (GeneBase* gene : {&whip, &paddle}) Services().ManaResources()->AddMana(&gene->Object(), 12);
    Step();
    // The paddle's first bounce needs no mana and stays an effect of its own, so there are two
    // lines for bounces and not one of 3.
    EXPECT_EQ(Shot(),
              (Carried{Rule({.Type = Hit::LifeSteal, .Chance = 15, .Amount = 3}), "1 bounces", "2 bounces"}));
    Lift(whip);
    Lift(paddle);
    EXPECT_EQ(Shot(), Carried());
}

// Goes through all enumerators of the kind, so a newly added kind fails here until it gets a row
// or is named in the set below.
TEST(LinkedShotRows, CoverEveryKind) {
    // These two are tested with real genes in TwoGenesTurnManaIntoLifeStealAndBounces, so they are
    // entered by hand.
    std::set<Kind> covered{Kind::ManaGeneLifeSteal, Kind::ManaGeneBounce};
    for (const LinkedRow& row : LinkedRows()) covered.insert(row.kind);
    for (const OwnRow& row : OwnRows()) covered.insert(row.kind);
    for (const Kind kind : kEvery<Kind>)
        EXPECT_TRUE(covered.contains(kind)) << EnumeratorName(kind) << " has no row in this file";
}

// For these kinds a chance of 0 means that the shot does not carry the effect at all, which is why
// an empty shot is expected.
TEST_F(LinkedShots, ChancesOfNoughtNeverComeTrue) {
    GeneBase& gene = PutGene(*this, "P_Spring", kBeside);
    for (const Kind kind :
         {Kind::FrozenByProjectileChance, Kind::ToxicAcidPool, Kind::LavaPool, Kind::FrozenBySourceArmor}) {
        LinkedProjectileRule rule = RuleOf(kind);
        rule.magnitude = 0;
        Provide(gene, rule);
        SetDown(gene);
        // Many shots, because one would hardly reveal a small chance: at 1 percent, a single shot
        // would miss it 99 times in 100, and 200 shots together about 13 times in 100. ASSERT
        // stops at the first failure, so that it is reported once.
        for (int shot = 0; shot < 200; ++shot) ASSERT_EQ(Shot(), Carried()) << static_cast<int>(kind);
    }
}

// Poison adds up its stacks and keeps the longer duration: 2 for 4 and 5 for 3 become 7 for 4.
TEST_F(LinkedShots, TwoGenesMergeAndALinkCountsAsOftenAsItApplies) {
    GeneBase &first = PutGene(*this, "P_Spring", kBeside), &second = PutGene(*this, "P_Spring", kAbove);
    Provide(first, {.kind = Kind::Poison, .duration = 4, .value = 2});
    Provide(second, {.kind = Kind::Poison, .duration = 3, .value = 5, .applyOncePerSource = true});
    // Updates the links as a whole, so the rule of the second gene reaches the gun as well.
    SetDown(first);
    EXPECT_EQ(Shot(), Carried{"poison 7 for 4"});
    // Both sources now apply 3 times. The first counts each time and gives 2 * 3 = 6, while the
    // second counts once per source and stays at 5, which makes 11.
    for (GeneBase* gene : {&first, &second})
        Bindings().ApplySource(&gun->Object(), Bindings().Session().Ensure(&gun->Object()),
                               gene->Object().InstanceId(), 3);
    EXPECT_EQ(Shot(), Carried{"poison 11 for 4"});
    // With the first gene gone, its longer duration goes too: the remaining poison has the second
    // gene's own 3, not the merged 4.
    Remove(first);
    EXPECT_EQ(Shot(), Carried{"poison 5 for 3"});
}

TEST_F(LinkedShots, ABalloonGunDoublesItsAttackWithEachStepOfSize) {
    // Read before the balloon rule is given, so that it is the attack without any growth.
    const float plain = Stat(*gun);
    GeneBase& gene = PutGene(*this, "P_Spring", kBeside);
    // Here duration is the percent of size that makes one step, and the tick interval is the
    // factor for each step.
    GiveOwnRule({.kind = Kind::BalloonSizeExplosion, .duration = 25, .tickInterval = 2});
    Provide(gene, {.kind = Kind::UniformScalePercent, .magnitude = 60});
    SetDown(gene);
    // A size of 60 percent holds two whole steps of 25, since the rest of 10 does not count, and
    // two doublings make 4.
    EXPECT_EQ(Stat(*gun), plain * 4);
    Lift(gene);
    EXPECT_EQ(Stat(*gun), plain);
}

// Follows the poison of a real gene from the link to the enemy. A second dummy is needed at the
// end, because the first still has stacks from earlier shots.
TEST_F(LinkedShots, AGunBesidePoisonPowderPoisonsUntilThePowderIsGone) {
    GeneBase& powder = PutGene(*this, "P_PoisonPowder", kBeside);
    Fight();
    EnemyBase& first = DummyNear(*gun);
    EXPECT_TRUE(RunUntil([&] { return CombatRuntimeUtility::GetPoisonStack(&first) > 0; }, 3));
    Remove(powder);
    // A shot keeps what it was given at its spawn, so bullets fired before the removal get time to
    // land before the next dummy appears.
    Run(0.5);
    // Takes the first dummy out of the fight, so that the gun turns to the second one.
    HitEnemy(first, kDummyHealth);
    Step(10);
    const EnemyBase& second = DummyNear(*gun);
    ASSERT_TRUE(RunUntil([&] { return HealthLost(second) > 0; }, 3));
    // Leaves time for a status that comes slightly later than the damage; otherwise a check right
    // at the hit could miss it.
    Step(2);
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(&second), 0);
}

// The kinds that put an effect on the shot, whose numbers show only when it flies.
class LinkedShotsInFlight : public LinkedShots {
protected:
    // Reuses the gene on the cell if there is one, so a second call for the same cell replaces the
    // rule, while another cell adds a rule beside it. The cell has to be empty or hold a gene.
    void Link(const LinkedProjectileRule& rule, Vector2Int cell = kBeside) {
        GeneBase& gene =
            UnitOnCell(cell) ? UnitOnCell(cell)->Get<GeneBase>() : PutGene(*this, "P_Spring", cell);
        Provide(gene, rule);
        SetDown(gene);
    }
    // One shot at a new dummy, on a field that is otherwise empty.
    BulletRuntime& Fire() {
        // Dummy, bullets and areas of the last shot have to go first. A bullet left behind could
        // be taken for the new shot, and an old pool would be counted with the new ones.
        if (dummy) dummy->Recycle();
        for (const bool areas : {false, true})
            for (BulletRuntime* bullet : Bullets(areas)) BulletWorldDriver::RequestEnd(bullet);
        dummy = DummyNear(*gun, {3, -1.5f});
        gun->attackSolver->SetEnabled(true);
        // An exception and not ASSERT, because ASSERT works only in functions that return nothing
        // and this one has to return a bullet.
        if (!RunUntil([] { return !Bullets().empty(); }, 3))
            throw std::runtime_error("The gun holds its fire");
        // Switched off as soon as the first bullet is out, so that no second shot adds its damage
        // or stacks.
        gun->attackSolver->SetEnabled(false);
        return *Bullets().front();
    }
    // It meets nobody, and has turned round twice at the edges of the view.
    BulletRuntime& FireAndBounceTwice() {
        BulletRuntime& shot = Fire();
        // The pointer has to be cleared too, or the next Fire() would recycle the same dummy
        // again.
        dummy->Recycle();
        dummy = nullptr;
        // A round number, so that the damage after the bounces reads as a percentage of it. The
        // speed below is raised so that each edge is reached within the time allowed.
        shot.Combat.Damage = 100;
        shot.Motion.Speed = 60;
        for (int turn = 0; turn < 2; ++turn) {
            // A bounce is noticed by the change of direction, so the old one is copied before the
            // wait.
            const Vector2 direction = shot.Motion.Direction;
            EXPECT_TRUE(RunUntil([&] { return shot.Motion.Direction != direction; }, 2));
        }
        return shot;
    }
    // A failed ASSERT leaves just this function: the calling test is marked as failed but goes on.
    void WaitForHit() {
        ASSERT_TRUE(RunUntil([&] { return HealthLost(*dummy) > 0; }, 2));
    }

    // The target of the latest shot, or null before the first one and after FireAndBounceTwice().
    // WaitForHit() needs it to be set.
    Ref<EnemyBase> dummy;
};

TEST_F(LinkedShotsInFlight, BouncesRaiseTheDamageAndPoisonTheShot) {
    // Sits on another cell than the rules below, so that Link() with the default cell swaps those
    // and leaves the two bounces in place.
    Link({.kind = Kind::BoundaryBounce, .value = 2}, kAbove);
    Fight();
    // The shot starts at 100. Two bounces with a requirement of 2 add 50 percent once: 150. By
    // weight, 6 is two steps of 3, so 25 becomes 50 percent for each bounce and 100 * 1.5 * 1.5 is
    // 225. In the last row 2 * 90 is held at the cap of 100, so each bounce doubles: 400.
    const std::pair<LinkedProjectileRule, std::int32_t> rows[] = {
        {{.kind = Kind::BounceDamage, .magnitude = 50, .requirement = 2}, 150},
        // Two steps of weight, then the cap.
        {{.kind = Kind::BounceDamageByWeight,
          .magnitude = 25,
          .duration = kTowerWeight / 2,
          .auxiliaryMagnitude = 90},
         225},
        {{.kind = Kind::BounceDamageByWeight,
          .magnitude = 90,
          .duration = kTowerWeight / 2,
          .auxiliaryMagnitude = 100},
         400}};
    for (const auto& [rule, damage] : rows) {
        Link(rule);
        EXPECT_EQ(FireAndBounceTwice().Combat.Damage, damage);
    }

    Link({.kind = Kind::BouncePoison, .value = 3});
    BulletRuntime& shot = FireAndBounceTwice();
    // The shot has no target left, so it is slowed down and a dummy is put two units ahead on its
    // path. DummyNear() takes an offset from the gun, hence the subtraction of the gun's position.
    shot.Motion.Speed = 5;
    dummy =
        DummyNear(*gun, shot.Motion.Position + 2 * shot.Motion.Direction - gun->Transform().Position().XY());
    WaitForHit();
    // Each of the two bounces adds the rule's 3 stacks, and the hit delivers them together.
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(dummy.Get()), 2 * 3);
}

TEST_F(LinkedShotsInFlight, OnlyAFrozenEnemyGrantsBounces) {
    Link({.kind = Kind::BounceOnFrozenHit, .magnitude = 100, .value = 2, .requirement = 3, .count = 5});
    Fight();
    // Fire() brings a new dummy for each pass, so the first one is not frozen and the freeze of
    // the second affects nothing else.
    for (const std::int32_t granted : {0, 3}) {
        BulletRuntime& shot = Fire();
        // Lets the shot survive its hit, since its budget is read afterwards.
        shot.Combat.PenetrationLimit = 5;
        // Frozen after the shot has left the gun, so what counts is the enemy's state at the hit
        // and not at the spawn.
        if (granted > 0) Freeze(*dummy);
        WaitForHit();
        // Asks for more than the rule can give, so the 3 that comes back is the budget of the shot
        // and not the size of the request.
        EXPECT_EQ(EnemyProjectileBounceRules::ConsumeRuntimeBounceBudget(shot, 9), granted);
    }
}

TEST_F(LinkedShotsInFlight, CoinsFeedTheLavaAndTheAcid) {
    Fight();
    // Returns the areas on the field shortly after a hit. Fire() ends the older ones, so they come
    // from this shot.
    const auto poolsOfAHit = [&] {
        Fire();
        WaitForHit();
        Run(0.3);
        return Bullets(true);
    };
    Link(RuleOf(Kind::GildedEmber));
    const std::vector<BulletRuntime*> lava = poolsOfAHit();
    // The rule's count of 2 gives two pools. Each coin adds 4 to the base damage of 3, so 11 coins
    // make 3 + 44 = 47.
    ASSERT_EQ(lava.size(), 2u);
    EXPECT_EQ(lava[0]->Combat.Damage, 3 + 4 * kCoins);
    CoinManager::Instance()->SetCoin(4);
    // 4 coins are fewer than the 5 that the rule requires, and then no lava appears at all.
    EXPECT_TRUE(poolsOfAHit().empty());

    Link({.kind = Kind::AuricToxicFluid,
          .magnitude = 1,
          .duration = 2.5f,
          .value = 3,
          .auxiliaryValue = 4,
          .requirement = 5,
          .count = 1,
          .tickInterval = 0.5f,
          .auxiliaryMagnitude = 30});
    // Unlike the lava, the acid also appears with too few coins, with its base of 4 stacks. Whole
    // steps of 5 coins add 30 each: 4 coins give 4, and 11 coins give 4 + 30 * 2 = 64.
    for (const std::int32_t coins : {4, kCoins}) {
        CoinManager::Instance()->SetCoin(coins);
        EXPECT_EQ(poolsOfAHit().size(), 1u);
        // Stops at the first tick that poisons, so that the stacks of later ticks are not counted.
        ASSERT_TRUE(RunUntil([&] { return CombatRuntimeUtility::GetPoisonStack(dummy.Get()) > 0; }, 1));
        EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(dummy.Get()), 4 + 30 * (coins / 5));
    }
}

TEST_F(LinkedShotsInFlight, SeedsFallOnTheWayUpToALimitThatTheTagEffectRaises) {
    constexpr LinkedProjectileRule sowing{
        .kind = Kind::PlaceSeedsByTravelDistance, .magnitude = 0.5f, .value = 2, .requirement = 5};
    Fight();
    // Removes the seeds of the shot before, so that the count belongs to one shot.
    const auto seedsOfAShot = [&] {
        SeedManager::Instance()->ClearAll();
        Fire();
        WaitForHit();
        return SeedManager::Instance()->SeedCount();
    };
    // The requirement of 5 is the limit of seeds for one shot, and the tag effect of 3 raises it
    // to 8. The same rule from a gene has no tag effect and stops at 5.
    GiveOwnRule(sowing, 3);
    EXPECT_EQ(seedsOfAShot(), 8);
    // Without this the gun would have the rule twice, once of its own and once from the gene.
    Bindings().ClearDirectProviders(&gun->Object());
    Link(sowing);
    EXPECT_EQ(seedsOfAShot(), 5);
}

TEST_F(LinkedShotsInFlight, ABalloonBurstsWiderAndPushesHarderTheLargerItIs) {
    GiveOwnRule({.kind = Kind::BalloonSizeExplosion,
                 .magnitude = 1,
                 .duration = 25,
                 .tickInterval = 1,
                 .auxiliaryMagnitude = 50,
                 .tertiaryMagnitude = 4,
                 .areaBonusPercent = 50});
    Fight();
    // The same balloon without growth and at twice its size, which is four steps of 25 percent.
    for (const float size : {0.0f, 100.0f}) {
        Link({.kind = Kind::UniformScalePercent, .magnitude = size});
        const BulletRuntime& shot = Fire();
        // Each step of 25 percent in size adds half of the base: a size of 0 gives 1, and a size
        // of 100 gives 1 + 4 / 2 = 3, so the push grows from 4 to 12.
        const float growth = 1 + size / 25 / 2;
        // Searched by type, because the shot may carry other hit rules and their order is not what
        // is tested here.
        const auto push =
            std::ranges::find(shot.HitRules, Hit::ExplosionKnockbackOnFirstHit, &ProjectileHitRuleSpec::Type);
        ASSERT_NE(push, shot.HitRules.end());
        EXPECT_FLOAT_EQ(push->Strength, 4 * growth);
        // Behind the target, and out of the small burst's reach.
        const Ref<EnemyBase> bystander = DummyNear(*dummy, {2, -1});
        WaitForHit();
        Run(0.3);
        // The bystander is not the target, so any health it loses comes from the burst. It stays
        // unhurt at a growth of 1 and is reached at 3.
        EXPECT_EQ(HealthLost(*bystander), size > 0 ? 5 : 0);
        // Removed, so that the next shot finds nobody but its own dummy.
        bystander->Recycle();
    }
}

TEST(LinkedProjectileMerging, GoesByTheKind) {
    using enum LinkedProjectileRuleKind;
    // For magnitude, duration, value, auxiliary value, requirement, count, tick interval and auxiliary
    // magnitude:
    // '+' is the sum, '>' the larger, '<' the smaller, '.' the first. Empty rows stay two entries.
    const struct {
        std::vector<Kind> kinds;
        // Either one letter for each of the eight numbers or nothing. Eight dots still mean that
        // the two become one entry, which keeps all numbers of the first.
        std::string_view joins;
    } rows[] = {
        {{Poison, SlowDown, Wound}, ".>+....."},
        {{FrozenByProjectileChance, FrozenOnSlowDown, PercentDamageOnFrozen, RoundCriticalDamageGrowth},
         "+>......"},
        {{ConditionalPoisonAfterWound}, "..++...."},
        {{HealSourceOnCritical}, "..>....."},
        {{PoisonFogOnFirstHit, BoundaryBounce, AttractRadiusByWeight}, ">.+....."},
        {{UniformScalePercent, ImpulseStrength, LavaPool, FrozenBySourceArmor, SheepTransform}, "+......."},
        {{SlowDownFog}, ">>+....."},
        {{ToxicAcidPool}, ">>>>.+<>"},
        {{AttractImpulseOnFirstHit}, ">......+"},
        {{ExplosionPercentModifiers}, "+......+"},
        {{FissionSplitOnFirstHit, GildedEmber, AuricToxicFluid, ManablightPoison, ManafireExplosion},
         ".....+.."},
        {{FrozenDamageByWeight, PoisonDamageByWeight, BounceDamageByWeight}, "+<..<..+"},
        {{BounceDamage}, "+...<..."},
        {{BouncePoison}, "..+....."},
        {{BounceOnFrozenHit}, ">.>.++.."},
        {{BloodIcePillar}, "+>+....>"},
        {{SanguineMistExplosion}, ">.>.<..>"},
        {{TargetChasing, ColdVenom, PoisonBySourceArmor, ExplosionCritical}, "........"},
        {{PercentDamageOnPoison, ArmorSourceOnCritical, LifeSteal, ExplosiveGunpowderExplosion,
          BurstfrostExplosion, ExplosionAndWound, ExplosionRadiusPerSpeed, VoidMatterExplosionOnFirstHit,
          PyroExplosionOnFirstHit, PlaceSeedOnFirstHit, PoisonStacksByWeight, ExplosionDamageByFruitCount,
          ExplosionFlatDamageByWeight, ImpulseByProviderWeight, ManaGeneLifeSteal, ManaGeneBounce,
          IcePiercerGrowth},
         ""}};
    // Adds two contributions of one kind, the first with one number in all its fields and the
    // second with the other. The values are given by position, so they depend on the order of the
    // fields in LinkedProjectileRule.
    const auto merge = [](Kind kind, std::int32_t first, std::int32_t second) {
        std::vector<LinkedProjectileContribution> merged;
        for (const std::int32_t whole : {first, second}) {
            const auto real = static_cast<float>(whole);
            LinkedProjectileMergeRules::AddOrMerge(
                merged, LinkedProjectileContribution::From(
                            {kind, real, real, whole, whole, whole, whole, real, real}, nullptr));
        }
        return merged;
    };
    // Each pair is tried in both orders, because one order is not enough to tell the letters
    // apart: with 2 first, keeping the first looks like taking the smaller, and with 5 first like
    // taking the larger.
    for (const auto& [kinds, joins] : rows)
        for (const Kind kind : kinds)
            for (const auto& [first, second] : {std::pair(2, 5), std::pair(5, 2)}) {
                SCOPED_TRACE(static_cast<int>(kind));
                const auto merged = merge(kind, first, second);
                // Checked before the entry is read. For kinds that stay apart, the number of
                // entries is the whole test, as the loop over an empty string does nothing.
                ASSERT_EQ(merged.size(), joins.empty() ? 2u : 1u);
                const LinkedProjectileContribution& c = merged[0];
                // In the same order as the letters of joins, which are matched by index.
                const int got[] = {static_cast<int>(c.Magnitude),
                                   static_cast<int>(c.Duration),
                                   c.Value,
                                   c.AuxiliaryValue,
                                   c.Requirement,
                                   c.Count,
                                   static_cast<int>(c.TickInterval),
                                   static_cast<int>(c.AuxiliaryMagnitude)};
                for (std::size_t i = 0; i < joins.size(); ++i)
                    EXPECT_EQ(got[i], joins[i] == '+'   ? 7
                                      : joins[i] == '>' ? 5
                                      : joins[i] == '<' ? 2
                                                        : first)
                        << i;
            }
    // The sum of 130 is held at 100, a limit that the small numbers of the table do not reach.
    EXPECT_EQ(merge(SheepTransform, 60, 70)[0].Magnitude, 100);
    // These are factors, and what adds up is the part above 1: 2 and 3 bring 1 and 2, which make 1
    // + 3 = 4 and not 5.
    EXPECT_EQ(merge(DamageOnSheep, 2, 3)[0].Magnitude, 4);
    // The table shows two entries for this kind because the other numbers differ there. When they
    // are equal, the magnitudes are added in one entry.
    EXPECT_EQ(merge(PercentDamageOnPoison, 2, 2)[0].Magnitude, 4);
}

}  // namespace
}  // namespace game
