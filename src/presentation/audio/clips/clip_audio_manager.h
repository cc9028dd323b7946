#pragma once

#include "core/scene/singleton.h"
#include "engine/audio/audio_mixer.h"
#include "engine/base/ordered_map.h"
#include "presentation/audio/clips/audio_player.h"

#include <string>
#include <vector>

namespace game {

// The older way to play sounds: by name, straight from clips, through a mixer of its own. New sounds go
// through Audio::AudioManager.
class AudioManager : public Singleton<AudioManager> {
public:
    // In decibels; the setters go no higher.
    static inline float MaxMasterVolume = 0;
    static inline float MaxBGMVolume = 0;
    static inline float MaxSFXVolume = 0;

    // Groups of the mixer.
    std::string BGMMixer, SFXMixer;
    Ref<SceneObject> _ontShotPlayersParent;
    Ref<AudioPlayerPool> _loopAudioPlayerPool;

    // All do nothing without a manager in the scene.
    static void PlayOneShot(std::string_view key);
    static void PlayLoop(std::string_view key);
    static bool IsPlayingLoop(std::string_view key);
    // The music fades out, gives way to this one, and fades in.
    static void SwitchLoop(std::string_view key);
    static void StopLoop(std::string_view key);
    static void PauseLoop(std::string_view key);
    static void ResumeLoop(std::string_view key);
    static void StopAllLoops();
    // Decibels, from −80.
    static void SetMasterVolume(float v);
    static void SetBGMVolume(float v);
    static void SetSFXVolume(float v);

    void OnCreate() override;
    void OnUpdate() override { UpdateAudioCD(); }

    void Initialize();
    // Null, and a warning, for an unknown key.
    AudioData* GetAudioData(std::string_view key) const;
    // False while the key's cooldown runs; else starts one.
    bool CheckAudioCD(std::string_view key, const AudioData& data);
    void UpdateAudioCD();
    Ref<SoundClip> GetRandomClip(const AudioData& audioData) const;
    AudioSource& CreateOneShotPlayer();
    AudioSource& GetIdleOneShotPlayer();
    void SetLoopState(std::string_view key, LoopState state);

private:
    void SetVolume(const std::string& parameter, float v, float most) const;

    OrderedMap<std::string, Ref<AudioData>> _audioDataDic;
    Ref<AudioMixer> _audioMixer;
    std::vector<Ref<AudioSource>> _oneShotPlayerList;
    // Seconds left.
    OrderedMap<std::string, float> _audioCDDic;
};

}  // namespace game
