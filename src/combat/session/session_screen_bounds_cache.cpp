/*
 * Turns the gameplay camera's position and size into world corners and keeps them for the rest of
 * the frame.
 */
#include "combat/session/session_screen_bounds_cache.h"

#include "engine/render/camera.h"
#include "engine/scene/world.h"
#include "presentation/camera/camera_controller.h"

namespace game {

bool SessionScreenBoundsCache::TryGet(Vector2& min, Vector2& max) {
    min = max = {};
    const World* world = World::TryCurrent();
    if (!world) return false;
    if (Frame != world->Clock().Frame()) {
        const Camera* camera = CameraController::GameplayCamera();
        // Frame stays untouched here, so a later call in the same frame tries again.
        if (!camera || !camera->isOrthographic) return false;
        const Vector3 center = camera->Transform().Position();
        // With a half height of 5 and an aspect of 2, a centre at (3, 1) gives (−7, −4) to (13,
        // 6).
        const Vector2 half{camera->halfHeight * camera->Aspect(), camera->halfHeight};
        Min = {center.x - half.x, center.y - half.y};
        Max = {center.x + half.x, center.y + half.y};
        Frame = world->Clock().Frame();
    }
    min = Min;
    max = Max;
    return true;
}

}  // namespace game
