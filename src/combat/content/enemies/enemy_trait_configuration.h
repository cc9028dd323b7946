/*
 * Holds the values of an enemy trait as plain fields, which Parse fills through the table. Which
 * fields mean something depends on the trait id, and the id isn't kept here, so the caller has to
 * remember it.
 */
#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

// The values of one enemy trait ("GE_ET_Giant"); the fields of all others stay empty.
struct EnemyTraitConfiguration {
    // Fixed in code: no row of the table reads it from content.
    static constexpr float RefractionRadius = 1;

    // Zero is the start value here and below, so a zero can't tell a field that was read as 0 from
    // one that the trait doesn't have.
    float moveSpeedMultiplier = 0;
    float attackPercentMultiplier = 0;
    float slowReduction = 0;
    float frozenDurationReduction = 0;
    float healingPercent = 0;
    float stoneSkinStacks = 0;
    float attackPerWeight = 0;
    float moveSpeedBonusRatio = 0;
    float coatingRemovalChance = 0;
    float attackSpeedMultiplier = 0;
    float armorDamage = 0;
    float bodyScaleMultiplier = 0;
    float healthAndMassMultiplier = 0;
    float moveSpeedDivisor = 0;
    float additionalAttack = 0;
    float weightLoss = 0;
    float protectionCharges = 0;
    float debridementPeriod = 0;
    float recoveryHealthFraction = 0;
    float woundsPerPeriod = 0;
    float poisonCleansePeriod = 0;
    float poisonCleansePercent = 0;
    float penetratingDamageMultiplier = 0;
    float consumedBounces = 0;
    float flatDamageReduction = 0;
    // Shared by several traits, among them GE_ET_Wilt and GE_ET_GoldPlating.
    float damageReductionRatio = 0;
    float criticalImmunityChance = 0;
    float damageReductionPerCoin = 0;
    float maximumCoinDamageReduction = 0;
    float markedSpeedBonusRatio = 0;
    float flashDistance = 0;
    float dashDistanceEquivalent = 0;
    float armorBlockChance = 0;
    float healingPerTenMana = 0;
    float manaLockDuration = 0;
    float fruitRemovalRadius = 0;
    float armorRemovalRatio = 0;
    // A whole number, unlike the other charges, and read with Integer.
    std::int32_t refractionCharges = 0;
    float phantomLifetimeReduction = 0;
    // The only text among the values; GE_ET_Grit fills it.
    std::string corpseEnemyId;

    // An argument error for a trait that doesn't exist.
    static EnemyTraitConfiguration Parse(std::string_view id, MechanismValues values);
    static const MechanismTable<EnemyTraitConfiguration>& Table();
};

}  // namespace game
