#pragma once

#include "core/vocabulary/audio_key.h"
#include "engine/scene/component.h"

namespace game::Audio {

// What is heard when its object dies, in place of the sound that all of its kind share.
class DeathSound : public engine::Component {
public:
    AudioKey key = AudioKey::None;
};

}  // namespace game::Audio
