#pragma once

#include "field/bullets/bullet_runtime_effect.h"

namespace game {

// UNBUILT: must turn the bullet back at the edges of the screen, at most so many times.
class BulletScreenEdgeBounceRuntimeEffect final : public IBulletRuntimeEffect {
public:
    explicit BulletScreenEdgeBounceRuntimeEffect(std::int32_t /*bounceCount*/) {}
};

}  // namespace game
