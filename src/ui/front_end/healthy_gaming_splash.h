#pragma once

#include "core/prelude.h"
#include "engine/scene/routine.h"

namespace game {

// The advice that shows before the title.
class HealthyGamingSplash {
public:
    // UNBUILT: must show it once in a process.
    static Routine PlayOnce() { co_return; }
};

}  // namespace game
