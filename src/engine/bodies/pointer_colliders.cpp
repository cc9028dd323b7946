/*
 * Turns a point on the screen into hits on colliders for the pointer events, with which it
 * registers itself when made. For each live camera whose picture holds the point, it finds the
 * place on the colliders' plane, collects what lies there and adds a hit for each object that
 * hears the pointer.
 */
#include "engine/bodies/pointer_colliders.h"

#include "engine/base/scratch_list.h"
#include "engine/bodies/bodies.h"
#include "engine/bodies/draw_rank.h"
#include "engine/render/camera.h"
#include "engine/ui/pointer/event_trigger.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <algorithm>

namespace engine {
namespace {

template <class... Handlers>
bool HasAny(const SceneObject& object) {
    return (object.TryGet<Handlers>() || ...);
}

bool HearsPointer(const SceneObject* object) {
    for (; object; object = object->Parent())
        if (HasAny<PointerEnterHandler, PointerExitHandler, PointerDownHandler, PointerUpHandler,
                   PointerClickHandler, BeginDragHandler, DragHandler, EndDragHandler, ScrollHandler,
                   EventTrigger>(*object))
            return true;
    return false;
}

// Where the camera's ray meets the plane that colliders lie in.
bool TryFindPlace(const Camera& camera, Vector2 screenPoint, Vector3& place) {
    const Ray ray = camera.ScreenRay(screenPoint);
    return TryHitGround(ray, place);
}

}  // namespace

PointerColliders::PointerColliders(World& world) : world_(world) {
    world.Module<PointerEvents>().SetColliderTargets(this);
}

void PointerColliders::CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) {
    ScratchList<Collider*> found;
    const std::vector<Camera*>& cameras = world_.Module<Cameras>().Live();
    // Walked from the back, so that an object seen by two cameras keeps the hit of the one later
    // in the list.
    for (auto at = cameras.rbegin(); at != cameras.rend(); ++at) {
        Camera& camera = **at;
        Vector3 place;
        if (!camera.PixelRect().Contains(screenPoint) || !TryFindPlace(camera, screenPoint, place)) continue;
        world_.Module<Bodies>().CollectAt(place.XY(), *found, camera.layerMask);
        // Hits are told apart by object, so several colliders on one object also give a single
        // hit.
        for (const Collider* collider : found) {
            SceneObject& object = collider->Object();
            if (!HearsPointer(&object)) continue;
            // Two cameras may look at the same thing.
            if (std::any_of(hits.begin(), hits.end(),
                            [&](const PointerHit& hit) { return hit.object == &object; }))
                continue;
            const DrawRank rank = DrawRank::Of(object);
            PointerHit hit;
            hit.object = object;
            hit.camera = camera;
            // The ray gives x and y, but the depth is the object's own, so that the distance below
            // tells objects at different z apart.
            hit.worldPosition = {place.XY(), object.Transform().Position().z};
            hit.distance = camera.WorldToScreen(hit.worldPosition).z;
            hit.sortingLayer = rank.Layer();
            hit.sortingOrder = rank.Order();
            // Read before the push, so it is the hit's own place in the list: 0 for the first,
            // counting hits that were there already.
            hit.index = static_cast<std::int32_t>(hits.size());
            hits.push_back(std::move(hit));
        }
    }
}

}  // namespace engine
