/*
 * Stretches a pooled laser object between two points. The constructor looks up the parts once, and
 * Show then moves the object to the start, turns its x axis toward the end and places the line and
 * the end effect along it. The particles restart only when a hidden laser appears, so repeated
 * calls just move it.
 */
#include "presentation/effects/pooled_laser_line_visual.h"

#include "engine/base/numbers.h"
#include "engine/render/line_renderer.h"
#include "engine/render/particle_system.h"
#include "engine/scene/object.h"

namespace game {
namespace {

constexpr float kPathEpsilon = 0.0001f;

}  // namespace

PooledLaserLineVisual::PooledLaserLineVisual(SceneObject* visual) : visual_(visual) {
    if (!visual) return;
    if (const SceneObject* line = visual->FindChild("Line")) lineRenderer_ = line->TryGet<LineRenderer>();
    startVfx_ = visual->FindChild("StartVFX");
    endVfx_ = visual->FindChild("EndVFX");
    for (ParticleSystem* system : visual->GetAllBelow<ParticleSystem>(true))
        particleSystems_.emplace_back(system);
}

void PooledLaserLineVisual::Show(Vector2 startPosition, Vector2 endPosition) {
    const Vector2 path = endPosition - startPosition;
    const float length = path.Length();
    // A path this short gives no usable direction, so the laser is hidden instead.
    if (!visual_ || length <= kPathEpsilon) {
        PrepareForPool();
        return;
    }
    visual_->SetActive(true);
    visual_->Transform().SetPositionAndRotation(
        startPosition, Quaternion::FromZ(std::atan2(path.y, path.x) * kRadiansToDegrees));
    visual_->Transform().SetLocalScale(Vector3::One());
    if (lineRenderer_) {
        // A line in local space inherits the object's position and turn, so it runs from 0 along
        // x. From (1, 1) to (4, 5) its end is (5, 0).
        const bool isInWorld = lineRenderer_->UsesWorldSpace();
        const Vector3 points[] = {isInWorld ? startPosition : Vector2{},
                                  isInWorld ? endPosition : Vector2{length, 0}};
        lineRenderer_->SetEnabled(true);
        lineRenderer_->SetPoints(points);
    }
    if (startVfx_) startVfx_->Transform().SetLocalPosition({});
    if (endVfx_) endVfx_->Transform().SetLocalPosition({length, 0});
    // Restarting clears the particles, so doing it on every call would keep them from developing.
    if (!isVisible_) RestartParticleSystems();
    isVisible_ = true;
}

void PooledLaserLineVisual::PrepareForPool() {
    isVisible_ = false;
    if (lineRenderer_) lineRenderer_->SetEnabled(false);
    StopParticleSystems();
}

void PooledLaserLineVisual::RestartParticleSystems() {
    StopParticleSystems();
    for (const Ref<ParticleSystem>& system : particleSystems_)
        if (system) system->Play();
}

void PooledLaserLineVisual::StopParticleSystems() {
    for (const Ref<ParticleSystem>& system : particleSystems_)
        if (system) system->StopAndClear();
}

}  // namespace game
