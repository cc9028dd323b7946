#pragma once

#include "engine/base/color.h"
#include "engine/base/matrix.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"
#include "engine/scene/layers.h"

#include <vector>

namespace engine {

struct Ray {
    Vector3 origin;
    Vector3 direction;
};
// Where the ray meets the plane z = 0; false when it runs beside it or away from it.
bool TryHitGround(const Ray& ray, Vector3& point);

enum class CameraKind : std::uint8_t {
    // Begins a picture.
    Base,
    // Draws over the base camera before it, and clears nothing.
    Overlay,
};

// Looks along +z with y up. Screen points are pixels of the drawn picture from its bottom left, with the
// distance before the camera as z; viewport points are 0 to 1 inside the camera's own rectangle.
class Camera : public Component {
public:
    CameraKind kind = CameraKind::Base;
    // Cameras draw in this order.
    float depth = 0;
    bool isOrthographic = true;
    // World units from the middle to the upper edge.
    float halfHeight = 5;
    // Degrees from the lower to the upper edge, when it isn't orthographic.
    float fieldOfView = 60;
    // Share of the picture.
    Rect viewport{0, 0, 1, 1};
    // Which object layers it draws.
    LayerMask layerMask = LayerMask::All();
    Color clearColor{0.08f, 0.06f, 0.1f, 1};
    bool isClearing = true;
    float nearPlane = 0.3f, farPlane = 1000;

    void OnLiveChanged(bool isLive) override;

    bool Draws(int objectLayer) const { return layerMask.Has(objectLayer); }
    // Pixels of the picture.
    Rect PixelRect() const;
    float Aspect() const;
    // What an orthographic camera shows, as a box around it when it is turned.
    Rect WorldRect() const;
    // To the camera's own space, in which it looks along +z.
    Matrix4 ViewMatrix() const;
    // From there to −1 … 1 on each axis, z counting from near to far.
    Matrix4 ProjectionMatrix() const;

    Vector3 WorldToScreen(Vector3 world) const;
    Vector3 ScreenToWorld(Vector3 screen) const;
    Vector3 WorldToViewport(Vector3 world) const;
    Vector3 ViewportToWorld(Vector3 point) const;
    Vector3 ScreenToViewport(Vector3 screen) const;
    Vector3 ViewportToScreen(Vector3 point) const;
    Ray ScreenRay(Vector2 screen) const;
    Ray ViewportRay(Vector2 point) const;

private:
    Vector2 HalfView(float distance) const;
};

// The live cameras of a world: world.Module<Cameras>(). Cheap enough to ask every frame.
class Cameras {
public:
    explicit Cameras(World&) {}

    // The first live one whose object is tagged "MainCamera"; null when there is none.
    Camera* Main() const;
    // In drawing order.
    const std::vector<Camera*>& Live();

private:
    friend class Camera;
    // In order of appearance until somebody asks for the drawing order.
    std::vector<Camera*> live_;
};

}  // namespace engine
