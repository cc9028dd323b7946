#pragma once

#include <cstdint>

#include "core/prelude.h"
#include "engine/base/ref.h"

namespace engine {
class SceneObject;
}

namespace game {

// An enemy's freeze as it is now.
struct FrozenStatusSnapshot {
    std::int32_t LastAppliedFrame = 0;
    float MassFactor = 0;
    // In seconds; infinity for a freeze without end.
    float RemainingDuration = 0;
    // Of the latest application.
    Ref<SceneObject> SourceObject;
};

}  // namespace game
