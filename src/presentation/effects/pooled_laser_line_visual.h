#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <vector>

namespace engine {
class LineRenderer;
class ParticleSystem;
class SceneObject;
}  // namespace engine

namespace game {

// A laser between two points, drawn by an object with the children "Line", "StartVFX" and "EndVFX", any of
// which may be missing. The caller owns that object and pools it.
class PooledLaserLineVisual {
public:
    explicit PooledLaserLineVisual(SceneObject* visual);

    SceneObject* Object() const { return visual_.Get(); }
    bool IsVisible() const { return isVisible_; }
    // Cheap enough for every frame. A line without length hides itself.
    void Show(Vector2 startPosition, Vector2 endPosition);
    // Hides the line and stops the particles; the object stays active.
    void PrepareForPool();
    void HideImmediate() { PrepareForPool(); }
    void RestartParticleSystems();
    void StopParticleSystems();

private:
    Ref<SceneObject> visual_, startVfx_, endVfx_;
    Ref<LineRenderer> lineRenderer_;
    std::vector<Ref<ParticleSystem>> particleSystems_;
    bool isVisible_ = false;
};

}  // namespace game
