/*
 * Finds mix groups by part of their path, and sets bus volumes through named parameters.
 */
#include "engine/audio/audio_mixer.h"

#include "engine/audio/sound_system.h"
#include "engine/registry/register.h"

#include <cmath>

namespace engine {
namespace {

constexpr float kSilence = -80;

REGISTER_TYPE(AudioMixer).Field("groups", &AudioMixer::groups).Field("parameters", &AudioMixer::parameters);

}  // namespace

std::string AudioMixer::FindGroup(std::string_view name) const {
    for (const std::string& group : groups)
        if (group.find(name) != std::string::npos) return group;
    return {};
}

void AudioMixer::SetFloat(const std::string& parameter, float decibels) const {
    const auto found = parameters.find(parameter);
    if (found == parameters.end()) return;
    SoundBuses& buses = SoundSystem::Shared().Buses();
    buses.Add(found->second);
    // Decibels become a factor: 0 gives 1 and −20 gives 0.1. At −80 the formula would still leave
    // 0.0001, so from there down it is exactly 0.
    buses.SetVolume(found->second, decibels <= kSilence ? 0 : std::pow(10.0f, decibels / 20));
}

}  // namespace engine
