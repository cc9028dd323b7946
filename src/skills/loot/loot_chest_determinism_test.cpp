#include "skills/loot/loot_chest_determinism.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using Keys = std::vector<std::int32_t>;

// Saved chests were drawn with these numbers: they must never change.
TEST(LootChestDeterminism, KnownHashes) {
    struct Case {
        std::int32_t seed;
        Keys keys;
        std::uint32_t hash;
    };
    for (const Case& c : {Case{0, {}, 33350994},
                          {1, {}, 2767685996},
                          {12345, {1, 2}, 1392979954},
                          {12345, {2, 1}, 3747541431},
                          {-1, {-5}, 1498423338},
                          {2147483646, {3, 0, 0, 0, 0, 0, 1, 1}, 4145457224}}) {
        EXPECT_EQ(LootChestDeterminism::Hash(c.seed, c.keys), c.hash);
        EXPECT_EQ(LootChestDeterminism::Range(c.seed, 10, 17, c.keys), 10 + static_cast<int>(c.hash % 7));
    }
}

TEST(LootChestDeterminism, ValuesReachOne) {
    // Seeds whose hashes are 0, 0x80000000, the last below and the first that rounds to 1.
    EXPECT_EQ(LootChestDeterminism::Value01(-1640531527, {}), 0.0f);
    EXPECT_EQ(LootChestDeterminism::Value01(1994538281, {}), 0.5f);
    EXPECT_LT(LootChestDeterminism::Value01(-1837777847, {}), 1.0f);
    EXPECT_EQ(LootChestDeterminism::Value01(1495829220, {}), 1.0f);
}

TEST(LootChestDeterminism, RangesMayBeEmptyOrWiderThanAnInt) {
    EXPECT_EQ(LootChestDeterminism::Range(9, 5, 5, {}), 5);
    EXPECT_EQ(LootChestDeterminism::Range(9, 7, 3, {}), 7);
    EXPECT_EQ(LootChestDeterminism::Range(9, 0, 1, {}), 0);
    // The hash 0xFFFFFF80 over a span of 2^32 − 1.
    EXPECT_EQ(LootChestDeterminism::Range(1495829220, INT32_MIN, INT32_MAX, {}), INT32_MAX - 127);
}

TEST(LootChestDeterminism, ARerollChangesOnlyItsOwnOffer) {
    const LootChestSeedContext context{
        .RunSeed = 777, .Round = 2, .ChestSequence = 1, .ChestType = 1, .ChestSource = 2};
    const Keys draw{100, 0, 0};
    EXPECT_EQ(LootChestDeterminism::BuildContextKeys(context, draw), (Keys{2, 1, 1, 2, 0, 100, 0, 0}));
    EXPECT_EQ(LootChestDeterminism::ContextRange(&context, 0, 1000000, draw), 2338445383u % 1000000);
    LootChestSeedContext reroll = context.Clone();
    ++reroll.RerollIndex;
    EXPECT_NE(LootChestDeterminism::ContextValue01(&reroll, draw),
              LootChestDeterminism::ContextValue01(&context, draw));
    EXPECT_EQ(LootChestDeterminism::ContextValue01(nullptr, draw), 0);
    EXPECT_EQ(LootChestDeterminism::ContextRange(nullptr, 3, 9, draw), 3);
}

}  // namespace
}  // namespace game
