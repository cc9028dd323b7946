#pragma once

#include "engine/audio/sound_output.h"

#include <vector>

namespace engine {

// Null when there is none that works.
std::unique_ptr<SoundOutput> OpenSoundCard();

// Mixes into memory in place of a sound card, for tests that hear with numbers: each Update appends what was
// to be heard in that time to `heard`, left and right in turn.
constexpr int kRecorderRate = 44100;
std::unique_ptr<SoundOutput> OpenSoundRecorder(std::vector<float>& heard);

}  // namespace engine
