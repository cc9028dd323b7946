#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "ui/widgets/windows/open_window.h"

namespace engine {
class Button;
class CanvasGroup;
}  // namespace engine

namespace game {

// Asks before a new game throws something away.
class MainMenuNewGameConfirmPanel : public Component {
public:
    // Children that stand in for references left open.
    static constexpr std::string_view ContentNodeName = "EnsureContent", FallbackContentNodeName = "Content",
                                      BackgroundNodeName = "BG";

    Ref<Button> returnButton, confirmButton;
    Ref<SceneObject> backgroundObject, contentObject;
    float animationDuration = 0.25f, backgroundFadeDuration = 0.15f;
    Ease openEase = Ease::OutBack, closeEase = Ease::InBack;

    bool IsShown() const { return place_.IsOpen(); }
    // False when none is shown.
    static bool TryHideActivePanel();
    // The action runs once the player has confirmed and the window has closed.
    void Show(std::function<void()> confirmAction);
    // With another question: keys of the table "MainMenu" for its title, its text and the button that
    // confirms.
    struct Question {
        const char *title, *text, *confirm;
    };
    void Ask(const Question& question, std::function<void()> confirmAction);
    void Hide();

    void OnCreate() override;
    void OnDestroy() override { animationSequence_.Kill(); }

private:
    void SetVisibleImmediate(bool isVisible);
    void SetUsable(bool isUsable);
    void Close(std::function<void()> onHidden);

    std::function<void()> onConfirm_;
    Ref<CanvasGroup> backgroundCanvasGroup_, contentCanvasGroup_;
    Tween animationSequence_;
    Vector3 contentShownScale_{1, 1, 1};
    OpenWindow place_{[this] { Hide(); }};
};

}  // namespace game
