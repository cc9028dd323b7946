/*
 * Fills the records of damage, economy and armor items from their mechanism text and works out
 * amounts from them, such as spikes, revival health, loan coins and safe contents. A table row
 * presets the kind, where the record has one, and reads the fields that item uses; the const
 * methods then combine those fields with a live value. The first two records keep their numbers as
 * floats, and methods convert them where whole numbers are needed. For a safe, Roll gives a
 * repeatable fraction, which has to be scaled to percent before SelectSafeReward can compare it
 * with the chances.
 */
#include "combat/content/genes/item_configurations.h"

#include <cmath>

namespace game {

using namespace reads;

const MechanismTable<DamageLifecycleConfiguration>& DamageLifecycleConfiguration::Table() {
    using C = DamageLifecycleConfiguration;
    using K = DamageLifecycleKind;
    // A row fills just the fields its kind uses, and the rest stay 0. spikeStacks serves three
    // kinds: it is at position 2 for P_GlitchyThorn and at 0 for P_CrystalSpike and
    // P_CorrosiveSpike.
    static const MechanismTable<C> table(
        {.title = "item", .hasCapitalNames = true},
        {
            {"P_GlitchyThorn",
             3,
             {Number<&C::decayInterval>(0), Number<&C::durabilityLoss>(1), Number<&C::spikeStacks>(2)},
             {.kind = K::GlitchyThorn}},
            {"P_MeltdownCore",
             3,
             {Number<&C::decayInterval>(0), Number<&C::durabilityLoss>(1),
              Number<&C::minimumHealthPercent>(2)},
             {.kind = K::MeltdownCore}},
            {"P_MidasClip",
             2,
             {Number<&C::killCoinChance>(0), Number<&C::coinsPerKill>(1)},
             {.kind = K::MidasClip}},
            {"P_GoldenThorn",
             3,
             {Number<&C::coinsPerSpikeStep>(0), Number<&C::spikesPerCoinStep>(1),
              Number<&C::maximumSpikes>(2)},
             {.kind = K::GoldenThorn}},
            {"P_CrystalSpike",
             2,
             {Number<&C::spikeStacks>(0), Number<&C::spikeCriticalChancePercent>(1)},
             {.kind = K::CrystalSpike}},
            {"P_CorrosiveSpike", 1, {Number<&C::spikeStacks>(0)}, {.kind = K::CorrosiveSpike}},
            {"P_ChainedDetonator",
             1,
             {Number<&C::simulatedDestructionCount>(0)},
             {.kind = K::ChainedDetonator}},
            {"P_PhoenixAsh", 1, {Number<&C::revivalHealthPercent>(0)}, {.kind = K::PhoenixAsh}},
            {"P_FragGrenade", 1, {Number<&C::attackGrowthPerDestruction>(0)}, {.kind = K::FragGrenade}},
        });
    return table;
}

const MechanismTable<EconomyChargeConfiguration>& EconomyChargeConfiguration::Table() {
    using C = EconomyChargeConfiguration;
    using K = EconomyGeneKind;
    // P_Safe and P_ClassifiedSafe share a row and therefore a kind. P_SafeKey has no values and
    // carries its kind alone. chargeDuration is at position 1 for P_Charger and P_EnergyShield but
    // at 0 for P_AccelHourglass.
    static const MechanismTable<C> table(
        {.title = "economy", .hasCapitalNames = true},
        {
            {"P_MortgageContract",
             5,
             {Number<&C::rankOneMortgageCoins>(0), Number<&C::rankTwoMortgageCoins>(1),
              Number<&C::rankThreeMortgageCoins>(2), Number<&C::rankFourMortgageCoins>(3),
              Number<&C::uniqueMortgageCoins>(4)},
             {.kind = K::MortgageContract}},
            {{"P_Safe", "P_ClassifiedSafe"},
             5,
             {Number<&C::emptyChance>(0), Number<&C::goldRingChance>(1), Number<&C::goldWatchChance>(2),
              Number<&C::propertyDeedChance>(3), Number<&C::topRewardChance>(4)},
             {.kind = K::Safe}},
            {"P_MoneyTree",
             4,
             {Number<&C::coinsPerAttackStep>(0), Number<&C::attackPercentPerStep>(1),
              Number<&C::walkerPeriod>(2), Number<&C::coinDropChance>(3)},
             {.kind = K::MoneyTree}},
            {"P_MidasBloodfang",
             2,
             {Number<&C::overhealPerStep>(0), Number<&C::coinsPerOverhealStep>(1)},
             {.kind = K::MidasBloodfang}},
            {"P_GoldenWeight",
             3,
             {Number<&C::fixedWeight>(0), Number<&C::weightPerCoinStep>(1),
              Number<&C::coinsPerWeightStep>(2)},
             {.kind = K::GoldenWeight}},
            {"P_Charger",
             2,
             {Number<&C::attackGrowth>(0), Number<&C::chargeDuration>(1)},
             {.kind = K::Charger}},
            {"P_EnergyShield",
             2,
             {Number<&C::armorPerCharge>(0), Number<&C::chargeDuration>(1)},
             {.kind = K::EnergyShield}},
            {"P_EnergyCell",
             2,
             {Number<&C::attackPercent>(0), Number<&C::chargeDurationReduction>(1)},
             {.kind = K::EnergyCell}},
            {"P_AccelHourglass", 1, {Number<&C::chargeDuration>(0)}, {.kind = K::AccelHourglass}},
            {"P_Resonator", 1, {Number<&C::chargeAcceleration>(0)}, {.kind = K::Resonator}},
            {"P_LuckyKey", 1, {Number<&C::doubleOpenChance>(0)}, {.kind = K::LuckyKey}},
            {"P_SafeKey", 0, {}, {.kind = K::SafeKey}},
        });
    return table;
}

const MechanismTable<ArmorHealingGeneConfiguration>& ArmorHealingGeneConfiguration::Table() {
    using C = ArmorHealingGeneConfiguration;
    // healingMultiplier is stored one above the number in the text, so 2 becomes 3. The lower
    // limit of 0.01 keeps healingInterval above zero, so a timer that steps by it moves forward.
    static const MechanismTable<C> table(
        {.title = "armor and healing", .hasCapitalNames = true},
        {
            {"P_SoulCage", 2, {Number<&C::armorGrantChance>(0), Rounded<&C::armorPerKill>(1)}},
            {"P_IronBloodfang",
             2,
             {Rounded<&C::armorPerRageStep>(0).AtLeast(1), Rounded<&C::ragePerStep>(1)}},
            {"P_Harden", 1, {Number<&C::armorMultiplier>(0)}},
            {"P_IronbloodCage",
             2,
             {Rounded<&C::armorPerHealingStep>(0).AtLeast(1), Rounded<&C::healingPerStep>(1)}},
            {"P_EternalTentacle",
             2,
             {Number<&C::attackPenaltyPercent>(0),
              Rounded<&C::healingMultiplier>(1).Converted([](float rounded) { return rounded + 1; })}},
            {{"P_LizardTails", "P_WhiteLily"},
             2,
             {Number<&C::healingInterval>(0).AtLeast(0.01), Rounded<&C::healingPerTick>(1)}},
        });
    return table;
}

namespace {

// Counts whole steps. A step size that converts to 0 or less becomes 1, which avoids dividing by
// zero: 25 coins make 2 steps at a size of 10, and 25 steps at a size of 0.
std::int32_t StepsOf(std::int32_t amount, float perStep) {
    return amount / std::max(1, ToInt32(static_cast<double>(perStep)));
}

}  // namespace

// The cap comes last: with 2 spikes per 10 coins and a maximum of 5, 35 coins make 3 steps and 6
// spikes, and 5 are returned. Kinds that leave these fields at 0 get 0.
std::int32_t DamageLifecycleConfiguration::SpikesFromCoins(std::int32_t coins) const {
    const std::int32_t each = std::max(0, ToInt32(static_cast<double>(spikesPerCoinStep)));
    const std::int32_t most = std::max(0, ToInt32(static_cast<double>(maximumSpikes)));
    // Saturating keeps a huge coin count from wrapping to a negative number before the cap
    // applies.
    return std::min(MultiplySaturating(each, StepsOf(coins, coinsPerSpikeStep)), most);
}

std::int32_t DamageLifecycleConfiguration::ResolveRevivalHealth(std::int32_t maximumHealth) const {
    // Rounding up gives at least 1 health for a small positive share: 1 percent of 20 is 0.2 and
    // becomes 1, and 30 percent of 55 becomes 17.
    const float health =
        std::ceil(std::max(0.0f, revivalHealthPercent) * static_cast<float>(maximumHealth) * 0.01f);
    // The upper limit covers percentages over 100 and float rounding that lands above the maximum.
    return health <= 0 ? 0 : std::min(ToInt32(static_cast<double>(health)), maximumHealth);
}

std::int32_t EconomyChargeConfiguration::MortgageCoins(EItemRarity rarity) const {
    // The order has to follow the numeric values of EItemRarity, because the rarity serves as the
    // index.
    const float byRarity[] = {rankOneMortgageCoins, rankTwoMortgageCoins, rankThreeMortgageCoins,
                              rankFourMortgageCoins, uniqueMortgageCoins};
    // Whatever is rarer than the fourth rank counts as unique.
    const int rank = Clamp(static_cast<int>(rarity), 0, 4);
    return ToInt32(static_cast<double>(byRarity[rank]));
}

// With 2 percent per 10 coins, 35 coins give 6. A negative rate counts as 0, and no upper limit is
// applied here.
float EconomyChargeConfiguration::AttackPercentFromCoins(std::int32_t coins) const {
    return std::max(0.0f, attackPercentPerStep) * static_cast<float>(StepsOf(coins, coinsPerAttackStep));
}

// Lays the chances end to end and takes the first reward whose running sum passes the roll. With
// chances of 40, 30, 20, 8 and 2 and a roll of 75, the sums 40 and 70 are too low and 90 stops at
// GoldWatch.
SafeReward EconomyChargeConfiguration::SelectSafeReward(float roll) const {
    // These must stay in the order of SafeReward, since the index is cast to it.
    const float chances[] = {emptyChance, goldRingChance, goldWatchChance, propertyDeedChance,
                             topRewardChance};
    float sum = 0;
    for (int reward = 0; reward < 5; ++reward) {
        sum += chances[reward];
        // The strict comparison keeps a reward with chance 0 from coming up for rolls from 0 on.
        // In the example above, a roll of exactly 40 goes to GoldRing.
        if (sum > roll) return static_cast<SafeReward>(reward);
    }
    // Reached when the chances add up to no more than the roll, so a shortfall below 100 goes to
    // Empty.
    return SafeReward::Empty;
}

// Mixes the inputs with unsigned arithmetic, which wraps by definition, and keeps no state, so the
// order of calls doesn't matter. Changing a constant, a shift or the order of steps changes what
// existing seeds give.
float SafeRandomRules::Roll(std::uint32_t seed, std::uint32_t entity, std::uint32_t round) {
    std::uint32_t hash = (seed ^ 0x9E3779B9u) + entity * 0x85EBCA6Bu;
    hash ^= hash >> 16;
    // The round goes in after the first shift, so entity and round don't merge into one plain sum.
    hash += round * 0x7FEB352Du;
    hash ^= hash >> 15;
    hash *= 0x846CA68Bu;
    hash ^= hash >> 16;
    constexpr double kRange = 4294967296.0;
    // The division is exact in double, but the cast to float rounds hashes from 4294967168 upward
    // to 1.
    return static_cast<float>(hash / kRange);
}

}  // namespace game
