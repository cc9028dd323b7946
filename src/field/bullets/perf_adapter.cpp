/*
 * Measures the frame rate over a rolling window and moves two limits with it, a distance and a
 * share of the life span, by which ShouldCull tells which projectiles end early. OnStart must run
 * before OnUpdate, since it sizes the window. The static check reads the limits of the adapter
 * that last started or updated.
 */
#include "field/bullets/perf_adapter.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"

#include <numeric>

namespace game {

REGISTER_TYPE(PerfAdapter)
    .Field("sampleFrames", &PerfAdapter::sampleFrames)
    .Field("targetFps", &PerfAdapter::targetFps)
    .Field("criticalFps", &PerfAdapter::criticalFps)
    .Field("maxDistance", &PerfAdapter::maxDistance)
    .Field("minDistance", &PerfAdapter::minDistance)
    .Field("normalLifeProgress", &PerfAdapter::normalLifeProgress)
    .Field("aggressiveLifeProgress", &PerfAdapter::aggressiveLifeProgress)
    .Field("tightenSpeed", &PerfAdapter::tightenSpeed)
    .Field("recoverSpeed", &PerfAdapter::recoverSpeed);

namespace {

// It empties itself when the adapter is destroyed, which ends the culling.
Ref<PerfAdapter> running;

}  // namespace

// Without an adapter nothing is culled, and areas are exempt. With a life limit of 0.85, a
// projectile that lives 4 seconds ends at 3.4.
bool PerfAdapter::ShouldCull(const BulletRuntime& bullet) {
    const PerfAdapter* limits = running.Get();
    if (!limits || bullet.Identity.Kind != BulletKind::Projectile) return false;
    return bullet.Motion.Position.SquaredLength() > limits->currentDistance_ * limits->currentDistance_ ||
           bullet.Motion.Age >= bullet.Motion.LifeSpan * limits->currentLifeCull_;
}

void PerfAdapter::OnStart() {
    // At least one slot, or the remainder in SampleFps would divide by zero.
    frameTimes_.assign(static_cast<std::size_t>(std::max(sampleFrames, 1)), 0);
    currentDistance_ = maxDistance;
    currentLifeCull_ = normalLifeProgress;
    running = this;
}

void PerfAdapter::OnUpdate() {
    Adapt(SampleFps());
    running = this;
}

float PerfAdapter::SampleFps() {
    frameTimes_[frameIndex_] = Clock().UnscaledDelta();
    frameIndex_ = (frameIndex_ + 1) % frameTimes_.size();
    filledCount_ = std::min(filledCount_ + 1, frameTimes_.size());
    // Frames divided by their total time: 30 frames in 0.6 seconds give 50. Slots not yet filled
    // hold 0 and aren't counted.
    return static_cast<float>(filledCount_) /
           std::max(std::accumulate(frameTimes_.begin(), frameTimes_.end(), 0.0f), 0.0001f);
}

void PerfAdapter::Adapt(float smoothFps) {
    // With the default rates, 42.5 frames a second give a pressure of 0.5, and so a desired
    // distance of 22.5 and a life limit of 0.925.
    const float pressure = 1 - InverseLerp(criticalFps, targetFps, smoothFps);
    const auto approach = [&](float current, float desired, float range) {
        // Speeds are shares of the range per second. By default the distance tightens by 15 * 4 =
        // 60 a second, the whole way in a quarter second, but takes 2 seconds to recover.
        return MoveTowards(
            current, desired,
            Clock().UnscaledDelta() * range * (desired < current ? tightenSpeed : recoverSpeed));
    };
    currentDistance_ =
        approach(currentDistance_, Lerp(maxDistance, minDistance, pressure), maxDistance - minDistance);
    currentLifeCull_ =
        approach(currentLifeCull_, Lerp(normalLifeProgress, aggressiveLifeProgress, pressure), 1);
}

}  // namespace game
