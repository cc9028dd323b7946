#include "field/physics2d/transform_pose.h"

namespace game {

const LightColliderTransformData& TransformPose::Read(const Transform& transform) {
    if (!isKnown_ || moveCount_ != transform.MoveCount()) {
        pose_ = CreateTransformData(transform.Rotation(), transform.LocalToWorld());
        moveCount_ = transform.MoveCount();
        isKnown_ = true;
    }
    return pose_;
}

void TransformPose::Write(Transform& transform, Vector2 position) {
    const bool wasKnown = isKnown_ && moveCount_ == transform.MoveCount();
    transform.SetPosition({position, transform.Position().z});
    if (!wasKnown) return;
    pose_.WorldPosition = transform.Position().XY();
    moveCount_ = transform.MoveCount();
}

}  // namespace game
