/*
 * Gives the demo a figure to move, people to talk to and a window that shuts the field out. The
 * walker turns keys and joystick into a position on bounded ground; each person measures its
 * distance to the walker and raises or lowers the shared prompt as that changes. The window ties
 * the input lock to its being enabled, so opening and closing are mere switches of the object.
 */
#include "ui/widgets/demo/demo_stage.h"

#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "ui/widgets/prompt/interact_btn_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(WidgetsDemoWalker)
    .Field("speed", &WidgetsDemoWalker::speed)
    .Field("ground", &WidgetsDemoWalker::ground)
    .Field("middle", &WidgetsDemoWalker::middle)
    .Field("joystick", &WidgetsDemoWalker::joystick);
REGISTER_TYPE(WidgetsDemoPerson)
    .Field("walker", &WidgetsDemoPerson::walker)
    .Field("reach", &WidgetsDemoPerson::reach)
    .Field("promptHeight", &WidgetsDemoPerson::promptHeight)
    .Field("talked", &WidgetsDemoPerson::talked);
REGISTER_TYPE(WidgetsDemoWindow)
    .Field("begun", &WidgetsDemoWindow::begun)
    .Operation("Open", &WidgetsDemoWindow::Open)
    .Operation("Close", &WidgetsDemoWindow::Close)
    .Operation("StopTime", &WidgetsDemoWindow::StopTime);

void WidgetsDemoWalker::OnUpdate() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    const auto held = [keys](EKeyBoardType action) { return keys && keys->GetKey(action) ? 1.0f : 0.0f; };
    // Opposite keys cancel out: Left and Right together give 0.
    Vector2 way{held(EKeyBoardType::Right) - held(EKeyBoardType::Left),
                held(EKeyBoardType::Up) - held(EKeyBoardType::Down)};
    if (joystick) way = way + joystick->InputDirection;
    // Only longer ways are cut: two keys give (1, 1), which becomes about (0.71, 0.71), while a
    // stick pushed halfway keeps its half speed.
    if (const float length = way.Length(); length > 1) way = way / length;

    const Vector3 at = Transform().Position();
    const Vector2 step = way * (speed * Clock().Delta());
    // The ground holds half sizes: with middle.x at 0 and ground.x at 3.6, x stays between -3.6
    // and 3.6.
    Transform().SetPosition({std::clamp(at.x + step.x, middle.x - ground.x, middle.x + ground.x),
                             std::clamp(at.y + step.y, middle.y - ground.y, middle.y + ground.y), at.z});
}

void WidgetsDemoPerson::OnUpdate() {
    InteractBtnManager* prompt = InteractBtnManager::TryGetExisting();
    if (!walker || !prompt) return;
    const Vector3 at = Transform().Position();
    const bool wasNear = isNear_;
    isNear_ = (walker->Transform().Position() - at).Length() < reach;
    // The prompt is called only on the change from far to near, and dismissed only on the change
    // back, not in each frame.
    if (isNear_ && !wasNear) prompt->PopUp(this, {at.x, at.y + promptHeight, at.z});
    if (!isNear_ && wasNear) prompt->PopDown(this);
    if (isNear_ && InteractBtnManager::GetInteractionDown(this)) talked.Run();
}

void WidgetsDemoPerson::OnDisable() {
    // Forgotten so that a walker still within reach counts as a new arrival after enabling, and
    // the prompt comes up again.
    isNear_ = false;
    if (InteractBtnManager* prompt = InteractBtnManager::TryGetExisting()) prompt->PopDown(this);
}

void WidgetsDemoWindow::Open() {
    Object().SetActive(true);
}
void WidgetsDemoWindow::Close() {
    Object().SetActive(false);
}

void WidgetsDemoWindow::StopTime(bool isStopped) {
    World().Clock().SetTimeScale(isStopped ? 0 : 1);
}

void WidgetsDemoWindow::OnEnable() {
    // The lock is taken in this window's name and given back in OnDisable, so it ends however the
    // object gets switched off.
    GameplayInputGate::LockAll(this);
}
void WidgetsDemoWindow::OnDisable() {
    GameplayInputGate::UnlockAll(this);
}

void WidgetsDemoWindow::OnUpdate() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (keys && keys->GetKeyDown(EKeyBoardType::Escape)) Close();
}

}  // namespace game
