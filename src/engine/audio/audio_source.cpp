/*
 * Plays clips by wrapping each in a sound event made on the spot. Begin does this for both the
 * main clip, kept in playing_, and the one-shots, kept in oneShots_. Volume, pitch and pause are
 * stored for sounds to come and passed by ForAll to those already begun.
 */
#include "engine/audio/audio_source.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"

#include <algorithm>

namespace engine {

REGISTER_TYPE(AudioSource)
    .Field("clip", &AudioSource::clip)
    .Field("isLooping", &AudioSource::isLooping)
    .Field("mixerGroup", &AudioSource::mixerGroup)
    .Property("volume", &AudioSource::Volume, &AudioSource::SetVolume)
    .Property("pitch", &AudioSource::Pitch, &AudioSource::SetPitch)
    .Operation("Play", &AudioSource::Play)
    .Operation("Stop", &AudioSource::Stop);
MAY_STAY_EMPTY(AudioSource, "clip");

SoundInstance AudioSource::Begin(Ref<SoundClip> sound, bool loops) {
    auto event = std::make_shared<SoundEvent>();
    event->clips = {std::move(sound)};
    event->bus = mixerGroup;
    event->isLooping = loops;
    const SoundInstance instance = SoundSystem::Shared().Create(std::move(event));
    // The settings come before Start, so that the sound is never heard with others.
    instance.SetVolume(volume_);
    instance.SetPitch(pitch_);
    instance.SetPaused(isPaused_);
    instance.Start();
    // The handle is still used after Release; IsValid turning false is the sign that the sound has
    // ended.
    instance.Release();
    return instance;
}

void AudioSource::Play() {
    // One-shots play on. With no clip set, this only ends the old sound.
    playing_.Stop(SoundStop::AtOnce);
    isPaused_ = false;
    if (clip) playing_ = Begin(clip, isLooping);
}

void AudioSource::PlayOneShot(SoundClip& oneShot) {
    // Ended one-shots are dropped here, so the list doesn't grow with each shot.
    std::erase_if(oneShots_, [](const SoundInstance& sound) { return !sound.IsValid(); });
    oneShots_.push_back(Begin(oneShot, false));
}

template <class Call>
void AudioSource::ForAll(Call call) {
    call(playing_);
    for (const SoundInstance& sound : oneShots_) call(sound);
}

void AudioSource::Stop() {
    ForAll([](const SoundInstance& sound) { sound.Stop(SoundStop::AtOnce); });
    isPaused_ = false;
}

void AudioSource::Pause() {
    isPaused_ = true;
    ForAll([](const SoundInstance& sound) { sound.SetPaused(true); });
}

void AudioSource::Unpause() {
    isPaused_ = false;
    ForAll([](const SoundInstance& sound) { sound.SetPaused(false); });
}

// A paused source counts as not playing, though its sounds still exist.
bool AudioSource::IsPlaying() const {
    return !isPaused_ && (playing_.IsValid() || std::ranges::any_of(oneShots_, &SoundInstance::IsValid));
}

void AudioSource::SetVolume(float volume) {
    volume_ = volume;
    ForAll([volume](const SoundInstance& sound) { sound.SetVolume(volume); });
}

void AudioSource::SetPitch(float pitch) {
    pitch_ = pitch;
    ForAll([pitch](const SoundInstance& sound) { sound.SetPitch(pitch); });
}

}  // namespace engine
