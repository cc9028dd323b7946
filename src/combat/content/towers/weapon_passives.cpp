#include "combat/content/towers/weapon_passives.h"

namespace game {

using namespace reads;

const MechanismTable<PoisonGunConfiguration>& PoisonGunConfiguration::Table() {
    using C = PoisonGunConfiguration;
    static const MechanismTable<C> table(
        {.title = "poison gun"}, {{{"T_PoisonGun", "T_VenomGun"}, 1, {Count<&C::poisonGunStack>(0)}}});
    return table;
}

const MechanismTable<PlagueGunPassiveConfig>& PlagueGunPassiveConfig::Table() {
    using C = PlagueGunPassiveConfig;
    static const MechanismTable<C> table(
        {.title = "plague fog"}, {{"T_PlagueGun", 2, {Number<&C::radius>(0), Number<&C::duration>(1)}}});
    return table;
}

const MechanismTable<AcidPoolWeaponPassiveConfig>& AcidPoolWeaponPassiveConfig::Table() {
    using C = AcidPoolWeaponPassiveConfig;
    static const MechanismTable<C> table(
        {.title = "acid pool", .limits = {Limit<&C::poolCount>(1), Limit<&C::maxExtraPools>(0)}},
        {
            {"T_AcidGun",
             5,
             {Number<&C::scale>(0), Number<&C::tickInterval>(1), Count<&C::damage>(2),
              Number<&C::baseDuration>(3).Named("duration"), Count<&C::poisonStacks>(4)},
             {.isToxic = true}},
            {"T_ToxicAcidGun",
             9,
             {Number<&C::scale>(0), Number<&C::tickInterval>(1), Count<&C::damage>(2),
              Number<&C::baseDuration>(3).Named("duration"), Count<&C::poisonStacks>(4),
              Count<&C::poolCount>(5), Count<&C::poisonStacksPerExtraPool>(6),
              Count<&C::extraPoolsPerStep>(7), Count<&C::maxExtraPools>(8)},
             {.isToxic = true}},
        });
    return table;
}

const MechanismTable<LavaPoolWeaponPassiveConfig>& LavaPoolWeaponPassiveConfig::Table() {
    using C = LavaPoolWeaponPassiveConfig;
    static const MechanismTable<C> table(
        {.title = "lava pool"}, {{{"T_LavaGun", "T_LavaLauncher"},
                                  4,
                                  {Number<&C::scale>(0), Number<&C::tickInterval>(1), Count<&C::damage>(2),
                                   Number<&C::baseDuration>(3).Named("duration")}}});
    return table;
}

const MechanismTable<ProjectileStatusPassiveConfig>& ProjectileStatusPassiveConfig::Table() {
    using C = ProjectileStatusPassiveConfig;
    using F = ProjectileStatusPassiveFlags;
    static const MechanismTable<C> table(
        {.title = "status",
         .limits = {Limit<&C::requiredPoisonStacks>(0), Limit<&C::areaScale>(0),
                    Limit<&C::areaTickInterval>(0), Limit<&C::areaDamage>(0), Limit<&C::areaDuration>(0),
                    Limit<&C::areaDurationBonus>(0), Limit<&C::areaDamageBonus>(0),
                    Limit<&C::frozenDurationBonus>(0), Limit<&C::executeChance>(0),
                    Limit<&C::poisonDamagePercentBonus>(0)}},
        {
            {"T_HandOfDeath",
             2,
             {Count<&C::poisonStacks>(0), Number<&C::poisonDamagePercent>(1)},
             {.flags = F::Poison | F::PercentDamageOnPoison}},
            {"T_SniperRifle", 0, {}, {.flags = F::ExecuteByChance}},
            {"T_FrostVenomInjector",
             1,
             {Count<&C::poisonStacks>(0)},
             {.flags = F::Poison | F::GreaterColdVenom}},
            {{"T_FrostbiteRifle", "T_FrostAssaultCannon", "T_SnowballCannon"},
             1,
             {Number<&C::frozenDuration>(0)},
             {.flags = F::Frozen}},
            {"T_EternalFrostfire",
             4,
             {Number<&C::areaScale>(0), Number<&C::areaTickInterval>(1), Count<&C::areaDamage>(2),
              Number<&C::areaDuration>(3)},
             {.flags = F::IceLavaOnFirstHit}},
            {"T_HydroCannon",
             2,
             {Number<&C::areaScale>(0), Number<&C::areaDuration>(1)},
             {.flags = F::WaterPuddleOnFirstHit}},
            {{"T_IceShooter", "T_IceSpikeLauncher"},
             1,
             {Count<&C::slowDownStacks>(0)},
             {.flags = F::SlowDown, .slowDownDuration = 2}},
        });
    return table;
}

AcidPoolWeaponPassiveConfig AcidPoolWeaponPassiveConfig::WithLinkedDurationBonus(float bonus) const {
    AcidPoolWeaponPassiveConfig changed = *this;
    changed.linkedDurationBonus = bonus;
    return Table().Limited(changed);
}

LavaPoolWeaponPassiveConfig LavaPoolWeaponPassiveConfig::WithLinkedDurationBonus(float bonus) const {
    LavaPoolWeaponPassiveConfig changed = *this;
    changed.linkedDurationBonus = bonus;
    return changed;
}

ProjectileStatusPassiveConfig ProjectileStatusPassiveConfig::WithAreaBonuses(float durationBonus,
                                                                             std::int32_t damageBonus) const {
    ProjectileStatusPassiveConfig changed = *this;
    changed.areaDurationBonus = durationBonus;
    changed.areaDamageBonus = damageBonus;
    return Table().Limited(changed);
}

ProjectileStatusPassiveConfig ProjectileStatusPassiveConfig::WithTagBonuses(float frozenDurationAdded,
                                                                            float executeByChance,
                                                                            float poisonDamageAdded) const {
    ProjectileStatusPassiveConfig changed = *this;
    changed.frozenDurationBonus = frozenDurationAdded;
    changed.executeChance = executeByChance;
    changed.poisonDamagePercentBonus = poisonDamageAdded;
    return Table().Limited(changed);
}

}  // namespace game
