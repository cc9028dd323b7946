#pragma once

#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <cstdint>
#include <vector>

namespace engine {

class Camera;
class Graphic;
class SceneObject;

enum class PointerButton { Left, Right, Middle };

// One thing under a point.
struct PointerHit {
    Ref<SceneObject> object;
    // None when it is a collider in the world.
    Ref<engine::Graphic> graphic;
    // None on an overlay canvas.
    Ref<engine::Camera> camera;
    // World units before the camera.
    float distance = 0;
    // Place in the draw order of its canvas; −1 for colliders.
    std::int32_t depth = -1;
    std::int32_t sortingLayer = 0, sortingOrder = 0;
    Vector3 worldPosition;
    std::int32_t index = 0;
};

// What the handlers of a press, a move or a release are told. Each button of the mouse has a record of its
// own, and each finger: they run side by side.
struct PointerEvent {
    // The mouse's left, right and middle button; fingers count from 0.
    static constexpr int kMouseLeft = -1, kMouseRight = -2, kMouseMiddle = -3;

    int pointerId = kMouseLeft;
    PointerButton button = PointerButton::Left;
    bool isTouch = false;
    // Screen pixels from the bottom left.
    Vector2 position;
    Vector2 delta;
    Vector2 pressPosition;
    // Notches of the wheel; up is positive.
    Vector2 scroll;

    // What was hit at the press, and what is under the pointer now.
    PointerHit pressHit;
    PointerHit hit;
    // Whose handlers got the press, and who gets the drag.
    Ref<SceneObject> pressed;
    Ref<SceneObject> dragged;
    bool isDragging = false;
    // A handler of "up" or "exit" may clear it: then no click follows.
    bool isClickEligible = false;
    // On exit: the pointer has left the object and everything below it.
    bool hasFullyExited = false;
};

}  // namespace engine
