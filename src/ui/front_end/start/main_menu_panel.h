#pragma once

#include "core/prelude.h"
#include "engine/base/curve.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "engine/ui/widgets/selectable.h"

namespace engine {
class CanvasGroup;
class LocalizedText;
class Sprite;
}  // namespace engine

namespace game {

struct MenuButtonEntry {
    Ref<SceneObject> buttonTransform;
    Ref<CanvasGroup> canvasGroup;
    // When it sets off as the menu is shown.
    float delay = 0;
    // Taken from the layout.
    Vector2 shownPosition;
};

struct ButtonAnimationSettings {
    float positionDuration = 0.3f;
    Vector2 initialOffset{450, 0};
    bool usePositionCurve = true;
    Curve positionCurve{{{0, 0}, {0.8f, 1.28f, 3.58f, -3.94f}, {1, 1}}};
    Ease positionEase = Ease::OutBack;
    float fadeDuration = 0.2f;
    Ease fadeEase = Ease::OutQuad;
    float scaleDuration = 0.3f;
    float scaleMax = 1.2f;
    bool useScaleCurve = true;
    Curve scaleCurve{{{0, 0}, {0.8f, 1, 3.58f, -3.94f}, {0.9f, -0.5f}, {1, 0}}};
};

// The title's column of buttons. It springs in once the logo has landed and the login has let the player in.
class MainMenuPanel : public Component {
public:
    enum class PanelState : std::int32_t { Hidden, Showing, Shown, Hiding };

    ButtonAnimationSettings animSettings;
    float durationMultiplier = 1.3f;
    // Between two entries as they leave.
    float buttonInterval = 0.05f;
    // The first is "continue".
    std::vector<MenuButtonEntry> menuButtons;
    Ref<CanvasGroup> buttonGroupCanvasGroup;
    bool startHidden = true;
    Ref<LocalizedText> startButtonText;
    Ref<CanvasGroup> mainMenuStartButtonCanvasGroup;
    Ref<Sprite> startButtonEnabledSprite;
    // Takes the start button's look while there is no run to continue: the first button is the hot one.
    Ref<SceneObject> firstButtonLook;

    Event<> OnShowComplete, OnHideComplete;

    PanelState CurrentState() const { return currentState_; }
    void PlayShowAnimation();
    void PlayHideAnimation(std::function<void()> onComplete = {});
    void ShowImmediate() { Rest(PanelState::Shown); }
    void HideImmediate() { Rest(PanelState::Hidden); }
    void EnsureShownPositions();
    // Looks again whether there is a run to continue.
    void Refresh();

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { HideImmediate(); }
    void OnDestroy() override { currentSequence_.Kill(); }

private:
    struct ButtonLook {
        Ref<Sprite> picture;
        LookSprites sprites;
        float height = 0, letterSize = 0;
    };
    static ButtonLook LookOf(const SceneObject& button);
    void UpdateContinueEntry();
    void DressStartButton(bool isFirst);
    void LookAgainLater(std::string_view fileOutOfReach);
    void Begin(PanelState state);
    void Rest(PanelState state);
    void Place(const MenuButtonEntry& entry, bool isShown) const;
    Tween SquashAndStretch(engine::Transform& button) const;

    Tween currentSequence_;
    PanelState currentState_ = PanelState::Hidden;
    // While there is a run to continue.
    std::optional<ButtonLook> plainStartLook_;
    bool positionsCached_ = false;
    // While a save can't be read now: when to look again, and how long that was.
    double nextLook_ = 0, secondsToNextLook_ = 0;
};

}  // namespace game
