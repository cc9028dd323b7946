#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/tween/ease.h"

#include <cstdint>

namespace engine {
class Transform;
}

namespace game {

// How the parts of a window move when its page is turned, on unscaled time.
struct PageTurn {
    bool playPageTurnAnimation = true;
    float pageTurnZoomDuration = 0.2f;
    Vector3 pageTurnStartScale{0.5f, 0.5f, 1};
    Ease pageTurnEase = Ease::OutBack;
    // Each way.
    float pagePointPulseDuration = 0.16f;
    Vector3 pagePointPulseScale{1.25f, 1.25f, 1};
    float pageAuxiliaryPunchDuration = 0.24f;
    Vector3 pageAuxiliaryPunchStrength{8, 0, 0};
    std::int32_t pageAuxiliaryPunchVibrato = 5;
    float pageAuxiliaryPunchElasticity = 0.5f;

    // For what the new page brings.
    void ZoomIn(engine::Transform& part) const;
    // For the point that marks it.
    void Pulse(engine::Transform& point) const;
    // For what stays and only changes its words.
    void Punch(engine::Transform& part) const;
};

}  // namespace game
