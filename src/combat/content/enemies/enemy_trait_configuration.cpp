/*
 * Reads the values of an enemy trait into named fields by way of one table. Each row ties a trait
 * id to the fields that it fills and to the positions of their values. Parse looks up the row,
 * refuses an unknown id, checks the sizes of the giant trait and returns the filled configuration
 * by value.
 */
#include "combat/content/enemies/enemy_trait_configuration.h"

#include "engine/base/error.h"

namespace game {

using namespace reads;

// The number in brackets is the position of a value, counted from zero. Traits may share a field
// and still read it from different positions: damageReductionRatio is value 1 for
// GE_ET_DiffuseReflection but value 0 for GE_ET_IceArmor. Reordering the values of a trait
// therefore means changing its row as well.
const MechanismTable<EnemyTraitConfiguration>& EnemyTraitConfiguration::Table() {
    using C = EnemyTraitConfiguration;
    // Built on the first call and kept until the program ends, so the reference that is returned
    // stays valid.
    static const MechanismTable<C> table(
        {.title = "trait", .hasCapitalNames = true},
        {
            {"GE_ET_Angry", 2, {Number<&C::moveSpeedMultiplier>(0), Number<&C::attackPercentMultiplier>(1)}},
            {"GE_ET_AntiCold", 2, {Number<&C::slowReduction>(0), Number<&C::frozenDurationReduction>(1)}},
            {"GE_ET_AntiMagic", 0, {}},
            {"GE_ET_BounceSink", 2, {Number<&C::consumedBounces>(0), Number<&C::flatDamageReduction>(1)}},
            {"GE_ET_Burden", 1, {Number<&C::attackPerWeight>(0)}},
            {"GE_ET_CoatingPeel",
             2,
             {Number<&C::moveSpeedBonusRatio>(0), Number<&C::coatingRemovalChance>(1)}},
            {"GE_ET_Corrosion", 1, {Number<&C::healingPercent>(0)}},
            {"GE_ET_Crippling", 1, {Number<&C::armorBlockChance>(0)}},
            {"GE_ET_Debridement",
             3,
             {Number<&C::debridementPeriod>(0), Number<&C::recoveryHealthFraction>(1),
              Number<&C::woundsPerPeriod>(2)}},
            {"GE_ET_DevilBlade", 2, {Number<&C::attackSpeedMultiplier>(0), Number<&C::armorDamage>(1)}},
            {"GE_ET_DiffuseReflection",
             2,
             {Number<&C::consumedBounces>(0), Number<&C::damageReductionRatio>(1)}},
            {"GE_ET_Flash", 1, {Number<&C::flashDistance>(0)}},
            {"GE_ET_Fly", 0, {}},
            {"GE_ET_FrenzyMark",
             2,
             {Number<&C::damageReductionRatio>(0), Number<&C::markedSpeedBonusRatio>(1)}},
            {"GE_ET_Giant",
             3,
             {Number<&C::bodyScaleMultiplier>(0), Number<&C::healthAndMassMultiplier>(1),
              Number<&C::moveSpeedDivisor>(2)}},
            {"GE_ET_GoldPlating",
             3,
             {Number<&C::damageReductionRatio>(0), Number<&C::damageReductionPerCoin>(1),
              Number<&C::maximumCoinDamageReduction>(2)}},
            {"GE_ET_Grit", 1, {Text<&C::corpseEnemyId>(0)}},
            {"GE_ET_HeatPower", 1, {Number<&C::dashDistanceEquivalent>(0)}},
            {"GE_ET_IceArmor", 1, {Number<&C::damageReductionRatio>(0)}},
            {"GE_ET_IronCutting", 2, {Number<&C::additionalAttack>(0), Number<&C::weightLoss>(1)}},
            {"GE_ET_MagicProtection", 1, {Number<&C::protectionCharges>(0)}},
            {"GE_ET_ManaDevour", 2, {Number<&C::healingPerTenMana>(0), Number<&C::manaLockDuration>(1)}},
            {"GE_ET_Pests", 1, {Number<&C::fruitRemovalRadius>(0)}},
            {"GE_ET_Plunder", 0, {}},
            {"GE_ET_PoisonResist",
             2,
             {Number<&C::poisonCleansePeriod>(0), Number<&C::poisonCleansePercent>(1)}},
            {"GE_ET_RattanArmor",
             2,
             {Number<&C::criticalImmunityChance>(0), Number<&C::damageReductionRatio>(1)}},
            {"GE_ET_Refraction", 1, {Integer<&C::refractionCharges>(0)}},
            {"GE_ET_ShadowPurge", 1, {Number<&C::phantomLifetimeReduction>(0)}},
            {"GE_ET_Shield", 1, {Number<&C::penetratingDamageMultiplier>(0)}},
            {"GE_ET_Shockwave", 1, {Number<&C::armorRemovalRatio>(0)}},
            {"GE_ET_StoneSkin", 1, {Number<&C::stoneSkinStacks>(0)}},
            {"GE_ET_Wilt", 1, {Number<&C::damageReductionRatio>(0)}},
        });
    return table;
}

EnemyTraitConfiguration EnemyTraitConfiguration::Parse(std::string_view id, MechanismValues values) {
    const auto trait = Table().TryRead(id, values);
    // Empty if the id has no row. A trait without values, such as GE_ET_Fly, does have one and
    // isn't an error.
    if (!trait) ThrowArgument("未知敌人特性：" + std::string(id), "id");
    // The check has to be kept to this trait: the others leave both fields at 0 and would all be
    // refused by it.
    const bool changesSize = id == "GE_ET_Giant";
    // The speed is meant to be divided by moveSpeedDivisor, so zero can't be let through. As both
    // fields start at 0, one that was never filled is caught here too.
    if (changesSize && (trait->bodyScaleMultiplier <= 0 || trait->moveSpeedDivisor <= 0))
        ThrowArgument(std::string(id) + " 的体型倍率和移速除数必须大于零。");
    return *trait;
}

}  // namespace game
