/*
 * Checks the generator from outside: the ends of its ranges, how evenly it spreads, replay from a
 * copied state and the numbers behind a seed. Tests that build a generator give it a fixed seed,
 * so a failure repeats. The one on the shared generator compares two runs from one saved state, so
 * its starting point doesn't matter.
 */
#include "engine/base/random.h"

#include <gtest/gtest.h>

#include <limits>

namespace engine {
namespace {

TEST(Random, LargestRawValueStaysBelowOneSoThatCertainChancesHit) {
    // With all bits set, raw >> 40 is 16777215, which a float holds exactly, so the product isn't
    // rounded up to 1.
    const float most = Random::UnitFloat(std::numeric_limits<std::uint64_t>::max());
    EXPECT_LT(most, 1);
    EXPECT_LT(most * 100, 100);
}

TEST(Random, RangesNeverReachTheirEnd) {
    Random random(1);
    for (int i = 0; i < 100000; ++i) {
        // Few floats lie between these, so rounding often meets the end.
        ASSERT_LT(random.Range(16777214.0f, 16777216.0f), 16777216.0f);
        // With the ends reversed, the excluded end is the lower one.
        ASSERT_GT(random.Range(2.0f, 1.9999998f), 1.9999998f);
    }
    EXPECT_EQ(random.Range(3, 3), 3);
    EXPECT_EQ(random.Range(3, 1), 3);
    EXPECT_EQ(random.Range(4.0f, 4.0f), 4.0f);
}

TEST(Random, WholeRangesHitEachValueEvenlyUpToTheLimits) {
    Random random(2);
    int hits[3] = {};
    for (int i = 0; i < 30000; ++i) ++hits[random.RangeInclusive(-1, 1) + 1];
    // About five standard deviations (82 each) either way.
    for (const int count : hits) EXPECT_NEAR(count, 10000, 400);
    constexpr auto kMin = std::numeric_limits<std::int32_t>::min(),
                   kMax = std::numeric_limits<std::int32_t>::max();
    bool hasNegative = false, hasPositive = false;
    // This range has 2^32 values, one more than a 32-bit count can hold.
    for (int i = 0; i < 100; ++i) (random.RangeInclusive(kMin, kMax) < 0 ? hasNegative : hasPositive) = true;
    EXPECT_TRUE(hasNegative && hasPositive);
}

TEST(Random, ACopyPutsTheStateBack) {
    Random& shared = Random::Shared();
    const Random before = shared;
    std::vector<std::uint64_t> first, second;
    for (int i = 0; i < 10; ++i) first.push_back(shared.Next());
    shared = before;
    for (int i = 0; i < 10; ++i) second.push_back(shared.Next());
    EXPECT_EQ(first, second);
}

TEST(Random, SeededNumbersNeverChangeBetweenVersions) {
    Random random(12345);
    EXPECT_EQ(random.Next(), 13720838825685603483u);
    EXPECT_EQ(random.Next(), 2398916695208396998u);
}

TEST(Random, ShuffleKeepsEveryElementAndTheCircleIsFilledEvenly) {
    Random random(3);
    std::vector<int> list{1, 2, 3, 4, 5, 6};
    random.Shuffle(list);
    EXPECT_NE(list, (std::vector<int>{1, 2, 3, 4, 5, 6}));
    std::sort(list.begin(), list.end());
    EXPECT_EQ(list, (std::vector<int>{1, 2, 3, 4, 5, 6}));
    int inner = 0;
    for (int i = 0; i < 20000; ++i) {
        const float length = random.InsideUnitCircle().Length();
        ASSERT_LE(length, 1.000001f);
        inner += length < 0.5f;
    }
    // Half the radius encloses a quarter of the area: 20000 / 4 = 5000.
    EXPECT_NEAR(inner, 5000, 300);
}

}  // namespace
}  // namespace engine
