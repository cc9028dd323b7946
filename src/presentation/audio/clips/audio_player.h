#pragma once

#include "core/pools/generic_pool.h"
#include "engine/audio/audio_source.h"
#include "engine/tween/tween.h"
#include "presentation/audio/clips/audio_data.h"

#include <string>

namespace game {

// One looping sound, which fades when it is paused and resumed.
class AudioPlayer : public Component {
public:
    std::string AudioName;

    // Finds its source.
    void Init();
    void PlayLoop();
    void StopLoop();
    void PauseLoop();
    void ResumeLoop();
    void SetVolume(float v);
    void SetPitch(float p);

private:
    void FadeTo(float volume, bool thenPause);

    Ref<AudioSource> _audioSource;
    Tween _setVolumeTwn;
    bool _isPuased = false;
};

class AudioPlayerPool : public GenericPool<AudioPlayer> {
public:
    using GenericPool<AudioPlayer>::GetActiveItem;
    // The first that plays this name, or null.
    AudioPlayer* GetActiveItem(std::string_view key) const;

protected:
    AudioPlayer& OnCreateItem() override;
};

}  // namespace game
