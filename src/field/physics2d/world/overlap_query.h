#pragma once

#include "field/physics2d/world/physics_world.h"

namespace game {

// Calls visit(collider) for each registered collider that touches the shape and passes accepts(collider):
// moving ones first, then static ones, cell by cell from the lowest row up and from the left. The world's
// view must be up to date; neither function may start another search.
template <class Accepts, class Visit>
void ForEachOverlap(LightPhysicsWorld& world, const LightColliderSnapshot& shape, Accepts&& accepts,
                    Visit&& visit) {
    // The exact test has the last word on shapes that only just touch, and bounds are rounded.
    const Vector2 min = shape.BoundsMin, max = shape.BoundsMax;
    const float slack =
        1e-6f * (1 + std::fabs(min.x) + std::fabs(min.y) + std::fabs(max.x) + std::fabs(max.y));
    const ColliderRegistry& registry = world.Registry();
    const auto snapshots = registry.ActiveSnapshots();
    IndexBuffer& near = world.QueryBuffer();
    near.Clear();
    world.Grid().ComponentDynamic().CollectTouching(min, max, near, 0, slack);
    world.Grid().ComponentStatic().CollectTouching(min, max, near, 0, slack);
    for (const std::int32_t index : near.Items()) {
        if (!LightPhysicsMath::Overlaps(shape, snapshots[static_cast<std::size_t>(index)])) continue;
        ColliderSource* collider = registry.GetCollider(index);
        if (collider && collider->IsActiveAndEnabled() && accepts(*collider)) visit(index, *collider);
    }
}

}  // namespace game
