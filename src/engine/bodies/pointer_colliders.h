#pragma once

#include "engine/ui/pointer/pointer_events.h"

namespace engine {

// Lets the pointer find colliders: world.Module<PointerColliders>(), which the first collider brings up. Only
// those with a pointer handler on their object or above it count: the wide triggers around a chest don't keep
// it from being clicked.
class PointerColliders final : public ColliderTargets {
public:
    explicit PointerColliders(World& world);
    void CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) override;

private:
    World& world_;
};

}  // namespace engine
