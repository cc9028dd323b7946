#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/quaternion.h"
#include "engine/base/random.h"
#include "engine/base/ref.h"

#include <optional>
#include <vector>

namespace engine {
class ParticleSystem;
}

namespace game {

// The rotation that turns the up axis onto the normal.
Quaternion RotationToward(Vector2 normal);

// Plays all hits on enemies as bursts of one particle system and its children. Hits are far too frequent for
// an instance each. The systems simulate in the world, and their first burst only tells how many to emit.
class EnemyHitParticleEmitter {
public:
    explicit EnemyHitParticleEmitter(ParticleSystem& root);

    // With `startDegrees` the particles are turned, else the burst is turned toward the normal.
    ParticleSystem* Emit(Vector2 position, Vector2 normal, std::optional<float> startDegrees,
                         std::optional<Color> color);
    // Tells the profiler of this frame's hits and of the particles that live.
    void PublishParticleCount();

private:
    struct Channel {
        Ref<ParticleSystem> Particles;
        std::int32_t MinCount = 0, MaxCount = 0;
    };

    Ref<ParticleSystem> root_;
    std::vector<Channel> channels_;
    // Its own, so that looks draw nothing from the generator of the game.
    Random splashRandom_;
    std::int32_t emittedHits_ = 0;
};

}  // namespace game
