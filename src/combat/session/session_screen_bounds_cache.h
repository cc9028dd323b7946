#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <cstdint>

namespace game {

// What the gameplay camera shows, worked out once a frame for all the shots that bounce off its edges.
class SessionScreenBoundsCache {
public:
    // −1 while empty.
    std::int32_t Frame = -1;
    Vector2 Min, Max;

    // False, with both corners zero, without an orthographic camera.
    bool TryGet(Vector2& min, Vector2& max);
    void Clear() { *this = {}; }
};

}  // namespace game
