/*
 * Plays the fire's looping sound and drives two kinds of flickering light. Both lights work alike:
 * OnStart looks for the light and draws a noise line, and OnUpdate sets the strength outright from
 * the base and the noise, so other changes to it do not last.
 */
#include "camp/grounds/camp_fire.h"

#include "engine/base/random.h"
#include "engine/base/smoothing.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/light.h"
#include "engine/scene/world.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(CampFire);
REGISTER_TYPE(FireLightEffect)
    .Field("myLight", &FireLightEffect::myLight)
    .Field("baseIntensity", &FireLightEffect::baseIntensity)
    .Field("flickerStrength", &FireLightEffect::flickerStrength)
    .Field("speed", &FireLightEffect::speed);
MAY_STAY_EMPTY(FireLightEffect, "myLight");
REGISTER_TYPE(Light2DBreathEffect)
    .Field("baseIntensity", &Light2DBreathEffect::baseIntensity)
    .Field("flickerStrength", &Light2DBreathEffect::flickerStrength)
    .Field("speed", &Light2DBreathEffect::speed)
    .Field("affectRadius", &Light2DBreathEffect::affectRadius)
    .Field("radiusFlickerStrength", &Light2DBreathEffect::radiusFlickerStrength);

namespace {

// Each light reads the noise along a line of its own, so that no two flicker in step.
float DrawNoiseLine() {
    return Random::Shared().Range(0.0f, 100.0f);
}

// Time moves the reading along the line, and a higher speed moves it faster.
float NoiseOf(const Component& light, float speed, float line) {
    return PerlinNoise(static_cast<float>(light.Clock().Time()) * speed, line);
}

}  // namespace

void CampFire::OnStart() {
    fireAudio_ = Audio::AudioManager::Instance().PlayLoopingSFX(AudioKey::_SFX_Level_Camp_Fire, &Transform());
}

void CampFire::OnDestroy() {
    // The handle is moved out first, which leaves the field empty. It is null if no sound was ever
    // started.
    if (const auto sound = std::move(fireAudio_)) sound->Stop(false);
}

void FireLightEffect::OnStart() {
    if (!myLight) myLight = TryGet<Light>();
    randomOffset_ = DrawNoiseLine();
}

void FireLightEffect::OnUpdate() {
    // With the default values a noise of 0.5 gives 5 + 0.5 * 2 = 6.
    if (myLight) myLight->intensity = baseIntensity + NoiseOf(*this, speed, randomOffset_) * flickerStrength;
}

void Light2DBreathEffect::OnStart() {
    light2D_ = TryGet<Light>();
    randomOffset_ = DrawNoiseLine();
    // Taken once, before the first update changes it. Reading it back later would pile the noise
    // up.
    if (light2D_) baseOuterRadius_ = light2D_->outerRadius;
}

void Light2DBreathEffect::OnUpdate() {
    if (!light2D_) return;
    // One reading serves both strength and reach, so they swell together.
    const float noise = NoiseOf(*this, speed, randomOffset_);
    light2D_->intensity = baseIntensity + noise * flickerStrength;
    if (affectRadius) light2D_->outerRadius = baseOuterRadius_ + noise * radiusFlickerStrength;
}

}  // namespace game
