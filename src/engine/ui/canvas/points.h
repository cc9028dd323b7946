#pragma once

#include "engine/base/rect.h"

namespace engine {

class Camera;
class RectTransform;
class Transform;

// Conversions between the screen (pixels from the bottom left), the world and the local units of a rectangle.
// Pass the camera of the rectangle's canvas (CameraOf); null for overlays, where world x and y are screen
// pixels.

// The camera of the nearest canvas above; null for an overlay canvas.
Camera* CameraOf(const Transform& rect);
Vector2 WorldToScreen(Camera* camera, Vector3 world);
// False when the point's ray misses the rectangle's plane.
bool ScreenToLocal(const RectTransform& rect, Vector2 screen, Camera* camera, Vector2& local);
bool ScreenToWorld(const RectTransform& rect, Vector2 screen, Camera* camera, Vector3& world);
bool ContainsScreenPoint(const RectTransform& rect, Vector2 screen, Camera* camera = nullptr);
// The box around one rectangle, in the local units of another.
Rect BoundsIn(const RectTransform& space, const RectTransform& rect);

}  // namespace engine
