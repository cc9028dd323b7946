#include "field/maps/day_night_transition.h"

#include "engine/registry/register.h"
#include "engine/render/light.h"
#include "engine/render/particle_system.h"

namespace game {

REGISTER_TYPE(DayNightTransition)
    .Field("dayLightList", &DayNightTransition::dayLightList)
    .Field("nightLightList", &DayNightTransition::nightLightList)
    .Field("nightParticles", &DayNightTransition::nightParticles)
    .Field("forestNightParticles", &DayNightTransition::forestNightParticles)
    .Field("transitionDuration", &DayNightTransition::transitionDuration);

void DayNightTransition::OnCreate() {
    Singleton::OnCreate();
    const auto shineOf = [](const std::vector<Ref<Light>>& lights, std::size_t i) {
        return i < lights.size() && lights[i] ? Shine{lights[i]->intensity, lights[i]->color} : Shine();
    };
    for (std::size_t i = 0; i < dayLightList.size(); ++i)
        lamps_.push_back({shineOf(dayLightList, i), shineOf(nightLightList, i), shineOf(dayLightList, i)});
    for (const Ref<ParticleSystem>& particles : nightParticles)
        if (particles) particles->StopAndClear();
    RefreshForestNightParticles();
    for (const Ref<Light>& light : dayLightList)
        if (light) light->Object().SetActive(true);
    for (const Ref<Light>& light : nightLightList)
        if (light) light->Object().SetActive(false);
}

void DayNightTransition::SwitchDayNight(bool day) {
    if (std::exchange(isDay, day) == day) return;
    RefreshForestNightParticles();
    fade_.Kill();
    const auto step = [this, from = lamps_](float part) {
        for (std::size_t i = 0; i < lamps_.size(); ++i) {
            const Shine& to = isDay ? lamps_[i].day : lamps_[i].night;
            lamps_[i].current = {LerpUnclamped(from[i].current.intensity, to.intensity, part),
                                 LerpUnclamped(from[i].current.color, to.color, part)};
            RefreshMapLight(i);
        }
    };
    fade_ = Progress(transitionDuration, step).SetEase(Ease::InOutQuad).SetTarget(*this);
    for (const Ref<ParticleSystem>& particles : nightParticles)
        if (particles) isDay ? particles->StopEmitting() : particles->Play();
}

void DayNightTransition::SetMapLighting(const Color& tint, float intensityMultiplier) {
    mapLightTint = tint;
    mapLightIntensity = std::max(0.0f, intensityMultiplier);
    for (std::size_t i = 0; i < lamps_.size(); ++i) RefreshMapLight(i);
}

void DayNightTransition::RefreshMapLight(std::size_t index) {
    if (index >= lamps_.size() || !dayLightList[index]) return;
    dayLightList[index]->color = lamps_[index].current.color * mapLightTint;
    dayLightList[index]->intensity = lamps_[index].current.intensity * mapLightIntensity;
}

void DayNightTransition::SetForestNightParticlesEnabled(bool isEnabled) {
    forestNightParticlesEnabled = isEnabled;
    RefreshForestNightParticles();
}

void DayNightTransition::RefreshForestNightParticles() {
    for (const Ref<ParticleSystem>& particles : forestNightParticles) {
        if (!particles) continue;
        if (isDay || !forestNightParticlesEnabled)
            particles->StopAndClear();
        else if (particles->Object().IsActive())
            particles->Play();
    }
}

}  // namespace game
