#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

namespace engine {
class Camera;
class Canvas;
}  // namespace engine

namespace game {

// An interface element that glides after something in the world. An axis that doesn't follow is left alone.
class UIFollowTarget : public Component {
public:
    Ref<SceneObject> target;
    // Canvas units.
    Vector2 offset;
    bool followPositionX = true, followPositionY = true;
    // None: the nearest canvas above.
    Ref<Canvas> parentCanvas;

    void SetTarget(Ref<SceneObject> newTarget) { target = std::move(newTarget); }

    void OnStart() override;
    void OnUpdate() override;
};

// An interface element that spans two points of the world.
class UIFollowWorldObject : public Component {
public:
    // None: the main camera.
    Ref<Camera> mainCamera;
    bool isUpdate = false;
    Vector3 worldPoint1, worldPoint2;

    void UpdatePosAndBound();

    void OnCreate() override;
    void OnLateUpdate() override;
};

}  // namespace game
