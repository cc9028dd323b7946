/*
 * Answers a light collision with a log entry and, if the other object's layer is in the mask, one
 * particle at each of the two objects.
 */
#include "core/logging/game_log.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "field/physics2d/light_collider.h"

namespace game {

// Shows a particle at itself and at each enemy that enters its light collider.
class ChainEffect : public Component, public ILightCollisionEnterListener2D {
public:
    LayerMask enemyLayer{Layers::kEnemy};

    void OnLightCollisionEnter(const LightCollisionInfo& contact) override {
        const SceneObject& other = contact.Other->Object();
        GameLog::LogInfo("Collided with " + other.Name());
        auto* particles = TryGet<ParticleSystem>();
        // Contacts on other layers, or without a particle system here, are logged but show
        // nothing.
        if (!particles || !enemyLayer.Has(other.Layer())) return;
        particles->Play();
        particles->Emit(1, {.position = Transform().Position()});
        particles->Emit(1, {.position = other.Transform().Position()});
    }
};

REGISTER_TYPE(ChainEffect).Field("enemyLayer", &ChainEffect::enemyLayer);

}  // namespace game
