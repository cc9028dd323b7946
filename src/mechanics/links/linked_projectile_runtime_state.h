#pragma once

#include "combat/statuses/status_session.h"

namespace game {

// The templates and effect pools of linked shots.
class LinkedProjectileRuntimeState {
public:
    explicit LinkedProjectileRuntimeState(const StatusSession&) {}

    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
