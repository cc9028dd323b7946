#include "engine/audio/sound_output.h"

#include "engine/audio/openal/openal_output.h"
#include "engine/base/log.h"

namespace engine {

std::pmr::memory_resource* SoundMemory() {
    static std::pmr::unsynchronized_pool_resource blocks;
    return &blocks;
}

std::unique_ptr<SoundOutput> SoundOutput::TryOpen() {
    return OpenSoundCard();
}

std::unique_ptr<SoundOutput> SoundOutput::Open() {
    if (auto card = TryOpen()) return card;
    LogWarning("There is no sound card: the game is silent.");
    return OpenSilent();
}

}  // namespace engine
