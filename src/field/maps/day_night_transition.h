#pragma once

#include "core/scene/singleton.h"
#include "engine/base/color.h"
#include "engine/tween/tween.h"

#include <vector>

namespace engine {
class Light;
class ParticleSystem;
}  // namespace engine

namespace game {

// Fades the scene's lights between day and night, and lets the night's particles fly.
class DayNightTransition : public Singleton<DayNightTransition> {
public:
    // The day lights are the ones that shine. A night light is switched off, and only says what the day light
    // in the same place of the list becomes at night; without one that light goes out.
    std::vector<Ref<Light>> dayLightList, nightLightList;
    std::vector<Ref<ParticleSystem>> nightParticles, forestNightParticles;
    // Seconds of game time.
    float transitionDuration = 2;

    // A fade that is still running turns round from where it is.
    void SwitchDayNight(bool day);
    // The land's own light, multiplied into day and night alike.
    void SetMapLighting(const Color& tint, float intensityMultiplier);
    void RefreshMapLight(std::size_t index);
    void SetForestNightParticlesEnabled(bool isEnabled);
    void RefreshForestNightParticles();

    void OnCreate() override;

private:
    struct Shine {
        float intensity = 0;
        Color color = Color::Black();
    };
    struct Lamp {
        Shine day, night, current;
    };

    std::vector<Lamp> lamps_;
    Tween fade_;
    Color mapLightTint;
    float mapLightIntensity = 1;
    bool isDay = true, forestNightParticlesEnabled = false;
};

}  // namespace game
