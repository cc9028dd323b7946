#pragma once

#include "engine/audio/sound_system.h"
#include "engine/scene/component.h"

#include <string>
#include <vector>

namespace engine {

// Plays single clips, without an event. It falls silent when its object is switched off.
class AudioSource : public Component {
public:
    Ref<SoundClip> clip;
    bool isLooping = false;
    // Of an AudioMixer.
    std::string mixerGroup = "bus:/";

    // The clip, from its beginning.
    void Play();
    // Over what else it plays; any number at a time.
    void PlayOneShot(SoundClip& oneShot);
    void Stop();
    void Pause();
    void Unpause();
    // Also while only one-shots are heard.
    bool IsPlaying() const;

    // Both act at once on what is heard.
    float Volume() const { return volume_; }
    void SetVolume(float volume);
    float Pitch() const { return pitch_; }
    void SetPitch(float pitch);

    void OnDisable() override { Stop(); }

private:
    SoundInstance Begin(Ref<SoundClip> sound, bool loops);
    template <class Call>
    void ForAll(Call call);

    float volume_ = 1, pitch_ = 1;
    bool isPaused_ = false;
    SoundInstance playing_;
    std::vector<SoundInstance> oneShots_;
};

}  // namespace engine
