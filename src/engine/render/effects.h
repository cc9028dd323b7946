#pragma once

#include "engine/scene/world.h"

#include <vector>

namespace engine {

class ParticleSystem;
class TrailRenderer;

// Moves the live particles and trails of a world once a frame, when all objects stand where they will be
// drawn.
class Effects {
public:
    explicit Effects(World& world);

private:
    friend class ParticleSystem;
    friend class TrailRenderer;
    void Step();

    World& world_;
    std::vector<ParticleSystem*> particles_;
    std::vector<TrailRenderer*> trails_;
};

}  // namespace engine
