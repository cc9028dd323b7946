/*
 * Hooks a step into the world's frame that samples the listed trails first, then advances the
 * listed particle systems. The hook captures this, so the object must stay put while hooked.
 */
#include "engine/render/effects.h"

#include "engine/render/particle_system.h"
#include "engine/render/trail_renderer.h"

namespace engine {

Effects::Effects(World& world) : world_(world) {
    // Before layouts and meshes.
    world.AddToFrame(FramePlace::Prepare, -100, [this] { Step(); });
}

void Effects::Step() {
    const FrameClock& clock = world_.Clock();
    for (TrailRenderer* trail : trails_) trail->Sample(clock.Time());
    for (ParticleSystem* system : particles_)
        system->Advance(system->usesUnscaledTime ? clock.UnscaledDelta() : clock.Delta());
}

}  // namespace engine
