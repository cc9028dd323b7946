#pragma once

#include <optional>
#include "engine/base/color.h"
#include "field/bullets/bullet_runtime_effect.h"

namespace game {

// UNBUILT: must tint the bullet's wave and its ripples when it spawns.
class BulletVisualTintRuntimeEffect final : public IBulletRuntimeEffect {
public:
    BulletVisualTintRuntimeEffect(std::optional<Color> /*tint*/, std::optional<Color> /*rippleTint*/) {}
};

}  // namespace game
