/*
 * Carries out the stopping, the state queries and the intensity of both handle classes, which
 * share one way to end a sound.
 */
#include "presentation/audio/audio_instance.h"

#include "engine/base/numbers.h"

namespace game::Audio {
namespace {

// The handle is emptied last, so later calls on its owner no longer reach the released sound.
void End(SoundInstance& instance, bool fadeOut) {
    instance.Stop(StopKind(fadeOut));
    instance.Release();
    instance = {};
}

// A sound that is still fading out no longer counts.
bool IsHeard(const SoundInstance& instance) {
    const SoundState state = instance.State();
    return state == SoundState::Playing || state == SoundState::Starting;
}

}  // namespace

void AudioInstance::Stop(bool fadeOut) {
    End(_instance, fadeOut);
}

bool AudioInstance::IsPlaying() const {
    return IsHeard(_instance);
}

void SnapshotInstance::SetIntensity(float intensity) {
    if (!_instance.IsValid()) return;
    // Clamped before it is kept, so Intensity() tells what the sound was given: 1.5 becomes 1.
    _intensity = Clamp01(intensity);
    _instance.SetParameter("Intensity", _intensity);
}

void SnapshotInstance::Stop(bool fadeOut) {
    End(_instance, fadeOut);
}

bool SnapshotInstance::IsActive() const {
    return IsHeard(_instance);
}

}  // namespace game::Audio
