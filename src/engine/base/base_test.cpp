/*
 * Tests that a clean-up batch goes on after failures, that an ordered map keeps the order of
 * adding, and that a matrix with a zero scale still gives a usable inverse.
 */
#include "engine/base/cleanup_batch.h"
#include "engine/base/error.h"
#include "engine/base/matrix.h"
#include "engine/base/ordered_map.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(CombatCleanupBatch, RunsEveryStepAndThrowsAllFailuresInOrder) {
    CombatCleanupBatch batch;
    int ran = 0;
    batch.Run([] { ThrowArgument("first"); });
    batch.Run([&] { ++ran; });
    // Fails after a step that worked, so the count and the order of the failures are both put to
    // the test.
    batch.Run(7, [](int state) { ThrowInvalidOperation(std::to_string(state)); });
    EXPECT_EQ(ran, 1);
    try {
        batch.ThrowIfFailed();
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.Kind(), ErrorKind::Aggregate);
        EXPECT_EQ(error.Message(), "战斗清理中有步骤失败，其余步骤已继续执行。");
        ASSERT_EQ(error.Inner().size(), 2u);
        EXPECT_EQ(ToError(error.Inner()[0]).Message(), "first");
        EXPECT_EQ(ToError(error.Inner()[1]).Message(), "7");
    }
}

TEST(OrderedMap, KeepsOrderOfAddingThroughReplaceAndRemove) {
    OrderedMap<std::string, int> map;
    for (const char* key : {"b", "a", "c"}) map[key] = 1;
    map.InsertOrAssign("b", 2);
    EXPECT_TRUE(map.Remove(std::string_view("a")));
    // Removed and added again, "a" moves to the end, while the replaced "b" keeps its first place.
    map["a"] = 3;
    std::string order;
    for (const auto& [key, value] : map) order += key + std::to_string(value);
    EXPECT_EQ(order, "b2c1a3");
    OrderedMap<std::string, int> copy = map;
    map.clear();
    // The copy must hold entries of its own to outlast the clearing of its source.
    EXPECT_EQ(copy.At("a"), 3);
}

TEST(Matrix4, InverseOfAFlattenedObjectHasNoNaN) {
    // With a y scale of 0 there is no true inverse. The point (1, 0, 0) is stretched to (2, 0, 0),
    // turned to (0, 2, 0) and moved to (3, 6, 0), so the way back must give x = 1.
    const Matrix4 flat = Matrix4::FromTransform({3, 4, 0}, Quaternion::FromZ(90), {2, 0, 1});
    const Vector3 back = flat.AffineInverse().MultiplyPoint({3, 6, 0});
    EXPECT_FLOAT_EQ(back.x, 1);
    EXPECT_EQ(back.y, 0);
    EXPECT_EQ(back.z, 0);
}

}  // namespace
}  // namespace engine
