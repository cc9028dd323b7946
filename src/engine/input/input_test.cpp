/*
 * Drives Input the way a frame loop would: events are pushed, BeginFrame turns them into the state
 * of that frame, and the queries are checked before the next BeginFrame. The tests build their own
 * Input, so no key or finger carries over between them. Several of them push more than one change
 * of a key or finger before a single BeginFrame, since a change that can't be shown together with
 * an earlier one has to wait for a later frame. The last test checks the key names and needs no
 * Input.
 */
#include "engine/input/input.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

// Compares the three answers about a key at once: a fresh press is {true, true, false}, a key held
// on {false, true, false}, a release {false, false, true}.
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
    // The release comes before any BeginFrame, so it has to be kept for the second frame;
    // otherwise the press would never be seen.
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
    EXPECT_TRUE(input.IsTouchMode());
    // The ended finger is gone after one frame, but touch mode outlasts it until the pointer event
    // below.
    input.BeginFrame();
    EXPECT_TRUE(input.Touches().empty());
    EXPECT_TRUE(input.IsTouchMode());
    input.Push(PointerInput{{5, 5}});
    input.BeginFrame();
    EXPECT_FALSE(input.IsTouchMode());
}

TEST(Input, LosingTheFocusReleasesAHeldKeyUntilItIsPressedAnew) {
    Input input;
    input.Push(KeyInput{'w', true});
    input.BeginFrame();
    // The second frame takes the key past its press, so that it is merely held when the focus
    // goes.
    input.BeginFrame();
    input.Push(FocusInput{false});
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, true}));
    // Regaining the focus alone must not bring the key back; only the new key event below does.
    input.Push(FocusInput{true});
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, false}));
    input.Push(KeyInput{'w', true});
    input.BeginFrame();
    EXPECT_TRUE(input.WentDown('w'));
}

TEST(Input, OnlyFramesThatWereHeldThroughCountAsHeldAndOneThatHungAsAShortOne) {
    Input input;
    // Takes the length of the new frame and returns how long the button has been held by then.
    const auto frame = [&](double seconds) {
        input.BeginFrame(seconds);
        return input.HeldSeconds(key::kMouse0);
    };
    // The second round shows that a new press counts from 0 again and keeps nothing of the first.
    for (int press = 0; press < 2; ++press) {
        input.Push(KeyInput{key::kMouse0, true});
        input.Push(TouchInput{7, TouchInput::Kind::Begin, {}});
        // The frame of the press counts nothing, however long it is.
        EXPECT_EQ(frame(4), 0);
        EXPECT_EQ(frame(0.0625), 0.0625);
        // A frame of 4 seconds adds only 0.1: 0.0625 + 0.1 = 0.1625.
        EXPECT_NEAR(frame(4), 0.1625, 1e-9);
        input.Push(KeyInput{key::kMouse0, false});
        input.Push(TouchInput{7, TouchInput::Kind::End, {}});
        // The frame of the release adds nothing, and the time reached can still be read in it.
        EXPECT_NEAR(frame(4), 0.1625, 1e-9);
        EXPECT_EQ(input.Touches()[0].heldSeconds, input.HeldSeconds(key::kMouse0));
    }
}

TEST(Input, RepeatsOfAHeldKeyAreNoPresses) {
    Input input;
    input.Push(KeyInput{key::kMouse0, true});
    input.BeginFrame();
    input.Push(KeyInput{key::kMouse0, true});
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, key::kMouse0), (KeyState{false, true, false}));
    // Codes below and far above the range of keys must simply answer false.
    EXPECT_FALSE(input.WentDown(-5));
    EXPECT_FALSE(input.IsHeld(100000));
}

TEST(Input, AKeyThatChangesOftenInAFrameLosesNoReleaseAndNeverShowsBothAtOnce) {
    Input input;
    input.Push(KeyInput{'w', true});
    input.BeginFrame();
    // A slow frame: let go and pressed anew.
    for (const bool isDown : {false, true}) input.Push(KeyInput{'w', isDown});
    // The release is shown first and the new press waits a frame, because one frame can't show
    // both.
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, true}));
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{true, true, false}));
    // However wild the series: the last change counts, two frames later at most.
    for (int i = 0; i < 9; ++i)
        for (const bool isDown : {false, true}) input.Push(KeyInput{'w', isDown});
    // With this the key has changed 19 times since the last frame and ends up released.
    input.Push(KeyInput{'w', false});
    for (int frame = 0; frame < 3; ++frame) {
        input.BeginFrame();
        EXPECT_FALSE(input.WentDown('w') && input.WentUp('w'));
    }
    EXPECT_FALSE(input.IsHeld('w'));
    // A fourth frame must find nothing left over from the series.
    input.BeginFrame();
    EXPECT_EQ(StateOf(input, 'w'), (KeyState{false, false, false}));
}

TEST(Input, EnterWithAltIsNoEnter) {
    for (const std::int32_t alt : {key::kLeftAlt, key::kRightAlt})
        for (const std::int32_t enter : {key::kReturn, key::kKeypadEnter}) {
            Input input;
            // Alt goes first, so it is already down when Enter arrives.
            for (const std::int32_t code : {alt, enter}) input.Push(KeyInput{code, true});
            input.BeginFrame();
            EXPECT_FALSE(input.WentDown(enter));
            EXPECT_EQ(input.TypedText(), "");
            // Alt is let go first, yet Enter still reports no release, as its press was never
            // reported.
            for (const std::int32_t code : {alt, enter}) input.Push(KeyInput{code, false});
            input.BeginFrame();
            EXPECT_FALSE(input.WentUp(enter));
            input.Push(KeyInput{enter, true});
            input.BeginFrame();
            EXPECT_TRUE(input.WentDown(enter));
        }
}

TEST(Input, TypedTextLastsAFrameWithItsControlCharacters) {
    Input input;
    input.Push(TextInput{"龙"});
    input.Push(KeyInput{key::kBackspace, true});
    input.Push(KeyInput{key::kKeypadEnter, true});
    input.BeginFrame();
    EXPECT_EQ(input.TypedText(), "龙\b\r");
    // Both keys are still down here, but holding them types nothing more.
    input.BeginFrame();
    EXPECT_EQ(input.TypedText(), "");
}

TEST(Input, AFingerIsNeverTheMouse) {
    Input input;
    input.Push(TouchInput{5, TouchInput::Kind::Begin, {30, 40}});
    input.BeginFrame();
    EXPECT_TRUE(input.IsTouchMode());
    EXPECT_FALSE(input.MouseWentDown(0));
    // The pointer stays at its initial position although the finger came down at (30, 40).
    EXPECT_EQ(input.Pointer(), Vector2());
}

TEST(Input, AQuickFingerPressesWhereItCameDown) {
    Input input;
    input.Push(TouchInput{5, TouchInput::Kind::Begin, {30, 40}});
    for (const float x : {50.0f, 90.0f}) input.Push(TouchInput{5, TouchInput::Kind::Move, {x, 40}});
    input.BeginFrame();
    // The moves to x = 50 and x = 90 came in the same frame, but the finger is shown where it
    // began.
    EXPECT_EQ(input.Touches()[0].position, (Vector2{30, 40}));
    input.Push(TouchInput{5, TouchInput::Kind::Move, {100, 45}});
    input.BeginFrame();
    EXPECT_EQ(input.Touches()[0].phase, TouchPhase::Moved);
    EXPECT_EQ(input.Touches()[0].position, (Vector2{100, 45}));
    // Measured from the position last shown, not from the last move: 100 − 30 = 70 and 45 − 40 =
    // 5.
    EXPECT_EQ(input.Touches()[0].delta, (Vector2{70, 5}));
    input.BeginFrame();
    EXPECT_EQ(input.Touches()[0].phase, TouchPhase::Stationary);
    EXPECT_EQ(input.Touches()[0].delta, Vector2{});
}

TEST(KeyName, CoversLettersFunctionKeysAndUnknownCodes) {
    // Letters have lower-case codes but upper-case names; 293 is kF12 and 323 is kMouse0.
    EXPECT_EQ(KeyName('a'), "A");
    EXPECT_EQ(KeyName(293), "F12");
    EXPECT_EQ(KeyName(323), "Mouse0");
    EXPECT_EQ(KeyName(9999), "9999");
}

}  // namespace
}  // namespace engine
