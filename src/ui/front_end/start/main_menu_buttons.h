#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace engine {
class Button;
class Label;
}  // namespace engine

namespace game {

class MainMenuNewGameConfirmPanel;
class UIPageController;

// Begins a new game: in the tutorial's run until that is done, else in the camp.
class MainMenuStartButton : public Component {
public:
    Ref<MainMenuNewGameConfirmPanel> newGameConfirmPanel;
    // Asks before the game goes on without a save that can't be read.
    Ref<MainMenuNewGameConfirmPanel> lostProfilePanel;

    void OnStartButtonClicked();
    void StartNewGame();
    bool ShouldShowNewGameConfirm() const;
    bool ShouldRestartTutorial() const;

    void OnCreate() override;

private:
    void StartWithFreshProfile();
    void AskToGoOnWithout(std::string_view name);
    void GoOnWithout(std::string_view name);
};

// Sets the guide's flag from the save before the menu decides anything by it.
class TutorialToggle : public Component {
public:
    void OnCreate() override;
};

// Opens a page of the game's community. It hides itself in a build that has no address for it.
class SocialLinkButton : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Color highlightColor{1, 0.95f, 0.6f, 1};
    float highlightScale = 1.08f;

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnCreate() override;

protected:
    virtual const std::string& Url() const = 0;

private:
    Ref<Label> label_;
    Color normalColor_;
    Vector3 normalScale_;
};

class DiscordButton : public SocialLinkButton {
    const std::string& Url() const override;
};

class QQButton : public SocialLinkButton {
    const std::string& Url() const override;
};

// What it does is bound in the scene.
class WishlistButton : public Component {};

// Of the pages of characters only the first can be confirmed.
class UISelectCharacterConfirm : public Component {
public:
    Ref<UIPageController> pageController;
    Ref<Button> confirmButton;

    void OnStart() override;
};

}  // namespace game
