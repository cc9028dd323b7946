#pragma once

#include "core/prelude.h"
#include "engine/base/curve.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/routine.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "field/grid/input/key_board_data.h"

#include <functional>

namespace engine {
class Image;
class Label;
class Sprite;
}  // namespace engine

namespace game {

// A button as soft as jelly, for the key that interacts: it shows the key's name and also gives way when the
// key itself is pressed.
class JuicyButton : public Component,
                    public PointerEnterHandler,
                    public PointerExitHandler,
                    public PointerDownHandler,
                    public PointerUpHandler,
                    public PointerClickHandler {
public:
    Ref<Image> background;
    Ref<Sprite> normalSprite, hoveredSprite, pressedSprite;
    Ref<Label> buttonText;
    // Stands on the cap while the key is given to something else, and only a click helps.
    Ref<Image> mouse;
    // Of the release; popping in takes twice as long.
    float animationSpeed = 12;
    Vector3 baseScale{1, 1, 1};
    // While pressed: wider and flatter.
    Vector2 pressedFactor{1.2f, 0.8f};
    float idleStretchAmount = 0.05f;
    // Radians in a second.
    float idleSpeed = 4;
    Curve bounceCurve = Curve::EaseInOut(0, 0, 1, 1);

    // None: always allowed.
    std::function<bool()> CanInteract;
    Event<> Clicked;
    bool InteractionAllowed() const { return !CanInteract || CanInteract(); }

    void PlayPopIn();
    // The press under way leads to no click.
    void CancelPointerPress();

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerDown(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;

    void OnEnable() override;
    void OnStart() override { RefreshKeyText(); }
    void OnUpdate() override;
    void OnDisable() override;

private:
    void OnKeyBindingChanged(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode);
    void RefreshKeyText();
    void RefreshSprite();
    void RefreshPressedState();
    void Press();
    void Release();
    void ForgetPointer();

    // Takes the place of the one that runs.
    void Animate(Routine routine);
    Routine ScaleRoutine(Vector3 target, float speed);
    Routine ReleaseRoutine();
    Routine PopInRoutine();
    Routine IdleRoutine();

    RoutineHandle currentRoutine;
    bool isIdle = false;
    bool pointerHovered = false, pointerPressed = false, clickEligible = false;
    bool isPressed = false;
};

}  // namespace game
