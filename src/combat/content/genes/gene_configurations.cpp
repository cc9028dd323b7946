/*
 * Maps gene ids to the places in their value lists from which the fields of a record are read. A
 * row names one or more ids, how many values the list must have, the readers with their zero-based
 * positions, and at times a fixed part such as the kind. An id may have rows in several tables,
 * which then read the same list, so moving a value can change more than one record. Fields that a
 * row doesn't set keep their 0. The tables are built on first use and shared after that.
 */
#include "combat/content/genes/gene_configurations.h"

namespace game {

using namespace reads;

// The first two crowns both put their value into `additionalProjectiles`, so the kind has to be
// checked before the number is used. {3} gives 3 for P_CrownofGuns and for P_DominionCrown alike,
// but for the latter the kind is ProjectilesPerGuard.
const MechanismTable<DirectionalGeneConfiguration>& DirectionalGeneConfiguration::Table() {
    using C = DirectionalGeneConfiguration;
    // `hasCapitalNames` decides how a field is spelled in an error: a `true` for P_BlightCrown is
    // refused as `PoisonStacks`, where a table without the flag would start with a small letter.
    static const MechanismTable<C> table(
        {.title = "crown", .hasCapitalNames = true},
        {
            {"P_CrownofGuns",
             1,
             {Rounded<&C::additionalProjectiles>(0)},
             {.kind = DirectionalGeneKind::AdditionalProjectiles}},
            {"P_DominionCrown",
             1,
             {Rounded<&C::additionalProjectiles>(0)},
             {.kind = DirectionalGeneKind::ProjectilesPerGuard}},
            {"P_BlightCrown", 1, {Rounded<&C::poisonStacks>(0)}, {.kind = DirectionalGeneKind::Poison}},
        });
    return table;
}

// P_PhantomRecycler and P_EternalTentacle read no values here: their rows just mark the kind. The
// recycler's amount comes from the guard table, which has a row for the same id.
const MechanismTable<DynamicAttributeGeneConfiguration>& DynamicAttributeGeneConfiguration::Table() {
    using C = DynamicAttributeGeneConfiguration;
    // Steps divide, so they have a floor that keeps a 0 in the data from becoming a division by
    // zero: 1 for coins, fruits, health and cells, 0.0001 for weight. P_MidasStone with {-3, 1}
    // gets `coinsPerStep` 1, with {2.5, 1} it gets 2. P_EternalTentacle and P_SpaceEngine are the
    // two rows that leave `scaleByApplicationCount` off.
    static const MechanismTable<C> table(
        {.title = "live bonus", .hasCapitalNames = true},
        {
            {"P_PhantomRecycler",
             0,
             {},
             {.kind = DynamicAttributeKind::PhantomRecyclerAttackGrowth, .scaleByApplicationCount = true}},
            {"P_EternalTentacle", 0, {}, {.kind = DynamicAttributeKind::EternalTentacleAttackPenalty}},
            {"P_MidasStone",
             2,
             {Rounded<&C::coinsPerStep>(0).AtLeast(1), Number<&C::attackPercentPerStep>(1)},
             {.kind = DynamicAttributeKind::CoinsToAttack, .scaleByApplicationCount = true}},
            {"P_FruitBasket",
             2,
             {Rounded<&C::fruitsPerStep>(0).AtLeast(1), Number<&C::attackPercentPerStep>(1)},
             {.kind = DynamicAttributeKind::FruitsToAttack, .scaleByApplicationCount = true}},
            {"P_MartyrsGear",
             2,
             {Rounded<&C::missingHpPerStep>(0).AtLeast(1), Number<&C::attackPercentPerStep>(1)},
             {.kind = DynamicAttributeKind::MissingHealthToAttack, .scaleByApplicationCount = true}},
            {"P_Rangefinder",
             2,
             {Rounded<&C::cellsPerStep>(0).AtLeast(1), Number<&C::attackPercentPerStep>(1)},
             {.kind = DynamicAttributeKind::DistanceToAttack, .scaleByApplicationCount = true}},
            {"P_Guillotine",
             2,
             {Number<&C::weightPerStep>(0).AtLeast(0.0001), Number<&C::attackPercentPerStep>(1)},
             {.kind = DynamicAttributeKind::WeightToAttack, .scaleByApplicationCount = true}},
            {"P_SpaceEngine",
             3,
             {Number<&C::weightPerStep>(0).AtLeast(0.0001), Number<&C::rangePerWeightStep>(1),
              Number<&C::maximumRangeBonus>(2)},
             {.kind = DynamicAttributeKind::WeightToRange}},
            {"P_OverheatedReactor",
             2,
             {Number<&C::lowHpThresholdPercent>(0), Number<&C::lowHpAttackPercent>(1)},
             {.kind = DynamicAttributeKind::LowHealthToAttack, .scaleByApplicationCount = true}},
        });
    return table;
}

// One row serves eight ids, as the weight is the first value for each of them. A gene whose weight
// stands elsewhere in its list needs a row of its own.
const MechanismTable<FixedWeightGeneConfiguration>& FixedWeightGeneConfiguration::Table() {
    using C = FixedWeightGeneConfiguration;
    // The 1 is a minimum, not an exact count, and must stay so because longer lists pass here too.
    // P_LeadShadow with {9, 1, 2, 0, 4} gets weight 9 from this table, and the guard table reads
    // the other four.
    static const MechanismTable<C> table(
        {.title = "weight", .hasCapitalNames = true},
        {
            {{"P_HeavyWeight", "P_LeadShadow", "P_Weight", "P_KiloweightLens", "P_CorrosiveIron",
              "P_LeadManaOrb", "P_BlastLeadBag", "P_Rafflesia"},
             1,
             {Number<&C::weight>(0)}},
        });
    return table;
}

// The two ids fill separate halves of the record: P_BloodIcePick the rage, P_IcePiercer the damage
// growth. A step that was read is at least 1, so a `killsPerDamageGrowthStep` of 0 means that the
// gene has no such growth.
const MechanismTable<FrozenKillGeneConfiguration>& FrozenKillGeneConfiguration::Table() {
    using C = FrozenKillGeneConfiguration;
    // P_IcePiercer needs three values though its first is not read here, because the positions
    // count from the start of the whole list. {5, 10, 2} gives a step of 10 kills and 2 percent
    // for it.
    static const MechanismTable<C> table(
        {.title = "frozen kill", .hasCapitalNames = true},
        {
            {"P_BloodIcePick",
             2,
             {Rounded<&C::rageStacksPerKill>(0), Rounded<&C::rageDurationRounds>(1).AtLeast(1)}},
            {"P_IcePiercer",
             3,
             {Rounded<&C::killsPerDamageGrowthStep>(1).AtLeast(1), Number<&C::damagePercentPerKillStep>(2)}},
        });
    return table;
}

// One wide record for many genes, where the same field can come from different positions. Spawn
// interval and duration are values 0 and 1 for P_ShadowMaker and P_GildedShadow, but 1 and 2 for
// P_LeadShadow, whose first value is its weight.
const MechanismTable<GuardGeneConfiguration>& GuardGeneConfiguration::Table() {
    using C = GuardGeneConfiguration;
    // P_ThornNest asks for two values but reads a third if there is one: {1, 2} gives
    // `spikeDamagePercent` 2 and `touchDamageInterval` 0.2. P_GlacialCup uses its fourth value
    // twice, so {1, 2, 3, 40} limits both the attack bonus and the freeze chance to 40. The steps
    // and growth intervals have floors because they divide: a weight step of 0 for P_LeadShadow
    // becomes 0.0001.
    static const MechanismTable<C> table(
        {.title = "guard", .hasCapitalNames = true},
        {
            {"P_ShadowClip", 1, {Rounded<&C::additionalPhantomProjectiles>(0)}},
            {"P_ShadowMaker", 2, {Number<&C::phantomSpawnInterval>(0), Number<&C::phantomDuration>(1)}},
            {"P_LeadShadow",
             5,
             {Number<&C::phantomSpawnInterval>(1), Number<&C::phantomDuration>(2),
              Number<&C::weightPerDurationStep>(3).AtLeast(0.0001),
              Number<&C::phantomDurationPerWeightStep>(4)}},
            {"P_GildedShadow",
             6,
             {Number<&C::phantomSpawnInterval>(0), Number<&C::phantomDuration>(1),
              Rounded<&C::coinsPerExtraPhantomChanceStep>(2).AtLeast(1),
              Number<&C::extraPhantomChancePerCoinStep>(3), Rounded<&C::extraPhantomCount>(4),
              Rounded<&C::virtualCoinsPerPhantom>(5)}},
            {"P_ThornNest",
             2,
             {Number<&C::spikeDamagePercent>(1), Number<&C::touchDamageInterval>(2).OrElse(0.2)}},
            {"P_PhantomWeight",
             4,
             {Rounded<&C::phantomsPerWeightStep>(0).AtLeast(1), Number<&C::weightPerPhantomStep>(1),
              Rounded<&C::expiredPhantomsPerGrowthStep>(2).AtLeast(1),
              Number<&C::neighborWeightPerExpiryStep>(3)}},
            {"P_GlacialCup",
             4,
             {Number<&C::stationaryGrowthInterval>(0).AtLeast(0.01),
              Number<&C::attackPercentPerStationaryStep>(1), Number<&C::freezeChancePerStationaryStep>(2),
              Number<&C::maximumStationaryAttackPercent>(3), Number<&C::maximumStationaryFreezeChance>(3)}},
            {"P_SuctionCup",
             3,
             {Number<&C::stationaryGrowthInterval>(0).AtLeast(0.01),
              Number<&C::attackPercentPerStationaryStep>(1), Number<&C::maximumStationaryAttackPercent>(2)}},
            {"P_ShadowRefraction", 1, {Number<&C::refractionDamagePercent>(0)}},
            {"P_PhantomRecycler", 1, {Rounded<&C::attackGrowthPerExpiredPhantom>(0)}},
            {"P_MechaNest", 1, {Number<&C::stationaryAttackPercent>(0)}},
        });
    return table;
}

// The order of values belongs to the gene, not to the field: P_VeskSplitPrism has the split count
// before the damage reduction, P_SplitLens has them the other way round. A row copied from a
// similar gene would read them swapped without an error.
const MechanismTable<LensGeneConfiguration>& LensGeneConfiguration::Table() {
    using C = LensGeneConfiguration;
    // With {20, 5, 3, 60}, P_GildLens gets 20 virtual coins, 3 percent for each 5 coins and a
    // limit of 60 percent, which is reached at 100 coins. A coin step of 0 would become 1.
    static const MechanismTable<C> table(
        {.title = "lens", .hasCapitalNames = true},
        {
            {"P_VeskSplitPrism",
             3,
             {Rounded<&C::splitCount>(0), Number<&C::splitDamageReductionPercent>(1),
              Number<&C::frozenDuration>(2)}},
            {"P_BlossomMirror",
             4,
             {Number<&C::seedActivationRadius>(0), Number<&C::seedActivationInterval>(1),
              Number<&C::damageBonusPercent>(2), Number<&C::attackGrowthPerShopVisit>(3)}},
            {"P_KiloweightLens",
             4,
             {Number<&C::damageBonusPercent>(0), Number<&C::weightPerDamageStep>(1).AtLeast(0.0001),
              Number<&C::damagePercentPerStep>(2), Number<&C::maximumDamageBonusPercent>(3)}},
            {"P_BloodseaPrism", 2, {Number<&C::damageBonusPercent>(0), Rounded<&C::woundStacks>(1)}},
            {"P_GildLens",
             4,
             {Rounded<&C::virtualCoins>(0), Rounded<&C::coinsPerDamageStep>(1).AtLeast(1),
              Number<&C::damagePercentPerStep>(2), Number<&C::maximumDamageBonusPercent>(3)}},
            {"P_FocusLens", 1, {Number<&C::damageBonusPercent>(0)}},
            {"P_ShadePlate", 2, {Number<&C::damageBonusPercent>(0), Rounded<&C::maxBounceCount>(1)}},
            {"P_SplitLens", 2, {Number<&C::splitDamageReductionPercent>(0), Rounded<&C::splitCount>(1)}},
        });
    return table;
}

// Both genes need an exact number of values, so a fifth one for P_Manablight is an error and not
// ignored. The leading values that are not read here still count.
const MechanismTable<ManaGeneGrowthConfiguration>& ManaGeneGrowthConfiguration::Table() {
    using C = ManaGeneGrowthConfiguration;
    using K = ManaGeneGrowthKind;
    // `Named` sets the name that an error shows, as `maximumThreshold` for `maximumGrowth`. The
    // readers of a row are not in the order of their positions, so the positions must be read from
    // the arguments.
    static const MechanismTable<C> table(
        {.title = "mana growth", .limits = {Limit<&C::manaThreshold>(1)}},
        {
            {"P_Manablight",
             Exactly(4),
             {Count<&C::growthPerThreshold>(2), Count<&C::maximumGrowth>(3).Named("maximumThreshold"),
              Count<&C::manaThreshold>(1).Named("manaPerThreshold")},
             {.kind = K::Manablight}},
            {"P_ManafireTNT",
             Exactly(5),
             {Count<&C::manaThreshold>(2).Named("manaPerThreshold"), Count<&C::growthPerThreshold>(3),
              Count<&C::maximumGrowth>(4).Named("maximumThreshold")},
             {.kind = K::ManafireTNT}},
        },
        // The blight's text counts thresholds, not growth.
        [](C& growth) {
            // After this step `maximumGrowth` is an amount of growth for both kinds. The product
            // stops at the largest int32 instead of wrapping: 1000000 growth and 1000000
            // thresholds give 2147483647. P_ManafireTNT with {1, 1, 2, 3, 4} keeps its 4;
            // multiplied by its growth of 3 it would wrongly become 12.
            if (growth.kind == K::Manablight)
                growth.maximumGrowth = MultiplySaturating(growth.growthPerThreshold, growth.maximumGrowth);
        });
    return table;
}

// The armor and seed steps are divisors and therefore at least 1. P_GlassWateringCan has no
// maximum among its values, unlike P_BouquetVase and P_RainforestCycler.
const MechanismTable<PlantGeneConfiguration>& PlantGeneConfiguration::Table() {
    using C = PlantGeneConfiguration;
    // P_BouquetVase with {4, 2, 10} gives 2 attack for each 4 seeds, up to 10, so that seeds
    // beyond the twentieth add nothing.
    static const MechanismTable<C> table(
        {.title = "plant", .hasCapitalNames = true},
        {
            {"P_WateringCan", 1, {Number<&C::attackGrowthPerShopVisit>(0)}},
            {"P_GrowthHormone", 1, {Number<&C::fruitDamageBonusPercent>(0)}},
            {"P_FrozenBloom", 1, {Number<&C::fruitFrozenDuration>(0)}},
            {"P_GlassWateringCan",
             2,
             {Rounded<&C::armorPerAttackGrowthStep>(0).AtLeast(1), Number<&C::attackGrowthPerArmorStep>(1)}},
            {"P_BouquetVase",
             3,
             {Rounded<&C::seedsPerAttackGrowthStep>(0).AtLeast(1), Number<&C::attackGrowthPerSeedStep>(1),
              Number<&C::maximumSeedAttackGrowth>(2)}},
            {"P_RainforestCycler",
             3,
             {Rounded<&C::armorPerFruitDamageStep>(0).AtLeast(1),
              Number<&C::fruitDamagePercentPerArmorStep>(1), Number<&C::maximumFruitDamageBonusPercent>(2)}},
        });
    return table;
}

// In a row with a step, the amount that is paid has a floor of 1, while the amount that is given
// has none. P_ColdVault has plain amounts and no step, hence no floor.
const MechanismTable<ResourceProgressGeneConfiguration>& ResourceProgressGeneConfiguration::Table() {
    using C = ResourceProgressGeneConfiguration;
    // P_SagePaddle starts at position 1, so its list needs a first value that is not read here.
    // {9, 10, 2, 6} gives 2 bounces for each 10 mana and at most 6, reached at 30 mana.
    static const MechanismTable<C> table(
        {.title = "exchange", .hasCapitalNames = true},
        {
            {"P_BloodPact",
             2,
             {Rounded<&C::ragePerCoinStep>(0).AtLeast(1), Rounded<&C::coinsPerRageStep>(1)}},
            {"P_ColdVault", 2, {Rounded<&C::baseVirtualCoins>(0), Rounded<&C::coinsPerFrozenKill>(1)}},
            {"P_BloodleadIngot",
             2,
             {Rounded<&C::overhealPerWeightStep>(0).AtLeast(1), Number<&C::weightPerOverhealStep>(1)}},
            {"P_GoldenAlchemicPot",
             2,
             {Rounded<&C::manaPerCoinStep>(0).AtLeast(1), Rounded<&C::coinsPerManaStep>(1)}},
            {"P_BloodWhip",
             2,
             {Rounded<&C::manaPerLifestealStep>(0).AtLeast(1), Rounded<&C::lifestealPerManaStep>(1)}},
            {"P_SagePaddle",
             4,
             {Rounded<&C::manaPerBounceStep>(1).AtLeast(1), Rounded<&C::bouncesPerManaStep>(2),
              Rounded<&C::maximumBounces>(3)}},
        });
    return table;
}

// P_CoinAmulet reads its third value twice, as a flag and as a limit. The flag sees the value
// before rounding: 0.4 sets `hasArmorCap` while `maximumArmor` becomes 0, so the maximum must be
// read together with the flag.
const MechanismTable<RoundRewardGeneConfiguration>& RoundRewardGeneConfiguration::Table() {
    using C = RoundRewardGeneConfiguration;
    // With {10, 3, 15}, P_CoinAmulet gives 3 armor for each 10 coins and stops at 15, which 50
    // coins reach.
    static const MechanismTable<C> table(
        {.title = "round reward", .hasCapitalNames = true},
        {
            {"P_CoinAmulet",
             3,
             {Rounded<&C::coinsPerArmorStep>(0).AtLeast(1), Rounded<&C::armorPerCoinStep>(1),
              Number<&C::hasArmorCap>(2), Rounded<&C::maximumArmor>(2)}},
            {"P_CoinCoil", 2, {Rounded<&C::coinsPerManaStep>(0).AtLeast(1), Rounded<&C::manaPerCoinStep>(1)}},
            {"P_TemperedGlass", 1, {Number<&C::weightToArmorPercent>(0)}},
            {"P_ValuationCube", 1, {Rounded<&C::sellPriceGrowthPerRound>(0)}},
        });
    return table;
}

// The three genes have no field in common, so a record has one field from the data and 0 in the
// other two. A `weightMultiplier` of 0 thus also stands for a gene that doesn't multiply, and
// can't be applied without a check.
const MechanismTable<WeightGeneConfiguration>& WeightGeneConfiguration::Table() {
    using C = WeightGeneConfiguration;
    // None of these fields is a step, so no floor is needed. The title is the same as that of the
    // fixed weights and doesn't tell the two tables apart.
    static const MechanismTable<C> table(
        {.title = "weight", .hasCapitalNames = true},
        {
            {"P_GravityAnchor", 1, {Number<&C::weightMultiplier>(0)}},
            {"P_YggdrasilSeed", 1, {Number<&C::weightPercentPerSeed>(0)}},
            {"P_BlackHoleDriver", 1, {Number<&C::permanentWeightPerDestroyedItem>(0)}},
        });
    return table;
}

}  // namespace game
