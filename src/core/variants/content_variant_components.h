#pragma once

#include "core/variants/content_variant.h"
#include "engine/scene/component.h"

namespace engine {
class Image;
class ParticleSystem;
class SpriteRenderer;
}  // namespace engine

namespace game {

// Shows a picture, or what the content variant puts in its place, on its image and its renderer.
class ContentVariantSprite : public Component {
public:
    Ref<Sprite> original;
    Ref<Image> image;
    Ref<SpriteRenderer> spriteRenderer;

    // What scene files leave open is found on the object.
    void OnCreate() override;
    void OnEnable() override;
};

// Plays a particle system unless the content variant has switched the effect off. Scene files bind events to
// Play.
class ContentVariantParticleFeedback : public Component {
public:
    Ref<ParticleSystem> particle;
    std::string effectKey{ContentVariantEffects::MainMenuDeathParticle};

    void Play();
};

}  // namespace game
