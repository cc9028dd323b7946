#pragma once

#include "combat/content/reader/mechanism_table.h"
#include "core/vocabulary/item_kinds.h"

namespace game {

enum class DamageLifecycleKind : std::uint8_t {
    PhoenixAsh,
    GoldenThorn,
    CrystalSpike,
    CorrosiveSpike,
    MidasClip,
    MeltdownCore,
    FragGrenade,
    ChainedDetonator,
    GlitchyThorn
};

// Items that decay, revive others, or count their own end.
struct DamageLifecycleConfiguration {
    DamageLifecycleKind kind{};
    float decayInterval = 0;
    float durabilityLoss = 0;
    float minimumHealthPercent = 0;
    float revivalHealthPercent = 0;
    float simulatedDestructionCount = 0;
    float spikeStacks = 0;
    float spikeCriticalChancePercent = 0;
    float coinsPerSpikeStep = 0;
    float spikesPerCoinStep = 0;
    float maximumSpikes = 0;
    float attackGrowthPerDestruction = 0;
    float killCoinChance = 0;
    float coinsPerKill = 0;

    // What coins held by a linked gene add.
    std::int32_t SpikesFromCoins(std::int32_t coins) const;
    // Health after a revival; 0 revives nobody.
    std::int32_t ResolveRevivalHealth(std::int32_t maximumHealth) const;
    static const MechanismTable<DamageLifecycleConfiguration>& Table();
};

enum class SafeReward : std::uint8_t { Empty, GoldRing, GoldWatch, PropertyDeed, Top };

enum class EconomyGeneKind : std::uint8_t {
    MortgageContract,
    MidasBloodfang,
    MoneyTree,
    Safe,
    SafeKey,
    LuckyKey,
    Resonator,
    Charger,
    AccelHourglass,
    EnergyCell,
    EnergyShield,
    GoldenWeight
};

// Items that charge, open safes, lend money and turn coins into strength. Chances are in percent.
struct EconomyChargeConfiguration {
    EconomyGeneKind kind{};
    float rankOneMortgageCoins = 0;
    float rankTwoMortgageCoins = 0;
    float rankThreeMortgageCoins = 0;
    float rankFourMortgageCoins = 0;
    float uniqueMortgageCoins = 0;
    float emptyChance = 0;
    float goldRingChance = 0;
    float goldWatchChance = 0;
    float propertyDeedChance = 0;
    float topRewardChance = 0;
    float doubleOpenChance = 0;
    float coinsPerAttackStep = 0;
    float attackPercentPerStep = 0;
    float walkerPeriod = 0;
    float coinDropChance = 0;
    float fixedWeight = 0;
    float weightPerCoinStep = 0;
    float coinsPerWeightStep = 0;
    float overhealPerStep = 0;
    float coinsPerOverhealStep = 0;
    float chargeDuration = 0;
    float attackPercent = 0;
    float chargeDurationReduction = 0;
    float chargeAcceleration = 0;
    float attackGrowth = 0;
    float armorPerCharge = 0;

    std::int32_t MortgageCoins(EItemRarity rarity) const;
    float AttackPercentFromCoins(std::int32_t coins) const;
    // `roll` is in percent, below 100.
    SafeReward SelectSafeReward(float roll) const;
    static const MechanismTable<EconomyChargeConfiguration>& Table();
};

// The same run, safe and round always give the same content.
struct SafeRandomRules {
    // From 0 to 1; exactly 1 can come up.
    static float Roll(std::uint32_t seed, std::uint32_t entity, std::uint32_t round);
};

// Genes that give armor or heal.
struct ArmorHealingGeneConfiguration {
    float armorGrantChance = 0;
    std::int32_t armorPerKill = 0;
    std::int32_t armorPerRageStep = 0;
    std::int32_t ragePerStep = 0;
    float armorMultiplier = 0;
    std::int32_t armorPerHealingStep = 0;
    std::int32_t healingPerStep = 0;
    float attackPenaltyPercent = 0;
    std::int32_t healingMultiplier = 0;
    float healingInterval = 0;
    std::int32_t healingPerTick = 0;

    static const MechanismTable<ArmorHealingGeneConfiguration>& Table();
};

}  // namespace game
