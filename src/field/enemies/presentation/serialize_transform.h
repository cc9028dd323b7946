#pragma once

#include "core/prelude.h"
#include "engine/scene/transform.h"

namespace game {

// A local pose, remembered so that an animation can start from it and put it back.
struct SerializeTransform {
    Vector3 LocalPosition;
    Quaternion LocalRotation;
    Vector3 LocalScale{1, 1, 1};

    SerializeTransform() = default;
    explicit SerializeTransform(const Transform& transform)
        : LocalPosition(transform.LocalPosition()),
          LocalRotation(transform.LocalRotation()),
          LocalScale(transform.LocalScale()) {}

    void ApplyToTransform(Transform& transform) const {
        transform.SetLocalPosition(LocalPosition);
        transform.SetLocalRotation(LocalRotation);
        transform.SetLocalScale(LocalScale);
    }
    // A body faces left by a negative x.
    Vector3 ScaleFacing(bool left) const {
        return {left ? -std::abs(LocalScale.x) : std::abs(LocalScale.x), LocalScale.y, LocalScale.z};
    }
};

}  // namespace game
