/*
 * Checks the hash and text of handles, then how a slot table uses index and generation together to
 * recognise handles whose slot was released or rented again.
 */
#include "combat/ability_system/values/handles.h"
#include "combat/ability_system/slot_table.h"

#include <gtest/gtest.h>

#include <unordered_set>

namespace game {
namespace {

TEST(Handles, HashAndTextOfEveryKind) {
    // 2 * 397 is 794, and 794 ^ 3 is 793.
    EXPECT_EQ(EffectHandle(2, 3).GetHashCode(), 793);
    EXPECT_EQ(EffectHandle(2, 3).ToString(), "Effect(2:3)");
    EXPECT_EQ(AbilityExecutionHandle().ToString(), "Execution(Invalid)");
    EXPECT_EQ(EntityHandle(5, 2, 7).ToString(), "Entity(7:5:2)");
    EXPECT_EQ(EntityHandle(5, 0, 7).ToString(), "Entity(Invalid)");
    EXPECT_EQ(EntityHandle(5, 2, 7).GetHashCode(), ((7 * 397 ^ 5) * 397) ^ 2);
    EXPECT_FALSE(EffectConfigHandle(0, 0, 1).IsValid());
    const std::unordered_set<EntityHandle> keys{{1, 1, 1}, {1, 1, 2}};
    EXPECT_EQ(keys.size(), 2u);
}

TEST(SlotTable, StaleHandlesFindNothingAndAddressesStay) {
    SlotTable<std::string> table(3);
    const std::int32_t first = table.Rent();
    table[first] = "first";
    // Taken before the 100 rentals below, which go far past the 3 passed to the constructor; the
    // entry must not move meanwhile.
    const std::string* address = &table[first];
    const EffectHandle old(first, table.Generation(first));
    for (int i = 0; i < 100; ++i) table[table.Rent()] = std::to_string(i);
    EXPECT_EQ(address, table.TryGet(old));
    // The first rental got slot 0, so number i of the loop sits in slot i + 1.
    EXPECT_EQ(table[100], "99");
    table.Release(first);
    EXPECT_EQ(table.TryGet(old), nullptr);
    // The slot is used again, but under a new generation, so the old handle still finds nothing.
    EXPECT_EQ(table.Rent(), first);
    EXPECT_EQ(table.TryGet(old), nullptr);
    EXPECT_EQ(table[first], "");
    EXPECT_EQ(table.ActiveCount(), 101);
    table.Validate();
    EXPECT_EQ(table.TryGet(-1, 1), nullptr);
    EXPECT_EQ(table.TryGet(101, 1), nullptr);
}

TEST(SlotTable, GenerationWrapsToOne) {
    SlotTable<int> table;
    // Starts at the largest generation; the next must be 1, since 0 or less would make an invalid
    // handle.
    const std::int32_t slot = table.Rent(2147483647);
    EXPECT_NE(table.TryGet(slot, 2147483647), nullptr);
    table.Release(slot);
    EXPECT_EQ(table.Generation(table.Rent()), 1);
    EXPECT_THROW(
        {
            table.Release(slot);
            table.Release(slot);
        },
        engine::Error);
    table.Validate();
}

}  // namespace
}  // namespace game
