#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <vector>

namespace game {

class BulletRuntime;

// While one is in the scene, projectiles end early that fly far from the world's origin or have used most of
// their life. The limits tighten as the frame rate drops. The run's own begins to tighten only below 30
// frames a second, which is a rate that players may choose.
class PerfAdapter : public Component {
public:
    std::int32_t sampleFrames = 30;
    // The limits are loosest at and above the first rate, tightest at and below the second.
    float targetFps = 55, criticalFps = 30;
    float maxDistance = 30, minDistance = 15;
    float normalLifeProgress = 1, aggressiveLifeProgress = 0.85f;
    float tightenSpeed = 4, recoverSpeed = 0.5f;

    static bool ShouldCull(const BulletRuntime& bullet);

    void OnStart() override;
    void OnUpdate() override;

private:
    float SampleFps();
    void Adapt(float smoothFps);

    std::vector<float> frameTimes_;
    std::size_t frameIndex_ = 0, filledCount_ = 0;
    float currentDistance_ = 0, currentLifeCull_ = 0;
};

}  // namespace game
