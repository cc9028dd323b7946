#include "engine/input/input.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct KeyState {
    bool down, held, up;
    bool operator==(const KeyState&) const = default;
};
KeyState StateOf(const Input& input, std::int32_t code) {
    return {input.WentDown(code), input.IsHeld(code), input.WentUp(code)};
}

TEST(Input, APressWithinOneFrameGoesUpInTheNext) {
    Input input;
    input.Push(KeyInput{'w', true});
    input.Push(KeyInput{'w', false});
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{true, true, false}));
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, true}));
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, false}));

    input.Push(TouchInput{77, TouchInput::Kind::Begin, {5, 5}});
    input.Push(TouchInput{77, TouchInput::Kind::End, {6, 5}});
    input.BeginFrame();
    ASSERT_EQ(input.Touches().size(), 1u);
    EXPECT_EQ(input.Touches()[0].phase, TouchPhase::Began);
    input.BeginFrame();
    ASSERT_EQ(input.Touches().size(), 1u);
    EXPECT_EQ(input.Touches()[0].phase, TouchPhase::Ended);
    input.BeginFrame();
    EXPECT_TRUE(input.Touches().empty());
    EXPECT_TRUE(input.IsTouchMode());
}

TEST(Input, LosingTheFocusReleasesAHeldKeyUntilItIsPressedAnew) {
    Input input;
    input.Push(KeyInput{'w', true});
    input.BeginFrame();
    input.BeginFrame();
    input.Push(FocusInput{false});
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, true}));
    input.Push(FocusInput{true});
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, false}));
    input.Push(KeyInput{'w', true});
    input.BeginFrame();
    EXPECT_TRUE(input.WentDown('w'));
}

TEST(Input, RepeatsOfAHeldKeyAreNoPresses) {
    Input input;
    input.Push(KeyInput{key::kMouse0, true});
    input.BeginFrame();
    input.Push(KeyInput{key::kMouse0, true});
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, key::kMouse0), (KeyState{false, true, false}));
    EXPECT_FALSE(input.WentDown(-5));
    EXPECT_FALSE(input.IsHeld(100000));
}

TEST(KeyName, CoversLettersFunctionKeysAndUnknownCodes) {
    EXPECT_EQ(KeyName('a'), "A");
    EXPECT_EQ(KeyName(293), "F12");
    EXPECT_EQ(KeyName(323), "Mouse0");
    EXPECT_EQ(KeyName(9999), "9999");
}

}  // namespace
}  // namespace engine
