#pragma once

#include "core/prelude.h"
#include "engine/audio/sound_system.h"

#include <string>

namespace game::Audio {

// A sound that loops until its owner stops it.
class AudioInstance {
public:
    explicit AudioInstance(SoundInstance instance) : _instance(instance) {}

    // With its fade, or at once. Afterwards every call does nothing.
    void Stop(bool fadeOut);
    void SetParameter(std::string_view name, float value) { _instance.SetParameter(name, value); }
    bool IsPlaying() const;
    void Pause() { _instance.SetPaused(true); }
    void Resume() { _instance.SetPaused(false); }

private:
    SoundInstance _instance;
};

// A running change of the whole mix. Stop it through the service, which holds it by its path.
class SnapshotInstance {
public:
    SnapshotInstance(SoundInstance instance, std::string snapshotPath)
        : _instance(instance), _snapshotPath(std::move(snapshotPath)) {}

    // From 0 to 1.
    void SetIntensity(float intensity);
    void Stop(bool fadeOut);
    bool IsActive() const;
    const std::string& SnapshotPath() const { return _snapshotPath; }
    float Intensity() const { return _intensity; }

private:
    SoundInstance _instance;
    std::string _snapshotPath;
    float _intensity = 1;
};

// "Fades out" in the terms of the sound system.
constexpr SoundStop StopKind(bool fadeOut) {
    return fadeOut ? SoundStop::WithRelease : SoundStop::AtOnce;
}

}  // namespace game::Audio
