/*
 * Registers an existing test once more, in a suite whose name ends in ByFinger, and plays it with
 * the driver's mouse switched to a finger.
 */
#pragma once

#include "engine/base/test_mode.h"
#include "testing/finger.h"

#include <gtest/gtest.h>

#include <string>

namespace game {

// Derives from the test's own class, so its body is inherited unchanged.
template <class Test, bool isLong>
class ByFinger : public Test {
public:
    ByFinger() { PlayByFinger(true); }
    // The switch is shared by the whole process, so later tests would stay with the finger without
    // this.
    ~ByFinger() override { PlayByFinger(false); }

protected:
    void SetUp() override {
        // The skip returns at once, so the fixture's own SetUp doesn't run either.
        if (isLong && !LongTests()) GTEST_SKIP() << "One of the long tests.";
        Test::SetUp();
    }
};

template <class Fixture, class Test, bool isLong>
::testing::TestInfo* RegisterByFinger(const char* fixture, const char* test, const char* file, int line) {
    // GoogleTest takes the suite's fixture class from the factory's return type, hence Fixture and
    // not the derived class.
    return ::testing::RegisterTest((std::string(fixture) + "ByFinger").c_str(), test, nullptr, nullptr, file,
                                   line, []() -> Fixture* { return new ByFinger<Test, isLong>; });
}

}  // namespace game

// Plays a test that stands above a second time, with a finger in place of the mouse:
//     ALSO_BY_FINGER(Dragging, SellsStoresAndTakesBack);
#define ALSO_BY_FINGER(fixture, test) REGISTER_BY_FINGER(fixture, test, false)
// The same, among the long tests.
#define LONG_ALSO_BY_FINGER(fixture, test) REGISTER_BY_FINGER(fixture, test, true)

#define REGISTER_BY_FINGER(fixture, test, isLong)                                                     \
    [[maybe_unused]] ::testing::TestInfo* const fixture##_##test##_byFinger =                         \
        ::game::RegisterByFinger<fixture, fixture##_##test##_Test, isLong>(#fixture, #test, __FILE__, \
                                                                           __LINE__)
