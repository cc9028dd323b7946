/*
 * Carries out what a menu button asks of the whole game and guards its group against a second
 * click. On creation a UIButtonEvent finds its button and the UIGroup above it, and adds
 * DisableGroup to the button's click listeners. A request that can't be met goes through Refuse,
 * which notes the frame and switches the group on again. DisableGroup and Refuse may run in either
 * order within one click, and refusedFrame_ is what makes both orders end alike.
 */
#include "ui/widgets/controls/ui_button_event.h"

#include "core/events/events_manager.h"
#include "core/logging/game_log.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/widgets/button.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(UIGroup).Operation("SetAllInteractable", &UIGroup::SetAllInteractable);
REGISTER_TYPE(UIButtonEvent)
    .Field("autoDisable", &UIButtonEvent::autoDisable)
    .Operation("SwitchScene", &UIButtonEvent::SwitchScene)
    .Operation("SwitchSceneToMenu", &UIButtonEvent::SwitchSceneToMenu)
    .Operation("SwitchSceneToCamp", &UIButtonEvent::SwitchSceneToCamp)
    .Operation("SwitchSceneToGameplay", &UIButtonEvent::SwitchSceneToGameplay)
    .Operation("SwitchSceneToEnd", &UIButtonEvent::SwitchSceneToEnd)
    .Operation("QuitGame", &UIButtonEvent::QuitGame)
    .Operation("ContinueGame", &UIButtonEvent::ContinueGame);

void UIGroup::OnCreate() {
    _canvasGroup = TryGet<CanvasGroup>();
}

void UIGroup::RegisterButton(Button* button) {
    if (button) _buttonSet.insert(button);
}

void UIGroup::SetAllInteractable(bool isInteractable) {
    if (_canvasGroup) _canvasGroup->SetInteractable(isInteractable);
}

void UIButtonEvent::OnCreate() {
    btn = TryGet<Button>();
    if (!btn) return;
    group = Object().TryGetAbove<UIGroup>();
    if (!group) return;
    group->RegisterButton(btn.Get());
    if (autoDisable) btn->clicked.listeners.Add(this, &UIButtonEvent::DisableGroup);
}

void UIButtonEvent::DisableGroup() {
    // If the refusal came first in this click, switching off now would leave the menu dead.
    if (group && !WasRefused()) group->SetAllInteractable(false);
}

bool UIButtonEvent::WasRefused() const {
    // A refusal counts for its own frame only, so a click in a later frame is judged afresh.
    return refusedFrame_ == Clock().Frame();
}

void UIButtonEvent::Refuse() {
    // Noted for a DisableGroup that is still to come; the line below undoes one that has already
    // run.
    refusedFrame_ = Clock().Frame();
    // The click may have been counted already.
    if (group && autoDisable) group->SetAllInteractable(true);
}

// ---- scenes

static std::int32_t IndexOf(std::int32_t TransitionManager::*scene) {
    const TransitionManager* scenes = TransitionManager::TryGetExisting();
    // The 0 without a manager is never used to change scenes, since TrySwitchScene finds no
    // manager either and refuses.
    return scenes ? scenes->*scene : 0;
}

bool UIButtonEvent::TrySwitchScene(std::int32_t sceneIndex) {
    TransitionManager* scenes = TransitionManager::TryGetExisting();
    if (scenes && scenes->TransByIndex(sceneIndex)) return true;
    Refuse();
    return false;
}

void UIButtonEvent::SwitchScene(std::int32_t sceneIndex) {
    TrySwitchScene(sceneIndex);
}

void UIButtonEvent::SwitchSceneToMenu() {
    // A scene that stays must keep its listeners.
    if (TrySwitchScene(IndexOf(&TransitionManager::menuIndex))) EventsManager::ClearAllEvents();
}
void UIButtonEvent::SwitchSceneToCamp() {
    SwitchScene(IndexOf(&TransitionManager::campIndex));
}
void UIButtonEvent::SwitchSceneToGameplay() {
    SwitchScene(IndexOf(&TransitionManager::gameplayIndex));
}
void UIButtonEvent::SwitchSceneToEnd() {
    SwitchScene(IndexOf(&TransitionManager::endIndex));
}

void UIButtonEvent::QuitGame() {
    // Nothing is refused here, so with autoDisable the group stays off after the click.
    World().Quit();
}

void UIButtonEvent::ContinueGame() {
    if (SaveManager* saves = SaveManager::TryGetExisting(); saves && saves->CheckCanContinue())
        return saves->ContinueGame();
    GameLog::LogError("无法继续游戏");
    Refuse();
}

}  // namespace game
