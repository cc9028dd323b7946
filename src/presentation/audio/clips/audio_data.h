#pragma once

#include "core/prelude.h"
#include "engine/audio/sound_clip.h"

#include <vector>

namespace game {

enum class AudioType : std::int32_t { BGM = 0, SFX = 1, Voice = 2 };
enum class LoopState : std::int32_t { Play = 0, Stop = 1, Resume = 2, Pause = 3 };

// A sound that is played by name: that of its file.
class AudioData : public DataAsset {
public:
    std::vector<Ref<SoundClip>> AudioClipList;
    game::AudioType AudioType = game::AudioType::SFX;
    bool IsRandomPitch = false;
    // Seconds until it can be heard again.
    float CD = 0.02f;
};

}  // namespace game
