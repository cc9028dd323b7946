#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <unordered_set>

namespace engine {
class Button;
class CanvasGroup;
}  // namespace engine

namespace game {

// Buttons that are switched off together.
class UIGroup : public Component {
public:
    void RegisterButton(Button* button);
    void SetAllInteractable(bool isInteractable);

    void OnCreate() override;

private:
    Ref<CanvasGroup> _canvasGroup;
    std::unordered_set<Ref<Button>> _buttonSet;
};

// What a button of a menu can do to the game as a whole. After a click its group takes no second one, unless
// the change of scene that was asked for can't be had.
class UIButtonEvent : public Component {
public:
    bool autoDisable = true;

    void SwitchScene(std::int32_t sceneIndex);
    // Also drops all listeners of the event bus.
    void SwitchSceneToMenu();
    void SwitchSceneToCamp();
    void SwitchSceneToGameplay();
    void SwitchSceneToEnd();
    void QuitGame();
    // Goes on with the saved run.
    void ContinueGame();

    void OnCreate() override;

private:
    void DisableGroup();
    // Nothing will come of this frame's click.
    bool TrySwitchScene(std::int32_t sceneIndex);
    void Refuse();
    bool WasRefused() const;

    Ref<Button> btn;
    Ref<UIGroup> group;
    std::int32_t refusedFrame_ = -1;
};

}  // namespace game
