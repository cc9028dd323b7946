#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Reflects the bullets that hit its unit.
class ShadePlateCollisionRelay : public Component {
public:
    // UNBUILT: must begin to reflect.
    void Initialize(float /*damageBonusPercent*/, std::int32_t /*maxBounceCount*/,
                    bool /*reflectPlayerProjectiles*/) {}
};

}  // namespace game
