#include "presentation/audio/clips/clip_audio_manager.h"

#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"

namespace game {
namespace {

constexpr float kSilence = -80;
constexpr int kFirstPlayers = 5;
constexpr double kSwitchSeconds = 1;

}  // namespace

REGISTER_ENUM(AudioType).All();
REGISTER_TYPE(AudioData)
    .Field("AudioClipList", &AudioData::AudioClipList)
    .Field("AudioType", &AudioData::AudioType)
    .Field("IsRandomPitch", &AudioData::IsRandomPitch)
    .Field("CD", &AudioData::CD);
REGISTER_TYPE(AudioManager)
    .Field("dontDestroyOnLoad", &AudioManager::dontDestroyOnLoad)
    .Field("oneShotPlayersParent", &AudioManager::_ontShotPlayersParent)
    .Field("loopAudioPlayerPool", &AudioManager::_loopAudioPlayerPool);

void AudioManager::OnCreate() {
    Singleton::OnCreate();
    Initialize();
}

void AudioManager::Initialize() {
    _audioMixer = Load<AudioMixer>("Audio/AudioMixers/MainAudioMixer");
    if (_audioMixer) {
        BGMMixer = _audioMixer->FindGroup("BGM");
        SFXMixer = _audioMixer->FindGroup("SFX");
    }
    for (const Ref<AudioData>& data : LoadAll<AudioData>("Audio/AudioData"))
        if (!_audioDataDic.TryAdd(data->AssetName(), data))
            GameLog::LogWarning("字典键重复: Key = " + data->AssetName());
    for (int i = 0; i < kFirstPlayers; ++i) CreateOneShotPlayer();
}

AudioData* AudioManager::GetAudioData(std::string_view key) const {
    if (const Ref<AudioData>* data = _audioDataDic.Find(key)) return data->Get();
    GameLog::LogWarning("字典键不存在: Key = " + std::string(key));
    return nullptr;
}

Ref<SoundClip> AudioManager::GetRandomClip(const AudioData& audioData) const {
    if (audioData.AudioClipList.empty()) return nullptr;
    return Random::Shared().Pick(audioData.AudioClipList);
}

// ---- one-shots

void AudioManager::PlayOneShot(std::string_view key) {
    AudioManager* manager = Instance();
    const AudioData* data = manager ? manager->GetAudioData(key) : nullptr;
    if (!data || !manager->CheckAudioCD(key, *data)) return;
    AudioSource& player = manager->GetIdleOneShotPlayer();
    player.SetPitch(data->IsRandomPitch ? Random::Shared().Range(0.9f, 1.1f) : 1);
    if (const Ref<SoundClip> clip = manager->GetRandomClip(*data)) player.PlayOneShot(*clip);
}

bool AudioManager::CheckAudioCD(std::string_view key, const AudioData& data) {
    return _audioCDDic.TryAdd(std::string(key), data.CD);
}

void AudioManager::UpdateAudioCD() {
    std::vector<std::string> over;
    for (auto& [key, left] : _audioCDDic) {
        left -= Clock().Delta();
        if (left <= 0) over.push_back(key);
    }
    for (const std::string& key : over) _audioCDDic.Remove(key);
}

AudioSource& AudioManager::CreateOneShotPlayer() {
    SceneObject& object =
        World().Create("OneShotPlayer", _ontShotPlayersParent ? _ontShotPlayersParent.Get() : &Object());
    auto& player = object.Add<AudioSource>();
    player.mixerGroup = SFXMixer;
    _oneShotPlayerList.emplace_back(player);
    return player;
}

AudioSource& AudioManager::GetIdleOneShotPlayer() {
    for (const Ref<AudioSource>& player : _oneShotPlayerList)
        if (player && !player->IsPlaying()) return *player;
    return CreateOneShotPlayer();
}

// ---- loops

void AudioManager::PlayLoop(std::string_view key) {
    AudioManager* manager = Instance();
    if (!manager || !manager->GetAudioData(key) || IsPlayingLoop(key)) return;
    AudioPlayer& player = manager->_loopAudioPlayerPool->Get();
    player.AudioName = key;
    player.PlayLoop();
}

bool AudioManager::IsPlayingLoop(std::string_view key) {
    const AudioManager* manager = Instance();
    return manager && manager->_loopAudioPlayerPool->GetActiveItem(key);
}

void AudioManager::SetLoopState(std::string_view key, LoopState state) {
    if (!GetAudioData(key)) return;
    AudioPlayer* player = _loopAudioPlayerPool->GetActiveItem(key);
    if (!player) return;
    switch (state) {
        case LoopState::Play: return;
        case LoopState::Stop:
            player->StopLoop();
            _loopAudioPlayerPool->Release(*player);
            return;
        case LoopState::Resume: return player->ResumeLoop();
        case LoopState::Pause: return player->PauseLoop();
    }
}

void AudioManager::StopLoop(std::string_view key) {
    if (AudioManager* manager = Instance()) manager->SetLoopState(key, LoopState::Stop);
}

void AudioManager::PauseLoop(std::string_view key) {
    if (AudioManager* manager = Instance()) manager->SetLoopState(key, LoopState::Pause);
}

void AudioManager::ResumeLoop(std::string_view key) {
    if (AudioManager* manager = Instance()) manager->SetLoopState(key, LoopState::Resume);
}

void AudioManager::StopAllLoops() {
    AudioManager* manager = Instance();
    if (!manager) return;
    // Stopping takes them off the list.
    const std::vector<Ref<AudioPlayer>> players = manager->_loopAudioPlayerPool->ActiveItemList;
    for (const Ref<AudioPlayer>& player : players)
        if (player) StopLoop(std::string(player->AudioName));
}

void AudioManager::SwitchLoop(std::string_view key) {
    AudioManager* manager = Instance();
    if (!manager) return;
    const float loud = MaxBGMVolume;
    Sequence change;
    change.Append(Progress(kSwitchSeconds, [loud](float t) { SetBGMVolume(Lerp(loud, kSilence, t)); }));
    change.AppendCall([next = std::string(key)] {
        StopAllLoops();
        PlayLoop(next);
    });
    change.Append(Progress(kSwitchSeconds, [loud](float t) { SetBGMVolume(Lerp(kSilence, loud, t)); }));
    change.SetUnscaled().SetTarget(*manager);
}

// ---- volumes

void AudioManager::SetVolume(const std::string& parameter, float v, float most) const {
    if (_audioMixer) _audioMixer->SetFloat(parameter, Clamp(v, kSilence, most));
}

void AudioManager::SetMasterVolume(float v) {
    if (const AudioManager* manager = Instance()) manager->SetVolume("MasterVolume", v, MaxMasterVolume);
}

void AudioManager::SetBGMVolume(float v) {
    if (const AudioManager* manager = Instance()) manager->SetVolume("BGMVolume", v, MaxBGMVolume);
}

void AudioManager::SetSFXVolume(float v) {
    if (const AudioManager* manager = Instance()) manager->SetVolume("SFXVolume", v, MaxSFXVolume);
}

}  // namespace game
