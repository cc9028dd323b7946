/*
 * Links one body to the Bodies module of its world. While host_ is set, position and angle come
 * from the simulated pose, otherwise from the transform. Reads first take up written transforms,
 * so both agree.
 */
#include "engine/bodies/body.h"

#include "engine/bodies/bodies.h"
#include "engine/registry/register.h"

#include <algorithm>
#include <numbers>

namespace engine {
namespace {
constexpr float kRadians = std::numbers::pi_v<float> / 180;
}

// Join and leave follow the live state, so the module does not keep a body that is no longer live.
void Body::OnLiveChanged(bool isLive) {
    Bodies& bodies = World().Module<Bodies>();
    if (isLive)
        bodies.Join(*this);
    else
        bodies.Leave(*this);
}

void Body::TakeUp() const {
    if (host_) World().Module<Bodies>().TakeUpTransforms();
}

void Body::SetSimulated(bool isSimulated) {
    isSimulated_ = isSimulated;
    if (host_) World().Module<Bodies>().ApplySimulated(*this);
}

Vector2 Body::Position() const {
    TakeUp();
    return host_ ? pose_.position : Transform().Position().XY();
}

float Body::Rotation() const {
    TakeUp();
    return host_ ? pose_.angle / kRadians : Transform().Angle();
}

// Transforms are taken up first because the angle is passed on: a stale one would undo a turn just
// written.
void Body::SetPosition(Vector2 position) {
    TakeUp();
    if (host_)
        World().Module<Bodies>().Teleport(*this, {position, pose_.angle});
    else
        Transform().SetPosition({position, Transform().Position().z});
}

// Only notes the target; the pose changes in a later step.
void Body::MoveTo(Vector2 position) {
    target_.position = position;
    isMoving_ = true;
}

void Body::TurnTo(float degrees) {
    target_.angle = degrees * kRadians;
    isTurning_ = true;
}

void Body::AddImpulse(Vector2 impulse) {
    // The lower bound keeps a mass of 0 from dividing by zero: an impulse of 1 then adds 10,000.
    if (kind == BodyKind::Dynamic) velocity += impulse / std::max(mass, kSmallestMass);
}

void Body::AddTorqueImpulse(float impulse) {
    TakeUp();
    if (host_) World().Module<Bodies>().ApplyTorqueImpulse(*this, impulse);
}

REGISTER_ENUM(BodyKind).All();
REGISTER_TYPE(Body)
    .Field("kind", &Body::kind)
    .Property("isSimulated", &Body::IsSimulated, &Body::SetSimulated)
    .Field("mass", &Body::mass)
    .Field("gravityScale", &Body::gravityScale)
    .Field("damping", &Body::damping)
    .Field("angularDamping", &Body::angularDamping)
    .Field("isRotationFrozen", &Body::isRotationFrozen)
    .Field("isContinuous", &Body::isContinuous)
    .Field("isInterpolated", &Body::isInterpolated)
    .Field("velocity", &Body::velocity)
    .Field("angularVelocity", &Body::angularVelocity);

}  // namespace engine
