/*
 * Poses the picture of an obstacle as a function of elapsed time over a captured rest pose.
 * Configure has to find a body with a sprite first; without one the play calls do nothing.
 * PlaySpawn or PlayBurrow picks the motion, and OnLateUpdate advances the time and hands width and
 * height factors to ApplyPose. Each pose is computed from the rest pose and not from the last
 * frame, so errors don't add up.
 */
#include "field/entities/obstacle_emergence_presentation.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/obstacle_base.h"
#include "presentation/effects/particle_manager.h"

namespace game {

REGISTER_TYPE(ObstacleEmergencePresentation);

namespace {

constexpr float kRiseSeconds = 0.32f;
constexpr float kSinkSeconds = 0.18f;
// A burrow sinks until 0.18 s, stays flat until 0.24 s, then rises for 0.32 s: 0.56 s in all.
constexpr float kHiddenUntilSeconds = 0.24f;
// The body overshoots its height at this share of the rise, and settles in the rest.
constexpr float kOvershootAt = 0.7f;
constexpr float kOvershootHeight = 1.08f;
constexpr float kFlatWidth = 0.65f;
constexpr float kSinkWidening = 0.12f;

}  // namespace

void ObstacleEmergencePresentation::Configure(ObstacleBase* owner) {
    // Must run while body_ is still the old one: otherwise a second call during a motion would
    // capture a squashed pose as the rest pose.
    ResetPose();
    obstacle_ = owner;
    body_ = nullptr;
    SceneObject* body = owner ? owner->Object().FindPath("BodyHolder/Body") : nullptr;
    const auto* renderer = body ? body->TryGet<SpriteRenderer>() : nullptr;
    if (!renderer || !renderer->Sprite()) return;

    body_ = body->Transform();
    basePosition_ = body_->LocalPosition();
    baseScale_ = body_->LocalScale();
    baseRotation_ = body_->LocalRotation();
    const Bounds& bounds = renderer->Sprite()->Bounds();
    // The middle of the sprite's lower edge, in the body's own space.
    foot_ = {bounds.center.x, bounds.center.y - bounds.extents.y};
    isWorm_ = owner->Data() && owner->Data()->ID == "O_Worm";
    // Seeding with the instance's id gives each worm its own fixed phase, so that neighbours don't
    // sway in step.
    idlePhase_ = Random(static_cast<std::uint64_t>(InstanceId())).Unit() * 2 * kPi;
    motion_ = Motion::Idle;
    elapsed_ = 0;
}

void ObstacleEmergencePresentation::Begin(Motion motion) {
    motion_ = motion;
    elapsed_ = 0;
    hasEmerged_ = false;
    ResetPose();
}

void ObstacleEmergencePresentation::PlaySpawn() {
    if (!body_) return;
    Begin(Motion::Spawn);
    Smoke();
    // Flattens the body at once, so that it isn't seen whole before the first late update.
    ApplyPose(kFlatWidth, 0);
}

void ObstacleEmergencePresentation::PlayBurrow(Vector3 previousRootPosition) {
    if (!body_ || !obstacle_) return;
    Begin(Motion::Burrow);
    oldRootPosition_ = previousRootPosition;
    // Draws the body back where it came from: after a move from x = 3 to x = 5 the offset is −2.
    const Vector3 offset = previousRootPosition - obstacle_->Transform().Position();
    Smoke(offset);
    ApplyPose(1, 1, 0, offset);
}

void ObstacleEmergencePresentation::ResetPose() {
    if (!body_) return;
    body_->SetLocalPosition(basePosition_);
    body_->SetLocalScale(baseScale_);
    body_->SetLocalRotation(baseRotation_);
}

void ObstacleEmergencePresentation::OnDisable() {
    ResetPose();
    motion_ = Motion::Idle;
}

void ObstacleEmergencePresentation::OnLateUpdate() {
    if (!body_ || !obstacle_) return;
    if (obstacle_->IsDead()) return SetEnabled(false);
    elapsed_ += Clock().Delta();
    if (motion_ == Motion::Spawn) {
        AnimateEmergence(elapsed_ / kRiseSeconds);
    } else if (motion_ == Motion::Burrow) {
        AnimateBurrow();
    } else if (isWorm_) {
        // Width and height change in opposite directions: at a stretch of 1 the body is 0.975 wide
        // and 1.035 high.
        const float stretch = exact::Sin(3 * elapsed_ + idlePhase_);
        const float lean = exact::Sin(1.5f * elapsed_ + idlePhase_);
        ApplyPose(1 - 0.025f * stretch, 1 + 0.035f * stretch, 2 * lean);
    }
}

void ObstacleEmergencePresentation::AnimateBurrow() {
    if (elapsed_ < kSinkSeconds) {
        const float sunk = SmoothStep(elapsed_ / kSinkSeconds);
        return ApplyPose(1 + kSinkWidening * sunk, 1 - sunk, 0,
                         oldRootPosition_ - obstacle_->Transform().Position());
    }
    if (elapsed_ < kHiddenUntilSeconds) return ApplyPose(kFlatWidth, 0);
    // Runs once for each burrow. A long frame can skip the hidden stage, so the pose is reset
    // first to bring the body and its smoke to the new tile.
    if (!std::exchange(hasEmerged_, true)) {
        ResetPose();
        Smoke();
    }
    AnimateEmergence((elapsed_ - kHiddenUntilSeconds) / kRiseSeconds);
}

void ObstacleEmergencePresentation::AnimateEmergence(float progress) {
    if (progress >= 1) {
        ResetPose();
        motion_ = Motion::Idle;
        return;
    }
    // Halfway to the overshoot, at progress 0.35, the height is 0.54; at 0.7 it is 1.08, and at 1
    // it is 1.
    const float height =
        progress < kOvershootAt
            ? kOvershootHeight * SmoothStep(progress / kOvershootAt)
            : Lerp(kOvershootHeight, 1, SmoothStep((progress - kOvershootAt) / (1 - kOvershootAt)));
    ApplyPose(Lerp(kFlatWidth, 1, SmoothStep(progress)), height);
}

void ObstacleEmergencePresentation::ApplyPose(float width, float height, float degrees, Vector3 worldOffset) {
    const Vector3 scale{baseScale_.x * width, baseScale_.y * height, baseScale_.z};
    const Quaternion rotation = baseRotation_ * Quaternion::FromZ(degrees);
    body_->SetLocalScale(scale);
    body_->SetLocalRotation(rotation);
    // Shifts the body by as much as scaling and turning would move its foot. With a foot at y =
    // −0.5 and half the height, the body moves to −0.25 and the foot stays at −0.5.
    body_->SetLocalPosition(basePosition_ + baseRotation_ * (baseScale_ * foot_) -
                            rotation * (scale * foot_));
    // Comes last, since setting the local position would wipe it out.
    if (worldOffset != Vector3::Zero()) body_->Translate(worldOffset);
}

void ObstacleEmergencePresentation::Smoke(Vector3 worldOffset) const {
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnTowerPlace,
                               (body_->PointToWorld(foot_) + worldOffset).XY());
}

}  // namespace game
