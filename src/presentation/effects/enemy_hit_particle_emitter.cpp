/*
 * Shows each hit by moving one shared particle system to its place and emitting from it and its
 * children. The constructor reads each system's burst counts once and starts the root; Emit then
 * draws a count for each from that range. PublishParticleCount reports the hits since its last
 * call and starts counting afresh, so it belongs once in a frame.
 */
#include "presentation/effects/enemy_hit_particle_emitter.h"

#include "engine/base/numbers.h"
#include "engine/base/profiler_counter.h"
#include "engine/render/particle_system.h"
#include "engine/scene/object.h"

#include <bit>

namespace game {

Quaternion RotationToward(Vector2 normal) {
    // A normal of (1, 0) gives atan2(-1, 0), which is -90 degrees and turns up to the right.
    return Quaternion::FromZ(std::atan2(-normal.x, normal.y) * kRadiansToDegrees);
}

EnemyHitParticleEmitter::EnemyHitParticleEmitter(ParticleSystem& root) : root_(root) {
    for (ParticleSystem* system : root.Object().GetAllBelow<ParticleSystem>(true)) {
        Channel& channel = channels_.emplace_back(Channel{system});
        // A system without bursts keeps the range 0 to 0 and so emits nothing.
        if (system->bursts.empty()) continue;
        channel.MinCount = RoundToInt(system->bursts.front().minCount);
        channel.MaxCount = RoundToInt(system->bursts.front().maxCount);
    }
    root.Play();
}

ParticleSystem* EnemyHitParticleEmitter::Emit(Vector2 position, Vector2 normal,
                                              std::optional<float> startDegrees, std::optional<Color> color) {
    if (!root_) return nullptr;
    root_->Transform().SetPositionAndRotation(position,
                                              startDegrees ? Quaternion::Identity() : RotationToward(normal));
    const ParticleOverrides overrides{.rotation = startDegrees.value_or(0) * kDegreesToRadians,
                                      .color = color};
    for (const Channel& channel : channels_) {
        ParticleSystem* system = channel.Particles.Get();
        if (!system) continue;
        const std::int32_t count = splashRandom_.RangeInclusive(channel.MinCount, channel.MaxCount);
        // Makes room before emitting, up to the next power of two: if 130 are needed, the limit
        // becomes 256. It is never lowered again.
        if (const int needed = system->LiveCount() + count; needed > system->maxParticles)
            system->maxParticles = static_cast<int>(std::bit_ceil(static_cast<unsigned>(needed)));
        // Only the root takes the given turn and colour; its children emit with their own look.
        system->Emit(count, root_ == system ? overrides : ParticleOverrides{});
    }
    ++emittedHits_;
    return root_.Get();
}

void EnemyHitParticleEmitter::PublishParticleCount() {
    static ProfilerCounter EmittedHitsCounter(ProfilerCounter::kScripts, "EnemyHitParticles.EmittedHits"),
        LiveParticlesCounter(ProfilerCounter::kScripts, "EnemyHitParticles.LiveParticles");
    std::int64_t live = 0;
    for (const Channel& channel : channels_)
        if (channel.Particles) live += channel.Particles->LiveCount();
    EmittedHitsCounter.Set(std::exchange(emittedHits_, 0));
    LiveParticlesCounter.Set(live);
}

}  // namespace game
