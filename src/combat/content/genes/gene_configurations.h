#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

enum class DirectionalGeneKind : std::uint8_t { None, AdditionalProjectiles, ProjectilesPerGuard, Poison };
enum class DynamicAttributeKind : std::uint8_t {
    None,
    PhantomRecyclerAttackGrowth,
    EternalTentacleAttackPenalty,
    CoinsToAttack,
    FruitsToAttack,
    MissingHealthToAttack,
    LowHealthToAttack,
    WeightToRange,
    WeightToAttack,
    DistanceToAttack
};
enum class ManaGeneGrowthKind : std::uint8_t { Manablight, ManafireTNT };

// A gene has a record of each family that knows its id; see GeneDefinition. "Step" fields divide: for each
// `coinsPerStep` coins the gene gives one `attackPercentPerStep`.

// A crown: what it gives to the towers on the side that it points to.
struct DirectionalGeneConfiguration {
    DirectionalGeneKind kind{};
    std::int32_t additionalProjectiles = 0;
    std::int32_t poisonStacks = 0;

    static const MechanismTable<DirectionalGeneConfiguration>& Table();
};

// A bonus that follows something that changes in play: coins, weight, missing health …
struct DynamicAttributeGeneConfiguration {
    DynamicAttributeKind kind{};
    bool scaleByApplicationCount = false;
    std::int32_t coinsPerStep = 0;
    std::int32_t fruitsPerStep = 0;
    std::int32_t missingHpPerStep = 0;
    std::int32_t cellsPerStep = 0;
    float weightPerStep = 0;
    float attackPercentPerStep = 0;
    float lowHpThresholdPercent = 0;
    float lowHpAttackPercent = 0;
    float rangePerWeightStep = 0;
    float maximumRangeBonus = 0;

    static const MechanismTable<DynamicAttributeGeneConfiguration>& Table();
};

// A weight that is not that of the footprint.
struct FixedWeightGeneConfiguration {
    float weight = 0;

    static const MechanismTable<FixedWeightGeneConfiguration>& Table();
};

// What kills of frozen enemies give.
struct FrozenKillGeneConfiguration {
    std::int32_t rageStacksPerKill = 0;
    std::int32_t rageDurationRounds = 0;
    std::int32_t killsPerDamageGrowthStep = 0;
    float damagePercentPerKillStep = 0;

    static const MechanismTable<FrozenKillGeneConfiguration>& Table();
};

// Phantoms and guard towers, and what grows while they stand still.
struct GuardGeneConfiguration {
    std::int32_t additionalPhantomProjectiles = 0;
    std::int32_t attackGrowthPerExpiredPhantom = 0;
    std::int32_t phantomsPerWeightStep = 0;
    float weightPerPhantomStep = 0;
    std::int32_t expiredPhantomsPerGrowthStep = 0;
    float neighborWeightPerExpiryStep = 0;
    float stationaryAttackPercent = 0;
    float stationaryGrowthInterval = 0;
    float attackPercentPerStationaryStep = 0;
    float maximumStationaryAttackPercent = 0;
    float freezeChancePerStationaryStep = 0;
    float maximumStationaryFreezeChance = 0;
    float phantomSpawnInterval = 0;
    float phantomDuration = 0;
    std::int32_t coinsPerExtraPhantomChanceStep = 0;
    float extraPhantomChancePerCoinStep = 0;
    std::int32_t extraPhantomCount = 0;
    std::int32_t virtualCoinsPerPhantom = 0;
    float weightPerDurationStep = 0;
    float phantomDurationPerWeightStep = 0;
    float spikeDamagePercent = 0;
    float touchDamageInterval = 0;
    float refractionDamagePercent = 0;

    static const MechanismTable<GuardGeneConfiguration>& Table();
};

// What happens to shots that pass the gene.
struct LensGeneConfiguration {
    float damageBonusPercent = 0;
    float splitDamageReductionPercent = 0;
    std::int32_t splitCount = 0;
    std::int32_t maxBounceCount = 0;
    float frozenDuration = 0;
    float seedActivationRadius = 0;
    float seedActivationInterval = 0;
    float weightPerDamageStep = 0;
    std::int32_t coinsPerDamageStep = 0;
    float damagePercentPerStep = 0;
    float maximumDamageBonusPercent = 0;
    std::int32_t virtualCoins = 0;
    std::int32_t woundStacks = 0;
    float attackGrowthPerShopVisit = 0;

    static const MechanismTable<LensGeneConfiguration>& Table();
};

// Growth for each threshold of mana that was spent nearby.
struct ManaGeneGrowthConfiguration {
    ManaGeneGrowthKind kind{};
    std::int32_t manaThreshold = 0;
    std::int32_t growthPerThreshold = 0;
    std::int32_t maximumGrowth = 0;

    static const MechanismTable<ManaGeneGrowthConfiguration>& Table();
};

// Seeds and fruits, and what grows with them.
struct PlantGeneConfiguration {
    float attackGrowthPerShopVisit = 0;
    std::int32_t armorPerAttackGrowthStep = 0;
    float attackGrowthPerArmorStep = 0;
    std::int32_t seedsPerAttackGrowthStep = 0;
    float attackGrowthPerSeedStep = 0;
    float maximumSeedAttackGrowth = 0;
    float fruitDamageBonusPercent = 0;
    std::int32_t armorPerFruitDamageStep = 0;
    float fruitDamagePercentPerArmorStep = 0;
    float maximumFruitDamageBonusPercent = 0;
    float fruitFrozenDuration = 0;

    static const MechanismTable<PlantGeneConfiguration>& Table();
};

// So much of one resource turns into so much of another.
struct ResourceProgressGeneConfiguration {
    std::int32_t ragePerCoinStep = 0;
    std::int32_t coinsPerRageStep = 0;
    std::int32_t baseVirtualCoins = 0;
    std::int32_t coinsPerFrozenKill = 0;
    std::int32_t overhealPerWeightStep = 0;
    float weightPerOverhealStep = 0;
    std::int32_t manaPerCoinStep = 0;
    std::int32_t coinsPerManaStep = 0;
    std::int32_t manaPerLifestealStep = 0;
    std::int32_t lifestealPerManaStep = 0;
    std::int32_t manaPerBounceStep = 0;
    std::int32_t bouncesPerManaStep = 0;
    std::int32_t maximumBounces = 0;

    static const MechanismTable<ResourceProgressGeneConfiguration>& Table();
};

// What a round's end gives.
struct RoundRewardGeneConfiguration {
    std::int32_t coinsPerArmorStep = 0;
    std::int32_t armorPerCoinStep = 0;
    bool hasArmorCap = false;
    std::int32_t maximumArmor = 0;
    float weightToArmorPercent = 0;
    std::int32_t coinsPerManaStep = 0;
    std::int32_t manaPerCoinStep = 0;
    std::int32_t sellPriceGrowthPerRound = 0;

    static const MechanismTable<RoundRewardGeneConfiguration>& Table();
};

// Changes of the weight of others.
struct WeightGeneConfiguration {
    float weightMultiplier = 0;
    float weightPercentPerSeed = 0;
    float permanentWeightPerDestroyedItem = 0;

    static const MechanismTable<WeightGeneConfiguration>& Table();
};

}  // namespace game
