/*
 * Ties mana towers to their values in two tables, one for towers that earn and spend mana in
 * various ways and one for weapons that make sheep. In both, a row names the tower, how many
 * values it takes, the reader for each position and a starting configuration with the kind.
 * Different kinds share fields, so the meaning of a field can depend on the kind.
 */
#include "combat/content/towers/mana_configuration.h"

#include "combat/content/rules/lifesteal_stack_limit.h"

namespace game {

using namespace reads;

// Decided by kind and not by the track fields, because MagFlowGun reads no values and has all of
// those at zero.
bool ManaMechanicConfiguration::SendsBulletsRound() const {
    return kind == ManaMechanicKind::MagFlowGun || kind == ManaMechanicKind::MagPolestar ||
           kind == ManaMechanicKind::MagVortexCannon || kind == ManaMechanicKind::AstralAegis;
}

// Some shared fields carry another name in a row, given by Named. T_AstralAegis reads killMana as
// killArmorAndMana, and fills armorPerTrack from the position where the other track towers have
// manaPerTrack. The field thresholdPercentPerStep is attack for T_VeskmanaStorm but attack speed
// for T_ManaBloodSaw, so check the kind before using it. The count in Exactly matches the number
// of readers in its row; a new value needs both changed.
const MechanismTable<ManaMechanicConfiguration>& ManaMechanicConfiguration::Table() {
    using C = ManaMechanicConfiguration;
    // More stacks of life steal than this count as so many.
    static const MechanismTable<C> table(
        {.title = "mana",
         .least = 0,
         .limits = {Limit<&C::manaThreshold>(1), Limit<&C::lifestealStack>(0, LifestealStackLimit::Maximum),
                    Limit<&C::overhealUnit>(1), Limit<&C::weightUnitForAttack>(1),
                    Limit<&C::weightDuration>(1)}},
        {
            {"T_MagFlowGun", 0, {}, {.kind = ManaMechanicKind::MagFlowGun}},
            {"T_MagPolestar",
             Exactly(4),
             {Count<&C::killMana>(0), Count<&C::manaPerTrack>(1), Count<&C::trackPerStep>(2),
              Count<&C::maximumTrackBonus>(3)},
             {.kind = ManaMechanicKind::MagPolestar}},
            {"T_MagVortexCannon",
             Exactly(4),
             {Count<&C::killMana>(0), Count<&C::manaPerTrack>(1), Count<&C::trackPerStep>(2),
              Count<&C::maximumTrackBonus>(3)},
             {.kind = ManaMechanicKind::MagVortexCannon}},
            {"T_AstralAegis",
             Exactly(4),
             {Count<&C::killMana>(0).Named("killArmorAndMana"), Count<&C::armorPerTrack>(1),
              Count<&C::trackPerStep>(2), Count<&C::maximumTrackBonus>(3)},
             {.kind = ManaMechanicKind::AstralAegis}},
            {"T_VeskmanaStorm",
             Exactly(4),
             {NonNegativeNumber<&C::freezeDuration>(0), Count<&C::manaOnFreeze>(1),
              PositiveInteger<&C::manaThreshold>(2),
              NonNegativeNumber<&C::thresholdPercentPerStep>(3).Named("attackPercentPerStep")},
             {.kind = ManaMechanicKind::VeskmanaStorm}},
            {"T_ManaBloodSaw",
             Exactly(6),
             {Count<&C::lifestealStack>(0), Count<&C::woundStack>(1), PositiveInteger<&C::overhealUnit>(2),
              Count<&C::manaOnOverheal>(3), PositiveInteger<&C::manaThreshold>(4),
              NonNegativeNumber<&C::thresholdPercentPerStep>(5).Named("attackSpeedPercentPerStep")},
             {.kind = ManaMechanicKind::ManaBloodSaw}},
            {"T_HeavyManaGun",
             Exactly(8),
             {NonNegativeNumber<&C::fixedWeight>(0), PositiveNumber<&C::weightUnitForAttack>(1),
              NonNegativeNumber<&C::attackPerWeightStep>(2), Count<&C::killMana>(3),
              Count<&C::manaThreshold>(4), NonNegativeNumber<&C::weightPerManaStep>(5),
              PositiveInteger<&C::weightDuration>(6), NonNegativeNumber<&C::weightDamageFactor>(7)},
             {.kind = ManaMechanicKind::HeavyManaGun}},
        });
    return table;
}

// All four weapons read a mana threshold, and it must be positive. The other fields belong to one
// or two kinds and stay zero elsewhere in the rows' starting configurations.
const MechanismTable<ManaWeaponConfiguration>& ManaWeaponConfiguration::Table() {
    using C = ManaWeaponConfiguration;
    // T_MutationBlaster has no value for a cap, so its row sets maximumBonus to the largest float,
    // which in effect means no cap. T_ArcaneFissionBlaster reads its cap, and its threshold isn't
    // first: values 2, 10, 5 and 50 mean 2 mana for a sheep hit, threshold 10, bonus 5 and cap 50.
    static const MechanismTable<C> table(
        {.title = "mana weapon", .least = 0, .limits = {Limit<&C::sheepDamageMultiplier>(1)}},
        {
            {"T_RamsHornMagicGun",
             Exactly(1),
             {PositiveInteger<&C::manaThreshold>(0)},
             {.kind = ManaWeaponKind::RamsHornMagicGun}},
            {"T_ShepherdsWhisper",
             Exactly(3),
             {PositiveInteger<&C::manaThreshold>(0), NonNegativeNumber<&C::sheepDamageMultiplier>(1),
              NonNegativeNumber<&C::sheepAttackPerKill>(2)},
             {.kind = ManaWeaponKind::ShepherdsWhisper}},
            {"T_MutationBlaster",
             Exactly(4),
             {PositiveInteger<&C::manaThreshold>(0), NonNegativeNumber<&C::bonusPerThreshold>(1),
              NonNegativeNumber<&C::bombSheepDamagePercent>(2),
              NonNegativeNumber<&C::bombSheepExplosionRadius>(3)},
             {.kind = ManaWeaponKind::MutationBlaster, .maximumBonus = std::numeric_limits<float>::max()}},
            {"T_ArcaneFissionBlaster",
             Exactly(4),
             {PositiveInteger<&C::manaThreshold>(1), NonNegativeNumber<&C::bonusPerThreshold>(2),
              NonNegativeNumber<&C::maximumBonus>(3), Count<&C::manaOnSheepHit>(0)},
             {.kind = ManaWeaponKind::ArcaneFissionBlaster}},
        });
    return table;
}

}  // namespace game
