#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace engine {
class Camera;
class CanvasGroup;
class SceneObject;
}  // namespace engine

namespace game {

class GridUnit;

// Floats up and down, on the game's time.
class UIEffect : public Component {
public:
    bool floating = false;
    float floatDistance = 10;
    // Up and down again.
    float floatDuration = 1;
    Ease floatEase = Ease::InOutQuad;

    void SetFloating(bool isFloating);
    void StartFloating();
    void StopFloating();

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override { StopFloating(); }
    void OnDestroy() override { StopFloating(); }

private:
    Vector2 startPosition;
    Tween floatTweener;
};

// Turns the unit in the player's hand; there for touch screens, and only while there is one.
class RotateBtn : public Component, public PointerDownHandler {
public:
    // None: its own rectangle.
    Ref<SceneObject> visualRect;

    void Show();
    void Hide();
    // Null for an overlay canvas.
    Camera* GetUICamera();

    void OnPointerDown(PointerEvent* event) override;

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { Hide(); }
    void OnDisable() override;

private:
    void OnBeginDragGridUnit(GridUnit*) { Show(); }
    void OnEndDragGridUnit(GridUnit*) { Hide(); }
    void SetShown(bool isShown);

    Ref<CanvasGroup> _canvasGroup;
    Ref<Camera> _uiCamera;
    bool _uiCameraCached = false;
};

// Kept for scenes that carry it.
class UITransition : public Component {};

}  // namespace game
