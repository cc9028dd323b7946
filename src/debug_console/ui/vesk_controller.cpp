/*
 * Runs one interface frame per update and decides what the game may still see of the mouse and
 * keys. Each OnUpdate copies the engine's input into the shared VeskContext, opens the frame, lets
 * OnVeskUI issue widgets, closes the frame, and then sets locks, typing state and cursor from what
 * that frame found. The input manager, updated one step earlier, adds the wheel and carries the
 * shield that takes pointer hits over the interface. Engine places count from the bottom,
 * interface places from the top, so they are flipped wherever the two meet.
 */
#include "debug_console/ui/vesk_controller.h"

#include "debug_console/ui/vesk_context.h"
#include "debug_console/ui/vesk_render_pass.h"
#include "engine/base/scope_exit.h"
#include "engine/input/input.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/window/screen.h"
#include "field/grid/input/gameplay_input_gate.h"

namespace game {
namespace {

constexpr double kDoubleClickSeconds = 0.3;
constexpr std::int32_t kShieldSortingOrder = 32767;

Ref<VeskInputManager> inputManager;
REGISTER_HOOK(ProcessStage::Reset, "VeskInputManager", [] { inputManager = nullptr; });

// Between the screen's places and the interface's, in either direction.
Vector2 Flipped(Vector2 point) {
    // The same subtraction serves both ways: on a screen 1080 high, 100 becomes 980 and 980
    // becomes 100. ScreenSize must already be this frame's.
    return {point.x, VeskContext::Current().ScreenSize.y - point.y};
}

bool IsAnyHeld(std::initializer_list<std::int32_t> keys) {
    return std::ranges::any_of(keys, [](std::int32_t code) { return Input::Shared().IsHeld(code); });
}

// Lies unseen over all canvases, and takes the pointer wherever the interface is.
class PointerShield : public Graphic {
public:
    void OnPopulateMesh(GraphicMesh&) override {}
    bool Raycast(Vector2 screenPoint, engine::Camera*) override {
        return VeskContext::Current().IsOverInterface(Flipped(screenPoint));
    }
};

void AddPointerShield(SceneObject& parent) {
    SceneObject& canvas = parent.AddChild("Canvas");
    canvas.Add<Canvas>().SetSortingOrder(kShieldSortingOrder);
    canvas.Add<HitTester>();
    RectTransform& rect = canvas.AddChild("PointerShield").Add<PointerShield>().Rect();
    rect.SetAnchorMin({0, 0});
    rect.SetAnchorMax({1, 1});
    rect.SetSizeDelta({});
}

}  // namespace

// ---- the controller

bool VeskController::IsMouseOverUI() {
    return VeskContext::Current().WantCaptureMouse;
}

void VeskController::OnCreate() {
    World().Module<VeskRendererFeature>();
    if (!World().FindFirst<VeskInputManager>())
        World().Create("[VeskUI Input Manager]").Add<VeskInputManager>();
}

void VeskController::OnUpdate() {
    VeskContext& context = VeskContext::Current();
    // Size and time come first: SamplePointer flips places by ScreenSize and times double clicks
    // by Time.
    context.ScreenSize = World().Module<Screen>().Size();
    context.Time = Clock().UnscaledTime();
    SamplePointer(context);
    SampleKeys(context);
    context.BeginFrame();
    // A button's work may fail; what was issued until then is still shown.
    const ScopeExit endFrame([&] {
        // EndFrame must come before ShieldGame, which reads the capture flag and the caret of the
        // frame just finished. A widget's work may also have put this controller out of action;
        // then no new locks are taken after OnDisable has let them go.
        context.EndFrame();
        context.HotId = 0;
        if (IsLive()) ShieldGame(context);
    });
    OnVeskUI();
}

void VeskController::OnDisable() {
    VeskContext& context = VeskContext::Current();
    context.DraggingWindowId = 0;
    // An empty frame replaces the last one, which the render pass would otherwise go on drawing.
    context.BeginFrame();
    context.EndFrame();
    ownsPress_ = false;
    SetTyping(false);
    ShowSystemCursor(false);
    GameplayInputGate::UnlockAll(this);
}

void VeskController::SamplePointer(VeskContext& context) {
    const Input& input = Input::Shared();
    context.MouseDown = input.IsMouseHeld(0);
    context.MouseClicked = input.MouseWentDown(0);
    context.MouseReleased = input.MouseWentUp(0);
    // A press counts where it happened, though a fast hand has moved on within the frame.
    context.MousePosition = Flipped(context.MouseClicked    ? input.MouseDownPlace(0)
                                    : context.MouseReleased ? input.MouseUpPlace(0)
                                                            : input.Pointer());
    context.MouseDelta = context.MousePosition - std::exchange(lastMousePosition_, context.MousePosition);
    // The && keeps lastClickTime_ untouched in frames without a click. Clicks at 10.0, 10.2 and
    // 10.4 make the second and the third double, since each is measured from the one before.
    context.DoubleClicked = context.MouseClicked &&
                            context.Time - std::exchange(lastClickTime_, context.Time) < kDoubleClickSeconds;
}

void VeskController::SampleKeys(VeskContext& context) {
    const Input& input = Input::Shared();
    context.InputText = input.TypedText();
    context.HasKeyboardInput = !context.InputText.empty();
    context.BackspacePressed = HandleKeyRepeat(0, key::kBackspace);
    context.DeletePressed = HandleKeyRepeat(1, key::kDelete);
    context.LeftArrowPressed = HandleKeyRepeat(2, key::kLeft);
    context.RightArrowPressed = HandleKeyRepeat(3, key::kRight);
    context.HomePressed = input.WentDown(key::kHome);
    context.EndPressed = input.WentDown(key::kEnd);
    context.EnterPressed = input.WentDown(key::kReturn) || input.WentDown(key::kKeypadEnter);
    context.EscapePressed = input.WentDown(key::kEscape);
    context.ShiftHeld = IsAnyHeld({key::kLeftShift, key::kRightShift});
    context.CtrlHeld = IsAnyHeld({key::kLeftControl, key::kRightControl, key::kLeftMeta, key::kRightMeta});
    context.SelectAllRequested = context.CtrlHeld && input.WentDown('a');
    context.CopyRequested = context.CtrlHeld && input.WentDown('c');
    context.PasteRequested = context.CtrlHeld && input.WentDown('v');
    context.CutRequested = context.CtrlHeld && input.WentDown('x');
}

// Pressed at 10.0, a key answers true at once and sets the deadline to 10.4. Held past that, it
// answers true again and waits another 0.035 from the present frame, so a slow frame brings one
// repeat and not a burst.
bool VeskController::HandleKeyRepeat(std::size_t slot, std::int32_t key) {
    const Input& input = Input::Shared();
    const double now = Clock().UnscaledTime();
    double& deadline = keyRepeatTimers_[slot];
    if (input.WentDown(key))
        deadline = now + KeyRepeatDelay;
    else if (input.IsHeld(key) && now > deadline)
        deadline = now + KeyRepeatRate;
    else
        return false;
    return true;
}

// The gate's lock for actions stops the keys too, so a pointer that only rests on a window doesn't take it.
void VeskController::ShieldGame(const VeskContext& context) {
    const Input& input = Input::Shared();
    // The frame that ends a press or the typing still belongs to it.
    const bool wasBusy = ownsPress_ || isTyping_;
    // A press belongs to where it began. One begun on a window stays owned when dragged off it,
    // and |= keeps it so when a second button goes down outside; one begun in the game and dragged
    // over a window isn't taken.
    if (!IsAnyHeld({key::kMouse0, key::kMouse1, key::kMouse2}))
        ownsPress_ = false;
    else if (input.MouseWentDown(0) || input.MouseWentDown(1) || input.MouseWentDown(2))
        ownsPress_ |= context.WantCaptureMouse;
    SetTyping(context.CaretPosition.has_value());
    if (isTyping_) Input::Shared().SetTextPlace(Flipped(*context.CaretPosition));

    // The locks are dropped and taken anew with each call, so none outlasts its reason.
    GameplayInputGate::UnlockAll(this);
    if (wasBusy || ownsPress_ || isTyping_) GameplayInputGate::LockAction(this);
    if (context.WantCaptureMouse) GameplayInputGate::LockHover(this);
    ShowSystemCursor(context.WantCaptureMouse);
}

// The game's own cursor is a picture on a canvas, and so lies under the windows.
void VeskController::ShowSystemCursor(bool isShown) {
    Input& input = Input::Shared();
    // A cursor already visible is left alone and not marked as shown here, so that hiding later
    // takes back only what this controller did.
    if (isShown ? input.IsCursorVisible() : !hasShownCursor_) return;
    hasShownCursor_ = isShown;
    input.SetCursorVisible(isShown);
}

void VeskController::SetTyping(bool isTyping) {
    if (std::exchange(isTyping_, isTyping) != isTyping) Input::Shared().SetTextFieldFocus(isTyping);
}

// ---- the mouse for others

bool VeskInputManager::IsMouseBlocked() {
    return inputManager && VeskController::IsMouseOverUI();
}

bool VeskInputManager::GetMouseButtonDown(int button) {
    return !IsMouseBlocked() && Input::Shared().MouseWentDown(button);
}

bool VeskInputManager::GetMouseButton(int button) {
    return !IsMouseBlocked() && Input::Shared().IsMouseHeld(button);
}

bool VeskInputManager::GetMouseButtonUp(int button) {
    return !IsMouseBlocked() && Input::Shared().MouseWentUp(button);
}

Vector2 VeskInputManager::mousePosition() {
    return Input::Shared().Pointer();
}

void VeskInputManager::OnCreate() {
    // A second manager removes its object before it can add another shield; the first stays in
    // charge.
    if (inputManager) return World().Destroy(Object());
    inputManager = this;
    World().KeepAcrossScenes(Object());
    AddPointerShield(Object());
}

void VeskInputManager::OnUpdate() {
    // Its order of -3001 runs before the controllers' -3000, so they find this frame's wheel.
    VeskContext::Current().ScrollDelta = Input::Shared().Wheel().y;
}

}  // namespace game
