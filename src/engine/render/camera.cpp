/*
 * Converts places between world, viewport and screen, builds the matrices for drawing, and keeps
 * the list of live cameras. World and viewport are linked by HalfView, viewport and screen by
 * PixelRect; the longer conversions and the rays are chains of these steps. Cameras enter and
 * leave the list as they go live or stop, and it is put in order only when Live is called.
 */
#include "engine/render/camera.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"

namespace engine {

bool TryHitGround(const Ray& ray, Vector3& point) {
    // The ground is the plane z = 0, and a ray along it has no single hit. On false the point
    // stays as it was.
    if (ApproximatelyZero(ray.direction.z)) return false;
    const float way = -ray.origin.z / ray.direction.z;
    // The hit would lie behind the origin. From z = -10 with direction z = 0.5 the way is 20,
    // which is ahead.
    if (way < 0) return false;
    point = ray.origin + ray.direction * way;
    // Removes what rounding may have left.
    point.z = 0;
    return true;
}

void Camera::OnLiveChanged(bool isLive) {
    std::vector<Camera*>& live = World().Module<Cameras>().live_;
    if (isLive)
        live.push_back(this);
    else
        std::erase(live, this);
}

Rect Camera::PixelRect() const {
    const Vector2 size = World().Module<Screen>().Size();
    // The viewport is in shares of the screen: x = 0.5 on a width of 1920 starts at pixel 960.
    return {viewport.x * size.x, viewport.y * size.y, viewport.width * size.x, viewport.height * size.y};
}

float Camera::Aspect() const {
    const Rect pixels = PixelRect();
    // A viewport without height counts as square, which avoids a division by 0.
    return pixels.height > 0 ? pixels.width / pixels.height : 1;
}

Rect Camera::WorldRect() const {
    const Vector3 center = Transform().Position();
    const Vector2 half{halfHeight * Aspect(), halfHeight};
    const Vector3 right = Transform().Right(), up = Transform().Up();
    // The upright rectangle around the turned view. A view of half size 8 by 4.5, rolled by 90
    // degrees, reaches 4.5 in x and 8 in y.
    const Vector2 reach{std::abs(right.x) * half.x + std::abs(up.x) * half.y,
                        std::abs(right.y) * half.x + std::abs(up.y) * half.y};
    return Rect::FromMinMax(center.XY() - reach, center.XY() + reach);
}

Matrix4 Camera::ViewMatrix() const {
    // The scale is fixed at 1, so scaling the camera's object doesn't change the view.
    return Matrix4::FromTransform(Transform().Position(), Transform().Rotation(), Vector3::One())
        .AffineInverse();
}

Matrix4 Camera::ProjectionMatrix() const {
    Matrix4 matrix;
    // Both kinds divide by this, so the planes must differ. Both map the near plane to depth -1
    // and the far plane to 1: with planes at 1 and 3, the orthographic terms are 1 and -2, so 1
    // gives -1 and 3 gives 1.
    const float depthRange = farPlane - nearPlane;
    if (isOrthographic) {
        matrix.m[0] = 1 / (halfHeight * Aspect());
        matrix.m[5] = 1 / halfHeight;
        matrix.m[10] = 2 / depthRange;
        matrix.m[14] = -(farPlane + nearPlane) / depthRange;
    } else {
        // The field of view is the full vertical angle in degrees; dividing by 360 halves it too,
        // so 60 becomes the tangent of 30.
        const float slope = exact::Tan(fieldOfView * kPi / 360);
        matrix.m[0] = 1 / (slope * Aspect());
        matrix.m[5] = 1 / slope;
        matrix.m[10] = (farPlane + nearPlane) / depthRange;
        // Puts the depth into w, so that the later division makes distant things smaller.
        matrix.m[11] = 1;
        matrix.m[14] = -2 * farPlane * nearPlane / depthRange;
        matrix.m[15] = 0;
    }
    return matrix;
}

// Half of what is visible at a distance before the camera.
Vector2 Camera::HalfView(float distance) const {
    const float half = isOrthographic ? halfHeight : exact::Tan(fieldOfView * kPi / 360) * distance;
    return {half * Aspect(), half};
}

Vector3 Camera::WorldToViewport(Vector3 world) const {
    // The place as the camera sees it, with z as the distance ahead. That z is returned unchanged,
    // because ViewportToWorld needs it to find the way back.
    const Vector3 seen = Transform().Rotation().Inverse() * (world - Transform().Position());
    const Vector2 half = HalfView(seen.z);
    const auto share = [](float place, float reach) {
        // The middle is 0.5: a place of 4 with a reach of 8 gives 0.75. In perspective the reach
        // is 0 at the camera itself, and the middle stands in.
        return reach == 0 ? 0.5f : place / (2 * reach) + 0.5f;
    };
    return {share(seen.x, half.x), share(seen.y, half.y), seen.z};
}

Vector3 Camera::ViewportToWorld(Vector3 point) const {
    const Vector2 half = HalfView(point.z);
    const Vector3 seen{(point.x - 0.5f) * 2 * half.x, (point.y - 0.5f) * 2 * half.y, point.z};
    return Transform().Position() + Transform().Rotation() * seen;
}

Vector3 Camera::ScreenToViewport(Vector3 screen) const {
    const Rect pixels = PixelRect();
    // An empty viewport has no shares to measure, so its middle is the answer.
    if (pixels.width <= 0 || pixels.height <= 0) return {0.5f, 0.5f, screen.z};
    return {(screen.x - pixels.x) / pixels.width, (screen.y - pixels.y) / pixels.height, screen.z};
}

Vector3 Camera::ViewportToScreen(Vector3 point) const {
    const Rect pixels = PixelRect();
    return {pixels.x + point.x * pixels.width, pixels.y + point.y * pixels.height, point.z};
}

Vector3 Camera::WorldToScreen(Vector3 world) const {
    return ViewportToScreen(WorldToViewport(world));
}
Vector3 Camera::ScreenToWorld(Vector3 screen) const {
    return ViewportToWorld(ScreenToViewport(screen));
}

Ray Camera::ViewportRay(Vector2 point) const {
    // Rays begin on the near plane. In perspective they point away from the camera's position
    // through that place; orthographic ones are all parallel.
    const Vector3 origin = ViewportToWorld({point.x, point.y, nearPlane});
    // A straight-on camera's rays have x and y of exactly 0: point queries rely on it.
    if (isOrthographic) return {origin, Transform().Rotation() * Vector3{0, 0, 1}};
    return {origin, (origin - Transform().Position()).Normalized()};
}
Ray Camera::ScreenRay(Vector2 screen) const {
    return ViewportRay(ScreenToViewport(screen).XY());
}

Camera* Cameras::Main() const {
    // With several cameras of this tag the first in the list's present order wins.
    for (Camera* camera : live_)
        if (camera->Object().Tag() == "MainCamera") return camera;
    return nullptr;
}

const std::vector<Camera*>& Cameras::Live() {
    const auto isBefore = [](const Camera* a, const Camera* b) {
        if (a->depth != b->depth) return a->depth < b->depth;
        if (a->kind != b->kind) return a->kind < b->kind;
        // Ids settle ties, so cameras of equal depth and kind don't change places between calls.
        return a->InstanceId() < b->InstanceId();
    };
    // Depth and kind can change at any time, so the order is checked on each call, but sorted only
    // when it is wrong. The result is the list itself: it changes when a camera goes live or
    // stops, so don't let that happen while looping over it.
    if (!std::is_sorted(live_.begin(), live_.end(), isBefore))
        std::sort(live_.begin(), live_.end(), isBefore);
    return live_;
}

REGISTER_ENUM(CameraKind).All();
REGISTER_TYPE(Camera)
    .Field("kind", &Camera::kind)
    .Field("depth", &Camera::depth)
    .Field("isOrthographic", &Camera::isOrthographic)
    .Field("halfHeight", &Camera::halfHeight)
    .Field("fieldOfView", &Camera::fieldOfView)
    .Property(
        "viewport",
        [](const Camera& camera) {
            // Passed as a Vector4, which has a trait in value_traits.h; content files give it as a
            // list of x, y, width and height.
            const Rect& r = camera.viewport;
            return Vector4{r.x, r.y, r.width, r.height};
        },
        [](Camera& camera, const Vector4& v) {
            camera.viewport = {v.x, v.y, v.z, v.w};
        })
    .Field("layerMask", &Camera::layerMask)
    .Field("clearColor", &Camera::clearColor)
    .Field("isClearing", &Camera::isClearing)
    .Field("nearPlane", &Camera::nearPlane)
    .Field("farPlane", &Camera::farPlane);

}  // namespace engine
