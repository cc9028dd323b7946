/*
 * Checks the on-screen stick by driving a simulated pointer, or numbered fingers, over a small
 * canvas and reading back the direction, the knob, the arrow and the background. The fixture
 * builds the canvas with a large touch zone and a joystick whose middle lies at (200, 200), then
 * steps once before a test begins. With the default range of 100, a finger's distance from the
 * middle divided by 100 is the length expected, up to 1. The tests cover the range, locked input,
 * two fingers, the floating mode and touches kept by things in the world.
 */
#include "ui/widgets/joystick/virtual_joystick.h"

#include "engine/bodies/bodies.h"
#include "field/grid/input/input_fixture.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "run/loop/level_manager.h"

namespace game {
namespace {

struct JoystickTest : InputFixture {
    // The joystick's rect starts at (100, 100) and is 200 wide and high, and the base, knob and
    // arrow are anchored to its middle. The expected values in the tests rest on these numbers, so
    // moving the rect means working them out again.
    JoystickTest() {
        AddCamera();
        SceneObject& canvas = AddCanvas().Object();
        AddImage(canvas, "Zone", {0, 0, 1000, 1000});
        SceneObject& object = AddRect(canvas, "Joystick", {100, 100, 200, 200});
        base = AddImage(object, "Base", {0, 0, 200, 200}).Object();
        base->Transform().TryRect()->SetAll({0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, 0.5f}, {}, {200, 200});
        knob = AddRect(*base, "Knob", {});
        knob->Transform().TryRect()->SetAll({0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, 0.5f}, {}, {50, 50});
        arrow = AddRect(*base, "Arrow", {});
        stick = object.Add<VirtualJoystick>([&](VirtualJoystick& joystick) {
            joystick.bg = base;
            joystick.handle = knob;
            joystick.directionIndicator = arrow;
            joystick.touchZone = canvas.FindChild("Zone");
        });
        Step();
    }
    // A level that is switched off launches no run.
    void EnterState(LevelState state) {
        world_.Create("Level")
            .Add<LevelManager>([](auto& level) { level.SetEnabled(false); })
            .SwitchState(state);
    }
    Ref<SceneObject> base, knob, arrow;
    Ref<VirtualJoystick> stick;
};

TEST_F(JoystickTest, TheKnobGoesAsFarAsItsRange) {
    MoveTo({200, 200});
    Press();
    // 50 to the right of the middle, over a range of 100, gives 0.5.
    MoveTo({250, 200});
    EXPECT_EQ(stick->InputDirection, (Vector2{0.5f, 0}));
    // The finger is now 250 away, so the direction stops at length 1 and the knob at 100.
    MoveTo({450, 200});
    EXPECT_EQ(stick->InputDirection, (Vector2{1, 0}));
    EXPECT_EQ(knob->Transform().TryRect()->AnchoredPosition(), (Vector2{100, 0}));
    EXPECT_TRUE(arrow->IsActive());
    // These two places lie on either side of the default dead zone of 0.1: 9 / 100 = 0.09 hides
    // the arrow, 11 / 100 = 0.11 shows it.
    MoveTo({200, 209});
    EXPECT_FALSE(arrow->IsActive());
    MoveTo({200, 211});
    EXPECT_TRUE(arrow->IsActive());
    EXPECT_NEAR(arrow->Transform().LocalAngle(), 90, 0.01f);
    Release();
    EXPECT_EQ(stick->InputDirection, Vector2{});
    EXPECT_FALSE(arrow->IsActive());
}

TEST_F(JoystickTest, AWindowTakesTheStickOutOfTheHand) {
    MoveTo({250, 200});
    Press();
    EXPECT_EQ(stick->InputDirection, (Vector2{0.5f, 0}));
    GameplayInputGate::LockAll(this);
    // The pointer neither moves nor lets go here, so the stick has to come to rest from the frame
    // alone.
    Step();
    EXPECT_EQ(stick->InputDirection, Vector2{});
    Release();
    // The gate is still locked, so a fresh press must not take the stick either.
    Press();
    EXPECT_EQ(stick->InputDirection, Vector2{});
    // The lock is taken through a static call in this test's name, so the test gives it back
    // before it ends.
    GameplayInputGate::UnlockAll(this);
}

TEST_F(JoystickTest, TheFingerThatHoldsItKeepsItWhileAnotherComesAndGoes) {
    using enum TouchInput::Kind;
    // Steps after each touch, so that no two of them fall into the same frame.
    const auto touch = [this](int finger, TouchInput::Kind kind, Vector2 place) {
        Input::Shared().Push(TouchInput{finger, kind, place});
        Step();
    };
    touch(1, Begin, {300, 200});
    for (const auto kind : {Begin, Move, End}) {
        // Were the second finger heard, its place 50 above the middle would turn the direction to
        // (0, 0.5).
        touch(2, kind, {200, 250});
        EXPECT_EQ(stick->InputDirection, (Vector2{1, 0}));
    }
    touch(1, Move, {200, 300});
    EXPECT_EQ(stick->InputDirection, (Vector2{0, 1}));
    touch(1, End, {200, 300});
    EXPECT_EQ(stick->InputDirection, Vector2{});
    // Once the first finger has let go, the second may take the stick.
    touch(2, Begin, {100, 200});
    EXPECT_EQ(stick->InputDirection, (Vector2{-1, 0}));
    touch(2, End, {100, 200});
}

TEST_F(JoystickTest, FloatingItComesUpUnderTheFinger) {
    stick->SetMode(JoystickMode::Floating);
    EXPECT_FALSE(base->IsActive());
    // Far outside the joystick's own rect but inside the zone, so the touch has to arrive by way
    // of the zone.
    MoveTo({600, 700});
    Press();
    EXPECT_TRUE(base->IsActive());
    const Vector3 at = base->Transform().Position();
    EXPECT_EQ((Vector2{at.x, at.y}), (Vector2{600, 700}));
    // The middle has come to the finger, so the press by itself gives no direction.
    EXPECT_EQ(stick->InputDirection, Vector2{});
    // 60 above the new middle: 60 / 100 = 0.6.
    MoveTo({600, 760});
    EXPECT_FLOAT_EQ(stick->InputDirection.y, 0.6f);
    Release();
    EXPECT_FALSE(base->IsActive());
    EXPECT_EQ(base->Transform().TryRect()->AnchoredPosition(), Vector2{});
}

TEST_F(JoystickTest, ThingsToTapKeepTheirTouches) {
    SceneObject& chest = world_.Create("Chest");
    chest.SetLayer(Layers::kObstacle);
    chest.Add<BoxCollider>();
    const Vector2 middle{500, 500};
    // No blocking layers are set yet, so the chest holds nothing back although it lies under this
    // point.
    EXPECT_FALSE(stick->IsTouchOnWorldObject(middle));
    stick->blockingLayers = {Layers::kObstacle};
    EXPECT_TRUE(stick->IsTouchOnWorldObject(middle));
    EXPECT_FALSE(stick->IsTouchOnWorldObject({800, 800}));

    // While chunks are opened only those that can be opened count.
    EnterState(LevelState::OpenChunk);
    // The chest's layer still matches, but in this state that is not enough.
    EXPECT_FALSE(stick->IsTouchOnWorldObject(middle));
    {
        const LogCapture noManagers;
        chest.Add<UnlockChunkUnit>().SetInteractable(true);
    }
    EXPECT_TRUE(stick->IsTouchOnWorldObject(middle));
}

}  // namespace
}  // namespace game
