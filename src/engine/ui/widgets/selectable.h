#pragma once

#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/pointer/press_times.h"

namespace engine {

class Graphic;
class Image;
class Sprite;

enum class LookTransition { None, Tint, SpriteSwap };
enum class WidgetLook { Normal, Highlighted, Pressed, Selected, Disabled };
// Kept for those who set it; keys never move the selection by themselves.
enum class KeyNavigation { None, Horizontal, Vertical, Automatic, Explicit };

// Colours laid over the target graphic, one for each look.
struct LookTints {
    Color normal;
    Color highlighted{0.96f, 0.96f, 0.96f, 1};
    Color pressed{0.78f, 0.78f, 0.78f, 1};
    Color selected{0.96f, 0.96f, 0.96f, 1};
    Color disabled{0.78f, 0.78f, 0.78f, 0.5f};
    float multiplier = 1;
    float fadeSeconds = 0.1f;
    bool operator==(const LookTints&) const = default;
};
// Replace the target image's sprite; none keeps its own.
struct LookSprites {
    Ref<Sprite> highlighted, pressed, selected, disabled;
    // How far the pressed picture's face lies from the normal one's: a caption on it goes along.
    Vector2 pressedShift;
};

// Base of all widgets that answer the pointer: it knows whether it may be used, and shows its state on its
// target graphic. The first of these looks that holds is shown: disabled, pressed, selected, highlighted,
// normal. A click selects too, but neither leaves the widget lit nor lets Enter press it again.
class Selectable : public Component,
                   public PointerEnterHandler,
                   public PointerExitHandler,
                   public PointerDownHandler,
                   public PointerUpHandler,
                   public SelectHandler,
                   public DeselectHandler {
public:
    // The widget's own switch; groups above count too in IsInteractable.
    bool InteractableSelf() const { return isInteractable_; }
    void SetInteractable(bool isInteractable);
    bool IsInteractable() const;
    // Live and interactable.
    bool CanBeUsed() const { return IsLive() && IsInteractable(); }

    // The second half of a double click means what the first one has met: a widget that has come there since
    // takes no press for that long, be it by mouse, finger or key. One that offers something else from now on
    // is as new, and says so by the first of these. 0 ends it.
    void TakeNoPressFor(double seconds = kDoubleClickSeconds);
    bool TakesPress() const;

    // Until one is set, the graphic on its own object is taken.
    Graphic* TargetGraphic() const { return target_.Get(); }
    void SetTargetGraphic(Ref<Graphic> graphic);
    LookTransition Transition() const { return transition_; }
    void SetTransition(LookTransition transition);
    const LookTints& Tints() const { return tints_; }
    void SetTints(const LookTints& tints);
    const LookSprites& Sprites() const { return sprites_; }
    void SetSprites(const LookSprites& sprites);
    KeyNavigation navigation = KeyNavigation::Automatic;

    WidgetLook Look() const;
    // Shows a look without being in that state, until the state changes.
    virtual void ShowLook(WidgetLook look, bool instantly);
    bool IsPressed() const { return isPressed_; }
    bool IsSelected() const { return isSelected_; }
    // Makes it the selected object.
    void Select();

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerDown(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;
    void OnSelect() override;
    void OnDeselect() override;
    void OnAttached() override;
    void OnLiveChanged(bool isLive) override;

protected:
    Selectable() = default;
    void RefreshLook(bool instantly = false);

private:
    friend class CanvasGroup;

    Ref<Graphic> target_;
    LookTransition transition_ = LookTransition::Tint;
    LookTints tints_;
    LookSprites sprites_;
    bool isInteractable_ = true;
    bool isHovered_ = false, isPressed_ = false, isSelected_ = false;
    // By PointerEvents::SecondsToLook.
    double takesPressFrom_ = 0;
    WidgetLook shown_ = WidgetLook::Normal;
};

}  // namespace engine
