// What the fields of each kind of rule are, in words for those who write content.

#include "combat/content/rules/linked_rule_tables.h"
#include "engine/base/enumerators.h"
#include "engine/base/format.h"

namespace game {
namespace {

using K = LinkedProjectileRuleKind;

// Named like the fields of a rule; null for those that no text fills.
struct Meanings {
    // Has no default text, as it is the key by which a row is found. The fields below keep a fixed
    // order: designated initializers must follow the order of declaration, so moving one breaks
    // the rows that use both it and a neighbour.
    K kind;
    // What it measures changes from kind to kind: a radius for most explosions, a chance for
    // LavaPool, a size for GildedEmber.
    const char* magnitude = nullptr;
    // Not always a time. Kinds that scale with weight keep the size of their step here, and
    // CoinExplosionOnFirstHit its damage for each coin.
    const char* duration = nullptr;
    // Whole numbers in the rule itself, hence mostly stacks, bounces or plain damage.
    const char* value = nullptr;
    // A second whole number beside value, such as the poison of ToxicAcidPool next to its damage.
    const char* auxiliaryValue = nullptr;
    // Either a threshold, the size of a step or an upper limit. GildedEmber needs that many coins,
    // PoisonBySourceArmor counts armor in steps of it, and PlaceSeedsByTravelDistance stops at it.
    const char* requirement = nullptr;
    // The count of a single rule, such as seeds or fragments. The rule set has a field of the same
    // name, which is not meant here.
    const char* count = nullptr;
    // A time for pools and fluids, but a factor of the attack for BalloonSizeExplosion.
    const char* tickInterval = nullptr;
    // Mostly the damage share of an explosion whose radius is in magnitude; for pools it is the
    // size, because their magnitude is a chance.
    const char* auxiliaryMagnitude = nullptr;
    // For kinds that have already used the two other magnitudes, such as the knockback of
    // BalloonSizeExplosion.
    const char* tertiaryMagnitude = nullptr;
    // BalloonSizeExplosion alone has a text for it.
    const char* areaBonusPercent = nullptr;
};

// Counted to 100 and not to 1, so writers enter 25 for one time in four.
constexpr const char* kChance = "chance in percent";
constexpr const char* kRadius = "radius";
constexpr const char* kSize = "size";
// Where time for an effect and time between hits both occur, as in LavaPool, this one goes with
// duration and kInterval with tickInterval.
constexpr const char* kSeconds = "seconds that it lasts";
constexpr const char* kInterval = "seconds between its hits";
// An absolute amount, unlike kShare, which depends on the damage of the shot that caused it.
constexpr const char* kDamage = "damage";
constexpr const char* kShare = "damage in percent of the shot's";
// The whole bonus at once. kStepBonus is for kinds where it grows with armor, weight, bounces or
// the like, and there another field holds the size of the step.
constexpr const char* kBonus = "damage bonus in percent";
constexpr const char* kStepBonus = "damage bonus in percent for each step";
// In each row that has it, this limit stands in auxiliaryMagnitude and the bonus for each step in
// magnitude.
constexpr const char* kMostBonus = "damage bonus in percent, at most";
constexpr const char* kPoison = "poison stacks";
constexpr const char* kWounds = "wound stacks";
constexpr const char* kSlow = "slow stacks";
// Goes with requirement in every row that uses it, so the step is a whole number of armor.
constexpr const char* kArmorStep = "armor for one step";
// Goes with duration, not requirement, in every row that uses it. The step can thus be a fraction,
// and PoisonDamageByWeight has requirement free for the poison it needs.
constexpr const char* kWeightStep = "weight for one step";
constexpr const char* kCoinStep = "coins for one step";

// One row for each kind that has something to tell; the first row of a kind wins, so a second one
// would go unread. Some kinds have no row, TargetChasing among them, and asking for a field of
// theirs leads to the fallback in DescribeRule. When a projectile table starts to read a further
// field, its text belongs here, or the test of the rule meanings fails.
constexpr Meanings kMeanings[] = {
    {.kind = K::Poison, .value = kPoison},
    {.kind = K::SlowDown, .value = kSlow},
    {.kind = K::FrozenByProjectileChance, .magnitude = kChance, .duration = kSeconds},
    {.kind = K::FrozenOnSlowDown, .magnitude = kChance, .duration = kSeconds},
    {.kind = K::Wound, .value = kWounds},
    {.kind = K::ConditionalPoisonAfterWound,
     .value = kPoison,
     .auxiliaryValue = kWounds,
     .requirement = "wounds that multiply the poison",
     .count = "factor of the poison then"},
    {.kind = K::PercentDamageOnPoison,
     .magnitude = kBonus,
     .requirement = "poison stacks needed; 0 gives the bonus for each stack"},
    {.kind = K::PercentDamageOnFrozen, .magnitude = kBonus},
    {.kind = K::ExecuteOnCriticalByChance, .magnitude = kChance},
    {.kind = K::PersistentCriticalDamageGrowth,
     .magnitude = "critical damage gained for good with each critical hit"},
    {.kind = K::ArmorSourceOnCritical, .magnitude = kChance, .value = "armor for the tower"},
    {.kind = K::HealSourceOnCritical, .value = "health for the tower"},
    {.kind = K::RoundCriticalDamageGrowth,
     .magnitude = "critical damage in percent gained with each critical hit, for the round"},
    {.kind = K::LifeSteal,
     .value = "life steal stacks",
     .requirement = "wounds on the enemy that raise the chance",
     .auxiliaryMagnitude = "factor of the chance then"},
    {.kind = K::PoisonFogOnFirstHit, .magnitude = kRadius, .value = kPoison},
    {.kind = K::UniformScalePercent, .magnitude = "size bonus in percent"},
    {.kind = K::ImpulseStrength, .magnitude = "impulse added"},
    {.kind = K::ExplosiveGunpowderExplosion,
     .magnitude = kRadius,
     .requirement = "bullets beyond the first for one step",
     .auxiliaryMagnitude = kShare,
     .tertiaryMagnitude = kStepBonus},
    {.kind = K::BalloonSizeExplosion,
     .magnitude = kRadius,
     .duration = "size bonus in percent for one step",
     .tickInterval = "factor of the attack for each step",
     .auxiliaryMagnitude = kShare,
     .tertiaryMagnitude = "knockback",
     .areaBonusPercent = "radius bonus in percent for each step"},
    {.kind = K::ExplosionWithTagDamageBonus, .magnitude = kRadius, .auxiliaryMagnitude = kShare},
    {.kind = K::BurstfrostExplosion, .magnitude = kRadius, .auxiliaryMagnitude = kShare},
    {.kind = K::SlowDownFog, .magnitude = kRadius, .value = kSlow},
    {.kind = K::ToxicAcidPool,
     .magnitude = kChance,
     .duration = kSeconds,
     .value = kDamage,
     .auxiliaryValue = kPoison,
     .tickInterval = kInterval,
     .auxiliaryMagnitude = kSize},
    {.kind = K::LavaPool,
     .magnitude = kChance,
     .duration = kSeconds,
     .value = kDamage,
     .tickInterval = kInterval,
     .auxiliaryMagnitude = kSize},
    {.kind = K::ExplosionAndWound, .magnitude = kRadius, .value = kWounds, .auxiliaryMagnitude = kShare},
    {.kind = K::ExplosionRadiusPerSpeed,
     .magnitude = "bullet speed for one step",
     .auxiliaryMagnitude = "radius for each step"},
    {.kind = K::AttractImpulseOnFirstHit, .magnitude = kRadius, .auxiliaryMagnitude = "speed of the pull"},
    {.kind = K::VoidMatterExplosionOnFirstHit, .magnitude = kRadius, .auxiliaryMagnitude = kShare},
    {.kind = K::PyroExplosionOnFirstHit, .magnitude = kRadius, .auxiliaryMagnitude = kShare},
    {.kind = K::PlaceSeedOnFirstHit, .magnitude = kChance, .count = "seeds"},
    {.kind = K::PlaceSeedOnFinalHit, .count = "seeds"},
    {.kind = K::ExplosionPercentModifiers,
     .magnitude = kBonus,
     .auxiliaryMagnitude = "radius bonus in percent"},
    {.kind = K::PoisonBySourceArmor, .value = "poison stacks for each step", .requirement = kArmorStep},
    {.kind = K::FrozenBySourceArmor,
     .magnitude = "chance in percent for each step",
     .duration = kSeconds,
     .requirement = kArmorStep},
    {.kind = K::FissionSplitOnFirstHit, .magnitude = kShare, .count = "fragments"},
    {.kind = K::SheepTransform, .magnitude = kChance},
    {.kind = K::DamageOnSheep, .magnitude = kBonus},
    {.kind = K::ManablightPoison, .value = kPoison},
    {.kind = K::ManafireExplosion, .magnitude = kRadius, .auxiliaryMagnitude = kShare},
    {.kind = K::LavaPoolBySourceArmor,
     .duration = kSeconds,
     .value = kDamage,
     .auxiliaryValue = "damage for each step",
     .requirement = kArmorStep,
     .tickInterval = kInterval,
     .auxiliaryMagnitude = kSize},
    {.kind = K::ContagionOnFirstHit, .magnitude = kRadius, .value = "stacks that spread, at most"},
    {.kind = K::Frozen, .duration = kSeconds},
    {.kind = K::FrozenFogOnFirstHit,
     .magnitude = kRadius,
     .duration = kSeconds,
     .auxiliaryMagnitude = kShare},
    {.kind = K::FrozenFogOnFinalHit,
     .magnitude = kRadius,
     .duration = kSeconds,
     .auxiliaryMagnitude = kShare},
    {.kind = K::ExplosiveRocketSplitOnFirstHit, .magnitude = kShare, .count = "small rockets"},
    {.kind = K::BurstRedArrowExplosionOnHit,
     .magnitude = kRadius,
     .value = kWounds,
     .auxiliaryMagnitude = kShare},
    {.kind = K::ActivateSeedsOnFirstHit, .magnitude = kRadius},
    {.kind = K::PlaceSeedsByTravelDistance,
     .magnitude = "distance for one step",
     .value = "seeds for each step",
     .requirement = "seeds, at most"},
    {.kind = K::CoinExplosionOnFirstHit,
     .magnitude = kRadius,
     .duration = "damage for each coin",
     .auxiliaryMagnitude = kShare},
    {.kind = K::FrozenWoundBonusDamage, .magnitude = "damage for each wound"},
    {.kind = K::WeightBonusDamage, .magnitude = "damage for each unit of weight"},
    {.kind = K::PercentDamageOnFrozenBySourceArmor, .magnitude = kStepBonus, .requirement = kArmorStep},
    {.kind = K::BlastCrystalExplosionOnFirstHit,
     .magnitude = kRadius,
     .duration = "radius for each step",
     .requirement = kArmorStep,
     .auxiliaryMagnitude = kShare},
    {.kind = K::BlastPiercerExplosionOnHit,
     .magnitude = kRadius,
     .duration = kShare,
     .auxiliaryMagnitude = "damage bonus in percent for each enemy pierced before"},
    {.kind = K::CoinRicochetBounce,
     .magnitude = "damage bonus in percent with each bounce",
     .value = "bounces for each step",
     .requirement = kCoinStep},
    {.kind = K::WoundWithTagBonus, .value = kWounds},
    {.kind = K::CrimsonDetonatorExplosionOnFirstHit, .magnitude = kRadius, .auxiliaryMagnitude = kShare},
    {.kind = K::ObliteratorBlackHoleOnFirstHit,
     .magnitude = kRadius,
     .duration = kSeconds,
     .auxiliaryMagnitude = "strength of the pull",
     .tertiaryMagnitude = kShare},
    {.kind = K::BlackHoleMakerOnFinalHit,
     .magnitude = kRadius,
     .requirement = "health of an enemy that it executes, at most"},
    {.kind = K::FrozenDamageByWeight,
     .magnitude = kStepBonus,
     .duration = kWeightStep,
     .auxiliaryMagnitude = kMostBonus},
    {.kind = K::PoisonDamageByWeight,
     .magnitude = kStepBonus,
     .duration = kWeightStep,
     .requirement = "poison stacks needed",
     .auxiliaryMagnitude = kMostBonus},
    {.kind = K::PoisonStacksByWeight, .duration = kWeightStep, .value = "poison stacks for each step"},
    {.kind = K::ExplosionDamageByFruitCount,
     .magnitude = kStepBonus,
     .requirement = "fruits for one step",
     .auxiliaryMagnitude = kMostBonus},
    {.kind = K::ExplosionFlatDamageByWeight, .magnitude = "damage for each unit of weight"},
    {.kind = K::ImpulseByProviderWeight,
     .magnitude = "weight of the gene for one step",
     .auxiliaryMagnitude = "impulse for each step"},
    {.kind = K::AttractRadiusByWeight,
     .magnitude = kRadius,
     .duration = kWeightStep,
     .auxiliaryMagnitude = "radius bonus in percent for each step",
     .tertiaryMagnitude = "radius bonus in percent, at most"},
    {.kind = K::BoundaryBounce, .magnitude = "damage lost in percent with each bounce", .value = "bounces"},
    {.kind = K::BounceDamage, .magnitude = kStepBonus, .requirement = "bounces for one step"},
    {.kind = K::BounceDamageByWeight,
     .magnitude = kStepBonus,
     .duration = kWeightStep,
     .auxiliaryMagnitude = kMostBonus},
    {.kind = K::BouncePoison, .value = kPoison},
    {.kind = K::BounceOnFrozenHit,
     .magnitude = kChance,
     .value = "bounces each time",
     .requirement = "bounces, at most"},
    {.kind = K::BloodIcePillar,
     .magnitude = "chance to freeze in percent",
     .duration = "seconds frozen",
     .value = kWounds,
     .auxiliaryMagnitude = "bonus in percent for the damage of wounds"},
    {.kind = K::SanguineMistExplosion,
     .magnitude = kRadius,
     .value = "health for each step",
     .requirement = "wounded enemies for one step",
     .auxiliaryMagnitude = kShare},
    {.kind = K::GildedEmber,
     .magnitude = kSize,
     .duration = kSeconds,
     .value = kDamage,
     .auxiliaryValue = "damage for each coin",
     .requirement = "coins needed",
     .tickInterval = kInterval},
    {.kind = K::AuricToxicFluid,
     .magnitude = kSize,
     .duration = kSeconds,
     .value = kDamage,
     .auxiliaryValue = kPoison,
     .requirement = kCoinStep,
     .tickInterval = kInterval,
     .auxiliaryMagnitude = "poison stacks for each step"},
    {.kind = K::PercentDamageOnFrozenByPenetration,
     .magnitude = kStepBonus,
     .requirement = "penetration for one step"},
};

// Ties the name of a field, as a read gives it, to the member that holds its text, so that the
// lookup needs no branch for each field.
struct FieldOfMeanings {
    std::string_view name;
    // A pointer to a member, not to a text: it yields one only together with a row.
    const char* Meanings::*text;
};
// The names must be spelled exactly like the fields of LinkedProjectileRule, and a field added to
// Meanings stays unreachable until it is listed here. The kind is left out on purpose of the
// lookup, as it has no text.
constexpr FieldOfMeanings kFields[] = {{"magnitude", &Meanings::magnitude},
                                       {"duration", &Meanings::duration},
                                       {"value", &Meanings::value},
                                       {"auxiliaryValue", &Meanings::auxiliaryValue},
                                       {"requirement", &Meanings::requirement},
                                       {"count", &Meanings::count},
                                       {"tickInterval", &Meanings::tickInterval},
                                       {"auxiliaryMagnitude", &Meanings::auxiliaryMagnitude},
                                       {"tertiaryMagnitude", &Meanings::tertiaryMagnitude},
                                       {"areaBonusPercent", &Meanings::areaBonusPercent}};

// Finds the row by kind and then the member by name. LavaPool with "tickInterval" gives "seconds
// between its hits"; LavaPool with "requirement" gives null, because its row leaves that text
// unset.
const char* TryFindMeaning(K kind, std::string_view field) {
    // A plain search through both arrays is enough for a few dozen rows.
    for (const Meanings& meanings : kMeanings)
        if (meanings.kind == kind)
            for (const FieldOfMeanings& known : kFields)
                if (known.name == field) return meanings.*known.text;
    // Reached when the kind has no row or the name isn't in kFields. The caller can't tell this
    // from an unset text and needn't, as all three mean that nothing is known.
    return nullptr;
}

}  // namespace

// Joins the kind in plain words with the meaning of the field that is read. The text depends on
// the kind and the field's name alone, never on the number itself.
std::string DescribeRule(const LinkedProjectileRuleSet& rules, const MechanismRead& read) {
    // Any part other than "second" counts as the first rule. The kinds must already be set in the
    // given rules: one left at its default would be described as Poison, the enumerator with the
    // value 0.
    const K kind = read.part == "second" ? rules.second.kind : rules.first.kind;
    const char* meaning = TryFindMeaning(kind, read.field);
    // A missing text doesn't throw but yields a sentence that names this file. The test of the
    // rule meanings searches for that name, so if the file is renamed, the message and the test
    // must change together.
    return WordsOf(EnumeratorName(kind)) + ": " +
           (meaning ? meaning : Format("rule_meanings.cpp doesn't tell what '{0}' is", read.field));
}

}  // namespace game
