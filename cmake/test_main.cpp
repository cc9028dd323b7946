// Runs one folder's tests. Random and kill tests ask engine::LongTests() how much time they have.
#include <gtest/gtest.h>

int main(int argc, char** argv) {
    ::testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
