/*
 * Checks gene parsing from a raw value list to the finished record, then the rules that compute
 * with such records, and last the enemy traits. Most gene cases go through two helpers: Parse for
 * lists that must be accepted, FailureOf for lists that must be refused with a certain message.
 * The expected numbers pin down rounding, limits and the order of reading, so a change in a table
 * or a reader shows up here.
 */
#include "combat/content/genes/gene_definition.h"
#include "combat/content/enemies/enemy_trait_configuration.h"
#include "combat/content/genes/gene_rules.h"
#include "engine/base/error.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// A false result is reported with the id but doesn't stop the test, so the checks that follow run
// on the record as it is.
GeneRuntimeDefinition Parse(std::string_view id, std::vector<TableValue> values) {
    GeneRuntimeDefinition definition;
    EXPECT_TRUE(GeneRuntimeDefinition::TryParse(id, values, definition)) << id;
    return definition;
}

// Gives the text of the error, or an empty string if there was none, so that a list accepted by
// mistake fails the comparison.
std::string FailureOf(std::string_view id, std::vector<TableValue> values) {
    GeneRuntimeDefinition definition;
    try {
        GeneRuntimeDefinition::TryParse(id, values, definition);
    } catch (const Error& failure) {
        return failure.Message();
    }
    return {};
}

TEST(GeneDefinition, OneListServesSeveralFamilies) {
    // The first value becomes the spikes' base stack, the second the linked combat value and the
    // fifth the armor limit: three fields in two families from one list.
    const auto core = Parse("P_SpikeCore", {1, 2, 3, 4, 5}).definition;
    EXPECT_EQ(core.linkedCombat.first.value, 2);
    EXPECT_EQ(core.linkedSpike->baseStack, 1);
    EXPECT_EQ(core.linkedSpike->maxArmorStack, 5);
    EXPECT_FALSE(core.HasDynamicBehavior());

    // The fourth value is 0 and comes back as 0.0001, the floor of the weight step.
    const auto shadow = Parse("P_LeadShadow", {9.0f, 1.0f, 2.0f, 0.0f, 4.0f}).definition;
    EXPECT_EQ(shadow.fixedWeight->weight, 9);
    EXPECT_EQ(shadow.guard->weightPerDurationStep, 0.0001f);
    EXPECT_TRUE(shadow.HasDynamicBehavior());

    // The two values go to different families: 6 to the attribute, which also has a fixed minimum
    // of 2, and 5 to the projectiles.
    const auto vane = Parse("P_Balloon", {5.0f, 6.0f}).definition;
    EXPECT_EQ(vane.attributes.Get(0).magnitude, 6);
    EXPECT_EQ(vane.attributes.Get(0).minimum, 2.0f);
    EXPECT_EQ(vane.linkedProjectiles.first.magnitude, 5);
    EXPECT_THROW(vane.attributes.Get(3), Error);

    // The single 2 is expected both as the value and as the duration.
    const auto powder = Parse("P_PoisonPowder", {10.0f, 2}).definition;
    EXPECT_EQ(powder.attributes.first.magnitude, 10);
    EXPECT_EQ(powder.linkedProjectiles.first.value, 2);
    EXPECT_EQ(powder.linkedProjectiles.first.duration, 2);
}

TEST(GeneDefinition, ValuesAreRoundedScaledAndLimited) {
    // 2.5 becomes 2 and not 3, and -3 is lifted to the step's floor of 1.
    EXPECT_EQ(Parse("P_MidasStone", {2.5f, 1.0f}).definition.dynamicAttributes->coinsPerStep, 2);
    EXPECT_EQ(Parse("P_MidasStone", {-3.0f, 1.0f}).definition.dynamicAttributes->coinsPerStep, 1);
    EXPECT_EQ(Parse("P_GlacialCup", {1, 2, 3, 40}).definition.guard->maximumStationaryFreezeChance, 40);
    EXPECT_EQ(Parse("P_ThornNest", {1, 2}).definition.guard->touchDamageInterval, 0.2f);
    // 0.4 counts as a cap although the cap itself rounds to 0.
    EXPECT_TRUE(Parse("P_CoinAmulet", {1, 1, 0.4f}).definition.roundRewards->hasArmorCap);
    EXPECT_EQ(Parse("P_CoinAmulet", {1, 1, 0.4f}).definition.roundRewards->maximumArmor, 0);
    // 1000000 times 1000000 is far beyond int32 and has to stop at its maximum.
    EXPECT_EQ(Parse("P_Manablight", {1, 2, 1000000, 1000000}).definition.manaGrowth->maximumGrowth,
              2147483647);
    EXPECT_EQ(Parse("P_ManafireTNT", {1, 1, 2, 3, 4}).definition.manaGrowth->maximumGrowth, 4);
    EXPECT_EQ(Parse("P_ManaCoil", {0.0f, -3}).definition.linkedCombat.first.interval, 0.01f);
    EXPECT_EQ(Parse("P_ManaCoil", {0.0f, -3}).definition.linkedCombat.first.value, 0);
    // A percentage turns into a factor: 1 + 50 / 100 = 1.5.
    EXPECT_EQ(Parse("P_SheepShears", {50.0f}).definition.linkedProjectiles.first.magnitude, 1.5f);
    EXPECT_EQ(Parse("P_ToxicSludge", {250.0f, 1, 1, 1, 1, 1}).definition.linkedProjectiles.first.magnitude,
              100);
    EXPECT_EQ(Parse("P_EternalTentacle", {1.0f, 2.5f}).definition.armorHealing->healingMultiplier, 3);
    // 25 percent becomes a chance of 0.25. The fifth value, the radius in the next case, may be
    // left out.
    EXPECT_EQ(Parse("P_BlastLaserHub", {1, 1, 25, 1}).laserNetwork->explosionChance, 0.25f);
    EXPECT_EQ(Parse("P_BlastLaserHub", {1, 1, 25, 1, 3}).laserNetwork->explosionRadius, 3);
    EXPECT_EQ(Parse("P_LanolinVial", {1, 0, 1}).lanolinVial->sheepKillThreshold, 1);
    EXPECT_EQ(Parse("P_TopSecret", {30}).definition.fixedAssetCoinValue, 30);
    EXPECT_TRUE(Parse("P_Connector1", {}).connector);
    EXPECT_TRUE(Parse("P_GhostCoating", {}).isLifecycleFree);
}

TEST(GeneDefinition, TheOrderOfReadingDecidesTheComplaint) {
    // The messages are compared in full, so a change of wording or of a field's name breaks these
    // cases. The first two ask for at least 1 and at least 2 values; the third allows at most 4.
    EXPECT_EQ(FailureOf("P_LanolinVial", {}), "P_LanolinVial 需要至少 1 个机制参数。");
    EXPECT_EQ(FailureOf("P_Balloon", {1.0f}), "P_Balloon 需要至少 2 个机制参数。");
    EXPECT_EQ(FailureOf("P_Manablight", {1, 2, 3, 4, 5}), "P_Manablight 最多允许 4 个机制参数。");
    EXPECT_EQ(FailureOf("P_LuckyClip", {1, -1}), "P_LuckyClip.AdditionalProjectiles 必须是非负整数。");
    // Both values are wrong, but the error tells of one, `value1`.
    EXPECT_EQ(FailureOf("P_Spring", {true, true}), "P_Spring.value1 必须是数值。");
    EXPECT_EQ(FailureOf("P_MartyrsGear", {true, 1}), "P_MartyrsGear.MissingHpPerStep 必须是数值。");
    EXPECT_EQ(FailureOf("P_BlightCrown", {true}), "P_BlightCrown.PoisonStacks 必须是数值。");
    EXPECT_EQ(FailureOf("P_GoldRing", {-1}), "P_GoldRing.coinValue 必须是非负整数。");
    GeneRuntimeDefinition none;
    // An unknown id is no error, just a false result.
    EXPECT_FALSE(GeneRuntimeDefinition::TryParse("P_Unheard", MechanismValues(), none));
}

TEST(GeneRules, FollowTheStateOfPlay) {
    using Rules = DynamicAttributeContributionRules;
    const DynamicAttributeGeneConfiguration gene{.coinsPerStep = 2,
                                                 .weightPerStep = 2,
                                                 .attackPercentPerStep = 10,
                                                 .lowHpThresholdPercent = 30,
                                                 .lowHpAttackPercent = 50,
                                                 .rangePerWeightStep = 1,
                                                 .maximumRangeBonus = 4};
    // Coins are cut toward zero: -7 / 2 gives -3 steps of 10 percent. Rounding down would give
    // -40.
    EXPECT_EQ(Rules::FromCoins(gene, -7), -30);
    // The threshold itself still counts as low, and so does a maximum health of 0, where no share
    // can be computed; 31 of 100 is just above it.
    EXPECT_EQ(Rules::FromLowHp(gene, 30, 100), 50);
    EXPECT_EQ(Rules::FromLowHp(gene, 0, 0), 50);
    EXPECT_EQ(Rules::FromLowHp(gene, 31, 100), 0);
    // Weight rounds down, unlike coins: -5 / 2 gives -3 steps. Upward the range stops at its
    // maximum, as 50 / 2 = 25 steps would go past 4.
    EXPECT_EQ(Rules::RangeFromWeight(gene, -5), -3);
    EXPECT_EQ(Rules::RangeFromWeight(gene, 50), 4);
    EXPECT_EQ(Rules::AttackFromWeight(gene, -5), 0);
    // 2000000000 phantoms at 2 each exceed int32, so the sum stays at the maximum.
    EXPECT_EQ(PhantomRecyclerGrowthRules::AddExpiredPhantoms(-5, 2000000000, 2), 2147483647);
    EXPECT_EQ(GildedShadowVirtualCoinRules::ResolveSourceContribution(3, 2, false, true), 0);
    EXPECT_EQ(GildedShadowVirtualCoinRules::ResolveSourceContribution(3, 2, true, true), 6);
}

TEST(ItemRules, CountSpikesRevivalsMortgagesAndSafes) {
    const DamageLifecycleConfiguration thorn{
        .coinsPerSpikeStep = 0.5f, .spikesPerCoinStep = 2, .maximumSpikes = 10};
    // A coin step below 1 counts as 1: 3 coins give 3 steps of 2 spikes. With the raw 0.5 it would
    // be 12, cut to 10.
    EXPECT_EQ(thorn.SpikesFromCoins(3), 6);
    EXPECT_EQ(thorn.SpikesFromCoins(7), 10);
    const auto revival = [](float percent, std::int32_t health) {
        return DamageLifecycleConfiguration{.revivalHealthPercent = percent}.ResolveRevivalHealth(health);
    };
    // 30 percent of 101 is 30.3 and rounds up to 31. The result stays between 0 and the full
    // health.
    EXPECT_EQ(revival(30, 101), 31);
    EXPECT_EQ(revival(150, 101), 101);
    EXPECT_EQ(revival(-10, 101), 0);

    const auto mortgage = Parse("P_MortgageContract", {3.9f, 5, 7, 9, 20}).definition.economyCharge;
    // 3.9 coins become 3, and a rarity below the first rank gets the first value.
    EXPECT_EQ(mortgage->MortgageCoins(static_cast<EItemRarity>(-1)), 3);
    EXPECT_EQ(mortgage->MortgageCoins(EItemRarity::Rank5), 20);
    const auto safe = Parse("P_Safe", {40, 30, 20, 5, 5}).definition.economyCharge;
    // The five chances are added up to the bounds 40, 70, 90, 95 and 100, and a roll belongs to
    // the first bound above it. So 40 is already the ring, 94.99 the deed and 99 the top reward,
    // while 100 is past the last bound and gives nothing.
    EXPECT_EQ(safe->SelectSafeReward(39.9f), SafeReward::Empty);
    EXPECT_EQ(safe->SelectSafeReward(40), SafeReward::GoldRing);
    EXPECT_EQ(safe->SelectSafeReward(94.99f), SafeReward::PropertyDeed);
    EXPECT_EQ(safe->SelectSafeReward(99), SafeReward::Top);
    EXPECT_EQ(safe->SelectSafeReward(100), SafeReward::Empty);
    // Fixed results for fixed inputs: the roll must depend on its three arguments alone.
    EXPECT_FLOAT_EQ(SafeRandomRules::Roll(0, 0, 0), 0.255020641f);
    EXPECT_FLOAT_EQ(SafeRandomRules::Roll(12345, 678, 9), 0.613071791f);
}

TEST(EnemyTraits, ReadTheirValuesAndRefuseUnknownOnes) {
    const auto failure = [](std::string_view id, std::vector<TableValue> values) -> std::string {
        try {
            EnemyTraitConfiguration::Parse(id, values);
        } catch (const Error& error) {
            return error.Message();
        }
        return {};
    };
    EXPECT_EQ(
        EnemyTraitConfiguration::Parse("GE_ET_Grit", std::vector<TableValue>{"E_1_Common"}).corpseEnemyId,
        "E_1_Common");
    EXPECT_EQ(failure("GE_ET_Fly", {}), "");
    EXPECT_EQ(failure("GE_ET_None", {}), "未知敌人特性：GE_ET_None");
    // The message asks for a size factor and a speed divisor above zero; the 0 is refused here,
    // not raised to a minimum as in the gene steps.
    EXPECT_EQ(failure("GE_ET_Giant", {1, 1, 0}), "GE_ET_Giant 的体型倍率和移速除数必须大于零。");
    // 2.5 is an error for a trait, where a rounded gene value would accept it.
    EXPECT_EQ(failure("GE_ET_Refraction", {2.5f}),
              "GE_ET_Refraction.RefractionCharges 必须是 int 范围内的整数。");
    // A string of blanks counts as empty.
    EXPECT_EQ(failure("GE_ET_Grit", {" "}), "GE_ET_Grit.CorpseEnemyId 必须是非空字符串。");
}

}  // namespace
}  // namespace game
