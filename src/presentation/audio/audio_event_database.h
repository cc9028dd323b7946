#pragma once

#include "core/prelude.h"
#include "core/vocabulary/audio_key.h"
#include "engine/audio/sound_event.h"

namespace game::Audio {

// Which event a key stands for.
struct AudioEventEntry {
    AudioKey Key = AudioKey::None;
    SoundEventId EventReference;
};

class AudioEventDatabase : public DataAsset {
public:
    std::vector<AudioEventEntry> events;
};

}  // namespace game::Audio
