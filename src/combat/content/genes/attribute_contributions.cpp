/*
 * Lists which genes give attribute bonuses to linked towers, and reads the size of each bonus from
 * the gene's values. A row starts from a set that already holds the count, the properties, the
 * bonus types and any minimum; the reads then fill in the magnitudes. Get hands out the parts by
 * index, and Describe puts a part into words for the table. Adding a gene of this kind takes a new
 * row, as long as three parts are enough for it.
 */
#include "combat/content/genes/attribute_contributions.h"

#include "engine/base/error.h"
#include "engine/registry/type_info.h"

namespace game {
namespace {

using S = AttributeContributionSet;
using A = AttributeContributionSpec;
using P = EUnitProperty;
using B = EPropertyBonusType;

// For content that is written in percent while the property is added as a fraction: 50 becomes
// 0.5. The rows use it for CriHitDamage. Bonuses of type Percent keep their number as it is
// written.
float FromPercent(float percent) {
    return percent / 100;
}

// Finds a part by the name that a read carries. Whatever isn't "first" or "second" is taken for
// the third, so a fourth part would need a case of its own here.
const A& PartOf(const S& set, std::string_view part) {
    return part == "first" ? set.first : part == "second" ? set.second : set.third;
}

// The set has to hold the row's start values, because the property and the bonus type come from
// there and not from the gene's values. For P_Scope the first part is of type Percent and ends in
// " bonus in percent", while the second is of type AddValue and ends in " added".
std::string Describe(const S& set, const MechanismRead& read) {
    const A& spec = PartOf(set, read.part);
    return "linked towers: " + WordsOf(EnumName(spec.property)) +
           (spec.bonusType == B::Percent ? " bonus in percent" : " added");
}

}  // namespace

const A& S::Get(std::int32_t index) const {
    // Checks against the three parts that exist and not against count. For P_Balloon, whose count
    // is 1, index 1 still returns a part, but one that the row never filled, so callers have to
    // stop at count themselves.
    if (index < 0 || index > 2) ThrowOutOfRange("index");
    return index == 0 ? first : index == 1 ? second : third;
}

// The numbers in brackets are positions in the gene's values, and they needn't follow the order of
// the parts. P_Spring takes its first part, BulletSpeed, from value 1 and its second, AttackRange,
// from value 0. P_Balloon reads value 1 alone. Swapping two parts of a row without swapping their
// positions would give each property the other's number.
const MechanismTable<S>& S::Table() {
    using namespace reads;
    // Genes that share a row differ in their values alone. The count in a row has to match the
    // parts that it sets up: with 1, a second part would be filled but not counted. A minimum is
    // given just where a row needs one, such as 0 for the RandomBulletSplitAngle of P_Scope or 2
    // for the BulletSpeed of P_Balloon; P_VortexVane sets none for the same angle. Describe is
    // passed last, so that the table can word each read by the part that it fills.
    static const MechanismTable<S> table(
        {.title = "bonus"},
        {
            {"P_Scope",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1)},
             {.count = 2,
              .first = {.property = P::AttackRange, .bonusType = B::Percent},
              .second = {.property = P::RandomBulletSplitAngle, .bonusType = B::AddValue, .minimum = 0}}},
            {"P_Stabilizer",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1)},
             {.count = 2,
              .first = {.property = P::CriHitRate, .bonusType = B::AddValue},
              .second = {.property = P::RandomBulletSplitAngle, .bonusType = B::AddValue, .minimum = 0}}},
            {"P_MultiBarrel",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1)},
             {.count = 2,
              .first = {.property = P::Atk, .bonusType = B::Percent},
              .second = {.property = P::TargetNumToAttack, .bonusType = B::AddValue}}},
            {"P_BalanceBooster",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1)},
             {.count = 2,
              .first = {.property = P::AttackSpeed, .bonusType = B::Percent},
              .second = {.property = P::CriHitRate, .bonusType = B::AddValue}}},
            {"P_ZeroResistancePotion",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1)},
             {.count = 2,
              .first = {.property = P::AttackSpeed, .bonusType = B::Percent},
              .second = {.property = P::BulletSpeed, .bonusType = B::AddValue}}},
            {"P_VortexVane",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1)},
             {.count = 2,
              .first = {.property = P::AttackSpeed, .bonusType = B::Percent},
              .second = {.property = P::RandomBulletSplitAngle, .bonusType = B::AddValue}}},
            {"P_TwistedIronHorn",
             0,
             {Value<&S::first, &A::magnitude>(1), Value<&S::second, &A::magnitude>(0)},
             {.count = 2,
              .first = {.property = P::AttackRange, .bonusType = B::Percent},
              .second = {.property = P::BulletPenetrationNum, .bonusType = B::AddValue}}},
            {{"P_ArmorPiercingRound", "P_AdvancedArmorPiercingBullet"},
             0,
             {Value<&S::first, &A::magnitude>(1), Value<&S::second, &A::magnitude>(0)},
             {.count = 2,
              .first = {.property = P::Atk, .bonusType = B::Percent},
              .second = {.property = P::BulletPenetrationNum, .bonusType = B::AddValue}}},
            {"P_AlloyArmorPlate",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1)},
             {.count = 2,
              .first = {.property = P::Atk, .bonusType = B::Percent},
              .second = {.property = P::AttackRange, .bonusType = B::Percent}}},
            {"P_Spring",
             0,
             {Value<&S::first, &A::magnitude>(1), Value<&S::second, &A::magnitude>(0)},
             {.count = 2,
              .first = {.property = P::BulletSpeed, .bonusType = B::AddValue},
              .second = {.property = P::AttackRange, .bonusType = B::Percent}}},
            {"P_CrystalNecklace",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1).Converted(FromPercent)},
             {.count = 2,
              .first = {.property = P::CriHitRate, .bonusType = B::AddValue},
              .second = {.property = P::CriHitDamage, .bonusType = B::AddValue}}},
            {"P_TurboCharger",
             0,
             {Value<&S::first, &A::magnitude>(0), Value<&S::second, &A::magnitude>(1),
              Value<&S::third, &A::magnitude>(2)},
             {.count = 3,
              .first = {.property = P::AttackSpeed, .bonusType = B::Percent},
              .second = {.property = P::AttackRange, .bonusType = B::Percent},
              .third = {.property = P::BulletSpeed, .bonusType = B::AddValue}}},
            {{"P_FrostGem", "P_Lubricant"},
             0,
             {Value<&S::first, &A::magnitude>(0)},
             {.count = 1, .first = {.property = P::AttackSpeed, .bonusType = B::Percent}}},
            {"P_ExplosiveGunpowder",
             0,
             {Value<&S::first, &A::magnitude>(0)},
             {.count = 1, .first = {.property = P::AttackRange, .bonusType = B::Percent}}},
            {{"P_FirepowerSpring", "P_SmoothCoating"},
             0,
             {Value<&S::first, &A::magnitude>(0)},
             {.count = 1, .first = {.property = P::BulletSpeed, .bonusType = B::AddValue}}},
            {"P_Balloon",
             0,
             {Value<&S::first, &A::magnitude>(1)},
             {.count = 1, .first = {.property = P::BulletSpeed, .bonusType = B::AddValue, .minimum = 2}}},
            {{"P_NeonTail", "P_SparkleFiber"},
             0,
             {Value<&S::first, &A::magnitude>(0).Converted(FromPercent)},
             {.count = 1, .first = {.property = P::CriHitDamage, .bonusType = B::AddValue}}},
            {{"P_CrystalGlass", "P_TransparentCrystal"},
             0,
             {Value<&S::first, &A::magnitude>(0)},
             {.count = 1, .first = {.property = P::CriHitRate, .bonusType = B::AddValue}}},
            {"P_IcePiercer",
             0,
             {Value<&S::first, &A::magnitude>(0)},
             {.count = 1, .first = {.property = P::BulletPenetrationNum, .bonusType = B::AddValue}}},
            {"P_Kettlebell",
             0,
             {Value<&S::first, &A::magnitude>(0)},
             {.count = 1, .first = {.property = P::BulletImpulseStrenth, .bonusType = B::AddValue}}},
            {"P_LuckyClip",
             2,
             {Number<&S::first, &A::magnitude>(0).Named("AttackPercent"),
              Count<&S::second, &A::magnitude>(1).Named("AdditionalProjectiles")},
             {.count = 2,
              .first = {.property = P::Atk, .bonusType = B::Percent},
              .second = {.property = P::BulletNum, .bonusType = B::AddValue}}},
            {"P_PoisonPowder",
             2,
             {Number<&S::first, &A::magnitude>(0).Named("AttackPercent")},
             {.count = 1, .first = {.property = P::Atk, .bonusType = B::Percent}}},
        },
        nullptr, Describe);
    // The table is static, so each call returns the same one and the reference may be kept.
    return table;
}

}  // namespace game
