#pragma once

#include "combat/statuses/status_session.h"

namespace game {

// What a coating does while it sits on a unit.
class CoatingRuntimeService {
public:
    explicit CoatingRuntimeService(const StatusSession&) {}

    // UNBUILT: must take the coating off.
    bool RemoveNewCoating(SceneObject*, EntityHandle /*expected*/ = {}) { return false; }
    // UNBUILT: must run the coatings.
    void Tick(float /*deltaSeconds*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
