/*
 * Converts points by sending a ray from the screen onto the rectangle's plane. ScreenToWorld does
 * that work, ScreenToLocal carries its result into local units, and ContainsScreenPoint tests that
 * against the rectangle.
 */
#include "engine/ui/canvas/points.h"

#include "engine/render/camera.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"

namespace engine {

Camera* CameraOf(const Transform& rect) {
    const auto* canvas = rect.Object().TryGetAbove<Canvas>();
    // Null also when there is no canvas above at all.
    return canvas ? canvas->EventCamera() : nullptr;
}

Vector2 WorldToScreen(Camera* camera, Vector3 world) {
    return camera ? camera->WorldToScreen(world).XY() : world.XY();
}

bool ScreenToWorld(const RectTransform& rect, Vector2 screen, Camera* camera, Vector3& world) {
    // Without a camera one looks straight at the pixels.
    const Ray ray = camera ? camera->ScreenRay(screen) : Ray{{screen.x, screen.y, -100}, {0, 0, 1}};
    const Transform& transform = rect.Owner();
    const Vector3 normal = transform.Rotation() * Vector3{0, 0, 1};
    const float towards = Dot(normal, ray.direction);
    const float along = Dot(normal, transform.Position() - ray.origin);
    // A ray nearly parallel to the plane has no usable meeting point; `world` is then left as it
    // was. For an overlay rectangle at depth 0, facing straight on, `towards` is 1 and `along` is
    // 100, so the ray ends at depth 0.
    if (std::fabs(towards) < 1e-6f) return false;
    const float distance = along / towards;
    // An overlay has no front: its pixels are hit at any depth.
    if (camera && distance < 0) return false;
    world = ray.origin + ray.direction * distance;
    return true;
}

bool ScreenToLocal(const RectTransform& rect, Vector2 screen, Camera* camera, Vector2& local) {
    Vector3 world;
    if (!ScreenToWorld(rect, screen, camera, world)) {
        local = {};
        return false;
    }
    local = rect.Owner().PointToLocal(world).XY();
    return true;
}

bool ContainsScreenPoint(const RectTransform& rect, Vector2 screen, Camera* camera) {
    Vector2 local;
    return ScreenToLocal(rect, screen, camera, local) && rect.LocalRect().Contains(local);
}

Rect BoundsIn(const RectTransform& space, const RectTransform& rect) {
    const Matrix4 toSpace = space.Owner().WorldToLocal();
    Vector2 low{1e30f, 1e30f}, high{-1e30f, -1e30f};
    // All four corners are needed, since after a rotation any of them can be the outermost.
    for (const Vector3 corner : rect.WorldCorners()) {
        const Vector3 point = toSpace.MultiplyPoint(corner);
        low = {std::fmin(low.x, point.x), std::fmin(low.y, point.y)};
        high = {std::fmax(high.x, point.x), std::fmax(high.y, point.y)};
    }
    return Rect::FromMinMax(low, high);
}

}  // namespace engine
