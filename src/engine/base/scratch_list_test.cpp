/*
 * Checks that nested borrowers get separate lists and that a returned list keeps its memory for
 * the next borrower.
 */
#include "engine/base/scratch_list.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(ScratchList, NestedUsersGetTheirOwnAndTheRoomIsReused) {
    const int* room = nullptr;
    {
        ScratchList<int> outer;
        outer->assign(100, 1);
        room = outer->data();
        ScratchList<int> inner;
        EXPECT_TRUE(inner->empty());
        inner->push_back(2);
        EXPECT_EQ(outer->size(), 100u);
    }
    ScratchList<int> first, second;
    EXPECT_TRUE(first->empty() && second->empty());
    // Either may get the old room, so the test doesn't fix the order of reuse.
    EXPECT_TRUE(first->data() == room || second->data() == room);
}

}  // namespace
}  // namespace engine
