#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/scene/routine.h"

namespace engine {
class Material;
class SpriteRenderer;
class Transform;
}  // namespace engine

namespace game {

// Leaves fading copies of a sprite behind a character who dashes.
class GhostTrail : public Component {
public:
    Ref<engine::Transform> referenceTransform;
    Ref<SpriteRenderer> referenceSR;
    Ref<Material> ghostMaterial;
    float ghostTrailLifetime = 0.5f;
    Color startColor{1, 1, 1, 0.5f};
    Color endColor{1, 1, 1, 0};

    void SpawnGhost();
    // Each takes the place of a repeat that is running, and leaves its first ghost at once.
    void StartContinuousGhostByDuration(float intervalSeconds, float durationSeconds);
    void StartContinuousGhostByTimes(float intervalSeconds, std::int32_t count);
    // The ghosts that stand go on fading.
    void StopContinuousGhost() { continuousGhostRoutine_.Stop(); }

private:
    Routine RepeatFor(float intervalSeconds, float durationSeconds);
    Routine RepeatTimes(float intervalSeconds, std::int32_t count);

    RoutineHandle continuousGhostRoutine_;
};

}  // namespace game
