#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

// Wears a unit down by a share of its maximum health, at least 1, past its armor.
class DurabilityDecay {
public:
    static void Apply(SceneObject* target, SceneObject* source, float lossPercent);
};

}  // namespace game
