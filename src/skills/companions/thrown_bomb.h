#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/scene/component.h"

#include <functional>

namespace engine {
class SpriteRenderer;
}

namespace game {

// A pooled bomb: it is lobbed, lands, blinks ever faster, and goes back to the pool as it goes off.
class ThrownBomb : public Component {
public:
    Ref<SpriteRenderer> picture;
    float throwDuration = 0.5f, throwHeight = 2.5f, spinDegrees = -720;
    float fuseDuration = 1.5f, blinkStartInterval = 0.4f, blinkEndInterval = 0.05f;
    Color blinkColor{1, 0.2f, 0.2f, 0.8f};
    // It goes out without a bang when the combat ends.
    bool needsCombat = false;

    // It starts one unit above the target. False when there is no bomb to throw.
    static bool Throw(std::string_view templatePath, Vector3 target, std::function<void()> explode);

private:
    Routine Fly(Vector3 target, std::function<void()> explode);
};

}  // namespace game
