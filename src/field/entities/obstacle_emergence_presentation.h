#pragma once

#include "core/prelude.h"
#include "engine/base/quaternion.h"
#include "engine/scene/component.h"

namespace game {

class ObstacleBase;

// Moves an obstacle's picture, and nothing else: it rises out of the ground, burrows to a new tile, and sways
// if it is a worm.
class ObstacleEmergencePresentation final : public Component {
public:
    // Takes the present pose of the obstacle's body as the one to return to.
    void Configure(ObstacleBase* owner);
    void PlaySpawn();
    // The obstacle has already been moved away from that position.
    void PlayBurrow(Vector3 previousRootPosition);
    void ResetPose();

    void OnLateUpdate() override;
    void OnDisable() override;

private:
    enum class Motion { Idle, Spawn, Burrow };

    void Begin(Motion motion);
    // The body's foot stays where it is.
    void ApplyPose(float width, float height, float degrees = 0, Vector3 worldOffset = {});
    void Smoke(Vector3 worldOffset = {}) const;
    void AnimateEmergence(float progress);
    void AnimateBurrow();

    Ref<ObstacleBase> obstacle_;
    Ref<engine::Transform> body_;
    Vector3 basePosition_;
    Vector3 baseScale_;
    Quaternion baseRotation_;
    Vector3 foot_;
    Vector3 oldRootPosition_;
    Motion motion_ = Motion::Idle;
    float elapsed_ = 0;
    float idlePhase_ = 0;
    bool isWorm_ = false;
    bool hasEmerged_ = false;
};

}  // namespace game
