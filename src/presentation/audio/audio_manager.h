#pragma once

#include "core/vocabulary/audio_key.h"
#include "engine/base/ordered_map.h"
#include "presentation/audio/audio_instance.h"

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

namespace game::Audio {

// All sounds of the game, by key: effects, loops, the one piece of music and the snapshots of the mix. A key
// that content maps to no event is silent.
class AudioManager {
public:
    // Made on first use, and kept for the whole process.
    static AudioManager& Instance();
    AudioManager();
    AudioManager(const AudioManager&) = delete;
    AudioManager& operator=(const AudioManager&) = delete;

    // ---- effects
    void PlayOneShotSFX(AudioKey key);
    void PlayOneShotSFXAtPoint(AudioKey key, Vector3 position);
    void PlayCheckBoxSFX(bool isOn);
    // Goes with the parent, when there is one. Null for a key without an event.
    std::unique_ptr<AudioInstance> PlayLoopingSFX(AudioKey key, Transform* parent = nullptr);

    // ---- music
    // Begins anew also when it plays already: ask IsCurrentBGM first.
    void PlayBGM(AudioKey key, bool fadeOutCurrent);
    void StopBGM(bool fadeOut);
    void PauseBGM();
    void ResumeBGM();
    bool IsBGMPlaying() const;
    bool IsCurrentBGM(AudioKey key) const;
    void SetBGMParameter(const std::string& paramName, float value);
    // As set since the music began.
    bool TryGetBGMParameter(std::string_view paramName, float& value) const;

    // ---- the mix
    void SetMasterVolume(float volume);
    void SetBGMVolume(float volume);
    void SetSFXVolume(float volume);
    void MuteAll();
    void UnmuteAll();
    // Of all events that know it.
    void SetParameter(const std::string& paramName, float value);

    // One for each path, however many windows ask for it: the first that stops it ends it for all.
    std::shared_ptr<SnapshotInstance> StartSnapshot(const std::string& snapshotPath, float intensity);
    void StopSnapshot(std::string_view snapshotPath, bool fadeOut);
    void SetSnapshotIntensity(std::string_view snapshotPath, float intensity);
    void StopAllSnapshots(bool fadeOut);
    bool IsSnapshotActive(std::string_view snapshotPath) const;
    std::shared_ptr<SnapshotInstance> GetActiveSnapshot(std::string_view snapshotPath) const;

    // Music and snapshots, at once.
    void ReleaseAll();
    // All banks are in memory from the start, so there is nothing to do.
    void LoadBank(std::string_view /*bankName*/) {}
    void UnloadBank(std::string_view /*bankName*/) {}

private:
    // Null when content maps the key to nothing.
    const SoundEventId* TryFindEvent(AudioKey key) const;
    void EndBGM(bool fadeOut);

    std::unordered_map<AudioKey, SoundEventId> eventMap;
    OrderedMap<std::string, float> bgmParameters;
    SoundInstance bgmInstance;
    std::optional<AudioKey> currentBgmKey;
    OrderedMap<std::string, std::shared_ptr<SnapshotInstance>> activeSnapshots;
};

}  // namespace game::Audio
