#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/scene/layers.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace engine {
class Camera;
class RectTransform;
}  // namespace engine

namespace game {

// Fixed stands where it is; Floating comes up under the finger.
enum class JoystickMode : std::int32_t { Fixed, Floating };

// The stick that moves the princess on touch screens. It gives way to the game: to touches on things that the
// player means to tap, to a unit in the hand and to open windows.
class VirtualJoystick : public Component,
                        public HitFilter,
                        public PointerDownHandler,
                        public DragHandler,
                        public PointerUpHandler {
public:
    // Background and knob; the knob moves in the background's own space.
    Ref<SceneObject> bg, handle;
    // The knob's longest way from the middle.
    float range = 100;
    JoystickMode mode = JoystickMode::Fixed;
    // Where touches count; none: on the joystick itself.
    Ref<SceneObject> touchZone;
    // Things in the world that keep their touches.
    LayerMask blockingLayers;
    // An arrow that points where it goes; hidden below the dead zone.
    Ref<SceneObject> directionIndicator;
    float indicatorDeadZone = 0.1f;

    // Up to length 1; (0, 0) at rest.
    Vector2 InputDirection;

    void SetMode(JoystickMode newMode);
    // Ends the touch under way.
    void ForceRelease();
    bool IsBlocked() const;
    bool IsTouchOnWorldObject(Vector2 screenPosition) const;
    bool IsRaycastLocationValid(Vector2 screenPosition, Camera* camera) override;

    void OnPointerDown(PointerEvent* event) override;
    void OnDrag(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;

    void OnCreate() override;
    void OnStart() override;
    void OnUpdate() override;

private:
    void Rest();
    void ShowBackground(bool isShown);
    void UpdateDirectionIndicator();
    void HideDirectionIndicator();

    // Another finger may touch the stick while one holds it.
    bool IsHeldByAnother(const PointerEvent* event) const;

    Vector2 _fixedBgPosition;
    bool _active = false;
    int holder_ = 0;
};

// Hands the touches of another object to the joystick.
class JoystickTouchZone : public Component,
                          public HitFilter,
                          public PointerDownHandler,
                          public DragHandler,
                          public PointerUpHandler {
public:
    Ref<VirtualJoystick> joystick;

    bool IsRaycastLocationValid(Vector2 screenPosition, Camera* camera) override;
    void OnPointerDown(PointerEvent* event) override;
    void OnDrag(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;
};

// Lets touches through where the joystick above doesn't want them.
class JoystickRaycastFilter : public Component, public HitFilter {
public:
    bool IsRaycastLocationValid(Vector2 screenPosition, Camera* camera) override;
};

}  // namespace game
