#include "field/grid/input/mouse_hit_manager.h"

#include "engine/bodies/bodies.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/world.h"

namespace game {

Event<Collider*> MouseHitManager::OnMouseHitDetected;

REGISTER_TYPE(MouseHitManager).Field("layerMask", &MouseHitManager::layerMask);

void MouseHitManager::OnUpdate() {
    const Camera* camera = World().Module<Cameras>().Main();
    if (!camera || !OnMouseHitDetected.HasListeners()) return;
    constexpr float kReach = 100;
    const Ray ray = camera->ScreenRay(Input::Shared().Pointer());
    RayHit hit;
    World().Module<Bodies>().TryRayCast({ray.origin.x, ray.origin.y}, {ray.direction.x, ray.direction.y},
                                        kReach, hit, layerMask);
    OnMouseHitDetected.Raise(hit.collider);
}

}  // namespace game
