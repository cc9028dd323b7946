#pragma once

#include "core/prelude.h"
#include "engine/scene/transform.h"
#include "field/physics2d/world/collider_data.h"

namespace game {

// Reads a transform as a pose in the plane, anew only when it has moved.
class TransformPose {
public:
    const LightColliderTransformData& Read(const Transform& transform);
    // Moves the transform in the plane; the rest of the pose stays known.
    void Write(Transform& transform, Vector2 position);

private:
    LightColliderTransformData pose_;
    // What angle and scale were worked out from: most moves change neither.
    engine::Quaternion rotation_;
    Vector2 axisX_, axisY_;
    std::uint32_t moveCount_ = 0;
    bool isKnown_ = false;
};

}  // namespace game
