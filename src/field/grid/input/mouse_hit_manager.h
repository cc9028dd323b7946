#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/scene/layers.h"

namespace engine {
class Collider;
}

namespace game {

// Tells every frame which collider lies under the mouse.
class MouseHitManager : public Component {
public:
    LayerMask layerMask;
    // Null when there is none.
    static Event<Collider*> OnMouseHitDetected;

    void OnUpdate() override;
};

}  // namespace game
