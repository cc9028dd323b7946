/*
 * Keeps a transform's pose in the plane together with the move count it was read at, so that
 * reading it again without a move costs one comparison.
 */
#include "field/physics2d/transform_pose.h"

namespace game {

const LightColliderTransformData& TransformPose::Read(const Transform& transform) {
    if (!isKnown_ || moveCount_ != transform.MoveCount()) {
        const engine::Quaternion rotation = transform.Rotation();
        const auto& m = transform.LocalToWorld().m;
        const Vector2 axisX{m[0], m[1]}, axisY{m[4], m[5]};
        // With the rotation and both axes unchanged, a move can have altered the position alone,
        // so the angle and scale in pose_ still hold.
        if (isKnown_ && rotation == rotation_ && axisX == axisX_ && axisY == axisY_)
            pose_.WorldPosition = {m[12], m[13]};
        else
            pose_ = CreateTransformData(rotation, transform.LocalToWorld());
        rotation_ = rotation;
        axisX_ = axisX;
        axisY_ = axisY;
        moveCount_ = transform.MoveCount();
        isKnown_ = true;
    }
    return pose_;
}

void TransformPose::Write(Transform& transform, Vector2 position) {
    // Asked before SetPosition, which may change the count. A pose that was stale already stays
    // so, and the next Read works it out.
    const bool wasKnown = isKnown_ && moveCount_ == transform.MoveCount();
    transform.SetPosition({position, transform.Position().z});
    if (!wasKnown) return;
    pose_.WorldPosition = transform.Position().XY();
    moveCount_ = transform.MoveCount();
}

}  // namespace game
