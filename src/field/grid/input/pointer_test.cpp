/*
 * Feeds staged fingers, mouse and keys through the input classes and checks what the game reads
 * back: the pointer's state, the gate's locks, the manager's switches, the cursor's picture and
 * the collider under the mouse. A staged touch or key is read only after a Step(), which makes it
 * that frame's input. Much of what is checked is reached through static calls and events, so a
 * test raises an event directly instead of building the window or level that would raise it.
 */
#include "engine/bodies/bodies.h"
#include "engine/render/sprite.h"
#include "engine/render/texture.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/grid/input/input_config.h"
#include "field/grid/input/input_fixture.h"
#include "field/grid/input/mouse_hit_manager.h"
#include "field/grid/input/mouse_input_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/handbook/handbook_script.h"

namespace game {
namespace {

using Kind = TouchInput::Kind;

struct PointerTest : InputFixture {
    PointerTest() { world_.Create("Input").Add<InputConfig>(); }
    // Down, held and up as the game sees them, in one word.
    static std::string State() {
        // The edges come before the place, and x is cut to a whole number, so a first frame at x
        // 100 reads "down held 100" and an idle one just "100".
        std::string state;
        if (InputHelper::GetInputDown()) state += "down ";
        if (InputHelper::GetInput()) state += "held ";
        if (InputHelper::GetInputUp()) state += "up ";
        return state + std::to_string(static_cast<int>(InputHelper::InputPosition().x));
    }
};

TEST_F(PointerTest, FollowsTheFirstFingerAndThenTheMouse) {
    // The mouse waits far off at 900, so a reading taken from it by mistake would show in x.
    MoveMouse({900, 900});
    SetTouch(7, Kind::Begin, {100, 100});
    Step();
    EXPECT_EQ(State(), "down held 100");
    SetTouch(7, Kind::Move, {120, 100});
    // This finger stands at 500, which would replace 120 if the newer touch won.
    SetTouch(8, Kind::Begin, {500, 500});
    Step();
    EXPECT_EQ(State(), "held 120");
    SetTouch(7, Kind::End, {130, 100});
    Step();
    EXPECT_EQ(State(), "up 130");
    // The second finger isn't taken up in the middle of its touch.
    Step();
    EXPECT_EQ(State(), "130");
    // With no finger left to follow, the place returns to the mouse's 900; it is looked at only
    // after a second step.
    SetTouch(8, Kind::End, {500, 500});
    Step();
    Step();
    EXPECT_EQ(State(), "900");
    SetKey(key::kMouse0, true);
    Step();
    EXPECT_EQ(State(), "down held 900");
}

TEST_F(PointerTest, AFingerThatBeginsOnAButtonIsNeverTheGames) {
    // Even a button that can't be pressed claims the finger that begins on it.
    AddImage(AddCanvas().Object(), "Button", {0, 0, 200, 200}).Object().Add<Button>().SetInteractable(false);
    Step();
    SetTouch(1, Kind::Begin, {100, 100});
    Step();
    // Now outside the 200 pixel button, the finger still gives no press, hold or release: where it
    // began decides.
    SetTouch(1, Kind::Move, {600, 600});
    Step();
    EXPECT_FALSE(InputHelper::GetInputDown() || InputHelper::GetInput());
    SetTouch(1, Kind::End, {600, 600});
    Step();
    EXPECT_FALSE(InputHelper::GetInputUp());
    EXPECT_FALSE(InputHelper::IsPointerOverInteractableUI({600, 600}));
}

TEST_F(PointerTest, TheGateKeepsPressesButNotThePlaceFromTheField) {
    MoveMouse({30, 40});
    Press();
    // A hover lock stops hovering alone: IsLocked() stays false and the press still comes through.
    GameplayInputGate::LockHover(this);
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    EXPECT_FALSE(GameplayInputGate::CanHandleGameplayHover());
    EXPECT_TRUE(GameplayInputGate::PrimaryPointerDownThisFrame());
    // From the origin to {30, 40} is exactly 50 pixels, so reaching the threshold already counts
    // as a drag, while 50.5 isn't reached.
    EXPECT_TRUE(GameplayInputGate::HasPrimaryPointerDragged({0, 0, 0}, 50));
    EXPECT_FALSE(GameplayInputGate::HasPrimaryPointerDragged({0, 0, 0}, 50.5f));

    // The button is still down here, yet the full lock hides both the press and the hold.
    GameplayInputGate::Lock(this);
    EXPECT_FALSE(GameplayInputGate::PrimaryPointerDownThisFrame());
    EXPECT_FALSE(GameplayInputGate::PrimaryPointerHeld());
    EXPECT_EQ(GameplayInputGate::PointerScreenPosition().x, 30);
}

TEST_F(PointerTest, AClickMayLastTheLimitButNotTravelIt) {
    MoveMouse({30, 40});
    Press();
    Release();
    const auto now = static_cast<float>(world_.Clock().UnscaledTime());
    // The pointer has gone 6 pixels, from y 34 to 40, in 0.25 seconds. The limit lies a hair above
    // that, so float rounding can't decide the result.
    EXPECT_TRUE(GameplayInputGate::IsPrimaryPointerClick(now - 0.25f, {30, 34, 0}, 0.2501f, 10));
    EXPECT_FALSE(GameplayInputGate::IsPrimaryPointerClick(now - 0.25f, {30, 34, 0}, 0.2f, 10));
    // No time has passed, but the 10 pixels travelled equal the limit and that is already too far.
    EXPECT_FALSE(GameplayInputGate::IsPrimaryPointerClick(now, {30, 30, 0}, 0.2f, 10));
}

// A component whose second base stands elsewhere in memory.
struct SecondBase {
    virtual ~SecondBase() = default;
    int value = 0;
};
// As the second base, SecondBase lies at an offset within Window, so a pointer to it differs from
// one to the Component although both mean the same object.
struct Window : Component, SecondBase {};

TEST_F(PointerTest, LockersCountOnceEachAndByTheWholeObject) {
    const Window window;
    // A null locker adds no lock, and unlocking for someone who holds none does nothing.
    GameplayInputGate::LockAction(nullptr);
    GameplayInputGate::UnlockAction(this);
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    GameplayInputGate::LockAll(&window);
    GameplayInputGate::LockAll(static_cast<const Component*>(&window));
    GameplayInputGate::LockAll(this);
    // One unlock through the other base must undo both of the window's locks; what keeps the gate
    // shut afterwards is the test's own lock.
    GameplayInputGate::UnlockAll(static_cast<const SecondBase*>(&window));
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    GameplayInputGate::UnlockAll(this);
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    EXPECT_FALSE(GameplayInputGate::IsHoverLocked());
}

TEST_F(PointerTest, TheFieldListensOnlyWhenNothingSpeaksAgainstIt) {
    auto& keys = AddKeys();
    auto& manager = world_.Create("Manager").Add<MouseInputManager>();
    Step();
    HandbookScript::OnArchiveStateChanged.Raise(true);
    // Pausing and resuming must not lift the block that the open archive still holds.
    SettingPanel::OnGamePaused.Raise(true);
    SettingPanel::OnGamePaused.Raise(false);
    EXPECT_FALSE(manager.GameplayInputEnabled());
    HandbookScript::OnArchiveStateChanged.Raise(false);
    EXPECT_TRUE(manager.GameplayInputEnabled());

    LevelManager::OnSwitchLevelState.Raise(LevelState::Loot);
    LevelManager::OnSwitchLevelState.Raise(LevelState::Standby);
    EXPECT_FALSE(manager.GameplayInputEnabled());
    EXPECT_TRUE(manager.IgnoreLevelStateInputEnabled());
    GridUnitPlaceHolder::OnBeginDragGridUnit.Raise(nullptr);
    // ReInit() opens gameplay input again although Standby was the last state raised, while unit
    // dragging stays off.
    manager.ReInit();
    EXPECT_TRUE(manager.GameplayInputEnabled());
    EXPECT_FALSE(manager.DragUnitInputEnabled());

    // Still one listener each, and none after it is gone.
    TransitionManager::OnAfterTransBeforeFade.Raise(2);
    EXPECT_EQ(GridUnitPlaceHolder::OnEndDragGridUnit.Count(), 1u);
    // Disabling must drop the subscription, or the event would go on calling a manager that is
    // switched off.
    manager.SetEnabled(false);
    EXPECT_EQ(GridUnitPlaceHolder::OnEndDragGridUnit.Count(), 0u);

    // The key is looked up in the bindings, not written out, and pressing it while the manager is
    // disabled leaves tooltip input off.
    SetKey(keys.GetKeyCode(EKeyBoardType::TooltipToggle, EKeySlot::Primary), true);
    Step();
    EXPECT_FALSE(manager.TooltipInputEnabled());
}

TEST_F(PointerTest, TheCursorTellsWhatAPressWouldDo) {
    Texture texture("cursor", 4, 4);
    Sprite normal("normal", &texture, {.rect = {0, 0, 4, 4}, .pivot = {0, 1}}),
        grab("grab", &texture, {.rect = {0, 0, 4, 4}}), shovel("shovel", &texture, {.rect = {0, 0, 4, 4}});
    SceneObject& canvas = AddCanvas().Object();
    Image& picture = AddImage(canvas, "Cursor", {0, 0, 4, 4});
    // Anchored to the canvas's middle, the picture needs an offset from there, so the check of its
    // place below fails if pointer pixels are used as the offset unchanged.
    picture.Transform().TryRect()->SetAnchors({0.5f, 0.5f}, {0.5f, 0.5f});
    canvas.Add<CursorManager>([&](CursorManager& cursor) {
        cursor.cursor = picture.Object();
        cursor.normal = normal;
        cursor.interactable = grab;
        cursor.shovel = shovel;
    });
    MoveTo({250, 750});
    EXPECT_FALSE(Input::Shared().IsCursorVisible());
    EXPECT_EQ(picture.Sprite(), &normal);
    const Vector3 tip = picture.Transform().Position();
    EXPECT_NEAR(tip.x, 250, 0.01f);
    EXPECT_NEAR(tip.y, 750, 0.01f);

    GridUnitPlaceHolder::OnBeginDragGridUnit.Raise(nullptr);
    EXPECT_EQ(picture.Sprite(), &grab);
    // The drag never ends in this test, so the level state outranks it: OpenChunk turns grab into
    // shovel, and Shop goes back to normal.
    LevelManager::OnSwitchLevelState.Raise(LevelState::OpenChunk);
    EXPECT_EQ(picture.Sprite(), &shovel);
    LevelManager::OnSwitchLevelState.Raise(LevelState::Shop);
    EXPECT_EQ(picture.Sprite(), &normal);
}

TEST_F(PointerTest, NamesTheColliderUnderTheMouse) {
    AddCamera();
    const auto& box = world_.Create("Box").Add<BoxCollider>();
    world_.Create("Hits").Add<MouseHitManager>().layerMask = LayerMask::All();
    const Collider* hit = nullptr;
    int told = 0;
    // The callback captures locals by reference, so it must not be called once the test's body has
    // ended.
    const Subscription heard = MouseHitManager::OnMouseHitDetected.Subscribe([&](Collider* collider) {
        hit = collider;
        ++told;
    });
    MoveTo({500, 500});
    EXPECT_EQ(hit, &box);
    MoveTo({10, 10});
    EXPECT_EQ(hit, nullptr);
    // Two moves give two notices: leaving the box is told as well, with null for the collider.
    EXPECT_EQ(told, 2);
}

}  // namespace
}  // namespace game
