#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "presentation/audio/audio_instance.h"

#include <memory>

namespace engine {
class Light;
}

namespace game {

// The fire's crackling.
class CampFire : public Component {
public:
    void OnStart() override;
    void OnDestroy() override;

private:
    std::unique_ptr<Audio::AudioInstance> fireAudio_;
};

// Makes the light on its object flicker above a steady strength.
class FireLightEffect : public Component {
public:
    // Left open, it is the one on this object.
    Ref<Light> myLight;
    float baseIntensity = 5, flickerStrength = 2, speed = 5;

    void OnStart() override;
    void OnUpdate() override;

private:
    float randomOffset_ = 0;
};

// Makes the light on its object swell and fade, and its reach with it when that is wanted.
class Light2DBreathEffect : public Component {
public:
    float baseIntensity = 1, flickerStrength = 0.3f, speed = 3;
    bool affectRadius = false;
    float radiusFlickerStrength = 0.5f;

    void OnStart() override;
    void OnUpdate() override;

private:
    Ref<Light> light2D_;
    float baseOuterRadius_ = 5, randomOffset_ = 0;
};

}  // namespace game
