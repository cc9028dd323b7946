#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

// Where a hint stands beside a button, so that a finger on the button doesn't cover it.
class MobileSideHintLayout {
public:
    // The hint takes no touches from then on. Nothing happens when one of the two is missing.
    static void Place(SceneObject* hint, const SceneObject* target, bool right);
};

}  // namespace game
